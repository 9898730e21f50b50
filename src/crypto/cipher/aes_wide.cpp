// The operations of aes_x86.h with two or four blocks in a register.
#include <type_traits>

#include "core/bytes/simd.h"
#include "crypto/cipher/aes_core.h"
#include "crypto/cipher/aes_x86.h"
#include "crypto/cipher/ghash.h"

// Defines the small register operations for two widths, two and four blocks a register, and
// includes aes_lanes.h after each set, so that the same kernels are compiled once per namespace.
// The kernels find V, kLanes and these functions by name, so everything has to stand before the
// include. What comes out of each namespace is its table kForm, exported at the end.
#define SMALL TARGET static inline __attribute__((always_inline))

namespace tolvane {

namespace x256 {

// The helpers and the kernels need the same target, or the compiler refuses to inline the
// always_inline functions. A macro ignores namespaces, hence the #undef after the include.
#define TARGET __attribute__((target("aes,pclmul,avx2,vaes,vpclmulqdq")))
using V = __m256i;
constexpr size_t kLanes = 2;

SMALL __m128i loadBlock(const uint8_t* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); }
SMALL void storeBlock(uint8_t* p, __m128i x) { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), x); }
SMALL V load(const uint8_t* p) { return _mm256_loadu_si256(reinterpret_cast<const V*>(p)); }
SMALL void store(uint8_t* p, V x) { _mm256_storeu_si256(reinterpret_cast<V*>(p), x); }
SMALL V inEach(const uint8_t* p) { return _mm256_broadcastsi128_si256(loadBlock(p)); }
SMALL __m128i firstOf(V x) { return _mm256_castsi256_si128(x); }
// The upper lane must be zero, which a plain cast wouldn't promise: the hash so far is added to
// the first block only.
SMALL V widened(__m128i x) { return _mm256_zextsi128_si256(x); }
// Products are summed by XOR, so the lanes can be added together after the reduction.
SMALL __m128i joined(V x) { return firstOf(x) ^ _mm256_extracti128_si256(x, 1); }
SMALL V loadPart(const uint8_t* p, size_t) { return widened(loadBlock(p)); }  // a part is one block
SMALL void storePart(uint8_t* p, V x, size_t) { storeBlock(p, firstOf(x)); }
// The block before each block, as CBC needs it: (p0, p1) and (c0, c1) give (p1, c0).
SMALL V movedUp(V before, V x) { return _mm256_permute2x128_si256(before, x, 0x21); }
// Works within each block. The big-endian count in bytes 12 to 15 becomes the lowest 32-bit
// number, where steps and eachOf add.
SMALL V reverse(V x) {
  return _mm256_shuffle_epi8(
      x, _mm256_broadcastsi128_si256(_mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15)));
}
SMALL V steps() { return _mm256_set_epi32(0, 0, 0, 1, 0, 0, 0, 0); }
SMALL V eachOf(int count) { return _mm256_set_epi32(0, 0, 0, count, 0, 0, 0, count); }
// No carry leaves the 32 bits: 0xFFFFFFFF + 1 gives 0 and the other 12 bytes of the counter block
// stay.
SMALL V plus(V a, V b) { return _mm256_add_epi32(a, b); }

SMALL V encryptRound(V x, V k) { return _mm256_aesenc_epi128(x, k); }
SMALL V decryptRound(V x, V k) { return _mm256_aesdec_epi128(x, k); }
SMALL V encryptLast(V x, V k) { return _mm256_aesenclast_epi128(x, k); }
SMALL V decryptLast(V x, V k) { return _mm256_aesdeclast_epi128(x, k); }

// Bit 0 of halves picks the half of a, bit 4 that of b; the instruction takes it only as a
// constant.
template <int halves>
SMALL V multiply(V a, V b) {
  return _mm256_clmulepi64_epi128(a, b, halves);
}
SMALL V number(uint64_t x) { return _mm256_set1_epi64x(int64_t(x)); }
SMALL V lowHalves(V a, V b) { return _mm256_unpacklo_epi64(a, b); }
SMALL V highHalves(V a, V b) { return _mm256_unpackhi_epi64(a, b); }
SMALL V swapped(V x) { return _mm256_shuffle_epi32(x, 0x4E); }
SMALL V upBy8(V x) { return _mm256_slli_si256(x, 8); }
SMALL V downBy8(V x) { return _mm256_srli_si256(x, 8); }

