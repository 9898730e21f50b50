// Requests that are a verb and a URL.
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/client/cls_http_frame.h"
#include "http/client/cls_http_response.h"
#include "http/client/http_body_text.h"
#include "http/client/http_client.h"
#include "text/encoding_mode.h"

namespace tolvane {

using std::string_view;

// ---- Texts ----

bool ClsHttp::quickText(const char* method, const char* verb, const XString& url, XString& out, ProgressEvent* events) {
  HttpFrame frame(*this, method, events, string_view(verb) == "PUT" ? HttpFrame::OfRequest : HttpFrame::OfAnswer);
  if (!frame.begun()) return false;
  logMasked(frame.log, "url", url.view());
  return frame.done(httpRequestStr(verb, url, out, frame.sp, frame.log));
}

bool ClsHttp::QuickGetStr(const XString& url, XString& out, ProgressEvent* events) {
  return quickText("QuickGetStr", "GET", url, out, events);
}

bool ClsHttp::QuickDeleteStr(const XString& url, XString& out, ProgressEvent* events) {
  return quickText("QuickDeleteStr", "DELETE", url, out, events);
}

bool ClsHttp::QuickPutStr(const XString& url, XString& out, ProgressEvent* events) {
  return quickText("QuickPutStr", "PUT", url, out, events);
}

bool ClsHttp::QuickGetSb(const XString& url, ClsStringBuilder* out, ProgressEvent* events) {
  if (!checkMagic(out)) return false;
  XString text;
  const bool ok = quickText("QuickGetSb", "GET", url, text, events);
  return out->SetString(text) && ok;
}

// ---- Bytes ----

bool ClsHttp::QuickGet(const XString& url, DataBuffer& out, ProgressEvent* events) {
  HttpFrame frame(*this, "QuickGet", events);
  const bool ok = frame.begun() && quickBytes(url, out, frame.sp, frame.log);
  if (!ok && hasBrokenOff(m_lastResult)) out.clear();
  return frame.done(ok);
}

bool ClsHttp::QuickGetBd(const XString& url, ClsBinData* out, ProgressEvent* events) {
  HttpFrame frame(*this, "QuickGetBd", events);
  if (!frame.begun() || !checkObjectArg(out, frame.log)) return false;
  DataBuffer bytes;
  const bool ok = quickBytes(url, bytes, frame.sp, frame.log);
  return frame.done(out->takeBytes(bytes) && ok);
}

bool ClsHttp::quickBytes(const XString& url, DataBuffer& out, SocketParams& sp, LogBase& log) {
  return quickRequestDb("GET", url, m_lastResult, out, sp, log) && isStatusBelow400(m_lastResult, log);
}

// After a failure: whether a good answer has come in part. Its bytes alone would look like all of it.
bool ClsHttp::hasBrokenOff(const HttpResult& result) { return result.m_responseHeader.getStatusCode() < 300; }

bool ClsHttp::isStatusBelow400(const HttpResult& result, LogBase& log) {
  const int32_t status = result.m_responseHeader.getStatusCode();
  if (status < 400) return true;
  log.LogDataLong("responseStatus", status);
  return false;
}

// ---- Responses ----

ClsHttpResponse* ClsHttp::QuickGetObj(const XString& url, ProgressEvent* events) {
  HttpFrame frame(*this, "QuickGetObj", events);
  return frame.done(frame.begun() ? quickRequest("GET", url, frame.sp, frame.log) : nullptr);
}

ClsHttpResponse* ClsHttp::QuickRequest(const XString& verb, const XString& url, ProgressEvent* events) {
  HttpFrame frame(*this, "QuickRequest", events);
  return frame.done(frame.begun() ? quickRequest(trimmedView(verb.view()), url, frame.sp, frame.log) : nullptr);
}

ClsHttpResponse* ClsHttp::quickRequest(string_view verb, const XString& url, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "quickRequest");
  log.LogData("httpVerb", std::string(verb).c_str());
  auto response = Ref<ClsHttpResponse>::adopt(ClsHttpResponse::createNew());
  DataBuffer body;
  if (!quickRequestDb(verb, url, response->result(), body, sp, log)) return nullptr;
  UrlObject parts;
  parts.crackUrl(trimmedView(url.view()));
  setDomain(*response, parts.m_host.view());
  response->takeBody(body);
  return response.release();
}

// ---- What they share ----

bool ClsHttp::loadUrl(const XString& text, UrlObject& url, LogBase& log) {
  StringBuffer address(trimmedView(text.view()));
  address.substituteVariables(m_urlVars, EncodingMode::url);
  return url.loadUrl(address.view(), log);
}

bool ClsHttp::quickRequestDb(string_view verb, const XString& url, HttpResult& result, DataBuffer& out,
                             SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "quickRequestDb");
  out.clear();
  logMasked(log, "url", url.view());
  log.LogDataX("sessionLogFilename", m_pool.m_sessionLogPath);
  UrlObject parts;
  if (!loadUrl(url, parts, log)) return false;
  const bool ok = HttpClient(*this, result, sp, log).quickRequest(verb.empty() ? "GET" : verb, parts, out);
  if (ok && sp.m_monitor) sp.m_monitor->consumeRemaining(log);
  keepResponseBody(result, out);
  m_lastResult.copyFrom(result);
  return ok;
}

// Of a good answer only a text is kept, and of an error page whatever it is.
void ClsHttp::keepResponseBody(const HttpResult& result, const DataBuffer& body) {
  const HttpResponseHeader& answer = result.m_responseHeader;
  const int32_t status = answer.getStatusCode();
  const auto isOf = [&](const char* type) { return answer.hasFieldMatching("Content-Type", type); };
  if (body.isEmpty() || !keepsBodyOf(body.getSize())) return;
  if (status >= 200 && status < 300 && !isOf("*text*") && !isOf("*xml*") && !isOf("*json*")) return;
  DataBuffer copy;
  StringBuffer converted;
  XString text;
  LogNull quiet;
  copy.appendDb(body);
  convertResponseBodyToUtf8(answer, copy, converted, quiet);
  text.takeUtf8Sb(converted);
  setLastBody(text);
}

// The host that has answered, which is another one behind a redirect.
void ClsHttp::setDomain(ClsHttpResponse& response, string_view host) {
  StringBuffer finalUrl;
  UrlObject last;
  response.result().getFinalRedirectUrl(finalUrl);
  if (response.result().wasRedirected()) last.crackUrl(finalUrl.view());
  response.setDomain(last.m_host.isEmpty() ? host : last.m_host.view());
}

}  // namespace tolvane
