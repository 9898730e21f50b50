// The session: connecting, greeting, TLS, and the small commands.
#include "mail/smtp/smtp_conn.h"

#include <algorithm>

#include "core/call/set_for_now.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/text_view.h"
#include "crypto/hash/sha.h"
#include "mail/smtp/reply_line.h"
#include "net/connection/cls_tls.h"
#include "platform/system.h"
#include "text/host_name.h"

namespace tolvane {

using std::string_view;

// Opens an SMTP session, decides whether an open one can serve the next call, and ends it.
// smtpConnect first asks connectionIsReady, which compares the digest from identity() with
// m_sessionIdentity; otherwise openSession connects the socket, reads the greeting and goes
// through EHLO and TLS as the settings ask. m_sessionIdentity is set only after all of this has
// succeeded, so an empty one means that nothing can be reused. closeQuietly drops the socket
// together with the login state and the server's extensions. The single commands at the end need
// an open session and do not start one.
constexpr int64_t kMaxIdleMs = 60000;
constexpr MaxWait kMaxQuit = MaxWait::ms(5000);

SmtpConnImpl::~SmtpConnImpl() {
  LogNull noLog;
  if (!isConnected(noLog)) return;
  // sendRaw hands m_readTimeout to the socket, so with the default of 30000 ms a server that takes
  // no data could hold the destructor for that long. This limits it to 5000 ms.
  m_readTimeout = m_readTimeout.atMost(kMaxQuit);
  // Nobody waits for the answer: when an object is collected, the whole script would.
  SocketParams sp;
  sendCmdToSmtp("QUIT\r\n", sp, noLog);
}

// ---- settings ----

void SmtpConnImpl::setPassword(const XString& password) {
  LogNull noLog;
  m_password.setSecString(m_passwordKey, password.getUtf8(), noLog);
}

void SmtpConnImpl::getPassword(XString& out) const {
  LogNull noLog;
  out.setSecureX(true);
  out.clear();
  m_password.getSecString(m_passwordKey, out, noLog);
}

// Leaves m_autoRset, m_sendBufferSize, m_sentMailLog and the DSN settings as they are, and does
// not touch an open session. If the host, port or login differ afterwards, connectionIsReady
// notices it through identity().
void SmtpConnImpl::copySettingsFrom(const SmtpConnImpl& other, bool withLogin) {
  m_host = other.m_host;
  m_port = other.m_port;
  m_ssl = other.m_ssl;
  m_startTls = other.m_startTls;
  m_startTlsIfPossible = other.m_startTlsIfPossible;
  m_heloHostname = other.m_heloHostname;
  m_readTimeout = other.m_readTimeout;
  if (!withLogin) return;
  m_userName.copyFromX(other.m_userName);
  m_loginDomain.copyFromX(other.m_loginDomain);
  m_accessToken.copyFromX(other.m_accessToken);
  m_authMethod = other.m_authMethod;
  XBurnAfterUsing password;
  other.getPassword(password);
  setPassword(password);
}

static std::string lowered(string_view text) {
  std::string result(trimmedView(text));
  std::ranges::transform(result, result.begin(), asciiLower);
  return result;
}

// The server and the login, as a digest, so that no second copy of the secrets lies in memory.
std::string SmtpConnImpl::identity() const {
  XBurnAfterUsing password;
  getPassword(password);
  SecretBytes all;
  const std::string server = lowered(m_host) + ":" + std::to_string(m_port);
  for (const string_view part :
       {string_view(server), m_userName.view(), password.view(), m_accessToken.view(), m_loginDomain.view()}) {
    all.append(part.data(), part.size());
    // The zero byte marks the end of each part. Without it, user "ab" with password "c" and user
    // "a" with password "bc" would both add "abc" and give the same digest, and a session could
    // serve the wrong login.
    all.append("\0", 1);
  }
  std::string digest(32, '\0');
  _qxSha2::digestSha256Db(all, reinterpret_cast<uint8_t*>(digest.data()));
  return digest;
}

// ---- the connection ----

bool SmtpConnImpl::isConnected(LogBase& log) { return m_connection && m_connection->isAtRest(log); }

void SmtpConnImpl::forgetSession() {
  m_authenticated = m_loginIsAsked = false;
  m_sessionIdentity.clear();
  m_server = {};
}

void SmtpConnImpl::closeSmtpConnection(LogBase& log) {
  forgetSession();
  // The member is empty before the socket closes, so whoever looks at m_connection meanwhile finds
  // no session. The local reference keeps the socket alive until the close is done.
  const Ref<Socket2> connection = std::exchange(m_connection, {});
  if (connection) connection->sockClose(true, true, MaxWait::ms(60), nullptr, log);
}

void SmtpConnImpl::closeQuietly() {
  LogNull noLog;
  closeSmtpConnection(noLog);
}

bool SmtpConnImpl::smtpSocketConnect(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "smtpSocketConnect");
  closeQuietly();
  const std::string host = m_host;
  const Ref<Socket2> connection = Socket2::createNew();
  if (!connection->socket2Connect(host, m_port, m_ssl, m_settings, m_readTimeout, sp, log))
    return failWith("ConnectFailed", "Failed to connect to SMTP server..", log);
  // Stored only after the connect has succeeded, so a failed attempt leaves m_connection null.
  m_connection = connection;
  connection->setKeepAlive(true);
  if (log.m_verboseLogging) connection->logSocketOptions(log);
  return true;
}

