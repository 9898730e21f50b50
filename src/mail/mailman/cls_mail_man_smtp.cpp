// The SMTP session of a MailMan: opening, testing and closing it, and single commands.
#include <algorithm>

#include "core/classes/cls_string_array.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/mailman/smtp_frame.h"
#include "mail/mime/email_address.h"
#include "net/socket/dns_records.h"
#include "pki/cert/cls_cert.h"
#include "text/host_name.h"

namespace tolvane {

using std::string_view;

// ---- ports and TLS that fit each other ----

// Providers whose servers speak TLS on these ports, but not from the first byte on.
static bool wantsStartTls(string_view host, uint32_t port) {
  static constexpr struct {
    uint32_t port;
    const char* host;
  } kProviders[] = {{587, "gmail.com"}, {587, "outlook.com"}, {587, "comcast"}, {25, "outlook.com"}};
  return std::ranges::any_of(
      kProviders, [&](const auto& known) { return known.port == port && findNoCase(host, known.host) != host.npos; });
}

void ClsMailMan::autoFixSmtpPort(LogBase& log) {
  if (!m_autoFix) return;
  const auto fix = [&](bool ssl, bool startTls, const char* why) {
    m_isStartTlsFixed = startTls && (m_isStartTlsFixed || !m_smtp.m_startTls);
    m_smtp.m_ssl = ssl;
    m_smtp.m_startTls = startTls;
    log.LogInfo(why);
    log.LogInfo("To prevent auto-fix, set the AutoFix property = False/0");
  };
  const bool ssl = m_smtp.m_ssl, startTls = m_smtp.m_startTls;
  if (const uint32_t port = m_smtp.m_port; port == 110 || port == 143) {
    m_smtp.m_port = 25;
    fix(ssl, startTls,
        port == 110 ? "AutoFix: Port 110 is for POP3.  Using port 25 for SMTP."
                    : "AutoFix: Port 143 is for IMAP.  Using port 25 for SMTP.");
  }
  // Whoever asked for TLS gets it, in the way that the port knows.
  if (m_smtp.m_port == 465 && (!ssl || startTls)) {
    fix(true, false, "AutoFix: SMTP port 465 is typically for implicit SSL/TLS.");
  } else if (m_smtp.m_port == 25 && ssl) {
    fix(false, true, "AutoFix: SMTP port 25 is typically for unencrypted or explicit SSL/TLS.");
  } else if (m_smtp.m_port == 587 && (ssl || !startTls) && wantsStartTls(m_smtp.m_host, 587)) {
    fix(false, true, "AutoFix: SMTP port 587 requires explicit SSL/TLS for this mail server.");
  }
}

void ClsMailMan::solveTlsConflict() {
  if (!m_smtp.m_ssl || !m_smtp.m_startTls) return;
  (m_smtp.m_port == 465 ? m_smtp.m_startTls : m_smtp.m_ssl) = false;
}

// ---- what every method begins with ----

bool ClsMailMan::ensureSmtpConnection(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "ensureSmtpConnection");
  {
    const LogContextExitor params(log, "smtpParams");
    log.LogData("SmtpHost", m_smtp.m_host.c_str());
    log.LogDataUint32("SmtpPort", m_smtp.m_port);
    if (m_smtp.m_port == 443) {
      log.LogError(
          "Warning: Port 443 is the HTTPS port.  MailMan expects to be talking to an SMTP server using the SMTP "
          "protocol, not an HTTP server using the HTTP protocol.");
    }
    log.LogDataX("SmtpUsername", m_smtp.m_userName);
    log.LogDataBool("SmtpSsl", m_smtp.m_ssl);
    if (!m_smtp.m_ssl && !m_smtp.m_startTls && m_smtp.m_port == 25 && wantsStartTls(m_smtp.m_host, 25))
      m_smtp.m_startTls = m_isStartTlsFixed = true;
    log.LogDataBool("StartTLS", m_smtp.m_startTls);
    if (m_smtp.m_port == 587 && m_smtp.m_ssl) {
      log.LogInfo(
          "Port 587 is the customary explicit SSL/TLS SMTP port.  For explicit SSL/TLS, set SmtpSsl equal to 0/false, "
          "and set StartTLS equal to 1/true");
    }
  }
  autoFixSmtpPort(log);
  solveTlsConflict();
  const bool connected = m_smtp.smtpConnect(sp, log);
  m_connectFailReason = sp.m_failReason;
  return connected;
}

