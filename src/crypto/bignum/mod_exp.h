// Arithmetic modulo an odd number, in constant time: products in Montgomery form, and powers.
// Numbers are limb arrays as in crypto/bignum/limbs.h, all as long as the modulus. Any thread may call the functions; a
// Montgomery object is used by one thread at a time.
#pragma once
#include "crypto/bignum/limbs.h"

namespace tolvane {

enum ModulusKind { kSecretModulus, kPublicModulus };  // a public one is set up faster

Limb negativeInverse(Limb m);  // -1/m mod 2^64 for odd m
// 2^exponent mod m for exponent >= 64 n. False when memory was missing.
bool powerOfTwoMod(Limb* r, size_t exponent, const Limb* m, size_t n, ModulusKind kind);

// Inside, x stands as x * R mod m with R = 2^(64 n). The product of two such numbers is one again, and the product of
// such a number and a plain one is plain.
class Montgomery {
 public:
  Montgomery(const Limb* m, size_t n, ModulusKind kind);  // m is odd; its bit length may show

  bool ok() { return m_m != nullptr; }  // false when memory was missing
  size_t size() const { return m_n; }
  const Limb* modulus() const { return m_m; }

  void mul(Limb* r, const Limb* a, const Limb* b);         // a * b / R mod m, for a * b < m * R
  void enter(Limb* r, const Limb* a) { mul(r, a, m_rr); }  // any a < R
  void leave(Limb* r, const Limb* a);
  void one(Limb* r) { leave(r, m_rr); }    // R mod m
  void reduce(Limb* r, const Limb* wide);  // wide mod m, plain, for 2 n limbs below m * R

  // x^e mod m. r is not x. False when memory was missing.
  bool power(Limb* r, const Limb* x, const Limb* e, size_t eLimbs);        // x and the result in Montgomery form
  bool powerPublic(Limb* r, const Limb* x, const Limb* e, size_t eLimbs);  // all plain; variable time

 private:
  void reduceProduct(Limb* r);  // what m_t holds, divided by R

  limbs::Scratch m_scratch;
  size_t m_n;
  Limb* m_m = nullptr;
  Limb* m_rr = nullptr;  // R^2 mod m
  Limb* m_t = nullptr;   // 2 n limbs for products
  Limb m_inverse = 0;    // -1/m mod 2^64
};

// base^exponent mod modulus, all plain. The base may be any number of n limbs.
struct PowerJob {
  Limb* result;
  const Limb* base;
  const Limb* exponent;
  const Limb* modulus;  // odd; its bit length may show
};
// One or two powers with the same lengths, side by side where the processor gains by it. Constant time.
bool powers(const PowerJob* jobs, size_t count, size_t n, size_t exponentLimbs);
// One power of public numbers, in variable time.
bool powerPublic(const PowerJob& job, size_t n, size_t exponentLimbs);

}  // namespace tolvane
