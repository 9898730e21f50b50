#include "core/bytes/checksum.h"

#include <array>
#include <cstring>

#include "core/bytes/cpu.h"
#include "core/bytes/simd.h"

namespace tolvane {
namespace {

__attribute__((target("avx2"))) inline __m256i load256(const uint8_t* p) {
  return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p));
}

// --- CRC-32 ---------------------------------------------------------------------------------------------------------
// Registers and polynomials are bit-reversed, as the bytes come: the lowest bit is the highest power of x.

constexpr uint32_t kPolynomial = 0xEDB88320;

constexpr uint32_t timesX(uint32_t r) { return (r >> 1) ^ (r & 1 ? kPolynomial : 0); }
constexpr uint32_t overX(uint32_t r) { return r >> 31 ? (r ^ kPolynomial) << 1 | 1 : r << 1; }

// kTables[k][b]: the register after byte b and k zero bytes.
constexpr auto kTables = [] {
  std::array<std::array<uint32_t, 256>, 8> t{};
  for (uint32_t b = 0; b < 256; b++) {
    uint32_t r = b;
    for (int i = 0; i < 8; i++) r = timesX(r);
    t[0][b] = r;
  }
  for (int k = 1; k < 8; k++)
    for (int b = 0; b < 256; b++) t[k][b] = (t[k - 1][b] >> 8) ^ t[0][t[k - 1][b] & 0xFF];
  return t;
}();
static_assert(kTables[0][255] == 0x2D02EF8D);

uint32_t crcPlain(uint32_t crc, const uint8_t* p, size_t n) {
  for (; n >= 8; p += 8, n -= 8) {
    uint64_t w;
    memcpy(&w, p, 8);
    w ^= crc;
    crc = kTables[7][w & 0xFF] ^ kTables[6][w >> 8 & 0xFF] ^ kTables[5][w >> 16 & 0xFF] ^ kTables[4][w >> 24 & 0xFF] ^
          kTables[3][w >> 32 & 0xFF] ^ kTables[2][w >> 40 & 0xFF] ^ kTables[1][w >> 48 & 0xFF] ^ kTables[0][w >> 56];
  }
  for (; n; p++, n--) crc = (crc >> 8) ^ kTables[0][(crc ^ *p) & 0xFF];
  return crc;
}

// x^n modulo the polynomial, in the form that a carry-less product of reversed numbers asks for.
constexpr int64_t power(int n) {
  uint32_t r = 0x80000000;  // 1
  for (; n > 0; n--) r = timesX(r);
  for (; n < 0; n++) r = overX(r);
  return int64_t(r) << 1;
}

// Moves 16 bytes ahead by the distance: they are replaced by 16 bytes that leave the same remainder there.
// The lower half of the factor serves the earlier eight bytes.
struct Factor {
  int64_t early, late;
};
constexpr Factor factorFor(int bytes) { return {power(bytes * 8 + 32), power(bytes * 8 - 32)}; }
constexpr Factor kBy16 = factorFor(16), kBy32 = factorFor(32), kBy48 = factorFor(48), kBy64 = factorFor(64),
                 kBy256 = factorFor(256), kBy512 = factorFor(512);
constexpr int64_t kEarlyBy8 = factorFor(8).early;

// With a 33rd bit: the polynomial, and by what one multiplies 64 bits to divide them by it.
constexpr int64_t kWholePolynomial = int64_t{kPolynomial} << 1 | 1;
constexpr int64_t kReciprocal = [] {
  uint64_t quotient = 0, rest = 1;
  for (int i = 0; i < 64; i++)
    if (rest >> i & 1) quotient |= uint64_t{1} << i, rest ^= uint64_t(kWholePolynomial) << i;
  return int64_t(quotient);
}();

#define TARGET_PCLMUL __attribute__((target("pclmul,sse4.1")))
#define TARGET_VPCLMUL __attribute__((target("vpclmulqdq,avx2,pclmul,sse4.1")))
#define TARGET_VPCLMUL512 __attribute__((target("avx512f,avx512vl,avx512dq,avx512bw,vpclmulqdq,avx2,pclmul,sse4.1")))

