// What the files with AVX-512 instructions share. Only for functions with TARGET.
#pragma once
#include <bit>
#include <cstdint>

#include "core/bytes/simd.h"

#define TARGET __attribute__((target("avx512f,avx512vl,avx512bw,avx512vbmi,avx512vbmi2,gfni,bmi,bmi2,popcnt")))

namespace tolvane::wide {

constexpr int kBlock = 32;       // units in a vector
constexpr int kVectorSize = 64;  // bytes

TARGET inline __m512i each(uint16_t unit) { return _mm512_set1_epi16(int16_t(unit)); }
TARGET inline __m512i all(int value) { return _mm512_set1_epi32(value); }

// The compiler would make such a constant anew for each vector. This way it stays in a register.
TARGET inline __m512i held(__m512i v) {
  __asm__("" : "+v"(v));
  return v;
}

TARGET inline __m512i loadAsUnits(const uint8_t* bytes) {
  return _mm512_cvtepu8_epi16(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(bytes)));
}

}  // namespace tolvane::wide
