// What matches cost, looked up for many positions at once. So are the costs of ways through the input, which have the
// number of the last choice in their lowest bits: the cheapest way brings its choice along, without a question.
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>

#include "compress/deflate/deflate_search.h"

namespace tolvane::deflate {

constexpr uint32_t kChoiceBits = 3, kChoiceMask = (1 << kChoiceBits) - 1;

struct MatchPrices {  // in eighths of a bit
  static constexpr uint32_t kLongest = 16;
  static constexpr uint16_t kNoMatch = 0xFFFF;  // dearer than any literal

  // If whole bits matter, the prices are those of a code, else of its ideal.
  void set(const SymbolCounts& counts, bool wholeBits);
  // The price of each match of up to kLongest bytes, above the choice. Where the length is 0 there is none, and the
  // length becomes one that does no harm. Offsets are one less than the distance. Goes on to a multiple of kLanes.
  void lookUp(int16_t* matchLengths, const int16_t* matchOffsets, uint32_t n, uint32_t choice, uint16_t* prices) const;

  uint8_t ofOffset(uint32_t offset) const { return offsets[classOf(offset)]; }

  uint8_t literals[kEndOfBlock];
  uint8_t lengths[kMaxMatch + 1];  // the first one is that of kLongest
  uint8_t offsets[32];             // by their class

 private:
  // Offsets of one class have the same symbol: what the number has in front as a float.
  static constexpr uint32_t kFloatShift = 22, kFirstClass = 253;
  static uint32_t classOf(uint32_t offset) {
    return std::max(std::bit_cast<uint32_t>(float(int32_t(offset))) >> kFloatShift, kFirstClass) - kFirstClass;
  }
  void lookUpAvx2(int16_t* matchLengths, const int16_t* matchOffsets, uint32_t n, uint32_t choice,
                  uint16_t* prices) const;
};

}  // namespace tolvane::deflate
