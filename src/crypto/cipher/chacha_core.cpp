/*
 * Makes the ChaCha20 key stream with the widest registers the processor has. Three namespaces
 * supply the same small set of helpers for 4, 8 and 16 blocks at a time, and chacha_lanes.h,
 * included in each, builds run, runWith and begin from them. The functions at the end choose a
 * namespace at each call and hand over the caller's 16-word state, whose block counter is the only
 * part that changes. Since the choice is made by the same tests everywhere, chachaStep agrees with
 * the code that will run.
 */
#include "crypto/cipher/chacha_core.h"

#include <string.h>

#include <utility>

#include "core/bytes/cpu.h"
#include "core/bytes/simd.h"
#include "crypto/cipher/modes.h"
#include "crypto/cipher/poly1305_sum.h"

namespace tolvane {

// Stands in for the tag's work where pass has nothing to interleave; its empty step costs nothing
// once inlined.
struct NoWork {
  void step(size_t) {}
};

// Each register holds one word of the state for several blocks. After the rounds, words 4g to 4g + 3 are turned into 16
// bytes of each block: part j of the result holds those of block 4l + j in its 128-bit lane l.
namespace sse {
#define TARGET
using V [[gnu::vector_size(16)]] = uint32_t;
// One group is 4 blocks or 256 bytes, the value chachaStep reports for this width; a pass over
// both groups covers 512.
constexpr uint32_t kLanes = 4, kGroups = 2;

template <int n>
static inline V rotate(V x) {
  return x << n | x >> (32 - n);
}

static inline V repeated(__m128i row) { return V(row); }

// Transposes four words at a time. With a, b, c, d holding words 0 to 3, the 32-bit unpack gives
// a0 b0 a1 b1 and c0 d0 c1 d1, and the 64-bit one a0 b0 c0 d0, the first 16 bytes of block 0. Each
// load comes before the store to the same place, so `out` may be `in`, as pass needs for its short
// last piece.
static inline void xorBlocks(const V (&x)[16], const uint8_t* in, uint8_t* out) {
#pragma GCC unroll 4
  for (int g = 0; g < 4; ++g) {
    const __m128i a = __m128i(x[4 * g]), b = __m128i(x[4 * g + 1]), c = __m128i(x[4 * g + 2]),
                  d = __m128i(x[4 * g + 3]);
    const __m128i ab0 = _mm_unpacklo_epi32(a, b), ab1 = _mm_unpackhi_epi32(a, b), cd0 = _mm_unpacklo_epi32(c, d),
                  cd1 = _mm_unpackhi_epi32(c, d);
    const __m128i parts[4] = {_mm_unpacklo_epi64(ab0, cd0), _mm_unpackhi_epi64(ab0, cd0), _mm_unpacklo_epi64(ab1, cd1),
                              _mm_unpackhi_epi64(ab1, cd1)};
#pragma GCC unroll 4
    for (int j = 0; j < 4; ++j) {
      const auto* from = reinterpret_cast<const __m128i*>(in + 64 * j + 16 * g);
      _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 64 * j + 16 * g),
                       _mm_xor_si128(_mm_loadu_si128(from), parts[j]));
    }
  }
}

#include "crypto/cipher/chacha_lanes.h"
#undef TARGET
}  // namespace sse

namespace avx2 {
#define TARGET __attribute__((target("avx2")))
using V [[gnu::vector_size(32)]] = uint32_t;
constexpr uint32_t kLanes = 8, kGroups = 2;

template <int n>
TARGET static inline V rotate(V x) {
  if constexpr (n % 8 == 0) {  // whole bytes move in one step
    // Each byte of the pattern names the source byte. For 16 the lowest word reads 2, 3, 0, 1,
    // which swaps the halves; for 8 it reads 3, 0, 1, 2. Adding step moves on to the next word.
    // The pattern is given twice because the shuffle works within 128-bit lanes. Only 16 and 8 are
    // covered: 24 would get the pattern of 8.
    constexpr int from = n == 16 ? 0x01000302 : 0x02010003, step = 0x04040404;
    return V(_mm256_shuffle_epi8(__m256i(x), _mm256_set_epi32(from + 3 * step, from + 2 * step, from + step, from,
                                                              from + 3 * step, from + 2 * step, from + step, from)));
  }
  return x << n | x >> (32 - n);
}

TARGET static inline V repeated(__m128i row) { return V(_mm256_broadcastsi128_si256(row)); }

TARGET static inline void xorBlocks(const V (&x)[16], const uint8_t* in, uint8_t* out) {
  __m256i parts[4][4];
#pragma GCC unroll 4
  for (int g = 0; g < 4; ++g) {
    const __m256i a = __m256i(x[4 * g]), b = __m256i(x[4 * g + 1]), c = __m256i(x[4 * g + 2]),
                  d = __m256i(x[4 * g + 3]);
    const __m256i ab0 = _mm256_unpacklo_epi32(a, b), ab1 = _mm256_unpackhi_epi32(a, b),
                  cd0 = _mm256_unpacklo_epi32(c, d), cd1 = _mm256_unpackhi_epi32(c, d);
    parts[0][g] = _mm256_unpacklo_epi64(ab0, cd0), parts[1][g] = _mm256_unpackhi_epi64(ab0, cd0);
    parts[2][g] = _mm256_unpacklo_epi64(ab1, cd1), parts[3][g] = _mm256_unpackhi_epi64(ab1, cd1);
  }
  // The lambda is a function of its own and needs TARGET itself to use these instructions.
  const auto put = [=](int at, __m256i y) TARGET {
    const auto* from = reinterpret_cast<const __m256i*>(in + at);
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + at), _mm256_xor_si256(_mm256_loadu_si256(from), y));
  };
