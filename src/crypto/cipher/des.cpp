#include "crypto/cipher/des.h"

#include <string.h>

#include <array>
#include <bit>

#include "core/log/log_base.h"

namespace tolvane {

// --- Tables ---------------------------------------------------------------------------------------------------------
//
// Bits are numbered from 1, the most significant one, as in the standard.

static constexpr char kBoxes[8][65] = {
    // four rows of 16 each
    "E4D12FB83A6C59070F74E2D1A6CB953841E8D62BFC973A50FC8249175B3EA06D",
    "F18E6B34972DC05A3D47F28EC01A69B50E7BA4D158C6932FD8A13F42B67C05E9",
    "A09E63F51DC7B428D709346A285ECBF1D6498F30B12C5AE71AD069874FE3B52C",
    "7DE3069A1285BC4FD8B56F03472C1AE9A690CB7DF13E52843F06A1D8945BC72E",
    "2C417AB6853FD0E9EB2C47D150FA3986421BAD78F9C5630EB8C71E2D6F09A453",
    "C1AF92680D34E75BAF427C9561DE0B389EF528C3704A1DB6432C95FABE17608D",
    "4B2EF08D3C975A61D0B7491AE35C2F8614BDC37EAF6805926BD814A7950FE23C",
    "D2846FB1A93E50C71FD8A374C56B0E927B419CE206ADF35821E74A8DFC90356B",
};
static constexpr uint8_t kPermutation[32] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
                                             2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25};
static constexpr uint8_t kChoice1[56] = {57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18, 10, 2,  59, 51, 43,
                                         35, 27, 19, 11, 3,  60, 52, 44, 36, 63, 55, 47, 39, 31, 23, 15, 7,  62, 54,
                                         46, 38, 30, 22, 14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};
static constexpr uint8_t kChoice2[48] = {14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,
                                         26, 8,  16, 7,  27, 20, 13, 2,  41, 52, 31, 37, 47, 55, 30, 40,
                                         51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};

// Each S-box with the permutation behind it. Both halves of the data are kept rotated left by one bit: the six bits
// that a box takes then lie side by side.
using Box = std::array<uint32_t, 64>;
static constexpr std::array<Box, 8> makeBoxes() {
  std::array<Box, 8> boxes{};
  for (uint32_t box = 0; box < 8; ++box) {
    for (uint32_t in = 0; in < 64; ++in) {
      const char digit = kBoxes[box][((in >> 4 & 2) + (in & 1)) * 16 + (in >> 1 & 15)];
      const uint32_t value = uint32_t(digit <= '9' ? digit - '0' : digit - 'A' + 10) << (28 - 4 * box);
      uint32_t out = 0;
      for (uint32_t i = 0; i < 32; ++i) out |= (value >> (32 - kPermutation[i]) & 1) << (31 - i);
      boxes[box][in] = out << 1 | out >> 31;
    }
  }
  return boxes;
}
static constexpr std::array<Box, 8> kBox = makeBoxes();

// --- Rounds ---------------------------------------------------------------------------------------------------------

static inline uint32_t round(uint32_t half, const _qxCryptDes::RoundKey& key) {
  const uint32_t a = half ^ key.even, b = std::rotl(half, 28) ^ key.odd;
  // The boxes fill different bits, so that sums are as good as xor. They keep the compiler from making one long chain.
  return ((kBox[7][a & 63] ^ kBox[5][a >> 8 & 63]) + (kBox[3][a >> 16 & 63] ^ kBox[1][a >> 24 & 63])) ^
         ((kBox[6][b & 63] ^ kBox[4][b >> 8 & 63]) + (kBox[2][b >> 16 & 63] ^ kBox[0][b >> 24 & 63]));
}

static inline void exchange(uint32_t& a, uint32_t& b, int n, uint32_t mask) {
  const uint32_t t = (a >> n ^ b) & mask;
  b ^= t;
  a ^= t << n;
}

