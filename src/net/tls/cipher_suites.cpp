/*
 * Holds the table of cipher suites and works out which of them, and which protocol versions, a
 * connection may use. Each row joins the number, name and key exchange of a suite to a Bulk, which
 * gives the cipher, hashes and lengths that several suites share. allowedCipherSuites turns a text
 * with commas into an ordered list of pointers into this table, and findCipherSuite looks up a
 * single number. setProtocolVersions stands apart from the table and sets the range of versions
 * from a code.
 */
#include "net/tls/cipher_suites.h"

#include <algorithm>

#include "core/string/text_view.h"
#include "crypto/cipher/cipher.h"
#include "crypto/hash/hash_registry.h"
#include "net/connection/cls_tls.h"
#include "net/tls/tls_protocol.h"

namespace tolvane {

namespace {

// What a suite does with the records.
struct Bulk {
  int32_t cipher;
  uint32_t mode;
  // macHash is 0 where the cipher authenticates the records itself. prfHash serves the derivation
  // of keys in TLS 1.2.
  int32_t macHash, prfHash;
  // All in bytes. ivLength is the part that comes from the key derivation, recordIvLength the part
  // sent with each record, and tagLength what an authenticating cipher adds in place of a MAC.
  uint32_t macLength, keyLength, ivLength, recordIvLength, tagLength;
};

constexpr Bulk kChaCha = {kCipherChaCha, kModeAead, 0, kHashSha256, 0, 32, 12, 0, 16};
// The nonce of 12 bytes is made of 4 derived ones and 8 from the record, while ChaCha20 above
// derives all 12 and sends none.
constexpr Bulk kAes128Gcm = {kCipherAes, kModeGcm, 0, kHashSha256, 0, 16, 4, 8, 16};
constexpr Bulk kAes256Gcm = {kCipherAes, kModeGcm, 0, kHashSha384, 0, 32, 4, 8, 16};
// The name of the suite speaks of SHA-1, but that is just the MAC; TLS 1.2 derives the keys of
// such suites with SHA-256.
constexpr Bulk kAes128Sha = {kCipherAes, kModeCbc, kHashSha1, kHashSha256, 20, 16, 16, 16, 0};
constexpr Bulk kAes256Sha = {kCipherAes, kModeCbc, kHashSha1, kHashSha256, 20, 32, 16, 16, 0};
constexpr Bulk kAes128Sha256 = {kCipherAes, kModeCbc, kHashSha256, kHashSha256, 32, 16, 16, 16, 0};
constexpr Bulk kAes256Sha256 = {kCipherAes, kModeCbc, kHashSha256, kHashSha256, 32, 32, 16, 16, 0};
constexpr Bulk kAes256Sha384 = {kCipherAes, kModeCbc, kHashSha384, kHashSha384, 48, 32, 16, 16, 0};
// Three DES keys of 8 bytes each make up the 24.
constexpr Bulk kTripleDesSha = {kCipherDes2, kModeCbc, kHashSha1, kHashSha256, 20, 24, 8, 8, 0};
constexpr Bulk kDesSha = {kCipherDes, kModeCbc, kHashSha1, kHashSha256, 20, 8, 8, 8, 0};
// A stream cipher keeps its state from record to record, so there is no IV of either sort.
constexpr Bulk kRc4Sha = {kCipherArc4, TlsCipherSuite::kModeStream, kHashSha1, kHashSha256, 20, 16, 0, 0, 0};
constexpr Bulk kRc4Md5 = {kCipherArc4, TlsCipherSuite::kModeStream, kHashMd5, kHashSha256, 16, 16, 0, 0, 0};

// The values go in by position and many have the same type, so a changed order of members in
// TlsCipherSuite would compile and mix up the lengths.
constexpr TlsCipherSuite suite(uint16_t id, const char* name, TlsKeyExchange keyExchange, const Bulk& b) {
  return {id,        name,        keyExchange, b.cipher,   b.mode,           b.macHash,
          b.prfHash, b.macLength, b.keyLength, b.ivLength, b.recordIvLength, b.tagLength};
}

// The order is the preference of both roles.
constexpr TlsCipherSuite kSuites[] = {
    suite(0xCCA8, "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256", kKxEcdheRsa, kChaCha),
    suite(0xCCA9, "TLS_ECDHE_ECDSA_WITH_CHACHA20_POLY1305_SHA256", kKxEcdheEcdsa, kChaCha),
    suite(0xCCAA, "TLS_DHE_RSA_WITH_CHACHA20_POLY1305_SHA256", kKxDheRsa, kChaCha),
    suite(0xC013, "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA", kKxEcdheRsa, kAes128Sha),
    suite(0x0033, "TLS_DHE_RSA_WITH_AES_128_CBC_SHA", kKxDheRsa, kAes128Sha),
    suite(0x002F, "TLS_RSA_WITH_AES_128_CBC_SHA", kKxRsa, kAes128Sha),
    suite(0xC014, "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA", kKxEcdheRsa, kAes256Sha),
    suite(0x0039, "TLS_DHE_RSA_WITH_AES_256_CBC_SHA", kKxDheRsa, kAes256Sha),
    suite(0x0035, "TLS_RSA_WITH_AES_256_CBC_SHA", kKxRsa, kAes256Sha),
    suite(0xC027, "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA256", kKxEcdheRsa, kAes128Sha256),
    suite(0x0067, "TLS_DHE_RSA_WITH_AES_128_CBC_SHA256", kKxDheRsa, kAes128Sha256),
    suite(0x003C, "TLS_RSA_WITH_AES_128_CBC_SHA256", kKxRsa, kAes128Sha256),
    suite(0x006B, "TLS_DHE_RSA_WITH_AES_256_CBC_SHA256", kKxDheRsa, kAes256Sha256),
    suite(0x003D, "TLS_RSA_WITH_AES_256_CBC_SHA256", kKxRsa, kAes256Sha256),
    suite(0xC028, "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA384", kKxEcdheRsa, kAes256Sha384),
    suite(0xC02F, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", kKxEcdheRsa, kAes128Gcm),
    suite(0x009E, "TLS_DHE_RSA_WITH_AES_128_GCM_SHA256", kKxDheRsa, kAes128Gcm),
    suite(0x009C, "TLS_RSA_WITH_AES_128_GCM_SHA256", kKxRsa, kAes128Gcm),
    suite(0xC030, "TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384", kKxEcdheRsa, kAes256Gcm),
    suite(0x009F, "TLS_DHE_RSA_WITH_AES_256_GCM_SHA384", kKxDheRsa, kAes256Gcm),
    suite(0x009D, "TLS_RSA_WITH_AES_256_GCM_SHA384", kKxRsa, kAes256Gcm),
    suite(0xC009, "TLS_ECDHE_ECDSA_WITH_AES_128_CBC_SHA", kKxEcdheEcdsa, kAes128Sha),
    suite(0xC023, "TLS_ECDHE_ECDSA_WITH_AES_128_CBC_SHA256", kKxEcdheEcdsa, kAes128Sha256),
    suite(0xC00A, "TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA", kKxEcdheEcdsa, kAes256Sha),
    suite(0xC024, "TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA384", kKxEcdheEcdsa, kAes256Sha384),
    suite(0xC012, "TLS_ECDHE_RSA_WITH_3DES_EDE_CBC_SHA", kKxEcdheRsa, kTripleDesSha),
    suite(0x0016, "TLS_DHE_RSA_WITH_3DES_EDE_CBC_SHA", kKxDheRsa, kTripleDesSha),
    suite(0x000A, "TLS_RSA_WITH_3DES_EDE_CBC_SHA", kKxRsa, kTripleDesSha),
    suite(0xC011, "TLS_ECDHE_RSA_WITH_RC4_128_SHA", kKxEcdheRsa, kRc4Sha),
    suite(0x0005, "TLS_RSA_WITH_RC4_128_SHA", kKxRsa, kRc4Sha),
    suite(0x0004, "TLS_RSA_WITH_RC4_128_MD5", kKxRsa, kRc4Md5),
    suite(0x0015, "TLS_DHE_RSA_WITH_DES_CBC_SHA", kKxDheRsa, kDesSha),
    suite(0x0009, "TLS_RSA_WITH_DES_CBC_SHA", kKxRsa, kDesSha),
};

}  // namespace

std::span<const TlsCipherSuite> tlsCipherSuites() { return kSuites; }

// The result points into the static table and stays valid; an unknown number gives null.
const TlsCipherSuite* findCipherSuite(uint32_t id) {
  const auto* found = std::ranges::find(kSuites, id, &TlsCipherSuite::m_id);
  return found == std::end(kSuites) ? nullptr : found;
}

const char* namedCurveName(uint32_t id) {
  static constexpr const char* names[] = {"sect163k1", "sect163r1", "sect163r2", "sect193r1", "sect193r2",
                                          "sect233k1", "sect233r1", "sect239k1", "sect283k1", "sect283r1",
                                          "sect409k1", "sect409r1", "sect571k1", "sect571r1", "secp160k1",
                                          "secp160r1", "secp160r2", "secp192k1", "secp192r1", "secp224k1",
                                          "secp224r1", "secp256k1", "secp256r1", "secp384r1", "secp521r1"};
  // The names begin at number 1, so 23 gives "secp256r1". For 0 the unsigned subtraction wraps to
  // the largest value, and the one comparison refuses it together with everything above 25.
  return id - 1 < std::size(names) ? names[id - 1] : nullptr;
}

void TlsProtocol::setProtocolVersions(int32_t sslProtocolCode) {
  struct Policy {
    int32_t code;
    // Minor versions: 0 is SSL 3.0, 1 is TLS 1.0, 2 is TLS 1.1 and 3 is TLS 1.2.
    uint32_t highest, lowest;
    bool exact;
  };
  static constexpr Policy policies[] = {
      {kSsl30, 0, 0, true},         {kTls10, 1, 1, true},          {kTls11, 2, 2, true},
      {kTls12, 3, 3, true},         {kTls10OrHigher, 3, 1, false}, {kTls11OrHigher, 3, 2, false},
      {kTls12OrHigher, 3, 3, true}, {kTls11OrLower, 2, 1, true},   {kTls10OrLower, 1, 0, true}};
  // Stays in force for any code that the table doesn't have, and allows everything from SSL 3.0 to
  // TLS 1.2.
  Policy policy = {kSslDefault, 3, 0, false};
  for (const Policy& p : policies)
    if (p.code == sslProtocolCode) policy = p;
  m_reqMinorVersion = policy.highest;
  m_minMinorVersion = policy.lowest;
  m_exactVersion = policy.exact;
}

// The suites come in the order of the words, and for each word in that of the table. With
// "aes256,aes128" every suite with a key of 32 bytes stands before the first with 16.
std::vector<const TlsCipherSuite*> TlsProtocol::allowedCipherSuites(std::string_view allowed,
                                                                    uint32_t highestMinorVersion, LogBase& log) {
  std::vector<const TlsCipherSuite*> suites;
  const auto addIf = [&](auto fits) {
    for (const TlsCipherSuite& s : kSuites) {
      // GCM suites need TLS 1.2, so below it they are left out even when they are asked for by
      // their full name.
      if (s.isGcm() && highestMinorVersion < 3) continue;
      // All pointers lead into kSuites, so comparing addresses finds duplicates. A suite named
      // twice keeps its first place: "gcm,all" puts the GCM suites in front and adds the others
      // behind them.
      if (fits(s) && std::ranges::find(suites, &s) == suites.end()) suites.push_back(&s);
    }
  };
  const auto addCipher = [&](int32_t cipher, uint32_t keyLength) {
    // The mode is not looked at, so "aes128" brings suites with CBC as well as with GCM.
    addIf([=](const TlsCipherSuite& s) { return s.m_cipher == cipher && s.m_keyLength == keyLength; });
  };
  const auto addAll = [&] { addIf([](const TlsCipherSuite&) { return true; }); };

  bool restricts = false;
  for (std::string_view rest = allowed; !rest.empty();) {
    const size_t comma = rest.find(',');
    const std::string_view token = trimmedView(rest.substr(0, comma));
    // Without a further comma the rest becomes empty, which ends the loop after this word.
    rest = comma == rest.npos ? std::string_view() : rest.substr(comma + 1);
    const auto is = [=](auto... names) { return (sameNoCase(token, names) || ...); };
    // These are no ciphers. The settings have taken note of the sizes, and renegotiation is secure or refused.
    if (token.empty() || is("rsa512", "rsa1024", "rsa2048", "secure-renegotiation", "secureRenegotiate")) continue;
    // Set before the word is recognised. A text of nothing but unknown words therefore allows no
    // suite, where a spelling mistake would otherwise allow them all.
    restricts = true;
    if (beginsNoCase(token, "TLS_")) {
      addIf([=](const TlsCipherSuite& s) { return sameNoCase(token, s.m_name); });
    } else if (is("all")) {
      addAll();
    } else if (is("best-practices")) {
      // Leaves out RC4, DES and triple DES.
      addIf([](const TlsCipherSuite& s) { return s.m_cipher == kCipherAes || s.m_cipher == kCipherChaCha; });
    } else if (is("rc4", "arc4", "arcfour")) {
      addCipher(kCipherArc4, 16);
    } else if (is("3des-cbc", "3des")) {
      addCipher(kCipherDes2, 24);
    } else if (is("aes128-cbc", "aes128")) {
      addCipher(kCipherAes, 16);
    } else if (is("aes256-cbc", "aes256")) {
      addCipher(kCipherAes, 32);
    } else if (is("aes")) {
      // The longer key is added first because the order of adding is the order of preference.
      addCipher(kCipherAes, 32);
      addCipher(kCipherAes, 16);
    } else if (is("gcm")) {
      addIf([](const TlsCipherSuite& s) { return s.isGcm(); });
    } else {
      log.LogDataSb("unrecognizedAllowedCipher", StringBuffer(token));
    }
  }
  // Reached with an empty text, or with one that has only words such as "rsa2048", which say
  // nothing about ciphers.
  if (!restricts) addAll();
  return suites;
}

}  // namespace tolvane
