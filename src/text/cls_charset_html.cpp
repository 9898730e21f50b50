// Charset: pages and their entities.
#include "docs/html/html_entities.h"
#include "docs/html/html_help.h"
#include "text/charset.h"
#include "text/cls_charset.h"

namespace tolvane {

namespace {

bool encodeEntities(const XString& text, bool hex, XString& out) {
  std::string encoded;
  appendAsReferences(text.view(), hex, encoded);
  return out.setFromUtf8N(encoded.data(), encoded.size());
}

bool getDeclaredCharset(const DataBuffer& html, XString& out) {
  _qxHtmlHelp::getCharset(html.view(), out.getUtf8Sb_rw());
  return !out.isEmpty();
}

}  // namespace

// `convertHtml` rewrites its buffer in place, so the page is copied into `out` first. `charset`
// brings back the name for the page's charset, which `ConvertHtmlFile` needs for its check.
bool ClsCharset::convertPage(const DataBuffer& html, StringBuffer& charset, DataBuffer& out, LogBase& log) {
  log.LogDataSb("toCharset", m_to.name);
  DataBuffer narrowed;
  if (!out.copyFrom(narrowWideAscii(html, narrowed))) return false;
  keep(m_lastInput, out.view());
  // What was narrowed is no longer in the wide charset that the script named.
  const bool wasWide = !narrowed.isEmpty() && m_from.codePage == CodePage::utf16le;
  // The script's charset is handed over beside the page. After 3C 00 68 00 has become 3C 68,
  // utf-16le would pair two letters into one, hence a charset of single bytes in its place.
  if (!_qxHtmlHelp::convertHtml(out, m_to.name.getString(), wasWide ? "iso-8859-1" : m_from.name.getString(), charset,
                                log)) {
    return false;
  }
  log.LogDataSb("fromCharset", charset);
  keep(m_lastOutput, out.view());
  return true;
}

bool ClsCharset::ConvertHtml(const DataBuffer& html, DataBuffer& out) {
  MethodFrame frame(*this, "ConvertHtml");
  StringBuffer charset;
  return frame.done(convertPage(html, charset, out, frame.log));
}

bool ClsCharset::ConvertHtmlFile(const XString& inPath, const XString& outPath) {
  MethodFrame frame(*this, "ConvertHtmlFile");
  frame.log.LogDataX("inFilename", inPath);
  frame.log.LogDataX("outFilename", outPath);
  DataBuffer html, converted;
  if (!loadFile(inPath, html, "Failed to load input file", frame.log)) return false;
  if (html.isEmpty()) {
    frame.log.LogError("HTML file is empty.");
    frame.log.LogDataX("html_file", inPath);
    return false;
  }
  StringBuffer charset;
  if (!convertPage(html, charset, converted, frame.log)) return frame.done(false);
  // The check has to read the page as the converter does, with the larger sister of the named
  // charset. Otherwise letters that only the sister has would count as faults.
  const uint32_t from = readingCodePage(uint32_t(codePageFromName(charset.getString())));
  // `canReplace` gets the bytes as loaded, because it judges the source and not the result. The
  // empty mark means that nothing is put before the page.
  return frame.done(canReplace(inPath, outPath, from, html, frame.log) && saveFile(outPath, {}, converted, frame.log));
}

bool ClsCharset::GetHtmlCharset(const DataBuffer& html, XString& out) {
  MethodFrame frame(*this, "GetHtmlCharset");
  frame.quiet();
  return getDeclaredCharset(html, out);
}

bool ClsCharset::GetHtmlFileCharset(const XString& path, XString& out) {
  MethodFrame frame(*this, "GetHtmlFileCharset");
  frame.quiet();
  DataBuffer html;
  // False stands for two cases: the file cannot be read, or the page names no charset.
  if (!loadFile(path, html, "Failed to read HTML file", frame.log) || !getDeclaredCharset(html, out)) return false;
  frame.log.LogDataX("charset", out);
  return true;
}

bool ClsCharset::HtmlDecodeToStr(const XString& text, XString& out) {
  MethodFrame frame(*this, "HtmlDecodeToStr");
  if (!out.copyFromX(text)) return frame.done(false);
  out.entityDecode();
  return frame.done(true);
}

// Characters that the target lacks stay references.
bool ClsCharset::decodeEntities(const DataBuffer& utf8, DataBuffer& out, LogBase& log) {
  StringBuffer text;
  // Tested before `out` is touched, so a target without a table is refused while the caller's
  // buffer is still as it was.
  if (!canConvert(CodePage::utf8, log) || !text.append(utf8.view())) return false;
  text.decodeHtmlEntitiesUtf8();
  std::string withSymbols;
  appendDecodedSymbols(text.view(), withSymbols);
  // This step decodes what is left and also converts from UTF-8 to the target. A loss is logged
  // but is no failure, since the reference that stays in the text still names the character.
  if (!_qxHtmlHelp::decodeHtmlEntities(withSymbols, out, m_to.codePage, log)) logLoss(log);
  keep(m_lastOutput, out.view());
  return true;
}

bool ClsCharset::HtmlEntityDecode(const DataBuffer& html, DataBuffer& out) {
  MethodFrame frame(*this, "HtmlEntityDecode");
  DataBuffer narrowed, utf8;
  const DataBuffer& input = isFromByteCharset() ? narrowWideAscii(html, narrowed) : html;
  keep(m_lastInput, input.view());
  // `FromCharset` decides above only whether narrowing is tried; the bytes themselves are read as
  // ANSI. A loss on the way to UTF-8 does not stop the decoding.
  EncodingConvert().EncConvertFromAnsi(CodePage::utf8, input.getData(), input.getSize(), utf8, frame.log).anyway();
  return frame.done(decodeEntities(utf8, out, frame.log));
}

bool ClsCharset::HtmlEntityDecodeFile(const XString& inPath, const XString& outPath) {
  MethodFrame frame(*this, "HtmlEntityDecodeFile");
  LogBase& log = frame.log;
  log.LogDataUint32("toCodePage", m_to.codePage);
  DataBuffer html, utf8, decoded;
  if (!loadFile(inPath, html, "Failed to load input file", log)) return false;
  keep(m_lastInput, html.view());

  StringBuffer charset;
  // `FromCharset` is the fallback. It holds when the page names no charset, and also when it names
  // an unknown one, because code page 0 does not replace it.
  uint32_t from = m_from.codePage;
  _qxHtmlHelp::getCharsetOfBytes(html, charset);
  if (!charset.isEmpty()) {
    log.LogDataSb("HtmlCharset", charset);
    if (const int32_t codePage = codePageFromName(charset.getString())) from = readingCodePage(uint32_t(codePage));
  } else {
    log.LogInfo("No charset META tag found in HTML. Using FromCharset");
    log.LogDataUint32("fromCodePage", from);
  }
  // Covers the way from the page's charset to the target. `decodeEntities` asks again for the
  // second half, from UTF-8 to the target.
  if (!canConvert(from, log)) return false;
  // The outcome is passed over here because `canReplace` examines the original bytes before a file
  // is overwritten in place.
  EncodingConvert().EncConvert(from, CodePage::utf8, html.getData(), html.getSize(), utf8, log).anyway();
  // Saving comes last, so any refusal before it leaves the output file alone. `saveFile` adds the
  // mark unless the decoded text has it already.
  return frame.done(decodeEntities(utf8, decoded, log) && canReplace(inPath, outPath, from, html, log) &&
                    saveFile(outPath, byteOrderMark(), decoded, log));
}

bool ClsCharset::EntityEncodeDec(const XString& text, XString& out) { return encodeEntities(text, false, out); }

bool ClsCharset::EntityEncodeHex(const XString& text, XString& out) { return encodeEntities(text, true, out); }

}  // namespace tolvane
