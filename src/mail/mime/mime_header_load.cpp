// How MimeHeader reads header text: where it ends, which charset its bytes are in, and its fields.
#include <algorithm>
#include <iterator>
#include <string>
#include <utility>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/finder.h"
#include "core/string/first_of.h"
#include "core/string/text_view.h"
#include "mail/mime/content_type.h"
#include "mail/mime/header_text.h"
#include "mail/mime/line_ends.h"
#include "mail/mime/mime_header.h"
#include "mail/mime/mime_limits.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {

namespace {

// loadFields puts this page in place of knownCodePage for raw Japanese text, and valueInUtf8 then
// looks for escapes even in values that are 7-bit.
constexpr uint32_t kIso2022Jp = 50222;

bool convertsToUtf8(std::string_view text, uint32_t codePage, DataBuffer& out) {
  LogNull log;
  out.clear();
  return EncodingConvert().EncConvert(codePage, CodePage::utf8, text.data(), text.size(), out, log);
}

// Guesses the charset of header bytes above 7F from names that stand in the message, and from the bytes.
class CodePageGuess {
 public:
  // `message` is the text that begins with the header.
  CodePageGuess(std::string_view header, std::string_view message) : m_header(header) {
    constexpr size_t kEnough = 1 << 20;
    m_message = message.substr(0, header.size() + kEnough);
    const auto first = std::find_if(header.begin(), header.end(), [](char c) { return uint8_t(c) >= 0x80; });
    m_sample = header.substr(size_t(first - header.begin()), kEnough);
    // A multibyte character cut in half could make fits() fail for the right page, so a sample at
    // the limit ends at its last line feed. A shorter one ends with the header and needs no cut.
    if (m_sample.size() == kEnough) m_sample = m_sample.substr(0, m_sample.rfind('\n'));  // between two characters
  }

  // The first step that gives a page ends the search: names in the header, charset parameters in
  // the message, the caller's clue, then the bytes. A page named in the text counts only if the
  // sample converts from it, but the page of the clue is taken without that test. 0 means that
  // nothing fitted.
  uint32_t find(const StringBuffer& clue, LogBase& log) const {
    if (const uint32_t page = namedInHeader()) return page;
    if (const uint32_t page = namedInMessage()) {
      log.LogDataUint32("DetectedCodePage", page);
      return page;
    }
    if (!clue.isEmpty()) {
      log.LogDataSb("usingCharsetClue", clue);
      if (const int32_t page = codePageFromName(clue.getString())) return uint32_t(page);
    }
    return fromBytes(log);
  }

 private:
  bool fits(uint32_t codePage) const {
    DataBuffer utf8;
    return convertsToUtf8(m_sample, codePage, utf8);
  }

  bool isNamed(std::string_view name, std::string_view text) const { return findNoCase(text, name) != text.npos; }

  // "windows-1251" and the like: the digit behind the name's stem counts from the base.
  uint32_t numbered(std::string_view stem, char lastDigit, uint32_t base, std::string_view text) const {
    const size_t at = findNoCase(text, stem);
    if (at == text.npos || at + stem.size() >= text.size()) return 0;
    const char digit = text[at + stem.size()];
    // For "windows-1251" the digit is '1' and 1250 + 1 gives 1251; "iso-8859-2" gives 28592. With
    // another character the sum is nonsense, but the next line gives 0 unless the digit is in
    // range.
    const uint32_t page = base + uint32_t(digit - '0');
    return digit >= '0' && digit <= lastDigit && fits(page) ? page : 0;
  }
  uint32_t windowsPage(std::string_view text) const { return numbered("windows-125", '8', 1250, text); }
  uint32_t isoPage(std::string_view text) const { return numbered("iso-8859-", '9', 28590, text); }

  uint32_t namedInHeader() const {
    if (isNamed("windows-125", m_header)) return windowsPage(m_header);
    if (isNamed("iso-8859-", m_header)) return isoPage(m_header);
    if (isNamed("koi8-r", m_header)) return fits(20866) ? 20866 : 0;
    if (isNamed("koi8-u", m_header)) return fits(21866) ? 21866 : 0;
    return 0;
  }

  // By the parts of the message, or a page in it. Elsewhere such a name means nothing: any large file in base64 has "gbk".
  uint32_t namedInMessage() const {
    constexpr std::string_view kParameter = "charset=";
    // Each round cuts `rest` behind the parameter just found, so the loop ends. A charset that
    // pageOf doesn't know, such as utf-8, gives 0 and the search goes on.
    for (std::string_view rest = m_message;;) {
      const size_t at = findNoCase(rest, kParameter);
      if (at == rest.npos) return 0;
      rest.remove_prefix(at + kParameter.size());
      if (const uint32_t page = pageOf(rest.substr(0, rest.find_first_of("; \t\r\n>")))) return page;
    }
  }

