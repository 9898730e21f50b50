// Numbers modulo p = 2^255 - 19. Any value of four limbs stands for its remainder; what runs over 2^256 comes back as a
// multiple of 38. Products stay next to 2^255 or below, and are a type of their own because that makes their sums and
// differences cheaper. Constant time; any thread.
#pragma once
#include "crypto/bignum/mod_inverse.h"
#include "crypto/curves/fixed_number_adx.h"

namespace tolvane {

// Arithmetic for Curve25519 on four limbs, without a full reduction after each step. Field25519
// holds any 256-bit value and Product25519 one close to 2^255 or below; multiplying, squaring and
// inverting return the latter. A sum or difference is a plain Field25519 again, so the tighter
// bound has to be won back by a product. Code that compares or stores numbers has to go through
// value(), since one remainder can have several forms.
class Product25519;

class Field25519 {
 public:
  using Number = FixedNumber<4>;
  static constexpr Limb kLow63 = ~Limb(0) >> 1;
  // The limbs of 2^255 - 19 from the lowest: 2^64 - 19, twice 2^64 - 1, and 2^63 - 1.
  static constexpr Number kPrime = {{0 - Limb(19), ~Limb(0), ~Limb(0), kLow63}};

  Field25519() = default;
  constexpr explicit Field25519(const Number& any) : m_limbs{{any[0], any[1], any[2], any[3]}} {}
  constexpr Field25519(const Field25519& other) : Field25519(other.m_limbs) {}
  Field25519& operator=(const Field25519& other) {
    unrolled<4>([&](auto i) { m_limbs[i] = other.m_limbs[i]; });
    return *this;
  }
  static constexpr Field25519 zero() { return Field25519(Number{}); }
  static constexpr Field25519 one() { return Field25519(Number{{1}}); }

  Number value() const {  // below p
    Number number = m_limbs;
    // Four limbs hold at most 2^256 - 1 = 2 p + 37, so p is taken away up to two times: 2 p + 37
    // becomes p + 37, then 37. A borrow means that the number was below p already, and it is kept.
    for (int i = 0; i < 2; ++i) {
      Number reduced = number;
      const Limb borrow = subtractFrom(reduced, kPrime);
      number = Number::select(borrow, number, reduced);
    }
    return number;
  }
  // p and 2 p stand for 0 too, so the limbs cannot be tested as they are.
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
    // A borrow leaves the difference 2^256 too large, which is 38 modulo p. If taking 38 away
    // borrows again, the number has wrapped to just below 2^256, and the last 38 comes off the
    // lowest limb without a further borrow.
    const Limb again = subtractFrom(difference, Number{{borrow & kFold}});
    difference[0] -= again & kFold;
    return Field25519(difference);
  }
  [[gnu::always_inline]] Field25519 operator-() const { return zero() - *this; }

  Product25519 operator*(const Field25519& other) const;
  Product25519 squared() const;
  // this * factor + other
  Product25519 timesPlus(uint32_t factor, const Field25519& other) const;
  Product25519 inverse() const;  // 0 for 0

 protected:
  static constexpr Limb kFold = 38;
  Number m_limbs;

 private:
  [[gnu::always_inline]] static Field25519 plusSmall(Number number, Limb small) {
    const Limb carry = addTo(number, Number{{small}});
    number[0] += carry & kFold;  // after a carry the number is small
    return Field25519(number);
  }
};

// Below 2^255 + 2^12.
class Product25519 : public Field25519 {
 public:
  Product25519() = default;
  constexpr explicit Product25519(const Number& notAboveThat) : Field25519(notAboveThat) {}
  static constexpr Product25519 zero() { return Product25519(Number{}); }
  static constexpr Product25519 one() { return Product25519(Number{{1}}); }

  using Field25519::operator+;
  using Field25519::operator-;
  [[gnu::always_inline]] Field25519 operator+(const Product25519& other) const {
    Number sum;
    // Two products add up to less than 2^256 + 2^13, so after a carry less than 2^13 is left, and
    // 38 more cannot run out of the lowest limb.
    const Limb carry = addNumbers(sum, m_limbs, other.m_limbs);
    sum[0] += carry & kFold;  // after a carry the number is small
    return Field25519(sum);
  }
  [[gnu::always_inline]] Field25519 operator-(const Product25519& other) const {
    Number difference;
    const Limb borrow = subtractNumbers(difference, m_limbs, other.m_limbs);
    subtractFrom(difference, Number{{borrow & kFold}});  // after a borrow the number is large
    return Field25519(difference);
  }

 private:
  friend class Field25519;

  // a * factor + sum. What is above 2^255 comes back 19 times.
  [[gnu::always_inline]] static Product25519 timesPlus(const Number& a, uint32_t factor, Number sum) {
    Number low, high;
    unrolled<4>([&](auto i) { multiplyLimbs(factor, a[i], low[i], high[i]); });
    // addTo returns its carry as a mask, all ones being -1, so subtracting it adds 1 to top.
    Limb top = high[3] - addTo(sum, low);
    top -= addTo(sum, Number{{0, high[0], high[1], high[2]}});
    // Now top counts whole 2^255, each worth 19. With a factor of 38 the total is below 39 *
    // 2^256, so top is at most 77 and brings back at most 77 * 19 = 1463, which stays under the
    // 2^12 of this class.
    top = top << 1 | sum[3] >> 63;
    sum[3] &= kLow63;
    addTo(sum, Number{{top * (kFold / 2)}});
    return Product25519(sum);
  }

  template <class AddColumn>
  [[gnu::always_inline]] static Product25519 reduceColumns(AddColumn addColumn) {
    const WideProduct<4> product = sumColumns<4>(addColumn);
    return timesPlus(product.high, kFold, product.low);
  }
  [[gnu::noinline, gnu::flatten]] static Product25519 multiplyColumns(const Number& a, const Number& b) {
    return reduceColumns([&](ColumnSum& sum, auto column) { sum.addColumn<column>(a, b); });
  }
  [[gnu::noinline, gnu::flatten]] static Product25519 squareColumns(const Number& a) {
    return reduceColumns([&](ColumnSum& sum, auto column) { sum.addSquareColumn<column>(a); });
  }
};

[[gnu::always_inline]] inline Product25519 Field25519::operator*(const Field25519& other) const {
  // The constructor checks nothing, so multiply25519 has to keep to the bound of Product25519
  // itself.
  if (adx::hasTwoCarryChains()) return Product25519(adx::multiply25519(m_limbs, other.m_limbs));
  return Product25519::multiplyColumns(m_limbs, other.m_limbs);
}
[[gnu::always_inline]] inline Product25519 Field25519::squared() const {
  if (adx::hasTwoCarryChains()) return Product25519(adx::square25519(m_limbs));
  return Product25519::squareColumns(m_limbs);
}
[[gnu::always_inline]] inline Product25519 Field25519::timesPlus(uint32_t factor, const Field25519& other) const {
  return Product25519::timesPlus(m_limbs, factor, other.m_limbs);
}
inline Product25519 Field25519::inverse() const {
  Number number = value();
  invertMod(number.limb, number.limb, kPrime.limb, 4);
  return Product25519(number);
}

}  // namespace tolvane