bool ClsMailMan::ensureSmtpAuthenticated(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "ensureSmtpAuthenticated");
  if (!m_smtp.m_authMethod.empty()) log.LogData("SmtpAuthMethod", m_smtp.m_authMethod.c_str());
  if (m_smtp.isAuthenticated()) {
    if (m_smtp.isConnected(log)) return true;
    if (!ensureSmtpConnection(sp, log)) return false;
  }
  return m_smtp.smtpAuthenticate(sp, log);
}

bool ClsMailMan::ensureSmtpSession(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "ensureSmtpSession");
  if (ensureSmtpConnection(sp, log) && (m_smtp.isAuthenticated() || ensureSmtpAuthenticated(sp, log))) return true;
  return refuse("Failed to connect to SMTP server", log);
}

// ---- the session ----

bool ClsMailMan::SmtpConnect(ProgressEvent* events) {
  SmtpFrame frame(*this, "SmtpConnect", events);
  return frame.done(frame.begun() && ensureSmtpConnection(frame.sp, frame.log));
}

bool ClsMailMan::SmtpAuthenticate(ProgressEvent* events) {
  SmtpFrame frame(*this, "SmtpAuthenticate", events);
  return frame.done(frame.begun() && ensureSmtpAuthenticated(frame.sp, frame.log));
}

bool ClsMailMan::OpenSmtpConnection(ProgressEvent* events) {
  SmtpFrame frame(*this, "OpenSmtpConnection", events);
  return frame.done(frame.begun() && ensureSmtpSession(frame.sp, frame.log));
}

bool ClsMailMan::CloseSmtpConnection(ProgressEvent* events) {
  SmtpFrame frame(*this, "CloseSmtpConnection", events);
  if (!frame.begun()) return frame.done(false);
  if (m_smtp.isConnected(frame.log)) m_smtp.sendQuit(frame.progress.getPm(), frame.log);
  m_smtp.closeSmtpConnection(frame.log);
  return frame.done(true);
}

bool ClsMailMan::SmtpNoop(ProgressEvent* events) {
  SmtpFrame frame(*this, "SmtpNoop", events);
  return frame.done(frame.begun() && ensureSmtpSession(frame.sp, frame.log) && m_smtp.smtpNoop(frame.sp, frame.log));
}

bool ClsMailMan::SmtpReset(ProgressEvent* events) {
  SmtpFrame frame(*this, "SmtpReset", events);
  return frame.done(frame.begun() && ensureSmtpSession(frame.sp, frame.log) && m_smtp.smtpRset(frame.sp, frame.log));
}

bool ClsMailMan::SmtpSendRawCommand(const XString& command, const XString& charset, bool base64, XString& out,
                                    ProgressEvent* events) {
  SmtpFrame frame(*this, "SmtpSendRawCommand", events);
  out.clear();
  if (!frame.begun()) return frame.done(false);
  XBurnAfterUsing text;
  text.copyFromX(command);
  if (text.endsWithUtf8("\r\n", false)) text.shortenNumChars(2);
  SecretBytes bytes;
  if (!getStringBytesInCharsetName(charset, text, bytes, false, frame.log)) return frame.done(false);
  SecretText encoded;
  if (base64) encoded.appendBase64(bytes.getData(), bytes.getSize());
  const string_view line = base64 ? encoded.view() : bytes.view();
  SmtpResponse reply;
  if (!ensureSmtpSession(frame.sp, frame.log) || !m_smtp.smtpRawCommand(line, reply, frame.sp, frame.log))
    return frame.done(false);
  for (const std::string& replyLine : reply.lines) out.appendUtf8N(replyLine.data(), replyLine.size());
  frame.log.LogDataUint32("smtpStatus", reply.code);
  frame.log.LogDataX("smtpResponse", out);
  return frame.done(true);
}

