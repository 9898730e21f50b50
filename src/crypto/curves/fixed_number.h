// Numbers whose length the compiler knows, and their products: what the fields of the curves are built on.
// All of it runs in constant time, on any x86-64 processor, in any thread.
#pragma once
#include <string.h>

#include <string_view>

#include "crypto/bignum/digits.h"
#include "crypto/unrolled.h"

namespace tolvane {

// mask ? a : b
[[gnu::always_inline]] inline Limb selectLimb(Limb mask, const Limb& a, Limb b) {
  // A conditional move takes the place of a branch, so no jump depends on the mask. Any mask other
  // than 0 picks a.
  __asm__("testq %2, %2\n\tcmovnzq %1, %0" : "+r"(b) : "rm"(a), "r"(mask) : "cc");
  return b;
}

[[gnu::always_inline]] inline void multiplyLimbs(Limb a, const Limb& b, Limb& low, Limb& high) {
  __asm__("mulq %3" : "=a"(low), "=d"(high) : "0"(a), "rm"(b) : "cc");
}

template <int N>
struct FixedNumber {
  static constexpr FixedNumber fromHex(std::string_view upperCase) {
    FixedNumber number{};
    for (size_t i = 0; i < upperCase.size(); ++i) {
      const char digit = upperCase[upperCase.size() - 1 - i];
      // Sixteen hex digits fill a limb, counted from the right: i = 17 lands in limb 1 at shift 4.
      // The text must be upper case and at most 16 N digits long, since there are no limbs beyond
      // N.
      number[i / 16] |= Limb(digit <= '9' ? digit - '0' : digit - 'A' + 10) << (i % 16 * 4);
    }
    return number;
  }
  static FixedNumber from(const Limb* limbs) {
    FixedNumber number;
    memcpy(number.limb, limbs, sizeof number.limb);
    return number;
  }
  constexpr Limb& operator[](size_t i) { return limb[i]; }
  constexpr const Limb& operator[](size_t i) const { return limb[i]; }

  Limb maskIfZero() const {
    Limb any = 0;
    // All limbs are merged before the test, without stopping at the first that is not 0, so the
    // time does not tell where it stands.
    unrolled<N>([&](auto i) { any |= limb[i]; });
    return limbs::maskIfZero(any);
  }
  [[gnu::always_inline]] static FixedNumber select(Limb mask, const FixedNumber& a, const FixedNumber& b) {
    FixedNumber chosen;
    unrolled<N>([&](auto i) { chosen[i] = selectLimb(mask, a[i], b[i]); });
    return chosen;
  }

  Limb limb[N];  // least significant first
};

template <int N>
Limb bitsAt(const FixedNumber<N>& k, int position, int count) {
  return limbs::bitsAt(k.limb, N, size_t(position), size_t(count));
}

// A value that is wiped when it goes.
template <class Value>
struct Wiped : Value {
  // Value() with its parentheses zeroes a plain aggregate such as FixedNumber, whose limbs would
  // otherwise start undefined.
  Wiped() : Value() {}
  Wiped(const Value& value) : Value(value) {}  // NOLINT: stands wherever the value would
  // explicit_bzero is not optimised away, as a memset of a dying object could be. It clears the
  // object before the destructor of Value runs, so Value has to be plain data that needs nothing
  // at its end.
  ~Wiped() { explicit_bzero(static_cast<Value*>(this), sizeof(Value)); }
};

// Long products are summed up column by column, from the lowest. The sum of a column takes three limbs.
class ColumnSum {
 public:
  [[gnu::always_inline]] void addProduct(Limb a, const Limb& b) {
    // The double-width product goes to the lower two limbs, and the carry out of them is counted
    // in the third.
    __asm__("mulq %4\n\taddq %%rax, %0\n\tadcq %%rdx, %1\n\tadcq $0, %2"
            : "+r"(m_low), "+r"(m_middle), "+r"(m_high), "+a"(a)
            : "rm"(b)
            : "rdx", "cc");
  }

  // All that a * b has in one column.
  template <int column, int N>
  [[gnu::always_inline]] void addColumn(const FixedNumber<N>& a, const FixedNumber<N>& b) {
    unrolled<N>([&](auto i) {
      // Indices outside b are dropped at compile time. With N = 4, column 5 keeps i = 2 and 3:
      // a[2] * b[3] and a[3] * b[2].
      if constexpr (column >= i && column - i < N) addProduct(a[i], b[column - i]);
    });
  }

  // The same for a * a, where most products come twice.
  template <int column, int N>
  [[gnu::always_inline]] void addSquareColumn(const FixedNumber<N>& a) {
    // first is the lowest index whose partner, column - first, is still below N, and pairs counts
    // the products of two different limbs. With N = 4, column 3 has the pairs 0, 3 and 1, 2;
    // column 4 has first = 1, the one pair 1, 3 and the square of limb 2.
    constexpr int first = column < N ? 0 : column - N + 1, pairs = (column + 1) / 2 - first;
    if constexpr (pairs == 1) {
      addProductTwice(a[first], a[column - first]);
    } else if constexpr (pairs > 1) {
      ColumnSum half;
      // half is still empty, so the first product is written into it instead of being added.
      // Adding half twice then doubles the whole group with one multiplication per pair.
      multiplyLimbs(a[first], a[column - first], half.m_low, half.m_middle);
      unrolled<pairs - 1>([&](auto i) { half.addProduct(a[first + 1 + i], a[column - first - 1 - i]); });
      add(half);
      add(half);
    }
    if constexpr (column % 2 == 0) addProduct(a[column / 2], a[column / 2]);
  }

