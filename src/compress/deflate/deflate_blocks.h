// The second half of the deflate compressor: it collects literals and matches, decides where a block ends, and writes
// each block in the shortest of the three forms. One thread at a time.
#pragma once
#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>

#include "compress/deflate/deflate_format.h"

namespace tolvane {
class DataBuffer;
}

namespace tolvane::deflate {

// A literal or a match, in a form that is written without asking which. From the lowest bit on:
//    9 bits  the literal, or 256 for a length of 3 and so on
//    7 bits  the symbol of the distance, kNoDistance for a literal
//   16 bits  the extra bits of the distance
using Token = uint32_t;
constexpr uint32_t kTokenValues = 512, kNoDistance = kUsedDistances, kTokenLengthOffset = 256 - kMinMatch;

// How often each symbol occurs: literals and lengths, then distances.
using SymbolCounts = std::array<uint32_t, kNumLitLen + kNumDistances>;

// Tokens as they are found, counted on the way.
struct TokenRun {
  static constexpr uint32_t kTarget = 2048;  // a block can end after each run
  static constexpr uint32_t kRoom = kTarget + 2 * kMaxMatch;
  static constexpr uint32_t kNoiseSample = 1024;      // bytes
  static constexpr uint32_t kNoOffset = kWindowSize;  // would have the symbol kNoDistance
  static constexpr uint32_t kMostAtOnce = 32500;      // what comes without a search may go so far beyond the target

  struct Counts {
    uint32_t values[kTokenValues], distances[kNumDistances];
  };

  // What the run before suggests.
  struct Forecast {
    uint32_t literalPrice;       // in eighths of a bit
    bool isNoise;                // hardly anything repeats
    uint32_t matchesPerLong;     // how many there are for each of more than 16 bytes
    uint32_t bytePrice;          // all in all, in eighths of a bit
    const SymbolCounts* counts;  // null if there was none
  };

  [[gnu::always_inline]] void addLiteral(uint32_t byte) {
    counts->values[byte]++;
    *next++ = byte | kNoDistance << 9;
  }
  [[gnu::always_inline]] void addMatch(uint32_t length, uint32_t distance) {
    add(length + kTokenLengthOffset, distance - 1);
  }
  void addMatches(uint32_t n, uint32_t length, uint32_t distance) {  // one at least
    addMatch(length, distance);
    const Token token = next[-1];
    counts->values[token % kTokenValues] += n - 1;
    counts->distances[uint16_t(token) / kTokenValues] += n - 1;
    next = std::fill_n(next, n - 1, token);
  }
  // The literal with kNoOffset, or the match by its value in a token and one less than its distance.
  [[gnu::always_inline]] void add(uint32_t value, uint32_t offset) {
    const uint32_t extraBits = 30 - std::countl_zero(offset | 2), symbol = 2 * extraBits + (offset >> extraBits);
    counts->values[value]++;
    counts->distances[symbol]++;
    *next++ = value | symbol << 9 | (offset & ((1 << extraBits) - 1)) << 16;
  }
  // The counts are those of these bytes.
  template <uint32_t kCount>
  [[gnu::always_inline]] void addLiterals(const uint8_t* bytes, const uint32_t* byteCounts) {
    uint32_t* const values = counts->values;
    Token* const tokens = next;
#pragma GCC ivdep
    for (uint32_t byte = 0; byte < kEndOfBlock; byte++) values[byte] += byteCounts[byte];
#pragma GCC ivdep
    for (uint32_t i = 0; i < kCount; i++) tokens[i] = bytes[i] | kNoDistance << 9;
    next += kCount;
  }
  // Ends the run with bytes that go out as they are.
  void store(uint32_t numBytes) {
    numStored += numBytes;
    target = next;
  }
  bool isFull() const { return next >= target; }
  // A sample of it, if the bytes before these were noise.
  const uint8_t* noiseBefore(const uint8_t* bytes) const { return forecast.isNoise ? bytes - kNoiseSample : nullptr; }

  Token *next, *target;
  Counts* counts;
  Forecast forecast;
  uint32_t numStored = 0;
};

SymbolCounts toSymbols(const TokenRun::Counts& run);
// The bits that the best code for these symbols would take, without their extra bits.
float estimatedCost(const SymbolCounts& counts);
// What each of these bytes costs on average, in eighths of a bit, as a sample tells.
uint32_t priceOfBytes(const uint8_t* bytes, uint32_t n);
// What a further block costs: its header, and what a short run seems to gain by chance.
float costOfNewBlock(const SymbolCounts& counts);

// Bits that do not fill a byte yet.
struct PendingBits {
  uint64_t bits = 0;
  uint32_t count = 0;
};

// What writes to a DataBuffer appends, and is false when memory runs out.
class BlockWriter {
 public:
  // The input that the tokens so far stand for, as far as the caller still has it. It may be stored instead of them.
  struct Input {
    const uint8_t *begin, *end;
  };

  void begin();
  TokenRun openRun();
  bool closeRun(const TokenRun& run, size_t numBytes, Input input, DataBuffer& out);
  // The last bytes of the input may be stored in any case, but they are not the last of all.
  bool endBlock(bool last, Input input, DataBuffer& out, size_t numStored = 0);
  bool writeStored(const uint8_t* bytes, size_t n, bool last, DataBuffer& out);  // between blocks

 private:
  static constexpr uint32_t kMaxTokens = 65000;  // a block of literals stays within what the caller keeps
  static constexpr uint32_t kLongestRun = TokenRun::kMostAtOnce + kMaxMatch + TokenRun::kRoom;

  bool addTokens(const TokenRun& run, size_t numBytes, Input input, DataBuffer& out);
  bool writeBlock(bool last, Input input, DataBuffer& out, size_t numStored = 0);

  PendingBits m_pending;
  SymbolCounts m_counts;
  float m_cost;  // of the block's symbols, in bits
  SymbolCounts m_lastCounts;
  uint32_t m_numTokens;
  TokenRun::Forecast m_forecast;
  size_t m_numBytes;
  TokenRun::Counts m_runCounts;
  Token m_tokens[kMaxTokens + kLongestRun];
};

}  // namespace tolvane::deflate
