// Tests for primes. Those of secret candidates show how often 2 divides a - 1, and nothing else.
#include <array>

#include "crypto/bignum/mod_exp.h"
#include "crypto/bignum/mp_int.h"

namespace tolvane {

using limbs::Scratch;

static constexpr std::array<uint32_t, 256> smallPrimes() {
  std::array<uint32_t, 256> primes{};
  size_t count = 0;
  for (uint32_t n = 2; count < primes.size(); ++n) {
    bool divided = false;
    for (size_t i = 0; i < count && !divided; ++i) divided = n % primes[i] == 0;
    if (!divided) primes[count++] = n;
  }
  return primes;
}
static constexpr std::array<uint32_t, 256> kSmallPrimes = smallPrimes();
static_assert(kSmallPrimes.back() == 1619);

// One division by a product of small primes answers for all of them.
bool mp_int::hasSmallFactor(const mp_int& a) {
  for (size_t i = 0; i < kSmallPrimes.size();) {
    uint64_t product = 1;
    const size_t first = i;
    while (i < kSmallPrimes.size() && product < UINT64_MAX / kSmallPrimes[i]) product *= kSmallPrimes[i++];
    const uint64_t rest = modDigit(a, product);
    for (size_t j = first; j < i; ++j) {
      if (rest % kSmallPrimes[j] == 0) return true;
    }
  }
  return false;
}

namespace {

// a - 1 = 2^s * r with r odd. A prime a gives base^r = 1, or -1 after up to s - 1 squarings.
class MillerRabin {
 public:
  explicit MillerRabin(const mp_int& a)  // odd, 3 at least
      : m_n(a.limbCount()), m_scratch(6 * m_n), m_field(toLimbs(a), m_n, kSecretModulus) {
    if (!ok()) return;
    m_field.one(one());
    limbs::sub(minusOne(), m_modulus, one(), m_n);
    mp_int r;
    mp_int::subDigit(a, 1, r);
    while (!r.bit(size_t(m_s))) ++m_s;
    mp_int::divPow2(r, m_s, r);
    r.toLimbs(exponent(), m_n);
  }

  bool ok() { return m_modulus && m_field.ok(); }

  // 1: passed, 0: a is composite, or a negative result code.
  int test(const mp_int& base, const mp_int& a) {
    mp_int reduced;
    if (const int code = mp_int::mod(base, a, reduced)) return code;
    if (reduced.isZero()) return 1;  // a divides the base, which tells nothing
    reduced.toLimbs(x(), m_n);
    const PowerJob job{y(), x(), exponent(), m_modulus};
    if (!powers(&job, 1, m_n, m_n)) return mp_int::kNoMemory;
    m_field.enter(y(), y());
    Limb passed = limbs::maskIfEqual(y(), one(), m_n) | limbs::maskIfEqual(y(), minusOne(), m_n);
    for (int i = 1; i < m_s; ++i) {
      m_field.mul(y(), y(), y());
      passed |= limbs::maskIfEqual(y(), minusOne(), m_n);
    }
    return passed != 0;
  }

 private:
  const Limb* toLimbs(const mp_int& a) {
    static constexpr Limb kUnused = 1;
    m_modulus = m_scratch.data();
    if (!m_modulus) return &kUnused;
    a.toLimbs(m_modulus, m_n);
    return m_modulus;
  }
  Limb* one() { return m_modulus + m_n; }
  Limb* minusOne() { return m_modulus + 2 * m_n; }
  Limb* exponent() { return m_modulus + 3 * m_n; }
  Limb* x() { return m_modulus + 4 * m_n; }
  Limb* y() { return m_modulus + 5 * m_n; }

  size_t m_n;
  Scratch m_scratch;
  Limb* m_modulus = nullptr;
  Montgomery m_field;
  int m_s = 0;
};

}  // namespace

bool mp_int::millerRabinSmallPrimes(const mp_int& a, int first, int end, bool* result) {
  *result = false;
  first = first < 0 ? 0 : first;
  end = end > int(kSmallPrimes.size()) ? int(kSmallPrimes.size()) : end;
  if (first >= end) return *result = true;
  if (!a.isOdd() || compareDigit(a, 3) < 0) return true;
  MillerRabin rounds(a);
  if (!rounds.ok()) return false;
  for (int i = first; i < end; ++i) {
    const int passed = rounds.test(mp_int(kSmallPrimes[size_t(i)]), a);
    if (passed < 1) return passed == 0;
  }
  return *result = true;
}

bool mp_int::isPrime(const mp_int& a, int rounds, bool* result) {
  *result = false;
  if (rounds < 1 || rounds > 256) return false;
  if (compareDigit(a, 2) < 0) return true;
  if (compareDigit(a, kSmallPrimes.back()) <= 0) {
    for (const uint32_t prime : kSmallPrimes) *result |= compareDigit(a, prime) == 0;
    return true;
  }
  return hasSmallFactor(a) || millerRabinSmallPrimes(a, 0, rounds, result);
}

bool mp_int::isPrimeRandom(const mp_int& a, int rounds, bool* result) {
  *result = false;
  if (compareDigit(a, 5) < 0) return isPrime(a, 1, result);
  if (!a.isOdd()) return true;
  MillerRabin test(a);
  if (!test.ok()) return false;
  mp_int range, base;
  if (subDigit(a, 3, range)) return false;
  for (int i = 0; i < rounds; ++i) {
    // From 2 to a - 2, with 8 bytes more than needed, so that all are as good as equally likely.
    if (!setRandomBytes(base, unsignedByteLength(a) + 8) || mod(base, range, base) || addDigit(base, 2, base)) {
      return false;
    }
    const int passed = test.test(base, a);
    if (passed < 1) return passed == 0;
  }
  return *result = true;
}

}  // namespace tolvane
