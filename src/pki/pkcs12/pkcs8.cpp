/*
 * Turns PKCS#8 bytes or nodes into loaded keys, and encrypts PKCS#8 under a password. Loading from
 * a node first tells by its shape whether it is encrypted; if so, the bytes are decrypted, decoded
 * again and loaded, and for some schemes this is repeated with the other form of the password.
 * `failPoint` is carried through these steps and moves on as more of the input proves readable, so
 * it has a meaning only after a failure. Writing needs the algorithm's DER and the cipher text,
 * which are joined at the end.
 */
#include "pki/pkcs12/pkcs8.h"

#include "core/log/refuse.h"
#include "crypto/keys/public_key.h"
#include "crypto/random/random.h"
#include "crypto/secret.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/der_parts.h"

namespace tolvane {

// The count is tested first, so that both parts exist when they are looked at. A PrivateKeyInfo
// does not match, as it has at least three parts and starts with a version number.
bool isEncryptedPkcs8(Asn1& node) {
  return node.numAsnParts() == 2 && node.getAsnPart(0)->isSequence() && node.getAsnPart(1)->isOctetString();
}

static bool readCipherText(DerReader& parts, DataBuffer& out) {
  DerItem octets;
  return parts.read(AsnTag::OctetString, octets) && appendOctets(octets, out);
}

static bool loadPrivateKeyInfo(Asn1& node, _qxPublicKey& key, int& failPoint, LogBase& log) {
  if (key.loadAnyAsn(node, log)) return true;
  StringBuffer algorithm;
  // Tells a well-formed key of an unknown kind from mere rubbish: the third part must be an OCTET
  // STRING and the second must start with an OID. getAsnPart counts from 0 but the path counts
  // from 1, so "21" is the first part of the second part.
  if (node.numAsnParts() < 3 || !node.getAsnPart(2)->isOctetString() || !node.getOidByIndexPath("21", algorithm))
    return false;
  failPoint = kFailPointUnknownKey;
  return refuse("The key is of an unknown kind.", "oid", algorithm, log);
}

bool plainPkcs8ToKey(std::string_view der, _qxPublicKey& key, int& failPoint, LogBase& log) {
  key.clear();
  failPoint = 0;
  const DecodedAsn node(der, log);
  return node && loadPrivateKeyInfo(*node, key, failPoint, log);
}

bool decryptPkcs8(std::string_view der, const PbePassword& password, DataBuffer& out, int& failPoint, LogBase& log) {
  failPoint = 0;
  DerReader file(der, DerReader::Ber);
  DerItem info, algorithm;
  // If the outer SEQUENCE cannot be read, an empty reader takes its place, so the next read fails
  // and one error serves both cases.
  DerReader parts = file.read(AsnTag::Sequence, info) ? file.inside(info) : DerReader();
  if (!parts.read(AsnTag::Sequence, algorithm)) {
    log.LogError("Invalid ASN.1 for PKCS8.");
    return false;
  }
  const bool pbes2 = isPbes2(algorithm);
  SecretBytes cipherText;
  if (!readCipherText(parts, cipherText)) {
    failPoint = pbes2 ? 43 : 59;
    return false;
  }
  if (!pbeDecrypt(algorithm, password, cipherText, out, failPoint, log)) return false;
  if (log.m_verboseLogging) log.LogDataUint32("decryptedAsnSize", out.getSize());
  failPoint = pbes2 ? 47 : 62;  // unless more can be read
  return true;
}

bool encryptedPkcs8ToKey(std::string_view der, const PbePassword& password, _qxPublicKey& key, int& failPoint,
                         LogBase& log) {
  key.clear();
  SecretBytes plainText;
  if (!decryptPkcs8(der, password, plainText, failPoint, log)) return false;
  const DecodedAsn node(plainText.view(), log);
  // A wrong password can still yield bytes without an error. If they decode as ASN.1, 47 becomes
  // 64 and 62 becomes 63; loadPrivateKeyInfo may then set kFailPointUnknownKey, which shows that
  // the password was right and keeps the message below out of the log.
  if (node) failPoint = failPoint == 47 ? 64 : 63;
  if (node && loadPrivateKeyInfo(*node, key, failPoint, log)) return true;
  if (failPoint != kFailPointUnknownKey) log.LogError("Password may be incorrect.");
  return false;
}

bool pkcs8AsnToKey(Asn1& node, const PbePassword& password, _qxPublicKey& key, int& failPoint, LogBase& log) {
  const LogContextExitor context(log, "pkcs8AsnToKey");
  key.clear();
  failPoint = 0;
  if (!node.isSequence()) {
    log.LogError("Invalid ASN.1 for PKCS8");
    log.LogHex("tag", node.getTag());
    return false;
  }
  if (node.numAsnParts() == 0) {
    log.LogError("Invalid ASN.1 for PKCS8.");
    return false;
  }
  if (!isEncryptedPkcs8(node)) {
    if (log.m_verboseLogging) log.LogInfo("PKCS8 is not encrypted.");
    return key.loadAnyAsn(node, log);
  }
  DataBuffer der;
  if (!node.EncodeToDer(der, false, log)) return false;
  if (encryptedPkcs8ToKey(der.view(), password, key, failPoint, log)) return true;

  StringBuffer oid;
  // Just the schemes under this OID prefix are tried again. The path "11" leads to the OID in the
  // AlgorithmIdentifier. If otherForm() gives the same form, a second attempt would only repeat
  // the first.
  const bool formMatters = node.getOidByIndexPath("11", oid) && oid.beginsWith("1.2.840.113549.1.12.1.");
  return formMatters && password.otherForm() != password.form &&
         encryptedPkcs8ToKey(der.view(), {password.text, password.otherForm(), password.roundsLeft}, key, failPoint,
                             log);
}

// `algorithm` must be a complete AlgorithmIdentifier in DER. `out` is cleared first, so it must
// not be the buffer that holds either input.
bool writeEncryptedPkcs8(std::string_view algorithm, const DataBuffer& cipherText, DataBuffer& out) {
  out.clear();
  return out.append(der::sequence({algorithm, der::octets(cipherText.view())}));
}

bool encapsulatePbes2(const DataBuffer& pkcs8Der, const XString& password, const Pbes2Params& params, DataBuffer& out,
                      LogBase& log) {
  const LogContextExitor context(log, "encapsulatePbes2");
  out.clear();
  if (log.m_verboseLogging) {
    log.LogDataLong("algorithmId", params.cipherId);
    log.LogDataUint32("numBits", params.keyBits);
    log.LogDataUint32("rc2EffectiveBits", params.rc2EffectiveBits);
    log.LogDataUint32("iterationCount", params.iterations);
    log.LogDataUint32("ivLen", uint32_t(params.iv.size()));
    log.LogDataUint32("saltLen", uint32_t(params.salt.size()));
    log.LogDataUint32("dbDerInSize", pkcs8Der.getSize());
  }
  DataBuffer algorithm;
  SecretBytes cipherText;
  if (!pbes2Encrypt(params, password, pkcs8Der, algorithm, cipherText, log)) return false;
  if (log.m_verboseLogging) log.LogDataUint32("pbes2EncryptedSize", cipherText.getSize());
  return writeEncryptedPkcs8(algorithm.view(), cipherText, out);
}

bool getPkcs8Encrypted(const DataBuffer& pkcs8Der, const XString& password, int cipherId, int keyBits, int ivLength,
                       DataBuffer& out, LogBase& log) {
  constexpr uint32_t kSaltBytes = 8, kIterations = 2048;
  const LogContextExitor context(log, "getPkcs8Encrypted");
  DataBuffer iv, salt;
  // The length of the IV has to suit the cipher and must not be negative, since the cast would
  // make it huge. If random bytes cannot be had, nothing is encrypted.
  return appendGlobalRandomBytesLog(size_t(ivLength), iv, log) && appendGlobalRandomBytesLog(kSaltBytes, salt, log) &&
         encapsulatePbes2(pkcs8Der, password, {cipherId, uint32_t(keyBits), 0, iv.view(), salt.view(), kIterations},
                          out, log);
}

}  // namespace tolvane
