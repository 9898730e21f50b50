#include "crypto/cipher/ghash.h"

#include <string.h>

#include "crypto/cipher/aes_x86.h"

namespace tolvane {

// A block is read as a number with its first byte on top, which reverses the order of the polynomial's coefficients.
// The product of two such numbers is one bit short; the stored powers of H make up for it with a factor x.

using u128 = unsigned __int128;

static u128 load(const uint8_t* p) {
  uint64_t w[2];
  memcpy(w, p, 16);
  return u128{__builtin_bswap64(w[0])} << 64 | __builtin_bswap64(w[1]);
}

static void store(uint8_t* p, u128 x) {
  const uint64_t w[2] = {__builtin_bswap64(static_cast<uint64_t>(x >> 64)),
                         __builtin_bswap64(static_cast<uint64_t>(x))};
  memcpy(p, w, 16);
}

// Carry-less product in constant time: with every fifth bit only, the carries of an ordinary product fall into gaps.
static u128 product(uint64_t a, uint64_t b) {
  constexpr uint64_t fifth = 0x1084210842108421;
  constexpr u128 wide = u128{fifth << 1} << 64 | fifth;
  u128 sums[5] = {};
  for (int i = 0; i < 5; ++i)
    for (int j = 0; j < 5; ++j) sums[(i + j) % 5] ^= u128{a & fifth << i} * (b & fifth << j);
  u128 r = 0;
  for (int i = 0; i < 5; ++i) r |= sums[i] & wide << i;
  return r;
}

static u128 multiply(u128 a, u128 b) {
  const uint64_t a0 = static_cast<uint64_t>(a), a1 = static_cast<uint64_t>(a >> 64), b0 = static_cast<uint64_t>(b),
                 b1 = static_cast<uint64_t>(b >> 64);
  u128 low = product(a0, b0), high = product(a1, b1);
  const u128 middle = product(a0 ^ a1, b0 ^ b1) ^ low ^ high;
  low ^= middle << 64;
  high ^= middle >> 64;
  for (int i = 0; i < 2; ++i) {  // x^128 = x^7 + x^2 + x + 1, 64 bits at a time
    const u128 x = static_cast<uint64_t>(low);
    low = (low >> 64 | low << 64) ^ x << 63 ^ x << 62 ^ x << 57;
  }
  return high ^ low;
}

static void runPortable(const GhashKey& key, uint8_t* hash, const uint8_t* data, size_t blocks) {
  u128 h, x = load(hash);
  memcpy(&h, key.powers[31], 16);
  for (; blocks; --blocks, data += 16) x = multiply(x ^ load(data), h);
  store(hash, x);
}

void GhashKey::set(const uint8_t* h) {
  u128 x = load(h);
  const u128 carry = -(x >> 127);
  x = x << 1 ^ (carry & (u128{0xC200000000000000} << 64 | 1));
  memcpy(powers[31], &x, 16);
  const AesFast* fast = aesFast();
  if (fast) fast->ghashPowers(*this);
  run = fast ? fast->ghash : runPortable;
}

void GhashKey::update(uint8_t* hash, const uint8_t* data, size_t blocks) const { run(*this, hash, data, blocks); }

GhashKey::~GhashKey() { explicit_bzero(powers, sizeof powers); }

}  // namespace tolvane
