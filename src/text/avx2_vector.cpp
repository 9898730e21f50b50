#include "text/avx2_vector.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "core/bytes/simd.h"
#include "text/even_steps.h"
#include "text/utf.h"

#define TARGET __attribute__((target("avx2,bmi,popcnt")))

namespace tolvane::avx2 {

namespace {

constexpr int kVectorSize = 32;

TARGET inline __m256i load(const void* p) { return _mm256_loadu_si256(static_cast<const __m256i*>(p)); }
TARGET inline void store(void* p, __m256i v) { _mm256_storeu_si256(static_cast<__m256i*>(p), v); }
TARGET inline void storeHalf(void* p, __m128i v) { _mm_storeu_si128(static_cast<__m128i*>(p), v); }
TARGET inline __m256i bytes(int value) { return _mm256_set1_epi8(char(value)); }
TARGET inline __m256i units(int value) { return _mm256_set1_epi16(short(value)); }
TARGET inline uint32_t topBits(__m256i v) { return uint32_t(_mm256_movemask_epi8(v)); }

TARGET inline void storeAsUnits(uint8_t* out, __m256i v) {
  const __m256i crossed = _mm256_permute4x64_epi64(v, 0xD8), zero = _mm256_setzero_si256();
  store(out, _mm256_unpacklo_epi8(crossed, zero));
  store(out + kVectorSize, _mm256_unpackhi_epi8(crossed, zero));
}

// Sets the top bit of the bytes that are at least so large, which has to be 0x80 or more.
TARGET inline __m256i atLeast(int least, __m256i v) { return _mm256_subs_epu8(v, bytes(least - 0x80)); }

// 0x80 to 0x9F, which code pages use for other characters: the least of all signed bytes.
TARGET inline __m256i isControl(__m256i v) { return _mm256_cmpgt_epi8(bytes(0xA0), v); }

// What this processor lacks is an instruction that closes the gaps between the bytes that are kept. A table has a
// shuffle for each way to choose some of eight units, bytes, or the parts of four characters.
using Shuffle = std::array<uint8_t, 16>;
using Shuffles = std::array<Shuffle, 256>;

constexpr Shuffles shufflesOf(auto&& fill) {
  Shuffles all{};
  for (unsigned choice = 0; choice < all.size(); choice++) {
    unsigned used = 0;
    all[choice].fill(0x80);
    fill(choice, [&](unsigned from) { all[choice][used++] = uint8_t(from); });
  }
  return all;
}

alignas(64) constexpr Shuffles kKeepUnits = shufflesOf([](unsigned kept, auto&& take) {
  for (unsigned i = 0; i < 8; i++) {
    if (kept >> i & 1) take(2 * i), take(2 * i + 1);
  }
});
// Eight pairs of bytes, of which some have only the first
alignas(64) constexpr Shuffles kKeepPairs = shufflesOf([](unsigned single, auto&& take) {
  for (unsigned i = 0; i < 8; i++) {
    take(2 * i);
    if (!(single >> i & 1)) take(2 * i + 1);
  }
});
// Four characters of up to three bytes: for each, whether it has more than one, and whether it has three
alignas(64) constexpr Shuffles kKeepTriples = shufflesOf([](unsigned sizes, auto&& take) {
  for (unsigned i = 0; i < 4; i++) {
    if (sizes >> (2 * i + 1) & 1) take(4 * i);
    if (sizes >> (2 * i) & 1) take(4 * i + 1);
    take(4 * i + 2);
  }
});
constexpr auto kKeepBytes = [] {
  std::array<std::array<uint8_t, 8>, 256> all{};
  for (unsigned kept = 0; kept < 256; kept++) {
    for (unsigned i = 0, used = 0; i < 8; i++) {
      if (kept >> i & 1) all[kept][used++] = uint8_t(i);
    }
  }
  return all;
}();

TARGET inline __m256i shuffleHalves(__m256i v, const Shuffle& low, const Shuffle& high) {
  const auto* const first = reinterpret_cast<const __m128i*>(&low);
  const auto* const second = reinterpret_cast<const __m128i*>(&high);
  return _mm256_shuffle_epi8(
      v, _mm256_inserti128_si256(_mm256_castsi128_si256(_mm_load_si128(first)), _mm_load_si128(second), 1));
}

// Non-zero where a byte should follow a lead byte and does not, or the other way round, or where it leads nothing.
TARGET inline __m256i misplaced(const uint8_t* p) {
  const __m256i v = load(p);
  const __m256i following = atLeast(0xC0, load(p - 1)) | atLeast(0xE0, load(p - 2)) | atLeast(0xF0, load(p - 3));
  return (following ^ v ^ atLeast(0xC0, v)) | atLeast(0xF8, v);
}

// The compiler would make such a constant anew for each vector. This way it stays in a register.
TARGET inline __m256i held(__m256i v) {
  __asm__("" : "+x"(v));
  return v;
}

// What convertEvenly repeats.
struct AsciiToUnits {
  static constexpr int kIn = 2 * kVectorSize, kOut = 4 * kVectorSize;
  TARGET bool operator()(const uint8_t* p, uint8_t* out) const {
    const __m256i first = load(p), second = load(p + kVectorSize);
    if (topBits(first | second)) return false;
    storeAsUnits(out, first);
    storeAsUnits(out + 2 * kVectorSize, second);
    return true;
  }
};
struct Latin1ToUnits {
  static constexpr int kIn = 2 * kVectorSize, kOut = 4 * kVectorSize;
  TARGET bool operator()(const uint8_t* p, uint8_t* out) const {
    const __m256i first = load(p), second = load(p + kVectorSize);
    if (topBits(isControl(_mm256_min_epi8(first, second)))) return false;
    storeAsUnits(out, first);
    storeAsUnits(out + 2 * kVectorSize, second);
    return true;
  }
};
TARGET inline __m256i lettersOf(__m256i low, __m256i high) {  // 0 or 0xFF for units above 0xFF
  return _mm256_permute4x64_epi64(_mm256_packus_epi16(low, high), 0xD8);
}
struct UnitsToLatin1 {
  static constexpr int kIn = 4 * kVectorSize, kOut = 2 * kVectorSize;
  TARGET bool operator()(const uint8_t* p, uint8_t* out) const {
    const __m256i a = load(p), b = load(p + kVectorSize), c = load(p + 2 * kVectorSize), d = load(p + 3 * kVectorSize);
    const __m256i first = lettersOf(a, b), second = lettersOf(c, d);
    if (!_mm256_testz_si256((a | b) | (c | d), units(0xFF00))) return false;
    if (topBits(isControl(_mm256_min_epi8(first, second)))) return false;
    store(out, first);
    store(out + kVectorSize, second);
    return true;
  }
};
struct UnitsToAscii {  // without NUL
  static constexpr int kIn = 4 * kVectorSize, kOut = 2 * kVectorSize;
  TARGET static __m256i lettersAt(const uint8_t* p) { return lettersOf(load(p), load(p + kVectorSize)); }
  TARGET bool operator()(const uint8_t* p, uint8_t* out) const {
    const __m256i first = lettersAt(p), second = lettersAt(p + 2 * kVectorSize);
    if (topBits(_mm256_cmpgt_epi8(_mm256_min_epi8(first, second), _mm256_setzero_si256())) != ~0u) return false;
    store(out, first);
    store(out + kVectorSize, second);
    return true;
  }
};

struct ToUtf8 {
  __m256i zero = held(_mm256_setzero_si256()), notAscii = held(units(0xFF80)), notPairs = held(units(0xF800));
  __m256i low = held(units(0x3F)), marks = held(units(0x80C0)), leadMarks = held(units(0x80E0));
  __m256i trailMark = held(units(0x80)), middle = held(units(0x3F00)), secondMark = held(units(0x4000));
  __m256i lowByte = held(units(0xFF));

