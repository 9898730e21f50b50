#include "crypto/dh/dh.h"

#include <algorithm>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "crypto/pi_words.h"

namespace tolvane {
namespace {

constexpr int kMinNewPrimeBits = 8, kMaxNewPrimeBits = 32000, kMaxExponentBits = 60000;

// The primes of RFC 2409 and RFC 3526 are 2^bits - 2^(bits - 64) - 1 + 2^64 (floor(2^(bits - 130) pi) + offset).
constexpr struct ModpGroup {
  int bits;
  uint32_t offset;
} kModpGroups[] = {{768, 149686},   {1024, 129093}, {1536, 741804}, {2048, 124476},
                   {3072, 1690314}, {4096, 240904}, {6144, 929484}, {8192, 4743158}};
constexpr int kIndexOf1024 = 2, kIndexOf2048 = 4;

bool modpPrime(const ModpGroup& group, mp_int& p) {
  DataBuffer pi;
  bool ok = pi.appendChar(3);
  for (int i = 0; i < group.bits / 32; ++i) ok = ok && pi.appendUint32_be(kPiWords[i]);
  mp_int top;
  return ok && mp_int::loadUnsignedBytes(p, pi.getData(), pi.getSize()) && mp_int::divPow2(p, 130, p) == 0 &&
         mp_int::addDigit(p, group.offset, p) == 0 && mp_int::mulPow2(p, 64, p) == 0 &&
         mp_int::subDigit(p, 1, p) == 0 && mp_int::mulPow2(mp_int(UINT64_MAX), group.bits - 64, top) == 0 &&
         mp_int::add(p, top, p) == 0;
}

// 2^bits plus so many random bits.
bool randomWithTopBit(int bits, mp_int& out) {
  mp_int top;
  return mp_int::setRandomBytes(out, bits / 8 + 1) && mp_int::modPow2(out, bits, out) == 0 &&
         mp_int::setPowerOfTwo(top, bits) == 0 && mp_int::add(out, top, out) == 0;
}

// Looks for primes q and p = 2 q + 1 among the numbers that leave a given remainder. A sieve strikes out those where
// either has a small factor, which saves all but one test in a hundred.
class SafePrimeSearch {
 public:
  SafePrimeSearch(int bits, uint32_t step, uint32_t remainder) : m_bits(bits), m_step(step), m_remainder(remainder) {
    const uint32_t limit = 1u << std::min(bits - 2, bits < 1000 ? 14 : 20);  // below q, which must not strike itself
    std::vector<bool> composite(limit);
    for (uint32_t n = 2; n < limit; ++n) {
      if (composite[n]) continue;
      for (uint32_t multiple = 2 * n; multiple < limit; multiple += n) composite[multiple] = true;
      if (step % n) m_primes.push_back(n);
    }
  }

  bool find(mp_int& p) const {
    // Far more than the density of such primes asks for; but some short lengths have none at all.
    for (int run = 0; run < 64 * m_bits; ++run) {
      mp_int start, q;
      if (!randomWithTopBit(m_bits - 2, start) || mp_int::subDigit(start, mp_int::modDigit(start, m_step), start) ||
          mp_int::addDigit(start, m_remainder, start)) {
        return false;
      }
      const std::vector<bool> struck = sieve(start);
      for (size_t i = 0; i < struck.size(); ++i) {
        if (struck[i]) continue;
        if (mp_int::addDigit(start, i * m_step, q) || mp_int::mul2(q, p) || mp_int::addDigit(p, 1, p)) return false;
        if (mp_int::countBits(p) != m_bits) break;
        if (passes(q, 0, 1) && passes(p, 0, 1) && passes(q, 1, rounds()) && passes(p, 1, rounds())) return true;
      }
    }
    return false;
  }

 private:
  std::vector<bool> sieve(const mp_int& start) const {
    std::vector<bool> struck(size_t(std::min(m_bits * m_bits, 1 << 18)));
    for (const uint64_t prime : m_primes) {
      uint64_t stepInverse = 1;
      while (stepInverse % m_step) stepInverse += prime;
      stepInverse /= m_step;
      const uint64_t toZero = prime - mp_int::modDigit(start, prime);
      for (const uint64_t distance : {toZero, toZero + prime / 2}) {  // where it divides q, and where p
        for (uint64_t i = distance * stepInverse % prime; i < struck.size(); i += prime) struck[i] = true;
      }
    }
    return struck;
  }

  // Of Miller-Rabin, for an error below 2^-80 with random candidates (Handbook of Applied Cryptography, table 4.4).
  int rounds() const {
    static constexpr std::pair<int, int> kFromBits[] = {{1300, 2}, {850, 3}, {650, 4},  {550, 5},  {450, 6},  {400, 7},
                                                        {350, 8},  {300, 9}, {250, 12}, {200, 15}, {150, 18}, {0, 27}};
    return std::ranges::find_if(kFromBits, [this](const auto& row) { return m_bits - 1 >= row.first; })->second;
  }

