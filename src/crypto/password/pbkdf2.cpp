/*
 * Derives a key in blocks of one digest each, which do not depend on each other and so can be
 * computed side by side. For each block the first MAC is made from the salt and the block's
 * number; the remaining rounds go to the first row of a table that fits the hash, the processor
 * and the number of blocks left. Those runs work on digest words and start from the hash states
 * that HmacKey keeps for the inner and outer pad. Hashes without a row, and shortened digests, go
 * round by round through bytes.
 */
#include "crypto/password/pbkdf2.h"

#include <algorithm>
#include <cstring>

#include "core/bytes/byte_order.h"
#include "core/bytes/cpu.h"
#include "crypto/hash/hmac.h"
#include "crypto/hash/md5_rounds.h"
#include "crypto/hash/sha_ni.h"
#include "crypto/hash/sha_rounds.h"

namespace tolvane {
namespace {

// One block of the key: the last MAC and the sum of all, in the words of the digest.
struct Block {
  HashChain mac, sum;
};

// A way to go some rounds ahead with several blocks at once. Nothing passes through memory as bytes: the words of a
// digest are the message of the next one, before a padding that never changes.
struct Lanes {
  const HashEngine& engine;
  uint32_t features;
  size_t least;  // with fewer blocks another way is faster
  size_t count;
  // Goes `rounds` further and writes back only `sum`, not `mac`, so a second call cannot carry on
  // from the first. It reads and writes `count` blocks, even when fewer are wanted.
  void (*run)(const HmacKey& key, Block* blocks, uint32_t rounds);
};

// Interleaves n blocks with the SHA instructions of the processor.
template <class Ni, int n>
__attribute__((target("sha,sse4.1"))) void runNi(const HmacKey& key, Block* blocks, uint32_t rounds) {
  Ni inner, outer, mac[n], sum[n];
  inner.load(key.inner().w32);
  outer.load(key.outer().w32);
  for (int k = 0; k < n; k++) mac[k].load(blocks[k].mac.w32), sum[k].load(blocks[k].sum.w32);
  for (; rounds; rounds--) {
    __m128i w[n][4];
    for (const Ni& start : {inner, outer}) {
      // The old digest must become the message before the state is set back to the start. In the
      // first pass that message is the last MAC, in the second the inner digest.
      for (int k = 0; k < n; k++) mac[k].toMessage(w[k]), mac[k] = start;
      Ni::addBlocks(mac, w);
    }
    for (int k = 0; k < n; k++)
      for (int i = 0; i < 2; i++) sum[k].v[i] = _mm_xor_si128(sum[k].v[i], mac[k].v[i]);
  }
  for (int k = 0; k < n; k++) sum[k].store(blocks[k].sum.w32);
}

// How a digest of kDigest words is hashed, after one other block: by numbers or vectors of them, or by pairs.
struct Md5Words {
  using Hash = Md5;
  static constexpr int kDigest = 4;
  template <class V>
  TOLVANE_INLINE void add(V (&state)[4], const V (&digest)[4]) {
    const V none{};
    // The message is the digest, the padding byte 0x80 and the length in bits: 64 bytes of pad
    // block and 16 of digest are 80 * 8 = 640. MD5 is little-endian, so 0x80 is the lowest byte of
    // word 4 and the length sits in word 14.
    const V w[16] = {digest[0], digest[1], digest[2], digest[3], none + 0x80, none, none,          none,
                     none,      none,      none,      none,      none,        none, none + 80 * 8, none};
    Md5::add(state, w);
  }
};

template <class Sha, int length>
struct ShaWords {
  using Hash = Sha;
  using Word = typename Sha::Word;
  static constexpr int kDigest = length;

