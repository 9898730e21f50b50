// Connecting, logging in and out, and IDLE.
#include <algorithm>

#include "core/call/set_for_now.h"
#include "core/classes/cls_secure_string.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/imap/imap_frame.h"
#include "platform/socket_api.h"

namespace tolvane {

using Needs = ImapFrame::Needs;

// A provider whose mailboxes are separated by "/", and who talks to nobody without TLS.
static constexpr char kWebmailDomain[] = "gmail.com", kWebmailHost[] = "imap.gmail.com";

// What a server says that has logged the client in already, as by its certificate. It takes no login then.
static constexpr char kLoggedIn[] = "* PREAUTH";

// ---- connecting ----

void ClsImap::autoFixConnectSettings(const XString& host, LogBase& log) {
  // Without AutoFix the port and both TLS flags stay as the application set them. With it the
  // steps below run in order, and each sees the port the one before has left.
  if (!m_autoFix) return;
  const auto tell = [&](const char* what) {
    log.LogInfo(what);
    log.LogInfo("To prevent auto-fix, set the AutoFix property = False/0");
  };
  bool& ssl = m_engine.m_ssl;
  bool& startTls = m_engine.m_startTls;
  if (m_port == 995) {
    tell("AutoFix: Port 995 is for POP3 over SSL/TLS.  Using standard IMAP SSL/TLS port 993.");
    m_port = 993;
  } else if (m_port == 110) {
    tell("AutoFix: Port 110 is for POP3.  Using standard IMAP port 143.");
    m_port = 143;
  }
  if (m_port == 993) {
    // The log speaks only when a flag really changes. The two assignments run anyway, since on 993
    // TLS starts with the connection and a STARTTLS command would have no place.
    if (!ssl || startTls) tell("AutoFix: IMAP port 993 is traditionally for implicit SSL/TLS.");
    ssl = true;
    startTls = false;
  } else if (m_port == 143 && ssl) {  // whoever wants TLS gets it
    tell("AutoFix: IMAP port 143 is traditionally NOT for implicit SSL/TLS.");
    // Port 143 begins in plain text, so TLS moves from the start of the connection to STARTTLS.
    // When m_ssl is off, neither flag is touched here.
    ssl = false;
    startTls = true;
  }
  // This test stands last because it has to win over the step above: port 143 with m_ssl set has
  // just become 143 with STARTTLS, and for this one host it now ends as 993 with implicit TLS. The
  // name must match as a whole, apart from case.
  if (m_port == 143 && sameNoCase(host.view(), kWebmailHost)) {
    log.LogError("This provider does not allow unencrypted connections. Changing the settings to TLS.");
    log.LogInfo("To prevent auto-fix, set the AutoFix property = False/0");
    m_port = 993;
    ssl = true;
    startTls = false;
  }
}

// True means that the port is refused and the reason logged. Since autoFixConnectSettings runs
// first, 110 and 995 get here only with AutoFix off, while 25, 465 and 587 are refused either way.
static bool isPortOfOthers(uint32_t port, LogBase& log) {
  static constexpr struct {
    uint32_t port;
    const char* why;
  } kPorts[] = {{587, "Port 587 is the SMTP port, not IMAP."},
                {25, "Port 25 is the SMTP port, not IMAP."},
                {110, "Port 110 is the POP3 port, not IMAP."},
                {995, "Port 995 is the POP3 SSL/TLS port, not IMAP."},
                {465, "Port 465 is the SMTP SSL/TLS port, not IMAP."}};
  for (const auto& other : kPorts) {
    if (port != other.port) continue;
    log.LogError(other.why);
    log.LogError(
        "An IMAP client must connect to the IMAP service.  (The client and server must speak the same protocol.)");
    return true;
  }
  return false;
}

bool ClsImap::connectInner(const XString& host, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "connectInner");
  autoFixConnectSettings(host, log);
  // The flag below is raised before the attempt, so that a connection that failed half-way is also
  // closed by the next call. The very first call has nothing to close.
  if (m_connectedBefore) m_engine.disconnectIfConnected(sp);
  m_connectedBefore = true;
  // Nothing of the last session counts for the next one.
  forgetSelection();
  m_connectedToHost.clear();
  m_loggedInUser.clear();
  m_rawAuthenticated = false;
  if (isPortOfOthers(m_port, log)) return false;
  const bool isWebmail = findNoCase(host.view(), kWebmailDomain) != std::string_view::npos;
  // True only with AutoFix off, as autoFixConnectSettings turns m_ssl on for 993. The known
  // provider is corrected even so; for other hosts the setting stands and the log warns.
  if (m_port == 993 && !m_engine.m_ssl) {
    if (isWebmail) {
      m_engine.m_ssl = true;
    } else {
      log.LogInfo("Warning: Port 993 is normally SSL. Set the imap.Ssl property = True");
    }
  }
  if (isWebmail) m_separatorChar.setString("/");
  m_greeting.clear();
  StringBuffer greeting;
  const bool connected = m_engine.connectToImapServer(host, m_port, greeting, *this, sp, log);
  // Greeting and last response are stored before the result is looked at, so the application can
  // read what the server said when it turned the client away.
  m_greeting.setStringSb(greeting);
  setLastResponse(greeting.view());
  // Set back before noteCapabilities runs, so that what the last server could do isn't credited to
  // this one.
  m_hasUidPlus = false;
  noteCapabilities();
  if (!connected) return refuse("connect failed.", log);
  // Behind STARTTLS a greeting counts for nothing.
  m_rawAuthenticated = beginsNoCase(greeting.view(), kLoggedIn) && (m_engine.m_ssl || !m_engine.m_startTls);
  m_connectedToHost.setStringSb(host.getUtf8Sb());
  return true;
}

