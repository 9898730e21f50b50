/*
 * Takes one answer at a time out of what a connection has received, and waits for more when that
 * isn't enough. readAnswer alternates between appendLine, which moves one line from the read-ahead
 * buffer into the text, and appendLiteral, which takes exactly as many bytes as that line has
 * announced, until a line announces nothing. Both consume the same source, so their calls must
 * follow the order of the bytes. The first reason given to fail is kept; a time-out before the
 * first line gives none.
 */
#include "mail/imap/imap_reader.h"

#include <string.h>

#include <algorithm>

#include "core/string/text_view.h"

namespace tolvane {

static constexpr uint32_t kReadSize = 65536, kLiteralReadSize = 262144;

// Free text, in which a brace means nothing.
static bool isStatus(std::string_view line) {
  if (!line.starts_with("* ")) return true;  // "+" and tagged lines
  line.remove_prefix(2);
  line = line.substr(0, line.find_first_of(" \r\n"));
  for (const char* word : {"OK", "NO", "BAD", "BYE", "PREAUTH"}) {
    if (sameNoCase(line, word)) return true;
  }
  return false;
}

// The number in "{n}" at the end of a line.
static std::string_view announcedSize(std::string_view line) {
  if (!line.ends_with("}\r\n")) return {};
  const size_t open = line.rfind('{');
  if (open == line.npos) return {};
  // In "{12}\r\n" open is 0 and the size 6, so 6 - 0 - 4 leaves the two digits. The 4 are both
  // braces, CR and LF.
  const std::string_view digits = line.substr(open + 1, line.size() - open - 4);
  // A minus sign passes, so that readAnswer refuses "{-1}" instead of taking it for text.
  const size_t sign = digits.starts_with('-');
  return std::all_of(digits.begin() + sign, digits.end(), isAsciiDigit) ? digits : std::string_view();
}

// With the NUL bytes at its end, which would otherwise take those before them along.
static bool appendExactly(std::string_view bytes, StringBuffer& out) {
  char* const room = out.getAppendPtr(bytes.size());
  if (!room) return false;
  memcpy(room, bytes.data(), bytes.size());
  out.addToSize(uint32_t(bytes.size()));
  return true;
}

bool ImapReader::readAnswer(StringBuffer& out, ImapLiterals* apart) {
  out.clearKeepCapacity();
  if (!appendLine(out, m_firstWait)) return false;
  if (isStatus(out.view())) return true;
  for (uint32_t lineStart = 0;;) {
    const std::string_view size = announcedSize(out.view().substr(lineStart));
    if (size.empty()) return true;
    // A number of more than 10 digits isn't parsed and keeps this value, which is above
    // kMaxLiteral.
    uint32_t n = UINT32_MAX;
    if (size.size() <= 10) ImapCursor(size).number(n);  // which leaves it for a negative one
    if (n > kMaxLiteral) return fail("The IMAP server has announced a literal of an impossible size.");
    if (apart && apart->size() == kMostApart) return fail("The IMAP server has sent too many literals.");
    const bool received = appendLiteral(n, out, apart);
    // Only the line behind the literal is searched next, so a literal that itself ends in "{5}"
    // and a line break announces nothing.
    lineStart = out.getSize();
    if (!received || !appendLine(out, m_maxWait)) return fail("The IMAP server has sent half an answer.");
  }
}

bool ImapReader::appendLine(StringBuffer& out, MaxWait maxWait) {
  DataBufferView* const waiting = m_source.getReadAheadBuffer();
  if (!waiting) return false;
  for (size_t searched = 0;;) {
    {
      const CritSecExitor lock(waiting);
      const std::string_view bytes(reinterpret_cast<const char*>(waiting->getViewData()), waiting->getViewSize());
      const size_t end = bytes.find("\r\n", searched);
      if (std::min(end, bytes.size()) > m_maxLine) return fail("The IMAP server has sent a line without an end.");
      if (end != bytes.npos) {
        const bool doubled = end > 0 && bytes[end - 1] == '\r';  // CR CR LF
        const bool ok = appendExactly(bytes.substr(0, end - doubled), out) && out.appendCRLF();
        waiting->addToViewIdx(uint32_t(end + 2));
        return ok || fail("Out of memory.");
      }
      // The last byte may be the CR of a line end that is still arriving, so it is searched again:
      // after "* OK\r" the search goes on at 4.
      searched = bytes.empty() ? 0 : bytes.size() - 1;
    }
    // Outside the block of the lock, since this may wait until the time-out.
    if (!receive(maxWait)) return false;
    if (!waiting->appendDb(m_piece)) return fail("Out of memory.");
  }
}

bool ImapReader::receive(MaxWait maxWait) {
  m_piece.clear();
  bool ended = false;
  const bool received = m_source.readMoreForMatch(m_piece, kReadSize, maxWait, ended, m_io, m_log);
  if (received && m_piece.isEmpty()) m_io.setConnectionClosed();  // the end of an SSH channel
  return received && !m_piece.isEmpty();
}

bool ImapReader::appendLiteral(uint32_t n, StringBuffer& out, ImapLiterals* apart) {
  if (!apart && n > UINT32_MAX - out.getSize() - 2) return fail("The IMAP server has sent too long an answer.");
  DataBuffer own;
  if (apart) apart->emplace_back().offset = out.getSize();
  DataBuffer& bytes = apart ? apart->back().bytes : own;
  while (n > 0) {
    // Memory grows with what has arrived, not with what was announced: 100 MiB come in parts of
    // 16, 16, 32 and 36 MiB.
    const uint32_t part = std::min(n, std::max(bytes.getSize(), kMaxReserved));
    bytes.ensureBuffer(size_t(bytes.getSize()) + part + std::min(part, kLiteralReadSize) + 1);
    if (!m_source.readNBytesDb(part, bytes, std::min(part, kLiteralReadSize), m_maxWait, m_io, m_log)) return false;
    n -= part;
  }
  return apart || own.isEmpty() || appendExactly(own.view(), out) || fail("Out of memory.");
}

}  // namespace tolvane
