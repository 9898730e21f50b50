// Numbers stand here in digits of 52 bits, eight in a register. A product is formed row by row: each round adds one
// digit's multiple of a, and the multiple of m that clears the lowest digit, and moves everything down by one digit.
//
// The factor of m depends on the lowest digit, which the vector unit would deliver too late. The two lowest digits are
// therefore followed in ordinary registers as well, one round ahead.
#include "crypto/bignum/limbs_ifma.h"

#include <string.h>

#include <type_traits>

#include "core/bytes/simd.h"
#include "crypto/bignum/digits.h"

#define IFMA __attribute__((target("avx512f,avx512dq,avx512vl,avx512ifma,bmi2")))

namespace tolvane::ifma {

using limbs::Scratch;
using Wide = unsigned __int128;
using Vector = __m512i;

static constexpr int kDigitBits = 52;
static constexpr Limb kDigitMask = (Limb(1) << kDigitBits) - 1;

static Limb highLimb(Limb a, Limb b) { return Limb(Wide(a) * b >> 64); }

// K independent numbers side by side, in Z registers each.
template <int K, int Z>
class Engine {
  static constexpr int kStride = 8 * Z + 8;  // the digit after the last one is read too, and is 0
  static constexpr int kWindow = 5, kEntries = 1 << kWindow;
  using LaneMask = std::conditional_t<(Z > 8), Wide, uint64_t>;

  struct Lane {  // what belongs to one job
    alignas(64) Limb modulus[kStride];
    alignas(64) Limb value[kStride];   // the running result
    alignas(64) Limb factor[kStride];  // what it is multiplied by next
    alignas(64) Limb one[kStride];     // as a plain number
    alignas(64) Limb table[kEntries][kStride];
    Limb inverse;  // -1/m mod 2^52, shifted to the top
  };

 public:
  static constexpr size_t kScratchLimbs = sizeof(Lane) / sizeof(Limb) * K;

  Engine(Limb* memory, int digits) : m_lanes(reinterpret_cast<Lane*>(memory)), m_digits(digits) {}

  bool run(const PowerJob* jobs, size_t n, size_t exponentLimbs, bool isPublic) {
    const size_t digits = size_t(m_digits);
    Scratch scratch(n);
    Limb* plain = scratch.data();
    if (!plain) return false;
    for (int k = 0; k < K; ++k) {
      Lane& lane = m_lanes[k];
      const ModulusKind kind = isPublic ? kPublicModulus : kSecretModulus;
      if (!powerOfTwoMod(plain, 2 * digits * kDigitBits, jobs[k].modulus, n, kind)) return false;
      limbs::toDigits<kDigitBits>(lane.factor, digits, plain, n);
      limbs::toDigits<kDigitBits>(lane.modulus, digits, jobs[k].modulus, n);
      limbs::toDigits<kDigitBits>(lane.value, digits, jobs[k].base, n);
      lane.inverse = negativeInverse(jobs[k].modulus[0]) << (64 - kDigitBits);
      lane.one[0] = 1;
    }
    if (isPublic && exponentLimbs == 1 && jobs[0].exponent[0]) {
      shortPower(jobs[0].exponent[0]);
    } else {
      windowPower(jobs, exponentLimbs);
    }
    multiply(&Lane::value, &Lane::value, &Lane::one);
    for (int k = 0; k < K; ++k) {  // m at most, so that one subtraction is enough
      Limb* result = jobs[k].result;
      limbs::fromDigits<kDigitBits>(result, n, m_lanes[k].value, digits);
      const Limb borrow = limbs::sub(plain, result, jobs[k].modulus, n);
      limbs::select(result, limbs::maskIf(borrow), result, plain, n);
    }
    return true;
  }

 private:
  using Number = Limb (Lane::*)[kStride];

  void multiply(Number r, Number a, Number b) {
    Limb *rs[K], *as[K], *bs[K];
    for (int k = 0; k < K; ++k) {
      rs[k] = m_lanes[k].*r;
      as[k] = m_lanes[k].*a;
      bs[k] = m_lanes[k].*b;
    }
    multiply(rs, as, bs);
  }

