#include "pki/cms/cms_algorithms.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/cipher/rc2.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/random/random.h"
#include "docs/json/cls_json_object.h"
#include "pki/asn1/der_parts.h"
#include "text/base64.h"

namespace tolvane {

namespace {

constexpr OidBytes kOidMgf1("1.2.840.113549.1.1.8");

constexpr int kSingleDesBits = 40;  // how callers ask for single DES; some senders' keys are that short
constexpr uint32_t kSingleDesKeyBytes = 8;
constexpr int kLongestKeyBits = 1024;
constexpr uint32_t kUsualRc2Bits = 128;

// The identifier in an explicit tag. Its OID is empty when there is something else.
AlgorithmIdentifier algorithmIn(std::string_view bytes) {
  DerReader reader(bytes, DerReader::Ber);
  AlgorithmIdentifier algorithm;
  algorithm.read(reader);
  return algorithm;
}

std::string hashAndMask(std::string_view hashOid, std::string_view maskHashOid, bool withNull) {
  return der::tagged(0, {buildSigAlgIdAsn(hashOid, withNull)}) +
         der::tagged(1, {der::sequence({der::oid(kOidMgf1), buildSigAlgIdAsn(maskHashOid, withNull)})});
}

}  // namespace

std::string dottedOid(std::string_view oid) {
  StringBuffer text;
  oidToText(oid, text);
  return std::string(text.view());
}

std::string base64Of(std::string_view bytes) {
  std::string text(base64::encodedSize(bytes.size()), '\0');
  base64::encode(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), reinterpret_cast<uint8_t*>(text.data()));
  return text;
}

void logOid(const char* tag, std::string_view oid, LogBase& log) { log.LogData(tag, dottedOid(oid).c_str()); }

bool AlgorithmIdentifier::read(DerReader& reader) {
  *this = {};
  DerItem sequence, identifier;
  if (!reader.read(AsnTag::Sequence, sequence)) return false;
  DerReader parts = reader.inside(sequence);
  if (!parts.read(AsnTag::Oid, identifier)) return false;
  oid = identifier.content;
  return parts.next(parameters) || parts.atEnd();
}

void AlgorithmIdentifier::logAlgorithmIdentifier(LogBase& log) const {
  const LogContextExitor context(log, "AlgorithmIdentifier");
  logOid("oid", oid, log);
  if (oid != kOidRsaesOaep && oid != kOidRsassaPss) return;
  const RsaParameters rsa(*this);
  if (const HashAlgorithm* hash = HashAlgorithm::withOid(rsa.hashOid)) log.LogData("rsaPaddingHashAlg", hash->name);
  if (const HashAlgorithm* hash = HashAlgorithm::withOid(rsa.maskHashOid)) log.LogData("mgfHashAlg", hash->name);
}

RsaParameters::RsaParameters(const AlgorithmIdentifier& algorithm)
    : hashOid(HashAlgorithm::withId(kHashSha1)->oid), maskOid(kOidMgf1), maskHashOid(hashOid) {
  DerReader fields = berInside(algorithm.parameters);
  DerItem field, salt;
  if (fields.readContext(0, field)) hashOid = algorithmIn(field.content).oid;
  if (fields.readContext(1, field)) {
    const AlgorithmIdentifier mask = algorithmIn(field.content);
    maskOid = mask.oid;
    maskHashOid = algorithmIn(mask.parameters.whole).oid;
  }
  if (!fields.readContext(2, field)) return;
  if (berInside(field).read(AsnTag::Integer, salt))
    salt.getInt(saltLength);
  else
    label = algorithmIn(field.content).parameters.content;
}

int hashIdOrSha1(std::string_view oid) {
  const HashAlgorithm* const hash = HashAlgorithm::withOid(oid);
  return hash ? hash->id : kHashSha1;
}

std::string buildSigAlgIdAsn(std::string_view oid, bool withNull) {
  return der::sequence({der::oid(oid), withNull ? der::kNull : ""});
}

std::string buildPssAlgIdAsn(std::string_view hashOid, uint32_t saltLength) {
  return der::sequence({der::oid(kOidRsassaPss), der::sequence({hashAndMask(hashOid, hashOid, false),
                                                                der::tagged(2, {der::integer(saltLength)})})});
}

std::string buildOaepAlgIdAsn(std::string_view hashOid, std::string_view maskHashOid) {
  return der::sequence({der::oid(kOidRsaesOaep), der::sequence({hashAndMask(hashOid, maskHashOid, true)})});
}

int ContentCipher::cipherId() const { return m_kind->id; }

