// Finds repetitions for the fastest levels, by small tables of where some bytes stood last. One thread at a time.
//
// Where a match begins and how long it is cannot be foreseen, and each wrong guess of the processor costs as much as
// looking up several positions. So all positions of a stretch are looked up, and what to do at each is decided, before
// the first step is taken: nothing on the way is a question.
#pragma once
#include <cstdint>

#include "compress/deflate/deflate_blocks.h"

namespace tolvane::deflate {

// Positions count from the start of the caller's buffer, which moves its bytes by multiples of 65536.
class QuickMatcher {
 public:
  static constexpr uint32_t kOverread = kWindowSize + 64;  // readable on both sides of the input

  void begin(int level);  // 1 or 2, at position 0, with no memory of earlier input
  // Like Matcher::parse.
  uint32_t parse(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run);

 private:
  static constexpr uint32_t kHashBits = 15, kStretch = 1024, kLanes = 16, kRoom = kStretch + kLanes;

  struct Table {
    void hash(uint32_t numBytes);  // how many, from now on
    [[gnu::always_inline]] uint16_t& last(const uint8_t* bytes) {
      return positions[load<uint64_t>(bytes) * factor >> (64 - kHashBits)];
    }

    uint64_t factor;
    uint16_t positions[1 << kHashBits];  // their low bits
  };
  // For each position of a stretch, where its bytes stood before, and how many of them, up to 16.
  struct Found {
    int16_t offsets[kRoom];
    int8_t lengths[kRoom];  // 0: no match
  };

  uint32_t parsePlain(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run);
  uint32_t parseAvx2(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run);
  static void lookUp(const uint8_t* data, uint32_t position, uint32_t n, uint32_t end, Table& table, Found& found);
  void takeLonger();
  void decide(const uint8_t* bytes, uint32_t n);

  bool m_looksTwice;
  Table m_table, m_longTable;
  Found m_found, m_long;
  int16_t m_values[kRoom];  // of the tokens
};

}  // namespace tolvane::deflate
