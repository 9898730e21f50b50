// Logging in to an IMAP server. Untagged lines may come at any time; only the tagged one decides.
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/secret.h"
#include "mail/imap/imap_engine.h"
#include "net/login/ntlm.h"
#include "net/login/sasl.h"

namespace tolvane {

// Some ways to log in separate their fields by such characters, and a line end begins the next command.
static bool isClean(std::string_view text, LogBase& log) {
  return std::none_of(text.begin(), text.end(), [](char c) { return uint8_t(c) < ' ' || c == 127; }) ||
         refuse("A login name, password or token may not contain control characters.", log);
}

static void appendQuoted(std::string_view text, StringBuffer& out) {
  out.appendChar('"');
  for (char c : text) {
    if (c == '"' || c == '\\') out.appendChar('\\');
    out.appendChar(c);
  }
  out.appendChar('"');
}

bool _qxImap::loginImap(const XString& login, XString& password, ImapResultSet& answer, SocketParams& sp,
                        LogBase& log) {
  const LogContextExitor context(log, "loginImap");
  m_numMessages = 0;
  const SecretText secret(password.view());
  password.secureClear();
  if (noConnection(log)) return false;
  m_socket->logConnectionType(log);
  if (!isClean(login.view(), log) || !isClean(secret.view(), log)) return false;
  if (m_loginDisabled && !m_socket->isTls())
    return refuse("The IMAP server allows no LOGIN without TLS. Set the Ssl or StartTls property.", log);

  const std::string tag = nextTag();
  answer.setTag(tag);
  answer.setCommand("LOGIN");
  SecretText line(tag + " LOGIN ");
  appendQuoted(login.view(), line);
  sessionLogRequest(line.view());
  line.appendChar(' ');
  appendQuoted(secret.view(), line);
  line.appendCRLF();
  m_sentSecret.set(secret.view());
  if (!sendCommand(line.view(), sp, log)) return refuse("Failed to send LOGIN command", log);
  tellSent(tag + " LOGIN ...", sp, log);
  return getCompleteResponse(tag, answer.getArray(), sp, log);
}

// ---- AUTHENTICATE ----

// One exchange: the command, then an answer to each challenge, until the tagged line comes.
class _qxImap::Authenticate {
 public:
  Authenticate(_qxImap& imap, const char* mechanism, SocketParams& sp, LogBase& log)
      : m_imap(imap), m_mechanism(mechanism), m_log(log), m_sp(sp), m_tag(imap.nextTag()) {
    imap.sessionLogInfo("(Authenticating w/" + m_mechanism + ")");
  }

  // False: there is no challenge, since the server doesn't know the mechanism.
  bool begin(std::string_view firstAnswer = {}) {
    if (m_imap.noConnection(m_log)) return false;
    SecretText line(m_tag + " AUTHENTICATE " + m_mechanism);
    const std::string shown(line.view());
    if (!firstAnswer.empty()) {
      line.appendChar(' ');
      line.appendBase64(firstAnswer.data(), firstAnswer.size());
    }
    return send(line, firstAnswer.empty() ? shown : shown + " ...") && receive() && isChallenge();
  }
  // What is shown stands for the line in all logs.
  bool answer(std::string_view bytes, const char* shown) {
    SecretText line;
    line.appendBase64(bytes.data(), bytes.size());
    return send(line, shown) && receive();
  }
  bool answerBase64(const XString& text, const char* shown) {
    SecretText line(text.view());
    return send(line, shown) && receive();
  }

  bool isChallenge() const { return m_line.beginsWith("+"); }
  std::string_view challenge() const { return trimmedView(m_line.view().substr(1)); }
  const StringBuffer& line() const { return m_line; }
  const std::string& tag() const { return m_tag; }
  // A server that still waits for an answer would take the next command for it.
  bool hasEnded() {
    if (isChallenge()) m_imap.closeQuietly();
    return !isChallenge();
  }
  bool isOK() {
    if (!hasEnded()) return false;
    m_log.LogDataSbTrimmed("serverResponse", m_line);
    return beginsNoCase(trimmedView(m_line.view().substr(std::min<size_t>(m_tag.size(), m_line.getSize()))), "OK");
  }

