#include "core/string/string_buffer_ts.h"

#include "core/log/session_log.h"

namespace tolvane {

_tsStringBuffer::~_tsStringBuffer() {
  // Waits for a thread that is still at it.
  CritSecExitor lock(this);
}

void _tsStringBuffer::appendSb(const StringBuffer& other) {
  CritSecExitor lock(this);
  appendToSessionLog(other.view(), m_text);
}

bool _tsStringBuffer::appendToSb(StringBuffer& target) {
  CritSecExitor lock(this);
  return target.appendSb(m_text);
}

void _tsStringBuffer::clear() {
  CritSecExitor lock(this);
  m_text.clear();
}

}  // namespace tolvane
