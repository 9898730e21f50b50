/*
 * Builds the byte blocks that go into the RSA power and takes apart those that come out of it. All
 * sizes follow from the modulus length in bits, and PSS counts one bit less. OAEP and PSS hide
 * their data under a mask that mgf1 stretches from a seed; as the mask is XORed in, decoders apply
 * the same masks again, in reverse order. Checks of encrypted blocks are gathered in words of all
 * ones or all zeros, without a branch on the single byte. Both PKCS#1 v1.5 decoders share one such
 * scan and differ in what they do with its verdict.
 */
#include "crypto/rsa/rsa_padding.h"

#include <string.h>

#include <algorithm>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "crypto/bignum/limbs.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/random/random.h"
#include "crypto/secret.h"

namespace tolvane {

using limbs::maskIf;
using limbs::maskIfEqual;
using limbs::maskIfZero;

namespace {

// The hash of the parts as if they were one string, wiped when it goes out of scope. A view points
// into the object and must not outlive it.
struct Digest {
  Digest(int hashId, std::initializer_list<std::string_view> parts) : size(hashDigestLength(hashId)) {
    const HashEngine* engine = hashEngineFor(hashId);
    HashState hash(engine ? *engine : kSha1Engine);
    for (const std::string_view part : parts) hash.update(part.data(), part.size());
    hash.final(bytes);
  }
  ~Digest() { explicit_bzero(bytes, sizeof bytes); }
  std::string_view view() const { return {reinterpret_cast<const char*>(bytes), size}; }