#pragma GCC unroll 4
  for (int j = 0; j < 4; ++j) {
    // 0x20 joins the low lanes of two registers, 0x31 the high ones. For j = 1 the low lanes are
    // block 1, bytes 64 to 127, and the high lanes block 5, bytes 320 to 383.
    put(64 * j, _mm256_permute2x128_si256(parts[j][0], parts[j][1], 0x20));
    put(64 * j + 32, _mm256_permute2x128_si256(parts[j][2], parts[j][3], 0x20));
    put(64 * j + 256, _mm256_permute2x128_si256(parts[j][0], parts[j][1], 0x31));
    put(64 * j + 288, _mm256_permute2x128_si256(parts[j][2], parts[j][3], 0x31));
  }
}

#include "crypto/cipher/chacha_lanes.h"
#undef TARGET
}  // namespace avx2

namespace avx512 {
// The test that selects this namespace has to stand for all four of these features.
#define TARGET __attribute__((target("avx512f,avx512bw,avx512vl,avx512dq")))
using V [[gnu::vector_size(64)]] = uint32_t;
constexpr uint32_t kLanes = 16, kGroups = 2;

template <int n>
TARGET static inline V rotate(V x) {
  return V(_mm512_rol_epi32(__m512i(x), n));
}

TARGET static inline V repeated(__m128i row) { return V(_mm512_broadcast_i32x4(row)); }

TARGET static inline void xorBlocks(const V (&x)[16], const uint8_t* in, uint8_t* out) {
  __m512i parts[4][4];
#pragma GCC unroll 4
  for (int g = 0; g < 4; ++g) {
    const __m512i a = __m512i(x[4 * g]), b = __m512i(x[4 * g + 1]), c = __m512i(x[4 * g + 2]),
                  d = __m512i(x[4 * g + 3]);
    const __m512i ab0 = _mm512_unpacklo_epi32(a, b), ab1 = _mm512_unpackhi_epi32(a, b),
                  cd0 = _mm512_unpacklo_epi32(c, d), cd1 = _mm512_unpackhi_epi32(c, d);
    parts[0][g] = _mm512_unpacklo_epi64(ab0, cd0), parts[1][g] = _mm512_unpackhi_epi64(ab0, cd0);
    parts[2][g] = _mm512_unpacklo_epi64(ab1, cd1), parts[3][g] = _mm512_unpackhi_epi64(ab1, cd1);
  }
  const auto put = [=](int block, __m512i y) TARGET {
    _mm512_storeu_si512(out + 64 * block, _mm512_xor_si512(_mm512_loadu_si512(in + 64 * block), y));
  };
#pragma GCC unroll 4
  for (int j = 0; j < 4; ++j) {
    const __m512i* p = parts[j];
    // 0x44 keeps lanes 0 and 1 of both registers, 0xEE lanes 2 and 3. Then 0x88 picks the even
    // lanes of the pair and 0xDD the odd ones, so that low0 and low1 give blocks j and 4 + j,
    // high0 and high1 blocks 8 + j and 12 + j.
    const __m512i low0 = _mm512_shuffle_i32x4(p[0], p[1], 0x44), high0 = _mm512_shuffle_i32x4(p[0], p[1], 0xEE),
                  low1 = _mm512_shuffle_i32x4(p[2], p[3], 0x44), high1 = _mm512_shuffle_i32x4(p[2], p[3], 0xEE);
    put(j, _mm512_shuffle_i32x4(low0, low1, 0x88));
    put(4 + j, _mm512_shuffle_i32x4(low0, low1, 0xDD));
    put(8 + j, _mm512_shuffle_i32x4(high0, high1, 0x88));
    put(12 + j, _mm512_shuffle_i32x4(high0, high1, 0xDD));
  }
}

#include "crypto/cipher/chacha_lanes.h"
#undef TARGET
}  // namespace avx512

void chachaSetKey(uint32_t* state, const uint8_t* key, size_t keyBytes) {
  memcpy(state, keyBytes == 32 ? "expand 32-byte k" : "expand 16-byte k", 16);
  memcpy(state + 4, key, 16);
  // The last 16 bytes are the second half of a long key, and for a short key the same 16 bytes
  // again. Words 12 to 15 are left to the caller.
  memcpy(state + 8, key + keyBytes - 16, 16);
}

// The counter moves on by whole blocks, so only the last piece of a stream may have a length that
// is not a multiple of 64.
void chachaXor(uint32_t* state, const uint8_t* in, uint8_t* out, size_t length) {
  (cpuHas(kCpuAvx512) ? avx512::run : cpuHas(kCpuAvx2) ? avx2::run : sse::run)(state, in, out, length);
}

// Makes a single pass, where chachaXor loops. Beyond 2 * chachaStep() bytes the counter would
// still move on, but the text would not be written.
void chachaXorWith(poly1305::Work& work, uint32_t* state, const uint8_t* in, uint8_t* out, size_t length) {
  (cpuHas(kCpuAvx512) ? avx512::runWith
   : cpuHas(kCpuAvx2) ? avx2::runWith
                      : sse::runWith)(work, state, in, out, length);
}

// The buffer must have room for the rounded length: with AVX2, 100 bytes become 128 and 300 become
// 512.
size_t chachaBegin(uint32_t* state, uint8_t* out, size_t length) {
  return (cpuHas(kCpuAvx512) ? avx512::begin : cpuHas(kCpuAvx2) ? avx2::begin : sse::begin)(state, out, length);
}

// 64 bytes for each lane of the chosen width. The order of the tests must stay that of the
// functions above, and ChaChaStart's buffer holds just twice the largest value.
size_t chachaStep() { return cpuHas(kCpuAvx512) ? 1024 : cpuHas(kCpuAvx2) ? 512 : 256; }

}  // namespace tolvane
