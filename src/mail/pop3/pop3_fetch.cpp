// Messages of a POP3 server, as bytes and as e-mails.
#include <algorithm>

#include "core/call/percent_paused.h"
#include "core/log/refuse.h"
#include "mail/message/cls_email.h"
#include "mail/pop3/pop3.h"
#include "mail/pop3/pop3_text.h"

namespace tolvane {

using std::string_view;

static std::string fetchCommand(int32_t number, Pop3::BodyLines lines) {
  return lines == Pop3::kWhole ? "RETR " + std::to_string(number)
                               : "TOP " + std::to_string(number) + " " + std::to_string(std::max(*lines, 1));
}

size_t Pop3::fetchAhead(std::span<const int32_t> numbers, BodyLines lines, SocketParams& sp, LogBase& log) {
  constexpr int64_t kMostBytes = 4 << 20;
  const auto sizeOf = [&](int32_t number) { return lines == kWhole ? getSize(number) : 0; };
  m_mailbox.fetched.clear();
  std::vector<std::string> commands;
  int64_t size = 0;
  for (const int32_t number : numbers.first(std::min(numbers.size(), kMostTogether))) {
    if (size >= kMostBytes) break;
    commands.push_back(fetchCommand(number, lines));
    size += sizeOf(number);
  }
  if (commands.size() < kWorthAsking || !takesManyCommands(sp, log)) return 1;
  const PercentPaused paused(lines == kWhole ? nullptr : sp.m_monitor);
  if (!sendTogether(commands, sp, log)) return 1;
  for (size_t i = 0; i < commands.size(); ++i) {
    DataBuffer message;
    if (readFetched(sizeOf(numbers[i]), message, sp, log)) {
      m_mailbox.fetched[commands[i]].takeData(message);
    } else if (!m_inTransaction) {
      if (!sp.m_aborted) m_takesManyCommands = false;  // which may have been too much for it
      return 1;
    }
  }
  return commands.size();
}

// Ends with the line that has only a dot. Empty lines before it, of which servers add some, go: two at most.
bool Pop3::readFetched(int64_t expectedSize, DataBuffer& out, SocketParams& sp, LogBase& log) {
  std::string reply;
  if (!readReply(reply, sp, log)) return false;
  if (!reply.starts_with("+OK")) return loseStep("Non-success POP3 response status line", log);
  if (!readMessage(out, expectedSize, sp, log)) return false;
  constexpr string_view kEnd = "\r\n.\r\n";
  const size_t headerEnd = out.view().find("\r\n\r\n");
  for (const string_view blank : {"\r\n\r\n\r\n.\r\n", "\r\n\r\n.\r\n"}) {
    if (!out.view().ends_with(blank)) continue;
    out.shorten(uint32_t(blank.size()));
    if (out.getSize() <= headerEnd) out.append("\r\n");  // the one that ends the header stays
    return out.append(kEnd);
  }
  return true;
}

bool Pop3::retrOrTop(int32_t number, BodyLines lines, DataBuffer& out, SocketParams& sp, LogBase& log) {
  out.clear();
  if (isMarked(number)) return refuse("Message already marked for delete.", "msgNum", number, log);
  const std::string command = fetchCommand(number, lines);
  if (const auto fetched = m_mailbox.fetched.extract(command)) return out.takeData(fetched.mapped());
  return sendCommand(command, sp, log) && readFetched(lines == kWhole ? getSize(number) : 0, out, sp, log);
}

bool Pop3::fetchSingleMime(int32_t number, DataBuffer& mime, SocketParams& sp, LogBase& log) {
  mime.clear();
  if (!m_inTransaction) return refuse("Not in transaction state.", log);
  if (!retrOrTop(number, kWhole, mime, sp, log)) {
    mime.clear();  // half a message is none
    log.LogDataLong("FailedMsgNum", number);
    return false;
  }
  mime.shorten(3);
  removeAddedDots(mime);
  return true;
}

Ref<ClsEmail> Pop3::fetchSingleFull(int32_t number, bool unwrap, SystemCerts& certs, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "fetchSingleFull");
  DataBuffer data;
  if (m_inTransaction && retrOrTop(number, kWhole, data, sp, log))
    return rawMimeToEmail(number, false, data, unwrap, certs, sp, log);
  log.LogError(m_inTransaction ? "Failed to fetch POP3 email" : "Not in transaction state.");
  log.LogDataLong("msgNum", number);
  return {};
}

