/*
 * Does arithmetic on signed integers of any length, kept as a magnitude in 64-bit limbs, lowest
 * first, and a separate sign. One limb fits inside the object; more go to the heap. Operations
 * mostly follow one path: grow the result, fetch the digit pointers, write the limbs, and let
 * finish set length and sign. Pointers must be fetched after growing, because the result may be an
 * operand whose memory has just moved. Failures come back as codes or false, except in copy
 * construction and copy assignment, which throw.
 */
#include "crypto/bignum/mp_int.h"

#include <stdlib.h>
#include <string.h>

#include <new>
#include <utility>

namespace tolvane {

using Wide = unsigned __int128;
using limbs::Scratch;

// Memory and small values

void mp_int::release() {
  if (m_heap) {
    // Wipes the whole capacity, not just m_used limbs, because a number that shrank leaves old
    // limbs above its length.
    explicit_bzero(m_heap, m_capacity * sizeof(Limb));
    free(m_heap);
  }
  m_heap = nullptr;
  explicit_bzero(&m_inline, sizeof m_inline);
  m_capacity = 1;
  m_used = 0;
  m_negative = false;
}

bool mp_int::grow(size_t n) {
  if (n <= m_capacity) return true;
  if (n > UINT32_MAX / 2) return false;
  // Rounds up to groups of eight limbs, so 9 becomes 16. The new limbs above m_used are not
  // cleared; callers must write all those they pass to finish.
  const size_t capacity = (n + 7) / 8 * 8;
  Limb* heap = static_cast<Limb*>(malloc(capacity * sizeof(Limb)));
  if (!heap) return false;
  memcpy(heap, digits(), m_used * sizeof(Limb));
  // Saved because release resets them. It also wipes the old digits, so the copy has to come
  // first; when malloc fails, the number is still unchanged.
  const uint32_t used = m_used;
  const bool negative = m_negative;
  release();
  m_heap = heap;
  m_capacity = uint32_t(capacity);
  m_used = used;
  m_negative = negative;
  return true;
}

void mp_int::finish(size_t n, bool negative) {
  const Limb* limbs = digits();
  while (n && !limbs[n - 1]) --n;
  // With no zero limb on top, the length alone can order two magnitudes. Zero has length 0 and is
  // never negative, so it has one form only.
  m_used = uint32_t(n);
  m_negative = n && negative;
}

mp_int::mp_int(const mp_int& other) {
  if (copy(other, *this)) throw std::bad_alloc();
}

mp_int& mp_int::operator=(const mp_int& other) {
  if (copy(other, *this)) throw std::bad_alloc();
  return *this;
}

mp_int& mp_int::operator=(mp_int&& other) noexcept {
  // Without this test, moving a number to itself would erase it. Otherwise the source is left as
  // zero.
  if (this != &other) {
    release();
    exchange(*this, other);
  }
  return *this;
}

int mp_int::copy(const mp_int& a, mp_int& b) {
  if (&a == &b) return 0;
  if (!b.grow(a.m_used)) return kNoMemory;
  memcpy(b.digits(), a.digits(), a.m_used * sizeof(Limb));
  b.m_used = a.m_used;
  b.m_negative = a.m_negative;
  return 0;
}

void mp_int::exchange(mp_int& a, mp_int& b) {
  std::swap(a.m_heap, b.m_heap);
  std::swap(a.m_inline, b.m_inline);
  std::swap(a.m_capacity, b.m_capacity);
  std::swap(a.m_used, b.m_used);
  std::swap(a.m_negative, b.m_negative);
}

void mp_int::zero(mp_int& a) { a.release(); }

int mp_int::setUint32(mp_int& a, uint32_t value) {
  // Needs no grow, since the capacity is at least 1.
  a.digits()[0] = value;
  a.finish(1, false);
  return 0;
}

int mp_int::setPowerOfTwo(mp_int& a, int bitIndex) {
  if (bitIndex < 0) return kInvalid;
  const size_t n = size_t(bitIndex) / 64 + 1;
  if (!a.grow(n)) return kNoMemory;
  limbs::clear(a.digits(), n);
  // For bit 64, n is 2 and the limbs become 0 and 1.
  a.digits()[n - 1] = Limb(1) << (bitIndex % 64);
  a.finish(n, false);
  return 0;
}

int mp_int::countBits(const mp_int& a) { return int(limbs::bitLength(a.digits(), a.m_used)); }
int mp_int::unsignedByteLength(const mp_int& a) { return (countBits(a) + 7) / 8; }

bool mp_int::toLimbs(Limb* out, size_t n) const {
  // A number that is too long is refused, not cut. The sign is not passed on.
  if (m_used > n) return false;
  limbs::copy(out, digits(), m_used);
  limbs::clear(out + m_used, n - m_used);
  return true;
}

bool mp_int::setLimbs(const Limb* limbs, size_t n) {
  if (!grow(n)) return false;
  // The parameter does not hide the namespace: a name before :: is looked up among namespaces and
  // types only.
  limbs::copy(digits(), limbs, n);
  finish(n, false);
  return true;
}

// Comparison

int mp_int::compareMagnitude(const mp_int& a, const mp_int& b) {
  if (a.m_used != b.m_used) return a.m_used < b.m_used ? -1 : 1;
  return limbs::compare(a.digits(), b.digits(), a.m_used);
}

int mp_int::compare(const mp_int& a, const mp_int& b) {
  if (a.m_negative != b.m_negative) return a.m_negative ? -1 : 1;
  // For two negative numbers the larger magnitude is the smaller number: -5 against -3 compares 3
  // with 5 and gives -1.
  return a.m_negative ? compareMagnitude(b, a) : compareMagnitude(a, b);
}

int mp_int::compareDigit(const mp_int& a, uint64_t d) { return compare(a, mp_int(d)); }

// Addition and subtraction

int mp_int::addSigned(const mp_int& a, const mp_int& b, bool bNegative, mp_int& c) {
  // The sign of b comes as an argument, so that subtraction can turn it without copying b. With
  // equal signs the magnitudes add up and keep that sign.
  if (a.m_negative == bNegative) {
    const mp_int &longer = a.m_used < b.m_used ? b : a, &shorter = a.m_used < b.m_used ? a : b;
    const size_t n = longer.m_used, common = shorter.m_used;
    if (!c.grow(n + 1)) return kNoMemory;
    Limb carry = limbs::add(c.digits(), longer.digits(), shorter.digits(), common);
    const Limb* rest = longer.digits();
    for (size_t i = common; i < n; ++i) {
      const Limb limb = rest[i] + carry;
      // The sum is below the carry only when a limb of all ones wrapped to 0, so the carry runs on
      // just through such limbs.
      carry = limb < carry;
      c.digits()[i] = limb;
    }
    c.digits()[n] = carry;
    c.finish(n + 1, bNegative);
    return 0;
  }
  const bool aLarger = compareMagnitude(a, b) >= 0;
  const mp_int &larger = aLarger ? a : b, &smaller = aLarger ? b : a;
  // The result takes the sign of the larger magnitude: 5 + (-8) computes 8 - 5 and is negative.
  // Equal magnitudes give zero, from which finish takes the sign.
  const bool negative = aLarger ? !bNegative : bNegative;
  const size_t n = larger.m_used, common = smaller.m_used;
  if (!c.grow(n)) return kNoMemory;
  // Taking the smaller from the larger leaves no borrow at the top, so n limbs are enough.
  Limb borrow = limbs::sub(c.digits(), larger.digits(), smaller.digits(), common);
  const Limb* rest = larger.digits();
  for (size_t i = common; i < n; ++i) {
    const Limb limb = rest[i];
    c.digits()[i] = limb - borrow;
    borrow = limb < borrow;
  }
  c.finish(n, negative);
  return 0;
}

int mp_int::add(const mp_int& a, const mp_int& b, mp_int& c) { return addSigned(a, b, b.m_negative, c); }
int mp_int::sub(const mp_int& a, const mp_int& b, mp_int& c) { return addSigned(a, b, !b.m_negative, c); }
int mp_int::addDigit(const mp_int& a, uint64_t d, mp_int& c) { return addSigned(a, mp_int(d), false, c); }
int mp_int::subDigit(const mp_int& a, uint64_t d, mp_int& c) { return addSigned(a, mp_int(d), true, c); }

// Products

int mp_int::mul(const mp_int& a, const mp_int& b, mp_int& c) {
  const bool negative = a.m_negative != b.m_negative;
  // Built apart from c, which may thus be a or b and stays as it was when memory runs out.
  mp_int product;
  if (!product.grow(a.m_used + b.m_used)) return kNoMemory;
  limbs::mul(product.digits(), a.digits(), a.m_used, b.digits(), b.m_used);
  product.finish(a.m_used + b.m_used, negative);
  exchange(product, c);
  return 0;
}

int mp_int::mulDigit(const mp_int& a, uint64_t d, mp_int& c) {
  const size_t n = a.m_used;
  const bool negative = a.m_negative;
  if (!c.grow(n + 1)) return kNoMemory;
  const Limb* from = a.digits();
  Limb carry = 0;
  for (size_t i = 0; i < n; ++i) {
    // Fits in 128 bits even with the largest limb, digit and carry. Each limb is read before its
    // place is written, so c may be a.
    const Wide product = Wide(from[i]) * d + carry;
    c.digits()[i] = Limb(product);
    carry = Limb(product >> 64);
  }
  c.digits()[n] = carry;
  c.finish(n + 1, negative);
  return 0;
}

// Division

int mp_int::div(const mp_int& a, const mp_int& b, mp_int* quotient, mp_int* remainder) {
  if (b.isZero()) return kInvalid;
  const size_t an = a.m_used, bn = b.m_used, qn = an < bn ? 1 : an - bn + 1;
  // The quotient is cut towards zero and the remainder follows a: -7 by 2 gives -3 and -1.
  const bool negative = a.m_negative != b.m_negative, remainderNegative = a.m_negative;
  mp_int q, r;
  if (!q.grow(qn) || !r.grow(bn) || !limbs::divide(q.digits(), r.digits(), a.digits(), an, b.digits(), bn)) {
    return kNoMemory;
  }
  q.finish(qn, negative);
  r.finish(bn, remainderNegative);
  // The results are handed over only once both are complete, so either may replace a or b, and a
  // failure changes neither.
  if (quotient) exchange(q, *quotient);
  if (remainder) exchange(r, *remainder);
  return 0;
}

int mp_int::divDigit(const mp_int& a, uint64_t b, mp_int* quotient, uint64_t* remainder) {
  if (b == 0) return kInvalid;
  const size_t n = a.m_used;
  const bool negative = a.m_negative;
  if (quotient && !quotient->grow(n)) return kNoMemory;
  const Limb rest = limbs::divideSmall(quotient ? quotient->digits() : nullptr, a.digits(), n, b);
  if (quotient) quotient->finish(n, negative);
  // The remainder is that of the magnitude, without a sign: -7 by 2 leaves 1 here, unlike in div.
  if (remainder) *remainder = rest;
  return 0;
}

uint64_t mp_int::modDigit(const mp_int& a, uint64_t b) {
  // A divisor of 0 gives 0, with no sign of an error.
  return b ? limbs::divideSmall(nullptr, a.digits(), a.m_used, b) : 0;
}

// Shifts

int mp_int::mulPow2(const mp_int& a, int bits, mp_int& c) {
  if (bits <= 0) return copy(a, c);
  const size_t whole = size_t(bits) / 64, shift = size_t(bits) % 64, n = a.m_used;
  const bool negative = a.m_negative;
  if (n == 0) return copy(a, c);
  if (!c.grow(n + whole + 1)) return kNoMemory;
  const Limb* from = a.digits();
  Limb* to = c.digits() + whole;
  Limb above = 0;
  for (size_t i = n; i-- > 0;) {  // from the top, since both may be the same number
    const Limb limb = from[i];
    // A shift by 64 is undefined in C++, hence the case of whole limbs. For 70 bits, whole is 1
    // and shift is 6.
    to[i + 1] = above | (shift ? limb >> (64 - shift) : 0);
    above = limb << shift;
  }
  to[0] = above;
  // Cleared last, since in place these limbs were still being read as the source.
  limbs::clear(c.digits(), whole);
  c.finish(n + whole + 1, negative);
  return 0;
}

int mp_int::divPow2(const mp_int& a, int bits, mp_int& c, mp_int* remainder) {
  mp_int rest;
  if (remainder && bits > 0) {
    // Taken before c is written, because c may be a.
    if (const int code = modPow2(a, bits, rest)) return code;
  }
  if (bits <= 0) {
    if (const int code = copy(a, c)) return code;
  } else {
    const size_t whole = size_t(bits) / 64, shift = size_t(bits) % 64;
    const size_t n = a.m_used > whole ? a.m_used - whole : 0;
    const bool negative = a.m_negative;
    if (!c.grow(n)) return kNoMemory;
    const Limb* from = a.digits() + whole;
    for (size_t i = 0; i < n; ++i) {
      // Works from the bottom up: limb i is written after its last use, so this is right in place,
      // too. The magnitude is shifted, so -5 by one bit gives -2, with remainder -1.
      const Limb above = i + 1 < n ? from[i + 1] : 0;
      c.digits()[i] = shift ? from[i] >> shift | above << (64 - shift) : from[i];
    }
    c.finish(n, negative);
  }
  if (remainder) exchange(rest, *remainder);
  return 0;
}

int mp_int::modPow2(const mp_int& a, int bits, mp_int& c) {
  if (bits <= 0) {
    zero(c);
    return 0;
  }
  if (const int code = copy(a, c)) return code;
  const size_t whole = size_t(bits) / 64, shift = size_t(bits) % 64;
  // A number this short is already below 2^bits.
  if (c.m_used <= whole) return 0;
  // For 70 bits this keeps the lowest 6 bits of limb 1; finish then drops the limbs above it, and
  // the sign of a remains unless nothing is left.
  if (shift) c.digits()[whole] &= (Limb(1) << shift) - 1;
  c.finish(whole + (shift != 0), c.m_negative);
  return 0;
}

}  // namespace tolvane
