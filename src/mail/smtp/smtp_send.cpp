// One mail transaction: sender, recipients, message.
#include <algorithm>
#include <memory>
#include <utility>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/mime/line_ends.h"
#include "mail/smtp/body_filter.h"
#include "mail/smtp/envelope.h"
#include "mail/smtp/smtp_conn.h"
#include "platform/file_api.h"
#include "platform/system.h"

namespace tolvane {

using std::string_view;

// Hidden recipients, and what steers this module: other people's names, and paths of this machine.
static bool isOnlyForUs(string_view line) {
  const string_view name = trimmedView(line.substr(0, line.find(':')));
  return sameNoCase(name, "bcc") || sameNoCase(name, "resent-bcc") || beginsNoCase(name, "qxx-") ||
         beginsNoCase(name, "qxz-");
}

void SmtpSend::takeFinished(string_view mime) {
  message = mime;
  size_t end = std::min(mime.find_first_not_of("\r\n"), mime.size());
  std::string others(mime.substr(0, end));
  // A CR alone leaves as a line end, too.
  for (bool isLeftOut = false; end < mime.size() && lineEndLength(mime.substr(end)) == 0;) {
    const size_t begin = end;
    end = std::min(mime.find_first_of("\r\n", end), mime.size());
    const string_view line = mime.substr(begin, end - begin);
    end += lineEndLength(mime.substr(end));
    if (line[0] != ' ' && line[0] != '\t') isLeftOut = isOnlyForUs(line);
    if (!isLeftOut) others += mime.substr(begin, end - begin);
  }
  if (others.size() == end) return;
  cleaned = std::move(others);
  message = cleaned += mime.substr(end);
}

// Commands for the sender, and for each recipient that has a proper address.
bool SmtpConnImpl::makeEnvelope(SmtpSend& send, Envelope& envelope, LogBase& log) {
  std::string address;
  log.LogData("mailFrom", send.sender.c_str());
  if (!envelopeAddress(send.sender, address, log))
    return failWith("FromFailure", "The sender's address can't be given to the server.", log);
  if (address.empty()) {
    m_failReason = "NoFrom";
    log.LogError("Warning: No From Address");
  }
  std::string line = "MAIL FROM:<" + address + ">";
  if (m_server.dsn) line += envelopeParameter(" RET=", m_dsnRet) + envelopeText(" ENVID=", m_dsnEnvid);
  envelope.commands.push_back(line + "\r\n");
  for (const std::string& recipient : send.recipients) {
    if (!envelopeAddress(recipient, address, log) || address.empty()) {
      log.LogData("bad_address", recipient.c_str());
      send.rejected.push_back(recipient);
      continue;
    }
    line = "RCPT TO:<" + address + ">";
    if (m_server.dsn) line += envelopeParameter(" NOTIFY=", m_dsnNotify);
    envelope.commands.push_back(line + "\r\n");
    envelope.recipients.push_back(&recipient);
  }
  return true;
}

// ---- the transaction ----

bool SmtpConnImpl::sendSmtpEmail(SmtpSend& send, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sendSmtpEmail");
  sp.clearResults();
  m_lastStatus = 0;
  send.numAccepted = 0;
  send.postponed.clear();
  send.connectionDropped = false;
  if (send.recipients.empty()) return failWith("NoValidRecipients", "No SMTP recipients.", log);
  if (send.message.empty() && !send.verifyOnly) return refuse("No MIME to send for this email?", log);
  Envelope envelope;
  if (!makeEnvelope(send, envelope, log)) return false;
  if (!sendEnvelope(send, envelope, sp, log)) {
    if (sp.m_monitor && sp.m_monitor->consumeProgress(send.progressAmount, log)) {
      sp.m_aborted = true;
      return failWith("Aborted", "Aborted by application callback.", log);
    }
    return false;
  }
  if (!send.verifyOnly) return sendDataToSmtp(send, sp, log);
  smtpRset(sp, log);
  return true;
}

// With pipelining many commands leave together, and their replies are read behind them: DATA goes with the last
// recipients, so that a refusal is known only when the server waits for the message already.
bool SmtpConnImpl::sendEnvelope(SmtpSend& send, const Envelope& envelope, SocketParams& sp, LogBase& log) {
  constexpr size_t kMostAtOnce = 100;  // or both sides could wait for the other one to read
  const bool pipelining = m_server.pipelining && send.pipelining && !send.allOrNone;
  const LogContextExitor context(log, pipelining ? "sendWithPipelining" : "sendNonPipelining");
  const std::vector<std::string>& commands = envelope.commands;
  // Where the server has closed, another session may do.
  const auto interrupted = [&] {
    if (sp.hasNonTimeoutError() && !sp.m_aborted) send.connectionDropped = true;
    return false;
  };
  SmtpResponse response;
  const char* refusal = nullptr;
  uint32_t refusedStatus = 0;
  bool dataSent = false;
  for (size_t next = 0; next < commands.size() && !refusal;) {
    const size_t end = pipelining ? std::min(next + kMostAtOnce, commands.size()) : next + 1;
    std::vector<std::string> group(commands.begin() + ptrdiff_t(next), commands.begin() + ptrdiff_t(end));
    dataSent = pipelining && end == commands.size() && !send.verifyOnly && !envelope.recipients.empty();
    if (dataSent) group.push_back("DATA\r\n");
    if (!sendCommands(group, sp, log)) {
      log.LogError(("Failed to send " + commands[next].substr(0, commands[next].find('>') + 1)).c_str());
      return interrupted();
    }
    for (; next < end; ++next) {
      if (!readSmtpResponse(response, sp, log)) return interrupted();
      // Some servers forget a login, or have it from another one behind them. A new session has it again.
      const bool lacksLogin = next == 0 && response.code == 530 && m_authenticated && m_sessionAuthMethod != "NONE";
      if (response.code == 421 || lacksLogin) send.connectionDropped = true;
      if (!response.ok() && !refusal) refusedStatus = response.code;
      if (next == 0 && !response.ok()) refusal = "FromFailure";
      if (next == 0 && response.code == 354) {
        log.LogInfo("Strange that a 354 response was already received.");
        log.LogInfo("Try turning off the mailman.SmtpPipelining property by setting it equal to false/0.");
      }
      if (next == 0 || refusal) continue;  // without a sender the replies say nothing of the recipients
      if (!noteRecipient(*envelope.recipients[next - 1], response.code, send, sp, log)) return false;
    }
  }
  if (!refusal && send.verifyOnly) return true;
  if (refusal) {
    log.LogError("The server refused the sender.");
  } else if (send.numAccepted == 0) {
    refusal = "NoValidRecipients";
    log.LogError("No valid recipients");
  } else if (send.allOrNone && send.numAccepted != send.recipients.size()) {
    refusal = "SomeBadRecipients";
    log.LogError("Not sending because a recipient was refused and AllOrNone is on.");
  }
  if (!refusal) {
    if (!dataSent && !sendCmdToSmtp("DATA\r\n", sp, log)) return interrupted();
    if (!readSmtpResponse(response, sp, log)) return interrupted();
    if (response.code == 354) return true;
    if (response.code == 421) send.connectionDropped = true;
    refusedStatus = response.code;
    refusal = "DataFailure";
    log.LogError("Non-success DATA response.");
  } else if (dataSent && readSmtpResponse(response, sp, log) && response.code == 354) {
    ask(".\r\n", response, sp, log);  // it waits for a message, and gets an empty one for nobody
  }
  m_failReason = refusal;
  m_lastStatus = refusedStatus;
  if (m_connection) smtpRset(sp, log);
  return false;
}

bool SmtpConnImpl::noteRecipient(const std::string& recipient, uint32_t code, SmtpSend& send, SocketParams& sp,
                                 LogBase& log) {
  const bool accepted = code >= 200 && code < 300;
  // Servers limit the recipients of a message, and end the session when too many were refused.
  const bool isTooMany = (code == 452 || code == 552) && send.numAccepted > 0;
  const bool postponed = !send.allOrNone && (isTooMany || code == 421);
  log.LogData(accepted ? "recipient" : postponed ? "postponed" : "bad_address", recipient.c_str());
  (accepted ? send.accepted : postponed ? send.postponed : send.rejected).push_back(recipient);
  if (accepted) ++send.numAccepted;
  if (!sp.m_monitor || !sp.m_monitor->consumeProgressForced(80, log)) return true;
  sp.m_aborted = true;
  closeQuietly();  // there are replies to come
  return failWith("Aborted", "Aborted by application callback after receiving RCPT TO response.", log);
}

// ---- the message ----

// Each one is appended to the file before it is sent.
void SmtpConnImpl::appendSentMail(string_view message, char* block, size_t size) const {
  FileOpen how;
  how.write = how.append = true;
  how.missing = FileOpen::Missing::Create;
  how.mode = 0600;
  const int file = openFile(nativePath(m_sentMailLog.c_str()).c_str(), how);
  if (file == kNoFile) return;
  const auto write = [&](string_view text) { writeFile(file, text.data(), text.size()); };
  write("--BEGIN SENT TOLVANE EMAIL--\n");
  BodyFilter filter(message);
  while (const size_t n = filter.read(block, size)) write({block, n});
  write("\n--END SENT TOLVANE EMAIL--\n");
  closeFile(file);
}

bool SmtpConnImpl::sendDataToSmtp(SmtpSend& send, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sendDataToSmtp");
  constexpr size_t kBlock = 65536;
  const auto block = std::make_unique_for_overwrite<char[]>(kBlock);
  const Ref<Socket2> connection = m_connection;
  if (!connection) return failWith("ConnectionLost", "no connection.", log);
  if (!m_sentMailLog.empty()) appendSentMail(send.message, block.get(), kBlock);
  appendToSessionLog("{" + std::to_string(send.message.size()) + " bytes}\n", m_sessionLog);
  log.LogDataInt64("mimeDataSize", int64_t(send.message.size()));

  // The line that ends the message leaves with its last piece.
  constexpr string_view kEnd = ".\r\n";
  BodyFilter filter(send.message);
  bool sent = true;
  for (bool ended = false; sent && !ended;) {
    size_t n = filter.read(block.get(), kBlock - kEnd.size());
    ended = filter.isAtEnd();
    if (ended) n += kEnd.copy(block.get() + n, kEnd.size());
    sent = connection->sendBytesReportPartial(block.get(), uint32_t(n), m_sendBufferSize, m_readTimeout, sp, log);
  }
  if (sp.m_monitor) sp.m_monitor->progressInfo(sent ? "SmtpDataSent" : "SmtpDataSendFailed", "...");
  if (!sent) {
    noteFailure(sp);
    sp.logSocketResults("sendDataToSmtp", log);
    if (sp.m_aborted || sp.m_timedOut) {
      closeQuietly();
      return refuse(
          sp.m_aborted ? "Aborted by application callback while sending MIME data." : "Failed when sending MIME body",
          log);
    }
    // A server that has had enough of a message says so before it closes.
    SmtpResponse refusal;
    if (!readSmtpResponse(refusal, sp, log)) return refuse("Failed when sending MIME body", log);
    closeQuietly();
    return failWith("DataFailure", "The server has refused the message before its end.", log);
  }
  appendToSessionLog(".<CRLF>\n", m_sessionLog);
  send.connectionDropped = false;  // the server may have the message now: it must not go out again
  SmtpResponse response;
  if (!readSmtpResponse(response, sp, log)) {
    if (sp.m_aborted) {
      log.LogError("Aborted by application callback at DATA terminator.");
      log.LogInfo("The server did not say whether it has taken the message.");
      return false;
    }
    sp.logSocketResults("smtpRcvFinalResponse", log);
    return refuse("SMTP failed when receiving the DATA terminator response.", log);
  }
  if (response.code < 400) return true;
  send.connectionDropped = response.code == 421;
  closeQuietly();
  return failWith("DataFailure", "Non-success DATA terminator response.", log);
}

}  // namespace tolvane
