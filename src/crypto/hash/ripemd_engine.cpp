// The compression functions of RIPEMD-128, -160, -256 and -320.
//
// Two lines of rounds run over the same block. Their words are joined at the end in the 128 and 160 bit forms; the 256
// and 320 bit forms keep both lines and let them exchange one word after each round.
#include <array>
#include <bit>
#include <cstring>
#include <utility>

#include "crypto/hash/hash_engine.h"
#include "crypto/unrolled.h"

namespace tolvane {
namespace {

// The word that each step takes: the order of a round is shuffled again for the next one.
constexpr auto kWords = [] {
  // Applied to the word of the same place one round earlier. The left line starts round 1 with
  // words 7, 4, 13 and round 2 with next[7] = 3, next[4] = 10.
  constexpr uint8_t next[16] = {7, 4, 13, 1, 10, 6, 15, 3, 12, 0, 9, 5, 2, 14, 11, 8};
  std::array<std::array<uint8_t, 80>, 2> words{};
  // The left line begins in order, the right one with 5, 14, 7, 0.
  for (int i = 0; i < 16; i++) words[0][i] = uint8_t(i), words[1][i] = (9 * i + 5) % 16;
  for (int line = 0; line < 2; line++)
    for (int i = 16; i < 80; i++) words[line][i] = next[words[line][i - 16]];
  return words;
}();

// The rotation by round and word, alike in both lines.
constexpr uint8_t kShifts[5][16] = {{11, 14, 15, 12, 5, 8, 7, 9, 11, 13, 14, 15, 6, 7, 9, 8},
                                    {12, 13, 11, 15, 6, 9, 9, 7, 12, 15, 11, 13, 7, 8, 7, 7},
                                    {13, 15, 14, 11, 7, 7, 6, 8, 13, 14, 13, 12, 5, 5, 6, 9},
                                    {14, 11, 12, 14, 8, 6, 5, 5, 15, 12, 15, 14, 9, 9, 8, 6},
                                    {15, 12, 13, 13, 9, 5, 8, 6, 14, 11, 12, 11, 8, 6, 5, 5}};

// One constant for each round of the left line; kRight serves the other line, except in its last
// round, where step puts 0.
constexpr uint32_t kLeft[5] = {0, 0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xA953FD4E};
constexpr uint32_t kRight[5] = {0x50A28BE6, 0x5C4DD124, 0x6D703EF3, 0x7A6D76E9, 0};

// Function 1 picks y where x is 1 and z elsewhere; function 3 picks x where z is 1 and y
// elsewhere.
template <int function>
[[gnu::always_inline]] inline uint32_t mix(uint32_t x, uint32_t y, uint32_t z) {
  if constexpr (function == 0) return x ^ y ^ z;
  if constexpr (function == 1) return z ^ (x & (y ^ z));
  if constexpr (function == 2) return (x | ~y) ^ z;
  if constexpr (function == 3) return y ^ (z & (x ^ y));
  if constexpr (function == 4) return x ^ (y | ~z);
}

template <int n, int line, int i>  // n: words of a line, and its rounds
[[gnu::always_inline]] inline void step(uint32_t (&s)[n], const uint32_t* x) {
  // Counting down from 80, a multiple of both 4 and 5, makes step 0 change s[0] and step 1 the
  // last word, and keeps the index from going negative.
  constexpr int round = i / 16, word = kWords[line][i], first = 80 - i;
  // The right line takes the functions in reverse: with five words its round 0 uses function 4,
  // with four words function 3.
  constexpr int function = line ? n - 1 - round : round;
  // With four words the last right round is round 3, so 0 takes the place of kRight[3].
  constexpr uint32_t constant = !line ? kLeft[round] : round == n - 1 ? 0 : kRight[round];
  uint32_t &a = s[first % n], &c = s[(first + 2) % n];
  a = std::rotl(a + x[word] + constant + mix<function>(s[(first + 1) % n], c, s[(first + 3) % n]),
                kShifts[round][word]);
  // Only the five-word lines have this part. It must follow the mix, which needs c before its
  // rotation.
  if constexpr (n == 5) {
    a += s[(first + 4) % n];
    c = std::rotl(c, 10);
  }
}

// Here n is the number of words in a line and joined tells whether both lines end in one chaining
// value. The length must be a multiple of 64.
template <int n, bool joined>
void compress(HashChain& chain, const uint8_t* p, size_t length) {
  uint32_t* const h = chain.w32;
  for (; length; p += 64, length -= 64) {
    uint32_t x[16], left[n], right[n];
    memcpy(x, p, 64);
    memcpy(left, h, sizeof left);
    // Joined lines start from the same words. Otherwise the right line has its own, behind the n
    // words of the left.
    memcpy(right, joined ? h : h + n, sizeof right);
    unrolled<16 * n>([&](auto i) __attribute__((always_inline)) {
      step<n, 0, i>(left, x);
      step<n, 1, i>(right, x);
      // Round 0 ends by exchanging word 0, round 1 word 1, and so on, so each word crosses over
      // once in a block.
      if constexpr (!joined && i % 16 == 15) std::swap(left[i / 16], right[i / 16]);
    });
    if constexpr (joined) {
      // h[0] is overwritten first but needed for the last word. With five words, h[0] becomes h[1]
      // + left[2] + right[3], and h[4] becomes the old h[0] + left[1] + right[2].
      const uint32_t first = h[0];
      for (int i = 0; i < n; i++) h[i] = (i + 1 < n ? h[i + 1] : first) + left[(i + 2) % n] + right[(i + 3) % n];
    } else {
      // Each line is added to its own half of the chain.
      for (int i = 0; i < n; i++) h[i] += left[i], h[n + i] += right[i];
    }
  }
}

}  // namespace

constexpr HashEngine kRipemd128Engine{16,
                                      64,
                                      4,
                                      HashEngine::kLittleEndian,
                                      "RIPEMD128",
                                      compress<4, true>,
                                      {.w32 = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476}}};
constexpr HashEngine kRipemd160Engine{20,
                                      64,
                                      4,
                                      HashEngine::kLittleEndian,
                                      "RIPEMD160",
                                      compress<5, true>,
                                      {.w32 = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0}}};
// The first four words are those of RIPEMD-128. The other four differ, so the two lines start
// apart.
constexpr HashEngine kRipemd256Engine{
    32,
    64,
    4,
    HashEngine::kLittleEndian,
    "RIPEMD256",
    compress<4, false>,
    {.w32 = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0x76543210, 0xFEDCBA98, 0x89ABCDEF, 0x01234567}}};
// Ten words in two halves of five, the first half being the start of RIPEMD-160.
constexpr HashEngine kRipemd320Engine{40,
                                      64,
                                      4,
                                      HashEngine::kLittleEndian,
                                      "RIPEMD320",
                                      compress<5, false>,
                                      {.w32 = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0, 0x76543210,
                                               0xFEDCBA98, 0x89ABCDEF, 0x01234567, 0x3C2D1E0F}}};

}  // namespace tolvane
