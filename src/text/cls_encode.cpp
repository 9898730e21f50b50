#include "text/cls_encode.h"

#include <string>

#include "core/cstring.h"
#include "core/data_buffer.h"
#include "core/log_base.h"
#include "text/content_coding.h"
#include "text/decimal_coding.h"
#include "text/uu.h"

namespace tolvane {

namespace {

void appendHexLower(const DataBuffer& bytes, const char* separator, StringBuffer& out) {
  std::string text;
  text.reserve(bytes.getSize() * (separator ? 3 : 2));
  for (const char c : bytes.view()) {
    if (separator && !text.empty()) text += separator;
    text += kHexLower[uint8_t(c) >> 4];
    text += kHexLower[uint8_t(c) & 15];
  }
  out.append(text);
}

}  // namespace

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
    case EncodingMode::base64:
      return ContentCoding::encodeBase64NoCrlf(p, n, out);
    case EncodingMode::base64Mime:
      return ContentCoding().encodeBase64(p, n, out);
    case EncodingMode::modBase64:
      return ContentCoding::encodeBase64Url(p, n, out);
    case EncodingMode::base64url: {
      const bool done = ContentCoding::encodeBase64Url(p, n, out);
      if (done && n % 3) out.shorten(3 - n % 3);
      return done;
    }
    case EncodingMode::qp:
      return ContentCoding().encodeQuotedPrintable(p, n, out);
    case EncodingMode::hex:
      bytes.toHexString(out);
      return true;
    case EncodingMode::hexLower:
      appendHexLower(bytes, nullptr, out);
      return true;
    case EncodingMode::fingerprint:
      appendHexLower(bytes, ":", out);
      return true;
    case EncodingMode::url:
    case EncodingMode::urlRfc3986:
    case EncodingMode::urlOauth:
      return ContentCoding::urlEncode(p, n, out);
    case EncodingMode::urlRfc1738:
      return ContentCoding::urlEncodeRfc1738(p, n, out);
    case EncodingMode::urlRfc2396:
      return ContentCoding::urlEncodeRfc2396(p, n, out);
    case EncodingMode::ansi:
      return outX.appendUtf8N(reinterpret_cast<const char*>(p), n);
    case EncodingMode::base32:
      return ContentCoding::encodeBase32(p, n, out);
    case EncodingMode::base58:
      return ContentCoding::encodeBase58(p, n, out, log);
    case EncodingMode::eda:
      return ContentCoding::encodeEda(p, n, out);
    case EncodingMode::decimal:
      return encodeDecimal(p, n, out);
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
    case EncodingMode::json: {
      StringBuffer text;
      return text.appendN(p, n) && text.jsonEscape() && out.appendSb(text);
    }
    case EncodingMode::declist: {
      StringBuffer text;
      return bytes.encodeDB("declist", text) && out.appendSb(text);
    }
    default:
      return false;
  }
}

bool decodeByEncodingMode(int32_t mode, StringBuffer& text, DataBuffer& out, bool append, LogBase& log) {
  // Everything is decoded aside, so that the result can be added or can replace.
  DataBuffer decoded;
  bool done = true;
  decoded.setSecureFlag(out.isSecure());
  switch (mode) {
    case EncodingMode::base64url:
    case EncodingMode::modBase64:
      text.replaceChar('-', '+');
      text.replaceChar('_', '/');
      [[fallthrough]];
    case EncodingMode::base64:
    case EncodingMode::base64Mime:
      done = ContentCoding::decodeBase64(text.getString(), text.getSize(), decoded);
      break;
    case EncodingMode::qp:
      done = ContentCoding().decodeQuotedPrintable(text.getString(), text.getSize(), decoded);
      break;
    case EncodingMode::fingerprint:
      text.removeChar(':');
      [[fallthrough]];
    case EncodingMode::hex:
    case EncodingMode::hexLower:
      text.trimWhitespace();
      text.hexDecodeTo(decoded);
      break;
    case EncodingMode::base32:
      text.trimWhitespace();
      done = ContentCoding::decodeBase32(text.getString(), text.getSize(), decoded);
      break;
    case EncodingMode::base58:
      text.trimWhitespace();
      done = ContentCoding::decodeBase58(text.getString(), decoded, log);
      break;
    case EncodingMode::eda:
      done = ContentCoding::decodeEda(text.getString(), text.getSize(), decoded);
      break;
    case EncodingMode::url:
    case EncodingMode::urlRfc1738:
    case EncodingMode::urlRfc2396:
    case EncodingMode::urlRfc3986:
    case EncodingMode::urlOauth:
      ContentCoding::urlDecodeToDb(text.getString(), decoded);
      break;
    case EncodingMode::ansi:
      done = decoded.appendSb(text);
      break;
    case EncodingMode::q:
    case EncodingMode::b: {
      LogNull quiet;
      ContentCoding::QB_DecodeToUtf8(text, quiet);
      done = decoded.appendSb(text);
      break;
    }
    case EncodingMode::json: {
      StringBuffer plain;
      StringBuffer::jsonUnescape(text.getString(), text.getSize(), plain);
      decoded.appendStr(plain.getString());
      break;
    }
    case EncodingMode::declist:
      done = decoded.appendDecList(text.getString());
      break;
    case EncodingMode::decimal:
      done = decodeDecimal(text.getString(), decoded);
      break;
    default:
      done = false;
  }
  if (!append) return out.takeData(decoded) && done;
  return out.appendDb(decoded) && done;
}

bool _clsEncode::decodeBinary(const XString& text, DataBuffer& out, bool append, LogBase& log) {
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

bool _clsEncode::encodeString(const XString& text, const XString& charset, bool append, XString& out,
                              LogBase& log) const {
  DataBuffer bytes;
  text.getConverted(charset.getUtf8(), bytes);
  return encodeBinary(bytes, out, append, log);
}

bool _clsEncode::decodeString(const XString& text, const XString& charset, bool append, XString& out, LogBase& log) {
  DataBuffer bytes;
  if (!decodeBinary(text, bytes, false, log)) return false;
  if (!append) out.clear();
  return out.appendFromCharsetDb(bytes, charset.getUtf8());
}

}  // namespace tolvane
