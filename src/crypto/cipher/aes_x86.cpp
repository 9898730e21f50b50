#include "crypto/cipher/aes_x86.h"

#include <string.h>

#include "core/bytes/cpu.h"
#include "core/bytes/simd.h"
#include "crypto/cipher/aes_core.h"
#include "crypto/cipher/ghash.h"

#define TARGET __attribute__((target("aes,pclmul,ssse3,sse4.1")))

namespace tolvane {

static constexpr size_t kLanes = 8;  // blocks that are under way at the same time

TARGET static inline __m128i load(const void* p) { return _mm_loadu_si128(static_cast<const __m128i*>(p)); }
TARGET static inline void store(void* p, __m128i x) { _mm_storeu_si128(static_cast<__m128i*>(p), x); }
TARGET static inline __m128i reverse(__m128i x) {
  return _mm_shuffle_epi8(x, _mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15));
}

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
  words = _mm_xor_si128(words, _mm_slli_si128(words, 4));
  words = _mm_xor_si128(words, _mm_slli_si128(words, 8));
  const __m128i last = _mm_shuffle_epi8(before, _mm_set1_epi32(turned ? 0x0C0F0E0D : 0x0F0E0D0C));
  return _mm_xor_si128(words, _mm_aesenclast_si128(last, _mm_set1_epi32(constant)));
}

TARGET void aesExpandKey(AesKey& key, const uint8_t* bytes) {
  int constant = 1;
  __m128i k = load(bytes);
  store(key.enc[0], k);
  if (key.rounds == 10) {
    for (int i = 1; i <= 10; ++i) {
      store(key.enc[i], k = nextWords<true>(k, k, constant));
      constant = constant < 0x80 ? constant << 1 : 0x1B;
    }
    return;
  }
  __m128i other = load(bytes + 16);
  store(key.enc[1], other);
  for (int i = 2; i <= 14; i += 2, constant <<= 1) {
    store(key.enc[i], k = nextWords<true>(k, other, constant));
    if (i < 14) store(key.enc[i + 1], other = nextWords<false>(other, k, 0));
  }
}

TARGET void aesInvertKeys(AesKey& key) {
  const int last = key.rounds;
  memcpy(key.dec[0], key.enc[last], 16);
  for (int i = 1; i < last; ++i) store(key.dec[i], _mm_aesimc_si128(load(key.enc[last - i])));
  memcpy(key.dec[last], key.enc[0], 16);
}

// --- Blocks ---------------------------------------------------------------------------------------------------------

// Loops over lanes must be unrolled, or the lanes would live in memory.
#define EACH _Pragma("GCC unroll 8") for (size_t i = 0; i < n; ++i)

template <bool encrypting, size_t n>
TARGET static inline void cryptLanes(const AesKey& key, __m128i (&x)[n]) {
  const auto& keys = encrypting ? key.enc : key.dec;
  const int last = key.rounds;
  __m128i k = load(keys[0]);
  EACH x[i] = _mm_xor_si128(x[i], k);
  for (int round = 1; round < last; ++round) {
    k = load(keys[round]);
    EACH x[i] = encrypting ? _mm_aesenc_si128(x[i], k) : _mm_aesdec_si128(x[i], k);
  }
  k = load(keys[last]);
  EACH x[i] = encrypting ? _mm_aesenclast_si128(x[i], k) : _mm_aesdeclast_si128(x[i], k);
}

template <size_t n>
TARGET static inline void loadLanes(__m128i (&x)[n], const uint8_t* in, size_t used) {
  if (used == n) {
    EACH x[i] = load(in + 16 * i);
  } else {
    EACH x[i] = i < used ? load(in + 16 * i) : _mm_setzero_si128();
  }
}

template <size_t n>
TARGET static inline void storeLanes(const __m128i (&x)[n], uint8_t* out, size_t used) {
  if (used == n) {
    EACH store(out + 16 * i, x[i]);
  } else {
    EACH if (i < used) store(out + 16 * i, x[i]);
  }
}

// Each pass of a loop over the data takes this many blocks.
static inline size_t passOf(size_t blocks) { return blocks < kLanes ? blocks : kLanes; }

