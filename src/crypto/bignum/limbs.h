// Numbers of fixed length: arrays of 64-bit limbs, least significant limb first.
// Everything that works on secrets is built on them. Each function runs in constant time: its path and the memory that
// it touches depend on the lengths alone, unless a comment says otherwise. Outputs may be inputs where nothing else is
// said. No function allocates; any thread may call any of them.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

using Limb = uint64_t;

namespace limbs {

constexpr size_t kMaxLimbs = 16384 / 64;  // the largest modulus that any key may have

// Masks: all ones for yes, 0 for no. The empty assembly keeps the compiler from making branches of them.
inline Limb maskIf(Limb bit) {  // bit is 0 or 1
  Limb mask = 0 - bit;
  __asm__("" : "+r"(mask));
  return mask;
}
inline Limb maskIfZero(Limb value) { return maskIf((~value & (value - 1)) >> 63); }
inline Limb maskIfEqual(Limb a, Limb b) { return maskIfZero(a ^ b); }

// Turns a mask into a decision. Only here does the path depend on a secret, and on that one bit: the tests that look
// for such dependences know this function by its name.
bool reveal(Limb mask);
// Does nothing, but says that a number which was computed from secrets may be treated as known from here on, such as a
// signature. The same tests stop following it.
void publish(const Limb* a, size_t n);

void clear(Limb* r, size_t n);
void copy(Limb* r, const Limb* a, size_t n);
void select(Limb* r, Limb mask, const Limb* a, const Limb* b, size_t n);  // r = mask ? a : b
Limb maskIfZero(const Limb* a, size_t n);
Limb maskIfEqual(const Limb* a, const Limb* b, size_t n);
Limb maskIfBelow(const Limb* a, const Limb* b, size_t n);  // a < b

Limb add(Limb* r, const Limb* a, const Limb* b, size_t n);              // the carry
Limb sub(Limb* r, const Limb* a, const Limb* b, size_t n);              // the borrow
void mul(Limb* r, const Limb* a, size_t an, const Limb* b, size_t bn);  // r has an + bn limbs and is neither input
Limb mulAdd(Limb* r, const Limb* a, size_t n, Limb b);                  // r += a * b, the carry limb
Limb mulSub(Limb* r, const Limb* a, size_t n, Limb b);                  // r -= a * b, the borrow limb

void addMod(Limb* r, const Limb* a, const Limb* b, const Limb* m, size_t n);  // a, b < m
void subMod(Limb* r, const Limb* a, const Limb* b, const Limb* m, size_t n);  // a, b < m

// Big-endian bytes. Loading fills up with zeros and drops what is above n limbs; storing writes exactly `size` bytes.
void loadBytes(Limb* r, size_t n, const uint8_t* bytes, size_t size);
void storeBytes(uint8_t* bytes, size_t size, const Limb* a, size_t n);

// Variable time: for public numbers.
size_t bitLength(const Limb* a, size_t n);
int compare(const Limb* a, const Limb* b, size_t n);
// a / m for an > 0 and a top limb of m above 0. q has an - mn + 1 limbs (or is null), r has mn limbs. False when the
// scratch memory is missing.
bool divide(Limb* q, Limb* r, const Limb* a, size_t an, const Limb* m, size_t mn);
Limb divideSmall(Limb* q, const Limb* a, size_t n, Limb d);  // the remainder; d > 0, q may be null

// Memory for secrets: zeroed at first, aligned to 64 bytes, wiped at the end. data() is null when there was none.
class Scratch {
 public:
  explicit Scratch(size_t n);
  ~Scratch();
  Scratch(const Scratch&) = delete;
  Scratch& operator=(const Scratch&) = delete;
  Limb* data() { return m_data; }

 private:
  Limb* m_data;
  size_t m_bytes;
};

}  // namespace limbs
}  // namespace tolvane
