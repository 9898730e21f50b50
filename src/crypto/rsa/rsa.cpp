// Raw RSA operations and encryption.
#include "crypto/rsa/rsa.h"

#include <string.h>

#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/rsa/rsa_padding.h"
#include "crypto/rsa/rsa_power.h"
#include "crypto/secret.h"

namespace tolvane {

// Without the leading zeros, unless the output is to be as long as the modulus.
static bool appendNumber(const DataBuffer& block, bool zeroExtend, size_t inputLen, DataBuffer& out) {
  std::string_view bytes = block.view();
  // A block of zeros only gives npos here; the minimum turns that into the block's length, so
  // remove_prefix stays in range and nothing is appended.
  const size_t first = std::min(bytes.find_first_not_of('\0'), bytes.size());
  if (!zeroExtend || first == bytes.size() || inputLen != bytes.size()) bytes.remove_prefix(first);
  return out.append(bytes);
}

static void logPadding(int padding, bool bigEndian, const rsa_key& key, LogBase& log) {
  if (!log.m_verboseLogging) return;
  log.LogDataUint32("modulus_bitlen", key.getModulusBitLen());
  log.LogDataBool("bigEndian", bigEndian);
  log.LogData("padding", padding == Rsa2::kOaep ? "OAEP" : "PKCS 1.5");
  if (!bigEndian) log.LogInfo("Byte swapping from big-endian to little-endian");
}

// Encodes the input into a block, raises it to the key's power and appends the result. Each
// padding other than kOaep is encoded as PKCS#1 v1.5. A failure before the final append leaves out
// as it was.
bool Rsa2::encrypt(const void* input, size_t inputLen, const void* label, size_t labelLen, int oaepHash, int mgfHash,
                   int padding, const rsa_key& key, int keyType, bool bigEndian, DataBuffer& out, LogBase& log) {
  logPadding(padding, bigEndian, key, log);
  SecretBytes block;
  DataBuffer cipher;
  const uint32_t bits = key.getModulusBitLen();
  const bool encoded = padding == kOaep
                           ? oaep_encode(input, inputLen, label, labelLen, bits, oaepHash, mgfHash, block, log)
                           : Pkcs1_5_encode(input, inputLen, 2, bits, block, log);
  if (!encoded || !rsaBlockPower(block.getData(), block.getSize(), keyType, key, cipher, log)) return false;
  if (!bigEndian) cipher.byteSwap32();
  return out.appendDb(cipher);
}

// Senders mean one hash and name another: tries the asked-for pair first, then all others.
static bool decodeOaep(const DataBuffer& block, const void* label, size_t labelLen, uint32_t bits, int oaepHash,
                       int mgfHash, DataBuffer& out, LogBase& log) {
  if (oaep_decode(block.getData(), block.getSize(), label, labelLen, bits, oaepHash, mgfHash, out, log)) return true;
  static constexpr int kHashes[] = {kHashSha256, kHashSha1, kHashSha512, kHashSha384};
  // Failed guesses go to a silent log; only the asked-for pair reports its errors to the caller.
  LogNull quiet;
  for (const int hash : kHashes) {
    for (const int mgf : kHashes) {
      if (hash == oaepHash && mgf == mgfHash) continue;
      if (oaep_decode(block.getData(), block.getSize(), label, labelLen, bits, hash, mgf, out, quiet)) return true;
    }
  }
  return refuse("OAEP decoding failed.", log);
}

bool Rsa2::decrypt(const void* input, size_t inputLen, const void* label, size_t labelLen, int oaepHash, int mgfHash,
                   int padding, bool noUnpad, const rsa_key& key, int keyType, bool bigEndian, DataBuffer& out,
                   LogBase& log) {
  // Empty input succeeds before the padding is checked, and out stays as it was.
  if (inputLen == 0) {
    if (log.m_verboseLogging) log.LogInfo("Nothing to RSA decrypt.");
    return true;
  }
  if (padding != kPkcs1 && padding != kOaep && padding != kPkcs1OrInvented) {
    log.LogError("Invalid padding selection.");
    log.LogDataLong("padding", padding);
    return false;
  }
  logPadding(padding, bigEndian, key, log);
  const size_t k = size_t(mp_int::unsignedByteLength(key.n));
  DataBuffer cipher;
  SecretBytes block;
  // With a 256-byte modulus, 254 bytes get two zeros in front; 253 bytes stay as they are and fail
  // the length check below.
  if (inputLen < k && k - inputLen <= 2) cipher.appendCharN(0, k - inputLen);  // lost leading zeros
  if (!cipher.append(input, inputLen)) return false;
  if (cipher.getSize() != k) {
    log.LogError("Input length not equal to modulus length");
    log.LogDataUint32("ModulusLen", uint32_t(k));
    log.LogDataInt64("InputLen", int64_t(inputLen));
    return false;
  }
  // Undoes the swap of encrypt, and must come before the power, which takes the block as a
  // big-endian number.
  if (!bigEndian) cipher.byteSwap32();
  if (!rsaBlockPower(cipher.getData(), cipher.getSize(), keyType, key, block, log)) return false;
  if (noUnpad) return appendNumber(block, false, 0, out);
  const uint32_t bits = key.getModulusBitLen();
  if (padding == kOaep) return decodeOaep(block, label, labelLen, bits, oaepHash, mgfHash, out, log);
  if (padding == kPkcs1OrInvented) return Pkcs1_5_decodeOrInvent(block, out, log);
  bool decoded;
  return Pkcs1_5_decode(block.getData(), block.getSize(), 2, bits, out, decoded, log);
}

void Rsa2::decryptPremaster(const rsa_key& key, const DataBuffer& cipher, const uint8_t fallback48[48],
                            uint8_t out48[48]) {
  static constexpr size_t kSize = 48;
  // The fallback goes in first, so that the early return below leaves a complete result.
  memcpy(out48, fallback48, kSize);
  // k must be at least 48 + 11 = 59: PKCS#1 v1.5 puts 00 02, eight or more padding bytes and a 00
  // in front of the secret.
  const size_t k = size_t(mp_int::unsignedByteLength(key.n));
  SecretBytes block;
  LogNull quiet;
  // What fails here depends on the ciphertext's length and public value alone.
  if (k < kSize + 11 || cipher.getSize() > k ||
      !rsaBlockPower(cipher.getData(), cipher.getSize(), kPrivateKey, key, block, quiet)) {
    return;
  }
  // For k = 256 the secret starts at byte 208, the zero before it is byte 207 and the padding
  // fills bytes 2 to 206.
  const uint8_t *bytes = block.getData(), *secret = bytes + k - kSize;
  // Each test gives a mask of all ones or all zeros. They are combined without a branch, since
  // timing that depends on the padding would tell a sender whether it was right.
  Limb good = limbs::maskIfZero(bytes[0]) & limbs::maskIfEqual(bytes[1], 2) & limbs::maskIfZero(secret[-1]);
  // A zero inside the padding would mean a secret of another length, so it clears the mask; the
  // loop has no early exit.
  for (const uint8_t* padding = bytes + 2; padding < secret - 1; ++padding) good &= ~limbs::maskIfZero(*padding);
  // Ones in the mask take the secret, zeros keep the fallback, with the same work either way.
  for (size_t i = 0; i < kSize; ++i) out48[i] = uint8_t((secret[i] & good) | (out48[i] & ~good));
}

}  // namespace tolvane
