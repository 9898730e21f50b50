// Commands and replies of an SMTP session.
#include <algorithm>
#include <charconv>
#include <utility>

#include "core/call/percent_paused.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/smtp/reply_line.h"
#include "mail/smtp/smtp_conn.h"
#include "platform/system.h"

namespace tolvane {

using std::string_view;

// Sends command lines and collects the server's replies, with both going to the session log and
// the monitor as they pass. Ordinary commands go through sendCommands, which checks them for stray
// line ends; askSecretly and smtpRawCommand hand sendRaw a separate text for the logs.
// readSmtpResponse gathers lines up to the last one of a reply. A failed send or read closes the
// session, because commands and replies could no longer be matched, and callers must read one
// reply for each command before they send more.
constexpr size_t kMaxReplyLines = 1000;

std::string SmtpResponse::text() const {
  std::string all;
  for (const std::string& line : lines) all += line;
  // base() points just behind the last character that is not white space: "250 OK\r\n" is cut from
  // 8 characters to 6. Text of white space alone becomes empty.
  all.resize(size_t(std::ranges::find_if_not(all.rbegin(), all.rend(), isTextSpace).base() - all.begin()));
  return all;
}

string_view SmtpResponse::challenge() const {
  // The view points into lines[0], so it must not be used after the same response is read into
  // again. "334 abc\r\n" gives "abc".
  return lines.empty() || lines[0].size() < 4 ? string_view() : trimmedView(string_view(lines[0]).substr(4));
}

bool SmtpResponse::mentions(const char* word) const {
  return std::ranges::any_of(lines, [=](const std::string& line) { return findNoCase(line, word) != line.npos; });
}

// ---- failures ----

bool SmtpConnImpl::failWith(const char* reason, const char* why, LogBase& log) {
  m_failReason = reason;
  return refuse(why, log);
}

void SmtpConnImpl::noteFailure(const SocketParams& sp) {
  // An abort goes before a timeout when both are set.
  m_failReason = sp.m_aborted ? "Aborted" : sp.m_timedOut ? "Timeout" : "ConnectionLost";
}

void SmtpConnImpl::setFailReason(bool ok) {
  if (ok) {
    m_failReason = "Success";
  } else if (m_failReason == "Success") {
    // A reason that was noted on the way is kept; only a leftover "Success" is replaced.
    m_failReason = "Failed";
  }
}

// ---- commands ----

// The last guard against line ends in an address, a name or a setting, which would begin a new command.
static bool isOneLine(string_view command, LogBase& log) {
  // The first CR, LF or zero byte must be where the final line end begins. "NOOP\r\n" has it at 4,
  // which is 6 - 2; "A\r\nB\r\n" has it at 1 instead of 4 and is refused. The length 3 is needed
  // because the literal would otherwise stop at its zero byte.
  return (command.ends_with("\r\n") && command.find_first_of(string_view("\r\n\0", 3)) == command.size() - 2) ||
         refuse("A command for the SMTP server may not hold a line end.", log);
}

bool SmtpConnImpl::sendCmdToSmtp(const std::string& command, SocketParams& sp, LogBase& log) {
  return sendCommands({&command, 1}, sp, log);
}

bool SmtpConnImpl::sendCommands(std::span<const std::string> commands, SocketParams& sp, LogBase& log) {
  std::string bytes;  // they leave in one piece
  for (const std::string& command : commands) {
    // Nothing is sent before all commands are checked, so one bad line holds back the whole group
    // and leaves the session open.
    if (!isOneLine(command, log)) return false;
    bytes += command;
  }
  return sendRaw(bytes, bytes, sp, log);
}

bool SmtpConnImpl::sendRaw(string_view bytes, string_view logged, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sendCmdToSmtp", log.m_verboseLogging);
  const Ref<Socket2> connection = m_connection;
  if (!connection) return refuse("no connection.", log);
  if (!connection->isAtRest(log)) {
    sp.clearResults();
    // Callers that look at sp find the marks of a lost connection here too, although no send was
    // tried.
    sp.m_connectionClosed = true;
    DataBuffer text;
    connection->takeReadAhead(text);
    if (!text.isEmpty()) log.LogDataQP("unexpectedResponse", text.getData(), std::min(text.getSize(), kMaxReplyLine));
    closeQuietly();
    return failWith("ConnectionLost", "The server has ended the session, or answered before it was asked.", log);
  }
  const PercentPaused paused(sp.m_monitor);
  const bool sent = connection->sendBytesChecked(bytes.data(), uint32_t(bytes.size()), m_readTimeout, sp, log);
  if (!sent) noteFailure(sp);
  // A log text that differs from the bytes means that they hold a secret. readSmtpResponse uses
  // this to hide it in a reply that repeats it.
  m_sentSecret.note(bytes, logged != bytes);
  const char* const tag = sent ? "SmtpCmdSent" : "SmtpCmdSendFailed";
  while (!logged.empty()) {
    // Each command of a group gets its own log line. The mask has no line end, so find gives npos
    // and the minimum takes the rest.
    const size_t n = std::min(logged.find("\r\n"), logged.size());
    const std::string line = std::string(logged.substr(0, n)) + (logged.starts_with(kMask) ? "\n" : "<CRLF>\n");
    logged.remove_prefix(std::min(n + 2, logged.size()));
    appendToSessionLog(line, m_sessionLog);
    if (sp.m_monitor) sp.m_monitor->progressInfo(tag, line.c_str());
    if (log.m_verboseLogging || !sent) log.LogDataSbTrimEnd(tag, StringBuffer(line));
  }
  if (sent) return true;
  if (sp.m_aborted) log.LogError("Aborted by application callback.");
  closeQuietly();  // nobody knows how much has arrived
  return false;
}

// ---- replies ----

bool SmtpConnImpl::ask(const std::string& command, SmtpResponse& response, SocketParams& sp, LogBase& log) {
  return sendCmdToSmtp(command, sp, log) && readSmtpResponse(response, sp, log);
}

bool SmtpConnImpl::askSecretly(SecretText& line, SmtpResponse& response, SocketParams& sp, LogBase& log) {
  line.appendCRLF();
  return isOneLine(line.view(), log) && sendRaw(line.view(), kMask, sp, log) && readSmtpResponse(response, sp, log);
}

bool SmtpConnImpl::readSmtpResponse(SmtpResponse& response, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "readSmtpResponse", log.m_verboseLogging);
  // Emptied first, so that after a failure the caller does not see an earlier reply.
  response = {};
  const Ref<Socket2> connection = m_connection;
  if (!connection) return false;
  // Servers may hold a reply back until the one before is confirmed, and the system would take 40 ms for that.
  setSocketOption(connection->getSocketHandle(), SocketOption::AckNow, 1);
  const PercentPaused paused(sp.m_monitor);
  std::string line;
  while (response.lines.size() < kMaxReplyLines) {
    if (!receiveReplyLine(*connection, line, m_readTimeout, sp, log)) {
      noteFailure(sp);
      sp.logSocketResults("readSmtpResponse", log);
      if (sp.m_timedOut) log.LogDataUint32("idleTimeoutMs", m_readTimeout.inMs());
      closeQuietly();
      return false;
    }
    // This has to come before the line goes to the session log, the monitor and the log.
    m_sentSecret.hideIn(line);
    appendToSessionLog(line, m_sessionLog);
    if (sp.m_monitor) sp.m_monitor->progressInfo("SmtpCmdResp", line.c_str());
    if (log.m_verboseLogging || line[0] >= '4') log.LogDataSbTrimEnd("SmtpCmdResp", StringBuffer(line));
    if (line.find("501 Syntax error - line too long") != line.npos) {
      log.LogInfo("Try sending this email using the quoted-printable or base64 transfer encoding.");
      log.LogInfo("Do this by:  emailObject.AddHeaderField(\"Content-Transfer-Encoding\", \"quoted-printable\")");
    }
    // After the code, "-" announces more lines and a space marks the last one. "250\r\n" without
    // any text is accepted as a last line too.
    const char kind = line.size() < 4 ? 'x' : line[3];
    const bool isLast = kind == ' ' || kind == '\r';
    uint32_t code = 0;
    // Without leading digits the code stays 0, and "25 x" gives 25; both fail the test for 100
    // below.
    std::from_chars(line.data(), line.data() + std::min<size_t>(line.size(), 3), code);
    if ((!isLast && kind != '-') || code < 100 || line.size() > kMaxReplyLine) break;
    // The exchange leaves line empty. If 1000 lines come without a last one, the error below
    // therefore shows the last stored line.
    response.lines.push_back(std::exchange(line, {}));
    if (!isLast) continue;
    // Only a complete reply changes m_lastStatus, and the code of its last line counts.
    response.code = m_lastStatus = code;
    m_lastActivityMs = monotonicMs();
    return true;
  }
  log.LogError("Unrecognized response from SMTP server");
  log.LogDataSbMax("responseLine", StringBuffer(trimmedView(line.empty() ? response.lines.back() : line)), 500);
  closeQuietly();
  return false;
}

}  // namespace tolvane