#include "crypto/cipher/aes_lanes.h"
#undef TARGET

}  // namespace x256

namespace x512 {

#define TARGET __attribute__((target("aes,pclmul,avx2,vaes,vpclmulqdq,avx512f,avx512vl,avx512bw,avx512dq")))
using V = __m512i;
// A long pass is 8 * 4 = 32 blocks and starts at powers[0]; more lanes would index before the
// table.
constexpr size_t kLanes = 4;

SMALL __m128i loadBlock(const uint8_t* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); }
SMALL void storeBlock(uint8_t* p, __m128i x) { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), x); }
SMALL V load(const uint8_t* p) { return _mm512_loadu_si512(p); }
SMALL void store(uint8_t* p, V x) { _mm512_storeu_si512(p, x); }
SMALL V inEach(const uint8_t* p) { return _mm512_broadcast_i32x4(loadBlock(p)); }
SMALL __m128i firstOf(V x) { return _mm512_castsi512_si128(x); }
SMALL V widened(__m128i x) { return _mm512_zextsi128_si512(x); }
SMALL __m128i joined(V x) {
  const __m256i half = _mm512_castsi512_si256(x) ^ _mm512_extracti64x4_epi64(x, 1);
  return _mm256_castsi256_si128(half) ^ _mm256_extracti128_si256(half, 1);
}
// Two mask bits a block, as elements have 8 bytes: 3 blocks give 0x3F, 48 bytes.
SMALL __mmask8 first(size_t blocks) { return __mmask8((1 << 2 * blocks) - 1); }
// Elements outside the mask become zero and their memory isn't accessed, so a part may end right
// at the end of the buffer.
SMALL V loadPart(const uint8_t* p, size_t blocks) { return _mm512_maskz_loadu_epi64(first(blocks), p); }
SMALL void storePart(uint8_t* p, V x, size_t blocks) { _mm512_mask_storeu_epi64(p, first(blocks), x); }
// Takes the last two of the eight numbers of before, then six of x: (p3, c0, c1, c2).
SMALL V movedUp(V before, V x) { return _mm512_alignr_epi64(x, before, 6); }
SMALL V reverse(V x) {
  return _mm512_shuffle_epi8(
      x, _mm512_broadcast_i32x4(_mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15)));
}
SMALL V steps() { return _mm512_set_epi32(0, 0, 0, 3, 0, 0, 0, 2, 0, 0, 0, 1, 0, 0, 0, 0); }
SMALL V eachOf(int count) { return _mm512_maskz_set1_epi32(0x1111, count); }
SMALL V plus(V a, V b) { return _mm512_add_epi32(a, b); }

SMALL V encryptRound(V x, V k) { return _mm512_aesenc_epi128(x, k); }
SMALL V decryptRound(V x, V k) { return _mm512_aesdec_epi128(x, k); }
SMALL V encryptLast(V x, V k) { return _mm512_aesenclast_epi128(x, k); }
SMALL V decryptLast(V x, V k) { return _mm512_aesdeclast_epi128(x, k); }

template <int halves>
SMALL V multiply(V a, V b) {
  return _mm512_clmulepi64_epi128(a, b, halves);
}
SMALL V number(uint64_t x) { return _mm512_set1_epi64(int64_t(x)); }
SMALL V lowHalves(V a, V b) { return _mm512_unpacklo_epi64(a, b); }
SMALL V highHalves(V a, V b) { return _mm512_unpackhi_epi64(a, b); }
SMALL V swapped(V x) { return _mm512_shuffle_epi32(x, _MM_PERM_BADC); }
SMALL V upBy8(V x) { return _mm512_bslli_epi128(x, 8); }
SMALL V downBy8(V x) { return _mm512_bsrli_epi128(x, 8); }

#include "crypto/cipher/aes_lanes.h"
#undef TARGET

}  // namespace x512

// Nothing here tests the processor; whoever picks a table must have done so.
const AesFast kAes256 = x256::kForm, kAes512 = x512::kForm;

}  // namespace tolvane
