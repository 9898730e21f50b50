#include "core/string/string_buffer.h"

#include <emmintrin.h>
#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <new>

#include "core/bytes/data_buffer.h"
#include "core/string/cstring.h"
#include "core/string/number_text.h"
#include "platform/large_pages.h"
#include "platform/system.h"

namespace tolvane {

StringBuffer::~StringBuffer() {
  releaseBlock();
  m_data = m_inline;
  m_capacity = m_length = 0;  // whatever is appended now has to grow, and is refused there
  m_inline[0] = 0;
  m_alive = 0;
}

StringBuffer* StringBuffer::newEmptySb() { return new (std::nothrow) StringBuffer; }

StringBuffer* StringBuffer::newSbFromStr(const char* text) { return newSbFromBytes(text, safeStrlen(text)); }

StringBuffer* StringBuffer::newSbFromBytes(const void* bytes, size_t n) {
  StringBuffer* sb = newEmptySb();
  if (sb && !sb->appendN(bytes, n)) {
    delete sb;
    return nullptr;
  }
  return sb;
}

void StringBuffer::deleteSb(StringBuffer* sb) { deleteObject(sb); }

// Gives the text a block of this capacity, which holds at least the text and its NUL.
bool StringBuffer::reallocate(uint64_t capacity) {
  if (capacity > UINT32_MAX) return false;
  if (onHeap() && !m_secure) {
    void* block = realloc(m_data, capacity);
    if (!block) return false;
    preferLargePagesForBlock(block, capacity);
    m_data = static_cast<char*>(block);
  } else {
    char* block = static_cast<char*>(malloc(capacity));
    if (!block) return false;
    preferLargePagesForBlock(block, capacity);
    memcpy(block, m_data, m_length + 1);
    releaseBlock();
    m_data = block;
  }
  m_capacity = uint32_t(capacity);
  return true;
}

bool StringBuffer::ensureCapacity(size_t more) {
  if (m_alive != kAlive) return false;
  if (more < m_capacity - m_length) return true;
  if (more > UINT32_MAX) return false;
  uint64_t need = uint64_t(m_length) + more + 1;
  bool wasOnHeap = onHeap();
  // The old blocks of a secure text are copied and wiped, so it takes larger steps.
  uint64_t spare = m_secure && m_increment && m_length > m_increment ? m_length : m_increment;
  // Large pages need room, and suffer when they are moved.
  if (m_increment && m_length >= kWorthLargePages && need + m_length <= UINT32_MAX) spare = m_length;
  if (!reallocate(need + spare) && !reallocate(need)) return false;
  if (wasOnHeap && m_increment < m_capacity && m_increment < kMaxIncrement) {
    m_increment = m_capacity / 2 < kMaxIncrement ? m_capacity / 2 : kMaxIncrement;
  }
  return true;
}

bool StringBuffer::appendGrowing(const void* bytes, size_t n) {
  // The bytes may lie in this text, whose block is about to move.
  uintptr_t offset = uintptr_t(bytes) - uintptr_t(m_data);
  bool own = offset <= m_length;
  if (!ensureCapacity(n)) return false;
  return appendN(own ? m_data + offset : bytes, n);
}

void StringBuffer::releaseBlock() {
  if (onHeap()) {
    if (m_secure) explicit_bzero(m_data, m_capacity);
    free(m_data);
  } else if (m_secure) {  // every argument of a script comes by here: a few stores cost less than a call
    const __m128i zero = _mm_setzero_si128();
    for (size_t at = 0; at < sizeof m_inline; at += sizeof zero)
      *reinterpret_cast<volatile __m128i_u*>(m_inline + std::min(at, sizeof m_inline - sizeof zero)) = zero;
  }
}

void StringBuffer::becomeInline() {
  m_data = m_inline;
  m_capacity = kInlineCapacity;
  m_increment = kIncrement;
  setLength(0);
}

void StringBuffer::setSecureFlag(bool secure) {
  m_secure = secure;
  if (secure && onHeap()) explicit_bzero(m_inline, sizeof m_inline);  // what the text began with still lies there
}

void StringBuffer::shrinkToFit() {
  if (!onHeap()) return;
  if (m_length < kInlineCapacity) {
    char* block = m_data;
    uint32_t length = m_length;
    memcpy(m_inline, block, length + 1);
    if (m_secure) explicit_bzero(block, m_capacity);
    free(block);
    m_data = m_inline;
    m_capacity = kInlineCapacity;
  } else if (m_capacity > m_length + 256) {
    reallocate(uint64_t(m_length) + 1);
  }
}

char* StringBuffer::copyToNewBuffer(uint32_t* outLen) const {
  char* block = static_cast<char*>(malloc(size_t(m_length) + 1));
  if (!block) return nullptr;
  memcpy(block, m_data, size_t(m_length) + 1);
  if (outLen) *outLen = m_length;
  return block;
}

char* StringBuffer::detachBufferWithCapacity(uint32_t* outLen, uint32_t* outCapacity) {
  char* block = m_data;
  uint32_t length = m_length, capacity = m_capacity;
  if (!onHeap()) {
    block = copyToNewBuffer();
    if (!block) return nullptr;
    capacity = length + 1;
    if (m_secure) explicit_bzero(m_inline, sizeof m_inline);
  }
  if (outLen) *outLen = length;
  if (outCapacity) *outCapacity = capacity;
  becomeInline();
  return block;
}

void StringBuffer::takeSb(StringBuffer& other) {
  if (this == &other) return;
  releaseBlock();
  if (other.onHeap()) {
    m_data = other.m_data;
    m_capacity = other.m_capacity;
    m_length = other.m_length;
    m_increment = other.m_increment;
  } else {
    becomeInline();
    memcpy(m_inline, other.m_inline, other.m_length + 1);
    m_length = other.m_length;
    if (other.m_secure) explicit_bzero(other.m_inline, sizeof other.m_inline);
  }
  other.becomeInline();
}

bool StringBuffer::takeDataBuffer(DataBuffer& db) {
  clear();
  if (db.isEmpty()) return true;
  if (!db.appendChar(0)) return false;
  uint32_t size = db.getSize(), capacity = 0;
  char* block = reinterpret_cast<char*>(db.releaseData(&capacity));
  if (!block) return false;
  m_data = block;
  m_capacity = capacity;
  m_length = size - 1;
  return true;
}

bool StringBuffer::setString(std::string_view text) {
  uintptr_t offset = uintptr_t(text.data()) - uintptr_t(m_data);
  if (!text.empty() && offset < m_length) {  // a part of this very text
    uint32_t oldLength = m_length;
    memmove(m_data, m_data + offset, text.size());
    setLength(uint32_t(text.size()));
    if (m_secure) explicit_bzero(m_data + m_length, oldLength - m_length);
    return true;
  }
  if (m_secure && text.size() < m_length) explicit_bzero(m_data + text.size(), m_length - text.size());
  m_increment = kIncrement;
  setLength(0);
  return append(text);
}

void StringBuffer::clear() {
  releaseBlock();
  becomeInline();
}

void StringBuffer::clearKeepCapacity() {
  if (m_secure) explicit_bzero(m_data, m_length);
  m_increment = kIncrement;
  setLength(0);
}

void StringBuffer::secureClear() {
  explicit_bzero(m_data, m_capacity);
  explicit_bzero(m_inline, sizeof m_inline);  // what the text began with
  clear();
}

void StringBuffer::shorten(uint32_t n) {
  if (n > m_length) n = m_length;
  memset(m_data + m_length - n, 0, n);
  m_length -= n;
}

bool StringBuffer::appendChar2(char ch1, char ch2) {
  if (!ensureCapacity(2)) return false;
  return appendChar(ch1) && appendChar(ch2);
}

bool StringBuffer::appendChar3(char ch1, char ch2, char ch3) {
  if (!ensureCapacity(3)) return false;
  return appendChar(ch1) && appendChar(ch2) && appendChar(ch3);
}

bool StringBuffer::appendCharN(char ch, uint32_t n) {
  if (n == 0 || n > 0xC00000) return true;
  if (!ensureCapacity(n)) return false;
  memset(m_data + m_length, ch, n);
  setLength(m_length + n);
  return true;
}

bool StringBuffer::appendSb(const StringBuffer& other) {
  if (this == &other || !other.TolvaneObject::isValidObject()) return false;
  return appendN(other.m_data, other.m_length);
}

bool StringBuffer::appendDataBuffer(const DataBuffer& db) { return appendN(db.getData(), db.getSize()); }

bool StringBuffer::appendInt64(int64_t value) {
  if (value >= 0) return appendUint64(uint64_t(value));
  uint32_t length = m_length;
  if (appendChar('-') && appendUint64(0 - uint64_t(value))) return true;
  truncateTo(length);
  return false;
}

bool StringBuffer::appendUint64(uint64_t value) {
  char digits[20];
  char* p = digits + sizeof digits;
  do {
    *--p = char('0' + value % 10);
    value /= 10;
  } while (value);
  return appendN(p, size_t(digits + sizeof digits - p));
}

bool StringBuffer::appendHex(uint32_t value, bool lowercase, int width) {
  const char* digits = lowercase ? kHexLower : kHexUpper;
  char text[8];
  int n = width == 2 || width == 4 || width == 8 ? width : 1;
  if (n == 1) {
    while (n < 8 && value >> (4 * n)) ++n;
  }
  for (int i = n; i-- > 0; value >>= 4) text[i] = digits[value & 15];
  return appendN(text, size_t(n));
}

void StringBuffer::appendErrorText(uint32_t code) {
  const char* text = getErrorText(code);
  append(text ? text : "x");
  trimWhitespace();
}

int32_t StringBuffer::intValue() const { return parseDecimalInt(m_data); }

uint32_t StringBuffer::uintValue() const { return parseUnsigned(m_data); }

int64_t StringBuffer::int64Value() const {
  int64_t value;
  parseInt64Bounded(m_data, m_data + m_length, value);  // the last byte is the NUL
  return value;
}

uint32_t StringBuffer::parseHexUint(const char* text) {
  uint32_t value = 0;
  for (; text && hexDigitValue(*text) >= 0; ++text) value = value << 4 | uint32_t(hexDigitValue(*text));
  return value;
}

}  // namespace tolvane
