/*
 * Raises a block to the public or private exponent modulo n. rsaBlockPower checks the key and the
 * input, turns the bytes into limbs and stores the result at the full length of the modulus. A
 * private power is first computed over the two primes, then checked with the public exponent, and
 * computed again with plain d if that check fails. The two wrappers at the end serve input in the
 * opposite byte order.
 */
#include "crypto/rsa/rsa_power.h"

#include <algorithm>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "crypto/bignum/mod_exp.h"
#include "crypto/rsa/rsa.h"

namespace tolvane {

using limbs::Scratch;

// Both halves have k limbs: room for the longer prime. The primes may stand in any order.
static bool powerOverPrimes(const rsa_key& key, const Limb* x, Limb* result, size_t n) {
  const size_t k = std::max(key.p.limbCount(), key.q.limbCount());
  // x has n limbs and must fit into wide, which has 2 * k. A key of three equal primes fails here,
  // for instance with n = 48 and k = 16, and privatePower goes on with d.
  if (!key.p.isOdd() || !key.q.isOdd() || 2 * k < n) return false;
  Scratch scratch(12 * k);
  Limb* next = scratch.data();
  if (!next) return false;
  const auto take = [&next, k](size_t parts) { return next += parts * k, next - parts * k; };
  Limb *p = take(1), *q = take(1), *dP = take(1), *dQ = take(1), *qInv = take(1);
  Limb *xp = take(1), *xq = take(1), *wide = take(2), *difference = take(1);
  if (!key.p.toLimbs(p, k) || !key.q.toLimbs(q, k) || !key.dP.toLimbs(dP, k) || !key.dQ.toLimbs(dQ, k) ||
      !key.qInv.toLimbs(qInv, k)) {
    return false;
  }
  Montgomery overP(p, k, kSecretModulus), overQ(q, k, kSecretModulus);
  if (!overP.ok() || !overQ.ok()) return false;
  // Limbs of wide above n aren't written; they count on the scratch starting as zeros.
  limbs::copy(wide, x, n);
  overP.reduce(xp, wide);
  overQ.reduce(xq, wide);
  const PowerJob jobs[2] = {{xp, xp, dP, p}, {xq, xq, dQ, q}};
  if (!powers(jobs, 2, k, k)) return false;

  // result = xq + q * ((xp - xq) / q mod p)
  overP.enter(xp, xp);
  // Brings xq below p as subMod needs it, since q may be the larger prime. For p = 5, q = 11, xp =
  // 3 and xq = 6: 3 - 6 = 2 modulo 5, times qInv = 1 is 2, and 6 + 11 * 2 = 28.
  overP.enter(difference, xq);
  limbs::subMod(difference, xp, difference, p, k);
  // One factor is in Montgomery form and the other plain, so the product comes out plain.
  overP.mul(difference, difference, qInv);
  limbs::mul(wide, difference, k, q, k);
  Limb carry = limbs::add(wide, wide, xq, k);
  // Carries on through all the upper limbs, whether or not there is a carry, to keep the time
  // constant.
  for (size_t i = k; i < 2 * k; ++i) {
    wide[i] += carry;
    carry &= limbs::maskIfZero(wide[i]) & 1;
  }
  limbs::copy(result, wide, n);
  return true;
}

// result^e = x
static bool isRight(const rsa_key& key, const Limb* modulus, const Limb* x, const Limb* result, size_t n) {
  Scratch scratch(n + key.e.limbCount());
  Limb *check = scratch.data(), *e = check + n;
  if (!check || key.e.isZero() || !key.e.toLimbs(e, key.e.limbCount())) return false;
  return powerPublic({check, result, e, modulus}, n, key.e.limbCount()) &&
         limbs::reveal(limbs::maskIfEqual(check, x, n));
}

// x^d mod n, for x < n; both have as many limbs as the modulus. Constant time. The result is checked with the public
// exponent before it is given out, since one wrong bit would tell the primes. False when no right one was found.
static bool privatePower(const rsa_key& key, const Limb* x, Limb* result) {
  const size_t n = key.n.limbCount();
  Scratch scratch(3 * n);
  Limb *modulus = scratch.data(), *d = modulus + n, *found = modulus + 2 * n;
  if (!modulus || !key.n.isOdd()) return false;
  key.n.toLimbs(modulus, n);
  bool right = powerOverPrimes(key, x, found, n) && isRight(key, modulus, x, found, n);
  if (!right && key.d.toLimbs(d, n)) {  // a fault, or a key whose parts don't belong together
    const PowerJob job{found, x, d, modulus};
    right = powers(&job, 1, n, n) && isRight(key, modulus, x, found, n);
  }
  if (right) limbs::copy(result, found, n);
  return right;
}

// A foreign key may not keep the process busy for hours.
static bool isUsableKey(const rsa_key& key, LogBase& log) {
  constexpr int kShortModulusBits = 3072, kShortExponentBits = 64;
  const int bits = mp_int::countBits(key.n);
  // The time of a public power grows with both lengths, so a long exponent is accepted just with a
  // modulus of up to 3072 bits. Without a loaded key n is 0, thus even, and refused below.
  const bool fits = key.n.limbCount() <= limbs::kMaxLimbs &&
                    mp_int::countBits(key.e) <= (bits <= kShortModulusBits ? bits : kShortExponentBits) &&
                    mp_int::countBits(key.p) <= bits && mp_int::countBits(key.q) <= bits;
  if (fits && key.n.isOdd()) return true;
  log.LogError("Invalid or too large RSA key.");
  log.LogDataLong("modulus_bitlen", bits);
  log.LogDataLong("exponent_bitlen", mp_int::countBits(key.e));
  return false;
}

// input must not lie in out, which is emptied first.
bool rsaBlockPower(const void* input, size_t inputLen, int keyType, const rsa_key& key, DataBuffer& out, LogBase& log) {
  out.clear();
  if (keyType == Rsa2::kPrivateKey && !key.isPrivate()) return refuse("Private key required, but not provided", log);
  if (keyType != Rsa2::kPublicKey && keyType != Rsa2::kPrivateKey)
    return refuse("Invalid public/private key choice", log);
  if (!isUsableKey(key, log)) return false;
  const size_t n = key.n.limbCount(), k = size_t(mp_int::unsignedByteLength(key.n));
  const uint8_t* bytes = static_cast<const uint8_t*>(input);
  while (inputLen > 8 * n && *bytes == 0) ++bytes, --inputLen;
  Scratch scratch(3 * n + key.e.limbCount());
  Limb *x = scratch.data(), *result = x + n, *modulus = x + 2 * n, *e = x + 3 * n;
  if (!x) return false;
  key.n.toLimbs(modulus, n);
  key.e.toLimbs(e, key.e.limbCount());
  limbs::loadBytes(x, n, bytes, inputLen);
  const Limb equal = limbs::maskIfEqual(x, modulus, n);
  if (inputLen > 8 * n || !(limbs::maskIfBelow(x, modulus, n) | equal)) return refuse("Invalid RSA input value", log);
  // An input equal to the modulus counts as its remainder, 0; anything larger was refused.
  if (equal) limbs::clear(x, n);
  if (keyType == Rsa2::kPublicKey) {
    const bool hasExponent = !key.e.isZero();
    if (!hasExponent || !powerPublic({result, x, e, modulus}, n, key.e.limbCount()))
      return refuse("Modular exponentiation (A) failed", log);
  } else if (!privatePower(key, x, result)) {
    return refuse("Modular exponentiation (1) failed", log);
  }
  if (!out.ensureBuffer(k)) return false;
  // Keeps leading zeros, so 2048 bits always give 256 bytes, as oaep_decode requires.
  limbs::storeBytes(out.getData(), k, result, n);
  out.setDataSize(uint32_t(k));
  return true;
}

bool rsaBlockPowerReversed(const void* input, size_t inputLen, int keyType, const rsa_key& key, DataBuffer& out,
                           LogBase& log) {
  DataBuffer copy;
  if (!copy.append(input, inputLen)) return false;
  copy.reverseBytes();
  return rsaBlockPower(copy.getData(), copy.getSize(), keyType, key, out, log);
}

// The first order that computes wins. A reversed block that happens to lie below the modulus is
// taken as it stands, and reversed stays false.
bool rsaBlockPowerRetryReversed(const void* input, size_t inputLen, int keyType, const rsa_key& key, DataBuffer& out,
                                bool& reversed, LogBase& log) {
  reversed = false;
  if (rsaBlockPower(input, inputLen, keyType, key, out, log)) return true;
  if (!rsaBlockPowerReversed(input, inputLen, keyType, key, out, log))
    return refuse("Modular exponentiation failed.", log);
  return reversed = true;
}

}  // namespace tolvane
