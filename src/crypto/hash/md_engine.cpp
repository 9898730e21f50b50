// The compression functions of MD2, MD4 and MD5.
#include <bit>
#include <cstring>

#include "crypto/hash/hash_engine.h"
#include "crypto/unrolled.h"

namespace tolvane {
namespace {

constexpr uint32_t kMd5Constants[64] = {
    0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
    0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
    0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
    0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
    0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
    0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
    0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
    0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391,
};

// A step changes one of the four words; which one goes round. b is the word that was changed last, so it enters as late
// as possible: the speed is that of the longest way through it.
template <int i>
[[gnu::always_inline]] inline void md5Step(uint32_t (&s)[4], const uint32_t* x) {
  constexpr int kWord[4] = {i % 16, (5 * i + 1) % 16, (3 * i + 5) % 16, 7 * i % 16};
  constexpr int kShift[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
  constexpr int round = i / 16;
  uint32_t& a = s[-i & 3];
  const uint32_t b = s[(1 - i) & 3], c = s[(2 - i) & 3], d = s[(3 - i) & 3];
  a += x[kWord[round]] + kMd5Constants[i];
  if constexpr (round == 0) a += d ^ (b & (c ^ d));
  if constexpr (round == 1) a += c & ~d, a += b & d;
  if constexpr (round == 2) a += b ^ (c ^ d);
  if constexpr (round == 3) a += c ^ (b | ~d);
  a = std::rotl(a, kShift[round][i % 4]) + b;
}

template <int i>
[[gnu::always_inline]] inline void md4Step(uint32_t (&s)[4], const uint32_t* x) {
  constexpr int kWord[3] = {i % 16, i % 4 * 4 + i / 4 % 4, (i & 1) << 3 | (i & 2) << 1 | (i & 4) >> 1 | (i & 8) >> 3};
  constexpr int kShift[3][4] = {{3, 7, 11, 19}, {3, 5, 9, 13}, {3, 9, 11, 15}};
  constexpr int round = i / 16;
  uint32_t& a = s[-i & 3];
  const uint32_t b = s[(1 - i) & 3], c = s[(2 - i) & 3], d = s[(3 - i) & 3];
  a += x[kWord[round]];
  if constexpr (round == 0) a += d ^ (b & (c ^ d));
  if constexpr (round == 1) a += 0x5A827999 + ((b & c) | (d & (b | c)));
  if constexpr (round == 2) a += 0x6ED9EBA1 + (b ^ (c ^ d));
  a = std::rotl(a, kShift[round][i % 4]);
}

template <class Steps>
[[gnu::always_inline]] inline void compressMd(HashChain& chain, const uint8_t* p, size_t length, Steps steps) {
  uint32_t s[4] = {chain.w32[0], chain.w32[1], chain.w32[2], chain.w32[3]};
  for (; length; p += 64, length -= 64) {
    uint32_t x[16];
    memcpy(x, p, 64);
    const uint32_t before[4] = {s[0], s[1], s[2], s[3]};
    steps(s, x);
    for (int i = 0; i < 4; i++) s[i] += before[i];
  }
  memcpy(chain.w32, s, sizeof s);
}

void compressMd5(HashChain& chain, const uint8_t* p, size_t length) {
  compressMd(chain, p, length, [](uint32_t(&s)[4], const uint32_t* x) {
    [&]<int... i>(std::integer_sequence<int, i...>) { (md5Step<i>(s, x), ...); }
    (std::make_integer_sequence<int, 64>());
  });
}

void compressMd4(HashChain& chain, const uint8_t* p, size_t length) {
  compressMd(chain, p, length, [](uint32_t(&s)[4], const uint32_t* x) {
    [&]<int... i>(std::integer_sequence<int, i...>) { (md4Step<i>(s, x), ...); }
    (std::make_integer_sequence<int, 48>());
  });
}

// A permutation of the bytes, shuffled by the digits of pi.
constexpr uint8_t kMd2Table[256] = {
    41,  46,  67,  201, 162, 216, 124, 1,   61,  54,  84,  161, 236, 240, 6,   19,  98,  167, 5,   243, 192, 199,
    115, 140, 152, 147, 43,  217, 188, 76,  130, 202, 30,  155, 87,  60,  253, 212, 224, 22,  103, 66,  111, 24,
    138, 23,  229, 18,  190, 78,  196, 214, 218, 158, 222, 73,  160, 251, 245, 142, 187, 47,  238, 122, 169, 104,
    121, 145, 21,  178, 7,   63,  148, 194, 16,  137, 11,  34,  95,  33,  128, 127, 93,  154, 90,  144, 50,  39,
    53,  62,  204, 231, 191, 247, 151, 3,   255, 25,  48,  179, 72,  165, 181, 209, 215, 94,  146, 42,  172, 86,
    170, 198, 79,  184, 56,  210, 150, 164, 125, 182, 118, 252, 107, 226, 156, 116, 4,   241, 69,  157, 112, 89,
    100, 113, 135, 32,  134, 91,  207, 101, 230, 45,  168, 2,   27,  96,  37,  173, 174, 176, 185, 246, 28,  70,
    97,  105, 52,  64,  126, 15,  85,  71,  163, 35,  221, 81,  175, 58,  195, 92,  249, 206, 186, 197, 234, 38,
    44,  83,  13,  110, 133, 40,  132, 9,   211, 223, 205, 244, 65,  129, 77,  82,  106, 220, 55,  200, 108, 193,
    171, 250, 36,  225, 123, 8,   12,  189, 177, 74,  120, 136, 149, 139, 227, 99,  232, 109, 233, 203, 213, 254,
    59,  0,   29,  57,  242, 239, 183, 14,  102, 88,  208, 228, 166, 119, 114, 248, 235, 117, 75,  10,  49,  68,
    80,  180, 143, 237, 31,  26,  219, 153, 141, 51,  159, 17,  131, 20,
};

// The chain holds the digest so far (16 bytes) and the checksum (16 bytes).
void compressMd2(HashChain& chain, const uint8_t* p, size_t length) {
  uint8_t* const checksum = chain.bytes + 16;
  for (; length; p += 16, length -= 16) {
    uint8_t x[48], t = 0;
    memcpy(x, chain.bytes, 16);
    memcpy(x + 16, p, 16);
    for (int i = 0; i < 16; i++) x[32 + i] = x[i] ^ x[16 + i];
    for (int round = 0; round < 18; round++) {
      for (uint8_t& b : x) t = b ^= kMd2Table[t];
      t = uint8_t(t + round);
    }
    memcpy(chain.bytes, x, 16);

    uint8_t last = checksum[15];
    for (int i = 0; i < 16; i++) last = checksum[i] ^= kMd2Table[p[i] ^ last];
  }
}

constexpr HashChain kMdStart = {.w32 = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476}};

}  // namespace

constexpr HashEngine kMd2Engine{16, 16, 4, HashEngine::kMd2, "Digest MD2", compressMd2, {}};
constexpr HashEngine kMd4Engine{16, 64, 4, HashEngine::kLittleEndian, "MD4", compressMd4, kMdStart};
constexpr HashEngine kMd5Engine{16, 64, 4, HashEngine::kLittleEndian, "Digest MD5", compressMd5, kMdStart};

}  // namespace tolvane
