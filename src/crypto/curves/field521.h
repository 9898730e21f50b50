// Numbers modulo p = 2^521 - 1, in nine digits of 58 bits. A digit may be a few units too large, so that sums need no
// chain of carries, and what runs over 2^522 comes back doubled. Constant time; any thread.
#pragma once
#include "crypto/bignum/mod_inverse.h"
#include "crypto/curves/fixed_number.h"

namespace tolvane {

// Arithmetic for P-521 on digits that leave six spare bits in each limb. from() splits a number
// below p into digits, the operators work on digits and let a small excess stand, and value()
// joins them again and reduces fully. Since 9 * 58 = 522, whatever leaves the top digit counts
// 2^522, which is 2 modulo p, and returns doubled to the lowest digit. Tests for zero and output
// go through value().
class Field521 {
 public:
  static constexpr int N = 9;
  using Number = FixedNumber<N>;

  Field521() = default;
  static Field521 zero() { return Field521(Number{}); }
  static Field521 one() { return Field521(Number{{1}}); }
  static Field521 from(const Number& belowP) {
    Number digits;
    limbs::toDigits<kDigitBits>(digits.limb, N, belowP.limb, N);
    return Field521(digits);
  }
  static Field521 from(const Limb* belowP) { return from(Number::from(belowP)); }

  Number value() const {  // below p
    Number number, reduced;
    Wide pending = m_digits[0];
    unrolled<N - 1>([&](auto i) {
      // Digit i + 1 starts at bit 58 (i + 1) and limb i at 64 i, so the shift falls from 58 to 16.
      // The digits are added, not merged by or, because an excess overlaps the next digit.
      pending += Wide(m_digits[i + 1]) << ((i + 1) * kDigitBits - i * 64);
      number[i] = Limb(pending);
      pending >>= 64;
    });
    number[N - 1] = Limb(pending) & kPrime[N - 1];
    // Bits from 2^521 up count 1 each, so they are added at the bottom. One subtraction of p then
    // completes the reduction, and turns p itself into 0.
    addTo(number, Number{{Limb(pending) >> kTopBits}});
    const Limb borrow = subtractNumbers(reduced, number, kPrime);
    return Number::select(borrow, number, reduced);
  }
  void store(Limb* out) const { limbs::copy(out, value().limb, N); }

  Limb maskIfZero() const { return value().maskIfZero(); }
  [[gnu::always_inline]] static Field521 select(Limb mask, const Field521& a, const Field521& b) {
    return Field521(Number::select(mask, a.m_digits, b.m_digits));
  }

  [[gnu::always_inline]] Field521 operator+(const Field521& other) const {
    return carried([&](int i) { return m_digits[i] + other.m_digits[i]; });
  }
  // With 4 p added, no digit falls below 0.
  [[gnu::always_inline]] Field521 operator-(const Field521& other) const {
    // 4 p = 2^523 - 4 is spread over the digits as 2 (2^58 - 1) each, less 2 in the lowest.
    return carried([&](int i) { return m_digits[i] + 2 * (kDigitMask - (i == 0)) - other.m_digits[i]; });
  }
  [[gnu::always_inline]] Field521 operator-() const { return zero() - *this; }
  [[gnu::always_inline]] Field521 twice() const { return *this + *this; }

  // The lowest bit becomes the highest, since 2^521 stands for 1.
  [[gnu::always_inline]] Field521 halved() const {
    Number half;
    unrolled<N>([&](auto i) {
      // Bit 520 lies in the top digit, which starts at bit 464, so the wrapped bit goes to 520 -
      // 464 = 56; elsewhere it becomes bit 57.
      const int bit = i + 1 < N ? kDigitBits - 1 : 520 % kDigitBits;
      half[i] = (m_digits[i] >> 1) + ((m_digits[(i + 1) % N] & 1) << bit);
    });
    return Field521(half);
  }

