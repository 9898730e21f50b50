// The operations of aes_x86.h with four blocks in a register.
//
// Each operation is a kernel with a function pass<n>, which takes up to 4n blocks through n registers at a time. The
// kernel keeps the round keys and whatever moves on from pass to pass in registers.
#include <string.h>

#include "core/bytes/simd.h"
#include "crypto/cipher/aes_core.h"
#include "crypto/cipher/aes_x86.h"
#include "crypto/cipher/ghash.h"

// The instruction sets are switched on per function, so the rest of the program can be built
// without them. An intrinsic only inlines into a function whose target includes it.
#define TARGET __attribute__((target("aes,pclmul,avx2,vaes,vpclmulqdq,avx512f,avx512vl,avx512bw,avx512dq")))
#define INLINE TARGET __attribute__((always_inline)) inline
// Takes n from the template around it. As n is at most 4, the loop unrolls completely.
#define EACH _Pragma("GCC unroll 4") for (size_t i = 0; i < n; ++i)

namespace tolvane {

template <size_t n>
struct Lanes {
  __m512i v[n];
};

// Which 64-bit parts of register i belong to the first `used` blocks.
static inline __mmask8 partsOf(size_t used, size_t i) {
  // Two mask bits stand for one block. With used = 6, register 0 gets 0xFF, register 1 gets (1 <<
  // 4) - 1 = 0x0F for its two blocks, and registers 2 and 3 get 0.
  return used >= 4 * i + 4 ? 0xFF : used <= 4 * i ? 0 : static_cast<__mmask8>((1 << 2 * (used - 4 * i)) - 1);
}

// Reads exactly 16 * used bytes: a masked load can't fault on parts whose bit is 0, and it fills
// them with zeros.
template <size_t n>
INLINE Lanes<n> load(const uint8_t* in, size_t used) {
  Lanes<n> x;
  if (used == 4 * n) {
    EACH x.v[i] = _mm512_loadu_si512(in + 64 * i);
  } else {
    EACH x.v[i] = _mm512_maskz_loadu_epi64(partsOf(used, i), in + 64 * i);
  }
  return x;
}

// Parts whose mask bit is 0 are not written, so memory behind the last used block keeps its
// content.
template <size_t n>
INLINE void store(uint8_t* out, const Lanes<n>& x, size_t used) {
  if (used == 4 * n) {
    EACH _mm512_storeu_si512(out + 64 * i, x.v[i]);
  } else {
    EACH _mm512_mask_storeu_epi64(out + 64 * i, partsOf(used, i), x.v[i]);
  }
}

INLINE __m512i inEach(const void* block) {
  return _mm512_broadcast_i32x4(_mm_loadu_si128(static_cast<const __m128i*>(block)));
}
// Turns round the 16 bytes inside each block; the blocks themselves keep their places.
INLINE __m512i reverse(__m512i x) {
  return _mm512_shuffle_epi8(
      x, _mm512_broadcast_i32x4(_mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15)));
}

// Only the final pass can be partial, and kernels that carry state from pass to pass rely on that.
// 37 blocks make two passes of 16 and a pass<4> with used = 5. A rest of 1 to 4 fits one register.
template <class Kernel>
INLINE void drive(Kernel& kernel, const uint8_t* in, uint8_t* out, size_t blocks) {
  for (; blocks >= 16; blocks -= 16, in += 256, out += 256) kernel.template pass<4>(in, out, 16);
  if (blocks > 4) {
    kernel.template pass<4>(in, out, blocks);
  } else if (blocks) {
    kernel.template pass<1>(in, out, blocks);
  }
}

template <int rounds>
struct Keys {
  __m512i k[rounds + 1];
  INLINE explicit Keys(const uint8_t (&from)[15][16]) {
    _Pragma("GCC unroll 15") for (int i = 0; i <= rounds; ++i) k[i] = inEach(from[i]);
  }
  template <size_t n>
  INLINE void encrypt(Lanes<n>& x) const {
    EACH x.v[i] = _mm512_xor_si512(x.v[i], k[0]);
    _Pragma("GCC unroll 15") for (int r = 1; r < rounds; ++r) EACH x.v[i] = _mm512_aesenc_epi128(x.v[i], k[r]);
    EACH x.v[i] = _mm512_aesenclast_epi128(x.v[i], k[rounds]);
  }
  // aesdec undoes the column mixing before it adds the key, so k must come from key.dec, where the
  // order is reversed and the middle keys are converted to match.
  template <size_t n>
  INLINE void decrypt(Lanes<n>& x) const {
    EACH x.v[i] = _mm512_xor_si512(x.v[i], k[0]);
    _Pragma("GCC unroll 15") for (int r = 1; r < rounds; ++r) EACH x.v[i] = _mm512_aesdec_epi128(x.v[i], k[r]);
    EACH x.v[i] = _mm512_aesdeclast_epi128(x.v[i], k[rounds]);
  }
};

