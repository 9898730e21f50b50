#include "net/connection/system_proxy.h"

#include <string_view>

#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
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

}  // namespace tolvane
