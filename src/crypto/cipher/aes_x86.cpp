/*
 * Expands AES keys, encrypts single blocks and CBC chains, and picks at run time the table of
 * functions that suits the processor. The small functions on V give one-block registers a set of
 * names, and the text of aes_lanes.h is then included twice, under different targets, to yield
 * plain::kForm and avx2::kForm. A key has to have its rounds set before aesExpandKey fills
 * key.enc, and aesInvertKeys can only follow that, as it derives key.dec from key.enc.
 */
#include "crypto/cipher/aes_x86.h"

#include <string.h>

#include <type_traits>

#include "core/bytes/cpu.h"
#include "core/bytes/simd.h"
#include "crypto/cipher/aes_core.h"
#include "crypto/cipher/ghash.h"

#define TARGET __attribute__((target("aes,pclmul,ssse3,sse4.1")))

namespace tolvane {

static inline __m128i load(const void* p) { return _mm_loadu_si128(static_cast<const __m128i*>(p)); }
static inline void store(void* p, __m128i x) { _mm_storeu_si128(static_cast<__m128i*>(p), x); }

// --- Keys -----------------------------------------------------------------------------------------------------------

TARGET uint32_t aesSubWord(uint32_t word) {
  // The same word in each column: moving rows changes nothing.
  return static_cast<uint32_t>(
      _mm_cvtsi128_si32(_mm_aesenclast_si128(_mm_set1_epi32(static_cast<int>(word)), _mm_setzero_si128())));
}

// The four words that follow `words` by the same rule as they follow each other. `before` ends with the last word so
// far.
template <bool turned>
TARGET static inline __m128i nextWords(__m128i words, __m128i before, int constant) {
  // The two shifts build running sums: w0, w1, w2, w3 become w0, w0^w1, w0^w1^w2 and w0^w1^w2^w3.
  // What is missing in each is the same changed last word, added at the end.
  words = _mm_xor_si128(words, _mm_slli_si128(words, 4));
  words = _mm_xor_si128(words, _mm_slli_si128(words, 8));
  // Copies the last word of `before` into all four columns. 0x0C0F0E0D takes its bytes in the
  // order 13, 14, 15, 12, a rotation by one byte; the other constant keeps them in order.
  const __m128i last = _mm_shuffle_epi8(before, _mm_set1_epi32(turned ? 0x0C0F0E0D : 0x0F0E0D0C));
  // The last AES round substitutes the bytes and then adds its round key, which here is the
  // constant. Its row shift has no effect because the columns are equal.
  return _mm_xor_si128(words, _mm_aesenclast_si128(last, _mm_set1_epi32(constant)));
}

TARGET void aesExpandKey(AesKey& key, const uint8_t* bytes) {
  int constant = 1;
  __m128i k = load(bytes);
  store(key.enc[0], k);
  // key.rounds decides how much is read: 16 bytes for 10 rounds, 32 bytes otherwise.
  if (key.rounds == 10) {
    for (int i = 1; i <= 10; ++i) {
      store(key.enc[i], k = nextWords<true>(k, k, constant));
      // Doubling with reduction: the eighth constant is 0x80, the ninth 0x1B and the tenth 0x36.
      constant = constant < 0x80 ? constant << 1 : 0x1B;
    }
    return;
  }
  __m128i other = load(bytes + 16);
  store(key.enc[1], other);
  // Seven constants are needed, 1 to 0x40, so plain doubling is enough.
  for (int i = 2; i <= 14; i += 2, constant <<= 1) {
    store(key.enc[i], k = nextWords<true>(k, other, constant));
    // The second half of each step is neither rotated nor given a constant. The round keys end at
    // index 14, so the last step has no second half.
    if (i < 14) store(key.enc[i + 1], other = nextWords<false>(other, k, 0));
  }
}

TARGET void aesInvertKeys(AesKey& key) {
  const int last = key.rounds;
  memcpy(key.dec[0], key.enc[last], 16);
  // aesdec adds its key after undoing the column mixing, so the middle keys have to go through the
  // same transformation. The first and last are added outside of it and are only copied.
  for (int i = 1; i < last; ++i) store(key.dec[i], _mm_aesimc_si128(load(key.enc[last - i])));
  memcpy(key.dec[last], key.enc[0], 16);
}

// --- Single blocks and the chain that encryption follows one by one ------------------------------------------------

TARGET void aesEncryptOne(const AesKey& key, const uint8_t* in, uint8_t* out) {
  __m128i x = _mm_xor_si128(load(in), load(key.enc[0]));
  for (int round = 1; round < key.rounds; ++round) x = _mm_aesenc_si128(x, load(key.enc[round]));
  store(out, _mm_aesenclast_si128(x, load(key.enc[key.rounds])));
}

// Needs at least one block, since the first text is loaded before the count is looked at.
template <int rounds>
TARGET static void cbcEncryptRounds(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) {
  constexpr size_t n = rounds + 1;
  __m128i k[n];
  _Pragma("GCC unroll 15") for (size_t i = 0; i < n; ++i) k[i] = load(key.enc[i]);
  // The last round key, the next text and the first round key are added in one step, which shortens the chain.
  const __m128i ends = _mm_xor_si128(k[0], k[n - 1]);
  __m128i text = load(in), x = _mm_xor_si128(load(chain), _mm_xor_si128(text, k[0]));
  for (;; out += 16) {
    _Pragma("GCC unroll 15") for (size_t i = 1; i < n - 1; ++i) x = _mm_aesenc_si128(x, k[i]);
    if (--blocks == 0) break;
    in += 16;
    text = load(in);
    // This yields the cipher block with the next text and k[0] already added, which is the state
    // that the next block starts from.
    x = _mm_aesenclast_si128(x, _mm_xor_si128(ends, text));
    // Adding the same two values again removes them and leaves the cipher block itself.
    store(out, _mm_xor_si128(x, _mm_xor_si128(text, k[0])));
  }
  x = _mm_aesenclast_si128(x, k[n - 1]);
  store(out, x);
  store(chain, x);
}

void aesCbcEncrypt(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) {
  // The loop would load a text and then count down from 0, so nothing may reach it without blocks.
  if (blocks == 0) return;
  (key.rounds == 10   ? cbcEncryptRounds<10>
   : key.rounds == 12 ? cbcEncryptRounds<12>
                      : cbcEncryptRounds<14>)(key, chain, in, out, blocks);
}

// --- One block in a register ---------------------------------------------------------------------------------------

#define SMALL TARGET static inline __attribute__((always_inline))
using V = __m128i;
static constexpr size_t kLanes = 1;

SMALL void storeBlock(uint8_t* p, V x) { store(p, x); }
// One register is one block, so there are no partial loads and the count is ignored.
SMALL V loadPart(const uint8_t* p, size_t) { return load(p); }
SMALL void storePart(uint8_t* p, V x, size_t) { store(p, x); }
SMALL V inEach(const uint8_t* p) { return load(p); }
SMALL V firstOf(V x) { return x; }
SMALL V widened(V x) { return x; }
SMALL V joined(V x) { return x; }
// The blocks moved up by one are simply the previous register, as nothing of the current one is
// left.
SMALL V movedUp(V before, V) { return before; }
SMALL V reverse(V x) { return _mm_shuffle_epi8(x, _mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15)); }
SMALL V steps() { return V{}; }
// The count sits in the lowest 32 bits, where `reverse` puts the last four bytes of a counter
// block.
SMALL V eachOf(int count) { return _mm_set_epi32(0, 0, 0, count); }
SMALL V plus(V a, V b) { return _mm_add_epi32(a, b); }

