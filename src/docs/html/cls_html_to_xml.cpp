/*
 * Holds one page as UTF-8 and writes it as well-formed XML. The setters store the page, where
 * bytes are first decoded by the charset that they declare or appear to have; toXml parses the
 * stored text and gives a UTF-8 string. ConvertFile goes from file to file without touching the
 * stored page, and it encodes its result in the target charset. Both ways share the parser options
 * and the charset property.
 */
#include "docs/html/cls_html_to_xml.h"

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/string/text_view.h"
#include "docs/html/html_help.h"
#include "io/file_sys.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/old_ansi.h"
#include "text/unicode.h"
#include "text/xml_charset.h"

namespace tolvane {

namespace {

constexpr int32_t kLatin1 = 28591;

// The outcome of EncConvert is not passed on: callers continue with whatever out holds then.
void convertToUtf8(const DataBuffer& bytes, int32_t codePage, DataBuffer& out, LogBase& log) {
  const uint32_t from = readingCodePage(uint32_t(codePage));
  EncodingConvert().EncConvert(from, CodePage::utf8, bytes.getData(), bytes.getSize(), out, log).anyway();
  out.replaceChar(0, ' ');  // it would end the text
}

// Of a page that names no charset, or one that nobody knows.
int32_t usualCodePage(const DataBuffer& bytes) { return isUtf8Text(bytes.view()) ? int32_t(CodePage::utf8) : kLatin1; }

// Where a page doesn't tell, it may be in the charset that its XML shall have. Not in Unicode, whose bytes tell.
int32_t codePageOfPage(const DataBuffer& bytes, const StringBuffer& wanted) {
  StringBuffer charset;
  _qxHtmlHelp::getCharsetOfBytes(bytes, charset);
  if (const int32_t named = charset.isEmpty() ? 0 : codePageFromName(charset.getString())) return named;
  // Reached when the page names no charset that is known. Text that is valid UTF-8 is read as
  // UTF-8; only a page that would pass for Latin-1 goes by the wanted charset. With windows-1251
  // wanted, a page with a lone byte 0xE0 is read as windows-1251; with utf-16 wanted it is read as
  // Latin-1, since UTF-16 has a byte order mark.
  const int32_t usual = usualCodePage(bytes), fallback = wanted.isEmpty() ? 0 : codePageFromName(wanted.getString());
  return usual == kLatin1 && fallback && byteOrderMarkOf(uint32_t(fallback)).empty() ? fallback : usual;
}

// The result may point into a or b, so neither may change while it is in use. The order is the
// rank: ConvertFile passes the property first, then what the page declares.
const char* firstKnown(const StringBuffer& a, const StringBuffer& b) {
  for (const StringBuffer* name : {&a, &b}) {
    if (!name->isEmpty() && isKnownCharsetName(name->getString())) return name->getString();
  }
  return "iso-8859-1";
}

// True from five NUL bytes among the first 16 on. The six characters "<html>" in UTF-16 have six
// of them within 12 bytes.
bool looksLikeUtf16(const DataBuffer& bytes) {
  const std::string_view start = bytes.view().substr(0, 16);
  return std::count(start.begin(), start.end(), '\0') > 4;
}

// Characters that the charset lacks are written as references.
bool writeXml(const HtmlTree& tree, const char* charset, DataBuffer& out, LogBase& log) {
  XmlLetters letters(charset);
  // The first round writes the tree without the letters of the charset. Only if that text can't be
  // encoded does the second round write the tree anew with them, into a fresh buffer.
  for (XmlLetters* const plain : {static_cast<XmlLetters*>(nullptr), &letters}) {
    StringBuffer xml;
    if (!tree.writeXml(charset, plain, xml)) return false;
    if (encodeXml(xml.view(), charset, true, out, log)) return true;
  }
  log.LogError("Failed to convert the XML to its charset.");
  log.LogData("charset", charset);
  return false;
}

}  // namespace

bool ClsHtmlToXml::get_DropCustomTags() {
  CritSecExitor lock(this);
  return m_parser.dropCustomTags;
}

void ClsHtmlToXml::put_DropCustomTags(bool drop) {
  CritSecExitor lock(this);
  m_parser.dropCustomTags = drop;
}

void ClsHtmlToXml::get_Html(XString& out) {
  CritSecExitor lock(this);
  out.copyFromX(m_html);
}

void ClsHtmlToXml::put_Html(const XString& html) {
  CritSecExitor lock(this);
  m_html.copyFromX(html);
  // Mended in place, so get_Html gives the mended page. The size is taken afterwards, because
  // mending may change it.
  mendBareAnchors(m_html.getUtf8Sb_rw());
  m_heapBytes = m_html.getSizeUtf8();
}

int32_t ClsHtmlToXml::get_Nbsp() {
  CritSecExitor lock(this);
  return int32_t(m_parser.nbspHandling);
}

void ClsHtmlToXml::put_Nbsp(int32_t handling) {
  CritSecExitor lock(this);
  // No range check: the enum has int32_t beneath it and can hold any number, which get_Nbsp gives
  // back. Numbers other than 0, 1 and 2 keep the reference as written.
  m_parser.nbspHandling = Nbsp(handling);
}

void ClsHtmlToXml::get_XmlCharset(XString& out) {
  CritSecExitor lock(this);
  out.setFromSbUtf8(m_xmlCharset);
}

void ClsHtmlToXml::put_XmlCharset(const XString& charset) {
  CritSecExitor lock(this);
  m_xmlCharset.setString(charset.view());
}

void ClsHtmlToXml::DropTagType(const XString& name) {
  CritSecExitor lock(this);
  m_parser.dropTagType(name.view(), true);
}

void ClsHtmlToXml::UndropTagType(const XString& name) {
  CritSecExitor lock(this);
  m_parser.dropTagType(name.view(), false);
}

void ClsHtmlToXml::DropTextFormattingTags() {
  CritSecExitor lock(this);
  m_parser.dropTextFormattingTags(true);
}

void ClsHtmlToXml::UndropTextFormattingTags() {
  CritSecExitor lock(this);
  m_parser.dropTextFormattingTags(false);
}

bool ClsHtmlToXml::SetHtmlBd(ClsBinData* bytes) {
  MethodFrame frame(*this, "SetHtmlBd");
  DataBuffer copy;
  // The object is checked before it is used, and the stored page is touched only once its bytes
  // were copied.
  return frame.done(checkObjectArg(bytes, frame.log) && bytes->GetBinary(copy) && setHtmlBytes(copy, frame.log));
}

void ClsHtmlToXml::SetHtmlBytes(const DataBuffer& bytes) {
  MethodFrame frame(*this, "SetHtmlBytes");
  frame.done(setHtmlBytes(bytes, frame.log));
}

bool ClsHtmlToXml::SetHtmlFromFile(const XString& path) {
  MethodFrame frame(*this, "SetHtmlFromFile");
  frame.log.LogDataX("filepath", path);
  DataBuffer bytes;
  return frame.done(bytes.loadFileX(path, frame.log) && setHtmlBytes(bytes, frame.log));
}

bool ClsHtmlToXml::setHtmlBytes(const DataBuffer& bytes, LogBase& log) {
  StringBuffer charset;
  _qxHtmlHelp::getCharsetOfBytes(bytes, charset);
  if (!charset.isEmpty()) log.LogDataSb("detectedCharset", charset);
  // Here 0 means no charset or a name that is unknown. Both cases go by the bytes: valid UTF-8 or
  // else Latin-1.
  int32_t codePage = charset.isEmpty() ? 0 : codePageFromName(charset.getString());
  if (codePage == 0) {
    codePage = usualCodePage(bytes);
    log.LogInfo("No detected charset.");
    log.LogDataLong("assumedCodePage", codePage);
  }
  DataBuffer utf8;
  convertToUtf8(bytes, codePage, utf8, log);
  // Read before the buffer is handed over in the next step, after which its size can't be relied
  // on.
  m_heapBytes = utf8.getSize();
  return m_html.takeUtf8Db(utf8);
}

bool ClsHtmlToXml::ToXml(XString& out) {
  MethodFrame frame(*this, "ToXml");
  return frame.done(toXml(out, frame.log));
}

bool ClsHtmlToXml::ToXmlSb(ClsStringBuilder* out) {
  MethodFrame frame(*this, "ToXmlSb");
  XString xml;
  return frame.done(checkObjectArg(out, frame.log) && toXml(xml, frame.log) && out->SetString(xml));
}

bool ClsHtmlToXml::parse(std::string_view html, HtmlTree& tree, LogBase& log) const {
  LogContextExitor context(log, "parseHtml");
  if (m_parser.parseHtml(html, tree)) return true;
  log.LogError("Failed to parse HTML");
  log.LogDataInt64("numBytes", int64_t(html.size()));
  return false;
}

bool ClsHtmlToXml::toXml(XString& out, LogBase& log) {
  log.LogDataUint32("HtmlCodePage", CodePage::utf8);
  HtmlTree tree;
  if (!parse(m_html.view(), tree, log)) return false;
  StringBuffer charset(m_xmlCharset.view()), xml;
  // The key in the log tells where the charset came from: 1 the property, 2 the page, 3 the
  // fallback.
  const char* source = "charset1";
  if (charset.isEmpty()) {
    _qxHtmlHelp::getCharset(m_html.view(), charset);
    source = "charset2";
  }
  // A charset set by the caller is kept even if it is unknown, but one from the page must be
  // known. A page that declares "x-foo" gives XML that names utf-8. The text itself is UTF-8 in
  // each case, as out is a string.
  if (m_xmlCharset.isEmpty() && (charset.isEmpty() || !isKnownCharsetName(charset.getString()))) {
    charset.setString("utf-8");
    source = "charset3";
  }
  log.LogDataSb(source, charset);
  return tree.writeXml(charset.view(), nullptr, xml) && out.takeUtf8Sb(xml);
}

bool ClsHtmlToXml::ConvertFile(const XString& htmlPath, const XString& xmlPath) {
  MethodFrame frame(*this, "ConvertFile");
  frame.log.LogDataX("inputFile", htmlPath);
  frame.log.LogDataX("outputFile", xmlPath);
  DataBuffer bytes, html;
  if (!bytes.loadFileX(htmlPath, frame.log)) return false;

  StringBuffer declared;
  _qxHtmlHelp::getCharset(bytes.view(), declared);
  int32_t codePage = bytes.detectObviousCodePage();
  // A detected code page goes before the guess from NUL bytes, and both go before what the page
  // declares. Without the utf-8 set here, the output charset would be the declared one or
  // iso-8859-1.
  if (looksLikeUtf16(bytes)) {
    if (codePage <= 0) codePage = CodePage::utf16le;
    if (m_xmlCharset.isEmpty()) m_xmlCharset.setString("utf-8");
  } else if (codePage <= 0) {
    codePage = codePageOfPage(bytes, m_xmlCharset);
  }
  convertToUtf8(bytes, codePage, html, frame.log);

  HtmlTree tree;
  DataBuffer xml;
  // The output file is written last, so a page that fails to parse or to encode leaves an existing
  // file as it was.
  return frame.done(parse(withoutUtf8Mark(html.view()), tree, frame.log) &&
                    writeXml(tree, firstKnown(m_xmlCharset, declared), xml, frame.log) &&
                    FileSys::writeFileDb(xmlPath.getUtf8(), xml, &frame.log));
}

}  // namespace tolvane