TARGET_PCLMUL inline __m128i toVector(Factor factor) { return _mm_set_epi64x(factor.late, factor.early); }
TARGET_PCLMUL inline __m128i loadBlock(const uint8_t* p) {
  return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
}

TARGET_PCLMUL inline __m128i fold(__m128i x, __m128i factor, __m128i next) {
  return _mm_xor_si128(_mm_xor_si128(_mm_clmulepi64_si128(x, factor, 0x00), _mm_clmulepi64_si128(x, factor, 0x11)),
                       next);
}

// The kernels fold everything into 16 bytes, whose CRC, begun with an empty register, is that of the message: 128 bits
// become 96, then the remainder.
TARGET_PCLMUL inline uint32_t reduceCrc(__m128i x) {
  const __m128i by8 = _mm_cvtsi64_si128(kEarlyBy8), division = _mm_set_epi64x(kWholePolynomial, kReciprocal);
  x = _mm_xor_si128(_mm_clmulepi64_si128(x, by8, 0x00), _mm_srli_si128(x, 8));
  const __m128i quotient = _mm_clmulepi64_si128(x, division, 0x00);
  return uint32_t(_mm_extract_epi32(_mm_xor_si128(x, _mm_clmulepi64_si128(quotient, division, 0x10)), 2));
}

// Goes on behind the 16 bytes.
TARGET_PCLMUL inline uint32_t finishCrc(__m128i x, const uint8_t* p, size_t n) {
  const __m128i by16 = toVector(kBy16);
  for (; n >= 16; p += 16, n -= 16) x = fold(x, by16, loadBlock(p));
  if (n) {  // the first n of the 16 bytes go in front of the last 16 of the message
    static constexpr auto kShifts = [] {
      std::array<uint8_t, 48> shifts{};
      for (int i = 0; i < 48; i++) shifts[i] = uint8_t(i >= 16 && i < 32 ? i - 16 : 0x80);
      return shifts;
    }();
    const __m128i toEnd = loadBlock(&kShifts[n]), toStart = loadBlock(&kShifts[16 + n]);
    x = fold(_mm_shuffle_epi8(x, toEnd), by16,
             _mm_blendv_epi8(loadBlock(p + n - 16), _mm_shuffle_epi8(x, toStart), toEnd));
  }
  return reduceCrc(x);
}

// Needs 16 bytes.
TARGET_PCLMUL uint32_t crcPclmul(uint32_t crc, const uint8_t* p, size_t n) {
  __m128i a = _mm_xor_si128(loadBlock(p), _mm_cvtsi32_si128(int(crc)));
  if (n < 64) return finishCrc(a, p + 16, n - 16);
  const __m128i by64 = toVector(kBy64);
  __m128i b = loadBlock(p + 16), c = loadBlock(p + 32), d = loadBlock(p + 48);
  for (p += 64, n -= 64; n >= 64; p += 64, n -= 64) {
    a = fold(a, by64, loadBlock(p));
    b = fold(b, by64, loadBlock(p + 16));
    c = fold(c, by64, loadBlock(p + 32));
    d = fold(d, by64, loadBlock(p + 48));
  }
  a = fold(a, toVector(kBy48), fold(b, toVector(kBy32), fold(c, toVector(kBy16), d)));
  return finishCrc(a, p, n);
}

TARGET_VPCLMUL inline __m256i fold(__m256i x, __m256i factor, __m256i next) {
  return _mm256_xor_si256(
      _mm256_xor_si256(_mm256_clmulepi64_epi128(x, factor, 0x00), _mm256_clmulepi64_epi128(x, factor, 0x11)), next);
}

