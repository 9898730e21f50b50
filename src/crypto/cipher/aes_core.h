// AES on plain memory: the key schedule and the transform of many blocks at once. No buffers, no settings, no log.
// Blocks are 16 bytes; `in` and `out` may be the same memory. Any number of threads may use one key.
//
// Processors with AES instructions use those (aes_x86.h). The form for all others is bit-sliced: it looks up no table,
// so that its timing tells nothing about the key.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

struct AesFast;

struct AesKey {
  AesKey() = default;
  ~AesKey();
  void set(const uint8_t* key, int bits);  // 128, 192 or 256 bits

  void encrypt(const uint8_t* in, uint8_t* out, size_t blocks) const;
  void decrypt(const uint8_t* in, uint8_t* out, size_t blocks) const;

  alignas(64) uint8_t enc[15][16] = {};
  union {
    uint8_t dec[15][16];          // AES instructions: the equivalent inverse cipher
    uint64_t planes[15][8] = {};  // bit-sliced: the encryption keys, spread over four blocks
  };
  int rounds = 14;
  const AesFast* fast = nullptr;  // null: the bit-sliced form
};

}  // namespace tolvane
