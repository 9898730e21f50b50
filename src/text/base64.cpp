#include "text/base64.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "core/bytes/cpu.h"
#include "core/bytes/simd.h"
#include "text/even_steps.h"

namespace tolvane::base64 {

namespace {

// Encoding: 12 bits give two characters at once.
using Pairs = std::array<std::array<char, 2>, 4096>;
constexpr Pairs pairsOf(const char* alphabet) {
  Pairs pairs{};
  for (size_t i = 0; i < pairs.size(); i++) pairs[i] = {alphabet[i >> 6], alphabet[i & 63]};
  return pairs;
}
#define AVX2 __attribute__((target("avx2,bmi")))
#define AVX512 __attribute__((target("avx512f,avx512vl,avx512bw,avx512vbmi,avx512vbmi2,bmi,bmi2,popcnt")))

constexpr Pairs kStandardPairs = pairsOf(kStandard);

// Decoding: the value of each character where it stands in a group of four. Others have a bit above all values.
constexpr uint32_t kNoDigit = 1u << 24;
constexpr auto kValues = [] {
  std::array<std::array<uint32_t, 256>, 4> values{};
  for (auto& place : values) place.fill(kNoDigit);
  for (uint32_t i = 0; i < 64; i++) {
    for (uint32_t place = 0; place < 4; place++) values[place][uint8_t(kStandard[i])] = i << (18 - 6 * place);
  }
  return values;
}();

// The last one or two bytes, if there are any, with their padding.
inline uint8_t* encodeLast(const uint8_t* p, size_t n, uint8_t* out, const char* alphabet) {
  if (n == 0) return out;
  const uint32_t bits = uint32_t(p[0] << 16 | (n == 2 ? p[1] << 8 : 0));
  out[0] = uint8_t(alphabet[bits >> 18]);
  out[1] = uint8_t(alphabet[bits >> 12 & 63]);
  out[2] = n == 2 ? uint8_t(alphabet[bits >> 6 & 63]) : '=';
  out[3] = '=';
  return out + 4;
}

// Vectors of 32 bytes, each half on its own.
struct Halves {
  alignas(32) int8_t bytes[32];
  template <class F>
  explicit constexpr Halves(F valueAt) : bytes{} {
    for (int i = 0; i < 32; i++) bytes[i] = int8_t(valueAt(i % 16));
  }
  __attribute__((target("avx2"), always_inline)) __m256i load() const {
    return _mm256_load_si256(reinterpret_cast<const __m256i*>(bytes));
  }
};

// Each group of three bytes is spread so that every 16 bits hold the two digits that they give.
constexpr Halves kSpread([](int i) { return i / 4 * 3 + (i % 4 == 0 ? 1 : i % 4 == 1 ? 0 : i % 4 == 2 ? 2 : 1); });

// What has to be added to a digit's value for its character, by kind of character: see encodeAvx2.
constexpr auto offsetsOf(const char* alphabet) {
  return Halves([alphabet](int kind) {
    return kind == 0    ? 'a' - 26
           : kind <= 10 ? '0' - 52
           : kind == 11 ? alphabet[62] - 62
           : kind == 12 ? alphabet[63] - 63
           : kind == 13 ? 'A'
                        : 0;
  });
}
constexpr Halves kStandardOffsets = offsetsOf(kStandard), kUrlOffsets = offsetsOf(kUrl);

// Writes 32 digits for 24 bytes, of 28 that it reads.
AVX2 inline void encodeStep(const uint8_t* p, uint8_t* out, __m256i spread, __m256i offsets) {
  const __m256i bytes = _mm256_shuffle_epi8(
      _mm256_inserti128_si256(_mm256_castsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(p))),
                              _mm_loadu_si128(reinterpret_cast<const __m128i*>(p + 12)), 1),
      spread);
  // The digits are moved to the low end of their bytes: two by a multiplication that shifts down, two that shifts up.
  const __m256i odd =
      _mm256_mulhi_epu16(_mm256_and_si256(bytes, _mm256_set1_epi32(0x0FC0FC00)), _mm256_set1_epi32(0x04000040));
  const __m256i even =
      _mm256_mullo_epi16(_mm256_and_si256(bytes, _mm256_set1_epi32(0x003F03F0)), _mm256_set1_epi32(0x01000010));
  const __m256i digits = _mm256_or_si256(odd, even);
  // Kind 13 for a capital, 0 for a small letter, 1 to 10 for a number, 11 and 12 for the two signs
  const __m256i capital = _mm256_and_si256(_mm256_cmpgt_epi8(_mm256_set1_epi8(26), digits), _mm256_set1_epi8(13));
  const __m256i kind = _mm256_or_si256(_mm256_subs_epu8(digits, _mm256_set1_epi8(51)), capital);
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(out), _mm256_add_epi8(digits, _mm256_shuffle_epi8(offsets, kind)));
}

