// Bernstein and Yang, "Fast constant-time gcd computation and modular inversion" (2019): a fixed number of division
// steps takes (f, g) from (m, a) to (+-1, 0), while d and e follow with d a = f and e a = g modulo m. The lowest bits
// alone decide the next steps, so 60 of them are made on single words and then applied to the whole numbers.
#include "crypto/bignum/mod_inverse.h"

#include <string.h>

#include <algorithm>

#include "crypto/bignum/mod_exp.h"

namespace tolvane {
namespace {

// Numbers are written in digits of 62 bits; the top one has the sign.
using Digit = int64_t;
using Wide = __int128;
constexpr int kDigitBits = 62;
constexpr int kStepsAtOnce = 60;
constexpr Digit kDigitMask = (Digit(1) << kDigitBits) - 1;
constexpr size_t digitsFor(size_t bits) { return (bits + 2) / kDigitBits + 1; }

Digit maskIfNegative(Digit value) { return Digit(limbs::maskIf(Limb(value) >> 63)); }

void toDigits(Digit* digits, size_t count, const Limb* a, size_t n) {
  for (size_t i = 0; i < count; ++i) {
    const size_t limb = i * kDigitBits / 64, shift = i * kDigitBits % 64;
    const Limb low = limb < n ? a[limb] >> shift : 0, high = shift && limb + 1 < n ? a[limb + 1] << (64 - shift) : 0;
    digits[i] = Digit(low | high) & kDigitMask;
  }
}

void fromDigits(Limb* r, size_t n, const Digit* digits, size_t count) {
  limbs::clear(r, n);
  for (size_t i = 0; i < count; ++i) {
    const size_t limb = i * kDigitBits / 64, shift = i * kDigitBits % 64;
    if (limb < n) r[limb] |= Limb(digits[i]) << shift;
    if (shift && limb + 1 < n) r[limb + 1] |= Limb(digits[i]) >> (64 - shift);
  }
}

// What some steps make of (f, g), times a power of two: (u f + v g, q f + r g).
struct Transition {
  Digit u, v, q, r;
};

// 30 steps. The factors fit half a word each, so that a row of the matrix is one word.
Transition halfOfSteps(Digit& negativeDelta, Limb& f, Limb& g) {
  Limb rowF = 1, rowG = Limb(1) << 32;
  for (int i = 0; i < kStepsAtOnce / 2; ++i) {
    const Limb positive = Limb(maskIfNegative(negativeDelta)), odd = limbs::maskIf(g & 1), swap = positive & odd;
    g += ((f ^ positive) - positive) & odd;
    rowG += ((rowF ^ positive) - positive) & odd;
    negativeDelta = (negativeDelta ^ Digit(swap)) + ~Digit(swap);
    f += g & swap;
    rowF = (rowF + (rowG & swap)) << 1;
    g >>= 1;
  }
  const Digit u = int32_t(rowF), q = int32_t(rowG);
  return {u, (Digit(rowF) - u) >> 32, q, (Digit(rowG) - q) >> 32};
}

Transition steps(Digit& negativeDelta, Limb f, Limb g) {
  const Transition a = halfOfSteps(negativeDelta, f, g), b = halfOfSteps(negativeDelta, f, g);
  // 60 steps were made; the factor 4 brings them to the size of a digit.
  return {4 * (b.u * a.u + b.v * a.q), 4 * (b.u * a.v + b.v * a.r), 4 * (b.q * a.u + b.r * a.q),
          4 * (b.q * a.v + b.r * a.r)};
}

// (x, y) = (t (x, y) + m (forX, forY)) / 2^62, which leaves no remainder.
[[gnu::always_inline]] inline void apply(const Transition& t, Digit* x, Digit* y, const Digit* m, Digit forX,
                                         Digit forY, size_t count) {
  Wide sumX = 0, sumY = 0;
  for (size_t i = 0; i < count; ++i) {
    sumX += Wide(t.u) * x[i] + Wide(t.v) * y[i] + Wide(m[i]) * forX;
    sumY += Wide(t.q) * x[i] + Wide(t.r) * y[i] + Wide(m[i]) * forY;
    if (i) {
      x[i - 1] = Digit(sumX) & kDigitMask;
      y[i - 1] = Digit(sumY) & kDigitMask;
    }
    sumX >>= kDigitBits;
    sumY >>= kDigitBits;
  }
  x[count - 1] = Digit(sumX);
  y[count - 1] = Digit(sumY);
}

// d = (d + m where d is negative), negated under the mask.
void normalize(Digit* d, const Digit* m, Digit negate, size_t count) {
  const Digit negative = maskIfNegative(d[count - 1]);
  Digit carry = 0;
  for (size_t i = 0; i < count; ++i) {
    carry += ((d[i] + (m[i] & negative)) ^ negate) - negate;
    d[i] = i + 1 < count ? carry & kDigitMask : carry;
    carry >>= kDigitBits;
  }
}

}  // namespace

void invertMod(Limb* r, const Limb* a, const Limb* modulus, size_t n) {
  const size_t bits = limbs::bitLength(modulus, n), count = digitsFor(bits);
  Digit memory[5 * digitsFor(64 * limbs::kMaxLimbs)];
  Digit *f = memory, *g = f + count, *d = g + count, *e = d + count, *m = e + count;
  toDigits(m, count, modulus, n);
  toDigits(g, count, a, n);
  std::copy_n(m, count, f);
  std::fill_n(d, 2 * count, 0);
  e[0] = 1;

  const Limb inverse = 0 - negativeInverse(modulus[0]);
  Digit negativeDelta = -1;
  const size_t enough = (49 * bits + 80) / 17;  // theorem 11.2 of the paper
  for (size_t made = 0; made < enough; made += kStepsAtOnce) {
    const Transition t = steps(negativeDelta, Limb(f[0]), Limb(g[0]));
    // The multiple of m that makes a sum divisible and keeps it between -2 m and m.
    const auto multiple = [&](Digit ofD, Digit ofE) {
      const Digit lift = (ofD & maskIfNegative(d[count - 1])) + (ofE & maskIfNegative(e[count - 1]));
      return lift - (Digit(inverse * (Limb(ofD) * Limb(d[0]) + Limb(ofE) * Limb(e[0])) + Limb(lift)) & kDigitMask);
    };
    apply(t, d, e, m, multiple(t.u, t.v), multiple(t.q, t.r), count);
    apply(t, f, g, m, 0, 0, count);
  }
  normalize(d, m, maskIfNegative(f[count - 1]), count);
  normalize(d, m, 0, count);
  fromDigits(r, n, d, count);
  explicit_bzero(memory, 4 * count * sizeof(Digit));
}

}  // namespace tolvane
