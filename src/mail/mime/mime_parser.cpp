// How MIME text becomes a tree: where a header ends, how a body is cut into parts, and how what was sent is decoded.
#include <algorithm>
#include <string>

#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "core/string/finder.h"
#include "core/string/text_view.h"
#include "docs/html/html_help.h"
#include "mail/mime/charset_labels.h"
#include "mail/mime/line_ends.h"
#include "mail/mime/mime_limits.h"
#include "mail/mime/mime_message.h"
#include "mail/mime/mime_text.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"
#include "text/uu.h"

namespace tolvane {

namespace {

constexpr std::string_view kBlankLine = "\r\n\r\n";
constexpr size_t kLongestHeader = 20000000;  // of a text without any body

// Finds the lines that separate the parts of a body.
class Delimiters {
 public:
  Delimiters(std::string_view body, std::string_view boundary) : m_body(body), m_line("--") { m_line += boundary; }

  // To the next one. It counts wherever it stands in its line: some writers forget the line end before it.
  bool next() {
    for (size_t at = behind; (at = find(at)) != m_body.npos;) {
      const size_t name = at + m_line.size();
      isLast = m_body.substr(name, 2) == "--";
      behind = isLast ? name + 2 : std::min(m_body.find_first_not_of(" \t", name), m_body.size());
      const size_t lineEnd = lineEndLength(m_body.substr(behind));
      if (isLast || lineEnd || behind == m_body.size()) {
        if (!isLast && !m_wasFound) m_endsInLf = m_body.substr(behind, 1) == "\n";
        m_wasFound = true;
        behind += lineEnd;
        start = at - lineEndBefore(at);
        return true;
      }
      at = name;  // the boundary of another part may begin with this one
    }
    return false;
  }

  size_t start = 0;   // where the text in front of it ends
  size_t behind = 0;  // where the next part begins
  bool isLast = false;

 private:
  // Encoded files hold no hyphens, and nothing finds a single byte faster than memchr.
  size_t find(size_t from) {
    for (size_t at = from; !m_hasManyHyphens; ++at) {
      at = m_body.find('-', at);
      if (at == m_body.npos || m_body.substr(at, m_line.size()) == m_line) return at;
      m_hasManyHyphens = ++m_hyphens > 100 + at / 100;
    }
    return findText(m_body, m_line, from);
  }

  // The line end before a delimiter belongs to it. After CR LF lines a LF alone is possible, but not the reverse.
  size_t lineEndBefore(size_t at) const {
    if (at == 0) return 0;
    const char last = m_body[at - 1];
    if (last == '\r') return 1;
    if (last != '\n') return 0;
    return !m_endsInLf && at > 1 && m_body[at - 2] == '\r' ? 2 : 1;
  }

  std::string_view m_body;
  std::string m_line;
  bool m_wasFound = false, m_endsInLf = false, m_hasManyHyphens = false;
  size_t m_hyphens = 0;
};

bool isFieldStart(std::string_view line) {
  const size_t end = line.find_first_of(": \t");
  return end != line.npos && end > 0 && line[end] == ':';
}

// The header of a text without an empty line: up to the last field, with the lines that go on with it.
size_t endOfLastField(std::string_view text) {
  size_t end = 0;
  bool isInField = false;
  for (LineReader lines(text); lines.next();) {
    const bool goesOn = isInField && !lines.line.empty() && (lines.line[0] == ' ' || lines.line[0] == '\t');
    isInField = goesOn || isFieldStart(lines.line);
    if (isInField) end = text.size() - lines.rest().size();
  }
  return end;
}

bool contains(std::string_view text, std::string_view part) { return findText(text, part) != text.npos; }

// What stands in a text beside its letters: blanks and line ends, the end of an old file, and the marks of ISO-2022.
bool mayBeText(std::string_view bytes) {
  constexpr std::string_view kKnown = "\t\n\v\f\r\x1A\x1B";
  return std::ranges::none_of(bytes, [=](char c) { return uint8_t(c) < 32 && kKnown.find(c) == kKnown.npos; });
}

}  // namespace

bool MimeMessage2::isWide(uint32_t codePage) {
  return codePage == CodePage::utf16le || codePage == CodePage::utf16be || codePage == CodePage::utf32le ||
         codePage == CodePage::utf32be;
}
bool MimeMessage2::hasSevenBitText(uint32_t codePage) {
  return (codePage >= 50220 && codePage <= 50229) || codePage == 52936 || codePage == CodePage::utf7;
}

class MimeMessage2::Parser {
 public:
  Parser(bool fromText, bool isUtf8, const StringBuffer& charsetClue, LogBase& log)
      : m_fromText(fromText), m_isUtf8(isUtf8), m_log(log) {
    m_clue.setStringSb(charsetClue);
  }

