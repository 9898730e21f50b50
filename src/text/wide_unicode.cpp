/*
 * Converts text 64 bytes at a time with AVX-512. The converters first let convertEvenly run as
 * long as the text is plain, and treat what fills no vector with masked loads and stores; those
 * for mixed text have a loop between, which finds from masks, one bit for a byte or unit, where
 * characters begin. Going to UTF-8, characters are spread to a fixed width and the unused places
 * then squeezed out. The input pointer passes only what was converted, so the caller can go on
 * from there. skipAscii and hasUtf8Structure only look at the text.
 */
#include <algorithm>
#include <array>
#include <initializer_list>

#include "text/even_steps.h"
#include "text/utf.h"
#include "text/wide_steps.h"
#include "text/wide_vector.h"

namespace tolvane::wide {

namespace {

TARGET inline __m512i load(const uint8_t* p) { return _mm512_loadu_si512(p); }
TARGET inline __m512i bytes(int value) { return _mm512_set1_epi8(char(value)); }
TARGET inline uint64_t atLeast(int least, __m512i v) { return _mm512_cmpge_epu8_mask(v, bytes(least)); }
// Sets the top bit of the bytes that are at least so large.
TARGET inline __m512i topIfAtLeast(int least, __m512i v) { return _mm512_subs_epu8(v, bytes(least - 0x80)); }
TARGET inline uint64_t topBits(__m512i v) { return _mm512_movepi8_mask(v); }

// 0x80 to 0x9F, which code pages use for other characters: the least of all signed bytes.
TARGET inline bool hasControls(__m512i v) { return _mm512_cmplt_epi8_mask(v, bytes(0xA0)); }

template <size_t size>
constexpr auto placesOf(auto&& placeAt) {
  std::array<uint8_t, size> places{};
  for (size_t i = 0; i < size; i++) places[i] = uint8_t(placeAt(i));
  return places;
}
constexpr auto kHalfPlaces = placesOf<2 * kVectorSize>([](size_t i) { return i / 2; });
// 0, 2, 4 up to 126. A place from 64 on takes from the second of two vectors, so this picks the
// low bytes of 64 units.
constexpr auto kEvenPlaces = placesOf<kVectorSize>([](size_t i) { return 2 * i; });
constexpr auto kPairPlaces = placesOf<2 * kVectorSize>([](size_t i) { return i / 2 + i % 2 * kVectorSize; });

// Bytes as units, which take two vectors.
TARGET inline void storeAsUnits(uint8_t* out, __m512i v) {
  constexpr uint64_t kLowHalves = 0x5555'5555'5555'5555;
  _mm512_storeu_si512(out, _mm512_maskz_permutexvar_epi8(kLowHalves, load(kHalfPlaces.data()), v));
  _mm512_storeu_si512(out + kVectorSize,
                      _mm512_maskz_permutexvar_epi8(kLowHalves, load(kHalfPlaces.data() + kVectorSize), v));
}

// What convertEvenly repeats. They stop at a byte below kLeast, as signed bytes go.
constexpr int kAscii = 0, kAsciiWithoutNul = 1, kLatin1 = 0xA0 - 0x100;

template <int kLeast>
struct BytesToUnits {
  static constexpr int kIn = kVectorSize, kOut = 2 * kVectorSize;
  TARGET bool operator()(const uint8_t* p, uint8_t* out) const {
    const __m512i v = load(p);
    // As signed bytes, 0x80 to 0xFF are -128 to -1. With kAscii all of them stop the run, with
    // kLatin1, which is -96, only those up to 0x9F.
    if (_mm512_cmplt_epi8_mask(v, bytes(kLeast))) return false;
    storeAsUnits(out, v);
    return true;
  }
};
struct AsciiCopy {
  static constexpr int kIn = kVectorSize, kOut = kVectorSize;
  TARGET bool operator()(const uint8_t* p, uint8_t* out) const {
    const __m512i v = load(p);
    if (_mm512_cmplt_epi8_mask(v, bytes(kAsciiWithoutNul))) return false;
    _mm512_storeu_si512(out, v);
    return true;
  }
};
template <int kLeast>
struct UnitsToBytes {
  static constexpr int kIn = 2 * kVectorSize, kOut = kVectorSize;
  const __m512i evenPlaces = load(kEvenPlaces.data());
  TARGET UnitsToBytes() {}
  TARGET bool operator()(const uint8_t* p, uint8_t* out) const {
    const __m512i low = load(p), high = load(p + kVectorSize);
    const __m512i letters = _mm512_permutex2var_epi8(low, evenPlaces, high);
    if (_mm512_test_epi16_mask(low | high, each(0xFF00)) | _mm512_cmplt_epi8_mask(letters, bytes(kLeast))) return false;
    _mm512_storeu_si512(out, letters);
    return true;
  }
};

// Writes the bytes that are not 0, and anything behind them up to the size of a vector.
TARGET inline uint8_t* storeWithoutGaps(uint8_t* out, __m512i v) {
  // A 0 stands for an unused place, so a real NUL would be lost here: the callers stop before one.
  const uint64_t used = _mm512_test_epi8_mask(v, v);
  _mm512_storeu_si512(out, _mm512_maskz_compress_epi8(used, v));
  return out + std::popcount(used);
}

// Units below 0x800 as UTF-8 in two bytes each.
struct PairMaker {
  __m512i ascii = held(each(0x80)), last = held(each(0x3F00)), marks = held(each(0x80C0));
  TARGET PairMaker() {}
  TARGET __m512i of(__m512i units) const {
    // For U+00E9, 0xE9 >> 6 is 3 and 0xE900 & 0x3F00 is 0x2900; with the marks that makes 0xA9C3,
    // in memory C3 A9.
    const __m512i pairs = _mm512_srli_epi16(units, 6) | (_mm512_slli_epi16(units, 8) & last) | marks;
    return _mm512_mask_blend_epi16(_mm512_cmplt_epu16_mask(units, ascii), pairs, units);
  }
};

// Which units are the halves of characters beyond U+FFFF.
struct Surrogates {
  uint32_t firsts, seconds;
  TARGET explicit Surrogates(__m512i units)
      : firsts(_mm512_cmpeq_epi16_mask(units & each(0xFC00), each(0xD800))),
        seconds(_mm512_cmpeq_epi16_mask(units & each(0xFC00), each(0xDC00))) {}
};

// Sixteen units as UTF-8 in four bytes each.
TARGET inline __m512i spreadTriples(__m256i sixteen) {
  const __m512i units = _mm512_cvtepu16_epi32(sixteen);
  // U+20AC gives 0x02, 0x0200 and 0x2C0000; with the marks 0x8080E0 that is 0xAC82E2, in memory E2
  // 82 AC and a 0.
  const __m512i bits = _mm512_srli_epi32(units, 12) | (_mm512_slli_epi32(units, 2) & all(0x3F00)) |
                       (_mm512_slli_epi32(units, 16) & all(0x3F0000));
  // Below 0x800 the first byte stays 0 and the lead byte is the second: U+00E9 becomes 00 C3 A9
  // 00.
  const __m512i marks =
      _mm512_mask_blend_epi32(_mm512_cmplt_epu32_mask(units, all(0x800)), all(0x8080E0), all(0x80C000));
  return _mm512_mask_blend_epi32(_mm512_cmplt_epu32_mask(units, all(0x80)), bits | marks, units);
}

// The same where some are the first of a pair, whose character stands in their place, and others the second.
TARGET inline __m512i spreadQuads(__m256i sixteen, __m256i following, uint32_t firsts, uint32_t seconds) {
  const __m512i high = _mm512_cvtepu16_epi32(sixteen), low = _mm512_cvtepu16_epi32(following);
  // The constant is (0xD800 << 10) + 0xDC00 - 0x10000, so one subtraction removes both marks and
  // adds the offset: D83D DE00 gives 0x1F600, which becomes F0 9F 98 80.
  const __m512i c = _mm512_add_epi32(_mm512_slli_epi32(high, 10), _mm512_sub_epi32(low, all(0x35FDC00)));
  const __m512i bits = _mm512_srli_epi32(c, 18) | (_mm512_srli_epi32(c, 4) & all(0x3F00)) |
                       (_mm512_slli_epi32(c, 10) & all(0x3F0000)) | (_mm512_slli_epi32(c, 24) & all(0x3F000000));
  const __m512i single = _mm512_maskz_mov_epi32(__mmask16(~seconds), spreadTriples(sixteen));
  return _mm512_mask_blend_epi32(__mmask16(firsts), single, bits | all(int(0x808080F0)));
}

// The end of a text, which fills no vector. There may be nothing behind it, nor behind its place in the output.
struct Rest {
  ptrdiff_t size;
  uint64_t present = 0;
  __m512i bytes = _mm512_setzero_si512();

