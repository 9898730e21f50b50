/*
 * Holds the Blowfish rounds and the key setup that replaces the tables by their own output. reset
 * loads the initial words; expansion then adds the key to p and encrypts a running block again and
 * again, storing each result over the next two words of p and then of s. As encrypt reads those
 * same tables, each step depends on all earlier ones, and the order can't change.
 */
#include "crypto/cipher/blowfish_core.h"

#include <cstring>
#include <utility>

#include "crypto/pi_words.h"
#include "crypto/unrolled.h"

namespace tolvane {

const uint32_t* blowfishInitialP() { return kPiWords; }
// The first 18 words belong to p, and the tables of s follow directly.
const uint32_t* blowfishInitialS() { return kPiWords + 18; }

void BlowfishCore::reset() {
  memcpy(p, blowfishInitialP(), sizeof p);
  memcpy(s, blowfishInitialS(), sizeof s);
}

[[gnu::always_inline]] static inline uint32_t mix(const uint32_t (&s)[4][256], uint32_t x) {
  return ((s[0][x >> 24] + s[1][x >> 16 & 0xFF]) ^ s[2][x >> 8 & 0xFF]) + s[3][x & 0xFF];
}

// One round. The word of p goes to the half that waits, away from the long way through the tables; the compiler would
// join it to the wrong side without the barrier.
[[gnu::always_inline]] static inline void round(const uint32_t (&s)[4][256], uint32_t word, uint32_t from,
                                                uint32_t& to) {
  to ^= word;
  __asm__("" : "+r"(to));
  to ^= mix(s, from);
}

void BlowfishCore::encrypt(uint32_t& left, uint32_t& right) const {
  uint32_t l = left ^ p[0], r = right;
  // Two rounds per step with the halves in exchanged roles, so no swap is needed until the end.
  // The steps use p[1] to p[16]; p[0] and p[17] are added outside.
  unrolled<8>([&](auto i) __attribute__((always_inline)) {
    round(s, p[2 * i + 1], l, r);
    round(s, p[2 * i + 2], r, l);
  });
  left = r ^ p[17];
  right = l;
}

void BlowfishCore::decrypt(uint32_t& left, uint32_t& right) const {
  uint32_t l = left ^ p[17], r = right;
  unrolled<8>([&](auto i) __attribute__((always_inline)) {
    // The same words backwards: p[16] and p[15] first, p[2] and p[1] last.
    round(s, p[16 - 2 * i], l, r);
    round(s, p[15 - 2 * i], r, l);
  });
  left = r ^ p[0];
  right = l;
}

// The next four bytes of a text that repeats, first byte highest.
static uint32_t nextWord(const uint8_t* text, size_t length, size_t& at) {
  uint32_t word = 0;
  for (int i = 0; i < 4; i++) {
    // The length must be at least 1. With 5 bytes the first word takes bytes 0 to 3 and the second
    // 4, 0, 1, 2.
    word = word << 8 | text[at];
    if (++at == length) at = 0;
  }
  return word;
}

// Expands two independent keys of equal length, with rounds interleaved so that the processor can
// work on both at once.
void BlowfishCore::expandPair(BlowfishCore (&pair)[2], const uint8_t* const (&keys)[2], size_t length) {
  for (int k = 0; k < 2; k++) {
    size_t at = 0;
    for (uint32_t& word : pair[k].p) word ^= nextWord(keys[k], length, at);
  }
  BlowfishCore &a = pair[0], &b = pair[1];
  uint32_t leftA = 0, rightA = 0, leftB = 0, rightB = 0;
  const auto replace = [&](uint32_t* wordsA, uint32_t* wordsB, int count) {
    for (int i = 0; i < count; i += 2) {
      leftA ^= a.p[0];
      leftB ^= b.p[0];
      unrolled<8>([&](auto r) __attribute__((always_inline)) {
        round(a.s, a.p[2 * r + 1], leftA, rightA);
        round(b.s, b.p[2 * r + 1], leftB, rightB);
        round(a.s, a.p[2 * r + 2], rightA, leftA);
        round(b.s, b.p[2 * r + 2], rightB, leftB);
      });
      // The swap before p[17] gives the same result as the crossed assignment at the end of
      // encrypt.
      std::swap(leftA, rightA);
      std::swap(leftB, rightB);
      leftA ^= a.p[17];
      leftB ^= b.p[17];
      wordsA[i] = leftA, wordsA[i + 1] = rightA;
      wordsB[i] = leftB, wordsB[i + 1] = rightB;
    }
  };
  replace(a.p, b.p, 18);
  // Runs on from s[0] through all four tables as one row of 1024 words.
  replace(a.s[0], b.s[0], 4 * 256);
}

void BlowfishCore::expandSalted(const uint8_t* key, size_t length, const uint8_t* salt, size_t saltLength) {
  size_t at = 0;
  for (uint32_t& word : p) word ^= nextWord(key, length, at);

  uint32_t left = 0, right = 0;
  // The salt starts afresh here but not between p and s: with 16 bytes, p uses 18 words of it, so
  // s begins at its third word.
  at = 0;
  const auto replace = [&](uint32_t* words, int count) {
    for (int i = 0; i < count; i += 2) {
      if (salt) {
        left ^= nextWord(salt, saltLength, at);
        right ^= nextWord(salt, saltLength, at);
      }
      encrypt(left, right);
      words[i] = left;
      words[i + 1] = right;
    }
  };
  replace(p, 18);
  replace(s[0], 4 * 256);
}

}  // namespace tolvane
