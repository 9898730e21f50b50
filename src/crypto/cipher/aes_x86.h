// The AES and GCM operations that processors with AES instructions do themselves.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

struct AesKey;
struct GhashKey;

struct AesFast {
  void (*encrypt)(const AesKey& key, const uint8_t* in, uint8_t* out, size_t blocks);
  void (*decrypt)(const AesKey& key, const uint8_t* in, uint8_t* out, size_t blocks);

  // `chain` is the cipher block before the first, and becomes the last one.
  void (*cbcEncrypt)(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks);
  void (*cbcDecrypt)(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks);

  // Counter mode. Only the last four bytes of the counter count, big-endian and wrapping.
  void (*ctr32)(const AesKey& key, uint8_t* counter, const uint8_t* in, uint8_t* out, size_t blocks);

  // The same, and the hash of the cipher text in the same pass.
  void (*gcmEncrypt)(const AesKey& key, const GhashKey& hashKey, uint8_t* hash, uint8_t* counter, const uint8_t* in,
                     uint8_t* out, size_t blocks);
  void (*gcmDecrypt)(const AesKey& key, const GhashKey& hashKey, uint8_t* hash, uint8_t* counter, const uint8_t* in,
                     uint8_t* out, size_t blocks);
};

// The best that this processor offers for a key of so many rounds; null without these instructions.
const AesFast* aesFast(int rounds);

uint32_t aesSubWord(uint32_t word);  // for the key schedule
// Fills key.enc from a key of 128 or 256 bits; those of 192 don't fit into whole registers.
void aesExpandKey(AesKey& key, const uint8_t* bytes);
void aesInvertKeys(AesKey& key);  // fills key.dec
void aesEncryptOne(const AesKey& key, const uint8_t* in, uint8_t* out);
void aesCbcEncrypt(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks);

// Fills the powers of the hash key from the first one, and returns the function that hashes with them.
using GhashRun = void (*)(const GhashKey& key, uint8_t* hash, const uint8_t* data, size_t blocks);
GhashRun ghashFast(GhashKey& key);
void ghashShort(const GhashKey& key, uint8_t* hash, const uint8_t* data, size_t blocks);  // one block or two

// The same for processors that have these instructions on 512 bits.
const AesFast* aes512(int rounds);
GhashRun ghash512(GhashKey& key);

}  // namespace tolvane
