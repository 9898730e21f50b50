// Signed integers of any length, on which RSA, DSA, Diffie-Hellman, the key files and ASN.1 compute.
//
// The operations are static: inputs first, the output last, and an output may also be an input. They return 0, or -2
// when memory is missing, or -3 for an invalid value; an output then keeps its old value. A number belongs to one
// owner; different numbers may be used by several threads at once.
//
// A number drops its leading zeros, so its length tells something about a secret, and most operations take time that
// depends on the values. The exceptions are exptMod, exptModLimbs and loadUnsignedBytes. Longer work on secrets belongs
// into crypto/bignum/limbs.h and crypto/bignum/mod_exp.h; toLimbs and setLimbs lead there and back. Everything of a
// fixed length (signatures, coordinates, shared secrets) is written with toPaddedBytes or appendPaddedBytes.
#pragma once
#include <cstddef>
#include <cstdint>

#include "crypto/bignum/limbs.h"

namespace tolvane {

class DataBuffer;
class StringBuffer;

class mp_int {
 public:
  static constexpr int kNoMemory = -2;
  static constexpr int kInvalid = -3;

  mp_int() = default;
  explicit mp_int(uint64_t value) : m_inline(value), m_used(value != 0) {}
  mp_int(const mp_int& other);  // throws std::bad_alloc, as does the assignment
  mp_int& operator=(const mp_int& other);
  mp_int(mp_int&& other) noexcept { exchange(*this, other); }
  mp_int& operator=(mp_int&& other) noexcept;
  ~mp_int() { release(); }

  bool isZero() const { return m_used == 0; }
  bool isNegative() const { return m_negative; }
  bool isOdd() const { return m_used && (digits()[0] & 1); }
  bool bit(size_t index) const { return index / 64 < m_used && (digits()[index / 64] >> (index % 64) & 1); }

  static int copy(const mp_int& a, mp_int& b);
  static void exchange(mp_int& a, mp_int& b);
  static void zero(mp_int& a);  // wipes the old value
  static int setUint32(mp_int& a, uint32_t value);
  static int setPowerOfTwo(mp_int& a, int bitIndex);
  static int countBits(const mp_int& a);
  static int unsignedByteLength(const mp_int& a);

  // -1, 0 or 1.
  static int compareMagnitude(const mp_int& a, const mp_int& b);
  static int compare(const mp_int& a, const mp_int& b);
  static int compareDigit(const mp_int& a, uint64_t d);

  static int add(const mp_int& a, const mp_int& b, mp_int& c);
  static int sub(const mp_int& a, const mp_int& b, mp_int& c);
  static int addDigit(const mp_int& a, uint64_t d, mp_int& c);
  static int subDigit(const mp_int& a, uint64_t d, mp_int& c);
  static int mul(const mp_int& a, const mp_int& b, mp_int& c);
  static int mulDigit(const mp_int& a, uint64_t d, mp_int& c);
  // The quotient is cut towards zero and the remainder has the sign of a. Either output may be null.
  static int div(const mp_int& a, const mp_int& b, mp_int* quotient, mp_int* remainder);
  static int divDigit(const mp_int& a, uint64_t b, mp_int* quotient, uint64_t* remainder);  // remainder of |a|
  static uint64_t modDigit(const mp_int& a, uint64_t b);                                    // of |a|; 0 for b = 0

  // Shifts work on the magnitude; the sign stays.
  static int mulPow2(const mp_int& a, int bits, mp_int& c);
  static int divPow2(const mp_int& a, int bits, mp_int& c, mp_int* remainder = nullptr);
  static int modPow2(const mp_int& a, int bits, mp_int& c);
  static int mul2(const mp_int& a, mp_int& b) { return mulPow2(a, 1, b); }
  static int div2(const mp_int& a, mp_int& b) { return divPow2(a, 1, b); }

  // Modulo m > 0: the result lies from 0 to m - 1.
  static int mod(const mp_int& a, const mp_int& m, mp_int& c);
  static int mulMod(const mp_int& a, const mp_int& b, const mp_int& m, mp_int& c);
  static int sqrMod(const mp_int& a, const mp_int& m, mp_int& c) { return mulMod(a, a, m, c); }
  static int gcd(const mp_int& a, const mp_int& b, mp_int& c);
  // a^-1 mod m; -3 when there is none. For a secret a and a prime m, take crypto/bignum/mod_inverse.h instead.
  static int invMod(const mp_int& a, const mp_int& m, mp_int& c);