  TARGET ToUtf8() {}

  // The two bytes of UTF-8 for each unit below 0x800, or the one.
  TARGET uint8_t* storePairs(__m256i sixteen, uint8_t* out) const {
    const __m256i ascii = _mm256_cmpeq_epi16(sixteen & notAscii, zero);
    const __m256i both = _mm256_srli_epi16(sixteen, 6) | _mm256_slli_epi16(sixteen & low, 8) | marks;
    const uint32_t single = topBits(_mm256_packs_epi16(ascii, ascii));
    const uint32_t first = single & 0xFF, second = single >> 24;
    const __m256i packed =
        shuffleHalves(_mm256_blendv_epi8(both, sixteen, ascii), kKeepPairs[first], kKeepPairs[second]);
    storeHalf(out, _mm256_castsi256_si128(packed));
    out += 16 - std::popcount(first);
    storeHalf(out, _mm256_extracti128_si256(packed, 1));
    return out + 16 - std::popcount(second);
  }

  // The same for any units but surrogates.
  TARGET uint8_t* storeTriples(__m256i sixteen, uint8_t* out) const {
    const __m256i ascii = _mm256_cmpeq_epi16(sixteen & notAscii, zero);
    const __m256i atMostTwo = _mm256_cmpeq_epi16(sixteen & notPairs, zero);
    const __m256i last = _mm256_blendv_epi8((sixteen & low) | trailMark, sixteen, ascii);
    const __m256i both = _mm256_srli_epi16(sixteen, 12) | (_mm256_slli_epi16(sixteen, 2) & middle) | leadMarks |
                         (atMostTwo & secondMark);
    const uint32_t sizes = ~topBits(_mm256_blendv_epi8(atMostTwo, ascii, lowByte));
    const uint32_t a = sizes & 0xFF, b = sizes >> 8 & 0xFF, c = sizes >> 16 & 0xFF, d = sizes >> 24;
    const __m256i even = shuffleHalves(_mm256_unpacklo_epi16(both, last), kKeepTriples[a], kKeepTriples[c]);
    const __m256i odd = shuffleHalves(_mm256_unpackhi_epi16(both, last), kKeepTriples[b], kKeepTriples[d]);
    storeHalf(out, _mm256_castsi256_si128(even));
    out += 4 + std::popcount(a);
    storeHalf(out, _mm256_castsi256_si128(odd));
    out += 4 + std::popcount(b);
    storeHalf(out, _mm256_extracti128_si256(even, 1));
    out += 4 + std::popcount(c);
    storeHalf(out, _mm256_extracti128_si256(odd, 1));
    return out + 4 + std::popcount(d);
  }
};

}  // namespace

TARGET bool hasUtf8Structure(const uint8_t* p, const uint8_t* end) {
  __m256i wrong = _mm256_setzero_si256();
  for (; end - p >= 4 * kVectorSize; p += 4 * kVectorSize) {
    if (topBits(load(p - 3) | load(p) | load(p + 32) | load(p + 64) | load(p + 96)) == 0) continue;
    wrong |= misplaced(p) | misplaced(p + 32) | misplaced(p + 64) | misplaced(p + 96);
    if (topBits(wrong)) return false;
  }
  for (; end - p >= kVectorSize; p += kVectorSize) wrong |= misplaced(p);
  return topBits(wrong | misplaced(end - kVectorSize)) == 0;
}

// Every byte is decoded as if a character began there; those where one does are kept. Of a character beyond U+FFFF the
// first byte gives the high surrogate, and the second one the low.
TARGET uint8_t* utf8ToUnits(const uint8_t*& start, const uint8_t* end, uint8_t* out, const uint8_t* outEnd) {
  // Many texts are ASCII.
  out = convertEvenly(start, start + std::min(end - start, (outEnd - out) / 2), out, AsciiToUnits());
  if (start == end) return out;
  const uint8_t* p = start;
  uint64_t expected = 0;  // the bytes at p that belong to the last character of the block before
  bool wasFour = false;   // whether the last byte there leads four
  __m256i before = _mm256_setzero_si256();
  for (; end - p >= kVectorSize + 2 && outEnd - out >= 2 * kVectorSize; p += kVectorSize) {
    const __m256i x = load(p);
    const uint32_t notAscii = topBits(x);
    if (!notAscii && !expected) {
      storeAsUnits(out, x);
      out += 64;
      continue;
    }
    const __m256i y = load(p + 1), z = load(p + 2), isThree = atLeast(0xE0, x);
    const uint32_t two = topBits(atLeast(0xC0, x)), three = topBits(isThree), four = topBits(atLeast(0xF0, x));
    expected |= uint64_t{two} << 1 | uint64_t{three} << 2 | uint64_t{four} << 3;
    const uint32_t following = notAscii & ~two;
    if (uint32_t(expected) != following) break;

    // The bytes that hold the last bits of the character, and the upper and the lower half of its unit
    const __m256i a = _mm256_blendv_epi8(x, y, isThree), b = _mm256_blendv_epi8(y, z, isThree);
    const __m256i fourth = _mm256_slli_epi16(x, 4) & bytes(0xF0);
    __m256i high =
        (_mm256_srli_epi16(a, 2) & bytes(0x0F)) | _mm256_blendv_epi8(_mm256_setzero_si256(), fourth, isThree);
    __m256i low = (_mm256_slli_epi16(a, 6) & bytes(0xC0)) | (b & bytes(0x3F));
    // Overlong forms have nothing in the bits that the shorter form lacks.
    const __m256i more = _mm256_blendv_epi8(x & bytes(0x1E), high & bytes(0xF8), isThree);
    uint32_t kept = ~following;
    if (topBits(_mm256_cmpeq_epi8(more, _mm256_setzero_si256())) & two & ~four) break;
    if (four | uint32_t{wasFour}) {
      const __m256i isFour = atLeast(0xF0, x);
      const __m256i previous = _mm256_alignr_epi8(x, _mm256_permute2x128_si256(before, x, 0x21), 15);
      const __m256i isSecond = atLeast(0xF0, previous);
      // Bits 10 to 20 of the character, less 0x10000 >> 10, behind the mark of a high surrogate: 0xD7C0 is added.
      const __m256i bits = (_mm256_slli_epi16(y, 2) & bytes(0xFC)) | (_mm256_srli_epi16(z, 4) & bytes(3));
      const __m256i carry = _mm256_cmpeq_epi8(_mm256_max_epu8(bits, bytes(0x40)), bits);
      const __m256i mark = _mm256_sub_epi8(_mm256_add_epi8(x & bytes(0x0F), bytes(0xD7)), carry);
      const __m256i outside = _mm256_cmpeq_epi8(mark & bytes(0xFC), bytes(0xD8));
      if (~topBits(outside) & four) break;
      high = _mm256_blendv_epi8(high, mark, isFour);
      low = _mm256_blendv_epi8(low, _mm256_add_epi8(bits, bytes(0xC0)), isFour);
      const __m256i ofSecond = (_mm256_slli_epi16(y, 6) & bytes(0xC0)) | (z & bytes(0x3F));
      high = _mm256_blendv_epi8(high, (_mm256_srli_epi16(y, 2) & bytes(3)) | bytes(0xDC), isSecond);
      low = _mm256_blendv_epi8(low, ofSecond, isSecond);
      kept |= four << 1 | uint32_t{wasFour};
    }
    before = x;
    wasFour = four >> 31;
    expected >>= 32;

    low = _mm256_blendv_epi8(x, low, x);
    high = _mm256_blendv_epi8(_mm256_setzero_si256(), high, x);
    const uint8_t parts[] = {uint8_t(kept), uint8_t(kept >> 8), uint8_t(kept >> 16), uint8_t(kept >> 24)};
    const __m256i even = shuffleHalves(_mm256_unpacklo_epi8(low, high), kKeepUnits[parts[0]], kKeepUnits[parts[2]]);
    const __m256i odd = shuffleHalves(_mm256_unpackhi_epi8(low, high), kKeepUnits[parts[1]], kKeepUnits[parts[3]]);
    storeHalf(out, _mm256_castsi256_si128(even));
    out += 2 * std::popcount(parts[0]);
    storeHalf(out, _mm256_castsi256_si128(odd));
    out += 2 * std::popcount(parts[1]);
    storeHalf(out, _mm256_extracti128_si256(even, 1));
    out += 2 * std::popcount(parts[2]);
    storeHalf(out, _mm256_extracti128_si256(odd, 1));
    out += 2 * std::popcount(parts[3]);
  }
  start = utf::withoutCutCharacter(start, p, out);
  return out;
}

namespace {

// The same as ToUtf8::storePairs for 32 letters of one byte.
TARGET inline uint8_t* storeLatin1(__m256i letters, uint8_t* out) {
  const __m256i upper = _mm256_cmpgt_epi8(letters, bytes(0xBF));  // and ASCII, which keeps only its first byte
  const __m256i first = _mm256_blendv_epi8(letters, _mm256_sub_epi8(bytes(0xC2), upper), letters);
  const __m256i second = _mm256_add_epi8(letters, upper & bytes(0xC0));
  const uint32_t single = ~topBits(letters);
  const uint32_t a = single & 0xFF, b = single >> 8 & 0xFF, c = single >> 16 & 0xFF, d = single >> 24;
  const __m256i even = shuffleHalves(_mm256_unpacklo_epi8(first, second), kKeepPairs[a], kKeepPairs[c]);
  const __m256i odd = shuffleHalves(_mm256_unpackhi_epi8(first, second), kKeepPairs[b], kKeepPairs[d]);
  storeHalf(out, _mm256_castsi256_si128(even));
  out += 16 - std::popcount(a);
  storeHalf(out, _mm256_castsi256_si128(odd));
  out += 16 - std::popcount(b);
  storeHalf(out, _mm256_extracti128_si256(even, 1));
  out += 16 - std::popcount(c);
  storeHalf(out, _mm256_extracti128_si256(odd, 1));
  return out + 16 - std::popcount(d);
}

// As far as all units are letters of Latin-1.
TARGET __attribute__((noinline)) uint8_t* latin1UnitsToUtf8(const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  const uint8_t* p = start;
  for (; end - p >= 2 * kVectorSize; p += 2 * kVectorSize) {
    const __m256i low = load(p), high = load(p + kVectorSize);
    const __m256i letters = lettersOf(low, high);
    if (!_mm256_testz_si256(low | high, units(0xFF00))) break;
    if (topBits(_mm256_cmpeq_epi8(letters, _mm256_setzero_si256()))) break;
    out = storeLatin1(letters, out);
  }
  start = p;
  return out;
}

// Runs of ASCII are quicker on a way of their own, which is tried once for so many vectors of other text.
constexpr int kPatience = 16;

}  // namespace

TARGET uint8_t* unitsToUtf8(const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  out = convertEvenly(start, end, out, UnitsToAscii());
  out = latin1UnitsToUtf8(start, end, out);
  if (end - start < kVectorSize) return out;
  const ToUtf8 to;
  const uint8_t* p = start;
  for (int sinceAscii = 0; end - p >= kVectorSize; sinceAscii++) {
    const __m256i sixteen = load(p);
    if (sinceAscii % kPatience == 0 && end - p >= 2 * kVectorSize) {
      const __m256i both = _mm256_packus_epi16(sixteen, load(p + kVectorSize));
      if (topBits(_mm256_cmpgt_epi8(both, to.zero)) == ~0u) {
        store(out, _mm256_permute4x64_epi64(both, 0xD8));
        out += 32;
        p += 2 * kVectorSize;
        sinceAscii = -1;
        continue;
      }
    }
    if (topBits(_mm256_cmpeq_epi16(sixteen, to.zero))) break;
    if (_mm256_testz_si256(sixteen, to.notPairs)) {
      out = to.storePairs(sixteen, out);
    } else if (topBits(_mm256_cmpeq_epi16(sixteen & units(0xF800), units(0xD800))) == 0) {
      out = to.storeTriples(sixteen, out);
    } else {
      out = utf::storeUnits(p, p + kVectorSize, end, out);
      continue;
    }
    p += kVectorSize;
  }
  start = p;
  return out;
}

// Of the two bytes of a letter, the second has all of it but for one bit.
TARGET uint8_t* utf8ToLatin1(const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  const uint8_t* p = start;
  uint64_t expected = 0;
  for (; end - p >= kVectorSize + 1; p += kVectorSize) {
    const __m256i x = load(p);
    const uint32_t notAscii = topBits(x);
    if (!notAscii && !expected) {
      store(out, x);
      out += 32;
      continue;
    }
    const uint32_t lead = topBits(_mm256_cmpeq_epi8(x & bytes(0xFE), bytes(0xC2)));
    const uint32_t following = notAscii & ~lead;
    expected |= uint64_t{lead} << 1;
    if (uint32_t(expected) != following || topBits(atLeast(0xC0, x)) != lead) break;
    expected >>= 32;
    const __m256i letters = _mm256_add_epi8(load(p + 1), _mm256_slli_epi16(x, 6) & bytes(0x40));
    const __m256i all = _mm256_blendv_epi8(x, letters, x);
    if (topBits(isControl(letters)) & lead) break;
    for (const int half : {0, 1}) {
      const __m128i sixteen = half ? _mm256_extracti128_si256(all, 1) : _mm256_castsi256_si128(all);
      const uint32_t kept = ~following >> (16 * half);
      const __m128i low = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(&kKeepBytes[kept & 0xFF]));
      const __m128i high = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(&kKeepBytes[kept >> 8 & 0xFF]));
      _mm_storel_epi64(reinterpret_cast<__m128i*>(out), _mm_shuffle_epi8(sixteen, low));
      out += std::popcount(kept & 0xFF);
      _mm_storel_epi64(reinterpret_cast<__m128i*>(out), _mm_shuffle_epi8(_mm_unpackhi_epi64(sixteen, sixteen), high));
      out += std::popcount(kept >> 8 & 0xFF);
    }
  }
  if (p > start && p[-1] >= 0xC0) p--, out--;
  start = p;
  return out;
}

