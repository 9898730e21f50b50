// Searching, parsing at a cursor and changing the bytes in place.
#include <string.h>

#include "core/bytes/data_buffer.h"
#include "core/string/cstring.h"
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

// ---- Parsing at a cursor ----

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

bool DataBuffer::parseBytes(uint32_t& i, uint32_t n, DataBuffer& out) const {
  if (i > m_size || n > m_size - i || !out.append(m_data + i, n)) return false;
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

void DataBuffer::keepEvenBytes() {
  uint32_t kept = 0;
  for (uint32_t i = 0; i < m_size; i += 2) m_data[kept++] = m_data[i];
  shorten(m_size - kept);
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
