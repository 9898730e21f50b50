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

// Several messages: what is refused stops none of the others, but without a session there are none. In the end the
// object has the addresses of them all.
class ClsMailMan::ListOutcome {
 public:
  explicit ListOutcome(ClsMailMan& mailMan) : m_mailMan(mailMan) {}
  ListOutcome(const ListOutcome&) = delete;
  ListOutcome& operator=(const ListOutcome&) = delete;
  ~ListOutcome() {
    m_mailMan.m_badAddresses = std::move(m_bad);
    m_mailMan.m_sentToAddresses = std::move(m_sentTo);
  }

  // After each message, with its result. False: there is no use in going on.
  bool add(bool sent) {
    take(m_mailMan.m_badAddresses, m_bad);
    take(m_mailMan.m_sentToAddresses, m_sentTo);
    std::string& reason = m_mailMan.m_smtp.m_failReason;
    if (sent) return m_anySent = true;
    const bool hasNoRecipients = reason == "NoValidRecipients" || reason == "SomeBadRecipients";
    const bool goesOn = hasNoRecipients || reason == "FromFailure" || reason == "DataFailure" ||
                        reason == "RenderFailed" || reason == "Failed";
    (hasNoRecipients ? m_noRecipients : m_failure) = reason;
    if (goesOn) reason = "Success";
    return goesOn;
  }
  // One message to many: who has no mailbox is named by the lists.
  bool isSent() { return end(m_anySent ? m_failure : m_failure + m_noRecipients); }
  // Messages of their own.
  bool areAllSent() { return end(m_failure.empty() ? m_noRecipients : m_failure); }

 private:
  bool end(const std::string& failure) {
    if (!failure.empty()) m_mailMan.m_smtp.m_failReason = failure;
    return failure.empty();
  }
  static void take(std::vector<std::string>& from, std::vector<std::string>& to) {
    std::ranges::move(from, std::back_inserter(to));
    from.clear();
  }

  ClsMailMan& m_mailMan;
  std::vector<std::string> m_bad, m_sentTo;
  std::string m_failure, m_noRecipients;  // the last reasons of each kind
  bool m_anySent = false;
};

}  // namespace tolvane