// Needs 256 bytes.
TARGET_VPCLMUL uint32_t crcVpclmul(uint32_t crc, const uint8_t* p, size_t n) {
  const __m256i by256 = _mm256_broadcastsi128_si256(toVector(kBy256)),
                by32 = _mm256_broadcastsi128_si256(toVector(kBy32));
  __m256i x[8];
  for (int i = 0; i < 8; i++) x[i] = load256(p + 32 * i);
  x[0] = _mm256_xor_si256(x[0], _mm256_zextsi128_si256(_mm_cvtsi32_si128(int(crc))));
  for (p += 256, n -= 256; n >= 256; p += 256, n -= 256)
    for (int i = 0; i < 8; i++) x[i] = fold(x[i], by256, load256(p + 32 * i));
  for (int i = 1; i < 8; i++) x[i] = fold(x[i - 1], by32, x[i]);
  for (; n >= 32; p += 32, n -= 32) x[7] = fold(x[7], by32, load256(p));
  return finishCrc(fold(_mm256_castsi256_si128(x[7]), toVector(kBy16), _mm256_extracti128_si256(x[7], 1)), p, n);
}

TARGET_VPCLMUL512 inline __m512i fold(__m512i x, __m512i factor, __m512i next) {
  return _mm512_ternarylogic_epi64(_mm512_clmulepi64_epi128(x, factor, 0x00), _mm512_clmulepi64_epi128(x, factor, 0x11),
                                   next, 0x96);
}

// By less than 64 bytes.
constexpr auto kByBytes = [] {
  std::array<Factor, 64> factors{};
  for (int n = 0; n < 64; n++) factors[n] = factorFor(n);
  return factors;
}();

// Needs 64 bytes.
TARGET_VPCLMUL512 uint32_t crcVpclmul512(uint32_t crc, const uint8_t* p, size_t n) {
  const __m512i by64 = _mm512_broadcast_i32x4(toVector(kBy64));
  __m512i x[8];
  x[0] = _mm512_xor_si512(_mm512_loadu_si512(p), _mm512_zextsi128_si512(_mm_cvtsi32_si128(int(crc))));
  const auto joinAll = [&](int count, __m512i factor) TARGET_VPCLMUL512 {
    for (int i = 0; i < count; i++) x[i] = fold(x[i], factor, _mm512_loadu_si512(p + 64 * i));
  };
  if (n >= 1024) {
    const __m512i by512 = _mm512_broadcast_i32x4(toVector(kBy512));
    for (int i = 1; i < 8; i++) x[i] = _mm512_loadu_si512(p + 64 * i);
    for (p += 512, n -= 512; n >= 512; p += 512, n -= 512) joinAll(8, by512);
    for (int i = 1; i < 8; i++) x[i] = fold(x[i - 1], by64, x[i]);
    x[0] = x[7];
  } else if (n >= 256) {
    const __m512i by256 = _mm512_broadcast_i32x4(toVector(kBy256));
    for (int i = 1; i < 4; i++) x[i] = _mm512_loadu_si512(p + 64 * i);
    for (p += 256, n -= 256; n >= 256; p += 256, n -= 256) joinAll(4, by256);
    for (int i = 1; i < 4; i++) x[i] = fold(x[i - 1], by64, x[i]);
    x[0] = x[3];
  } else {
    p += 64, n -= 64;
  }
  for (; n >= 64; p += 64, n -= 64) joinAll(1, by64);
  if (n) {  // the 64 bytes before them move ahead by so many
    const __m512i rest = _mm512_maskz_loadu_epi8(~uint64_t{0} << (64 - n), p + n - 64);
    x[0] = fold(x[0], _mm512_broadcast_i32x4(loadBlock(reinterpret_cast<const uint8_t*>(&kByBytes[n]))), rest);
  }
  const __m128i last = _mm512_extracti32x4_epi32(x[0], 3);
  const __m512i toLast =
      _mm512_set_epi64(0, 0, kBy16.late, kBy16.early, kBy32.late, kBy32.early, kBy48.late, kBy48.early);
  const __m512i moved = fold(x[0], toLast, _mm512_zextsi128_si512(last));
  const __m256i halves = _mm256_xor_si256(_mm512_castsi512_si256(moved), _mm512_extracti64x4_epi64(moved, 1));
  return reduceCrc(_mm_xor_si128(_mm256_castsi256_si128(halves), _mm256_extracti128_si256(halves, 1)));
}

