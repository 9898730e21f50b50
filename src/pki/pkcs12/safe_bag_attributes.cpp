/*
 * Holds the attributes of a PKCS#12 bag and converts them between the SET in the file, the fields
 * in memory and the "Bag Attributes" block of a PEM text. The friendly name and the local key ID
 * are decoded into fields of their own. Other attributes stay as complete DER strings, so they can
 * be written again without being understood, and are parsed only when they are shown or searched.
 * The mark that makes Java trust a certificate is one of these.
 */
#include "pki/pkcs12/safe_bag_attributes.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "core/string/xstring.h"
#include "crypto/keys/key_base.h"
#include "crypto/keys/pem_attributes.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/der_parts.h"
#include "pki/asn1/oid.h"
#include "pki/pkcs12/java_trust.h"

namespace tolvane {
namespace {

constexpr OidBytes kFriendlyName("1.2.840.113549.1.9.20");
constexpr OidBytes kLocalKeyId("1.2.840.113549.1.9.21");
constexpr OidBytes kProviderName("1.3.6.1.4.1.311.17.1");
constexpr OidBytes kLocalKeySet("1.3.6.1.4.1.311.17.2");
constexpr OidBytes kTrustedKeyUsage("2.16.840.1.113894.746875.1.1"), kAnyKeyUsage("2.5.29.37.0");
// The labels are written by the export and looked up by setBagAttribute, so a change here makes
// texts exported earlier unreadable.
constexpr const char* kProviderNameLabel = "Microsoft CSP Name";
constexpr const char* kLocalKeySetLabel = "Microsoft Local Key set";
// Has to start with "<", by which setBagAttribute knows that there is no value.
constexpr const char* kNoValues = "<No Values>";

struct Attribute {
  bool read(std::string_view encoded) {
    DerItem sequence, values;
    if (!DerReader(encoded, DerReader::Ber).read(AsnTag::Sequence, sequence)) return false;
    DerReader parts(sequence.content, DerReader::Ber);
    if (!parts.read(AsnTag::Oid, type) || !parts.read(AsnTag::Set, values)) return false;
    // Resets the value, so that an object read twice does not keep the one from before. Values
    // after the first are ignored.
    if (!parts.inside(values).next(firstValue)) firstValue = {};
    return true;
  }