 private:
  bool failed() {
    const std::string why = "Authenticating w/" + m_mechanism + " FAILED (" + std::to_string(m_step) + ")";
    m_imap.sessionLogError(why);
    return refuse(why.c_str(), m_log);
  }

  bool send(StringBuffer& line, const std::string& shown) {
    ++m_step;
    m_imap.sessionLogRequest(shown + "\r\n");
    m_imap.m_sentSecret.note(line.view(), shown != line.view());
    line.appendCRLF();
    if (!m_imap.sendCommand(line.view(), m_sp, m_log)) return failed();
    m_imap.tellSent(shown, m_sp, m_log);
    return true;
  }

  bool receive() {
    ++m_step;
    const std::string prefix = m_tag + " ";
    m_imap.sessionLogResponseStart();
    do {
      if (!m_imap.getAnswer(m_line, m_sp, m_log)) return failed();
      m_imap.tellReceived(m_line, m_sp, m_log);
    } while (!isChallenge() && !m_line.beginsWith(prefix.c_str()));
    return true;
  }

  _qxImap& m_imap;
  const std::string m_mechanism;
  LogBase& m_log;
  SocketParams& m_sp;
  const std::string m_tag;
  StringBuffer m_line;  // the last one
  int m_step = 0;
};

static bool notImplemented(const char* mechanism, const StringBuffer& line, LogBase& log) {
  log.LogDataSbTrimmed("response", line);
  return refuse((std::string(mechanism) + " not implemented by this IMAP server.").c_str(), log);
}

bool _qxImap::authenticatePlain(const XString& authzId, const XString& login, XString& password, ImapResultSet& answer,
                                SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "authenticatePlain");
  SecretBytes credentials;
  for (const XString* text : {&authzId, &login, static_cast<const XString*>(&password)}) {
    if (!isClean(text->view(), log)) return false;
    if (text != &authzId) credentials.appendChar(0);
    credentials.append(text->view());
  }
  password.secureClear();
  Authenticate exchange(*this, "PLAIN", sp, log);
  answer.setTag(exchange.tag());
  answer.setCommand("AUTHENTICATE");
  const bool asked = exchange.begin();
  const bool done = asked && exchange.answer(credentials.view(), "(Sending AuthzId/Login/Password in Base64 encoding)");
  answer.getArray().appendString(exchange.line().getString());
  if (!asked && !exchange.line().isEmpty()) {
    log.LogDataSbTrimmed("response", exchange.line());
    log.LogError("Unexpected response from AUTHENTICATE PLAIN command.");
  }
  return done && exchange.hasEnded();
}

bool _qxImap::xoauth2Imap(const XString& login, XString& accessToken, ImapResultSet& answer, SocketParams& sp,
                          LogBase& log) {
  const LogContextExitor context(log, "xoauth2Imap");
  m_numMessages = 0;
  if (!isClean(login.view(), log) || !isClean(accessToken.view(), log)) return false;
  SecretBytes credentials("user=");
  credentials.append(login.view());
  credentials.append(
      "\x01"
      "auth=Bearer ");
  credentials.append(accessToken.view());
  credentials.append("\x01\x01");
  accessToken.secureClear();

  Authenticate exchange(*this, "XOAUTH2", sp, log);
  answer.setTag(exchange.tag());
  answer.setCommand("AUTHENTICATE");
  bool done = true;
  if (exchange.begin(credentials.view())) {  // what is wrong; the tagged line follows an empty answer
    answer.getArray().appendString(exchange.line().getString());
    done = exchange.answer({}, "") || refuse("Failed to send empty XOAUTH2 response", log);
  }
  answer.getArray().appendString(exchange.line().getString());
  return done && !exchange.line().isEmpty() && exchange.hasEnded();
}

