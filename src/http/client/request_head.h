// The head of an HTTP request: start line and fields, as the options of the client, its login, its cookies and a proxy
// want them. What a script or a server has put into any part can't add a line.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/string/string_buffer.h"
#include "http/message/http_request_data.h"

namespace tolvane {

class HttpControl;
class LogBase;
class MimeHeader;
class ProgressMonitor;
class TolvaneSysTime;
class _clsHttpProxyClient;
class _qxHttpRequest;
struct HttpAccount;

// Where a request goes.
struct RequestTarget {
  std::string_view host;
  uint32_t port = 80;
  bool tls = false;
  bool viaProxy = false;                 // to a proxy that forwards it, and not through a tunnel to the server itself
  std::string_view proxyLogin = {};      // the login for it that the user's system has
  bool isRedirected = false;             // the Host field of the script was for another server
  bool isStranger = false;               // and so was what the script has set of logins, tokens and cookies
  const HttpAccount* account = nullptr;  // that it may see, if there is one
};

struct RequestHead {
  StringBuffer startLine;  // with CR LF
  std::string path;        // with the query, as it is sent
  StringBuffer fields;     // with the empty line
  BodyKind bodyKind = BodyKind::kNone;
  int64_t bodySize = 0;
};

// The head of a request whose body is in its data, which is prepared here: writeBody sends it then. authOnly leaves the
// body out, for a step of a login. An authorization value of the connection goes before all other logins.
bool generateRequestHeader(_qxHttpRequest& request, const RequestTarget& target, bool authOnly,
                           std::string_view authorization, HttpControl& options, const _clsHttpProxyClient& proxy,
                           RequestHead& out, ProgressMonitor* monitor, LogBase& log);

// The head of a request that is a verb and a URL. What is in the cache and out of date makes it conditional.
struct QuickRequest {
  std::string_view verb, path;  // with the query
  const MimeHeader& fields;     // of the script
  int64_t from = 0;             // the first byte that is asked for, of this version of the file
  std::string_view version = {};
  bool isPacked = false;                         // what is there of it is compressed
  std::string_view etag = {};                    // of the kept answer, or
  const TolvaneSysTime* lastModified = nullptr;  // its time
};
bool buildQuickRequest(const QuickRequest& request, const RequestTarget& target, std::string_view authorization,
                       HttpControl& options, const _clsHttpProxyClient& proxy, RequestHead& out,
                       ProgressMonitor* monitor, LogBase& log);

// What the store has of cookies for a request, without the name of the field.
void getStoredCookies(const HttpControl& options, const RequestTarget& target, std::string_view path, StringBuffer& out,
                      LogBase& log);

}  // namespace tolvane
