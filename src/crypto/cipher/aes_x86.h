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

  void (*ghash)(const GhashKey& key, uint8_t* hash, const uint8_t* data, size_t blocks);
  void (*ghashPowers)(GhashKey& key);  // fills the powers of the hash key from the first one
};

// The best that this processor offers; null without these instructions.
const AesFast* aesFast();
extern const AesFast kAes256, kAes512;  // for processors that have them on registers of so many bits

uint32_t aesSubWord(uint32_t word);  // for the key schedule
// Fills key.enc from a key of 128 or 256 bits; those of 192 don't fit into whole registers.
void aesExpandKey(AesKey& key, const uint8_t* bytes);
void aesInvertKeys(AesKey& key);  // fills key.dec
void aesEncryptOne(const AesKey& key, const uint8_t* in, uint8_t* out);
void aesCbcEncrypt(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks);

void ghashShort(const GhashKey& key, uint8_t* hash, const uint8_t* data, size_t blocks);  // one block or two

}  // namespace tolvane