TARGET void aesEncryptOne(const AesKey& key, const uint8_t* in, uint8_t* out) {
  __m128i x[1] = {load(in)};
  cryptLanes<true>(key, x);
  store(out, x[0]);
}

template <bool encrypting>
TARGET static void ecb(const AesKey& key, const uint8_t* in, uint8_t* out, size_t blocks) {
  if (encrypting && blocks == 1) return aesEncryptOne(key, in, out);
  for (size_t used; blocks; blocks -= used, in += 16 * used, out += 16 * used) {
    used = passOf(blocks);
    __m128i x[kLanes];
    loadLanes(x, in, used);
    cryptLanes<encrypting>(key, x);
    storeLanes(x, out, used);
  }
}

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
    x = _mm_aesenclast_si128(x, _mm_xor_si128(ends, text));
    store(out, _mm_xor_si128(x, _mm_xor_si128(text, k[0])));
  }
  x = _mm_aesenclast_si128(x, k[n - 1]);
  store(out, x);
  store(chain, x);
}

void aesCbcEncrypt(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) {
  if (blocks == 0) return;
  (key.rounds == 10   ? cbcEncryptRounds<10>
   : key.rounds == 12 ? cbcEncryptRounds<12>
                      : cbcEncryptRounds<14>)(key, chain, in, out, blocks);
}

TARGET static void cbcDecrypt(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) {
  constexpr size_t n = kLanes;
  __m128i before = load(chain);
  for (size_t used; blocks; blocks -= used, in += 16 * used, out += 16 * used) {
    used = passOf(blocks);
    __m128i c[n], x[n];
    loadLanes(c, in, used);
    EACH x[i] = c[i];
    cryptLanes<false>(key, x);
    EACH x[i] = _mm_xor_si128(x[i], i ? c[i - 1] : before);
    before = load(in + 16 * (used - 1));
    storeLanes(x, out, used);
  }
  store(chain, before);
}

// --- Counter mode and GCM -------------------------------------------------------------------------------------------

// The counter block with its bytes in reverse order, so that the count is its first number.
template <size_t n>
TARGET static inline void keystream(const AesKey& key, __m128i& counter, __m128i (&x)[n], size_t used) {
  EACH x[i] = reverse(_mm_add_epi32(counter, _mm_set_epi32(0, 0, 0, static_cast<int>(i))));
  counter = _mm_add_epi32(counter, _mm_set_epi32(0, 0, 0, static_cast<int>(used)));
  cryptLanes<true>(key, x);
}

TARGET static void ctr32(const AesKey& key, uint8_t* counter, const uint8_t* in, uint8_t* out, size_t blocks) {
  constexpr size_t n = kLanes;
  __m128i count = reverse(load(counter));
  for (size_t used; blocks; blocks -= used, in += 16 * used, out += 16 * used) {
    used = passOf(blocks);
    __m128i data[n], x[n];
    keystream(key, count, x, used);
    loadLanes(data, in, used);
    EACH x[i] = _mm_xor_si128(x[i], data[i]);
    storeLanes(x, out, used);
  }
  store(counter, reverse(count));
}

struct Product {  // 256 bits; the middle part overlaps both halves
  __m128i low = _mm_setzero_si128(), middle = low, high = low;
};

TARGET static inline void addProduct(Product& sum, __m128i a, __m128i b) {
  sum.low = _mm_xor_si128(sum.low, _mm_clmulepi64_si128(a, b, 0x00));
  sum.high = _mm_xor_si128(sum.high, _mm_clmulepi64_si128(a, b, 0x11));
  sum.middle = _mm_xor_si128(sum.middle, _mm_clmulepi64_si128(a, b, 0x01));
  sum.middle = _mm_xor_si128(sum.middle, _mm_clmulepi64_si128(a, b, 0x10));
}

