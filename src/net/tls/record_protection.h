// Protects the records of one direction of a TLS connection: HMAC and CBC or RC4, AES-GCM, ChaCha20-Poly1305. A new
// object has no keys and lets everything pass as it is. One thread at a time uses an object.
#pragma once
#include <memory>
#include <optional>

#include "core/log/log_base.h"
#include "crypto/cipher/cipher.h"
#include "crypto/hash/hmac.h"
#include "crypto/secret.h"
#include "net/tls/cipher_suites.h"

namespace tolvane {

enum TlsContentType : uint32_t {
  kTlsChangeCipherSpec = 20,
  kTlsAlert = 21,
  kTlsHandshake = 22,
  kTlsApplicationData = 23,
};

constexpr uint32_t kTlsMaxFragment = 16384;          // of plain bytes
constexpr uint32_t kTlsMaxProtected = 16384 + 2048;  // of a record's content as it travels
constexpr uint32_t kTlsHeaderSize = 5;

// The record that was read last.
struct TlsRawRecord {
  uint32_t m_contentType = 0;
  uint32_t m_majorVersion = 0, m_minorVersion = 0;
  DataBuffer m_content;  // an opened one holds plain bytes, behind the IV that came with them
  uint32_t m_begin = 0;

  std::string_view content() const { return m_content.view().substr(m_begin); }
};

class TlsSecurityParams {
 public:
  bool isActive() const { return m_active; }
  const TlsCipherSuite& cipherSuite() const { return m_cipherSuite; }

  // The keys of one direction, as they lie in the key block.
  bool setKeys(const TlsCipherSuite& suite, uint32_t minorVersion, bool forSending, const uint8_t* macKey,
               const uint8_t* key, const uint8_t* iv, LogBase& log);

  // Appends a whole record with up to kTlsMaxFragment bytes.
  bool encryptRecord(uint32_t contentType, uint32_t minorVersion, const uint8_t* data, uint32_t length, DataBuffer& out,
                     LogBase& log);
  // Replaces the record's content by the plain bytes. False: nobody may look at it, and the peer gets bad_record_mac.
  bool decryptRecord(TlsRawRecord& record, LogBase& log);

 private:
  void macHeader(uint32_t contentType, uint32_t minorVersion, size_t length, uint8_t* out) const;
  void computeMac(const uint8_t* header, const uint8_t* data, size_t length, uint8_t* out) const;
  void makeNonce(const uint8_t* explicitNonce, uint8_t* nonce) const;
  uint32_t encryptAead(uint32_t contentType, uint32_t minorVersion, const uint8_t* data, uint32_t length, uint8_t* out);
  bool encryptWithMac(uint32_t contentType, uint32_t minorVersion, const uint8_t* data, uint32_t length, uint8_t* out,
                      uint32_t& size);
  bool decryptAead(TlsRawRecord& record, LogBase& log);
  bool decryptAndCheckMac(TlsRawRecord& record, LogBase& log);

  bool m_active = false;
  TlsCipherSuite m_cipherSuite;
  uint32_t m_minorVersion = 0;  // decides about the form of the records, whatever their headers say
  uint64_t m_seqNum = 0;
  SecretBytes m_fixedIv;
  SecretBytes m_macKey;           // for SSL 3.0
  std::optional<HmacKey> m_hmac;  // for TLS
  _qxSymSettings m_symSettings;
  _qxCryptContext m_cryptContext;
  std::unique_ptr<_qxCrypt> m_crypt;
  LogNull m_quiet;  // the ciphers would write some lines for each record
};

}  // namespace tolvane
