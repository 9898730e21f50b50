#include "text/cls_encode.h"

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "text/content_coding.h"
#include "text/first_letter.h"
#include "text/uu.h"

namespace tolvane {

_clsEncode::_clsEncode() : m_uuMode("644"), m_uuFilename("file.dat"), m_charset("utf-8") {}

void _clsEncode::get_EncodingMode(XString& out) const { out.setFromUtf8(encodingModeName(m_mode)); }

void _clsEncode::put_EncodingMode(const XString& name) {
  if (const int32_t mode = encodingModeFromName(name.getUtf8())) m_mode = mode;
}

void _clsEncode::logEncodingMode(LogBase& log) const { log.LogData("EncodingMode", encodingModeName(m_mode)); }

bool _clsEncode::encodeBinary(const DataBuffer& bytes, XString& outX, bool append, LogBase& log) const {
  if (!append) outX.clear();
  StringBuffer& out = outX.getUtf8Sb_rw();
  const uint8_t* const p = bytes.getData();
  const uint32_t n = bytes.getSize();
  switch (m_mode) {
    case EncodingMode::ansi:
      return outX.appendUtf8N(bytes.view().data(), n);
    case EncodingMode::uu:
      Uu::uuencode(bytes, m_uuMode.getString(), m_uuFilename.getAnsi(), out);
      return true;
    case EncodingMode::q: {
      ContentCoding coding;
      coding.setEncodeCommas(true);
      return coding.encodeQEncodedWords(p, n, m_charset.getUtf8(), out);
    }
    case EncodingMode::b:
      return ContentCoding::encodeBEncodedWord(p, n, m_charset.getUtf8(), out);
    default:
      return encodeByEncodingMode(m_mode, p, n, out, log);
  }
}

Kept _clsEncode::decodeBinary(const XString& text, DataBuffer& out, bool append, LogBase& log) {
  if (m_mode == EncodingMode::uu) {
    if (!append) out.clear();
    StringBuffer fileName;
    const bool done = Uu::uudecode(text.getUtf8(), out, m_uuMode, fileName);
    m_uuFilename.setFromSbUtf8(fileName);
    return done;
  }
  StringBuffer copy;
  copy.setSecureFlag(out.isSecure());
  if (!copy.appendSb(m_mode == EncodingMode::ansi ? text.getAnsiSb() : text.getAnsiOrUtf8Sb())) return false;
  return decodeByEncodingMode(m_mode, copy, out, append, log);
}

Kept _clsEncode::encodeString(const XString& text, const XString& charset, bool append, XString& out,
                              LogBase& log) const {
  DataBuffer bytes;
  bytes.setSecureFlag(text.isSecureX());
  if (text.getConvertedMaybePreamble(charset.getUtf8(), false, bytes)) return encodeBinary(bytes, out, append, log);
  if (!append) out.clear();
  return refuse("The text cannot be written in this charset.", "charset", charset, log);
}

Kept _clsEncode::decodeString(const XString& text, const XString& charset, bool append, XString& out, LogBase& log) {
  DataBuffer bytes;
  bytes.setSecureFlag(out.isSecureX());
  if (!decodeBinary(text, bytes, false, log)) return false;
  if (!append) out.clear();
  appendFirstLetterIfMark(charset, bytes, out);
  return out.appendFromCharsetDb(bytes, charset.getUtf8());
}

}  // namespace tolvane