TARGET uint8_t* latin1ToUtf8(const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  const __m256i zero = _mm256_setzero_si256();
  const uint8_t* p = start;
  for (; end - p >= kVectorSize; p += kVectorSize) {
    const __m256i x = load(p);
    if (topBits(_mm256_cmpeq_epi8(x, zero) | isControl(x))) break;
    if (topBits(x) == 0) {
      store(out, x);
      out += 32;
    } else {
      out = storeLatin1(x, out);
    }
  }
  start = p;
  return out;
}

TARGET uint8_t* latin1ToUnits(const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  out = convertEvenly(start, end, out, Latin1ToUnits());
  const uint8_t* p = start;
  for (; end - p >= kVectorSize; p += kVectorSize, out += 2 * kVectorSize) {
    if (topBits(isControl(load(p)))) break;
    storeAsUnits(out, load(p));
  }
  start = p;
  return out;
}

TARGET uint8_t* unitsToLatin1(const uint8_t*& start, const uint8_t* end, uint8_t* out) {
  out = convertEvenly(start, end, out, UnitsToLatin1());
  const uint8_t* p = start;
  for (; end - p >= 2 * kVectorSize; p += 2 * kVectorSize, out += kVectorSize) {
    const __m256i low = load(p), high = load(p + kVectorSize);
    if (!_mm256_testz_si256(low | high, units(0xFF00))) break;
    const __m256i letters = lettersOf(low, high);
    if (topBits(isControl(letters))) break;
    store(out, letters);
  }
  start = p;
  return out;
}

}  // namespace tolvane::avx2
