#include "mail/smtp/body_filter.h"

#include <string.h>

#include <algorithm>

#include "mail/mime/line_ends.h"

namespace tolvane {

size_t BodyFilter::read(char* out, size_t size) {
  char* const begin = out;
  const char* const end = out + size;
  while (!isAtEnd() && end - out >= 4) {  // a dot, a byte, a line end
    if (m_lineBegins && m_rest.front() == '.') *out++ = '.';
    const size_t most = std::min(m_rest.size(), size_t(end - out) - 2);
    const auto* lineEnd = static_cast<const char*>(memchr(m_rest.data(), '\n', most));
    size_t n = lineEnd ? size_t(lineEnd - m_rest.data()) : most;
    if (const void* const cr = memchr(m_rest.data(), '\r', n)) {
      lineEnd = static_cast<const char*>(cr);
      n = size_t(lineEnd - m_rest.data());
    }
    memcpy(out, m_rest.data(), n);
    out += n;
    m_rest.remove_prefix(n);
    m_lineBegins = lineEnd || m_rest.empty();
    if (!m_lineBegins) continue;
    *out++ = '\r';
    *out++ = '\n';
    if (lineEnd) m_rest.remove_prefix(lineEndLength(m_rest));
  }
  return size_t(out - begin);
}

}  // namespace tolvane
