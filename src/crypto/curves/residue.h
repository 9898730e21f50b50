// Numbers modulo an odd constant: the coordinates and the scalars of the curves. Inside, x stands as x * R with
// R = 2^(64 N), Montgomery's form, and is always below the modulus. Constant time; any thread.
#pragma once
#include "crypto/bignum/mod_inverse.h"
#include "crypto/curves/fixed_number6_adx.h"

namespace tolvane {

// A modulus with all that the compiler can work out for it.
template <int N>
struct FixedModulus {
  static constexpr int kLimbs = N;

  constexpr explicit FixedModulus(std::string_view hex) : value(FixedNumber<N>::fromHex(hex)), multiplier(value) {
    bits = 64 * N - __builtin_clzll(value[N - 1]);
    for (int i = 0; i < 6; ++i) negativeInverse *= 2 + value[0] * negativeInverse;  // each step doubles the right bits
    if (negativeInverse == 1) {
      for (int i = 0; ++multiplier[i] == 0;) ++i;
    }
    r[0] = 1;
    r = timesPowerOfTwo(r, 64 * N);
    r2 = timesPowerOfTwo(r, 64 * N);
    r3 = timesPowerOfTwo(r2, 64 * N);
  }

  FixedNumber<N> value;
  // What the reduction takes multiples of. For a modulus that ends in a limb of ones it is the modulus plus 1: the NIST
  // primes then have mostly limbs of zeros, which cost nothing.
  FixedNumber<N> multiplier;
  FixedNumber<N> r{}, r2{}, r3{};  // powers of R
  Limb negativeInverse = 1;        // -1/value modulo 2^64
  int bits = 0;

  constexpr FixedNumber<N> timesPowerOfTwo(FixedNumber<N> x, int power) const {
    for (int bit = 0; bit < power; ++bit) {
      FixedNumber<N> reduced{};
      Limb carry = 0, borrow = 0;
      for (int i = 0; i < N; ++i) {
        const Limb doubled = x[i] << 1 | carry;
        carry = x[i] >> 63;
        x[i] = doubled;
        reduced[i] = doubled - value[i] - borrow;
        borrow = doubled < value[i] || (doubled == value[i] && borrow);
      }
      if (carry || !borrow) x = reduced;
    }
    return x;
  }
};

template <const auto& kModulus>
class Residue {
 public:
  static constexpr int N = kModulus.kLimbs;
  using Number = FixedNumber<N>;

  Residue() = default;
  Residue(const Residue& other) : Residue(other.m_limbs) {}
  Residue& operator=(const Residue& other) {
    unrolled<N>([&](auto i) { m_limbs[i] = other.m_limbs[i]; });
    return *this;
  }
  static Residue zero() { return Residue(Number{}); }
  static Residue one() { return Residue(kModulus.r); }
  static Residue from(const Number& any) { return Residue(any) * Residue(kModulus.r2); }
  static Residue from(const Limb* any) { return from(Number::from(any)); }
  static Residue fromWide(const Limb* any) {  // 2 N limbs
    return from(any) + Residue(Number::from(any + N)) * Residue(kModulus.r3);
  }
  Number value() const { return (*this * Residue(Number{{1}})).m_limbs; }
  void store(Limb* out) const { limbs::copy(out, value().limb, N); }

  Limb maskIfZero() const { return m_limbs.maskIfZero(); }
  [[gnu::always_inline]] static Residue select(Limb mask, const Residue& a, const Residue& b) {
    return Residue(Number::select(mask, a.m_limbs, b.m_limbs));
  }

  [[gnu::always_inline]] Residue operator+(const Residue& other) const {
    Number sum;
    const Limb carry = addNumbers(sum, m_limbs, other.m_limbs);
    return reduceOnce(sum, carry);
  }
  [[gnu::always_inline]] Residue operator-(const Residue& other) const {
    Number difference, correction;
    const Limb borrow = subtractNumbers(difference, m_limbs, other.m_limbs);
    unrolled<N>([&](auto i) { correction[i] = kModulus.value[i] & borrow; });
    Residue result;
    addNumbers(result.m_limbs, difference, correction);
    return result;
  }
  [[gnu::always_inline]] Residue operator-() const { return zero() - *this; }
  [[gnu::always_inline]] Residue twice() const { return *this + *this; }

  // For P-256 these become a part of a caller with the attribute "flatten", which pays when that is called in a row.
  Residue operator*(const Residue& other) const {
    if constexpr (kIsP256) {
      if (adx::hasTwoCarryChains()) return Residue(adx::multiplyP256(m_limbs, other.m_limbs));
    }
    return multiplied(other);
  }
  Residue squared() const {
    if constexpr (kIsP256) {
      if (adx::hasTwoCarryChains()) return Residue(adx::squareP256(m_limbs));
    }
    return multipliedByItself();
  }
  [[gnu::always_inline]] Residue halved() const {
    // An odd number becomes even with the modulus added.
    const Limb odd = 0 - (m_limbs[0] & 1);
    Number sum, half;
    unrolled<N>([&](auto i) { half[i] = kModulus.value[i] & odd; });
    const Limb carry = addNumbers(sum, m_limbs, half);
    unrolled<N>([&](auto i) { half[i] = sum[i] >> 1 | (i + 1 < N ? sum[(i + 1) % N] : carry) << 63; });
    return Residue(half);
  }
  Residue inverse() const {  // 0 for 0
    Residue plain;
    invertMod(plain.m_limbs.limb, m_limbs.limb, kModulus.value.limb, N);
    return plain * Residue(kModulus.r3);
  }

