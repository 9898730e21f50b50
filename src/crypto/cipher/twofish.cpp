/*
 * Encrypts and decrypts single blocks of 16 bytes with Twofish, with most of the work moved into
 * the key setup. The fixed permutations and the matrix are tables made at compile time. initCrypt
 * combines them with the key into four tables of 256 words and 40 round keys, which encryptOne and
 * decryptOne then only read. So initCrypt has to succeed before any block is run, and it has to
 * run again for another key.
 */
#include "crypto/cipher/twofish.h"

#include <string.h>

#include <array>
#include <bit>

#include "core/log/refuse.h"
#include "crypto/block16.h"

namespace tolvane {

// --- Tables ---------------------------------------------------------------------------------------------------------

using Bytes = std::array<uint8_t, 256>;
using Words = std::array<uint32_t, 256>;

// Both fixed permutations of a byte come from four permutations of half a byte.
static constexpr Bytes makePermutation(const char* const (&t)[4]) {
  const auto digit = [&](int table, int i) { return t[table][i] <= '9' ? t[table][i] - '0' : t[table][i] - 'A' + 10; };
  Bytes q{};
  for (int x = 0; x < 256; ++x) {
    int a = x >> 4, b = x & 15;
    for (int i = 0; i < 4; i += 2) {
      // b is rotated right by one within its four bits, and only the lowest bit of a survives the
      // last term. With a = 8 and b = 14, the next line looks up a ^ b = 6 and mixed = 8 ^ 7 ^ 0 =
      // 15. Mixed needs the old a, so it is computed first.
      const int mixed = a ^ (b >> 1 | (b & 1) << 3) ^ (a << 3 & 8);
      a = digit(i, a ^ b), b = digit(i + 1, mixed);
    }
    q[size_t(x)] = uint8_t(b << 4 | a);
  }
  return q;
}
static constexpr Bytes kQ[2] = {
    makePermutation({"817D6F320B59ECA4", "ECB81235F4A6709D", "BA5E6D90C8F32471", "D7F4126E9B3085CA"}),
    makePermutation({"28BDF76E31940AC5", "1E2B4C376DA5F908", "4C75169A0ED82B3F", "B951C3DE647F208A"})};

// Multiplies in the field of 256 elements: additions are XOR, and the polynomial includes bit 8,
// so it cancels the bit that a shift pushes out. 0x80 times 2 under 0x169 gives 0x100 ^ 0x169 =
// 0x69.
static constexpr uint8_t multiply(uint32_t a, uint32_t b, uint32_t polynomial) {
  uint32_t r = 0;
  for (; b; b >>= 1, a = a << 1 ^ (a & 0x80 ? polynomial : 0))
    if (b & 1) r ^= a;
  return uint8_t(r);
}

// A byte in place i of a word, multiplied by the matrix that spreads it over the whole word.
static constexpr std::array<Words, 4> makeMatrix() {
  constexpr uint8_t columns[4][4] = {
      {0x01, 0x5B, 0xEF, 0xEF}, {0xEF, 0xEF, 0x5B, 0x01}, {0x5B, 0xEF, 0x01, 0xEF}, {0x5B, 0x01, 0xEF, 0x5B}};
  std::array<Words, 4> m{};
  // Row 0 goes into the lowest byte of the word, so kMatrix[0][1] is 0xEFEF5B01.
  for (size_t i = 0; i < 4; ++i)
    for (uint32_t x = 0; x < 256; ++x)
      for (size_t row = 0; row < 4; ++row) m[i][x] |= uint32_t{multiply(x, columns[i][row], 0x169)} << (8 * row);
  return m;
}
static constexpr std::array<Words, 4> kMatrix = makeMatrix();

// --- Keys -----------------------------------------------------------------------------------------------------------

// Place i of h before the matrix: permutations with bytes of n key words between them.
static uint32_t throughPlace(size_t i, uint8_t x, const uint32_t* words, int n) {
  static constexpr uint8_t order[4][5] = {// from the outermost permutation inwards
                                          {1, 0, 0, 1, 1},
                                          {0, 0, 1, 1, 0},
                                          {1, 1, 0, 0, 0},
                                          {0, 1, 1, 0, 1}};
  // Runs from the innermost permutation outwards. With n = 2 it applies order[i][2], XORs byte i
  // of words[1], applies order[i][1] and XORs byte i of words[0]; the next line adds order[i][0]
  // and the matrix. The last two columns of order matter only for longer keys.
  for (int k = n; k > 0; --k) x = kQ[order[i][k]][x] ^ uint8_t(words[k - 1] >> (8 * i));
  return kMatrix[i][kQ[order[i][0]][x]];
}

// All four places get the same byte x, which is what the round keys need. For the S-boxes,
// initCrypt calls throughPlace itself.
static uint32_t h(uint8_t x, const uint32_t* words, int n) {
  uint32_t r = 0;
  for (size_t i = 0; i < 4; ++i) r ^= throughPlace(i, x, words, n);
  return r;
}

// Both directions use the same tables and round keys, so the direction is ignored.
bool _qxCryptTwofish::initCrypt(bool, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) {
  const LogContextExitor scope(log, "initCrypt_twofish");
  // The number of 64-bit parts in the key: 2, 3 or 4 for 128, 192 or 256 bits. The arrays below
  // have room for 4.
  const int n = settings.setKeyLength(settings.m_keyLength, kCipherTwofish) / 64;
  if (settings.m_secretKey.getSize() < uint32_t(8 * n)) return refuse("Not enough key material for twofish.", log);
  uint8_t key[32];
  settings.copyKey(key, size_t(8 * n));
  uint32_t even[4], odd[4], boxKey[4];
  for (int i = 0; i < n; ++i) {
    memcpy(&even[i], key + 8 * i, 4);
    memcpy(&odd[i], key + 8 * i + 4, 4);
    static constexpr uint8_t code[4][8] = {{0x01, 0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E},
                                           {0xA4, 0x56, 0x82, 0xF3, 0x1E, 0xC6, 0x68, 0xE5},
                                           {0x02, 0xA1, 0xFC, 0xC1, 0x47, 0xAE, 0x3D, 0x19},
                                           {0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E, 0x03}};
    uint32_t word = 0;
    for (int row = 0; row < 4; ++row)
      for (int j = 0; j < 8; ++j) word ^= uint32_t{multiply(code[row][j], key[8 * i + j], 0x14D)} << (8 * row);
    // Stored in reverse: with n = 2, the first 8 key bytes make boxKey[1] and the next 8 make
    // boxKey[0].
    boxKey[n - 1 - i] = word;
  }
  // Each turn makes two of the 40 round keys, from the bytes 2i and 2i + 1. The additions are
  // meant to wrap at 32 bits.
  for (int i = 0; i < 20; ++i) {
    const uint32_t a = h(uint8_t(2 * i), even, n), b = std::rotl(h(uint8_t(2 * i + 1), odd, n), 8);
    m_keys[2 * i] = a + b;
    m_keys[2 * i + 1] = std::rotl(a + 2 * b, 9);
  }
  // Done once per key, so that g needs just four lookups and three XORs for each word.
  for (size_t i = 0; i < 4; ++i)
    for (uint32_t x = 0; x < 256; ++x) m_boxes[i][x] = throughPlace(i, uint8_t(x), boxKey, n);
  explicit_bzero(key, sizeof key);
  explicit_bzero(even, sizeof even);
  explicit_bzero(odd, sizeof odd);
  explicit_bzero(boxKey, sizeof boxKey);
  // Comes last, when the cipher is ready for the new key.
  keyed(settings, context);
  return true;
}

_qxCryptTwofish::~_qxCryptTwofish() {
  explicit_bzero(m_boxes, sizeof m_boxes);
  explicit_bzero(m_keys, sizeof m_keys);
}

// --- Blocks ---------------------------------------------------------------------------------------------------------

static void storeWords(uint8_t* out, uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
  storeBlock(out, Block16{uint64_t{b} << 32 | a, uint64_t{d} << 32 | c});
}

// The input is copied before anything is written, so in and out may be the same block. Keys 0 to 3
// go in before the rounds and 4 to 7 after them; the other 32 serve eight passes of two rounds
// each.
void _qxCryptTwofish::encryptOne(const uint8_t* in, uint8_t* out) const {
  uint32_t r[4];
  memcpy(r, in, 16);
  uint32_t a = r[0] ^ m_keys[0], b = r[1] ^ m_keys[1], c = r[2] ^ m_keys[2], d = r[3] ^ m_keys[3];
  for (const uint32_t* k = m_keys + 8; k != m_keys + 40; k += 4) {
    // Two rounds per pass, with the halves in exchanged roles, save the swap between rounds.
    uint32_t x = g(a), y = g(std::rotl(b, 8));
    c = std::rotr(c ^ (x + y + k[0]), 1);
    d = std::rotl(d, 1) ^ (x + 2 * y + k[1]);
    x = g(c), y = g(std::rotl(d, 8));
    a = std::rotr(a ^ (x + y + k[2]), 1);
    b = std::rotl(b, 1) ^ (x + 2 * y + k[3]);
  }
  // c and d come first because the last round's swap is undone.
  storeWords(out, c ^ m_keys[4], d ^ m_keys[5], a ^ m_keys[6], b ^ m_keys[7]);
}

void _qxCryptTwofish::decryptOne(const uint8_t* in, uint8_t* out) const {
  uint32_t r[4];
  memcpy(r, in, 16);
  uint32_t c = r[0] ^ m_keys[4], d = r[1] ^ m_keys[5], a = r[2] ^ m_keys[6], b = r[3] ^ m_keys[7];
  // The same passes backwards, from m_keys + 36 down to m_keys + 8. Each rotation is reversed and
  // changes sides of the XOR, which undoes encryptOne step by step.
  for (const uint32_t* k = m_keys + 36; k != m_keys + 4; k -= 4) {
    uint32_t x = g(c), y = g(std::rotl(d, 8));
    a = std::rotl(a, 1) ^ (x + y + k[2]);
    b = std::rotr(b ^ (x + 2 * y + k[3]), 1);
    x = g(a), y = g(std::rotl(b, 8));
    c = std::rotl(c, 1) ^ (x + y + k[0]);
    d = std::rotr(d ^ (x + 2 * y + k[1]), 1);
  }
  storeWords(out, a ^ m_keys[0], b ^ m_keys[1], c ^ m_keys[2], d ^ m_keys[3]);
}

}  // namespace tolvane
