// The SMTP client of a MailMan: its settings, and one session that lasts from call to call. A session is used again as
// long as it belongs to the same server and login and is as safe as the settings ask for.
//
//   SmtpConnImpl smtp(tlsSettings);
//   smtp.m_host = "mail.example.com";
//   if (!smtp.smtpConnectAndAuthenticate(false, sp, log)) return false;
//   SmtpSend mail;  // sender, recipients, message
//   smtp.sendSmtpEmail(mail, sp, log);
//
// Nothing from outside adds a command: a line with line ends within it is refused, unless the script sends it as it is.
// A reply that does not come, or is none, ends the session, so that no command reads the answer to an earlier one.
// Passwords and tokens stand in no log.
//
// Used with the lock of its owner, which is free while the session waits for the server.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/bytes/secure_data.h"
#include "core/log/session_log.h"
#include "core/string/xstring.h"
#include "net/connection/socket2.h"
#include "net/login/sent_secret.h"

namespace tolvane {

class _clsTls;

// One reply, of one or several lines.
struct SmtpResponse {
  uint32_t code = 0;
  std::vector<std::string> lines;  // with their line ends

  bool ok() const { return code >= 200 && code < 300; }
  std::string text() const;            // all lines, without white space at the end
  std::string_view challenge() const;  // what a login asks for, behind the code of the first line
  bool mentions(const char* word) const;
};

// One message on its way, and how it went.
struct SmtpSend {
  std::string sender;  // may be empty, as in reports
  std::vector<std::string> recipients;
  std::string_view message;    // lent, with any line ends
  bool verifyOnly = false;     // asks for the recipients, and sends nothing
  bool pipelining = true;      // if the server knows it
  bool allOrNone = false;      // one refused recipient stops the message
  int64_t progressAmount = 0;  // what the whole of it stands for
  // A message that others have finished. What a draft tells of hidden recipients and of our settings stays here.
  void takeFinished(std::string_view mime);
  std::string cleaned;  // the message, if it had to be changed

  std::vector<std::string> accepted, rejected;  // recipients; each run adds its own
  std::vector<std::string> postponed;           // of the last run: the server takes them with another message
  uint32_t numAccepted = 0;                     // of the last run
  bool connectionDropped = false;               // by the server, before it had the message: another session may do
};

class SmtpConnImpl {
 public:
  explicit SmtpConnImpl(_clsTls& settings) : m_settings(settings) {}  // proxies, TLS and socket options
  SmtpConnImpl(const SmtpConnImpl&) = delete;
  SmtpConnImpl& operator=(const SmtpConnImpl&) = delete;
  ~SmtpConnImpl();  // says goodbye

  // ---- settings ----
  std::string m_host = "localhost";
  uint32_t m_port = 25;
  bool m_ssl = false;                 // TLS from the first byte on
  bool m_startTls = false;            // TLS before anything else is said, or no session
  bool m_startTlsIfPossible = false;  // TLS if the server offers it
  bool m_autoRset = false;            // before a session is used again
  std::string m_heloHostname;         // empty: the name of this machine
  XString m_userName, m_loginDomain;
  XBurnAfterUsing m_accessToken;
  std::string m_authMethod;  // in capitals; empty: the best one that the server has. NONE: no login
  MaxWait m_readTimeout = MaxWait::ms(30000);
  uint32_t m_sendBufferSize = 32767;
  std::string m_sentMailLog;  // a file that gets each message
  std::string m_dsnNotify, m_dsnEnvid, m_dsnRet;
  void setPassword(const XString& password);
  void getPassword(XString& out) const;
  void copySettingsFrom(const SmtpConnImpl& other, bool withLogin);

  // ---- outcomes ----
  std::string m_failReason = "Success";
  uint32_t m_lastStatus = 0;  // the code of the last reply
  StringBuffer m_sessionLog;
  bool isDsnSupported() const { return m_server.dsn; }
  void setFailReason(bool ok);  // at the end of a public method

  // ---- the session: smtp_conn.cpp ----
  bool smtpConnect(SocketParams& sp, LogBase& log);  // up to the server's list of extensions
  bool smtpConnectAndAuthenticate(bool noAuth, SocketParams& sp, LogBase& log);
  bool isAuthenticated() const { return m_authenticated; }
  bool isConnected(LogBase& log);
  bool smtpNoop(SocketParams& sp, LogBase& log);
  bool smtpRset(SocketParams& sp, LogBase& log);  // keeps the outcome of what was before it
  bool smtpRawCommand(std::string_view command, SmtpResponse& reply, SocketParams& sp, LogBase& log);  // not checked
  bool sendQuit(ProgressMonitor* monitor, LogBase& log);
  void closeSmtpConnection(LogBase& log);
  void closeQuietly();
  const Ref<Socket2>& getConnection() const { return m_connection; }