bool ClsImap::Connect(const XString& host, ProgressEvent* events) {
  ImapFrame frame(*this, "Connect_Imap", events);
  return frame.done(frame.begun() && connectInner(host, frame.sp, frame.log));
}

bool ClsImap::Disconnect(ProgressEvent* events) {
  // Has to come before the frame, as the ring does in IdleDone: a call that still waits would
  // otherwise hold this one up.
  endWaits();
  ImapFrame frame(*this, "Disconnect", events);
  frame.quiet();
  if (frame.begun()) {
    m_engine.disconnect(frame.sp, frame.log);
  } else {
    m_engine.closeQuietly();  // the call that is in the way ends with it
  }
  forgetSelection();
  m_connectedToHost.clear();
  m_loggedInUser.clear();
  return true;
}

bool ClsImap::IsConnected() {
  const CritSecExitor lock(this);
  LogNull noLog;
  return m_engine.isConnected(noLog);
}

bool ClsImap::IsLoggedIn() {
  const CritSecExitor lock(this);
  LogNull noLog;
  return isLoggedIn() && m_engine.isConnected(noLog);
}

bool ClsImap::CheckConnection() {
  MethodFrame frame(*this, "CheckConnection");
  frame.quiet();
  const bool connected = m_engine.isConnected(frame.log);
  frame.log.LogInfo(connected ? "Connected" : "Not connected");
  return connected;
}

// ---- logging in and out ----

