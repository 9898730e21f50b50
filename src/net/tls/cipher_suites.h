// The cipher suites that the engine speaks, in the order in which it prefers them, and the elliptic curves by number.
// Constant tables: any thread may read them.
#pragma once
#include <cstdint>
#include <span>

namespace tolvane {

enum TlsKeyExchange : uint32_t { kKxNone = 0, kKxRsa = 1, kKxDheRsa = 3, kKxEcdheRsa = 8, kKxEcdheEcdsa = 10 };

struct TlsCipherSuite {
  uint16_t m_id = 0;
  const char* m_name = "NULL";
  uint32_t m_keyExchange = kKxNone;
  int32_t m_cipher = 5;       // a CipherId; kCipherNone
  uint32_t m_cipherMode = 0;  // a CipherMode, or kModeStream
  int32_t m_macHash = 0;      // a HashId; 0: the cipher authenticates by itself
  int32_t m_prfHash = 0;      // a HashId, for TLS 1.2
  uint32_t m_macLength = 0;
  uint32_t m_keyLength = 0;       // lengths in bytes
  uint32_t m_ivLength = 0;        // of the part of the key block that is the IV
  uint32_t m_recordIvLength = 0;  // what each record carries from TLS 1.1 on; in CBC mode the size of a block, too
  uint32_t m_tagLength = 0;

  static constexpr uint32_t kModeStream = 99;

  bool isDhe() const { return m_keyExchange == kKxDheRsa; }
  bool isEcdhe() const { return m_keyExchange == kKxEcdheRsa || m_keyExchange == kKxEcdheEcdsa; }
  bool isCbc() const { return m_id != 0 && m_cipherMode == 0; }
  bool isGcm() const { return m_cipherMode == 6; }
  bool isChaCha() const { return m_cipherMode == 7; }
  // GCM, ChaCha20 and the hashes SHA-256 and SHA-384 came with TLS 1.2: no older version may choose them.
  bool needsTls12() const { return isGcm() || isChaCha() || m_macLength > 20; }
};

std::span<const TlsCipherSuite> tlsCipherSuites();
const TlsCipherSuite* findCipherSuite(uint32_t id);  // null for a suite that the table lacks

enum TlsNamedCurve : uint32_t { kCurveSecp256k1 = 22, kCurveP256 = 23, kCurveP384 = 24, kCurveP521 = 25 };
const char* namedCurveName(uint32_t id);  // null for a number without a name

}  // namespace tolvane
