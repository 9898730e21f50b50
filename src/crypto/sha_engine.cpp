// The compression functions of SHA-1 and SHA-2: a portable form, and one with the processor's own SHA instructions.
#include <array>
#include <bit>
#include <cstring>

#include "core/byte_order.h"
#include "core/cpu.h"
#include "core/simd.h"
#include "crypto/hash_engine.h"
#include "crypto/sha_constants.h"
#include "crypto/unrolled.h"

namespace tolvane {
namespace {

template <class Word>
void loadWords(Word (&w)[16], const uint8_t* p) {
  memcpy(w, p, sizeof w);
  for (Word& word : w) word = swapBytes(word);
}

// --- SHA-1 ----------------------------------------------------------------------------------------------------------

void sha1Plain(HashChain& chain, const uint8_t* p, size_t length) {
  for (; length; p += 64, length -= 64) {
    uint32_t s[5], w[16];
    memcpy(s, chain.w32, sizeof s);
    loadWords(w, p);
    unrolled<80>([&](auto number) __attribute__((always_inline)) {
      constexpr int i = number, round = i / 20;
      constexpr uint32_t k[] = {0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xCA62C1D6};
      const uint32_t a = s[(80 - i) % 5], c = s[(82 - i) % 5], d = s[(83 - i) % 5];
      uint32_t &b = s[(81 - i) % 5], &e = s[(84 - i) % 5];
      if constexpr (i >= 16) w[i & 15] = std::rotl(w[i & 15] ^ w[(i + 2) & 15] ^ w[(i + 8) & 15] ^ w[(i + 13) & 15], 1);
      e += w[i & 15] + k[round];
      if constexpr (round == 0) e += d ^ (b & (c ^ d));
      if constexpr (round == 1 || round == 3) e += b ^ c ^ d;
      if constexpr (round == 2) e += b & c, e += d & (b ^ c);
      e += std::rotl(a, 5);
      b = std::rotl(b, 30);
    });
    for (int i = 0; i < 5; i++) chain.w32[i] += s[i];
  }
}

__attribute__((target("sha,sse4.1"))) void sha1Ni(HashChain& chain, const uint8_t* p, size_t length) {
  const __m128i reversed = _mm_set_epi64x(0x0001020304050607, 0x08090A0B0C0D0E0F);
  __m128i abcd = _mm_shuffle_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(chain.w32)), 0x1B);
  __m128i e = _mm_set_epi32(int(chain.w32[4]), 0, 0, 0);
  for (; length; p += 64, length -= 64) {
    const __m128i abcdBefore = abcd, eBefore = e;
    __m128i w[4], last = abcd;
    for (int i = 0; i < 4; i++)
      w[i] = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(p) + i), reversed);
    // Four rounds a step. The fifth word of a step is the first one of the step before, rotated.
    const auto step = [&](auto number) __attribute__((always_inline, target("sha,sse4.1"))) {
      constexpr int i = number;
      if constexpr (i >= 4)
        w[i & 3] = _mm_sha1msg2_epu32(_mm_xor_si128(_mm_sha1msg1_epu32(w[i & 3], w[(i + 1) & 3]), w[(i + 2) & 3]),
                                      w[(i + 3) & 3]);
      e = i ? _mm_sha1nexte_epu32(last, w[i & 3]) : _mm_add_epi32(e, w[0]);
      last = abcd;
      abcd = _mm_sha1rnds4_epu32(abcd, e, i / 5);
    };
    [&]<int... i>(std::integer_sequence<int, i...>) __attribute__((always_inline, target("sha,sse4.1"))) {
      (step(std::integral_constant<int, i>()), ...);
    }
    (std::make_integer_sequence<int, 20>());
    e = _mm_sha1nexte_epu32(last, eBefore);
    abcd = _mm_add_epi32(abcd, abcdBefore);
  }
  _mm_storeu_si128(reinterpret_cast<__m128i*>(chain.w32), _mm_shuffle_epi32(abcd, 0x1B));
  chain.w32[4] = uint32_t(_mm_extract_epi32(e, 3));
}

void compressSha1(HashChain& chain, const uint8_t* p, size_t length) {
  cpuHas(kCpuSha) ? sha1Ni(chain, p, length) : sha1Plain(chain, p, length);
}

// --- SHA-2 ----------------------------------------------------------------------------------------------------------

constexpr auto kSha256Constants = [] {
  std::array<uint32_t, 64> k{};
  for (int i = 0; i < 64; i++) k[i] = uint32_t(kSha512Constants[i] >> 32);
  return k;
}();

struct Sha256 {
  using Word = uint32_t;
  static constexpr int kRounds = 64;
  static constexpr const auto& kConstants = kSha256Constants;
  static Word* words(HashChain& chain) { return chain.w32; }
  static Word sum0(Word x) { return std::rotr(x, 2) ^ std::rotr(x, 13) ^ std::rotr(x, 22); }
  static Word sum1(Word x) { return std::rotr(x, 6) ^ std::rotr(x, 11) ^ std::rotr(x, 25); }
  static Word mix0(Word x) { return std::rotr(x, 7) ^ std::rotr(x, 18) ^ x >> 3; }
  static Word mix1(Word x) { return std::rotr(x, 17) ^ std::rotr(x, 19) ^ x >> 10; }
};

struct Sha512 {
  using Word = uint64_t;
  static constexpr int kRounds = 80;
  static constexpr const auto& kConstants = kSha512Constants;
  static Word* words(HashChain& chain) { return chain.w64; }
  static Word sum0(Word x) { return std::rotr(x, 28) ^ std::rotr(x, 34) ^ std::rotr(x, 39); }
  static Word sum1(Word x) { return std::rotr(x, 14) ^ std::rotr(x, 18) ^ std::rotr(x, 41); }
  static Word mix0(Word x) { return std::rotr(x, 1) ^ std::rotr(x, 8) ^ x >> 7; }
  static Word mix1(Word x) { return std::rotr(x, 19) ^ std::rotr(x, 61) ^ x >> 6; }
};