  // r = a * b / 2^(52 digits) mod m, for a * b < m * 2^(52 digits). The result lies below 2 m.
  IFMA __attribute__((noinline)) void multiply(Limb* const r[K], const Limb* const a[K], const Limb* const b[K]) {
    Vector sum[K][Z], x[K][Z], m[K][Z];
    Limb lowest[K], second[K], carried[K];  // digits 0 and 1 of the sum, and what a * b adds to the next digit 0
    const Vector zero = _mm512_setzero_si512();
#pragma GCC unroll 2
    for (int k = 0; k < K; ++k) {
      const Vector first = _mm512_set1_epi64(int64_t(b[k][0]));
#pragma GCC unroll 16
      for (int z = 0; z < Z; ++z) {
        x[k][z] = _mm512_load_si512(a[k] + 8 * z);
        m[k][z] = _mm512_load_si512(m_lanes[k].modulus + 8 * z);
        sum[k][z] = _mm512_madd52lo_epu64(zero, x[k][z], first);
      }
      lowest[k] = a[k][0] * b[k][0] & kDigitMask;
      second[k] = a[k][1] * b[k][0] & kDigitMask;
      carried[k] = highLimb(a[k][0] << 12, b[k][0]);
    }
    for (int i = 0; i < m_digits; ++i) {
#pragma GCC unroll 2
      for (int k = 0; k < K; ++k) {
        const Limb factor = lowest[k] * m_lanes[k].inverse;  // in the top 52 bits
        const Wide ahead = Wide(a[k][0] << 12) * b[k][i + 1];
        lowest[k] = (lowest[k] >> kDigitBits) + ((lowest[k] & kDigitMask) != 0) +
                    highLimb(factor, m_lanes[k].modulus[0]) + (factor * m_lanes[k].modulus[1] >> 12) + second[k] +
                    carried[k] + (Limb(ahead) >> 12);
        carried[k] = Limb(ahead >> 64);

        const Vector f = _mm512_set1_epi64(int64_t(factor >> 12));
        const Vector now = _mm512_set1_epi64(int64_t(b[k][i])), next = _mm512_set1_epi64(int64_t(b[k][i + 1]));
        Vector upper[Z];
#pragma GCC unroll 16
        for (int z = 0; z < Z; ++z) {
          upper[z] = _mm512_madd52hi_epu64(zero, x[k][z], now);
          upper[z] = _mm512_madd52lo_epu64(upper[z], x[k][z], next);
          upper[z] = _mm512_madd52hi_epu64(upper[z], m[k][z], f);
          sum[k][z] = _mm512_madd52lo_epu64(sum[k][z], m[k][z], f);
        }
#pragma GCC unroll 16
        for (int z = 0; z < Z; ++z) {
          const Vector above = z + 1 < Z ? sum[k][z + 1 < Z ? z + 1 : z] : zero;
          sum[k][z] = _mm512_add_epi64(_mm512_alignr_epi64(above, sum[k][z], 1), upper[z]);
        }
        second[k] = Limb(_mm_extract_epi64(_mm512_castsi512_si128(sum[k][0]), 1));
      }
    }
#pragma GCC unroll 2
    for (int k = 0; k < K; ++k) {
      sum[k][0] = _mm512_mask_set1_epi64(sum[k][0], 1, int64_t(lowest[k]));
      settle(sum[k]);
#pragma GCC unroll 16
      for (int z = 0; z < Z; ++z) _mm512_store_si512(r[k] + 8 * z, sum[k][z]);
    }
  }

  // Brings all digits below 2^52. After the first step a digit is too large by one carry at most; where that goes on
  // through digits of all ones is found by one addition of the masks.
  IFMA __attribute__((always_inline)) static void settle(Vector* sum) {
    const Vector mask = _mm512_set1_epi64(int64_t(kDigitMask)), zero = _mm512_setzero_si512();
    Vector below = zero;
    LaneMask full = 0, over = 0;
#pragma GCC unroll 16
    for (int z = 0; z < Z; ++z) {
      const Vector carry = _mm512_srli_epi64(sum[z], kDigitBits);
      sum[z] = _mm512_add_epi64(_mm512_and_si512(sum[z], mask), _mm512_alignr_epi64(carry, below, 7));
      below = carry;
      over |= LaneMask(_mm512_cmpgt_epu64_mask(sum[z], mask)) << (8 * z);
      full |= LaneMask(_mm512_cmpeq_epu64_mask(sum[z], mask)) << (8 * z);
    }
    const LaneMask gets = ((over << 1) + full) ^ full;
    const Vector one = _mm512_set1_epi64(1);
#pragma GCC unroll 16
    for (int z = 0; z < Z; ++z) {
      sum[z] = _mm512_mask_add_epi64(sum[z], __mmask8(gets >> (8 * z)), sum[z], one);
      sum[z] = _mm512_and_si512(sum[z], mask);
    }
  }

