// Numbers modulo an odd constant, eight side by side: one in each lane of AVX-512's vectors, in digits of 52 bits, as
// the multiply-add instructions want them. Multiples of a base point are sums that can be formed eight at a time so.
// Constant time; any thread, after hasLanes() said yes.
#pragma once
#include <vector>

#include "core/bytes/cpu.h"
#include "core/bytes/simd.h"
#include "crypto/curves/residue.h"
#include "crypto/curves/scalar_digits.h"

#define TOLVANE_LANES __attribute__((target("avx512f,avx512dq,avx512vl,avx512ifma,bmi2")))

namespace tolvane {

inline constexpr int kLanes = 8;
inline bool hasLanes() { return cpuHas(kCpuAvx512 | kCpuAvx512Ifma | kCpuBmi2); }

// Inside, x stands as x * R with R = 2^(52 L). Products lie below 2 p, as long as their factors lie below 4 p.
template <const auto& kModulus>
class ResidueLanes {
 public:
  static constexpr int N = kModulus.kLimbs;
  using Number = FixedNumber<N>;

  ResidueLanes() = default;
  TOLVANE_LANES static ResidueLanes all(const Number& belowP) {
    Number numbers[kLanes];
    std::fill_n(numbers, kLanes, belowP);
    return from(numbers);
  }
  TOLVANE_LANES static ResidueLanes from(const Number (&belowP)[kLanes]) {
    static constexpr Digits r2 = digitsOf(kModulus.timesPowerOfTwo(Number{{1}}, 2 * L * kDigitBits));
    alignas(64) Limb digits[L][kLanes];
    for (int lane = 0; lane < kLanes; ++lane) {
      const Digits number = digitsOf(belowP[lane]);
      for (int i = 0; i < L; ++i) digits[i][lane] = number.digit[i];
    }
    ResidueLanes plain;
    for (int i = 0; i < L; ++i) plain.m_digit[i] = _mm512_load_si512(digits[i]);
    return plain * all(r2);
  }
  [[gnu::always_inline]] TOLVANE_LANES static ResidueLanes zero() { return all(Digits{}); }
  TOLVANE_LANES static ResidueLanes one() {
    static constexpr Digits r = digitsOf(kModulus.timesPowerOfTwo(Number{{1}}, L * kDigitBits));
    return all(r);
  }
  // The numbers of the first lanes, not above p.
  template <int kCount>
  TOLVANE_LANES void store(Number (&numbers)[kCount]) const {
    const ResidueLanes plain = *this * all(Digits{{1}});
    alignas(64) Limb digits[L][kLanes], number[L];
    for (int i = 0; i < L; ++i) _mm512_store_si512(digits[i], plain.m_digit[i]);
    for (int lane = 0; lane < kCount; ++lane) {
      for (int i = 0; i < L; ++i) number[i] = digits[i][lane];
      limbs::fromDigits<kDigitBits>(numbers[lane].limb, N, number, L);
    }
  }
  // Lane i gets what lane i + distance had.
  [[gnu::always_inline]] TOLVANE_LANES ResidueLanes moved(int distance) const {
    const Vector from = _mm512_add_epi64(_mm512_set_epi64(7, 6, 5, 4, 3, 2, 1, 0), _mm512_set1_epi64(distance));
    ResidueLanes result;
#pragma GCC unroll 16
    for (int i = 0; i < L; ++i) result.m_digit[i] = _mm512_permutexvar_epi64(from, m_digit[i]);
    return result;
  }