  uint32_t pageOf(std::string_view charset) const {
    constexpr std::pair<std::string_view, uint32_t> kNamed[] = {
        {"gb2312", 936}, {"shift_jis", 932}, {"windows-31j", 932}, {"ks_c_5601-1987", 949}, {"windows-874", 874},
        {"big5", 950},   {"gbk", 936},       {"euc-kr", 51949},    {"koi8-", 20866},        {"koi8-", 21866}};
    // A name is searched for within the value, so quotes around it do no harm. Both KOI8 pages
    // stand under one stem: 20866 is tried first, 21866 when that doesn't fit.
    for (const auto& [name, page] : kNamed) {
      if (isNamed(name, charset) && fits(page)) return page;
    }
    const uint32_t iso = isoPage(charset);
    return iso ? iso : windowsPage(charset);
  }

  uint32_t fromBytes(LogBase& log) const {
    // C2 and C3 begin the UTF-8 forms of U+0080 to U+00FF, such as C3 A9 for an e with an acute
    // accent. loadFields calls find() only for a header that isn't valid UTF-8 throughout, so this
    // catches UTF-8 with some broken bytes.
    for (size_t i = 0; i + 1 < m_sample.size(); ++i) {
      if ((uint8_t(m_sample[i]) == 0xC2 || uint8_t(m_sample[i]) == 0xC3) && uint8_t(m_sample[i + 1]) >= 0x80) {
        log.LogInfo("Probably utf-8");
        return CodePage::utf8;
      }
    }
    log.LogInfo("No code page detected yet, check to see if header is valid ANSI...");
    if (!fits(1252)) {
      log.LogInfo("Not ANSI, checking some common code pages...");
      return fits(28591) ? 28591 : fits(28592) ? 28592 : 0;
    }
    log.LogInfo("All of the bytes are valid ANSI chars.");
    uint32_t high = 0, improbable = 0;
    StringBuffer(m_sample).count8bit(high, improbable);
    // The fewer high bytes there are, the fewer improbable ones it takes: 2 high with 1 improbable
    // give UTF-8, 8 with 2 stay 1252, 50 with 4 give UTF-8.
    if ((high <= 3 && improbable > 0) || (high <= 10 && improbable >= 3) || improbable >= 4) {
      log.LogInfo("Using utf-8 because of improbable ANSI bytes...");
      return CodePage::utf8;
    }
    return 1252;
  }

  std::string_view m_header, m_message, m_sample;
};

// The charset of the first encoded word; 0 when it has none.
uint32_t codePageOfWords(std::string_view header, LogBase& log) {
  const size_t start = header.find("=?");
  if (start == header.npos) {
    log.LogInfo("Did not find =? for Q-encoding");
    return 0;
  }
  const size_t end = header.find('?', start + 2);
  if (end == header.npos) {
    log.LogInfo("Did not find ?Q? for Q-encoding");
    return 0;
  }
  // "=?iso-8859-1?Q?" has start 0 and end 12, so the 10 characters from position 2 are the name.
  return uint32_t(codePageFromName(std::string(header.substr(start + 2, end - start - 2)).c_str()));
}

}  // namespace

void MimeHeader::loadMimeHeaderText(std::string_view text, LogBase& log) {
  loadMimeHeaderText(text, nullptr, 0, StringBuffer(), log);
}

void MimeHeader::loadMimeHeaderText(std::string_view text, const char* marker, uint32_t knownCodePage,
                                    const StringBuffer& charsetClue, LogBase& log) {
  // A marker that isn't found falls back to the searches for a blank line. Without one of those
  // either, end stays npos, which makes the whole text the header.
  size_t end = findText(text, marker ? marker : "\r\n\r\n");
  if (end == text.npos) end = findBlankLine(text);
  if (end == text.npos) end = findBlankCrLine(text);
  loadFields(text.substr(0, end), text, knownCodePage, charsetClue, log);
}

