/*
 * Compares the first bytes with the mark of the charset's code page and, on a match, appends
 * U+FEFF as UTF-8.
 */
#include "text/first_letter.h"

#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {

void appendFirstLetterIfMark(const _qxCharset& charset, const DataBuffer& bytes, XString& out) {
  const std::string_view mark = byteOrderMarkOf(uint32_t(charset.getCodePage()));
  // The test for an empty mark matters: every text starts with an empty view, so charsets without
  // a mark would match.
  if (mark.empty() || charset.getBomChoice() == _qxCharset::bomWanted || !bytes.view().starts_with(mark)) return;
  const std::string_view letter = byteOrderMarkOf(CodePage::utf8);
  out.appendUtf8N(letter.data(), letter.size());
}

void appendFirstLetterIfMark(const XString& charsetName, const DataBuffer& bytes, XString& out) {
  _qxCharset charset;
  charset.setByName(charsetName.getUtf8());
  appendFirstLetterIfMark(charset, bytes, out);
}

}  // namespace tolvane
