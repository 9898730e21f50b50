// The frame of a MailMan's methods that talk to an SMTP server: SmtpFailReason tells how the call ended.
#pragma once
#include <algorithm>
#include <iterator>
#include <utility>

#include "mail/mailman/cls_mail_man.h"

namespace tolvane {

class ClsMailMan::SmtpFrame : public CommandFrame {
 public:
  SmtpFrame(ClsMailMan& mailMan, const char* method, ProgressEvent* events)
      : CommandFrame(mailMan, method, events), m_smtp(mailMan.m_smtp) {
    if (begun()) m_smtp.m_failReason = "Success";
  }
  bool done(bool ok) {
    if (begun()) m_smtp.setFailReason(ok);
    if (ok) progress.consumeRemaining(log);
    return CommandFrame::done(ok);
  }
  bool failed(const char* reason, const char* why) {
    m_smtp.m_failReason = reason;
    log.LogError(why);
    return done(false);
  }

 private:
  SmtpConnImpl& m_smtp;
};

// Collects the address lists of several messages. In the end the object has them all.
class ClsMailMan::ListOutcome {
 public:
  explicit ListOutcome(ClsMailMan& mailMan) : m_mailMan(mailMan) {}
  ListOutcome(const ListOutcome&) = delete;
  ListOutcome& operator=(const ListOutcome&) = delete;
  ~ListOutcome() {
    m_mailMan.m_badAddresses = std::move(m_bad);
    m_mailMan.m_sentToAddresses = std::move(m_sentTo);
  }
  void add() {
    take(m_mailMan.m_badAddresses, m_bad);
    take(m_mailMan.m_sentToAddresses, m_sentTo);
  }

 private:
  static void take(std::vector<std::string>& from, std::vector<std::string>& to) {
    std::ranges::move(from, std::back_inserter(to));
    from.clear();
  }

  ClsMailMan& m_mailMan;
  std::vector<std::string> m_bad, m_sentTo;
};

}  // namespace tolvane