  // Y = G^X mod P. Constant time for odd P: only the lengths in limbs show. A negative X takes the inverse of G.
  static int exptMod(const mp_int& g, const mp_int& x, const mp_int& p, mp_int& y);
  static int exptModPublic(const mp_int& g, const mp_int& x, const mp_int& p, mp_int& y);  // faster for public numbers
  // For odd P and a secret X of fixed length, which doesn't even show its leading zeros. Those of Y do show.
  static int exptModLimbs(const mp_int& g, const Limb* x, size_t xLimbs, const mp_int& p, mp_int& y);

  // Trial division, then `rounds` (1 to 256) Miller-Rabin rounds to the bases 2, 3, 5 ... The result is in *result;
  // false means that the test could not run. Numbers from outside can be made to pass known bases: test them with
  // isPrimeRandom as well.
  static bool isPrime(const mp_int& a, int rounds, bool* result);
  static bool isPrimeRandom(const mp_int& a, int rounds, bool* result);  // Miller-Rabin rounds to random bases
  static bool hasSmallFactor(const mp_int& a);  // one of the first 256 primes, which may be the number itself
  // The tests to the bases first to end - 1, counted in the table of the first 256 primes.
  static bool millerRabinSmallPrimes(const mp_int& a, int first, int end, bool* result);

  // Big-endian bytes of the magnitude.
  static bool loadUnsignedBytes(mp_int& a, const void* bytes, size_t count);
  static bool appendUnsignedBytes(const mp_int& a, DataBuffer& out);             // no leading zeros; none for 0
  static bool toPaddedBytes(const mp_int& a, uint8_t* out, size_t size);         // false when it is longer
  static bool appendPaddedBytes(const mp_int& a, size_t size, DataBuffer& out);  // false when it is longer
  static bool setRandomBytes(mp_int& a, int count);
  static bool setRandomBelow(mp_int& a, const mp_int& limit);  // evenly from 2 to limit - 1; false when there is none
  // A secret of high.limbCount() limbs, evenly from low to high. False when there is none.
  static bool drawLimbs(Limb* out, const mp_int& low, const mp_int& high);

  // Text. Radix 2 to 64 with the digits 0-9 A-Z a-z + /; below radix 36 both cases are read.
  static bool loadRadixString(mp_int& a, const char* text, int radix);  // reads up to the first foreign character
  static int toRadixString(const mp_int& a, StringBuffer& out, int radix);
  static void toHexString(const mp_int& a, StringBuffer& out);  // an even number of digits
  static bool loadBase64(mp_int& a, const char* text);
  static bool loadBase64Url(mp_int& a, const char* text);
  static bool toBase64(const mp_int& a, StringBuffer& out);     // false for 0
  static bool toBase64Url(const mp_int& a, StringBuffer& out);  // false for 0

  // The magnitude as limbs, filled up with zeros; false when it has more than n.
  bool toLimbs(Limb* out, size_t n) const;
  bool setLimbs(const Limb* limbs, size_t n);
  size_t limbCount() const { return m_used; }
  const Limb* limbs() const { return digits(); }  // limbCount() of them

 private:
  Limb* digits() { return m_heap ? m_heap : &m_inline; }
  const Limb* digits() const { return m_heap ? m_heap : &m_inline; }
  bool grow(size_t n);                   // room for n limbs; the value stays
  void finish(size_t n, bool negative);  // n limbs were written
  void release();
  static int addSigned(const mp_int& a, const mp_int& b, bool bNegative, mp_int& c);
  static int power(const mp_int& g, const mp_int& x, const mp_int& p, bool isPublic, mp_int& y);
  static int oddPower(const mp_int& g, const Limb* x, size_t xLimbs, const mp_int& p, bool isPublic, mp_int& y);

  Limb* m_heap = nullptr;  // null: the number fits into m_inline
  Limb m_inline = 0;
  uint32_t m_capacity = 1;
  uint32_t m_used = 0;  // the top limb in use is never 0
  bool m_negative = false;
};

}  // namespace tolvane
