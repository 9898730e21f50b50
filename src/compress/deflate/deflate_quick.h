// Finds repetitions for the fastest level: a position is looked up once, in a small table of the last occurrences of
// its four bytes. One thread at a time.
#pragma once
#include <cstdint>

#include "compress/deflate/deflate_blocks.h"

namespace tolvane::deflate {

// Positions count from the start of the caller's buffer, which moves its bytes by multiples of 65536.
class QuickMatcher {
 public:
  void begin();  // at position 0, with no memory of earlier input
  // Like Matcher::parse.
  uint32_t parse(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run);

 private:
  static constexpr uint32_t kHashBits = 14;

  uint32_t parsePlain(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run);
  uint32_t parseAvx2(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run);

  uint16_t& head(uint32_t bytes);

  uint16_t m_heads[1 << kHashBits];  // the low bits of the positions
};

}  // namespace tolvane::deflate
