/*
 * Does arithmetic on limb arrays by passing a carry or borrow from each limb to the next.
 * Comparisons end in masks, with which addMod and subMod pick a result without branching. A
 * product is a series of mulAdd rows. Division estimates each quotient limb with divideWide,
 * subtracts with mulSub and repairs a guess that was too large with add, on shifted copies held in
 * Scratch. Callers provide all outputs, whose lengths must match the counts passed in.
 */
#include "crypto/bignum/limbs.h"

#include <stdlib.h>
#include <string.h>

#include <new>

namespace tolvane::limbs {

using Wide = unsigned __int128;

// The branch is written in assembly and the function isn't inlined, so the jump on the mask stays
// here and isn't merged into a caller's code.
__attribute__((noinline)) bool reveal(Limb mask) {
  __asm__ goto("testq %0, %0\n\tjz %l1" : : "r"(mask) : "cc" : no);
  return true;
no:
  return false;
}

__attribute__((noinline)) void publish(const Limb* a, size_t n) { __asm__ volatile("" : : "r"(a), "r"(n) : "memory"); }

void clear(Limb* r, size_t n) { memset(r, 0, n * sizeof(Limb)); }
// memmove, because r and a may overlap.
void copy(Limb* r, const Limb* a, size_t n) { memmove(r, a, n * sizeof(Limb)); }

void select(Limb* r, Limb mask, const Limb* a, const Limb* b, size_t n) {
  for (size_t i = 0; i < n; ++i) r[i] = (a[i] & mask) | (b[i] & ~mask);
}

Limb maskIfZero(const Limb* a, size_t n) {
  Limb all = 0;
  for (size_t i = 0; i < n; ++i) all |= a[i];
  return maskIfZero(all);
}

Limb maskIfEqual(const Limb* a, const Limb* b, size_t n) {
  Limb all = 0;
  for (size_t i = 0; i < n; ++i) all |= a[i] ^ b[i];
  return maskIfZero(all);
}

// borrow is 0 or 1 on entry and exit. A negative difference wraps in 128 bits and leaves the upper
// half all ones: 0 - 1 gives 2^64 - 1 and borrow 1.
static inline Limb subBorrow(Limb a, Limb b, Limb& borrow) {
  const Wide difference = Wide(a) - b - borrow;
  borrow = Limb(difference >> 64) & 1;
  return Limb(difference);
}

Limb maskIfBelow(const Limb* a, const Limb* b, size_t n) {
  Limb borrow = 0;
  for (size_t i = 0; i < n; ++i) subBorrow(a[i], b[i], borrow);
  return maskIf(borrow);
}

// The carry stays in the processor's flag from limb to limb, which no compiler does by itself.
// clang-format off
#define ADD_OR_SUBTRACT(instruction)                       \
  Limb carry = 0, i = 0, limb;                             \
  if (n == 0) return 0;                                    \
  __asm__ volatile(                                        \
      "clc\n"                                              \
      "1: movq (%[a], %[i], 8), %[limb]\n" instruction     \
      " (%[b], %[i], 8), %[limb]\n"                        \
      "movq %[limb], (%[r], %[i], 8)\n"                    \
      "leaq 1(%[i]), %[i]\n"                               \
      "decq %[n]\n"                                        \
      "jnz 1b\n"                                           \
      "adcq %[carry], %[carry]\n"                          \
      : [i] "+r"(i), [n] "+r"(n), [carry] "+r"(carry), [limb] "=&r"(limb) \
      : [a] "r"(a), [b] "r"(b), [r] "r"(r)                 \
      : "cc", "memory");                                   \
  return carry;

// leaq and decq leave the carry flag alone, which addq and subq would overwrite. The last adcq
// turns the flag into 0 or 1.
Limb add(Limb* r, const Limb* a, const Limb* b, size_t n) { ADD_OR_SUBTRACT("adcq") }
Limb sub(Limb* r, const Limb* a, const Limb* b, size_t n) { ADD_OR_SUBTRACT("sbbq") }
#undef ADD_OR_SUBTRACT
// clang-format on

Limb mulAdd(Limb* r, const Limb* a, size_t n, Limb b) {
  Limb carry = 0;
  for (size_t i = 0; i < n; ++i) {
    // Can't overflow: (2^64 - 1)^2 + 2 (2^64 - 1) is exactly 2^128 - 1.
    const Wide sum = Wide(a[i]) * b + r[i] + carry;
    r[i] = Limb(sum);
    carry = Limb(sum >> 64);
  }
  return carry;
}

Limb mulSub(Limb* r, const Limb* a, size_t n, Limb b) {
  Limb borrow = 0;
  for (size_t i = 0; i < n; ++i) {
    const Wide product = Wide(a[i]) * b + borrow;
    const Limb low = Limb(product), limb = r[i];
    r[i] = limb - low;
    // Can't overflow either: when the upper half is 2^64 - 1, the lower half is 0 and the
    // comparison fails.
    borrow = Limb(product >> 64) + (limb < low);
  }
  return borrow;
}

void mul(Limb* r, const Limb* a, size_t an, const Limb* b, size_t bn) {
  clear(r, an);
  // Only the low limbs need clearing, since each row's carry sets the limb that the next row adds
  // to at its top.
  for (size_t i = 0; i < bn; ++i) r[an + i] = mulAdd(r + i, a, an, b[i]);
}

void addMod(Limb* r, const Limb* a, const Limb* b, const Limb* m, size_t n) {
  const Limb carry = add(r, a, b, n);
  // A carry means that the sum exceeds m even if the limbs left in r look smaller. With m = 13, 9
  // + 7 = 16 isn't kept and becomes 3.
  const Limb keep = maskIf((carry ^ 1) & (maskIfBelow(r, m, n) & 1));  // the sum is below m
  Limb borrow = 0;
  for (size_t i = 0; i < n; ++i) r[i] = subBorrow(r[i], m[i] & ~keep, borrow);
}

void subMod(Limb* r, const Limb* a, const Limb* b, const Limb* m, size_t n) {
  // 3 - 5 mod 13 wraps to 2^64 - 2; adding 13 gives 11, and the dropped carry cancels the borrow.
  const Limb below = maskIf(sub(r, a, b, n));
  Limb carry = 0;
  for (size_t i = 0; i < n; ++i) {
    const Wide sum = Wide(r[i]) + (m[i] & below) + carry;
    r[i] = Limb(sum);
    carry = Limb(sum >> 64);
  }
}

void loadBytes(Limb* r, size_t n, const uint8_t* bytes, size_t size) {
  for (size_t i = 0; i < n; ++i) {
    Limb limb = 0;
    for (size_t j = 0; j < 8; ++j) {
      const size_t fromEnd = 8 * i + j;
      if (fromEnd < size) limb |= Limb(bytes[size - 1 - fromEnd]) << (8 * j);
    }
    r[i] = limb;
  }
}

void storeBytes(uint8_t* bytes, size_t size, const Limb* a, size_t n) {
  for (size_t i = 0; i < size; ++i) {
    bytes[size - 1 - i] = i / 8 < n ? uint8_t(a[i / 8] >> (i % 8 * 8)) : 0;
  }
}

size_t bitLength(const Limb* a, size_t n) {
  while (n && !a[n - 1]) --n;
  // The limbs {5, 1} give 128 - 63 = 65. Zero is handled apart because __builtin_clzll(0) is
  // undefined.
  return n ? 64 * n - size_t(__builtin_clzll(a[n - 1])) : 0;
}

int compare(const Limb* a, const Limb* b, size_t n) {
  while (n--) {
    if (a[n] != b[n]) return a[n] < b[n] ? -1 : 1;
  }
  return 0;
}

// high:low / d for high < d; the remainder goes to `rest`.
static inline Limb divideWide(Limb high, Limb low, Limb d, Limb& rest) {
  Limb quotient;
  __asm__("divq %4" : "=a"(quotient), "=d"(rest) : "a"(low), "d"(high), "r"(d) : "cc");
  return quotient;
}

Limb divideSmall(Limb* q, const Limb* a, size_t n, Limb d) {
  Limb rest = 0;
  while (n--) {
    // The rest stays below d, as divq requires: a quotient over 64 bits would raise a fault.
    const Limb quotient = divideWide(rest, a[n], d, rest);
    if (q) q[n] = quotient;
  }
  return rest;
}

static void shiftLeftBits(Limb* r, const Limb* a, size_t n, unsigned bits) {  // bits < 64, nothing is lost
  Limb below = 0;
  for (size_t i = 0; i < n; ++i) {
    const Limb limb = a[i];
    // A shift by 64 is undefined, hence the case for 0 bits.
    r[i] = bits ? limb << bits | below >> (64 - bits) : limb;
    below = limb;
  }
}

// Schoolbook division. The divisor is shifted so that its top bit is set; each quotient limb is then estimated from
// the top limbs and is too large by 2 at most.
bool divide(Limb* q, Limb* r, const Limb* a, size_t an, const Limb* m, size_t mn) {
  if (an < mn) {
    copy(r, a, an);
    clear(r + an, mn - an);
    if (q) *q = 0;
    return true;
  }
  // The general loop reads the two top limbs of the divisor, so one limb goes its own way.
  if (mn == 1) {
    *r = divideSmall(q, a, an, *m);
    return true;
  }
  Scratch scratch(an + 1 + mn);
  Limb* x = scratch.data();
  if (!x) return false;
  Limb* y = x + an + 1;
  const unsigned shift = unsigned(__builtin_clzll(m[mn - 1]));
  shiftLeftBits(y, m, mn, shift);
  x[an] = shift ? a[an - 1] >> (64 - shift) : 0;
  shiftLeftBits(x, a, an, shift);

  const Limb top = y[mn - 1], next = y[mn - 2];
  for (size_t i = an - mn + 1; i-- > 0;) {
    Limb* part = x + i;  // mn + 1 limbs, below y * 2^64
    Limb guess, rest;
    bool checked = false;
    // Here part[mn] equals top and the quotient wouldn't fit divq, so the largest limb is guessed.
    if (part[mn] >= top) {
      guess = ~Limb(0);
      rest = part[mn - 1] + top;
      checked = rest < top;  // the rest has more than 64 bits: the guess can't be too large
    } else {
      guess = divideWide(part[mn], part[mn - 1], top, rest);
    }
    while (!checked && Wide(guess) * next > (Wide(rest) << 64 | part[mn - 2])) {
      --guess;
      rest += top;
      checked = rest < top;
    }
    const Limb borrow = mulSub(part, y, mn, guess);
    // The guess can still be too large by one. Adding y back once then makes the part positive,
    // and its carry brings the top limb to 0.
    const bool negative = part[mn] < borrow;
    part[mn] -= borrow;
    if (negative) {
      --guess;
      part[mn] += add(part, part, y, mn);
    }
    if (q) q[i] = guess;
  }
  // The remainder was scaled along with the divisor and is shifted back.
  for (size_t i = 0; i < mn; ++i) r[i] = shift ? x[i] >> shift | x[i + 1] << (64 - shift) : x[i];
  return true;
}

// aligned_alloc expects a multiple of the alignment: 9 limbs, 72 bytes, become 128.
Scratch::Scratch(size_t n) : m_bytes((n * sizeof(Limb) + 63) / 64 * 64) {
  m_data = static_cast<Limb*>(aligned_alloc(64, m_bytes));
  if (m_data) memset(m_data, 0, m_bytes);
}

Scratch::~Scratch() {
  if (!m_data) return;
  // A plain memset before free could be optimised away.
  explicit_bzero(m_data, m_bytes);
  free(m_data);
}

}  // namespace tolvane::limbs
