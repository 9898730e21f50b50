// Searching, parsing at a cursor and changing the bytes in place.
#include <string.h>

#include "core/string/cstring.h"
#include "core/bytes/data_buffer.h"
#include "core/string/finder.h"
#include "core/string/string_buffer.h"

namespace tolvane {

// ---- Reading and searching ----

bool DataBuffer::equalsBytes(const void* p, size_t n) const {
  return n == m_size && (n == 0 || (p && memcmp(m_data, p, n) == 0));
}

bool DataBuffer::beginsWith(const void* p, size_t n) const {
  return n <= m_size && (n == 0 || (p && memcmp(m_data, p, n) == 0));
}

bool DataBuffer::endsWithStr(const char* text) const { return text && view().ends_with(text); }

bool DataBuffer::containsChar(uint8_t b) const { return m_size && memchr(m_data, b, m_size); }

bool DataBuffer::containsSubstring(const char* text, uint32_t maxBytes) const {
  return findSubstringFrom(text, 0, maxBytes, nullptr);
}

bool DataBuffer::findSubstringFrom(const char* text, uint32_t start, uint32_t maxBytes, uint32_t* index) const {
  if (index) *index = start;
  uint32_t end = maxBytes && maxBytes < m_size ? maxBytes : m_size;
  if (!text || start > end) return false;
  size_t at = findText(view().substr(0, end), text, start);
  if (at == std::string_view::npos) return false;
  if (index) *index = uint32_t(at);
  return true;
}

uint32_t DataBuffer::findBytesIdx(const void* p, size_t n, bool* found) const {
  const uint8_t* at = findBytes(p, n);
  if (found) *found = at != nullptr;
  return at ? uint32_t(at - m_data) : 0;
}

const uint8_t* DataBuffer::findBytesIn(const void* hay, size_t hayLen, const void* needle, size_t n) {
  return static_cast<const uint8_t*>(tolvane::findBytesIn(hay, hayLen, needle, n));
}

bool DataBuffer::is7bit(uint32_t n) const {
  if (n == 0 || n > m_size) n = m_size;
  return tolvane::is7bit(m_data, n);
}

bool DataBuffer::containsBareCrOrLf() const {
  for (uint32_t i = 0; i < m_size; ++i) {
    if (m_data[i] == '\n') return true;
    if (m_data[i] == '\r' && byteAt(++i) != '\n') return true;
  }
  return false;
}

bool DataBuffer::isLatin1Utf16Le() const {
  for (uint32_t i = 1; i < m_size; i += 2) {
    if (m_data[i]) return false;
  }
  return m_size != 0;
}

uint32_t DataBuffer::countAvailable(uint32_t offset, uint32_t n) const {
  if (offset >= m_size) return 0;
  return n == 0 || n > m_size - offset ? m_size - offset : n;
}

// ---- Parsing at a cursor ----

bool DataBuffer::parseByte(uint32_t& i, uint8_t& out) const {
  if (i >= m_size) return false;
  out = m_data[i++];
  return true;
}

bool DataBuffer::parseExpectedByte(uint32_t& i, uint8_t b) const {
  if (i >= m_size || m_data[i] != b) return false;
  ++i;
  return true;
}

template <class Value>
static bool parseValue(const DataBuffer& db, uint32_t& i, bool littleEndian, Value& out) {
  uint8_t bytes[sizeof out];
  out = 0;
  if (!db.getLeBytesAt(littleEndian, i, sizeof out, bytes)) return false;
  memcpy(&out, bytes, sizeof out);
  i += sizeof out;
  return true;
}

bool DataBuffer::parseUint16(uint32_t& i, bool littleEndian, uint16_t& out) const {
  return parseValue(*this, i, littleEndian, out);
}

bool DataBuffer::parseUint32(uint32_t& i, bool littleEndian, uint32_t& out) const {
  return parseValue(*this, i, littleEndian, out);
}

bool DataBuffer::parseUint64(uint32_t& i, bool littleEndian, uint64_t& out) const {
  return parseValue(*this, i, littleEndian, out);
}

bool DataBuffer::parseBytes(uint32_t& i, uint32_t n, DataBuffer& out) const {
  if (i > m_size || n > m_size - i || !out.append(m_data + i, n)) return false;
  i += n;
  return true;
}

bool DataBuffer::parseString(uint32_t& i, uint32_t n, StringBuffer& out) const {
  if (i > m_size || n > m_size - i || !out.appendN(m_data + i, n)) return false;
  i += n;
  return true;
}

bool DataBuffer::getLeBytesAt(bool hostIsLittleEndian, uint32_t offset, uint32_t n, void* out) const {
  if (n > 40 || offset >= m_size || n > m_size - offset) return false;
  memcpy(out, m_data + offset, n);
  if (!hostIsLittleEndian) tolvane::reverseBytes(static_cast<uint8_t*>(out), n);
  return true;
}

// ---- Changes in place ----

void DataBuffer::byteSwap16() {
  for (uint32_t i = 1; i < m_size; i += 2) {
    uint8_t b = m_data[i];
    m_data[i] = m_data[i - 1];
    m_data[i - 1] = b;
  }
}

void DataBuffer::byteSwap32() {
  for (uint32_t i = 0; i < m_size; i += 4) tolvane::reverseBytes(m_data + i, m_size - i < 4 ? m_size - i : 4);
}

void DataBuffer::reverseBytes() { tolvane::reverseBytes(m_data, m_size); }

void DataBuffer::replaceChar(uint8_t from, uint8_t to) {
  for (uint32_t i = 0; i < m_size; ++i) {
    if (m_data[i] == from) m_data[i] = to;
  }
}

uint32_t DataBuffer::replaceAllOccurances(const void* find, uint32_t n, const void* repl, uint32_t m) {
  if (!find || n == 0) return 0;
  if (!repl) m = 0;
  const uint8_t *p = m_data, *end = m_data + m_size, *at = findBytesIn(p, m_size, find, n);
  if (!at) return 0;
  DataBuffer result;
  result.setSecureFlag(m_secure);
  if (!result.ensureBuffer(m_size)) return 0;
  uint32_t count = 0;
  for (; at; at = findBytesIn(p, size_t(end - p), find, n)) {
    if (!result.append(p, size_t(at - p)) || !result.append(repl, m)) return 0;
    p = at + n;
    ++count;
  }
  if (!result.append(p, size_t(end - p))) return 0;
  uint32_t size = result.m_size, capacity = 0;
  uint8_t* block = result.releaseData(&capacity);
  replaceData(block, size, capacity);
  return count;
}

void DataBuffer::removeUtf16Char(uint16_t c) {
  if (!c) return;
  uint32_t kept = 0;
  for (uint32_t i = 0; i < m_size; i += 2) {
    bool whole = i + 1 < m_size;
    if (whole && m_data[i] == uint8_t(c) && m_data[i + 1] == c >> 8) continue;
    m_data[kept++] = m_data[i];
    if (whole) m_data[kept++] = m_data[i + 1];
  }
  shorten(m_size - kept);
}

bool DataBuffer::chopAtFirstUtf16Char(uint16_t c) {
  for (uint32_t i = 0; i + 1 < m_size; i += 2) {
    if (m_data[i] != uint8_t(c) || m_data[i + 1] != c >> 8) continue;
    m_data[i] = m_data[i + 1] = 0;
    shorten(m_size - i - 2);
    return true;
  }
  return false;
}

bool DataBuffer::chopAtLastUtf16Char(uint16_t c) {
  for (uint32_t i = m_size & ~1u; i >= 2; i -= 2) {
    if (m_data[i - 2] != uint8_t(c) || m_data[i - 1] != c >> 8) continue;
    m_data[i - 2] = m_data[i - 1] = 0;
    shorten(m_size - i);
    return true;
  }
  return false;
}

void DataBuffer::keepEvenBytes() {
  uint32_t kept = 0;
  for (uint32_t i = 0; i < m_size; i += 2) m_data[kept++] = m_data[i];
  shorten(m_size - kept);
}

void DataBuffer::keep7bitNonNul() {
  uint32_t kept = 0;
  for (uint32_t i = 0; i < m_size; ++i) {
    if (m_data[i] && m_data[i] < 0x80) m_data[kept++] = m_data[i];
  }
  shorten(m_size - kept);
}

void DataBuffer::removeAnsiEscapes() {
  // Asks a terminal for its size: keep the cursor, go to the far corner, report the place, come back.
  static constexpr std::string_view kSizeQuery("\0337\033[r\033[999;999H\033[6n\0338");
  uint32_t kept = 0, i = 0;
  while (i < m_size) {
    if (m_data[i] == 0x1B) {
      std::string_view rest = view().substr(i);
      if (rest.starts_with(kSizeQuery)) {
        i += uint32_t(kSizeQuery.size());
        continue;
      }
      size_t m = rest.starts_with("\033[") ? rest.substr(0, 16).find('m') : std::string_view::npos;
      if (m != std::string_view::npos) {
        i += uint32_t(m) + 1;
        continue;
      }
    }
    m_data[kept++] = m_data[i++];
  }
  shorten(m_size - kept);
}

// The second UTF-8 byte (behind C3) of a letter with a mark, or 0. Ÿ alone lies elsewhere and gives B8 (behind C5).
static uint8_t composedLatin(uint8_t letter, uint8_t mark) {
  static constexpr struct {
    uint8_t mark;
    const char* letters;
    const char* composed;
  } kMarks[] = {
      {0x80, "aeiouAEIOU", "\xA0\xA8\xAC\xB2\xB9\x80\x88\x8C\x92\x99"},
      {0x81, "aeiouyAEIOUY", "\xA1\xA9\xAD\xB3\xBA\xBD\x81\x89\x8D\x93\x9A\x9D"},
      {0x82, "aeiouAEIOU", "\xA2\xAA\xAE\xB4\xBB\x82\x8A\x8E\x94\x9B"},
      {0x83, "anoANO", "\xA3\xB1\xB5\x83\x91\x95"},
      {0x88, "aeiouyAEIOUY", "\xA4\xAB\xAF\xB6\xBC\xBF\x84\x8B\x8F\x96\x9C\xB8"},
      {0x8A, "aA", "\xA5\x85"},
      {0xA6, "cC", "\xA7\x87"},
  };
  for (auto& row : kMarks) {
    const char* at = row.mark == mark && letter ? strchr(row.letters, letter) : nullptr;
    if (at) return uint8_t(row.composed[at - row.letters]);
  }
  return 0;
}

void DataBuffer::composeLatinDiacritics() {
  uint32_t kept = 0, i = 0;
  while (i < m_size) {
    uint8_t letter = m_data[i];
    uint8_t composed = i + 2 < m_size && m_data[i + 1] == 0xCC ? composedLatin(letter, m_data[i + 2]) : 0;
    if (composed) {
      m_data[kept++] = letter == 'Y' && composed == 0xB8 ? 0xC5 : 0xC3;
      m_data[kept++] = composed;
      i += 3;
    } else {
      m_data[kept++] = m_data[i++];
    }
  }
  shorten(m_size - kept);
}

bool DataBuffer::setXor(const DataBuffer& a, const DataBuffer& b) {
  if (a.m_size != b.m_size) return false;
  DataBuffer result;
  result.setSecureFlag(m_secure);
  if (!result.copyFrom(a)) return false;
  for (uint32_t i = 0; i < a.m_size; ++i) result.m_data[i] ^= b.m_data[i];
  return takeData(result);
}

// ---- Numbers as text ----

bool DataBuffer::appendDecList(const char* text) {
  for (const char* p = text; p && *p;) {
    while (*p == ' ' || *p == '\t') ++p;
    if (*p == '+') ++p;
    if (!isAsciiDigit(*p)) return *p == 0;
    uint32_t value = 0;
    for (; isAsciiDigit(*p) && value < 256; ++p) value = value * 10 + uint32_t(*p - '0');
    if (value > 255 || !appendChar(uint8_t(value))) return false;
    while (isTextSpace(*p) || *p == ',') ++p;
  }
  return true;
}

void DataBuffer::hexEncodeToSb(const uint8_t* p, size_t n, bool colons, StringBuffer& out) {
  const size_t size = colons ? 3 * n - 1 : 2 * n;
  char* to = p && n ? out.getAppendPtr(size) : nullptr;
  if (!to) return;
  for (size_t i = 0; i < n; ++i) {
    if (colons && i) *to++ = ':';
    *to++ = kHexUpper[p[i] >> 4];
    *to++ = kHexUpper[p[i] & 15];
  }
  out.addToSize(uint32_t(size));
}

}  // namespace tolvane
