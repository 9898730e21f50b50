// The public class Url: shows the parts of a URL. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "http/message/url_object.h"

namespace tolvane {

class ClsUrl : public ClsBase {
 public:
  static ClsUrl* createNew() { return new ClsUrl; }

  bool ParseUrl(const XString& url);

  void get_Host(XString& out) { show(m_parts.m_host, out); }
  void get_HostType(XString& out);  // "dns", "ipv4" or "ipv6"
  int32_t get_Port();
  bool get_Ssl();
  void get_Login(XString& out) { show(m_parts.m_login, out); }
  void get_Password(XString& out);
  void get_Path(XString& out) { show(m_parts.m_path, out); }
  void get_Query(XString& out) { show(m_parts.m_query, out); }
  void get_PathWithQueryParams(XString& out);
  void get_Frag(XString& out) { show(m_parts.m_fragment, out); }

  bool toXString(XString& out) override;

 private:
  void show(const StringBuffer& part, XString& out);

  UrlObject m_parts;
};

}  // namespace tolvane
