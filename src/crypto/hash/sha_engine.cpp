// The compression functions of SHA-1 and SHA-2, each by the means that the processor has.
#include <cstring>

#include "core/bytes/byte_order.h"
#include "core/bytes/cpu.h"
#include "crypto/hash/hash_engine.h"
#include "crypto/hash/sha_ni.h"
#include "crypto/hash/sha_rounds.h"

namespace tolvane {
namespace {

// Messages are read as big-endian words, so the bytes 01 02 03 04 must become 0x01020304. Through
// memcpy, p may have any alignment.
template <class Word>
[[gnu::always_inline]] inline void loadWords(Word (&w)[16], const uint8_t* p) {
  memcpy(w, p, sizeof w);
  for (Word& word : w) word = swapBytes(word);
}

// Keeps the state in the order that the instructions want for the whole run and puts it back only
// at the end. The arrays of one are there because addBlocks takes n messages side by side. The
// length must be a multiple of 64, or the count would step past zero and the loop run on.
template <class Ni>
__attribute__((target("sha,sse4.1"))) void compressNi(HashChain& chain, const uint8_t* p, size_t length) {
  Ni state[1];
  state[0].load(chain.w32);
  for (; length; p += 64, length -= 64) {
    __m128i w[1][4];
    for (int i = 0; i < 4; i++) w[0][i] = Ni::loadMessage(p + 16 * i);
    Ni::addBlocks(state, w);
  }
  state[0].store(chain.w32);
}

template <class Sha>
using State = typename Sha::Word (&)[Sha::kState];

template <class Sha>
[[gnu::always_inline]] inline void compressWords(HashChain& chain, const uint8_t* p, size_t length) {
  using Word = typename Sha::Word;
  for (; length; p += 16 * sizeof(Word), length -= 16 * sizeof(Word)) {
    Word w[16];
    loadWords(w, p);
    shaBlock<Sha>(reinterpret_cast<State<Sha>>(chain), w);
  }
}
void sha1Plain(HashChain& chain, const uint8_t* p, size_t length) { compressWords<Sha1>(chain, p, length); }
void sha256Plain(HashChain& chain, const uint8_t* p, size_t length) { compressWords<Sha256>(chain, p, length); }
void sha512Plain(HashChain& chain, const uint8_t* p, size_t length) { compressWords<Sha512>(chain, p, length); }

// Takes blocks of 128 bytes as eight pairs of words. Being inlined, it is compiled for the
// instruction set of each caller.
[[gnu::always_inline]] inline void sha512Paired(HashChain& chain, const uint8_t* p, size_t length) {
  for (; length; p += 128, length -= 128) {
    Sha512Pair w[8];
    unrolled<8>([&](auto i) __attribute__((always_inline)) {
      uint8_t __attribute__((vector_size(16))) bytes;
      memcpy(&bytes, p + 16 * i, sizeof bytes);
      // Reverses the bytes within each half, so that a lane holds one big-endian word and the
      // earlier word stays in lane 0.
      w[i] = Sha512Pair(__builtin_shufflevector(bytes, bytes, 7, 6, 5, 4, 3, 2, 1, 0, 15, 14, 13, 12, 11, 10, 9, 8));
    });
    sha512Block(reinterpret_cast<State<Sha512>>(chain), w);
  }
}

// The words of all rounds depend on the message alone. So those of several blocks are worked out side by side, one
// block in each lane of a vector, and ahead: a few steps in each of the blocks before, whose rounds leave the vector
// units idle. Takes whole groups of blocks and returns the length that is done.
template <class Sha>
[[gnu::always_inline]] inline size_t compressAhead(HashChain& chain, const uint8_t* p, size_t length) {
  using Word = typename Sha::Word;
  typedef Word Vector __attribute__((vector_size(32)));
  // SHA-256 has 8 lanes and 48 later words, so the rounds of one block prepare 6 steps, at rounds
  // 0, 10 and so on to 50. SHA-1 prepares 8, also 10 rounds apart, and SHA-512 with its 4 lanes
  // 16, 5 apart. A group has 512 bytes in all three.
  constexpr int lanes = 32 / sizeof(Word), rounds = Sha::kRounds, steps = (rounds - 16) / lanes, every = rounds / steps;
  constexpr size_t block = 16 * sizeof(Word), group = lanes * block;

  // A ring of the last 16 message words, and the sums of word and constant for two groups: one in
  // use, one being filled.
  Vector words[16], ready[2][rounds];
  const auto load = [&](const uint8_t* from, Vector* to) __attribute__((always_inline)) {
    for (int lane = 0; lane < lanes; lane++) {
      for (int i = 0; i < 16; i++) {
        Word x;
        memcpy(&x, from + lane * block + i * sizeof x, sizeof x);
        reinterpret_cast<Word*>(&words[i])[lane] = swapBytes(x);
      }
    }
    for (int i = 0; i < 16; i++) to[i] = words[i] + Sha::constant(i);
  };
  const auto extend = [&](int i, Vector* to) __attribute__((always_inline)) {
    words[i & 15] = Sha::next([&](int n) __attribute__((always_inline)) { return words[(i - n) & 15]; });
    to[i] = words[i & 15] + Sha::constant(i);
  };

  // The first group has no blocks before it, so all its words are prepared here. This reads a
  // whole group unasked: length must be at least 512.
  load(p, ready[0]);
  for (int i = 16; i < rounds; i++) extend(i, ready[0]);
  size_t done = 0;
  for (int now = 0; length - done >= group; now ^= 1) {
    done += group;
    Vector* const next = ready[now ^ 1];
    // After the last whole group nothing is loaded. The extend calls below still run, but no round
    // reads what they write.
    if (length - done >= group) load(p + done, next);
    for (int lane = 0; lane < lanes; lane++) {
      const Word* const word = reinterpret_cast<const Word*>(ready[now]) + lane;
      // Each lane goes on where the one before stopped, because extend needs the 16 words before
      // its own. With SHA-256, lane 0 prepares 16 to 21 and lane 7 ends with 58 to 63, which
      // completes the next group.
      const int first = 16 + lane * steps;
      shaAdd<Sha>(
          reinterpret_cast<State<Sha>>(chain), [&](auto number) __attribute__((always_inline)) {
            constexpr int i = number;
            if constexpr (i % every == 0 && i / every < steps) extend(first + i / every, next);
            // The sums of one round lie side by side for all lanes, so the next round of the same
            // block is found lanes words further on.
            return word[lanes * i];
          });
    }
  }
  return done;
}

#define TOLVANE_AVX2 __attribute__((target("avx2,bmi,bmi2")))
#define TOLVANE_AVX512 __attribute__((target("avx512f,avx512vl,avx2,bmi,bmi2")))

TOLVANE_AVX2 size_t sha1Avx2(HashChain& chain, const uint8_t* p, size_t n) { return compressAhead<Sha1>(chain, p, n); }
TOLVANE_AVX2 size_t sha256Avx2(HashChain& chain, const uint8_t* p, size_t n) {
  return compressAhead<Sha256>(chain, p, n);
}
TOLVANE_AVX2 void sha512Avx2(HashChain& chain, const uint8_t* p, size_t n) {
  // Of 1408 bytes, compressAhead does 1024 and sha512Paired the other 384.
  const size_t done = n >= 1024 ? compressAhead<Sha512>(chain, p, n) : 0;
  sha512Paired(chain, p + done, n - done);
}
TOLVANE_AVX512 void sha512Avx512(HashChain& chain, const uint8_t* p, size_t n) { sha512Paired(chain, p, n); }

void compressSha1(HashChain& chain, const uint8_t* p, size_t length) {
  if (cpuHas(kCpuSha)) return compressNi<Sha1Ni>(chain, p, length);
  // Of 1600 bytes, three groups take 1536 and sha1Plain the last block of 64.
  const size_t done = length >= 1024 && cpuHas(kCpuAvx2 | kCpuBmi2) ? sha1Avx2(chain, p, length) : 0;
  sha1Plain(chain, p + done, length - done);
}

void compressSha256(HashChain& chain, const uint8_t* p, size_t length) {
  if (cpuHas(kCpuSha)) return compressNi<Sha256Ni>(chain, p, length);
  const size_t done = length >= 1024 && cpuHas(kCpuAvx2 | kCpuBmi2) ? sha256Avx2(chain, p, length) : 0;
  sha256Plain(chain, p + done, length - done);
}

void compressSha512(HashChain& chain, const uint8_t* p, size_t length) {
  if (cpuHas(kCpuAvx512 | kCpuBmi2)) return sha512Avx512(chain, p, length);
  if (cpuHas(kCpuAvx2 | kCpuBmi2)) return sha512Avx2(chain, p, length);
  sha512Plain(chain, p, length);
}

}  // namespace

constexpr HashEngine kSha1Engine{20,
                                 64,
                                 4,
                                 HashEngine::kBigEndian,
                                 "Digest SHA1",
                                 compressSha1,
                                 {.w32 = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0}}};
