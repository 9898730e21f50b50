// Cutting a text into parts: lists, lines, tokens, fields, and what stands between markers.
#include <string.h>

#include "core/lists/arrays.h"
#include "core/string/cstring.h"
#include "core/string/fields.h"
#include "core/string/finder.h"
#include "core/string/string_buffer.h"

namespace tolvane {

namespace {

// Walks a text and tells which of its bytes may separate: not those inside double quotes, and not those behind a
// backslash, where these count.
class Walker {
 public:
  // The text ends at its first NUL, so a position never passes one and bytes behind it belong to
  // no part.
  Walker(std::string_view text, bool quoteAware, bool escapeAware)
      : m_text(text.substr(0, text.find('\0'))), m_quotes(quoteAware), m_escapes(escapeAware) {}

  // Moves to the next such byte that the test accepts, or to the end.
  template <class Test>
  bool next(Test isDelimiter) {
    // A stop leaves the position on the delimiter. The caller has to skip it before the next call,
    // or the same one is found again.
    for (; m_pos < m_text.size(); ++m_pos) {
      const char c = m_text[m_pos];
      if (m_escapes && c == '\\') {
        // Together with the loop's own step this passes the backslash and the byte behind it,
        // inside quotes as well.
        ++m_pos;
      } else if (m_quotes && c == '"') {
        // A doubled quote flips the state twice and so changes nothing for what follows. After a
        // quote that is never closed, no byte separates.
        m_quoted = !m_quoted;
      } else if (!m_quoted && isDelimiter(c)) {
        return true;
      }
    }
    // A backslash as the last byte moves the position one past the end, which is put right here so
    // that callers can cut with it.
    m_pos = m_text.size();
    return false;
  }

  size_t pos() const { return m_pos; }
  void skip(size_t n) { m_pos += n; }
  const std::string_view& text() const { return m_text; }

 private:
  std::string_view m_text;
  bool m_quotes, m_escapes, m_quoted = false;
  size_t m_pos = 0;
};

// The array owns the part once appendSb succeeds. Until then it belongs to this function, which
// deletes it on failure.
bool addPart(ExtPtrArraySb& array, std::string_view part) {
  StringBuffer* sb = StringBuffer::newSbFromBytes(part.data(), part.size());
  if (sb && array.appendSb(sb)) return true;
  StringBuffer::deleteSb(sb);
  return false;
}

// Where a field of a record lies. False when the record has fewer; separators is then their number.
struct Field {
  size_t start = 0, end = 0;
  uint32_t separators = 0;
  bool closed = false;  // a separator follows

