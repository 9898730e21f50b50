// The parts of a message that name certificates: signers and recipients.
#include "core/log/refuse.h"
#include "pki/asn1/der_parts.h"
#include "pki/cms/cms_model.h"
#include "pki/cms/signed_attributes.h"

namespace tolvane {
namespace {

// A number of zeros alone becomes empty, and so does an empty one: find_first_not_of() then gives
// npos, which min() cuts to the size because substr() throws beyond it. 00 8F becomes 8F.
std::string_view withoutLeadingZeros(std::string_view number) {
  return number.substr(std::min(number.find_first_not_of('\0'), number.size()));
}

// The loop ends at the first item that is no SEQUENCE, and atEnd() then tells a finished list from
// a damaged one. An attribute with no value or with several is kept and marked by hasOneValue, so
// it does not make the message unreadable; onlyValueOf() turns it down later.
bool readAttributes(DerReader list, std::vector<CmsAttribute>& out) {
  for (DerItem attribute, oid, set; list.read(AsnTag::Sequence, attribute);) {
    DerReader parts = list.inside(attribute);
    if (!parts.read(AsnTag::Oid, oid) || !parts.read(AsnTag::Set, set) || !parts.atEnd()) return false;
    DerReader values = parts.inside(set);
    DerItem first;
    const bool hasOneValue = values.next(first) && values.atEnd();
    out.push_back({oid.content, first, hasOneValue});
  }
  return list.atEnd();
}

}  // namespace

// Reads either the key identifier, tagged [0], or the SEQUENCE of issuer and serial number, and
// leaves the fields of the other form empty. The other methods tell the forms apart by that.
bool CertIdentifier::read(DerReader& reader) {
  DerItem item, name, number;
  if (reader.readContext(0, item)) {
    keyId = item.content;
    return !item.constructed && !keyId.empty();
  }
  if (!reader.read(AsnTag::Sequence, item)) return false;
  DerReader parts = reader.inside(item);
  if (!parts.read(AsnTag::Sequence, name) || !parts.read(AsnTag::Integer, number) || !parts.atEnd()) return false;
  // The issuer keeps its tag and length, as names() compares it with a whole name; of the serial
  // number the content is enough.
  issuer = name.whole;
  serial = number.content;
  return !serial.empty();
}

// Writers disagree about the zero before a serial number whose first bit is set.
bool CertIdentifier::hasSerialOf(const TolvaneX509& cert) const {
  // An empty serial number has to be ruled out first: a certificate numbered 0 also strips to
  // nothing and would match each recipient that is named by key identifier.
  return !serial.empty() && withoutLeadingZeros(serial) == withoutLeadingZeros(cert.serial());
}

bool CertIdentifier::names(const TolvaneX509& cert) const {
  // A key identifier decides alone. Without one, both serial number and issuer must agree, since a
  // number is unique for one issuer at most.
  return keyId.empty() ? hasSerialOf(cert) && isSameName(issuer, cert.issuer()) : keyId == cert.subjectKeyId();
}

std::string CertIdentifier::serialNumber() const {
  StringBuffer text;
  // The octets are encoded as they stand in the message, with a leading zero if there is one: 00
  // 8F gives 008F.
  DataBuffer::hexEncodeToSb(reinterpret_cast<const uint8_t*>(serial.data()), serial.size(), false, text);
  return std::string(text.view());
}

std::string CertIdentifier::issuerCN() const {
  StringBuffer text;
  if (DerItem value; findNameAttribute(issuer, kOidCommonName, value)) appendAsnText(value, text);
  return std::string(text.view());
}

std::string CertIdentifier::issuerDN() const {
  StringBuffer text;
  // Whatever appendNameText() reports is dropped, as this text serves a search and not a check.
  LogNull quiet;
  appendNameText(issuer, {.includeNames = false}, text, quiet);
  return std::string(text.view());
}

// Two attributes with the same identifier give null, and so does one attribute with two values,
// because it would be open which of them counts. A constructed value is turned down as its content
// would be nested items and not the value. The pointer leads into attributes and holds until that
// list changes.
const DerItem* SignerInfo::onlyValueOf(std::string_view oid, AsnTag tag) const {
  const CmsAttribute* found = nullptr;
  for (const CmsAttribute& attribute : attributes) {
    if (attribute.oid != oid) continue;
    if (found) return nullptr;
    found = &attribute;
  }
  return found && found->hasOneValue && found->value.is(tag) && !found->value.constructed ? &found->value : nullptr;
}

// Every field is taken by its position. A reader that searched for the attributes could be shown others than those that
// are hashed.
bool SignerInfo::read(const DerItem& sequence, LogBase& log) {
  const LogContextExitor context(log, "SignerInfo");
  DerReader fields(sequence.content, DerReader::Ber);
  DerItem item;
  if (!sequence.is(AsnTag::Sequence) || !fields.read(AsnTag::Integer, item) || !certId.read(fields))
    return refuse("Failed to get signing certificate's serial number from SignerInfo.", log);
  if (!digestAlgorithm.read(fields)) return refuse("Failed to get digest algorithm identifier in SignerInfo", log);
  if (fields.readContext(0, item)) {
    // CMS hashes the signed attributes together with a tag and length, so the whole item is kept
    // and not just its content.
    signedAttributes = item.whole;
    if (uint8_t(item.whole[0]) != der::kTagged || !readAttributes(fields.inside(item), attributes))
      return refuse("The signed attributes of the SignerInfo are damaged.", log);
  }
  if (!signatureAlgorithm.read(fields))
    return refuse("Failed to get digest encryption algorithm identifier in SignerInfo", log);
  if (!fields.read(AsnTag::OctetString, item) || item.constructed)
    return refuse("Failed to get encrypted digest bytes in SignerInfo", log);
  signature = item.content;
  // The result is ignored because this field may be missing. It still has to be consumed, or
  // atEnd() would take it for an additional field.
  fields.readContext(1, item);  // unsigned attributes
  if (!fields.atEnd()) return refuse("The SignerInfo has additional fields.", log);

  // These three attributes may be missing or unusable without making the signer malformed; the
  // field then stays empty. A signing time that is no UTCTime, such as a GeneralizedTime, is left
  // out in this way.
  if (const DerItem* value = onlyValueOf(kOidContentType, AsnTag::Oid)) {
    contentType = value->content;
    logOid("contentType", contentType, log);
  }
  if (const DerItem* value = onlyValueOf(kOidMessageDigest, AsnTag::OctetString)) {
    messageDigest = value->content;
    log.LogDataHex("messageDigestHex", messageDigest.data(), messageDigest.size());
  }
  if (const DerItem* value = onlyValueOf(kOidSigningTime, AsnTag::UtcTime)) {
    signingTime = value->content;
    log.LogData("signingTime", std::string(signingTime).c_str());
  }
  // Set last, so each earlier return leaves the signer marked as not well formed, even if some of
  // its fields are filled.
  return isWellFormed = true;
}

bool RecipientInfo::read(const DerItem& sequence, LogBase& log) {
  const LogContextExitor context(log, "RecipientInfo");
  // The other kinds of recipient in CMS carry a context tag instead of SEQUENCE. They are
  // legitimate, hence a note in the log and no error.
  if (!sequence.is(AsnTag::Sequence)) {
    log.LogInfo("Skipping a recipient that does not use key transport.");
    return false;
  }
  DerReader fields(sequence.content, DerReader::Ber);
  DerItem item;
  if (!fields.read(AsnTag::Integer, item) || !certId.read(fields))
    return refuse("Failed to load issuer/serial ASN.1", log);
  if (!keyEncryptionAlgorithm.read(fields)) return refuse("Failed to load the algorithm identifier XML.", log);
  if (!fields.read(AsnTag::OctetString, item) || !fields.atEnd())
    return refuse("Expected 4 parts in RecipientInfo", log);
  encryptedKey = item.content;
  if (encryptedKey.empty()) return refuse("The encrypted key is missing.", log);
  log.LogDataInt64("encryptedKeyNumBytes", int64_t(encryptedKey.size()));
  return true;
}

}  // namespace tolvane