  TARGET Rest(const uint8_t* p, const uint8_t* end) : size(end - p) {
    // present stays 0 for an empty rest and for one of 64 bytes or more, which is left when a loop
    // stopped early. The converters take that as nothing to do.
    if (size == 0 || size >= kVectorSize) return;
    present = _bzhi_u64(UINT64_MAX, unsigned(size));
    bytes = _mm512_maskz_loadu_epi8(present, p);
  }
  // Missing bytes are 0 and fail the comparison as a NUL does, so the mask equals present only if
  // each byte there is 1 to 0x7F.
  TARGET bool isAscii() const { return _mm512_cmpgt_epi8_mask(bytes, _mm512_setzero_si512()) == present; }  // no NUL
};

// Writes the chosen bytes, and nothing behind them.
TARGET inline uint8_t* storeChosen(uint8_t* out, uint64_t chosen, __m512i v) {
  const int count = std::popcount(chosen);
  _mm512_mask_storeu_epi8(out, _bzhi_u64(UINT64_MAX, unsigned(count)), _mm512_maskz_compress_epi8(chosen, v));
  return out + count;
}

TARGET inline uint8_t* storeAllBut0(uint8_t* out, __m512i v) {
  return storeChosen(out, _mm512_test_epi8_mask(v, v), v);
}

// As far as the text is ASCII, in steps of a vector.
TARGET inline uint8_t* storeAsciiAsUnits(const uint8_t*& p, const uint8_t* end, uint8_t* out, const uint8_t* outEnd) {
  out = convertEvenly(p, p + std::min(end - p, (outEnd - out) / 2), out, BytesToUnits<kAscii>());
  const Rest rest(p, end);
  // storeAsUnits writes two whole vectors, however short the rest is, so that much room must be
  // there although out moves on by less.
  if (!rest.present || !rest.isAscii() || outEnd - out < 2 * kVectorSize) return out;
  storeAsUnits(out, rest.bytes);
  p = end;
  return out + 2 * rest.size;
}

template <int kVectors>
TARGET inline bool isAscii(const uint8_t* p) {
  __m512i all = load(p);
#pragma GCC unroll 4
  for (int i = 1; i < kVectors; i++) all |= load(p + i * kVectorSize);
  return topBits(all) == 0;
}

template <int kVectors>
TARGET inline const uint8_t* skipAsciiBy(const uint8_t* p, const uint8_t* end) {
  constexpr ptrdiff_t kStep = kVectors * kVectorSize;
  for (const uint8_t* const last = end - kStep; p < last; p += kStep) {
    if (!isAscii<kVectors>(p)) return p;
  }
  // The last step ends at end and may overlap the one before. Of 150 bytes, steps of 64 check from
  // 0 and from 64, then the one from 86 covers the remaining 22.
  return isAscii<kVectors>(end - kStep) ? end : p;
}

// Non-zero where a byte should follow a lead byte and does not, or the other way round, or where it leads nothing.
TARGET inline __m512i misplaced(const uint8_t* p) {
  const __m512i v = load(p);
  // Only the top bits count. Subtracting with saturation turns 0xC0 into 0x80 and 0xBF into 0x7F,
  // so the top bit tells that a long enough lead byte stands one, two or three places earlier.
  const __m512i following =
      topIfAtLeast(0xC0, load(p - 1)) | topIfAtLeast(0xE0, load(p - 2)) | topIfAtLeast(0xF0, load(p - 3));
  // v ^ topIfAtLeast(0xC0, v) has the top bit just for 0x80 to 0xBF. In C3 41, the 41 should
  // follow but does not: 1 ^ 0 ^ 0 leaves the bit set.
  return (following ^ v ^ topIfAtLeast(0xC0, v)) | topIfAtLeast(0xF8, v);
}

}  // namespace

TARGET const uint8_t* skipAscii(const uint8_t* p, const uint8_t* end) {
  if (end - p >= 4 * kVectorSize) return skipAsciiBy<4>(p, end);
  if (end - p >= kVectorSize) return skipAsciiBy<1>(p, end);
  return topBits(Rest(p, end).bytes) ? p : end;
}

// Needs at least 64 bytes from p to end, and three readable bytes before p, whose lead bytes count
// as well. Misplaced bytes are gathered in one vector, which the first loop tests once for 256
// bytes.
TARGET bool hasUtf8Structure(const uint8_t* p, const uint8_t* end) {
  __m512i wrong = _mm512_setzero_si512();
  for (; end - p >= 4 * kVectorSize; p += 4 * kVectorSize) {
    // Loading from p - 3 brings in the three bytes before the block: a lead byte there would want
    // followers even in a block of ASCII.
    if (topBits(load(p - 3) | load(p) | load(p + 64) | load(p + 128) | load(p + 192)) == 0) continue;
    wrong |= misplaced(p) | misplaced(p + 64) | misplaced(p + 128) | misplaced(p + 192);
    if (topBits(wrong)) return false;
  }
  for (; end - p >= kVectorSize; p += kVectorSize) wrong |= misplaced(p);
  return topBits(wrong | misplaced(end - kVectorSize)) == 0;
}

// Every byte is decoded as if a character began there; those where one does are kept. Of a character beyond U+FFFF the
// first byte gives the high surrogate, and the second one the low.
TARGET uint8_t* utf8ToUnits(const uint8_t*& start, const uint8_t* end, uint8_t* out, const uint8_t* outEnd) {
  // Many texts are ASCII, and need none of the constants below.
  out = storeAsciiAsUnits(start, end, out, outEnd);
  if (start == end) return out;
  const __m512i c0 = held(bytes(0xC0)), e0 = held(bytes(0xE0)), f0 = held(bytes(0xF0));
  const __m512i five = held(each(0x1F)), six = held(each(0x3F)), leastOfTwo = held(each(0x80)),
                leastOfThree = held(each(0x800));
  const uint8_t* p = start;
  uint64_t expected = 0;  // the bytes at p that belong to the last character of the block before
  uint64_t wasFour = 0;   // whether the last byte there leads four
  // next and last begin one and two bytes further on, so a turn reads 66 bytes. It may write 64
  // units, 128 bytes.
  for (; end - p >= kVectorSize + 2 && outEnd - out >= 2 * kVectorSize; p += kVectorSize) {
    const __m512i v = load(p);
    const uint64_t notAscii = topBits(v);
    if ((notAscii | expected) == 0) {
      storeAsUnits(out, v);
      out += 2 * kVectorSize;
      continue;
    }
    const uint64_t two = _mm512_cmpge_epu8_mask(v, c0);  // at least so many bytes
    const uint64_t three = _mm512_cmpge_epu8_mask(v, e0), four = _mm512_cmpge_epu8_mask(v, f0);
    const uint64_t following = notAscii & ~two;
    // For E2 82 AC at bit 0, two << 1 gives bit 1 and three << 2 bit 2, just the bits in
    // following. A missing or stray byte makes the sides differ.
    if ((expected | two << 1 | three << 2 | four << 3) != following) break;
    // What runs over the top is carried to the next block: E2 as the last byte sets bit 0 through
    // two and bit 1 through three.
    expected = two >> 63 | three >> 62 | four >> 61;
    const uint64_t second = four << 1 | wasFour, kept = ~following | second;
    wasFour = four >> 63;

    uint32_t wrong = 0;
#pragma GCC unroll 2
    for (const int half : {0, kBlock}) {
      const __m512i lead = loadAsUnits(p + half), next = loadAsUnits(p + half + 1), last = loadAsUnits(p + half + 2);
      const uint32_t isTwo = uint32_t(two >> half), isThree = uint32_t(three >> half), isFour = uint32_t(four >> half);
      // C3 A9 gives 3 << 6 | 0x29 = 0xE9. Of E2 82 AC this makes 0x82, and the next step 0x20AC.
      const __m512i ofTwo = _mm512_slli_epi16(lead & five, 6) | (next & six);
      const __m512i ofThree = _mm512_slli_epi16(ofTwo, 6) | (last & six);
      __m512i units = _mm512_mask_blend_epi16(isThree, _mm512_mask_blend_epi16(isTwo, lead, ofTwo), ofThree);
      const __m512i least = _mm512_mask_blend_epi16(isThree, leastOfTwo, leastOfThree);
      // C1 81 would give 0x41, which is less than leastOfTwo and so belongs in one byte.
      wrong |= _mm512_mask_cmplt_epu16_mask(isTwo & ~isFour, units, least);  // overlong forms
      if (four | second) {
        // 0xD7C0 is 0xD800 - 0x40, where 0x40 stands for the 0x10000 that surrogates leave out. F0
        // 9F 98 80 adds 0x7D, which makes 0xD83D.
        const __m512i high = _mm512_add_epi16(each(0xD7C0), _mm512_slli_epi16(lead & each(0x0F), 8) |
                                                                _mm512_slli_epi16(next & each(0x3F), 2) |
                                                                (_mm512_srli_epi16(last, 4) & each(3)));
        const __m512i low = _mm512_slli_epi16(next & each(0x0F), 6) | (last & each(0x3F)) | each(0xDC00);
        // Below U+10000 the sum stays under 0xD800, from U+110000 on it is 0xDC00 or more: F4 90
        // gives 0x440 + 0xD7C0 = 0xDC00.
        wrong |= _mm512_mask_cmpneq_epu16_mask(isFour, high & each(0xFC00), each(0xD800));
        units = _mm512_mask_blend_epi16(isFour, units, high);
        units = _mm512_mask_blend_epi16(uint32_t(second >> half), units, low);
      }
      _mm512_storeu_si512(out, _mm512_maskz_compress_epi16(uint32_t(kept >> half), units));
      out += 2 * std::popcount(uint32_t(kept >> half));
    }
    // Both halves are written by now. Taking back the units of both leaves p and out as they were
    // before the block.
    if (wrong) {
      out -= 2 * std::popcount(kept);
      break;
    }
  }
  start = utf::withoutCutCharacter(start, p, out);
  return storeAsciiAsUnits(start, end, out, outEnd);
}

// Runs of ASCII are quicker on a way of their own, which is tried once for so many vectors of other text.
constexpr int kPatience = 16;

TARGET uint8_t* unitsToUtf8(const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  const PairMaker pairs;
  const __m512i notPairs = held(each(0xF800));
  const uint8_t* p = start;
  for (int turn = 0;; turn++) {
    if (turn % kPatience == 0) out = convertEvenly(p, end, out, UnitsToBytes<kAsciiWithoutNul>());
    if (end - p < kVectorSize) break;
    const __m512i units = load(p);
    const __mmask32 nul = _mm512_testn_epi16_mask(units, units);
    if (_kortestz_mask32_u8(_mm512_test_epi16_mask(units, notPairs), nul)) {
      out = storeWithoutGaps(out, pairs.of(units));
      p += kVectorSize;
      continue;
    }
    if (nul) break;
    const __m256i low = _mm512_castsi512_si256(units), high = _mm512_extracti64x4_epi64(units, 1);
    const Surrogates halves(units);
    if (!(halves.firsts | halves.seconds)) {
      out = storeWithoutGaps(out, spreadTriples(low));
      out = storeWithoutGaps(out, spreadTriples(high));
      p += kVectorSize;
      continue;
    }
    // A first half at the end waits for the next vector.
    const auto [firsts, seconds] = halves;
    const uint32_t cut = firsts >> 31;
    // Shifted by one, the first halves must meet the second ones exactly, so a half without its
    // partner ends the loop. One in bit 31 drops out of the shift and is dealt with through cut.
    if (firsts << 1 != seconds) break;
    // The unit after each one. The mask leaves out the 32nd, which could lie behind the end.
    const __m512i next = _mm512_maskz_loadu_epi16(UINT32_MAX >> 1, p + 2);
    out = storeWithoutGaps(out, spreadQuads(low, _mm512_castsi512_si256(next), firsts, seconds));
    // The cut half is moved from firsts to seconds, so it gives zeros and writes nothing, and p
    // then stops 2 bytes short to meet it again.
    out = storeWithoutGaps(out, spreadQuads(high, _mm512_extracti64x4_epi64(next, 1), (firsts ^ cut << 31) >> 16,
                                            (seconds | cut << 31) >> 16));
    p += kVectorSize - 2 * cut;
  }
  start = p;
  // So much left means that the loop met a NUL or a half without its partner, which stays with the
  // caller.
  if (end - p >= kVectorSize) return out;
  const uint32_t present = _bzhi_u32(UINT32_MAX, unsigned(end - p) / 2);
  const __m512i rest = _mm512_maskz_loadu_epi16(present, p);
  if (_mm512_test_epi16_mask(rest, rest) != present) return out;
  if (!_mm512_test_epi16_mask(rest, notPairs)) {
    out = storeAllBut0(out, pairs.of(rest));
  } else {
    const Surrogates halves(rest);
    // A first half as the last unit finds no second one, so the masks differ and the rest stays.
    if (halves.firsts << 1 != halves.seconds || halves.firsts >> 31) return out;
    const __m512i next = _mm512_maskz_loadu_epi16(present >> 1, p + 2);
    out = storeAllBut0(
        out, spreadQuads(_mm512_castsi512_si256(rest), _mm512_castsi512_si256(next), halves.firsts, halves.seconds));
    out = storeAllBut0(out, spreadQuads(_mm512_extracti64x4_epi64(rest, 1), _mm512_extracti64x4_epi64(next, 1),
                                        halves.firsts >> 16, halves.seconds >> 16));
  }
  start = end;
  return out;
}

// Of the two bytes of a letter, the second has all of it but for one bit.
TARGET uint8_t* utf8ToLatin1(const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  out = convertEvenly(start, end, out, AsciiCopy());
  if (start == end) return out;
  const uint8_t* p = start;
  uint64_t expected = 0, wasUpper = 0;
  for (; end - p >= kVectorSize; p += kVectorSize) {
    const __m512i v = load(p);
    const uint64_t notAscii = topBits(v);
    if ((notAscii | expected) == 0) {
      _mm512_storeu_si512(out, v);
      out += kVectorSize;
      continue;
    }
    const uint64_t upper = _mm512_cmpeq_epi8_mask(v, bytes(0xC3));
    const uint64_t leads = upper | _mm512_cmpeq_epi8_mask(v, bytes(0xC2));
    // Only C2 and C3 lead characters from U+0080 to U+00FF, so another lead byte ends the loop.
    // Each needs one byte after it, which may be in the next block: expected carries that over.
    if (atLeast(0xC0, v) != leads || (notAscii & ~leads) != (leads << 1 | expected)) break;
    // C2 A9 is 0xA9 as it stands; C3 A9 is 0xA9 + 0x40 = 0xE9.
    const __m512i letters = _mm512_mask_add_epi8(v, upper << 1 | wasUpper, v, bytes(0x40));
    if (hasControls(letters)) break;
    _mm512_storeu_si512(out, _mm512_maskz_compress_epi8(~leads, letters));
    out += std::popcount(~leads);
    expected = leads >> 63;
    wasUpper = upper >> 63;
  }
  // A lead byte at the end of the last block wrote nothing; going back to it lets the rest begin
  // with a whole character.
  start = p - expected;
  const Rest rest(start, end);
  const uint64_t upper = _mm512_cmpeq_epi8_mask(rest.bytes, bytes(0xC3));
  const uint64_t leads = upper | _mm512_cmpeq_epi8_mask(rest.bytes, bytes(0xC2));
  const __m512i letters = _mm512_mask_add_epi8(rest.bytes, upper << 1, rest.bytes, bytes(0x40));
  // Chosen by place and not by value, so a NUL is kept. No bit is set when the rest is empty or
  // fills a vector.
  const uint64_t notAscii = topBits(rest.bytes), chosen = rest.present & ~leads;
  if (!chosen || atLeast(0xC0, rest.bytes) != leads || (notAscii & ~leads) != leads << 1) return out;
  if (hasControls(letters)) return out;
  start = end;
  return storeChosen(out, chosen, letters);
}

// Latin-1 as pairs of bytes, of which an ASCII character lacks the first. A NUL has none.
struct Latin1Pairs {
  __m512i lead, last;
  TARGET explicit Latin1Pairs(__m512i v) {
    // The instruction multiplies each byte by a matrix of bits. Bit 6 is the one that only the lead byte has.
    const __m512i bitSixAsLowest = _mm512_set1_epi64(0x4000'0000'0000'0000);
    const __m512i allButBitSix = _mm512_set1_epi64(0x0102'0408'1020'0080);
    const uint64_t notAscii = topBits(v);
    // 0xE9 has bit 6, which turns 0xC2 into 0xC3; the next step clears that bit and leaves 0xA9.
    // 0xA4 lacks it and becomes C2 A4. ASCII gets a 0 here, which is squeezed out later.
    lead = _mm512_maskz_gf2p8affine_epi64_epi8(notAscii, v, bitSixAsLowest, 0xC2);
    last = _mm512_mask_gf2p8affine_epi64_epi8(v, notAscii, v, allButBitSix, 0);
  }
  TARGET __m512i half(const __m512i& places) const { return _mm512_permutex2var_epi8(lead, places, last); }
};

TARGET uint8_t* latin1ToUtf8(const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  const uint8_t* p = start;
  const __m512i lower = load(kPairPlaces.data()), upper = load(kPairPlaces.data() + kVectorSize);
  for (int turn = 0;; turn++, p += kVectorSize) {
    if (turn % kPatience == 0) out = convertEvenly(p, end, out, AsciiCopy());
    if (end - p < kVectorSize) break;
    const __m512i v = load(p);
    if (hasControls(v) || _mm512_testn_epi8_mask(v, v)) break;
    const Latin1Pairs pairs(v);
    out = storeWithoutGaps(out, pairs.half(lower));
    out = storeWithoutGaps(out, pairs.half(upper));
  }
  start = p;
  const Rest rest(p, end);
  if (!rest.present || hasControls(rest.bytes) || _mm512_mask_testn_epi8_mask(rest.present, rest.bytes, rest.bytes))
    return out;
  const Latin1Pairs pairs(rest.bytes);
  for (const __m512i half : {pairs.half(lower), pairs.half(upper)})
    out = storeChosen(out, _mm512_test_epi8_mask(half, half), half);
  start = end;
  return out;
}

TARGET uint8_t* latin1ToUnits(const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  out = convertEvenly(start, end, out, BytesToUnits<kLatin1>());
  const Rest rest(start, end);
  if (!rest.present || hasControls(rest.bytes)) return out;
  _mm512_mask_storeu_epi16(out, uint32_t(rest.present), _mm512_cvtepu8_epi16(_mm512_castsi512_si256(rest.bytes)));
  // Units 32 to 63. With 32 bytes or fewer in the rest the mask is 0 and nothing is written.
  _mm512_mask_storeu_epi16(out + kVectorSize, uint32_t(rest.present >> kBlock),
                           _mm512_cvtepu8_epi16(_mm512_extracti64x4_epi64(rest.bytes, 1)));
  start = end;
  return out + 2 * rest.size;
}

TARGET uint8_t* unitsToLatin1(const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  const UnitsToBytes<kLatin1> step;
  out = convertEvenly(start, end, out, step);
  if (start == end || end - start >= 2 * kVectorSize) return out;
  const uint64_t present = _bzhi_u64(UINT64_MAX, unsigned(end - start) / 2);
  const __m512i low = _mm512_maskz_loadu_epi16(uint32_t(present), start);
  const __m512i high = _mm512_maskz_loadu_epi16(uint32_t(present >> kBlock), start + kVectorSize);
  const __m512i letters = _mm512_permutex2var_epi8(low, step.evenPlaces, high);
  if (_mm512_test_epi16_mask(low | high, each(0xFF00)) || hasControls(letters)) return out;
  start = end;
  // present has no gaps, so no letter moves here; it only limits how much is written.
  return storeChosen(out, present, letters);
}

}  // namespace tolvane::wide