// ---- using the session again ----

bool SmtpConnImpl::connectionIsReady(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "connectionIsReady");
  const auto renew = [&](const char* why) {
    log.LogInfo(why);
    closeQuietly();
    return false;
  };
  const Ref<Socket2> connection = m_connection;
  if (m_sessionIdentity.empty() || !isConnected(log)) return renew("No connection, need new SMTP connection.");
  // Whoever asks for TLS must not get a session from before.
  const bool isSafe = connection->isTls() || (!m_ssl && !m_startTls);
  // The digest covers neither m_ssl nor m_startTls, so a session without TLS would still match
  // after one of them was switched on; isSafe rules that out. A TLS session also serves settings
  // that do not ask for TLS.
  if (m_sessionIdentity != identity() || !isSafe || !connection->isMadeWith(m_settings))
    return renew("Need new SMTP connection");
  if (monotonicMs() - m_lastActivityMs >= kMaxIdleMs)
    return renew("Reconnecting because the connection has been idle for too long.");
  if (m_autoRset) {
    const LogContextExitor resetting(log, "autoReset");
    SmtpResponse response;
    // A failed exchange has closed the session already, so renew is not needed. smtpConnect looks
    // at sp.m_aborted next, because an abort here must not lead to a new connection.
    if (!ask("RSET\r\n", response, sp, log)) return false;
    if (!response.ok()) return renew("Non-success RSET response.");
  }
  m_lastActivityMs = monotonicMs();
  log.LogInfo("Using existing/open SMTP connection to send email.");
  return true;
}

// ---- a new session ----

bool SmtpConnImpl::smtpConnect(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "smtpConnect");
  sp.clearResults();
  m_lastStatus = 0;
  if (m_host.empty()) return failWith("NoSmtpHostname", "Application did not provide an SMTP hostname.", log);
  log.LogData("smtpHostname", m_host.c_str());
  log.LogDataUint32("smtpPort", m_port);
  if (connectionIsReady(sp, log)) return true;
  if (sp.m_aborted) return failWith("Aborted");
  m_sessionLog.clear();
  // Taken before the wait for the server. If a setting changes meanwhile, the session keeps the
  // digest of the old settings, and the next call sees the difference.
  const std::string wanted = identity();
  if (openSession(sp, log)) {
    m_sessionIdentity = wanted;
    return true;
  }
  closeQuietly();
  return false;
}

bool SmtpConnImpl::smtpConnectAndAuthenticate(bool noAuth, SocketParams& sp, LogBase& log) {
  return smtpConnect(sp, log) && (noAuth || m_authMethod == "NONE" || smtpAuthenticate(sp, log));
}

bool SmtpConnImpl::smtpGreeting(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "smtpGreeting");
  SmtpResponse response;
  return readSmtpResponse(response, sp, log) && (response.ok() || refuse("Failed SMTP greeting response code.", log));
}

