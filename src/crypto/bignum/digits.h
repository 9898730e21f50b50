// Numbers taken apart at other places than their limbs: windows of an exponent, and digits that leave room for carries.
// Positions and lengths are public; the numbers may be secret. Any thread.
#pragma once
#include "crypto/bignum/limbs.h"

namespace tolvane::limbs {

// Up to 63 bits from a position; those beyond the n limbs are 0.
inline Limb bitsAt(const Limb* a, size_t n, size_t position, size_t count) {
  const size_t limb = position / 64, shift = position % 64;
  const Limb low = limb < n ? a[limb] >> shift : 0;
  const Limb high = shift + count > 64 && limb + 1 < n ? a[limb + 1] << (64 - shift) : 0;
  return (low | high) & ((Limb(1) << count) - 1);
}

template <size_t kBits, class Digit>
void toDigits(Digit* digits, size_t count, const Limb* a, size_t n) {
  for (size_t i = 0; i < count; ++i) digits[i] = Digit(bitsAt(a, n, i * kBits, kBits));
}

// No digit may be negative or have more than kBits.
template <size_t kBits, class Digit>
void fromDigits(Limb* r, size_t n, const Digit* digits, size_t count) {
  clear(r, n);
  for (size_t i = 0; i < count; ++i) {
    const size_t limb = i * kBits / 64, shift = i * kBits % 64;
    if (limb < n) r[limb] |= Limb(digits[i]) << shift;
    if (shift + kBits > 64 && limb + 1 < n) r[limb + 1] |= Limb(digits[i]) >> (64 - shift);
  }
}

}  // namespace tolvane::limbs
