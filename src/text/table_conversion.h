// The inner steps of the conversions that use the table of a code page. They stop at the end of their input, at the end
// of the room, or at what cannot be converted.
#pragma once
#include <cstdint>

#include "text/code_pages.h"

namespace tolvane {

// Bytes to UTF-16. `bad` becomes the number of bytes at p that are no character.
uint8_t* readSingleBytes(const CodePageTable& table, const uint8_t*& p, const uint8_t* end, uint8_t* out,
                         const uint8_t* outEnd, int& bad);
uint8_t* readPairs(const CodePageTable& table, const uint8_t*& p, const uint8_t* end, uint8_t* out,
                   const uint8_t* outEnd, int& bad);

// Bytes to UTF-8. Characters that begin before `stop` are taken; they need room for 3 bytes each, and 16.
uint8_t* bytesToUtf8(const CodePageTable& table, const uint8_t*& start, const uint8_t* stop, const uint8_t* end,
                     uint8_t* out, int& bad);

// UTF-16 to bytes, up to the first unit that has no code.
uint8_t* encodeUnits(const CodePageTable& table, const uint8_t*& units, const uint8_t* end, uint8_t* out);

}  // namespace tolvane
