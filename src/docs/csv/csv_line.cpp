/*
 * Finds where lines and cells end, and turns cells into values and back. One scan serves both
 * splitLines, which looks for CR and LF, and findCells, which looks for the delimiter. It reads 64
 * bytes at a time into bit masks and works out quotes and escapes on those; a quote it can't place
 * that way sends the rest of the text to scanPlainly, which goes byte by byte. The number of marks
 * in a cell tells withoutMarks whether stripping the outer quotes is enough. The method quote
 * writes what withoutMarks reads back.
 */
#include "docs/csv/csv_line.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "core/bytes/mask_positions.h"
#include "core/string/string_buffer.h"
#include "docs/csv/csv_rows.h"

namespace tolvane {

namespace {

constexpr size_t kBlock = 64;

// A bit for each byte of a block.
struct Marks {
  uint64_t separators, quotes, backslashes;
};
using ReadMarks = Marks(const char* block, char one, char other);

Marks readMarksPlain(const char* block, char one, char other) {
  Marks marks{};
  for (size_t at = 0; at < kBlock; at += sizeof(__m128i)) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(block + at));
    const auto is = [&](char c) { return _mm_cmpeq_epi8(bytes, _mm_set1_epi8(c)); };
    const auto bits = [&](__m128i found) { return uint64_t(unsigned(_mm_movemask_epi8(found))) << at; };
    marks.separators |= bits(is(one) | is(other));
    marks.quotes |= bits(is('"'));
    marks.backslashes |= bits(is('\\'));
  }
  return marks;
}

TOLVANE_AVX2_MASKS inline Marks readMarksAvx2(const char* block, char one, char other) {
  const auto* const from = reinterpret_cast<const __m256i*>(block);
  const __m256i low = _mm256_loadu_si256(from), high = _mm256_loadu_si256(from + 1);
// The mask comes as a signed int. Without the cast to uint32_t a match in byte 31 would fill the
// upper 32 bits.
#define IS(c)                                                                              \
  (uint64_t(uint32_t(_mm256_movemask_epi8(_mm256_cmpeq_epi8(low, _mm256_set1_epi8(c))))) | \
   uint64_t(uint32_t(_mm256_movemask_epi8(_mm256_cmpeq_epi8(high, _mm256_set1_epi8(c))))) << 32)
  return {IS(one) | IS(other), IS('"'), IS('\\')};
#undef IS
}

TOLVANE_AVX512_MASKS inline Marks readMarksAvx512(const char* block, char one, char other) {
  const __m512i bytes = _mm512_loadu_si512(block);
#define IS(c) _mm512_cmpeq_epi8_mask(bytes, _mm512_set1_epi8(c))
  return {IS(one) | IS(other), IS('"'), IS('\\')};
#undef IS
}

// The last block of a text ends where that does.
[[gnu::always_inline]] inline Marks readLastMarks(ReadMarks* read, std::string_view text, size_t from, char one,
                                                  char other) {
  // Must be 1 to 63, or the shift below is undefined or pointless. For 100 bytes and `from` 64 it
  // is 36: the block read starts at byte 36, and shifting by 64 - 36 = 28 drops the bytes seen
  // before, so bit 0 is byte 64 again.
  const size_t left = text.size() - from;
  Marks marks;
  if (text.size() >= kBlock) {
    marks = read(text.data() + text.size() - kBlock, one, other);
  } else {
    char copy[kBlock];
    std::memcpy(copy + kBlock - left, text.data() + from, left);
    marks = read(copy, one, other);
  }
  const size_t before = kBlock - left;
  return {marks.separators >> before, marks.quotes >> before, marks.backslashes >> before};
}

// The bytes behind backslashes that are not escaped themselves. `carry` goes on into the next block.
uint64_t escapedBytes(uint64_t backslashes, uint64_t& carry) {
  uint64_t escaped = std::exchange(carry, 0);
  // Takes the lowest backslash and drops it together with the byte behind it. Three backslashes
  // and a comma are 0b0111; the first escapes the second, the third the comma, which gives 0b1010.
  for (uint64_t left = backslashes & ~escaped; left;) {
    const uint64_t first = left & -left;
    escaped |= first << 1;
    carry = first >> 63;
    left &= ~(first | first << 1);
  }
  return escaped;
}

// Each bit becomes the sum of those up to it: set from an opening quote up to the one that closes.
uint64_t betweenQuotes(uint64_t quotes) {
  // Quotes at bits 2 and 5 give bits 2, 3 and 4: the opening quote counts as inside, the closing
  // one doesn't.
  for (int step = 1; step < 64; step *= 2) quotes ^= quotes << step;
  return quotes;
}

// Up to three, which stands for more.
uint32_t countFew(uint64_t bits) {
  // Each step clears the lowest bit that is set. Counts below three are exact, which withoutMarks
  // needs, as it asks for exactly two.
  const uint64_t second = bits & (bits - 1), third = second & (second - 1);
  return uint32_t(bits != 0) + uint32_t(second != 0) + uint32_t(third != 0);
}

