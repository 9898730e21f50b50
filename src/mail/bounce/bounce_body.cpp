// What the text of a message says, once its subject or its sender raised the suspicion.
#include "core/log/log_base.h"
#include "mail/bounce/address_text.h"
#include "mail/bounce/bounce_check.h"
#include "mail/message/email2.h"

namespace tolvane {

// The address at the start of a text, or nothing.
static std::string addressAt(std::string_view text) {
  constexpr size_t kLongest = 1000;
  const auto skipBlanks = [&] { text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size())); };
  skipBlanks();
  if (text.starts_with('"')) {
    if (const size_t end = text.find('"', 1); end != text.npos) text.remove_prefix(end + 1);
  }
  if (text.starts_with('*')) text.remove_prefix(1);
  skipBlanks();
  text = text.substr(0, kLongest);

  std::string address(text.substr(0, text.find_first_of(" \t\r\n")));
  if (!has(address, "@") && address.starts_with('<')) address = text.substr(0, text.find_first_of(">\r\n\t"));
  replaceAll(address, "[AT]", "@");
  replaceAll(address, "[DOT]", ".");
  if (!has(address, "@")) {
    const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
    if (const size_t start = line.find('<'); start != line.npos) {
      address = line.substr(start + 1);
      address.resize(std::min(address.find_first_of(" \t"), address.size()));
    }
  }

  if (address.starts_with('\'')) address.erase(0, 1);
  removeAll(address, "<>`;\":()[]");
  address.resize(std::min(address.find('/'), address.size()));
  address.resize(address.find_last_not_of("',.") + 1);
  undoUtf7(address);
  return has(address, "@") ? trimmed(address) : std::string();
}

// The body stays as it is, so it is asked only once.
BounceType BounceCheck::checkEmailBody() {
  if (m_bodyType < 0) {
    const LogContextExitor context(m_log, "checkEmailBody");
    m_address.clear();
    m_bodyType = scanBody();
    m_bodyAddress = m_address;
  }
  m_address = m_bodyAddress;
  return BounceType(m_bodyType);
}

BounceType BounceCheck::findRecipient() {
  for (const RecipientLocator& locator : recipientLocators()) {
    size_t from = 0;
    if (!locator.context.empty()) {
      const PhraseText::Place context = m_data.placeOf(locator.contextPhrase);
      if (context.exact == PhraseText::kNone) continue;
      if (locator.behindContext) from = context.anyCase + locator.context.size();
    }
    const PhraseText::Place place = m_data.placeOf(locator.textPhrase);
    if (place.exact == PhraseText::kNone) continue;
    const size_t start = from ? findNoCase(m_data.view(), locator.text, from) : place.anyCase;
    if (start == PhraseText::kNone) continue;

    const std::string address = addressAt(m_data.view().substr(start + locator.text.size()));
    if (hasNoCase(address, "postmaster")) {
      m_log.LogInfo("Postmaster is not the original recipient..");
      continue;
    }
    m_log.LogData("matchedIndicator", std::string(locator.text).c_str());
    m_address = address;
    if (m_data.has(PhraseList::VirusPhrases)) return decide(kVirusNotice, "10.1");
    if (m_data.has(PhraseList::BlockedPhrases)) return decide(kSenderBlocked, "5.3");
    if (m_data.has(PhraseList::MailboxFullPhrases) || m_data.has(PhraseList::TryLaterPhrases)) {
      return decide(kSoftBounce, "2.3");
    }
    if (m_subject.has(PhraseList::VirusPhrases)) return decide(kVirusNotice, "10.1.1");
    if (isAutoReply()) {
      return m_subject.contains("Please confirm") ? decide(kChallenge, "12.10") : decide(kAutoReply, "6.8");
    }
    if (address.empty()) continue;
    if (m_data.has(PhraseList::ConnectFailurePhrases) || m_data.containsNoCase("Temporary local problem") ||
        m_data.containsNoCase("please try later") || m_data.containsNoCase("451 Temporary") ||
        m_data.containsNoCase("Status: 4.4.1")) {
      return decide(kSoftBounce, "2.1");
    }
    if (m_data.has(PhraseList::DelayedPhrases)) return decide(kTransientStatus, "7.2");
    return m_data.has(PhraseList::ChallengePhrases) ? decide(kChallenge, "12.4") : decide(kHardBounce, "1.10");
  }
  return kNoBounce;
}

BounceType BounceCheck::scanBody() {
  if (const BounceType type = findRecipient()) return type;

  std::string_view phrase = m_data.find(PhraseList::VirusPhrases);
  if (!phrase.data()) phrase = m_subject.find(PhraseList::VirusPhrases);
  if (phrase.data()) {
    if (has(phrase, "GFI MailSecurity") && m_address.empty()) takeSender();
    return decide(kVirusNotice, "10.2");
  }
  if (m_data.has(PhraseList::RecipientNotFoundPhrases)) return decide(kGeneralBounce, "3.2");
  if (isAutoReply()) {
    if (m_address.empty()) takeSender();
    if (hasNoCase(m_address, "postmaster")) m_address.clear();
    return m_data.containsNoCase("Sender Address Verification") ? decide(kChallenge, "12.7")
                                                                : decide(kAutoReply, "6.9");
  }
  phrase = m_data.find(PhraseList::UnsubscribeBodyPhrases);
  if (!phrase.data()) phrase = m_subject.find(PhraseList::UnsubscribeSubjectPhrases);
  if (phrase.data()) {
    if (m_address.empty()) takeSender();
    m_log.LogData("MatchedUnsubscribeIndicator", phrase.data());
    return decide(kUnsubscribeRequest, "9.1");
  }
  if (m_data.has(PhraseList::DelayedPhrases)) return decide(kTransientStatus, "7.1");
  if (m_data.has(PhraseList::TryLaterPhrases)) return decide(kSoftBounce, "2.5");
  if (m_data.has(PhraseList::NoSuchUserPhrases)) {
    constexpr size_t kShort = 4000;
    const size_t at = m_data.view().size() < kShort ? m_data.view().find('@') : PhraseText::kNone;
    if (at != PhraseText::kNone) {
      const size_t start = m_data.view().rfind(' ', at) + 1;
      m_address = trimmed(m_data.view().substr(start, m_data.view().find(' ', at) - start));
      if (m_address.starts_with('\'')) m_address.erase(0, 1);
      if (m_address.ends_with('\'')) m_address.pop_back();
      removeAll(m_address, "<>`;");
      return decide(kHardBounce, "1.11");
    }
  } else if (m_data.has(PhraseList::ChallengePhrases)) {
    return decide(kChallenge, "12.5");
  }
  if (const BounceType type = checkAttachedMessage()) return type;
  return matchRuleTable();
}

