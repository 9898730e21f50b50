// One call of an HTTP client on its way: what is asked for, and where that is by now. Only for the sources of
// HttpClient.
#pragma once
#include <memory>
#include <string>

#include "http/client/http_cache.h"
#include "http/client/http_client.h"
#include "http/client/http_file.h"
#include "http/message/header_line.h"
#include "http/message/http_request_model.h"

namespace tolvane {

bool isGetOrHead(std::string_view verb);

struct HttpClient::Job {
  Job(std::string_view verb, UrlObject& url, DataBuffer& out, const std::optional<Origin>& home);
  // Decides what the server may see that the URL names now.
  void enterHost();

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
  Origin home;              // the server that the script's logins, tokens and cookies are meant for
  bool isStranger = false;  // it is another one, and gets nothing of them
  // A login in a URL is for its server, and for this call alone.
  Origin loginOrigin;                       // of the script's URL
  HttpAccount urlAccount, hopAccount;       // in that one, and in the one of a redirect
  const HttpAccount* ownAccount = nullptr;  // which of them counts now
};

}  // namespace tolvane
