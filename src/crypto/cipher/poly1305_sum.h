// The sum that Poly1305 keeps, in whole registers. For poly1305.cpp, and for ChaCha20, which adds blocks to it while
// its own steps wait for each other.
#pragma once
#include <cstddef>
#include <cstdint>

#include "core/bytes/byte_order.h"

namespace tolvane::poly1305 {

using Wide = unsigned __int128;

// Compilers break a chain of carries apart.
inline void add(uint64_t (&h)[3], uint64_t low, uint64_t middle, uint64_t high) {
  __asm__("addq %3, %0\n\tadcq %4, %1\n\tadcq %5, %2"
          : "+&r"(h[0]), "+&r"(h[1]), "+r"(h[2])
          : "rme"(low), "rme"(middle), "rme"(high)
          : "cc");
}

// What passes 2^130 returns times 5.
inline void fold(uint64_t (&h)[3]) {
  const uint64_t over = h[2] >> 2;
  h[2] &= 3;
  add(h, 5 * over, 0, 0);
}

// h = h * r modulo 2^130 - 5, but for a few bits above. r[1] is a multiple of 4 and both words of r are small, which
// the key's clamping makes sure of; so 2^128 * r[1] is 5 * r[1] / 4.
inline void multiply(uint64_t (&h)[3], const uint64_t (&r)[2]) {
  const uint64_t folded = r[1] + (r[1] >> 2), top = h[2];
  const Wide low = Wide(h[0]) * r[0] + Wide(h[1]) * folded, high = Wide(h[0]) * r[1] + Wide(h[1]) * r[0];
  h[0] = uint64_t(low), h[1] = uint64_t(high), h[2] = uint64_t(high >> 64);
  add(h, 0, uint64_t(low >> 64) + top * folded, top * r[0]);
  fold(h);
}

// Whole blocks that are still to be added.
struct Work {
  uint64_t h[3], r[2];
  const uint8_t* data;
  size_t blocks;

  [[gnu::always_inline]] inline void step(size_t most) {
    for (; most && blocks; --most, --blocks, data += 16) {
      add(h, readUint64(true, data), readUint64(true, data + 8), 1);
      multiply(h, r);
    }
  }
};

}  // namespace tolvane::poly1305