// With a session of its own, which leaves no trace.
bool ClsMailMan::verifySmtp(const char* method, bool withLogin, ProgressEvent* events) {
  CommandFrame frame(*this, method, events);
  if (!frame.begun()) return frame.done(false);
  autoFixSmtpPort(frame.log);
  solveTlsConflict();
  SmtpConnImpl trial(*this);
  trial.copySettingsFrom(m_smtp, withLogin);
  const bool ok = trial.smtpConnectAndAuthenticate(!withLogin, frame.sp, frame.log);
  m_connectFailReason = frame.sp.m_failReason;
  if (!ok) frame.sp.logSocketResults("initSmtp", frame.log);
  return frame.done(ok);
}

bool ClsMailMan::VerifySmtpConnection(ProgressEvent* events) {
  return verifySmtp("VerifySmtpConnection", false, events);
}
bool ClsMailMan::VerifySmtpLogin(ProgressEvent* events) { return verifySmtp("VerifySmtpLogin", true, events); }

bool ClsMailMan::IsSmtpDsnCapable(ProgressEvent* events) {
  SmtpFrame frame(*this, "IsSmtpDsnCapable", events);
  const bool connected = frame.begun() && ensureSmtpConnection(frame.sp, frame.log);
  frame.done(connected);
  return connected && m_smtp.isDsnSupported();
}

ClsCert* ClsMailMan::GetSmtpSslServerCert() {
  MethodFrame frame(*this, "GetSmtpSslServerCert");
  const Ref<Socket2> connection = m_smtp.getConnection();
  const Ref<Certificate> cert = connection ? connection->getRemoteServerCert() : Ref<Certificate>();
  return frame.done(cert ? ClsCert::createSharing(cert.get(), *getSystemCerts()) : nullptr);
}

// ---- mail servers of a domain ----

static bool findMailServers(const XString& emailOrDomain, std::vector<DnsRecord>& servers, SocketParams& sp,
                            LogBase& log) {
  log.LogDataX("emailAddr", emailOrDomain);
  StringBuffer domain;
  if (!_qxEmailAddress::getEmailDomain(emailOrDomain.getUtf8(), domain, log) || domain.isEmpty())
    return refuse("Invalid email address, cannot parse domain.", log);
  domain.setString(sentHostName(domain.view()));
  if (!dnsQueryMx(domain.view(), sp, log, servers)) return false;
  std::ranges::stable_sort(servers, {}, &DnsRecord::preference);
  return !servers.empty();
}

bool ClsMailMan::MxLookup(const XString& emailOrDomain, XString& out) {
  WaitingFrame frame(*this, "MxLookup", nullptr);
  out.clear();
  std::vector<DnsRecord> servers;
  if (!findMailServers(emailOrDomain, servers, frame.sp, frame.log)) return frame.done(false);
  out.setFromUtf8(servers.front().text.c_str());
  frame.log.LogDataX("hostname", out);
  return frame.done(true);
}

ClsStringArray* ClsMailMan::MxLookupAll(const XString& emailOrDomain) {
  WaitingFrame frame(*this, "MxLookupAll", nullptr);
  std::vector<DnsRecord> servers;
  if (!findMailServers(emailOrDomain, servers, frame.sp, frame.log)) return frame.done<ClsStringArray>(nullptr);
  ClsStringArray* const hosts = ClsStringArray::createNew();
  for (const DnsRecord& server : servers)
    if (hosts) hosts->appendUtf8(server.text);
  return frame.done(hosts);
}

// ---- how the last sending went ----

static ClsStringArray* newList(const std::vector<std::string>& addresses) {
  ClsStringArray* const list = ClsStringArray::createNew();
  if (!list) return list;
  list->put_Unique(true);
  for (const std::string& address : addresses) list->appendUtf8(address);
  return list;
}

ClsStringArray* ClsMailMan::GetBadEmailAddrs() {
  MethodFrame frame(*this, "GetBadEmailAddrs");
  return frame.done(newList(m_badAddresses));
}

ClsStringArray* ClsMailMan::GetSentToEmailAddrs() {
  MethodFrame frame(*this, "GetSentToEmailAddrs");
  return frame.done(newList(m_sentToAddresses));
}

void ClsMailMan::ClearBadEmailAddresses() {
  MethodFrame frame(*this, "ClearBadEmailAddresses");
  frame.quiet();
  m_badAddresses.clear();
}

}  // namespace tolvane
