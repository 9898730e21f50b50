// Storing a message in a mailbox.
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/imap/imap_engine.h"
#include "text/date_parser.h"
#include "text/sys_time.h"

namespace tolvane {

static bool isMonth(std::string_view name) {
  for (int month = 1; month <= 12; ++month)
    if (name == DateParser::monthAbbrev(month)) return true;
  return false;
}

// Whether a text has exactly the form " 5-Mar-2019 10:00:00 +0100".
static bool isImapDate(std::string_view date) {
  constexpr std::string_view kForm = "_9-Aaa-9999 99:99:99 +9999";
  return date.size() == kForm.size() && isMonth(date.substr(3, 3)) &&
         std::equal(date.begin(), date.end(), kForm.begin(), [](char c, char form) {
           switch (form) {
             case '_':
               return c == ' ' || isAsciiDigit(c);
             case '9':
               return isAsciiDigit(c);
             case 'A':
               return c >= 'A' && c <= 'Z';
             case 'a':
               return c >= 'a' && c <= 'z';
             case '+':
               return c == '+' || c == '-';
             default:
               return c == form;
           }
         });
}

std::string _qxImap::toInternalDate(std::string_view date, LogBase& log) {
  std::string text(trimmedView(date));
  if (text.size() > 1 && text[1] == '-') text.insert(0, 1, ' ');
  if (text.empty() || isImapDate(text)) return text;
  TolvaneSysTime time;
  if (!DateParser::parseIso8601(text.c_str(), time)) {
    time = {};
    std::replace(text.begin(), text.begin() + std::min<ptrdiff_t>(ptrdiff_t(text.size()), 12), '-', ' ');
    if (!DateParser::parseRfc822Date(text.c_str(), time, log) || time.year == 0) {
      log.LogData("invalidDate", text.c_str());
      return {};
    }
  }
  time.toUtc();
  if (time.year > 9999) return {};  // senders write anything, and the server would refuse the message
  StringBuffer rest;
  DateParser::appendFormatted(time, "-YYYY hh:mm:ss +0000", rest);
  const std::string day = std::to_string(time.day);
  text.assign(day.size() < 2 ? " " : "").append(day).append("-");
  return text.append(DateParser::monthAbbrev(time.month)).append(rest.getString());
}

bool _qxImap::appendMime(std::string_view mailbox, std::string_view mime, std::string_view date,
                         const AppendFlags& flags, ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "appendMime");
  m_lastAppendedMime.clear();
  m_lastIntermediateResponse.clear();
  StringBuffer& data = m_lastAppendedMime;  // the only copy: large messages are sent from here
  if (!data.setString(mime)) return refuse("Out of memory.", log);
  if (!data.containsChar('\r')) data.toCRLF();
  const uint32_t size = data.getSize();

  std::string line = "APPEND \"" + std::string(mailbox) + "\"";
  const std::pair<bool, const char*> names[] = {{flags.seen, " \\Seen"},
                                                {flags.deleted, " \\Deleted"},
                                                {flags.flagged, " \\Flagged"},
                                                {flags.answered, " \\Answered"},
                                                {flags.draft, " \\Draft"}};
  std::string set;
  for (const auto& [on, name] : names) set += on ? name : "";
  if (!set.empty()) line.append(" (").append(set, 1).append(")");
  if (const std::string internalDate = toInternalDate(std::string(trimmedView(date)), log); !internalDate.empty()) {
    log.LogData("dateInCommand", internalDate.c_str());
    line.append(" \"").append(internalDate).append("\"");
  }
  line.append(" {").append(std::to_string(size)).append("}");
  if (!beginCommand("APPEND", line, "Failed to send APPEND command", answer, sp, log)) return false;

  // Only "+" lets the message go. A server that has refused would take its lines for commands.
  bool refused;
  const bool wanted = getContinuation(answer, refused, sp, log);
  if (const StringBuffer* first = answer.getArray().sbAt(0)) m_lastIntermediateResponse.setStringSb(*first);
  if (!wanted) {
    if (refused) log.LogDataSbTrimmed("errorResponse", *answer.getArray().sbAt(answer.getArray().getSize() - 1));
    return false;
  }
  log.LogDataUint32("mimeLength", size);
  const bool sent = data.append("\r\n") && sendCommand(data.view(), sp, log);
  data.truncateTo(size);
  if (!sent) return refuse("Failed to send MIME message", log);
  return getCompleteResponse(m_tag, answer.getArray(), sp, log) ||
         refuse("Failed to get complete response after appending MIME.", log);
}

}  // namespace tolvane