AVX2 size_t encodeAvx2(const uint8_t* p, size_t n, uint8_t* out, const Halves& offsetTable) {
  const __m256i spread = kSpread.load(), offsets = offsetTable.load();
  size_t i = 0;
  for (; i + 28 <= n; i += 24, out += 32) encodeStep(p + i, out, spread, offsets);
  return i;
}

// What the last step of a line writes too much is overwritten by the next line, which there has to be.
constexpr ptrdiff_t kBehindLine = 64;

AVX2 uint8_t* encodeLinesAvx2(const uint8_t*& p, const uint8_t* end, ptrdiff_t perLine, uint8_t* out) {
  const __m256i spread = kSpread.load(), offsets = kStandardOffsets.load();
  for (; end - p >= perLine + kBehindLine; p += perLine) {
    for (ptrdiff_t i = 0; i < perLine; i += 24) encodeStep(p + i, out + i / 3 * 4, spread, offsets);
    out += perLine / 3 * 4;
    std::memcpy(out, "\r\n", 2);
    out += 2;
  }
  return out;
}

// Which characters are digits depends on both halves of a byte. For the upper half there is a class, and for the lower
// half the classes in which it stands for no digit.
constexpr int classOf(int upper) {
  return upper == 2 ? 1 : upper == 3 ? 2 : upper == 4 || upper == 6 ? 4 : upper == 5 || upper == 7 ? 8 : 16;
}
constexpr Halves kClass([](int upper) { return classOf(upper); });
constexpr Halves kNotInClass([](int lower) {
  int classes = 16;
  for (int upper : {2, 3, 4, 5}) {
    if (kValues[3][size_t(upper * 16 + lower)] == kNoDigit) classes |= classOf(upper);
  }
  return classes;
});
// From character to value, by the upper half; "/" looks one place further down.
constexpr Halves kToValue([](int upper) {
  constexpr int8_t steps[] = {0, 63 - '/', 62 - '+', 52 - '0', -'A', -'A', 26 - 'a', 26 - 'a'};
  return upper < 8 ? steps[upper] : 0;
});
constexpr Halves kPack([](int i) { return i < 12 ? i / 3 * 4 + 2 - i % 3 : -1; });

AVX2 inline uint32_t topBits(__m256i v) { return uint32_t(_mm256_movemask_epi8(v)); }

