// What came of the last request of an HTTP client: the header that was sent, the response header, and where redirects
// have led. Any thread may call everything here; each call holds a lock of the object's own.
#pragma once
#include <mutex>
#include <string>
#include <string_view>

#include "http/message/response_header.h"

namespace tolvane {

class HttpResult {
 public:
  void copyFrom(const HttpResult& other);  // all of it
  void clear();                            // all but the request header
  void clearResponse();                    // the response only

  void setRequestHeader(std::string_view text);
  void getRequestHeader(StringBuffer& out) const;  // what gives a text replaces what out holds

  bool wasRedirected() const;
  void setWasRedirected(bool redirected);
  void getFinalRedirectUrl(StringBuffer& out) const;
  void setFinalRedirectUrl(std::string_view url);
  bool isFromCache() const;
  void setFromCache(bool fromCache);

  // Where the response to a request for `url` sends its client: the Location as received, and the whole URL.
  bool getRedirectUrl(std::string_view url, StringBuffer& location, StringBuffer& newUrl, LogBase& log) const;

  HttpResponseHeader m_responseHeader;  // has its own lock

 private:
  mutable std::mutex m_lock;
  std::string m_requestHeader, m_finalRedirectUrl;
  bool m_wasRedirected = false, m_fromCache = false;
};

}  // namespace tolvane
