// The connection of an IMAP session, and the cycle of a command: tag, line, answers.
#include "mail/imap/imap_engine.h"

#include <charconv>
#include <vector>

#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/log/session_log.h"
#include "core/string/text_view.h"
#include "mail/imap/imap_reader.h"

namespace tolvane {

// Opens a session, plain or with TLS, sends tagged lines and collects what comes back up to the
// line with the same tag. Commands go through beginCommand or sendRawCommand to sendCommand;
// getCompleteResponse then loops over getAnswer, which reads one answer and keeps the message
// count current. A failed send or read closes the socket, so that a late answer can't be taken for
// that of the next command. Methods that wait hold a Ref of their own to the socket, because
// m_socket may change meanwhile.
static constexpr char kAborted[] = "Aborted when getting response lines from IMAP server.";
static constexpr uint64_t kMaxResponse = UINT32_MAX;  // to one command

_qxImap::~_qxImap() = default;

// An open socket gets the new limit at once; a later connection takes it from m_readTimeout.
void _qxImap::setReadTimeout(MaxWait time) {
  m_readTimeout = time;
  if (m_socket) m_socket->setIdleTimeout(time);
}

// ---- the session log ----

void _qxImap::sessionLogBlock(const char* header, std::string_view text) {
  if (!m_keepSessionLog) return;
  // The header has to begin a line, even when the text before it had no line end.
  if (m_sessionLog.lastChar() != '\n') m_sessionLog.appendCRLF();
  m_sessionLog.append(header);
  sessionLogAppend(text);
}

void _qxImap::sessionLogAppend(std::string_view text) {
  if (m_keepSessionLog) appendToSessionLog(text, m_sessionLog);
}

// ---- sending ----

std::string _qxImap::nextTag() {
  // Counts like an odometer, from the last letter: "aaab" follows "aaaa", and "abaa" follows
  // "aazz", where two letters wrap and the third takes the carry. After "zzzz" it starts again at
  // "aaaa", so a tag comes back after 26^4 = 456,976 commands.
  for (int i = 3; i >= 0; --i) {
    if (++m_tag[i] <= 'z') break;
    m_tag[i] = 'a';
  }
  return m_tag;
}

void _qxImap::tellSent(const std::string& line, SocketParams& sp, LogBase& log) {
  if (sp.m_monitor) sp.m_monitor->progressInfo("ImapCmdSent", line.c_str());
  if (log.m_verboseLogging) log.LogDataSbTrimmed("ImapCmdSent", StringBuffer(line));
}

void _qxImap::tellReceived(const StringBuffer& answer, SocketParams& sp, LogBase& log) {
  sessionLogAppend(answer.view());
  if (sp.m_monitor) sp.m_monitor->progressInfo("ImapCmdResp", answer.getString());
  if (log.m_verboseLogging) log.LogDataSbTrimmed("ImapCmdResp", answer);
}

bool _qxImap::noConnection(LogBase& log) const {
  if (!m_socket) log.LogError("No connection to IMAP server.");
  return !m_socket;
}

bool _qxImap::sendCommand(std::string_view bytes, SocketParams& sp, LogBase& log) {
  if (noConnection(log)) return false;
  // Keeps the socket alive while the send waits, even if m_socket is cleared in that time.
  const Ref<Socket2> socket = m_socket;
  sp.clearResults();
  // The limit in getAnswer is per send, so the count starts anew here, also for each piece of a
  // raw command.
  m_received = 0;
  if (socket->sendBytesChecked(bytes.data(), uint32_t(bytes.size()), m_readTimeout, sp, log)) return true;
  sp.logSocketResults("sendCommand", log);
  sessionLogError("Failed to send to IMAP server.");
  closeQuietly();
  return false;
}

// The tag, the keyword and m_lastCommand are set before the checks, so they also describe a
// command that was refused. Only the send itself closes the connection on failure; a refusal
// leaves it as it was.
bool _qxImap::beginCommand(const char* keyword, std::string_view text, const char* sendError, ImapResultSet& answer,
                           SocketParams& sp, LogBase& log) {
  std::string line = nextTag();
  answer.setTag(line);
  answer.setCommand(keyword);
  line.append(" ").append(text);
  m_lastCommand.setString(line);
  // What follows would be a command of its own.
  if (text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos)
    return refuse("An argument of an IMAP command may not have several lines.", "ImapCommand", m_lastCommand, log);
  if (m_idling) return refuse("The IMAP server is in the IDLE state. Call IdleDone first.", log);
  line.append("\r\n");
  // A secret noted for an earlier raw command no longer applies to the answers of this one.
  m_sentSecret.set({});
  // These two are what a client sends before it logs in, so the short limit stays for them. Any
  // other command lifts it until the next connect.
  if (std::string_view(keyword) != "CAPABILITY" && std::string_view(keyword) != "STARTTLS") m_takesLongAnswers = true;
  sessionLogRequest(line);
  if (!sendCommand(line, sp, log)) {
    log.LogError(sendError);
    log.LogDataSb("ImapCommand", m_lastCommand);
    return false;
  }
  tellSent(line, sp, log);
  return true;
}

bool _qxImap::runCommand(const char* keyword, std::string_view text, const char* sendError, ImapResultSet& answer,
                         SocketParams& sp, LogBase& log) {
  return beginCommand(keyword, text, sendError, answer, sp, log) &&
         getCompleteResponse(m_tag, answer.getArray(), sp, log);
}

bool _qxImap::simpleCommand(const char* command, ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  return runCommand(command, command, "Failed to send command", answer, sp, log);
}

// A raw command may have several lines, and any of them can be a login, which hides all behind it.
static std::string withoutLogin(std::string_view text) {
  std::string shown;
  // Masking is tried at the start of each line. The first line where it changes something ends the
  // loop, with all the rest in its masked form; lines before it are kept as they are.
  while (!text.empty()) {
    const std::string masked = maskCommand(text, "...");
    if (masked != text) return shown + masked;
    // Without a line end, the minimum is size - 1, so the whole rest is taken and the loop ends.
    const size_t end = std::min(text.find('\n'), text.size() - 1) + 1;
    shown.append(text.substr(0, end));
    text.remove_prefix(end);
  }
  return shown;
}

// Whether the line ends in "{n}", or in "{n+}", for whose bytes the server doesn't ask.
static bool announcesLiteral(std::string_view line, uint32_t& size, bool& isAsked) {
  const size_t open = line.rfind('{');
  if (open == line.npos || !line.ends_with('}')) return false;
  std::string_view digits = line.substr(open + 1, line.size() - open - 2);
  isAsked = !digits.ends_with('+');
  if (!isAsked) digits.remove_suffix(1);
  const char* const end = digits.data() + digits.size();
  const auto [last, error] = std::from_chars(digits.data(), end, size);
  // All characters between the braces must be digits: "{12}" gives 12, while "{}", "{12x}" and a
  // number beyond 32 bits are no literal.
  return error == std::errc() && last == end;
}

// Where a raw command has to pause, since the server says first whether it wants the literal that "{n}" announces: if not,
// it takes those bytes for commands. The last place is the end: white space there goes, unless a literal has it. Further
// commands behind a line end of their own leave with the first one.
static std::vector<size_t> pausesOf(std::string_view command) {
  // For "aaab SELECT {3}", CR LF, "abc", CR LF the first line end is at 16, so the pause is at 17.
  // The literal reaches to 20, the CR LF behind it is trimmed, and the result is 17 and 20.
  std::vector<size_t> pauses;
  size_t at = 0, literalEnd = 0;
  bool isFirstCommand = true;
  for (size_t end; (end = command.find('\n', at)) != command.npos;) {
    const std::string_view line = trimmedView(command.substr(at, end - at));
    at = end + 1;
    uint32_t size = 0;
    bool isAsked = false;
    if (!announcesLiteral(line, size, isAsked)) {
      // A line without a literal ends the first command. Literals behind it are still skipped, so
      // that their bytes aren't read as lines, but they add no pause.
      isFirstCommand = false;
      continue;
    }
    if (isFirstCommand && isAsked) pauses.push_back(at);
    // A size that exceeds the rest of the text is cut to it, which keeps the next search within
    // bounds.
    at = literalEnd = at + std::min<size_t>(size, command.size() - at);
  }
  size_t end = command.size();
  while (end > literalEnd && isTextSpace(command[end - 1])) --end;
  pauses.push_back(end);
  return pauses;
}

// Returns true also when the server refuses a literal, since the answer is complete then. False
// means that nothing was sent or that the connection failed.
bool _qxImap::sendRawCommand(std::string_view command, ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  constexpr std::string_view kMarker = "[replace-nulls]", kNull = "<NULL>";
  command.remove_prefix(std::min(command.find_first_not_of(" \t\r\n"), command.size()));
  if (command.empty()) return refuse("The command is empty.", log);
  if (m_idling) return refuse("The IMAP server is in the IDLE state. Call IdleDone first.", log);
  const std::string tag = nextTag();
  answer.setTag(tag);
  answer.setCommand("RAW");
  const bool withNulls = command.starts_with(kMarker);
  if (withNulls) command.remove_prefix(kMarker.size());
  SecretBytes line(tag + " ");  // it may be a login
  line.append(command);
  // Masking works on the line with its tag, before "<NULL>" is replaced, so that the records stay
  // readable text.
  const std::string_view text = trimmedView(line.view());
  const std::string shown = withoutLogin(text);
  m_sentSecret.note(text, shown != text);
  m_lastCommand.setString(withNulls ? std::string(shown).insert(sizeof m_tag, kMarker) : shown);
  sessionLogRequest(std::string(m_lastCommand.view()) + "\r\n");
  // Each "<NULL>" becomes a single zero byte. This has to come before pausesOf, because "{n}"
  // counts the bytes as they are sent: "ab<NULL>" is 3 of them, not 8.
  if (withNulls) line.replaceAllOccurances(kNull.data(), uint32_t(kNull.size()), "", 1);
  m_takesLongAnswers = true;
  const std::vector<size_t> pauses = pausesOf(line.view());
  // Cuts off what lies behind the last place, so that the command ends in exactly one CR LF.
  line.shorten(uint32_t(line.getSize() - pauses.back()));
  line.append("\r\n");
  // Piece i reaches from the previous pause to its own, and the last one includes the CR LF. With
  // pauses 17 and 20 the line has 22 bytes, sent as 0 to 17 and, once the server agrees, 17 to 22.
  for (size_t i = 0, sent = 0; i < pauses.size(); sent = pauses[i++]) {
    bool refused;
    // When the tagged line comes in place of "+", the command is over and the remaining pieces
    // must not be sent.
    if (i > 0 && !getContinuation(answer, refused, sp, log)) return refused;
    const size_t end = i + 1 < pauses.size() ? pauses[i] : line.getSize();
    if (!sendCommand(line.view().substr(sent, end - sent), sp, log)) return false;
    // Told once for the whole command, in its masked form, and not for every piece.
    if (i == 0) tellSent(shown + "\r\n", sp, log);
  }
  return getCompleteResponse(m_tag, answer.getArray(), sp, log);
}

// ---- receiving ----

bool _qxImap::getAnswer(StringBuffer& out, SocketParams& sp, LogBase& log, ImapLiterals* apart) {
  if (noConnection(log)) return false;
  // An abort closes the connection, since the rest of the response would otherwise wait in front
  // of the next one.
  if (sp.checkAborted(log)) {
    sp.m_aborted = true;
    log.LogError(kAborted);
    sessionLogError(kAborted);
    closeQuietly();
    return false;
  }
  const Ref<Socket2> socket = m_socket;
  sp.clearResults();
  ImapReader reader(*socket, m_readTimeout, m_room, sp, log);
  // 1 MiB. Until m_takesLongAnswers is set, it limits both a single line and the sum of all
  // answers since the last send.
  constexpr uint32_t kShort = 1 << 20;
  if (!m_takesLongAnswers) reader.setMaxLine(kShort);
  const bool received = reader.readAnswer(out, apart);
  m_received += out.getSize();
  if (received && !m_takesLongAnswers && m_received > kShort) {
    closeQuietly();
    return refuse("The response of the IMAP server is too long.", log);
  }
  if (received) {
    // Comes before the return, so that callers log and store the answer as it is after this step.
    m_sentSecret.hideIn(out);
    noteMailboxSize(out);
    return true;
  }
  if (reader.failure) log.LogError(reader.failure);
  // A mere timeout is logged only on request, but it closes the connection like any other failure.
  if (!sp.isTimeoutOnly() || sp.m_logTimeout) {
    sp.logSocketResults("getImapResponseLine", log);
    log.LogError("Failed to get next response line from IMAP server.");
  }
  sessionLogError("Failed to get command response on socket");
  closeQuietly();
  return false;
}

bool _qxImap::getCompleteResponse(std::string_view tag, ExtPtrArraySb& answers, SocketParams& sp, LogBase& log,
                                  Until until) {
  const LogContextExitor context(log, "getCompleteResponse");
  // The blank belongs to the comparison, so that the tag matches only as a whole word.
  const std::string prefix = std::string(tag) + " ";
  sessionLogResponseStart();
  for (uint64_t total = 0;;) {
    std::unique_ptr<StringBuffer> answer(StringBuffer::newEmptySb());
    if (!answer || !getAnswer(*answer, sp, log)) return false;
    tellReceived(*answer, sp, log);
    // The size of the object counts too, so that a flood of tiny answers reaches the limit as
    // well.
    total += sizeof *answer + answer->getSize();
    // With Until::Tag a line that begins with "+" is just one more answer, and the loop goes on.
    const bool ends = answer->beginsWith(prefix.c_str()) || (until == Until::Continuation && answer->beginsWith("+"));
    if (total > kMaxResponse || !answers.appendSb(answer.get())) {
      closeQuietly();
      return refuse("The response of the IMAP server is too long.", log);
    }
    // The array owns the answer only after a successful append; before that, every return frees it
    // here.
    answer.release();
    if (ends) return true;
  }
}

// Three outcomes: true when the server wants more, false with `refused` when the tagged line came,
// and false without it when the connection failed.
bool _qxImap::getContinuation(ImapResultSet& answer, bool& refused, SocketParams& sp, LogBase& log) {
  const bool answered = getCompleteResponse(m_tag, answer.getArray(), sp, log, Until::Continuation);
  // The set may hold answers of earlier rounds, so the last one decides. There is at least one,
  // since getCompleteResponse succeeds only after an append.
  const bool continues = answered && answer.getArray().sbAt(answer.getArray().getSize() - 1)->beginsWith("+");
  refused = answered && !continues;
  return continues;
}

// The server tells at any time, also between the answers to a command.
void _qxImap::noteMailboxSize(const StringBuffer& answer) {
  ImapCursor words(answer.view());
  uint32_t number;
  // Lines such as "* OK" have no number in second place and change nothing.
  if (!words.skip('*') || !words.number(number)) return;
  const std::string_view word = words.word();
  if (sameNoCase(word, "EXISTS")) m_numMessages = number;
  if (!sameNoCase(word, "EXPUNGE")) return;
  // The number in "* 5 EXPUNGE" names one removed message and is no count, so 23 messages become
  // 22. The checks keep the unsigned counters from wrapping below 0.
  if (m_numMessages > 0) --m_numMessages;
  if (m_toldMessages > 0) --m_toldMessages;
}

// ---- connecting ----

bool _qxImap::connectToImapServer(const XString& host, uint32_t port, StringBuffer& greeting, _clsTls& settings,
                                  SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "connectToImapServer");
  sp.clearResults();
  if (port == 0) port = 143;
  log.LogDataX("hostname", host);
  log.LogDataUint32("port", port);
  const std::string hostName(trimmedView(host.view()));
  sessionLogInfo("Connecting to IMAP server at " + hostName + ":" + std::to_string(port));
  sp.m_tcpNoDelay = true;
  sp.m_sendBufferSize = settings.m_soSndBuf;
  // The old session has to end first. This also clears m_socket, so the next line makes a new one.
  disconnect(sp, log);
  if (!m_socket) m_socket = Socket2::createNew();
  const Ref<Socket2> socket = m_socket;
  // With m_ssl the connection is encrypted from the start, so STARTTLS is left out even if both
  // are set.
  const bool startTls = m_startTls && !m_ssl;
  m_takesLongAnswers = false;
  // No command precedes the greeting, so sendCommand has not reset the count yet.
  m_received = 0;
  if (!socket->socket2Connect(hostName, port, m_ssl, settings, m_readTimeout, sp, log)) {
    sp.logSocketResults("connect", log);
    // Another socket may have taken its place during the wait, and that one must stay.
    if (m_socket.get() == socket.get()) m_socket = {};
    sessionLogError("Connect Failed.");
    return false;
  }
  socket->setKeepAlive(true);
  if (settings.m_applySoRcvBuf) socket->setRecvBufferSize(settings.m_soRcvBuf, log);
  if (settings.m_applySoSndBuf) socket->setSendBufferSize(settings.m_soSndBuf, log);
  socket->logSocketOptions(log);
  socket->logConnectionType(log);

