// Comparing, searching, cutting, replacing and changing the case of a text.
#include <string.h>

#include "core/bytes/appender.h"
#include "core/string/cstring.h"
#include "core/string/finder.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"

namespace tolvane {

// ---- Comparison ----

int StringBuffer::compareIgnoreCase(const char* text) const { return safeStricmp(m_data, text); }

bool StringBuffer::equals(const char* text) const { return text ? strcmp(m_data, text) == 0 : m_length == 0; }

bool StringBuffer::equalsSb(const StringBuffer& other) const {
  return m_length == other.m_length && strcmp(m_data, other.m_data) == 0;
}

bool StringBuffer::equalsIgnoreCase(const char* text) const {
  return text ? safeStricmp(m_data, text) == 0 : m_length == 0;
}

bool StringBuffer::equalsIgnoreCaseSb(const StringBuffer& other) const {
  return m_length == other.m_length && safeStricmp(m_data, other.m_data) == 0;
}

bool StringBuffer::beginsWith(const char* text) const { return text && strncmp(m_data, text, strlen(text)) == 0; }

bool StringBuffer::beginsWithIgnoreCase(const char* text) const {
  return text && safeStrnicmp(m_data, text, strlen(text)) == 0;
}

bool StringBuffer::endsWith(const char* text) const { return text && view().ends_with(text); }

bool StringBuffer::endsWithIgnoreCase(const char* text) const {
  size_t n = safeStrlen(text);
  return text && n <= m_length && safeStrnicmp(m_data + m_length - n, text, n) == 0;
}

bool StringBuffer::matchesWildcard(const char* pattern, bool caseSensitive) const {
  return wildcardMatch(m_data, pattern, caseSensitive);
}

// ---- Search and tests ----

bool StringBuffer::containsChar(char ch) const { return memchr(m_data, ch, m_length) != nullptr; }

bool StringBuffer::containsSubstring(const char* text) const { return findSubstring(text) != nullptr; }

bool StringBuffer::containsSubstringNoCase(const char* text) const {
  return text && findNoCaseIn(m_data, m_length, text, strlen(text));
}

bool StringBuffer::containsAnyOf(const char* set) const {
  return set && view().find_first_of(set) != std::string_view::npos;
}

const char* StringBuffer::findSubstring(const char* text) const {
  return text ? static_cast<const char*>(findBytesIn(m_data, m_length, text, strlen(text))) : nullptr;
}

uint32_t StringBuffer::countChar(char ch) const {
  uint32_t count = 0;
  for (char c : view()) count += c == ch;
  return count;
}

void StringBuffer::count8bit(uint32_t& outHigh, uint32_t& outMarked) const {
  outHigh = outMarked = 0;
  for (char c : view()) {
    uint8_t b = uint8_t(c);
    if (b < 0x80) continue;
    ++outHigh;
    outMarked +=
        b == 0x81 || b == 0x83 || (b >= 0x85 && b <= 0x8C) || (b >= 0xA4 && b <= 0xBF && b != 0xA9 && b != 0xAE);
  }
}

bool StringBuffer::is7bit(uint32_t n) const { return tolvane::is7bit(m_data, n == 0 || n > m_length ? m_length : n); }

bool StringBuffer::isWhitespaceOnly() const {
  for (char c : view()) {
    if (!isTextSpace(c)) return false;
  }
  return true;
}

bool StringBuffer::isBase64Text() const {
  bool padded = false;
  for (char c : view()) {
    if (isTextSpace(c)) continue;
    if (c == '=') {
      padded = true;
    } else if (padded || !(isAsciiAlnum(c) || c == '+' || c == '/')) {
      return false;
    }
  }
  return true;
}

// ---- Cutting and removing ----

// Replaces n bytes at an index. What comes in may lie in this text.
bool StringBuffer::splice(uint32_t index, uint32_t n, std::string_view repl) {
  if (repl.size() > n) {
    if (uintptr_t(repl.data()) - uintptr_t(m_data) <= m_length) {
      StringBuffer copy;
      copy.setSecureFlag(m_secure);
      return copy.append(repl) && splice(index, n, copy.view());
    }
    if (!ensureCapacity(repl.size() - n)) return false;
  }
  uint32_t tail = m_length - index - n;
  if (!repl.empty() && repl.size() <= n) memmove(m_data + index, repl.data(), repl.size());
  memmove(m_data + index + repl.size(), m_data + index + n, tail);
  if (repl.size() > n) memcpy(m_data + index, repl.data(), repl.size());
  setLength(index + uint32_t(repl.size()) + tail);
  return true;
}

template <class Keep>
uint32_t StringBuffer::keepIf(Keep keep) {
  uint32_t kept = 0, before = m_length;
  for (uint32_t i = 0; i < m_length; ++i) {
    if (keep(m_data[i])) m_data[kept++] = m_data[i];
  }
  setLength(kept);
  return before - kept;
}

bool StringBuffer::truncateAtFirstChar(char ch) {
  auto at = static_cast<const char*>(memchr(m_data, ch, m_length));
  if (at) truncateTo(uint32_t(at - m_data));
  return at;
}

uint32_t StringBuffer::removeChar(char ch) {
  return keepIf([=](char c) { return c != ch; });
}

void StringBuffer::removeRange(uint32_t index, uint32_t n) {
  if (index < m_length && n <= m_length - index) splice(index, n, {});
}

uint32_t StringBuffer::removeControlChars() {
  return keepIf([](char c) { return uint8_t(c) >= 0x20 || c == '\t' || c == '\n' || c == '\r'; });
}

void StringBuffer::removeWhitespace() {
  keepIf([](char c) { return !isTextSpace(c); });
}

void StringBuffer::forceAlnum() {
  for (uint32_t i = 0; i < m_length; ++i) {
    char low = char(m_data[i] & 0x7F);
    // B0 to B9, C1 to DA and E1 to FA are digits and letters with the high bit set.
    m_data[i] = isAsciiAlnum(low) ? low : '0';
  }
}

void StringBuffer::stripDirectory() {
  size_t at = view().substr(0, 2048).find_last_of("/\\");
  if (at != std::string_view::npos) splice(0, uint32_t(at) + 1, {});
}

bool StringBuffer::prepend(const char* text) { return !text || !*text || splice(0, 0, text); }

bool StringBuffer::insertSbAt(const StringBuffer& other, uint32_t index) {
  if (this == &other) return false;
  return other.m_length == 0 || splice(index < m_length ? index : m_length, 0, other.view());
}

// ---- Replacing ----

void StringBuffer::replaceChar(char from, char to) {
  for (uint32_t i = 0; i < m_length; ++i) {
    if (m_data[i] == from) m_data[i] = to;
  }
}

// Replaces what `find` finds from a place on, each n bytes long. The count is 0, and the text as before, when memory
// runs out.
template <class Find>
uint32_t StringBuffer::replaceEach(size_t n, std::string_view repl, Find find) {
  const char* at = n ? find(m_data) : nullptr;
  if (!at) return 0;
  StringBuffer result;
  result.setSecureFlag(m_secure);
  if (!result.ensureCapacity(m_length)) return 0;
  constexpr size_t kShort = 64;  // so many bytes are copied without a call, of which only the first may count
  const char *p = m_data, *const end = m_data + m_length;
  uint32_t count = 0;
  Appender out(result);
  for (; at; p = at + n, at = find(p), ++count) {
    const size_t kept = size_t(at - p);
    uint8_t* const to = out.room(kept + repl.size() + kShort);
    if (!to) return 0;
    if (kept <= kShort && size_t(end - p) >= kShort) {
      memcpy(to, p, kShort);
    } else {
      memcpy(to, p, kept);
    }
    out.wroteUpTo(std::copy(repl.begin(), repl.end(), to + kept));
  }
  if (!out.write(p, size_t(end - p))) return 0;
  out.commit();
  takeSb(result);
  return count;
}

uint32_t StringBuffer::replaceAllOccurrences(const char* find, const char* repl) {
  size_t n = safeStrlen(find);
  const char* end = m_data + m_length;
  if (n > 0 && n < kLongNeedle) {
    return replaceEach(n, repl ? repl : "",
                       [end, finder = Finder<false>({find, n})](const char* p) { return finder(p, end); });
  }
  return replaceEach(n, repl ? repl : "",
                     [=](const char* p) { return static_cast<const char*>(findBytesIn(p, size_t(end - p), find, n)); });
}

uint32_t StringBuffer::replaceAllNoCase(const char* find, const char* repl) {
  size_t n = safeStrlen(find);
  const char* end = m_data + m_length;
  return replaceEach(n, repl ? repl : "", [=](const char* p) { return findNoCaseIn(p, size_t(end - p), find, n); });
}

bool StringBuffer::replaceFirstOccurrence(const char* find, const char* repl) {
  const char* at = find && *find ? findSubstring(find) : nullptr;
  if (!at) return false;
  return !repl || splice(uint32_t(at - m_data), uint32_t(strlen(find)), repl);
}

// The last match of a scan from the left that goes on behind each match.
const char* StringBuffer::findLastMatch(const char* find) const {
  size_t n = safeStrlen(find);
  const char *last = nullptr, *end = m_data + m_length, *p = m_data;
  while (n && (p = static_cast<const char*>(findBytesIn(p, size_t(end - p), find, n)))) {
    last = p;
    p += n;
  }
  return last;
}

bool StringBuffer::replaceAfterLastSubstr(const char* find, const char* text) {
  const char* at = findLastMatch(find);
  if (!at) return false;
  uint32_t start = uint32_t(at - m_data + strlen(find));
  return splice(start, m_length - start, text ? text : "");
}

bool StringBuffer::replaceBetween(const char* start, const char* end, const char* repl, bool dropMarkers) {
  if (!start || !end || !repl) return false;
  size_t first = findText(view(), start);
  if (first == std::string_view::npos) return false;
  size_t inner = first + strlen(start), last = findText(view(), end, inner);
  if (last == std::string_view::npos) return false;
  if (dropMarkers) {
    last += strlen(end);
  } else {
    first = inner;
  }
  return splice(uint32_t(first), uint32_t(last - first), repl);
}

uint32_t StringBuffer::replaceInSections(const char* start, const char* end, const char* find, const char* repl) {
  if (!start || !end || !*start || !*end) return 0;
  std::string_view text = view();
  StringBuffer result, section;
  result.setSecureFlag(m_secure);
  section.setSecureFlag(m_secure);
  uint32_t count = 0;
  size_t done = 0;
  for (;;) {
    size_t inner = findText(text, start, done);
    if (inner == std::string_view::npos) break;
    inner += strlen(start);
    size_t last = findText(text, end, inner);
    if (last == std::string_view::npos) break;
    section.clearKeepCapacity();
    if (!section.append(text.substr(inner, last - inner))) return 0;
    section.replaceAllOccurrences(find, repl);
    size_t next = last + strlen(end);
    if (!result.append(text.substr(done, inner - done)) || !result.append(section.view()) ||
        !result.append(text.substr(last, next - last))) {
      return 0;
    }
    done = next;
    ++count;
  }
  if (!count || !result.append(text.substr(done))) return 0;
  takeSb(result);
  return count;
}

// ---- Case, white space and line ends ----

void StringBuffer::toLowerCase() { toLowerLatin1(m_data); }

void StringBuffer::toUpperCase() { changeLatin1Case(m_data, strlen(m_data), 'a', 0xE0); }

uint32_t StringBuffer::trimWhitespace() {
  uint32_t removed = trimTrailingWhitespace(), start = 0;
  while (start < m_length && isTextSpace(m_data[start])) ++start;
  if (start) splice(0, start, {});
  return removed + start;
}

uint32_t StringBuffer::trimTrailingWhitespace() {
  uint32_t n = m_length;
  while (n && isTextSpace(m_data[n - 1])) --n;
  uint32_t removed = m_length - n;
  setLength(n);
  return removed;
}

uint32_t StringBuffer::trimTrailingCRLFs() {
  uint32_t n = m_length;
  while (n && (m_data[n - 1] == '\r' || m_data[n - 1] == '\n')) --n;
  uint32_t removed = m_length - n;
  setLength(n);
  return removed;
}

uint32_t StringBuffer::collapseWhitespace() {
  bool space = false;
  for (uint32_t i = 0; i < m_length; ++i) {
    if (isTextSpace(m_data[i])) m_data[i] = ' ';
  }
  return keepIf([&](char c) {
    bool drop = space && c == ' ';
    space = c == ' ';
    return !drop;
  });
}

uint32_t StringBuffer::toCRLF() {
  uint32_t count = 0;
  for (uint32_t i = 0; i < m_length; ++i) {
    if (m_data[i] == '\r' && m_data[i + 1] == '\n') {
      ++i;
    } else {
      count += m_data[i] == '\r' || m_data[i] == '\n';
    }
  }
  if (!count || !ensureCapacity(count)) return 0;
  // From the end, so that nothing is overwritten before it has moved.
  char* to = m_data + m_length + count;
  *to = 0;
  for (const char* from = m_data + m_length; from != to;) {
    char c = *--from;
    if (c == '\n' || c == '\r') {
      if (c == '\n' && from > m_data && from[-1] == '\r') --from;
      *--to = '\n';
      *--to = '\r';
    } else {
      *--to = c;
    }
  }
  m_length += count;
  return count;
}

uint32_t StringBuffer::toLF() {
  uint32_t kept = 0, before = m_length;
  for (uint32_t i = 0; i < m_length; ++i) {
    if (m_data[i] != '\r' || m_data[i + 1] != '\n') m_data[kept++] = m_data[i];
  }
  setLength(kept);
  return before - kept;
}

}  // namespace tolvane
