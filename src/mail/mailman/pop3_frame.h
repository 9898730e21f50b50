// The frame of a MailMan's methods that talk to a POP3 server:
//
//   Pop3Frame frame(*this, "Pop3Noop", events);
//   return frame.done(frame.openSession() && frame.pop3.sendNoop(frame.sp, frame.log));
#pragma once
#include <span>
#include <string>
#include <vector>

#include "core/log/refuse.h"
#include "mail/mailman/cls_mail_man.h"
#include "mail/message/cls_email.h"

namespace tolvane {

class ClsMailMan::Pop3Frame : public CommandFrame {
 public:
  Pop3Frame(ClsMailMan& mailMan, const char* method, ProgressEvent* events)
      : CommandFrame(mailMan, method, events), pop3(mailMan.m_pop3), m_mailMan(mailMan) {}
  ~Pop3Frame() {
    if (begun()) pop3.m_unitsPerCommand = 0;
  }

  bool connect();      // without a login
  bool openSession();  // the one that is there, or a new one
  bool hasSession();   // for methods that never connect
  void autoFixPop3();  // a port and TLS settings that fit each other
  bool isAborted() { return sp.checkAborted(log) || sp.abortCheck(log); }
  bool endDeleting() {  // if that is to be now
    if (!m_mailMan.m_immediateDelete) return true;
    log.LogInfo("ImmediateDelete is true, sending QUIT command to end session.");
    return pop3.sendQuit(sp, log);
  }

  // How much the call will take: a command counts as kCommand, a message as its bytes.
  static constexpr int64_t kCommand = 20;
  void expect(int64_t total) {
    progress.progressReset(total, log);
    pop3.m_unitsPerCommand = kCommand;
  }

  template <class Result>
  auto done(Result result) {
    if (result) progress.consumeRemaining(log);
    return CommandFrame::done(result);
  }

  // ---- for several methods each, in cls_mail_man_pop3{,_fetch}.cpp. What fails has its reason in the log ----
  bool deleteAll(const std::vector<std::string>& uidls);
  bool mayLackNewMail();             // and the log says what to do
  bool isFromHere(ClsEmail& email);  // else the account of the settings has no message with its UIDL, or another one
  // An e-mail that was not fetched here has the X-UIDL of a file that was saved, or one that its sender has written.
  bool isMessage(ClsEmail& email, ClsEmail* there);
  bool isMessage(ClsEmail& email, const std::string& uidl);

  bool openFor(std::span<const std::string> uidls);  // a session that lists these messages, as far as they are there
  int32_t openWith(const XString& uidl);             // the same, and the number of the message in it, or -1
  bool fetchMime(int32_t number, DataBuffer& out);
  Ref<ClsEmail> fetchEmail(int32_t number);
  Ref<ClsEmail> fetchHeader(int32_t number, int32_t numBodyLines);

  Ref<ClsEmailBundle> newBundle();
  bool listMessages(bool needsUidls);
  bool openMailbox(std::vector<int32_t>& numbers);
  ClsEmailBundle* fetchMailbox(bool remove);  // these two give the result of the method
  ClsEmailBundle* fetchHeaders(std::span<const int32_t> numbers, int32_t numBodyLines);
  // These give the result of the method.
  ClsEmailBundle* fetchBundle(ClsStringArray* uidls, Pop3::BodyLines lines);
  ClsStringArray* fetchMimeList(ClsStringArray* uidls, bool remove);

  Pop3& pop3;

 private:
  bool prepareFetch(int32_t number, bool withUidl);
  bool isOnlyRefused();
  bool reopenFor(int32_t number, const std::string& uidl, int64_t size);
  size_t fetchAhead(std::span<const int32_t> numbers, Pop3::BodyLines lines);
  ClsEmailBundle* fetchFullEmails(std::span<const int32_t> numbers, bool remove);
  enum class Came : uint8_t { None, Some, All };
  template <class Fetch>
  Came fetchByUidl(ClsStringArray* list, Pop3::BodyLines lines, Fetch fetch);
  struct Taken {  // by the script, when the method ends
    int32_t number;
    uint32_t session;  // in which it has this number
    std::string uidl;
  };
  bool deleteTaken(const std::vector<Taken>& taken);
  template <class List>
  List* finish(const Ref<List>& list, int32_t count, bool isWhole);

  ClsMailMan& m_mailMan;
  int m_numRefused = 0;  // messages in a row
};

}  // namespace tolvane
