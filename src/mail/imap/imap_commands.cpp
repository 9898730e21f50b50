// The commands for mailboxes, for searching, and for the flags and places of messages.
#include <algorithm>
#include <utility>
#include <vector>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/imap/imap_engine.h"

namespace tolvane {

static std::string quoted(std::string_view name) { return " \"" + std::string(name) + "\""; }

// ---- mailboxes ----

bool _qxImap::selectOrExamine(std::string_view mailbox, bool examine, ImapResultSet& answer, bool& responseReceived,
                              SocketParams& sp, LogBase& log) {
  const char* const command = examine ? "EXAMINE" : "SELECT";
  const uint32_t before = std::exchange(m_numMessages, 0);
  responseReceived =
      runCommand(command, command + quoted(mailbox), "Failed to send SELECT/EXAMINE command", answer, sp, log);
  if (responseReceived && answer.isOK(true, log)) {
    noteOpened(examine);
    return true;
  }
  m_numMessages = answer.isNo() ? 0 : before;  // else the old mailbox stays open
  return false;
}

bool _qxImap::listOrLsub(bool lsub, std::string_view reference, std::string_view pattern, ImapResultSet& answer,
                         SocketParams& sp, LogBase& log) {
  const char* const command = lsub ? "LSUB" : "LIST";
  return runCommand(command, command + quoted(reference) + quoted(pattern.empty() ? "%" : pattern),
                    "Failed to send LIST/LSUB command", answer, sp, log);
}

bool _qxImap::getMailboxStatus(std::string_view mailbox, ImapResultSet& answer, bool& responseReceived,
                               SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "getMailboxStatus");
  responseReceived = runCommand("STATUS", "STATUS" + quoted(mailbox) + " (MESSAGES RECENT UIDNEXT UIDVALIDITY UNSEEN)",
                                "Failed to send STATUS command", answer, sp, log);
  return responseReceived;
}

bool _qxImap::createMailbox(std::string_view mailbox, ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  return runCommand("CREATE", "CREATE" + quoted(mailbox), "Failed to send CREATE command", answer, sp, log);
}

bool _qxImap::deleteMailbox(std::string_view mailbox, ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  return runCommand("DELETE", "DELETE" + quoted(mailbox), "Failed to send DELETE command", answer, sp, log);
}

bool _qxImap::renameMailbox(std::string_view from, std::string_view to, ImapResultSet& answer, SocketParams& sp,
                            LogBase& log) {
  return runCommand("RENAME", "RENAME" + quoted(from) + quoted(to), "Failed to send RENAME command", answer, sp, log);
}

bool _qxImap::subscribeMailbox(std::string_view mailbox, ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  return runCommand("SUBSCRIBE", "SUBSCRIBE" + quoted(mailbox), "Failed to send SUBSCRIBE command", answer, sp, log);
}

bool _qxImap::unsubscribeMailbox(std::string_view mailbox, ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  return runCommand("UNSUBSCRIBE", "UNSUBSCRIBE" + quoted(mailbox), "Failed to send UNSUBSCRIBE command", answer, sp,
                    log);
}

// ---- searching ----

// Cuts a command behind each "{n}" that announces a literal: a piece begins with the bytes of the literal. False when
// there are line ends elsewhere, or NUL bytes, which would begin a command of their own.
static bool cutAtLiterals(std::string_view line, std::vector<std::string>& pieces) {
  for (size_t start = 0, literal = 0;;) {
    const size_t end = std::min(line.find_first_of(std::string_view("\r\n\0", 3), start + literal), line.size());
    pieces.emplace_back(line.substr(start, end - start));
    if (end == line.size()) {
      std::string& last = pieces.back();
      while (last.size() > literal && isTextSpace(last.back())) last.pop_back();
      return true;
    }
    size_t digit = end - 1;
    if (line.substr(end, 2) != "\r\n" || line[digit] != '}') return false;
    while (digit > start + literal && isAsciiDigit(line[digit - 1])) --digit;
    if (digit == start + literal || line[digit - 1] != '{' || end - 1 - digit - 1 > 8) return false;
    start = end + 2;
    literal = std::stoul(std::string(line.substr(digit, end - 1 - digit)));
    if (literal > line.size() - start) return false;
  }
}