  // hash.final writes here without a bound, so a digest longer than 64 bytes needs a larger array.
  uint8_t bytes[64];
  size_t size;
};

}  // namespace

static std::string_view bytesOf(const void* p, size_t n) { return {static_cast<const char*>(p), n}; }

// Rounds up: 1025 bits take 129 bytes.
static size_t byteLength(uint32_t bits) { return (size_t(bits) + 7) / 8; }

// Hashes the seed with a counter of 4 bytes, 0, 1, 2 and so on, and joins the digests, cutting the
// last: 70 bytes from a 32-byte hash are 32 + 32 + 6. The seed must not lie in out, which is
// emptied first.
bool mgf1(int hashId, const void* seed, size_t seedLen, size_t maskLen, DataBuffer& out, LogBase& log) {
  out.clear();
  if (!seed || seedLen == 0 || maskLen == 0) return refuse("NULL input param in Mask Generation Function", log);
  for (uint32_t counter = 0; out.getSize() < maskLen; ++counter) {
    const uint32_t bigEndian = __builtin_bswap32(counter);
    const Digest block(hashId, {bytesOf(seed, seedLen), bytesOf(&bigEndian, sizeof bigEndian)});
    if (!out.append(block.bytes, std::min(block.size, maskLen - out.getSize()))) return false;
  }
  return true;
}

// target ^= mask(seed)
static bool applyMask(int hashId, const void* seed, size_t seedLen, uint8_t* target, size_t size, LogBase& log) {
  SecretBytes mask;
  if (!mgf1(hashId, seed, seedLen, size, mask, log)) return false;
  for (size_t i = 0; i < size; ++i) target[i] ^= mask.getData()[i];
  return true;
}

// OAEP: 0, the masked seed, the masked data. The data are the label's hash, zeros, 1 and the message.

bool oaep_encode(const void* message, size_t messageLen, const void* label, size_t labelLen, uint32_t modBits,
                 int hashId, int mgfHashId, DataBuffer& out, LogBase& log) {
  out.clear();
  if (!message) return refuse("null input to OAEP encoder", log);
  const size_t k = byteLength(modBits), hashLen = hashDigestLength(hashId);
  // This check must precede the next, whose unsigned subtraction would wrap for a short modulus.
  // With 2048 bits and a 32-byte hash, k is 256 and the longest message has 256 - 64 - 2 = 190
  // bytes.
  if (k <= 2 * hashLen + 2) {
    log.LogError("Encoded message size too small given hash size in OAEP");
    log.LogDataUint32("EncodedLen", uint32_t(k));
    log.LogDataUint32("HashLen", uint32_t(hashLen));
    return false;
  }
  if (messageLen > k - 2 * hashLen - 2) {
    log.LogError("Message length too large for OAEP");
    log.LogDataUint32("EncodedLen", uint32_t(k));
    log.LogDataUint32("HashLen", uint32_t(hashLen));
    log.LogDataInt64("MessageLen", int64_t(messageLen));
    return false;
  }
  const Digest labelHash(hashId, {bytesOf(label, labelLen)});
  const bool built = out.appendChar(0) && appendGlobalRandomBytesLog(hashLen, out, log) &&
                     out.append(labelHash.view()) && out.appendCharN(0, k - messageLen - 2 * hashLen - 2) &&
                     out.appendChar(1) && out.append(message, messageLen);
  // Taken after the last append, as appending may move the buffer.
  uint8_t *seed = out.getData() + 1, *data = seed + hashLen;
  // The order matters: the plain seed masks the data, then the masked data mask the seed. A
  // decoder can thus recover the seed first.
  if (built && applyMask(mgfHashId, seed, hashLen, data, k - hashLen - 1, log) &&
      applyMask(mgfHashId, data, k - hashLen - 1, seed, hashLen, log)) {
    return true;
  }
  // The buffer may already hold the message in the clear.
  out.secureClear();
  return false;
}

// Unlike Pkcs1_5_decode it wants the whole block, leading zero included. On any failure nothing is
// added to out.
bool oaep_decode(const void* block, size_t blockLen, const void* label, size_t labelLen, uint32_t modBits, int hashId,
                 int mgfHashId, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "oaep_decode");
  const size_t k = byteLength(modBits), hashLen = hashDigestLength(hashId);
  if (!block || blockLen != k || k <= 2 * hashLen + 2) {
    log.LogError("Invalid OAEP hash / message size");
    log.LogDataInt64("messageLen", int64_t(blockLen));
    log.LogDataUint32("hashLen", uint32_t(hashLen));
    log.LogDataUint32("modulusLen", uint32_t(k));
    return false;
  }
  SecretBytes plain;
  if (!plain.append(block, blockLen)) return false;
  uint8_t *seed = plain.getData() + 1, *data = seed + hashLen;
  const size_t dataLen = k - hashLen - 1;
  if (!applyMask(mgfHashId, data, dataLen, seed, hashLen, log) ||
      !applyMask(mgfHashId, seed, hashLen, data, dataLen, log)) {
    return false;
  }
  const Digest labelHash(hashId, {bytesOf(label, labelLen)});
  Limb good = maskIfZero(plain.getData()[0]);
  for (size_t i = 0; i < hashLen; ++i) good &= maskIfEqual(data[i], labelHash.bytes[i]);
  Limb searching = ~Limb(0), start = 0;  // of the message, after the first byte that is not 0
  // Visits all bytes wherever the message starts. found is all ones just at the first byte that is
  // not 0, which must be 1; if that is byte 100, start becomes 101 and later bytes change nothing.
  for (size_t i = hashLen; i < dataLen; ++i) {
    const Limb found = searching & ~maskIfZero(data[i]);
    good &= ~found | maskIfEqual(data[i], 1);
    start |= found & (i + 1);
    searching &= ~found;
  }
  // Still searching means that there were zeros to the end, and no 1.
  good &= ~searching;
  // The first branch on the content, on one verdict for all the checks. An empty message has start
  // equal to dataLen and succeeds.
  return limbs::reveal(good) && out.append(data + start, dataLen - size_t(start));
}

// PSS: masked data, a hash, BC. The data are zeros, 1 and the salt; the hash covers the message's hash and the salt.
// The block is one bit shorter than the modulus, so that it stays below it.

