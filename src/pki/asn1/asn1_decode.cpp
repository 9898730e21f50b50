// Reading BER into a tree of nodes.
#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/der_reader.h"

namespace tolvane {

struct Asn1::Decoder {
  LogBase& log;
  bool tooDeep = false;

  // Reads items until the bytes end, an end mark comes, or there are `maxItems` (0: all), and takes them off `rest`.
  // False for damage at this level; the items before it stay in the list.
  bool level(std::string_view& rest, std::vector<Asn1*>& items, size_t maxItems, int depth) {
    if (rest.size() < 2) return refuse("invalid length passed to BER decoder", log);
    do {
      if (rest[0] == 0) {
        if (rest[1] != 0) return refuse("error in BER encoding: tag is zero but length is not.", log);
        rest.remove_prefix(2);
        return true;
      }
      if (!item(rest, items, depth)) return false;
    } while (items.size() != maxItems && rest.size() >= 2);
    return true;
  }

  bool item(std::string_view& rest, std::vector<Asn1*>& items, int depth) {
    if (depth > kMaxAsnDepth) {
      log.LogError("The ASN.1 is nested too deeply.");
      tooDeep = true;
      return false;
    }
    DerHeader header;
    if (!readAsnHeader(rest, header, log)) return false;
    rest.remove_prefix(header.size);
    const size_t length = header.length;
    if (length > rest.size()) {
      log.LogError("premature end of BER encoding (F2)");
      log.LogDataInt64("length", int64_t(length));
      log.LogDataInt64("numBytesLeft", int64_t(rest.size()));
      return false;
    }
    const bool marked = header.marked && !rest.empty();
    const bool parsed = marked || header.constructed;
    Asn1* const node = newNode(header.tagClass, !parsed, header.tag, parsed ? nullptr : rest.data(), length);
    if (!node) return false;
    items.push_back(node);
    node->m_longForm = header.longForm && !rest.empty();
    node->m_indefinite = marked;
    if (marked) {
      // Behind damage nobody knows where this item ends: what follows is lost.
      if (!level(rest, node->m_parts, 0, depth + 1)) rest = {};
    } else {
      std::string_view inner = rest.substr(0, length);
      if (parsed && length) level(inner, node->m_parts, 0, depth + 1);
      rest.remove_prefix(length);
    }
    return !tooDeep;
  }

  Asn1* first(std::string_view& rest) {
    std::vector<Asn1*> items;
    const bool ok = level(rest, items, 1, 1);
    if (ok && !items.empty()) return items[0];
    for (Asn1* const item : items) item->decRefCount();
    return nullptr;
  }
};

Asn1* Asn1::DecodeToAsn(const void* bytes, size_t n, uint32_t& consumed, LogBase& log) {
  const LogContextExitor context(log, "DecodeToAsn");
  consumed = 0;
  if (!bytes) {
    log.LogError("null reference passed to BER decoder");
    return nullptr;
  }
  std::string_view rest(static_cast<const char*>(bytes), n);
  Asn1* const node = Decoder{log}.first(rest);
  consumed = uint32_t(n - rest.size());
  return node;
}

}  // namespace tolvane
