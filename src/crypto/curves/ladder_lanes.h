// The Montgomery ladder of X25519 with AVX-512: its products don't wait for each other, so up to five are formed at
// once in the lanes of a vector. Constant time; any thread, after hasLanes() said yes.
#pragma once
#include "crypto/curves/field25519.h"
#include "crypto/curves/residue_lanes.h"

namespace tolvane {

// Numbers modulo 2^255 - 19 in five digits of 51 bits. A digit may be a little larger, but factors need digits below
// 2^52, which the multiply-add instructions don't look beyond.
class LadderLanes {
 public:
  using Vector = __m512i;
  using Number = FixedNumber<4>;

  // x and z of k times the point with the coordinate u. The lowest bit of k is 0.
  [[gnu::noinline]] TOLVANE_LANES static void run(const Number& k, const Number& u, int bits, Number& x, Number& z) {
    constexpr uint32_t kA24 = 121666;
    const LadderLanes factors = from({{0}}, {{kA24}}, {{0}}, u);
    LadderLanes points = from({{1}}, {{0}}, u, {{1}});  // x2, z2, x3, z3
    Limb lastBit = 0;
    for (int i = bits; i-- > 0;) {
      const Limb bit = bitsAt(k, i, 1), swap = bit ^ lastBit;
      lastBit = bit;
      // a = x2 + z2, b = x2 - z2, c = x3 + z3, d = x3 - z3
      const LadderLanes sums =
          combined(points.permuted(order(0, 0, 2, 2)), points.permuted(order(1, 1, 3, 3)), 0b1010, 0);
      // a^2, b^2 (or, after a swap, c^2 and d^2), d a, c b
      const Vector twoFurther = _mm512_set_epi64(0, 0, 0, 0, 0, 0, 2, 2);
      const Vector first = _mm512_and_si512(twoFurther, _mm512_set1_epi64(-int64_t(swap)));
      const LadderLanes products = sums.permuted(_mm512_add_epi64(order(0, 1, 3, 2), first)) *
                                   sums.permuted(_mm512_add_epi64(order(0, 1, 0, 1), first));
      // With e = a^2 - b^2: a^2 b^2, e b^2, e^2, (d a + c b)^2, (d a - c b)^2
      const LadderLanes right = products.permuted(order(1, 1, 1, 3, 3));
      const LadderLanes left = combined(products.permuted(order(0, 0, 0, 2, 2)), right, 0b10110, 0b00001);
      const LadderLanes squares = left * left.replacedIf(0b00011, right);
      // x2 = a^2 b^2, z2 = e (b^2 + A24 e), x3 and z3 = u times the last two
      points = squares.permuted(order(0, 1, 3, 0)).without(0b1000) + squares.permuted(order(0, 2, 0, 4)) * factors;
    }
    const LadderLanes result = points.carried();
    x = result.number(0);
    z = result.number(1);
  }

 private:
  static constexpr int L = 5, kDigitBits = 51;
  static constexpr int64_t kDigitMask = (int64_t(1) << kDigitBits) - 1;