  sessionLogResponseStart();
  if (!getAnswer(greeting, sp, log)) {
    sessionLogError("Connect Failed (3)");
    if (sp.m_timedOut && !m_ssl) log.LogInfo("The server may be waiting for TLS. The Ssl property begins with it.");
    return refuse("Failed to get greeting.", log);
  }
  tellReceived(greeting, sp, log);
  // A greeting begins with "*". "* BYE" does too, but with it the server turns the client away, so
  // it is told apart.
  const bool isBye = beginsNoCase(greeting.view(), "* BYE");
  if (isBye || !greeting.beginsWith("*")) {
    log.LogDataSbTrimmed("greeting", greeting);
    closeQuietly();
    return refuse(isBye ? "The IMAP server refuses the connection." : "This is no IMAP server.", log);
  }
  m_loginDisabled = greeting.containsSubstringNoCase("LOGINDISABLED");
  if (!startTls) return true;

  ImapResultSet answer;
  const bool answered = simpleCommand("STARTTLS", answer, sp, log);
  StringBuffer text;
  answer.toStringBuffer(text);
  log.LogDataSbTrimmed("startTlsResponse", text);
  if (!answered) return false;
  // A refusal ends the connection, so that a caller who asked for TLS doesn't go on in plain text.
  if (!answer.isOK(false, log)) {
    closeQuietly();
    return refuse("STARTTLS refused.", log);
  }
  XString protocol;
  settings.get_SslProtocol(protocol);
  log.LogDataX("SslProtocol", protocol);
  if (socket->convertToTls(hostName, settings, m_readTimeout, sp, log)) return true;
  sp.logSocketResults("startTls", log);
  // After a failed handshake the stream is neither plain IMAP nor TLS, so it can't be used
  // further.
  closeQuietly();
  return false;
}

