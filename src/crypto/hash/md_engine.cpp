// The compression functions of MD2, MD4 and MD5.
#include <bit>
#include <cstring>

#include "crypto/hash/hash_engine.h"
#include "crypto/hash/md5_rounds.h"

namespace tolvane {
namespace {

// As in MD5, the four words of the state go round.
struct Md4 {
  // By round and step; the four rotations of a row repeat through its 16 steps.
  static constexpr int kShifts[3][4] = {{3, 7, 11, 19}, {3, 5, 9, 13}, {3, 9, 11, 15}};

  // Runs 48 steps on a copy of the state and adds the result to the state, so that each block
  // builds on the one before.
  TOLVANE_INLINE void add(uint32_t (&state)[4], const uint32_t (&w)[16]) {
    uint32_t s[4] = {state[0], state[1], state[2], state[3]};
    unrolled<48>([&](auto number) __attribute__((always_inline)) {
      constexpr int i = number, round = i / 16;
      // Round 0 takes the words in order, round 1 takes 0, 4, 8, 12, 1, 5 and so on, and round 2
      // reverses the four bits of the step: 0, 8, 4, 12.
      constexpr int kWord[3] = {i % 16, i % 4 * 4 + i / 4 % 4,
                                (i & 1) << 3 | (i & 2) << 1 | (i & 4) >> 1 | (i & 8) >> 3};
      // Step 0 changes s[0], step 1 s[3], step 2 s[2] and step 3 s[1]. The b of a step is the word
      // that the previous step changed.
      uint32_t& a = s[-i & 3];
      const uint32_t b = s[(1 - i) & 3], c = s[(2 - i) & 3], d = s[(3 - i) & 3];
      a += w[kWord[round]];
      // Picks the bit of c where b is 1 and that of d where b is 0.
      if constexpr (round == 0) a += d ^ (b & (c ^ d));
      // The majority of the three bits.
      if constexpr (round == 1) a += 0x5A827999 + ((b & c) | (d & (b | c)));
      if constexpr (round == 2) a += 0x6ED9EBA1 + (b ^ (c ^ d));
      a = std::rotl(a, kShifts[round][i % 4]);
    });
    unrolled<4>([&](auto i) { state[i] += s[i]; });
  }
};

// Md supplies add for one block. The length must be a multiple of 64; zero leaves the chain as it
// is.
template <class Md>
void compressMd(HashChain& chain, const uint8_t* p, size_t length) {
  uint32_t state[4] = {chain.w32[0], chain.w32[1], chain.w32[2], chain.w32[3]};
  for (; length; p += 64, length -= 64) {
    uint32_t w[16];
    memcpy(w, p, sizeof w);
    Md::add(state, w);
    // Keeps the state out of a vector, from where it would be slow to fetch.
    unrolled<4>([&](auto i) { state[i] = settled(state[i]); });
  }
  memcpy(chain.w32, state, sizeof state);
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
  // Kept in the chain so that it carries over from one call to the next.
  uint8_t* const checksum = chain.bytes + 16;
  for (; length; p += 16, length -= 16) {
    uint8_t x[48], t = 0;
    memcpy(x, chain.bytes, 16);
    memcpy(x + 16, p, 16);
    // The 48 bytes are the digest so far, the block, and the XOR of both. Only the first 16 are
    // kept after the rounds.
    for (int i = 0; i < 16; i++) x[32 + i] = x[i] ^ x[16 + i];
    for (int round = 0; round < 18; round++) {
      // Each changed byte is the table index for the next, so the order of the bytes matters. The
      // first round starts at index 0 and XORs 41 into x[0].
      for (uint8_t& b : x) t = b ^= kMd2Table[t];
      // The sum wraps at 256, which keeps it within the table.
      t = uint8_t(t + round);
    }
    memcpy(chain.bytes, x, 16);

    // The checksum continues from its own last byte, so it depends on all blocks so far and their
    // order.
    uint8_t last = checksum[15];
    for (int i = 0; i < 16; i++) last = checksum[i] ^= kMd2Table[p[i] ^ last];
  }
}

constexpr HashChain kMdStart = {.w32 = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476}};

}  // namespace

// MD2 starts with digest and checksum at zero. It has its own mark where the others have
// kLittleEndian, since an MD2 message ends with padding and the checksum instead of a bit length.
constexpr HashEngine kMd2Engine{16, 16, 4, HashEngine::kMd2, "Digest MD2", compressMd2, {}};
constexpr HashEngine kMd4Engine{16, 64, 4, HashEngine::kLittleEndian, "MD4", compressMd<Md4>, kMdStart};
constexpr HashEngine kMd5Engine{16, 64, 4, HashEngine::kLittleEndian, "Digest MD5", compressMd<Md5>, kMdStart};

}  // namespace tolvane
