// What the rounds of the digests do with a word V, which is a number or a vector with one message in each lane.
#pragma once
#include <cstdint>
#include <type_traits>

#include "crypto/unrolled.h"

// Vectors wider than the baseline only pass between functions that become one.
#pragma GCC diagnostic ignored "-Wpsabi"

namespace tolvane {

#define TOLVANE_INLINE [[gnu::always_inline]] static inline

template <int n, class V>
TOLVANE_INLINE V turnRight(const V& x) {
  constexpr int bits = 8 * sizeof(x[0]);
  return x >> n | x << (bits - n);
}
template <int n>
TOLVANE_INLINE uint32_t turnRight(uint32_t x) {
  return x >> n | x << (32 - n);
}
template <int n>
TOLVANE_INLINE uint64_t turnRight(uint64_t x) {
  return x >> n | x << (64 - n);
}

// The terms of a round are written in the order in which they become known. Left alone, the compiler sorts them anew
// and puts the late ones first; a settled value it can't take apart.
template <class V>
TOLVANE_INLINE V settled(const V& value) {
  V copy = value;
  if constexpr (std::is_integral_v<V>) asm("" : "+r"(copy));
  return copy;
}
template <class V>
TOLVANE_INLINE void addInOrder(V& sum, const V& term) {
  sum = settled<V>(sum + term);
}

}  // namespace tolvane
