// The login of an SMTP session.
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/smtp/smtp_conn.h"
#include "net/login/ntlm.h"
#include "net/login/sasl.h"
#include "text/content_coding.h"

namespace tolvane {

using std::string_view;

struct SmtpConnImpl::Credentials {
  XBurnAfterUsing user, password, token, domain;

  bool hasPassword() const { return !user.isEmpty() && !password.isEmpty(); }
  bool hasToken() const { return !user.isEmpty() && !token.isEmpty(); }
};

// In the order of preference.
struct SmtpConnImpl::Mechanism {
  uint32_t logins;  // any of these in the server's list
  bool needsToken;
  const char* name;
  bool (SmtpConnImpl::*run)(const Credentials&, SmtpResponse& first, SocketParams&, LogBase&);
  const char* failure;
};

bool SmtpConnImpl::smtpAuthenticate(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "smtpAuthenticate");
  if (!isConnected(log)) return refuse("Not connected.", log);
  if (m_authMethod == "NONE") {
    log.LogInfo("Not authenticating because SmtpAuthMethod is NONE");
    return true;
  }
  if (m_sessionAuthMethod == "NONE") m_sessionAuthMethod = m_authMethod;  // the session began without a login
  sp.clearResults();
  m_lastStatus = 0;
  Credentials credentials;
  credentials.user.copyFromX(m_userName);
  credentials.domain.copyFromX(m_loginDomain);
  credentials.token.copyFromX(m_accessToken);
  getPassword(credentials.password);
  for (XString* text : {&credentials.user, &credentials.domain, &credentials.token, &credentials.password})
    text->trim2();

  if (credentials.user.isEmpty()) log.LogInfo("No SMTP login provided.");
  if (credentials.password.isEmpty() && credentials.token.isEmpty())
    log.LogInfo("No SMTP password or OAuth2 access token provided.");
  const bool isTokenNamed = m_sessionAuthMethod.ends_with("OAUTH2");  // then the message must not leave as a stranger's
  if (!credentials.hasPassword() && !credentials.hasToken() && !isTokenNamed) {
    m_sessionAuthMethod = "NONE";
    log.LogInfo("Skipping SMTP authentication because no login/password provided.");
  }
  log.LogData("smtp_host", m_host.c_str());
  log.LogDataUint32("smtp_port", m_port);
  log.LogDataX("domain", credentials.domain);
  log.LogData("smtp_user", credentials.user.isEmpty() ? "NULL" : credentials.user.getUtf8());
  if (!m_sessionAuthMethod.empty()) log.LogData("auth-method", m_sessionAuthMethod.c_str());

  m_authenticated = chooseLogin(credentials, sp, log);
  if (m_connection) m_connection->logConnectionType(log);
  return m_authenticated;
}

// The setting goes before what the server has told.
uint32_t SmtpConnImpl::allowedLogins(LogBase& log) const {
  static constexpr struct {
    string_view name;
    uint32_t logins;
  } kMethods[] = {{"LOGIN", kLogin}, {"PLAIN", kPlain},    {"CRAM-MD5", kCramMd5}, {"NTLM", kNtlm},
                  {"MSN", kMsn},     {"OAUTH2", kXOAuth2}, {"XOAUTH2", kXOAuth2},  {"NONE", 0}};
  if (!m_sessionAuthMethod.empty()) log.LogData("smtpAuthMethod", m_sessionAuthMethod.c_str());
  for (const auto& method : kMethods)
    if (method.name == m_sessionAuthMethod) return method.logins;
  return m_server.logins;
}

bool SmtpConnImpl::chooseLogin(const Credentials& credentials, SocketParams& sp, LogBase& log) {
  static constexpr Mechanism kMechanisms[] = {
      {kXOAuth2, true, "XOAUTH2", &SmtpConnImpl::auth_xoauth2, "Failed to login using XOAUTH2 method"},
      {kLogin, false, "LOGIN", &SmtpConnImpl::auth_login, "Failed to login using LOGIN method"},
      {kNtlm, false, "NTLM", &SmtpConnImpl::auth_ntlm, "Failed to login using NTLM method"},
      // Only the system of the server's maker has this one. Such servers know LOGIN as well.
      {kMsn, false, "MSN", &SmtpConnImpl::auth_login, "Failed to login using LOGIN method"},
      {kCramMd5, false, "CRAM_MD5", &SmtpConnImpl::auth_cram_md5, "Failed to login using CRAM-MD5 method"},
      {kPlain, false, "PLAIN", &SmtpConnImpl::auth_plain, "Failed to login using PLAIN method"},
      {kDigestMd5, false, "DIGEST-MD5", nullptr, "DIGEST-MD5 login method not supported"},
      {kGssApi, false, "GSSAPI", nullptr, "GSSAPI login method not supported"},
      {kKerberosV4, false, "Kerberos-V4", nullptr, "Kerberos v4 login method not supported"},
      {kAnonymous, false, "anonymous", nullptr, "Anonymous login method not supported"},
  };
  uint32_t logins = allowedLogins(log);
  if (logins == 0 && credentials.hasPassword()) {
    log.LogInfo("This SMTP server did not list authentication methods.");
    log.LogInfo("Defaulting to LOGIN authentication method.");
    logins = kLogin;
  }
  for (const Mechanism& mechanism : kMechanisms) {
    if (!(logins & mechanism.logins)) continue;
    if (!(mechanism.needsToken ? credentials.hasToken() : credentials.hasPassword())) continue;
    log.LogData("login_method", mechanism.name);
    if (!mechanism.run) return refuse(mechanism.failure, log);
    SmtpResponse first;
    if ((this->*mechanism.run)(credentials, first, sp, log)) return true;
    if (first.mentions("STARTTLS") && autoStartTls(sp, log) && (this->*mechanism.run)(credentials, first, sp, log))
      return true;
    log.LogInfo(mechanism.failure);
    if (m_server.startTls && m_connection && !m_connection->isTls())
      log.LogInfo("The server offers TLS, and may take no login without. To use it, set the StartTLS property.");
    return false;
  }
  // A method that was named, or listed, but not what it needs.
  if (logins != 0)
    return failWith("AuthFailure", "The login needs what is not set: a password, or an OAuth2 access token.", log);
  log.LogData("login_method", "NONE or already authenticated");
  return true;
}