// --- Blocks and chains ----------------------------------------------------------------------------------------------

template <int rounds, bool encrypting>
struct Plain {
  Keys<rounds> keys;
  template <size_t n>
  INLINE void pass(const uint8_t* in, uint8_t* out, size_t used) {
    Lanes<n> x = load<n>(in, used);
    encrypting ? keys.encrypt(x) : keys.decrypt(x);
    store(out, x, used);
  }
};

template <int rounds>
TARGET static void encrypt(const AesKey& key, const uint8_t* in, uint8_t* out, size_t blocks) {
  if (blocks == 1) return aesEncryptOne(key, in, out);
  Plain<rounds, true> kernel{Keys<rounds>(key.enc)};
  drive(kernel, in, out, blocks);
}

template <int rounds>
TARGET static void decrypt(const AesKey& key, const uint8_t* in, uint8_t* out, size_t blocks) {
  Plain<rounds, false> kernel{Keys<rounds>(key.dec)};
  drive(kernel, in, out, blocks);
}

template <int rounds>
struct CbcDecryption {
  Keys<rounds> keys;
  uint8_t* chain;
  __m512i before;  // its last block counts
  template <size_t n>
  INLINE void pass(const uint8_t* in, uint8_t* out, size_t used) {
    const Lanes<n> c = load<n>(in, used);
    // Must come before the store, which would overwrite this block if `out` were the same memory
    // as `in`. The value from the last pass is the one that remains.
    memcpy(chain, in + 16 * (used - 1), 16);
    Lanes<n> x = c;
    keys.decrypt(x);
    // Takes the last block of the register before and the first three of this one. For c4 to c7
    // that gives c3 to c6, the blocks that CBC adds after decryption.
    EACH x.v[i] = _mm512_xor_si512(x.v[i], _mm512_alignr_epi64(c.v[i], i ? c.v[i - 1] : before, 6));
    // Useful only after a full pass, where the highest lane is filled; no pass follows a partial
    // one.
    before = c.v[n - 1];
    store(out, x, used);
  }
};

template <int rounds>
TARGET static void cbcDecrypt(const AesKey& key, uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) {
  CbcDecryption<rounds> kernel{Keys<rounds>(key.dec), chain, inEach(chain)};
  drive(kernel, in, out, blocks);
}

// --- Counter mode ---------------------------------------------------------------------------------------------------

// Counter blocks with their bytes in reverse order, so that the count is the first number of each.
struct Counter {
  __m512i next;
  // Reversing makes the big-endian count the lowest 32-bit number of its lane, and the lanes start
  // at +0, +1, +2 and +3. Separate 32-bit additions let it wrap from 0xFFFFFFFF to 0 without a
  // carry into the other twelve bytes.
  INLINE explicit Counter(const uint8_t* counter)
      : next(_mm512_add_epi32(reverse(inEach(counter)),
                              _mm512_set_epi32(0, 0, 0, 3, 0, 0, 0, 2, 0, 0, 0, 1, 0, 0, 0, 0))) {}
  // The mask 0x1111 picks numbers 0, 4, 8 and 12, the count in each lane.
  INLINE static __m512i eachPlus(size_t count) { return _mm512_maskz_set1_epi32(0x1111, static_cast<int>(count)); }
  template <size_t n>
  INLINE Lanes<n> take(size_t used) {
    Lanes<n> x;
    EACH x.v[i] = reverse(_mm512_add_epi32(next, eachPlus(4 * i)));
    // Moves on by the blocks used, not by 4 * n, so the lowest lane is the first unused counter,
    // which save writes back.
    next = _mm512_add_epi32(next, eachPlus(used));
    return x;
  }
  INLINE void save(uint8_t* counter) const {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(counter), _mm512_castsi512_si128(reverse(next)));
  }
};