bool SmtpConnImpl::openSession(SocketParams& sp, LogBase& log) {
  // A copy, because readExtensions may turn an empty method into NONE for this session, while the
  // setting itself has to stay empty for the next one.
  m_sessionAuthMethod = m_authMethod;
  if (!smtpSocketConnect(sp, log)) return false;
  // Only a missing or refused greeting gets a second attempt, on a fresh socket; a failed connect
  // or an abort ends the matter at once.
  if (!smtpGreeting(sp, log)) {
    if (sp.m_aborted) return failWith("Aborted");
    log.LogError("Failed to get initial SMTP response..");
    log.LogInfo("Will re-try one time...");
    if (!smtpSocketConnect(sp, log)) return false;
    if (!smtpGreeting(sp, log)) {
      if (sp.m_timedOut && !m_ssl)
        log.LogInfo("The server may be waiting for TLS. The SmtpSsl property begins with it.");
      return refuse("Failed to get initial SMTP response again.", log);
    }
  }
  bool rejected = false;
  // When TLS is demanded, any failure here ends the session. startTLS sends an EHLO of its own,
  // and greetServer has to ask again afterwards, since the list from before TLS is thrown away.
  if (m_startTls && !startTLS(false, rejected, sp, log)) return false;
  if (!greetServer(sp, log)) return false;
  const Ref<Socket2> connection = m_connection;
  if (!m_startTlsIfPossible || !m_server.startTls || !connection || connection->isTls() || connection->isSshTunnel())
    return true;
  log.LogInfo("This SMTP server supports STARTTLS.  Automatically doing STARTTLS...");
  // EHLO has just been sent, hence skipEhlo. If the server answers STARTTLS with, say, 454,
  // rejected is true and the session goes on without TLS, with the extensions it already knows. If
  // the TLS handshake or the connection fails, rejected is false and so is the result, because no
  // usable session is left.
  return startTLS(true, rejected, sp, log) ? greetServer(sp, log) : rejected;
}

std::string SmtpConnImpl::heloLine(const char* command) const {
  std::string name(trimmedView(m_heloHostname));
  if (!is7bit(name.data(), name.size())) name = comparableHostName(name);
  if (name.empty()) {
    StringBuffer computer;
    getComputerName(computer);
    name = computer.view();
    // A host name holds neither underscores nor, in this form, bytes outside ASCII: "my_pc" is
    // sent as "mypc". If nothing remains, "localhost" stands in, so that the command has an
    // argument.
    std::erase_if(name, [](char c) { return uint8_t(c) >= 0x80 || c == '_'; });
    if (name.empty()) name = "localhost";
  }
  return std::string(command) + name + "\r\n";
}

bool SmtpConnImpl::greetServer(SocketParams& sp, LogBase& log) {
  uint32_t code = 0;
  // HELO is tried only when EHLO got a reply, such as 502. A code of 0 means that none came, and
  // the connection is gone.
  return ehloCommand(false, code, sp, log) || (code != 0 && ehloCommand(true, code, sp, log));
}

bool SmtpConnImpl::ehloCommand(bool useHelo, uint32_t& code, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, useHelo ? "heloCommand" : "ehloCommand");
  SmtpResponse response;
  // Cleared before sending, so that HELO after a refused EHLO inherits no extension from an
  // earlier list.
  m_server = {};
  code = 0;
  if (!sendCmdToSmtp(heloLine(useHelo ? "HELO " : "EHLO "), sp, log)) return refuse("Failed to send EHLO", log);
  if (!readSmtpResponse(response, sp, log)) return false;
  code = response.code;
  if (!response.ok()) return failWith("GreetingError", "Non-success EHLO response.", log);
  readExtensions(response);
  return true;
}

void SmtpConnImpl::readExtensions(const SmtpResponse& response) {
  static constexpr struct {
    const char* name;
    Login login;
  } kLogins[] = {
      {"LOGIN", kLogin},          {"PLAIN", kPlain},   {"CRAM-MD5", kCramMd5},
      {"XOAUTH2", kXOAuth2},      {"NTLM", kNtlm},     {"MSN", kMsn},
      {"DIGEST-MD5", kDigestMd5}, {"GSSAPI", kGssApi}, {"KERBEROS_V4", kKerberosV4},
      {"ANONYMOUS", kAnonymous},
  };
  for (const std::string& line : response.lines) {
    string_view text = trimmedView(string_view(line).substr(std::min<size_t>(4, line.size())));
    const auto nextWord = [&] {
      const string_view word = text.substr(0, text.find_first_of(" ="));
      // The separator stays in front of the rest, so that the AUTH loop can tell "=" from a space.
      // "250-AUTH LOGIN PLAIN" gives the keyword AUTH and the rest " LOGIN PLAIN"; the loop then
      // sets kLogin (2) and kPlain (32), which makes logins 34.
      text.remove_prefix(word.size());
      return word;
    };
    const string_view keyword = nextWord();
    if (sameNoCase(keyword, "PIPELINING")) m_server.pipelining = true;
    if (sameNoCase(keyword, "STARTTLS")) m_server.startTls = true;
    if (sameNoCase(keyword, "DSN")) m_server.dsn = true;
    if (!sameNoCase(keyword, "AUTH")) continue;
    // AUTH without a name offers no login, so an empty setting becomes NONE for this session. A
    // method that was set explicitly stays.
    if (text.empty() && m_sessionAuthMethod.empty()) m_sessionAuthMethod = "NONE";
    while (!text.empty()) {
      const bool isOldForm = text.front() == '=';  // "AUTH=LOGIN", which tells of LOGIN alone
      text.remove_prefix(1);
      const string_view name = nextWord();
      for (const auto& known : kLogins)
        if (sameNoCase(name, known.name) && (!isOldForm || known.login == kLogin)) m_server.logins |= known.login;
    }
  }
}

