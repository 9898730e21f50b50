// Finds the longest matches where chains of equal beginnings are endless, as in pictures of few colours: the places with
// equal first bytes stand in a binary tree, ordered by what follows, newer ones above older ones. One thread at a time.
#pragma once
#include <algorithm>
#include <cstdint>
#include <utility>

#include "compress/deflate/deflate_search.h"

namespace tolvane::deflate {

// Positions count from the start of the caller's buffer. An object begins as zeroed memory.
class MatchTree {
 public:
  static constexpr uint32_t kMinLength = 8;  // of the matches

  void begin() { moveOrigin(m_entered + kReach), m_entered = m_runEnd = 0; }  // with no memory of earlier input
  void bytesMovedDown(uint32_t distance) {
    m_entered -= std::min(m_entered, distance);
    m_runEnd -= std::min(m_runEnd, distance);
    moveOrigin(distance);
  }

  // Enters what is missing of the window before a position. The input goes on to end.
  [[gnu::always_inline]] void enterWindow(const uint8_t* data, uint32_t position, uint32_t end) {
    m_entered = std::max(m_entered, position - std::min(position, kReach - 1));
    while (m_entered < position) enter(data, m_entered, end, [](uint32_t, uint32_t) {});
  }

  // The next position. Calls found(length, distance) for longer and longer matches, each at its nearest place.
  template <class Found>
  [[gnu::always_inline]] void enter(const uint8_t* data, uint32_t position, uint32_t end, Found found) {
    m_entered = position + 1;
    const uint8_t* const here = data + position;
    const uint32_t limit = std::min(kMaxMatch, end - position), place = m_origin + position;
    if (limit < kMinLength) return;
    uint32_t longest = kMinLength - 1;
    const uint32_t run = runAt(data, position, limit);
    if (run > longest) {
      longest = run;
      if (position && here[-1] == *here) found(run, 1);
    }
    uint32_t other = std::exchange(newestLike(here, run), place);
    // Where the next place goes that is smaller than this one, or larger, and how much all below there is like this one.
    uint32_t *smaller = &m_places[place % kReach].smaller, *larger = &m_places[place % kReach].larger;
    uint32_t likeSmaller = 0, likeLarger = 0;
    for (uint32_t depth = 0; place - other < kReach && depth < kMaxDepth; depth++) {
      const uint32_t distance = place - other;
      const uint8_t* const there = here - distance;
      Place& below = m_places[other % kReach];
      const uint32_t length = commonLength(here, there, std::min(likeSmaller, likeLarger), limit);
      if (length > longest) {
        longest = length;
        found(length, distance);
      }
      if (length == limit) {  // nobody needs the older one any more
        *smaller = below.smaller;
        *larger = below.larger;
        return;
      }
      if (there[length] < here[length]) {
        *smaller = other;
        smaller = &below.larger;
        other = *smaller;
        likeSmaller = length;
      } else {
        *larger = other;
        larger = &below.smaller;
        other = *larger;
        likeLarger = length;
      }
    }
    *smaller = *larger = kNowhere;
  }

 private:
  static constexpr uint32_t kReach = kWindowSize, kHashBits = 15, kMaxDepth = 200, kNowhere = 0;

  struct Place {
    uint32_t smaller, larger;
  };

  // It only grows, which puts old places out of reach, until they must be forgotten lest they come into reach again.
  void moveOrigin(uint32_t distance) {
    constexpr uint32_t kLastOrigin = 1 << 30;
    m_origin += distance;
    if (m_origin < kLastOrigin) return;
    std::ranges::fill(m_newest, kNowhere);
    m_origin = kReach;
    m_entered = 0;
  }

  // How often the byte here comes in a row.
  [[gnu::always_inline]] uint32_t runAt(const uint8_t* data, uint32_t position, uint32_t limit) {
    m_runEnd = std::max(m_runEnd, position + 1);
    while (m_runEnd < position + limit && data[m_runEnd] == data[position]) m_runEnd++;
    return m_runEnd - position;
  }

  // Within runs, only places as far from the end are alike: all others would stand in one long line.
  [[gnu::always_inline]] uint32_t& newestLike(const uint8_t* here, uint32_t run) {
    const uint64_t bytes = run < kMinLength ? load<uint64_t>(here) : load<uint64_t>(here + run - kMinLength / 2) + run;
    return m_newest[bytes * 0x9E3779B97F4A7C15 >> (64 - kHashBits)];
  }

  uint32_t m_origin;   // position 0 as places count
  uint32_t m_entered;  // positions below are in the tree, as far as they are in reach
  uint32_t m_runEnd;   // of the bytes that are like the one entered last
  uint32_t m_newest[1 << kHashBits];
  Place m_places[kReach];
};

}  // namespace tolvane::deflate