  [[gnu::noinline, gnu::flatten]] Field521 operator*(const Field521& other) const {
    const Number &a = m_digits, &b = other.m_digits, b2 = timesTwo(b);
    return fromColumns([&](Column& sum, auto column) {
      // Digits i and j with i + j >= 9 meet 522 bits too high, so their product goes to column i +
      // j - 9 and takes the doubled digit.
      unrolled<N>([&](auto i) { sum.addProduct(a[i], i <= column ? b[column - i] : b2[column + N - i]); });
    });
  }
  // Each product of two different digits is made once, and counts twice.
  [[gnu::noinline, gnu::flatten]] Field521 squared() const {
    const Number &a = m_digits, a2 = timesTwo(a);
    return fromColumns([&](Column& sum, auto column) {
      unrolled<N>([&](auto i) {
        constexpr int j = (decltype(column)::value + N - i) % N;
        // In column 0, for instance, a[0] squared counts once, while a[1] * a[8] counts twice as a
        // pair and twice for passing 2^522, so both factors are doubled.
        if constexpr (i <= j) sum.addProduct((i < j ? a2 : a)[i], (i + j >= N ? a2 : a)[j]);
      });
    });
  }
  Field521 inverse() const {  // 0 for 0
    Number number = value();
    invertMod(number.limb, number.limb, kPrime.limb, N);
    return from(number);
  }

 private:
  using Wide = unsigned __int128;
  static constexpr int kDigitBits = 58, kTopBits = 521 % 64;
  static constexpr Limb kDigitMask = (Limb(1) << kDigitBits) - 1, kOnes = ~Limb(0);
  static constexpr Number kPrime = {{kOnes, kOnes, kOnes, kOnes, kOnes, kOnes, kOnes, kOnes, (1 << kTopBits) - 1}};

  struct Column {  // stays below 2^121
    [[gnu::always_inline]] void addProduct(Limb a, const Limb& b) {
      __asm__("mulq %3\n\taddq %%rax, %0\n\tadcq %%rdx, %1" : "+r"(low), "+r"(high), "+a"(a) : "rm"(b) : "rdx", "cc");
    }
    [[gnu::always_inline]] void add(Limb a) {
      __asm__("addq %2, %0\n\tadcq $0, %1" : "+r"(low), "+r"(high) : "r"(a) : "cc");
    }
    Limb low = 0, high = 0;
  };

  [[gnu::always_inline]] explicit Field521(const Number& digits) {
    unrolled<N>([&](auto i) { m_digits[i] = digits[i]; });
  }

  [[gnu::always_inline]] static Number timesTwo(const Number& digits) {
    Number doubled;
    unrolled<N>([&](auto i) { doubled[i] = 2 * digits[i]; });
    return doubled;
  }

  // Each digit hands its excess to the next, which keeps it.
  template <class Digit>
  [[gnu::always_inline]] static Field521 carried(Digit digit) {
    Number result;
    result[0] = (digit(0) & kDigitMask) + 2 * (digit(N - 1) >> kDigitBits);
    unrolled<N - 1>([&](auto i) { result[i + 1] = (digit(i + 1) & kDigitMask) + (digit(i) >> kDigitBits); });
    return Field521(result);
  }

  template <class AddColumn>
  [[gnu::always_inline]] static Field521 fromColumns(AddColumn addColumn) {
    Number result;
    Limb carry = 0;
    unrolled<N>([&](auto column) {
      Column sum;
      addColumn(sum, column);
      sum.add(carry);
      result[column] = sum.low & kDigitMask;
      // The shift by 6 loses nothing while the sum is below 2^122, and the carry then fits one
      // limb.
      carry = sum.high << (64 - kDigitBits) | sum.low >> kDigitBits;
    });
    result[0] += 2 * carry;
    // One step is enough: digit 1 may keep the small excess, and digit 0 is back within 58 bits.
    result[1] += result[0] >> kDigitBits;
    result[0] &= kDigitMask;
    return Field521(result);
  }

  Number m_digits;
};

}  // namespace tolvane