// ---- TLS ----

bool SmtpConnImpl::startTLS(bool skipEhlo, bool& rejected, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "startTLS");
  rejected = false;
  SmtpResponse response;
  // The reply is checked but its list is not read: STARTTLS is sent even if the server has not
  // offered it.
  if (!skipEhlo) {
    if (!ask(heloLine("EHLO "), response, sp, log)) return false;
    if (!response.ok()) return failWith("GreetingError", "Non-success EHLO response.", log);
  }
  if (!ask("STARTTLS\r\n", response, sp, log)) return false;
  if (!response.ok()) {
    rejected = true;
    return refuse("Non-success STARTTLS response.", log);
  }
  m_server = {};  // was said in the clear
  const Ref<Socket2> connection = m_connection;
  const std::string host = m_host;
  if (!connection || !connection->convertToTls(host, m_settings, m_readTimeout, sp, log))
    return failWith("StartTlsFailed", "Failed to establish TLS connection.", log);
  log.LogInfo("TLS connection established.");
  return true;
}

// For a server that wants no login before.
bool SmtpConnImpl::autoStartTls(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "autoStartTls");
  if (m_startTls || !m_connection || m_connection->isTls()) return false;
  bool rejected;
  // An EHLO before TLS may have set this to NONE. The one after TLS decides anew.
  m_sessionAuthMethod = m_authMethod;
  // The setting stays on after a success, so later sessions demand TLS as well.
  m_startTls = startTLS(false, rejected, sp, log) && greetServer(sp, log);
  if (!m_startTls) closeQuietly();
  return m_startTls;
}

// ---- small commands ----

bool SmtpConnImpl::sendQuit(ProgressMonitor* monitor, LogBase& log) {
  const SetForNow patience(m_readTimeout, m_readTimeout.atMost(kMaxQuit));
  SocketParams sp(monitor);
  SmtpResponse response;
  // The socket stays in m_connection after a reply; closing it is left to the caller.
  return ask("QUIT\r\n", response, sp, log) && response.ok();
}

bool SmtpConnImpl::smtpNoop(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "smtpNoop");
  SmtpResponse response;
  if (ask("NOOP\r\n", response, sp, log) && response.ok()) return true;
  closeQuietly();
  return false;
}

bool SmtpConnImpl::smtpRset(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "smtpRset");
  // sendEnvelope sets, for example, NoValidRecipients and 550 before it calls this. Without the
  // copies, the 250 for RSET would replace the status that the caller wants to see.
  const std::string reason = m_failReason;
  const uint32_t status = m_lastStatus;
  log.LogInfo("Sending RSET command.");
  SmtpResponse response;
  const bool ok = ask("RSET\r\n", response, sp, log) && response.ok();
  if (!ok) closeQuietly();
  m_failReason = reason;
  m_lastStatus = status;
  return ok;
}

bool SmtpConnImpl::smtpRawCommand(string_view command, SmtpResponse& reply, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "smtpRawCommand");
  if (command.ends_with("\r\n")) command.remove_suffix(2);
  if (command.empty()) return refuse("Zero-length command!", log);
  SecretBytes line(command);  // it may be a login
  if (!line.append("\r\n")) return false;
  // After a 334 the next line answers a login challenge and can be a bare password, which no
  // command word gives away, so the whole line is masked. Each reply sets the flag anew: 334 keeps
  // it on, 235 ends it.
  const std::string logged = m_loginIsAsked ? std::string(kMask) : maskCommand(line.view(), kMask);
  if (!sendRaw(line.view(), logged, sp, log) || !readSmtpResponse(reply, sp, log)) return false;
  m_loginIsAsked = reply.code == 334;
  return true;
}

}  // namespace tolvane
