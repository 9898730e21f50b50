// Numbers modulo p = 2^255 - 19. Any value of four limbs stands for its remainder; what runs over 2^256 comes back as a
// multiple of 38. Constant time; any thread.
#pragma once
#include "crypto/bignum/mod_inverse.h"
#include "crypto/curves/fixed_number_adx.h"

namespace tolvane {

class Field25519 {
 public:
  using Number = FixedNumber<4>;
  static constexpr Limb kLow63 = ~Limb(0) >> 1;
  static constexpr Number kPrime = {{0 - Limb(19), ~Limb(0), ~Limb(0), kLow63}};

  Field25519() = default;
  constexpr explicit Field25519(const Number& any) : m_limbs(any) {}
  static constexpr Field25519 zero() { return Field25519(Number{}); }
  static constexpr Field25519 one() { return Field25519(Number{{1}}); }

  Number value() const {  // below p
    Number number = m_limbs;
    for (int i = 0; i < 2; ++i) {
      Number reduced = number;
      const Limb borrow = subtractFrom(reduced, kPrime);
      number = Number::select(borrow, number, reduced);
    }
    return number;
  }
  Limb maskIfZero() const { return value().maskIfZero(); }
  [[gnu::always_inline]] static Field25519 select(Limb mask, const Field25519& a, const Field25519& b) {
    return Field25519(Number::select(mask, a.m_limbs, b.m_limbs));
  }

  [[gnu::always_inline]] Field25519 operator+(const Field25519& other) const {
    Number sum = m_limbs;
    const Limb carry = addTo(sum, other.m_limbs);
    return plusSmall(sum, carry & kFold);
  }
  [[gnu::always_inline]] Field25519 operator-(const Field25519& other) const {
    Number difference = m_limbs;
    const Limb borrow = subtractFrom(difference, other.m_limbs);
    const Limb again = subtractFrom(difference, Number{{borrow & kFold}});
    difference[0] -= again & kFold;
    return Field25519(difference);
  }
  [[gnu::always_inline]] Field25519 operator-() const { return zero() - *this; }

  [[gnu::noinline, gnu::flatten]] Field25519 operator*(const Field25519& other) const {
    if (adx::hasTwoCarryChains()) return reduce(adx::multiply(m_limbs, other.m_limbs));
    return reduceColumns([&](ColumnSum& sum, auto column) { sum.addColumn<column>(m_limbs, other.m_limbs); });
  }
  [[gnu::noinline, gnu::flatten]] Field25519 squared() const {
    if (adx::hasTwoCarryChains()) return reduce(adx::square(m_limbs));
    return reduceColumns([&](ColumnSum& sum, auto column) { sum.addSquareColumn<column>(m_limbs); });
  }
  [[gnu::always_inline]] Field25519 times(uint32_t factor) const { return timesPlus(m_limbs, factor, Number{}); }
  Field25519 inverse() const {  // 0 for 0
    Number number = value();
    invertMod(number.limb, number.limb, kPrime.limb, 4);
    return Field25519(number);
  }

 private:
  static constexpr Limb kFold = 38;

  [[gnu::always_inline]] static Field25519 plusSmall(Number number, Limb small) {
    const Limb carry = addTo(number, Number{{small}});
    number[0] += carry & kFold;  // after a carry the number is small
    return Field25519(number);
  }

  // a * factor + sum
  [[gnu::always_inline]] static Field25519 timesPlus(const Number& a, uint32_t factor, Number sum) {
    Number low, high;
    unrolled<4>([&](auto i) { multiplyLimbs(factor, a[i], low[i], high[i]); });
    Limb top = high[3] - addTo(sum, low);
    top -= addTo(sum, Number{{0, high[0], high[1], high[2]}});
    return plusSmall(sum, top * kFold);
  }

  template <class AddColumn>
  [[gnu::always_inline]] static Field25519 reduceColumns(AddColumn addColumn) {
    const WideProduct<4> product = sumColumns<4>(addColumn);
    return timesPlus(product.high, kFold, product.low);
  }

  [[gnu::always_inline]] static Field25519 reduce(WideProduct<4> product) {
    const Limb top = adx::addRow(product.low, product.high, kFold);
    return plusSmall(product.low, top * kFold);
  }

  Number m_limbs;
};

}  // namespace tolvane