template <int rounds>
struct CounterMode {
  Keys<rounds> keys;
  Counter counter;
  template <size_t n>
  INLINE void pass(const uint8_t* in, uint8_t* out, size_t used) {
    Lanes<n> x = counter.take<n>(used);
    const Lanes<n> data = load<n>(in, used);
    keys.encrypt(x);
    EACH x.v[i] = _mm512_xor_si512(x.v[i], data.v[i]);
    store(out, x, used);
  }
};

template <int rounds>
TARGET static void ctr32(const AesKey& key, uint8_t* counter, const uint8_t* in, uint8_t* out, size_t blocks) {
  CounterMode<rounds> kernel{Keys<rounds>(key.enc), Counter(counter)};
  drive(kernel, in, out, blocks);
  kernel.counter.save(counter);
}

// --- GCM ------------------------------------------------------------------------------------------------------------

struct Products {  // in each lane 256 bits; the middle part overlaps both halves
  __m512i low, middle1, middle2, high;
  // In the constant, the last digit picks the half of a and the first digit that of b: 0x01 is the
  // high half of a times the low half of b.
  INLINE static Products of(__m512i a, __m512i b) {
    return {_mm512_clmulepi64_epi128(a, b, 0x00), _mm512_clmulepi64_epi128(a, b, 0x01),
            _mm512_clmulepi64_epi128(a, b, 0x10), _mm512_clmulepi64_epi128(a, b, 0x11)};
  }
  // Addition is XOR, so any number of products can be summed before a single reduction.
  INLINE void add(const Products& p) {
    low = _mm512_xor_si512(low, p.low);
    high = _mm512_xor_si512(high, p.high);
    middle1 = _mm512_xor_si512(middle1, p.middle1);
    middle2 = _mm512_xor_si512(middle2, p.middle2);
  }
  // The middle is split between low and high. Each of the two folds multiplies the lower half of x
  // by the constant and adds x with its halves swapped; after both, the lower 128 bits have been
  // folded into the upper ones. 0x96 is the XOR of three inputs.
  INLINE __m512i reduced() const {
    const __m512i polynomial = _mm512_set1_epi64(static_cast<int64_t>(0xC200000000000000));
    const __m512i middle = _mm512_xor_si512(middle1, middle2);
    __m512i x = _mm512_xor_si512(low, _mm512_bslli_epi128(middle, 8));
    x = _mm512_xor_si512(_mm512_shuffle_epi32(x, _MM_PERM_BADC), _mm512_clmulepi64_epi128(x, polynomial, 0x00));
    x = _mm512_ternarylogic_epi64(_mm512_shuffle_epi32(x, _MM_PERM_BADC), _mm512_clmulepi64_epi128(x, polynomial, 0x00),
                                  high, 0x96);
    return _mm512_xor_si512(x, _mm512_bsrli_epi128(middle, 8));
  }
};

struct Hash {
  const GhashKey& key;
  __m128i value;
  INLINE Hash(const GhashKey& hashKey, const uint8_t* hash)
      : key(hashKey), value(_mm512_castsi512_si128(reverse(inEach(hash)))) {}
  // value = (...((value + x[0]) * H + x[1]) * H ...) * H, as one sum over the powers of H, reduced once.
  template <size_t n>
  INLINE void add(const Lanes<n>& data, size_t used) {
    // The powers fall towards H at index 15, so the last used block meets H itself. With used = 5
    // the load starts at powers[11], which is H^5.
    const Lanes<n> powers = load<n>(key.powers[16 - used], used);  // 0 for what lies behind the last block
    // The first part waits for the hash so far and comes last.
    Products p{};
    _Pragma("GCC unroll 3") for (size_t i = 1; i < n; ++i) p.add(Products::of(reverse(data.v[i]), powers.v[i]));
    // The hash so far belongs to the first block alone; the zero extension leaves the other three
    // lanes unchanged.
    p.add(Products::of(_mm512_xor_si512(reverse(data.v[0]), _mm512_zextsi128_si512(value)), powers.v[0]));
    const __m512i x = p.reduced();
    // Each lane holds its own share of the sum. Adding upper to lower halves twice brings four
    // lanes down to one.
    const __m256i half = _mm256_xor_si256(_mm512_castsi512_si256(x), _mm512_extracti64x4_epi64(x, 1));
    value = _mm_xor_si128(_mm256_castsi256_si128(half), _mm256_extracti128_si256(half, 1));
  }
  INLINE void save(uint8_t* hash) const {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(hash), _mm512_castsi512_si128(reverse(_mm512_castsi128_si512(value))));
  }
  template <size_t n>
  INLINE void pass(const uint8_t* in, uint8_t*, size_t used) {
    add(load<n>(in, used), used);
  }
};

