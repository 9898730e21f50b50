// How the classes of feeds fetch one: many sites answer only browsers, and a feed from the cache would be an old one.
#pragma once
#include "core/log/mask.h"
#include "http/client/cls_http_base.h"

namespace tolvane {

// The settings stay changed. False when the request fails; what came of a failed one is in `xml` all the same.
inline bool downloadFeed(_clsHttp& http, const XString& url, XString& xml, SocketParams& sp, LogBase& log) {
  logMasked(log, "url", url.view());
  http.put_MimicFireFox(true);
  http.put_FetchFromCache(false);
  http.put_UpdateCache(false);
  return http.httpRequestStr("GET", url, xml, sp, log);
}

}  // namespace tolvane
