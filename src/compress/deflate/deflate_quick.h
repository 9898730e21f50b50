// Finds repetitions for the fastest levels, by small tables of where some bytes stood last. One thread at a time.
//
// Where a match begins and how long it is cannot be foreseen, and each wrong guess of the processor costs as much as
// looking up several positions. So all positions of a stretch are looked up, and what to do at each is decided, before
// the first step is taken: nothing on the way is a question.
#pragma once
#include <cstdint>

#include "compress/deflate/deflate_blocks.h"
#include "compress/deflate/deflate_search.h"

namespace tolvane::deflate {

// Positions count from the start of the caller's buffer, which moves its bytes by multiples of 65536.
class QuickMatcher {
 public:
  static constexpr uint32_t kOverread = kWindowSize + 64;  // readable on both sides of the input

  void begin(int level);  // 1 or 2, at position 0, with no memory of earlier input
  // Like Matcher::parse.
  uint32_t parse(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run);

 private:
  static constexpr uint32_t kHashBits = 15, kStretch = 1024, kLanes = 16, kRoom = kStretch + 2 * kLanes;

  struct Table {
    void hash(uint32_t numBytes);  // how many, from now on
    [[gnu::always_inline]] uint16_t hashOf(const uint8_t* bytes) const {
      return uint16_t((load<uint32_t>(bytes) * factor + load<uint32_t>(bytes + rest) * restFactor) >> (32 - kHashBits));
    }
    [[gnu::always_inline]] uint16_t& last(const uint8_t* bytes) { return positions[hashOf(bytes)]; }

    uint32_t factor, restFactor, rest;   // of the first four bytes, and of the last four if there are more
    uint16_t positions[1 << kHashBits];  // their low bits
  };
  // For each position of a stretch, where its bytes stood before, and how many of them, up to 16. What is too far back
  // seems to lie ahead.
  struct Found {
    int16_t offsets[kRoom];
    int8_t lengths[kRoom];  // 0: no match
  };
  struct Match {
    int length, offset;
  };

  uint32_t parsePlain(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run);
  uint32_t parseAvx2(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run);
  void lookUp(const uint8_t* bytes, uint32_t position, uint32_t n, Table& table, Found& found);
  void hashPlain(const uint8_t* bytes, uint32_t n, const Table& table);
  void hashAvx2(const uint8_t* bytes, uint32_t n, const Table& table);
  void measure(const uint8_t* bytes, uint32_t n, uint32_t available, Found& found);
  void comparePlain(const uint8_t* bytes, uint32_t n, Found& found);
  void compareAvx2(const uint8_t* bytes, uint32_t n, Found& found);
  void takeLonger();
  void decide(const uint8_t* bytes, uint32_t n);
  uint32_t takeAll(const uint8_t* bytes, uint32_t n, uint32_t available, TokenRun& run);
  uint32_t takeLongOnes(const uint8_t* data, uint32_t position, uint32_t n, uint32_t available, TokenRun& run);
  Match matchAt(const uint8_t* bytes, uint32_t i, uint32_t available) const;

  bool m_alwaysLooksTwice, m_looksTwice;  // the fastest level does so where the nearest match is seldom the longest
  bool m_takesShort;                      // matches of three and four bytes, too
  uint32_t m_bytesPerToken;               // in the last stretch
  RowsAbove m_rowsAbove;
  Table m_table, m_longTable;
  uint16_t m_hashes[kRoom];
  uint32_t m_equalBytes[kStretch / 2];  // a bit for each byte of a position, and of the one 16 behind it
  Found m_found, m_long;
  int16_t m_values[kRoom];  // of the tokens
  uint16_t m_next[kRoom];   // the positions behind them
};

}  // namespace tolvane::deflate
