// The file forms of an RSA key.
#include "crypto/rsa/rsa_key.h"

#include <algorithm>
#include <span>
#include <string>

#include "core/log/refuse.h"
#include "crypto/keys/public_key.h"
#include "crypto/secret.h"
#include "docs/json/cls_json_object.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/der_writer.h"
#include "xml/cls_xml.h"

namespace tolvane {
namespace {

// The numbers in the order of PKCS#1, with their names in a JSON Web Key and in XML.
constexpr struct Field {
  // A pointer to a member, so that one loop can read, write, copy or clear these numbers in
  // whichever key it is given.
  mp_int rsa_key::*number;
  const char* jwk;
  const char* xml;
} kFields[] = {{&rsa_key::n, "n", "Modulus"}, {&rsa_key::e, "e", "Exponent"},    {&rsa_key::d, "d", "D"},
               {&rsa_key::p, "p", "P"},       {&rsa_key::q, "q", "Q"},           {&rsa_key::dP, "dp", "DP"},
               {&rsa_key::dQ, "dq", "DQ"},    {&rsa_key::qInv, "qi", "InverseQ"}};
constexpr std::span<const Field> kAllFields = kFields;
// Both spans depend on the table's order: n and e first, then the six private numbers.
// toRsaPublicKeyJwk also picks n and e by their index.
constexpr std::span<const Field> kPublicFields = kAllFields.first(2), kPrivateFields = kAllFields.subspan(2);

// A modulus of zero stands for a key that isn't loaded.
bool checkHasKey(const rsa_key& key, LogBase& log) { return !key.n.isZero() || refuse("No RSA key is loaded.", log); }

bool checkPrivate(const rsa_key& key, LogBase& log) { return key.isPrivate() || refuse("Not a private key.", log); }

constexpr uint32_t kWithOtherPrimes = 1;  // a version

// Builds the structure from its end to its start: other primes, numbers in reverse order, version,
// and the header last. A new number in kFields therefore needs no change here, but its place in
// the table decides its place in the DER.
bool writePkcs1(const rsa_key& key, bool withPrivate, DataBuffer& out) {
  const std::span<const Field> fields = withPrivate ? kAllFields : kPublicFields;
  const bool hasOthers = withPrivate && !key.otherPrimes.isEmpty();
  DerWriter writer;
  // These bytes are a complete DER element, kept by loadRsaPkcs1Asn, and go back unchanged.
  if (hasOthers) writer.bytes(key.otherPrimes.view());
  for (auto field = fields.rbegin(); field != fields.rend(); ++field) rsa_key::writeInteger(key.*field->number, writer);
  if (withPrivate) writer.integer(hasOthers ? "\x01" : "");  // the version
  // Only now does writer.size() cover the whole content, which the header has to state.
  writer.header(AsnTag::Sequence, writer.size());
  out.setSecureFlag(true);
  return writer.appendTo(out);
}

// The content of the AlgorithmIdentifier: rsaEncryption and NULL.
constexpr char kAlgorithmBytes[] = "\x06\x09\x2A\x86\x48\x86\xF7\x0D\x01\x01\x01\x05\x00";
// The length is given explicitly because the bytes end in a real zero, at which a view made from
// the bare pointer would stop. The - 1 drops just the literal's own terminator.
constexpr std::string_view kAlgorithm(kAlgorithmBytes, sizeof kAlgorithmBytes - 1);
constexpr char kPssOid[] = "1.2.840.113549.1.1.10";
constexpr std::string_view kPssAlgorithm = "\x06\x09\x2A\x86\x48\x86\xF7\x0D\x01\x01\x0A";  // without parameters
// Both PKCS#8 writers use this, so a key limited to PSS is still limited after it is written and
// loaded again.
std::string_view algorithmOf(const rsa_key& key) { return key.allowsOnlyPss ? kPssAlgorithm : kAlgorithm; }

// Base64url has no character that JSON would need escaped, so the value goes between the quotes as
// it is.
bool appendJwkMember(const rsa_key& key, const Field& field, StringBuffer& out) {
  return out.append3("\"", field.jwk, "\":\"") && mp_int::toBase64Url(key.*field.number, out) && out.appendChar('"');
}

bool writeJwk(const rsa_key& key, std::span<const Field> fields, StringBuffer& out) {
  out.append("{\"kty\":\"RSA\"");
  for (const Field& field : fields) {
    if (!out.appendChar(',') || !appendJwkMember(key, field, out)) return false;
  }
  return out.appendChar('}');
}

// A sign byte stays where it makes the length even: .NET wants each number in the full length of its prime or modulus.
bool appendXmlElement(const rsa_key& key, const Field& field, StringBuffer& out) {
  const mp_int& number = key.*field.number;
  size_t length = size_t(mp_int::unsignedByteLength(number));
  // A number of 1016 bits fills 127 bytes and its top bit is set, so it gets a zero in front and
  // takes 128. A 2048-bit modulus has an even 256 bytes and the exponent 65537 has only 17 bits,
  // so both keep their length.
  if (mp_int::countBits(number) % 8 == 0 && length % 2) length++;
  SecretBytes bytes;
  return mp_int::appendPaddedBytes(number, length, bytes) && out.append3("<", field.xml, ">") &&
         out.appendBase64(bytes.getData(), bytes.getSize()) && out.append3("</", field.xml, ">");
}

// Wipes the text when a writer failed midway, so that no part of a key stays behind in out.
bool keepIf(bool written, StringBuffer& out) {
  if (!written) out.secureClear();
  return written;
}

// Whether the primes make the modulus, and d undoes e under both.
bool checkNumbersFit(const rsa_key& key, LogBase& log) {
  mp_int result;
  bool fit = mp_int::mul(key.p, key.q, result) == 0 && mp_int::compare(result, key.n) == 0;
  // Testing e * d against p - 1 and q - 1 separately accepts each valid d, whether it was reduced
  // by their product or by their least common multiple. With p = 11, q = 3, e = 3 and d = 7, the
  // product 21 leaves 1 under both 10 and 2.
  for (const mp_int* prime : {&key.p, &key.q}) {
    mp_int order;
    fit = fit && mp_int::subDigit(*prime, 1, order) == 0 && mp_int::mulMod(key.e, key.d, order, result) == 0 &&
          mp_int::compareDigit(result, 1) == 0;
  }
  return fit || refuse("The numbers of the RSA key don't belong together.", log);
}

// A key whose private numbers are incomplete is a public key.
template <class Read>
bool readFields(rsa_key& key, bool mayBePrivate, Read read, LogBase& log) {
  key.clear();
  const bool hasKey = std::all_of(kPublicFields.begin(), kPublicFields.end(), read);
  // all_of stops at the first number that can't be read, so keyType becomes 1 only when all six
  // private ones are there.
  key.keyType = hasKey && mayBePrivate && std::all_of(kPrivateFields.begin(), kPrivateFields.end(), read);
  // A complete private key whose numbers contradict each other is refused, not reduced to its
  // public half.
  if (!hasKey || (key.isPrivate() && !checkNumbersFit(key, log))) {
    key.clear();
    return false;
  }
  // Removes what was read before a gap: a key with D but without P must not keep its D while it
  // counts as public.
  if (!key.isPrivate()) key.dropPrivateNumbers();
  return true;
}

}  // namespace

// Copying stops at the first number that fails, so after false this key may hold a mixture of both
// and shouldn't be used.
bool rsa_key::copyFrom(const rsa_key& other) {
  keyType = other.keyType;
  allowsOnlyPss = other.allowsOnlyPss;
  copyKeyAttributes(other);
  return otherPrimes.copyFrom(other.otherPrimes) &&
         std::all_of(kAllFields.begin(), kAllFields.end(),
                     [&](const Field& field) { return mp_int::copy(other.*field.number, this->*field.number) == 0; });
}

// The modulus, the exponent and allowsOnlyPss stay, so what remains is a usable public key.
void rsa_key::dropPrivateNumbers() {
  keyType = 0;
  for (const Field& field : kPrivateFields) mp_int::zero(this->*field.number);
  otherPrimes.clear();
}

bool rsa_key::isRsaOid(const StringBuffer& oid) {
  return oid.equals("1.2.840.113549.1.1.1") ||  // rsaEncryption
         oid.equals(kPssOid) ||                 // RSASSA-PSS
         oid.equals("1.2.840.113549.1.1.11");   // sha256WithRSAEncryption, which some writers put here
}

bool rsa_key::loadRsaDer(const DataBuffer& der, LogBase& log) {
  const LogContextExitor context(log, "loadRsaDer");
  const DecodedAsn node(der.view(), log);
  return node && rsa_loadAnyAsn(*node, log);
}

bool rsa_key::rsa_loadAnyAsn(Asn1& node, LogBase& log) {
  const LogContextExitor context(log, "rsa_loadAnyAsn");
  if (!node.isSequence() || node.numAsnParts() < 2) return refuse("Invalid ASN.1 for RSA key", log);
  // In PKCS#8 the algorithm is a sequence, at part 0 of a public key and at part 1, behind the
  // version, of a private one. PKCS#1 has integers in both places. The count checked above makes
  // both parts available.
  const bool namesAlgorithm = node.getAsnPart(0)->isSequence() || node.getAsnPart(1)->isSequence();
  return namesAlgorithm ? loadRsaPkcs8Asn(node, log) : loadRsaPkcs1Asn(node, log);
}

bool rsa_key::loadRsaPkcs1Asn(Asn1& node, LogBase& log) {
  const LogContextExitor context(log, "loadRsaPkcs1Asn");
  clear();
  // A public key has just two parts, n and e. A private one needs at least nine, the version and
  // eight numbers, so three to eight parts are refused below.
  const bool withPrivate = node.numAsnParts() > 2;
  const std::span<const Field> fields = withPrivate ? kAllFields : kPublicFields;
  int index = withPrivate ? 1 : 0;  // behind the version
  if (!node.isSequence() || node.numAsnParts() < index + int(fields.size()))
    return refuse("Invalid ASN.1 for PKCS1 RSA key", log);
  for (const Field& field : fields) {
    Asn1& part = *node.getAsnPart(index++);
    if (!part.isInteger() || !part.getAsnMpInt(this->*field.number)) {
      // Numbers read before the bad one must not stay behind as half a key.
      clear();
      return refuse("Failed to parse RSA bignums", log);
    }
  }
  keyType = withPrivate;
  // After the loop, index is 9 for a private key, the place of the additional primes. They are
  // kept as DER, not parsed, and only when the version is 1 and the part exists.
  return !withPrivate || node.getAsnPart(0)->getIntValue() != kWithOtherPrimes || index == node.numAsnParts() ||
         node.getAsnPart(index)->EncodeToDer(otherPrimes, false, log);
}

bool rsa_key::loadRsaPkcs8Asn(Asn1& node, LogBase& log) {
  const LogContextExitor context(log, "loadRsaPkcs8Asn");
  const auto invalid = [&log](const char* reason) {
    log.LogError("Invalid PKCS8 ASN.1 for RSA key");
    return refuse(reason, log);
  };
  clear();
  if (node.numAsnParts() == 0) return invalid("part 0 is missing.");
  // A public key begins with the algorithm's sequence, a private one with the version number.
  const bool isPublic = node.getAsnPart(0)->isSequence();
  // The path counts parts from 1 while getAsnPart counts from 0: "21" is the first part of the
  // second part, the OID inside the algorithm.
  Asn1* const oidNode = node.getPartByIndexPath(isPublic ? "11" : "21");
  Asn1* const keyNode = node.getAsnPart(isPublic ? 1 : 2);
  if (!keyNode) return invalid(isPublic ? "BITSTRING is missing." : "OCTETSTRING is missing");
  if (!oidNode) return invalid("OID is missing.");
  if (!oidNode->isOid() || (!keyNode->isBitString() && !keyNode->isOctetString()))
    return invalid("Unexpected ASN.1 types for OID or BITSTRING/OCTETSTRING.");
  StringBuffer oid;
  if (!oidNode->getOidStr(oid)) return invalid("Failed to get the OID.");
  if (!isRsaOid(oid)) return refuse("The OID is not for RSA.", log);

  SecretBytes pkcs1;
  if (!(isPublic ? keyNode->getBitString(pkcs1) : keyNode->getAsnContent(pkcs1)))
    return invalid("The key has no bytes.");
  // Both forms wrap a PKCS#1 structure, so the same loader reads it, and its number of parts
  // decides whether the key is private.
  const DecodedAsn inner(pkcs1.view(), log);
  if (!inner || !loadRsaPkcs1Asn(*inner, log)) return false;
  // Has to follow loadRsaPkcs1Asn, which starts by clearing the key.
  allowsOnlyPss = oid.equals(kPssOid);
  if (!isPublic) readKeyAttributes(node, log);
  return true;
}

bool rsa_key::loadAnyJwk(ClsJsonObject& json, LogBase& log) {
  const LogContextExitor context(log, "loadAnyJwk");
  // With "oth" present this is false, which makes readFields load only the public numbers; the
  // load itself can still succeed.
  const bool hasTwo = !json.hasMember("oth") || refuse("Private JWKs with more than two primes are not used.", log);
  const auto read = [&](const Field& field) { return jwkMemberToMpInt(json, field.jwk, this->*field.number, log); };
  return readFields(*this, hasTwo && json.hasMember("d"), read, log);
}

bool rsa_key::loadAnyXml(ClsXml& xml, LogBase& log) {
  const LogContextExitor context(log, "loadAnyXml");
  const auto read = [&](const Field& field) {
    // The temporary string lives until the call returns, so its c_str() stays valid that long.
    return xmlChildToMpInt(xml, (std::string("*:") + field.xml).c_str(), this->*field.number, log);
  };
  return readFields(*this, xml.hasChildWithTag("*:P"), read, log);
}

// The JWK and XML writers go through kFields alone and would drop the additional primes without
// notice, so they ask here first.
bool rsa_key::hasTwoPrimes(LogBase& log) const {
  return otherPrimes.isEmpty() || refuse("This key has more than two primes: only DER and PEM can hold it.", log);
}

bool rsa_key::toRsaPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toMcnBwoc7CchvszbDqhSbf");
  // Emptied before the checks, so a refused key leaves no earlier result in out.
  out.clear();
  return checkPrivate(*this, log) && writePkcs1(*this, true, out);
}