bool ClsImap::authenticate(const XString& login, XString& password, SocketParams& sp, LogBase& log) {
  const StringBuffer method(m_authMethod.view());
  ImapResultSet answer;
  StringBuffer response;
  // Two kinds of engine call are told apart here. Those that fill a result set go through judged,
  // where the server's tagged line has the last word; those that give back plain text go through
  // told, where the engine's own verdict stands and the text is only stored.
  const auto judged = [&](bool answered) {  // by its tagged line
    setLastResponseLines(answer);
    return answered && answer.isOK(true, log);
  };
  const auto told = [&](bool accepted) {
    setLastResponse(response.view());
    return accepted;
  };
  const auto is = [&](const char* name) { return method.equalsIgnoreCase(name); };
  bool ok;
  if (is("CRAM-MD5")) {
    ok = told(m_engine.authenticateCramMd5(login, password, response, sp, log));
  } else if (is("DIGEST-MD5")) {
    ok = told(m_engine.authenticateDigestMd5(login, password, response, sp, log));
  } else if (is("PLAIN")) {
    XString authzId;
    authzId.copyFromX(m_authzId);
    ok = judged(m_engine.authenticatePlain(authzId, login, password, answer, sp, log));
  } else if (method.containsSubstringNoCase("OAUTH2")) {
    ok = judged(m_engine.xoauth2Imap(login, password, answer, sp, log));
  } else if (is("NTLM") && !login.isEmpty() && !login.equalsIgnoreCaseUtf8("default")) {
    // An NTLM login with an empty name or the name "default" doesn't come here but falls through
    // to LOGIN below.
    XString domain;
    domain.copyFromX(m_domain);
    ok = told(m_engine.authenticateNTLM(login, password, domain, response, sp, log));
  } else {
    // The branch for each remaining method name, an empty or unknown one included: all of them use
    // the LOGIN command.
    if (is("NTLM")) {  // as the user of this session, whom no package here can log in
      log.LogError("NTLM package not found.");
      log.LogInfo("Re-trying with LOGIN method...");
    }
    ok = judged(m_engine.loginImap(login, password, answer, sp, log));
    if (is("NTLM")) ok ? log.LogInfo("LOGIN method successful.") : log.LogError("LOGIN method failed.");
  }
  if (ok) m_loggedInUser.setStringSb(login.getUtf8Sb());  // else the session is as it was
  // A server may announce other capabilities once the client has logged in, so they are noted
  // anew.
  noteCapabilities();
  return ok;
}

bool ClsImap::loginX(const XString& login, XString& password, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "loginX");
  if (log.m_verboseLogging) log.LogDataX("login", login);
  log.LogDataSbTrimmed("greeting", m_greeting);
  // The NONE branch below raises the same flag, so the greeting has to tell a server's own login
  // from the application's choice. After NONE, a second Login against an ordinary greeting goes on
  // past this test.
  if (m_rawAuthenticated && beginsNoCase(m_greeting.view(), kLoggedIn)) {
    log.LogInfo("The server has logged this connection in already.");
    return true;
  }
  m_rawAuthenticated = false;
  if (m_authMethod.equalsIgnoreCase("NONE")) {
    log.LogInfo("The app chose to bypass authentication...");
    log.LogInfo("(This means your app must've set the Imap.AuthMethod property equal to NONE)");
    m_rawAuthenticated = true;
    return true;
  }
  return authenticate(login, password, sp, log);
}

bool ClsImap::Login(const XString& login, const XString& password, ProgressEvent* events) {
  ImapFrame frame(*this, "Login", events);
  // loginX takes the password by non-const reference, so the caller's const one is copied into an
  // object that lives only as long as this call.
  XBurnAfterUsing copy;
  copy.copyFromX(password);
  return frame.done(frame.begun() && loginX(login, copy, frame.sp, frame.log));
}

bool ClsImap::LoginSecure(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events) {
  ImapFrame frame(*this, "LoginSecure", events);
  XBurnAfterUsing name, copy;
  return frame.done(frame.begun() && checkObjectArg(login, frame.log) && checkObjectArg(password, frame.log) &&
                    login->getSecureString(name, frame.log) && password->getSecureString(copy, frame.log) &&
                    loginX(name, copy, frame.sp, frame.log));
}

bool ClsImap::Logout(ProgressEvent* events) {
  ImapFrame frame(*this, "Logout", events);
  frame.quiet();
  if (!frame.begun()) return false;
  // Dropped before the command goes out, so a logout that fails also leaves neither selection nor
  // user behind.
  forgetSelection();
  m_loggedInUser.clear();
  StringBuffer response;
  const bool answered = m_engine.logout(response, frame.sp, frame.log);
  setLastResponse(response.view());
  return answered;
}