  // Sums and differences can have any digits. Before they are multiplied or stored, one of the functions below has to
  // bring them into form.
  [[gnu::always_inline]] TOLVANE_LANES ResidueLanes operator+(const ResidueLanes& other) const {
    ResidueLanes sum;
#pragma GCC unroll 16
    for (int i = 0; i < L; ++i) sum.m_digit[i] = _mm512_add_epi64(m_digit[i], other.m_digit[i]);
    return sum;
  }
  [[gnu::always_inline]] TOLVANE_LANES ResidueLanes operator-(const ResidueLanes& other) const {
    ResidueLanes difference;
#pragma GCC unroll 16
    for (int i = 0; i < L; ++i) difference.m_digit[i] = _mm512_sub_epi64(m_digit[i], other.m_digit[i]);
    return difference;
  }
  [[gnu::always_inline]] TOLVANE_LANES ResidueLanes carried() const {
    ResidueLanes result = *this;
    result.carry();
    return result;
  }
  // From -2 p ... 2 p to 0 ... 4 p.
  [[gnu::always_inline]] TOLVANE_LANES ResidueLanes lifted() const { return (*this + all(k2P)).carried(); }
  // From -6 p ... 2 p to 0 ... 2 p: what is above the modulus' highest bit comes back as a multiple of 2^bits - p.
  [[gnu::always_inline]] TOLVANE_LANES ResidueLanes reduced() const {
    static constexpr int kTopBits = kModulus.bits - (L - 1) * kDigitBits;
    ResidueLanes result = *this + all(k6P);
    result.carry();
    const Vector excess = _mm512_srli_epi64(result.m_digit[L - 1], kTopBits);
    result.m_digit[L - 1] = _mm512_and_si512(result.m_digit[L - 1], _mm512_set1_epi64((Digit(1) << kTopBits) - 1));
#pragma GCC unroll 16
    for (int i = 0; i < L; ++i) {
      if (kFold.digit[i] == 0) continue;
      const Vector fold = _mm512_set1_epi64(Digit(kFold.digit[i]));
      result.m_digit[i] = _mm512_madd52lo_epu64(result.m_digit[i], excess, fold);
      if (i < L - 1) result.m_digit[i + 1] = _mm512_madd52hi_epu64(result.m_digit[i + 1], excess, fold);
    }
    result.carry();
    return result;
  }

  // Montgomery's product, row by row.
  [[gnu::noinline]] TOLVANE_LANES ResidueLanes operator*(const ResidueLanes& other) const {
    const Vector none = _mm512_setzero_si512(), mask = _mm512_set1_epi64(kDigitMask);
    const Vector inverse = _mm512_set1_epi64(Digit(kModulus.negativeInverse) & kDigitMask);
    ResidueLanes sum = zero();
#pragma GCC unroll 16
    for (int row = 0; row < L; ++row) {
      const Vector b = other.m_digit[row];
#pragma GCC unroll 16
      for (int i = 0; i < L; ++i) sum.m_digit[i] = _mm512_madd52lo_epu64(sum.m_digit[i], m_digit[i], b);
      const Vector factor = _mm512_madd52lo_epu64(none, sum.m_digit[0], inverse);
      // The lowest digit becomes 0, and carries 1 more unless it was 0 before.
      const Vector carry = _mm512_srli_epi64(_mm512_add_epi64(sum.m_digit[0], mask), kDigitBits);
#pragma GCC unroll 16
      for (int i = 0; i < L; ++i) {
        Vector next = i == 0 ? carry : none;
        if (i < L - 1) {
          next = i == 0 ? _mm512_add_epi64(carry, sum.m_digit[1]) : sum.m_digit[i + 1];
          if (kP.digit[i + 1] != 0)
            next = _mm512_madd52lo_epu64(next, factor, _mm512_set1_epi64(Digit(kP.digit[i + 1])));
        }
        next = _mm512_madd52hi_epu64(next, m_digit[i], b);
        if (kP.digit[i] != 0) next = _mm512_madd52hi_epu64(next, factor, _mm512_set1_epi64(Digit(kP.digit[i])));
        sum.m_digit[i] = next;
      }
    }
    sum.carry();
    return sum;
  }

  [[gnu::always_inline]] TOLVANE_LANES void replaceIf(__mmask8 lanes, const ResidueLanes& other) {
#pragma GCC unroll 16
    for (int i = 0; i < L; ++i) m_digit[i] = _mm512_mask_mov_epi64(m_digit[i], lanes, other.m_digit[i]);
  }
  [[gnu::always_inline]] TOLVANE_LANES void negateIf(__mmask8 lanes) { replaceIf(lanes, (zero() - *this).lifted()); }

 private:
  using Vector = __m512i;
  using Digit = long long;
  static constexpr int kDigitBits = 52;
  static constexpr Digit kDigitMask = (Digit(1) << kDigitBits) - 1;
  static constexpr int L = (kModulus.bits + 4 + kDigitBits - 1) / kDigitBits;  // R is at least 16 p