bool rsa_key::toRsaPkcs1PublicKeyDer(DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toRsaPkcs1PublicKeyDer");
  out.clear();
  return checkHasKey(*this, log) && writePkcs1(*this, false, out);
}

bool rsa_key::toRsaPkcs8PrivateKeyDer(DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toYwxNnmj4KanywwoSfpLsr");
  out.clear();
  DataBuffer pkcs1;
  return checkPrivate(*this, log) && writePkcs1(*this, true, pkcs1) &&
         writePrivateKeyInfo(algorithmOf(*this), pkcs1.view(), out);
}

bool rsa_key::toRsaPkcs8PublicKeyDer(DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toRsaPkcs8PublicKeyDer");
  out.clear();
  DataBuffer pkcs1;
  return checkHasKey(*this, log) && writePkcs1(*this, false, pkcs1) &&
         writePublicKeyInfo(algorithmOf(*this), pkcs1.view(), out);
}

bool rsa_key::toRsaPrivateKeyPem(bool pkcs1, StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toRsaPrivateKeyPem");
  DataBuffer der;
  // Returns before out is written, so a failure leaves its former content, unlike in the JWK and
  // XML writers.
  if (!(pkcs1 ? toRsaPkcs1PrivateKeyDer(der, log) : toRsaPkcs8PrivateKeyDer(der, log))) return false;
  _qxPublicKey::derToPem(pkcs1 ? "RSA PRIVATE KEY" : "PRIVATE KEY", der, out);
  return true;
}

