// Charset: its settings, and the conversions in memory.
#include "text/cls_charset.h"

#include "core/call/light_frame.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "text/charset.h"
#include "text/content_coding.h"

namespace tolvane {

namespace {

constexpr size_t kHexSampleSize = 16;

// The name goes to the log before the test, so a refusal below can be read together with the name
// that caused it.
bool checkCharsetName(const XString& charset, LogBase& log) {
  log.LogDataX("charset", charset);
  if (isKnownCharsetName(charset.getUtf8())) return true;
  return refuse("Invalid charset name", log);
}

}  // namespace

// ---- Settings ----

void ClsCharset::Choice::set(const XString& charset) {
  // An unknown name gives code page 0 and skips both assignments, so name and code page change
  // together or not at all. The rest of the class relies on the pair agreeing.
  if (const int32_t found = codePageFromName(charset.getUtf8())) {
    name.setString(charset.view());
    codePage = uint32_t(found);
  }
}

void ClsCharset::get_FromCharset(XString& out) {
  CritSecExitor lock(this);
  out.setFromSbUtf8(m_from.name);
}

void ClsCharset::put_FromCharset(const XString& name) {
  CritSecExitor lock(this);
  m_from.set(name);
}

void ClsCharset::get_ToCharset(XString& out) {
  CritSecExitor lock(this);
  out.setFromSbUtf8(m_to.name);
}

void ClsCharset::put_ToCharset(const XString& name) {
  CritSecExitor lock(this);
  m_to.set(name);
}

void ClsCharset::get_AltToCharset(XString& out) {
  CritSecExitor lock(this);
  // While no alternative is chosen, `out` keeps what the caller had in it. Otherwise it receives
  // the preferred name of the code page, which may differ from the spelling that was put in.
  if (m_altToCodePage) CodePageToCharset(int32_t(m_altToCodePage), out);
}

void ClsCharset::put_AltToCharset(const XString& name) {
  CritSecExitor lock(this);
  if (const int32_t codePage = codePageFromName(name.getUtf8())) m_altToCodePage = uint32_t(codePage);
}

void ClsCharset::SetErrorBytes(const DataBuffer& bytes) {
  CritSecExitor lock(this);
  m_errorBytes.copyFrom(bytes);
}

void ClsCharset::SetErrorString(const XString& text, const XString& charset) {
  const LightFrame frame(*this, "SetErrorString");
  DataBuffer bytes;
  // The conversion writes into a local buffer, so a refused text or charset leaves the earlier
  // error bytes in force.
  const Kept kept = text.getConverted(charset.getUtf8(), bytes);
  kept ? m_errorBytes.takeData(bytes) : refuse(kept, charset.view(), frame.log);
}

// Turns the present settings into a new converter for one run. What one run notes, such as the
// answer of `hasUnconvertible`, therefore cannot leak into the next, and a changed setting counts
// from the next conversion on.
EncodingConvert ClsCharset::newConverter() const {
  EncodingConvert converter;
  // Unless the script has chosen, bytes that mean nothing read as U+FFFD, as everywhere.
  if (m_errorAction != 0) converter.setErrorAction(uint32_t(m_errorAction));
  converter.setAltToCodePage(m_altToCodePage);
  converter.setErrorBytes(m_errorBytes.getData(), int(m_errorBytes.getSize()));
  return converter;
}

// Dropping the old copy comes first and does not depend on the setting: once `SaveLast` is off,
// the next conversion removes what an earlier one left. `bytes` must not point into `last`, whose
// memory is given up before the append.
void ClsCharset::keep(DataBuffer& last, std::string_view bytes) {
  last.clearWithDeallocate();
  if (m_saveLast) last.append(bytes);
}

void ClsCharset::showAsHex(const DataBuffer& bytes, XString& out) {
  CritSecExitor lock(this);
  bytes.toHexString(out.getUtf8Sb_rw());
}

void ClsCharset::showAsQuotedPrintable(const DataBuffer& bytes, XString& out) {
  constexpr uint32_t kEndlessLine = 9999999;
  CritSecExitor lock(this);
  ContentCoding coding;
  // Quoted-printable breaks long lines with "=" at the end. The huge length keeps such breaks out,
  // so the text shows just the bytes that were converted.
  coding.setLineLength(kEndlessLine);
  coding.encodeQuotedPrintable(bytes.getData(), bytes.getSize(), out.getUtf8Sb_rw());
}

// ---- Conversions ----

const DataBuffer& ClsCharset::narrowWideAscii(const DataBuffer& bytes, DataBuffer& narrowed) {
  // The result refers to one of the two arguments, so both must outlive it. A single byte cannot
  // be a UTF-16 unit and goes back as it came.
  if (bytes.getSize() < 2) return bytes;
  // Looks at the high byte of each little-endian unit. 61 00 62 00 passes and becomes 61 62, while
  // a leading mark FF FE ends the search at its second byte and leaves the input as it is.
  for (uint32_t i = 1; i < bytes.getSize(); i += 2) {
    if (bytes.getData()[i] != 0) return bytes;
  }
  if (!narrowed.copyFrom(bytes)) return bytes;
  narrowed.keepEvenBytes();
  return narrowed;
}

// Guards `narrowWideAscii` in `ConvertData` and `HtmlEntityDecode`. In a charset such as utf-16le
// a zero in every second byte is ordinary text, and taking it out would destroy the input before
// the converter sees it.
bool ClsCharset::isFromByteCharset() const {
  const std::string_view name = m_from.name.view();
  return name.starts_with("iso-2022-") || name.starts_with("iso-8859-") || name.starts_with("windows-") ||
         name == "utf-8" || name == "ascii" || name == "us-ascii";
}

void ClsCharset::logLoss(LogBase& log) const {
  log.LogDataSb("from_charset", m_from.name);
  log.LogDataSb("to_charset", m_to.name);
  log.LogError("Non-convertable characters may have been dropped or substituted");
}

// The common way of the conversions in memory. Input is kept before the run and output after it,
// also when the run fails, because `out` then still holds the characters that could be converted.
// A false result means loss, not an empty `out`.
bool ClsCharset::convert(uint32_t from, uint32_t to, std::string_view bytes, DataBuffer& out, LogBase& log) {
  keep(m_lastInput, bytes);
  if (log.m_verboseLogging) log.LogDataQP("incomingBytesQP", bytes.data(), bytes.size());
  const bool ok = newConverter().EncConvert(from, to, bytes.data(), bytes.size(), out, log);
  keep(m_lastOutput, out.view());
  if (log.m_verboseLogging) log.LogDataQP("outputBytesQP", out.getData(), out.getSize());
  if (!ok) logLoss(log);
  return ok;
}

bool ClsCharset::ConvertData(const DataBuffer& bytes, DataBuffer& out) {
  LightFrame frame(*this, "ConvertData");
  LogBase& log = frame.log;
  DataBuffer narrowed;
  // `input` may refer to `narrowed`, which is why that buffer lives as long as the method. The
  // sizes and bytes logged and kept from here on are those after narrowing: 61 00 62 00 counts as
  // 2 bytes.
  const DataBuffer& input = isFromByteCharset() ? narrowWideAscii(bytes, narrowed) : bytes;
  log.LogDataUint32("fromCodePage", m_from.codePage);
  log.LogDataUint32("toCodePage", m_to.codePage);
  log.LogDataUint32("numBytes", input.getSize());
  log.LogDataLong("errorAction", m_errorAction);
  log.LogDataUint32("altToCodePage", m_altToCodePage);
  if (m_errorBytes.isEmpty()) {
    log.LogInfo("No default bytes");
  } else {
    log.LogDataQP("defaultBytesQP", m_errorBytes.getData(), m_errorBytes.getSize());
  }
  const bool ok = convert(m_from.codePage, m_to.codePage, input.view(), out, log);
  log.LogDataUint32("outSizeInBytes", out.getSize());
  return ok;
}

bool ClsCharset::ConvertFromUnicode(const XString& text, DataBuffer& out) {
  MethodFrame frame(*this, "ConvertFromUnicode");
  // A view of the text's own UTF-16 units as raw bytes, without a copy. `FromCharset` plays no
  // part here, since the source is known to be utf16le.
  const std::string_view units(reinterpret_cast<const char*>(text.getUtf16()), text.getSizeUtf16());
  return frame.done(convert(CodePage::utf16le, m_to.codePage, units, out, frame.log));
}

bool ClsCharset::ConvertFromUtf16(const DataBuffer& bytes, DataBuffer& out) {
  MethodFrame frame(*this, "ConvertFromUtf16");
  return frame.done(convert(CodePage::utf16le, m_to.codePage, bytes.view(), out, frame.log));
}

bool ClsCharset::convertToUtf16(std::string_view bytes, DataBuffer& out, LogBase& log) {
  uint32_t from = m_from.codePage;
  // A mark overrules the byte order that the script named: with utf16le chosen, FE FF switches the
  // source to utf16be.
  if (from == CodePage::utf16le && bytes.starts_with("\xFE\xFF")) from = CodePage::utf16be;
  // Source and target are the same code page here, so the converter would copy the mark into the
  // result. FF FE 61 00 therefore goes in as 61 00.
  if (from == CodePage::utf16le && bytes.starts_with("\xFF\xFE")) bytes.remove_prefix(2);
  return convert(from, CodePage::utf16le, bytes, out, log);
}

bool ClsCharset::ConvertToUtf16(const DataBuffer& bytes, DataBuffer& out) {
  MethodFrame frame(*this, "ConvertToUtf16");
  return frame.done(convertToUtf16(bytes.view(), out, frame.log));
}

bool ClsCharset::ConvertToUnicode(const DataBuffer& bytes, XString& out) {
  MethodFrame frame(*this, "ConvertToUnicode");
  DataBuffer units;
  const bool ok = convertToUtf16(bytes.view(), units, frame.log);
  // The text is set even after a loss, so that the caller gets the rest. The answer of the method
  // comes from the conversion alone.
  out.setFromDb_cp(CodePage::utf16le, units, nullptr).anyway();
  return frame.done(ok);
}

// ---- Checks ----

bool ClsCharset::verify(uint32_t from, const DataBuffer& bytes, LogBase& log) const {
  // The converter would copy two things unseen: a PDF file, and text that is in the target's code page already.
  const std::string_view text = bytes.view().substr(bytes.view().starts_with("%PDF") ? 4 : 0);
  // Both possible targets can hold all of Unicode, so whatever fails to convert is the fault of
  // the source bytes and not of the target.
  const uint32_t to = from == CodePage::utf16le ? CodePage::utf32le : CodePage::utf16le;
  EncodingConvert converter = newConverter();
  DataBuffer unused;
  // Success alone proves little, because meaningless bytes are replaced without failing the
  // conversion. The converter notes them, and can be asked only after it has run.
  if (converter.EncConvert(from, to, text.data(), text.size(), unused, log) && !converter.hasUnconvertible()) {
    return true;
  }
  return refuse("Data does not conform to charset", log);
}

bool ClsCharset::VerifyData(const XString& charset, const DataBuffer& bytes) {
  MethodFrame frame(*this, "VerifyData");
  // Kept before the name is checked, so the input can be looked at even when the charset is
  // refused.
  keep(m_lastInput, bytes.view());
  if (!bytes.isEmpty())
    frame.log.LogDataHex("hexSample", bytes.getData(), std::min<size_t>(bytes.getSize(), kHexSampleSize));
  // The order matters: `verify` must not run with the code page 0 of an unknown name.
  return frame.done(checkCharsetName(charset, frame.log) &&
                    verify(uint32_t(codePageFromName(charset.getUtf8())), bytes, frame.log));
}

bool ClsCharset::VerifyFile(const XString& charset, const XString& path) {
  MethodFrame frame(*this, "VerifyFile");
  DataBuffer bytes;
  if (!checkCharsetName(charset, frame.log) || !bytes.loadFileX(path, frame.log)) return false;
  keep(m_lastInput, bytes.view());
  return frame.done(verify(uint32_t(codePageFromName(charset.getUtf8())), bytes, frame.log));
}

// ---- Names and strings ----

int32_t ClsCharset::CharsetToCodePage(const XString& name) {
  // `charsetNameToCodePage` rewrites the text it is given, so it works on a trimmed copy and the
  // caller's name stays as it was.
  StringBuffer trimmed(trimmedView(name.view()));
  return charsetNameToCodePage(trimmed);
}

bool ClsCharset::CodePageToCharset(int32_t codePage, XString& out) {
  return codePageToName(codePage, out.getUtf8Sb_rw());
}

bool ClsCharset::LowerCase(const XString& text, XString& out) {
  if (!out.copyFromX(text)) return false;
  out.toLowerCase();
  return true;
}

bool ClsCharset::UpperCase(const XString& text, XString& out) {
  if (!out.copyFromX(text)) return false;
  out.toUpperCase();
  return true;
}

bool ClsCharset::UrlDecodeStr(const XString& text, XString& out) {
  DataBuffer bytes;
  // Escapes stand for bytes, not for characters, so they are decoded into a buffer first and the
  // whole is then read as ANSI: %41%42 gives 41 42, which is "AB".
  ContentCoding::urlDecodeToDb(text.getAnsi(), bytes);
  return out.takeAnsiDb(bytes);
}

}  // namespace tolvane
