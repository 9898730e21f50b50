// What the writer and the reader of bzip2 streams share: the numbers of the format, its CRC, and the move-to-front
// list.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "core/bytes/simd.h"

namespace tolvane::bzip2 {

constexpr uint64_t kBlockMagic = 0x314159265359;
constexpr uint64_t kEndMagic = 0x177245385090;
constexpr uint32_t kBlockUnit = 100000;  // the digit in the header says how many of these a block holds
constexpr uint32_t kGroupSize = 50;      // symbols that are coded with the same table
constexpr uint32_t kMaxTables = 6;
constexpr uint32_t kMaxAlphabet = 258;
constexpr uint32_t kMaxCodeLength = 20;
constexpr uint32_t kMaxSelectors = 2 + 9 * kBlockUnit / kGroupSize;
constexpr uint32_t kRunThreshold = 4;  // after so many equal bytes a count of further ones follows

// The CRC-32 of a block, which takes the most significant bit of a byte first.
class BlockCrc {
 public:
  void add(const uint8_t* data, size_t length);
  uint32_t value() const;

 private:
  uint32_t m_mirrored = 0xFFFFFFFF;
};

inline uint32_t addToStreamCrc(uint32_t streamCrc, uint32_t blockCrc) {
  return (streamCrc << 1 | streamCrc >> 31) ^ blockCrc;
}

// Byte values in the order of their last use.
class RecentBytes {
 public:
  void append(uint8_t byte) { m_bytes[m_size++] = byte; }
  uint32_t size() const { return m_size; }
  uint8_t at(uint32_t place) const { return m_bytes[place]; }

  uint32_t placeOf(uint8_t byte) const {  // of one that is there
    const __m128i wanted = _mm_set1_epi8(char(byte));
    for (uint32_t i = 0;; i += 16) {
      if (const int found = _mm_movemask_epi8(_mm_cmpeq_epi8(load(m_bytes + i), wanted)))
        return i + __builtin_ctz(found);
    }
  }

  // Rows of 16 are moved whole, so that the next look at them finds them in the processor's store buffer.
  void moveToFront(uint32_t place, uint8_t byte) {
    __m128i carried = _mm_cvtsi32_si128(byte);
    uint8_t* row = m_bytes;
    for (; place >= 16; place -= 16, row += 16) {
      const __m128i before = load(row);
      store(row, _mm_or_si128(_mm_slli_si128(before, 1), carried));
      carried = _mm_srli_si128(before, 15);
    }
    const __m128i before = load(row), shifted = _mm_or_si128(_mm_slli_si128(before, 1), carried);
    const __m128i moves = load(kOnesThenZeros + 15 - place);
    store(row, _mm_or_si128(_mm_and_si128(moves, shifted), _mm_andnot_si128(moves, before)));
  }

 private:
  static constexpr uint8_t kOnesThenZeros[32] = {255, 255, 255, 255, 255, 255, 255, 255,
                                                 255, 255, 255, 255, 255, 255, 255, 255};
  static __m128i load(const uint8_t* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); }
  static void store(uint8_t* p, __m128i row) { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), row); }

  alignas(16) uint8_t m_bytes[256] = {};
  uint32_t m_size = 0;
};

// Where the first four equal bytes in a row begin; `length` when there are none.
size_t findRun(const uint8_t* data, size_t length);

// Early writers changed some bytes of blocks that were slow to sort. This changes them back.
void undoRandomising(uint8_t* block, uint32_t length);

}  // namespace tolvane::bzip2