// The compression is that of SHA-256; only the starting words and the shorter digest, 28 of the 32
// bytes, differ.
constexpr HashEngine kSha224Engine{
    28,
    64,
    4,
    HashEngine::kBigEndian,
    "SHA-224",
    compressSha256,
    {.w32 = {0xC1059ED8, 0x367CD507, 0x3070DD17, 0xF70E5939, 0xFFC00B31, 0x68581511, 0x64F98FA7, 0xBEFA4FA4}}};
constexpr HashEngine kSha256Engine{
    32,
    64,
    4,
    HashEngine::kBigEndian,
    "SHA-256",
    compressSha256,
    {.w32 = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A, 0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19}}};
constexpr HashEngine kSha384Engine{
    48,
    128,
    8,
    HashEngine::kBigEndian,
    "SHA-384",
    compressSha512,
    {.w64 = {0xCBBB9D5DC1059ED8, 0x629A292A367CD507, 0x9159015A3070DD17, 0x152FECD8F70E5939, 0x67332667FFC00B31,
             0x8EB44A8768581511, 0xDB0C2E0D64F98FA7, 0x47B5481DBEFA4FA4}}};
constexpr HashEngine kSha512Engine{
    64,
    128,
    8,
    HashEngine::kBigEndian,
    "SHA-512",
    compressSha512,
    {.w64 = {0x6A09E667F3BCC908, 0xBB67AE8584CAA73B, 0x3C6EF372FE94F82B, 0xA54FF53A5F1D36F1, 0x510E527FADE682D1,
             0x9B05688C2B3E6C1F, 0x1F83D9ABFB41BD6B, 0x5BE0CD19137E2179}}};

}  // namespace tolvane
