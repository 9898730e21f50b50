// The first half of the deflate compressor: it finds where the input repeats itself. One thread at a time.
//
// All positions of a stretch are linked to their last occurrence first, in a loop without branches. The search then has
// the links of the bytes ahead too: to beat a match it follows the chain of the four bytes where that match fails,
// which is far shorter than the chain of its first bytes and holds every longer match.
#pragma once
#include <cstdint>

#include "compress/deflate/deflate_blocks.h"
#include "compress/deflate/deflate_last_places.h"
#include "compress/deflate/deflate_match_tree.h"
#include "compress/deflate/deflate_search.h"

namespace tolvane::deflate {

// All that is worth a thought at each position of a stretch.
struct Candidates {
  static constexpr uint32_t kMaxPositions = 32500, kMaxMatches = 8 * kMaxPositions;
  static constexpr uint32_t kRoom = kMaxPositions + kMaxMatch;
  static constexpr uint32_t kFirstLong = 8, kNumShort = kFirstLong - kMinMatch;
  static constexpr int16_t kNone = -1;

  struct Match {
    uint16_t length, offset;  // one less than the distance
  };

  uint32_t count;  // of the positions; a long match at the end may go beyond the stretch
  // The nearest place of three bytes, the nearest of four and so on, and the last of them that there is.
  int16_t shortOffsets[kNumShort][kRoom + kLanes], longestShort[kRoom + kLanes];
  // Of kFirstLong bytes and more: longer and longer ones, each at its nearest place.
  uint32_t first[kRoom + 1];
  Match matches[kMaxMatches + kMaxMatch];
};

// Positions count from the start of the caller's buffer. An object begins as zeroed memory.
class Matcher {
 public:
  static constexpr uint32_t kRingSize = 65536;               // the caller moves its bytes by multiples of this
  static constexpr uint32_t kLookAhead = 2 * kMaxMatch + 8;  // wanted behind the stop unless the input ends
  static constexpr uint32_t kOverread = 64;  // readable behind the input; in front of it a window and as much again

  void begin(int level);  // at position 0 with no memory of earlier input, in constant time
  void bytesMovedDown(uint32_t distance);
  // Adds tokens for the bytes from position on, until the run is full or about stop is reached, and gives the new
  // position. The input goes on to end. Levels are 2 to 7.
  uint32_t parse(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, int level, TokenRun& run);
  // Others have seen to the bytes before this position. Only the last of them are looked up later.
  void skipTo(uint32_t position);
  // Adds tokens for what needs no search from position on, and gives the new position: zeros and the like, and what is
  // like that noise, of which there is one sample if any.
  uint32_t passOver(const uint8_t* noise, const uint8_t* data, uint32_t position, uint32_t stop, TokenRun& run);
  // For levels 8 and 9: all candidates from position on, up to stop or as many as there is room for.
  void findAll(const uint8_t* data, uint32_t position, uint32_t stop, uint32_t end, int level, Candidates& candidates);
  static bool onlyLongMatchesPay(uint32_t bytePrice);  // in eighths of a bit

 private:
  friend class Parser;
  static constexpr uint32_t kHashBits = 16, kShortHashBits = 15;

  void linkUpTo(const uint8_t* data, uint32_t stop, const TokenRun::Forecast& forecast);
  void link(const uint8_t* data, uint32_t stop, uint32_t hashedBytes);
  uint32_t& head(const uint8_t* bytes);

  uint64_t m_origin;       // position 0 as the heads count; it only grows, which puts old heads out of reach
  uint32_t m_linked;       // positions below have their links
  uint32_t m_hashedBytes;  // in the chains
  bool m_shortMatches;
  bool m_hasFewValues;  // among the bytes that were linked last, as a picture of some colours has
  RowsAbove m_rowsAbove;
  uint32_t m_heads[1 << kHashBits], m_shortHeads[1 << kShortHashBits];
  // How far back four bytes with the same hash stand, and three; more than a window: nowhere.
  uint16_t m_links[kRingSize], m_shortLinks[kRingSize];
  LastPlaces m_places;  // for levels 8 and 9, whose chains are of many bytes
  MatchTree m_tree;     // for few values there
};

}  // namespace tolvane::deflate
