// Text files in any charset.
#include <string>

#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "core/string/xstring.h"
#include "io/file_sys.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/old_ansi.h"
#include "text/unicode.h"

namespace tolvane {

static bool isValidIn(int32_t codePage, const DataBuffer& bytes) {
  // An unknown charset cannot be checked and passes.
  if (codePage <= 0) return true;
  LogNull log;
  DataBuffer trial;
  // The trial holds the whole text once more, so it takes over the wipe mode of the bytes.
  trial.setSecureFlag(bytes.isSecure());
  EncodingConvert converter;
  return converter.EncConvert(uint32_t(codePage), CodePage::utf32le, bytes.getData(), bytes.getSize(), trial, log) &&
         !converter.hasUnconvertible();
}

bool XString::loadTextFile(const char* path, const char* charset, LogBase* log) {
  LogNull quiet;
  LogBase& out = log ? *log : quiet;
  // The old text goes first: if the file cannot be read or fails the check, the string is left
  // empty.
  weakClear();
  DataBuffer bytes;
  bytes.setSecureFlag(m_wipe);
  if (!bytes.loadFileUtf8(path, log)) return false;
  std::string name(charset ? charset : "");
  constexpr std::string_view kVerify = "-verify";
  // The ending asks for a check before the conversion and is no part of the name: "utf-8-verify"
  // checks the bytes and then loads them as "utf-8".
  if (name.ends_with(kVerify)) {
    name.resize(name.size() - kVerify.size());
    if (name == "utf-8" && !isValidUtf8(bytes.getData(), bytes.getSize())) {
      out.LogError("Is not valid utf-8.");
      return false;
    }
    if (name != "utf-8" && !isValidIn(codePageFromName(name.c_str()), bytes)) {
      out.LogError("Bytes are not valid for the charset.");
      out.LogData("charset", name.c_str());
      return false;
    }
  }
  // An unknown name is only logged. Without a mark, setFromDbCharset then reads the bytes in the
  // ANSI code page.
  if (!isKnownCharsetName(name.c_str())) {
    out.LogError("Unrecognized fromCharset");
    out.LogData("charsetName", name.c_str());
  }
  const int obvious = bytes.detectObviousCodePage();
  const std::string_view mark = obvious > 0 ? byteOrderMarkOf(uint32_t(obvious)) : "";
  int codePage = 0;
  // Every text starts with an empty mark, hence the first condition. If codePage stays 0, the name
  // decides.
  if (!mark.empty() && bytes.view().starts_with(mark)) codePage = obvious;  // a mark says more than a name
  if (obvious < 0 && isOldAnsi(name.c_str(), bytes.view())) codePage = 1252;
  if (codePage ? setFromDb_cp(codePage, bytes, log) : setFromDbCharset(name.c_str(), bytes, log)) return true;
  out.LogData("charset", name.c_str());
  out.LogError("The file is not a text in this charset, or its NUL bytes make it look like UTF-16.");
  return false;
}

static bool charsetBytes(const XString& text, const char* charset, bool withBom, DataBuffer& out) {
  // The ANSI form is written without a mark, whatever withBom says.
  if (!charset || equalsNoCase(charset, "ansi")) return out.appendSb(text.getAnsiSb());
  return text.getConvertedMaybePreamble(charset, withBom, out);
}

bool XString::saveToFile(const char* path, const char* charset, bool withBom) const {
  DataBuffer bytes;
  // The bytes are complete before the file is opened for writing, so a text that cannot be
  // converted leaves an existing file alone.
  return charsetBytes(*this, charset, withBom, bytes) && FileSys::writeFileDb(path, bytes);
}

bool XString::saveToFileIfChanged(const char* path, const char* charset, bool withBom) const {
  DataBuffer bytes, existing;
  if (!charsetBytes(*this, charset, withBom, bytes)) return false;
  // An equal file is not written again. One that cannot be read counts as different and is
  // written.
  if (FileSys::fileExistsUtf8(path) && existing.loadFileUtf8(path, nullptr) && existing.equals(bytes)) return true;
  return FileSys::writeFileDb(path, bytes);
}

bool XString::saveToFileX(const XString& path, const XString& charset, LogBase* log) const {
  DataBuffer bytes;
  if (getConvertedMaybePreamble(charset.getUtf8(), false, bytes))
    return FileSys::writeFileDb(path.getUtf8(), bytes, log);
  if (log) log->LogError("The text cannot be written in this charset.");
  return false;
}

}  // namespace tolvane
