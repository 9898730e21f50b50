#include "core/string/format.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "core/string/cstring.h"
#include "core/string/number_text.h"
#include "core/string/string_buffer.h"

namespace tolvane {

// Reads the digits at p as a width that stays small however many there are.
static uint32_t readWidth(const char*& p) {
  uint32_t width = 0;
  for (; isAsciiDigit(*p); ++p) width = std::min<uint32_t>(width * 10 + uint32_t(*p - '0'), 1000000);
  return width;
}

template <class Value>
static Value valueAt(const void* arg) {
  Value value{};
  if (arg) std::memcpy(&value, arg, sizeof value);
  return value;
}

// The text of one field without its width, in number where it is one; null for an unknown letter.
static const char* fieldText(char letter, const void* arg, char* number) {
  switch (letter) {
    case 's':
      return arg ? static_cast<const char*>(arg) : "";
    case 'd':
      intToDecimalString(valueAt<int32_t>(arg), number);
      return number;
    case 'u':
      uintToDecimalString(valueAt<uint32_t>(arg), number);
      return number;
    case 'b':
      uintToDecimalString(valueAt<uint8_t>(arg), number);
      return number;
    case 'w':
      uintToDecimalString(valueAt<uint16_t>(arg), number);
      return number;
    case 'x':
      u32ToHexMinLower(valueAt<uint32_t>(arg), number);
      return number;
    case 'X':
      u32ToHexMinUpper(valueAt<uint32_t>(arg), number);
      return number;
    default:
      return nullptr;
  }
}

void formatText(char* buf, uint32_t bufSize, const char* format, const void* const* args, uint32_t count) {
  if (!buf || !format || bufSize == 0) return;
  char* out = buf;
  char* const end = buf + bufSize - 1;  // the place of the last possible NUL
  while (*format && out < end) {
    if (*format != '%') {
      *out++ = *format++;
      continue;
    }
    if (!*++format) break;
    const char* p = format;
    bool fill = *p == '0';
    uint32_t width = readWidth(p);
    const void* arg = count > 0 ? *args++ : nullptr;
    if (count > 0) --count;
    char number[12];
    const char* field = fieldText(*p, arg, number);
    if (!field) continue;  // what follows the percent sign is ordinary text
    size_t room = size_t(end - out);
    if (width > 0) room = std::min<size_t>(room, width);
    size_t size = std::strlen(field);
    size_t zeros = fill && field == number && size < width ? std::min(room, width - size) : 0;
    size = std::min(size, room - zeros);
    std::memset(out, '0', zeros);
    out += zeros;
    std::memcpy(out, field, size);
    out += size;
    format = p + 1;
  }
  *out = 0;
}

// Reads one value of the text into target. False when there is none.
static bool scanValue(const char*& text, char letter, uint32_t width, void* target) {
  if (letter == 's') {
    size_t n = width > 0 ? strnlen(text, width) : std::strcspn(text, " \t\r\n");
    if (n == 0) return false;
    auto* out = static_cast<StringBuffer*>(target);
    out->clear();
    out->appendN(text, n);
    text += n;
    return true;
  }
  uint32_t consumed = 0, value;
  const uint32_t digits = width > 0 ? width : UINT32_MAX;
  switch (letter) {
    case 'd':
      value = uint32_t(parseDecimalIntN(text, digits, consumed));
      break;
    case 'u':
    case 'b':
      value = parseUnsignedN(text, digits, consumed);
      break;
    case 'x':
    case 'X':
      value = uint32_t(width > 0 ? parseHexN(text, width, consumed) : parseHexLen(text, consumed));
      break;
    case 'o':
      if (width > 0) return false;
      value = uint32_t(parseOctalLen(text, consumed));
      break;
    default:
      return false;
  }
  std::memcpy(target, &value, letter == 'b' ? 1 : 4);  // stored in any case: 0 when there was no number
  text += consumed;
  return consumed > 0;
}

int scanText(const char* text, const char* format, void* const* args, int count) {
  if (!text || !format) return 0;
  int stored = 0;
  while (*text && *format && stored < count) {
    if (isTextSpace(*format)) {
      ++format;
      while (isTextSpace(*text)) ++text;
    } else if (*format != '%') {
      if (*format++ != *text++) break;
    } else {
      uint32_t width = readWidth(++format);
      if (!*format || !scanValue(text, *format++, width, args[stored])) break;
      ++stored;
    }
  }
  return stored;
}

}  // namespace tolvane
