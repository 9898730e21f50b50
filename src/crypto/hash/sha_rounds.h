// The rounds of SHA-1 and SHA-2 over any type of word V: a number, or a vector with one message in each lane.
//
// Sha1, Sha256 and Sha512 describe the algorithms: the constant that is added to the word of each round, the later
// words of a block, which follow from the earlier ones, and the rounds themselves.
#pragma once
#include <cstdint>

#include "crypto/hash/sha_constants.h"
#include "crypto/hash/words.h"

namespace tolvane {

struct Sha1 {
  using Word = uint32_t;
  static constexpr int kRounds = 80, kState = 5;
  static constexpr Word constant(int i) {
    return i < 20 ? 0x5A827999 : i < 40 ? 0x6ED9EBA1 : i < 60 ? 0x8F1BBCDC : 0xCA62C1D6;
  }

  // back(n) is the word of n rounds before.
  template <class Back>
  TOLVANE_INLINE auto next(Back back) {
    return turnRight<31>(back(16) ^ back(14) ^ back(8) ^ back(3));
  }

  // word(i) comes with the constant added. Here and below the words of the state go round.
  template <class V, class Word>
  TOLVANE_INLINE void rounds(V (&s)[5], Word word) {
    unrolled<80>([&](auto number) __attribute__((always_inline)) {
      constexpr int i = number, round = i / 20;
      const V &a = s[(80 - i) % 5], &c = s[(82 - i) % 5], &d = s[(83 - i) % 5];
      V &b = s[(81 - i) % 5], &e = s[(84 - i) % 5];
      e += word(number);
      if constexpr (round == 0) e += d ^ (b & (c ^ d));
      if constexpr (round == 1 || round == 3) e += b ^ c ^ d;
      if constexpr (round == 2) e += b & c, e += d & (b ^ c);
      e += turnRight<27>(a);
      b = turnRight<2>(b);
    });
  }
};

template <class Self>
struct Sha2 {
  static constexpr int kState = 8;

  template <class Back>
  TOLVANE_INLINE auto next(Back back) {
    return back(16) + Self::mix0(back(15)) + back(7) + Self::mix1(back(2));
  }

  template <class V, class Word>
  TOLVANE_INLINE void rounds(V (&s)[8], Word word) {
    V before = s[1] ^ s[2];  // b ^ c is the a ^ b of the round before
    unrolled<Self::kRounds>([&](auto number) __attribute__((always_inline)) {
      constexpr int i = number;
      const V &a = s[-i & 7], &b = s[(1 - i) & 7], &e = s[(4 - i) & 7], &f = s[(5 - i) & 7], &g = s[(6 - i) & 7];
      V &d = s[(3 - i) & 7], &h = s[(7 - i) & 7];
      addInOrder<V>(h, word(number));
      if constexpr (std::is_integral_v<V>) {
        addInOrder(h, e & f);
        addInOrder(h, ~e & g);
      } else {
        h += g ^ (e & (f ^ g));  // one instruction with AVX-512
      }
      addInOrder(h, Self::sum1(e));
      d += h;
      const V now = a ^ b;
      addInOrder(h, b ^ (now & before));
      h += Self::sum0(a);
      before = now;
    });
  }
};

struct Sha256 : Sha2<Sha256> {
  using Word = uint32_t;
  static constexpr int kRounds = 64;
  static constexpr Word constant(int i) { return Word(kSha512Constants[i] >> 32); }
  // clang-format off
  template <class V> TOLVANE_INLINE V sum0(const V& x) { return turnRight<2>(x) ^ turnRight<13>(x) ^ turnRight<22>(x); }
  template <class V> TOLVANE_INLINE V sum1(const V& x) { return turnRight<6>(x) ^ turnRight<11>(x) ^ turnRight<25>(x); }
  template <class V> TOLVANE_INLINE V mix0(const V& x) { return turnRight<7>(x) ^ turnRight<18>(x) ^ x >> 3; }
  template <class V> TOLVANE_INLINE V mix1(const V& x) { return turnRight<17>(x) ^ turnRight<19>(x) ^ x >> 10; }
  // clang-format on
};

struct Sha512 : Sha2<Sha512> {
  using Word = uint64_t;
  static constexpr int kRounds = 80;
  static constexpr Word constant(int i) { return kSha512Constants[i]; }
  // clang-format off
  template <class V> TOLVANE_INLINE V sum0(const V& x) { return turnRight<28>(x) ^ turnRight<34>(x) ^ turnRight<39>(x); }
  template <class V> TOLVANE_INLINE V sum1(const V& x) { return turnRight<14>(x) ^ turnRight<18>(x) ^ turnRight<41>(x); }
  template <class V> TOLVANE_INLINE V mix0(const V& x) { return turnRight<1>(x) ^ turnRight<8>(x) ^ x >> 7; }
  template <class V> TOLVANE_INLINE V mix1(const V& x) { return turnRight<19>(x) ^ turnRight<61>(x) ^ x >> 6; }
  // clang-format on
};

// Runs the rounds over a copy of the state and adds the result to it.
template <class Sha, class V, class Word>
TOLVANE_INLINE void shaAdd(V (&state)[Sha::kState], Word word) {
  V s[Sha::kState];
  unrolled<Sha::kState>([&](auto i) __attribute__((always_inline)) { s[i] = state[i]; });
  Sha::rounds(s, word);
  unrolled<Sha::kState>([&](auto i) __attribute__((always_inline)) { state[i] += s[i]; });
}

// Adds a block of 16 words, which are used up.
template <class Sha, class V>
TOLVANE_INLINE void shaBlock(V (&state)[Sha::kState], V (&w)[16]) {
  shaAdd<Sha>(
      state, [&](auto number) __attribute__((always_inline)) {
        constexpr int i = number;
        if constexpr (i >= 16)
          w[i & 15] = Sha::next([&](int n) __attribute__((always_inline)) { return w[(i - n) & 15]; });
        return w[i & 15] + Sha::constant(i);
      });
}

// SHA-512 of one message, with the words of the block in pairs: while numbers run the rounds, the vector units prepare
// the words of the later ones.
using Sha512Pair = uint64_t __attribute__((vector_size(16)));

TOLVANE_INLINE void sha512Block(uint64_t (&state)[8], Sha512Pair (&w)[8]) {
  Sha512Pair ready[8];
  // Through memory: an addition reads a word from there for nothing, but not from a vector.
  const auto prepare = [&](int round) __attribute__((always_inline)) {
    const int k = round / 2 & 7;
    ready[k] = w[k] + Sha512Pair{Sha512::constant(round), Sha512::constant(round + 1)};
    asm volatile("" : "+m"(ready[k]));
  };
  unrolled<8>([&](auto k) __attribute__((always_inline)) { prepare(2 * k); });
  shaAdd<Sha512>(
      state, [&](auto number) __attribute__((always_inline)) {
        constexpr int i = number, k = i / 2 & 7;
        const uint64_t word = ready[k][i & 1];
        if constexpr (i % 2 && i < 64) {
          w[k] = Sha512::next([&](int n) __attribute__((always_inline)) {
            const Sha512Pair& first = w[(k - (n + 1) / 2) & 7];
            return n % 2 ? __builtin_shufflevector(first, w[(k - n / 2) & 7], 1, 2) : first;
          });
          prepare(i + 15);
        }
        return word;
      });
}

}  // namespace tolvane