template <class Sha>
[[gnu::always_inline]] inline void sha2(HashChain& chain, const uint8_t* p, size_t length) {
  using Word = typename Sha::Word;
  Word* const state = Sha::words(chain);
  for (; length; p += 16 * sizeof(Word), length -= 16 * sizeof(Word)) {
    Word s[8], w[16];
    memcpy(s, state, sizeof s);
    loadWords(w, p);
    unrolled<Sha::kRounds>([&](auto number) __attribute__((always_inline)) {
      constexpr int i = number;
      const Word a = s[-i & 7], b = s[(1 - i) & 7], c = s[(2 - i) & 7];
      const Word e = s[(4 - i) & 7], f = s[(5 - i) & 7], g = s[(6 - i) & 7];
      Word &d = s[(3 - i) & 7], &h = s[(7 - i) & 7];
      if constexpr (i >= 16) w[i & 15] += Sha::mix0(w[(i + 1) & 15]) + w[(i + 9) & 15] + Sha::mix1(w[(i + 14) & 15]);
      h += Sha::kConstants[i] + w[i & 15];
      h += g ^ (e & (f ^ g));
      h += Sha::sum1(e);
      d += h;
      h += Sha::sum0(a) + ((a & b) | (c & (a | b)));
    });
    for (int i = 0; i < 8; i++) state[i] += s[i];
  }
}

void sha256Plain(HashChain& chain, const uint8_t* p, size_t length) { sha2<Sha256>(chain, p, length); }
void sha512Plain(HashChain& chain, const uint8_t* p, size_t length) { sha2<Sha512>(chain, p, length); }
__attribute__((target("bmi,bmi2"))) void sha512Bmi2(HashChain& chain, const uint8_t* p, size_t length) {
  sha2<Sha512>(chain, p, length);
}

__attribute__((target("sha,sse4.1"))) void sha256Ni(HashChain& chain, const uint8_t* p, size_t length) {
  const __m128i bigEndian = _mm_set_epi64x(0x0C0D0E0F08090A0B, 0x0405060700010203);
  auto* const state = reinterpret_cast<__m128i*>(chain.w32);
  // The instructions want the words as ABEF and CDGH, highest first.
  const __m128i cdab = _mm_shuffle_epi32(_mm_loadu_si128(state), 0xB1);
  const __m128i efgh = _mm_shuffle_epi32(_mm_loadu_si128(state + 1), 0x1B);
  __m128i abef = _mm_alignr_epi8(cdab, efgh, 8), cdgh = _mm_blend_epi16(efgh, cdab, 0xF0);
  for (; length; p += 64, length -= 64) {
    const __m128i abefBefore = abef, cdghBefore = cdgh;
    __m128i w[4];
    for (int i = 0; i < 4; i++)
      w[i] = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(p) + i), bigEndian);
#pragma GCC unroll 16
    for (int i = 0; i < 16; i++) {
      if (i >= 4)
        w[i & 3] = _mm_sha256msg2_epu32(_mm_add_epi32(_mm_sha256msg1_epu32(w[i & 3], w[(i + 1) & 3]),
                                                      _mm_alignr_epi8(w[(i + 3) & 3], w[(i + 2) & 3], 4)),
                                        w[(i + 3) & 3]);
      const __m128i wk =
          _mm_add_epi32(w[i & 3], _mm_loadu_si128(reinterpret_cast<const __m128i*>(&kSha256Constants[4 * i])));
      cdgh = _mm_sha256rnds2_epu32(cdgh, abef, wk);
      abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(wk, 0x0E));
    }
    abef = _mm_add_epi32(abef, abefBefore);
    cdgh = _mm_add_epi32(cdgh, cdghBefore);
  }
  const __m128i feba = _mm_shuffle_epi32(abef, 0x1B), dchg = _mm_shuffle_epi32(cdgh, 0xB1);
  _mm_storeu_si128(state, _mm_blend_epi16(feba, dchg, 0xF0));
  _mm_storeu_si128(state + 1, _mm_alignr_epi8(dchg, feba, 8));
}

void compressSha256(HashChain& chain, const uint8_t* p, size_t length) {
  cpuHas(kCpuSha) ? sha256Ni(chain, p, length) : sha256Plain(chain, p, length);
}

void compressSha512(HashChain& chain, const uint8_t* p, size_t length) {
  cpuHas(kCpuBmi2) ? sha512Bmi2(chain, p, length) : sha512Plain(chain, p, length);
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
constexpr HashEngine kSha384Engine{
    48,
    128,
    8,
    HashEngine::kBigEndian,
    compressSha512,
    {.w64 = {0xCBBB9D5DC1059ED8, 0x629A292A367CD507, 0x9159015A3070DD17, 0x152FECD8F70E5939, 0x67332667FFC00B31,
             0x8EB44A8768581511, 0xDB0C2E0D64F98FA7, 0x47B5481DBEFA4FA4}}};
constexpr HashEngine kSha512Engine{
    64,
    128,
    8,
    HashEngine::kBigEndian,
    compressSha512,
    {.w64 = {0x6A09E667F3BCC908, 0xBB67AE8584CAA73B, 0x3C6EF372FE94F82B, 0xA54FF53A5F1D36F1, 0x510E527FADE682D1,
             0x9B05688C2B3E6C1F, 0x1F83D9ABFB41BD6B, 0x5BE0CD19137E2179}}};

}  // namespace tolvane