void _qxCryptDes::run(const RoundKey* key, const uint8_t* in, uint8_t* out) const {
  uint32_t left = readUint32(false, in), right = readUint32(false, in + 4);
  exchange(left, right, 4, 0x0F0F0F0F);  // the initial permutation
  exchange(left, right, 16, 0x0000FFFF);
  exchange(right, left, 2, 0x33333333);
  exchange(right, left, 8, 0x00FF00FF);
  exchange(left, right, 1, 0x55555555);
  left = std::rotl(left, 1), right = std::rotl(right, 1);
  for (int pass = 0; pass < m_passes; ++pass) {
    for (int i = 0; i < 8; ++i, key += 2) {
      left ^= round(right, key[0]);
      right ^= round(left, key[1]);
    }
    std::swap(left, right);
  }
  left = std::rotl(left, 31), right = std::rotl(right, 31);
  exchange(left, right, 1, 0x55555555);  // and its inverse
  exchange(right, left, 8, 0x00FF00FF);
  exchange(right, left, 2, 0x33333333);
  exchange(left, right, 16, 0x0000FFFF);
  exchange(left, right, 4, 0x0F0F0F0F);
  writeHalves(false, left, right, out);
}

// --- Keys -----------------------------------------------------------------------------------------------------------

// The six bits for box 1 go on top of the odd word, those for box 2 on top of the even one, and so on.
static constexpr uint32_t placeOf(uint32_t bit) { return 24 - bit / 12 * 8 + 5 - bit % 6; }

static void expandKey(const uint8_t* bytes, _qxCryptDes::RoundKey* keys) {
  const uint64_t key = readUint64(false, bytes);
  uint32_t c = 0, d = 0;  // 28 bits each
  for (int i = 0; i < 28; ++i) {
    c = c << 1 | (key >> (64 - kChoice1[i]) & 1);
    d = d << 1 | (key >> (64 - kChoice1[28 + i]) & 1);
  }
  for (int round = 0; round < 16; ++round) {
    const int n = round == 0 || round == 1 || round == 8 || round == 15 ? 1 : 2;
    c = (c << n | c >> (28 - n)) & 0xFFFFFFF;
    d = (d << n | d >> (28 - n)) & 0xFFFFFFF;
    const uint64_t both = uint64_t{c} << 28 | d;
    keys[round] = {};
    for (uint32_t i = 0; i < 48; ++i) {
      const uint32_t bit = both >> (56 - kChoice2[i]) & 1;
      (i / 6 % 2 ? keys[round].even : keys[round].odd) |= bit << placeOf(i);
    }
  }
}

bool _qxCryptDes::initCrypt(bool, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) {
  const LogContextExitor scope(log, "initCrypt_des");
  const bool isTriple = settings.m_keyLength >= 112;
  uint8_t key[24];
  settings.copyKey(key, sizeof key);
  if (settings.m_keyLength < 168) memcpy(key + 16, key, 8);
  m_passes = isTriple ? 3 : 1;
  const auto reverse = [](const RoundKey* from, RoundKey* to) {
    for (int i = 0; i < 16; ++i) to[i] = from[15 - i];
  };
  // Encrypt, decrypt, encrypt; the other way round the whole sequence runs backwards.
  expandKey(key, m_encrypting);
  if (isTriple) {
    expandKey(key + 8, m_decrypting + 16);
    reverse(m_decrypting + 16, m_encrypting + 16);
    expandKey(key + 16, m_encrypting + 32);
    reverse(m_encrypting + 32, m_decrypting);
    reverse(m_encrypting, m_decrypting + 32);
  } else {
    reverse(m_encrypting, m_decrypting);
  }
  explicit_bzero(key, sizeof key);
  keyed(settings, context);
  return true;
}

_qxCryptDes::~_qxCryptDes() {
  explicit_bzero(m_encrypting, sizeof m_encrypting);
  explicit_bzero(m_decrypting, sizeof m_decrypting);
}

}  // namespace tolvane
