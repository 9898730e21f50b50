/*
 * Reads UTF-8 one character at a time to measure it, to find word borders and to compare without
 * regard to case. Folding rests on nextFolded(): appendFolded() writes its results out as bytes,
 * and containsFolded() searches in those. Damaged bytes are carried along as themselves, so broken
 * text can still be compared.
 */
#include "text/letters.h"

#include <algorithm>
#include <iterator>

#include "core/string/cstring.h"
#include "core/string/finder.h"
#include "core/string/string_buffer.h"
#include "text/unicode.h"
#include "text/utf.h"

namespace tolvane {

namespace {

#include "text/word_chars.inc"

const uint8_t* bytes(const char* p) { return reinterpret_cast<const uint8_t*>(p); }

}  // namespace

std::string_view firstCharacter(std::string_view utf8) {
  // At least one byte is taken, so a damaged one counts as a character and callers that step
  // through a text move on.
  return utf8.substr(0, size_t(std::max(wellFormedUtf8At(utf8.data(), utf8.size()), 1)));
}

uint32_t countUtf16Units(std::string_view utf8) {
  uint32_t count = 0;
  while (!utf8.empty()) {  // scripts ask for the length of a growing text again and again
    const size_t ascii = utf::asciiRun(reinterpret_cast<const uint8_t*>(utf8.data()), utf8.size());
    const std::string_view mixed = utf8.substr(ascii, 64);
    count += uint32_t(ascii);
    // Counts lead bytes, and those from F0 on twice for their surrogate pair: F0 9F 98 80 gives 2.
    // Since each byte counts by itself, the 64-byte piece may end inside a character.
    for (char c : mixed) count += uint32_t((c & 0xC0) != 0x80) + uint32_t(uint8_t(c) >= 0xF0);
    utf8.remove_prefix(ascii + mixed.size());
  }
  return count;
}

bool isWordCharacter(uint32_t c) {
  if (c < 0x80) return isAsciiAlnum(char(c)) || c == '_';
  // The sorted borders are by turns the first character of a range and the first one behind it.
  // With borders 10 and 20, 10 has one border at or below it and is inside; 20 has two and is
  // outside.
  return (std::upper_bound(std::begin(kWordBorders), std::end(kWordBorders), c) - kWordBorders) % 2 == 1;
}

bool wordGoesOnAt(const char* p, const char* end) {
  uint32_t c = 0;
  return utf::readUtf8(bytes(p), bytes(end), c) && isWordCharacter(c);
}

bool wordGoesOnBefore(const char* begin, const char* p) {
  const char* start = p;
  while (start > begin && p - start < 4 && (*--start & 0xC0) == 0x80) continue;
  // The walk back stops at a lead byte or after four bytes. Only at the very beginning is start
  // still p.
  return start < p && wordGoesOnAt(start, p);
}

uint32_t nextFolded(const char*& p, const char* end) {
  uint32_t c = 0;
  const int length = utf::readUtf8(bytes(p), bytes(end), c);
  // The top bit lies above all code points, so a stray E9 never equals the character U+00E9. Needs
  // p < end.
  if (length == 0) return 0x80000000u | uint8_t(*p++);
  p += length;
  if (c < 0x80) return uint8_t(asciiLower(char(c)));
  // An ASCII letter never equals another character, though some have one for their small letter.
  const uint32_t lower = c < 0x10000 ? toLower16(uint16_t(c)) : c;
  // containsFolded() relies on this when it searches for an ASCII part without folding the text.
  return lower < 0x80 ? c : lower;
}

bool appendFolded(std::string_view text, StringBuffer& out) {
  constexpr int kStep = 256;
  if (!out.ensureCapacity(text.size() + 4 * kStep)) return false;
  for (const char *p = text.data(), *end = p + text.size(); p < end;) {
    // A small letter can take more bytes than its capital, so each step asks for four bytes per
    // character instead of trusting the text's size.
    char* const room = out.getAppendPtr(4 * kStep);
    if (!room) return false;
    uint8_t* to = reinterpret_cast<uint8_t*>(room);
    for (int i = 0; i < kStep && p < end; ++i) {
      const uint32_t c = nextFolded(p, end);
      if (c & 0x80000000u) {
        *to++ = uint8_t(c);
      } else {
        to = utf::storeUtf8(to, c);
      }
    }
    out.addToSize(uint32_t(reinterpret_cast<char*>(to) - room));
  }
  return true;
}

bool containsFolded(std::string_view text, std::string_view part) {
  if (is7bit(part.data(), part.size())) return findNoCaseIn(text.data(), text.size(), part.data(), part.size());
  StringBuffer foldedText, foldedPart;
  foldedText.setSecureFlag(true);
  foldedPart.setSecureFlag(true);
  // False also when a buffer could not grow, not only when the part is missing.
  return appendFolded(text, foldedText) && appendFolded(part, foldedPart) &&
         findText(foldedText.view(), foldedPart.view()) != std::string_view::npos;
}

}  // namespace tolvane
