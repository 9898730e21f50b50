// What the searches for repetitions share.
#pragma once
#include <algorithm>
#include <cstdint>

#include "compress/deflate/deflate_format.h"
#include "core/bytes/simd.h"

namespace tolvane::deflate {

constexpr uint32_t kHashedBytes = 4, kHashFactor = 0x9E3779B1;

// Of two places that have so many bytes in common already; reads up to 63 bytes behind the limit.
[[gnu::always_inline]] inline uint32_t commonLength(const uint8_t* a, const uint8_t* b, uint32_t known,
                                                    uint32_t limit) {
  const auto differences = [&](uint32_t at) {
    const auto equal = _mm_cmpeq_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(a + at)),
                                      _mm_loadu_si128(reinterpret_cast<const __m128i*>(b + at)));
    return uint32_t(_mm_movemask_epi8(equal)) ^ 0xFFFF;
  };
  for (uint32_t n = known; n < limit; n += 32)
    if (const uint32_t mask = differences(n) | differences(n + 16) << 16)
      return std::min(n + __builtin_ctz(mask), limit);
  return limit;
}

}  // namespace tolvane::deflate
