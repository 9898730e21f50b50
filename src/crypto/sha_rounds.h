// The rounds of SHA-1 and SHA-2 over any type of word: a number, or a vector with one message in each lane.
#pragma once
#include <cstdint>

#include "crypto/sha_constants.h"
#include "crypto/unrolled.h"

// Vectors wider than the baseline only pass between functions that become one.
#pragma GCC diagnostic ignored "-Wpsabi"

namespace tolvane {

#define TOLVANE_INLINE [[gnu::always_inline]] static inline

struct Sha256 {
  using Word = uint32_t;
  static constexpr int kRounds = 64;
  static constexpr Word constant(int i) { return Word(kSha512Constants[i] >> 32); }
  template <int n, class V>
  TOLVANE_INLINE V turn(const V& x) {
    return x >> n | x << (32 - n);
  }
  // clang-format off
  template <class V> TOLVANE_INLINE V sum0(const V& x) { return turn<2>(x) ^ turn<13>(x) ^ turn<22>(x); }
  template <class V> TOLVANE_INLINE V sum1(const V& x) { return turn<6>(x) ^ turn<11>(x) ^ turn<25>(x); }
  template <class V> TOLVANE_INLINE V mix0(const V& x) { return turn<7>(x) ^ turn<18>(x) ^ x >> 3; }
  template <class V> TOLVANE_INLINE V mix1(const V& x) { return turn<17>(x) ^ turn<19>(x) ^ x >> 10; }
  // clang-format on
};

struct Sha512 {
  using Word = uint64_t;
  static constexpr int kRounds = 80;
  static constexpr Word constant(int i) { return kSha512Constants[i]; }
  template <int n, class V>
  TOLVANE_INLINE V turn(const V& x) {
    return x >> n | x << (64 - n);
  }
  // clang-format off
  template <class V> TOLVANE_INLINE V sum0(const V& x) { return turn<28>(x) ^ turn<34>(x) ^ turn<39>(x); }
  template <class V> TOLVANE_INLINE V sum1(const V& x) { return turn<14>(x) ^ turn<18>(x) ^ turn<41>(x); }
  template <class V> TOLVANE_INLINE V mix0(const V& x) { return turn<1>(x) ^ turn<8>(x) ^ x >> 7; }
  template <class V> TOLVANE_INLINE V mix1(const V& x) { return turn<19>(x) ^ turn<61>(x) ^ x >> 6; }
  // clang-format on
};

// One block, whose words come from word(i) with the round's constant added. The state is that of before the sum.
template <class Sha, class V, class Word>
TOLVANE_INLINE void sha2Rounds(V (&s)[8], Word word) {
  V before = s[1] ^ s[2];  // b ^ c is the a ^ b of the round before
  unrolled<Sha::kRounds>([&](auto number) __attribute__((always_inline)) {
    constexpr int i = number;
    const V &a = s[-i & 7], &b = s[(1 - i) & 7], &e = s[(4 - i) & 7], &f = s[(5 - i) & 7], &g = s[(6 - i) & 7];
    V &d = s[(3 - i) & 7], &h = s[(7 - i) & 7];
    h += word(number);
    h += g ^ (e & (f ^ g));
    h += Sha::sum1(e);
    d += h;
    const V now = a ^ b;
    h += Sha::sum0(a);
    h += b ^ (now & before);
    before = now;
  });
}

// The word of round i, from 16 on, in place of that of 16 rounds before.
template <class Sha, int i, class V>
TOLVANE_INLINE void sha2Extend(V (&w)[16]) {
  w[i & 15] += Sha::mix0(w[(i + 1) & 15]) + w[(i + 9) & 15] + Sha::mix1(w[(i + 14) & 15]);
}

// Adds a block of 16 words, which are used up, to the state.
template <class Sha, class V>
TOLVANE_INLINE void sha2Block(V (&state)[8], V (&w)[16]) {
  V s[8];
  for (int i = 0; i < 8; i++) s[i] = state[i];
  sha2Rounds<Sha>(
      s, [&](auto number) __attribute__((always_inline)) {
        constexpr int i = number;
        if constexpr (i >= 16) sha2Extend<Sha, i>(w);
        return w[i & 15] + Sha::constant(i);
      });
  for (int i = 0; i < 8; i++) state[i] += s[i];
}

// SHA-512 of one message, with the words of the block in pairs: while numbers run the rounds, the vector units prepare
// the words of the later ones.
using Sha512Pair = uint64_t __attribute__((vector_size(16)));

TOLVANE_INLINE void sha512Block(uint64_t (&state)[8], Sha512Pair (&w)[8]) {
  const auto constants = [](int i) __attribute__((always_inline)) {
    return Sha512Pair{Sha512::constant(i), Sha512::constant(i + 1)};
  };
  Sha512Pair ready[8];
  for (int i = 0; i < 8; i++) ready[i] = w[i] + constants(2 * i);
  uint64_t s[8];
  for (int i = 0; i < 8; i++) s[i] = state[i];
  sha2Rounds<Sha512>(
      s, [&](auto number) __attribute__((always_inline)) {
        constexpr int i = number, k = i / 2 & 7;
        const uint64_t word = ready[k][i & 1];
        if constexpr (i % 2 && i < 64) {
          constexpr Sha512Pair across{1, 2};
          w[k] += Sha512::mix0(__builtin_shuffle(w[k], w[(k + 1) & 7], across)) + Sha512::mix1(w[(k + 7) & 7]) +
                  __builtin_shuffle(w[(k + 4) & 7], w[(k + 5) & 7], across);
          ready[k] = w[k] + constants(i + 15);
        }
        return word;
      });
  for (int i = 0; i < 8; i++) state[i] += s[i];
}

template <class V>
TOLVANE_INLINE void sha1Block(V (&state)[5], V (&w)[16]) {
  const auto left = [](const V& x, int n) __attribute__((always_inline)) { return x << n | x >> (32 - n); };
  V s[5];
  for (int i = 0; i < 5; i++) s[i] = state[i];
  unrolled<80>([&](auto number) __attribute__((always_inline)) {
    constexpr int i = number, round = i / 20;
    constexpr uint32_t k[] = {0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xCA62C1D6};
    const V &a = s[(80 - i) % 5], &c = s[(82 - i) % 5], &d = s[(83 - i) % 5];
    V &b = s[(81 - i) % 5], &e = s[(84 - i) % 5];
    if constexpr (i >= 16) w[i & 15] = left(w[i & 15] ^ w[(i + 2) & 15] ^ w[(i + 8) & 15] ^ w[(i + 13) & 15], 1);
    e += w[i & 15] + k[round];
    if constexpr (round == 0) e += d ^ (b & (c ^ d));
    if constexpr (round == 1 || round == 3) e += b ^ c ^ d;
    if constexpr (round == 2) e += b & c, e += d & (b ^ c);
    e += left(a, 5);
    b = left(b, 30);
  });
  for (int i = 0; i < 5; i++) state[i] += s[i];
}

}  // namespace tolvane
