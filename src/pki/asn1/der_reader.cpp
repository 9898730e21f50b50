#include "pki/asn1/der_reader.h"

#include "core/log/log_base.h"

namespace tolvane {

static constexpr char kLengthTooLong[] = "ASN.1 length cannot be more than 4 bytes in definite long-form.";

const char* parseDerHeader(std::string_view bytes, bool strict, DerHeader& out) {
  static constexpr char kNotDer[] = "This is not the form that DER prescribes.";
  const auto* p = reinterpret_cast<const uint8_t*>(bytes.data());
  const size_t n = bytes.size();
  if (n == 0) return "nothing to parse.";
  size_t i = 1;
  out.tagClass = AsnClass(p[0] >> 6);
  out.constructed = p[0] & 0x20;
  out.tag = p[0] & 0x1F;
  if (out.tag == 0x1F) {
    out.tag = 0;
    for (uint8_t octet = 0x80; octet & 0x80; i++) {
      if (i == n) return i == 1 ? "premature end of BER encoding (A)" : "premature end of BER encoding (B)";
      octet = p[i];
      if (i == 4 && (octet & 0x80)) return "cannot parse BER tag > 4 octets";
      if (strict && i == 1 && octet == 0x80) return kNotDer;
      out.tag = out.tag << 7 | (octet & 0x7F);
    }
    if (strict && out.tag < 0x1F) return kNotDer;
  }
  if (i == n) return "premature end of BER encoding (C)";
  const uint8_t first = p[i++];
  out.marked = first == 0x80;
  out.longForm = first > 0x80;
  out.length = out.marked ? 0 : first;
  if (strict && out.marked) return kNotDer;
  if (out.longForm) {
    const size_t octets = first & 0x7F;
    if (octets > 4) return kLengthTooLong;
    if (octets > n - i) return "premature end of BER encoding (D)";
    out.length = 0;
    for (const size_t end = i + octets; i < end; i++) out.length = out.length << 8 | p[i];
    if (strict && (out.length < 0x80 || out.length >> (8 * (octets - 1)) == 0)) return kNotDer;
  }
  out.size = uint32_t(i);
  return nullptr;
}

bool readAsnHeader(std::string_view bytes, DerHeader& out, LogBase& log) {
  const char* error = parseDerHeader(bytes, false, out);
  if (!error && out.length && out.size == bytes.size()) error = "premature end of BER encoding (E)";
  if (!error) return true;
  log.LogError(error);
  if (error == kLengthTooLong) {
    log.LogError("This error typically occurs when trying to decode data that is not ASN.1");
    log.LogError("A common cause is when decrypting ASN.1 data with an invalid password,");
    log.LogError("which results in garbage data. An attempt is made to decode the garbage bytes");
    log.LogError("as ASN.1, and this error occurs...");
  }
  return false;
}

static bool isEndMark(std::string_view bytes) { return bytes.size() >= 2 && bytes[0] == 0 && bytes[1] == 0; }

// The size of the content before the end mark that belongs to it.
bool DerReader::findEnd(std::string_view bytes, size_t& contentSize) const {
  std::string_view rest = bytes;
  for (int open = 1;;) {
    if (isEndMark(rest)) {
      if (--open == 0) break;
      rest.remove_prefix(2);
      continue;
    }
    DerHeader header;
    if (parseDerHeader(rest, false, header) || (header.marked && !header.constructed) ||
        header.length > rest.size() - header.size)
      return false;
    if (header.marked && m_depth + open++ > kMaxAsnDepth) return false;
    rest.remove_prefix(header.size + header.length);
  }
  contentSize = bytes.size() - rest.size();
  return true;
}

bool DerReader::parseItem(DerItem& item) const {
  DerHeader header;
  if (m_depth > kMaxAsnDepth || parseDerHeader(m_rest, m_mode == Der, header)) return false;
  if (header.tag == 0 && header.tagClass == AsnClass::Universal) return false;  // an end mark without a beginning
  size_t length = header.length, end = 0;
  if (header.marked) {
    if (!header.constructed || !findEnd(m_rest.substr(header.size), length)) return false;
    end = 2;
  }
  if (length > m_rest.size() - header.size) return false;
  item.tagClass = header.tagClass;
  item.constructed = header.constructed;
  item.indefinite = header.marked;
  item.tag = header.tag;
  item.content = m_rest.substr(header.size, length);
  item.whole = m_rest.substr(0, header.size + length + end);
  return true;
}

bool DerReader::next(DerItem& item) {
  if (m_rest.empty() || m_failed) return false;
  if (!parseItem(item)) {
    m_failed = true;
    return false;
  }
  m_rest.remove_prefix(item.whole.size());
  return true;
}

bool DerReader::peek(DerItem& item) const { return !m_rest.empty() && !m_failed && parseItem(item); }

bool DerReader::read(AsnTag tag, DerItem& item) {
  DerItem found;
  if (!peek(found) || !found.is(tag)) return false;
  if ((tag == AsnTag::Sequence || tag == AsnTag::Set) && !found.constructed) return false;
  item = found;
  m_rest.remove_prefix(item.whole.size());
  return true;
}

bool DerReader::readContext(uint32_t number, DerItem& item) {
  DerItem found;
  if (!peek(found) || !found.isContext(number)) return false;
  item = found;
  m_rest.remove_prefix(item.whole.size());
  return true;
}

DerReader DerReader::inside(const DerItem& item) const {
  DerReader inner(item.content, m_mode);
  inner.m_depth = m_depth + 1;
  return inner;
}

bool DerItem::getBool(bool& out) const {
  if (constructed || content.size() != 1) return false;
  out = content[0] != 0;
  return true;
}

bool DerItem::getInt(int64_t& out) const {
  if (constructed || content.empty() || content.size() > 8) return false;
  uint64_t value = content[0] & 0x80 ? ~uint64_t(0) : 0;
  for (const char c : content) value = value << 8 | uint8_t(c);
  out = int64_t(value);
  return true;
}

bool DerItem::getBits(std::string_view& bytes, uint32_t& unusedBits) const {
  if (constructed || content.empty()) return false;
  const uint32_t unused = uint8_t(content[0]);
  if (unused > 7 || (unused && content.size() == 1)) return false;
  bytes = content.substr(1);
  unusedBits = unused;
  return true;
}

OctetPieces::OctetPieces(const DerItem& string) : m_rest(string.content), m_whole(!string.constructed) {}

bool OctetPieces::next(std::string_view& piece) {
  if (m_failed) return false;
  if (m_whole) {
    piece = m_rest;
    m_rest = {};
    m_whole = false;
    return !piece.empty();
  }
  for (;;) {
    const char* const limit = m_depth ? m_open[m_depth - 1].end : m_rest.data() + m_rest.size();
    const bool marked = m_depth && m_open[m_depth - 1].marked;
    if (marked && limit - m_rest.data() >= 2 && isEndMark(m_rest)) {
      m_depth--;
      m_rest.remove_prefix(2);
      continue;
    }
    if (m_rest.data() == limit) {
      if (m_depth == 0) return false;
      if (marked) break;
      m_depth--;
      continue;
    }
    DerHeader header;
    const std::string_view room = m_rest.substr(0, size_t(limit - m_rest.data()));
    if (parseDerHeader(room, false, header) || (header.marked && !header.constructed) ||
        header.length > room.size() - header.size)
      break;
    if (header.tagClass != AsnClass::Universal || header.tag != uint32_t(AsnTag::OctetString)) break;
    m_rest.remove_prefix(header.size);
    if (header.constructed) {
      if (m_depth == kMaxAsnDepth) break;
      m_open[m_depth++] = {header.marked ? limit : m_rest.data() + header.length, header.marked};
      continue;
    }
    piece = m_rest.substr(0, header.length);
    m_rest.remove_prefix(header.length);
    if (!piece.empty()) return true;
  }
  m_failed = true;
  return false;
}

}  // namespace tolvane
