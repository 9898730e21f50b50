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

// Finds encoded words in a text, without ever searching a part of it twice.
class EncodedWords {
 public:
  explicit EncodedWords(std::string_view text) : m_text(text.substr(0, text.rfind("?=") + 2)) {}  // npos + 2: nothing
  size_t behind(size_t at) const;  // the place behind the word that begins there, or 0

 private:
  std::string_view m_text;
};

class HeaderText {
 public:
  HeaderText(std::string_view utf8, uint32_t codePage, LogBase& log);  // the text has to stay in place

  std::string_view bytes() const { return m_bytes.isEmpty() ? m_utf8 : m_bytes.view(); }
  // Appends. Folding writes a long text as several words, each on a line of its own.
  void appendWords(bool fold, StringBuffer& out, LogBase& log) const;
  // One word that can stand for a name in front of an address.
  void appendName(bool base64, StringBuffer& out) const;

  // Whether texts in this code page are better written in base64 than letter by letter.
  static bool prefersBase64(uint32_t codePage);

 private:
  std::string_view m_utf8;
  DataBuffer m_bytes;  // empty for UTF-8
  uint32_t m_codePage;
  bool m_base64;
};

}  // namespace tolvane
