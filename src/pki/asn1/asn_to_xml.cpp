// DER in XML form: one element for each value.
#include <algorithm>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/xstring.h"
#include "pki/asn1/asn_item.h"
#include "pki/asn1/oid.h"
#include "text/content_coding.h"

namespace tolvane {

namespace {

constexpr uint32_t kOctetsLineLength = 512, kTaggedLineLength = 80;

// Universal types that are absent here are written by toTaggedXml() with their number. A new row
// also needs a case in appendValue(), unless its content can go out as escaped text.
constexpr struct Element {
  AsnTag tag;
  const char* name;
  bool isText = false;
} kElements[] = {{AsnTag::Sequence, "sequence"},
                 {AsnTag::Set, "set"},
                 {AsnTag::Oid, "oid"},
                 {AsnTag::Integer, "int"},
                 {AsnTag::OctetString, "octets"},
                 {AsnTag::BitString, "bits"},
                 {AsnTag::Boolean, "bool"},
                 {AsnTag::Null, "null"},
                 {AsnTag::RelativeOid, "relativeOid"},
                 {AsnTag::Utf8String, "utf8", true},
                 {AsnTag::PrintableString, "printable", true},
                 {AsnTag::T61String, "t61", true},
                 {AsnTag::Ia5String, "ia5", true},
                 {AsnTag::UtcTime, "utctime", true}};

// Null for a value that is written with the number of its tag. So is a text with a NUL, which XML cannot hold.
const char* elementName(const AsnItem& item) {
  // Holds back a SEQUENCE or SET that came as primitive, and other types that came as constructed.
  // A string in pieces has constructed false, so it passes.
  if (item.constructed != (item.is(AsnTag::Sequence) || item.is(AsnTag::Set))) return nullptr;
  for (const auto& [tag, name, isText] : kElements) {
    if (item.is(tag)) return isText && item.content.find('\0') != std::string_view::npos ? nullptr : name;
  }
  return nullptr;
}

bool appendBase64Lines(std::string_view bytes, uint32_t lineLength, StringBuffer& out) {
  ContentCoding coding;
  coding.setLineLength(lineLength);
  const bool ok = coding.encodeBase64(bytes.data(), bytes.size(), out);
  // Both ways to this function have just closed a start tag, so the trim takes off line ends of
  // the Base64 and nothing earlier.
  out.trimTrailingCRLFs();
  return ok;
}

bool appendHex(std::string_view bytes, StringBuffer& out) {
  return DataBuffer::encodeBytes("hex", bytes.data(), bytes.size(), out);
}

bool appendEscaped(std::string_view text, StringBuffer& out) {
  // Marks where the new text begins, so that the tags already in out are not escaped.
  const uint32_t start = out.getSize();
  return out.append(text) && out.escapeMarkupFrom(start);
}

bool joinPieces(const AsnItem& string, DataBuffer& out) {
  // A string's own bytes come before those of its pieces, and pieces may have pieces, so the
  // octets keep their order.
  return out.append(string.content) &&
         std::ranges::all_of(string.children, [&](const AsnItem& piece) { return joinPieces(piece, out); });
}

bool appendOctetString(const AsnItem& string, StringBuffer& out) {
  if (string.children.empty()) return appendBase64Lines(string.content, kOctetsLineLength, out);
  // The pieces have to be joined before encoding, because Base64 takes three bytes at a time: AA
  // and BB give qrs= together, but qg== and uw== apart.
  DataBuffer joined;
  joined.setSecureFlag(true);
  return joinPieces(string, joined) && appendBase64Lines(joined.view(), kOctetsLineLength, out);
}

bool appendMembers(const AsnItem& item, StringBuffer& out) {
  return std::ranges::all_of(item.children, [&](const AsnItem& member) { return member.toXml(out); });
}

bool appendValue(const AsnItem& item, StringBuffer& out) {
  // The tag alone is enough here: toXml() comes this way just for items that elementName() knew,
  // which are universal, and after it has dealt with null and bit strings.
  switch (AsnTag(item.tag)) {
    case AsnTag::Sequence:
    case AsnTag::Set:
      return appendMembers(item, out);
    case AsnTag::Boolean:
      return out.appendChar(item.content == "\xFF" ? '1' : '0');
    case AsnTag::Integer:
      return appendHex(item.content, out);
    case AsnTag::OctetString:
      return appendOctetString(item, out);
    case AsnTag::Oid:
    case AsnTag::RelativeOid:
      return oidToText(item.content, out, item.is(AsnTag::RelativeOid));
    case AsnTag::T61String: {
      XString text;
      return text.appendAnsiN(item.content.data(), item.content.size()) && appendEscaped(text.view(), out);
    }
    default:
      return appendEscaped(item.content, out);
  }
}

// The first octet tells how many bits of the last one are unused. They are written as 0.
bool toBitsXml(std::string_view content, StringBuffer& out) {
  if (content.size() < 2) return out.append("<bits n=\"0\" />");
  // With content 04 FF the mask leaves F0 of the last octet, and n is 8 * 1 - 4 = 4. Shorter
  // content has returned above, so size() - 2 cannot wrap.
  const unsigned unused = content[0] & 7;
  const char last = char(content.back() & (0xFF << unused));
  return out.append("<bits n=\"") && out.appendUint64(8 * (content.size() - 1) - unused) && out.append("\">") &&
         appendHex(content.substr(1, content.size() - 2), out) && appendHex({&last, 1}, out) && out.append("</bits>");
}

bool toTaggedXml(const AsnItem& item, StringBuffer& out) {
  // Indexed by the number of the class, so the order has to follow AsnClass.
  static constexpr const char* kClassNames[] = {"universal", "application", "contextSpecific", "private"};
  const char* const name = kClassNames[size_t(item.tagClass)];
  if (!out.append3("<", name, " tag=\"") || !out.appendUint32(item.tag) ||
      !out.append3("\" constructed=\"", item.constructed ? "1" : "0", "\""))
    return false;
  if (item.children.empty() && item.content.empty()) return out.append(" />");
  return out.appendChar('>') &&
         (item.constructed ? appendMembers(item, out)
                           : appendBase64Lines(item.content, kTaggedLineLength, out) && out.appendCRLF()) &&
         out.append3("</", name, ">");
}

}  // namespace

bool AsnItem::toXml(StringBuffer& out) const {
  const char* const name = elementName(*this);
  if (!name) return toTaggedXml(*this, out);
  if (is(AsnTag::Null)) return out.append("<null />");
  if (is(AsnTag::BitString)) return toBitsXml(content, out);
  // Numbers in documents that people write are positive, so the others are marked.
  const bool isNegative = is(AsnTag::Integer) && !content.empty() && uint8_t(content[0]) >= 0x80;
  // The bytes of an integer are written as they stand, in two's complement: FF is -1 and gets the
  // mark, 00 FF is 255 and does not.
  return out.append3("<", name, isNegative ? " negative=\"1\">" : ">") && appendValue(*this, out) &&
         out.append3("</", name, ">");
}

bool Der::der_to_xml(std::string_view der, bool strict, bool single, StringBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "der_to_xml");
  out.clear();
  if (der.empty()) return refuse("Failed to decode DER -- number of bytes in DER is zero.", log);
  // A parent for the case of several items at the top; a lone item is written without it. Without
  // strict, decodeAsnItems() also succeeds for damaged input, and what it read before the damage
  // is written.
  AsnItem all{.constructed = true, .tag = uint32_t(AsnTag::Sequence)};
  if (!decodeAsnItems(der, strict, single, all.children, log)) return false;
  if (all.children.empty()) return refuse("DER contains no ASN.1 nodes.", log);
  // The items are slices of der, so its bytes must stay alive until here. After a failure out may
  // hold the beginning of the XML.
  return (all.children.size() == 1 ? all.children[0] : all).toXml(out);
}

}  // namespace tolvane