  struct Digits {
    Limb digit[L];
  };
  static constexpr Digits digitsOf(const Number& number, unsigned factor = 1) {
    Digits digits{};
    unsigned __int128 pending = 0;
    for (int i = 0, limb = 0, bits = 0; i < L; ++i, bits -= kDigitBits) {
      if (bits < kDigitBits && limb < N) {
        pending += (unsigned __int128)number[limb++] * factor << bits;
        bits += 64;
      }
      digits.digit[i] = Limb(pending) & Limb(kDigitMask);
      pending >>= kDigitBits;
    }
    return digits;
  }
  static constexpr Number fold() {  // 2^bits - p
    Number result = kModulus.value;
    for (int i = 0; i < N; ++i) result[i] = ~result[i];
    for (int i = 0; ++result[i] == 0;) ++i;
    if (kModulus.bits % 64) result[N - 1] &= (Limb(1) << kModulus.bits % 64) - 1;
    return result;
  }
  static constexpr Digits kP = digitsOf(kModulus.value), k2P = digitsOf(kModulus.value, 2),
                          k6P = digitsOf(kModulus.value, 6), kFold = digitsOf(fold());

  [[gnu::always_inline]] TOLVANE_LANES static ResidueLanes all(const Digits& digits) {
    ResidueLanes result;
#pragma GCC unroll 16
    for (int i = 0; i < L; ++i) result.m_digit[i] = _mm512_set1_epi64(Digit(digits.digit[i]));
    return result;
  }
  [[gnu::always_inline]] TOLVANE_LANES void carry() {
#pragma GCC unroll 16
    for (int i = 0; i < L - 1; ++i) {
      m_digit[i + 1] = _mm512_add_epi64(m_digit[i + 1], _mm512_srai_epi64(m_digit[i], kDigitBits));
      m_digit[i] = _mm512_and_si512(m_digit[i], _mm512_set1_epi64(kDigitMask));
    }
  }

  Vector m_digit[L];
};

// The multiples of a base point as baseTable has them, but eight windows side by side. With so cheap additions shorter
// windows are better.
inline constexpr int kLaneWindowBits = 5;
template <class Field, int kCoordinates>
class LaneTable {
 public:
  struct Entry {
    Field coordinate[kCoordinates];
  };

  // coordinateOf(entry, number) gives the parts of an entry.
  template <class Multiple, class CoordinateOf>
  TOLVANE_LANES LaneTable(const std::vector<Multiple>& multiples, CoordinateOf coordinateOf)
      : m_windows(int(multiples.size()) / kCount), m_entries(new Entry[size_t(rounds()) * kCount]) {
    for (int i = 0; i < rounds() * kCount; ++i) {
      for (int c = 0; c < kCoordinates; ++c) {
        typename Field::Number numbers[kLanes];
        for (int lane = 0; lane < kLanes; ++lane) {
          const int window = i / kCount * kLanes + lane;
          numbers[lane] = coordinateOf(multiples[size_t((window < m_windows ? window : 0) * kCount + i % kCount)], c);
        }
        m_entries[i].coordinate[c] = Field::from(numbers);
      }
    }
  }

  int rounds() const { return (m_windows + kLanes - 1) / kLanes; }
  // The lanes that have a window in this round.
  __mmask8 lanesOf(int round) const {
    return round < rounds() - 1 ? 0xFF : __mmask8(0xFF >> (rounds() * kLanes - m_windows));
  }

  // The multiple for each lane's digit, and the lanes in which it has to be negated. Reads all multiples.
  TOLVANE_LANES __mmask8 pick(int round, const typename Field::Number& oddK, Entry& picked) const {
    Wiped<FixedNumber<kLanes>> index;
    unsigned negative = 0;
    for (int lane = 0; lane < kLanes && round * kLanes + lane < m_windows; ++lane) {
      const OddDigit digit = digitAt<kLaneWindowBits>(oddK, round * kLanes + lane, m_windows);
      index[lane] = digit.index;
      negative |= unsigned(digit.negative & 1) << lane;
    }
    const Entry* entries = m_entries + round * kCount;
    const __m512i wanted = _mm512_loadu_si512(index.limb);
    picked = entries[0];
    for (int i = 1; i < kCount; ++i) {
      const __mmask8 lanes = _mm512_cmpeq_epi64_mask(wanted, _mm512_set1_epi64(i));
#pragma GCC unroll 3
      for (int c = 0; c < kCoordinates; ++c) picked.coordinate[c].replaceIf(lanes, entries[i].coordinate[c]);
    }
    return __mmask8(negative);
  }

 private:
  static constexpr int kCount = kMultiples<kLaneWindowBits>;
  const int m_windows;
  Entry* const m_entries;  // kept for good
};

}  // namespace tolvane