 private:
  static constexpr bool kIsP256 = N == 4 && kModulus.multiplier[0] == 0 && kModulus.value[3] == adx::kHighestOfP256;
  static constexpr bool kIsP384 = N == 6 && kModulus.value[0] == 0xFFFFFFFF;

  // Limb by limb: a wider load would have to wait for the narrow stores before it.
  [[gnu::always_inline]] explicit Residue(const Number& limbs) {
    unrolled<N>([&](auto i) { m_limbs[i] = limbs[i]; });
  }

  // For a number below twice the modulus. `carry` is a mask for its bit above the limbs.
  [[gnu::always_inline]] static Residue reduceOnce(const Number& number, Limb carry) {
    Number reduced;
    if constexpr (N == 4) {
      reduced = number;
      __asm__(
          "subq %9, %0\n\tsbbq %10, %1\n\tsbbq %11, %2\n\tsbbq %12, %3\n\tsbbq $0, %4\n\t"
          "cmovcq %5, %0\n\tcmovcq %6, %1\n\tcmovcq %7, %2\n\tcmovcq %8, %3"
          : "+&r"(reduced[0]), "+&r"(reduced[1]), "+&r"(reduced[2]), "+&r"(reduced[3]), "+&r"(carry)
          : "r"(number[0]), "r"(number[1]), "r"(number[2]), "r"(number[3]), "me"(kModulus.value[0]),
            "me"(kModulus.value[1]), "me"(kModulus.value[2]), "me"(kModulus.value[3])
          : "cc");
      return Residue(reduced);
    }
    if constexpr (N == 6) {
      reduced = number;
      __asm__(
          "subq %13, %0\n\tsbbq %14, %1\n\tsbbq %15, %2\n\tsbbq %16, %3\n\tsbbq %17, %4\n\tsbbq %18, %5\n\t"
          "sbbq $0, %6\n\t"
          "cmovcq %7, %0\n\tcmovcq %8, %1\n\tcmovcq %9, %2\n\tcmovcq %10, %3\n\tcmovcq %11, %4\n\tcmovcq %12, %5"
          : "+&r"(reduced[0]), "+&r"(reduced[1]), "+&r"(reduced[2]), "+&r"(reduced[3]), "+&r"(reduced[4]),
            "+&r"(reduced[5]), "+&r"(carry)
          : "rm"(number[0]), "rm"(number[1]), "rm"(number[2]), "rm"(number[3]), "rm"(number[4]), "rm"(number[5]),
            "me"(kModulus.value[0]), "me"(kModulus.value[1]), "me"(kModulus.value[2]), "me"(kModulus.value[3]),
            "me"(kModulus.value[4]), "me"(kModulus.value[5])
          : "cc");
      return Residue(reduced);
    }
    const Limb borrow = subtractNumbers(reduced, number, kModulus.value);
    return Residue(Number::select(borrow ^ carry, number, reduced));
  }

  [[gnu::noinline, gnu::flatten]] Residue multiplied(const Residue& other) const {
    if constexpr (N == 4 || N == 6) {
      if (adx::hasTwoCarryChains()) return reduce(adx::multiply(m_limbs, other.m_limbs));
    }
    return reduceColumns([&](ColumnSum& sum, auto column) { sum.addColumn<column>(m_limbs, other.m_limbs); });
  }
  [[gnu::noinline, gnu::flatten]] Residue multipliedByItself() const {
    if constexpr (N == 4 || N == 6) {
      if (adx::hasTwoCarryChains()) return reduce(adx::square(m_limbs));
    }
    return reduceColumns([&](ColumnSum& sum, auto column) { sum.addSquareColumn<column>(m_limbs); });
  }

  // A product, divided by R: to each of the lower columns comes the multiple of the modulus that clears it.
  template <class AddColumn>
  [[gnu::always_inline]] static Residue reduceColumns(AddColumn addColumn) {
    ColumnSum sum;
    Number factors, result;
    unrolled<2 * N - 1>([&](auto column) {
      addColumn(sum, column);
      unrolled<N>([&](auto i) {
        constexpr int j = decltype(column)::value - i;
        if constexpr (j > 0 && j < N) {
          if constexpr (kModulus.multiplier[j] != 0) sum.addProduct(kModulus.multiplier[j], factors[i]);
        }
      });
      if constexpr (column < N) {
        factors[column] = sum.low() * kModulus.negativeInverse;
        if constexpr (kModulus.multiplier[0] != 0) sum.addProduct(kModulus.multiplier[0], factors[column]);
        sum.shift();
      } else {
        result[column - N] = sum.shift();
      }
    });
    result[N - 1] = sum.shift();
    return reduceOnce(result, 0 - sum.low());
  }

  // The same row by row.
  [[gnu::always_inline]] static Residue reduce(WideProduct<N>&& product) {
    if constexpr (kIsP384) {
      return Residue(adx::reduceP384(product));
    } else {
      unrolled<N>(
          [&](auto) { adx::addRowAndShift(product.low, kModulus.value, product.low[0] * kModulus.negativeInverse); });
      const Limb carry = addTo(product.low, product.high);
      return reduceOnce(product.low, carry);
    }
  }

  Number m_limbs;
};

}  // namespace tolvane
