/*
 * Finds the object identifier for an algorithm that a provider describes. The class held in its
 * number separates digests from ciphers; within a class the name is compared first, and the number
 * or the key length settles the rest. A default may be appended even on failure, so callers must
 * go by the returned value and not by whether there is text.
 */
#include "crypto/cipher/crypto_alg.h"

namespace tolvane {

namespace {
struct Oid {
  const char* name;
  const char* oid;
};
constexpr Oid kHashes[] = {
    {"sha1", "1.3.14.3.2.26"},           {"sha-1", "1.3.14.3.2.26"},    {"sha", "1.3.14.3.2.18"},
    {"md5", "1.2.840.113549.2.5"},       {"md4", "1.2.840.113549.2.4"}, {"md2", "1.2.840.113549.2.2"},
    {"GOST R 34.11-94", "1.2.643.2.2.9"}};
constexpr Oid kCiphers[] = {{"des", "1.3.14.3.2.7"},
                            {"3des", "1.2.840.113549.3.7"},
                            {"3DES TWO KEY", "1.2.840.113549.3.7"},
                            {"rc2", "1.2.840.113549.3.2"},
                            {"GOST 28147-89", "1.2.643.2.2.21"}};
// The lowest bits of an ALG_ID count the algorithms of its class.
constexpr uint32_t kNumberMask = 0x1FF, kSha256 = 12, kSha384 = 13, kSha512 = 14;
}  // namespace

bool CryptoAlg::getOid(StringBuffer& out) const {
  const auto isNamed = [this](const char* name) { return m_name.equalsIgnoreCase(name); };
  if (isHash()) {
    for (const Oid& entry : kHashes)
      if (isNamed(entry.name)) return out.append(entry.oid);
    // SHA-2 goes by number, not by name: 0x800C has class 4, a digest, and 0x800C & 0x1FF = 12
    // selects SHA-256.
    switch (m_algorithmId & kNumberMask) {
      case kSha256:
        return out.append("2.16.840.1.101.3.4.2.1");
      case kSha384:
        return out.append("2.16.840.1.101.3.4.2.2");
      case kSha512:
        return out.append("2.16.840.1.101.3.4.2.3");
    }
    out.append("1.3.14.3.2.26");
    return false;
  }
  if (!isEncryption()) return false;
  for (const Oid& entry : kCiphers)
    if (isNamed(entry.name)) return out.append(entry.oid);
  if (m_name.endsWith("c4") || m_name.endsWith("C4")) return out.append("1.2.840.113549.3.4");
  if (isNamed("aes") || isNamed("aes 128") || isNamed("aes 192") || isNamed("aes 256")) {
    // The key length decides, not the number in the name; a length other than 128 or 192 gets the
    // identifier for 256 bits.
    return out.append(m_keyLength == 128   ? "2.16.840.1.101.3.4.1.2"
                      : m_keyLength == 192 ? "2.16.840.1.101.3.4.1.22"
                                           : "2.16.840.1.101.3.4.1.42");
  }
  out.append("1.2.840.113549.3.2");
  return false;
}

}  // namespace tolvane
