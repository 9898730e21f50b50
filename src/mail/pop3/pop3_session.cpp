// The session: connecting, TLS, logging in, and the small commands.
#include <algorithm>

#include "core/call/percent_paused.h"
#include "core/call/set_for_now.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/md.h"
#include "mail/message/email_container.h"
#include "mail/pop3/pop3.h"
#include "mail/smtp/reply_line.h"
#include "net/connection/cls_tls.h"
#include "net/login/ntlm.h"

namespace tolvane {

using std::string_view;

constexpr MaxWait kMaxGoodbye = MaxWait::ms(60), kMaxQuit = MaxWait::ms(5000), kMaxDeleting = MaxWait::ms(600000);

// ---- settings ----

void Pop3::setPassword(const XString& password) {
  LogNull noLog;
  m_password.setSecString(m_passwordKey, password.getUtf8(), noLog);
}

void Pop3::getPassword(XString& out) const {
  LogNull noLog;
  out.setSecureX(true);
  out.clear();
  m_password.getSecString(m_passwordKey, out, noLog);
}

std::string Pop3::server() const {
  std::string name(trimmedView(m_host));
  std::ranges::transform(name, name.begin(), asciiLower);
  return name + ":" + std::to_string(m_port);
}

std::string Pop3::account() const { return mailAccount(userName(), m_host, m_port, {110, 995}); }

std::string Pop3::userName() const { return std::string(trimmedView(m_userName.view())); }

bool Pop3::isSameMailbox() const { return m_sessionServer == server() && m_sessionUser == userName(); }

// Whoever asks for TLS, or for a certificate that counts, must not get a session without.
bool Pop3::isAsSafeAsWanted() const {
  if (!m_connection) return false;
  if (!m_connection->isTls()) return !m_ssl && !m_stls;
  return !m_settings.m_requireSslCertVerify || m_connection->isServerCertVerified();
}

// ---- the connection ----

bool Pop3::isConnected(LogBase& log) const { return m_connection && m_connection->isAtRest(log); }

void Pop3::closePopConnection(LogBase& log) {
  const LogContextExitor context(log, "closePopConnection");
  m_inTransaction = m_loginIsAsked = false;
  m_mailbox = {};
  const Ref<Socket2> connection = std::exchange(m_connection, {});
  if (connection) connection->sockClose(true, true, kMaxGoodbye, nullptr, log);
}

bool Pop3::pop3OpenConnection(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "pop3OpenConnection");
  const PercentPaused paused(sp.m_monitor);
  closePopConnection(log);
  m_greeting.clear();
  const std::string host(trimmedView(m_host));
  if (host.empty()) return refuse("No POP3 hostname specified for connect.", log);
  const bool wantsStls = m_stls;
  const std::string newServer = server();
  log.LogInfo("Connecting to POP3 server");
  log.LogData("hostname", host.c_str());
  log.LogDataUint32("port", m_port);
  log.LogDataBool("tls", m_ssl);
  log.LogDataUint32("connectTimeoutMs", m_settings.m_connectTimeout.inMs());
  log.LogDataBool("isInSshTunnel", m_settings.m_sshWay.isSet());
  const Ref<Socket2> connection = Socket2::createNew();
  if (!connection->socket2Connect(host, m_port, m_ssl, m_settings, m_readTimeout, sp, log)) return false;
  m_connection = connection;
  log.LogInfo("Connected to POP3 server");
  connection->setKeepAlive(true);
  if (log.m_verboseLogging) connection->logSocketOptions(log);

  m_sessionLog.clear();
  noteTalk("**** Connected to ", newServer + "\r\n");
  if (m_sessionServer != newServer) m_takesManyCommands.reset();
  m_sessionServer = newServer;
  const bool greeted = readReply(m_greeting, sp, log);
  m_greeting = trimmedView(m_greeting);
  if (greeted) log.LogData("greeting", m_greeting.c_str());
  if (sp.m_timedOut && !m_ssl) log.LogInfo("The server may be waiting for TLS. The PopSsl property begins with it.");
  if (greeted && (!wantsStls || connection->isTls() || startTls(host, sp, log))) {
    connection->logConnectionType(log);
    return true;
  }
  closePopConnection(log);
  return false;
}

