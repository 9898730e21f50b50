/*
 * Cuts the first PEM block out of a text and decodes it. loadPemSb() keeps the label and the
 * trimmed text between the boundaries, and getPemBody() later skips header lines in that text and
 * decodes the Base64, so loading comes first.
 */
#include "text/pem_coder.h"

#include <algorithm>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "text/content_coding.h"

namespace tolvane {

static constexpr size_t kNone = std::string_view::npos;

// SSH writes its boundaries with four hyphens.
static size_t findEither(std::string_view text, std::string_view usual, std::string_view ssh, size_t from = 0) {
  // The usual form wins wherever it stands, even behind one of SSH.
  const size_t found = text.find(usual, from);
  return found != kNone ? found : text.find(ssh, from);
}

bool PemCoder::loadPemSb(std::string_view text, LogBase& log) {
  const LogContextExitor context(log, "loadPemSb");
  const size_t begin = findEither(text, "-----BEGIN", "---- BEGIN");
  if (begin == kNone) return refuse("Invalid encapsulation boundary (1)", log);
  const size_t end = findEither(text, "-----END", "---- END");
  if (end == kNone) return refuse("Invalid encapsulation boundary (3)", log);

  // Both forms are equally long, as the fourth hyphen is followed by a space, so one length serves
  // for both.
  const size_t label = begin + std::string_view("-----BEGIN ").size();
  const size_t labelEnd = findEither(text, "-----", "----", label);
  if (labelEnd == kNone) return refuse("Invalid encapsulation boundary (2)", log);
  m_label.setString(text.substr(label, labelEnd - label));
  m_label.trimWhitespace();

  const size_t lineEnd = text.find_first_of("\r\n", labelEnd);
  if (lineEnd == kNone) return refuse("Invalid encapsulation boundary (4)", log);
  // Also catches an END in front of the BEGIN; the length below would wrap around.
  if (lineEnd > end) return refuse("Invalid PEM format. (5)", log);
  m_content.setString(text.substr(lineEnd, end - lineEnd));
  m_content.trimWhitespace();
  return true;
}

bool PemCoder::getPemBody(DataBuffer& out) const {
  out.clear();
  std::string_view body = m_content.view();
  if (m_content.containsChar(':')) {  // header lines, up to an empty one
    // kNone is the largest value, so the minimum is the first empty line of any line-end style, or
    // kNone if there is none.
    const size_t empty = std::min({body.find("\n\n"), body.find("\n\r\n"), body.find("\r\r")});
    if (empty == kNone) return false;
    body.remove_prefix(empty);
  }
  return ContentCoding::decodeBase64(body.data(), body.size(), out) && !out.isEmpty();
}

}  // namespace tolvane