// The same without vectors, for texts with quotes inside of cells. `from` is the start of a cell.
[[gnu::noinline]] void scanPlainly(const CsvSyntax& syntax, std::string_view text, size_t from, char one, char other,
                                   auto& goesOn) {
  bool isStart = true, quoted = false;
  uint32_t marks = 0;
  for (size_t at = from; at < text.size(); ++at) {
    const char c = text[at];
    marks += c == '"' || c == '\\';
    if (c == '\\' && syntax.escapeBackslash) {
      isStart = false;
      if (++at < text.size()) marks += text[at] == '"' || text[at] == '\\';
    } else if (quoted) {
      // Two quotes inside quotes stand for one, so both are passed over and the cell stays open.
      const bool isDoubled = c == '"' && text.substr(at + 1, 1) == "\"";
      at += isDoubled;
      marks += isDoubled;
      quoted = c != '"' || isDoubled;
    } else if (c == '"' && isStart && syntax.enableQuotes) {
      quoted = true;
      isStart = false;
    } else if (c == one || c == other) {
      isStart = true;
      if (!goesOn(at, std::exchange(marks, 0))) return;
    } else {
      // While lines are split, the delimiter is not one of the two characters looked for, yet a
      // quote behind it may open a cell. Blanks before the quote don't prevent that.
      isStart = syntax.separates(c) || (isStart && c == ' ');
    }
  }
  goesOn(text.size(), marks);
}

// Tells goesOn(position, marks) of each of the two characters that is neither quoted nor escaped, and at last of the
// end of the text, with the number of quotes and backslashes since the call before. From three on that is a lower
// bound.
[[gnu::always_inline]] inline void scanWith(ReadMarks* read, const CsvSyntax syntax, std::string_view text, size_t from,
                                            char one, char other, auto goesOn) {
  uint64_t quoted = 0, escaped = 0;  // all bits or none, and bit 0
  uint32_t before = 0;
  size_t cell = from;  // behind the last separator
  for (size_t block = from; block < text.size(); block += kBlock) {
    const Marks found = text.size() - block >= kBlock ? read(text.data() + block, one, other)
                                                      : readLastMarks(read, text, block, one, other);
    uint64_t separators = found.separators, quotes = found.quotes, marks = found.quotes | found.backslashes;
    if (syntax.escapeBackslash && (found.backslashes | escaped)) {
      const uint64_t skipped = escapedBytes(found.backslashes, escaped);
      separators &= ~(skipped | found.backslashes);
      quotes &= ~skipped;
    }
    if (syntax.enableQuotes) {
      const uint64_t inside = betweenQuotes(quotes) ^ quoted;
      for (uint64_t opening = quotes & inside; opening; opening &= opening - 1) {
        const size_t at = block + size_t(std::countr_zero(opening));
        // At the start of a cell there is no byte before the quote that belongs to it, so a line
        // end stands in, which lets the quote open.
        const char previous = at > cell ? text[at - 1] : '\n';
        // In `\,"` the comma is text, so the quote stands inside a cell. `\\,"` is caught too,
        // though its comma does separate; scanPlainly then decides, only more slowly.
        const bool isEscaped = syntax.escapeBackslash && at > cell + 1 && text[at - 2] == '\\';
        // The second quote of a pair opens again what the first has closed.
        if (!isEscaped && (syntax.separates(previous) || previous == '"')) continue;
        // No separator of this block has been told yet, and `cell` is where the last one told left
        // off, so nothing is told twice or left out.
        return scanPlainly(syntax, text, cell, one, other, goesOn);
      }
      // Copies bit 63 to all the bits, so that a cell still open here flips the whole next block.
      quoted = uint64_t(int64_t(inside) >> 63);
      separators &= ~(inside | found.quotes);
    }
    for (; separators; separators &= separators - 1) {
      // The lowest separator and all bits below it: 0b1000 gives 0b1111. Marks there belong to the
      // cell that ends here.
      const uint64_t upToHere = separators ^ (separators - 1);
      const uint32_t count = std::exchange(before, 0) + countFew(marks & upToHere);
      marks &= ~upToHere;
      const size_t at = block + size_t(std::countr_zero(separators));
      if (!goesOn(at, count)) return;
      cell = at + 1;
    }
    before += countFew(marks);
  }
  goesOn(text.size(), before);
}

// The whole scan is compiled for each kind of processor, so that its parts can become one.
TOLVANE_AVX2_MASKS void scanAvx2(const auto&... arguments) { scanWith(readMarksAvx2, arguments...); }
TOLVANE_AVX512_MASKS void scanAvx512(const auto&... arguments) { scanWith(readMarksAvx512, arguments...); }

void scan(const auto&... arguments) {
  if (hasAvx512Masks()) return scanAvx512(arguments...);
  hasAvx2Masks() ? scanAvx2(arguments...) : scanWith(readMarksPlain, arguments...);
}

}  // namespace

