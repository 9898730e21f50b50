// Sixteen bytes in a register, put together without a detour through memory. Any thread.
//
// A processor hands a fresh write on to a read only when that one write covers it. A block that was copied together
// from pieces keeps its reader waiting, and for a short message that takes as long as the cipher or digest itself.
#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace tolvane {

using Block16 [[gnu::vector_size(16)]] = uint64_t;  // the first eight bytes, and the last

inline Block16 loadBlock(const void* p) {
  Block16 block;
  memcpy(&block, p, sizeof block);
  return block;
}

inline void storeBlock(void* p, Block16 block) {
  __asm__("" : "+x"(block));  // or the compiler may write the halves one by one
  memcpy(p, &block, sizeof block);
}

// Fewer than 16 bytes, then `mark`, then zeros. Reads nothing but those bytes.
inline Block16 loadShortBlock(const uint8_t* p, size_t length, uint8_t mark = 0) {
  uint64_t word = mark;
  size_t left = length;
  const auto takeLast = [&]<class Piece>(Piece piece) {
    if (!(length & sizeof piece)) return;
    left -= sizeof piece;
    memcpy(&piece, p + left, sizeof piece);
    word = word << 8 * sizeof piece | piece;
  };
  takeLast(uint8_t()), takeLast(uint16_t()), takeLast(uint32_t());
  if (!left) return Block16{word, 0};
  uint64_t first;
  memcpy(&first, p, sizeof first);
  return Block16{first, word};
}

}  // namespace tolvane
