// Turns masks of 64 bytes, in which a bit stands for each byte that was looked for, into lists of positions. These are
// parts of functions for processors with AVX2 or AVX-512.
#pragma once
#include <array>
#include <bit>
#include <cstdint>
#include <numeric>

#include "core/bytes/cpu.h"
#include "core/bytes/simd.h"

namespace tolvane {

#define TOLVANE_AVX2_MASKS __attribute__((target("avx2,pclmul,bmi,bmi2,popcnt")))
#define TOLVANE_AVX512_MASKS \
  __attribute__((target("avx512f,avx512bw,avx512vl,avx512dq,avx512vbmi2,avx2,pclmul,bmi,bmi2,popcnt")))

inline bool hasAvx2Masks() { return cpuHas(kCpuAvx2 | kCpuPclmul | kCpuBmi2); }
inline bool hasAvx512Masks() {
  return cpuHas(kCpuAvx512 | kCpuPclmul | kCpuBmi2) && __builtin_cpu_supports("avx512vbmi2");
}

// Both return the place behind the last position, and may write to 31 places from there on. `first` is the position of
// the lowest bit.
template <int kGroup = 8>  // no fewer than most blocks have
TOLVANE_AVX2_MASKS static inline uint32_t* writePositionsAvx2(uint64_t mask, uint32_t first, uint32_t* to) {
  uint32_t* const end = to + std::popcount(mask);
  do {
#pragma GCC unroll 8
    for (int i = 0; i < kGroup; ++i, mask &= mask - 1) *to++ = first + uint32_t(std::countr_zero(mask));
  } while (mask);
  return end;
}

alignas(64) inline constexpr auto kPlacesInBlock = [] {
  std::array<uint8_t, 64> places{};
  std::iota(places.begin(), places.end(), 0);
  return places;
}();

// Here `first` holds that position 16 times: a loop need not spread it anew for each mask.
TOLVANE_AVX512_MASKS static inline uint32_t* writePositionsAvx512(uint64_t mask, __m512i first, uint32_t* to) {
  constexpr int kGroup = 16;
  const __m512i places = _mm512_maskz_compress_epi8(mask, _mm512_load_si512(kPlacesInBlock.data()));
  const int count = std::popcount(mask);
  _mm512_storeu_si512(to, _mm512_add_epi32(first, _mm512_cvtepu8_epi32(_mm512_castsi512_si128(places))));
  if (count > kGroup) {
    const __m512i second = _mm512_cvtepu8_epi32(_mm512_extracti32x4_epi32(places, 1));
    _mm512_storeu_si512(to + kGroup, _mm512_add_epi32(first, second));
  }
  if (count > 2 * kGroup) {
    const __m512i third = _mm512_cvtepu8_epi32(_mm512_extracti32x4_epi32(places, 2));
    const __m512i fourth = _mm512_cvtepu8_epi32(_mm512_extracti32x4_epi32(places, 3));
    _mm512_storeu_si512(to + 2 * kGroup, _mm512_add_epi32(first, third));
    _mm512_storeu_si512(to + 3 * kGroup, _mm512_add_epi32(first, fourth));
  }
  return to + count;
}

}  // namespace tolvane