  // For index 1 of "a,b,c" the first stop is at 1, start becomes 2, and the second stop gives end
  // 3. Index 5 fails with separators at 2, which set() uses to fill up the record.
  bool find(std::string_view text, uint32_t index, const FieldsBetween& fields) {
    const std::string_view delim = fields.delimiter;
    Walker walk(text, fields.quoteAware, fields.escapeAware);
    // With an empty delimiter the first byte is NUL, which the walker never meets, so the whole
    // text is field 0.
    const auto isDelimiter = [&walk, delim, first = delim.empty() ? '\0' : delim[0]](char c) {
      return c == first && (delim.size() == 1 || walk.text().substr(walk.pos()).starts_with(delim));
    };
    for (;;) {
      closed = walk.next(isDelimiter);
      end = walk.pos();
      if (separators == index) return true;
      if (!closed) return false;
      ++separators;
      walk.skip(delim.size());
      start = walk.pos();
    }
  }
};

}  // namespace

// ---- Splitting into an array ----

bool StringBuffer::split(ExtPtrArraySb& array, char delim, bool quoteAware, bool escapeAware) const {
  // An empty text gives no part at all, but "a,,b" gives three and "a," gives two, the last one
  // empty. Quotes and backslashes stay in the parts.
  if (isEmpty()) return true;
  Walker walk(view(), quoteAware, escapeAware);
  for (size_t start = 0;;) {
    const bool found = walk.next([=](char c) { return c == delim; });
    // On failure the parts added so far remain in the array.
    if (!addPart(array, walk.text().substr(start, walk.pos() - start))) return false;
    if (!found) return true;
    walk.skip(1);
    start = walk.pos();
  }
}

bool StringBuffer::splitAndTrim(ExtPtrArraySb& array, char delim, bool quoteAware, bool escapeAware) const {
  const bool ok = split(array, delim, quoteAware, escapeAware);
  // This runs over the whole array, also after a failed split, so entries it held before the call
  // are trimmed too.
  for (int i = 0; i < array.getSize(); ++i) {
    if (array.sbAt(i)) array.sbAt(i)->trimWhitespace();
  }
  return ok;
}

// ---- Fields of a record ----

bool FieldsBetween::get(const StringBuffer& record, uint32_t index, StringBuffer& out) const {
  const std::string_view text = record.view();
  Field field;
  const bool found = index <= 10000000 && !text.empty() && field.find(text, index, *this);
  // Built apart from out, because out may be the record that text still points into.
  StringBuffer value;
  value.setSecureFlag(record.isSecure());
  bool quoted = false;
  for (size_t i = field.start; found && i < field.end; ++i) {
    char c = text[i];
    if (escapeAware && c == '\\') {
      // A backslash that ends the field has nothing to protect and is dropped.
      if (++i == field.end) break;
      c = text[i];
    } else if (quoteAware && c == '"') {
      // Inside quotes two in a row stand for one.
      if (quoted && i + 1 < field.end && text[i + 1] == '"') {
        // Passes the first of the two, and the second is appended below: "a ""b""" in quotes
        // yields a "b".
        ++i;
      } else {
        quoted = !quoted;
        continue;
      }
    }
    value.appendChar(c);
  }
  // Reached for a missing field too, so out is then empty and not left as it was.
  out.clearKeepCapacity();
  out.append(value.view());
  return found;
}

bool FieldsBetween::set(StringBuffer& record, uint32_t index, const StringBuffer& value) const {
  // Missing fields are made by appending delimiters, so this bounds how far one call can grow a
  // record.
  if (index > 1000000) return false;
  const std::string_view text = &value == &record ? std::string_view() : value.view();
  const auto appendDelimiters = [&](uint32_t count) {
    if (delimiter.size() == 1) return record.appendCharN(delimiter[0], count);
    while (count && record.append(delimiter)) --count;
    return count == 0;
  };
  // Index 2 with "x" turns an empty record into ",,x".
  if (record.isEmpty()) {
    const bool needsField = index == 0 && text.empty();  // an empty text would have none
    return appendDelimiters(index + needsField) && record.append(text);
  }
  Field field;
  if (!field.find(record.view(), index, *this)) {
    // For index 4 of "a,b" one separator was counted, so three more are appended before the value:
    // "a,b,,,x".
    return appendDelimiters(index - field.separators) && record.append(text);
  }
  // Only the field's own bytes go, and the delimiters around it stay. The value is inserted as it
  // is, without added quotes or escapes.
  record.removeRange(uint32_t(field.start), uint32_t(field.end - field.start));
  return text.empty() || record.insertSbAt(value, uint32_t(field.start));
}

// ---- Two parts ----

void StringBuffer::splitAtEquals(StringBuffer& nameOut, StringBuffer& valueOut, bool stripQuotes) const {
  const std::string_view text = view();
  const size_t at = text.find('=');
  // The first "=" counts: "a=b=c" gives "a" and "b=c". Without one the whole text is the name.
  // Both are copies, so an output may be this text itself.
  StringBuffer name(text.substr(0, at)), value(at == std::string_view::npos ? "" : text.substr(at + 1));
  name.trimWhitespace();
  value.trimWhitespace();
  // Needs two bytes, or a lone quote would count as both opening and closing. Blanks inside the
  // quotes survive, since trimming came first.
  if (stripQuotes && value.getSize() > 1 && value.charAt(0) == '"' && value.lastChar() == '"') {
    value.shorten(1);
    value.removeRange(0, 1);
  }
  nameOut.setStringSb(name);
  valueOut.setStringSb(value);
}

// Both parts are appended to what the outputs hold. Without the character they stay untouched.
bool StringBuffer::splitAtChar(char ch, StringBuffer& beforeOut, StringBuffer& afterOut) const {
  const std::string_view text = view();
  const size_t at = text.find(ch);
  if (at == std::string_view::npos) return false;
  return beforeOut.append(text.substr(0, at)) && afterOut.append(text.substr(at + 1));
}

// "a/b/c" at "/" appends "c" and, with cut, leaves "a/b". If the marker is absent, empty or null,
// the whole text moves to afterOut and the result is false.
bool StringBuffer::splitAtLastSubstr(const char* text, bool cut, StringBuffer& afterOut) {
  if (&afterOut == this) return false;
  const size_t at = text && *text ? view().rfind(text) : std::string_view::npos;
  const bool found = at != std::string_view::npos;
  // Has to come before the cut, which would take away the bytes being copied.
  afterOut.append(found ? view().substr(at + strlen(text)) : view());
  if (cut && found) truncateTo(uint32_t(at));
  if (cut && !found) clear();
  return found;
}

// ---- Parts of the text ----

bool StringBuffer::getBetween(const char* start, const char* end, StringBuffer& out) const {
  // Takes the first start marker and the first end marker behind it, and appends what lies
  // between. If either is missing, out is unchanged.
  if (!start || !end || !*start || !*end) return false;
  const std::string_view text = view();
  size_t from = findText(text, start);
  if (from == std::string_view::npos) return false;
  from += strlen(start);
  const size_t to = findText(text, end, from);
  return to != std::string_view::npos && out.append(text.substr(from, to - from));
}

}  // namespace tolvane
