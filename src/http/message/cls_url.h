// The public class Url: shows the parts of a URL. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "http/message/url_object.h"

namespace tolvane {

/// Takes a URL apart. The texts are shown as they stand in the URL: nothing is percent-decoded.
class ClsUrl : public ClsBase {
 public:
  static ClsUrl* createNew() { return new ClsUrl; }

  /// Takes a URL apart.
  bool ParseUrl(const XString& url);

  /// The host, without the port.
  void get_Host(XString& out) { show(m_parts.m_host, out); }
  /// `dns`, `ipv4` or `ipv6`.
  void get_HostType(XString& out);
  /// The port, also when only the scheme tells it.
  int32_t get_Port();
  /// Whether the URL means TLS, as `https` does.
  bool get_Ssl();
  /// The login in the URL, if one stands there with its ":".
  void get_Login(XString& out) { show(m_parts.m_login, out); }
  /// The password in the URL.
  void get_Password(XString& out);
  /// The path, without the query.
  void get_Path(XString& out) { show(m_parts.m_path, out); }
  /// What follows `?`, without the fragment.
  void get_Query(XString& out) { show(m_parts.m_query, out); }
  /// The path with the query.
  void get_PathWithQueryParams(XString& out);
  /// What follows `#`.
  void get_Frag(XString& out) { show(m_parts.m_fragment, out); }

  bool loadLocation(std::string_view url, LogBase& log);  // of a redirect
  bool toXString(XString& out) override;

 private:
  void show(const StringBuffer& part, XString& out);

  UrlObject m_parts;
};

}  // namespace tolvane
