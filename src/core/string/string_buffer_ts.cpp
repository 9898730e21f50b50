#include "core/string/string_buffer_ts.h"

namespace tolvane {

_tsStringBuffer::~_tsStringBuffer() {
  // Waits for a thread that is still at it.
  CritSecExitor lock(this);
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

}  // namespace tolvane