TARGET static void ghash(const GhashKey& key, uint8_t* hash, const uint8_t* data, size_t blocks) {
  if (blocks < 3) return ghashShort(key, hash, data, blocks);
  Hash kernel(key, hash);
  drive(kernel, data, nullptr, blocks);
  kernel.save(hash);
}

template <int rounds, bool encrypting>
struct Gcm {
  Keys<rounds> keys;
  Counter counter;
  Hash hash;
  Lanes<4> last = {};  // cipher text of the last full pass: it is hashed while the next blocks are encrypted
  bool hasLast = false;

  INLINE void flush() {
    // The hash depends on the order of blocks, so this has to run before newer ones are added.
    if (hasLast) hash.add(last, 16);
    hasLast = false;
  }
  template <size_t n>
  INLINE void pass(const uint8_t* in, uint8_t* out, size_t used) {
    Lanes<n> x = counter.take<n>(used);
    const Lanes<n> data = load<n>(in, used);
    keys.encrypt(x);
    flush();
    EACH x.v[i] = _mm512_xor_si512(x.v[i], data.v[i]);
    store(out, x, used);
    // `data` was loaded before the store, so this is the cipher text even if `out` has just
    // overwritten `in`.
    if (!encrypting) return hash.add(data, used);
    // `last` has four registers, so the assignment would not compile for n = 1.
    if constexpr (n == 4) {
      if (used == 16) {
        last = x;
        hasLast = true;
        return;
      }
    }
    // Behind the last block x still holds key stream, but add multiplies that by powers that are
    // 0.
    hash.add(x, used);
  }
};

template <int rounds, bool encrypting>
TARGET static void gcm(const AesKey& key, const GhashKey& hashKey, uint8_t* hash, uint8_t* counter, const uint8_t* in,
                       uint8_t* out, size_t blocks) {
  Gcm<rounds, encrypting> kernel{Keys<rounds>(key.enc), Counter(counter), Hash(hashKey, hash)};
  drive(kernel, in, out, blocks);
  // After 32 blocks, the second pass has hashed only the first sixteen; the other sixteen are
  // added here, before the hash is saved.
  kernel.flush();
  kernel.counter.save(counter);
  kernel.hash.save(hash);
}

INLINE __m512i multiply(__m512i a, __m512i b) { return Products::of(a, b).reduced(); }

TARGET GhashRun ghash512(GhashKey& key) {
  // From the lowest lane up, odd is H^2, H, H^2, H, since the bits set in 0xCC take h.
  const __m512i h = inEach(key.powers[15]), h2 = multiply(h, h), odd = _mm512_mask_blend_epi64(0xCC, h2, h);
  // The product is H^4, H^3, H^4, H^3, and 0xF0 takes the upper two lanes from odd: H^4, H^3, H^2,
  // H.
  const __m512i h4321 = _mm512_mask_blend_epi64(0xF0, multiply(odd, h2), odd);
  // h4 repeats the lowest lane of h4321. Multiplying by it raises each exponent by 4, to H^8 down
  // to H^5.
  const __m512i h4 = _mm512_shuffle_i64x2(h4321, h4321, 0), h8765 = multiply(h4321, h4),
                h8 = _mm512_shuffle_i64x2(h8765, h8765, 0);
  _mm512_storeu_si512(key.powers[12], h4321);
  _mm512_storeu_si512(key.powers[8], h8765);
  // Exponents 12 to 9 go here and 16 to 13 below, so powers[i] is H^(16 - i), the order that
  // Hash::add expects.
  _mm512_storeu_si512(key.powers[4], multiply(h4321, h8));
  _mm512_storeu_si512(key.powers[0], multiply(h8765, h8));
  return ghash;
}

// --- Choice ---------------------------------------------------------------------------------------------------------

template <int rounds>
static constexpr AesFast kForm = {encrypt<rounds>, decrypt<rounds>,   aesCbcEncrypt,     cbcDecrypt<rounds>,
                                  ctr32<rounds>,   gcm<rounds, true>, gcm<rounds, false>};

const AesFast* aes512(int rounds) { return rounds == 10 ? &kForm<10> : rounds == 12 ? &kForm<12> : &kForm<14>; }

}  // namespace tolvane