bool Pop3::startTls(const std::string& host, SocketParams& sp, LogBase& log) {
  std::string reply;
  log.LogInfo("Fetching POP3 capabilities...");
  if (ask("CAPA", reply, sp, log)) {
    DataBuffer capabilities;
    if (!readLines(capabilities, sp, log)) return false;
    log.LogDataQP("Pop3Capabilities", capabilities.getData(), capabilities.getSize());
  }
  log.LogInfo("Converting to TLS secure connection...");
  if (!ask("STLS", reply, sp, log) || !reply.starts_with("+OK"))
    return refuse("Did not receive OK response to STLS command", log);
  const Ref<Socket2> connection = m_connection;
  return connection && connection->convertToTls(host, m_settings, m_readTimeout, sp, log);
}

// ---- logging in ----

bool Pop3::pop3Authenticate(SocketParams& sp, LogBase& log) {
  m_loginReply.clear();
  m_inTransaction = false;
  m_mailbox = {};
  const LogContextExitor context(log, "Pop3Authenticate");
  const std::string user = userName();
  log.LogData("username", user.c_str());
  log.LogDataBool("popSPA", m_useSpa);
  if (m_connection && !isAsSafeAsWanted())
    return refuse("The settings ask for TLS or a verified certificate, which this connection does not have.", log);
  const PercentPaused paused(sp.m_monitor);
  if (!(m_useSpa ? authNtlm(sp, log) : loginWithPassword(sp, log))) {
    if (!m_useSpa && findNoCase(m_host, "pop.gmail.com") != m_host.npos)
      log.LogInfo("The provider may want to be asked first, on its web site, to allow this program to log in.");
    return refuse(findNoCase(m_loginReply, "requires SSL") != m_loginReply.npos ? "POP3 authentication requires SSL/TLS"
                                                                                : "POP3 authentication failed",
                  log);
  }
  log.LogInfo("POP3 authentication success");
  m_sessionUser = user;
  ++m_numLogins;
  m_inTransaction = true;
  return true;
}

// What the server greets with when it knows APOP, such as "<1896.697170952@example.com>".
std::string Pop3::apopTimestamp() const {
  const size_t begin = m_greeting.find('<'), end = m_greeting.find('>', std::min(begin, m_greeting.size()));
  if (begin == m_greeting.npos || end == m_greeting.npos) return {};
  std::string timestamp = m_greeting.substr(begin, end + 1 - begin);
  return timestamp.find('@') == timestamp.npos ? std::string() : timestamp;
}

bool Pop3::loginWithPassword(SocketParams& sp, LogBase& log) {
  const std::string user = userName();
  XBurnAfterUsing password;
  getPassword(password);
  if (user.empty() || password.isEmpty()) return refuse("Cannot login - username and/or password missing", log);
  const std::string timestamp = apopTimestamp();
  if (!timestamp.empty()) log.LogInfo("APOP is supported.");
  if (m_useApop && !timestamp.empty()) {
    log.LogInfo("Using APOP authentication.");
    SecretBytes secret(timestamp);
    if (!secret.append(password.view())) return false;
    uint8_t digest[16];
    _qxMd5::digestDb(secret, digest);
    StringBuffer line("APOP ");
    line.append(user);
    line.append(" ");
    _qxMd5::hexLower(digest, sizeof digest, line);
    return ask(line.view(), m_loginReply, sp, log);
  }
  if (!ask("USER " + user, m_loginReply, sp, log)) return refuse("Failed to send USER command", log);
  SecretText line("PASS ");
  line.append(password.view());
  return ask(line.view(), m_loginReply, sp, log);
}

