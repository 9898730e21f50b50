// The charset of an e-mail. All its texts share one, so that a text which it can't hold moves all of them to another.
#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "mail/message/email2.h"
#include "mail/mime/charset_labels.h"
#include "mail/mime/header_text.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"
#include "text/unicode_info.h"

namespace tolvane {

namespace {

// The code pages of iso-8859-1 and iso-8859-2. They are tried in this order when nothing better is
// known.
constexpr uint32_t kLatin1 = 28591, kLatin2 = 28592;

// These hold every text, so an e-mail that uses one of them never has to change its charset.
bool isUnicode(uint32_t codePage) {
  return codePage == CodePage::utf8 || codePage == CodePage::utf16le || codePage == CodePage::utf16be;
}

// The code page in which the text can be sent, or 0.
uint32_t pageThatHolds(std::string_view utf8, uint32_t codePage) {
  // Failing is an ordinary answer here, so the attempt isn't logged, and the converted bytes are
  // thrown away.
  LogNull quiet;
  DataBuffer converted;
  return convertForMail(utf8, codePage, converted, quiet) ? codePage : 0;
}

}  // namespace

bool Email2::useQEncoding(uint32_t codePage) {
  return codePage == CodePage::utf8 || codePage == CodePage::ascii || !HeaderText::prefersBase64(codePage);
}

void Email2::chooseCharsetIfNecessary(std::string_view utf8, LogBase& log) {
  _qxCharset& charset = m_common->m_charset;
  const auto choose = [&charset](uint32_t codePage) {
    if (codePage != uint32_t(charset.getCodePage())) charset.setByCodePage(int32_t(codePage));
  };
  uint32_t codePage = m_common->codePage();
  if (utf8.empty() || isUnicode(codePage)) return;
  const bool isAscii = is7bit(utf8.data(), utf8.size());
  // This choice is not final: the first later text with other characters leaves us-ascii again,
  // further down.
  if (codePage == 0 && isAscii) {
    log.LogInfo("Choosing us-ascii because body is 7bit");
    return choose(CodePage::ascii);
  }
  if (isAscii) return;  // every other charset extends it
  if (codePage == 0) return choose(suggestCodePage(utf8, log));
  // Every charset in question extends us-ascii, so the texts already there allow a move to the
  // preferred one. If none is known, us-ascii itself is tested and gives way to UTF-8.
  if (codePage == CodePage::ascii) {
    const int32_t preferred = codePageFromName(m_common->m_preferredCharset.getString());
    if (preferred > 0) codePage = uint32_t(preferred);
  }
  // If the e-mail is in iso-8859-1 and the new text holds a Polish Ł, the result is 0, and UTF-8
  // is chosen for all texts.
  const uint32_t holding = pageThatHolds(utf8, codePage);
  if (holding == 0 && log.m_verboseLogging) {
    log.LogInfo("Unable to convert text body to existing code page.  Choosing utf-8 for all text bodies...");
  }
  choose(holding ? holding : uint32_t(CodePage::utf8));
}

// For a text that isn't all ASCII, in an e-mail without a charset.
uint32_t Email2::suggestCodePage(std::string_view utf8, LogBase& log) const {
  const LogContextExitor context(log, "chooseCharsetIfNecessary");
  const auto say = [&log](const char* text) {
    if (log.m_verboseLogging) log.LogInfo(text);
  };
  // Candidates go from the best evidence to the weakest: the header, the scripts in the text, the
  // two Latin pages, then UTF-8. Each but the last has to hold the text before it is returned, and
  // setting it is left to the caller.
  if (const uint32_t detected = m_header.m_codePage) {
    if (log.m_verboseLogging) log.LogDataUint32("cpDetectedInHeader", detected);
    if (const uint32_t holding = pageThatHolds(utf8, detected)) {
      say("Setting charset to what was detected in the MIME header.");
      return holding;
    }
    say("Charset detected in header not sufficient for this text body...");
  }
  DataBuffer text, units;
  text.append(utf8);
  EncodingConvert().EncConvert(CodePage::utf8, CodePage::utf16le, utf8.data(), utf8.size(), units, log).anyway();
  UnicodeInfo scripts;
  // Scripts are counted in UTF-16 units of two bytes, so 10 bytes are 5 units.
  scripts.countScripts(reinterpret_cast<const uint16_t*>(units.getData()), units.getSize() / 2);
  _qxCharset suggested;
  const StringBuffer& preferred = m_common->m_preferredCharset;
  scripts.SuggestCharset(suggested, preferred.isEmpty() ? nullptr : preferred.getString(), text, log);
  if (suggested.getCodePage() > 0) {
    if (log.m_verboseLogging) log.LogData("examineUnicodeChosenCharset", suggested.getName());
    if (const uint32_t holding = pageThatHolds(utf8, uint32_t(suggested.getCodePage()))) return holding;
  }
  // "Grüße" fits both pages and gets iso-8859-1, while "Łódź" fits only the second.
  for (const auto& [codePage, why] : {std::pair{kLatin1, "Choosing iso-8859-1 because conversion was success."},
                                      std::pair{kLatin2, "Choosing iso-8859-2 because conversion was success."}}) {
    if (const uint32_t holding = pageThatHolds(utf8, codePage)) {
      log.LogInfo(why);
      return holding;
    }
  }
  log.LogInfo("Choosing utf-8 as fallback for 8bit text.");
  return CodePage::utf8;
}

// A body that is no file, or has no code page of its own, is taken as UTF-8. A file marked as
// iso-8859-1 whose bytes are C3 A9 is still read as UTF-8 and gives é. A 7-bit body goes by its
// code page, since charsets such as iso-2022-jp use 7-bit bytes for other letters.
void Email2::getText(DataBuffer& utf8, LogBase& log) const {
  // Files are often in UTF-8, whatever charset the e-mail names for them.
  const bool isUtf8 = !m_keepsCharset || m_attachmentCodePage == 0 ||
                      (!m_body->is7bit() && isValidUtf8(m_body->getData(), m_body->getSize(), m_body->getSize()));
  EncodingConvert()
      .EncConvert(isUtf8 ? uint32_t(CodePage::utf8) : m_attachmentCodePage, CodePage::utf8, m_body->getData(),
                  m_body->getSize(), utf8, log)
      .anyway();
}

// For a body that was read, and whose charset nobody named.
void Email2::detectAndSetCharset(LogBase& log) {
  const std::string_view body = m_body->view();
  // ASCII passes this test too, so such bodies keep their bytes.
  if (!isValidUtf8(body.data(), body.size(), uint32_t(body.size()))) {
    // The first page that converts ends the search. A code page of 0 means that the header gave no
    // hint.
    for (const uint32_t codePage : {m_header.m_codePage, kLatin1, kLatin2}) {
      if (codePage != 0 && convertBodyToUtf8(codePage, log)) return;
    }
  }
  if (m_common->codePage() == 0) m_common->m_charset.setByCodePage(CodePage::utf8);
}

bool Email2::convertBodyToUtf8(uint32_t codePage, LogBase& log) {
  DataBuffer utf8;
  // Converts into a buffer of its own, so that a failure leaves the body untouched for the next
  // candidate.
  if (!EncodingConvert().EncConvert(codePage, CodePage::utf8, m_body->getData(), m_body->getSize(), utf8, log)) {
    return false;
  }
  m_body.read().takeData(utf8);
  // A charset the e-mail already has is kept, even if this body was in another one.
  if (m_common->codePage() == 0) m_common->m_charset.setByCodePage(int32_t(codePage));
  return true;
}

}  // namespace tolvane