static size_t pssLength(uint32_t modBits) { return modBits ? byteLength(modBits - 1) : 0; }
// The bits of the first byte that the block may use: 2048 bits give 8 * 256 - 2047 = 1 and 7F,
// 1025 bits give 8 * 128 - 1024 = 0 and FF. modBits must not be 0; both callers have refused that
// by their length check.
static uint8_t pssTopMask(uint32_t modBits) { return uint8_t(0xFF >> (8 * pssLength(modBits) - (modBits - 1))); }

// As long as the hash, or what room is left: 1024 bits and a 64-byte hash leave 128 - 64 - 2 = 62.
// For a modulus too short even without salt the subtraction wraps and the hash length comes out;
// pss_encode refuses that case itself.
uint32_t pss_autoSaltLen(int hashId, uint32_t modBits) {
  const uint32_t hashLen = hashDigestLength(hashId);
  return std::min(hashLen, uint32_t(pssLength(modBits)) - hashLen - 2);
}

static Digest pssHash(int hashId, const void* hash, size_t hashLen, std::string_view salt) {
  static constexpr char kZeros[8] = {};
  return Digest(hashId, {{kZeros, sizeof kZeros}, bytesOf(hash, hashLen), salt});
}

bool pss_encode(const void* hash, size_t hashLen, int hashId, uint32_t modBits, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "pss_encode");
  out.clear();
  if (!hash || hashLen == 0) return refuse("Null or zero-length input to PSS encoder", log);
  const size_t digestLen = hashDigestLength(hashId), length = pssLength(modBits);
  const size_t saltLen = pss_autoSaltLen(hashId, modBits);
  log.LogDataUint32("emLen", uint32_t(length));
  log.LogDataUint32("autoSelectedSaltLen", uint32_t(saltLen));
  if (length < digestLen + 2) {
    log.LogError("Invalid size(s) in PSS encoding");
    log.LogDataUint32("emLen", uint32_t(length));
    log.LogDataUint32("hLen", uint32_t(digestLen));
    return false;
  }
  const size_t dataLen = length - digestLen - 1;
  // With 2048 bits and a 32-byte hash, dataLen is 223: 190 zeros, the 1 and 32 bytes of salt.
  if (out.appendCharN(0, dataLen - saltLen - 1) && out.appendChar(1) && appendGlobalRandomBytesLog(saltLen, out, log)) {
    // This view points into out, so the hash must be made before the next append, which may move
    // the buffer.
    const std::string_view salt = out.view().substr(dataLen - saltLen);
    const Digest digest = pssHash(hashId, hash, hashLen, salt);
    if (out.append(digest.view()) && out.appendChar(kPssTrailer) &&
        applyMask(hashId, digest.bytes, digestLen, out.getData(), dataLen, log)) {
      // Must follow the masking, which fills these bits again. pss_decode clears them in the same
      // way after unmasking.
      out.getData()[0] &= pssTopMask(modBits);
      return true;
    }
  }
  out.clear();
  return false;
}