// Passes over what stands between groups of four digits, but for "=" and NUL.
AVX2 uint8_t* decodeAvx2(const uint8_t*& p, const uint8_t* end, uint8_t* out) {
  const __m256i lowHalf = _mm256_set1_epi8(0x0F), classes = kClass.load(), notInClass = kNotInClass.load();
  const __m256i toValue = kToValue.load(), pack = kPack.load(), zero = _mm256_setzero_si256();
  // Lines are mostly alike. So the step from the last one is tried first, and the processor need not wait for the next.
  uint32_t seen = UINT32_MAX;
  int taken = 0, decoded = 0;
  while (end - p >= 32) {
    const __m256i chars = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p));
    const __m256i upper = _mm256_and_si256(_mm256_srli_epi32(chars, 4), lowHalf);
    const __m256i lower = _mm256_and_si256(chars, lowHalf);
    const __m256i strange =
        _mm256_and_si256(_mm256_shuffle_epi8(classes, upper), _mm256_shuffle_epi8(notInClass, lower));
    const __m256i slash = _mm256_cmpeq_epi8(chars, _mm256_set1_epi8('/'));  // -1
    const __m256i values = _mm256_add_epi8(chars, _mm256_shuffle_epi8(toValue, _mm256_add_epi8(upper, slash)));
    const __m256i pairs = _mm256_maddubs_epi16(values, _mm256_set1_epi32(0x01400140));  // two digits: 12 bits
    const __m256i groups = _mm256_madd_epi16(pairs, _mm256_set1_epi32(0x00011000));     // four: 24 bits
    const __m256i bytes = _mm256_shuffle_epi8(groups, pack);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm256_castsi256_si128(bytes));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 12), _mm256_extracti128_si256(bytes, 1));
    if (_mm256_testz_si256(strange, strange)) {
      p += 32;
      out += 24;
      continue;
    }
    const uint32_t digits = topBits(_mm256_cmpeq_epi8(strange, zero));
    const __m256i stops =
        _mm256_or_si256(_mm256_cmpeq_epi8(chars, zero), _mm256_cmpeq_epi8(chars, _mm256_set1_epi8('=')));
    if (digits != seen || topBits(stops)) {
      const int whole = std::countr_one(digits) / 4 * 4;
      const uint32_t behind = ~digits >> whole;
      taken = whole + std::countr_one(behind);
      decoded = whole / 4 * 3;
      if (!(behind & 1) || topBits(stops)) {  // in the midst of a group, or near the end
        p += whole;
        return out + decoded;
      }
      seen = digits;
    }
    p += taken;
    out += decoded;
  }
  return out;
}

// With AVX-512 a table can have all the digits, a shift can take them from anywhere in eight bytes, and the gaps that
// other characters leave can be closed.
struct Wide {
  alignas(64) uint8_t bytes[64];
  template <class F>
  explicit constexpr Wide(F valueAt) : bytes{} {
    for (int i = 0; i < 64; i++) bytes[i] = uint8_t(valueAt(i));
  }
  AVX512 __m512i load() const { return _mm512_load_si512(bytes); }
};
constexpr Wide kWideSpread([](int i) { return i / 4 * 3 + (i % 4 == 1 ? 0 : i % 4 == 2 ? 2 : 1); });
constexpr Wide kWideShifts([](int i) {
  return (i % 4 == 0 ? 10 : i % 4 == 1 ? 4 : i % 4 == 2 ? 22 : 16) + i / 4 % 2 * 32;
});
constexpr Wide kWidePack([](int i) { return i < 48 ? i / 3 * 4 + 2 - i % 3 : 0; });
constexpr auto valueOr0x80(int c) { return kValues[3][size_t(c)] == kNoDigit ? 0x80 : int(kValues[3][size_t(c)]); }
constexpr Wide kWideValues[] = {Wide(valueOr0x80), Wide([](int c) { return valueOr0x80(c + 64); })};

AVX512 inline __m512i digitsOf(__m512i bytes, __m512i alphabet) {
  const __m512i spread = _mm512_permutexvar_epi8(kWideSpread.load(), bytes);
  return _mm512_permutexvar_epi8(_mm512_multishift_epi64_epi8(kWideShifts.load(), spread), alphabet);
}

struct EncodeStep {
  static constexpr int kIn = 48, kOut = 64;
  __m512i alphabet;
  AVX512 explicit EncodeStep(const char* text) : alphabet(_mm512_loadu_si512(text)) {}
  AVX512 bool operator()(const uint8_t* p, uint8_t* out) const {
    _mm512_storeu_si512(out, digitsOf(_mm512_maskz_loadu_epi8(UINT64_MAX >> 16, p), alphabet));
    return true;
  }
};

