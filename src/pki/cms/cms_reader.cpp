// Loading a message: its wrapping and the content of each type.
#include <algorithm>

#include "core/log/refuse.h"
#include "pki/asn1/der_parts.h"
#include "pki/certstore/system_certs.h"
#include "pki/cms/cms_model.h"
#include "pki/pkcs12/pbe.h"

namespace tolvane {
namespace {

// readContentInfo compares all octets of an OID but the last with this prefix and takes the last
// one as the Type. For 1.2.840.113549.1.7.2 the 2 is left, which is kSignedData.
constexpr OidBytes kOidPkcs7("1.2.840.113549.1.7");  // the type is its next arc
constexpr OidBytes kOidTstInfo("1.2.840.113549.1.9.16.1.4");

// For each type: the messages when it cannot be loaded, and when it is asked for data that it does not have.
constexpr struct {
  const char* notLoaded;
  // Null keeps getData silent. Only signed and enveloped data have a text, since loading them
  // leaves m_data empty; data and encrypted data fill it, and the other types are refused while
  // loading.
  const char* noData;
} kMessages[] = {
    {},
    {"Failed to load PKCS7_DATA XML", nullptr},
    {"Failed to load PKCS7_SIGNED_DATA XML", "Pkcs7_SignedData getData."},
    {"Failed to load PKCS7_ENVELOPED_DATA XML", "Pkcs7_EnvelopedData getData."},
    {"Failed to load PKCS7_SE_DATA XML", nullptr},
    {"Failed to load PKCS7_DIGESTED_DATA XML", nullptr},
    {"Failed to load PKCS7_ENCRYPTED_DATA XML", nullptr},
};

// The fields of a content that follow its version.
bool enterContent(const DerItem& sequence, DerReader& fields) {
  // Set even if the check below fails, so callers must stop on false. The version must be present
  // as an INTEGER, but its value is not compared with anything.
  fields = berInside(sequence);
  DerItem version;
  return sequence.is(AsnTag::Sequence) && fields.read(AsnTag::Integer, version);
}

// Tells the two kinds of signature apart by the [0] field: if it is there, the message carries its
// content, and if not, the caller must supply it. Missing content is thus no error here, while
// anything after [0] is.
bool readEncapsulatedContent(DerReader& reader, Pkcs7_SignedData& out, LogBase& log) {
  DerItem info, type, wrapping, first;
  if (!reader.read(AsnTag::Sequence, info)) return refuse("No ContentInfo found.", log);
  DerReader parts = reader.inside(info);
  const bool hasType = parts.read(AsnTag::Oid, type);
  const bool isOpaque = parts.readContext(0, wrapping);
  if (!hasType || !parts.atEnd()) return refuse("Unexpected ContentInfo..", log);
  out.contentType = type.content;
  log.LogInfo(isOpaque ? "This is an opaque signature." : "This is a detached signature.");
  if (!isOpaque) return true;

  out.content = wrapping;
  // PKCS#7, unlike CMS, allows any item here. Its content octets are what is signed.
  if (DerReader held = parts.inside(wrapping);
      wrapping.constructed && held.next(first) && !first.is(AsnTag::OctetString)) {
    if (!held.atEnd()) return refuse("Unexpected ContentInfo..", log);
    // Takes the item without its tag and length: of a SEQUENCE with the octets 30 03 02 01 05, the
    // octets 02 01 05 are digested. Clearing the flag presents them as one plain run of octets,
    // not as pieces to be joined.
    out.content = first;
    out.content.constructed = false;
  }
  if (type.content == kOidPkcs7Data)
    log.LogInfo("Recovered original content.");
  else if (type.content == kOidTstInfo)
    log.LogInfo("Recovered original TSTINfo content.");
  else
    logOid("oid", type.content, log);
  return true;
}

// The algorithm and the cipher text, as enveloped and encrypted data hold them.
bool readEncryptedContentInfo(DerReader& reader, DerItem& algorithm, DerItem& cipherText) {
  DerItem info, type;
  if (!reader.read(AsnTag::Sequence, info)) return false;
  DerReader parts = reader.inside(info);
  // Each read moves the reader on, so the order is fixed. The cipher text may be tagged [0] or be
  // a plain OCTET STRING, but it has to be there and has to be last.
  return parts.read(AsnTag::Oid, type) && parts.read(AsnTag::Sequence, algorithm) &&
         (parts.readContext(0, cipherText) || parts.read(AsnTag::OctetString, cipherText)) && parts.atEnd();
}

}  // namespace

// Appends to the lists of this object, so they must start out empty; Pkcs7::clear sees to that
// before each load.
bool Pkcs7_SignedData::read(const DerItem& sequence, LogBase& log) {
  const LogContextExitor context(log, "loadSignedDataXml");
  DerReader fields;
  DerItem list, item;
  if (!enterContent(sequence, fields) || !fields.read(AsnTag::Set, list))
    return refuse("Failed to find XML path to DigestAlgorithmIdentifiers", log);
  for (DerReader algorithms = fields.inside(list); !algorithms.atEnd();) {
    if (!digestAlgorithms.emplace_back().read(algorithms)) return refuse("Failed to load AlgorithmIdentifier", log);
    digestAlgorithms.back().logAlgorithmIdentifier(log);
  }
  log.LogDataInt64("NumDigestAlgorithmIdentifiers", int64_t(digestAlgorithms.size()));
  if (!readEncapsulatedContent(fields, *this, log)) return false;

  if (fields.readContext(0, list)) {
    for (DerReader certs = fields.inside(list); certs.next(item);) {
      if (item.is(AsnTag::Sequence)) certificates.push_back(item.whole);  // the others are attribute certificates
    }
  }
  // The result is dropped because the field is optional. The call is still needed to step over it,
  // or the SET of signers would not be next.
  fields.readContext(1, list);  // revocation lists
  if (!fields.read(AsnTag::Set, list) || !fields.atEnd()) return refuse("Failed to find XML path to SignedData", log);
  // A signer that cannot be read still takes its place in signerInfos; verification later passes
  // over those that are not isWellFormed. The loop ends at the first item that is no SEQUENCE, and
  // the check of atEnd then reports the damage.
  DerReader signers = fields.inside(list);
  while (signers.read(AsnTag::Sequence, item)) signerInfos.emplace_back().read(item, log);
  log.LogDataInt64("numSigners", int64_t(signerInfos.size()));
  return signers.atEnd() || refuse("The list of SignerInfos is damaged.", log);
}

bool Pkcs7_EnvelopedData::read(const DerItem& sequence, LogBase& log) {
  const LogContextExitor context(log, "Pkcs7_EnvelopedData");
  DerReader fields;
  DerItem list, item;
  if (!enterContent(sequence, fields)) return refuse("Failed to find XML path to EncryptedContentInfo", log);
  fields.readContext(0, item);  // about the originator
  if (!fields.read(AsnTag::Set, list)) return refuse("Failed to find XML path to RecipientInfos", log);
  if (fields.atEnd()) return refuse("No EncryptedContentInfo found.", log);
  if (!readEncryptedContentInfo(fields, item, encryptedContent))
    return refuse("EncryptedContentInfo not complete.", log);
  if (DerReader algorithm(item.whole, DerReader::Ber); !contentEncryptionAlgorithm.read(algorithm))
    return refuse("Invalid or unsupported AlgorithmIdentifier", log);

  int64_t numRecipients = 0;
  for (DerReader recipients = fields.inside(list); recipients.next(item); numRecipients++) {
    // A recipient that cannot be read is left out and does not end the load: with three
    // recipients, one of them unreadable, 3 is logged and two are kept. The load fails only if
    // none is left, as with an empty set.
    if (RecipientInfo recipient; recipient.read(item, log)) recipientInfos.push_back(recipient);
  }
  log.LogDataInt64("numRecipients", numRecipients);
  return !recipientInfos.empty() || refuse("Some RecipientInfos are not valid.", log);
}

bool Pkcs7::readContentInfo(std::string_view bytes, Type hint, Type& type, DerItem& content, LogBase& log) {
  DerItem whole, first, wrapping;
  if (!DerReader(bytes, DerReader::Ber).next(whole)) return refuse("Failed to decode DER.", log);
  if (!whole.is(AsnTag::Sequence)) return refuse("Expected PKCS7 to begin with a sequence tag.", log);
  DerReader parts = berInside(whole);
  if (!parts.next(first)) return refuse("XML has no first child.", log);
  // A message may also come bare, without the OID that names its type; it then begins with its
  // version. The caller's hint decides the type, and a hint below kData is raised to kData. The
  // whole sequence is passed on, since enterContent reads the version again.
  if (int64_t version; first.is(AsnTag::Integer) && first.getInt(version) && version == 0) {
    type = std::max(hint, kData);
    content = whole;
    return true;
  }
  if (!first.is(AsnTag::Oid)) return refuse("Expected oid tag for 1st child in PKCS7", log);
  const std::string_view oid = first.content;
  // The empty check comes first, as the size minus one and back() need an octet. Octets from 0x80
  // up are refused whether char is signed or not: they are either negative or too large.
  if (oid.empty() || oid.substr(0, oid.size() - 1) != kOidPkcs7 || oid.back() < kData || oid.back() > kEncryptedData) {
    logOid("UnexpectedOid", oid, log);
    return refuse("The message is of no supported content type.", log);
  }
  type = Type(oid.back());
  if (!parts.readContext(0, wrapping) || !wrapping.constructed) return refuse(kMessages[type].notLoaded, log);
  // For the other types next() replaces the wrapping by the first item inside it, and an empty
  // wrapping fails.
  content = wrapping;  // the pieces of data may lie right in it
  return type == kData || parts.inside(wrapping).next(content) || refuse(kMessages[type].notLoaded, log);
}

void Pkcs7::clear() {
  m_type = kNone;
  m_data.secureClear();
  m_signed = {};
  m_enveloped = {};
  m_messageCerts.clear();
  m_signers.clear();
}

bool Pkcs7::loadPkcs7Der(std::string_view bytes, const PbePassword* password, Type hint, SystemCerts* repository,
                         LogBase& log) {
  const LogContextExitor context(log, "loadPkcs7Der");
  clear();
  DerItem content;
  // readContentInfo logs its own reasons, while a failure of loadContent also gets the text of the
  // type. That text is looked up by m_type, so clear() must come after it; clearing leaves no
  // half-read message behind.
  if (!readContentInfo(bytes, hint, m_type, content, log) ||
      !(loadContent(content, password, log) || refuse(kMessages[m_type].notLoaded, log))) {
    clear();
    return false;
  }
  // Without a repository m_messageCerts stays empty, and verification then does not see the
  // certificates of the message.
  if (m_type == kSignedData && repository) extractCertsFromSignedData(*repository, log);
  return true;
}

bool Pkcs7::loadContent(const DerItem& content, const PbePassword* password, LogBase& log) {
  const auto isGost = [](const AlgorithmIdentifier& digest) { return digest.oid == kOidGostDigest; };
  switch (m_type) {
    case kData:
      if (!appendOctets(content, m_data)) return refuse("PKCS7 Data -- contextSpecific child should be octets", log);
      log.LogInfo("PKCS7 Data");
      log.LogDataUint32("dataSize", m_data.getSize());
      return true;
    case kSignedData:
      return m_signed.read(content, log) && (std::ranges::none_of(m_signed.digestAlgorithms, isGost) ||
                                             refuse("GOST signatures are not supported on this platform.", log));
    case kEnvelopedData:
      return m_enveloped.read(content, log);
    case kEncryptedData:
      return pkcs7_passwordDecrypt(content, password, log);
    default:
      return refuse("Digested data and signed-and-enveloped data are not supported.", log);
  }
}

bool Pkcs7::pkcs7_passwordDecrypt(const DerItem& content, const PbePassword* password, LogBase& log) {
  const LogContextExitor context(log, "pkcs7_passwordDecrypt");
  DerReader fields;
  DerItem algorithm, pieces;
  DataBuffer cipherText;
  if (!enterContent(content, fields) || !readEncryptedContentInfo(fields, algorithm, pieces) ||
      !appendOctets(pieces, cipherText))
    return refuse("Failed to get encrypted data from PKCS7 EncryptedData", log);
  log.LogDataUint32("numEncryptedBytes", cipherText.getSize());
  // Without this, anybody could send a message that keeps its reader busy deriving keys.
  if (!password) return refuse("The message is encrypted with a password, and none was given.", log);
  int failPoint;
  // The plain text goes to m_data, the same place as for plain data, so getData serves both.
  if (pbeDecrypt(algorithm, *password, cipherText, m_data, failPoint, log)) return true;
  return refuse("Failed to decrypt the PKCS7 EncryptedData.", "failPoint", failPoint, log);
}

void Pkcs7::extractCertsFromSignedData(SystemCerts& repository, LogBase& log) {
  const LogContextExitor context(log, "extractCertsFromSignedData");
  log.LogDataInt64("numCerts", int64_t(m_signed.certificates.size()));
  for (const std::string_view der : m_signed.certificates) {
    Ref<Certificate> cert = Certificate::createFromX509Ref(TolvaneX509::loadX509Der(der, log));
    if (!cert) continue;
    if (log.m_verboseLogging) {
      const LogContextExitor certContext(log, "certificate");
      XString text;
      cert->x509().getIssuerPart(kOidCommonName, text);
      log.LogDataX("IssuerCN", text);
      cert->getSerialNumber(text);
      log.LogDataX("SerialNum", text);
      cert->getSubjectDN(text, log);
      log.LogDataX("SubjectDN", text);
    }
    // Has to come before the move below, which leaves cert empty.
    repository.addFromMessage(*cert, log);
    m_messageCerts.push_back(std::move(cert));
  }
}

void Pkcs7::getData(DataBuffer& out, LogBase& log) const {
  out.clear();
  out.appendDb(m_data);
  if (kMessages[m_type].noData) log.LogError(kMessages[m_type].noData);
}

// Gives out the signature value of the signer, despite the name. The index counts all of
// signerInfos, damaged ones included. A negative index becomes a huge size_t and so fails the
// range check.
bool Pkcs7::signerDigestAt(int index, DataBuffer& out) const {
  out.clear();
  return size_t(index) < m_signed.signerInfos.size() && out.append(m_signed.signerInfos[size_t(index)].signature);
}

}  // namespace tolvane
