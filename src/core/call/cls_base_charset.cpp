// Text and bytes in a charset that a script has named.
#include "core/bytes/data_buffer.h"
#include "core/call/cls_base.h"
#include "core/log/refuse.h"
#include "core/string/xstring.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/encoding_mode.h"

namespace tolvane {

// Code pages that are treated apart: 37 lies among the numbers read as binary encodings, and 28591
// is written as 1252.
static constexpr int kEbcdic = 37, kLatin1 = 28591, kWindows1252 = 1252;

// The name without its "bom:", which asks for a byte-order mark.
static bool setCharset(_qxCharset& charset, const XString& charsetName) {
  StringBuffer name(charsetName.getUtf8());
  // Lower case first, so that "BOM:UTF-8" also matches; the four characters are then skipped and
  // "utf-8" is looked up.
  name.toLowerCase();
  const bool bom = name.beginsWith("bom:");
  charset.setByName(name.getString() + (bom ? 4 : 0));
  return bom;
}

static bool writesBom(const _qxCharset& charset, bool requested) {
  // The charset's own choice outweighs the caller's: one that wants the mark gets it unasked, one
  // that refuses it never does, and only between these does the request decide.
  return charset.getBomChoice() == _qxCharset::bomWanted ||
         (requested && charset.getBomChoice() != _qxCharset::bomRefused);
}

static Kept convert(int codePage, bool bom, const XString& text, DataBuffer& out) {
  if (bom) return text.getConvertedWithPreamble_cp(codePage, out);
  // Windows-1252 has printable characters at 0x80 to 0x9F where Latin-1 has control codes, so a
  // euro sign becomes 0x80 instead of being lost. With a mark the code page is passed on
  // unchanged.
  return text.getConverted_cp(codePage == kLatin1 ? kWindows1252 : codePage, out);
}

Kept ClsBase::appendBytesInCharsetName(const XString& charsetName, const DataBuffer& bytes, XString& out,
                                       LogBase& log) {
  _qxCharset charset;
  setCharset(charset, charsetName);
  return appendBytesInCodePage(charset.getCodePage(), bytes, out, log);
}

Kept ClsBase::appendBytesInCodePage(int codePage, const DataBuffer& bytes, XString& out, LogBase& log) {
  if (codePage == CodePage::utf8) return out.appendFromCharsetDb(bytes, "utf-8");
  // These numbers name binary encodings, not charsets: the bytes are written out as encoded text.
  // 37 is a real code page and goes on to the conversion below.
  if (codePage >= 1 && codePage <= 99 && codePage != kEbcdic) {
    StringBuffer text;
    return bytes.encodeDB(encodingModeName(codePage), text) && out.appendSbUtf8(text);
  }
  DataBuffer text;
  const bool ok = EncodingConvert().EncConvert(codePage, CodePage::utf8, bytes.getData(), bytes.getSize(), text, log);
  // A leading byte-order mark would otherwise become a character of the text.
  const size_t bom = text.beginsWith("\xEF\xBB\xBF", 3) ? 3 : 0;
  // The conversion's result is tested last, so that whatever it produced is still appended when it
  // failed.
  return out.appendUtf8N(reinterpret_cast<const char*>(text.getData()) + bom, text.getSize() - bom) && ok;
}

Kept ClsBase::getStringBytesInCharset(const _qxCharset& charset, const XString& text, DataBuffer& out, bool bom,
                                      bool hint, LogBase& log) {
  out.setSecureFlag(true);
  const Kept kept = convert(charset.getCodePage(), writesBom(charset, bom), text, out);
  if (kept) return true;
  refuse(kept, charset.getName(), log);
  log.LogError("Character encoding conversion failed.");
  if (hint) log.LogInfo("Set the Charset property equal to an appropriate charset");
  // Hands on the Kept itself, so that the caller can still ask for the first lost character.
  return kept;
}

Kept ClsBase::getStringBytesInCharsetName(const XString& charsetName, const XString& text, DataBuffer& out, bool hint,
                                          LogBase& log) {
  _qxCharset charset;
  const bool bom = setCharset(charset, charsetName);
  const Kept kept = getStringBytesInCharset(charset, text, out, bom, hint, log);
  // Code page 0 is taken to mean that the name was not recognised.
  if (charset.getCodePage() == 0) log.LogDataX("unknownCharset", charsetName);
  return kept;
}

Kept ClsBase::convertStringToCharsetName(const XString& charsetName, const XString& text, DataBuffer& out,
                                         LogBase& log) {
  _qxCharset charset;
  const bool bom = setCharset(charset, charsetName);
  return convertStringToCodePage(charset.getCodePage(), writesBom(charset, bom), text, out, log);
}

Kept ClsBase::convertStringToCodePage(int codePage, bool bom, const XString& text, DataBuffer& out, LogBase& log) {
  out.clear();
  // Narrowed to a bool, so the result tells of a loss but firstLost() gives 0. The log hears of it
  // only when it is verbose, unlike in getStringBytesInCharset.
  const bool ok = convert(codePage, bom, text, out);
  if (!ok && log.m_verboseLogging) {
    log.LogError("Warning: Character encoding conversion not completely successful.");
    log.LogDataLong("codePage", codePage);
    log.LogDataUint32("szUtf8", text.getSizeUtf8());
    log.LogDataUint32("outSize", out.getSize());
  }
  return ok;
}

}  // namespace tolvane