AVX512 uint8_t* encodeWide(const uint8_t* p, size_t n, uint8_t* out, const char* alphabet) {
  const EncodeStep step(alphabet);
  const size_t groups = n / 3;
  const uint8_t* const end = p + 3 * groups;
  out = convertEvenly(p, end, out, step);
  if (p != end) {
    const __m512i bytes = _mm512_maskz_loadu_epi8(_bzhi_u64(UINT64_MAX, unsigned(3 * groups)), p);
    _mm512_mask_storeu_epi8(out, _bzhi_u64(UINT64_MAX, unsigned(4 * groups)), digitsOf(bytes, step.alphabet));
    out += 4 * groups;
  }
  return encodeLast(end, n - 3 * groups, out, alphabet);
}

AVX512 uint8_t* encodeLinesWide(const uint8_t*& p, const uint8_t* end, ptrdiff_t perLine, uint8_t* out) {
  const __m512i alphabet = _mm512_loadu_si512(kStandard);
  for (; end - p >= perLine + kBehindLine; p += perLine) {
    for (ptrdiff_t i = 0; i < perLine; i += 48)
      _mm512_storeu_si512(out + i / 3 * 4, digitsOf(_mm512_loadu_si512(p + i), alphabet));
    out += perLine / 3 * 4;
    std::memcpy(out, "\r\n", 2);
    out += 2;
  }
  return out;
}

AVX512 inline __m512i valuesOf(__m512i chars) {
  return _mm512_permutex2var_epi8(kWideValues[0].load(), chars, kWideValues[1].load());
}

AVX512 inline __m512i packed(__m512i values) {
  const __m512i pairs = _mm512_maddubs_epi16(values, _mm512_set1_epi32(0x01400140));
  return _mm512_permutexvar_epi8(kWidePack.load(), _mm512_madd_epi16(pairs, _mm512_set1_epi32(0x00011000)));
}

// Adds the values of the digits up to the first "=" or NUL; true when there was one.
AVX512 inline bool collect(__m512i chars, uint8_t* digits, size_t& held) {
  const __m512i values = valuesOf(chars);
  const uint64_t stops = _mm512_testn_epi8_mask(chars, chars) | _mm512_cmpeq_epi8_mask(chars, _mm512_set1_epi8('='));
  const uint64_t found = ~_mm512_movepi8_mask(chars | values) & _blsmsk_u64(stops);
  _mm512_storeu_si512(digits + held, _mm512_maskz_compress_epi8(found, values));
  held += size_t(std::popcount(found));
  return stops != 0;
}

AVX512 uint8_t* decodeWide(const uint8_t* p, const uint8_t* end, uint8_t* out) {
  for (; end - p >= 64; p += 64, out += 48) {
    const __m512i chars = _mm512_loadu_si512(p), values = valuesOf(chars);
    if (_mm512_movepi8_mask(chars | values)) break;
    _mm512_storeu_si512(out, packed(values));
  }
  // From the first other character on, the values of the digits are collected first.
  constexpr size_t kEnough = 2048;
  alignas(64) uint8_t digits[kEnough + 2 * 64];
  size_t held = 0;
  for (bool atEnd = false; !atEnd;) {
    for (; end - p >= 64 && held < kEnough && !atEnd; p += 64) atEnd = collect(_mm512_loadu_si512(p), digits, held);
    if (end - p < 64 && !atEnd) {
      collect(_mm512_maskz_loadu_epi8(_bzhi_u64(UINT64_MAX, unsigned(end - p)), p), digits, held);
      atEnd = true;
    }
    size_t done = 0;
    for (; held - done >= 64; done += 64, out += 48) _mm512_storeu_si512(out, packed(_mm512_load_si512(digits + done)));
    held -= done;
    _mm512_store_si512(digits, _mm512_load_si512(digits + done));
  }
  const unsigned last = unsigned(held * 3 / 4);
  const __m512i values = _mm512_maskz_loadu_epi8(_bzhi_u64(UINT64_MAX, unsigned(held)), digits);
  _mm512_mask_storeu_epi8(out, _bzhi_u64(UINT64_MAX, last), packed(values));
  return out + last;
}

