/*
 * Reads an RSA private key from a Windows key blob, alone or inside a PVK file, and writes it as
 * PKCS#1 DER. For a PVK file the lengths in its header are checked, the blob is copied out and, if
 * flagged as encrypted, decrypted in that copy; from there both forms take the same path. The
 * blob's numbers are little-endian and lie at places that follow from the size of the modulus.
 */
#include "pki/pkcs12/pvk.h"

#include "core/log/refuse.h"
#include "core/string/xstring.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/key_cipher.h"
#include "crypto/rsa/rsa_key.h"
#include "crypto/secret.h"

namespace tolvane {

static constexpr uint32_t kBlobHeaderLength = 8;  // never encrypted; "RSA2" follows

static bool readLittleEndian(const DataBuffer& blob, uint32_t& position, uint32_t length, mp_int& out) {
  SecretBytes bytes;
  if (!blob.parseBytes(position, length, bytes)) return false;
  bytes.reverseBytes();
  return mp_int::loadUnsignedBytes(out, bytes.getData(), bytes.getSize());
}

static bool readBlob(const DataBuffer& blob, rsa_key& key) {
  constexpr uint32_t kLongestModulus = 16384;
  uint32_t position = kBlobHeaderLength + 4, bits;
  if (!blob.parseUint32(position, true, bits) || bits == 0 || bits > kLongestModulus ||
      !readLittleEndian(blob, position, 4, key.e))
    return false;
  // The list is in the order of the blob and must stay so. The modulus and `d` take the full
  // length, the others half: for 2048 bits, 256 and 128 bytes.
  for (mp_int* number : {&key.n, &key.p, &key.q, &key.dP, &key.dQ, &key.qInv, &key.d}) {
    const uint32_t length = number == &key.n || number == &key.d ? (bits + 7) / 8 : (bits + 15) / 16;
    if (!readLittleEndian(blob, position, length, *number)) return false;
  }
  key.keyType = 1;
  mp_int product;  // nothing else tells a key from bytes that happen to be long enough
  // The zero test is needed because a blob full of zeros would pass the product test.
  return !key.n.isZero() && mp_int::mul(key.p, key.q, product) == 0 && mp_int::compare(product, key.n) == 0;
}

bool privateKeyBlobToDer(const DataBuffer& blob, DataBuffer& out, LogBase& log) {
  out.clear();
  rsa_key key;
  if (readBlob(blob, key)) return key.toRsaPkcs1PrivateKeyDer(out, log);
  log.LogError("Failed to import private key.");
  return false;
}

// RC4 under a key of 128 bits, or one of which export rules left 40.
static bool decryptBlob(std::string_view salt, const XString& password, DataBuffer& blob, LogBase& log) {
  constexpr KeyCipher kRc4{kCipherArc4, 16, KeyCipher::kStream};
  if (blob.getSize() <= kBlobHeaderLength) return false;
  SecretBytes secret(salt), digest, plainText;
  const SecretBytes cipherText(blob.view().substr(kBlobHeaderLength));
  secret.appendSb(password.getAnsiSb());
  // The digest has 20 bytes. Its first 16 are tried as the key, then its first 5. RC4 itself
  // cannot tell a wrong key, so "RSA2" at the start of the result decides.
  hashBytesToDb(secret.getData(), secret.getSize(), kHashSha1, digest);
  for (const size_t keyBytes : {16, 5}) {
    if (kRc4.decrypt(digest.view().substr(0, keyBytes), {}, cipherText, plainText, log) &&
        plainText.view().starts_with("RSA2")) {
      // Drops the encrypted part and keeps the 8 header bytes, so that the plain text follows them
      // as readBlob expects.
      blob.shorten(cipherText.getSize());
      return blob.appendDb(plainText);
    }
  }
  return false;
}

bool pvkToDer(const DataBuffer& pvk, const XString& password, DataBuffer& out, LogBase& log) {
  constexpr uint32_t kShortestFile = 28, kEncryptedFlagAt = 12;
  out.clear();
  uint32_t position = kEncryptedFlagAt, encrypted, saltLength, keyLength;
  if (pvk.getSize() < kShortestFile || !pvk.parseUint32(position, true, encrypted) ||
      !pvk.parseUint32(position, true, saltLength) || !pvk.parseUint32(position, true, keyLength))
    return refuse("Not enough bytes to be a PVK", log);
  const std::string_view rest = pvk.view().substr(position);
  if (saltLength > rest.size()) return refuse("Not enough bytes for PVK salt", log);
  // Subtracts instead of adding the lengths: 16 + 4294967295 would wrap to 15 in 32 bits and pass.
  if (keyLength > rest.size() - saltLength) return refuse("Not enough bytes for PVK key", log);
  SecretBytes blob(rest.substr(saltLength, keyLength));
  if (encrypted && !decryptBlob(rest.substr(0, saltLength), password, blob, log))
    return refuse("Failed to import private key.", log);
  return privateKeyBlobToDer(blob, out, log);
}

}  // namespace tolvane
