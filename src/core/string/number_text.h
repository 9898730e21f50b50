// Numbers to text and back, the same under every locale. Safe from any thread.
//
// A null text reads as 0. "Blanks" are spaces and tabs. Decimal numbers of 32 bits wrap when they are too large,
// hexadecimal and octal ones stop at the limit. The outputs end in NUL; nothing is written to a null buffer.
#pragma once
#include <cstdint>

namespace tolvane {

class StringBuffer;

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
const char* parseUint32Bounded(const char* s, const char* last, uint32_t& out);

// White space, an optional sign, an optional 0x, digits. FFFFFFFF gives 7FFFFFFF.
int32_t parseHexInt(const char* s);
int32_t parseHexLen(const char* s, uint32_t& consumed);
// A field of at most 8 bytes after any blanks; consumed counts the blanks and the whole field.
int32_t parseHexN(const char* s, uint32_t width, uint32_t& consumed);
int32_t parseHexWidth(const char* s, uint32_t width);
int32_t parseOctal(const char* s);
int32_t parseOctalLen(const char* s, uint32_t& consumed);

// These return the length.
uint32_t intToDecimalString(int32_t v, char* buf);
uint32_t uintToDecimalString(uint32_t v, char* buf);

void byteToHexUpper(uint8_t v, char* buf);  // always 2 digits
void byteToHexLower(uint8_t v, char* buf);
void u16ToHexUpper(uint16_t v, char* buf);  // always 4
void u16ToHexLower(uint16_t v, char* buf);
void u32ToHexUpper(uint32_t v, char* buf);  // always 8
void u32ToHexLower(uint32_t v, char* buf);
void u32ToHexMinUpper(uint32_t v, char* buf);  // no leading zeros
void u32ToHexMinLower(uint32_t v, char* buf);
void toOctalString(uint32_t v, int width, char* buf);  // zeros in front up to the width, which is at most 11

// 64 bits.
int64_t parseInt64(const char* s);  // white space, an optional sign, digits; stops at the limits
void parseInt64Parts(const char* s, uint32_t& lo, uint32_t& hi);
uint64_t parseOctalToken64(const char* s);            // the first word of s, whose bytes are not checked
char* int64ToRadix(int64_t v, char* buf, int radix);  // radix 2 to 36, small letters; returns buf
void int64ToDecimal(int64_t v, char* buf);
void appendInt64Decimal(int64_t v, StringBuffer& out);

constexpr uint64_t makeUint64(uint32_t lo, uint32_t hi) { return uint64_t(hi) << 32 | lo; }
constexpr void splitUint64(uint64_t v, uint32_t& lo, uint32_t& hi) {
  lo = uint32_t(v);
  hi = uint32_t(v >> 32);
}
constexpr bool isOver32Bits(uint64_t v) { return v > 0xFFFFFFFF; }
constexpr bool exceeds31Bits(uint64_t v) { return v > 0x7FFFFFFF; }
constexpr uint32_t toUint32OrMinusOne(uint64_t v) { return isOver32Bits(v) ? 0xFFFFFFFF : uint32_t(v); }
constexpr int32_t toInt32OrZero(int64_t v) { return v > INT32_MIN && v <= INT32_MAX ? int32_t(v) : 0; }

}  // namespace tolvane