void MimeHeader::loadFields(std::string_view header, std::string_view message, uint32_t knownCodePage,
                            const StringBuffer& charsetClue, LogBase& log) {
  clear();
  const bool isAscii = is7bit(header.data(), header.size());
  if (!isAscii || !m_control.m_plainValues) {
    const bool hasWords = hasEncodedWords(header);
    if (hasWords) {
      // An encoded word decides m_codePage even when the caller knows a page, but valueInUtf8
      // still prefers the known page for raw bytes.
      m_codePage = codePageOfWords(header, log);
    } else if (!isAscii) {
      log.LogInfo("Header contains 8bit chars");
      m_codePage = knownCodePage                               ? knownCodePage
                   : isValidUtf8(header.data(), header.size()) ? uint32_t(CodePage::utf8)
                                                               : CodePageGuess(header, message).find(charsetClue, log);
    }
    // Japanese text that was never encoded
    if (((isAscii && !hasWords) || m_codePage == 50220) &&
        (findText(header, "\x1B$B") != header.npos || findText(header, "\x1B(B") != header.npos)) {
      log.LogInfo("Detected raw iso-2022-jp in header.");
      // The values become UTF-8 while they are read, so that is the page to write them in later.
      // The escapes are 7-bit, so is7bit alone can't tell such text from ASCII.
      m_codePage = CodePage::utf8;
      knownCodePage = kIso2022Jp;
    }
  }
  if (log.m_verboseLogging) log.LogDataUint32("FinalCodePageDecision", m_codePage);

  // A field is one line, mostly; those with continuation lines are put together.
  StringBuffer joined;
  // `pending` is the field so far as one line, in the header text or in `joined`. `received` is
  // the same field as it stands in the header text, and is empty once that can't be given as one
  // piece.
  std::string_view pending, received;
  bool hasType = false;
  const auto finish = [&] {
    if (!pending.empty()) addLoadedField(pending, received, knownCodePage, hasType, log);
  };
  for (LineReader lines(header); lines.next();) {
    const std::string_view line = lines.line;
    if (m_fields.size() >= kMostMimeFields) {
      log.LogError("This header has too many fields.");
      return;
    }
    if (line.empty() || isMailboxLine(line)) continue;
    if (line[0] != ' ' && line[0] != '\t') {
      finish();
      pending = received = line;
    } else if (!pending.empty()) {
      // "Subject: a" and " b" with CR LF between them: 10 + 2 + 2 = 14, so the piece is whole.
      // With a bare LF the span is 13, and `received` becomes empty and stays so for the rest of
      // the field.
      const size_t size = size_t(line.data() + line.size() - received.data());
      const bool isWhole = !received.empty() && size == received.size() + 2 + line.size() &&
                           std::string_view(line.data() - 2, 2) == "\r\n";
      received = isWhole ? std::string_view(received.data(), size) : std::string_view();
      if (pending.data() != joined.getString()) joined.setString(pending);
      joined.append(line);
      // Appending may move the buffer, so the view is taken anew each time.
      pending = joined.view();
    }
  }
  finish();
}

// A value in UTF-8, whatever it was in. The buffer may hold it.
std::string_view MimeHeader::valueInUtf8(std::string_view value, uint32_t knownCodePage, DataBuffer& buffer,
                                         LogBase& log) const {
  const bool hasEscapes = knownCodePage == kIso2022Jp && value.find('\x1B') != value.npos;
  if (knownCodePage == CodePage::utf8 || (is7bit(value.data(), value.size()) && !hasEscapes)) return value;
  // Without a known page, valid UTF-8 wins over m_codePage, since a header may mix encoded words
  // in one charset with raw UTF-8.
  if (!knownCodePage && isValidUtf8(value.data(), value.size(), uint32_t(value.size()))) {
    if (findText(value, "\xEF\xBB\xBF") == value.npos) return value;
    log.LogInfo("Detected utf-8 BOM in header field.");
    buffer.append(value);
    buffer.replaceAllOccurances("\xEF\xBB\xBF", 3, "", 0);
    return buffer.view();
  }
  // An encoded word may name something that is no charset of a header.
  const uint32_t codePage = knownCodePage ? knownCodePage : m_codePage;
  // UTF-8 isn't tried again: a value that gets here with that page has already failed the test for
  // it above.
  const bool isUsable = codePage >= 100 && codePage != CodePage::utf8 && codePage != CodePage::utf16le &&
                        codePage != CodePage::utf16be && codePage != CodePage::utf32le && codePage != CodePage::utf32be;
  if (isUsable) convertsToUtf8(value, codePage, buffer);
  if (buffer.isEmpty()) {
    EncodingConvert().EncConvertFromAnsi(CodePage::utf8, value.data(), value.size(), buffer, log).anyway();
  }
  return buffer.view();
}

// `received` are the lines as they came, if they may be sent so.
void MimeHeader::addLoadedField(std::string_view line, std::string_view received, uint32_t knownCodePage, bool& hasType,
                                LogBase& log) {
  const size_t colon = line.find(':');
  if (colon == line.npos || trimmedView(line.substr(0, colon)).empty()) return;
  std::unique_ptr<MimeField> field(MimeField::createNewObject());
  if (!field) {
    log.LogError("Out of memory allocating MimeField.");
    return;
  }
  DataBuffer buffer;
  // Only the first colon splits the line, so "X: a:b" has the value " a:b". `buffer` must live
  // until this call is done, as the value may point into it.
  field->mfSetContents(line.substr(0, colon), valueInUtf8(line.substr(colon + 1), knownCodePage, buffer, log),
                       m_control, log);
  const bool isPlain = is7bit(received.data(), received.size()) && received.find('\0') == received.npos;
  if (isPlain && !m_control.m_plainValues) field->setReceived(received);
  // An empty Content-Type is dropped before exchange runs, so it doesn't use up the turn: of an
  // empty one, text/html and text/plain, in this order, text/html stays.
  if (field->nameEquals("Content-Type")) {
    // The first one counts, as for all other readers.
    if (field->value().isEmpty() || std::exchange(hasType, true)) return;
    if (m_control.m_charset && m_control.m_contentType) {
      m_control.m_contentType->loadFromHeaderValue(field->value().view(), *m_control.m_charset, log);
    }
  }
  m_fields.push_back(std::move(field));
}

}  // namespace tolvane
