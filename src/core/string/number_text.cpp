#include "core/string/number_text.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "core/string/cstring.h"
#include "core/string/string_buffer.h"

namespace tolvane {

// ---- text to numbers ----

static bool isBlank(char c) { return c == ' ' || c == '\t'; }

static uint32_t readDecimal(const char* s, bool isSigned, uint32_t maxDigits, uint32_t& consumed) {
  consumed = 0;
  if (!s || maxDigits == 0) return 0;
  const char* p = s;
  while (isBlank(*p)) ++p;
  bool negative = isSigned && *p == '-';
  if (negative || *p == '+') ++p;
  uint32_t value = 0;
  for (; maxDigits > 0 && isAsciiDigit(*p); ++p, --maxDigits) value = value * 10 + uint32_t(*p - '0');
  consumed = uint32_t(p - s);
  return negative ? 0 - value : value;
}

int32_t parseDecimalIntN(const char* s, uint32_t maxDigits, uint32_t& consumed) {
  return int32_t(readDecimal(s, true, maxDigits, consumed));
}
int32_t parseDecimalIntLen(const char* s, uint32_t& consumed) { return parseDecimalIntN(s, UINT32_MAX, consumed); }
int32_t parseDecimalInt(const char* s) {
  uint32_t consumed;
  return parseDecimalIntLen(s, consumed);
}

uint32_t parseUnsignedN(const char* s, uint32_t maxDigits, uint32_t& consumed) {
  return readDecimal(s, false, maxDigits, consumed);
}
uint32_t parseUnsignedLen(const char* s, uint32_t& consumed) { return parseUnsignedN(s, UINT32_MAX, consumed); }
uint32_t parseUnsigned(const char* s) {
  uint32_t consumed;
  return parseUnsignedLen(s, consumed);
}

const char* parseInt64Bounded(const char* s, const char* last, int64_t& out) {
  out = 0;
  if (!s || !last) return nullptr;
  while (s <= last && isTextSpace(*s)) ++s;
  if (s > last || !(isAsciiDigit(*s) || *s == '-' || *s == '+')) return nullptr;
  bool negative = *s == '-';
  if (!isAsciiDigit(*s)) ++s;
  uint64_t value = 0;
  for (; s <= last && isAsciiDigit(*s); ++s) value = value * 10 + uint64_t(*s - '0');
  out = int64_t(negative ? 0 - value : value);
  return s;
}

// As strtoll reads numbers, but without the locale: white space, a sign, 0x before hexadecimal digits; stops at limits.
static int64_t readSigned(const char* s, int radix, uint32_t& consumed) {
  consumed = 0;
  if (!s) return 0;
  const char* p = s;
  while (isTextSpace(*p) || *p == '\v' || *p == '\f') ++p;
  bool negative = *p == '-';
  if (negative || *p == '+') ++p;
  if (radix == 16 && *p == '0' && asciiLower(p[1]) == 'x' && hexDigitValue(p[2]) >= 0) p += 2;
  const uint64_t limit = uint64_t(INT64_MAX) + (negative ? 1 : 0);
  uint64_t value = 0;
  const char* digits = p;
  for (int d; (d = hexDigitValue(*p)) >= 0 && d < radix; ++p) {
    bool fits = value <= (limit - uint64_t(d)) / uint64_t(radix);
    value = fits ? value * uint64_t(radix) + uint64_t(d) : limit;
  }
  if (p == digits) return 0;
  consumed = uint32_t(p - s);
  return int64_t(negative ? 0 - value : value);
}

static int32_t readSigned32(const char* s, int radix, uint32_t& consumed) {
  return int32_t(std::clamp<int64_t>(readSigned(s, radix, consumed), INT32_MIN, INT32_MAX));
}

int32_t parseHexLen(const char* s, uint32_t& consumed) { return readSigned32(s, 16, consumed); }
int32_t parseHexInt(const char* s) {
  uint32_t consumed;
  return parseHexLen(s, consumed);
}

int32_t parseHexN(const char* s, uint32_t width, uint32_t& consumed) {
  consumed = 0;
  if (!s) return 0;
  const char* p = s;
  while (isBlank(*p)) ++p;
  size_t n = strnlen(p, std::min<uint32_t>(width, 8));
  consumed = uint32_t(p - s) + uint32_t(n);
  char field[9] = {};
  std::memcpy(field, p, n);
  return parseHexInt(field);
}

int32_t parseOctalLen(const char* s, uint32_t& consumed) { return readSigned32(s, 8, consumed); }

int64_t parseInt64(const char* s) {
  uint32_t consumed;
  return readSigned(s, 10, consumed);
}

// ---- numbers to text ----

template <class Int>
static uint32_t writeNumber(Int v, char* buf, int radix) {
  if (!buf) return 0;
  char* end = std::to_chars(buf, buf + 65, v, radix).ptr;
  *end = 0;
  return uint32_t(end - buf);
}

uint32_t intToDecimalString(int32_t v, char* buf) { return writeNumber(v, buf, 10); }
uint32_t uintToDecimalString(uint32_t v, char* buf) { return writeNumber(v, buf, 10); }

static void writeHex(uint32_t v, int digits, const char* alphabet, char* buf) {
  if (!buf) return;
  buf[digits] = 0;
  for (; digits > 0; v >>= 4) buf[--digits] = alphabet[v & 15];
}
static int hexDigitCount(uint32_t v) { return v == 0 ? 1 : (35 - __builtin_clz(v)) / 4; }

void u32ToHexMinUpper(uint32_t v, char* buf) { writeHex(v, hexDigitCount(v), kHexUpper, buf); }
void u32ToHexMinLower(uint32_t v, char* buf) { writeHex(v, hexDigitCount(v), kHexLower, buf); }

char* int64ToRadix(int64_t v, char* buf, int radix) {
  writeNumber(v, buf, radix);
  return buf;
}

int64_t wholePartOf(const char* s) {
  const char* const digits = s + strspn(s, " \t\r\n+-");
  const char* const end = digits + strspn(digits, "0123456789.");
  if (end == digits || (*end | ' ') != 'e') return std::clamp(parseInt64(s), -kMostCountable, kMostCountable);
  double number = end[1] == '-' ? 0 : double(kMostCountable);  // what stays when the exponent is out of range
  std::from_chars(digits, digits + strlen(digits), number);
  const auto whole = int64_t(std::min(number, double(kMostCountable)));
  return memchr(s, '-', size_t(digits - s)) ? -whole : whole;
}

}  // namespace tolvane
