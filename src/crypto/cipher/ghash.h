// The hash over additional data and cipher text that authenticates a GCM message.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

// The hash key with its powers, so that many blocks are reduced at once. Any number of threads may use one.
struct GhashKey {
  GhashKey() = default;
  ~GhashKey();
  void set(const uint8_t* h);                                            // the encrypted zero block
  void update(uint8_t* hash, const uint8_t* data, size_t blocks) const;  // hash = (hash + block) * H for each block

  // Entry 32 - n holds the n-th power, times x, with the bytes in reverse order. The portable form fills the last only.
  alignas(64) uint8_t powers[32][16] = {};
  alignas(64) uint8_t sums[16][16] = {};
  void (*run)(const GhashKey&, uint8_t* hash, const uint8_t* data, size_t blocks) = nullptr;
};

}  // namespace tolvane