void CsvSyntax::splitLines(char* text, size_t size, CsvRows& rows) const {
  if (size == 0) return;
  size_t begin = 0;
  const std::string_view all(text, size);
  scan(
      *this, all, size_t{0}, '\n', '\r', [&](size_t end, uint32_t) __attribute__((always_inline)) {
        // In `a\r\nb` the CR at 1 sets `begin` to 3, so the LF at 2 lies before it and is passed
        // over. A line end at the very end of the text still leads to an empty last row.
        if (end < begin) return true;  // of CR LF, the second
        rows.append({text + begin, end - begin});
        begin = end + (all.substr(end).starts_with("\r\n") ? 2 : 1);
        return true;
      });
}

void CsvSyntax::findCells(std::string_view line, size_t count, std::vector<CsvCell>& cells) const {
  // Goes on behind the delimiter of the last known cell, where no quote is open. For `a,` that is
  // the size of the line, which still gives an empty cell; once that is known, `begin` lies beyond
  // the size and nothing is left.
  uint32_t begin = cells.empty() ? 0 : cells.back().end + 1;
  if (line.empty() || begin > line.size()) return;
  scan(
      *this, line, size_t{begin}, delimiter, delimiter, [&](size_t end, uint32_t marks) __attribute__((always_inline)) {
        cells.emplace_back() = {std::exchange(begin, uint32_t(end + 1)), uint32_t(end), marks};
        return cells.size() < count;
      });
}

std::string_view CsvSyntax::withoutMarks(std::string_view text, uint32_t marks, std::string& scratch) const {
  // With exactly two marks, and those at the ends, there is nothing inside to undo, so the value
  // needs no copy.
  if (marks == 2 && enableQuotes && text.size() >= 2 && text.front() == '"' && text.back() == '"')
    return text.substr(1, text.size() - 2);

  if (scratch.size() < text.size()) scratch.resize(text.size());
  char* to = scratch.data();
  bool quoted = false, mayQuote = enableQuotes && text.find_first_not_of(' ') == text.find('"');
  for (const char* p = text.begin(); p != text.end(); ++p) {
    if (*p == '\\' && escapeBackslash) {
      if (++p == text.end()) break;
    } else if (*p == '"' && mayQuote) {
      // Reached by an opening quote or a single closing one. After the closing one further quotes
      // are plain text: `"a""b"c"` becomes `a"bc"`.
      if (!quoted || p + 1 == text.end() || p[1] != '"') {
        mayQuote = !quoted;  // what follows the second one is text
        quoted = !quoted;
        continue;
      }
      ++p;  // inside quotes, two stand for one
    }
    *to++ = *p;
  }
  return {scratch.data(), to};
}

bool CsvSyntax::canHold(std::string_view value) const {
  // With neither quotes nor backslashes a separator in the value would split the cell, so the
  // value is refused.
  return enableQuotes || escapeBackslash || std::ranges::none_of(value, [this](char c) { return separates(c); });
}

void CsvSyntax::quote(std::string_view value, StringBuffer& out, char other) const {
  const auto needsQuotes = [&](char c) { return separates(c) || c == '"' || c == other; };
  const bool quoted = enableQuotes && std::ranges::any_of(value, needsQuotes);
  // The worst case: each character gets at most one more before it, and two quotes go around the
  // whole.
  char* const start = out.getAppendPtr(2 * value.size() + 2);
  if (!start) throw std::bad_alloc();
  char* to = start;
  if (quoted) *to++ = '"';
  for (const char c : value) {
    // A backslash is doubled even inside quotes, as the scan takes it for an escape there too.
    // Without quotes `a,b` becomes `a\,b`.
    if (escapeBackslash && (c == '\\' || (!quoted && separates(c)))) *to++ = '\\';
    if (quoted && c == '"') *to++ = '"';
    *to++ = c;
  }
  if (quoted) *to++ = '"';
  out.addToSize(uint32_t(to - start));
}

void CsvLine::replace(size_t from, size_t to, std::string_view text) {
  constexpr size_t kLeastCapacity = 24, kMaxSize = INT32_MAX;
  const std::string_view tail = view().substr(to);
  const size_t size = from + text.size() + tail.size();
  // The present size counts as room even where the capacity is smaller, so a text that doesn't
  // grow is rewritten in place and stays within its own bytes.
  if (size > std::max(m_size, m_capacity)) {
    if (size > kMaxSize) throw std::bad_alloc();
    CsvLine larger;
    const size_t capacity = std::max({size, m_size + m_size / size_t{2}, kLeastCapacity});
    larger.m_text = new char[capacity];
    larger.m_capacity = uint32_t(capacity);
    std::ranges::copy(tail, std::ranges::copy(text, std::copy_n(m_text, from, larger.m_text)).out);
    // Until here the line is untouched, so it stays whole if `new` throws. The size that comes
    // with the swap is set right below.
    swap(larger);
  } else {
    // The tail moves first, or a longer text would overwrite its beginning. `text` itself must not
    // lie in this line.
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
