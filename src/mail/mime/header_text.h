// A header text that isn't all ASCII: in the charset of the header, or in UTF-8 where that lacks a character, and
// written as encoded words. One thread at a time may use an object.
#pragma once
#include <cstdint>
#include <string_view>

#include "core/bytes/data_buffer.h"

namespace tolvane {

class LogBase;
class StringBuffer;

bool hasEncodedWords(std::string_view text);
// Decodes the words of a text to UTF-8. Whatever is no complete word stays as it is.
void decodeEncodedWords(StringBuffer& text, LogBase& log);

// Goes through a text with encoded words, and never searches a part of it twice.
class EncodedWords {
 public:
  explicit EncodedWords(std::string_view text) : m_text(text) {}
  // The words that begin here, as one text, with the blanks between them; empty when there is none.
  std::string_view at(size_t place) const;

 private:
  size_t behindWord(size_t place) const;  // 0 when no word begins here
  std::string_view m_text;
  size_t m_lastEnd = m_text.rfind("?=");  // of a word, or npos: no search goes beyond it
};

class HeaderText {
 public:
  HeaderText(std::string_view utf8, uint32_t codePage, LogBase& log);  // the text has to stay in place

  // Appends. Folding writes a long text as several words, each on a line of its own.
  void appendWords(bool fold, StringBuffer& out, LogBase& log) const;
  // One word that can stand for a name in front of an address.
  void appendName(bool base64, StringBuffer& out) const;

  // Whether texts in this code page are better written in base64 than letter by letter.
  static bool prefersBase64(uint32_t codePage);

 private:
  std::string_view bytes() const { return m_bytes.isEmpty() ? m_utf8 : m_bytes.view(); }

  std::string_view m_utf8;
  DataBuffer m_bytes;  // empty for UTF-8
  uint32_t m_codePage;
  bool m_base64;
};

}  // namespace tolvane