bool ContentCipher::setContentEncryptionAlg(int cipherId, int keyBits, LogBase& log) {
  uint32_t fixedBytes = 0;
  if (cipherId == kCipherAes) fixedBytes = keyBits <= 128 ? 16 : keyBits <= 192 ? 24 : 32;
  if (cipherId == kCipherDes) fixedBytes = keyBits == kSingleDesBits ? kSingleDesKeyBytes : 24;
  m_kind = CipherForm::withKey(cipherId, fixedBytes);
  if (!m_kind) {
    log.LogError("Unsupported encryption algorithm for PKCS7.");
    log.LogDataLong("encryptionAlgId", cipherId);
    return false;
  }
  if (!fixedBytes && (keyBits < 8 || keyBits > kLongestKeyBits))
    return refuse("The key length must be between 8 and 1024 bits.", "keyLength", keyBits, log);
  m_keyBytes = fixedBytes ? fixedBytes : uint32_t(keyBits) / 8;
  // Of the lengths below 256 bits only a few have a version number.
  const uint32_t bits = uint32_t(keyBits);
  m_rc2Bits = bits < 256 && rc2VersionOfBits(bits) == bits ? kUsualRc2Bits : bits;
  m_iv.resize(m_kind->ivBytes);
  return fillGlobalRandomBytes(m_iv.size(), m_iv.data());
}

std::string ContentCipher::toAsn() const {
  std::string parameters = m_iv.empty() ? std::string(der::kNull) : der::octets(m_iv);
  if (cipherId() == kCipherRc2) parameters = der::sequence({der::integer(rc2VersionOfBits(m_rc2Bits)), parameters});
  return der::sequence({der::oid(m_kind->oid), parameters});
}

bool ContentCipher::readParameters(DerItem parameters) {
  if (m_kind->ivBytes == 0) return true;
  if (cipherId() == kCipherRc2) {
    DerReader parts = berInside(parameters);
    DerItem number;
    int64_t version;
    if (!parts.read(AsnTag::Integer, number) || !number.getInt(version) || version < 0 || version > kLongestKeyBits ||
        !parts.next(parameters))
      return false;
    m_rc2Bits = rc2BitsOfVersion(uint32_t(version));
    if (version < 256 && m_rc2Bits == version) return false;
  }
  m_iv = parameters.content;
  return parameters.is(AsnTag::OctetString) && m_iv.size() == m_kind->ivBytes;
}

bool ContentCipher::getByAlgorithmIdentifier(const AlgorithmIdentifier& algorithm, uint32_t keyBytes, LogBase& log) {
  const LogContextExitor context(log, "getByAlgorithmIdentifier", log.m_verboseLogging);
  logOid("algId_oid", algorithm.oid, log);
  m_kind = CipherForm::withOid(algorithm.oid);
  if (!m_kind) {
    log.LogError("Unrecognized OID for symmetric encryption algorithm.");
    logOid("oid", algorithm.oid, log);
    return false;
  }
  log.LogInfo(m_kind->label);
  if (!readParameters(algorithm.parameters)) return refuse("Invalid or unsupported AlgorithmIdentifier", log);
  m_keyBytes = m_kind->keyBytes ? m_kind->keyBytes : keyBytes;
  report(log);
  const bool isShortDes = m_kind->keyBytes == kSingleDesKeyBytes && keyBytes * 8 == kSingleDesBits;
  if (keyBytes > 0 && keyBytes * 8 <= kLongestKeyBits && (keyBytes == m_keyBytes || isShortDes)) return true;
  log.LogError("The content key does not have the length that its algorithm needs.");
  return refuse("Failed to decrypt symmetric key.", log);
}

void ContentCipher::report(LogBase& log) const {
  ClsJsonObject* const json = log.getLastJsonData();
  if (!json) return;
  LogNull quiet;
  const std::string entry =
      "pkcs7.decrypt[" + std::to_string(std::max(json->sizeOfArray("pkcs7.decrypt", quiet), 0)) + "].alg.";
  const uint32_t bitsPerByte = cipherId() == kCipherDes ? 7 : 8;  // parity does not count
  json->updateString((entry + "name").c_str(), m_kind->reportName, quiet);
  json->updateInt((entry + "keySize").c_str(), int32_t(cipherId() == kCipherRc2 ? m_rc2Bits : m_keyBytes * bitsPerByte),
                  quiet);
}

void ContentCipher::fillSettings(const DataBuffer& key, _qxSymSettings& settings) const {
  settings.m_secretKey.setSecureFlag(true);
  settings.m_secretKey.copyFrom(key);
  settings.setKeyLength(int(m_keyBytes * 8), cipherId());
  settings.m_rc2EffectiveKeyLength = m_rc2Bits;
  settings.setIVBytes(reinterpret_cast<const uint8_t*>(m_iv.data()), uint32_t(m_iv.size()));
}

}  // namespace tolvane
