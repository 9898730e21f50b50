#include "http/message/canonical_url.h"

#include "core/log/log_base.h"
#include "http/message/url_object.h"
#include "net/socket/address_text.h"

namespace tolvane {

void canonicalizeUrl(std::string_view url, SocketParams& sp, LogBase& log, StringBuffer& out) {
  UrlObject parts;
  parts.loadUrl(url, log);
  StringBuffer path(parts.m_path.view());
  path.toLowerCase();
  // One site has all of its pages behind the name of a start page.
  if ((path.beginsWith("/default.") || path.beginsWith("/index.")) && !parts.m_host.containsSubstring("myspace"))
    parts.m_path.setString("/");
  LogNull noLog;
  const std::string official = getOfficialHostname(parts.m_host.getString(), sp, noLog);
  if (!official.empty() && parts.m_host.view().ends_with(official)) parts.m_host.setString(official);
  out.setString(parts.m_ssl ? "https://" : "http://");
  UrlObject::appendHost(parts.m_host.view(), parts.m_port, parts.m_ssl ? 443 : 80, out);
  parts.getPathWithQuery(out);
}

}  // namespace tolvane
