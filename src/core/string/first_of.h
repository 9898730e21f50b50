// Finds the next of a few bytes, 16 at a step: the inner loop of the readers and writers of markup.
#pragma once
#include "core/bytes/simd.h"

namespace tolvane {

// The first place in [p, end) that holds one of the bytes, or end.
template <char... Bytes>
inline const char* firstOf(const char* p, const char* end) {
  for (; end - p >= 16; p += 16) {
    const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    const int found = _mm_movemask_epi8((_mm_cmpeq_epi8(block, _mm_set1_epi8(Bytes)) | ...));
    if (found) return p + __builtin_ctz(unsigned(found));
  }
  while (p < end && ((*p != Bytes) && ...)) ++p;
  return p;
}

}  // namespace tolvane