bool _qxImap::authenticateCramMd5(const XString& login, XString& password, StringBuffer& response, SocketParams& sp,
                                  LogBase& log) {
  const LogContextExitor context(log, "authenticateCramMd5");
  const SecretText secret(password.view());
  password.secureClear();
  if (!isClean(login.view(), log)) return false;
  Authenticate exchange(*this, "CRAM-MD5", sp, log);
  const bool asked = exchange.begin();
  if (!asked) {
    response.appendSb(exchange.line());
    return notImplemented("CRAM-MD5", exchange.line(), log);
  }
  DataBuffer challenge;
  // The server refuses an answer to half of it.
  challenge.appendEncoded(std::string(exchange.challenge()).c_str(), "base64").anyway();
  StringBuffer text;
  cramMd5Response(login.view(), secret.view(), challenge, text);
  const bool answered = exchange.answer(text.view(), "(Sending CRAM-MD5 response)");
  response.appendSb(exchange.line());
  return answered && exchange.isOK();
}

bool _qxImap::authenticateDigestMd5(const XString& login, XString& password, StringBuffer& response, SocketParams& sp,
                                    LogBase& log) {
  const LogContextExitor context(log, "authenticateDigestMd5");
  const SecretText secret(password.view());
  password.secureClear();
  if (!isClean(login.view(), log)) return false;
  Authenticate exchange(*this, "DIGEST-MD5", sp, log);
  const bool asked = exchange.begin();
  response.setStringSb(exchange.line());
  if (!asked) return notImplemented("DIGEST-MD5", exchange.line(), log);
  StringBuffer text, expected;
  if (!digestMd5_calc(login.view(), secret.view(), "AUTHENTICATE", "imap", exchange.challenge(), text, expected, log)) {
    closeQuietly();  // the server waits for an answer
    return false;
  }
  bool answered = exchange.answer(text.view(), "(Sending DIGEST-MD5 response)");
  if (answered && exchange.isChallenge()) {
    // Now the server proves that it knows the password too. Half of the proof is none.
    DataBuffer proof;
    proof.appendEncoded(std::string(exchange.challenge()).c_str(), "base64").anyway();
    const std::string rspauth = "rspauth=" + std::string(expected.view());
    if (!constantTimeEquals(proof.getData(), proof.getSize(), rspauth.data(), rspauth.size())) {
      closeQuietly();
      return refuse("DIGEST-MD5 server response is not valid.", log);
    }
    answered = exchange.answer({}, "");
  }
  response.setStringSb(exchange.line());
  return answered && exchange.isOK();
}

bool _qxImap::authenticateNTLM(const XString& login, XString& password, const XString& domain, StringBuffer& response,
                               SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "authenticateNTLM");
  const Ref<ClsNtlm> ntlm = newNtlmLogin(login, password, domain);
  password.secureClear();
  XString type1;
  XBurnAfterUsing type3;
  if (!ntlm || !ntlm->genType1(type1, log)) return false;
  Authenticate exchange(*this, "NTLM", sp, log);
  bool asked = exchange.begin();
  if (asked) asked = exchange.answerBase64(type1, type1.getUtf8()) && exchange.isChallenge();
  response.setString(trimmedView(exchange.line().view()));
  if (!asked) return notImplemented("NTLM", exchange.line(), log);
  if (!ntlm->genType3(XString(std::string(exchange.challenge()).c_str()), type3, log)) {
    closeQuietly();  // the server waits for it
    return refuse("Failed to generate NTLM Type 3 message.", log);
  }
  const bool answered = exchange.answerBase64(type3, "(Sending NTLM Type 3 message)");
  response.setString(trimmedView(exchange.line().view()));
  return answered && exchange.isOK();
}

}  // namespace tolvane