  // A piece of the message, and the block that holds it, which all parts keep.
  struct Text {
    std::string_view view;
    bool isRepaired = false;  // all lines end in CR LF
    std::shared_ptr<const DataBuffer> block;
  };
  bool parse(MimeMessage2& part, Text text);

 private:
  size_t findHeaderEnd(Text& text, bool isRoot);
  void parseBody(MimeMessage2& part, const Text& body);
  bool cutIntoParts(MimeMessage2& part, const Text& body, std::string_view boundary);
  void decodeLeaf(MimeMessage2& part, std::string_view body);

  bool m_fromText, m_isUtf8;
  LogBase& m_log;
  StringBuffer m_clue;
  int m_numParts = 0, m_numFields = 0;
};

// Where the header of the text ends, or npos. Gives the text CR LF lines where it has lost them.
size_t MimeMessage2::Parser::findHeaderEnd(Text& text, bool isRoot) {
  // A message may begin with empty lines, as templates do; a part that does has no header.
  const bool hasNoHeader = text.view.starts_with("\r\n") || (!isRoot && text.view.starts_with('\n'));
  const size_t end = hasNoHeader ? 0 : findBlankLine(text.view);
  if (text.isRepaired) return end;
  const bool mayEndInCr = !hasNoHeader && (m_fromText || end == text.view.npos);
  const bool endsInCr = mayEndInCr && findBlankCrLine(text.view.substr(0, end)) != text.view.npos;
  const bool endsWell = end == text.view.npos || end == 0 || text.view.substr(end, 4) == kBlankLine;
  // Bytes are left alone when something in them has the right line ends, or is no text. A string lost some on its way.
  const bool isBroken = endsInCr || (m_fromText ? !endsWell || contains(text.view, "\n\n")
                                                : !endsWell && !contains(text.view, kBlankLine) &&
                                                      text.view.find('\0') == text.view.npos);
  text.isRepaired = isBroken || m_fromText;
  const auto repaired = isBroken ? std::make_shared<DataBuffer>() : nullptr;
  if (!repaired || !appendWithCrlf(text.view, *repaired)) return end;
  m_log.LogInfo("Converting all line endings to CRLF.");
  text.view = repaired->view();
  text.block = repaired;
  return hasNoHeader ? 0 : findBlankLine(text.view);
}

bool MimeMessage2::Parser::parse(MimeMessage2& part, Text text) {
  const bool isRoot = m_numParts++ == 0;
  if (isRoot && isMailboxLine(text.view)) {
    size_t start = std::min(text.view.find_first_of("\r\n"), text.view.size());
    start = text.view.find_first_not_of("\r\n", start);
    if (start != text.view.npos) text.view.remove_prefix(start);
  }
  if (!isRoot) part.m_received = {text.view, {}, text.block};
  size_t end = findHeaderEnd(text, isRoot), body = end;
  if (!text.block) {
    auto copy = std::make_shared<DataBuffer>();
    if (!copy->append(text.view)) return refuse("Out of memory.", m_log);
    text.view = copy->view();
    text.block = std::move(copy);
  }
  const std::string_view whole = text.view;
  const bool isComplete = end != text.view.npos;  // else an empty line is missing, without which it can't be sent
  if (!isComplete) {
    end = body = endOfLastField(text.view);
    if (end > kLongestHeader) {
      m_log.LogError("Header larger than 20MB?  This cannot be MIME...");
      return false;
    }
    if (isRoot && end == 0) {
      m_log.LogInfo("Parsing MIME assuming an empty header.  The default content-type is text/plain.");
    } else if (isRoot && end == text.view.size()) {
      m_log.LogInfo("Assuming the entire MIME message is a header with no body.");
    }
  } else {
    for (int i = 0; i < 2; ++i) body += lineEndLength(text.view.substr(body));
  }
  if (end > 0) {
    part.m_header.loadFields(text.view.substr(0, end), text.view, m_isUtf8 ? uint32_t(CodePage::utf8) : 0, m_clue,
                             m_log);
    part.refreshCachedFields(m_log);
    m_numFields += part.m_header.getNumFields();
    if (part.m_header.getNumFields() == 0) body = 0;  // a text that is all body
  }
  text.view.remove_prefix(body);
  if (isComplete && body > 0) {
    if (isRoot) part.m_received = {whole, {}, text.block};
    if (part.m_received.text.data() == whole.data()) part.m_received.content = text.view;  // else it was repaired
  }
  const std::string_view received = part.m_received.text;
  part.m_received.isRecoded = m_isUtf8 && !is7bit(received.data(), received.size());
  if (!text.view.empty()) parseBody(part, text);
  part.m_isContentChanged = false;
  part.m_header.setChanges({});
  return true;
}

void MimeMessage2::Parser::parseBody(MimeMessage2& part, const Text& body) {
  const std::string boundary(part.m_contentType.m_boundary.view());
  if (!part.isMultipart() || boundary.empty()) return decodeLeaf(part, body.view);
  if (part.m_level >= kMostMimeLevels) {
    m_log.LogError("The parts of this message are nested too deeply.");
    part.m_body.append(body.view);
    return;
  }
  if (cutIntoParts(part, body, boundary)) return;
  // Blanks in a boundary without quotes were lost, but the lines have them.
  if (const size_t at = boundary.find("=_alternative"); at != boundary.npos) {
    const std::string withBlank = boundary.substr(0, at + 13) + ' ' + boundary.substr(at + 13);
    if (cutIntoParts(part, body, withBlank)) return part.setBoundary(withBlank.c_str(), m_log);
  }
  // The header was converted to UTF-8, the lines were not. The boundary gets back the letters that it had there.
  if (!is7bit(boundary.data(), boundary.size())) {
    DataBuffer original;
    EncodingConvert()
        .EncConvert(CodePage::utf8, part.m_header.m_codePage ? part.m_header.m_codePage : 1252, boundary.data(),
                    boundary.size(), original, m_log)
        .anyway();  // with a letter less it is not found
    if (cutIntoParts(part, body, original.view())) {
      StringBuffer ascii;
      generateMimeBoundary(ascii);
      return part.setBoundary(ascii.getString(), m_log);
    }
  }
  m_log.LogInfo("No boundary found -- loading the body with all that follows.");
  part.m_body.append(body.view);
  part.storeAsUtf8(part.getCharsetCodePage(), m_log);
}

// False when the body holds no such boundary.
bool MimeMessage2::Parser::cutIntoParts(MimeMessage2& part, const Text& body, std::string_view boundary) {
  const int partsBefore = m_numParts, fieldsBefore = m_numFields;
  Delimiters delimiters(body.view, boundary);
  bool isInPart = false, wasFound = false;
  for (size_t start = 0; start < body.view.size();) {
    const bool isFound = delimiters.next();
    const size_t end = isFound ? delimiters.start : body.view.size();
    if (isInPart && end > start) {
      if (m_numParts >= kMostMimeParts || m_numFields >= kMostMimeFields) {
        m_log.LogError("This message has too many parts.");
        part.m_parts.clear();
        m_numParts = partsBefore;
        m_numFields = fieldsBefore;
        part.m_body.append(body.view);
        return true;
      }
      auto child = std::make_unique<MimeMessage2>();
      child->m_level = part.m_level + 1;
      Text text = body;
      text.view = body.view.substr(start, end - start);
      if (parse(*child, std::move(text))) part.m_parts.push_back(std::move(child));
    }
    if (!isFound) break;
    wasFound = true;
    isInPart = !delimiters.isLast;
    start = delimiters.behind;
  }
  return wasFound;
}

void MimeMessage2::Parser::decodeLeaf(MimeMessage2& part, std::string_view body) {
  const uint32_t named = part.getCharsetCodePage();
  if (m_clue.isEmpty() && named != 0 && named != CodePage::utf8 && named != CodePage::ascii) {
    m_clue.setString(part.getCharsetName());
  }
  const bool isXml = part.typeBeginsWith("application/xml") || part.hasType("text/xml");
  const bool isText = !part.isAttachment() &&
                      (part.contentType().m_contentType.isEmpty() || part.typeBeginsWith("text/") || isXml) &&
                      (isWide(named) || body.find('\0') == body.npos);
  if (!isText && named != 0 &&
      (part.isAttachment() || part.typeBeginsWith("image/") || part.typeBeginsWith("audio/") ||
       part.typeBeginsWith("video/") || part.typeBeginsWith("application/"))) {
    m_log.LogInfo("clearing charset based on content-type.");
    part.keepFileCharset();
  }
  const bool wasDecoded = part.decodeBody(part.m_transferEncoding.getString(), body, m_log);
  if (part.m_transferEncoding.equalsIgnoreCase("binary") && part.hasType("message/rfc822")) {
    part.setTransferEncoding("8bit", m_log);
  }
  const bool isUnnamed = part.contentType().m_contentType.isEmpty() && named == 0;
  if (!isText || (isUnnamed && !mayBeText(part.m_body.view()))) return;
  if (part.getCharsetCodePage() == 0 && (isXml || part.hasType("text/html"))) part.takeCharsetOfPage(m_log);
  const uint32_t codePage = part.getCharsetCodePage();
  const bool isUtf8 = m_isUtf8 && !wasDecoded && !(MimeMessage2::hasSevenBitText(codePage) && part.m_body.is7bit());
  const bool mayBeFile = part.mayBeFile();
  if (isUtf8 && mayBeFile) part.restoreFileBytes(m_log);
  part.storeAsUtf8(isUtf8 ? uint32_t(CodePage::utf8) : codePage, m_log, mayBeFile ? &part.m_fileBytes : nullptr);
  if (!part.hasType("text/html") && beginsNoCase(trimmedView(part.m_body.view()), "<x-html>")) {
    part.setContentType("text/html", true, m_log);
  }
}

bool MimeMessage2::loadMimeComplete(std::string_view text, bool fromText, const StringBuffer& charsetClue, bool isUtf8,
                                    LogBase& log) {
  const LogContextExitor context(log, "loadMimeComplete");
  clear();
  DataBuffer bytes;
  if (fromText && isUtf8 && standsForBytes(text) && textToMime(text, bytes)) {
    text = bytes.view();
    isUtf8 = false;
  }
  if (Parser(fromText, isUtf8, charsetClue, log).parse(*this, {text, false, nullptr})) return true;
  clear();
  return false;
}

bool MimeMessage2::loadMimeCompleteDb(const DataBuffer& bytes, LogBase& log) {
  return loadMimeComplete(bytes.view(), false, StringBuffer(), false, log);
}

// ---- Decoding ----

// False when the text was the body itself.
bool MimeMessage2::decodeBody(const char* encoding, std::string_view text, LogBase& log) {
  m_body.clear();
  m_fileBytes.clearWithDeallocate();
  if (equalsNoCase(encoding, "base64")) {
    ContentCoding::decodeBase64(text.data(), text.size(), m_body);
  } else if (equalsNoCase(encoding, "quoted-printable")) {
    ContentCoding().decodeQuotedPrintable(text.data(), text.size(), m_body);
  } else if (equalsNoCase(encoding, "uuencode")) {
    Uu().uudecodeSb(StringBuffer(text), m_body);
    setTransferEncoding("base64", log);
  } else {
    m_body.append(text);
    return false;
  }
  return true;
}

// The bytes stay in the charset that the field still tells to others.
void MimeMessage2::keepFileCharset() {
  m_fileCharset.copyFrom(m_charset);
  m_charset.clear();
}

// A page may name its charset itself.
void MimeMessage2::takeCharsetOfPage(LogBase& log) {
  StringBuffer name;
  const bool sawWide = _qxHtmlHelp::findCharset(m_body.view(), name);
  if (name.isEmpty() && sawWide && m_body.view().substr(0, 1000).find('\0') == std::string_view::npos) {
    log.LogInfo("Must not really be unicode HTML, no zero bytes found...");
    name.setString(isValidUtf8(m_body.getData(), m_body.getSize(), m_body.getSize()) ? "utf-8" : "windows-1252");
  }
  if (name.isEmpty()) return;
  log.LogDataSb("charsetFromMetaTag", name);
  setCharsetName(name.getString(), log);
}

bool MimeMessage2::mayBeFile() const {
  const bool isBodyType = m_contentType.m_contentType.isEmpty() || hasType("text/plain") || hasType("text/html");
  return !isBodyType || !m_filename.isEmpty() || !m_contentType.m_name.isEmpty() || !m_contentId.isEmpty() ||
         m_header.hasField("Content-Location");
}

// For a text that was converted with the whole message, before it was read.
void MimeMessage2::restoreFileBytes(LogBase& log) {
  const uint32_t codePage = getCharsetCodePage();
  if (codePage == 0 || codePage == CodePage::utf8 || m_body.is7bit()) return;
  if (!EncodingConvert().EncConvert(CodePage::utf8, codePage, m_body.getData(), m_body.getSize(), m_fileBytes, log))
    m_fileBytes.clear();
}

// Converts the body, which is text in the code page. Labels are often wrong, so the bytes have a say too. What it was
// goes to `original`, if anything has changed.
void MimeMessage2::storeAsUtf8(uint32_t codePage, LogBase& log, DataBuffer* original) {
  const std::string_view body = m_body.view();
  if (body.starts_with("\xFF\xFE")) codePage = CodePage::utf16le;
  if (body.starts_with("\xFE\xFF")) codePage = CodePage::utf16be;
  if (body.empty() || hasUtf8Bom(body.data(), body.size())) return;
  if (codePage == CodePage::utf8) {
    if (!isFalselyUtf8(body)) return;
    codePage = 1252;
  }

  codePage = readingCodePage(codePage);
  const bool isUnknown = codePage == 0 || codePage == CodePage::ascii;
  const bool isAscii = m_body.is7bit();
  if (isUnknown || (codePage >= 1250 && codePage <= 1258) || (codePage >= 28591 && codePage <= 28605)) {
    if (isAscii) return;
    const bool mayBeUtf8 = isValidUtf8(body.data(), body.size(), uint32_t(body.size()));
    if (mayBeUtf8 && (isUnknown || m_body.containsSubstring("utf-8", 8000))) return;
    if (isUnknown) codePage = 28591;
    const auto isControl = [](char c) { return uint8_t(c) >= 0x80 && uint8_t(c) < 0xA0; };
    if (codePage == 28591 && !mayBeUtf8 && std::any_of(body.begin(), body.end(), isControl)) {
      log.LogInfo("Has invalid iso-8859-1 bytes..");
      codePage = 1252;
      if (getCharsetCodePage() == 28591) setCharsetName("windows-1252", log);
    }
  } else if (isWide(codePage) && isAscii && body.find('\0') == body.npos) {
    return;
  }
  DataBuffer converted;
  const bool isConverted =
      EncodingConvert().EncConvert(codePage, CodePage::utf8, body.data(), body.size(), converted, log);
  if (converted.isEmpty() || (!isConverted && isValidUtf8(body.data(), body.size(), uint32_t(body.size())))) return;
  if (original) original->takeData(m_body);
  m_body.takeData(converted);
}

// Whether the body can be a text of this charset that has become UTF-8.
bool MimeMessage2::holdsUtf8() const {
  const uint32_t codePage = getCharsetCodePage();
  if (hasSevenBitText(codePage) && m_body.is7bit()) return false;
  if (isWide(codePage) && m_body.containsChar(0)) return false;
  return isValidUtf8(m_body.getData(), m_body.getSize(), m_body.getSize());
}

void MimeMessage2::setBodyFromText(std::string_view text, const _qxCharset& charset, LogBase& log) {
  setBodyRaw(text.data(), text.size());
  if (charset.getCodePage() != 0) storeAsUtf8(uint32_t(charset.getCodePage()), log);
}

void MimeMessage2::setBodyFromEncoded(const char* encoding, std::string_view encoded, const _qxCharset& charset,
                                      bool isText, LogBase& log) {
  m_isContentChanged = true;
  decodeBody(encoding, encoded, log);
  if (isText) storeAsUtf8(uint32_t(charset.getCodePage()), log);
}

}  // namespace tolvane