// ---- small commands ----

bool ClsImap::Capability(XString& out, ProgressEvent* events) {
  ImapFrame frame(*this, "Capability", events);
  if (!frame.begun()) return frame.done(false);
  ImapResultSet answer;
  const bool answered = m_engine.simpleCommand("CAPABILITY", answer, frame.sp, frame.log);
  setLastResponseLines(answer);
  noteCapabilities();
  return frame.done(judge(answered, answer, "imapCapabilityResponse", frame.log) && out.setFromSbUtf8(m_lastResponse));
}

bool ClsImap::HasCapability(const XString& name, const XString& capabilityResponse) {
  MethodFrame frame(*this, "HasCapability");
  frame.quiet();
  if (frame.log.m_verboseLogging) {
    frame.log.LogDataX("name", name);
    frame.log.LogDataX("capabilityResponse", capabilityResponse);
  }
  ImapCursor words(capabilityResponse.view());
  while (!words.atEnd()) {
    std::string_view word = words.word();
    if (sameNoCase(word, name.view())) return true;
    // An empty word means that the cursor stands on something that isn't a word. Parentheses are
    // stepped over; at anything else the search ends, as the cursor would not move on.
    if (word.empty() && !words.skip('(') && !words.skip(')')) break;
  }
  return false;
}

bool ClsImap::Noop(ProgressEvent* events) {
  ImapFrame frame(*this, "Noop", events, Needs::Login);
  if (!frame.begun()) return frame.done(false);
  ImapResultSet answer;
  const bool answered = m_engine.simpleCommand("NOOP", answer, frame.sp, frame.log);
  setLastResponseLines(answer);
  return frame.done(judge(answered, answer, "imapNoopResponse", frame.log));
}

// ---- IDLE ----

bool ClsImap::IdleStart(ProgressEvent* events) {
  ImapFrame frame(*this, "IdleStart", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done(false);
  ImapResultSet answer;
  // A server sends the tagged line of IDLE only after DONE, so there is nothing to judge yet and
  // the engine's verdict stands; judge comes in IdleDone.
  const bool idling = m_engine.idleStart(answer, frame.sp, frame.log);
  setLastResponseLines(answer);
  return frame.done(idling);
}

static constexpr char kNotIdling[] = "Not in the IDLE state. Make sure the call to IdleStart succeeded.";

bool ClsImap::IdleCheck(int32_t timeoutMs, XString& out, ProgressEvent* events) {
  ImapFrame frame(*this, "IdleCheck", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done(false);
  if (!m_engine.m_idling) return frame.done(refuse(kNotIdling, frame.log));
  // While this call waits, m_idleWait leads to its wake-up, which IdleDone rings. Being declared
  // after the frame, this object is undone before the frame goes.
  const SetForNow wait(m_idleWait, frame.sp.m_wakeUp);
  return frame.done(m_engine.idleCheck(MaxWait::ms(timeoutMs), out, frame.sp, frame.log));
}

bool ClsImap::IdleDone(ProgressEvent* events) {
  {
    // The lock covers only the test and the ring and is let go before the frame is built. With no
    // IdleCheck waiting m_idleWait is null and nothing is rung.
    const CritSecExitor lock(this);
    if (m_idleWait) m_idleWait->ring();  // else this call would wait just as long
  }
  ImapFrame frame(*this, "IdleDone", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done(false);
  if (!m_engine.m_idling) return frame.done(refuse(kNotIdling, frame.log));
  ImapResultSet answer;
  const bool answered = m_engine.idleDone(answer, frame.sp, frame.log);
  setLastResponseLines(answer);
  return frame.done(judge(answered, answer, "imapIdleDoneResponse", frame.log));
}

}  // namespace tolvane