bool pss_decode(const void* hash, size_t hashLen, const void* block, size_t blockLen, int hashId, int mgfHashId,
                uint32_t modBits, bool& matched, LogBase& log) {
  const LogContextExitor context(log, "pss_decode", log.m_verboseLogging);
  matched = false;
  if (!hash) return refuse("mHash is null", log);
  if (hashLen == 0) return refuse("hLen is zero", log);
  if (!block) return refuse("EM is null", log);
  if (blockLen == 0) return refuse("emLen is zero", log);
  const size_t digestLen = hashDigestLength(hashId), length = pssLength(modBits);
  if (digestLen != hashLen) {
    log.LogDataLong("hashAlg", hashId);
    return refuse("Incorrect hash algorithm for PSS verify.", "hashLen", uint32_t(hashLen), log);
  }
  if (length < digestLen + 2) {
    log.LogDataUint32("emLen", uint32_t(length));
    return refuse("Inconsistent PSS verify params.", "mHashLen", uint32_t(hashLen), log);
  }
  // Back to the exact length: numbers lose their leading zeros, or were filled up to the modulus.
  std::string_view given = bytesOf(block, blockLen);
  while (given.size() > length && given[0] == 0) given.remove_prefix(1);
  // With 1025 bits the PSS block has 128 bytes but the RSA power gives 129, the first of them 0
  // and dropped above. Any other surplus byte makes the number too large.
  if (given.size() > length) return refuse("Invalid PSS encoded message content (2)", log);
  DataBuffer plain;
  if (!plain.appendCharN(0, length - given.size()) || !plain.append(given)) return false;
  if (plain.lastByte() != kPssTrailer) return refuse("Invalid PSS encoded message content (1)", log);

  uint8_t* data = plain.getData();
  const size_t dataLen = length - digestLen - 1;
  const uint8_t topMask = pssTopMask(modBits);
  if (data[0] & ~topMask) return refuse("Invalid PSS encoded message content (2)", log);
  if (!applyMask(mgfHashId, data + dataLen, digestLen, data, dataLen, log)) return false;
  data[0] &= topMask;
  // Whoever has the public key can open a signature, so this scan may stop early, unlike the one
  // in oaep_decode.
  size_t start = 0;
  while (start < dataLen && data[start] == 0) ++start;
  if (start == dataLen) return refuse("Invalid PSS encoded message content (3)", log);
  if (data[start] != 1) return refuse("Invalid PSS encoded message content (4)", log);
  // All that follows the 1 is salt, whatever its length, even none.
  const std::string_view salt = plain.view().substr(start + 1, dataLen - start - 1);
  log.LogDataUint32("autoRecoveredSaltLen", uint32_t(salt.size()));
  const Digest digest = pssHash(hashId, hash, hashLen, salt);
  matched = memcmp(digest.bytes, data + dataLen, digestLen) == 0;
  if (matched) {
    log.LogInfo("Success: PSS encoding is OK and hashes match.");
  } else {
    log.LogError("PSS encoding is OK, but hashes do not match");
    log.LogDataHex("Hprime", digest.bytes, digestLen);
    log.LogDataHex("H", data + dataLen, digestLen);
  }
  // True for a mismatch as well: a caller must look at matched before accepting a signature.
  return true;
}

// PKCS#1 v1.5: 0, the block type, 8 padding bytes at least, 0 and the message.

bool Pkcs1_5_encode(const void* message, size_t messageLen, int blockType, uint32_t modBits, DataBuffer& out,
                    LogBase& log) {
  out.clear();
  const size_t k = byteLength(modBits);
  // The first comparison keeps the unsigned subtraction from wrapping. 11 is the two leading
  // bytes, 8 of padding and the 0, so 256 bytes carry at most 245 of message.
  if (messageLen > k || k - messageLen < 11) {
    log.LogError("PKCS v1.5 message length too large");
    log.LogDataInt64("MessageLen", int64_t(messageLen));
    log.LogDataUint32("ModulusLen", uint32_t(k));
    return false;
  }
  const size_t paddingLen = k - messageLen - 3;
  // Random padding must be free of zeros, since the first 0 marks its end for the scan.
  const bool built =
      out.appendChar(0) && out.appendChar(uint8_t(blockType)) &&
      (blockType == 2 ? appendGlobalRandomNonZeroBytes(paddingLen, out, log) : out.appendCharN(0xFF, paddingLen)) &&
      out.appendChar(0) && out.append(message, messageLen);
  if (!built) out.secureClear();
  return built;
}

// start stays 0 when no end of the padding was found, and may be set although good is 0.
struct Pkcs1Scan {
  Limb good;   // a mask
  Limb start;  // of the message
};

