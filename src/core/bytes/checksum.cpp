#include "core/bytes/checksum.h"

#include <array>
#include <cstring>

#include "core/bytes/cpu.h"
#include "core/bytes/simd.h"

namespace tolvane {
namespace {

// --- CRC-32 ---------------------------------------------------------------------------------------------------------
// Registers and polynomials are bit-reversed, as the bytes come: the lowest bit is the highest power of x.

constexpr uint32_t kPolynomial = 0xEDB88320;

constexpr uint32_t timesX(uint32_t r) { return (r >> 1) ^ (r & 1 ? kPolynomial : 0); }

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
  for (int i = 0; i < n; i++) r = timesX(r);
  return int64_t(r) << 1;
}

// Moves 16 bytes ahead by the distance: they are replaced by 16 bytes that leave the same remainder there.
// The lower half of the factor serves the earlier eight bytes.
struct Factor {
  int64_t early, late;
};
constexpr Factor factorFor(int bytes) { return {power(bytes * 8 + 32), power(bytes * 8 - 32)}; }
constexpr Factor kBy16 = factorFor(16), kBy64 = factorFor(64), kBy256 = factorFor(256);

// The kernels fold all whole blocks into the last one (64 or 256 bytes), which then stands for everything before it:
// its CRC, begun with an empty register, is that of the message.

__attribute__((target("pclmul,sse4.1"))) inline __m128i fold(__m128i x, __m128i factor, __m128i next) {
  return _mm_xor_si128(_mm_xor_si128(_mm_clmulepi64_si128(x, factor, 0x00), _mm_clmulepi64_si128(x, factor, 0x11)),
                       next);
}

// Needs 64 bytes.
__attribute__((target("pclmul,sse4.1"))) uint32_t crcPclmul(uint32_t crc, const uint8_t* p, size_t n) {
  const auto load = [](const uint8_t* from) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from)); };
  const __m128i by64 = _mm_set_epi64x(kBy64.late, kBy64.early), by16 = _mm_set_epi64x(kBy16.late, kBy16.early);
  __m128i a = _mm_xor_si128(load(p), _mm_cvtsi32_si128(int(crc)));
  __m128i b = load(p + 16), c = load(p + 32), d = load(p + 48);
  for (p += 64, n -= 64; n >= 64; p += 64, n -= 64) {
    a = fold(a, by64, load(p));
    b = fold(b, by64, load(p + 16));
    c = fold(c, by64, load(p + 32));
    d = fold(d, by64, load(p + 48));
  }
  a = fold(fold(fold(a, by16, b), by16, c), by16, d);
  for (; n >= 16; p += 16, n -= 16) a = fold(a, by16, load(p));
  uint8_t rest[16];
  _mm_storeu_si128(reinterpret_cast<__m128i*>(rest), a);
  return crcPlain(crcPlain(0, rest, 16), p, n);
}

// Needs 256 bytes.
__attribute__((target("avx512f,avx512vl,vpclmulqdq,pclmul,sse4.1"))) uint32_t crcAvx512(uint32_t crc, const uint8_t* p,
                                                                                        size_t n) {
  const __m512i by256 = _mm512_broadcast_i32x4(_mm_set_epi64x(kBy256.late, kBy256.early));
  __m512i x[4];
  for (int i = 0; i < 4; i++) x[i] = _mm512_loadu_si512(p + 64 * i);
  x[0] = _mm512_xor_si512(x[0], _mm512_zextsi128_si512(_mm_cvtsi32_si128(int(crc))));
  for (p += 256, n -= 256; n >= 256; p += 256, n -= 256)
    for (int i = 0; i < 4; i++)
      x[i] =
          _mm512_ternarylogic_epi64(_mm512_clmulepi64_epi128(x[i], by256, 0x00),
                                    _mm512_clmulepi64_epi128(x[i], by256, 0x11), _mm512_loadu_si512(p + 64 * i), 0x96);
  uint8_t rest[256];
  for (int i = 0; i < 4; i++) _mm512_storeu_si512(rest + 64 * i, x[i]);
  crc = crcPclmul(0, rest, 256);
  return n >= 64 ? crcPclmul(crc, p, n) : crcPlain(crc, p, n);
}