// ---- the mechanisms. `first` gets the reply to their first command ----

bool SmtpConnImpl::auth_login(const Credentials& credentials, SmtpResponse& first, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "auth_login");
  if (!ask("AUTH LOGIN\r\n", first, sp, log)) return false;
  if (first.code != 334 && !first.ok()) return failWith("AuthFailure", "AUTH LOGIN failed", log);
  SmtpResponse response;
  StringBuffer user;
  user.appendBase64(credentials.user.getUtf8(), credentials.user.getSizeUtf8());
  if (!ask(std::string(user.view()) + "\r\n", response, sp, log)) return false;
  const bool userTaken = response.code == 334 || response.ok();
  SecretText password;
  password.appendBase64(credentials.password.getUtf8(), credentials.password.getSizeUtf8());
  if (userTaken && !askSecretly(password, response, sp, log)) return false;
  if (userTaken && response.ok()) return true;
  log.LogError(userTaken ? "SMTP authentication failed after sending password."
                         : "SMTP authentication failed after sending username.");
  return failWith("AuthFailure", "Check your username/password or your SMTP server's auth settings", log);
}

bool SmtpConnImpl::auth_plain(const Credentials& credentials, SmtpResponse& first, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "auth_plain");
  SecretBytes message;
  for (const string_view part : {credentials.user.view(), string_view("\0", 1), credentials.user.view(),
                                 string_view("\0", 1), credentials.password.view()})
    message.append(part.data(), part.size());
  SecretText line("AUTH PLAIN ");
  line.appendBase64(message.getData(), message.getSize());
  if (!askSecretly(line, first, sp, log)) return false;
  return first.ok() || failWith("AuthFailure");
}

bool SmtpConnImpl::auth_cram_md5(const Credentials& credentials, SmtpResponse& first, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "auth_cram_md5");
  if (!ask("AUTH CRAM-MD5\r\n", first, sp, log)) return false;
  if (first.code != 334) return failWith("AuthFailure");
  DataBuffer challenge;
  StringBuffer answer;
  ContentCoding::decodeBase64(first.challenge().data(), first.challenge().size(), challenge);
  cramMd5Response(credentials.user.view(), credentials.password.view(), challenge, answer);
  SmtpResponse response;
  SecretText line;
  line.appendBase64(answer.getString(), answer.getSize());
  if (!askSecretly(line, response, sp, log)) return false;
  return response.ok() || failWith("AuthFailure");
}

bool SmtpConnImpl::auth_xoauth2(const Credentials& credentials, SmtpResponse& first, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "auth_xoauth2");
  log.LogDataX("username", credentials.user);
  SecretText message, line("AUTH XOAUTH2 ");
  message.append3("user=", credentials.user.getUtf8(), "\x01");
  message.append3("auth=Bearer ", credentials.token.getUtf8(), "\x01\x01");
  line.appendBase64(message.getString(), message.getSize());
  if (!askSecretly(line, first, sp, log)) return false;
  if (first.ok()) return true;
  // The server explains why, and waits for an answer before it refuses.
  SmtpResponse refusal;
  if (first.code == 334 && !ask("\r\n", refusal, sp, log)) return false;
  return failWith("AuthFailure");
}

bool SmtpConnImpl::auth_ntlm(const Credentials& credentials, SmtpResponse& first, SocketParams& sp, LogBase& log) {
  if (credentials.user.equalsIgnoreCaseUtf8("default")) {  // the user of this session, whom no system vouches for here
    log.LogData("alt_login_method", "LOGIN");
    return auth_login(credentials, first, sp, log);
  }
  const LogContextExitor context(log, "auth_ntlm");
  const auto failed = [&](const char* why) {
    log.LogError(why);
    return failWith("AuthFailure", "NTLM authentication failed", log);
  };
  const Ref<ClsNtlm> login = newNtlmLogin(credentials.user, credentials.password, credentials.domain);
  XString type1;
  XBurnAfterUsing type3;
  if (!login || !login->genType1(type1, log)) return failed("Failed to create the NTLM TYPE1 message.");
  if (!ask("AUTH NTLM\r\n", first, sp, log)) return false;
  if (first.code != 334) return failed("AUTH NTLM failed");
  SmtpResponse response;
  if (!ask(std::string(type1.view()) + "\r\n", response, sp, log)) return false;
  if (response.code != 334) return failed("Failed to get NTLM successful TYPE1 response from SMTP server.");
  const std::string challenge(response.challenge());
  log.LogData("NtlmChallenge", challenge.c_str());
  if (!login->genType3(XString(challenge.c_str()), type3, log)) {
    closeQuietly();  // which waits for it
    return failed("The server's NTLM challenge is of no use.");
  }
  SecretText answer(type3.view());
  if (!askSecretly(answer, response, sp, log)) return false;
  if (response.ok()) return true;
  log.LogData("response", response.text().c_str());
  return failed("Logon denied.  Check username, password, and domain");
}

}  // namespace tolvane
