#include "core/string/string_buffer_ts.h"

namespace tolvane {

_tsStringBuffer::~_tsStringBuffer() {
  // Waits for a thread that is still at it.
  CritSecExitor lock(this);
}

bool _tsStringBuffer::append(const char* text) {
  CritSecExitor lock(this);
  return m_text.append(text);
}

bool _tsStringBuffer::appendN(const void* bytes, size_t n) {
  CritSecExitor lock(this);
  return m_text.appendN(bytes, n);
}

bool _tsStringBuffer::appendInt(int32_t value) {
  CritSecExitor lock(this);
  return m_text.appendInt(value);
}

bool _tsStringBuffer::appendUint32(uint32_t value) {
  CritSecExitor lock(this);
  return m_text.appendUint32(value);
}

bool _tsStringBuffer::appendSb(const StringBuffer& other) {
  CritSecExitor lock(this);
  return m_text.appendSb(other);
}

bool _tsStringBuffer::appendToSb(StringBuffer& target) {
  CritSecExitor lock(this);
  return target.appendSb(m_text);
}

void _tsStringBuffer::clear() {
  CritSecExitor lock(this);
  m_text.clear();
}

uint32_t _tsStringBuffer::getSize() {
  CritSecExitor lock(this);
  return m_text.getSize();
}

bool _tsStringBuffer::setString(const char* text) {
  CritSecExitor lock(this);
  return m_text.setString(text);
}

bool _tsStringBuffer::setStringSb(const StringBuffer& other) {
  CritSecExitor lock(this);
  return m_text.setStringSb(other);
}

void _tsStringBuffer::shorten(uint32_t n) {
  CritSecExitor lock(this);
  m_text.shorten(n);
}

uint32_t _tsStringBuffer::trimWhitespace() {
  CritSecExitor lock(this);
  return m_text.trimWhitespace();
}

bool _tsStringBuffer::endsWith(const char* text) {
  CritSecExitor lock(this);
  return m_text.endsWith(text);
}

bool _tsStringBuffer::equals(const char* text) {
  CritSecExitor lock(this);
  return m_text.equals(text);
}

}  // namespace tolvane
