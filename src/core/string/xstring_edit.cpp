// Comparing, searching and editing. All of it works on the UTF-8 form: there a byte below 80 is always that character.
#include <string.h>

#include "core/string/cstring.h"
#include "core/string/finder.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "platform/system.h"
#include "text/letters.h"
#include "text/unicode.h"

namespace tolvane {

namespace {

// Whether text begins with prefix; rest is then what follows.
bool skipFolded(std::string_view text, std::string_view prefix, std::string_view& rest) {
  // The texts are compared character by character, because a capital and its small letter can
  // differ in their number of UTF-8 bytes. For the same reason rest starts where p stopped and not
  // at prefix.size().
  const char *p = text.data(), *end = p + text.size(), *q = prefix.data(), *last = q + prefix.size();
  while (q < last) {
    if (p == end || nextFolded(p, end) != nextFolded(q, last)) return false;
  }
  rest = {p, size_t(end - p)};
  return true;
}

// A string_view must not be made from a null pointer, so null becomes the empty text here.
std::string_view viewOf(const char* text) { return text ? text : ""; }

// Bytes 80 to BF continue a character. Counting the other bytes counts characters.
bool isContinuation(char c) { return (c & 0xC0) == 0x80; }

// One character of the ANSI code page as UTF-8.
void ansiCharToUtf8(char c, StringBuffer& out) {
  // A c of 0 ends the text at once and gives an empty result, which callers must expect.
  const char text[] = {c, 0};
  XString one;
  one.setFromAnsi(text);
  out.setStringSb(one.getUtf8Sb());
}

const char* findWord(std::string_view text, size_t from, std::string_view word, bool caseSensitive) {
  // A match counts only if no word runs on before or after it. Looking for "cat" in "concat cat",
  // the match at 3 is refused because of the "n" before it, p moves on to the space at 6, and the
  // next search finds the word at 7. An empty word is never found.
  const char *begin = text.data(), *end = begin + text.size();
  for (const char* p = begin + from; !word.empty();) {
    p = caseSensitive ? static_cast<const char*>(findBytesIn(p, size_t(end - p), word.data(), word.size()))
                      : findNoCaseIn(p, size_t(end - p), word.data(), word.size());
    if (!p) return nullptr;
    if (!wordGoesOnBefore(begin, p) && !wordGoesOnAt(p + word.size(), end)) return p;
    const char* const tried = p;
    while (wordGoesOnAt(p, end)) p += firstCharacter({p, end}).size();  // no word begins inside this one
    // If the refused match does not start inside a word, the loop above has not moved p. This step
    // keeps the search from finding the same place for ever.
    if (p == tried) ++p;
  }
  return nullptr;
}

}  // namespace

// ---- Comparing and searching ----

bool XString::equalsUtf8(const char* text) const { return getUtf8Sb().view() == viewOf(text); }

bool XString::equalsX(const XString& other) const { return view() == other.view(); }

bool XString::equalsIgnoreCaseUtf8(const char* text) const {
  std::string_view rest;
  return skipFolded(view(), viewOf(text), rest) && rest.empty();
}

bool XString::equalsIgnoreCaseAscii(const char* text) const {
  // A text with any character beyond ASCII is unequal to everything here, even to an identical
  // argument.
  return getUtf8Sb().is7bit() && getUtf8Sb().equalsIgnoreCase(text);
}

bool XString::equalsIgnoreCaseX(const XString& other) const {
  std::string_view rest;
  return skipFolded(view(), other.view(), rest) && rest.empty();
}

bool XString::beginsWithUtf8(const char* text, bool noCase) const {
  std::string_view rest;
  return text && (noCase ? skipFolded(view(), viewOf(text), rest) : view().starts_with(viewOf(text)));
}

bool XString::endsWithUtf8(const char* text, bool noCase) const {
  if (!text) return false;
  const std::string_view whole = view(), end = viewOf(text);
  if (!noCase) return whole.ends_with(end);
  // The tail is measured in characters, since its byte length may differ from that of end. For
  // "été" (3 characters) and the text "L'ÉTÉ" (7 bytes), start goes back to byte 2, and "ÉTÉ" is
  // compared. If chars is not used up, the text is too short.
  size_t chars = 0;
  for (char c : end) chars += !isContinuation(c);
  size_t start = whole.size();
  while (start && chars) chars -= !isContinuation(whole[--start]);
  std::string_view rest;
  return chars == 0 && skipFolded(whole.substr(start), end, rest) && rest.empty();
}

bool XString::endsWithStr(const char* text) const { return !text || getUtf8Sb().endsWith(text); }

bool XString::containsSubstringUtf8(const char* text) const {
  return text && findText(view(), viewOf(text)) != std::string_view::npos;
}

bool XString::containsSubstringNoCaseUtf8(const char* text) const {
  return text && containsFolded(view(), viewOf(text));
}

bool XString::containsWholeWordCp(const XString& word, bool caseSensitive, int /*codePage*/) const {
  // findWord without case takes a match to be as long in bytes as the word, so that way is kept
  // for ASCII words. Otherwise both sides are folded first and then compared exactly.
  if (caseSensitive || word.getUtf8Sb().is7bit()) return findWord(view(), 0, word.view(), caseSensitive);
  StringBuffer text, folded;
  text.setSecureFlag(m_wipe);
  return appendFolded(view(), text) && appendFolded(word.view(), folded) &&
         findWord(text.view(), 0, folded.view(), true);
}

bool XString::matchesUtf8(const char* pattern, bool caseSensitive) const {
  return getUtf8Sb().matchesWildcard(pattern, caseSensitive);
}

// ---- Replacing ----

uint32_t XString::replaceAllOccurancesUtf8(const char* find, const char* repl) {
  return getUtf8Sb_rw().replaceAllOccurrences(find, repl);
}

bool XString::replaceFirstOccuranceUtf8(const char* find, const char* repl) {
  return getUtf8Sb_rw().replaceFirstOccurrence(find, repl);
}

bool XString::replaceAfterLastSubstrUtf8(const char* marker, const char* text) {
  return getUtf8Sb_rw().replaceAfterLastSubstr(marker, text);
}

bool XString::replaceBetweenUtf8(const char* start, const char* end, const char* repl, bool dropMarkers) {
  return getUtf8Sb_rw().replaceBetween(start, end, repl, dropMarkers);
}

uint32_t XString::replaceInSectionsUtf8(const char* start, const char* end, const char* find, const char* repl) {
  return getUtf8Sb_rw().replaceInSections(start, end, find, repl);
}

uint32_t XString::replaceWholeWordCp(const XString& word, const XString& repl, int /*codePage*/) {
  const std::string_view text = view(), find = word.view();
  StringBuffer result;
  result.setSecureFlag(m_wipe);
  uint32_t count = 0;
  size_t done = 0;
  // The search gets the whole text and an offset, not the remaining piece, so that findWord can
  // still see the character before done. In "cat concat" with "dog" for "cat", the first word is
  // replaced, the second match is refused, and " concat" is added at the end.
  while (const char* at = findWord(text, done, find, true)) {
    const size_t start = size_t(at - text.data());
    if (!result.append(text.substr(done, start - done)) || !result.append(repl.view())) return 0;
    done = start + find.size();
    ++count;
  }
  // Until here the string is unchanged, so a result of 0 leaves the text as it was, whether no
  // word was found or an append failed. It also keeps the views text and find valid during the
  // loop.
  if (!count || !result.append(text.substr(done))) return 0;
  getUtf8Sb_rw().takeSb(result);
  return count;
}

void XString::replaceChar(char from, char to) {
  // Two ASCII characters are single bytes and can be exchanged in place. Otherwise from and to are
  // characters of the ANSI code page, whose UTF-8 forms may differ in length: E9 in code page 1252
  // becomes C3 A9.
  if (!((from | to) & 0x80)) return getUtf8Sb_rw().replaceChar(from, to);
  StringBuffer find, repl;
  ansiCharToUtf8(from, find);
  ansiCharToUtf8(to, repl);
  replaceAllOccurancesUtf8(find.getString(), repl.getString());
}

void XString::removeCharOccurances(char c) {
  StringBuffer find;
  ansiCharToUtf8(c, find);
  replaceAllOccurancesUtf8(find.getString(), "");
}

// ---- Cutting ----

bool XString::chopAtLastChar(char c) {
  StringBuffer find;
  ansiCharToUtf8(c, find);
  // Searching for an empty text would succeed at the very end, so a c without a UTF-8 form counts
  // as not found. The character found is cut off too: "a.b.c" with '.' becomes "a.b".
  const size_t at = find.isEmpty() ? std::string_view::npos : view().rfind(find.view());
  if (at == std::string_view::npos) return false;
  getUtf8Sb_rw().truncateTo(uint32_t(at));
  return true;
}

void XString::shortenNumChars(uint32_t n) {
  const std::string_view text = view();
  size_t end = text.size();
  while (n && end) {
    size_t start = end - 1;
    while (start && isContinuation(text[start])) --start;
    // A lead byte of F0 or more starts a character of four bytes, which is a pair of units in
    // UTF-16. All others are one unit.
    const uint32_t units = uint8_t(text[start]) >= 0xF0 ? 2 : 1;
    if (units > n) {  // half of a pair stays
      // This happens when one unit is left to cut and a pair comes next. The text is first cut
      // behind the pair, so that the wide form made from it ends with the two halves and the 0
      // unit. The second half then lies 4 bytes before the end.
      getUtf8Sb_rw().truncateTo(uint32_t(end));
      makeWide(true);
      m_wide.removeChunk(int32_t(m_wide.getSize()) - 4, 2);
      // Half a pair has no valid UTF-8 form, so the wide form must become the only one.
      return keepWide();
    }
    n -= units;
    end = start;
  }
  getUtf8Sb_rw().truncateTo(uint32_t(end));
}

// ---- Case ----

template <class Change>
void XString::changeCase(Change change, char firstLetter, uint8_t firstLatin) {
  // There are three ways: in the ANSI bytes if they are current and the code page is one of four,
  // in the UTF-8 bytes if all are ASCII, and otherwise in UTF-16. Each changes a single form,
  // which must then be the only one kept.
  const int codePage = getAnsiCodePage();
  if (m_ansiValid && (codePage == 1250 || codePage == 1252 || codePage == 28591 || codePage == 28592)) {
    for (uint32_t i = 0; i < m_ansi.getSize(); ++i) {
      char& c = *m_ansi.pointerAt(i);
      // The subtraction wraps round in 8 bits, so one comparison checks both ends of a range. With
      // 'A', the byte '@' gives 255 and 'a' gives 32, and neither is below 26.
      if (uint8_t(c - firstLetter) < 26 || uint8_t(uint8_t(c) - firstLatin) < 0x20) c = char(c ^ 0x20);
    }
    return keepAnsi();
  }
  if (is7bit()) return changeLatin1Case(getUtf8Sb_rw().pointerAt(0), m_utf8.getSize(), firstLetter, firstLatin);
  makeWide(true);
  uint16_t* units = reinterpret_cast<uint16_t*>(m_wide.getData());
  // One unit gives one unit, so the length stays the same and a letter cannot turn into two.
  for (uint32_t i = 0; i < m_wide.getSize() / 2; ++i) units[i] = change(units[i]);
  keepWide();
}

// The two bounds are the first of the letters to be changed, not of the letters they become.
void XString::toLowerCase() { changeCase(toLower16, 'A', 0xC0); }

void XString::toUpperCase() { changeCase(toUpper16, 'a', 0xE0); }

// ---- Line ends, white space, entities ----

void XString::toCRLF() { getUtf8Sb_rw().toCRLF(); }

void XString::toLF() { getUtf8Sb_rw().toLF(); }

void XString::trim2() { getUtf8Sb_rw().trimWhitespace(); }

void XString::collapseWhitespace() { getUtf8Sb_rw().collapseWhitespace(); }

bool XString::extractBetween(const char* a, const char* b, const char* c, XString& out) const {
  // Clearing out would destroy the text that is being searched, so the work is done from a copy.
  if (this == &out) {
    XString copy;
    return copy.copyFromX(*this) && copy.extractBetween(a, b, c, out);
  }
  out.weakClear();
  const std::string_view text = view();
  size_t start = 0, end = text.size();
  // The markers must follow each other, but need not touch. In "x=1;y=2;" with "y", "=" and ";"
  // the start moves to 5, then to 6, and the result is "2".
  for (const char* marker : {a, b}) {
    start = findText(text, viewOf(marker), start);
    if (start == std::string_view::npos) return false;
    start += viewOf(marker).size();
  }
  // Without c the result runs to the end of the text. A c that is given but not found is a
  // failure, and out stays empty.
  if (c && *c) end = findText(text, viewOf(c), start);
  if (end == std::string_view::npos) return false;
  return out.appendUtf8N(text.data() + start, end - start);
}

}  // namespace tolvane