  void shortPower(Limb exponent) {  // its bits decide what is done
    multiply(&Lane::value, &Lane::value, &Lane::factor);
    for (int k = 0; k < K; ++k) memcpy(m_lanes[k].factor, m_lanes[k].value, sizeof m_lanes[k].value);
    for (int bit = 62 - __builtin_clzll(exponent); bit >= 0; --bit) {
      multiply(&Lane::value, &Lane::value, &Lane::value);
      if (exponent >> bit & 1) multiply(&Lane::value, &Lane::value, &Lane::factor);
    }
  }

  void windowPower(const PowerJob* jobs, size_t exponentLimbs) {
    Limb *entries[kEntries][K], *squares[K], *ones[K], *bases[K];
    for (int k = 0; k < K; ++k) {
      for (int i = 0; i < kEntries; ++i) entries[i][k] = m_lanes[k].table[i];
      squares[k] = m_lanes[k].factor;
      ones[k] = m_lanes[k].one;
      bases[k] = m_lanes[k].value;
    }
    multiply(entries[0], squares, ones);
    multiply(entries[1], squares, bases);
    for (int i = 2; i < kEntries; ++i) multiply(entries[i], entries[i - 1], entries[1]);

    size_t position = (64 * exponentLimbs - 1) / kWindow * kWindow;
    for (int k = 0; k < K; ++k) selectEntry(k, m_lanes[k].value, jobs[k].exponent, exponentLimbs, position);
    while (position) {
      position -= kWindow;
      for (int i = 0; i < kWindow; ++i) multiply(&Lane::value, &Lane::value, &Lane::value);
      for (int k = 0; k < K; ++k) selectEntry(k, m_lanes[k].factor, jobs[k].exponent, exponentLimbs, position);
      multiply(&Lane::value, &Lane::value, &Lane::factor);
    }
  }

  // Reads the whole table, so that the memory touched tells nothing.
  IFMA void selectEntry(int k, Limb* r, const Limb* exponent, size_t exponentLimbs, size_t position) {
    const Vector wanted = _mm512_set1_epi64(int64_t(limbs::bitsAt(exponent, exponentLimbs, position, kWindow)));
    Vector found[Z] = {};
    for (int i = 0; i < kEntries; ++i) {
      const __mmask8 mask = _mm512_cmpeq_epu64_mask(wanted, _mm512_set1_epi64(i));
#pragma GCC unroll 16
      for (int z = 0; z < Z; ++z) {
        Vector entry = _mm512_load_si512(m_lanes[k].table[i] + 8 * z);
        __asm__("" : "+v"(entry));  // or the compiler masks the load itself, which need not touch what it leaves out
        found[z] = _mm512_mask_mov_epi64(found[z], mask, entry);
      }
    }
#pragma GCC unroll 16
    for (int z = 0; z < Z; ++z) _mm512_store_si512(r + 8 * z, found[z]);
  }

  Lane* m_lanes;
  int m_digits;
};

template <int K, int Z>
static bool runEngine(const PowerJob* jobs, size_t n, size_t exponentLimbs, bool isPublic, int digits) {
  Scratch memory(Engine<K, Z>::kScratchLimbs);
  return memory.data() && Engine<K, Z>(memory.data(), digits).run(jobs, n, exponentLimbs, isPublic);
}

template <int K>
static bool runJobs(const PowerJob* jobs, size_t n, size_t exponentLimbs, bool isPublic) {
  const int digits = int((64 * n + 2 + kDigitBits - 1) / kDigitBits);  // two bits are left, so that sums stay below R
  if (digits <= 16) return runEngine<K, 2>(jobs, n, exponentLimbs, isPublic, digits);
  if (digits <= 24) return runEngine<K, 3>(jobs, n, exponentLimbs, isPublic, digits);
  if (digits <= 32) return runEngine<K, 4>(jobs, n, exponentLimbs, isPublic, digits);
  if (digits <= 40) return runEngine<K, 5>(jobs, n, exponentLimbs, isPublic, digits);
  if (digits <= 64) return runEngine<K, 8>(jobs, n, exponentLimbs, isPublic, digits);
  return runEngine<K, 10>(jobs, n, exponentLimbs, isPublic, digits);
}

bool powers(const PowerJob* jobs, size_t count, size_t n, size_t exponentLimbs, bool isPublic) {
  return count == 2 ? runJobs<2>(jobs, n, exponentLimbs, isPublic) : runJobs<1>(jobs, n, exponentLimbs, isPublic);
}

}  // namespace tolvane::ifma
