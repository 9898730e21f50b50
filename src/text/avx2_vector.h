// The inner loops between UTF-8, UTF-16 and Latin-1 for processors with AVX2, which most have. They have the same
// duties as their namesakes in wide_vector.h, which are for AVX-512. Only where available().
#pragma once
#include <cstddef>
#include <cstdint>

#include "core/bytes/cpu.h"

namespace tolvane::avx2 {

inline bool available() { return cpuHas(kCpuAvx2); }

bool hasUtf8Structure(const uint8_t* p, const uint8_t* end);
uint8_t* utf8ToUnits(const uint8_t*& p, const uint8_t* end, uint8_t* out, const uint8_t* outEnd);
uint8_t* unitsToUtf8(const uint8_t*& units, const uint8_t* end, uint8_t* out);
uint8_t* utf8ToLatin1(const uint8_t*& p, const uint8_t* end, uint8_t* out);
uint8_t* latin1ToUtf8(const uint8_t*& p, const uint8_t* end, uint8_t* out);
uint8_t* latin1ToUnits(const uint8_t*& p, const uint8_t* end, uint8_t* out);
uint8_t* unitsToLatin1(const uint8_t*& units, const uint8_t* end, uint8_t* out);

}  // namespace tolvane::avx2
