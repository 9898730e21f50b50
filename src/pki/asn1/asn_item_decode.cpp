// Reading BER into items.
#include "core/arrays.h"
#include "core/log_base.h"
#include "core/string_buffer.h"
#include "pki/asn1/asn_item.h"
#include "pki/asn1/der_reader.h"
#include "pki/asn1/oid.h"
#include "text/unicode.h"

namespace tolvane {

namespace {

using Items = std::vector<AsnItem*>;

// Whoever holds such a list owns its items. It is left empty, so releasing it again does nothing.
void release(Items& items) {
  for (AsnItem* const item : items) delete item;
  items.clear();
}

// level() reads items side by side and hands those with children to constructed(), which calls
// level() again one step deeper. The flags outlive these calls: constructed() judges damaged and
// then clears it, while abort stays set and stops the enclosing levels too, which keep what they
// have read.
struct Decoder {
  LogBase& log;
  const bool strict;
  bool damaged = false;  // the level that was read last ended before its time
  bool abort = false;    // nothing behind the damage can be read

  bool level(std::string_view& rest, Items& items, bool single, int depth);
  bool constructed(const DerHeader& header, std::string_view& rest, Items& items, int depth);
  AsnItem* primitive(const DerHeader& header, std::string_view content);
  const char* universal(AsnItem& item, uint32_t tag, std::string_view content);
  void describe(const AsnItem& item);
};

const char* pkcsOidDescription(const StringBuffer& oid) {
  static constexpr struct {
    const char *oid, *description;
  } kNames[] = {{"1.2.840.113549.1.7.1", "PKCS7 Data"},
                {"1.2.840.113549.1.7.2", "PKCS7 SignedData"},
                {"1.2.840.113549.1.7.3", "PKCS7 EnvelopedData"},
                {"1.2.840.113549.1.7.4", "PKCS7 SignedAndEnvelopedData"},
                {"1.2.840.113549.1.7.5", "PKCS7 DigestedData"},
                {"1.2.840.113549.1.7.6", "PKCS7 EncryptedData"},
                {"1.2.840.113549.1.12.10.1.1", "PKCS12 KeyBag"},
                {"1.2.840.113549.1.12.10.1.2", "PKCS12 Pkcs8ShroudedKeyBag"},
                {"1.2.840.113549.1.12.10.1.3", "PKCS12 CertBag"},
                {"1.2.840.113549.1.12.10.1.4", "PKCS12 CrlBag"},
                {"1.2.840.113549.1.12.10.1.5", "PKCS12 SecretBag"},
                {"1.2.840.113549.1.12.10.1.6", "PKCS12 SafeContentsBag"}};
  for (const auto& name : kNames) {
    if (oid.equals(name.oid)) return name.description;
  }
  return oid.beginsWith("1.2.840.113549.1.9") ? "PKCS9 Signature Attribute" : nullptr;
}

// What an item is and how long, but never what it holds: it may be part of a key.
void Decoder::describe(const AsnItem& item) {
  if (!log.m_verboseLogging) return;
  if (item.isConstructed()) {
    log.LogInfo(item.is(AsnTag::Sequence) ? "SEQUENCE" : item.is(AsnTag::Set) ? "SET" : "Tag=Constructed");
    return;
  }
  if (item.is(AsnTag::Oid)) {
    StringBuffer oid;
    item.getOidStr(oid);
    if (const char* const description = pkcsOidDescription(oid)) oid.append3(" (", description, ")");
    log.LogDataSb("Oid", oid);
    return;
  }
  log.LogDataUint32("tag", item.getTag());
  log.LogDataUint32("numBytes", uint32_t(item.bytes().size()));
}

// Null, or what is wrong with the content.
const char* Decoder::universal(AsnItem& item, uint32_t tag, std::string_view content) {
  // The raw content is stored first. Boolean, bit string and null replace it, the other cases
  // merely check it or let it pass. After an error primitive() deletes the item.
  item.setPrimitive(0, tag, content);
  switch (AsnTag(tag)) {
    case AsnTag::Boolean:
      if (content.size() != 1) return "Invalid ASN.1 - cannot decode boolean.";
      // The length 1 has to be given, because "\0" read as a C string would be empty.
      item.setPrimitive(0, tag, {content[0] == '\xFF' ? "\1" : "\0", 1});
      break;
    case AsnTag::Integer:
      if (content.empty()) return "Invalid ASN.1 - cannot decode integer.";
      break;
    case AsnTag::BitString: {
      // Content 04 F0 has 4 unused of 8 bits, so F0 is stored with a count of 4. Content 03 alone
      // claims 3 unused of 0 bits and is refused before the subtraction could wrap. Empty content
      // counts as no bits.
      const uint32_t unused = content.empty() ? 0 : content[0] & 7;
      const uint64_t bits = content.empty() ? 0 : 8 * uint64_t(content.size() - 1);
      if (unused > bits || bits > UINT32_MAX ||
          !item.setBits(content.substr(!content.empty()), uint32_t(bits - unused)))
        return "Invalid ASN.1 - cannot decode bit string.";
      break;
    }
    case AsnTag::Null:
      item.setPrimitive(0, tag, {});
      break;
    case AsnTag::Oid:
    case AsnTag::RelativeOid: {
      const bool relative = AsnTag(tag) == AsnTag::RelativeOid;
      // Converted merely to see whether it can be; the item keeps the raw content.
      StringBuffer text;
      if (!oidToText(content, text, relative))
        return relative ? "Invalid ASN.1 - cannot decode Relative OID." : "Invalid ASN.1 - cannot decode OID.";
      break;
    }
    case AsnTag::Utf8String:
      // The lead byte gives the length: for E2 82 AC it is 3, and i moves from 0 to 3. With E2 82
      // alone 3 exceeds the 2 bytes left, which must be found before isLegalUtf8() is told to look
      // at 3.
      for (size_t i = 0; i < content.size();) {
        const uint8_t lead = uint8_t(content[i]);
        const int length = lead < 0x80 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
        if (size_t(length) > content.size() - i) {
          log.LogError("invalid count");
          return "Invalid ASN.1 - cannot decode UTF-8 string.";
        }
        if (!isLegalUtf8(reinterpret_cast<const uint8_t*>(content.data()) + i, length)) {
          log.LogError("invalid input byte value");
          return "Invalid ASN.1 - cannot decode UTF-8 string.";
        }
        i += size_t(length);
      }
      break;
    default:
      break;
  }
  return nullptr;
}

AsnItem* Decoder::primitive(const DerHeader& header, std::string_view content) {
  AsnItem* const item = AsnItem::createNewObject();
  if (!item) return nullptr;
  const char* error = nullptr;
  if (header.tagClass != AsnClass::Universal) {
    item->setPrimitive(uint8_t(header.tagClass), header.tag, content);
  } else {
    uint32_t tag = header.tag;
    // Logged but not refused: the content is kept unparsed as an OCTET STRING.
    if (AsnTag(tag) == AsnTag::Sequence || AsnTag(tag) == AsnTag::Set) {
      log.LogError("Found primitive SEQUENCE or SETOF in ASN.1!");
      tag = uint32_t(AsnTag::OctetString);
    }
    error = universal(*item, tag, content);
  }
  if (!error) return item;
  log.LogError(error);
  delete item;
  return nullptr;
}

// The item that holds the children, or the string whose pieces they are.
AsnItem* join(const DerHeader& header, Items& children) {
  AsnItem* const item = AsnItem::createNewObject();
  if (!item) return nullptr;
  // Pieces 04 01 AA and 04 01 BB become one primitive string AA BB. Strings nested deeper work
  // too, as the inner ones were joined before they arrive here. One child of another type leaves
  // the item constructed.
  bool pieces = AsnTag(header.tag) == AsnTag::OctetString;
  for (const AsnItem* const child : children)
    pieces = pieces && child->is(AsnTag::OctetString) && !child->isConstructed();
  if (pieces) {
    item->setPrimitive(0, header.tag, {});
    for (const AsnItem* const child : children) item->bytesBuffer().append(child->bytes());
    return item;
  }
  item->makeConstructed(uint8_t(header.tagClass), header.tag);
  for (AsnItem* const child : children) item->appendItem(child);
  // The children now belong to the item, so the list is emptied, or release() in constructed()
  // would delete them. Joined pieces were copied instead, stay in the list and are freed there.
  children.clear();
  return item;
}

bool Decoder::constructed(const DerHeader& header, std::string_view& rest, Items& items, int depth) {
  // The end of an item with an end mark is found by reading it, so it gets the whole rest. With a
  // length the children cannot run past it, and after a broken header or value directly inside,
  // level() can still go on behind the item.
  std::string_view content = header.marked ? rest : rest.substr(0, header.length);
  const size_t room = content.size();
  Items children;
  if (room && !level(content, children, false, depth + 1)) {
    release(children);
    log.LogError("Failed to decode ASN.1 contructed.");
    return false;
  }
  if (damaged && header.marked) abort = true;  // nobody knows where this item ends
  damaged = false;
  if (abort) {
    log.LogError("Abort ASN.1 processing...");
    log.LogDataLong("recursiveDepth", depth);
  }
  // level() has shortened content, so the difference is what it used, end mark included. For 04 01
  // AA 00 00 05 00 that is 7 less 2, and reading goes on at 05 00.
  rest.remove_prefix(header.marked ? room - content.size() : room);
  AsnItem* const item = join(header, children);
  release(children);
  if (!item) return false;
  describe(*item);
  items.push_back(item);
  return true;
}

// Takes what it read off `rest`. False when nothing of this level can be used.
bool Decoder::level(std::string_view& rest, Items& items, bool single, int depth) {
  while (!rest.empty()) {
    // A tag of 0 begins the end mark 00 00, which ends the top level and items of known length
    // too. 00 05 is damage, and with strict that refuses the whole input.
    if (rest[0] == 0) {
      if (rest.size() == 1 || rest[1] != 0) {
        log.LogError(rest.size() == 1 ? "premature end of ASN encoding (A)"
                                      : "Error in BER encoding: tag is zero but length is not.");
        log.LogError("Failed to parse ASN.1 header.");
        damaged = true;
        return !strict;
      }
      rest.remove_prefix(2);
      return true;
    }
    if (depth > kMaxAsnDepth) {
      log.LogError("The ASN.1 is nested too deeply.");
      return false;
    }
    DerHeader header;
    if (!readAsnHeader(rest, header, log)) {
      log.LogError("Failed to parse ASN.1 header.");
      damaged = true;
      return !strict;
    }
    rest.remove_prefix(header.size);
    // For 30 05 02 01 07 the header asks for 5 bytes where 3 are left. The item is dropped, but
    // those before it are kept even with strict, since the header itself could be read.
    if (header.length > rest.size()) {
      log.LogError(header.constructed ? "ASN data length exceeds remaining number of bytes available."
                                      : "Data length exceeds remaining amount of ASN.1 data.");
      log.LogDataUint32("tag", header.tag);
      log.LogDataUint32("dataLen", header.length);
      log.LogDataUint32("inlen", uint32_t(rest.size()));
      abort = true;
      return true;
    }
    if (header.constructed) {
      if (!constructed(header, rest, items, depth)) return false;
      if (single || abort) return true;
      continue;
    }
    AsnItem* const item = primitive(header, rest.substr(0, header.length));
    // Bad content ends this level, strict or not, and what was read before is kept. By now the
    // header has been taken off rest, but the content has not.
    if (!item) {
      damaged = true;
      return true;
    }
    describe(*item);
    items.push_back(item);
    rest.remove_prefix(header.length);
  }
  return true;
}

}  // namespace

ExtPtrArray* Der::decodeAsnItems(const void* bytes, size_t n, bool strict, bool single, uint32_t& consumed,
                                 LogBase& log) {
  consumed = 0;
  if (!bytes || n == 0) return nullptr;
  ExtPtrArray* const list = ExtPtrArray::createNewObject();
  if (!list) return nullptr;
  list->ownsObjects = true;
  std::string_view rest(static_cast<const char*>(bytes), n);
  Items items;
  const bool ok = Decoder{log, strict}.level(rest, items, single, 1);
  // Set for a refused input too. It tells how far the reading came.
  consumed = uint32_t(n - rest.size());
  if (!ok) {
    release(items);
    delete list;
    return nullptr;
  }
  for (AsnItem* const item : items) list->appendObject(item);
  return list;
}

AsnItem* Der::decodeAsn(const void* bytes, size_t n, uint32_t& consumed, LogBase& log) {
  const LogContextExitor context(log, "decodeAsn", log.m_verboseLogging);
  // Not strict, so damage further in can still give an item. Primitive items before the first
  // constructed one are read as well, so consumed can go past the item that is returned.
  ExtPtrArray* const list = decodeAsnItems(bytes, n, false, true, consumed, log);
  if (!list) return nullptr;
  auto* const item = static_cast<AsnItem*>(list->removeAt(0));
  delete list;
  return item;
}

}  // namespace tolvane
