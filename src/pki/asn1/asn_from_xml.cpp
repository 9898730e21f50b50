// The way back from the XML form to ASN.1.
#include "core/log/refuse.h"
#include "core/object/ref.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/asn_item.h"
#include "pki/asn1/der_reader.h"
#include "text/content_coding.h"
#include "xml/cls_xml.h"

namespace tolvane {

namespace {

// The elements whose text is the value itself. newValue hands it to newText untrimmed, and newText
// fails when the type cannot hold it.
constexpr std::pair<std::string_view, AsnTag> kTextElements[] = {
    {"utf8", AsnTag::Utf8String}, {"printable", AsnTag::PrintableString}, {"ia5", AsnTag::Ia5String},
    {"t61", AsnTag::T61String},   {"visible", AsnTag::VisibleString},     {"numeric", AsnTag::NumericString}};

Asn1* newTagged(ClsXml& xml, AsnClass tagClass, const DataBuffer& content) {
  const int32_t tag = xml.getAttrValueInt("tag");
  // A negative number would turn into a huge tag in the cast below: -1 would become 4294967295.
  if (tag < 0) return nullptr;
  // The two constructors only settle whether the node is constructed; setTag then replaces their
  // class and tag. For a constructed node `content` is not used, as its parts come from
  // appendParts.
  Asn1* const node = xml.hasAttrWithValue("constructed", "1")
                         ? Asn1::newSequence()
                         : Asn1::newOctetString(content.getData(), content.getSize());
  if (node) node->setTag(uint8_t(tagClass), uint32_t(tag));
  return node;
}

// The first octet tells how many bits of the last one are unused, unless `count` speaks of other octets.
Asn1* newBits(const DataBuffer& bytes, int64_t count) {
  // Two bytes with a count of 12 leave 16 - 12 = 4 unused bits, so the content starts with 04. A
  // count of 16 gives 0. A count of 3 gives 13 and one of 20 gives -4; neither fits one last
  // octet, so 0 is written.
  const int64_t unused = 8 * int64_t(bytes.getSize()) - count;
  DataBuffer content;
  content.setSecureFlag(true);
  // newBitString always says that no bits are unused, so it only makes an empty node here, and
  // setAsnContent then replaces the whole content, first octet included.
  auto node = Ref<Asn1>::adopt(Asn1::newBitString(nullptr, 0));
  const bool ok = node && content.appendChar(unused > 0 && unused < 8 ? char(unused) : 0) && content.appendDb(bytes) &&
                  node->setAsnContent(content.getData(), content.getSize());
  return ok ? node.release() : nullptr;
}

// The node for one element, still without its parts.
Asn1* newValue(ClsXml& xml, LogBase& log) {
  const std::string_view name = xml.getTag();
  if (name == "sequence") return Asn1::newSequence();
  if (name == "set") return Asn1::newSet();
  if (name == "null") return Asn1::newNull();

  StringBuffer text;
  text.setSecureFlag(true);
  xml.getContentAppend(text);
  // This has to come before the trimming below, because spaces at the ends of a string belong to
  // its value.
  for (const auto& [element, tag] : kTextElements) {
    if (name == element) return Asn1::newText(tag, text.getString(), log);
  }
  text.trimWhitespace();
  if (name == "bool") return Asn1::newBoolean(text.intValue() != 0);
  if (name == "oid") return Asn1::newOid(text.getString());
  if (name == "utctime") return Asn1::newUtcTime(text.getString());

  DataBuffer bytes;
  bytes.setSecureFlag(true);
  if (name == "int" || name == "bits") {
    // Hex digits may be spread over lines or groups, so white space inside the text goes too, not
    // just at its ends.
    text.removeWhitespace();
    text.hexDecodeTo(bytes);
    // The digits alone do not tell the sign: FF is 255 without the attribute and -1 with it.
    if (name == "int" && xml.hasAttrWithValue("negative", "1"))
      return Asn1::newSignedInteger(bytes.getData(), bytes.getSize());
    if (name == "int") return Asn1::newUnsignedInteger(bytes.getData(), bytes.getSize());
    if (StringBuffer count; xml.getAttrValue("n", count) && count.intValue() >= 0)
      return newBits(bytes, count.intValue());
    log.LogError("XML is missing the 'n' attribute that specifies the number of bits in an ASN.1 bitstring.");
    return nullptr;
  }
  if (!ContentCoding::decodeBase64(text.getString(), text.getSize(), bytes)) return nullptr;
  if (name == "octets") return Asn1::newOctetString(bytes.getData(), bytes.getSize());
  if (name == "contextSpecific") return newTagged(xml, AsnClass::Context, bytes);
  if (name == "application") return newTagged(xml, AsnClass::Application, bytes);
  if (name == "private") return newTagged(xml, AsnClass::Private, bytes);
  return name == "universal" ? newTagged(xml, AsnClass::Universal, bytes) : nullptr;
}

bool appendParts(ClsXml& xml, Asn1& node, int depth, LogBase& log) {
  // Child elements of a primitive node are not looked at.
  if (node.isPrimitive()) return true;
  for (int32_t i = 0, count = xml.get_NumChildren(); i < count; i++) {
    // `depth` is the level of `node`, 1 for the top. A node at the limit may exist but have no
    // parts, which is the same limit that DecodeToAsn keeps.
    if (depth == kMaxAsnDepth) return refuse("The ASN.1 is nested too deeply.", log);
    const XmlPtr child(xml.getChild(i));
    if (!child) return false;
    if (Asn1* const part = newValue(*child, log)) {
      // The part joins the tree before its own parts are read, so when something deeper fails, the
      // top node owns it and frees it with the rest.
      if (!node.AppendPart(part) || !appendParts(*child, *part, depth + 1, log)) return false;
    } else {
      return refuse("This element cannot be read.", "element", child->getTag(), log);
    }
  }
  return true;
}

}  // namespace

Asn1* Asn1::xmlToAsn(ClsXml& xml, LogBase& log) {
  auto node = Ref<Asn1>::adopt(newValue(xml, log));
  if (!node) log.LogData("unusableElement", xml.getTag());
  // Only a complete tree is released to the caller; otherwise `node` drops its reference and the
  // tree goes with it.
  return node && appendParts(xml, *node, 1, log) ? node.release() : nullptr;
}

}  // namespace tolvane
