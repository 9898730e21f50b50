// How an HTTP client uses its cache: what is fresh answers a request, and what is out of date lets the server say that
// it still holds. Problems with the cache are logged, and never make a request fail. One thread at a time.
#pragma once
#include <string>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"
#include "text/sys_time.h"

namespace tolvane {

class HttpControl;
class HttpResponseHeader;

struct CachedResponse {
  StringBuffer header;
  DataBuffer body;  // as received
  bool isExpired = false;
  // What a request asks the server with, when it is.
  std::string etag;
  bool hasDate = false;
  TolvaneSysTime date;  // since when the server may have changed it
};

// What an answer is kept under: the URL, and the fields that the script sends beside those of a browser, since a service
// may answer each tenant or key in another way.
std::string cacheKey(std::string_view url, const HttpControl& options);
// One's own change makes what is kept out of date.
void dropFromCache(std::string_view url, HttpControl& options);
bool checkHttpCache(std::string_view url, HttpControl& options, CachedResponse& out, LogBase& log);
void updateCache(std::string_view url, HttpControl& options, const HttpResponseHeader& header, const DataBuffer& body,
                 LogBase& log);
// The server has answered that what is kept still holds, and perhaps until when.
void renewCache(std::string_view url, HttpControl& options, const HttpResponseHeader& answer,
                const HttpResponseHeader& kept, LogBase& log);

}  // namespace tolvane
