/*
 * Turns option setters into state that later requests read, and runs the plain text request built
 * on that state. Most options end up in m_control or in the proxy fields of the base class, where
 * HttpClient gets at them through the object passed to it. A request starts by wiping m_lastResult
 * and the kept body, lets HttpClient fill the result again, and then decodes the body by the
 * response header stored there. That order matters: takeBodyText reads the header of the last
 * result, so nothing may clear it in between.
 */
#include "http/client/cls_http_base.h"

#include "core/call/io_params.h"
#include "core/classes/cls_secure_string.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/client/cls_cache.h"
#include "http/client/http_body_text.h"
#include "http/client/http_client.h"
#include "text/encoding_mode.h"

namespace tolvane {

// ---- Logins ----

void _clsHttp::get_Password(XString& out) {
  const CritSecExitor lock(this);
  LogNull quiet;
  m_control.getPassword(out, quiet);
}

void _clsHttp::put_Password(const XString& password) {
  const CritSecExitor lock(this);
  LogNull quiet;
  m_control.setPassword(password, quiet);
}

bool _clsHttp::SetSecurePassword(ClsSecureString* password) {
  XBurnAfterUsing text;
  LogNull quiet;
  // The outcome is only noted here and judged below, once the frame has given us a log to report
  // to.
  const bool read = checkMagic(password) && password->getSecureString(text, quiet);  // before this object is locked
  MethodFrame frame(*this, "SetSecurePassword");
  if (!checkObjectArg(password, frame.log) || !read) return false;
  m_control.setPassword(text, frame.log);
  return frame.done(true);
}

// ---- The proxy. What one has asked for, the next one may not want ----

void _clsHttp::put_ProxyDomain(const XString& host) {
  const CritSecExitor lock(this);
  // A copy, not a view, because the setter below overwrites the text a view would point to.
  // Comparing the stored names afterwards means that setting the same host again keeps the method
  // a proxy has asked for.
  const std::string before(m_httpProxyHostname.view());
  put_HttpProxyHostname(host);
  if (m_httpProxyHostname.view() != before) put_HttpProxyAuthMethod(m_ownProxyAuthMethod);
}

void _clsHttp::put_ProxyPort(int32_t port) {
  const CritSecExitor lock(this);
  // Must come before the port is stored, or the comparison would find no change. Going from 80 to
  // 8080 brings back the script's own method; setting 80 again leaves the present one alone.
  if (port != m_httpProxyPort) put_HttpProxyAuthMethod(m_ownProxyAuthMethod);
  put_HttpProxyPort(port);
}

void _clsHttp::put_ProxyAuthMethod(const XString& method) {
  const CritSecExitor lock(this);
  // Kept apart from the working value, so that put_ProxyDomain and put_ProxyPort have something to
  // go back to.
  m_ownProxyAuthMethod.copyFromX(method);
  put_HttpProxyAuthMethod(method);
}

// ---- Limits, and what goes along with each request ----

void _clsHttp::put_ReadTimeout(int32_t seconds) {
  // Widened before multiplying: 3000000 seconds are 3000000000 ms, which no longer fits in 32
  // bits.
  write(m_control.m_readTimeout, MaxWait::ofScript(int64_t{seconds} * 1000));
}

void _clsHttp::setRequestHeader(const char* name, const char* value) {
  LogNull quiet;
  m_control.setDefaultHeader(name, value, quiet);
}

void _clsHttp::getDefaultHeader(const char* name, XString& out) {
  const CritSecExitor lock(this);
  // The view points into the header list, so the lock has to be held until the text is copied to
  // out.
  const std::string_view value = m_control.m_defaultHeaders.valueOf(name);
  out.setFromUtf8N(value.data(), value.size());
}

void _clsHttp::put_UserAgent(const XString& name) {
  const CritSecExitor lock(this);
  // Goes through the virtual method, so a derived class that overrides it learns of the new name.
  setUserAgent(name.getUtf8());
}

void _clsHttp::put_MimicFireFox(bool mimic) {
  const CritSecExitor lock(this);
  m_mimicFireFox = mimic;
  // Switching off changes the flag alone; the User-Agent field keeps the value it has.
  if (!mimic) return;
  m_mimicIE = false;
  setRequestHeader("User-Agent", HttpControl::kFirefox);
}

void _clsHttp::put_MimicIE(bool mimic) {
  const CritSecExitor lock(this);
  m_mimicIE = mimic;
  if (!mimic) return;
  // Each of the two setters clears the other's flag, so at most one of them is true.
  m_mimicFireFox = false;
  setRequestHeader("User-Agent",
                   "Mozilla/4.0 (compatible; MSIE 8.0; Windows NT 5.1; Trident/4.0; .NET CLR 1.1.4322; "
                   ".NET CLR 1.0.3705; .NET CLR 2.0.50727; .NET CLR 3.0.04506.648; .NET CLR 3.5.21022; "
                   ".NET CLR 3.0.4506.2152; .NET CLR 3.5.30729; .NET4.0C; .NET4.0E)");
}

// ---- The cache ----

int32_t _clsHttp::get_NumCacheLevels() { return m_control.m_cache->get_Level(); }
void _clsHttp::put_NumCacheLevels(int32_t levels) { m_control.m_cache->put_Level(levels); }
int32_t _clsHttp::get_NumCacheRoots() { return m_control.m_cache->get_NumRoots(); }
bool _clsHttp::GetCacheRoot(int32_t index, XString& out) { return m_control.m_cache->GetRoot(index, out); }

void _clsHttp::AddCacheRoot(const XString& directory) {
  MethodFrame frame(*this, "AddCacheRoot");
  frame.quiet();
  frame.log.LogDataX("dir", directory);
  m_control.m_cache->AddRoot(directory);
}

void _clsHttp::put_CacheDir(const XString& directory) {
  // Clearing comes first; the other way round the new folder would go as well.
  m_control.m_cache->clearRoots();
  AddCacheRoot(directory);
}

// ---- The last request, and the next one ----

void _clsHttp::get_FinalRedirectUrl(XString& out) {
  StringBuffer url;
  m_lastResult.getFinalRedirectUrl(url);
  out.takeUtf8Sb(url);
}

void _clsHttp::clearLastResult() {
  m_lastResult.clear();
  // An empty text also brings the byte count behind heapBytes back to 0.
  setLastBody({});
}

void _clsHttp::setLastBody(const XString& text) {
  m_lastResponseBody.copyFromX(text);
  m_heapBytes = text.getSizeUtf8();
}

// Unpacks first, since the charset conversion needs the plain bytes, and takes both the
// compression and the charset from the header of the last response.
void _clsHttp::takeBodyText(DataBuffer& body, XString& out, LogBase& log) {
  StringBuffer text;
  unpackGzipFile(m_lastResult.m_responseHeader, uint64_t(m_control.m_maxResponseSize), body, log);
  convertResponseBodyToUtf8(m_lastResult.m_responseHeader, body, text, log);
  out.takeUtf8Sb(text);
}

bool _clsHttp::httpRequestStr(const char* verb, const XString& url, XString& out, SocketParams& sp, LogBase& log,
                              const UrlObject* start) {
  const LogContextExitor context(log, "httpRequestStr");
  out.clear();
  clearLastResult();
  log.LogDataX("sessionLogFilename", m_pool.m_sessionLogPath);
  StringBuffer address(trimmedView(url.view()));
  // Done on the whole text before it is parsed, so a variable may stand in any part of the URL.
  address.substituteVariables(m_urlVars, EncodingMode::url);
  UrlObject parts;
  DataBuffer body;
  if (!parts.loadUrl(address.view(), log)) return false;
  if (start) parts.takeLoginOf(*start);
  HttpClient http(*this, m_lastResult, sp, log);
  const bool ok = http.quickRequest(verb, parts, body);
  // Runs before ok is looked at, so the caller also gets what came before a failure.
  takeBodyText(body, out, log);
  // A text of 65536 bytes is kept, one of 65537 only if m_keepResponseBody is set. Otherwise the
  // last body stays empty, as clearLastResult left it.
  if (keepsBodyOf(out.getSizeUtf8())) setLastBody(out);
  if (!ok) {
    m_pool.removeNonConnected(log);
    return false;
  }
  if (sp.m_monitor) sp.m_monitor->consumeRemaining(log);
  // A 404 makes the call fail although out already holds the page; a 304 passes.
  return m_lastResult.m_responseHeader.getStatusCode() < 400 ||
         refuse("Returning failed status because of HTTP response code.", log);
}

}  // namespace tolvane
