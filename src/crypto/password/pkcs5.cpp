/*
 * Derives keys from passwords and encrypts or decrypts with them. The PBES1 and PBES2 methods each
 * lead to one function for both directions, which derives the key, fills the cipher settings and
 * hands them to a shared last step that creates the cipher. The scheme of Java key stores has its
 * own derivation but ends in the same step. The outputs are emptied before the input is read, so
 * an output must not be the same buffer as an input.
 */
#include "crypto/password/pkcs5.h"

#include <algorithm>
#include <cstring>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "crypto/cipher/aes.h"
#include "crypto/cipher/factory.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/md.h"
#include "crypto/password/pbkdf2.h"

namespace tolvane {

bool Pkcs5::Pbkdf1(const char* password, const char* hashName, const DataBuffer& salt, int rounds, int keyLength,
                   DataBuffer& out) {
  const int hashId = hashIdFromLooseName(hashName);
  const uint32_t length = hashDigestLength(hashId);
  uint8_t digest[64];
  HashState first(*hashEngineFor(hashId == kHashGost ? kHashSha1 : hashId));
  first.update(password, safeStrlen(password));
  first.update(salt.getData(), salt.getSize());
  first.final(digest);
  // Starts at 1 because the hash of password and salt was the first round; a count of 0 or less
  // therefore still gives one. Each round replaces the digest by its own hash.
  for (int i = 1; i < rounds; i++) hashBytes(digest, length, hashId, digest);
  out.clear();
  // Cut to what is there: 32 bytes asked of a digest of 20 give 20. A negative length counts as 0
  // and gives an empty key, not an error.
  const bool ok = out.append(digest, std::min(length, uint32_t(std::max(keyLength, 0))));
  explicit_bzero(digest, sizeof digest);
  return ok;
}

// Both forms of PBKDF2 end here. The password may hold zero bytes when it comes with a length from
// a DataBuffer, while the text form ends at the first one.
static bool derive(const void* password, size_t length, const char* hashName, const DataBuffer& salt, int rounds,
                   int keyLength, DataBuffer& out, LogBase& log) {
  LogContextExitor scope(log, "Pbkdf2");
  out.clear();
  // No key wanted is a success with empty output. This also keeps negative lengths out of the
  // casts below.
  if (keyLength <= 0) return true;
  // The key is written straight into the reserved room, so no second copy of it needs wiping. The
  // bytes belong to the buffer only after addToSize.
  uint8_t* key = out.getAppendPtr(size_t(keyLength));
  if (!key) return false;
  pbkdf2(hashIdFromLooseName(hashName), password, length, salt.getData(), salt.getSize(), uint32_t(std::max(rounds, 1)),
         key, size_t(keyLength));
  return out.addToSize(uint32_t(keyLength));
}

bool Pkcs5::Pbkdf2(const DataBuffer& password, const char* hashName, const DataBuffer& salt, int rounds, int keyLength,
                   DataBuffer& out, LogBase& log) {
  return derive(password.getData(), password.getSize(), hashName, salt, rounds, keyLength, out, log);
}

bool Pkcs5::Pbkdf2Text(const char* password, const char* hashName, const DataBuffer& salt, int rounds, int keyLength,
                       DataBuffer& out, LogBase& log) {
  return derive(password, safeStrlen(password), hashName, salt, rounds, keyLength, out, log);
}

namespace {

// CBC mode and the padding of PKCS#5, which are what new settings have.
struct Settings : _qxSymSettings {
  // The key length is in bits here, unlike in the derivations. The IV is emptied because the
  // callers append theirs, and anything before it would shift it.
  Settings(int keyBits, int rc2EffectiveBits) {
    m_iv.clear();
    m_keyLength = keyBits;
    m_rc2EffectiveKeyLength = uint32_t(rc2EffectiveBits);
  }
};

// The last step of each scheme that uses a cipher. `scheme` serves only the message logged for an
// unknown cipher id.
bool crypt(bool encrypt, int cipherId, const char* scheme, _qxSymSettings& settings, const DataBuffer& input,
           DataBuffer& out, LogBase& log) {
  const auto cipher = createNewCrypt(cipherId);
  if (!cipher) {
    StringBuffer reason;
    reason.append3("Encryption algorithm ID is invalid for ", scheme, encrypt ? " encrypt" : " decrypt");
    log.LogError(reason.getString());
    return false;
  }
  return encrypt ? cipher->encryptAll(settings, input, out, log) : cipher->decryptAll(settings, input, out, log);
}

bool pbes1(bool encrypt, const char* password, const char* hashName, int cipherId, const DataBuffer& salt, int rounds,
           const DataBuffer& input, DataBuffer& out, LogBase& log) {
  out.clear();
  DataBuffer derived;
  derived.setSecureFlag(true);
  // 16 bytes serve two purposes: bytes 0 to 7 become the key, bytes 8 to 15 the IV. No IV has to
  // be passed in or stored, because salt, password and rounds determine it.
  if (!Pkcs5::Pbkdf1(password, hashName, salt, rounds, 16, derived)) return false;
  if (cipherId != kCipherDes && cipherId != kCipherRc2) {
    log.LogInfo("Using RC2.  Underlying decryption algorithm for PBES1 must be either DES or RC2.");
    cipherId = kCipherRc2;
  }
  // 64 bits of key, and for RC2 also 64 effective bits.
  Settings settings(64, 64);
  settings.m_secretKey.append(derived.getData(), 8);
  settings.m_iv.append(derived.getData() + 8, 8);
  return crypt(encrypt, cipherId, "PBES1", settings, input, out, log);
}

bool pbes2(bool encrypt, const char* password, const char* hashName, int cipherId, int keyBits, int rc2EffectiveBits,
           const DataBuffer& salt, int rounds, const DataBuffer& iv, const DataBuffer& input, DataBuffer& out,
           LogBase& log) {
  out.clear();
  Settings settings(keyBits, rc2EffectiveBits);
  // The derived key goes directly into the settings. The cipher counts in bits and the derivation
  // in bytes, so 256 becomes 32.
  if (!Pkcs5::Pbkdf2Text(password, hashName, salt, rounds, keyBits / 8, settings.m_secretKey, log)) return false;
  // Key wrap is not a cipher with settings: the derived key wraps or unwraps the input directly,
  // and `iv` is not read.
  if (cipherId == Pkcs5::kPbes2KeyWrap)
    return (encrypt ? aesKeyWrap : aesKeyUnwrap)(settings.m_secretKey, input, out, log);
  settings.m_iv.appendDb(iv);
  return crypt(encrypt, cipherId, "PBES2", settings, input, out, log);
}

}  // namespace

bool Pkcs5::Pbes1Decrypt(const char* password, const char* hashName, int cipherId, int, const DataBuffer& salt,
                         int rounds, const DataBuffer& cipherText, DataBuffer& out, LogBase& log) {
  return pbes1(false, password, hashName, cipherId, salt, rounds, cipherText, out, log);
}

bool Pkcs5::Pbes1Encrypt(const char* password, const char* hashName, int cipherId, const DataBuffer& salt, int rounds,
                         const DataBuffer& plainText, DataBuffer& out, LogBase& log) {
  return pbes1(true, password, hashName, cipherId, salt, rounds, plainText, out, log);
}

bool Pkcs5::Pbes2Decrypt(const char* password, const char* hashName, int cipherId, int keyBits, int rc2EffectiveBits,
                         const DataBuffer& salt, int rounds, const DataBuffer& iv, const DataBuffer& cipherText,
                         DataBuffer& out, LogBase& log) {
  return pbes2(false, password, hashName, cipherId, keyBits, rc2EffectiveBits, salt, rounds, iv, cipherText, out, log);
}

bool Pkcs5::Pbes2Encrypt(const char* password, const char* hashName, int cipherId, int keyBits, int rc2EffectiveBits,
                         const DataBuffer& salt, int rounds, const DataBuffer& iv, const DataBuffer& plainText,
                         DataBuffer& out, LogBase& log) {
  return pbes2(true, password, hashName, cipherId, keyBits, rc2EffectiveBits, salt, rounds, iv, plainText, out, log);
}

// The salt is split into two halves of 4 bytes, and each is hashed with the password `rounds`
// times into 16 bytes. Together that makes 32: 24 for the key and 8 for the IV.
bool Pkcs5::PbeWithMd5AndTripleDes(bool encrypt, const char* password, const DataBuffer& salt, int rounds,
                                   const DataBuffer& input, DataBuffer& out, LogBase& log) {
  LogContextExitor scope(log, "PBEWithMD5AndTripleDES_decrypt");
  out.clear();
  if (salt.getSize() != 8) return refuse("Salt must be 8 bytes.", log);
  // With no round at all the digests would never be filled, and most of the key would be
  // uninitialized memory.
  if (rounds < 1) return refuse("The iteration count must be at least 1.", log);
  uint8_t halves[8];
  memcpy(halves, salt.getData(), 8);
  // Equal halves would give equal digests, so the last third of the key would repeat the first.
  // One half is therefore changed before hashing.
  if (memcmp(halves, halves + 4, 4) == 0) {
    // Java wanted to reverse the first half, and this is what it did. Its later versions do reverse it.
    const uint8_t mixed[4] = {halves[3], halves[0], halves[1], halves[3]};
    memcpy(halves, mixed, 4);
  }
  uint8_t derived[32];
  for (int half = 0; half < 2; half++) {
    uint8_t* const digest = derived + 16 * half;
    memcpy(digest, halves + 4 * half, 4);
    for (int i = 0; i < rounds; i++) {
      _qxMd5 md5;
      // The first round hashes the 4 bytes of salt, later ones the 16 of the last digest, each
      // followed by the password.
      md5.update(digest, i ? 16 : 4);
      md5.update(password, safeStrlen(password));
      md5.final(digest);
    }
  }
  Settings settings(192, 64);
  // Bytes 0 to 23 are three DES keys of 8 bytes; the third starts the second digest, whose last 8
  // bytes are the IV.
  settings.m_secretKey.append(derived, 24);
  settings.m_iv.append(derived + 24, 8);
  explicit_bzero(derived, sizeof derived);
  return crypt(encrypt, kCipherDes, "PBES1", settings, input, out, log);
}

}  // namespace tolvane