  DerItem type, firstValue;  // the value is empty when there is none
};

// An empty value gives an empty set.
std::string encodeAttribute(std::string_view oid, AsnTag tag, std::string_view value) {
  return der::sequence({der::oid(oid), der::set({value.empty() ? "" : der::item(tag, value)})});
}

std::string encodeTextAttribute(std::string_view oid, const char* utf8) {
  DataBuffer units;
  XString(utf8).getUtf16Be(false, units);
  return encodeAttribute(oid, AsnTag::BmpString, units.view());
}

// BMPString is big-endian but the converter takes little-endian, hence the swap: 00 41 becomes 41
// 00, which is "A". The text is added to what `out` already has.
void appendBmpString(std::string_view units, StringBuffer& out) {
  DataBuffer swapped;
  swapped.append(units);
  swapped.byteSwap16();
  StringBuffer text;
  swapped.utf16LeToUtf8Sb(text);
  out.append(text.getString());
}

// Reads back what appendHexLine writes: " 01 23" loses its spaces and gives the bytes 01 and 23.
void decodeHexPairs(const char* text, DataBuffer& out) {
  StringBuffer digits(text);
  digits.removeWhitespace();
  out.clear();
  digits.hexDecodeTo(out);
}

void appendHexLine(std::string_view bytes, StringBuffer& out) {
  for (const uint8_t byte : bytes) {
    out.appendChar(' ');
    out.appendHex(byte, false, 2);
  }
  out.appendCRLF();
}

// A name from a file must not be able to add lines, and with them a block, to a PEM text.
void appendTextLine(std::string_view text, StringBuffer& out) {
  StringBuffer line(text);
  // Line breaks become spaces, so the text stays on one line. The loop is there because one pass
  // can leave three dashes again: "-----" turns into "----", then "---", then "--". Each pass that
  // replaces something shortens the text, so it ends.
  line.replaceChar('\r', ' ');
  line.replaceChar('\n', ' ');
  while (line.replaceAllOccurrences("---", "--")) continue;
  out.append3(" ", line.getString(), "\r\n");
}

void appendAttributeLine(const Attribute& attribute, StringBuffer& out) {
  const std::string_view type = attribute.type.content, value = attribute.firstValue.content;
  StringBuffer name(type == kProviderName ? kProviderNameLabel : type == kLocalKeySet ? kLocalKeySetLabel : "");
  // An attribute whose OID has no text form is left out, before anything of its line is written.
  if (name.isEmpty() && !oidToText(type, name)) return;
  out.append3("    ", name.getString(), ":");
  if (value.empty()) return appendTextLine(kNoValues, out);
  // Only the provider name is shown as text. For other types the line has the content of the value
  // without its tag, so the type of the value is not in the text.
  if (type != kProviderName) return appendHexLine(value, out);
  StringBuffer text;
  appendBmpString(value, text);
  appendTextLine(text.view(), out);
}

}  // namespace

void SafeBagAttributes::clear() {
  friendlyName.clear();
  localKeyId.clear();
  otherAttributes.clear();
}

bool SafeBagAttributes::copyFrom(const SafeBagAttributes& other) {
  otherAttributes = other.otherAttributes;
  // Copying an object onto itself stops after the harmless vector assignment. If a later step
  // fails, the object is left partly copied, so callers must not go on with it.
  return &other == this || (friendlyName.setStringSb(other.friendlyName) && localKeyId.copyFrom(other.localKeyId));
}

bool isTrustedInJava(const SafeBagAttributes& attributes) {
  // The type alone decides, whatever the value is. Entries that cannot be parsed count as not
  // trusted.
  return std::ranges::any_of(attributes.otherAttributes, [](const std::string& encoded) {
    Attribute attribute;
    return attribute.read(encoded) && attribute.type.content == kTrustedKeyUsage;
  });
}

void trustInJava(SafeBagAttributes& attributes) {
  // The test keeps the mark from being added twice.
  if (!isTrustedInJava(attributes))
    attributes.otherAttributes.push_back(encodeAttribute(kTrustedKeyUsage, AsnTag::Oid, kAnyKeyUsage));
}

void SafeBagAttributes::getSafeBagAttributes(const DerItem& bag, LogBase& log) {
  const LogContextExitor context(log, "getSafeBagAttributes");
  clear();
  DerReader parts(bag.content, DerReader::Ber);
  DerItem bagType, bagValue, set, item;
  // The set is optional in a bag. Without it the attributes stay empty, as they were cleared
  // above.
  if (!parts.next(bagType) || !parts.next(bagValue) || !parts.next(set)) return;
  for (DerReader items = parts.inside(set); items.next(item);) {
    if (!item.is(AsnTag::Sequence)) continue;
    Attribute attribute;
    // Something that is no SEQUENCE is skipped, but a malformed attribute ends the reading; those
    // found before it are kept.
    if (!attribute.read(item.whole)) return;
    const DerItem& value = attribute.firstValue;
    if (attribute.type.content == kFriendlyName) {
      if (value.is(AsnTag::BmpString)) appendBmpString(value.content, friendlyName);
      log.LogDataSb("friendlyName", friendlyName);
    } else if (attribute.type.content == kLocalKeyId) {
      if (value.is(AsnTag::OctetString)) localKeyId.append(value.content);
      log.LogDataHexDb("localKeyId", localKeyId);
    } else {
      StringBuffer oid;
      oidToText(attribute.type.content, oid);
      log.LogDataSb("safeBagOid", oid);
      // Keeps the whole item with tag and length, as Attribute::read and addSafeBagAttrsToAsn need
      // it.
      otherAttributes.emplace_back(item.whole);
    }
  }
}

bool SafeBagAttributes::addSafeBagAttrsToAsn(Asn1& set, LogBase& log) const {
  const LogContextExitor context(log, "addSafeBagAttrsToAsn");
  std::vector<std::string> all;
  if (!friendlyName.isEmpty()) all.push_back(encodeTextAttribute(kFriendlyName, friendlyName.getString()));
  if (!localKeyId.isEmpty()) all.push_back(encodeAttribute(kLocalKeyId, AsnTag::OctetString, localKeyId.view()));
  all.insert(all.end(), otherAttributes.begin(), otherAttributes.end());
  for (const std::string& attribute : all) {
    // Each attribute is decoded into a node to join the set. On failure `set` keeps those already
    // added, so the caller has to discard it.
    if (!DecodedAsn(attribute, log).appendTo(set)) return false;
  }
  return true;
}

// Adds to the attributes that are there and does not clear them first. No text counts as success.
// A line that setBagAttribute refuses is logged there and passed over, so only a block that cannot
// be read gives false.
bool SafeBagAttributes::setBagAttributes(const char* text, LogBase& log) {
  const LogContextExitor context(log, "setBagAttributes");
  if (!text) return true;
  std::vector<PemAttribute> lines;
  if (!readPemAttributes(text, "Bag Attributes", lines)) return false;
  for (const PemAttribute& line : lines) {
    if (log.m_verboseLogging) log.LogData("bagAttrLine", (line.name + ": " + line.value).c_str());
    setBagAttribute(line.name.c_str(), line.value.c_str(), log);
  }
  return true;
}

bool SafeBagAttributes::setBagAttribute(const char* nameText, const char* valueText, LogBase& log) {
  StringBuffer name(nameText), value(valueText);
  name.trimWhitespace();
  value.trimWhitespace();
  // Handled before the test for "<", because a friendly name may well start with that sign.
  if (name.equalsIgnoreCase("friendlyName")) return friendlyName.setStringSb(value);
  if (value.beginsWith("<")) value.clear();  // kNoValues, or <Unsupported tag 6> in a text of OpenSSL
  DataBuffer oid, bytes;
  if (name.equalsIgnoreCase("localKeyID")) {
    decodeHexPairs(value.getString(), localKeyId);
  } else if (name.equalsIgnoreCase(kProviderNameLabel)) {
    otherAttributes.push_back(encodeTextAttribute(kProviderName, value.getString()));
  } else if (name.equalsIgnoreCase(kLocalKeySetLabel) ? oid.append(kLocalKeySet) : oidFromText(name.view(), oid)) {
    if (oid.view() == kTrustedKeyUsage) {  // Java opens no file in which this is no OID
      // The value in the text is not used: as hex it would come back as an OCTET STRING.
      // trustInJava writes the OID instead.
      trustInJava(*this);
      return true;
    }
    decodeHexPairs(value.getString(), bytes);
    // An empty value still records the attribute, with an empty set. A line "1.2.3: 01 02" gives
    // the OID 1.2.3 and an OCTET STRING of two bytes.
    otherAttributes.push_back(encodeAttribute(oid.view(), AsnTag::OctetString, bytes.view()));
  } else {
    log.LogError("Unrecognized bag attribute.");
    log.LogDataSb("bagAttrName", name);
    return false;
  }
  return true;
}

void SafeBagAttributes::exportPemBagAttributes(StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "exportPemBagAttributes");
  if (!hasAttributes()) return;
  // setBagAttributes looks for this same heading. It is written only if there are attributes, so
  // no empty block appears.
  out.append("Bag Attributes\r\n");
  if (!localKeyId.isEmpty()) {
    out.append("    localKeyID:");
    appendHexLine(localKeyId.view(), out);
  }
  if (!friendlyName.isEmpty()) {
    out.append("    friendlyName:");
    appendTextLine(friendlyName.view(), out);
  }
  for (const std::string& encoded : otherAttributes) {
    if (Attribute attribute; attribute.read(encoded)) appendAttributeLine(attribute, out);
  }
}

}  // namespace tolvane