// The message that came back tells to whom it went.
BounceType BounceCheck::checkAttachedMessage() {
  const std::vector<Email2*> messages = m_email.getAttachedMessages();
  const Email2::Part message = messages.empty() ? Email2::Part() : messages[0]->loadMessage(m_certs, m_log);
  const _qxEmailAddress* const to = message ? message->getRecipient(Email2::kTo, 0) : nullptr;
  if (!to || to->m_address.isEmpty()) return kNoBounce;
  m_address = to->m_address.view();
  if (plainText().has(PhraseList::MailboxFullPhrases) || m_data.has(PhraseList::MailboxFullPhrases) ||
      plainText().has(PhraseList::BlockedPhrases) || m_data.has(PhraseList::ConnectFailurePhrases) ||
      m_data.has(PhraseList::BlockedPhrases)) {
    return decide(kSoftBounce, "2.2");
  }
  if (m_subject.has(PhraseList::AbuseSubjectPhrases)) return decide(kFeedbackReport, "15.2");
  if (m_subject.containsNoCase("delay")) return decide(kTransientStatus, "7.10");
  if (m_data.containsNoCase("452 4.1.1")) return decide(kSoftBounce, "2.14");
  return decide(kHardBounce, "1.14");
}

BounceType BounceCheck::matchRuleTable() {
  enum Test : uint8_t { Begins, BeginsNoCase, ContainsNoCase };
  const std::string_view subject = m_subject.view(), data = m_data.view(), name = m_fromName, address = m_fromAddress;
  const struct {
    std::string_view where;
    Test test;
    std::string_view text;
    BounceType type;
  } kRules[] = {
      {subject, Begins, "NDN:", kHardBounce},
      {subject, BeginsNoCase, "Non-Delivery", kHardBounce},
      {subject, ContainsNoCase, "Delivery Failure", kHardBounce},
      {data, ContainsNoCase, "account is no longer accessed", kHardBounce},
      {data, ContainsNoCase, "undeliverable to the following", kHardBounce},
      {data, ContainsNoCase, "message did not reach", kHardBounce},
      {data, ContainsNoCase, "no longer works at", kHardBounce},
      {data, ContainsNoCase, "out of office", kAutoReply},
      {name, ContainsNoCase, "Automated", kAutoReply},
      {address, ContainsNoCase, "doNotReply", kAutoReply},
      {subject, ContainsNoCase, "Thank you for contacting", kAutoReply},
      {subject, ContainsNoCase, "Autoreply", kAutoReply},
      {subject, BeginsNoCase, "Microsoft Forefront Server", kSenderBlocked},
      {subject, ContainsNoCase, "Blocked", kSenderBlocked},
      {address, ContainsNoCase, "Mailer-Daemon@", kHardBounce},
      {address, ContainsNoCase, "Postmaster@", kHardBounce},
      {address, ContainsNoCase, "majordomo@", kHardBounce},
      {address, ContainsNoCase, "antispam", kHardBounce},
  };
  for (const auto& [where, test, text, type] : kRules) {
    if (test == Begins         ? where.starts_with(text)
        : test == BeginsNoCase ? beginsNoCase(where, text)
                               : hasNoCase(where, text)) {
      m_log.LogDataLong("BounceType", type);
      return type;
    }
  }
  return m_isReport ? kNoBounce : decide(kSuspectedBounce, "11.1");
}

bool BounceCheck::isAutoReply() {
  const LogContextExitor context(m_log, "CheckingForAutoReply");
  const auto found = [this](const char* where) { return m_log.LogInfo(where), true; };
  const std::string_view subject = m_subject.view();
  if (m_data.has(PhraseList::AutoReplyBodyPhrases, false)) return found("Found auto-reply indicator in body.");
  if (hasNoCase(m_fromAddress, "listserv@")) return found("Found auto-reply indicator (1)");
  if (hasNoCase(m_fromName, "auto response")) return found("Found auto-reply indicator (2)");
  if (hasNoCase(subject, "Auto reply")) return found("Found auto-reply indicator (3)");
  if (hasNoCase(m_fromAddress, "postmaster") && hasNoCase(subject, "Email changed")) {
    return found("Found auto-reply indicator (4)");
  }
  if (beginsNoCase(subject, "Fwd:") || !m_subject.has(PhraseList::AutoReplySubjectPhrases)) return false;
  return found("Found auto-reply indicator in subject.");
}

}  // namespace tolvane