#undef TARGET_PCLMUL
#undef TARGET_VPCLMUL
#undef TARGET_VPCLMUL512

// --- Adler-32 -------------------------------------------------------------------------------------------------------

constexpr uint32_t kAdlerBase = 65521;
constexpr size_t kAdlerRun = 5504;  // so many bytes fit into 32-bit sums before they must be reduced

struct AdlerSums {
  uint32_t a, b;
};

void adlerPlain(AdlerSums& s, const uint8_t* p, size_t n) {
  for (; n; p++, n--) s.b += s.a += *p;
}

// The kernels take a run at most. A block of n bytes adds to b: n times the a before it, and its first byte n times,
// its second n - 1 times, and so on. A block is two vectors, whose products fit into 16 bits together when none is
// above 32: the rest of the weights comes from the plain sums. Where the last block is short, zeros stand in front of
// it; so it reads back as far as a block is long.

__attribute__((target("avx2"))) inline uint32_t sumOf(__m256i x) {
  __m128i sum = _mm_add_epi32(_mm256_castsi256_si128(x), _mm256_extracti128_si256(x, 1));
  sum = _mm_add_epi32(sum, _mm_shuffle_epi32(sum, 0x4E));
  return uint32_t(_mm_cvtsi128_si32(_mm_add_epi32(sum, _mm_shuffle_epi32(sum, 0xB1))));
}

__attribute__((target("avx2"))) void adlerAvx2(AdlerSums& s, const uint8_t* p, size_t n) {
  static constexpr auto kMask = [] {
    std::array<uint8_t, 96> mask{};
    for (int i = 32; i < 96; i++) mask[i] = 0xFF;
    return mask;
  }();
  const __m256i weights = _mm256_setr_epi8(32, 31, 30, 29, 28, 27, 26, 25, 24, 23, 22, 21, 20, 19, 18, 17, 16, 15, 14,
                                           13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1);
  const __m256i zero = _mm256_setzero_si256(), ones = _mm256_set1_epi16(1);
  __m256i a = zero, before = zero, firsts = zero, b = zero;
  const auto add = [&](__m256i x, __m256i y) __attribute__((target("avx2"))) {
    const __m256i first = _mm256_sad_epu8(x, zero);
    firsts = _mm256_add_epi32(firsts, first);
    a = _mm256_add_epi32(a, _mm256_add_epi32(first, _mm256_sad_epu8(y, zero)));
    const __m256i products = _mm256_add_epi16(_mm256_maddubs_epi16(x, weights), _mm256_maddubs_epi16(y, weights));
    b = _mm256_add_epi32(b, _mm256_madd_epi16(products, ones));
  };
  const auto start = uint32_t(n) * s.a;
  for (; n >= 64; p += 64, n -= 64) {
    before = _mm256_add_epi32(before, a);
    add(load256(p), load256(p + 32));
  }
  s.b += start + 64 * sumOf(before);
  if (n) {
    s.b += uint32_t(n) * sumOf(a);
    const uint8_t* const mask = &kMask[n < 32 ? n : 32];
    add(n > 32 ? _mm256_and_si256(load256(p + n - 64), load256(&kMask[n - 32])) : zero,
        _mm256_and_si256(load256(p + n - 32), load256(mask)));
  }
  s.a += sumOf(a);
  s.b += 32 * sumOf(firsts) + sumOf(b);
}

