// Bernstein and Yang, "Fast constant-time gcd computation and modular inversion" (2019): a fixed number of division
// steps takes (f, g) from (m, a) to (+-1, 0), while d and e follow with d a = f and e a = g modulo m. The lowest bits
// alone decide the next steps, so 60 of them are made on single words and then applied to the whole numbers.
//
// The paper's delta starts at 1/2 here, which saves a fifth of the steps; zeta stands for -(delta + 1/2).
#include "crypto/bignum/mod_inverse.h"

#include <string.h>

#include <algorithm>

#include "crypto/bignum/digits.h"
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

// What some steps make of (f, g), times a power of two: (u f + v g, q f + r g).
struct Transition {
  Digit u, v, q, r;
};

// Where a and b share a bit, both values are replaced. The compiler might make a branch of that.
[[gnu::always_inline]] inline void moveIf(Limb a, Limb b, Limb& first, Limb newFirst, Limb& second, Limb newSecond) {
  __asm__("testq %3, %2\n\tcmovnzq %4, %0\n\tcmovnzq %5, %1"
          : "+&r"(first), "+r"(second)
          : "r"(a), "re"(b), "r"(newFirst), "r"(newSecond)
          : "cc");
}

// 30 steps. The factors fit half a word each, so that a row of the matrix is one word.
Transition halfOfSteps(Digit& zeta, Limb& f, Limb& g) {
  Limb rowF = 1, rowG = Limb(1) << 32;
  for (int i = 0; i < kStepsAtOnce / 2; ++i) {
    // An odd g has f added, or with a negative zeta taken away; then f becomes the old g.
    const Limb negative = Limb(zeta) >> 63, oldG = g, oldRowG = rowG;
    Limb changed = g + f, changedRow = rowG + rowF;
    moveIf(negative, negative, changed, g - f, changedRow, rowG - rowF);
    moveIf(oldG, 1, g, changed, rowG, changedRow);
    moveIf(oldG, negative, f, oldG, rowF, oldRowG);
    zeta = (zeta ^ -Digit(oldG & negative)) - 1;
    rowF <<= 1;
    g >>= 1;
  }
  const Digit u = int32_t(rowF), q = int32_t(rowG);
  return {u, (Digit(rowF) - u) >> 32, q, (Digit(rowG) - q) >> 32};
}

Transition steps(Digit& zeta, Limb f, Limb g) {
  const Transition a = halfOfSteps(zeta, f, g), b = halfOfSteps(zeta, f, g);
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
  limbs::toDigits<kDigitBits>(m, count, modulus, n);
  limbs::toDigits<kDigitBits>(g, count, a, n);
  std::copy_n(m, count, f);
  std::fill_n(d, 2 * count, 0);
  e[0] = 1;

  const Limb inverse = 0 - negativeInverse(modulus[0]);
  Digit zeta = -1;
  const size_t enough = (9437 * bits + 4096) / 4096;  // the proven bound for this start: 590 steps for 256 bits
  for (size_t made = 0; made < enough; made += kStepsAtOnce) {
    const Transition t = steps(zeta, Limb(f[0]), Limb(g[0]));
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
  limbs::fromDigits<kDigitBits>(r, n, d, count);
  explicit_bzero(memory, 4 * count * sizeof(Digit));
}

}  // namespace tolvane
