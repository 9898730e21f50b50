// DER in XML form: one element for each value.
#include <memory>
#include <string>

#include "core/arrays.h"
#include "core/refuse.h"
#include "core/xstring.h"
#include "pki/asn1/asn_item.h"
#include "pki/asn1/der_reader.h"
#include "text/content_coding.h"

namespace tolvane {

namespace {

constexpr size_t kLongestInline = 256;  // bytes, when there is a list for longer contents
constexpr uint32_t kOctetsLineLength = 512, kTaggedLineLength = 80;

// Null for the types that are written with their number.
const char* elementName(AsnTag tag) {
  switch (tag) {
    case AsnTag::Boolean:
      return "bool";
    case AsnTag::Integer:
      return "int";
    case AsnTag::BitString:
      return "bits";
    case AsnTag::OctetString:
      return "octets";
    case AsnTag::Null:
      return "null";
    case AsnTag::Oid:
      return "oid";
    case AsnTag::Utf8String:
      return "utf8";
    case AsnTag::RelativeOid:
      return "relativeOid";
    case AsnTag::Sequence:
      return "sequence";
    case AsnTag::Set:
      return "set";
    case AsnTag::PrintableString:
      return "printable";
    case AsnTag::T61String:
      return "t61";
    case AsnTag::Ia5String:
      return "ia5";
    case AsnTag::UtcTime:
      return "utctime";
    default:
      return nullptr;
  }
}

bool appendBase64Lines(std::string_view bytes, uint32_t lineLength, StringBuffer& out) {
  ContentCoding coding;
  coding.setLineLength(lineLength);
  const bool ok = coding.encodeBase64(bytes.data(), bytes.size(), out);
  out.trimTrailingCRLFs();
  return ok;
}

bool appendEscaped(std::string_view text, StringBuffer& out) {
  const uint32_t start = out.getSize();
  return out.append(text) && out.escapeMarkupFrom(start);
}

// Ends the start tag and gives the place of the bytes in the list.
bool appendExternal(DataBuffer& bytes, ExtPtrArray& list, bool take, StringBuffer& out) {
  DataBuffer* const buffer = DataBuffer::createNewObject();
  if (!buffer || !list.appendObject(buffer)) {
    delete buffer;
    return false;
  }
  return (take ? buffer->takeData(bytes) : buffer->copyFrom(bytes)) && out.append(" src=\"ext\">") &&
         out.appendInt(list.getSize() - 1);
}

bool appendValue(const AsnItem& item, StringBuffer& out) {
  const std::string_view bytes = item.bytes();
  switch (AsnTag(item.getTag())) {
    case AsnTag::Boolean:
      return out.appendChar(!bytes.empty() && bytes[0] ? '1' : '0');
    case AsnTag::Integer:
    case AsnTag::BitString:
      return bytes.empty() ? out.append("00") : out.appendHexData(bytes.data(), bytes.size());
    case AsnTag::OctetString:
      return appendBase64Lines(bytes, kOctetsLineLength, out);
    case AsnTag::Oid:
    case AsnTag::RelativeOid:
      item.getOidStr(out);
      return true;
    case AsnTag::T61String: {
      XString text;
      return text.appendAnsiN(bytes.data(), bytes.size()) && appendEscaped(text.view(), out);
    }
    default:
      return appendEscaped(bytes, out);
  }
}

bool appendMembers(AsnItem& item, StringBuffer& out, ExtPtrArray* external, bool take) {
  bool ok = out.appendChar('>');
  for (int i = 0; ok && i < item.numChildren(); i++) ok = item.getChild(i)->toXml(out, external, take);
  return ok;
}

}  // namespace

bool AsnItem::toXml(StringBuffer& out, ExtPtrArray* external, bool take) {
  const AsnTag tag = AsnTag(m_tag);
  const char* const name = m_tagClass == 0 ? elementName(tag) : nullptr;
  if (!name || m_constructed != (tag == AsnTag::Sequence || tag == AsnTag::Set))
    return toTaggedXml(out, external, take);

  out.append2("<", name);
  if (tag == AsnTag::BitString) out.append3(" n=\"", std::to_string(m_bitCount).c_str(), "\"");
  if (tag == AsnTag::Null || (tag == AsnTag::BitString && m_bitCount == 0)) return out.append(" />");
  const bool goesOutside = external && tag == AsnTag::OctetString && m_bytes.getSize() > kLongestInline;
  const bool ok = m_constructed ? appendMembers(*this, out, external, take)
                  : goesOutside ? appendExternal(m_bytes, *external, take, out)
                                : out.appendChar('>') && appendValue(*this, out);
  return ok && out.append3("</", name, ">");
}

bool AsnItem::toTaggedXml(StringBuffer& out, ExtPtrArray* external, bool take) {
  static constexpr const char* kClassNames[] = {"universal", "application", "contextSpecific", "private"};
  const char* const name = kClassNames[m_tagClass & 3];
  out.append3("<", name, " tag=\"");
  out.appendUint32(m_tag);
  out.append3("\" constructed=\"", m_constructed ? "1" : "0", "\"");
  if (m_constructed ? m_children.empty() : m_bytes.isEmpty()) return out.append(" />");
  const bool goesOutside = external && m_bytes.getSize() > kLongestInline;
  const bool ok = m_constructed ? appendMembers(*this, out, external, take)
                  : goesOutside
                      ? appendExternal(m_bytes, *external, take, out)
                      : out.appendChar('>') && appendBase64Lines(bytes(), kTaggedLineLength, out) && out.appendCRLF();
  return ok && out.append3("</", name, ">");
}

bool Der::der_to_xml(const DataBuffer& der, bool strict, bool single, StringBuffer& out, ExtPtrArray* external,
                     LogBase& log) {
  const LogContextExitor context(log, "der_to_xml");
  out.clear();
  if (der.isEmpty()) return refuse("Failed to decode DER -- number of bytes in DER is zero.", log);
  uint32_t consumed;
  const std::unique_ptr<ExtPtrArray> items(decodeAsnItems(der.getData(), der.getSize(), strict, single, consumed, log));
  if (!items) return false;
  if (items->getSize() == 0) return refuse("DER contains no ASN.1 nodes.", log);

  const bool several = items->getSize() > 1;
  if (several) out.append("<sequence>");
  for (int i = 0; i < items->getSize(); i++) {
    if (!static_cast<AsnItem*>(items->elementAt(i))->toXml(out, external, true)) return false;
  }
  return !several || out.append("</sequence>");
}

}  // namespace tolvane