bool _qxImap::searchSortOrThread(bool uid, const char* command, std::string_view charset, std::string_view keys,
                                 std::string_view criteria, ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  const std::string_view name(command);
  const bool isSort = name == "SORT", isThread = name == "THREAD";
  std::string line = (uid ? "UID " : "") + std::string(name);
  if (isSort) line.append(" (").append(keys).append(")");
  if (isThread) line.append(" ").append(keys);
  charset = trimmedView(charset);
  if (isSort || isThread) {
    StringBuffer upper(charset.empty() ? "UTF-8" : charset);
    upper.toUpperCase();
    line.append(" ").append(upper.view());
  } else if (!charset.empty()) {
    line.append(" CHARSET ").append(charset);
  }
  line.append(" ").append(criteria.substr(std::min(criteria.find_first_not_of(" \t\r\n"), criteria.size())));

  constexpr char kSendError[] = "Failed to send SEARCH/SORT command";
  std::vector<std::string> pieces;
  if (!cutAtLiterals(line, pieces)) pieces.assign(1, line);  // which is refused
  if (!beginCommand(command, pieces[0], kSendError, answer, sp, log)) return false;
  m_lastCommand.setString(m_tag + (" " + line));
  log.LogDataSb("Command", m_lastCommand);
  // Each literal waits until the server wants it. Else it would take the bytes for commands.
  for (size_t i = 1; i < pieces.size(); ++i) {
    bool refused;
    if (!getContinuation(answer, refused, sp, log)) return refused;
    const std::string piece = pieces[i] + "\r\n";
    sessionLogRequest(piece);
    if (!sendCommand(piece, sp, log)) return refuse(kSendError, log);
    tellSent(piece, sp, log);
  }

  // A search through a large mailbox can take longer than the time-out.
  const bool logTimeout = std::exchange(sp.m_logTimeout, false);
  const bool answered = getCompleteResponse(m_tag, answer.getArray(), sp, log);
  sp.m_logTimeout = logTimeout;
  if (!answered && sp.isTimeoutOnly()) {
    log.LogError("The IMAP server is taking a long time to respond to the SEARCH command.");
    log.LogError("It took longer than the value of the Imap.ReadTimeout property.");
    log.LogError(
        "It is likely the SEARCH command was over a large mailbox and takes the server quite some time to respond.");
    log.LogError("Try increasing the value of the Imap.ReadTimeout property.");
  }
  return answered;
}

// ---- flags and places of messages ----

// Servers refuse lines that are too long, so a large set goes in pieces.
bool _qxImap::runInPieces(const ImapMessages& messages, const char* keyword, std::string_view end,
                          const char* sendError, ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  std::string_view set = messages.text;
  // Moving the first messages would change the numbers of the others.
  const bool canCut = messages.uid || std::string_view(keyword) != "MOVE";
  if (trimmedView(set).empty()) return refuse("Empty message set", log);
  while (!set.empty()) {
    const size_t comma = canCut && set.size() > kMostOfSet ? set.rfind(',', kMostOfSet) : set.npos;
    const std::string_view piece = set.substr(0, comma);
    set.remove_prefix(comma == set.npos ? set.size() : comma + 1);
    std::string line = messages.uid ? "UID " : "";
    line.append(keyword).append(" ").append(piece).append(end);
    if (!runCommand(keyword, line, sendError, answer, sp, log)) return false;
    if (!set.empty() && !answer.isOK(true, log)) return true;
  }
  return true;
}

bool _qxImap::storeFlag(const ImapMessages& messages, bool add, const char* flag, ImapResultSet& answer,
                        SocketParams& sp, LogBase& log) {
  if (!flag) return refuse("NULL flag name", log);
  std::string names;
  for (std::string_view rest = trimmedView(flag); !rest.empty();) {  // there may be several
    const std::string_view name = rest.substr(0, rest.find(' '));
    rest = trimmedView(rest.substr(name.size()));
    if (!names.empty()) names += ' ';
    for (const char* known : {"Seen", "Answered", "Draft", "Flagged", "Deleted"}) {
      if (sameNoCase(name, known)) names += '\\';
    }
    names += name;
  }
  return storeFlags(messages, add, names, answer, sp, log);
}

bool _qxImap::storeFlags(const ImapMessages& messages, bool add, std::string_view flags, ImapResultSet& answer,
                         SocketParams& sp, LogBase& log) {
  // Of one message the server tells what has become of it: that it is there is not sure.
  const std::string end =
      std::string(add ? " +FLAGS" : " -FLAGS") + (messages.number != 0 ? " (" : ".SILENT (") + std::string(flags) + ")";
  return runInPieces(messages, "STORE", end, "Failed to send STORE command", answer, sp, log);
}

bool _qxImap::copyMessages(const ImapMessages& messages, std::string_view mailbox, ImapResultSet& answer,
                           SocketParams& sp, LogBase& log) {
  const bool answered = runInPieces(messages, "COPY", quoted(mailbox), "Failed to send COPY command", answer, sp, log);
  log.LogDataSb("Command", m_lastCommand);
  return answered;
}

bool _qxImap::moveMessages(const ImapMessages& messages, std::string_view mailbox, ImapResultSet& answer,
                           SocketParams& sp, LogBase& log) {
  return runInPieces(messages, "MOVE", quoted(mailbox), "Failed to send MOVE command", answer, sp, log);
}

}  // namespace tolvane