bool hasWide() { return cpuHas(kCpuAvx512 | kCpuAvx512Vbmi | kCpuBmi2) && __builtin_cpu_supports("avx512vbmi2"); }

}  // namespace

uint8_t* encode(const uint8_t* p, size_t n, uint8_t* out, const char* alphabet) {
  if (hasWide()) return encodeWide(p, n, out, alphabet);
  const bool standard = alphabet == kStandard;
  size_t i = 0;
  if (n >= 28 && (standard || alphabet == kUrl) && cpuHas(kCpuAvx2)) {
    i = encodeAvx2(p, n, out, standard ? kStandardOffsets : kUrlOffsets);
    out += i / 3 * 4;
  }
  for (; i + 3 <= n; i += 3, out += 4) {
    const uint32_t bits = uint32_t(p[i] << 16 | p[i + 1] << 8 | p[i + 2]);
    if (standard) {
      std::memcpy(out, &kStandardPairs[bits >> 12], 2);
      std::memcpy(out + 2, &kStandardPairs[bits & 0xFFF], 2);
    } else {
      for (int digit = 0; digit < 4; digit++) out[digit] = uint8_t(alphabet[bits >> (18 - 6 * digit) & 63]);
    }
  }
  return encodeLast(p + i, n - i, out, alphabet);
}

uint8_t* encodeLines(const uint8_t*& p, const uint8_t* end, size_t perLine, uint8_t* out) {
  if (hasWide())
    out = encodeLinesWide(p, end, ptrdiff_t(perLine), out);
  else if (cpuHas(kCpuAvx2))
    out = encodeLinesAvx2(p, end, ptrdiff_t(perLine), out);
  for (; size_t(end - p) >= perLine; p += perLine) {
    out = encode(p, perLine, out);
    *out++ = '\r';
    *out++ = '\n';
  }
  return out;
}

uint8_t* decode(const uint8_t* text, size_t n, uint8_t* out) {
  if (hasWide()) return decodeWide(text, text + n, out);
  const uint8_t* p = text;
  const uint8_t* const end = text + n;
  const bool avx2 = cpuHas(kCpuAvx2);
  uint32_t bits = 0;
  int digits = 0;
  while (p < end) {
    if (digits == 0) {
      if (avx2) out = decodeAvx2(p, end, out);
      while (end - p >= 4) {
        const uint32_t group = kValues[0][p[0]] | kValues[1][p[1]] | kValues[2][p[2]] | kValues[3][p[3]];
        if (group >= kNoDigit) break;
        const uint32_t bytes = __builtin_bswap32(group << 8);
        std::memcpy(out, &bytes, 4);
        out += 3;
        p += 4;
      }
      if (p == end) break;
    }
    // One by one, until a group is complete again
    while (p < end && kValues[3][*p] == kNoDigit && *p != '=' && *p != 0) p++;
    if (p == end || kValues[3][*p] == kNoDigit) break;
    const uint32_t value = kValues[3][*p++];
    bits = bits << 6 | value;
    if (++digits < 4) continue;
    *out++ = uint8_t(bits >> 16);
    *out++ = uint8_t(bits >> 8);
    *out++ = uint8_t(bits);
    digits = 0;
  }
  if (digits == 2) *out++ = uint8_t(bits >> 4);
  if (digits == 3) {
    *out++ = uint8_t(bits >> 10);
    *out++ = uint8_t(bits >> 2);
  }
  return out;
}

}  // namespace tolvane::base64
