// DSA: new keys, their check, and signatures.
#include "crypto/dsa/dsa.h"

#include <algorithm>
#include <array>
#include <new>

#include "core/log/refuse.h"
#include "crypto/bignum/mod_exp.h"
#include "crypto/bignum/mod_inverse.h"
#include "crypto/dsa/signature_pair.h"
#include "crypto/hash/sha.h"
#include "crypto/keys/ssh_wire.h"
#include "crypto/random/random.h"
#include "crypto/rsa/rsa.h"
#include "crypto/secret.h"

namespace tolvane {

// In bytes. The cofactor is the m in p = q m + 1, so a generated p has at most 511 + 511 = 1022
// bytes.
static constexpr uint32_t kMinGroupSize = 16, kMaxGroupSize = 511, kMaxCofactorSize = 511;
static constexpr uint32_t kSha1Size = 20;  // also that of q in the first standard, and so in SSH
static constexpr int kPrimeRounds = 8, kRandomPrimeRounds = 16;
static constexpr int kMaxAttempts = 100;  // a sound key needs one

dsa_key* dsa_key::createNew() { return new (std::nothrow) dsa_key; }

// Afterwards the key counts as public, whereas a newly constructed one starts with keyType 1. Code
// that fills in a private key after this must set the type itself.
void dsa_key::clear() {
  keyType = 0;
  groupSize = kSha1Size;
  for (mp_int* number : {&p, &q, &g, &y, &x}) mp_int::zero(*number);
  clearKeyAttributes();
}

// Stops at the first number that cannot be copied, so after false the key is a mixture of old and
// new and must not be used.
bool dsa_key::copyFrom(const dsa_key& other) {
  if (this == &other) return true;
  keyType = other.keyType;
  groupSize = other.groupSize;
  copyKeyAttributes(other);
  return std::ranges::all_of(std::array{&dsa_key::p, &dsa_key::q, &dsa_key::g, &dsa_key::y, &dsa_key::x},
                             [&](auto number) { return mp_int::copy(other.*number, this->*number) == 0; });
}

static bool liesBetweenOneAnd(const mp_int& number, const mp_int& limit) {
  return mp_int::compareDigit(number, 1) > 0 && mp_int::compare(number, limit) < 0;
}

// Numbers from outside could keep the process busy for hours.
static bool hasBearableSize(const dsa_key& key, LogBase& log) {
  if (key.p.limbCount() <= limbs::kMaxLimbs && uint32_t(mp_int::unsignedByteLength(key.q)) <= kMaxGroupSize)
    return true;
  log.LogDataLong("pBits", mp_int::countBits(key.p));
  return refuse("The DSA key is too large.", "qBits", mp_int::countBits(key.q), log);
}

// A cheap gate before arithmetic: Montgomery reduction needs odd moduli. It does not test for
// primes; p = 21, q = 11, g = 4 would pass. checkGroup does the full test.
static bool hasUsableGroup(const dsa_key& key, LogBase& log) {
  if (!hasBearableSize(key, log)) return false;
  return (key.p.isOdd() && key.q.isOdd() && liesBetweenOneAnd(key.q, key.p) && liesBetweenOneAnd(key.g, key.p)) ||
         refuse("Invalid DSA parameters: p and q must be odd, and q and g between 1 and p.", log);
}

// y = g^x mod p; with p = 23, q = 11, g = 4 and x = 3 that is 64 mod 23 = 18. The exponent is
// private, so this uses exptMod and not the exptModPublic that serves public exponents elsewhere
// here.
bool dsa_key::computePublicValue(LogBase& log) {
  if (!hasUsableGroup(*this, log)) return false;
  if (x.limbCount() > limbs::kMaxLimbs) return refuse("The private value of the DSA key is too large.", log);
  return mp_int::exptMod(g, x, p, y) == 0;
}

// The check of a key.

// Composites can be made to pass the fixed bases, but not random ones.
static bool isPrime(const mp_int& number) {
  bool passed;
  return mp_int::isPrime(number, kPrimeRounds, &passed) && passed &&
         mp_int::isPrimeRandom(number, kRandomPrimeRounds, &passed) && passed;
}

// Hands the result back so that tests can be chained with &&: the first failure logs its number
// and ends the chain.
static bool report(bool passed, int test, const char* praise, LogBase& log) {
  if (!passed) log.LogDataLong("TestFailed", test);
  if (passed && praise) log.LogInfo(praise);
  return passed;
}

// Tests number^q mod p = 1. Since q is prime, the order is then 1 or q, and callers exclude the
// number 1 beforehand. For p = 23 and q = 11, 4 passes because 4^11 mod 23 = 1.
static bool hasOrderQ(const mp_int& number, const dsa_key& key) {
  mp_int power;
  return mp_int::exptModPublic(number, key.q, key.p, power) == 0 && mp_int::compareDigit(power, 1) == 0;
}

static bool checkGroup(const dsa_key& key, LogBase& log) {
  log.LogInfo("Verifying key...");
  // Comes before the prime tests, whose cost grows steeply with the length of the numbers.
  if (!hasBearableSize(key, log)) return false;
  if (!isPrime(key.q)) return refuse("q is not prime", log);
  log.LogInfo("Good, Q is prime as expected.");
  if (!isPrime(key.p)) return refuse("p is not prime", log);
  log.LogInfo("Good, P is prime as expected.");
  mp_int pMinus1, rest;
  // g must stay below p - 1, because p - 1 is -1 modulo p and has order 2. A rest of 0 means that
  // q divides p - 1, without which no subgroup of order q exists: 22 mod 11 = 0 for p = 23.
  return mp_int::subDigit(key.p, 1, pMinus1) == 0 && mp_int::mod(pMinus1, key.q, rest) == 0 &&
         report(mp_int::compareDigit(key.g, 1) > 0, 1, nullptr, log) &&
         report(mp_int::compare(key.g, pMinus1) < 0, 2, "Good, G is not -1, 0, or 1, and is less than P", log) &&
         report(rest.isZero(), 4, "Good, P-1/Q has 0 remainder.", log) &&
         report(hasOrderQ(key.g, key), 5, "Good, G^Q = 1", log);
}

// Relies on checkGroup having passed, because hasOrderQ proves the order only for a prime q.
static bool checkPublicValue(const dsa_key& key, LogBase& log) {
  mp_int pMinus1;
  const bool valid = mp_int::subDigit(key.p, 1, pMinus1) == 0 &&
                     report(liesBetweenOneAnd(key.y, pMinus1), 3, "Good, Y is between 1 and P-1", log) &&
                     report(hasOrderQ(key.y, key), 6, "Good, Y^Q = 1", log);
  if (valid) log.LogInfo("Key is valid.");
  return valid;
}

bool dsaVerifyKey(const dsa_key& key, LogBase& log) { return checkGroup(key, log) && checkPublicValue(key, log); }

// New keys.

static bool makeKeyPair(uint32_t groupSize, dsa_key& key, LogBase& log) {
  key.groupSize = groupSize;
  key.keyType = 1;
  return hasUsableGroup(key, log) && mp_int::setRandomBelow(key.x, key.q) && key.computePublicValue(log);
}

// Looks for a prime p = q m + 1, upwards from a random even m. isPrime stays false when p grew too long before.
static bool searchModulus(uint32_t groupSize, uint32_t modulusSize, dsa_key& key, mp_int& m, bool& isPrime,
                          LogBase& log) {
  DataBuffer bytes;
  // The caller has ensured groupSize < modulusSize, so there is at least one byte to mask. Sizes
  // 20 and 128 give an m of 108 bytes.
  if (!appendGlobalRandomBytesLog(modulusSize - groupSize, bytes, log)) return false;
  bytes.getData()[0] |= 0xC0;  // with the top two bits of q, p has its full length
  // An even m makes q m even and so p odd. The step of 2 below keeps it that way.
  bytes.getData()[bytes.getSize() - 1] &= 0xFE;
  if (!mp_int::loadUnsignedBytes(m, bytes.getData(), bytes.getSize())) return false;
  for (;;) {
    if (mp_int::mul(key.q, m, key.p) || mp_int::addDigit(key.p, 1, key.p)) return false;
    // Returning true with isPrime still false makes dsaMakeKey start again with a new q, as
    // opposed to false, which ends the generation.
    if (key.getBitLength() > 8 * modulusSize) return true;
    if (!mp_int::isPrime(key.p, kPrimeRounds, &isPrime)) return false;
    if (isPrime) return true;
    if (mp_int::addDigit(m, 2, m)) return false;
  }
}

bool dsaMakeKey(uint32_t groupSize, uint32_t modulusSize, dsa_key& key, LogBase& log) {
  // groupSize >= modulusSize is tested before the subtraction, which would wrap around in unsigned
  // arithmetic. With a q of 20 bytes, p may have up to 531.
  if (groupSize < kMinGroupSize || groupSize > kMaxGroupSize || groupSize >= modulusSize ||
      modulusSize - groupSize > kMaxCofactorSize) {
    log.LogError("Invalid group size / modulus size");
    log.LogDataLong("GroupSize", int32_t(groupSize));
    log.LogDataLong("ModulusSize", int32_t(modulusSize));
    return false;
  }
  mp_int m;
  for (bool isPrime = false; !isPrime;) {
    if (!Rsa2::randomPrime(key.q, int(groupSize), log)) return refuse("Failed to generate prime (Q)", log);
    if (!searchModulus(groupSize, modulusSize, key, m, isPrime, log)) return refuse("MP Error 2", log);
  }
  // g = h^m mod p has g^q = h^(p-1) = 1 by Fermat. If the result is 1 it generates nothing, and
  // the next h is tried. For p = 23, q = 11 and m = 2, h = 2 gives g = 4.
  uint64_t h = 2;
  do {
    if (mp_int::exptModPublic(mp_int(h++), m, key.p, key.g)) return false;
  } while (mp_int::compareDigit(key.g, 1) == 0);
  return makeKeyPair(groupSize, key, log);
}

bool dsaMakeKeyFromParams(const DataBuffer& paramsDer, uint32_t groupSize, dsa_key& key, LogBase& log) {
  return DsaDerToKeyParams(paramsDer, key, log) && makeKeyPair(groupSize, key, log);
}

// Also reads the private x, hence SecretBytes. On bad or empty hex the log gets the name of the
// number, not its digits.
static bool loadHex(const char* name, const char* hex, mp_int& out, LogBase& log) {
  SecretBytes bytes;
  if (bytes.appendEncoded(hex, "hex") && !bytes.isEmpty()) {
    return mp_int::loadUnsignedBytes(out, bytes.getData(), bytes.getSize());
  }
  return refuse("Invalid hex input.", "number", name, log);
}

static bool setGroup(uint32_t groupSize, const char* p, const char* q, const char* g, dsa_key& key, LogBase& log) {
  // Must precede the other assignments, as it resets groupSize to 20 and zeroes all the numbers.
  // It also sets keyType to 0, which dsaSetPubKeyExplicit leaves so.
  key.clear();
  key.groupSize = groupSize;
  return loadHex("p", p, key.p, log) && loadHex("q", q, key.q, log) && loadHex("g", g, key.g, log);
}

bool dsaSetKeyExplicit(uint32_t groupSize, const char* p, const char* q, const char* g, const char* x, dsa_key& key,
                       LogBase& log) {
  if (!setGroup(groupSize, p, q, g, key, log) || !loadHex("x", x, key.x, log)) return false;
  key.keyType = 1;
  // The group is proven before y is computed in it. The last check also catches an x that is 0 or
  // a multiple of q, since y is then 1: with q = 11, x = 11 fails test 3.
  return checkGroup(key, log) && key.computePublicValue(log) && checkPublicValue(key, log);
}

bool dsaSetPubKeyExplicit(uint32_t groupSize, const char* p, const char* q, const char* g, const char* y, dsa_key& key,
                          LogBase& log) {
  return setGroup(groupSize, p, q, g, key, log) && loadHex("y", y, key.y, log) && dsaVerifyKey(key, log);
}

// Signatures.

// r = (g^k mod p) mod q. g^k is no secret: whoever checks the signature computes it.
static bool computeR(const dsa_key& key, const Limb* k, mp_int& r) {
  return mp_int::exptModLimbs(key.g, k, key.q.limbCount(), key.p, r) == 0 && mp_int::mod(r, key.q, r) == 0;
}

// s = (x r + h) / k mod q
static bool computeS(const dsa_key& key, const Limb* k, const mp_int& r, const mp_int& h, mp_int& s) {
  const size_t n = key.q.limbCount();
  Montgomery field(key.q.limbs(), n, kPublicModulus);
  limbs::Scratch scratch(2 * n);
  Limb *sum = scratch.data(), *next = sum + n;
  mp_int reduced;
  if (!sum || !field.ok()) return false;
  // An x that does not go into the n limbs of q is reduced first; s depends only on x mod q.
  if (!key.x.toLimbs(sum, n) && (mp_int::mod(key.x, key.q, reduced) || !reduced.toLimbs(sum, n))) return false;
  // Entering the field multiplies x by the Montgomery factor, and mul divides by it once. With r
  // left in plain form, the product is therefore plain x r mod q, ready for h to be added. The
  // inverse of k is treated the same way below.
  field.enter(sum, sum);
  r.toLimbs(next, n);
  field.mul(sum, sum, next);
  if (mp_int::mod(h, key.q, reduced) || !reduced.toLimbs(next, n)) return false;
  limbs::addMod(sum, sum, next, key.q.limbs(), n);
  invertMod(next, k, key.q.limbs(), n);
  field.enter(next, next);
  field.mul(sum, sum, next);
  limbs::publish(sum, n);
  return s.setLimbs(sum, n);
}

bool dsaSignHashRaw(const void* hash, size_t hashLen, mp_int& r, mp_int& s, const dsa_key& key, LogBase& log) {
  if (!hash || !hashLen) return refuse("null input for DSA sign hash raw", log);
  if (!key.isPrivate()) return refuse("Must use a private key to create DSA signature.", log);
  if (key.groupSize > kMaxGroupSize) return refuse("DSA group order size out of range", log);
  mp_int h, highest;
  // Only as many leading bits of the hash count as q has: a 256-bit hash with a 160-bit q
  // contributes its first 160. highest is q - 1, the upper bound for k.
  if (!hasUsableGroup(key, log) || !leftmostBits(hash, hashLen, size_t(mp_int::countBits(key.q)), h) ||
      mp_int::subDigit(key.q, 1, highest)) {
    return false;
  }
  limbs::Scratch k(key.q.limbCount());
  // Each attempt draws a new secret k, because two signatures with the same k and different hashes
  // reveal x. A zero r or s is unusable and leads to another attempt. The limit ends the loop for
  // a group where zero keeps coming back.
  for (int attempt = 0; attempt < kMaxAttempts; ++attempt) {
    if (!k.data() || !mp_int::drawLimbs(k.data(), mp_int(1), highest))
      return refuse("Failed to generate random k", log);
    if (!computeR(key, k.data(), r) || !computeS(key, k.data(), r, h, s)) return false;
    if (!r.isZero() && !s.isZero()) return true;
  }
  return refuse("The DSA key gives no valid signature.", log);
}

bool dsaSignHashDer(const void* hash, size_t hashLen, const dsa_key& key, DataBuffer& out, LogBase& log) {
  out.clear();
  SignaturePair signature;
  return dsaSignHashRaw(hash, hashLen, signature.r, signature.s, key, log) && signature.writeDer(out);
}

// At least 20 bytes, so that a short q still gives the 40-byte form; a q of 32 bytes gives halves
// of 32.
static size_t rawHalfSize(const dsa_key& key) {
  return std::max(kSha1Size, uint32_t(mp_int::unsignedByteLength(key.q)));
}

bool dsaSignHashRs(const void* hash, size_t hashLen, const dsa_key& key, DataBuffer& out, LogBase& log) {
  out.clear();
  SignaturePair signature;
  return dsaSignHashRaw(hash, hashLen, signature.r, signature.s, key, log) && signature.writeRaw(rawHalfSize(key), out);
}

bool dsaVerifyHashRaw(const mp_int& r, const mp_int& s, const void* hash, size_t hashLen, const dsa_key& key,
                      bool& valid, LogBase& log) {
  // Set before the first return, so callers may pass an uninitialised variable.
  valid = false;
  if (!hash || !hashLen) return refuse("null hash input in DSA verify", log);
  if (!SignaturePair{r, s}.isInRange(key.q)) return refuse("Invalid r/s in DSA signature validation", log);
  if (!hasUsableGroup(key, log)) return false;
  if (!liesBetweenOneAnd(key.y, key.p)) return refuse("Invalid DSA key: y must lie between 1 and p.", log);
  mp_int w, u, ofKey, v;
  // w = 1/s and ofKey = y^(r w) do not depend on the hash, so they are computed once for both runs
  // of check. With q = 11 and r = s = 5: w = 9 and r w = 1, so for p = 23 and y = 18, ofKey is 18.
  if (mp_int::invMod(s, key.q, w) || mp_int::mulMod(r, w, key.q, u) || mp_int::exptModPublic(key.y, u, key.p, ofKey)) {
    return false;
  }
  const auto check = [&](size_t hashBits) {
    // v = g^(h w) y^(r w) mod p mod q must equal r. Continuing with h = 6: 6 * 9 mod 11 = 10, 4^10
    // mod 23 = 6, 6 * 18 mod 23 = 16, and 16 mod 11 = 5 = r.
    if (!leftmostBits(hash, hashLen, hashBits, u) || mp_int::mulMod(u, w, key.q, u) ||
        mp_int::exptModPublic(key.g, u, key.p, v) || mp_int::mulMod(v, ofKey, key.p, v) || mp_int::mod(v, key.q, v)) {
      return false;
    }
    valid = mp_int::compare(v, r) == 0;
    return true;
  };
  // The standard takes as many bits of the hash as q has. Old signatures were made over all of it.
  const size_t bits = size_t(mp_int::countBits(key.q));
  // The second run happens only after a mismatch and only for a hash longer than q: 32 bytes
  // against a 160-bit q, but not 20 bytes.
  return check(bits) && (valid || 8 * hashLen <= bits || check(8 * hashLen));
}

bool verifyDsaSigAsn(const void* sig, size_t sigLen, const void* hash, size_t hashLen, const dsa_key& key, bool& valid,
                     LogBase& log) {
  valid = false;
  if (!sig || !sigLen || !hash || !hashLen) return refuse("null input to DSA verify", log);
  SignaturePair signature;
  return signature.readDer({static_cast<const char*>(sig), sigLen}, log) &&
         dsaVerifyHashRaw(signature.r, signature.s, hash, hashLen, key, valid, log);
}

static bool readRawOrSsh(const dsa_key& key, std::string_view bytes, SignaturePair& signature, LogBase& log) {
  // Captures bytes by reference, so the second call judges the slice taken out of the SSH blob. An
  // SSH signature with 40 raw bytes has 4 + 7 + 4 + 40 = 55 and so fails the first call.
  const auto isRaw = [&] { return bytes.size() == 2 * kSha1Size || bytes.size() == 2 * rawHalfSize(key); };
  // Declared outside the branch because bytes may point into it until readRaw has run.
  DataBuffer blob;
  if (!isRaw()) {
    uint32_t position = 0;
    std::string_view type;
    if (!blob.append(bytes) || !sshGetSlice(blob, position, type) || type != "ssh-dss")
      return refuse("Expected ssh-dss", log);
    if (!sshGetSlice(blob, position, bytes) || !isRaw()) return refuse("Failed to get r/s", log);
  }
  return signature.readRaw(bytes) || refuse("Failed to parse r/s", log);
}

bool dssVerifySig(const dsa_key& key, const void* sig, size_t sigLen, bool isHash, const void* data, size_t dataLen,
                  LogBase& log) {
  const LogContextExitor context(log, "dssVerifySig");
  if (log.m_verboseLogging) {
    log.LogDataInt64("siglen", int64_t(sigLen));
    log.LogDataInt64("datalen", int64_t(dataLen));
  }
  SignaturePair signature;
  if (!sig || !readRawOrSsh(key, {static_cast<const char*>(sig), sigLen}, signature, log)) return false;
  uint8_t digest[kSha1Size];
  if (!isHash) _qxSha1::digestBytes(data, dataLen, digest);
  bool valid;
  // A hash from the caller keeps its own length, while data hashed here always give 20 bytes. A
  // signature that merely does not fit returns false without the error below.
  if (!dsaVerifyHashRaw(signature.r, signature.s, isHash ? data : digest, isHash ? dataLen : kSha1Size, key, valid,
                        log)) {
    return refuse("Failed to verify DSS signature hash.", log);
  }
  if (log.m_verboseLogging) log.LogDataLong("dsaSigValid", valid);
  return valid;
}

}  // namespace tolvane