  static bool passes(const mp_int& number, int firstRound, int endRound) {
    bool passed;
    return mp_int::millerRabinSmallPrimes(number, firstRound, endRound, &passed) && passed;
  }

  int m_bits;
  uint32_t m_step, m_remainder;
  std::vector<uint32_t> m_primes;
};

// An exponent has a 1 and so many random bits, or is any number below q where that leaves too few to choose from.
bool exponentRange(int bits, const mp_int& q, mp_int& low, mp_int& high) {
  const int qBits = mp_int::countBits(q);
  if (mp_int::setPowerOfTwo(low, bits)) return false;
  if (bits == qBits || bits < qBits - 1) return mp_int::mul2(low, high) == 0 && mp_int::subDigit(high, 1, high) == 0;
  mp_int room;
  if (mp_int::subDigit(q, 1, high) || mp_int::sub(q, low, room)) return false;
  if (room.isNegative() || mp_int::countBits(room) <= std::max(bits - 8, 2)) low = mp_int(2);
  return true;
}

}  // namespace

bool TolvaneDh::setNewGroup(const mp_int& p, uint32_t g) { return m_p.fromMpInt(p) && m_g.setUint32(g); }

void TolvaneDh::clear() {
  for (TolvaneBignum* number : {&m_g, &m_p, &m_E, &m_K}) number->clear();
  m_x.reset();
}

bool TolvaneDh::use_known_prime(int index) {
  clear();
  if (index < 1 || index > int(std::size(kModpGroups))) index = kIndexOf1024;
  mp_int p;
  return modpPrime(kModpGroups[index - 1], p) && setNewGroup(p, 2);
}

bool TolvaneDh::use_oakley_group(int groupNumber) {
  return use_known_prime(groupNumber == 14 ? kIndexOf2048 : kIndexOf1024);
}

bool TolvaneDh::gen_pg(int bits, int generator) {
  if (bits < kMinNewPrimeBits || bits > kMaxNewPrimeBits) return false;
  clear();
  // The generator has to be no square: 5 is none for p = 3 modulo 10, and 2 for p = 11 modulo 24.
  const SafePrimeSearch search = generator == 5 ? SafePrimeSearch(bits, 10, 1) : SafePrimeSearch(bits, 12, 5);
  mp_int p;
  return search.find(p) && setNewGroup(p, generator == 5 ? 5 : 2);
}

bool TolvaneDh::set_pg(const TolvaneBignum& p, const TolvaneBignum& g) {
  return p.bitCount() <= kMaxPeerPrimeBits && m_p.copyFrom(p) && m_g.copyFrom(g);
}

bool TolvaneDh::set_pg_bytes(const DataBuffer& p, const DataBuffer& g) {
  TolvaneBignum prime, generator;
  return prime.loadBytes(p.getData(), p.getSize()) && generator.loadBytes(g.getData(), g.getSize()) &&
         set_pg(prime, generator);
}

bool TolvaneDh::get_pge_bytes(DataBuffer& p, DataBuffer& g, DataBuffer& e) const {
  for (DataBuffer* out : {&p, &g, &e}) out->clear();
  return m_p.appendBytes(p) && m_g.appendBytes(g) && m_E.appendBytes(e);
}

bool TolvaneDh::create_E(int bits, LogBase& log) {
  const LogContextExitor context(log, "create_E");
  m_E.clear();
  if (bits < 1 || bits > kMaxExponentBits)
    return refuse("The exponent must have 1 to 60000 bits.", "numBits", bits, log);
  mp_int p, g, q, low, high, e;
  if (!m_p.toMpInt(p) || !m_g.toMpInt(g) || mp_int::div2(p, q)) return false;
  if (mp_int::compareDigit(q, 2) <= 0) return refuse("No Diffie-Hellman group has been set.", log);
  if (!p.isOdd()) return refuse("The modulus of the Diffie-Hellman group is even, and so no prime.", log);
  if (!exponentRange(bits, q, low, high)) return false;
  m_xLimbs = high.limbCount();
  Limb* const x = m_x.emplace(m_xLimbs).data();
  if (x && mp_int::drawLimbs(x, low, high)) return mp_int::exptModLimbs(g, x, m_xLimbs, p, e) == 0 && m_E.fromMpInt(e);
  m_x.reset();
  return refuse("Failed to get random bytes.", log);
}

bool TolvaneDh::find_K(const TolvaneBignum& peerE) {
  m_K.clear();
  mp_int p, pMinus1, e, k;
  if (!m_x || !m_p.toMpInt(p) || !peerE.toMpInt(e) || mp_int::subDigit(p, 1, pMinus1)) return false;
  // 0, 1 and p - 1 give secrets that everybody knows.
  if (mp_int::compareDigit(e, 2) < 0 || mp_int::compare(e, pMinus1) >= 0) return false;
  return mp_int::exptModLimbs(e, m_x->data(), m_xLimbs, p, k) == 0 && m_K.fromMpInt(k);
}

}  // namespace tolvane
