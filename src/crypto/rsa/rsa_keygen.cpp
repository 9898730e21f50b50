// New RSA keys, and the check of existing ones.
#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/bignum/mod_exp.h"
#include "crypto/random/random.h"
#include "crypto/rsa/rsa.h"

namespace tolvane {

using limbs::Scratch;

static constexpr int kPrimeRounds = 8;

// A random number of the wanted form without small factors.
static bool randomCandidate(size_t bytes, bool threeMod4, mp_int& candidate) {
  Scratch scratch(bytes / 8 + 1);
  uint8_t* number = reinterpret_cast<uint8_t*>(scratch.data());
  if (!number) return false;
  do {
    fillGlobalRandomBytes(bytes, number);
    // The two top bits give the product of two such primes its full length: each is at least 3/4
    // of its range, and 3/4 * 3/4 = 9/16 is above one half. Two primes of 128 bytes make exactly
    // 2048 bits.
    number[0] |= 0xC0;
    number[bytes - 1] |= threeMod4 ? 3 : 1;
    if (!mp_int::loadUnsignedBytes(candidate, number, bytes)) return false;
  } while (mp_int::hasSmallFactor(candidate));
  return true;
}

// 2^(a - 1) = 1 modulo a, for two numbers side by side.
static bool passBase2(const mp_int (&numbers)[2], bool (&passed)[2]) {
  const size_t n = numbers[0].limbCount();
  Scratch scratch(8 * n);
  Limb* next = scratch.data();
  if (!next) return false;
  PowerJob jobs[2];
  for (int i = 0; i < 2; ++i, next += 4 * n) {
    Limb *modulus = next, *exponent = next + n, *base = next + 2 * n;
    numbers[i].toLimbs(modulus, n);
    numbers[i].toLimbs(exponent, n);
    --exponent[0];  // the number is odd
    base[0] = 2;
    jobs[i] = {next + 3 * n, base, exponent, modulus};
  }
  if (!powers(jobs, 2, n, n)) return false;
  for (int i = 0; i < 2; ++i) {
    // A passing result is 1 and becomes all zeros. A lowest limb of 0 wraps to all ones, which
    // isn't zero either, so no borrow is needed.
    --jobs[i].result[0];
    passed[i] = limbs::maskIfZero(jobs[i].result, n);
  }
  return true;
}

// Draws candidates in pairs, since passBase2 takes two at once, and gives out the first that
// passes the full test. A negative length asks for a prime that is 3 modulo 4.
bool Rsa2::randomPrime(mp_int& prime, int bytes, LogBase& log) {
  const size_t size = size_t(bytes < 0 ? -int64_t(bytes) : bytes);
  if (size < 2 || size > 512) return refuse("length in bytes must be between 2 and 512 inclusive.", log);
  for (;;) {
    mp_int candidates[2];
    bool passed[2] = {true, true};
    for (mp_int& candidate : candidates) {
      if (!randomCandidate(size, bytes < 0, candidate)) return refuse("Failure in random number generation.", log);
    }
    // Small numbers are their own factors: the full test alone can tell.
    bool tested = size < 8 || passBase2(candidates, passed);
    for (int i = 0; i < 2 && tested; ++i) {
      bool isPrime = false;
      // A number that fails to base 2 is composite for certain and skips the costly test. Some
      // composites pass, so the full test has the last word.
      if (passed[i]) tested = mp_int::isPrime(candidates[i], kPrimeRounds, &isPrime);
      if (!isPrime) continue;
      mp_int::exchange(candidates[i], prime);
      return true;
    }
    if (!tested) return refuse("Failure in Miller-Rabin primality test.", log);
  }
}

// 1/e mod m for a small e, without a division by the secret m: the multiple of m that is -1 modulo e, plus 1, over e.
static bool inverseOfSmall(uint64_t e, const mp_int& m, mp_int& result) {
  // With e = 3 and m = 10: m mod e is 1, its inverse 1, the factor 3 - 1 = 2, and (10 * 2 + 1) / 3
  // = 7; indeed 3 * 7 = 21 = 1 modulo 10. Fails where e and m share a factor.
  mp_int factor;
  if (mp_int::invMod(mp_int(mp_int::modDigit(m, e)), mp_int(e), factor)) return false;
  mp_int::sub(mp_int(e), factor, factor);
  return mp_int::mul(m, factor, factor) == 0 && mp_int::addDigit(factor, 1, factor) == 0 &&
         mp_int::divDigit(factor, e, &result, nullptr) == 0;
}

// 1/q mod p, as a power, since p is prime.
static bool inverseModPrime(const mp_int& q, const mp_int& p, mp_int& result) {
  // By Fermat's theorem the power is p - 2: for p = 7 and q = 3, 3^5 = 243 = 5 modulo 7, and 3 * 5
  // = 15 = 1.
  mp_int exponent;
  return mp_int::subDigit(p, 2, exponent) == 0 && mp_int::exptMod(q, exponent, p, result) == 0;
}

// p and q must not be numbers of key itself, which is emptied before they are read. dP and dQ come
// straight from e: 1/e modulo p - 1 equals d mod p - 1, as p - 1 divides phi.
bool Rsa2::keyFromPrimes(const mp_int& p, const mp_int& q, uint32_t exponent, rsa_key& key) {
  mp_int p1, q1, phi;
  key.clear();
  const bool made = exponent > 1 && mp_int::subDigit(p, 1, p1) == 0 && mp_int::subDigit(q, 1, q1) == 0 &&
                    mp_int::mul(p1, q1, phi) == 0 && mp_int::setUint32(key.e, exponent) == 0 &&
                    mp_int::mul(p, q, key.n) == 0 && inverseOfSmall(exponent, phi, key.d) &&
                    inverseOfSmall(exponent, p1, key.dP) && inverseOfSmall(exponent, q1, key.dQ) &&
                    inverseModPrime(q, p, key.qInv) && mp_int::copy(p, key.p) == 0 && mp_int::copy(q, key.q) == 0;
  if (!made) {
    key.clear();
    return false;
  }
  key.keyType = 1;
  return true;
}

// Takes d and qInv as given and derives the rest; whether they fit the primes is for verifyKey to
// tell.
bool Rsa2::keyFromComponents(const mp_int& p, const mp_int& q, uint32_t exponent, const mp_int& d, const mp_int& qInv,
                             rsa_key& key) {
  mp_int p1, q1;
  key.clear();
  const bool made = mp_int::subDigit(p, 1, p1) == 0 && mp_int::subDigit(q, 1, q1) == 0 &&
                    mp_int::mul(p, q, key.n) == 0 && mp_int::setUint32(key.e, exponent) == 0 &&
                    mp_int::copy(d, key.d) == 0 && mp_int::copy(qInv, key.qInv) == 0 &&
                    mp_int::mod(d, p1, key.dP) == 0 && mp_int::mod(d, q1, key.dQ) == 0 && mp_int::copy(p, key.p) == 0 &&
                    mp_int::copy(q, key.q) == 0;
  if (!made) {
    key.clear();
    return false;
  }
  key.keyType = 1;
  return true;
}

bool Rsa2::generateKey(uint32_t modulusBytes, uint32_t exponent, rsa_key& key, LogBase& log) {
  // Half of these limits, 32 to 512 bytes, lies within what randomPrime accepts. An odd size is
  // rounded down: 65 gives two primes of 32 bytes.
  if (modulusBytes < 64 || modulusBytes > 1024) {
    log.LogError("invalid modulus size");
    log.LogDataUint32("modulusSize", modulusBytes);
    return false;
  }
  // Read as signed, so that 2^31 and above are refused too. An even exponent has no inverse,
  // because p - 1 is even.
  if (int32_t(exponent) < 3 || exponent % 2 == 0) {
    log.LogError("invalid exponent");
    log.LogDataUint32("exponent", exponent);
    return false;
  }
  mp_int primes[2];
  for (int i = 0; i < 2; ++i) {
    mp_int common;
    // The gcd is taken with (p - 1) mod e. For e = 3, p = 7 gives (1 + 2) % 3 = 0 and a gcd of 3,
    // so another prime is drawn; p = 11 gives (2 + 2) % 3 = 1 and is kept.
    do {
      if (!randomPrime(primes[i], int(modulusBytes / 2), log)) {
        log.LogError(i == 0 ? "Failed to generate random prime (p)" : "Failed to generate random prime (q)");
        log.LogDataUint32("size", modulusBytes);
        return false;
      }
      // e must have no factor in common with p - 1.
      if (mp_int::gcd(mp_int(exponent), mp_int((mp_int::modDigit(primes[i], exponent) + exponent - 1) % exponent),
                      common)) {
        return false;
      }
    } while (mp_int::compareDigit(common, 1) != 0);
  }
  return keyFromPrimes(primes[0], primes[1], exponent, key);
}

// a * b = 1 modulo m
static bool areInverse(const mp_int& a, const mp_int& b, const mp_int& m) {
  mp_int product;
  return mp_int::mulMod(a, b, m, product) == 0 && mp_int::compareDigit(product, 1) == 0;
}

bool Rsa2::verifyKey(const rsa_key& key, LogBase& log) {
  if (!key.isPrivate()) return true;
  if (std::max(key.p.limbCount(), key.q.limbCount()) > limbs::kMaxLimbs)
    return refuse("Invalid or too large RSA key.", log);
  const auto isPrime = [](const mp_int& number) {
    bool prime;
    return mp_int::isPrime(number, kPrimeRounds, &prime) && prime && mp_int::isPrimeRandom(number, 16, &prime) && prime;
  };
  const bool pPrime = isPrime(key.p);
  if (!pPrime || !isPrime(key.q)) {
    log.LogError(pPrime ? "Q is not prime." : "P is not prime.");
    return false;
  }
  mp_int p1, q1, n, dP, dQ;
  if (mp_int::subDigit(key.p, 1, p1) || mp_int::subDigit(key.q, 1, q1) || mp_int::mul(key.p, key.q, n) ||
      mp_int::mod(key.d, p1, dP) || mp_int::mod(key.d, q1, dQ)) {
    return refuse("RSA key verification failed (1)", log);
  }
  bool same = true;
  const auto check = [&same, &log](bool right, const char* message) {
    if (!right) log.LogError(message);
    same = same && right;
  };
  // Checked modulo p - 1 and q - 1, not against one value, since several d are right: for p = 5, q
  // = 11 and e = 3 both 27 and 7 pass.
  check(areInverse(key.e, key.d, p1) && areInverse(key.e, key.d, q1), "D is different.");
  check(mp_int::compare(key.n, n) == 0, "N is different.");
  check(mp_int::compare(key.dP, dP) == 0, "DP is different.");
  check(mp_int::compare(key.dQ, dQ) == 0, "DQ is different.");
  // The product alone would also accept qInv + p, hence the bound.
  check(areInverse(key.qInv, key.q, key.p) && mp_int::compare(key.qInv, key.p) < 0, "InverseQ is different.");
  if (!same) log.LogError("RSA key verification failed (2)");
  return same;
}

}  // namespace tolvane
