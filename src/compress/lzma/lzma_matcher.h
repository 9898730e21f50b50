// Finds, for each position of a source in turn, the earlier places that begin with the same bytes. Positions with the
// same hash form a binary tree, sorted by the bytes that follow them, with the newest at its root.
#pragma once
#include <cstring>
#include <vector>

#include "compress/lzma/lzma_format.h"
#include "io/data_source.h"

namespace tolvane::lzma {

constexpr uint32_t kDictionarySize = 16 << 20;
constexpr uint32_t kGoodLength = 32;  // a match of this length is taken without further thought

struct Match {
  uint32_t length, distance;
};

// Reads up to 7 bytes beyond the limit.
inline uint32_t commonLength(const uint8_t* a, const uint8_t* b, uint32_t known, uint32_t limit) {
  for (; known < limit; known += 8) {
    uint64_t x, y;
    std::memcpy(&x, a + known, 8);
    std::memcpy(&y, b + known, 8);
    if (x != y) return std::min(known + __builtin_ctzll(x ^ y) / 8, limit);
  }
  return limit;
}

class Matcher {
 public:
  // Sees to it that `ahead` bytes are there, if the source has them. It may move the window.
  bool fill(DataSource& in, uint32_t ahead, _qxIoParams& io, LogBase& log);

  const uint8_t* here() const { return m_window.getData() + m_position; }
  uint32_t available() const { return m_window.getSize() - m_position; }

  // The matches at this position, each longer than the one before, at most kGoodLength of them. Both move on by one.
  uint32_t findMatches(Match* matches) { return insert<true>(matches); }
  void skip() { insert<false>(nullptr); }

 private:
  template <bool Report>
  uint32_t insert(Match* matches);
  void slide();

  DataBuffer m_window;
  uint32_t m_position = 0, m_hashShift = 0, m_treeMask = 0;
  // These hold positions plus one, so that 0 says "none".
  std::vector<uint32_t> m_last2, m_last3, m_roots;
  std::vector<std::array<uint32_t, 2>> m_children;
};

}  // namespace tolvane::lzma
