// The inner loops of the conversions for processors with AVX-512, which can look up 32 characters at once and close
// the gaps in a vector. Each takes whole blocks of 32, moves its input, and returns the end of what it wrote. It stops
// before a block with anything unusual in it, which is left to the caller. Only where available().
#pragma once
#include <cstdint>

#include "core/bytes/cpu.h"
#include "text/code_pages.h"

namespace tolvane::wide {

inline bool available() {
  return cpuHas(kCpuAvx512 | kCpuAvx512Vbmi | kCpuBmi2) && __builtin_cpu_supports("avx512vbmi2") &&
         __builtin_cpu_supports("gfni");
}

// The end of the text if it is ASCII, else a place up to which it is.
const uint8_t* skipAscii(const uint8_t* p, const uint8_t* end);

// Whether lead bytes and the bytes that follow them stand where they should, from p on, which has 3 bytes ahead of it
// and at least 64 behind it. What follows the last one stands behind the end.
bool hasUtf8Structure(const uint8_t* p, const uint8_t* end);

// These stop before a character that is cut off by the end. The first writes nothing beyond outEnd.
uint8_t* utf8ToUnits(const uint8_t*& p, const uint8_t* end, uint8_t* out, const uint8_t* outEnd);
uint8_t* utf8ToLatin1(const uint8_t*& p, const uint8_t* end, uint8_t* out);
// Without NUL. They need room for 3 and for 2 bytes a character, and 16 more.
uint8_t* unitsToUtf8(const uint8_t*& units, const uint8_t* end, uint8_t* out);
uint8_t* latin1ToUtf8(const uint8_t*& p, const uint8_t* end, uint8_t* out);
uint8_t* latin1ToUnits(const uint8_t*& p, const uint8_t* end, uint8_t* out);
uint8_t* unitsToLatin1(const uint8_t*& units, const uint8_t* end, uint8_t* out);

// By the tables of a code page of single bytes, in which 0 stands for none. Both need room for all of their input.
uint8_t* bytesToUnits(const uint16_t* decode, const uint8_t*& p, const uint8_t* end, uint8_t* out);
uint8_t* unitsToBytes(const uint16_t* encode, const uint8_t*& units, const uint8_t* end, uint8_t* out);

// The same for a code page that has ASCII and pairs of bytes. The first writes nothing beyond outEnd.
uint8_t* pairsToUnits(const CodePageTable& table, const uint8_t*& p, const uint8_t* end, uint8_t* out,
                      const uint8_t* outEnd);
uint8_t* unitsToPairs(const uint16_t* encode, const uint8_t*& units, const uint8_t* end, uint8_t* out);

}  // namespace tolvane::wide
