#include "mail/bounce/phrase_text.h"

#include <algorithm>
#include <cstring>

#include "core/string/finder.h"
#include "core/string/text_view.h"

namespace tolvane {

static std::string inSmallLetters(std::string_view text) {
  std::string out(text);
  std::transform(out.begin(), out.end(), out.begin(), asciiLower);
  return out;
}

namespace {

// All phrases by their first four letters. Shorter ones are sought one by one: they count in few texts.
class PhraseIndex {
 public:
  static constexpr size_t kKeyLength = 4;

  static const PhraseIndex& get() {
    static const PhraseIndex& index = *new PhraseIndex;
    return index;
  }

  struct Phrase {
    std::string_view text;
    std::string smallLetters;
    uint16_t next = 0;  // of the same key; this one and those below are numbers from 1
  };

  size_t size() const { return m_phrases.size(); }
  const Phrase& at(size_t number) const { return m_phrases[number]; }
  size_t firstOf(PhraseList list) const { return m_firstOf[size_t(list)]; }
  const std::vector<RecipientLocator>& locators() const { return m_locators; }
  uint16_t firstWithKey(const char* smallLetters) const { return m_heads[keyOf(smallLetters)]; }

 private:
  PhraseIndex() {
    m_heads.resize(1 << kKeyBits);
    for (size_t list = 0; list < size_t(PhraseList::RecipientLocators); ++list) {
      m_firstOf[list] = size();
      for (const std::string_view text : phraseLists[list]) add(text);
    }
    for (const std::string_view entry : phraseLists[size_t(PhraseList::RecipientLocators)]) addLocator(entry);
  }

  static size_t keyOf(const char* smallLetters) {
    uint32_t key;
    std::memcpy(&key, smallLetters, kKeyLength);
    return key * 0x9E3779B1u >> (32 - kKeyBits);
  }

  size_t add(std::string_view text) {
    Phrase phrase{text, inSmallLetters(text)};
    if (text.size() >= kKeyLength) {
      uint16_t& head = m_heads[keyOf(phrase.smallLetters.data())];
      phrase.next = head;
      head = uint16_t(size() + 1);
    }
    m_phrases.push_back(std::move(phrase));
    return size() - 1;
  }

  void addLocator(std::string_view entry) {
    RecipientLocator locator{};
    if (entry.starts_with('[')) {
      locator.behindContext = entry.starts_with("[[");
      entry.remove_prefix(locator.behindContext ? 2 : 1);
      const size_t end = entry.find(']');
      locator.context = entry.substr(0, end);
      locator.contextPhrase = add(locator.context);
      entry.remove_prefix(end + 1);
    }
    locator.text = entry;
    locator.textPhrase = add(entry);
    m_locators.push_back(locator);
  }

  static constexpr int kKeyBits = 14;
  std::vector<Phrase> m_phrases;
  std::vector<uint16_t> m_heads;
  std::array<size_t, kNumPhraseLists> m_firstOf{};
  std::vector<RecipientLocator> m_locators;
};

}  // namespace

const std::vector<RecipientLocator>& recipientLocators() { return PhraseIndex::get().locators(); }

void PhraseText::set(std::string text) {
  m_text = std::move(text);
  m_places.clear();
}

void PhraseText::scan() {
  const PhraseIndex& index = PhraseIndex::get();
  m_places.resize(index.size());
  const std::string smallLetters = inSmallLetters(m_text);
  for (size_t i = 0; i + PhraseIndex::kKeyLength <= m_text.size(); ++i) {
    for (uint16_t number = index.firstWithKey(smallLetters.data() + i); number;) {
      const PhraseIndex::Phrase& phrase = index.at(number - 1u);
      Place& place = m_places[number - 1u];
      number = phrase.next;
      const size_t size = phrase.text.size();
      if (place.exact != kNone || size > m_text.size() - i ||
          std::memcmp(smallLetters.data() + i, phrase.smallLetters.data(), size) != 0) {
        continue;
      }
      place.anyCase = std::min(place.anyCase, i);
      if (std::memcmp(m_text.data() + i, phrase.text.data(), size) == 0) place.exact = i;
    }
  }
}

PhraseText::Place PhraseText::placeOf(size_t phrase) {
  if (m_places.empty()) scan();
  const std::string_view text = PhraseIndex::get().at(phrase).text;
  if (text.size() >= PhraseIndex::kKeyLength) return m_places[phrase];
  return {findText(m_text, text), findNoCase(m_text, text)};
}

std::string_view PhraseText::find(PhraseList list, bool noCase) {
  const size_t first = PhraseIndex::get().firstOf(list);
  for (size_t i = 0; i < phraseLists[size_t(list)].size(); ++i) {
    const Place place = placeOf(first + i);
    if ((noCase ? place.anyCase : place.exact) != kNone) return phraseLists[size_t(list)][i];
  }
  return {};
}

bool PhraseText::contains(std::string_view part) const { return findText(m_text, part) != kNone; }
bool PhraseText::containsNoCase(std::string_view part) const { return findNoCase(m_text, part) != kNone; }

}  // namespace tolvane
