// IDLE: the server tells what happens in the selected mailbox, until the client is done.
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/imap/imap_engine.h"
#include "mail/imap/imap_reader.h"
#include "platform/system.h"

namespace tolvane {

bool _qxImap::idleStart(ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  if (!beginCommand("IDLE", "IDLE", "Failed to send command", answer, sp, log)) return false;
  m_idleTag = m_tag;
  bool refused;
  m_idling = getContinuation(answer, refused, sp, log);
  return m_idling;
}

bool _qxImap::idleDone(ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  m_idling = false;
  answer.setTag(m_idleTag);
  answer.setCommand("DONE");
  m_lastCommand.setString("DONE");
  sessionLogRequest("DONE\r\n");
  if (!sendCommand("DONE\r\n", sp, log)) return refuse("Failed to send command", log);
  tellSent("DONE\r\n", sp, log);
  return getCompleteResponse(m_idleTag, answer.getArray(), sp, log);
}

// ---- news as XML ----

static void appendElement(const char* name, std::string_view text, StringBuffer& xml) {
  StringBuffer escaped(text);
  escaped.escapeXmlChars();
  xml.append3("<", name, ">");
  xml.appendSb(escaped);
  xml.append3("</", name, ">");
}

static bool appendFlags(uint32_t number, ImapCursor items, StringBuffer& xml) {
  uint32_t uid = 0;
  std::string_view flags;
  bool hasFlags = false;
  items.skip('(');
  for (std::string_view name; items.nextItem(name);) {
    if (sameNoCase(name, "FLAGS")) {
      if (!(hasFlags = items.captureList(flags))) return false;
    } else if (!(sameNoCase(name, "UID") ? items.number(uid) : items.skipValue())) {
      break;
    }
  }
  if (!hasFlags) return false;
  xml.append3("<flags seqnum=\"", std::to_string(number).c_str(), "\"");
  if (uid != 0) xml.append3(" uid=\"", std::to_string(uid).c_str(), "\"");
  xml.appendChar('>');
  ImapFlags names;
  names.setFlags(flags);
  for (int i = 0; i < names.names().getSize(); ++i) appendElement("flag", names.names().sbAt(i)->view(), xml);
  return xml.append("</flags>");
}

// False for an answer that tells nothing of the mailbox.
static bool parseIdleResponse(const StringBuffer& answer, StringBuffer& xml) {
  ImapCursor rest(answer.view());
  uint32_t number;
  if (!rest.skip('*') || !rest.number(number)) return false;
  const std::string_view word = rest.word();
  if (sameNoCase(word, "FETCH")) return appendFlags(number, rest, xml);
  for (const char* name : {"expunge", "exists", "recent"}) {
    if (!sameNoCase(word, name)) continue;
    appendElement(name, std::to_string(number), xml);
    return true;
  }
  appendElement("raw", answer.view(), xml);
  return true;
}

bool _qxImap::idleCheck(MaxWait maxWait, XString& xml, SocketParams& sp, LogBase& log) {
  constexpr uint32_t kEnough = 16 << 20;  // the next call gets the rest
  const LogContextExitor context(log, "idleCheck");
  StringBuffer text("<idle>");
  bool ok = !noConnection(log);
  const Ref<Socket2> socket = m_socket;
  if (ok) {
    sp.clearResults();
    ImapReader reader(*socket, m_readTimeout, m_room, sp, log);
    StringBuffer answer;
    const Deadline end(maxWait);
    // What came while the script was busy, also with other commands, waits for nobody.
    bool hasNews = m_numMessages > m_toldMessages;
    if (hasNews) appendElement("exists", std::to_string(m_numMessages), text);
    reader.setFirstWait(hasNews ? MaxWait::none() : maxWait);
    while (text.getSize() < kEnough && reader.readAnswer(answer)) {
      noteMailboxSize(answer);
      if (!m_idleTag.empty() && answer.beginsWith((m_idleTag + " ").c_str())) {
        log.LogInfo("The IMAP server has ended the IDLE state.");
        m_idling = false;
        break;
      }
      if (parseIdleResponse(answer, text)) {
        hasNews = true;
      } else {
        log.LogDataSbTrimmed("idleResponseParseError", answer);
      }
      // What tells nothing, such as "* OK Still here", doesn't end the wait.
      reader.setFirstWait(hasNews ? MaxWait::ms(1) : end.left());
    }
    // Usually nothing more is there.
    if (reader.failure || sp.hasNonTimeoutError()) {
      ok = false;
      if (reader.failure) log.LogError(reader.failure);
      sp.logSocketResults("idleCheck", log);
      if (reader.failure || !sp.m_aborted) {  // a script that stops waiting can go on later
        sessionLogError("Failed to receive IDLE data on socket.");
        closeQuietly();
      }
    }
  }
  m_toldMessages = m_numMessages;
  text.append("</idle>");
  xml.setFromSbUtf8(text);
  return ok;
}

}  // namespace tolvane
