// Helpers for NUL-terminated and counted byte texts. A null text counts as an empty one unless a function says
// otherwise. Letters are folded in ASCII only, whatever the locale of the process. Safe from any thread.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class StringBuffer;
class ExtPtrArraySb;

constexpr char asciiLower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }
constexpr char asciiUpper(char c) { return c >= 'a' && c <= 'z' ? char(c - 32) : c; }
constexpr bool isAsciiDigit(char c) { return c >= '0' && c <= '9'; }
constexpr bool isAsciiAlpha(char c) { return asciiLower(c) >= 'a' && asciiLower(c) <= 'z'; }
constexpr bool isAsciiAlnum(char c) { return isAsciiDigit(c) || isAsciiAlpha(c); }
// Space, TAB, CR, LF: what trimming removes everywhere in the module.
constexpr bool isTextSpace(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }
// The value of a hexadecimal digit, or -1.
constexpr int hexDigitValue(char c) {
  return isAsciiDigit(c) ? c - '0' : asciiLower(c) >= 'a' && asciiLower(c) <= 'f' ? asciiLower(c) - 'a' + 10 : -1;
}
inline constexpr char kHexUpper[] = "0123456789ABCDEF";
inline constexpr char kHexLower[] = "0123456789abcdef";

// Length, comparison and copies.
size_t safeStrlen(const char* s);
int safeStrcmp(const char* a, const char* b);
int safeStricmp(const char* a, const char* b);
int safeStrnicmp(const char* a, const char* b, size_t n);
bool equalsNoCase(const char* a, const char* b);  // false when either is null

// Search. Null when absent.
const char* safeStrchr(const char* s, int c);
const char* stristr(const char* hay, const char* needle);                  // null for an empty needle
const char* memFindNoCase(const char* hay, const char* needle, size_t n);  // null for an empty needle
// The same for counted needles: the first place of needle in hay, or null. An empty needle is at the start.
const void* findBytesIn(const void* hay, size_t hayLen, const void* needle, size_t n);
const char* findNoCaseIn(const char* hay, size_t hayLen, const char* needle, size_t n);

// Bytes.
void reverseBytes(uint8_t* buf, size_t n);
// Both leave well-formed UTF-8 as it is and treat every other byte from C0 on as a letter of Latin-1.
void toLowerLatin1(char* s);
// Flips the case of the 26 letters from firstLetter on and of the 32 Latin-1 bytes from firstLatin on.
void changeLatin1Case(char* s, size_t n, char firstLetter, uint8_t firstLatin);
// The length (2 to 4) of the well-formed UTF-8 sequence of several bytes that starts at p, or 0.
int wellFormedUtf8At(const char* p, size_t available);
bool is7bit(const void* p, size_t n);  // every byte is below 80
// For MACs, tags and password answers: takes the same time wherever the first difference lies.
bool constantTimeEquals(const void* a, size_t aLen, const void* b, size_t bLen);

// "*" stands for any run of bytes, nothing else is special.
bool wildcardMatch(const char* text, const char* pattern, bool caseSensitive);
bool matchesAnyPattern(const StringBuffer& text, const ExtPtrArraySb& patterns, bool caseSensitive);

}  // namespace tolvane
