/*
 * Finds where bytes that were cut anywhere can be split without tearing a character.
 * sizeOfWholeCharacters chooses the way by code page: UTF-8 is searched backwards for a first
 * byte, UTF-16 and UTF-32 are rounded down to whole units, multi-byte code pages are followed
 * through their table, and text with shifts ends before the last open one. beginsCharacter uses
 * the same walk through the table.
 */
#include "text/char_boundary.h"

#include <algorithm>
#include <string_view>

#include "core/string/cstring.h"
#include "text/code_pages.h"
#include "text/encoding_convert.h"
#include "text/gb18030.h"

namespace tolvane {

static size_t sizeOfWholeUtf8(const uint8_t* p, size_t size) {
  // Three bytes back are enough, since a code of four that lacks its last byte begins there. With
  // E2 82 at the end, back is 2 and length 3, so both are left off.
  for (size_t back = 1; back <= std::min<size_t>(size, 3); back++) {
    const uint8_t c = p[size - back];
    if ((c & 0xC0) == 0x80) continue;
    const size_t length = c < 0xC0 ? 1 : c < 0xE0 ? 2 : c < 0xF0 ? 3 : 4;
    return length > back ? size - back : size;
  }
  // Only continuation bytes were seen, or none at all, so no unfinished code begins here and
  // nothing is held back.
  return size;
}

static size_t sizeOfWholeUtf16(bool littleEndian, const uint8_t* p, size_t size) {
  const size_t even = size & ~size_t(1);
  if (even == 0) return 0;
  const uint8_t high = p[littleEndian ? even - 1 : even - 2];
  return (high & 0xFC) == 0xD8 ? even - 2 : even;  // half a surrogate pair
}

// A second byte can look like a first one, so the codes are followed from a place where one surely begins. Gives where
// the first one begins that does not begin before the end, or is not all there.
static size_t followCodes(const CodePageTable& table, bool fourBytes, const uint8_t* p, size_t size, size_t end) {
  // A byte below 0x80 ends a character, whether it stands alone or comes second, so the walk can
  // begin behind it. Where there are four-byte codes it may also be the second byte of one, and
  // then the search goes on.
  size_t i = end;
  while (i > 0 && (p[i - 1] >= 0x80 || (fourBytes && i > 1 && beginsFourByteCode(p + i - 2)))) i--;
  // A code that straddles the end takes i beyond it, so beginsCharacter sees a result other than
  // its place.
  while (i < end && i + 1 < size) {
    if (table.decode[p[i] << 8 | p[i + 1]]) {
      i += 2;
    } else if (fourBytes && beginsFourByteCode(p + i)) {
      if (size - i < kFourByteCode) return i;
      i += readFourByteCode(p + i, p + size) ? kFourByteCode : 1;
    } else {
      i++;
    }
  }
  return i;
}

static size_t sizeOfWholeCodes(const CodePageTable& table, bool fourBytes, const uint8_t* p, size_t size) {
  const size_t i = followCodes(table, fourBytes, p, size, size);
  // A last byte that can't begin a code won't become one with more bytes, so it counts as whole.
  return i < size && table.isLead[p[i]] ? i : size;
}

// What follows a shift means something else without it. Gives where the last one begins that hasn't ended.
static size_t sizeBeforeOpenShift(uint32_t codePage, std::string_view text) {
  const auto from = [&](char shift) { return std::min(text.rfind(shift), text.size()); };
  const auto goesOn = [&](size_t shift, auto endsIt) {
    return shift < text.size() && std::ranges::none_of(text.substr(shift + 1), endsIt);
  };
  if (codePage == CodePage::utf7) {
    // The run is open while only letters, digits, "+" and "/" follow: "a+AGE" gives 1, but "+AGE-"
    // gives 5, its full size.
    const size_t plus = from('+');
    return goesOn(plus, [](char c) { return !isAsciiAlnum(c) && c != '+' && c != '/'; }) ? plus : text.size();
  }
  constexpr uint32_t kKorean = 50225;
  const size_t escape = from('\x1B'), length = codePage == kKorean ? 4 : 3;
  if (escape < text.size() && text.size() - escape < length) return escape;  // it may be cut
  if (codePage == kKorean) {
    const size_t shiftOut = from('\x0E');
    return goesOn(shiftOut, [](char c) { return c == '\x0F'; }) ? shiftOut : text.size();
  }
  const std::string_view sequence = text.substr(escape, 3);
  const bool isShift = sequence.starts_with("\x1B$") || sequence == "\x1B(I";
  // The other escapes leave nothing open here, and a line feed ends the shift as well.
  return isShift && goesOn(escape, [](char c) { return c == '\n'; }) ? escape : text.size();
}

size_t sizeOfWholeCharacters(uint32_t codePage, const uint8_t* p, size_t size) {
  switch (codePage) {
    case CodePage::utf7:
    case 50220:
    case 50221:
    case 50222:
    case 50225:
      return sizeBeforeOpenShift(codePage, {reinterpret_cast<const char*>(p), size});
    case CodePage::utf8:
      return sizeOfWholeUtf8(p, size);
    case CodePage::utf16le:
    case CodePage::utf16be:
      return sizeOfWholeUtf16(codePage == CodePage::utf16le, p, size);
    case CodePage::utf32le:
    case CodePage::utf32be:
      return size & ~size_t(3);
    default:
      const CodePageTable* const table = codePageTable(codePage);
      const bool hasFourBytes = codePage == 936 || codePage == kGb18030;
      return table && table->multiByte ? sizeOfWholeCodes(*table, hasFourBytes, p, size) : size;
  }
}

bool isIso2022(uint32_t codePage) { return (codePage >= 50220 && codePage <= 50225) || codePage == 52936; }
bool hasShifts(uint32_t codePage) { return isIso2022(codePage) || codePage == CodePage::utf7; }

size_t sizeOfShift(uint32_t codePage, std::string_view text) {
  if (!hasShifts(codePage) || text.empty()) return 0;
  if (text[0] == '\x1B') return text.starts_with("\x1B$(") ? 4 : 3;
  return text[0] == (codePage == CodePage::utf7 ? '+' : '\x0E');
}

// Eight digits of 6 bits are 48 bits, just three units of 16, so a cut there splits no unit.
size_t shiftedUnit(uint32_t codePage) { return codePage == CodePage::utf7 ? 8 : 2; }  // digits, for 3 units of UTF-16

bool beginsCharacter(uint32_t codePage, const uint8_t* p, size_t size, size_t at) {
  switch (codePage) {
    case CodePage::utf16le:
    case CodePage::utf16be:
      return at % 2 == 0;
    case CodePage::utf32le:
    case CodePage::utf32be:
      return at % 4 == 0;
    default:
      const CodePageTable* const table = codePageTable(codePage);
      return !table || !table->multiByte || followCodes(*table, codePage == 936, p, size, at) == at;
  }
}

}  // namespace tolvane
