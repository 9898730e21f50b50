#include "net/connection/system_proxy.h"

#include <algorithm>
#include <string>

#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "platform/system.h"

namespace tolvane {

// "http://user:password@proxy:3128/" becomes "proxy:3128".
static void appendHostAndPort(std::string_view url, StringBuffer& out) {
  if (const size_t scheme = url.find("://"); scheme != url.npos) url.remove_prefix(scheme + 3);
  url = url.substr(0, url.find('/'));
  if (const size_t login = url.rfind('@'); login != url.npos) url.remove_prefix(login + 1);
  out.append(url);
}

bool readSystemProxy(const char* scheme, StringBuffer& proxy, bool& enabled, LogBase& log) {
  proxy.clear();
  // A web server passes the header line "Proxy" to its scripts as HTTP_PROXY, so that name is not to be trusted.
  StringBuffer forHttp, forHttps;
  forHttps.setSecureFlag(true);
  forHttp.setSecureFlag(true);
  getEnvVar("http_proxy", forHttp);
  getEnvVar("https_proxy", forHttps);
  if (forHttps.isEmpty()) getEnvVar("HTTPS_PROXY", forHttps);
  enabled = !forHttp.isEmpty() || !forHttps.isEmpty();
  if (!enabled) {
    return refuse(
        "Failed to read registry: CURRENT_USER/Software/Microsoft/Windows/CurrentVersion/Internet Settings/ProxyServer",
        log);
  }
  appendHostAndPort(std::string_view(scheme) == "https" ? forHttps.view() : forHttp.view(), proxy);
  return true;
}

bool isOutsideSystemProxy(std::string_view host, uint32_t port) {
  StringBuffer list;
  getEnvVar("no_proxy", list);
  if (list.isEmpty()) getEnvVar("NO_PROXY", list);
  for (std::string_view rest = list.view(); !rest.empty();) {
    const size_t comma = std::min(rest.find_first_of(", "), rest.size());
    std::string_view name = rest.substr(0, comma);
    rest.remove_prefix(std::min(comma + 1, rest.size()));
    if (name == "*") return true;
    const size_t colon = name.rfind(':');
    if (colon != name.npos && (name[colon - 1] == ']' || name.find(':') == colon)) {
      if (name.substr(colon + 1) != std::to_string(port)) continue;
      name = name.substr(0, colon);
    }
    if (name.starts_with('[') && name.ends_with(']')) name = name.substr(1, name.size() - 2);
    if (name.starts_with("*.")) name.remove_prefix(1);
    if (name.starts_with('.')) name.remove_prefix(1);
    if (name.empty() || host.size() < name.size()) continue;
    const size_t start = host.size() - name.size();
    if (sameNoCase(host.substr(start), name) && (start == 0 || host[start - 1] == '.')) return true;
  }
  return false;
}

}  // namespace tolvane
