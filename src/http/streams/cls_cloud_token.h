// The base of the classes that get an access token from a cloud service: one form to its token service, over a socket
// that the script has connected. Any thread may call them.
#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/call/cls_base.h"
#include "core/call/io_params.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsSocket;

class _clsCloudToken : public ClsBase {
 public:
  /// The token to send to services.
  void get_AccessToken(XString& out) { read(m_accessToken, out); }
  void put_AccessToken(const XString& token) { write(m_accessToken, token); }
  /// Whether the service has given a token. It stays until there is a new one.
  bool get_Valid();

 protected:
  struct Request {
    const char* host;
    std::string path;
    std::vector<std::pair<const char*, std::string>> form;
    const char* what;  // "access token", for the log
  };

  _clsCloudToken();
  void read(const XString& member, XString& out);
  void write(XString& member, const XString& value);
  bool obtain(const Request& request, ClsSocket& connection, SocketParams& sp, LogBase& log);
  int32_t secondsRemaining(int32_t lifetime);  // 0 without a valid token

  int32_t m_lifetime = 0;  // in seconds, as the service said; 0: it did not

 private:
  bool takeToken(const XString& body, LogBase& log);

  XString m_accessToken;
  int64_t m_requestTime = 0;  // 0: there is no valid token
};

}  // namespace tolvane