bool rsa_key::toRsaPublicKeyPem(bool pkcs1, StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toRsaPublicKeyPem");
  DataBuffer der;
  if (!(pkcs1 ? toRsaPkcs1PublicKeyDer(der, log) : toRsaPkcs8PublicKeyDer(der, log))) return false;
  _qxPublicKey::derToPem(pkcs1 ? "RSA PUBLIC KEY" : "PUBLIC KEY", der, out);
  return true;
}

bool rsa_key::toRsaPrivateKeyJwk(StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toRsaPrivateKeyJwk");
  out.clear();
  return keepIf(checkPrivate(*this, log) && hasTwoPrimes(log) && writeJwk(*this, kAllFields, out), out);
}

bool rsa_key::toRsaPublicKeyJwk(bool thumbprintOrder, StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toRsaPublicKeyJwk");
  out.clear();
  if (!checkHasKey(*this, log)) return false;
  if (!thumbprintOrder) return keepIf(writeJwk(*this, kPublicFields, out), out);
  // A JWK thumbprint is a hash over the members in alphabetical order without spaces: e, kty, n.
  // writeJwk puts kty first and n before e, which would give another hash.
  return keepIf(out.appendChar('{') && appendJwkMember(*this, kPublicFields[1], out) &&
                    out.append(",\"kty\":\"RSA\",") && appendJwkMember(*this, kPublicFields[0], out) &&
                    out.appendChar('}'),
                out);
}

bool rsa_key::toRsaPrivateKeyXml(StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toRsaPrivateKeyXml");
  out.clear();
  bool ok = checkPrivate(*this, log) && hasTwoPrimes(log) && out.append("<RSAKeyValue>");
  // Once a step fails, ok keeps the remaining rounds from appending, and keepIf then wipes the
  // text.
  for (const Field& field : kAllFields) ok = ok && out.append("\r\n\t") && appendXmlElement(*this, field, out);
  return keepIf(ok && out.append("\r\n</RSAKeyValue>"), out);
}

bool rsa_key::toRsaPublicKeyXml(StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toRsaPublicKeyXml");
  out.clear();
  // The public form has its own root element and no line breaks, unlike the private one.
  bool ok = checkHasKey(*this, log) && out.append("<RSAPublicKey>");
  for (const Field& field : kPublicFields) ok = ok && appendXmlElement(*this, field, out);
  return keepIf(ok && out.append("</RSAPublicKey>"), out);
}

}  // namespace tolvane
