/*
 * Turns UTF-16 into UTF-7 and back with one encoder and one decoder, which the public functions
 * call with kUtf7 or kImap. A Variant holds the tables for both ways, built at compile time. In
 * the encoder a run of base64 can span many units, so its state lives across the loop, while the
 * decoder reads a run to its end in one go. Malformed input does not stop the decoder but a failed
 * write does, and both make it return false.
 */
#include "text/utf7.h"

#include <string_view>

#include "core/bytes/appender.h"
#include "core/bytes/data_buffer.h"
#include "text/utf.h"

namespace tolvane {

namespace {

struct Variant {
  char shift;
  bool direct[128] = {};  // written as they are
  char digits[65] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  int8_t value[128] = {};  // of a base64 digit, or -1

  constexpr Variant(char shiftChar, char lastDigit, std::string_view punctuation) : shift(shiftChar) {
    digits[63] = lastDigit;
    for (int8_t& v : value) v = -1;
    for (int i = 0; i < 64; i++) value[uint8_t(digits[i])] = int8_t(i);
    // The last two digits are left out, as their characters are direct only where the punctuation
    // names them.
    for (int i = 0; i < 62; i++) direct[uint8_t(digits[i])] = true;
    for (char c : punctuation) direct[uint8_t(c)] = true;
  }
};

constexpr Variant kUtf7('+', '/', "'(),-./:? \t\r\n");
// Mailbox names have all printable characters but the shift character as they are: servers refuse other forms.
constexpr Variant kImap('&', ',', " !\"#$%'()*+,-./:;<=>?@[\\]^_`{|}~\t\r\n");

bool encode(const Variant& variant, const void* data, size_t size, DataBuffer& out) {
  Appender to(out);
  const uint8_t* p = static_cast<const uint8_t*>(data);
  // An odd last byte is no unit and is dropped.
  const uint8_t* const end = p + (size & ~size_t(1));
  if (size >= 2 && utf::load16(p) == 0xFEFF) p += 2;
  bool shifted = false;
  uint32_t bits = 0;  // the lowest `count` of them wait
  int count = 0;
  const auto endRun = [&](uint8_t*& at) {
    // Zero bits fill up the last digit. U+00E9 gives the digits 0 and 14 with 1001 left over,
    // which becomes 100100 or 36, so the whole run is "+AOk-".
    if (count) *at++ = uint8_t(variant.digits[bits << (6 - count) & 63]);
    *at++ = '-';
    shifted = false;
    count = 0;
  };
  for (; p < end; p += 2) {
    // One unit needs 4 bytes at most, as when a run is closed ahead of "&-".
    uint8_t* at = to.room(8);
    if (!at) return false;
    const uint16_t unit = utf::load16(p);
    if (unit < 0x80 && variant.direct[unit]) {
      if (shifted) endRun(at);
      *at++ = uint8_t(unit);
    } else if (unit == uint8_t(variant.shift) && (!shifted || &variant == &kImap)) {
      if (shifted) endRun(at);  // servers refuse an encoded "&"
      *at++ = uint8_t(variant.shift);
      *at++ = '-';
    } else {
      // In kUtf7 a "+" inside a run comes here too and is encoded like other units.
      if (!shifted) *at++ = uint8_t(variant.shift);
      shifted = true;
      // Older bits fall out at the top without harm, as at most 4 waiting bits and the 16 new ones
      // still matter.
      bits = bits << 16 | unit;
      for (count += 16; count >= 6; count -= 6) *at++ = uint8_t(variant.digits[bits >> (count - 6) & 63]);
    }
    to.wroteUpTo(at);
  }
  // A text can end within a run, whose last bits are still waiting.
  if (shifted) {
    uint8_t* at = to.room(2);
    if (!at) return false;
    endRun(at);
    to.wroteUpTo(at);
  }
  return true;
}

bool decode(const Variant& variant, const void* data, size_t size, DataBuffer& out) {
  Appender to(out);
  const uint8_t* p = static_cast<const uint8_t*>(data);
  const uint8_t* const end = p + size;
  bool wellFormed = true;
  const auto writeUnit = [&to](uint16_t unit) { return to.write(&unit, 2); };
  while (p < end) {
    const uint8_t c = *p++;
    if (c != uint8_t(variant.shift)) {
      if (c >= 0x80) wellFormed = false;
      // A NUL is left out, and a byte from 0x80 on is written as the unit of the same value.
      if (c && !writeUnit(c)) return false;
      continue;
    }
    if (p < end && *p == '-') {
      p++;
      if (!writeUnit(c)) return false;
      continue;
    }
    uint32_t bits = 0;
    int count = 0;
    bool productive = false;
    for (; p < end && *p < 0x80 && variant.value[*p] >= 0; p++) {
      bits = bits << 6 | uint32_t(variant.value[*p]);
      count += 6;
      if (count < 16) continue;
      count -= 16;
      productive = true;
      if (!writeUnit(uint16_t(bits >> count))) return false;
    }
    // A run has to give at least one unit, and the bits left over have to be zero: "AOk" has 18
    // bits, which are one unit and two zeros.
    if (!productive || (bits & ((1u << count) - 1))) wellFormed = false;
    // Any other character that ends a run is text itself and stays for the next round.
    if (p < end && (*p == '-' || (&variant == &kImap && *p == '&'))) p++;
  }
  return wellFormed;
}

}  // namespace

bool utf16ToUtf7(const void* data, size_t size, DataBuffer& out) { return encode(kUtf7, data, size, out); }
bool utf7ToUtf16(const void* data, size_t size, DataBuffer& out) { return decode(kUtf7, data, size, out); }
bool utf16ToImapUtf7(const DataBuffer& utf16, DataBuffer& out) {
  return encode(kImap, utf16.getData(), utf16.getSize(), out);
}
bool imapUtf7ToUtf16(const DataBuffer& utf7, DataBuffer& out) {
  return decode(kImap, utf7.getData(), utf7.getSize(), out);
}

}  // namespace tolvane