bool Pop3::authNtlm(SocketParams& sp, LogBase& log) {
  XBurnAfterUsing password;
  getPassword(password);
  const auto login = newNtlmLogin(XString(userName().c_str()), password, XString());
  XBurnAfterUsing message;
  if (!login || !ask("AUTH NTLM", m_loginReply, sp, log, Expect::Challenge))
    return refuse("Failed to get AUTH NTLM response", log);
  m_loginIsAsked = true;  // some servers say "+OK" here
  if (!login->genType1(message, log) || !ask(message.view(), m_loginReply, sp, log, Expect::Challenge)) return false;
  if (!m_loginReply.starts_with("+ ")) return refuse("Bad NTLM Type1 response", log);
  const XString challenge(std::string(trimmedView(string_view(m_loginReply).substr(2))).c_str());
  if (!login->genType3(challenge, message, log)) {
    m_loginIsAsked = false;
    ask("*", m_loginReply, sp, log);  // ends the login
    return false;
  }
  return ask(message.view(), m_loginReply, sp, log);
}

// ---- the session as a whole ----

bool Pop3::ensureTransactionState(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "ensureTransactionState", log.m_verboseLogging);
  const bool wasTold = !m_inTransaction;  // by a call that has failed, or the script has ended the session
  if (m_inTransaction) {
    const bool isAlive = isConnected(log);
    if (isAlive && isSameMailbox() && isAsSafeAsWanted() && m_connection->isMadeWith(m_settings)) return true;
    if (isAlive && hasDeletions()) sendQuit(sp, log);  // the old mailbox gets what was asked for
  }
  const auto login = [&] {
    if (!pop3OpenConnection(sp, log)) return refuse("Failed to connect to POP3 server.", log);
    return pop3Authenticate(sp, log) || refuse("Authentication failed.", log);
  };
  m_loginReply.clear();
  if (login()) return markAgain(wasTold, sp, log);
  const bool wantsTls = findNoCase(m_loginReply, "requires SSL") != m_loginReply.npos;
  if (wantsTls && !m_stls && m_connection && !m_connection->isTls() && !sp.checkAborted(log)) {
    log.LogInfo("Will retry with POP3 STLS...");
    m_stls = true;
    if (login()) return markAgain(wasTold, sp, log);
    m_stls = false;
  }
  if (sp.checkAborted(log)) log.LogInfo("Application aborted POP3 operation.");
  return false;
}

bool Pop3::sendQuit(SocketParams& sp, LogBase& log) {
  const SetForNow patience(m_readTimeout, m_readTimeout.atMost(hasDeletions() ? kMaxDeleting : kMaxQuit));
  std::string reply;
  const bool ok = ask("QUIT", reply, sp, log);
  if (ok) forgetDeletions();
  log.LogInfo("Closing POP3 connection.  If an SSH tunnel exists, it remains open.");
  closePopConnection(log);
  return ok;
}

bool Pop3::sendNoop(SocketParams& sp, LogBase& log) {
  std::string reply;
  return ask("NOOP", reply, sp, log);
}

bool Pop3::sendRset(SocketParams& sp, LogBase& log) {
  std::string reply;
  if (!ask("RSET", reply, sp, log)) return false;
  noteReset();
  return true;
}

// Gives the first line of the reply. What the command does to the session counts for the other methods too.
bool Pop3::sendRawCommand(string_view command, std::string& reply, SocketParams& sp, LogBase& log) {
  if (command.ends_with("\r\n")) command.remove_suffix(2);
  command = command.substr(std::min(command.find_first_not_of(' '), command.size()));
  const string_view word = command.substr(0, command.find(' ')), argument = trimmedView(command.substr(word.size()));
  const auto is = [word](string_view name) { return sameNoCase(word, name); };
  if (!ask(command, reply, sp, log, Expect::Challenge)) return false;
  if (is("RSET")) noteReset();
  if (is("DELE")) noteMarked(StringBuffer(argument).intValue());
  if (is("QUIT")) {
    forgetDeletions();
    closePopConnection(log);
  }
  DataBuffer lines;
  const bool hasLines = is("RETR") || is("TOP") || is("CAPA") || (argument.empty() && (is("LIST") || is("UIDL")));
  return !hasLines || readMessage(lines, 0, sp, log);
}

}  // namespace tolvane
