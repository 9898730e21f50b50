// Bytes as text in an encoding that a script names, and back.
#include "core/cstring.h"
#include "core/data_buffer.h"
#include "core/log_base.h"
#include "core/string_buffer.h"
#include "text/charset.h"
#include "text/content_coding.h"
#include "text/decimal_coding.h"
#include "text/encoding_convert.h"
#include "text/encoding_mode.h"
#include "text/uu.h"

namespace tolvane {

namespace {

using Encoder = bool (*)(const void* p, size_t n, StringBuffer& out);

bool encodeBase64Url(const void* p, size_t n, StringBuffer& out) {
  const uint32_t start = out.getSize();
  const bool ok = ContentCoding::encodeBase64Url(p, n, out);
  while (out.getSize() > start && out.lastChar() == '=') out.shorten(1);
  return ok;
}

// Quoted-printable with the line length that follows "qp-".
bool encodeQp(const void* p, size_t n, const char* lineLength, StringBuffer& out) {
  ContentCoding coder;
  const uint32_t length = StringBuffer(lineLength).uintValue();
  if (length) coder.setLineLength(length);
  return coder.encodeQuotedPrintable(p, n, out);
}

bool encodeHex(const void* p, size_t n, StringBuffer& out) {
  DataBuffer::hexEncodeToSb(static_cast<const uint8_t*>(p), n, false, out);
  return true;
}

bool encodeLowerHex(const void* p, size_t n, bool colons, StringBuffer& out) {
  const uint32_t start = out.getSize();
  DataBuffer::hexEncodeToSb(static_cast<const uint8_t*>(p), n, colons, out);
  changeLatin1Case(out.pointerAt(start), out.getSize() - start, 'A', 0xC0);
  return true;
}

bool encodeDecList(const void* p, size_t n, StringBuffer& out) {
  for (size_t i = 0; i < n; ++i) {
    if ((i && !out.appendChar(',')) || !out.appendInt(static_cast<const uint8_t*>(p)[i])) return false;
  }
  return true;
}

bool encodeUu(const void* p, size_t n, StringBuffer& out) {
  DataBuffer bytes;
  if (!bytes.append(p, n)) return false;
  Uu::uuencode(bytes, "", "", out);
  return true;
}

bool encodeJson(const void* p, size_t n, StringBuffer& out) {
  StringBuffer text;
  return text.appendN(p, n) && text.jsonEscape() && out.append(text.view());
}

constexpr struct {
  const char* name;
  Encoder encode;
} kEncoders[] = {
    {"base64", ContentCoding::encodeBase64NoCrlf},
    {"base-64", ContentCoding::encodeBase64NoCrlf},
    {"base64_mime", [](const void* p, size_t n, StringBuffer& out) { return ContentCoding().encodeBase64(p, n, out); }},
    {"base58",
     [](const void* p, size_t n, StringBuffer& out) {
       LogNull log;
       return ContentCoding::encodeBase58(p, n, out, log);
     }},
    {"modBase64", ContentCoding::encodeBase64Url},
    {"base64url", encodeBase64Url},
    {"Base32", ContentCoding::encodeBase32},
    {"qp", [](const void* p, size_t n, StringBuffer& out) { return encodeQp(p, n, "", out); }},
    {"quoted-printable", [](const void* p, size_t n, StringBuffer& out) { return encodeQp(p, n, "", out); }},
    {"hex", encodeHex},
    {"hexidecimal", encodeHex},
    {"hexlower", [](const void* p, size_t n, StringBuffer& out) { return encodeLowerHex(p, n, false, out); }},
    {"declist", encodeDecList},
    {"asc", [](const void* p, size_t n, StringBuffer& out) { return out.appendN(p, n); }},
    {"ascii", [](const void* p, size_t n, StringBuffer& out) { return out.appendN(p, n); }},
    {"ansi", [](const void* p, size_t n, StringBuffer& out) { return out.appendN(p, n); }},
    {"url", ContentCoding::urlEncode},
    {"url_rfc1738", ContentCoding::urlEncodeRfc1738},
    {"url_rfc2396", ContentCoding::urlEncodeRfc2396},
    {"url_rfc3986", ContentCoding::urlEncode},
    {"url_oauth", ContentCoding::urlEncode},
    {"uu", encodeUu},
    {"B",
     [](const void* p, size_t n, StringBuffer& out) { return ContentCoding::encodeBEncodedWord(p, n, "utf-8", out); }},
    {"Q", [](const void* p, size_t n,
             StringBuffer& out) { return ContentCoding().encodeQEncodedWords(p, n, "utf-8", out); }},
    {"eda", ContentCoding::encodeEda},
    {"decimal", encodeDecimal},
    {"json", encodeJson},
};

// Base64 whose alphabet ends in "-" and "_", with or without its "=" signs.
bool decodeUrlBase64(StringBuffer& text, DataBuffer& out) {
  text.base64UrlToStd();
  const uint32_t rest = text.getSize() % 4;
  if (rest > 1) text.append(rest == 2 ? "==" : "=");
  return ContentCoding::decodeBase64(text.getString(), text.getSize(), out);
}

}  // namespace

bool DataBuffer::encodeBytes(const char* encoding, const void* p, size_t n, StringBuffer& out) {
  StringBuffer name(encoding);
  name.trimWhitespace();
  if (!p) n = 0;
  for (auto& encoder : kEncoders) {
    if (name.equalsIgnoreCase(encoder.name)) return encoder.encode(p, n, out);
  }
  if (name.beginsWithIgnoreCase("qp-")) return encodeQp(p, n, name.getString() + 3, out);
  if (name.beginsWith("finger") || name.beginsWith("thumb")) return encodeLowerHex(p, n, true, out);
  out.clearKeepCapacity();
  return false;
}

bool DataBuffer::encodeDB(const char* encoding, StringBuffer& out) const {
  return encodeBytes(encoding, m_data, m_size, out);
}

bool DataBuffer::encodeRange(const char* encoding, uint32_t offset, uint32_t n, StringBuffer& out) const {
  if (offset >= m_size) return false;
  return encodeBytes(encoding, m_data + offset, n < m_size - offset ? n : m_size - offset, out);
}

bool DataBuffer::parseBytesEncoded(uint32_t& i, uint32_t n, const char* encoding, StringBuffer& out) const {
  if (i > m_size || n > m_size - i || !encodeBytes(encoding, m_data + i, n, out)) return false;
  i += n;
  return true;
}

bool DataBuffer::appendEncoded(const char* text, const char* encoding) {
  if (!text || !*text) return true;
  if (!encoding) return false;
  const int mode = encodingModeFromName(encoding);
  return appendEncodedByCode(text, mode ? mode : codePageFromName(encoding));
}

bool DataBuffer::appendEncodedByCode(const char* encoded, int code) {
  if (!encoded || !*encoded) return true;
  if (code == 0 || code == int(CodePage::utf8) || code == EncodingMode::ansi) return appendStr(encoded);
  if (code == EncodingMode::declist) return appendDecList(encoded);
  if (code == EncodingMode::decimal) return decodeDecimal(encoded, *this);
  LogNull log;
  if (code >= 100 || code == 37) {
    return EncodingConvert().EncConvert(CodePage::utf8, uint32_t(code), encoded, safeStrlen(encoded), *this, log);
  }

  StringBuffer text;
  DataBuffer decoded;
  text.setSecureFlag(m_secure);
  decoded.setSecureFlag(m_secure);
  if (!text.append(encoded)) return false;
  if (code != EncodingMode::qp && code != EncodingMode::url && code != EncodingMode::json) text.trimWhitespace();
  const char* p = text.getString();
  const uint32_t n = text.getSize();
  bool ok = false;
  switch (code) {
    case EncodingMode::base64:
    case EncodingMode::base64Mime:
      ok = ContentCoding::decodeBase64(p, n, decoded);
      break;
    case EncodingMode::modBase64:
    case EncodingMode::base64url:
      ok = decodeUrlBase64(text, decoded);
      break;
    case EncodingMode::qp:
      ok = ContentCoding().decodeQuotedPrintable(p, n, decoded);
      break;
    case EncodingMode::fingerprint:
      text.removeChar(':');
      ok = text.hexDecodeTo(decoded);
      break;
    case EncodingMode::hex:
    case EncodingMode::hexLower:
      ok = text.hexDecodeTo(decoded);
      break;
    case EncodingMode::url:
      ContentCoding::urlDecodeToDb(p, decoded);
      ok = true;
      break;
    case EncodingMode::base32:
      ok = ContentCoding::decodeBase32(p, n, decoded);
      break;
    case EncodingMode::base58:
      ok = ContentCoding::decodeBase58(p, decoded, log);
      break;
    case EncodingMode::eda:
      ok = ContentCoding::decodeEda(p, n, decoded);
      break;
    case EncodingMode::json: {
      StringBuffer plain;
      plain.setSecureFlag(m_secure);
      ok = StringBuffer::jsonUnescape(p, n, plain) && decoded.appendSb(plain);
      break;
    }
  }
  if (m_size == 0 && !decoded.isEmpty()) return takeData(decoded) && ok;
  return appendDb(decoded) && ok;
}

}  // namespace tolvane