// The padding ends at the first 0 (type 2) or at the first byte that is not FF (type 1), which must be 0.
static Pkcs1Scan scanPkcs1Padding(const uint8_t* bytes, size_t k, int blockType) {
  Limb good = maskIfZero(bytes[0]) & maskIfEqual(bytes[1], Limb(blockType));
  Limb searching = ~Limb(0), start = 0;
  const Limb isType2 = maskIfEqual(Limb(blockType), 2);
  for (size_t i = 2; i < k; ++i) {
    // Works out both rules and picks one by mask, so that the time doesn't depend on the bytes.
    const Limb ends = (isType2 & maskIfZero(bytes[i])) | (~isType2 & ~maskIfEqual(bytes[i], 0xFF));
    const Limb found = searching & ends;
    good &= ~found | maskIfZero(bytes[i]);
    start |= found & (i + 1);
    searching &= ~found;
  }
  // A start below 11 wraps and sets the top bit: 10 - 11 has it, 11 - 11 doesn't.
  good &= ~searching & ~maskIf((start - 11) >> 63);  // 8 padding bytes at least
  good &= ~(isType2 & maskIfEqual(start, k));        // an encrypted block holds a message
  return {good, start};
}

bool Pkcs1_5_decode(const void* block, size_t blockLen, int blockType, uint32_t modBits, DataBuffer& out, bool& decoded,
                    LogBase& log) {
  const LogContextExitor context(log, "Pkcs1_5_decode");
  decoded = false;
  if (!block || blockLen == 0) return refuse("PKCS v1.5 decode NULL input.", log);
  const size_t k = byteLength(modBits);
  if (blockLen > k || k < 11) {
    log.LogError("Invalid PKCS v1.5 decode length");
    log.LogDataInt64("messageLen", int64_t(blockLen));
    log.LogDataUint32("modulusLen", uint32_t(k));
    return false;
  }
  if (blockType != 1 && blockType != 2) return refuse("Invalid PKCS v1.5 block type.", log);
  SecretBytes plain;
  // Puts back the leading zeros that the block lost as a number; the scan relies on all k bytes.
  if (!plain.appendCharN(0, k - blockLen) || !plain.append(block, blockLen)) return false;

  const uint8_t* bytes = plain.getData();
  const auto [good, start] = scanPkcs1Padding(bytes, k, blockType);
  if (!limbs::reveal(good)) {
    // Type 2 gets one message for every fault, while type 1, a signature, may say more.
    log.LogError(blockType == 2        ? "Invalid PKCS v1.5 PS length"
                 : start && start < 11 ? "ps_len is too short for PKCS1.5 padding."
                                       : "Invalid PKCS v1.5 PS separator");
    return false;
  }
  if (start == k) log.LogInfo("PKCS1.5 contains no data.");
  decoded = out.append(bytes + start, k - size_t(start));
  return decoded;
}

// The invention follows from the block: a random one would betray itself by changing when the sender tries again.
bool Pkcs1_5_decodeOrInvent(const DataBuffer& block, DataBuffer& out, LogBase& log) {
  constexpr size_t kShortestPadding = 11, kDrawBytes = 2;
  const size_t k = block.getSize();
  // Depends on the length alone, which is no secret. Later failures come from memory or mgf1, not
  // from the padding, so a caller can't learn of a bad one here.
  if (k <= kShortestPadding) return refuse("Invalid PKCS v1.5 decode length", log);
  SecretBytes invented;
  if (!mgf1(kHashSha256, block.getData(), k, k + kDrawBytes, invented, log)) return false;
  uint8_t* const chosen = invented.getData();
  const Limb draw = Limb(chosen[k]) << 8 | chosen[k + 1];
  // Scales the draw to 11 up to k - 1, so an invented message is never empty, just as the scan
  // demands of a real one. For k = 256, a draw of 0 gives 11 and 65535 gives 11 + 244 = 255.
  const Limb inventedStart = kShortestPadding + (draw * (k - kShortestPadding) >> 8 * kDrawBytes);

  const auto [good, realStart] = scanPkcs1Padding(block.getData(), k, 2);
  // Reads both sources for each byte and picks by mask; a branch on good would show in the time.
  for (size_t i = 0; i < k; ++i) chosen[i] = uint8_t((block.getData()[i] & good) | (chosen[i] & ~good));
  const size_t start = (realStart & good) | (inventedStart & ~good);
  return out.append(chosen + start, k - start);
}

}  // namespace tolvane
