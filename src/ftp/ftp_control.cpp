// The control connection: commands, replies, connecting and TLS.
#include <algorithm>

#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/log/session_log.h"
#include "core/string/text_view.h"
#include "ftp/ftp_engine.h"
#include "net/files/remote_name.h"
#include "net/socket/tolvane_socket.h"
#include "platform/system.h"

namespace tolvane {

static constexpr uint32_t kMaxReply = 1 << 20;
static constexpr int kMaxProvisional = 1000;  // replies before the one that ends a command, or that nobody asked for

void FtpSecret::set(const XString& text) {
  LogNull noLog;
  if (text.isEmpty()) return m_value.secureClear();
  m_value.setSecString(m_key, text.getUtf8(), noLog);
}

void FtpSecret::get(XString& out) const {
  LogNull noLog;
  out.setSecureX(true);
  out.clear();
  m_value.getSecString(m_key, out, noLog);
}

_qxFtp2::~_qxFtp2() = default;

void _qxFtp2::forgetState() {
  m_type = 0;
  if (!m_control || m_control->isTls()) m_protection = 0;  // after CCC the server keeps what was agreed
  dropListing();
}

// ---- sending ----

void _qxFtp2::record(std::string_view text) {
  if (!m_keepSessionLog) return;
  appendToSessionLog(text, m_sessionLog);
  m_sessionLog.appendCRLF();
}

uint32_t _qxFtp2::commandCodePage() const {
  XString charset;
  charset.setFromUtf8(std::string(commandCharset()).c_str());
  return uint32_t(XString::codePageOfCharsetX(charset));
}

// What follows a line end would be a command of its own.
bool _qxFtp2::isOneLine(std::string_view line, LogBase& log) {
  return line.find_first_of(std::string_view("\r\n\0", 3)) == line.npos ||
         refuse("An FTP command may not have several lines.", log);
}

bool _qxFtp2::toServer(std::string_view text, std::string& out, LogBase& log) {
  DataBuffer bytes;
  const bool ok = encodeRemoteName(text, commandCodePage(), bytes, log);
  out = bytes.view();
  return ok;
}

// Commands may travel as in Telnet, where the byte FF comes twice. A server that takes it so names one in its refusal.
bool _qxFtp2::doublesFF(SocketParams& sp, LogBase& log) {
  if (!m_doublesFF) {
    m_doublesFF = false;
    LogNull quiet;
    if (!command("MDTM no such file \xff\xff", sp, quiet)) return refuse("The connection was lost.", log);
    const std::string& text = m_lastReply.text;
    m_doublesFF = std::count(text.begin(), text.end(), '\xff') == 1;
  }
  return *m_doublesFF;
}

bool _qxFtp2::appendLine(std::string_view line, DataBuffer& bytes, SocketParams& sp, LogBase& log) {
  if (!isOneLine(line, log)) return false;
  const std::string shown = maskCommand(line, "****");
  m_sentSecret.note(line, shown != line);
  record(shown);
  if (log.m_verboseLogging) log.LogData("cmdSent", shown.c_str());
  if (sp.m_monitor) sp.m_monitor->progressInfo("FtpCmdSent", shown.c_str());
  const auto numFF = size_t(std::count(line.begin(), line.end(), '\xff'));
  const bool doubles = numFF != 0 && doublesFF(sp, log);
  if (!m_control || !bytes.ensureBuffer(uint32_t(line.size() + numFF + 2))) return false;
  for (const char c : line) {
    bytes.appendChar(uint8_t(c));
    if (doubles && c == '\xff') bytes.appendChar(uint8_t(c));
  }
  return bytes.append("\r\n");
}

bool _qxFtp2::send(std::initializer_list<std::string_view> lines, SocketParams& sp, LogBase& log) {
  if (!m_control) return refuse("Not connected.", log);
  DataBuffer bytes;
  bytes.setSecureFlag(true);  // a password may be in it
  if (!dropUnaskedReplies(sp, log)) return false;
  for (const std::string_view line : lines)
    if (!appendLine(line, bytes, sp, log)) return false;
  const Ref<Socket2> control = m_control;
  sp.clearResults();
  const bool sent = control->sendBytesChecked(bytes.getData(), bytes.getSize(), m_idleTimeout, sp, log);
  m_lastCommandMs = monotonicMs();
  if (sent) return true;
  sp.logSocketResults("sendCommand", log);
  closeQuietly();
  return refuse("Failed to send the FTP command.", log);
}

// ---- replies ----

bool _qxFtp2::readReply(MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const Ref<Socket2> control = m_control;
  if (!control) return refuse("Not connected.", log);
  FtpReply reply;
  DataBuffer received;
  control->takeReadAhead(received);
  const Deadline end(maxWait);  // a server that sends a byte now and then would hold us for ever
  const char* failure = nullptr;
  for (size_t start = 0, looked = 0; !failure;) {
    const std::string_view all = received.view();
    const size_t lineEnd = all.find('\n', looked);
    if (lineEnd == all.npos) {
      looked = all.size();
      sp.clearResults();
      if (looked > kMaxReply)
        failure = "The reply of the FTP server is too long.";
      else if (!control->receiveBytes(received, 16384, end.left().atLeast(MaxWait::ms(1)), sp, log))
        failure = "Failed to read the FTP reply.";
      continue;
    }
    const FtpReply::State state = reply.addLine(all.substr(start, lineEnd - start));
    start = looked = lineEnd + 1;
    if (state == FtpReply::State::Unfinished) continue;
    m_sentSecret.hideIn(reply.text);
    record(reply.text);
    if (log.m_verboseLogging) log.LogData("replyReceived", reply.text.c_str());
    if (sp.m_monitor) sp.m_monitor->progressInfo("FtpReply", reply.text.c_str());
    if (state == FtpReply::State::Malformed) {
      log.LogData("reply", reply.text.substr(0, 200).c_str());
      failure = "This is no reply of an FTP server.";
      continue;
    }
    control->pushBackReadAhead(all.data() + start, uint32_t(all.size() - start));
    m_lastReply = std::move(reply);
    if (m_lastReply.code == 421) closeQuietly();
    return true;
  }
  sp.logSocketResults("readReply", log);
  m_lastReply = {};
  closeQuietly();  // or the next command would read the answer to this one
  return refuse(failure, log);
}

bool _qxFtp2::readFinalReply(MaxWait maxWait, SocketParams& sp, LogBase& log) {
  for (int i = 0; i < kMaxProvisional; ++i) {
    if (!readReply(maxWait, sp, log)) return false;
    if (!m_lastReply.isProvisional()) return true;
  }
  closeQuietly();
  return refuse("The FTP server does not come to an end.", log);
}

// A server may say that it is about to close. Nothing of that answers the next command.
bool _qxFtp2::dropUnaskedReplies(SocketParams& sp, LogBase& log) {
  LogNull noLog;
  for (int i = 0;; ++i) {
    const Ref<Socket2> control = m_control;
    DataBuffer ahead;
    if (control) control->takeReadAhead(ahead);
    if (control && !ahead.isEmpty()) control->pushBackReadAhead(ahead.getData(), ahead.getSize());
    if (!control || (ahead.isEmpty() && !control->pollDataAvailable(sp, noLog))) break;
    if (i == kMaxProvisional) {
      closeQuietly();
      return refuse("The FTP server does not come to an end.", log);
    }
    if (!readReply(m_readTimeout, sp, log)) return false;
    log.LogData("unaskedReply", m_lastReply.text.c_str());
  }
  sp.clearResults();
  return m_control || refuse("The FTP server has closed the connection.", log);
}

bool _qxFtp2::command(std::string_view line, SocketParams& sp, LogBase& log) {
  return send({line}, sp, log) && readFinalReply(m_readTimeout, sp, log);
}

// Where many small files go, the way to the server costs more than all else. These are known to read on.
bool _qxFtp2::takesSeveralLines() const {
  for (const char* name : {"vsFTPd", "ProFTPD", "Pure-FTPd"})
    if (m_greeting.text.find(name) != std::string::npos) return true;
  return false;
}

bool _qxFtp2::accepted(std::string_view line, SocketParams& sp, LogBase& log) {
  if (!command(line, sp, log)) return false;
  if (m_lastReply.ok()) return true;
  log.LogData("command", maskCommand(line, "****").c_str());
  log.LogData("reply", m_lastReply.text.c_str());
  return false;
}

void _qxFtp2::logFailure(const SocketParams& sp, LogBase& log) const {
  if (m_lastReply.code != 0) log.LogData("reply", m_lastReply.text.c_str());
  if (!m_control) {
    sp.logSocketResults("connection", log);
    log.LogError("The connection to the FTP server is lost.");
  } else if (m_lastReply.ok()) {
    log.LogError("Not all of the file was transferred.");
  }
}

bool _qxFtp2::scriptCommand(const XString& text, SocketParams& sp, LogBase& log) {
  std::string_view line = text.view();
  while (!line.empty() && isTextSpace(line.back())) line.remove_suffix(1);
  DataBuffer bytes;
  bytes.setSecureFlag(true);
  if (line.empty()) return refuse("The command is empty.", log);
  const bool answered = encodeRemoteName(line, commandCodePage(), bytes, log) && command(bytes.view(), sp, log);
  forgetState();
  return answered;
}

bool _qxFtp2::keepAlive(SocketParams& sp, LogBase& log) {
  return monotonicMs() - m_lastCommandMs < 30000 || command("NOOP", sp, log);
}

// ---- connecting ----

void _qxFtp2::setSecurity(const Security& wanted) {
  m_security = wanted;
  m_beforeFix.reset();
}

// What was right for the port of the last server is none of the next one's business.
void _qxFtp2::fixSettings(LogBase& log) {
  if (m_beforeFix) setSecurity(*m_beforeFix);
  if (!m_autoFix) return;
  const Security before = m_security;
  const auto tell = [&](const char* what) {
    log.LogInfo(what);
    log.LogInfo("To prevent auto-fix, set the AutoFix property = False/0");
  };
  if (m_port == 990) {
    m_security = {.ssl = true};
    if (m_security != before) tell("AutoFix: Using implicit SSL/TLS because port is 990.");
  } else if (m_port == 21 && m_security.ssl) {
    tell("AutoFix: Port is 21, thefore should not be implicit SSL/TLS.");
    m_security.ssl = false;
    m_security.authTls = true;  // whoever wants TLS gets it
  }
  if (m_security != before) m_beforeFix = before;
}

void _qxFtp2::applyCertRequirements(Socket2& connection) const {
  for (const auto& [name, value] : m_certRequirements) connection.setServerCertRequirement(name.c_str(), value.c_str());
}

bool _qxFtp2::connect(SocketParams& sp, LogBase& log) {
  closeQuietly();
  forgetState();
  m_features = {};
  m_greeting = m_lastReply = {};
  m_system.clear();
  m_commandsAreUtf8 = m_listingsAreUtf8 = false;
  m_doublesFF.reset();
  m_habits = {};
  m_modeZ = m_endsListingsOddly = m_hadTls = m_connectVerified = m_loginVerified = false;
  m_tlsEnding = Unknown;
  m_tlsSession.clearSessionInfo();
  fixSettings(log);
  if (m_settings.hasHttpProxy()) {
    if (!m_passive) log.LogInfo("Forcing passive mode because an HTTP proxy is used.");
    m_passive = true;
  }
  if (m_settings.m_socksVersion != 0 && !m_settings.m_socksHostname.isEmpty()) m_passive = true;

  const bool viaProxy = usesFtpProxy();
  const std::string host(trimmedView(viaProxy ? m_proxyHost.view() : m_host.view()));
  const uint32_t port = viaProxy ? m_proxyPort : m_port;
  log.LogData("hostname", host.c_str());
  log.LogDataUint32("port", port);
  const Ref<Socket2> control = Socket2::createNew();
  m_control = control;
  applyCertRequirements(*control);
  sp.m_tcpNoDelay = true;
  if (!control->socket2Connect(host, port, m_security.ssl, m_settings, m_idleTimeout, sp, log)) {
    sp.logSocketResults("connect", log);
    const uint32_t reason = sp.m_failReason;
    closeQuietly();
    sp.m_failReason = reason == kConnected ? uint32_t(kFailInternal) : reason;
    return refuse("Failed to connect to the FTP server.", log);
  }
  control->setKeepAlive(true);
  StringBuffer address;
  uint32_t peerPort;
  m_isIpv6 = control->getPeerName(address, peerPort) && address.containsChar(':');
  const auto fail = [&](const char* why) {
    if (sp.m_failReason == kConnected) sp.m_failReason = sp.m_aborted ? kFailAborted : kFailInternal;
    closeQuietly();
    return refuse(why, log);
  };
  if (!readFinalReply(m_readTimeout, sp, log)) return fail("Failed to get the greeting of the FTP server.");
  m_greeting = m_lastReply;
  if (!m_greeting.ok()) {
    log.LogData("greeting", m_greeting.text.c_str());
    return fail("The FTP server refuses the connection.");
  }
  if (!m_security.ssl && (m_security.authTls || m_security.authSsl)) {
    const bool secured = (m_security.authTls && convertToTls("AUTH TLS", sp, log)) ||
                         (m_security.authSsl && m_control && !m_control->isTls() && convertToTls("AUTH SSL", sp, log));
    if (!secured) return fail("Failed to secure the connection with TLS.");
  }
  if (control->isTls()) {
    control->getTlsSessionInfo(m_tlsSession);
    m_hadTls = true;
  }
  m_connectVerified = true;
  return true;
}

bool _qxFtp2::convertToTls(const char* request, SocketParams& sp, LogBase& log) {
  const Ref<Socket2> control = m_control;
  if (!control) return refuse("Not connected.", log);
  if (control->isTls()) return refuse("This connection is encrypted already.", log);
  if (!accepted(request, sp, log)) return refuse("The FTP server refuses TLS.", log);
  StringBuffer host;
  control->getConnectedHostname(host);
  if (!control->convertToTls(host.view(), m_settings, m_idleTimeout, sp, log)) {
    sp.logSocketResults("convertToTls", log);
    closeQuietly();
    return refuse("The TLS handshake failed.", log);
  }
  control->getTlsSessionInfo(m_tlsSession);
  m_hadTls = true;
  m_protection = 0;
  return true;
}

bool _qxFtp2::clearControl(SocketParams& sp, LogBase& log) {
  const Ref<Socket2> control = m_control;
  if (!control) return refuse("Not connected.", log);
  if (!control->isTls()) return refuse("Not a TLS connection.", log);
  // Afterwards the server takes no order about the data connections.
  if (!protect(sp, log) || !accepted("CCC", sp, log)) return false;
  if (control->ConvertFromTls(m_idleTimeout, sp, log)) return true;
  closeQuietly();
  return false;
}

void _qxFtp2::disconnect(SocketParams& sp, LogBase& log) {
  if (m_control) {
    LogNull noLog;
    if (isConnected() && send({"QUIT"}, sp, noLog)) readFinalReply(MaxWait::ms(1000), sp, noLog);
    const Ref<Socket2> control = m_control;
    if (control) control->sockClose(true, true, MaxWait::ms(100), sp.m_monitor, log);
  }
  closeQuietly();
}

void _qxFtp2::closeQuietly() {
  LogNull noLog;
  const Ref<Socket2> control = m_control;
  m_control = {};
  if (control) control->sockClose(true, false, MaxWait::ms(100), nullptr, noLog, true);
}

// A server that has said goodbye is gone, though the connection may still stand.
bool _qxFtp2::isConnected() {
  constexpr MaxWait kGoodbye = MaxWait::ms(500);
  LogNull noLog;
  SocketParams sp;
  const Ref<Socket2> control = m_control;
  const bool isOpen = control && control->isConnected(true, noLog);
  if (m_isInCall) return isOpen;  // the replies are for that call
  if (!isOpen && m_control.get() == control.get()) m_control = {};
  for (int i = 0; i < kMaxProvisional && m_control && m_control->pollDataAvailable(sp, noLog); ++i)
    if (!readReply(kGoodbye, sp, noLog)) break;
  return bool(m_control);
}

}  // namespace tolvane
