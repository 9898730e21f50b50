#include "core/string/cstring.h"

#include <stdlib.h>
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

int safeStrncmp(const char* a, const char* b, size_t n) { return strncmp(orEmpty(a), orEmpty(b), n); }

int safeStricmp(const char* a, const char* b) { return safeStrnicmp(a, b, SIZE_MAX); }

int safeStrnicmp(const char* a, const char* b, size_t n) {
  a = orEmpty(a);
  b = orEmpty(b);
  for (size_t i = 0; i < n; ++i) {
    int difference = uint8_t(asciiLower(a[i])) - uint8_t(asciiLower(b[i]));
    if (difference || !a[i]) return difference;
  }
  return 0;
}

bool equalsNoCase(const char* a, const char* b) { return a && b && safeStricmp(a, b) == 0; }

bool equalsNoCaseN(const char* a, const char* b, int n) {
  return a && b && (n < 1 || safeStrnicmp(a, b, size_t(n)) == 0);
}

void safeStrcpy(char* dst, const char* src) {
  if (dst && src) memmove(dst, src, strlen(src) + 1);
}

void safeStrncpy(char* dst, const char* src, size_t n) {
  if (!dst || !src) return;
  size_t length = strnlen(src, n);
  memmove(dst, src, length);
  memset(dst + length, 0, n - length);
}

void safeMemcpy(void* dst, const void* src, size_t n) {
  if (dst && src && n) memcpy(dst, src, n);
}

// ---- Search ----

const char* safeStrchr(const char* s, int c) { return s ? strchr(s, c) : nullptr; }

const char* safeStrrchr(const char* s, int c) { return s ? strrchr(s, c) : nullptr; }

const char* strchrEither(const char* s, int c1, int c2) {
  const char* at = safeStrchr(s, c1);
  return at ? at : safeStrchr(s, c2);
}

const char* safeStrstr(const char* hay, const char* needle) { return strstr(orEmpty(hay), orEmpty(needle)); }

const char* stristr(const char* hay, const char* needle) { return memFindNoCase(hay, needle, safeStrlen(hay)); }

const char* memFind(const char* hay, const char* needle, size_t n) {
  return hay ? static_cast<const char*>(findBytesIn(hay, n, orEmpty(needle), safeStrlen(needle))) : nullptr;
}

const char* memFindNoCase(const char* hay, const char* needle, size_t n) {
  return hay && needle && *needle ? findNoCaseIn(hay, n, needle, strlen(needle)) : nullptr;
}

const char* memFindText(const char* buf, size_t n, const char* needle) {
  return buf && needle && n ? memFind(buf, needle, n) : nullptr;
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
  std::vector<size_t> stillFits(needle.size() + 1);
  const auto extended = [&](size_t matched, char c) {
    while (matched > 0 && asciiLower(needle[matched]) != asciiLower(c)) matched = stillFits[matched];
    return matched + (asciiLower(needle[matched]) == asciiLower(c));
  };
  for (size_t i = 1; i < needle.size(); ++i) stillFits[i + 1] = extended(stillFits[i], needle[i]);
  for (size_t i = 0, matched = 0; i < text.size(); ++i) {
    matched = extended(matched, text[i]);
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
      if (uint8_t(b - firstLetter) < 26) s[i] = char(b ^ 0x20);
    } else if (int length = wellFormedUtf8At(s + i, n - i)) {
      i += size_t(length) - 1;
    } else if (uint8_t(b - firstLatin) < 0x20) {
      s[i] = char(b ^ 0x20);
    }
  }
}

bool containsXmlSpecial(const char* s) { return s && strpbrk(s, "&<>"); }

bool isOctalFieldBytes(const uint8_t* p, int n) {
  for (int i = 0; i < n; ++i) {
    if (p[i] != 0 && p[i] != ' ' && (p[i] < '0' || p[i] > '7')) return false;
  }
  return true;
}