void _qxImap::disconnect(SocketParams& sp, LogBase& log) {
  // These are reset even without a socket, since both belong to a session that is over.
  m_numMessages = 0;
  m_idling = false;
  if (!m_socket) return;
  sessionLogInfo("Disconnecting...");
  const Ref<Socket2> socket = m_socket;
  socket->sockClose(true, true, MaxWait::ms(100), sp.m_monitor, log);
  if (m_socket.get() == socket.get()) m_socket = {};
}

void _qxImap::disconnectIfConnected(SocketParams& sp) {
  // Only the log of the call is muted; the session log still gets its entries.
  LogNull noLog;
  sessionLogInfo("Disconnecting if already connected.");
  disconnect(sp, noLog);
}

// Leaves the closed socket in m_socket, so noConnection doesn't report it and the next use fails
// at the socket itself. disconnect and releaseConnection are what clear it.
void _qxImap::closeQuietly() {
  m_idling = false;
  LogNull noLog;
  const Ref<Socket2> socket = m_socket;
  if (socket) socket->sockClose(true, false, MaxWait::ms(100), nullptr, noLog, true);
}

void _qxImap::releaseConnection() {
  const Ref<Socket2> socket = m_socket;
  // Cleared before the close, so that whoever looks during that wait finds no connection.
  m_socket = {};
  m_idling = false;
  if (socket) socket->sockCloseNoLog(true, true, MaxWait::ms(100), nullptr);
}

