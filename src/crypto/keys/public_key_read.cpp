// The key holder: telling the forms of key files apart, and finding the kind of key in DER, XML and JSON.
#include "core/log/refuse.h"
#include "core/object/ref.h"
#include "core/string/text_view.h"
#include "crypto/keys/public_key.h"
#include "crypto/keys/putty_key.h"
#include "crypto/keys/ssh_key_text.h"
#include "crypto/secret.h"
#include "docs/json/cls_json_object.h"
#include "pki/asn1/asn1.h"
#include "text/content_coding.h"
#include "xml/cls_xml.h"

namespace tolvane {

static constexpr const char* kInvalidAsn = "Invalid ASN.1 for public/private key";

// Without the dashes it would be one base64 text in some ten thousand.
static bool looksLikePem(const StringBuffer& text) {
  // Four dashes are asked for, not five, so that the SSH2 form "---- BEGIN SSH2 PUBLIC KEY ----"
  // passes as well as "-----BEGIN".
  return text.containsSubstring("----") && text.containsSubstringNoCase("BEGIN");
}

// A hit here merely picks the reader. The two words occur in the root tags that loadAnyXml
// accepts, such as RSAKeyValue or ECCPublicKey, and it is loadAnyXml that checks the root itself.
static bool looksLikeXml(const StringBuffer& text) {
  return text.containsSubstringNoCase("KeyValue") || text.containsSubstringNoCase("PublicKey");
}

// An uncompressed curve point is the byte 4 followed by x and y: 1 + 2 * 32 = 65 bytes for P-256,
// 1 + 2 * 48 = 97 for P-384 and 1 + 2 * 66 = 133 for P-521. A key in DER cannot be mistaken for
// one, because a sequence begins with the byte 0x30.
static bool looksLikePoint(const DataBuffer& bytes) {
  constexpr uint8_t kUncompressed = 4;
  const uint32_t size = bytes.getSize();
  return bytes.firstByte() == kUncompressed && (size == 65 || size == 97 || size == 133);
}

// Numbers can be well-formed and still be zero, as with an RSA modulus encoded as the integer 0.
// The callers ask this after a successful load and inside keepIf, so that such a key counts as a
// failed load.
static bool hasBits(const _qxPublicKey& key, LogBase& log) {
  return key.getBitLength() > 0 || refuse("The numbers of the key are zero.", log);
}

// Tries the textual forms by their marks, from PEM to the OpenSSH line, and hands the input to the
// first that fits; that reader's result is final. Input without a mark is tried as base64 of DER
// and at last as DER itself.
bool _qxPublicKey::loadAnyFormat(bool privateKey, const DataBuffer& bytes, LogBase& log) {
  clear();
  XBurnAfterUsing text;
  XString comment;
  // The mark is dropped for the text tests alone. The last attempt below takes the bytes as they
  // came, since DER is binary and must not pass through a text conversion.
  const std::string_view unmarked = withoutUtf8Mark(bytes.view());
  text.setFromUtf8N(unmarked.data(), unmarked.size());
  const StringBuffer& utf8 = text.getUtf8Sb();
  if (looksLikePem(utf8)) return loadPem(privateKey, text, log);
  if (looksLikeXml(utf8)) return loadAnyXml(utf8, log);
  if (utf8.containsSubstringNoCase("\"kty\"")) return loadAnyJwk(utf8, log);
  // There is no password to pass on here, so a PuTTY file that was encrypted under one fails at
  // its MAC.
  if (looksLikePuttyKey(utf8)) return fromPuttyPrivateKey(text, XString(), *this, comment, log);
  if (looksLikeOpenSshPublicKey(utf8)) return loadOpenSshPublicKey(text, comment, log);
  SecretBytes decoded;
  // Text that happens to decode as base64 need not be a key, so a failure here is not final.
  // loadAnyDer clears the holder when it starts, and the second attempt therefore begins with an
  // empty one.
  if (bytes.is7bit() && ContentCoding::decodeBase64(utf8.getString(), utf8.getSize(), decoded) &&
      loadAnyDer(decoded, log))
    return true;
  return loadAnyDer(bytes, log);
}

// Unlike loadAnyFormat, this ends with base64, because a string cannot carry raw DER, and it also
// accepts the base64 of a bare curve point.
bool _qxPublicKey::loadAnyString(bool privateKey, const XString& text, LogBase& log) {
  clear();
  const StringBuffer& utf8 = text.getUtf8Sb();
  if (looksLikePem(utf8)) return loadPem(privateKey, text, log);
  if (utf8.containsSubstring("\"kty\"")) return loadAnyJwk(utf8, log);
  if (looksLikeXml(utf8)) return loadAnyXml(utf8, log);
  if (looksLikeOpenSshPublicKey(utf8)) return loadPem(privateKey, text, log);
  SecretBytes der;
  if (!ContentCoding::decodeBase64(utf8.getString(), utf8.getSize(), der)) return false;
  log.LogDataUint32("szDer", der.getSize());
  // A bare point has no ASN.1 around it, so it must be picked out before loadAnyDer, which would
  // refuse it.
  return looksLikePoint(der) ? loadEccPublicRaw(der, log) : loadAnyDer(der, log);
}

bool _qxPublicKey::loadEccPublicRaw(const DataBuffer& point, LogBase& log) {
  // The order matters here and in the other readers: m_ecc is null until createKeyOfType has
  // succeeded, and && keeps the load from running without it.
  return keepIf(createKeyOfType(kEcc) && m_ecc->_loadEccPublicRaw(point, log));
}

bool _qxPublicKey::loadAnyDer(const DataBuffer& der, LogBase& log) {
  clear();
  const DecodedAsn node(der.view(), log);
  return node ? loadAnyAsn(*node, log) : refuse(kInvalidAsn, log);
}

// The first two parts tell the forms apart. A sequence first is a public key with its algorithm;
// an integer and then a sequence is a private key whose algorithm comes second; an integer and
// then anything else is a bare key that names no algorithm.
bool _qxPublicKey::loadAnyAsn(Asn1& node, LogBase& log) {
  const LogContextExitor context(log, "loadAnyAsn");
  clear();
  if (!node.isSequence() || node.numAsnParts() < 2) return refuse(kInvalidAsn, log);
  // The count was checked just above, so both parts exist. loadBareAsn and loadEd25519Asn rely on
  // this and use these parts without a test for null.
  Asn1 &first = *node.getAsnPart(0), &second = *node.getAsnPart(1);
  if (!first.isSequence() && !first.isInteger()) return refuse(kInvalidAsn, log);
  if (!first.isSequence() && !second.isSequence()) return keepIf(loadBareAsn(node, log) && hasBits(*this, log));
  return keepIf(loadWrappedAsn(node, first.isSequence() ? first : second, log) && hasBits(*this, log)) ||
         refuse(kInvalidAsn, log);
}

// A sequence that does not name its algorithm is known by its parts.
bool _qxPublicKey::loadBareAsn(Asn1& sequence, LogBase& log) {
  // An RSA public key is n and e. The private one is the version, n, e, d, p, q, two exponents and
  // the coefficient, which makes 9, and a key of more than two primes adds a tenth part, hence the
  // >= below. A DSA key is the version, p, q, g, y and x.
  constexpr int kRsaPublicParts = 2, kRsaPrivateParts = 9;
  constexpr int kDsaParts = 6;
  const int parts = sequence.numAsnParts();
  if (parts == kRsaPublicParts || parts >= kRsaPrivateParts)
    return createKeyOfType(kRsa) && m_rsa->loadRsaPkcs1Asn(sequence, log);
  if (parts == kDsaParts) return createKeyOfType(kDsa) && m_dsa->loadDsaPkcs1Asn(sequence, log);
  if (sequence.getAsnPart(0)->getIntValue() != 1) return refuse(kInvalidAsn, log);  // the version of SEC1
  return createKeyOfType(kEcc) && m_ecc->loadAnyEccAsn(sequence, log);
}

// A SubjectPublicKeyInfo or a PrivateKeyInfo.
bool _qxPublicKey::loadWrappedAsn(Asn1& sequence, Asn1& algorithm, LogBase& log) {
  // The algorithm may be an empty sequence, in which case there is no first part.
  Asn1* const oidNode = algorithm.getAsnPart(0);
  StringBuffer oid;
  if (!oidNode || !oidNode->isOid()) return refuse("No PKCS8 \tAlgorithmIdentifier", log);
  if (!oidNode->getOidStr(oid)) return refuse("Failed to get OID.", log);
  // The whole sequence is passed on, not just the key part, because the parameters of DSA and the
  // name of a curve stand beside the OID.
  if (rsa_key::isRsaOid(oid)) return createKeyOfType(kRsa) && m_rsa->loadRsaPkcs8Asn(sequence, log);
  if (oid.equals("1.2.840.10045.2.1")) return createKeyOfType(kEcc) && m_ecc->loadAnyEccAsn(sequence, log);
  if (oid.equals("1.2.840.10040.4.1")) return createKeyOfType(kDsa) && m_dsa->loadDsaPkcs8Asn(sequence, log);
  if (oid.equals("1.3.101.112")) return loadEd25519Asn(sequence, log);
  return refuse("Unrecognized PKCS8 OID.", "oid", oid, log);
}

bool _qxPublicKey::loadEd25519Asn(Asn1& sequence, LogBase& log) {
  // In the public form the second part is the bit string with the point. In the private form it is
  // the algorithm, and the key follows as the third part.
  Asn1& second = *sequence.getAsnPart(1);
  if (DataBuffer point; second.isBitString())
    return (second.getBitString(point) && point.getSize() == kEd25519KeyBytes && createKeyOfType(kEd25519) &&
            m_ed25519->m_public.appendDb(point)) ||
           refuse(kInvalidAsn, log);
  // The private key is an octet string inside another: tag 04, length 0x20 = 32, then the seed.
  // The outer content must therefore be exactly 2 + 32 = 34 bytes.
  constexpr std::string_view kHeader = "\x04\x20";  // of the octets within the octets
  SecretBytes octets;
  Asn1* const keyNode = sequence.getAsnPart(2);
  if (!keyNode || !keyNode->isOctetString() || !keyNode->getAsnContent(octets) ||
      octets.getSize() != kHeader.size() + kEd25519KeyBytes || !octets.view().starts_with(kHeader))
    return refuse(kInvalidAsn, log);
  const uint8_t* const seed = octets.getData() + kHeader.size();
  // The seed stands in for the public half too, as this form need not carry one; setEd25519Key
  // computes the real one.
  return setEd25519Key(seed, seed, "");
}

// The root tag alone decides the kind of key, and the reader of that kind then gets the whole
// document.
bool _qxPublicKey::loadAnyXml(const StringBuffer& text, LogBase& log) {
  clear();
  const XmlPtr document(ClsXml::createNew());
  if (!document || !document->loadXml(text, true, log)) return refuse("Failed to load XML", log);
  ClsXml& xml = *document;
  const auto rootIs = [&xml](const char* key) { return xml.tagMatches(key, false); };
  if (rootIs("*:RSAKeyValue") || rootIs("*:RSAPublicKey"))
    return keepIf(createKeyOfType(kRsa) && m_rsa->loadAnyXml(xml, log) && hasBits(*this, log));
  if (rootIs("*:DSAKeyValue") || rootIs("*:DSAPublicKey"))
    return keepIf(createKeyOfType(kDsa) && m_dsa->loadAnyXml(xml, log) && hasBits(*this, log));
  if (rootIs("*:ECKeyValue") || rootIs("*:ECCKeyValue") || rootIs("*:ECCPublicKey"))
    return keepIf(createKeyOfType(kEcc) && m_ecc->loadAnyXml(xml, log));
  return refuse("Unrecognized key XML.", log);
}

bool _qxPublicKey::loadAnyJwk(const StringBuffer& text, LogBase& log) {
  clear();
  auto document = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
  if (!document || !document->loadJson(text.view(), log)) return refuse("Failed to load JSON.", log);
  ClsJsonObject& json = *document;
  StringBuffer type;
  if (!json.sbOfPath("kty", type, log)) return refuse("kty member is missing.", log);
  // The type is compared with case, so "rsa" is refused, as are types without a reader here, such
  // as "OKP" and "oct".
  if (type.equals("RSA")) return keepIf(createKeyOfType(kRsa) && m_rsa->loadAnyJwk(json, log) && hasBits(*this, log));
  if (type.equals("EC")) return keepIf(createKeyOfType(kEcc) && m_ecc->loadAnyJwk(json, log));
  log.LogDataSbMax("kty", type, 100);
  return refuse("Unsupported JWK key type.", log);
}

}  // namespace tolvane
