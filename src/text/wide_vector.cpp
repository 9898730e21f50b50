#include "text/wide_vector.h"

#include <algorithm>
#include <bit>

#include "core/bytes/byte_order.h"
#include "core/bytes/cpu.h"
#include "text/utf.h"
#include "text/wide_steps.h"

namespace tolvane::wide {

namespace {

// The entries of a table of 128 for the low seven bits of each index.
TARGET inline __m512i lookUp(const uint16_t* table, __m512i indexes) {
  const __m512i_u* const parts = reinterpret_cast<const __m512i_u*>(table);
  return _mm512_mask_blend_epi16(_mm512_test_epi16_mask(indexes, each(2 * kBlock)),
                                 _mm512_permutex2var_epi16(parts[0], indexes, parts[1]),
                                 _mm512_permutex2var_epi16(parts[2], indexes, parts[3]));
}

// Writes the bytes that are not 0, and nothing behind them.
TARGET inline uint8_t* storeWithoutGaps(uint8_t* out, __m512i bytes) {
  const uint64_t used = _mm512_test_epi8_mask(bytes, bytes);
  const unsigned count = unsigned(std::popcount(used));
  _mm512_mask_storeu_epi8(out, _bzhi_u64(UINT64_MAX, count), _mm512_maskz_compress_epi8(used, bytes));
  return out + count;
}

// A byte that could begin a pair may as well be the second of one: in a run of such bytes every other one leads. The
// subtraction runs through each run, and so tells whether that began at an odd place or at an even one.
constexpr uint64_t leadsAmong(uint64_t candidates, bool firstIsTrail) {
  constexpr uint64_t kOddPlaces = 0xAAAAAAAAAAAAAAAA;
  candidates &= ~uint64_t{firstIsTrail};
  return (((candidates << 1 | kOddPlaces) - candidates) ^ kOddPlaces) & candidates;
}
static_assert(leadsAmong(0b1111'0111, false) == 0b0101'0101 && leadsAmong(0b0110'1111, true) == 0b0010'1010);

// Whole vectors of bytes as codes of 16 bits. Reads one byte more, and takes it too when it completes a pair.
TARGET inline uint8_t* splitIntoCodes(const bool* isLead, const uint8_t*& p, const uint8_t* stop, uint8_t* out) {
  const __m512i_u* const leadTable = reinterpret_cast<const __m512i_u*>(isLead + 0x80);
  bool firstIsTrail = false;
  for (; p < stop; p += kVectorSize) {
    const __m512i bytes = _mm512_loadu_si512(p);
    const __m512i flags = _mm512_permutex2var_epi8(leadTable[0], bytes, leadTable[1]);
    const uint64_t leads =
        leadsAmong(_mm512_mask_test_epi8_mask(_mm512_movepi8_mask(bytes), flags, flags), firstIsTrail);
    const uint64_t firsts = ~(leads << 1 | firstIsTrail);
    firstIsTrail = leads >> 63;
#pragma GCC unroll 2
    for (const int half : {0, kBlock}) {
      const __m512i first = loadAsUnits(p + half), pair = _mm512_slli_epi16(first, 8) | loadAsUnits(p + half + 1);
      const __m512i codes = _mm512_mask_blend_epi16(uint32_t(leads >> half), first, pair);
      _mm512_storeu_si512(out, _mm512_maskz_compress_epi16(uint32_t(firsts >> half), codes));
      out += 2 * std::popcount(uint32_t(firsts >> half));
    }
  }
  p += firstIsTrail;
  return out;
}

// The entries of a table of 65536 that maps ASCII to itself, for whole vectors of indexes; out may be the same place.
// Plain loads do this sooner than the processor's instruction for gathering.
TARGET inline void lookUpAll(const uint16_t* table, const uint8_t* p, const uint8_t* end, uint8_t* out) {
  for (; p < end; p += kVectorSize, out += kVectorSize) {
    if (const __m512i indexes = _mm512_loadu_si512(p); !_mm512_cmpge_epu16_mask(indexes, each(0x80))) {
      _mm512_storeu_si512(out, indexes);
      continue;
    }
#pragma GCC unroll 16
    for (int i = 0; i < kVectorSize; i += 4) {
      writeUint32(true, table[utf::load16(p + i)] | uint32_t{table[utf::load16(p + i + 2)]} << 16, out + i);
    }
  }
}

TARGET inline bool hasZeroUnit(const uint8_t* p, const uint8_t* end) {
  __m512i least = each(1);
  for (; p < end; p += kVectorSize) least = _mm512_min_epu16(least, _mm512_loadu_si512(p));
  return _mm512_testn_epi16_mask(least, least);
}

// Pairs go through several passes over a piece of the text. The pieces are short at first, since the work on one is
// lost when there is anything unusual in it.
constexpr ptrdiff_t kLongestPiece = 32 * kVectorSize;
constexpr ptrdiff_t longer(ptrdiff_t piece) { return std::min(2 * piece, kLongestPiece); }
constexpr ptrdiff_t wholeVectors(ptrdiff_t size) { return size / kVectorSize * kVectorSize; }

}  // namespace

TARGET uint8_t* bytesToUnits(const uint16_t* decode, const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  const uint8_t* p = start;
  for (; end - p >= kBlock; p += kBlock, out += kVectorSize) {
    const __m512i bytes = loadAsUnits(p);
    const __m512i units = _mm512_mask_blend_epi16(_mm512_test_epi16_mask(bytes, each(0x80)), lookUp(decode, bytes),
                                                  lookUp(decode + 0x80, bytes));
    if (_mm512_testn_epi16_mask(units, units)) break;
    _mm512_storeu_si512(out, units);
  }
  start = p;
  return out;
}

// The letters of one language lie close together: beside ASCII, a block mostly needs one more window of the table.
TARGET uint8_t* unitsToBytes(const uint16_t* encode, const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  constexpr uint16_t kWindow = 0xFF80;
  const uint8_t* p = start;
  for (; end - p >= kVectorSize; p += kVectorSize, out += kBlock) {
    const __m512i units = _mm512_loadu_si512(p);
    __m512i codes = lookUp(encode, units);
    for (uint32_t left = _mm512_test_epi16_mask(units, each(kWindow)); left;) {
      const uint16_t window = utf::load16(p + 2 * std::countr_zero(left)) & kWindow;
      const uint32_t within = _mm512_cmpeq_epi16_mask(units & each(kWindow), each(window));
      codes = _mm512_mask_blend_epi16(within, codes, lookUp(encode + window, units));
      left &= ~within;
    }
    if (_mm512_testn_epi16_mask(codes, codes)) break;
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(out), _mm512_cvtepi16_epi8(codes));
  }
  start = p;
  return out;
}

TARGET uint8_t* pairsToUnits(const CodePageTable& table, const uint8_t*& start, const uint8_t* end, uint8_t* out,
                             const uint8_t* outEnd) {
  for (ptrdiff_t piece = kVectorSize;; piece = longer(piece)) {
    const ptrdiff_t size = wholeVectors(std::min({piece, end - start - 1, (outEnd - out - kVectorSize) / 2}));
    if (size <= 0) return out;
    const uint8_t* p = start;
    uint8_t* const codesEnd = splitIntoCodes(table.isLead, p, p + size, out);
    _mm512_storeu_si512(codesEnd, each(' '));  // fills up the last vector
    lookUpAll(table.decode, out, codesEnd, out);
    if (hasZeroUnit(out, codesEnd)) return out;
    start = p;
    out = codesEnd;
  }
}

TARGET uint8_t* unitsToPairs(const uint16_t* encode, const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  alignas(kVectorSize) uint8_t codes[kLongestPiece];
  for (ptrdiff_t piece = kVectorSize; end - start >= kVectorSize; piece = longer(piece)) {
    const ptrdiff_t size = wholeVectors(std::min(piece, end - start));
    lookUpAll(encode, start, start + size, codes);
    if (hasZeroUnit(codes, codes + size)) break;
    for (ptrdiff_t i = 0; i < size; i += kVectorSize) out = storeWithoutGaps(out, _mm512_load_si512(codes + i));
    start += size;
  }
  return out;
}

}  // namespace tolvane::wide
