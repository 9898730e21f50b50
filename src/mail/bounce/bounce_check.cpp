#include "mail/bounce/bounce_check.h"

#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "mail/bounce/address_text.h"
#include "mail/message/email2.h"
#include "mail/mime/line_ends.h"

namespace tolvane {

static std::string withCrlf(std::string_view text) {
  DataBuffer out;
  appendWithCrlf(text, out);
  return std::string(out.view());
}

const char* bounceTypeDescription(int type) {
  static constexpr const char* kDescriptions[] = {"Not a bounce.",
                                                  "Hard bounce",
                                                  "Soft bounce",
                                                  "General bounce, email address not available",
                                                  "General bounce, email address is available",
                                                  "Sender blocked",
                                                  "Auto-reply or out-of-office",
                                                  "Transient status message",
                                                  "Subscribe request",
                                                  "Unsubscribe request",
                                                  "Virus notification",
                                                  "Suspected bounce.",
                                                  "Challenge/response",
                                                  "Address change notification",
                                                  "DSN relay success notification",
                                                  "Abuse/fraud feedback report"};
  return type >= 0 && size_t(type) < std::size(kDescriptions) ? kDescriptions[type] : "Undefined";
}

BounceType BounceCheck::decide(BounceType type, const char* label) {
  m_log.LogInfo((std::string("Bounce type ") + label).c_str());
  return type;
}

std::string_view BounceCheck::field(const char* name) const { return trimmedView(m_email.header().valueOf(name)); }

// Of several recipients, those that were not reached count.
std::string BounceCheck::statusField(const char* name) {
  StringBuffer out;
  m_email.getDeliveryStatusInfo(name, out, m_log, true);
  return trimmed(out.view());
}

PhraseText& BounceCheck::plainText() {
  if (!m_hasPlainText) {
    StringBuffer text;
    m_email.getPlainTextBody(text, m_log);
    m_plainText.set(withCrlf(text.view()));
    m_hasPlainText = true;
  }
  return m_plainText;
}

// ---- The texts ----

void BounceCheck::prepareFields() {
  std::string subject(m_email.getSubject());
  for (const char* tag : {"Possible Spam :", "SPAM-LOW:", "SPAM >"}) removeFirst(subject, tag);
  m_subject.set(trimmed(subject));
  StringBuffer text;
  m_email.getFromAddress(text);
  m_fromAddress = text.view();
  text.clear();
  m_email.getFromName(text, m_log);
  m_fromName = text.view();
  m_data.set(withCrlf(buildBounceData()));

  m_isReport = m_email.isMultipartReport();
  if (m_email.hasType("multipart/mixed") && m_email.getNumParts() > 0 && m_email.getPart(0)->isMultipartReport()) {
    m_log.LogInfo("Found multipart/mixed --> multipart/report");
    m_isReport = true;
  }
  m_log.LogData("subject", std::string(m_subject.view()).c_str());
  m_log.LogData("fromAddr", m_fromAddress.c_str());
  m_log.LogData("fromName", m_fromName.c_str());
}

std::string BounceCheck::buildBounceData() const {
  const Email2* const second = m_email.getPart(1);
  std::string data((m_email.getNumParts() ? *m_email.getPart(0) : m_email).getBodyRef().view());
  const std::string_view further = second ? second->getBodyRef().view() : std::string_view();
  const auto appendFurther = [&] {
    if (further != data) data.append("\r\n").append(further);
  };
  StringBuffer text;
  if (m_email.isMultipartReport()) {
    if (!further.empty()) appendFurther();
  } else if (second && m_email.isMultipartMixed()) {
    const bool isMessage = hasNoCase(second->getContentType(), "rfc822");
    if (isMessage && hasNoCase(further, "Content-Transfer-Encoding: base64")) {
      m_email.getPlainTextBody(text, m_log);
      data += text.view();
    } else if (isMessage || second->hasType("text/plain")) {
      appendFurther();
    }
  }
  if (!data.empty()) return data;
  if (const Email2* const status = m_email.findPartByContentType("message/delivery-status")) {
    data = status->getEffectiveBodyData();
  }
  if (!data.empty()) return data;
  text.clear();
  m_email.getPlainTextBody(text, m_log);
  return std::string(text.view());
}

// ---- The whole ----

BounceType BounceCheck::checkEmailInner() {
  const LogContextExitor context(m_log, "checkEmailInner");
  prepareFields();
  BounceType type = runChecks();
  m_log.LogDataLong("bounceType", type);

  if (m_address.size() > 300 && has(m_address, "vFileStorage")) m_address.clear();
  if (m_address.starts_with('<')) removeAll(m_address, "<>");
  undoUtf7(m_address);
  if (m_address.starts_with('@')) m_address.erase(0, 1);

  if (type == kNoBounce) {
    if (!m_data.contains("I am out of the office") && !m_data.contains("I will be out of the office")) return type;
    takeSender();
    return decide(kAutoReply, "6.481");
  }
  findMissingAddress(type);
  return type;
}

void BounceCheck::findMissingAddress(BounceType& type) {
  if (m_address.empty()) m_address = m_reportRecipient;
  if (m_address.empty() && m_email.isMultipartReport()) {
    if (const Email2* const original = m_email.findPartByContentType("text/rfc822-headers")) {
      MimeHeader header;
      header.loadMimeHeaderText(original->getBodyRef().view(), m_log);
      std::string_view to = header.valueOf("To");
      if (const size_t start = to.find('<'); start != to.npos) {
        to.remove_prefix(start + 1);
        to = to.substr(0, to.find('>'));
      }
      m_address = trimmed(to);
    }
    if (m_address.empty()) m_address = field("X-Env-Sender");
  }
  if (m_address.empty() && (type == kAutoReply || type == kSoftBounce)) {
    m_log.LogInfo(type == kAutoReply ? "Using FROM address for out-of-office/auto-reply."
                                     : "Using FROM address for soft bounce.");
    takeSender();
  }
  if (type == kSuspectedBounce && !field("X-Autoreply-From").empty()) {
    m_address = field("X-Autoreply-From");
    type = decide(kAutoReply, "6.482");
  }
}

BounceType BounceCheck::runChecks() {
  const auto check = [this](const char* name, BounceType (BounceCheck::*step)()) {
    const LogContextExitor context(m_log, name);
    return (this->*step)();
  };
  if (m_email.hasType("multipart/mixed") && has(m_email.header().valueOf("Content-Type"), "AVGMAIL") &&
      m_email.getNumParts() > 0 && m_email.getPart(0)->isMultipartReport()) {
    const BounceType type = check("checkAVGMAIL", &BounceCheck::checkMultipartReport);
    return type ? type : decide(kHardBounce, "1.AVG");
  }
  if (const BounceType type = check("checkSpecialCases1", &BounceCheck::checkSpecialCases1)) return type;
  if (m_isReport) {
    // A list has passed the message on to its members.
    if (sameNoCase(statusField("Action"), "expanded")) return kNoBounce;
    if (const BounceType type = check("checkMultipartReport", &BounceCheck::checkMultipartReport)) return type;
  }
  if (const BounceType type = check("checkSpecialSubjects", &BounceCheck::checkSpecialSubjects)) return type;
  if (const BounceType type = check("checkSubjectList", &BounceCheck::checkSubjectList)) return type;
  if (const BounceType type = check("checkFromAddrList", &BounceCheck::checkFromAddrList)) return type;
  if (const BounceType type = check("checkSpecialCases2", &BounceCheck::checkSpecialCases2)) return type;
  if (!m_isReport) return check("checkSpecialCases3", &BounceCheck::checkSpecialCases3);
  if (m_data.has(PhraseList::MailboxFullPhrases) || m_data.has(PhraseList::ConnectFailurePhrases)) {
    return decide(kSoftBounce, "2.6");
  }
  return typeOfStatus("1.8");
}

// ---- Reports ----

// Where no phrase decides: "5.1.1" says that there is no such address.
BounceType BounceCheck::typeOfStatus(const char* label) {
  const std::string status = statusField("Status");
  m_log.LogData("reportStatus", status.c_str());
  const size_t dot = status.find('.');
  const std::string_view detail = std::string_view(status).substr(std::min(dot, status.size()));
  const std::string_view fullMailbox = ".2.2";
  const bool isFull = detail.starts_with(fullMailbox) && !isAsciiDigit(detail.size() > 4 ? detail[4] : ' ');
  if (status.starts_with("4.") || isFull) return decide(kSoftBounce, "2.status");
  if (status.starts_with("5.7.")) return decide(kSenderBlocked, "5.status");
  return decide(kHardBounce, label);
}

void BounceCheck::readReportRecipient() {
  // An address that was "generated from" another is not the one that the sender wrote.
  std::string address = statusField("Original-Recipient");
  const std::string final = statusField("Final-Recipient");
  if (address.empty() && !plainText().contains("(generated from")) address = final;
  if (address.empty()) {
    address = statusField("Original-Rcpt-To");
    if (!address.empty()) m_log.LogData("OriginalRecipient", address.c_str());
  }
  if (address.empty()) address = final;
  for (const std::string_view kind : {"rfc822;", "local;"}) {
    if (const size_t i = findNoCase(address, kind); i != address.npos) address.erase(i, kind.size());
  }
  if (!has(address, "vFileStorage")) m_address = m_reportRecipient = trimmed(address);
}

BounceType BounceCheck::checkMultipartReport() {
  m_log.LogInfo("This is a multipart/report email.");
  if (const std::string feedback = statusField("Feedback-Type"); !feedback.empty()) {
    m_log.LogData("feedbackReportBounceType2", feedback.c_str());
    if (sameNoCase(feedback, "virus")) return decide(kVirusNotice, "10.3");
    const bool complains = sameNoCase(feedback, "abuse") || sameNoCase(feedback, "fraud");
    return complains ? decide(kFeedbackReport, "15.1") : decide(kTransientStatus, "7.11");
  }
  readReportRecipient();
  const std::string action = statusField("Action"), disposition = statusField("Disposition");
  XString content;
  m_email.getDeliveryStatusContent(content, m_log);
  const std::string status = withCrlf(content.view());
  PhraseText statusText, diagnostic;
  statusText.set(status);
  diagnostic.set(statusField("Diagnostic-Code"));

  if (statusText.has(PhraseList::BlockedPhrases)) return decide(kSenderBlocked, "5.1a");
  if (diagnostic.has(PhraseList::MailboxFullPhrases, false) || diagnostic.has(PhraseList::TryLaterPhrases, false)) {
    m_data.set(status);
    return decide(kSoftBounce, "2.4");
  }
  if (plainText().has(PhraseList::MailboxFullPhrases, false)) {
    m_data.set(std::string(plainText().view()));
    return decide(kSoftBounce, "2.41");
  }
  m_log.LogData("reportAction", action.c_str());
  m_log.LogData("reportDisposition", disposition.c_str());
  const auto isAction = [&](const char* word) { return sameNoCase(action, word); };
  const bool passes = isAction("delayed") || isAction("relayed") || isAction("delivered"), failed = isAction("failed");
  if (!passes && !failed && !disposition.ends_with("displayed")) return kNoBounce;
  m_data.set(status);
  return passes ? decide(kTransientStatus, "7.6a") : failed ? typeOfStatus("1.mri") : decide(kReadNotice, "14.3b");
}

// ---- Subjects and senders ----

BounceType BounceCheck::checkSpecialSubjects() {
  const std::string_view subject = m_subject.view();
  const auto rest = [&](std::string_view start) { return trimmedView(subject.substr(start.size())); };
  const auto takeWord = [&](std::string_view text, std::string_view unwanted) {
    std::string word(text.substr(0, text.find(' ')));
    removeAll(word, unwanted);
    if (has(word, "@")) m_address = word;
  };
  if (constexpr std::string_view kUnknown = "Returned mail: User unknown:"; subject.starts_with(kUnknown)) {
    if (const size_t start = subject.find('<'); start != subject.npos) {
      m_address = trimmed(subject.substr(start));
      removeAll(m_address, "<>");
      return decide(kHardBounce, "1.1");
    }
  } else if (constexpr std::string_view kFailure = "Delivery failure ("; subject.starts_with(kFailure)) {
    m_address = rest(kFailure);
    removeAll(m_address, ")");
    return decide(kHardBounce, "1.2");
  } else if (constexpr std::string_view kUnable = "Unable to deliver to "; subject.starts_with(kUnable)) {
    takeWord(rest(kUnable), "");
    return decide(kHardBounce, "1.3");
  } else if (constexpr std::string_view kUser = "DELIVERY FAILURE: User "; subject.starts_with(kUser)) {
    if (const size_t start = subject.find('('); start != subject.npos) {
      takeWord(trimmedView(subject.substr(start + 1)), "()");
    }
    return decide(kHardBounce, "1.4");
  } else if (subject == "Invalid E-Mail Address") {
    std::string address(field("Original-Recipient"));
    replaceAll(address, "rfc822;", "");
    if (!address.empty()) {
      m_address = trimmed(address);
      return decide(kHardBounce, "1.5");
    }
  }
  if (m_subject.containsNoCase("confirmation") && !field("X-WhiteList-Confirmation").empty()) {
    takeSender();
    return decide(kChallenge, "12.1");
  }
  return kNoBounce;
}

BounceType BounceCheck::checkSubjectList() {
  if (beginsNoCase(m_subject.view(), "Fwd:")) return kNoBounce;
  XString subject;
  subject.setFromUtf8N(m_subject.view().data(), m_subject.view().size());
  for (const std::string_view pattern : phraseLists[size_t(PhraseList::BounceSubjectPatterns)]) {
    const bool fits = has(pattern, "*") ? wildcardMatch(subject.getUtf8(), pattern.data(), false)
                                        : subject.beginsWithUtf8(pattern.data(), true);
    if (!fits) continue;
    m_log.LogData("SubjectMatch", pattern.data());
    const BounceType type = checkEmailBody();
    if (type) m_log.LogInfo("Bounce type determined after checking email body.");
    return type;  // further patterns would ask the same body
  }
  return kNoBounce;
}

BounceType BounceCheck::checkFromAddrList() {
  m_log.LogInfo("Checking fromAddr...");
  for (const std::string_view pattern : phraseLists[size_t(PhraseList::KnownBounceSenders)]) {
    if (!wildcardMatch(m_fromAddress.c_str(), pattern.data(), false)) continue;
    m_log.LogData("FromMatch", pattern.data());
    const BounceType type = checkEmailBody();
    if (type) m_log.LogInfo("Bounce type determined after checking email body..");
    return type;
  }
  return kNoBounce;
}

// ---- Programs that are known by a sign of their own ----

BounceType BounceCheck::checkSpecialCases1() {
  if (sameNoCase(field("X-Autoreply"), "yes") || hasNoCase(m_fromName, "Autoresponder")) {
    takeSender();
    return decide(kAutoReply, "6.15");
  }
  if (sameNoCase(m_fromAddress, "mailer-daemon@aol.com")) {
    const size_t colon = m_data.view().rfind(':');
    const std::string_view user = colon == PhraseText::kNone ? "" : trimmedView(m_data.view().substr(colon + 1));
    if (colon == PhraseText::kNone) m_log.LogInfo("No colon found.");
    if (!user.empty() && user.size() < 50 && user.find_first_of(" \n") == user.npos) {
      m_address = std::string(user) + "@aol.com";
      return m_data.has(PhraseList::BlockedPhrases) ? decide(kSenderBlocked, "5.AOL") : decide(kHardBounce, "1.AOL");
    }
    m_log.LogInfo("No email address found in AOL bounce.");
  }
  if (hasNoCase(m_fromAddress, "spamarrest.com")) {
    if (has(m_fromName, "@")) {
      m_address = m_fromName;
      return decide(kChallenge, "12.6");
    }
    if (hasNoCase(field("Errors-To"), "spamarrest.com")) {
      return m_subject.contains("(verification)") ? decide(kChallenge, "12.8") : decide(kAutoReply, "6.1");
    }
  }
  if (has(m_fromName, "Bluebottle Verification System") || has(m_fromName, "Challenge Response") ||
      m_data.contains("protected by Bluebottle") || m_data.contains("one-time request to confirm") ||
      m_data.contains("To authenticate your email, go to") || m_data.contains("MailInBlack") ||
      (m_data.contains("antispam") && m_data.contains("captcha.jsp")) ||
      m_subject.contains("My spam filter requires") || has(m_fromAddress, "rfxnoreply")) {
    takeSender();
    return decide(kChallenge, "12.11");
  }
  if (sameNoCase(m_subject.view(), "Out of office") || hasNoCase(m_fromName, "Auto-reply") ||
      m_data.contains("We will get back to you within")) {
    return decide(kAutoReply, "6.13");
  }
  return kNoBounce;
}

BounceType BounceCheck::checkSpecialCases2() {
  m_log.LogInfo("Checking specific headers...");
  if (!field("X-ChoiceMail-Registration-Request").empty()) {
    takeSender();
    if (hasNoCase(m_address, "donotreply")) m_address.clear();
    return decide(kChallenge, "12.2");
  }
  if (hasNoCase(field("Reply-To"), "webmaster-confirm")) {
    checkEmailBody();
    return decide(kChallenge, "12.3");
  }
  if (!field("X-DSNContext").empty()) return checkEmailBody();
  if (sameNoCase(field("Delivered-To"), "autoresponder")) {
    takeSender();
    return decide(kAutoReply, "6.2");
  }
  const std::string_view body = m_email.getEffectiveBodyData();
  if (hasNoCase(body, "this is an auto response") || hasNoCase(body, "This is an automatic reply")) {
    return decide(kAutoReply, "6.3");
  }
  if (hasNoCase(body, "spamarrest.com")) {
    const _qxEmailAddress* const to = m_email.getRecipient(Email2::kTo, 0);
    if (m_address.empty() && to) m_address = to->m_address.view();
    return decide(kChallenge, "12.12");
  }
  return kNoBounce;
}

// "Auto-Submitted: no" says that a person wrote the message.
BounceType BounceCheck::checkSpecialCases3() {
  const std::string_view submitted = field("Auto-Submitted");
  if (!submitted.empty() && !sameNoCase(trimmedView(submitted.substr(0, submitted.find_first_of(";("))), "no")) {
    takeSender();
    return decide(kAutoReply, "6.4");
  }
  if (field("Precedence") == "auto_reply") {
    takeSender();
    return m_data.contains("one-time inconvenience") ? decide(kChallenge, "12.9") : decide(kAutoReply, "6.5");
  }
  if (hasNoCase(field("Reply-To"), "challengereply")) {
    takeSender();
    return decide(kAutoReply, "6.6");
  }
  return hasNoCase(m_fromAddress, "autoresponder") ? decide(kAutoReply, "6.7") : kNoBounce;
}

}  // namespace tolvane
