#include "crypto/cipher/aes_core.h"

#include <string.h>

#include <array>
#include <bit>
#include <utility>

#include "crypto/cipher/aes_x86.h"

namespace tolvane {

// --- Bit-sliced form ------------------------------------------------------------------------------------------------
//
// Four blocks are spread over eight words, one for each bit of a byte. Bit 16 * row + 4 * column + block of a word
// belongs to that byte of the state. Every step is then a few logical operations on whole words.

using Planes = uint64_t[8];
using Matrix = std::array<uint8_t, 8>;  // row i: which input bits make output bit i

// The inverse in GF(2^8) is taken in the field of pairs over GF(2^4), where it needs few operations. All constants of
// the change between the two follow from the polynomials.
namespace field {

constexpr uint8_t mul(uint8_t a, uint8_t b) {  // modulo x^8 + x^4 + x^3 + x + 1
  uint8_t r = 0;
  for (; b; b >>= 1, a = static_cast<uint8_t>(a << 1 ^ (a & 0x80 ? 0x1B : 0)))
    if (b & 1) r ^= a;
  return r;
}

// Columns to rows.
constexpr Matrix fromColumns(const Matrix& columns) {
  Matrix m{};
  for (int i = 0; i < 8; ++i)
    for (int j = 0; j < 8; ++j) m[i] |= static_cast<uint8_t>((columns[j] >> i & 1) << j);
  return m;
}

constexpr uint8_t apply(const Matrix& m, uint8_t x) {
  uint8_t y = 0;
  for (int i = 0; i < 8; ++i) y |= static_cast<uint8_t>(__builtin_parity(m[i] & x) << i);
  return y;
}

constexpr Matrix multiply(const Matrix& a, const Matrix& b) {  // first b, then a
  Matrix columns{};
  for (int j = 0; j < 8; ++j) columns[j] = apply(a, apply(b, static_cast<uint8_t>(1 << j)));
  return fromColumns(columns);
}

constexpr Matrix invert(const Matrix& m) {
  Matrix columns{};
  for (int x = 0; x < 256; ++x) {
    const uint8_t y = apply(m, static_cast<uint8_t>(x));
    if ((y & (y - 1)) == 0 && y) columns[__builtin_ctz(y)] = static_cast<uint8_t>(x);
  }
  return fromColumns(columns);
}

// The pair (high, low) stands for high * h + low. GF(2^4) is spanned by the powers of a root g of x^4 + x + 1, and h
// solves h^2 + h = g^3.
constexpr Matrix fromPairs() {
  uint8_t g = 2, h = 2;
  while (mul(mul(g, g), mul(g, g)) != (g ^ 1)) ++g;
  const uint8_t g2 = mul(g, g), g3 = mul(g2, g);
  while ((mul(h, h) ^ h) != g3) ++h;
  return fromColumns({1, g, g2, g3, h, mul(h, g), mul(h, g2), mul(h, g3)});
}
constexpr Matrix kFromPairs = fromPairs(), kToPairs = invert(kFromPairs);

// The linear part of the S-box; its constant is 0x63.
constexpr Matrix kAffine = {0xF1, 0xE3, 0xC7, 0x8F, 0x1F, 0x3E, 0x7C, 0xF8};
constexpr Matrix kLeaveSbox = multiply(kAffine, kFromPairs), kEnterInverseSbox = multiply(kToPairs, invert(kAffine));

}  // namespace field

template <const Matrix& m, size_t row, size_t... j>
static inline uint64_t sumOf(const Planes& x, std::index_sequence<j...>) {
  return ((m[row] >> j & 1 ? x[j] : 0) ^ ...);
}

template <const Matrix& m, size_t... i>
static inline void linear(Planes& x, std::index_sequence<i...> rows) {
  const uint64_t y[8] = {sumOf<m, i>(x, rows)...};
  memcpy(x, y, sizeof y);
}

template <const Matrix& m>
static inline void linear(Planes& x) {
  linear<m>(x, std::make_index_sequence<8>());
}

struct Nibble {  // an element of GF(2^4) for each bit position
  uint64_t a, b, c, d;
  friend Nibble operator^(const Nibble& x, const Nibble& y) { return {x.a ^ y.a, x.b ^ y.b, x.c ^ y.c, x.d ^ y.d}; }
  friend Nibble operator*(const Nibble& x, const Nibble& y) {
    const uint64_t p4 = (x.b & y.d) ^ (x.c & y.c) ^ (x.d & y.b), p5 = (x.c & y.d) ^ (x.d & y.c), p6 = x.d & y.d;
    return {(x.a & y.a) ^ p4, (x.a & y.b) ^ (x.b & y.a) ^ p4 ^ p5, (x.a & y.c) ^ (x.b & y.b) ^ (x.c & y.a) ^ p5 ^ p6,
            (x.a & y.d) ^ (x.b & y.c) ^ (x.c & y.b) ^ (x.d & y.a) ^ p6};
  }
  Nibble square() const { return {a ^ c, c, b ^ d, d}; }
  Nibble timesG3() const { return {b, b ^ c, c ^ d, a ^ d}; }
  Nibble inverse() const {  // x^14
    const Nibble x2 = square(), x4 = x2.square();
    return x2 * x4 * x4.square();
  }
};

static inline void invertPairs(Planes& x) {
  const Nibble low{x[0], x[1], x[2], x[3]}, high{x[4], x[5], x[6], x[7]}, both = low ^ high;
  const Nibble n = (high.square().timesG3() ^ low * both).inverse(), h = high * n, l = both * n;
  x[0] = l.a, x[1] = l.b, x[2] = l.c, x[3] = l.d;
  x[4] = h.a, x[5] = h.b, x[6] = h.c, x[7] = h.d;
}

static inline void addSboxConstant(Planes& x) {
  for (int i : {0, 1, 5, 6}) x[i] = ~x[i];
}

static void subBytes(Planes& x) {
  linear<field::kToPairs>(x);
  invertPairs(x);
  linear<field::kLeaveSbox>(x);
  addSboxConstant(x);
}

static void inverseSubBytes(Planes& x) {
  addSboxConstant(x);
  linear<field::kEnterInverseSbox>(x);
  invertPairs(x);
  linear<field::kFromPairs>(x);
}

// Row r moves by r columns, which are four bits each.
template <int direction>
static inline void shiftRows(Planes& x) {
  constexpr int one = direction > 0 ? 4 : 12, three = 16 - one;
  constexpr uint64_t row = 0xFFFF, keep1 = row >> one << 16, keep3 = row >> three << 48;
  for (uint64_t& w : x)
    w = (w & row) | (w >> one & keep1) | (w << (16 - one) & (row << 16 ^ keep1)) | (w >> 8 & 0xFFull << 32) |
        (w << 8 & 0xFF00ull << 32) | (w >> three & keep3) | (w << (16 - three) & (row << 48 ^ keep3));
}

static inline void doubled(const Planes& x, Planes& y) {
  for (int i = 7; i > 0; --i) y[i] = x[i - 1];
  y[0] = x[7], y[1] ^= x[7], y[3] ^= x[7], y[4] ^= x[7];
}

static inline void mixColumns(Planes& x) {
  Planes sum, twice;
  for (int i = 0; i < 8; ++i) sum[i] = x[i] ^ std::rotr(x[i], 16);
  doubled(sum, twice);
  for (int i = 0; i < 8; ++i) x[i] = twice[i] ^ std::rotr(x[i], 16) ^ std::rotr(sum[i], 32);
}

static inline void inverseMixColumns(Planes& x) {
  Planes sum, twice, four;
  for (int i = 0; i < 8; ++i) sum[i] = x[i] ^ std::rotr(x[i], 32);
  doubled(sum, twice);
  doubled(twice, four);
  for (int i = 0; i < 8; ++i) x[i] ^= four[i];
  mixColumns(x);
}

static inline void addKey(Planes& x, const Planes& key) {
  for (int i = 0; i < 8; ++i) x[i] ^= key[i];
}

// Exchanges rows and columns of the 8 x 8 bits that byte k of the eight words make; its own inverse.
static inline void transpose(Planes& x) {
  const auto swap = [&x](int i, int j, int n, uint64_t mask) {
    const uint64_t t = (x[i] >> n ^ x[j]) & mask;
    x[j] ^= t;
    x[i] ^= t << n;
  };
  for (int i = 0; i < 8; i += 2) swap(i, i + 1, 1, 0x5555555555555555);
  for (int i : {0, 1, 4, 5}) swap(i, i + 2, 2, 0x3333333333333333);
  for (int i = 0; i < 4; ++i) swap(i, i + 4, 4, 0x0F0F0F0F0F0F0F0F);
}

// Puts a gap of one byte before each byte of a column, and back.
static inline uint64_t spread(uint64_t x) {
  x = (x | x << 16) & 0x0000FFFF0000FFFF;
  return (x | x << 8) & 0x00FF00FF00FF00FF;
}
static inline uint32_t gather(uint64_t x) {
  x &= 0x00FF00FF00FF00FF;
  x = (x | x >> 8) & 0x0000FFFF0000FFFF;
  return static_cast<uint32_t>(x | x >> 16);
}

static void load(Planes& x, const uint8_t* in, size_t blocks) {
  for (size_t b = 0; b < 4; ++b) {
    uint32_t column[4] = {};
    if (b < blocks) memcpy(column, in + 16 * b, 16);
    x[b] = spread(column[0]) | spread(column[2]) << 8;
    x[4 + b] = spread(column[1]) | spread(column[3]) << 8;
  }
  transpose(x);
}

static void store(Planes& x, uint8_t* out, size_t blocks) {
  transpose(x);
  for (size_t b = 0; b < blocks; ++b) {
    const uint32_t column[4] = {gather(x[b]), gather(x[4 + b]), gather(x[b] >> 8), gather(x[4 + b] >> 8)};
    memcpy(out + 16 * b, column, 16);
  }
}

static void slicedEncrypt(const AesKey& key, const uint8_t* in, uint8_t* out, size_t blocks) {
  for (; blocks; in += 64, out += 64) {
    const size_t n = blocks < 4 ? blocks : 4;
    Planes x;
    load(x, in, n);
    addKey(x, key.planes[0]);
    for (int round = 1;; ++round) {
      subBytes(x);
      shiftRows<1>(x);
      if (round == key.rounds) break;
      mixColumns(x);
      addKey(x, key.planes[round]);
    }
    addKey(x, key.planes[key.rounds]);
    store(x, out, n);
    blocks -= n;
  }
}

static void slicedDecrypt(const AesKey& key, const uint8_t* in, uint8_t* out, size_t blocks) {
  for (; blocks; in += 64, out += 64) {
    const size_t n = blocks < 4 ? blocks : 4;
    Planes x;
    load(x, in, n);
    addKey(x, key.planes[key.rounds]);
    for (int round = key.rounds - 1;; --round) {
      shiftRows<-1>(x);
      inverseSubBytes(x);
      addKey(x, key.planes[round]);
      if (round == 0) break;
      inverseMixColumns(x);
    }
    store(x, out, n);
    blocks -= n;
  }
}

// --- Key schedule ---------------------------------------------------------------------------------------------------

static uint32_t slicedSubWord(uint32_t word) {
  uint8_t block[16] = {};
  memcpy(block, &word, 4);
  Planes x;
  load(x, block, 1);
  subBytes(x);
  store(x, block, 1);
  memcpy(&word, block, 4);
  return word;
}

static void expandKey(AesKey& key, const uint8_t* bytes, int bits) {
  const int n = bits / 32, total = 4 * (key.rounds + 1);
  const auto subWord = key.fast ? aesSubWord : slicedSubWord;
  uint32_t w[60];
  memcpy(w, bytes, static_cast<size_t>(4 * n));
  uint8_t constant = 1;
  for (int i = n; i < total; ++i) {
    uint32_t t = w[i - 1];
    if (i % n == 0) {
      t = subWord(t >> 8 | t << 24) ^ constant;
      constant = field::mul(constant, 2);
    } else if (n == 8 && i % n == 4) {
      t = subWord(t);
    }
    w[i] = w[i - n] ^ t;
  }
  memcpy(key.enc, w, static_cast<size_t>(4 * total));
  explicit_bzero(w, sizeof w);
}

void AesKey::set(const uint8_t* key, int bits) {
  rounds = bits / 32 + 6;
  fast = aesFast();
  if (fast && bits != 192)
    aesExpandKey(*this, key);
  else
    expandKey(*this, key, bits);
  if (fast) return aesInvertKeys(*this);
  for (int i = 0; i <= rounds; ++i) {
    uint8_t blocks[64];
    for (int b = 0; b < 4; ++b) memcpy(blocks + 16 * b, enc[i], 16);
    load(planes[i], blocks, 4);
    explicit_bzero(blocks, sizeof blocks);
  }
}

AesKey::~AesKey() { explicit_bzero(this, sizeof *this); }

void AesKey::encrypt(const uint8_t* in, uint8_t* out, size_t blocks) const {
  (fast ? fast->encrypt : slicedEncrypt)(*this, in, out, blocks);
}

void AesKey::decrypt(const uint8_t* in, uint8_t* out, size_t blocks) const {
  (fast ? fast->decrypt : slicedDecrypt)(*this, in, out, blocks);
}

}  // namespace tolvane