// What TOP would have given of a whole message.
static void keepTop(DataBuffer& message, int32_t numLines) {
  const string_view text = message.view();
  size_t end = std::min(text.find("\r\n\r\n"), text.size() - 4) + 4;
  for (size_t lineEnd; numLines > 0 && (lineEnd = text.find("\r\n", end)) != text.npos; --numLines) end = lineEnd + 2;
  if (end == text.size()) return;
  message.shorten(uint32_t(text.size() - end));
  message.append(".\r\n");
}

Ref<ClsEmail> Pop3::fetchSingleHeader(int32_t number, int32_t numBodyLines, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "fetchSingleHeader");
  const PercentPaused paused(sp.m_monitor);
  DataBuffer data;
  bool fetched = m_inTransaction && retrOrTop(number, numBodyLines, data, sp, log);
  if (fetched) {
    m_mailbox.knowsTop = true;
  } else if (m_inTransaction && !m_mailbox.knowsTop && !isMarked(number)) {  // not all servers do
    fetched = retrOrTop(number, kWhole, data, sp, log);
    if (fetched) keepTop(data, numBodyLines);
  }
  if (fetched) {
    const Ref<SystemCerts> certs(new SystemCerts);
    return rawMimeToEmail(number, true, data, false, *certs, sp, log);
  }
  if (!m_inTransaction) log.LogError("Not in transaction state.");
  log.LogDataLong("FailedMsgNum", number);
  return {};
}

Ref<ClsEmail> Pop3::rawMimeToEmail(int32_t number, bool headerOnly, const DataBuffer& data, bool unwrap,
                                   SystemCerts& certs, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "rawMimeToEmail");
  const Ref<_qxEmailCommon> common(new _qxEmailCommon);
  Email2::Part email = Email2::createFromPop3(*common, data.view(), unwrap, certs, log);
  if (!email) return {};
  common->m_pop3MessageNumber = number;
  common->m_pop3Account = account();
  if (headerOnly) {
    email->setHeaderField("QXZ-HeaderOnly", "true", false, log);
    if (const int64_t size = getSize(number); size > 0)
      email->setHeaderField("QXZ-Size", std::to_string(size).c_str(), false, log);
  }
  // By this field the script will fetch and delete the message. What its sender has put there could name another one.
  if (const std::string uidl(getUidl(number)); uidl.empty()) {
    email->removeHeaderField("X-UIDL");
  } else if (email->header().valueOf("X-UIDL") != uidl) {
    email->setHeaderField("X-UIDL", uidl.c_str(), false, log);
  }
  if (ProgressEvent* const events = sp.m_monitor ? sp.m_monitor->getProgressEvent() : nullptr) {
    StringBuffer fromName;
    email->getFromName(fromName, log);
    const auto field = [&](const char* name) { return std::string(email->header().valueOf(name)); };
    events->EmailReceived(field("Subject").c_str(), email->from().m_address.getString(), fromName.getString(),
                          field("Return-Path").c_str(), field("Date").c_str(), field("X-UIDL").c_str(),
                          uint32_t(std::min<int64_t>(email->getEmailSize(log), UINT32_MAX)));
  }
  auto made = Ref<ClsEmail>::adopt(ClsEmail::createNewFromEmail2(std::move(email)));
  if (made) made->setSystemCerts(&certs);
  return made;
}

}  // namespace tolvane
