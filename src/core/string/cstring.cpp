/*
 * The comparisons and needle searches turn null pointers into empty texts or a negative answer
 * before they read a byte. Comparison without case comes down to safeStrnicmp, and needle searches
 * end in findBytesIn or findNoCaseIn, which choose their method by the length of the needle. The
 * change of case asks wellFormedUtf8At which bytes to skip. Wildcards first fold both texts if
 * case does not matter and the pattern has bytes from 80 on, then compare byte by byte.
 */
#include "core/string/cstring.h"

#include <string.h>

#include <algorithm>
#include <vector>

#include "core/lists/arrays.h"
#include "core/string/finder.h"
#include "core/string/string_buffer.h"
#include "text/letters.h"

namespace tolvane {

// ---- Comparison and copies ----

static const char* orEmpty(const char* s) { return s ? s : ""; }

size_t safeStrlen(const char* s) { return s ? strlen(s) : 0; }

int safeStrcmp(const char* a, const char* b) { return strcmp(orEmpty(a), orEmpty(b)); }

int safeStricmp(const char* a, const char* b) { return safeStrnicmp(a, b, SIZE_MAX); }

int safeStrnicmp(const char* a, const char* b, size_t n) {
  a = orEmpty(a);
  b = orEmpty(b);
  for (size_t i = 0; i < n; ++i) {
    // Unsigned, so that bytes from 80 on sort after ASCII even where char is signed.
    int difference = uint8_t(asciiLower(a[i])) - uint8_t(asciiLower(b[i]));
    // Without a difference, a NUL in a is also one in b, so neither text is read past its end,
    // even with n at SIZE_MAX.
    if (difference || !a[i]) return difference;
  }
  return 0;
}

bool equalsNoCase(const char* a, const char* b) { return a && b && safeStricmp(a, b) == 0; }

// ---- Search ----

const char* safeStrchr(const char* s, int c) { return s ? strchr(s, c) : nullptr; }

const char* stristr(const char* hay, const char* needle) { return memFindNoCase(hay, needle, safeStrlen(hay)); }

const char* memFindNoCase(const char* hay, const char* needle, size_t n) {
  // The empty needle is turned away here, since findNoCaseIn would find it at the start.
  return hay && needle && *needle ? findNoCaseIn(hay, n, needle, strlen(needle)) : nullptr;
}

const void* findBytesIn(const void* hay, size_t hayLen, const void* needle, size_t n) {
  if (!hay || !needle || n > hayLen) return nullptr;
  if (n == 0) return hay;
  if (n == 1) return memchr(hay, *static_cast<const char*>(needle), hayLen);
  if (n >= kLongNeedle) return memmem(hay, hayLen, needle, n);  // never slow, whatever the texts
  const char* const text = static_cast<const char*>(hay);
  return Finder<false>({static_cast<const char*>(needle), n})(text, text + hayLen);
}

// Never goes back in the text: after a mismatch the longest start of the needle that still fits is kept (Knuth, Morris
// and Pratt).
static const char* findLongNoCase(std::string_view text, std::string_view needle) {
  // stillFits[k] is the length of the longest shorter start of the needle that also ends its first
  // k bytes. For "abab" the entries are 0, 0, 0, 1, 2.
  std::vector<size_t> stillFits(needle.size() + 1);
  const auto extended = [&](size_t matched, char c) {
    while (matched > 0 && asciiLower(needle[matched]) != asciiLower(c)) matched = stillFits[matched];
    return matched + (asciiLower(needle[matched]) == asciiLower(c));
  };
  // Each entry builds on the one before it. The first two stay 0, as one byte has no shorter start
  // to fall back on.
  for (size_t i = 1; i < needle.size(); ++i) stillFits[i + 1] = extended(stillFits[i], needle[i]);
  for (size_t i = 0, matched = 0; i < text.size(); ++i) {
    matched = extended(matched, text[i]);
    // In "abaabab" the needle "abab" is complete at i = 6, which gives 6 + 1 - 4 = 3. Returning at
    // once also keeps needle[matched] in range in the next round.
    if (matched == needle.size()) return text.data() + i + 1 - matched;
  }
  return nullptr;
}

const char* findNoCaseIn(const char* hay, size_t hayLen, const char* needle, size_t n) {
  if (!hay || !needle || n > hayLen) return nullptr;
  if (n >= kLongNeedle) return findLongNoCase({hay, hayLen}, {needle, n});
  return n == 0 ? hay : Finder<true>({needle, n})(hay, hay + hayLen);
}

// ---- Bytes ----

void reverseBytes(uint8_t* buf, size_t n) { std::reverse(buf, buf + n); }

void toLowerLatin1(char* s) { changeLatin1Case(s, safeStrlen(s), 'A', 0xC0); }

void changeLatin1Case(char* s, size_t n, char firstLetter, uint8_t firstLatin) {
  for (size_t i = 0; i < n; ++i) {
    uint8_t b = uint8_t(s[i]);
    if (b < 0x80) {
      // The subtraction wraps for bytes below firstLetter, so one comparison checks both ends:
      // with 'A', "@" gives 0xFF and stays.
      if (uint8_t(b - firstLetter) < 26) s[i] = char(b ^ 0x20);
    } else if (int length = wellFormedUtf8At(s + i, n - i)) {
      // One less than the length, because the loop adds the last step.
      i += size_t(length) - 1;
    } else if (uint8_t(b - firstLatin) < 0x20) {
      s[i] = char(b ^ 0x20);
    }
  }
}

bool is7bit(const void* p, size_t n) {
  const char* bytes = static_cast<const char*>(p);
  uint64_t word;
  for (; n >= sizeof word; n -= sizeof word, bytes += sizeof word) {
    // Copied rather than read through a cast pointer, as the bytes may lie at any alignment.
    memcpy(&word, bytes, sizeof word);
    if (word & 0x8080808080808080) return false;
  }
  for (; n; --n, ++bytes) {
    if (*bytes & 0x80) return false;
  }
  return true;
}

int wellFormedUtf8At(const char* text, size_t available) {
  const uint8_t* p = reinterpret_cast<const uint8_t*>(text);
  // 80 to BF only continue a sequence, C0 and C1 could only start overlong forms, and from F5 on
  // the value would exceed U+10FFFF.
  int length = available == 0 ? 0 : p[0] < 0xC2 ? 0 : p[0] < 0xE0 ? 2 : p[0] < 0xF0 ? 3 : p[0] < 0xF5 ? 4 : 0;
  if (length == 0 || size_t(length) > available) return 0;
  for (int i = 1; i < length; ++i) {
    if ((p[i] & 0xC0) != 0x80) return 0;
  }
  // Overlong forms, surrogates, and what lies above U+10FFFF.
  if ((p[0] == 0xE0 && p[1] < 0xA0) || (p[0] == 0xED && p[1] > 0x9F)) return 0;
  if ((p[0] == 0xF0 && p[1] < 0x90) || (p[0] == 0xF4 && p[1] > 0x8F)) return 0;
  return length;
}

bool constantTimeEquals(const void* a, size_t aLen, const void* b, size_t bLen) {
  if (aLen != bLen) return false;
  auto p = static_cast<const volatile uint8_t*>(a), q = static_cast<const volatile uint8_t*>(b);
  uint8_t difference = 0;
  // Differences are gathered without leaving the loop, and volatile keeps the compiler from
  // dropping reads once the result is settled.
  for (size_t i = 0; i < aLen; ++i) difference = uint8_t(difference | (p[i] ^ q[i]));
  return difference == 0;
}

// ---- Wildcards ----

bool wildcardMatch(const char* text, const char* pattern, bool caseSensitive) {
  // Null is not an empty text here: it does not even match "*".
  if (!text || !pattern) return false;
  if (!caseSensitive && !is7bit(pattern, strlen(pattern))) {
    StringBuffer foldedText, foldedPattern;
    // The inner call is case-sensitive, so it does not fold again. If folding fails, nothing
    // matches.
    return appendFolded(text, foldedText) && appendFolded(pattern, foldedPattern) &&
           wildcardMatch(foldedText.getString(), foldedPattern.getString(), true);
  }
  // On a mismatch the last "*" takes one byte more and the rest is tried again.
  const char *retryPattern = nullptr, *retryText = nullptr;
  while (*text) {
    if (*pattern == '*') {
      while (*pattern == '*') ++pattern;
      if (!*pattern) return true;
      // Only the last "*" needs to be remembered: the earlier ones took as little as they could,
      // which leaves the most text for the rest.
      retryPattern = pattern;
      retryText = text;
    } else if (*pattern && (*text == *pattern || (!caseSensitive && asciiLower(*text) == asciiLower(*pattern)))) {
      ++text;
      ++pattern;
    } else if (retryPattern) {
      pattern = retryPattern;
      // With "a*Xc" and "aXbXc" the first X fits but b is not c; the star then takes X, next b,
      // and "Xc" fits the end.
      text = ++retryText;
    } else {
      return false;
    }
  }
  while (*pattern == '*') ++pattern;
  // The text is used up, so what is left of the pattern may only be stars, which can stand for
  // nothing.
  return !*pattern;
}

bool matchesAnyPattern(const StringBuffer& text, const ExtPtrArraySb& patterns, bool caseSensitive) {
  for (int i = 0; i < patterns.getSize(); ++i) {
    const StringBuffer* pattern = patterns.sbAt(i);
    // Null and empty patterns are passed over, so an empty one does not match even an empty text.
    if (pattern && !pattern->isEmpty() && text.matchesWildcard(pattern->getString(), caseSensitive)) return true;
  }
  return false;
}

}  // namespace tolvane
