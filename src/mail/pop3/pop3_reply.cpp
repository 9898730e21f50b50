// Commands and replies of a POP3 session.
#include <algorithm>

#include "core/call/percent_paused.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/finder.h"
#include "core/string/text_view.h"
#include "mail/pop3/pop3.h"
#include "mail/smtp/reply_line.h"
#include "net/connection/logged_socket2.h"

namespace tolvane {

using std::string_view;

constexpr uint32_t kMaxListing = 256u << 20, kMaxMessage = 0x7FFFFFFF;
constexpr string_view kMask = "****";

// ---- logs ----

void Pop3::record(Direction direction, string_view bytes) {
  if (m_receivedMailLog.empty() || bytes.empty()) return;
  static constexpr const char* kMarkers[] = {"", "\r\n---- Sending ----\r\n", "\r\n---- Received ----\r\n"};
  LoggedSocket2 file;
  file.logToFile(XString(m_receivedMailLog.c_str()));
  if (m_lastRecorded != direction)
    file.recordBytes(kMarkers[direction], uint32_t(string_view(kMarkers[direction]).size()));
  m_lastRecorded = direction;
  file.recordBytes(bytes.data(), uint32_t(bytes.size()));
}

void Pop3::noteTalk(const char* mark, string_view text) {
  appendToSessionLog(mark, m_sessionLog);
  appendToSessionLog(text, m_sessionLog);
}

void Pop3::noteLine(const char* tag, string_view line, const SocketParams& sp, LogBase& log) {
  constexpr size_t kMaxShown = 500;
  if (!sp.m_monitor && !log.m_verboseLogging) return;
  std::string shown(line.substr(0, kMaxShown));
  if (line.size() > kMaxShown) shown += "...\r\n";
  if (log.m_verboseLogging) log.LogDataSbTrimEnd(tag, StringBuffer(shown));
  if (sp.m_monitor) sp.m_monitor->progressInfo(tag, shown.c_str());
}

// ---- commands ----

bool Pop3::loseStep(const char* why, LogBase& log) {
  log.LogError(why);
  LogNull noLog;
  closePopConnection(noLog);
  return false;
}

// As the logs have it. Passwords can be guessed from the digest of an APOP login, too.
static std::string shownCommand(string_view line) {
  std::string shown = beginsNoCase(line, "APOP ") ? std::string(line.substr(0, line.rfind(' ') + 1)).append(kMask)
                                                  : maskCommand(line, kMask);
  return shown += "\r\n";
}

bool Pop3::sendBytes(string_view bytes, string_view shown, SocketParams& sp, LogBase& log) {
  const Ref<Socket2> connection = m_connection;
  if (!connection) return refuse("no connection.", log);
  if (!connection->isAtRest(log)) {
    DataBuffer text;
    connection->takeReadAhead(text);
    if (!text.isEmpty()) log.LogDataQP("unexpectedResponse", text.getData(), std::min(text.getSize(), kMaxReplyLine));
    sp.clearResults();
    sp.m_connectionClosed = true;
    return loseStep("The server has ended the session, or answered before it was asked.", log);
  }
  const PercentPaused paused(sp.m_monitor);
  if (connection->sendBytesChecked(bytes.data(), uint32_t(bytes.size()), m_readTimeout, sp, log)) return true;
  log.LogDataSbTrimEnd("command", StringBuffer(shown));
  return loseStep("Failed to send command", log);  // nobody knows how much has arrived
}

// The last guard against line ends in a name or a password, which would begin a new command.
bool Pop3::sendCommand(string_view line, SocketParams& sp, LogBase& log) {
  if (line.find_first_of(string_view("\r\n\0", 3)) != line.npos)
    return refuse("A command for the POP3 server may not hold a line end.", log);
  const std::string shown = m_loginIsAsked ? std::string(kMask) + "\r\n" : shownCommand(line);
  SecretBytes bytes(line);
  if (!bytes.append("\r\n") || !sendBytes(bytes.view(), shown, sp, log)) return false;
  m_loginIsAsked = false;
  m_sentSecret.note(line, shown != bytes.view());
  noteTalk("> ", shown);
  record(kSending, shown == bytes.view() ? shown : "\r\n(sending password...)\r\n");
  noteLine("PopCmdSent", shown, sp, log);
  return true;
}

bool Pop3::takesManyCommands(SocketParams& sp, LogBase& log) {
  if (m_takesManyCommands) return *m_takesManyCommands;
  m_takesManyCommands = false;  // also where the question ends the session
  std::string reply;
  DataBuffer listing;
  if (!ask("CAPA", reply, sp, log) || !readLines(listing, sp, log)) return false;
  const std::string lines = "\r\n" + std::string(listing.view());
  const auto has = [&](string_view line) { return findNoCase(lines, line) != lines.npos; };
  // Some servers delete what was fetched, and what was fetched ahead may not get to the script.
  return *(m_takesManyCommands = has("\r\nPIPELINING\r\n") && !has("\r\nEXPIRE 0"));
}

bool Pop3::sendTogether(std::span<const std::string> lines, SocketParams& sp, LogBase& log) {
  std::string bytes;
  for (const std::string& line : lines) bytes.append(line).append("\r\n");
  if (!sendBytes(bytes, bytes, sp, log)) return false;
  for (const std::string& line : lines) {
    const std::string shown = line + "\r\n";
    noteTalk("> ", shown);
    record(kSending, shown);
    noteLine("PopCmdSent", shown, sp, log);
  }
  return true;
}

bool Pop3::readReply(std::string& reply, SocketParams& sp, LogBase& log, Expect expect) {
  reply.clear();
  const Ref<Socket2> connection = m_connection;
  if (!connection) return refuse("no connection.", log);
  const PercentPaused paused(sp.m_monitor);
  if (!receiveReplyLine(*connection, reply, m_readTimeout, sp, log)) {
    sp.logSocketResults("pop3_getResponse1", log);
    return loseStep("Failed to receive 1st line of response from POP3 server", log);
  }
  m_sentSecret.hideIn(reply);
  noteTalk("< ", reply);
  record(kReceived, reply);
  noteLine("PopCmdResp", reply, sp, log);
  if (sp.m_monitor && m_unitsPerCommand != 0) sp.m_monitor->consumeProgressForced(m_unitsPerCommand, log);
  if (reply.starts_with("* OK")) return loseStep("This seems to be an IMAP server, and not a POP3 server...", log);
  if (reply.size() > kMaxReplyLine) return loseStep("Unrecognized response from POP3 server", log);
  if (reply.starts_with("+OK")) return true;
  if (beginsNoCase(reply, "-ERR")) {
    log.LogDataSbTrimEnd("response", StringBuffer(reply));
    return refuse("POP3 response indicates failure.", log);
  }
  m_loginIsAsked = reply.starts_with("+ ") || reply == "+\r\n";
  if (m_loginIsAsked && (expect == Expect::Challenge || reply == "+ \r\n")) return true;
  log.LogDataSbTrimEnd("response", StringBuffer(reply));
  return loseStep("Unrecognized response from POP3 server", log);
}

bool Pop3::ask(string_view line, std::string& reply, SocketParams& sp, LogBase& log, Expect expect) {
  reply.clear();
  return sendCommand(line, sp, log) && readReply(reply, sp, log, expect);
}

// ---- replies of several lines ----

// A server may leave the line ends of a message as they are. Then only the end of all that comes tells whether a dot is
// the last line, or one of the message.
bool Pop3::endsWithBareDot(string_view text, int64_t expectedSize, SocketParams& sp, LogBase& log) {
  constexpr MaxWait kMaxPause = MaxWait::ms(200);
  constexpr string_view kEnd = ".\r\n";
  if (!text.ends_with("\n.\r\n")) return false;
  const Ref<Socket2> connection = m_connection;
  const bool isAll = expectedSize > 0 && int64_t(text.size() - kEnd.size()) >= expectedSize;
  const bool goesOn = !connection || connection->waitReadable(isAll ? MaxWait::none() : kMaxPause, sp, log);
  return !goesOn && !sp.hasNonTimeoutError();
}

bool Pop3::readToDot(DataBuffer& out, uint32_t maxSize, int64_t expectedSize, SocketParams& sp, LogBase& log) {
  constexpr string_view kEnd = "\r\n.\r\n", kOnly = ".\r\n";
  const Ref<Socket2> connection = m_connection;
  if (!connection) return refuse("no connection.", log);
  sp.clearResults();
  connection->takeReadAhead(out);
  for (size_t searched = 0;;) {
    const string_view text = out.view();
    size_t end = 0;
    if (text.starts_with(kOnly)) {
      end = kOnly.size();
    } else if (const size_t at = findText(text, kEnd, searched); at != text.npos) {
      end = at + kEnd.size();
    } else if (endsWithBareDot(text, expectedSize, sp, log)) {
      end = text.size();
    }
    if (end != 0) {
      if (end < text.size()) connection->pushBackReadAhead(text.data() + end, uint32_t(text.size() - end));
      out.setDataSize(uint32_t(end));
      return true;
    }
    searched = text.size() - std::min(text.size(), kEnd.size() - 1);
    if (text.size() > maxSize) return refuse("The response of the POP3 server is too long.", log);
    sp.clearResults();
    const uint32_t before = out.getSize();
    if (!connection->receiveBytes(out, 65536, m_readTimeout, sp, log)) return false;
    if (out.getSize() == before && (sp.m_sshChannelEof || sp.m_sshChannelClosed)) {
      sp.m_connectionClosed = true;
      return false;
    }
  }
}

bool Pop3::readLines(DataBuffer& out, SocketParams& sp, LogBase& log) {
  const PercentPaused paused(sp.m_monitor);
  out.clear();
  if (!readToDot(out, kMaxListing, 0, sp, log)) {
    sp.logSocketResults("pop3_getResponseN", log);
    return loseStep("Failed to received remainder of POP3 multi-line response.", log);
  }
  noteTalk("< ", out.view());
  record(kReceived, out.view());
  noteLine("PopCmdResp", out.view(), sp, log);
  return true;
}

bool Pop3::readMessage(DataBuffer& out, int64_t expectedSize, SocketParams& sp, LogBase& log) {
  out.clear();
  constexpr int64_t kMaxTrusted = 256 << 20;
  if (expectedSize > 0) out.ensureBuffer(size_t(std::min(expectedSize, kMaxTrusted) * 33 / 32 + 65536 + 4096));
  bool complete = readToDot(out, kMaxMessage, expectedSize, sp, log);
  record(kReceived, out.view());
  constexpr string_view kEnd = ".\r\n";
  if (complete && !out.endsWithStr("\r\n.\r\n")) {  // no line at all, or the last one has a bare LF
    out.shorten(uint32_t(std::min<size_t>(out.getSize(), kEnd.size() + 1)));
    complete = out.append("\r\n.\r\n");
  }
  // Some servers put the dot right behind a last line that has no end, such as "</html>".
  if (!complete && sp.isTimeoutOnly() && out.endsWithStr(">.\r\n") &&
      int64_t(out.getSize() - kEnd.size()) >= expectedSize) {
    sp.clearResults();
    out.shorten(uint32_t(kEnd.size()));
    complete = out.append("\r\n.\r\n");
  }
  if (complete) return true;
  sp.logSocketResults("pop3_getRetrResponse2", log);
  return loseStep("Receive until matching . failed", log);
}

}  // namespace tolvane