__attribute__((target("avx512f,avx512bw"))) void adlerAvx512(AdlerSums& s, const uint8_t* p, size_t n) {
  alignas(64) static constexpr auto kWeights = [] {
    std::array<uint8_t, 64> w{};
    for (int i = 0; i < 64; i++) w[i] = uint8_t(32 - i % 32);
    return w;
  }();
  const __m512i weights = _mm512_load_si512(kWeights.data());
  const __m512i zero = _mm512_setzero_si512(), ones = _mm512_set1_epi16(1);
  __m512i a = zero, before = zero, firsts = zero, b = zero;
  const auto add = [&](__m512i x, __m512i y) __attribute__((target("avx512f,avx512bw"))) {
    const __m512i first = _mm512_sad_epu8(x, zero);
    firsts = _mm512_add_epi32(firsts, first);
    a = _mm512_add_epi32(a, _mm512_add_epi32(first, _mm512_sad_epu8(y, zero)));
    const __m512i products = _mm512_add_epi16(_mm512_maddubs_epi16(x, weights), _mm512_maddubs_epi16(y, weights));
    b = _mm512_add_epi32(b, _mm512_madd_epi16(products, ones));
  };
  const auto start = uint32_t(n) * s.a;
  for (; n >= 128; p += 128, n -= 128) {
    before = _mm512_add_epi32(before, a);
    add(_mm512_loadu_si512(p), _mm512_loadu_si512(p + 64));
  }
  s.b += start + 128 * uint32_t(_mm512_reduce_add_epi32(before));
  if (n) {
    s.b += uint32_t(n) * uint32_t(_mm512_reduce_add_epi32(a));
    const auto lastOf = [](size_t count) { return count >= 64 ? ~uint64_t{0} : ~(~uint64_t{0} >> count); };
    add(n > 64 ? _mm512_maskz_loadu_epi8(lastOf(n - 64), p + n - 128) : zero,
        _mm512_maskz_loadu_epi8(lastOf(n), p + n - 64));
  }
  const __m512i firstHalves = _mm512_maskz_mov_epi64(0x0F, a);
  s.a += uint32_t(_mm512_reduce_add_epi32(a));
  s.b += uint32_t(_mm512_reduce_add_epi32(
      _mm512_add_epi32(b, _mm512_slli_epi32(_mm512_add_epi32(_mm512_slli_epi32(firsts, 1), firstHalves), 5))));
}

}  // namespace

uint32_t crc32Register(uint32_t crc, const uint8_t* data, size_t length) {
  if (length >= 64 && cpuHas(kCpuAvx512 | kCpuVpclmul | kCpuPclmul)) return crcVpclmul512(crc, data, length);
  if (length >= 512 && cpuHas(kCpuAvx2 | kCpuVpclmul | kCpuPclmul)) return crcVpclmul(crc, data, length);
  if (length >= 16 && cpuHas(kCpuPclmul | kCpuSse41)) return crcPclmul(crc, data, length);
  return crcPlain(crc, data, length);
}

uint32_t adler32(uint32_t adler, const uint8_t* data, size_t length) {
  if (!data) return 1;
  // Longer input than this lies outside the near caches, and there the wide loads wait longer.
  constexpr size_t kWideFrom = 1024, kWideTo = 1 << 19;
  const auto add = length < 64 || !cpuHas(kCpuAvx2)                                 ? adlerPlain
                   : length >= kWideFrom && length <= kWideTo && cpuHas(kCpuAvx512) ? adlerAvx512
                                                                                    : adlerAvx2;
  AdlerSums s{adler & 0xFFFF, adler >> 16};
  for (size_t run; length; data += run, length -= run) {
    run = length < kAdlerRun ? length : kAdlerRun;
    add(s, data, run);
    s.a %= kAdlerBase;
    s.b %= kAdlerBase;
  }
  return s.b << 16 | s.a;
}

void ZipCRC::moreData(const uint8_t* data, size_t length) {
  if (data) crcValue = crc32Register(crcValue, data, length);
}

uint32_t ZipCRC::getCRC(const uint8_t* data, size_t length) {
  return data ? ~crc32Register(0xFFFFFFFF, data, length) : 0;
}

}  // namespace tolvane