SMALL V encryptRound(V x, V k) { return _mm_aesenc_si128(x, k); }
SMALL V decryptRound(V x, V k) { return _mm_aesdec_si128(x, k); }
SMALL V encryptLast(V x, V k) { return _mm_aesenclast_si128(x, k); }
SMALL V decryptLast(V x, V k) { return _mm_aesdeclast_si128(x, k); }

// `halves` is a template parameter because the instruction needs a constant. Bit 0 picks the half
// of a, bit 4 that of b.
template <int halves>
SMALL V multiply(V a, V b) {
  return _mm_clmulepi64_si128(a, b, halves);
}
SMALL V number(uint64_t x) { return _mm_cvtsi64_si128(int64_t(x)); }
SMALL V lowHalves(V a, V b) { return _mm_unpacklo_epi64(a, b); }
SMALL V highHalves(V a, V b) { return _mm_unpackhi_epi64(a, b); }
SMALL V swapped(V x) { return _mm_shuffle_epi32(x, 0x4E); }
SMALL V upBy8(V x) { return _mm_slli_si128(x, 8); }
SMALL V downBy8(V x) { return _mm_srli_si128(x, 8); }

namespace plain {
#include "crypto/cipher/aes_lanes.h"
}  // namespace plain

// One block or two.
TARGET void ghashShort(const GhashKey& key, uint8_t* hash, const uint8_t* data, size_t blocks) {
  using plain::Products;
  Products sum{};
  // For two blocks the sum is (hash + x0) * powers[30] + x1 * powers[31], reduced once; for a
  // single one it is (hash + x0) * powers[31].
  if (blocks == 2) sum.add(reverse(load(data + 16)), load(key.powers[31]));
  sum.add(reverse(load(hash) ^ load(data)), load(key.powers[32 - blocks]));
  store(hash, reverse(sum.reduced()));
}

#undef TARGET
// SMALL expands TARGET where it is used, so functions above keep the smaller set. They can still
// be inlined below, as AVX2 includes that set.
#define TARGET __attribute__((target("aes,pclmul,avx2")))
namespace avx2 {  // the same, with instructions that leave their inputs alone and so need fewer copies
#include "crypto/cipher/aes_lanes.h"
}  // namespace avx2

// --- Choice ---------------------------------------------------------------------------------------------------------

const AesFast* aesFast() {
  // The tests go from the least to the most demanding, and each relies on those above having
  // passed.
  if (!cpuHas(kCpuAes | kCpuPclmul | kCpuSsse3 | kCpuSse41)) return nullptr;
  if (!cpuHas(kCpuAvx2)) return &plain::kForm;
  if (!cpuHas(kCpuVaes | kCpuVpclmul)) return &avx2::kForm;
  return cpuHas(kCpuAvx512) ? &kAes512 : &kAes256;
}

}  // namespace tolvane
