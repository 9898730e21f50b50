// Numbers to text and back, the same under every locale. Safe from any thread.
//
// A null text reads as 0. "Blanks" are spaces and tabs. Decimal numbers of 32 bits wrap when they are too large,
// hexadecimal and octal ones stop at the limit. The outputs end in NUL; nothing is written to a null buffer.
#pragma once
#include <cstdint>

namespace tolvane {

// Blanks, an optional sign (for unsigned numbers only "+"), digits up to the first other byte. consumed counts all of
// them.
int32_t parseDecimalInt(const char* s);
int32_t parseDecimalIntLen(const char* s, uint32_t& consumed);
int32_t parseDecimalIntN(const char* s, uint32_t maxDigits, uint32_t& consumed);  // the sign is no digit
uint32_t parseUnsigned(const char* s);
uint32_t parseUnsignedLen(const char* s, uint32_t& consumed);
uint32_t parseUnsignedN(const char* s, uint32_t maxDigits, uint32_t& consumed);

// Within the bytes from s to last, which is included. The result lies past the digits, or is null without a number.
const char* parseInt64Bounded(const char* s, const char* last, int64_t& out);

// White space, an optional sign, an optional 0x, digits. FFFFFFFF gives 7FFFFFFF.
int32_t parseHexInt(const char* s);
int32_t parseHexLen(const char* s, uint32_t& consumed);
// A field of at most 8 bytes after any blanks; consumed counts the blanks and the whole field.
int32_t parseHexN(const char* s, uint32_t width, uint32_t& consumed);
int32_t parseOctalLen(const char* s, uint32_t& consumed);

// These return the length.
uint32_t intToDecimalString(int32_t v, char* buf);
uint32_t uintToDecimalString(uint32_t v, char* buf);

void u32ToHexMinUpper(uint32_t v, char* buf);  // no leading zeros
void u32ToHexMinLower(uint32_t v, char* buf);

// 64 bits.
int64_t parseInt64(const char* s);                    // white space, an optional sign, digits; stops at the limits
constexpr int64_t kMostCountable = int64_t{1} << 53;  // by a script
int64_t wholePartOf(const char* s);                   // of any decimal number, held within that
char* int64ToRadix(int64_t v, char* buf, int radix);  // radix 2 to 36, small letters; returns buf

constexpr bool isOver32Bits(uint64_t v) { return v > 0xFFFFFFFF; }

}  // namespace tolvane