  template <int i, class V>
  TOLVANE_INLINE V word(const V (&digest)[Sha::kState]) {
    if constexpr (i < length) return digest[i];
    // After the digest comes a word with only its top bit set, then zeros, and in word 15 the
    // length in bits with the pad block counted. For SHA-256 that is (16 + 8) * 4 * 8 = 768, for
    // SHA-384 (16 + 6) * 8 * 8 = 1408.
    return V{} + Word(i == length ? Word(1) << (8 * sizeof(Word) - 1) : i == 15 ? (16 + length) * sizeof(Word) * 8 : 0);
  }
  template <class V>
  TOLVANE_INLINE void add(V (&state)[Sha::kState], const V (&digest)[Sha::kState]) {
    V w[16];
    unrolled<16>([&](auto i) __attribute__((always_inline)) { w[i] = word<i>(digest); });
    shaBlock<Sha>(state, w);
  }
};

// The same message for a single block of the key, but handed over two words at a time, as
// sha512Block takes it.
template <int length>
struct Sha512Pairs : ShaWords<Sha512, length> {
  using Base = ShaWords<Sha512, length>;
  TOLVANE_INLINE void add(uint64_t (&state)[8], const uint64_t (&digest)[8]) {
    Sha512Pair pairs[8];
    unrolled<8>([&](auto i) __attribute__((always_inline)) {
      pairs[i] = Sha512Pair{Base::template word<2 * i>(digest), Base::template word<2 * i + 1>(digest)};
    });
    sha512Block(state, pairs);
  }
};

// Sees a chain or a vector as an array of words; with a vector the index is the lane.
template <class Word, class Words>
auto& wordOf(Words& words, int index) {
  return reinterpret_cast<std::conditional_t<std::is_const_v<Words>, const Word, Word>*>(&words)[index];
}

// V is a word, or a vector with a block of the key in each lane.
template <class How, class V>
TOLVANE_INLINE void runWords(const HmacKey& key, Block* blocks, uint32_t rounds) {
  using Word = typename How::Hash::Word;
  // A plain word gives one lane; a vector of 32 bytes gives 8 lanes of 32 bits or 4 of 64. For
  // SHA-384 the state has 8 words but the digest only 6.
  constexpr int lanes = sizeof(V) / sizeof(Word), digest = How::kDigest, size = How::Hash::kState;
  V starts[2][size], mac[size], sum[size];
  for (int i = 0; i < size; i++)
    for (int lane = 0; lane < lanes; lane++) {
      // Each lane gets the same key states, but the MAC and sum of its own block.
      wordOf<Word>(starts[0][i], lane) = wordOf<Word>(key.inner(), i);
      wordOf<Word>(starts[1][i], lane) = wordOf<Word>(key.outer(), i);
      wordOf<Word>(mac[i], lane) = wordOf<Word>(blocks[lane].mac, i);
      wordOf<Word>(sum[i], lane) = wordOf<Word>(blocks[lane].sum, i);
    }
  for (; rounds; rounds--) {
    // One round of HMAC is two compressions, inner then outer, because the pad blocks are already
    // hashed into `starts`.
    for (const auto& start : starts) {
      V state[size];
      unrolled<size>([&](auto i) __attribute__((always_inline)) { state[i] = start[i]; });
      How::add(state, mac);
      // `mac` is the message of this pass and then its result, so the outer pass reads the inner
      // digest. Only the digest's words are replaced, which is also the cut of SHA-384.
      unrolled<digest>([&](auto i) __attribute__((always_inline)) { mac[i] = settled(state[i]); });
    }
    unrolled<digest>([&](auto i) __attribute__((always_inline)) { sum[i] ^= mac[i]; });
  }
  for (int i = 0; i < digest; i++)
    for (int lane = 0; lane < lanes; lane++) wordOf<Word>(blocks[lane].sum, i) = wordOf<Word>(sum[i], lane);
  // Whoever has these two states can compute MACs without the password, so they are wiped like a
  // key.
  explicit_bzero(starts, sizeof starts);
}

template <class How>
void runPlain(const HmacKey& key, Block* blocks, uint32_t rounds) {
  runWords<How, typename How::Hash::Word>(key, blocks, rounds);
}
// The wrappers share one inlined body; the target attribute of each decides which instructions it
// is built from. They may run only after cpuHas has confirmed the features in their row.
template <class How>
__attribute__((target("avx2,bmi,bmi2"))) void runOneAvx2(const HmacKey& key, Block* blocks, uint32_t rounds) {
  runWords<How, typename How::Hash::Word>(key, blocks, rounds);
}
template <class How>
__attribute__((target("avx512f,avx512vl,avx2,bmi,bmi2"))) void runOneAvx512(const HmacKey& key, Block* blocks,
                                                                            uint32_t rounds) {
  runWords<How, typename How::Hash::Word>(key, blocks, rounds);
}
template <class Word>
struct Vector {
  // 32 bytes also for the AVX-512 rows, which use that set's instructions on vectors of this size.
  typedef Word Type __attribute__((vector_size(32)));
};
template <class How>
__attribute__((target("avx2"))) void runAvx2(const HmacKey& key, Block* blocks, uint32_t rounds) {
  runWords<How, typename Vector<typename How::Hash::Word>::Type>(key, blocks, rounds);
}
template <class How>
__attribute__((target("avx512f,avx512vl"))) void runAvx512(const HmacKey& key, Block* blocks, uint32_t rounds) {
  runWords<How, typename Vector<typename How::Hash::Word>::Type>(key, blocks, rounds);
}

using Sha1Words = ShaWords<Sha1, 5>;
using Sha256Words = ShaWords<Sha256, 8>;
using Sha384Words = ShaWords<Sha512, 6>;
using Sha512Words = ShaWords<Sha512, 8>;

// Order matters within an engine. With 4 blocks of SHA-256 left, a processor with the SHA
// instructions but no AVX-512 takes the pair row twice. The last row of each engine needs no
// feature and only one block, so an engine listed here always finds a way.
constexpr Lanes kLanes[] = {
    // the first that fits is taken
    {kMd5Engine, kCpuAvx2, 3, 8, runAvx2<Md5Words>},
    {kMd5Engine, 0, 1, 1, runPlain<Md5Words>},
    {kSha1Engine, kCpuAvx512, 5, 8, runAvx512<Sha1Words>},
    {kSha1Engine, kCpuSha, 2, 2, runNi<Sha1Ni, 2>},
    {kSha1Engine, kCpuSha, 1, 1, runNi<Sha1Ni, 1>},
    {kSha1Engine, kCpuAvx2, 3, 8, runAvx2<Sha1Words>},
    {kSha1Engine, 0, 1, 1, runPlain<Sha1Words>},
    {kSha256Engine, kCpuAvx512, 5, 8, runAvx512<Sha256Words>},
    {kSha256Engine, kCpuSha, 2, 2, runNi<Sha256Ni, 2>},
    {kSha256Engine, kCpuSha, 1, 1, runNi<Sha256Ni, 1>},
    {kSha256Engine, kCpuAvx2, 3, 8, runAvx2<Sha256Words>},
    {kSha256Engine, 0, 1, 1, runPlain<Sha256Words>},
    {kSha384Engine, kCpuAvx512, 2, 4, runAvx512<Sha384Words>},
    {kSha384Engine, kCpuAvx512 | kCpuBmi2, 1, 1, runOneAvx512<Sha512Pairs<6>>},
    {kSha384Engine, kCpuAvx2, 3, 4, runAvx2<Sha384Words>},
    {kSha384Engine, kCpuAvx2 | kCpuBmi2, 1, 1, runOneAvx2<Sha512Pairs<6>>},
    {kSha384Engine, 0, 1, 1, runPlain<Sha384Words>},
    {kSha512Engine, kCpuAvx512, 2, 4, runAvx512<Sha512Words>},
    {kSha512Engine, kCpuAvx512 | kCpuBmi2, 1, 1, runOneAvx512<Sha512Pairs<8>>},
    {kSha512Engine, kCpuAvx2, 3, 4, runAvx2<Sha512Words>},
    {kSha512Engine, kCpuAvx2 | kCpuBmi2, 1, 1, runOneAvx2<Sha512Pairs<8>>},
    {kSha512Engine, 0, 1, 1, runPlain<Sha512Words>},
};

// Engines are compared by address. Null means that the hash has no row, and the caller then uses
// runBytes.
const Lanes* lanesFor(const HashEngine& engine, size_t blocks) {
  for (const Lanes& lanes : kLanes)
    if (&lanes.engine == &engine && blocks >= lanes.least && cpuHas(lanes.features)) return &lanes;
  return nullptr;
}

// Turns digest bytes into the numbers that the runs compute with. Of the words of 32 bits, only
// those of a little-endian engine are read that way; words of 64 bits are big-endian.
void loadWords(const HashEngine& engine, const uint8_t* bytes, HashChain& chain) {
  for (int i = 0; i < engine.digestLength / engine.wordLength; i++)
    if (engine.wordLength == 4)
      chain.w32[i] = readUint32(engine.order == HashEngine::kLittleEndian, bytes + 4 * i);
    else
      chain.w64[i] = readUint64(false, bytes + 8 * i);
}

// For the digests without a faster way, and for those that are cut.
void runBytes(const HmacKey& key, uint8_t* mac, uint32_t rounds, uint8_t* sum) {
  for (; rounds; rounds--) {
    // The MAC is replaced in place by the MAC of itself.
    key.mac(mac, key.length(), mac);
    for (uint32_t i = 0; i < key.length(); i++) sum[i] ^= mac[i];
  }
}

}  // namespace

void pbkdf2(int hashId, const void* password, size_t passwordLength, const void* salt, size_t saltLength,
            uint32_t rounds, uint8_t* out, size_t length) {
  const HmacKey key(hashId, password, passwordLength);
  const HashEngine& engine = key.engine();
  const size_t digest = key.length();
  // The first MAC, made below from the salt, is round one. This also makes 0 and 1 give the same
  // key.
  if (rounds) rounds--;
  for (uint32_t number = 1; length;) {
    // Rounded up: 40 bytes of key from SHA-256 need (40 + 31) / 32 = 2 blocks, and the second
    // gives only 8 bytes.
    const size_t left = (length + digest - 1) / digest;
    const Lanes* lanes = digest == engine.digestLength ? lanesFor(engine, left) : nullptr;
    const size_t count = lanes ? std::min(left, lanes->count) : 1;

    // 8 is the largest `count` in kLanes; a row with more lanes needs larger arrays here and
    // below.
    uint8_t macs[8][64];
    for (size_t k = 0; k < count; k++) {
      // Blocks are numbered from 1, and the number is hashed as four big-endian bytes after the
      // salt.
      const uint32_t counter = swapBytes(number++);
      HmacState first(key);
      first.update(salt, saltLength);
      first.update(&counter, sizeof counter);
      first.final(macs[k]);
    }
    if (lanes) {
      // Always 8 and zeroed, because a run reads all its lanes: with 3 blocks in 8 lanes, the
      // other 5 compute on zeros and are dropped.
      Block blocks[8] = {};
      for (size_t k = 0; k < count; k++) {
        loadWords(engine, macs[k], blocks[k].mac);
        // The sum starts with the first MAC, since that round counts too.
        blocks[k].sum = blocks[k].mac;
      }
      lanes->run(key, blocks, rounds);
      for (size_t k = 0; k < count; k++) hashOutput(engine, blocks[k].sum, macs[k]);
      explicit_bzero(blocks, sizeof blocks);
    } else {
      uint8_t mac[64];
      memcpy(mac, macs[0], digest);
      // macs[0] holds the first MAC and becomes the sum, while the copy in `mac` moves on from
      // round to round.
      runBytes(key, mac, rounds, macs[0]);
      explicit_bzero(mac, sizeof mac);
    }
    for (size_t k = 0; k < count; k++) {
      const size_t taken = std::min(length, digest);
      memcpy(out, macs[k], taken);
      out += taken;
      length -= taken;
    }
    explicit_bzero(macs, sizeof macs);
  }
}

}  // namespace tolvane