TARGET static inline __m128i reduce(const Product& sum) {
  const __m128i polynomial = _mm_set_epi64x(0, static_cast<int64_t>(0xC200000000000000));
  __m128i low = _mm_xor_si128(sum.low, _mm_slli_si128(sum.middle, 8));
  const __m128i high = _mm_xor_si128(sum.high, _mm_srli_si128(sum.middle, 8));
  low = _mm_xor_si128(_mm_shuffle_epi32(low, 0x4E), _mm_clmulepi64_si128(low, polynomial, 0x00));
  low = _mm_xor_si128(_mm_shuffle_epi32(low, 0x4E), _mm_clmulepi64_si128(low, polynomial, 0x00));
  return _mm_xor_si128(low, high);
}

// hash = (...((hash + x[0]) * H + x[1]) * H ...) * H, as one sum over the powers of H.
template <size_t n>
TARGET static inline __m128i hashLanes(const GhashKey& key, __m128i hash, const __m128i (&x)[n], size_t used) {
  Product sum;
  const auto* power = key.powers[16 - used];
  addProduct(sum, _mm_xor_si128(hash, reverse(x[0])), load(power));
  if (used == n) {
    _Pragma("GCC unroll 8") for (size_t i = 1; i < n; ++i) addProduct(sum, reverse(x[i]), load(power + 16 * i));
  } else {
    _Pragma("GCC unroll 8") for (size_t i = 1; i < n; ++i) {
      if (i < used) addProduct(sum, reverse(x[i]), load(power + 16 * i));
    }
  }
  return reduce(sum);
}

TARGET void ghashShort(const GhashKey& key, uint8_t* hash, const uint8_t* data, size_t blocks) {
  Product sum;
  if (blocks == 2) addProduct(sum, reverse(load(data + 16)), load(key.powers[15]));
  addProduct(sum, reverse(_mm_xor_si128(load(hash), load(data))), load(key.powers[16 - blocks]));
  store(hash, reverse(reduce(sum)));
}

TARGET static void ghash(const GhashKey& key, uint8_t* hash, const uint8_t* data, size_t blocks) {
  if (blocks < 3) return ghashShort(key, hash, data, blocks);
  __m128i h = reverse(load(hash));
  for (size_t used; blocks; blocks -= used, data += 16 * used) {
    used = passOf(blocks);
    __m128i x[kLanes];
    loadLanes(x, data, used);
    h = hashLanes(key, h, x, used);
  }
  store(hash, reverse(h));
}

template <bool encrypting>
TARGET static void gcm(const AesKey& key, const GhashKey& hashKey, uint8_t* hash, uint8_t* counter, const uint8_t* in,
                       uint8_t* out, size_t blocks) {
  constexpr size_t n = kLanes;
  __m128i count = reverse(load(counter)), h = reverse(load(hash));
  for (size_t used; blocks; blocks -= used, in += 16 * used, out += 16 * used) {
    used = passOf(blocks);
    __m128i data[n], x[n];
    keystream(key, count, x, used);
    loadLanes(data, in, used);
    EACH x[i] = _mm_xor_si128(x[i], data[i]);
    storeLanes(x, out, used);
    h = hashLanes(hashKey, h, encrypting ? x : data, used);
  }
  store(counter, reverse(count));
  store(hash, reverse(h));
}

// --- Choice ---------------------------------------------------------------------------------------------------------

static constexpr uint32_t kNeeded = kCpuAes | kCpuPclmul | kCpuSsse3 | kCpuSse41;
static constexpr uint32_t kNeeded512 = kNeeded | kCpuVaes | kCpuVpclmul | kCpuAvx512;
static constexpr AesFast kForm = {ecb<true>, ecb<false>, aesCbcEncrypt, cbcDecrypt, ctr32, gcm<true>, gcm<false>};

const AesFast* aesFast(int rounds) { return cpuHas(kNeeded512) ? aes512(rounds) : cpuHas(kNeeded) ? &kForm : nullptr; }

TARGET static void fillPowers(GhashKey& key) {
  const __m128i h = load(key.powers[15]);
  for (int i = 14; i >= 8; --i) {
    Product p;
    addProduct(p, load(key.powers[i + 1]), h);
    store(key.powers[i], reduce(p));
  }
}

GhashRun ghashFast(GhashKey& key) {
  if (cpuHas(kNeeded512)) return ghash512(key);
  if (!cpuHas(kNeeded)) return nullptr;
  fillPowers(key);
  return ghash;
}

}  // namespace tolvane
