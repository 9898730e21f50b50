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
class ProgressMonitor;
class SocketParams;
class _clsHttpProxyClient;
class _qxHttpRequest;

// Where a request goes.
struct RequestTarget {
  std::string_view host;
  uint32_t port = 80;
  bool tls = false;
};

struct RequestHead {
  StringBuffer startLine;  // with CR LF
  std::string url;         // what stands between verb and version
  StringBuffer fields;     // with the empty line
  BodyKind bodyKind = BodyKind::kNone;
  int64_t bodySize = 0;
};

// The head of a request whose body is in its data, which is prepared here: writeBody sends it then. authOnly leaves the
// body out, for a step of a login. An authorization value of the connection goes before all other logins.
bool generateRequestHeader(_qxHttpRequest& request, const RequestTarget& target, bool authOnly,
                           std::string_view authorization, HttpControl& options, const _clsHttpProxyClient& proxy,
                           RequestHead& out, ProgressMonitor* monitor, LogBase& log);

// ---- the pieces, for heads that are made of a URL alone. They append ----

// The parameters come as they are in a query. False when the verb is no verb.
bool genStartLine(std::string_view verb, std::string_view version, const RequestTarget& target, std::string_view path,
                  std::string_view params, const HttpControl& options, const _clsHttpProxyClient& proxy,
                  StringBuffer& line, std::string& url, LogBase& log);
void appendHostHeader(std::string_view host, uint32_t port, StringBuffer& out);
// What the store has for the request, without the name of the field.
void appendCookies(HttpControl& options, const RequestTarget& target, const char* path, StringBuffer& out,
                   ProgressMonitor* monitor, LogBase& log);
// One Authorization line at most: the connection's value, else the script's own field, which is not written here, a
// token, OAuth 1.0a, or Basic. The request, which may be null, is for OAuth: it signs the parameters of a form.
bool appendAuthorization(std::string_view connectionValue, bool hasOwnField, const RequestTarget& target,
                         std::string_view verb, std::string_view path, const _qxHttpRequest* request,
                         HttpControl& options, StringBuffer& out, ProgressMonitor* monitor, LogBase& log);
void appendProxyAuthorization(const RequestTarget& target, const HttpControl& options, const _clsHttpProxyClient& proxy,
                              StringBuffer& out, ProgressMonitor* monitor, LogBase& log);

}  // namespace tolvane