// Servers may tell news at any time. This one ends the session.
static bool hasSaidGoodbye(Socket2& socket) {
  DataBuffer said;
  socket.takeReadAhead(said);
  // What was taken goes back at once, so that the next reader still finds these bytes.
  socket.pushBackReadAhead(said.getData(), said.getSize());
  // Counts only at the start of the data or of a line, not within the text of another answer.
  return beginsNoCase(said.view(), "* BYE") || findNoCase(said.view(), "\n* BYE") != std::string_view::npos;
}

bool _qxImap::isConnected(LogBase& log) {
  const Ref<Socket2> socket = m_socket;
  // A socket at rest is accepted without a further look. Otherwise it must be connected and the
  // server must not have sent its BYE, after which an open socket is of no use.
  return socket && (socket->isAtRest(log) || (socket->isConnected(true, log) && !hasSaidGoodbye(*socket)));
}

bool _qxImap::logout(StringBuffer& firstLine, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "logout");
  // During IDLE the server takes no other command, so that state is ended first. If this fails,
  // the send below reports it.
  if (m_idling) {
    ImapResultSet answer;
    idleDone(answer, sp, log);
  }
  m_numMessages = 0;
  if (noConnection(log)) return false;
  sessionLogInfo("Logout...");
  if (!sendCommand(nextTag() + " LOGOUT\r\n", sp, log)) return false;
  sessionLogResponseStart();
  // Reads one answer and not up to the tagged line. The socket stays open, and closing it is left
  // to the caller.
  if (!getAnswer(firstLine, sp, log)) return false;
  tellReceived(firstLine, sp, log);
  return true;
}

// ---- the connection's properties ----

Ref<Certificate> _qxImap::getSslServerCert(LogBase& log) {
  const Ref<Socket2> socket = m_socket;
  // The certificate is read only after the socket has obtained it; without a socket or on failure
  // the Ref is empty.
  return socket && socket->getRemoteServerCerts(nullptr, log) ? socket->getRemoteServerCert() : Ref<Certificate>();
}

bool _qxImap::isServerCertVerified() { return m_socket && m_socket->isServerCertVerified(); }

// 0 leaves the size as it is. Without a socket the value is dropped, not kept for a later
// connection; the same holds for setSoSndBuf.
void _qxImap::setSoRcvBuf(uint32_t bytes, LogBase& log) {
  if (bytes != 0 && m_socket) m_socket->setRecvBufferSize(bytes, log);
}

void _qxImap::setSoSndBuf(uint32_t bytes, LogBase& log) {
  if (bytes != 0 && m_socket) m_socket->setSendBufferSize(bytes, log);
}

}  // namespace tolvane
