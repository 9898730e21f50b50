// Text in other charsets and encodings, into the string and out of it.
#include <string.h>

#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "platform/system.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {

// ---- Into the string ----

Kept XString::setFromDb_cp(int codePage, DataBuffer& bytes, LogBase* log) {
  // The bytes may overrule a caller who says UTF-8: if detectObviousCodePage finds a code page,
  // that one is used. No other code page is checked against the bytes here.
  LogNull none;
  if (codePage == int(CodePage::utf8)) {
    const int obvious = bytes.detectObviousCodePage();
    if (obvious > 0) codePage = obvious;
  }
  if (codePage == int(CodePage::utf8)) return takeUtf8Db(bytes);
  DataBuffer utf8;
  utf8.setSecureFlag(m_wipe);
  const uint32_t from = readingCodePage(uint32_t(codePage));
  const bool ok =
      EncodingConvert().EncConvert(from, CodePage::utf8, bytes.getData(), bytes.getSize(), utf8, log ? *log : none);
  // The take comes first, so what could be converted becomes the text even when the conversion
  // reports a failure. After false, the old text is therefore not to be counted on.
  return takeUtf8Db(utf8) && ok;
}

Kept XString::setFromDbCharset(const char* charset, DataBuffer& bytes, LogBase* log) {
  const int codePage = codePageFromName(charset);
  return setFromDb_cp(codePage ? codePage : getAnsiCodePage(), bytes, log);
}

Kept XString::takeDbWithCharset(DataBuffer& bytes, const char* charset) {
  if (bytes.isEmpty()) return true;
  // Names are compared exactly here, so "UTF-8" in capitals goes through the converter instead of
  // handing over its memory.
  if (!charset || !*charset || strcmp(charset, "utf-8") == 0) return takeUtf8Db(bytes);
  if (strcmp(charset, "ansi") == 0) return takeAnsiDb(bytes);
  LogNull log;
  DataBuffer utf8;
  utf8.setSecureFlag(m_wipe);
  const bool ok =
      EncodingConvert().convertFromCharset(charset, CodePage::utf8, bytes.getData(), bytes.getSize(), utf8, log);
  return takeUtf8Db(utf8) && ok;
}

Kept XString::appendFromCharsetN(const char* p, size_t n, const char* charset) {
  if (!p || n == 0) return true;
  StringBuffer name(charset);
  name.trimWhitespace();
  if (name.equals("ansi")) return appendAnsiN(p, n);
  const bool isUtf8 = name.isEmpty() || name.equals("utf-8");
  LogNull log;
  DataBuffer utf8;
  utf8.setSecureFlag(m_wipe);
  const bool ok = isUtf8 || EncodingConvert().convertFromCharset(name, CodePage::utf8, p, n, utf8, log);
  // This view points into the caller's bytes or into utf8, so utf8 must live until the append is
  // done. As in takeDbWithCharset, the converted part is kept even if the result is false.
  const std::string_view text = withoutUtf8Mark(isUtf8 ? std::string_view(p, n) : utf8.view());
  return appendUtf8N(text.data(), text.size()) && ok;
}

Kept XString::appendFromCharsetDb(const DataBuffer& bytes, const char* charset) {
  StringBuffer name(charset);
  // A name may arrive in quotation marks. Without them it can match the plain names that
  // appendFromCharsetN compares with.
  name.removeChar('"');
  return appendFromCharsetN(bytes.view().data(), bytes.getSize(), name.getString());
}

// ---- Out of it ----

Kept XString::getConverted_cp(int codePage, DataBuffer& out) const {
  if (codePage == int(CodePage::utf8)) return out.appendSb(getUtf8Sb());
  // Numbers from 1 to 99 choose an encoding of the UTF-8 bytes, not a charset. 37 lies in that
  // range but is refused.
  if (codePage > 0 && codePage < 100) return codePage == 37 ? Kept(false) : out.appendEncodedByCode(view(), codePage);
  if (m_wideValid && m_wideIsUtf16 && codePage == int(CodePage::utf16le)) {
    // The last two bytes are the 0 unit and stay behind: "ab" is held in 6 bytes, of which 4 are
    // appended. A size of 2 or less is an empty text, which succeeds without adding anything.
    return m_wide.getSize() <= 2 || out.append(m_wide.getData(), m_wide.getSize() - 2);
  }
  if (codePage == 0) return false;
  LogNull log;
  // The conversion passes over a U+FEFF at the start. Only a charset without Unicode can do without it.
  if (view().starts_with(byteOrderMarkOf(CodePage::utf8))) out.append(byteOrderMarkOf(uint32_t(codePage)));
  return EncodingConvert().EncConvert(CodePage::utf8, uint32_t(codePage), getUtf8(), getSizeUtf8(), out, log);
}

Kept XString::getConvertedWithPreamble_cp(int codePage, DataBuffer& out) const {
  const bool hasMark = view().starts_with(byteOrderMarkOf(CodePage::utf8));
  // A text that already begins with U+FEFF brings its own mark, because getConverted_cp writes it.
  // Asking for a preamble as well would give two.
  if (codePage < 100 || hasMark) return getConverted_cp(codePage, out);
  LogNull log;
  return EncodingConvert().EncConvertWithPreamble(CodePage::utf8, uint32_t(codePage), getUtf8(), getSizeUtf8(), out,
                                                  log);
}

static int codePageOrUtf8(const char* charset) {
  // Output falls back to UTF-8 for an unknown name, while setFromDbCharset and codePageOfCharsetX
  // fall back to the ANSI code page.
  _qxCharset named;
  return named.setByName(charset) ? named.getCodePage() : int(CodePage::utf8);
}

Kept XString::getConverted(const char* charset, DataBuffer& out) const {
  return getConverted_cp(codePageOrUtf8(charset), out);
}

Kept XString::getConvertedCs(const _qxCharset& charset, DataBuffer& out) const {
  return getConverted_cp(charset.getCodePage(), out);
}

Kept XString::getConvertedWithPreambleCs(const _qxCharset& charset, DataBuffer& out) const {
  return getConvertedWithPreamble_cp(charset.getCodePage(), out);
}

Kept XString::getConvertedMaybePreamble(const char* charset, bool bom, DataBuffer& out) const {
  _qxCharset named;
  // Saving to a file relies on this: with an unknown name it fails before the file is touched,
  // where getConverted would go on in UTF-8.
  if (!named.setByName(charset)) return false;
  return bom ? getConvertedWithPreambleCs(named, out) : getConvertedCs(named, out);
}

int XString::codePageOfCharsetX(const XString& charsetName) {
  const int codePage = codePageFromName(charsetName.getUtf8());
  return codePage ? codePage : getAnsiCodePage();
}

Kept XString::moveToCharsetBytes(const char* charset, DataBuffer& out) {
  out.clear();
  // When the UTF-8 form is current and wanted, its memory is handed over without a copy. The
  // clearing afterwards is still needed, since the other forms may hold the same text.
  if (m_utf8Valid && codePageOrUtf8(charset) == int(CodePage::utf8)) {
    const bool ok = out.takeSb(m_utf8);
    clearOrWipe();
    return ok;
  }
  // The conversion has to come before the clearing. The string ends up empty even if the
  // conversion failed.
  const Kept kept = getConverted(charset, out);
  clearOrWipe();
  return kept;
}

}  // namespace tolvane