  Limb low() const { return m_low; }
  // Gives the column's limb; the rest is carried into the next column.
  [[gnu::always_inline]] Limb shift() {
    const Limb limb = m_low;
    // The order matters: each limb is read before it is overwritten, and the top is cleared for
    // the carries of the next column.
    m_low = m_middle;
    m_middle = m_high;
    m_high = 0;
    return limb;
  }

 private:
  [[gnu::always_inline]] void addProductTwice(Limb a, const Limb& b) {
    // addq and adcq leave rax and rdx as they are, so one multiplication serves both additions.
    __asm__(
        "mulq %4\n\t"
        "addq %%rax, %0\n\tadcq %%rdx, %1\n\tadcq $0, %2\n\t"
        "addq %%rax, %0\n\tadcq %%rdx, %1\n\tadcq $0, %2"
        : "+r"(m_low), "+r"(m_middle), "+r"(m_high), "+a"(a)
        : "rm"(b)
        : "rdx", "cc");
  }
  [[gnu::always_inline]] void add(const ColumnSum& other) {
    __asm__("addq %3, %0\n\tadcq %4, %1\n\tadcq %5, %2"
            : "+&r"(m_low), "+&r"(m_middle), "+r"(m_high)
            : "r"(other.m_low), "r"(other.m_middle), "r"(other.m_high)
            : "cc");
  }

  // A full column of six double-width products and the carry from below stays under 2^131, far
  // within these 192 bits.
  Limb m_low = 0, m_middle = 0, m_high = 0;
};

template <int N>
struct WideProduct {
  FixedNumber<N> low, high;
};

template <int N, class AddColumn>
[[gnu::always_inline]] inline WideProduct<N> sumColumns(AddColumn addColumn) {
  ColumnSum sum;
  WideProduct<N> product;
  // N limbs by N limbs meet in 2 N - 1 columns, and the columns must run upwards because each
  // passes its carry on.
  unrolled<2 * N - 1>([&](auto column) {
    addColumn(sum, column);
    (column < N ? product.low : product.high)[column % N] = sum.shift();
  });
  // The product has 2 N limbs in all, so what the last column carries over fits into this one.
  product.high[N - 1] = sum.low();
  return product;
}

// r = a + b and r = a - b, where r may be a. The result is the carry or borrow as a mask. Compilers break such chains
// of carries apart, so each is one piece of assembly: in registers for the common lengths, else through memory.
#define TOLVANE_CARRY_CHAIN(first, next)                                                                           \
  Limb mask = 0;                                                                                                   \
  if constexpr (N == 4) {                                                                                          \
    r = a;                                                                                                         \
    __asm__(first " %5, %0\n\t" next " %6, %1\n\t" next " %7, %2\n\t" next " %8, %3\n\tsbbq $0, %4"                \
            : "+&r"(r[0]), "+&r"(r[1]), "+&r"(r[2]), "+&r"(r[3]), "+r"(mask)                                       \
            : "rme"(b[0]), "rme"(b[1]), "rme"(b[2]), "rme"(b[3])                                                   \
            : "cc");                                                                                               \
  } else if constexpr (N == 6) {                                                                                   \
    r = a;                                                                                                         \
    __asm__(first " %7, %0\n\t" next " %8, %1\n\t" next " %9, %2\n\t" next " %10, %3\n\t" next " %11, %4\n\t" next \
                  " %12, %5\n\tsbbq $0, %6"                                                                        \
            : "+&r"(r[0]), "+&r"(r[1]), "+&r"(r[2]), "+&r"(r[3]), "+&r"(r[4]), "+&r"(r[5]), "+r"(mask)             \
            : "rme"(b[0]), "rme"(b[1]), "rme"(b[2]), "rme"(b[3]), "rme"(b[4]), "rme"(b[5])                         \
            : "cc");                                                                                               \
  } else {                                                                                                         \
    Limb limb;                                                                                                     \
    __asm__(                                                                                                       \
        "clc\n\t.set .Loffset, 0\n\t.rept %c6\n\t"                                                                 \
        "movq .Loffset(%4), %1\n\t" next                                                                           \
        " .Loffset(%5), %1\n\tmovq %1, .Loffset(%3)\n\t"                                                           \
        ".set .Loffset, .Loffset + 8\n\t.endr\n\tsbbq $0, %0"                                                      \
        : "+r"(mask), "=&r"(limb), "=m"(r)                                                                         \
        : "r"(&r), "r"(&a), "r"(&b), "i"(N), "m"(a), "m"(b)                                                        \
        : "cc");                                                                                                   \
  }                                                                                                                \
  return mask

template <int N>
[[gnu::always_inline]] inline Limb addNumbers(FixedNumber<N>& r, const FixedNumber<N>& a, const FixedNumber<N>& b) {
  // The mask starts at 0 and the closing sbbq subtracts the carry from it. For N = 4, 2^256 - 1
  // plus 1 gives r = 0 and a mask of all ones.
  TOLVANE_CARRY_CHAIN("addq", "adcq");
}
template <int N>
[[gnu::always_inline]] inline Limb subtractNumbers(FixedNumber<N>& r, const FixedNumber<N>& a,
                                                   const FixedNumber<N>& b) {
  // 0 - 1 gives all ones in r and in the mask, so the mask also tells that a is below b, and
  // select can use it directly.
  TOLVANE_CARRY_CHAIN("subq", "sbbq");
}
#undef TOLVANE_CARRY_CHAIN

template <int N>
[[gnu::always_inline]] inline Limb addTo(FixedNumber<N>& a, const FixedNumber<N>& b) {
  return addNumbers(a, a, b);
}
template <int N>
[[gnu::always_inline]] inline Limb subtractFrom(FixedNumber<N>& a, const FixedNumber<N>& b) {
  return subtractNumbers(a, a, b);
}

}  // namespace tolvane
