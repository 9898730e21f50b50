// Conversions between UTF-8, UTF-16 and Latin-1 with the best vector instructions that the processor has. They take
// whole characters and may stop early, at anything unusual: the caller then converts some characters on its own and
// calls again. All move their input and return the end of what they wrote.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane::utf {

// Writes nothing beyond outEnd.
uint8_t* utf8ToUnits(const uint8_t*& p, const uint8_t* end, uint8_t* out, const uint8_t* outEnd);
// Leave NUL to the caller. They need room for 3 and for 2 bytes a character, and 16 more.
uint8_t* unitsToUtf8(const uint8_t*& units, const uint8_t* end, uint8_t* out);
uint8_t* latin1ToUtf8(const uint8_t*& p, const uint8_t* end, uint8_t* out);
// Need room for all of their input.
uint8_t* utf8ToLatin1(const uint8_t*& p, const uint8_t* end, uint8_t* out);
uint8_t* latin1ToUnits(const uint8_t*& p, const uint8_t* end, uint8_t* out);
uint8_t* unitsToLatin1(const uint8_t*& units, const uint8_t* end, uint8_t* out);

// Whether lead bytes and the bytes that follow them stand where they should.
bool hasUtf8Structure(const uint8_t* p, size_t size);

}  // namespace tolvane::utf
