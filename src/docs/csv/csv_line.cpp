#include "docs/csv/csv_line.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "core/string_buffer.h"

namespace tolvane {

constexpr size_t kBlock = sizeof(__m128i);

// One bit for each of the next 16 bytes that is one of the two characters, a quote or a backslash.
static unsigned markBlock(std::string_view rest, char one, char other) {
  if (rest.size() < kBlock) {
    unsigned marks = 0;
    for (size_t i = 0; i < rest.size(); ++i) {
      marks |= unsigned((rest[i] == one) | (rest[i] == other) | (rest[i] == '"') | (rest[i] == '\\')) << i;
    }
    return marks;
  }
  const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(rest.data()));
  const auto is = [&](char c) { return _mm_cmpeq_epi8(bytes, _mm_set1_epi8(c)); };
  return unsigned(_mm_movemask_epi8(is(one) | is(other) | is('"') | is('\\')));
}

size_t CsvSyntax::find(std::string_view text, size_t from, char one, char other) const {
  bool quoted = false;
  size_t escaped = text.npos;
  for (size_t block = from; block < text.size(); block += kBlock) {
    for (unsigned marks = markBlock(text.substr(block), one, other); marks; marks &= marks - 1) {
      const size_t at = block + std::countr_zero(marks);
      const char c = text[at];
      if (at == escaped) continue;
      if (c == '\\' && escapeBackslash) {
        escaped = at + 1;
      } else if (c == '"' && enableQuotes) {
        quoted = !quoted;
      } else if (!quoted && (c == one || c == other)) {
        return at;
      }
    }
  }
  return text.size();
}

size_t CsvSyntax::count(std::string_view line, char separator) const {
  size_t n = 0;
  for (size_t at = 0; (at = find(line, at, separator, separator)) < line.size(); ++at) ++n;
  return n;
}

void CsvSyntax::unquote(std::string_view cell, StringBuffer& out) const {
  char* const start = out.getAppendPtr(cell.size());
  if (!start) throw std::bad_alloc();
  char* to = start;
  bool quoted = false;
  for (size_t i = 0; i < cell.size(); ++i) {
    if (cell[i] == '\\' && escapeBackslash) {
      if (++i == cell.size()) break;
    } else if (cell[i] == '"' && enableQuotes) {
      if (!quoted || !cell.substr(i + 1).starts_with('"')) {
        quoted = !quoted;
        continue;
      }
      ++i;  // inside quotes, two stand for one
    }
    *to++ = cell[i];
  }
  out.addToSize(uint32_t(to - start));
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
