// Counts the characters of a text by script, and suggests the charset in which a mail should send it.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class DataBuffer;
class LogBase;
class _qxCharset;

class UnicodeInfo {
 public:
  enum Script : uint32_t {
    kLatin1,  // with the other letters and signs of Windows-1252, but the euro sign
    kGreek,
    kHebrew,
    kArabic,
    kJapanese,  // kana
    kKorean,
    kChinese,  // ideographs, whatever the language
    kThai,
    kCyrillic,
    kCentralEuropean,
    kAscii,
    kLatinAdditional,
    kDevanagari,  // then Bengali, Gurmukhi, Gujarati, Oriya, Tamil, Telugu, Kannada, Malayalam, Sinhala
    kLao = 22,
    kTibetan,
    kMyanmar,
    kGeorgian,
    kUnknown,
    kCount
  };

  void countScripts(const uint16_t* units, size_t count);
  uint32_t getCount(uint32_t script) const { return script < kCount ? m_counts[script] : 0; }

  // The preferred charset when it can hold the whole text, else the smallest one that can, else UTF-8. None for ASCII.
  // countScripts has to be called for the same text before.
  void SuggestCharset(_qxCharset& out, const char* preferred, const DataBuffer& utf8, LogBase& log) const;

 private:
  uint32_t suggestCodePage(LogBase& log) const;

  uint32_t m_total = 0;
  uint32_t m_counts[kCount] = {};
};

}  // namespace tolvane
