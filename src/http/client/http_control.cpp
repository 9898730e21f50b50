#include "http/client/http_control.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "http/client/cls_cache.h"

namespace tolvane {

HttpControl::HttpControl()
    : m_kept(std::make_shared<Kept>()),
      m_cache(Ref<ClsCache>::adopt(ClsCache::createNew())),
      m_memoryCookies(m_kept->cookies),
      m_begun(m_kept->begun) {
  m_passwordKey.setSecureFlag(true);
  m_defaultHeaders.m_control.m_plainValues = true;
  LogNull quiet;
  m_defaultHeaders.addField("Accept", "text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8", false, quiet);
  m_defaultHeaders.addField("Connection", "keep-alive", false, quiet);
  m_defaultHeaders.addField("User-Agent", kFirefox, false, quiet);
  m_defaultHeaders.addField("Accept-Language", "en-us,en;q=0.5", false, quiet);
}

HttpControl::HttpControl(const HttpControl& options)
    : m_kept(options.m_kept),
      m_addHostHeader(options.m_addHostHeader),
      m_allowGzip(options.m_allowGzip),
      m_allowHeaderFolding(options.m_allowHeaderFolding),
      m_sendCookies(options.m_sendCookies),
      m_saveCookies(options.m_saveCookies),
      m_cacheControl(options.m_cacheControl),
      m_cache(options.m_cache),
      m_followRedirects(options.m_followRedirects),
      m_maxUrlLen(options.m_maxUrlLen),
      m_maxResponseSize(options.m_maxResponseSize),
      m_readTimeout(options.m_readTimeout),
      m_sendBufferSize(options.m_sendBufferSize),
      m_unavailableRetryCount(options.m_unavailableRetryCount),
      m_unavailableRetryWaitMs(options.m_unavailableRetryWaitMs),
      m_progressOnResponse(options.m_progressOnResponse),
      m_memoryCookies(m_kept->cookies),
      m_begun(m_kept->begun) {
  m_defaultHeaders.copyFrom(options.m_defaultHeaders);
  for (XString HttpControl::*const text :
       {&HttpControl::m_authMethod, &HttpControl::m_login, &HttpControl::m_loginDomain, &HttpControl::m_cookieDir,
        &HttpControl::m_redirectVerb, &HttpControl::m_requiredContentType, &HttpControl::m_streamResponseBodyPath})
    (this->*text).copyFromX(options.*text);
  m_accessToken.copyFromX(options.m_accessToken);
  m_oauth1.copySettingsFrom(options.m_oauth1);
  m_passwordKey.setSecureFlag(true);
  LogNull quiet;
  XBurnAfterUsing password;
  options.getPassword(password, quiet);
  if (!password.isEmpty()) setPassword(password, quiet);
}

HttpControl::~HttpControl() = default;

void HttpControl::getPassword(XString& out, LogBase& log) const {
  out.setSecureX(true);
  out.clear();
  m_password.getSecString(m_passwordKey, out, log);
}

void HttpControl::setPassword(const XString& password, LogBase& log) {
  m_password.setSecString(m_passwordKey, password.getUtf8(), log);
}

void HttpControl::setDefaultHeader(const char* name, const char* value, LogBase& log) {
  m_defaultHeaders.replaceField(name, value, log);
}

void HttpControl::rememberDownload(const std::string& name, BegunDownload begun) {
  constexpr size_t kMost = 1000;  // for programs that run for months
  const auto numberOf = [](const auto& known) { return known.second.number; };
  if (m_begun.size() >= kMost && !m_begun.contains(name))
    m_begun.erase(std::ranges::min_element(m_begun, {}, numberOf));  // the oldest
  begun.number = ++m_kept->lastNumber;
  m_begun[name] = std::move(begun);
}

void HttpControl::logOptions(LogBase& log) const {
  const LogContextExitor context(log, "HttpOptions");
  log.LogDataLong("AddHostHeader", m_addHostHeader);
  log.LogDataLong("AllowGzip", m_allowGzip);
  log.LogData("CookieDir", m_cookieDir.getUtf8());
  log.LogDataLong("FollowRedirects", m_followRedirects);
  log.LogData("Login", m_login.getUtf8());
  log.LogData("LoginDomain", m_loginDomain.getUtf8());
  log.LogData("AuthMethod", m_authMethod.getUtf8());
  log.LogDataInt64("MaxResponseSize", m_maxResponseSize);
  log.LogDataLong("MaxUrlLen", m_maxUrlLen);
  log.LogDataUint32("ReadTimeoutMs", m_readTimeout.inMs());
  log.LogData("RequiredContentType", m_requiredContentType.getUtf8());
  log.LogDataLong("SaveCookies", m_saveCookies);
  log.LogDataLong("SendBufferSize", m_sendBufferSize);
  log.LogDataLong("SendCookies", m_sendCookies);
  log.LogDataLong("UnavailableRetryCount", m_unavailableRetryCount);
  log.LogDataLong("UnavailableRetryWaitMs", m_unavailableRetryWaitMs);
}

}  // namespace tolvane