bool is7bit(const void* p, size_t n) {
  const char* bytes = static_cast<const char*>(p);
  uint64_t word;
  for (; n >= sizeof word; n -= sizeof word, bytes += sizeof word) {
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
  for (size_t i = 0; i < aLen; ++i) difference = uint8_t(difference | (p[i] ^ q[i]));
  return difference == 0;
}

// ---- Memory ----

template <class T>
static T* newArray(size_t n) {
  return n && n <= SIZE_MAX / sizeof(T) ? static_cast<T*>(malloc(n * sizeof(T))) : nullptr;
}

uint8_t* newByteArray(size_t n) { return newArray<uint8_t>(n); }
char* newCharArray(size_t n) { return newArray<char>(n); }
uint16_t* newUint16Array(size_t n) { return newArray<uint16_t>(n); }
uint32_t* newUint32Array(size_t n) { return newArray<uint32_t>(n); }
uint64_t* newUint64Array(size_t n) { return newArray<uint64_t>(n); }
uint8_t* newZeroedBytes(size_t n) { return n ? static_cast<uint8_t*>(calloc(n, 1)) : nullptr; }
void freeArray(void* p) { free(p); }

// ---- Wildcards ----

bool wildcardMatch(const char* text, const char* pattern, bool caseSensitive) {
  if (!text || !pattern) return false;
  if (!caseSensitive && !is7bit(pattern, strlen(pattern))) {
    StringBuffer foldedText, foldedPattern;
    return appendFolded(text, foldedText) && appendFolded(pattern, foldedPattern) &&
           wildcardMatch(foldedText.getString(), foldedPattern.getString(), true);
  }
  // On a mismatch the last "*" takes one byte more and the rest is tried again.
  const char *retryPattern = nullptr, *retryText = nullptr;
  while (*text) {
    if (*pattern == '*') {
      while (*pattern == '*') ++pattern;
      if (!*pattern) return true;
      retryPattern = pattern;
      retryText = text;
    } else if (*pattern && (*text == *pattern || (!caseSensitive && asciiLower(*text) == asciiLower(*pattern)))) {
      ++text;
      ++pattern;
    } else if (retryPattern) {
      pattern = retryPattern;
      text = ++retryText;
    } else {
      return false;
    }
  }
  while (*pattern == '*') ++pattern;
  return !*pattern;
}

bool matchesAnyPattern(const StringBuffer& text, const ExtPtrArraySb& patterns, bool caseSensitive) {
  for (int i = 0; i < patterns.getSize(); ++i) {
    const StringBuffer* pattern = patterns.sbAt(i);
    if (pattern && !pattern->isEmpty() && text.matchesWildcard(pattern->getString(), caseSensitive)) return true;
  }
  return false;
}

// ---- Protocol versions ----

static constexpr struct {
  int code;
  const char* name;
} kSslProtocols[] = {{0, "DEFAULT"},
                     {30, "SSL 3.0"},
                     {31, "TLS 1.0"},
                     {32, "TLS 1.1"},
                     {33, "TLS 1.2"},
                     {100, "TLS 1.0 or lower"},
                     {111, "TLS 1.1 or lower"},
                     {331, "TLS 1.0 or higher"},
                     {332, "TLS 1.1 or higher"},
                     {333, "TLS 1.2 or higher"}};

void sslProtocolName(int code, StringBuffer& out) {
  out.setString(kSslProtocols[0].name);
  for (auto& row : kSslProtocols) {
    if (row.code == code) out.setString(row.name);
  }
}

int sslProtocolFromName(const StringBuffer& name) {
  // Blanks and points do not count: "tls12orhigher" is understood as well.
  const auto plain = [](const char* text, StringBuffer& out) {
    out.setString(text);
    out.trimWhitespace();
    out.removeChar(' ');
    out.removeChar('.');
  };
  StringBuffer asked, known;
  plain(name.getString(), asked);
  if (asked.equalsIgnoreCase("tls12orlower")) return 33;  // there is no setting for these two
  if (asked.equalsIgnoreCase("ssl30orlower")) return 30;
  for (auto& row : kSslProtocols) {
    plain(row.name, known);
    if (asked.equalsIgnoreCaseSb(known)) return row.code;
  }
  return 0;
}

}  // namespace tolvane
