// Tells what kind of automatic message an e-mail is, if any: a bounce, an answer that nobody wrote, a notice. It goes
// by the fields and reports that programs write, and by hundreds of phrases. An object serves one examination.
#pragma once
#include <string>
#include <string_view>

#include "core/string/xstring.h"
#include "mail/bounce/phrase_text.h"

namespace tolvane {

class Email2;
class LogBase;
class SystemCerts;

enum BounceType : uint8_t {
  kNoBounce = 0,
  kHardBounce = 1,
  kSoftBounce = 2,
  kGeneralBounce = 3,
  kSenderBlocked = 5,
  kAutoReply = 6,
  kTransientStatus = 7,
  kUnsubscribeRequest = 9,
  kVirusNotice = 10,
  kSuspectedBounce = 11,
  kChallenge = 12,
  kReadNotice = 14,
  kFeedbackReport = 15,
};
const char* bounceTypeDescription(int type);

class BounceCheck {
 public:
  BounceCheck(const Email2& email, SystemCerts& certs, LogBase& log) : m_email(email), m_certs(certs), m_log(log) {}

  BounceType checkEmailInner();
  std::string_view address() const { return m_address; }   // whom the message is about
  std::string_view data() const { return m_data.view(); }  // the text that decided

 private:
  void prepareFields();
  std::string buildBounceData() const;
  BounceType runChecks();
  BounceType checkSpecialCases1();
  BounceType checkMultipartReport();
  BounceType typeOfStatus(const char* label);
  BounceType checkSpecialSubjects();
  BounceType checkSubjectList();
  BounceType checkFromAddrList();
  BounceType checkSpecialCases2();
  BounceType checkSpecialCases3();
  BounceType checkEmailBody();
  BounceType scanBody();
  BounceType findRecipient();
  BounceType checkAttachedMessage();
  BounceType matchRuleTable();
  bool isAutoReply();
  void readReportRecipient();
  void findMissingAddress(BounceType& type);

  BounceType decide(BounceType type, const char* label);
  void takeSender() { m_address = m_fromAddress; }
  std::string_view field(const char* name) const;
  std::string statusField(const char* name);
  PhraseText& plainText();

  const Email2& m_email;
  SystemCerts& m_certs;
  LogBase& m_log;

  PhraseText m_subject, m_data, m_plainText;
  std::string m_fromAddress, m_fromName, m_address, m_reportRecipient;
  bool m_isReport = false, m_hasPlainText = false;
  int m_bodyType = -1;  // what the body says, once it was asked
  std::string m_bodyAddress;
};

}  // namespace tolvane
