/*
 * Finds and rewrites line ends in text whose lines may end in several ways. lineEndLength decides
 * what counts as one line end, and LineReader, findBlankLine and appendWithCrlf build on it. Lines
 * come as views into the text passed in, so that text has to outlive them.
 */
#include "mail/mime/line_ends.h"

#include "core/bytes/appender.h"
#include "core/bytes/data_buffer.h"
#include "core/string/finder.h"
#include "core/string/first_of.h"

namespace tolvane {

namespace {
constexpr size_t kMostCrs = 3;  // that one LF takes with it
}

size_t lineEndLength(std::string_view text) {
  if (text.empty() || (text[0] != '\r' && text[0] != '\n')) return 0;
  // "\r\r\n" gives end 2 and length 3. In "\r\rx" no LF follows the CRs, so the first CR is a line
  // end of its own, with length 1.
  const size_t end = text.substr(0, kMostCrs + 1).find_first_not_of('\r');
  return end != text.npos && text[end] == '\n' ? end + 1 : 1;
}

bool LineReader::next() {
  if (m_rest.empty()) return false;
  const char* const start = m_rest.data();
  const size_t length = size_t(firstOf<'\r', '\n'>(start, start + m_rest.size()) - start);
  line = m_rest.substr(0, length);
  m_rest.remove_prefix(length);
  m_rest.remove_prefix(lineEndLength(m_rest));
  return true;
}

size_t findBlankLine(std::string_view text) {
  for (size_t at = 0; (at = text.find('\n', at)) != text.npos; ++at) {
    const size_t next = at + 1, length = lineEndLength(text.substr(next));
    // A lone CR behind the LF isn't enough. In "A: b\r\n\r\nbody" the LF at 5 qualifies, and
    // stepping back over its CR gives 4.
    if (length == 0 || text[next + length - 1] != '\n') continue;
    while (at > 0 && text[at - 1] == '\r') --at;
    return at;
  }
  return text.npos;
}

size_t findBlankCrLine(std::string_view text) {
  for (size_t at = 0; (at = findText(text, "\r\r", at)) != text.npos;) {
    const size_t end = text.find_first_not_of('\r', at);
    if (end == text.npos || text[end] != '\n') return at;
    at = end;
  }
  return text.npos;
}

bool isMailboxLine(std::string_view line) {
  const size_t next = std::min(line.find_first_not_of(' ', 5), line.size());
  return line.starts_with("From ") && !line.substr(next).starts_with(':');
}

std::string withoutLineEnds(std::string_view text) {
  std::string line(text);
  std::erase_if(line, breaksLine);
  return line;
}

bool hasLongLine(std::string_view text) {
  constexpr size_t kLongestLine = 998;  // of which servers promise to leave it alone
  for (size_t start = 0; text.size() - start > kLongestLine;) {
    // An LF at start + 998 still closes a line of 998 bytes; with none in reach the line is
    // longer.
    const size_t end = text.rfind('\n', start + kLongestLine);
    if (end == text.npos || end < start) return true;
    start = end + 1;
  }
  return false;
}

bool staysWhenFlowing(std::string_view text) {
  for (LineReader lines(text); lines.next();) {
    if (lines.line.starts_with(' ') || (lines.line.ends_with(' ') && lines.line != "-- ")) return false;
  }
  return true;
}

bool appendWithCrlf(std::string_view text, DataBuffer& out) {
  Appender to(out);
  // An estimate of one more byte for every 32. Short lines can need more, so the writes below are
  // tested too.
  if (!to.room(text.size() + text.size() / 32 + 2)) return false;
  const char *p = text.data(), *const end = p + text.size();
  while (p < end) {
    const char* const stop = firstOf<'\r', '\n'>(p, end);
    if (!to.write(p, size_t(stop - p))) return false;
    // A last line without an end doesn't get one.
    if (stop == end) break;
    if (!to.write("\r\n", 2)) return false;
    p = stop + lineEndLength({stop, size_t(end - stop)});
  }
  return true;
}

}  // namespace tolvane
