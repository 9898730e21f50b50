// The algorithms of CMS messages and their identifiers. Object identifiers are content octets (asn1/oid.h) unless they
// are called text; what is built is DER. Any thread.
#pragma once
#include <string>

#include "crypto/cipher/cipher_registry.h"
#include "crypto/hash/hash_registry.h"
#include "pki/asn1/der_reader.h"
#include "pki/asn1/oid.h"

namespace tolvane {

inline constexpr OidBytes kOidRsaEncryption("1.2.840.113549.1.1.1"), kOidRsaesOaep("1.2.840.113549.1.1.7"),
    kOidRsassaPss("1.2.840.113549.1.1.10"), kOidSha256WithRsa("1.2.840.113549.1.1.11"), kOidGostDigest("1.2.643.2.2.9");

std::string dottedOid(std::string_view oid);   // empty for octets that are no identifier
std::string base64Of(std::string_view bytes);  // on one line
void logOid(const char* tag, std::string_view oid, LogBase& log);

// An identifier as it was read: slices of the message.
struct AlgorithmIdentifier {
  bool read(DerReader& reader);  // the next item
  void logAlgorithmIdentifier(LogBase& log) const;

  std::string_view oid;
  DerItem parameters;  // without tag and content when there are none
};

// The parameters of RSASSA-PSS or RSAES-OAEP, with the defaults for what they leave out.
struct RsaParameters {
  explicit RsaParameters(const AlgorithmIdentifier& algorithm);

  std::string_view hashOid, maskOid, maskHashOid;
  int64_t saltLength = 20;
  std::string_view label;
};

int hashIdOrSha1(std::string_view oid);
std::string buildSigAlgIdAsn(std::string_view oid, bool withNull);
std::string buildPssAlgIdAsn(std::string_view hashOid, uint32_t saltLength);
std::string buildOaepAlgIdAsn(std::string_view hashOid, std::string_view maskHashOid);

// The cipher of the content of an envelope.
class ContentCipher {
 public:
  // For a new message: the nearest key length that has an identifier, and a fresh IV.
  bool setContentEncryptionAlg(int cipherId, int keyBits, LogBase& log);
  uint32_t keyBytes() const { return m_keyBytes; }
  std::string toAsn() const;

  // For a message that was read, with the length of the key that it brought. Adds an entry to the log's JSON.
  bool getByAlgorithmIdentifier(const AlgorithmIdentifier& algorithm, uint32_t keyBytes, LogBase& log);

  int cipherId() const;
  bool isPadded() const { return cipherId() != kCipherArc4; }
  void fillSettings(const DataBuffer& key, _qxSymSettings& settings) const;

 private:
  bool readParameters(DerItem parameters);
  void report(LogBase& log) const;

  const CipherForm* m_kind = nullptr;
  uint32_t m_keyBytes = 0;
  uint32_t m_rc2Bits = 0;  // the effective length
  std::string m_iv;
};

}  // namespace tolvane
