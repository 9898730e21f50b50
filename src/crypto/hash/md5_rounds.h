// The rounds of MD5 over any type of word V: a number, or a vector with one message in each lane.
#pragma once
#include "crypto/hash/words.h"

namespace tolvane {

struct Md5 {
  using Word = uint32_t;
  static constexpr int kState = 4;

  // Adds a block of 16 words. A step changes one of the four words of the state; which one goes round. b is the word
  // that was changed last, so it enters as late as possible: the speed is that of the longest way through it.
  template <class V>
  TOLVANE_INLINE void add(V (&state)[4], const V (&w)[16]) {
    V s[4] = {state[0], state[1], state[2], state[3]};
    unrolled<64>([&](auto number) __attribute__((always_inline)) {
      constexpr int i = number, round = i / 16;
      constexpr int kWord[4] = {i % 16, (5 * i + 1) % 16, (3 * i + 5) % 16, 7 * i % 16};
      V& a = s[-i & 3];
      const V &b = s[(1 - i) & 3], &c = s[(2 - i) & 3], &d = s[(3 - i) & 3];
      addInOrder<V>(a, w[kWord[round]] + kConstants[i]);
      if constexpr (round == 0) a += d ^ (b & (c ^ d));
      if constexpr (round == 1) addInOrder<V>(a, c & ~d), a += b & d;
      if constexpr (round == 2) a += b ^ settled<V>(c ^ d);
      if constexpr (round == 3) a += c ^ (b | ~d);
      a = turnRight<32 - kShifts[round][i % 4]>(a) + b;
    });
    unrolled<4>([&](auto i) __attribute__((always_inline)) { state[i] += s[i]; });
  }

 private:
  static constexpr int kShifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
  static constexpr Word kConstants[64] = {
      0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
      0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
      0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
      0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
      0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
      0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
      0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
      0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391,
  };
};

}  // namespace tolvane
