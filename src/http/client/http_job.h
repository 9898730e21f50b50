// One call of an HTTP client on its way: what is asked for, and where that is by now. Only for the sources of
// HttpClient.
#pragma once
#include <memory>
#include <string>

#include "http/client/http_cache.h"
#include "http/client/http_client.h"
#include "http/client/http_file.h"
#include "http/message/http_request_model.h"

namespace tolvane {

struct HttpClient::Job {
  Job(std::string_view verb, UrlObject& url, DataBuffer& out)
      : verb(verb), url(url), out(out), firstHost(url.m_host.view()), sawTls(url.m_ssl) {
    password.setSecureFlag(true);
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
  const std::string firstHost;
  bool sawTls;
  bool isStranger = false;       // to the script: it gets nothing of what is meant for the first host
  StringBuffer login, password;  // from the URL of the last redirect
};

}  // namespace tolvane