// --- Adler-32 -------------------------------------------------------------------------------------------------------

constexpr uint32_t kAdlerBase = 65521;
constexpr size_t kAdlerRun = 5552;  // so many bytes fit into 32-bit sums before they must be reduced

struct AdlerSums {
  uint32_t a, b;
};

void adlerPlain(AdlerSums& s, const uint8_t* p, size_t n) {
  for (; n; p++, n--) s.b += s.a += *p;
}

// The kernels take whole blocks, together no more than a run. A block of n bytes adds to b: n times the a before it,
// and its first byte n times, its second n - 1 times, and so on.

__attribute__((target("avx2"))) void adlerAvx2(AdlerSums& s, const uint8_t* p, size_t blocks) {
  const __m256i weights = _mm256_setr_epi8(32, 31, 30, 29, 28, 27, 26, 25, 24, 23, 22, 21, 20, 19, 18, 17, 16, 15, 14,
                                           13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1);
  const __m256i zero = _mm256_setzero_si256(), ones = _mm256_set1_epi16(1);
  __m256i a = zero, before = zero, b = zero;
  s.b += uint32_t(blocks * 32) * s.a;
  for (; blocks; p += 32, blocks--) {
    const __m256i x = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p));
    before = _mm256_add_epi32(before, a);
    a = _mm256_add_epi32(a, _mm256_sad_epu8(x, zero));
    b = _mm256_add_epi32(b, _mm256_madd_epi16(_mm256_maddubs_epi16(x, weights), ones));
  }
  b = _mm256_add_epi32(b, _mm256_slli_epi32(before, 5));
  uint32_t sums[2][8];
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(sums[0]), a);
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(sums[1]), b);
  for (int i = 0; i < 8; i++) s.a += sums[0][i], s.b += sums[1][i];
}

__attribute__((target("avx512f,avx512bw"))) void adlerAvx512(AdlerSums& s, const uint8_t* p, size_t blocks) {
  alignas(64) static constexpr auto kWeights = [] {
    std::array<uint8_t, 64> w{};
    for (int i = 0; i < 64; i++) w[i] = uint8_t(64 - i);
    return w;
  }();
  const __m512i weights = _mm512_load_si512(kWeights.data());
  const __m512i zero = _mm512_setzero_si512(), ones = _mm512_set1_epi16(1);
  __m512i a = zero, before = zero, b = zero;
  s.b += uint32_t(blocks * 64) * s.a;
  for (; blocks; p += 64, blocks--) {
    const __m512i x = _mm512_loadu_si512(p);
    before = _mm512_add_epi32(before, a);
    a = _mm512_add_epi32(a, _mm512_sad_epu8(x, zero));
    b = _mm512_add_epi32(b, _mm512_madd_epi16(_mm512_maddubs_epi16(x, weights), ones));
  }
  uint32_t sums[2][16];
  _mm512_storeu_si512(sums[0], a);
  _mm512_storeu_si512(sums[1], _mm512_add_epi32(b, _mm512_slli_epi32(before, 6)));
  for (int i = 0; i < 16; i++) s.a += sums[0][i], s.b += sums[1][i];
}

}  // namespace

uint32_t crc32Register(uint32_t crc, const uint8_t* data, size_t length) {
  if (length >= 1024 && cpuHas(kCpuAvx512 | kCpuVpclmul)) return crcAvx512(crc, data, length);
  if (length >= 64 && cpuHas(kCpuPclmul | kCpuSse41)) return crcPclmul(crc, data, length);
  return crcPlain(crc, data, length);
}

uint32_t adler32(uint32_t adler, const uint8_t* data, size_t length) {
  if (!data) return 1;
  const size_t block = length < 64 ? 0 : cpuHas(kCpuAvx512) ? 64 : cpuHas(kCpuAvx2) ? 32 : 0;
  AdlerSums s{adler & 0xFFFF, adler >> 16};
  while (length) {
    size_t run = length < kAdlerRun ? length : kAdlerRun;
    length -= run;
    if (block) {
      const size_t blocks = run / block;
      block == 64 ? adlerAvx512(s, data, blocks) : adlerAvx2(s, data, blocks);
      data += blocks * block;
      run -= blocks * block;
    }
    adlerPlain(s, data, run);
    data += run;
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
