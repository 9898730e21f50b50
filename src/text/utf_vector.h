// Conversions between UTF-8 and UTF-16 with vector instructions, for text that is not all ASCII. They take whole
// characters while the bytes suffice for a full vector and stop early; the caller converts the next character on its
// own and calls again. Only where vectorsAvailable().
#pragma once
#include <cstddef>
#include <cstdint>

#include "core/bytes/cpu.h"

namespace tolvane::utf {

inline bool vectorsAvailable() { return cpuHas(kCpuSsse3 | kCpuSse41); }

// Both move p, and return the end of what they wrote. `out` needs room for 32 bytes beyond outEnd.
uint8_t* utf8ToUnits(const uint8_t*& p, const uint8_t* end, uint8_t* out, const uint8_t* outEnd);
// Leaves NUL to the caller. Needs room for 3 bytes a unit, and 16 more.
uint8_t* unitsToUtf8(const uint8_t*& units, const uint8_t* end, uint8_t* out);

}  // namespace tolvane::utf
