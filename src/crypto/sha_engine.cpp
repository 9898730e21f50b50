// The compression functions of SHA-1 and SHA-2, each by the means that the processor has.
#include <cstring>

#include "core/byte_order.h"
#include "core/cpu.h"
#include "crypto/hash_engine.h"
#include "crypto/sha_ni.h"
#include "crypto/sha_rounds.h"

namespace tolvane {
namespace {

// SHA reads its words with the highest byte first, so each is swapped after loading. The copy lets
// p have any alignment.
template <class Word>
[[gnu::always_inline]] inline void loadWords(Word (&w)[16], const uint8_t* p) {
  memcpy(w, p, sizeof w);
  for (Word& word : w) word = swapBytes(word);
}

// These instructions exist only on processors with the SHA extensions, so callers must ask
// cpuHas(kCpuSha) first. The arrays have one element because addBlocks takes arrays of states and
// messages.
template <class Ni>
__attribute__((target("sha,sse4.1"))) void compressNi(HashChain& chain, const uint8_t* p, size_t length) {
  Ni state[1];
  state[0].load(chain.w32);
  // The length must be a multiple of 64, since the loop ends only at exactly zero: 192 bytes make
  // three blocks.
  for (; length; p += 64, length -= 64) {
    __m128i w[1][4];
    for (int i = 0; i < 4; i++) w[0][i] = Ni::loadMessage(p + 16 * i);
    Ni::addBlocks(state, w);
  }
  state[0].store(chain.w32);
}

void sha1Plain(HashChain& chain, const uint8_t* p, size_t length) {
  auto& state = reinterpret_cast<uint32_t(&)[5]>(chain);
  for (; length; p += 64, length -= 64) {
    // sha1Block overwrites these words as it extends them, so every block loads its own.
    uint32_t w[16];
    loadWords(w, p);
    sha1Block(state, w);
  }
}

void compressSha1(HashChain& chain, const uint8_t* p, size_t length) {
  cpuHas(kCpuSha) ? compressNi<Sha1Ni>(chain, p, length) : sha1Plain(chain, p, length);
}

// A block is 16 words, so the step follows from the word: 64 bytes for SHA-256, 128 for SHA-512.
template <class Sha>
[[gnu::always_inline]] inline void sha2(HashChain& chain, const uint8_t* p, size_t length) {
  using Word = typename Sha::Word;
  auto& state = reinterpret_cast<Word(&)[8]>(chain);
  for (; length; p += 16 * sizeof(Word), length -= 16 * sizeof(Word)) {
    Word w[16];
    loadWords(w, p);
    sha2Block<Sha>(state, w);
  }
}

void sha256Plain(HashChain& chain, const uint8_t* p, size_t length) { sha2<Sha256>(chain, p, length); }

void compressSha256(HashChain& chain, const uint8_t* p, size_t length) {
  cpuHas(kCpuSha) ? compressNi<Sha256Ni>(chain, p, length) : sha256Plain(chain, p, length);
}

void sha512Plain(HashChain& chain, const uint8_t* p, size_t length) { sha2<Sha512>(chain, p, length); }

// Being inlined, this body is compiled anew within each caller, for the instructions which that
// caller's target attribute permits.
[[gnu::always_inline]] inline void sha512Paired(HashChain& chain, const uint8_t* p, size_t length) {
  auto& state = reinterpret_cast<uint64_t(&)[8]>(chain);
  for (; length; p += 128, length -= 128) {
    Sha512Pair w[8];
    // Pair i holds words 2i and 2i + 1, the layout that sha512Block expects.
    for (int i = 0; i < 8; i++) w[i] = Sha512Pair{readUint64(false, p + 16 * i), readUint64(false, p + 16 * i + 8)};
    sha512Block(state, w);
  }
}
__attribute__((target("avx2,bmi,bmi2"))) void sha512Avx2(HashChain& chain, const uint8_t* p, size_t length) {
  sha512Paired(chain, p, length);
}
__attribute__((target("avx512f,avx512vl,avx2,bmi,bmi2"))) void sha512Avx512(HashChain& chain, const uint8_t* p,
                                                                            size_t length) {
  sha512Paired(chain, p, length);
}

// The order matters: processors with AVX-512 have AVX2 as well and would otherwise stop at the
// lesser version.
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
                                 compressSha1,
                                 {.w32 = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0}}};
constexpr HashEngine kSha256Engine{
    32,
    64,
    4,
    HashEngine::kBigEndian,
    compressSha256,
    {.w32 = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A, 0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19}}};
// SHA-384 runs the compression of SHA-512 from other starting values and gives out only 48 of the
// 64 bytes of state.
constexpr HashEngine kSha384Engine{
    48,
    128,
    8,
    HashEngine::kBigEndian,
    compressSha512,
    {.w64 = {0xCBBB9D5DC1059ED8, 0x629A292A367CD507, 0x9159015A3070DD17, 0x152FECD8F70E5939, 0x67332667FFC00B31,
             0x8EB44A8768581511, 0xDB0C2E0D64F98FA7, 0x47B5481DBEFA4FA4}}};
// The upper halves of these words are the starting values of SHA-256 above.
constexpr HashEngine kSha512Engine{
    64,
    128,
    8,
    HashEngine::kBigEndian,
    compressSha512,
    {.w64 = {0x6A09E667F3BCC908, 0xBB67AE8584CAA73B, 0x3C6EF372FE94F82B, 0xA54FF53A5F1D36F1, 0x510E527FADE682D1,
             0x9B05688C2B3E6C1F, 0x1F83D9ABFB41BD6B, 0x5BE0CD19137E2179}}};

}  // namespace tolvane
