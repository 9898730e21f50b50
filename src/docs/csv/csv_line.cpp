#include "docs/csv/csv_line.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "core/string/string_buffer.h"

namespace tolvane {

constexpr size_t kBlock = sizeof(__m128i);

// One bit for each of the 16 bytes from there on that is one of the two characters, a quote or a backslash.
[[gnu::always_inline]] static inline unsigned markBlock(std::string_view text, size_t from, char one, char other) {
  if (text.size() < kBlock) {
    unsigned marks = 0;
    for (size_t i = from; i < text.size(); ++i) {
      marks |= unsigned((text[i] == one) | (text[i] == other) | (text[i] == '"') | (text[i] == '\\')) << i;
    }
    return marks >> from;
  }
  const size_t start = std::min(from, text.size() - kBlock);  // the last block overlaps the one before
  const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text.data() + start));
  const auto is = [&](char c) { return _mm_cmpeq_epi8(bytes, _mm_set1_epi8(c)); };
  return unsigned(_mm_movemask_epi8(is(one) | is(other) | is('"') | is('\\'))) >> (from - start);
}

// Tells goesOn(position, marks) of each of the two characters that is neither quoted nor escaped, and at last of the
// end of the text, with the number of quotes and backslashes since the call before.
static void scan(const CsvSyntax syntax, std::string_view text, size_t from, char one, char other, auto goesOn) {
  bool quoted = false;
  size_t escaped = text.npos;
  uint32_t marks = 0;
  for (size_t block = from; block < text.size(); block += kBlock) {
    for (unsigned bits = markBlock(text, block, one, other); bits; bits &= bits - 1) {
      const size_t at = block + std::countr_zero(bits);
      const char c = text[at];
      marks += c == '"' || c == '\\';
      if (at == escaped) continue;
      if (c == '\\' && syntax.escapeBackslash) {
        escaped = at + 1;
      } else if (c == '"' && syntax.enableQuotes) {
        quoted = !quoted;
      } else if (!quoted && (c == one || c == other) && !goesOn(at, std::exchange(marks, 0))) {
        return;
      }
    }
  }
  goesOn(text.size(), marks);
}

size_t CsvSyntax::find(std::string_view text, size_t from, char one, char other) const {
  size_t found = 0;
  scan(*this, text, from, one, other, [&](size_t at, uint32_t) { return found = at, false; });
  return found;
}

size_t CsvSyntax::count(std::string_view line, char separator) const {
  size_t n = 0;
  for (size_t at = 0; (at = find(line, at, separator, separator)) < line.size(); ++at) ++n;
  return n;
}

void CsvSyntax::findCells(std::string_view line, size_t count, std::vector<CsvCell>& cells) const {
  uint32_t begin = cells.empty() ? 0 : cells.back().end + 1;
  if (line.empty() || begin > line.size()) return;
  scan(*this, line, begin, delimiter, delimiter, [&](size_t end, uint32_t marks) {
    cells.emplace_back() = {std::exchange(begin, uint32_t(end + 1)), uint32_t(end), marks};
    return cells.size() < count;
  });
}

std::string_view CsvSyntax::valueOf(std::string_view line, const CsvCell& cell, std::string& scratch) const {
  const std::string_view text(line.data() + cell.begin, line.data() + cell.end);
  if (cell.marks == 0) return text;
  if (cell.marks == 2 && enableQuotes && text.size() >= 2 && text.front() == '"' && text.back() == '"')
    return text.substr(1, text.size() - 2);

  if (scratch.size() < text.size()) scratch.resize(text.size());
  char* to = scratch.data();
  bool quoted = false;
  for (const char* p = text.begin(); p != text.end(); ++p) {
    if (*p == '\\' && escapeBackslash) {
      if (++p == text.end()) break;
    } else if (*p == '"' && enableQuotes) {
      if (!quoted || p + 1 == text.end() || p[1] != '"') {
        quoted = !quoted;
        continue;
      }
      ++p;  // inside quotes, two stand for one
    }
    *to++ = *p;
  }
  return {scratch.data(), to};
}

void CsvSyntax::quote(std::string_view value, StringBuffer& out) const {
  const bool quoted =
      std::ranges::any_of(value, [&](char c) { return c == delimiter || c == '"' || c == '\r' || c == '\n'; });
  char* const start = out.getAppendPtr(2 * value.size() + 2);
  if (!start) throw std::bad_alloc();
  char* to = start;
  // A backslash must not swallow the quote or delimiter that follows it: it gets a second one.
  bool escaping = false;
  if (quoted) *to++ = '"';
  for (const char c : value) {
    if (c == '"' && escaping) *to++ = '\\';
    if (c == '"') *to++ = '"';
    *to++ = c;
    escaping = escapeBackslash && c == '\\' && !escaping;
  }
  if (escaping) *to++ = '\\';
  if (quoted) *to++ = '"';
  out.addToSize(uint32_t(to - start));
}

void CsvLine::replace(size_t from, size_t to, std::string_view text) {
  constexpr size_t kLeastCapacity = 24, kMaxSize = INT32_MAX;
  const std::string_view tail = view().substr(to);
  const size_t size = from + text.size() + tail.size();
  if (size > std::max(m_size, m_capacity)) {
    if (size > kMaxSize) throw std::bad_alloc();
    CsvLine larger;
    const size_t capacity = std::max({size, m_size + m_size / size_t{2}, kLeastCapacity});
    larger.m_text = new char[capacity];
    larger.m_capacity = uint32_t(capacity);
    std::ranges::copy(tail, std::ranges::copy(text, std::copy_n(m_text, from, larger.m_text)).out);
    swap(larger);
  } else {
    if (!tail.empty()) std::memmove(m_text + from + text.size(), tail.data(), tail.size());
    std::ranges::copy(text, m_text + from);
  }
  m_size = uint32_t(size);
}

void CsvLine::swap(CsvLine& other) noexcept {
  std::swap(m_text, other.m_text);
  std::swap(m_size, other.m_size);
  std::swap(m_capacity, other.m_capacity);
}

}  // namespace tolvane
