/*
 * Finds the byte-order mark of a code page, checks whether bytes are UTF-8, writes one code point
 * as UTF-8 and changes the case of a UTF-16 unit. The checks and the encoder settle the limits of
 * their input here and leave the bytes themselves to the functions of utf. Changing case is one
 * lookup in tables built at compile time from the included pairs, so nothing has to be set up
 * before a call.
 */
#include "text/unicode.h"

#include <algorithm>
#include <array>

#include "core/bytes/appender.h"
#include "text/encoding_convert.h"
#include "text/utf.h"
#include "text/utf_vector.h"

namespace tolvane {

namespace {

const uint8_t* bytesOf(const void* data) { return static_cast<const uint8_t*>(data); }

constexpr bool isContinuation(uint8_t byte) { return (byte & 0xC0) == 0x80; }

// How many bytes follow a lead byte, by its top bits alone.
constexpr int trailingBytes(uint8_t lead) {
  return lead < 0xC0 ? 0 : lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : lead < 0xF8 ? 3 : lead < 0xFC ? 4 : 5;
}

#include "text/case_pairs.inc"

// What has to be added to a unit to change its case. Units without another case share the first page.
struct CaseTable {
  std::array<uint8_t, 256> page{};
  std::array<std::array<uint16_t, 256>, 20> add{};

  template <size_t count>
  explicit constexpr CaseTable(const uint16_t (&pairs)[count][2]) {
    // Page 0 has to stay all zeros for the units without another case, so new pages start at 1.
    uint8_t pages = 1;
    for (const auto& [from, to] : pairs) {
      uint8_t& at = page[from >> 8];
      if (at == 0) at = pages++;
      // The difference is taken modulo 65536: from 0x61 to 0x41 it is 0xFFE0, and 0x61 + 0xFFE0
      // wraps to 0x41 again.
      add[at][from & 0xFF] = uint16_t(to - from);
    }
  }
  uint16_t operator()(uint16_t unit) const { return uint16_t(unit + add[page[unit >> 8]][unit & 0xFF]); }
};

constexpr CaseTable kToLower(kLowerPairs), kToUpper(kUpperPairs);

}  // namespace

std::string_view byteOrderMarkOf(uint32_t codePage) {
  using namespace std::string_view_literals;
  switch (codePage) {
    case CodePage::utf8:
      return "\xEF\xBB\xBF";
    case CodePage::utf16le:
      return "\xFF\xFE";
    case CodePage::utf16be:
      return "\xFE\xFF";
    case CodePage::utf32le:
    case CodePage::utf32leAlias:
      // The literal carries its length, since a plain one would end at its first NUL.
      return "\xFF\xFE\0\0"sv;
    case CodePage::utf32be:
    case CodePage::utf32beAlias:
      return "\0\0\xFE\xFF"sv;
    default:
      return {};
  }
}

bool hasUtf8Bom(const void* data, size_t size) {
  return data && size >= 3 && std::memcmp(data, "\xEF\xBB\xBF", 3) == 0;
}

bool isValidUtf8(const void* data, size_t size, uint32_t budget) {
  if (!data || size == 0) return true;
  const uint8_t* p = bytesOf(data);
  const uint8_t* const end = p + size;
  if (hasUtf8Bom(data, size)) p += 3;
  const size_t wanted = budget ? budget : 131072;
  if (size_t(end - p) <= wanted) return utf::hasUtf8Structure(p, size_t(end - p));
  const uint8_t* last = p + wanted;
  // With all of the last character that begins there
  for (int back = 1; back <= 3 && back <= last - p; back++) {
    if (isContinuation(last[-back])) continue;
    // With 0xE2 as the last byte within the budget, back is 1 and 2 + 1 - 1 = 2 bytes are missing.
    // Behind a complete character the result is 0 or less, and `last` stays.
    const int missing = trailingBytes(last[-back]) + 1 - back;
    if (missing > end - last) return false;
    last += std::max(missing, 0);
    break;
  }
  return utf::hasUtf8Structure(p, size_t(last - p));
}

bool isLegalUtf8(const uint8_t* sequence, int length) {
  if (length < 1 || length > 4) return false;
  uint32_t c;
  // A shorter character at the start does not pass: "A" with length 2 reads as 1.
  return utf::readUtf8(sequence, sequence + length, c) == length;
}

bool utf8EncodeCodePoint(uint32_t codePoint, uint8_t* out, uint32_t& count) {
  // From 0x200000 on the bits no longer fit in four bytes, so U+FFFD is written instead.
  count = out ? uint32_t(utf::storeUtf8(out, codePoint < 0x200000 ? codePoint : 0xFFFD) - out) : 0;
  return out != nullptr;
}

uint16_t toUpper16(uint16_t unit) { return kToUpper(unit); }
uint16_t toLower16(uint16_t unit) { return kToLower(unit); }

}  // namespace tolvane
