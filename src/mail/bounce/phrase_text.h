// A text in which hundreds of phrases are sought. All lists are looked for in one pass, at the first question, so that
// a long mail costs little more than to read it. One thread at a time may use an object.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "mail/bounce/bounce_phrases.h"

namespace tolvane {

class PhraseText {
 public:
  static constexpr size_t kNone = std::string_view::npos;
  struct Place {
    size_t exact = kNone, anyCase = kNone;
  };

  void set(std::string text);
  std::string_view view() const { return m_text; }

  // The first phrase of the list that the text holds; nothing, at a null pointer, when it holds none.
  std::string_view find(PhraseList list, bool noCase = true);
  bool has(PhraseList list, bool noCase = true) { return find(list, noCase).data() != nullptr; }

  // Where the text has a phrase first. The number is that of a RecipientLocator.
  Place placeOf(size_t phrase);

  bool contains(std::string_view part) const;
  bool containsNoCase(std::string_view part) const;

 private:
  void scan();

  std::string m_text;
  std::vector<Place> m_places;  // of all phrases; empty before the first question
};

// What stands in front of the address that failed.
struct RecipientLocator {
  std::string_view text, context;
  size_t textPhrase, contextPhrase;  // their numbers
  bool behindContext;
};
const std::vector<RecipientLocator>& recipientLocators();

}  // namespace tolvane
