#include "http/client/cls_http_response.h"

#include <algorithm>

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "http/client/http_body_text.h"
#include "http/message/url_object.h"
#include "text/content_coding.h"
#include "text/date_parser.h"
#include "text/encoding_mode.h"

namespace tolvane {

using std::string_view;

void ClsHttpResponse::takeBody(DataBuffer& bytes) {
  m_body.takeData(bytes);
  m_heapBytes = m_body.getSize();
}

// ---- Who has answered, and how ----

void ClsHttpResponse::get_StatusLine(XString& out) {
  StringBuffer text;
  m_result.m_responseHeader.getStatusLine(text);
  out.takeUtf8Sb(text);
}

void ClsHttpResponse::get_StatusText(XString& out) {
  StringBuffer text;
  m_result.m_responseHeader.getStatusText(text);
  out.takeUtf8Sb(text);
}

void ClsHttpResponse::get_Domain(XString& out) { out.setFromUtf8N(m_domain.data(), m_domain.size()); }

void ClsHttpResponse::get_FinalRedirectUrl(XString& out) {
  StringBuffer url;
  m_result.getFinalRedirectUrl(url);
  out.takeUtf8Sb(url);
}

void ClsHttpResponse::get_DateStr(XString& out) {
  MethodFrame frame(*this, "Date");
  frame.quiet();
  StringBuffer text;
  TolvaneSysTime time;
  if (m_result.m_responseHeader.getFieldValue("Date", text))
    DateParser::parseRfc822Date(text.getString(), time, frame.log);
  if (time.year == 0) time.getCurrentGmt();
  DateParser::fixupSysTime(time);
  out.clear();
  time.getRfc822String(out);
}

// ---- The body ----

void ClsHttpResponse::get_Body(DataBuffer& out) {
  const CritSecExitor lock(this);
  out.clear();
  out.appendDb(m_body);
}

void ClsHttpResponse::getText(StringBuffer& out, LogBase& log) {
  DataBuffer copy;
  copy.appendDb(m_body);
  unpackGzipFile(m_result.m_responseHeader, 0, copy, log);
  convertResponseBodyToUtf8(m_result.m_responseHeader, copy, out, log);
}

void ClsHttpResponse::get_BodyStr(XString& out) {
  MethodFrame frame(*this, "BodyStr");
  frame.quiet();
  StringBuffer text;
  getText(text, frame.log);
  out.takeUtf8Sb(text);
}

void ClsHttpResponse::get_BodyQP(XString& out) {
  MethodFrame frame(*this, "BodyQP");
  frame.quiet();
  StringBuffer text;
  encodeByEncodingMode(EncodingMode::qp, m_body.getData(), m_body.getSize(), text, frame.log);
  out.takeUtf8Sb(text);
}

int32_t ClsHttpResponse::get_ContentLength() {
  return int32_t(std::min<int64_t>(m_result.m_responseHeader.getContentLength(), INT32_MAX));
}

void ClsHttpResponse::get_Charset(XString& out) {
  StringBuffer name;
  m_result.m_responseHeader.getCharset(name);
  if (name.isEmpty()) name.setString("us-ascii");
  out.takeUtf8Sb(name);
}

bool ClsHttpResponse::GetBodyBd(ClsBinData* out) {
  MethodFrame frame(*this, "GetBodyBd");
  DataBuffer copy;
  return frame.done(checkObjectArg(out, frame.log) && copy.appendDb(m_body) && out->takeBytes(copy));
}

bool ClsHttpResponse::GetBodySb(ClsStringBuilder* out) {
  MethodFrame frame(*this, "GetBodySb");
  if (!checkObjectArg(out, frame.log)) return false;
  StringBuffer text;
  XString value;
  getText(text, frame.log);
  return frame.done(value.takeUtf8Sb(text) && out->SetString(value));
}

bool ClsHttpResponse::SaveBodyBinary(const XString& path) {
  MethodFrame frame(*this, "SaveBodyBinary");
  frame.log.LogDataX("path", path);
  return frame.done(m_body.saveToFileUtf8(path.getUtf8(), &frame.log));
}

bool ClsHttpResponse::SaveBodyText(bool crlf, const XString& path) {
  MethodFrame frame(*this, "SaveBodyText");
  frame.log.LogDataX("path", path);
  StringBuffer text;
  if (!text.appendDataBuffer(m_body)) return refuse("Out of memory", frame.log);
  crlf ? text.toCRLF() : text.toLF();
  return frame.done(text.saveToFile(path.getUtf8(), frame.log));
}

// ---- The header ----

void ClsHttpResponse::appendHeader(StringBuffer& out) {
  m_result.m_responseHeader.getFieldsText(out);
  out.toCRLF();
  if (!out.endsWith("\r\n")) out.appendCRLF();
}

void ClsHttpResponse::get_Header(XString& out) {
  MethodFrame frame(*this, "Header");
  frame.quiet();
  StringBuffer text;
  appendHeader(text);
  out.takeUtf8Sb(text);
}

void ClsHttpResponse::get_FullMime(XString& out) {
  MethodFrame frame(*this, "get_FullMime");
  frame.quiet();
  StringBuffer text, body;
  appendHeader(text);
  text.appendCRLF();
  getText(body, frame.log);
  text.appendSb(body);
  out.takeUtf8Sb(text);
}

bool ClsHttpResponse::GetHeaderField(const XString& name, XString& out) {
  StringBuffer value;
  return m_result.m_responseHeader.getFieldValue(name.view(), value) && out.takeUtf8Sb(value);
}

bool ClsHttpResponse::GetHeaderFieldAttr(const XString& field, const XString& attribute, XString& out) {
  StringBuffer value;
  return m_result.m_responseHeader.getFieldAttribute(field.view(), attribute.view(), value) && out.takeUtf8Sb(value);
}

bool ClsHttpResponse::GetHeaderName(int32_t index, XString& out) {
  StringBuffer name;
  return m_result.m_responseHeader.getFieldNameAt(index, name) && out.takeUtf8Sb(name);
}

bool ClsHttpResponse::GetHeaderValue(int32_t index, XString& out) {
  StringBuffer value;
  return m_result.m_responseHeader.getFieldValueAt(index, value) && out.takeUtf8Sb(value);
}

// ---- Cookies ----

const _qxCookieJar& ClsHttpResponse::cookies(LogBase& log) {
  if (m_hasCookies) return m_cookies;
  const LogContextExitor context(log, "checkFetchCookies");
  std::string defaultDomain;
  if (!m_domain.empty()) {
    StringBuffer base;
    UrlObject::getBaseDomain(m_domain, base);
    defaultDomain = "." + std::string(base.view());
    if (log.m_verboseLogging) log.LogData("domainBase", defaultDomain.c_str());
  }
  m_result.m_responseHeader.getCookies(m_cookies, defaultDomain, log);
  m_hasCookies = true;
  return m_cookies;
}

int32_t ClsHttpResponse::get_NumCookies() {
  MethodFrame frame(*this, "NumCookies");
  frame.quiet();
  return cookies(frame.log).getSize();
}

bool ClsHttpResponse::getOfCookie(int32_t index, string_view (*part)(const _qxCookie&), XString& out) {
  const CritSecExitor lock(this);
  LogNull quiet;
  const _qxCookie* const cookie = cookies(quiet).cookieAt(index);
  const string_view text = cookie ? part(*cookie) : string_view();
  return cookie && out.setFromUtf8N(text.data(), text.size());
}

bool ClsHttpResponse::GetCookieDomain(int32_t index, XString& out) {
  return getOfCookie(
      index, [](const _qxCookie& cookie) -> string_view { return cookie.m_domain; }, out);
}

bool ClsHttpResponse::GetCookieExpiresStr(int32_t index, XString& out) {
  return getOfCookie(
      index, [](const _qxCookie& cookie) -> string_view { return cookie.m_expires; }, out);
}

bool ClsHttpResponse::GetCookieName(int32_t index, XString& out) {
  return getOfCookie(
             index, [](const _qxCookie& cookie) -> string_view { return cookie.m_name; }, out) &&
         !out.isEmpty();
}

bool ClsHttpResponse::GetCookiePath(int32_t index, XString& out) {
  return getOfCookie(
      index, [](const _qxCookie& cookie) -> string_view { return cookie.m_path; }, out);
}

bool ClsHttpResponse::GetCookieValue(int32_t index, XString& out) {
  return getOfCookie(
             index, [](const _qxCookie& cookie) { return cookie.m_value.view(); }, out) &&
         !out.isEmpty();
}

// ---- Forms ----

bool ClsHttpResponse::UrlEncParamValue(const XString& encodedParams, const XString& name, XString& out) {
  MethodFrame frame(*this, "UrlEncParamValue");
  out.clear();
  const auto decoded = [](string_view text) {
    DataBuffer bytes;
    ContentCoding::urlDecodeToDb(std::string(text).c_str(), bytes);
    return std::string(bytes.view());
  };
  string_view rest = encodedParams.view();
  while (!rest.empty()) {
    const string_view piece = rest.substr(0, rest.find('&'));
    rest.remove_prefix(std::min(piece.size() + 1, rest.size()));
    const size_t equals = std::min(piece.find('='), piece.size());
    if (decoded(piece.substr(0, equals)) != name.view()) continue;
    const std::string value = equals < piece.size() ? decoded(piece.substr(equals + 1)) : std::string();
    return frame.done(out.setFromUtf8N(value.data(), value.size()));
  }
  return false;
}

}  // namespace tolvane
