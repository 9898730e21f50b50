// One call of an HTTP client on its way: what is asked for, and where that is by now. Only for the sources of
// HttpClient.
#pragma once
#include <memory>
#include <string>

#include "core/string/text_view.h"
#include "http/client/http_cache.h"
#include "http/client/http_client.h"
#include "http/client/http_file.h"
#include "http/message/header_line.h"
#include "http/message/http_request_model.h"

namespace tolvane {

struct HttpClient::Job {
  Job(std::string_view verb, UrlObject& url, DataBuffer& out)
      : verb(sentVerb(verb)), url(url), out(out), firstHost(url.m_host.view()), sawTls(url.m_ssl) {
    password.setSecureFlag(true);
  }
  // As if a redirect of that host had led to the URL.
  void beginAwayFrom(std::string_view host, bool tls) {
    firstHost = host;
    sawTls = sawTls || tls;
    enterHost();
  }
  void enterHost() {
    sawTls = sawTls || url.m_ssl;
    isStranger = !sameNoCase(url.m_host.view(), firstHost) || (sawTls && !url.m_ssl);
    login.setStringSb(url.m_login);
    password.setStringSb(url.m_password);
  }

  std::string verb;
  UrlObject& url;                           // where the request goes now
  std::unique_ptr<_qxHttpRequest> request;  // null: it is a verb and a URL
  DataBuffer& out;                          // the body of the answer
  bool hasItemsInUrl = false;               // the parameters of the request are a part of the URL

  HttpFile* file = nullptr;  // where the body goes instead
  bool isDownload = false;
  bool fileWasOpened = false;

  std::unique_ptr<CachedResponse> cached;  // of the URL; only for a verb and a URL
  bool savedCookies = false;

  std::string sentPath;  // with the query, as in the last start line

  int maxRedirects = 0, redirects = 0;
  std::string firstHost;
  bool sawTls;
  bool isStranger = false;       // to the script: it gets nothing of what is meant for the first host
  StringBuffer login, password;  // from a URL that somebody else has chosen
};

}  // namespace tolvane
