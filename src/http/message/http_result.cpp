/*
 * Keeps what the last exchange of an HTTP client left behind and works out where its response
 * redirects to. One mutex guards the request header, the redirect state and the cache flag, while
 * the response header locks itself. The mutex is not recursive, so a method that holds it must not
 * call another one that takes it.
 */
#include "http/message/http_result.h"

#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "http/message/url_object.h"

namespace tolvane {

using Guard = std::lock_guard<std::mutex>;

void HttpResult::copyFrom(const HttpResult& other) {
  // Both copies below lock source and target, so an object copied to itself would lock one mutex
  // twice.
  if (this == &other) return;
  m_responseHeader.copyFrom(other.m_responseHeader);
  const std::scoped_lock guard(m_lock, other.m_lock);
  m_requestHeader = other.m_requestHeader;
  m_finalRedirectUrl = other.m_finalRedirectUrl;
  m_wasRedirected = other.m_wasRedirected;
  m_fromCache = other.m_fromCache;
}

void HttpResult::clear() {
  {
    // The block ends before clearResponse(), whose setFromCache() takes the same mutex.
    const Guard guard(m_lock);
    m_wasRedirected = false;
    m_finalRedirectUrl.clear();
  }
  clearResponse();
}

void HttpResult::clearResponse() {
  setFromCache(false);
  m_responseHeader.clear();
}

void HttpResult::setRequestHeader(std::string_view text) {
  const Guard guard(m_lock);
  m_requestHeader = text;
}

void HttpResult::getRequestHeader(StringBuffer& out) const {
  const Guard guard(m_lock);
  out.setString(m_requestHeader);
}

bool HttpResult::wasRedirected() const {
  const Guard guard(m_lock);
  return m_wasRedirected;
}

void HttpResult::setWasRedirected(bool redirected) {
  const Guard guard(m_lock);
  m_wasRedirected = redirected;
}

void HttpResult::getFinalRedirectUrl(StringBuffer& out) const {
  const Guard guard(m_lock);
  out.setString(m_finalRedirectUrl);
}

void HttpResult::setFinalRedirectUrl(std::string_view url) {
  const Guard guard(m_lock);
  m_finalRedirectUrl = url;
}

bool HttpResult::isFromCache() const {
  const Guard guard(m_lock);
  return m_fromCache;
}

void HttpResult::setFromCache(bool fromCache) {
  const Guard guard(m_lock);
  m_fromCache = fromCache;
}

bool HttpResult::getRedirectUrl(std::string_view url, StringBuffer& location, StringBuffer& newUrl,
                                LogBase& log) const {
  const LogContextExitor context(log, "getRedirectUrl");
  // getFieldValue() appends, so old text must go first; newUrl stays empty on each refusal.
  location.clear();
  newUrl.clear();
  if (!m_responseHeader.getFieldValue("Location", location))
    return refuse("No Location response header field for redirect.", log);
  location.trimWhitespace();
  if (location.isEmpty()) return refuse("Location response header is empty.", log);
  logMasked(log, "Location", location.view());
  location.replaceAllOccurrences(" ", "%20");
  if (location.containsSubstringNoCase("PageNotFound")) return refuse("Redirect is a page-not-found error.", log);
  UrlObject::combineUrl(url, location.view(), newUrl);
  return true;
}

}  // namespace tolvane