  [[gnu::always_inline]] TOLVANE_LANES static Vector order(int a, int b, int c, int d, int e = 0) {
    return _mm512_set_epi64(0, 0, 0, e, d, c, b, a);
  }
  TOLVANE_LANES static LadderLanes from(const Number& a, const Number& b, const Number& c, const Number& d) {
    Limb digits[4][L];
    limbs::toDigits<kDigitBits>(digits[0], L, a.limb, 4);
    limbs::toDigits<kDigitBits>(digits[1], L, b.limb, 4);
    limbs::toDigits<kDigitBits>(digits[2], L, c.limb, 4);
    limbs::toDigits<kDigitBits>(digits[3], L, d.limb, 4);
    LadderLanes result;
    for (int i = 0; i < L; ++i) {
      result.m_digit[i] = _mm512_set_epi64(0, 0, 0, 0, int64_t(digits[3][i]), int64_t(digits[2][i]),
                                           int64_t(digits[1][i]), int64_t(digits[0][i]));
    }
    return result;
  }
  TOLVANE_LANES Number number(int lane) const {
    Number sum{};
    for (int i = L; i-- > 0;) {
      alignas(64) Limb lanes[kLanes];
      _mm512_store_si512(lanes, m_digit[i]);
      // The digits may overlap by a bit: times 2^51, plus the next one.
      for (int j = 3; j > 0; --j) sum[j] = sum[j] << kDigitBits | sum[j - 1] >> (64 - kDigitBits);
      sum[0] <<= kDigitBits;
      addTo(sum, Number{{lanes[lane]}});
    }
    return sum;
  }

#define TOLVANE_EACH_DIGIT _Pragma("GCC unroll 5") for (int i = 0; i < L; ++i)
  [[gnu::always_inline]] TOLVANE_LANES LadderLanes permuted(const Vector& from) const {
    LadderLanes result;
    TOLVANE_EACH_DIGIT result.m_digit[i] = _mm512_permutexvar_epi64(from, m_digit[i]);
    return result;
  }
  [[gnu::always_inline]] TOLVANE_LANES LadderLanes replacedIf(__mmask8 lanes, const LadderLanes& other) const {
    LadderLanes result;
    TOLVANE_EACH_DIGIT result.m_digit[i] = _mm512_mask_mov_epi64(m_digit[i], lanes, other.m_digit[i]);
    return result;
  }
  [[gnu::always_inline]] TOLVANE_LANES LadderLanes without(__mmask8 lanes) const {
    LadderLanes result;
    TOLVANE_EACH_DIGIT result.m_digit[i] = _mm512_maskz_mov_epi64(__mmask8(~lanes), m_digit[i]);
    return result;
  }
  [[gnu::always_inline]] TOLVANE_LANES LadderLanes operator+(const LadderLanes& other) const {
    LadderLanes result;
    TOLVANE_EACH_DIGIT result.m_digit[i] = _mm512_add_epi64(m_digit[i], other.m_digit[i]);
    return result;
  }
  // a - b in some lanes, a alone in others, else a + b. With 4 p added, no digit falls below 0.
  [[gnu::always_inline]] TOLVANE_LANES static LadderLanes combined(const LadderLanes& a, const LadderLanes& b,
                                                                   __mmask8 difference, __mmask8 alone) {
    LadderLanes result;
    TOLVANE_EACH_DIGIT {
      const Vector lifted = _mm512_add_epi64(a.m_digit[i], _mm512_set1_epi64(4 * (kDigitMask - (i == 0 ? 18 : 0))));
      const Vector sum = _mm512_mask_add_epi64(a.m_digit[i], __mmask8(~alone), a.m_digit[i], b.m_digit[i]);
      result.m_digit[i] = _mm512_mask_sub_epi64(sum, difference, lifted, b.m_digit[i]);
    }
    return result.carried();
  }

  [[gnu::always_inline]] TOLVANE_LANES static Vector times19(const Vector& a) {
    return _mm512_add_epi64(_mm512_add_epi64(a, _mm512_slli_epi64(a, 1)), _mm512_slli_epi64(a, 4));
  }
  // Each digit hands its excess to the next, which keeps it.
  [[gnu::always_inline]] TOLVANE_LANES LadderLanes carried() const {
    LadderLanes result;
    TOLVANE_EACH_DIGIT {
      const Vector excess = _mm512_srli_epi64(m_digit[i ? i - 1 : L - 1], kDigitBits);
      const Vector rest = _mm512_and_si512(m_digit[i], _mm512_set1_epi64(kDigitMask));
      result.m_digit[i] =
          i ? _mm512_add_epi64(rest, excess) : _mm512_madd52lo_epu64(rest, excess, _mm512_set1_epi64(19));
    }
    return result;
  }

  [[gnu::always_inline]] TOLVANE_LANES LadderLanes operator*(const LadderLanes& other) const {
    LadderLanes result;
    TOLVANE_EACH_DIGIT {
      const Vector here = column(other, i), above = column(other, i + L);
      result.m_digit[i] = _mm512_add_epi64(here, times19(above));
    }
    return result.carried();
  }
  // The low halves of a column's products, and twice the high halves of the column before. Two sums for each: one would
  // have to wait for itself.
  [[gnu::always_inline]] TOLVANE_LANES Vector column(const LadderLanes& other, int index) const {
    const Vector none = _mm512_setzero_si512();
    Vector low[2] = {none, none}, high[2] = {none, none};
    TOLVANE_EACH_DIGIT {
      const int j = index - i;
      if (j >= 0 && j < L) low[i % 2] = _mm512_madd52lo_epu64(low[i % 2], m_digit[i], other.m_digit[j]);
      if (j >= 1 && j <= L) high[i % 2] = _mm512_madd52hi_epu64(high[i % 2], m_digit[i], other.m_digit[j - 1]);
    }
    return _mm512_add_epi64(_mm512_add_epi64(low[0], low[1]), _mm512_slli_epi64(_mm512_add_epi64(high[0], high[1]), 1));
  }
#undef TOLVANE_EACH_DIGIT

  Vector m_digit[L];
};

}  // namespace tolvane
