// Phrases by which automatic mail is known.
#pragma once
#include <array>
#include <cstddef>
#include <span>
#include <string_view>

namespace tolvane {

using Phrases = std::span<const std::string_view>;
enum class PhraseList {
  MailboxFullPhrases,
  TryLaterPhrases,
  ConnectFailurePhrases,
  BlockedPhrases,
  VirusPhrases,
  DelayedPhrases,
  ChallengePhrases,
  RecipientNotFoundPhrases,
  NoSuchUserPhrases,
  UnsubscribeBodyPhrases,
  UnsubscribeSubjectPhrases,
  AbuseSubjectPhrases,
  AutoReplyBodyPhrases,
  AutoReplySubjectPhrases,
  RecipientLocators,
  BounceSubjectPatterns,
  KnownBounceSenders
};
constexpr size_t kNumPhraseLists = size_t(PhraseList::KnownBounceSenders) + 1;
extern const std::array<Phrases, kNumPhraseLists> phraseLists;

}  // namespace tolvane
