/*
 * Reads and writes encoded words, the form "=?charset?B?...?=" in which a header carries text
 * beyond ASCII. Decoding gathers neighbouring words into one run and decodes them together, since
 * a character may be split between two of them. For writing, the constructor of HeaderText settles
 * the charset and the bytes; appendWords and appendName then build words from both and leave the
 * object unchanged.
 */
#include "mail/mime/header_text.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "mail/mime/charset_labels.h"
#include "text/charset.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"

namespace tolvane {

bool hasEncodedWords(std::string_view text) {
  // Looks for the middle of a word, "?B?" or "?Q?" in either case. A hit doesn't prove a complete
  // word; EncodedWords finds that out.
  for (size_t at = 0; (at = text.find('?', at)) != text.npos; ++at) {
    if (at + 2 >= text.size()) return false;
    const char encoding = asciiLower(text[at + 1]);
    if (text[at + 2] == '?' && (encoding == 'b' || encoding == 'q')) return true;
  }
  return false;
}

size_t EncodedWords::behindWord(size_t place) const {
  if (m_lastEnd == m_text.npos || m_text.substr(std::min(place, m_text.size()), 2) != "=?") return 0;
  const size_t charsetEnd = m_text.find('?', place + 2);
  // The content of the word begins at charsetEnd + 3. As that is no later than m_lastEnd, the
  // search for "?=" below must succeed, and npos + 2 can't come back. In "=?utf-8?Q?a?="
  // charsetEnd is 7 and the result is 13.
  if (charsetEnd >= m_lastEnd || charsetEnd + 3 > m_lastEnd || m_text[charsetEnd + 2] != '?') return 0;
  const char encoding = asciiLower(m_text[charsetEnd + 1]);
  return encoding == 'b' || encoding == 'q' ? m_text.find("?=", charsetEnd + 3) + 2 : 0;
}

std::string_view EncodedWords::at(size_t place) const {
  size_t end = place;
  for (size_t next = place; (next = behindWord(next)) != 0;) {
    // Moves on behind a whole word, so blanks after the last one stay outside the run.
    end = next;
    while (next < m_text.size() && isTextSpace(m_text[next])) ++next;
  }
  return m_text.substr(place, end - place);
}

void decodeEncodedWords(StringBuffer& text, LogBase& log) {
  if (!hasEncodedWords(text.view())) return;
  // Holds a view into text, which must not change before the loop is over.
  const EncodedWords words(text.view());
  StringBuffer decoded, run;
  for (size_t at = 0; at < text.getSize();) {
    run.setString(words.at(at));
    if (run.isEmpty()) {
      decoded.appendChar(text.charAt(uint32_t(at++)));
      continue;
    }
    at += run.getSize();
    ContentCoding::QB_DecodeToUtf8(run, log);
    if (isFalselyUtf8(run.view())) run.convertEncoding(1252, CodePage::utf8, log).anyway();
    decoded.appendSb(run);
  }
  text.takeSb(decoded);
}

bool HeaderText::prefersBase64(uint32_t codePage) {
  constexpr uint32_t kPages[] = {874,  932,  936,   949,   950,   1200,           1201,
                                 1256, 1361, 20866, 21866, 28596, CodePage::utf8, CodePage::ascii};
  return (codePage >= 50001 && codePage <= 64999) || std::ranges::count(kPages, codePage) != 0;
}

HeaderText::HeaderText(std::string_view utf8, uint32_t codePage, LogBase& log)
    : m_utf8(utf8), m_codePage(CodePage::utf8), m_base64(prefersBase64(codePage)) {
  const auto convertsTo = [this, &log](uint32_t page) {
    m_bytes.clear();
    m_codePage = page;
    return convertForMail(m_utf8, m_codePage, m_bytes, log);
  };
  if (codePage == CodePage::utf8 || codePage == CodePage::ascii || codePage == CodePage::utf16le ||
      codePage == CodePage::utf16be || codePage == 0 || convertsTo(codePage)) {
    return;
  }
  // Texts for Latin-1 or 1252 get a second try in Latin-2 before UTF-8. m_base64 still follows the
  // code page that was asked for.
  if ((codePage == 28591 || codePage == 1252) && convertsTo(28592)) return;
  // Empty m_bytes is what makes bytes() return the UTF-8 text, so nothing of a failed try may
  // stay.
  m_bytes.clear();
  m_codePage = CodePage::utf8;
}

void HeaderText::appendWords(bool fold, StringBuffer& out, LogBase& log) const {
  StringBuffer charset;
  codePageToName(int32_t(m_codePage), charset);
  charset.setString(std::string(labelOf(m_codePage, charset.getString())));
  const ContentCoding coding;
  const std::string_view text = bytes();
  if (m_base64) {
    coding.encodeBEncodedWordsFolded(text.data(), text.size(), fold, int32_t(m_codePage), charset.getString(), out,
                                     log);
  } else {
    coding.encodeQEncodedWordsFolded(text.data(), text.size(), fold, int32_t(m_codePage), charset.getString(), out);
  }
}

void HeaderText::appendName(bool base64, StringBuffer& out) const {
  StringBuffer charset;
  codePageToName(int32_t(m_codePage), charset);
  charset.setString(std::string(labelOf(m_codePage, charset.getString())));
  const std::string_view text = bytes();
  if (base64) {
    ContentCoding::encodeBEncodedWord(text.data(), text.size(), charset.getString(), out);
    return;
  }
  // A reader that looks for "<" or "," before it decodes must not find one.
  out.append3("=?", charset.getString(), "?Q?");
  // Letters and digits stay, the rest becomes hex: in UTF-8 "a, é" is written as "a=2C_=C3=A9".
  for (const char c : text) {
    if (isAsciiAlnum(c)) {
      out.appendChar(c);
    } else if (c == ' ') {
      out.appendChar('_');
    } else {
      out.appendChar3('=', kHexUpper[uint8_t(c) >> 4], kHexUpper[uint8_t(c) & 15]);
    }
  }
  out.append("?=");
}

}  // namespace tolvane
