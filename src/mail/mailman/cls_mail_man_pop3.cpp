// The POP3 session of a MailMan: opening, testing and ending it, single commands, and deleting.
#include <algorithm>

#include "core/classes/cls_string_array.h"
#include "core/string/text_view.h"
#include "mail/mailman/pop3_frame.h"
#include "mail/message/cls_email.h"
#include "mail/message/cls_email_bundle.h"
#include "pki/cert/cls_cert.h"

namespace tolvane {

// ---- properties ----

bool ClsMailMan::get_IsPop3Connected() {
  const CritSecExitor lock(this);
  LogNull noLog;
  return m_pop3.isConnected(noLog);
}

int32_t ClsMailMan::get_Pop3SessionId() {
  const CritSecExitor lock(this);
  return int32_t(m_pop3.getSessionId());
}

bool ClsMailMan::get_Pop3SslServerCertVerified() {
  const CritSecExitor lock(this);
  return m_pop3.getConnection() && m_pop3.getConnection()->isServerCertVerified();
}

// ---- the frame ----

void ClsMailMan::Pop3Frame::autoFixPop3() {
  if (!m_mailMan.m_autoFix) return;
  const auto tell = [&](const char* why) {
    log.LogInfo(why);
    log.LogInfo("To prevent auto-fix, set the AutoFix property = False/0");
  };
  constexpr uint32_t kPlainPort = 110, kTlsPort = 995;
  switch (pop3.m_port) {
    case 993:
      pop3.m_port = kTlsPort;
      tell("AutoFix: Port 993 is for IMAP using implicit SSL/TLS.  Using POP3 port 995.");
      break;
    case 143:
      pop3.m_port = kPlainPort;
      tell("AutoFix: Port 143 is the standard IMAP port.  Using standard POP3 port 110.");
      break;
    case 25:
      pop3.m_port = kPlainPort;
      tell("AutoFix: Port 25 is the standard SMTP port.  Using standard POP3 port 110.");
      break;
  }
  // Whoever asked for TLS gets it, in the way that the port knows.
  if (pop3.m_port == kTlsPort && !pop3.m_ssl) {
    pop3.m_ssl = true;
    tell("AutoFix: Port 995 is the standard implicit SSL/TLS POP3 port.");
  } else if (pop3.m_port == kPlainPort && pop3.m_ssl) {
    pop3.m_ssl = false;
    pop3.m_stls = true;
    tell("AutoFix: Port 110 is for unencrypted POP3 or explicit SSL/TLS.");
  }
  if (!pop3.m_ssl || !pop3.m_stls) return;
  log.LogInfo("AutoFix: Application is requesting both implicit and explicit SSL/TLS.  Must choose one...");
  log.LogInfo("(The Pop3Stls property is for explicit SSL/TLS.  The PopSsl property is for implicit SSL/TLS.)");
  if (pop3.m_port == kTlsPort) {
    pop3.m_stls = false;
    tell("AutoFix: Port 995 is for POP3 implicit SSL/TLS.  Turning off Pop3Stls.");
  } else {
    pop3.m_ssl = false;
    tell("AutoFix: Choosing Pop3Stls for this non-standard POP3 port.");
  }
}

bool ClsMailMan::Pop3Frame::connect() {
  if (!begun()) return false;
  if (pop3.hasDeletions())
    log.LogInfo("Messages marked for deletion in the existing POP3 session will not be deleted.");
  pop3.forgetDeletions();
  const bool connected = pop3.pop3OpenConnection(sp, log);
  m_mailMan.m_connectFailReason = sp.m_failReason;
  return connected;
}

bool ClsMailMan::Pop3Frame::openSession() {
  if (!begun()) return false;
  autoFixPop3();
  const bool ready = pop3.ensureTransactionState(sp, log);
  m_mailMan.m_connectFailReason = sp.m_failReason;
  return ready || refuse("Failed to ensure transaction state.", log);
}

bool ClsMailMan::Pop3Frame::hasSession() {
  if (!begun()) return false;
  if (!pop3.isInTransaction()) return refuse("Must have a POP3 session already established.", log);
  return pop3.isSameMailbox() || refuse("The POP3 session is that of another mailbox than the settings name.", log);
}

// ---- the session ----

bool ClsMailMan::Pop3Connect(ProgressEvent* events) {
  Pop3Frame frame(*this, "Pop3Connect", events);
  if (!frame.begun()) return frame.done(false);
  frame.autoFixPop3();
  const bool connected = frame.connect();
  m_smtp.m_failReason = connected ? "Success" : "Failed";
  return frame.done(connected);
}

bool ClsMailMan::Pop3Authenticate(ProgressEvent* events) {
  Pop3Frame frame(*this, "Pop3Authenticate", events);
  if (!frame.begun()) return frame.done(false);
  const bool loggedIn = m_pop3.pop3Authenticate(frame.sp, frame.log);
  m_smtp.m_failReason = loggedIn ? "Success" : "Failed";
  return frame.done(loggedIn);
}

bool ClsMailMan::Pop3BeginSession(ProgressEvent* events) {
  Pop3Frame frame(*this, "Pop3BeginSession", events);
  return frame.done(frame.openSession());
}

bool ClsMailMan::Pop3EndSession(ProgressEvent* events) {
  Pop3Frame frame(*this, "Pop3EndSession", events);
  if (!frame.begun()) return frame.done(false);
  if (m_pop3.hasDeletions() && !frame.openSession()) return frame.done(false);  // the last session may have been lost
  if (m_pop3.isInTransaction())
    return frame.done(m_pop3.sendQuit(frame.sp, frame.log) || refuse("Failed to send QUIT", frame.log));
  frame.log.LogInfo("Not in a POP3 session, therefore there is nothing to end. (this is not an error)");
  return frame.done(true);
}

bool ClsMailMan::Pop3EndSessionNoQuit(ProgressEvent* events) {
  Pop3Frame frame(*this, "Pop3EndSessionNoQuit", events);
  if (!frame.begun()) return frame.done(false);
  m_pop3.forgetDeletions();
  if (m_pop3.isInTransaction()) {
    frame.log.LogInfo("Closing POP3 connection.  If an SSH tunnel exists, it remains open.");
    m_pop3.closePopConnection(frame.log);
  } else {
    frame.log.LogInfo("Not in a POP3 session, therefore there is nothing to end. (this is not an error)");
  }
  return frame.done(true);
}

bool ClsMailMan::Pop3Noop(ProgressEvent* events) {
  Pop3Frame frame(*this, "Pop3Noop", events);
  return frame.done(frame.openSession() && m_pop3.sendNoop(frame.sp, frame.log));
}

bool ClsMailMan::Pop3Reset(ProgressEvent* events) {
  Pop3Frame frame(*this, "Pop3Reset", events);
  if (frame.begun()) m_pop3.forgetDeletions();  // also where the settings have come to name another mailbox
  return frame.done(frame.openSession() && m_pop3.sendRset(frame.sp, frame.log));
}

bool ClsMailMan::Pop3SendRawCommand(const XString& command, const XString& charset, XString& out,
                                    ProgressEvent* events) {
  Pop3Frame frame(*this, "Pop3SendRawCommand", events);
  out.clear();
  SecretBytes bytes;
  std::string reply;
  if (!getStringBytesInCharsetName(charset, command, bytes, false, frame.log) || !frame.openSession() ||
      !m_pop3.sendRawCommand(bytes.view(), reply, frame.sp, frame.log))
    return frame.done(false);
  out.setFromUtf8N(reply.data(), reply.size());
  return frame.done(true);
}

bool ClsMailMan::VerifyPopConnection(ProgressEvent* events) {
  Pop3Frame frame(*this, "VerifyPopConnection", events);
  return frame.done(frame.connect());
}

bool ClsMailMan::VerifyPopLogin(ProgressEvent* events) {
  Pop3Frame frame(*this, "VerifyPopLogin", events);
  if (!frame.begun()) return frame.done(false);
  if (m_pop3.hasDeletions())
    frame.log.LogInfo("Messages marked for deletion in the existing POP3 session will not be deleted.");
  m_pop3.forgetDeletions();
  m_pop3.closePopConnection(frame.log);
  return frame.done(frame.openSession());
}

ClsCert* ClsMailMan::GetPop3SslServerCert() {
  MethodFrame frame(*this, "GetPop3SslServerCert");
  const Ref<Socket2> connection = m_pop3.getConnection();
  const Ref<Certificate> cert = connection ? connection->getRemoteServerCert() : Ref<Certificate>();
  return frame.done(cert ? ClsCert::createSharing(cert.get(), *getSystemCerts()) : nullptr);
}

// ---- how much there is ----

int32_t ClsMailMan::CheckMail(ProgressEvent* events) {
  Pop3Frame frame(*this, "CheckMail", events);
  const bool known = frame.openSession() && m_pop3.ensureStat(frame.sp, frame.log);
  frame.done(known);
  return known ? m_pop3.getCount() : -1;
}

int32_t ClsMailMan::GetMailboxCount(ProgressEvent* events) {
  Pop3Frame frame(*this, "GetMailboxCount", events);
  const bool known = frame.openSession() && m_pop3.ensureStat(frame.sp, frame.log);
  frame.done(known);
  return known ? m_pop3.getCount() : -1;
}

uint32_t ClsMailMan::GetMailboxSize(ProgressEvent* events) {
  Pop3Frame frame(*this, "GetMailboxSize", events);
  const bool known = frame.openSession() && m_pop3.ensureStat(frame.sp, frame.log);
  frame.done(known);
  return known ? uint32_t(std::min<int64_t>(m_pop3.getTotalSize(), INT32_MAX)) : 0;  // what scripts can read
}

int32_t ClsMailMan::GetSizeByUidl(const XString& uidl, ProgressEvent* events) {
  Pop3Frame frame(*this, "GetSizeByUidl", events);
  const int32_t number = frame.openWith(uidl);
  const bool known = number >= 0 && m_pop3.ensureSize(number, frame.sp, frame.log);
  frame.done(known);
  return known ? int32_t(std::min<int64_t>(m_pop3.getSize(number), INT32_MAX)) : 0;
}

// ---- deleting ----

bool ClsMailMan::DeleteByMsgnum(int32_t number, ProgressEvent* events) {
  Pop3Frame frame(*this, "DeleteByMsgnum", events);
  frame.log.LogDataLong("msgnum", number);
  if (!frame.hasSession()) return frame.done(false);
  frame.expect(Pop3Frame::kCommand);
  return frame.done(m_pop3.markForDelete(number, frame.sp, frame.log));
}

bool ClsMailMan::DeleteByUidl(const XString& uidl, ProgressEvent* events) {
  Pop3Frame frame(*this, "DeleteByUidl", events);
  const int32_t number = frame.openWith(uidl);
  if (number < 0) return frame.done(false);
  frame.expect(2 * Pop3Frame::kCommand);
  return frame.done(m_pop3.markForDelete(number, frame.sp, frame.log) && frame.endDeleting());
}

bool ClsMailMan::DeleteEmail(ClsEmail* email, ProgressEvent* events) {
  Pop3Frame frame(*this, "DeleteEmail", events);
  if (!checkObjectArg(email, frame.log) || !frame.isFromHere(*email)) return frame.done(false);
  StringBuffer field;
  email->getUidlUtf8(field);
  field.trimWhitespace();
  const std::string uidl(field.view());
  if (uidl.empty()) return frame.done(refuse("No X-UIDL header found", frame.log));
  frame.log.LogData("uidl", uidl.c_str());
  if (!frame.openFor({&uidl, 1})) return frame.done(false);
  if (m_pop3.hasNoUidls()) return frame.done(refuse("Failed to get message number by UIDL", frame.log));
  const int32_t number = m_pop3.lookupUidl(uidl);
  if (number < 0 && frame.mayLackNewMail()) return frame.done(false);
  if (number < 0) {
    frame.log.LogInfo("Nothing to delete, that UIDL is not in the mailbox.");
    return frame.done(true);
  }
  frame.expect(2 * Pop3Frame::kCommand);
  return frame.done(frame.isMessage(*email, uidl) && m_pop3.markForDelete(number, frame.sp, frame.log) &&
                    frame.endDeleting());
}

// UIDLs of several accounts can be the same.
bool ClsMailMan::Pop3Frame::isFromHere(ClsEmail& email) {
  const std::string itsAccount = email.getPop3Account(), account = pop3.account();
  if (itsAccount.empty() || itsAccount == account) return true;
  log.LogData("mailboxOfEmail", itsAccount.c_str());
  log.LogData("mailbox", account.c_str());
  return refuse("The e-mail is from another mailbox than that of the settings.", log);
}

bool ClsMailMan::Pop3Frame::isMessage(ClsEmail& email, ClsEmail* there) {
  if (!there || !email.getPop3Account().empty()) return there != nullptr;
  const auto field = [](ClsEmail& of, const char* name) {
    StringBuffer value;
    of.getHeaderFieldNoLog(name, value);
    return std::string(trimmedView(value.view()));
  };
  bool isNamed = false;
  for (const char* name : {"Message-ID", "Date"}) {  // one of them may have changed when the e-mail was sent on
    const std::string value = field(*there, name);
    if (!value.empty() && value == field(email, name)) return true;
    isNamed = isNamed || !value.empty();
  }
  return (!isNamed && field(*there, "Subject") == field(email, "Subject")) ||
         refuse("The message with the X-UIDL of this e-mail is another one.", log);
}

bool ClsMailMan::Pop3Frame::isMessage(ClsEmail& email, const std::string& uidl) {
  const int32_t number = email.getPop3Account().empty() ? pop3.lookupUidl(uidl) : -1;
  return number < 0 || pop3.isMarked(number) || isMessage(email, pop3.fetchSingleHeader(number, 0, sp, log).get());
}

// While messages are marked, the session can't begin anew.
bool ClsMailMan::Pop3Frame::mayLackNewMail() {
  return pop3.hasDeletions() &&
         !refuse("This session may have begun before the e-mail came. Call Pop3EndSession first.", log);
}

bool ClsMailMan::Pop3Frame::deleteAll(const std::vector<std::string>& uidls) {
  if (!openFor(uidls)) return false;
  expect(kCommand * (int64_t(uidls.size()) + 2));
  if (!pop3.ensureUidls(sp, log) || pop3.hasNoUidls()) return refuse("Failed to get UIDLs", log);
  std::vector<int32_t> numbers;
  bool knowsAll = true;
  for (const std::string& uidl : uidls) {
    const int32_t number = pop3.lookupUidl(uidl);
    if (number < 1) {
      log.LogData("uidlNotOnServer", uidl.c_str());
      knowsAll = knowsAll && !mayLackNewMail();
    } else if (!pop3.isMarked(number)) {
      numbers.push_back(number);
    }
  }
  std::ranges::sort(numbers);
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
  return pop3.markForDelete(numbers, sp, log) && endDeleting() && knowsAll;
}

bool ClsMailMan::DeleteMultiple(ClsStringArray* uidls, ProgressEvent* events) {
  Pop3Frame frame(*this, "DeleteMultiple", events);
  return frame.done(checkObjectArg(uidls, frame.log) && frame.deleteAll(textsOf(*uidls)));
}

bool ClsMailMan::DeleteBundle(ClsEmailBundle* bundle, ProgressEvent* events) {
  Pop3Frame frame(*this, "DeleteBundle", events);
  if (!checkObjectArg(bundle, frame.log)) return frame.done(false);
  std::vector<std::string> uidls;
  std::vector<Ref<ClsEmail>> emails;
  bool areAllKnown = true;
  for (int32_t i = 0, n = bundle->get_MessageCount(); i < n; ++i) {
    const Ref<ClsEmail> email = bundle->getEmailReference(i, frame.log);
    if (!email) continue;
    if (!frame.isFromHere(*email)) return frame.done(false);
    StringBuffer text;
    email->getUidlUtf8(text);
    text.trimWhitespace();
    if (!text.isEmpty()) {
      uidls.emplace_back(text.view());
      emails.push_back(email);
      continue;
    }
    areAllKnown = false;
    email->getHeaderFieldNoLog("Message-ID", text);
    frame.log.LogDataSbTrimEnd("noUidlForMsgId", text);
  }
  if (!frame.openFor(uidls)) return frame.done(false);
  for (size_t i = emails.size(); i-- > 0;) {
    if (frame.isMessage(*emails[i], uidls[i])) continue;
    areAllKnown = false;
    uidls.erase(uidls.begin() + ptrdiff_t(i));
  }
  return frame.done(frame.deleteAll(uidls) && areAllKnown);
}

}  // namespace tolvane
