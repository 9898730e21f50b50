// The parts of ContentCoding that write into a sink. Long data goes through in pieces, so that it needs no second copy
// in memory, and the sink can report progress.
#include <algorithm>
#include <string_view>

#include "core/string/string_buffer.h"
#include "io/output.h"
#include "text/content_coding.h"

namespace tolvane {

static constexpr size_t kPiece = 100000;

bool ContentCoding::encodeBase64ToOutput(const void* data, size_t n, _qxOutput& out, _qxIoParams& io,
                                         LogBase& log) const {
  if (!data) return true;
  const char* p = static_cast<const char*>(data);
  const size_t perLine = (size_t{m_lineLength} + 3) / 4 * 3;
  const size_t wholeLines = std::max<size_t>(kPiece / perLine, 1) * perLine;
  while (n > 0) {
    const size_t size = std::min(n, wholeLines);
    StringBuffer text;
    if (!encodeBase64(p, size, text)) return false;
    if (n > size) text.shorten(2);  // only the end of the data has a line end of its own
    if (!out.writeSb(text, io, log)) return false;
    p += size;
    n -= size;
  }
  return true;
}

bool ContentCoding::encodeQuotedPrintableToOutput(const void* data, size_t n, _qxOutput& out, _qxIoParams& io,
                                                  LogBase& log) const {
  if (!data) return true;
  for (std::string_view rest(static_cast<const char*>(data), n); !rest.empty();) {
    // Nothing is carried over a line end
    const size_t lineEnd = rest.size() > kPiece ? rest.find("\r\n", kPiece) : std::string_view::npos;
    const std::string_view piece = lineEnd == std::string_view::npos ? rest : rest.substr(0, lineEnd + 2);
    StringBuffer text;
    if (!encodeQuotedPrintable(piece.data(), piece.size(), text) || !out.writeSb(text, io, log)) return false;
    rest.remove_prefix(piece.size());
  }
  return true;
}

}  // namespace tolvane
