/*
 * Turns a private key into its protected form and back. jksEncrypt lays salt, masked key and check
 * value end to end, and jksDecrypt cuts them apart by length alone. Both mask the key through
 * appendUnderKeyStream, since XOR with the same stream undoes itself, and digestWithPassword makes
 * the blocks of that stream as well as the check value. encapsulateJks encrypts first and then
 * wraps the result in DER.
 */
#include "pki/jks/key_protector.h"

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/xstring.h"
#include "crypto/hash/hash_engine.h"
#include "crypto/random/random.h"
#include "crypto/secret.h"
#include "pki/asn1/der_parts.h"
#include "pki/pkcs12/pkcs8.h"

namespace tolvane {

static constexpr size_t kDigestLength = 20;  // of the salt and the check value too
static constexpr size_t kShortestKey = 17;

// Replaces the digest by that of the password and the bytes, which may be the digest itself.
static void digestWithPassword(const XString& password, std::string_view bytes, DataBuffer& digest) {
  SecretBytes input;
  password.getUtf16Be(false, input);
  // The bytes are copied before the digest is cleared, because they may be a view of that very
  // digest.
  input.append(bytes);
  digest.clear();
  if (digest.appendCharN(0, kDigestLength)) hashOnce(kSha1Engine, input.getData(), input.getSize(), digest.getData());
}

// The first digest comes from the password and the salt, each later one from the password and the
// digest before it. For 45 bytes, new digests are made at i = 0, 20 and 40, and byte 44 is masked
// with byte 4 of the third.
static bool appendUnderKeyStream(const XString& password, std::string_view salt, std::string_view bytes,
                                 DataBuffer& out) {
  SecretBytes stream(salt);
  for (size_t i = 0; i < bytes.size(); i++) {
    if (i % kDigestLength == 0) digestWithPassword(password, stream.view(), stream);
    if (!out.appendChar(uint8_t(bytes[i]) ^ stream.byteAt(i % kDigestLength))) return false;
  }
  return true;
}

bool jksDecrypt(const XString& password, const DataBuffer& protectedKey, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "jksDecrypt");
  out.setSecureFlag(true);
  out.clear();
  const std::string_view bytes = protectedKey.view();
  // The least is 17 + 40 = 57 bytes, so the subtraction below can't wrap. Of 100 bytes, 0 to 19
  // are the salt, 20 to 79 the key and 80 to 99 the check value.
  if (bytes.size() < kShortestKey + 2 * kDigestLength) return false;
  const size_t keyLength = bytes.size() - 2 * kDigestLength;
  if (!appendUnderKeyStream(password, bytes.substr(0, kDigestLength), bytes.substr(kDigestLength, keyLength), out))
    return false;
  SecretBytes check;
  // The check value covers the plain key, so it can be compared only after decrypting. Under a
  // wrong password out holds noise by now, which is wiped below.
  digestWithPassword(password, out.view(), check);
  if (constantTimeEquals(check.getData(), check.getSize(), bytes.data() + kDigestLength + keyLength, kDigestLength))
    return true;
  log.LogError("Password is incorrect.");
  out.secureClear();
  return false;
}

bool jksEncrypt(const XString& password, const DataBuffer& plain, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "jksEncrypt");
  out.clear();
  if (plain.getSize() < kShortestKey) return false;
  DataBuffer salt, check;
  if (!appendGlobalRandomBytes(kDigestLength, salt)) return refuse("Failed to generate random data.", log);
  digestWithPassword(password, plain.view(), check);
  return out.appendDb(salt) && appendUnderKeyStream(password, salt.view(), plain.view(), out) && out.appendDb(check);
}

bool encapsulateJks(const DataBuffer& pkcs8Der, const XString& password, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "encapsulateJks");
  out.clear();
  DataBuffer protectedKey;
  if (!jksEncrypt(password, pkcs8Der, protectedKey, log)) return refuse("JKS encrypt failed.", log);
  return writeEncryptedPkcs8(der::sequence({der::oid(kJksKeyProtector), der::kNull}), protectedKey, out) ||
         refuse("PKCS8 encode to DER failed.", log);
}

}  // namespace tolvane