  // ---- logging in: smtp_auth.cpp ----
  bool smtpAuthenticate(SocketParams& sp, LogBase& log);

  // ---- sending: smtp_send.cpp ----
  bool sendSmtpEmail(SmtpSend& send, SocketParams& sp, LogBase& log);

 private:
  // What a server says that it can do.
  struct Extensions {
    bool pipelining = false, startTls = false, dsn = false;
    uint32_t logins = 0;  // bits of Login
  };
  enum Login : uint32_t {
    kXOAuth2 = 1,
    kLogin = 2,
    kNtlm = 4,
    kMsn = 8,
    kCramMd5 = 16,
    kPlain = 32,
    kDigestMd5 = 64,
    kGssApi = 128,
    kKerberosV4 = 256,
    kAnonymous = 512,
  };
  struct Credentials;
  struct Mechanism;
  struct Envelope {
    std::vector<std::string> commands;           // the sender's, then one for each recipient
    std::vector<const std::string*> recipients;  // those that have one
  };

  // ---- commands and replies: smtp_reply.cpp ----
  static constexpr std::string_view kMask = "{PasswordOrCredentials}";  // stands in all logs for them
  // Lines with their ends. All of these fail, and end the session, when the server has spoken without being asked.
  bool sendCmdToSmtp(const std::string& command, SocketParams& sp, LogBase& log);
  bool sendCommands(std::span<const std::string> commands, SocketParams& sp, LogBase& log);
  bool sendRaw(std::string_view bytes, std::string_view logged, SocketParams& sp, LogBase& log);
  bool readSmtpResponse(SmtpResponse& response, SocketParams& sp, LogBase& log);
  bool ask(const std::string& command, SmtpResponse& response, SocketParams& sp, LogBase& log);
  // With a password or the like in the line, which comes without its end and is wiped.
  bool askSecretly(SecretText& line, SmtpResponse& response, SocketParams& sp, LogBase& log);
  bool failWith(const char* reason) {
    m_failReason = reason;
    return false;
  }
  bool failWith(const char* reason, const char* why, LogBase& log);
  void noteFailure(const SocketParams& sp);  // of a send or a receive

  bool connectionIsReady(SocketParams& sp, LogBase& log);
  bool openSession(SocketParams& sp, LogBase& log);
  bool smtpSocketConnect(SocketParams& sp, LogBase& log);
  bool smtpGreeting(SocketParams& sp, LogBase& log);
  bool greetServer(SocketParams& sp, LogBase& log);  // EHLO, or else HELO
  bool ehloCommand(bool useHelo, uint32_t& code, SocketParams& sp, LogBase& log);
  void readExtensions(const SmtpResponse& response);
  std::string heloLine(const char* command) const;
  bool startTLS(bool skipEhlo, bool& rejected, SocketParams& sp, LogBase& log);
  bool autoStartTls(SocketParams& sp, LogBase& log);
  std::string identity() const;  // of the settings that a session belongs to
  void forgetSession();

  bool chooseLogin(const Credentials& credentials, SocketParams& sp, LogBase& log);
  uint32_t allowedLogins(LogBase& log) const;
  bool auth_login(const Credentials& credentials, SmtpResponse& first, SocketParams& sp, LogBase& log);
  bool auth_plain(const Credentials& credentials, SmtpResponse& first, SocketParams& sp, LogBase& log);
  bool auth_cram_md5(const Credentials& credentials, SmtpResponse& first, SocketParams& sp, LogBase& log);
  bool auth_xoauth2(const Credentials& credentials, SmtpResponse& first, SocketParams& sp, LogBase& log);
  bool auth_ntlm(const Credentials& credentials, SmtpResponse& first, SocketParams& sp, LogBase& log);

  bool makeEnvelope(SmtpSend& send, Envelope& envelope, LogBase& log);
  bool sendEnvelope(SmtpSend& send, const Envelope& envelope, SocketParams& sp, LogBase& log);
  bool noteRecipient(const std::string& recipient, uint32_t code, SmtpSend& send, SocketParams& sp, LogBase& log);
  void appendSentMail(std::string_view message, char* block, size_t size) const;
  bool sendDataToSmtp(SmtpSend& send, SocketParams& sp, LogBase& log);

  _clsTls& m_settings;
  mutable DataBuffer m_passwordKey;
  qxSecureString m_password;

  Ref<Socket2> m_connection;
  std::string m_sessionIdentity;    // a digest; empty without a session
  std::string m_sessionAuthMethod;  // the setting, as it was when the session began
  Extensions m_server;
  bool m_authenticated = false;
  bool m_loginIsAsked = false;  // by the last reply to a raw command
  SentSecret m_sentSecret;
  int64_t m_lastActivityMs = 0;
};

}  // namespace tolvane
