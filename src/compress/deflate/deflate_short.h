// Finds repetitions for the middle levels where they are short, as in tables of numbers, pictures and instructions.
// What counts there is less how long a match is than how cheap. So each position is looked up by a few numbers of
// bytes, and of all ways through a stretch the one with the fewest bits is taken. One thread at a time.
//
// Where a match begins and how long it is cannot be foreseen, so each step is made for all positions of a stretch, and
// has nothing to ask.
#pragma once
#include <cstdint>

#include "compress/deflate/deflate_blocks.h"
#include "compress/deflate/deflate_last_places.h"
#include "compress/deflate/deflate_match_prices.h"

namespace tolvane::deflate {

// Positions are those of LastPlaces.
class ShortMatcher {
 public:
  void begin() { m_places.begin(); }  // with no memory of earlier input
  void bytesMovedDown(uint32_t distance) { m_places.bytesMovedDown(distance); }
  // Whether what comes is better left to this search, as far as the run before tells.
  bool suits(uint32_t position, uint32_t stop, int level, const TokenRun& run) const;
  // Like Matcher::parse. Levels are 3 to 7.
  uint32_t parse(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, int level, TokenRun& run);

 private:
  static constexpr uint32_t kRoom = LastPlaces::kStretch + kLanes;

  template <uint32_t... kNumBytes>
  uint32_t parsePlain(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run);
  template <uint32_t... kNumBytes>
  uint32_t parseAvx2(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, TokenRun& run);
  void extend(const uint8_t* bytes, uint32_t n, uint32_t available, uint32_t table);
  template <uint32_t kTables>
  void choose(const uint8_t* bytes, uint32_t n);
  template <uint32_t kTables>
  void gather(const uint8_t* bytes, uint32_t n);

  LastPlaces m_places;
  SymbolCounts m_counts;
  MatchPrices m_prices;
  uint16_t m_matchPrices[LastPlaces::kMaxTables][kRoom];   // each above the number of its choice, as in the costs
  uint32_t m_bytePrice;                                    // on average, as part of a match or not
  uint32_t m_costs[LastPlaces::kStretch + kMaxMatch + 1];  // from a position to the end of the stretch
  uint16_t m_choices[kRoom];                               // in the lowest bits 0 for a literal, or the table
  // What is done at each position.
  uint16_t m_values[kRoom], m_offsets[kRoom], m_steps[kRoom];
};

}  // namespace tolvane::deflate
