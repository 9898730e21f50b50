#include "net/connection/system_proxy.h"

#include <algorithm>
#include <charconv>
#include <string>

#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "platform/ip_address.h"
#include "platform/system.h"
#include "text/content_coding.h"
#include "text/host_name.h"

namespace tolvane {

namespace {

// A web server passes the header line "Proxy" to its scripts as HTTP_PROXY, so that name is not to be trusted.
void readSettings(StringBuffer& forHttp, StringBuffer& forHttps) {
  forHttps.setSecureFlag(true);
  forHttp.setSecureFlag(true);
  getEnvVar("http_proxy", forHttp);
  getEnvVar("https_proxy", forHttps);
  if (forHttps.isEmpty()) getEnvVar("HTTPS_PROXY", forHttps);
}

// Of "http://user:password@proxy:3128/".
struct ProxyUrl {
  std::string_view login, hostAndPort;

  explicit ProxyUrl(std::string_view url) {
    if (const size_t scheme = url.find("://"); scheme != url.npos) url.remove_prefix(scheme + 3);
    url = url.substr(0, url.find('/'));
    const size_t at = url.rfind('@');
    if (at != url.npos) login = url.substr(0, at);
    hostAndPort = url.substr(at + 1);
  }
};

// Whether an address lies in a network such as 10.0.0.0/8.
bool isInNetwork(std::string_view host, std::string_view network) {
  const size_t slash = network.find('/');
  if (slash == network.npos) return false;
  const std::string address = ipAddressBytes(std::string(withoutBrackets(host)).c_str()),
                    start = ipAddressBytes(std::string(withoutBrackets(network.substr(0, slash))).c_str());
  size_t bits = 0;
  const auto [stop, error] = std::from_chars(network.data() + slash + 1, network.end(), bits);
  if (error != std::errc() || stop != network.end() || address.empty() || address.size() != start.size() ||
      bits > 8 * address.size())
    return false;
  const size_t whole = bits / 8, rest = bits % 8;
  return address.compare(0, whole, start, 0, whole) == 0 &&
         (rest == 0 || uint8_t(address[whole] ^ start[whole]) >> (8 - rest) == 0);
}

}  // namespace

bool readSystemProxy(const char* scheme, StringBuffer& proxy, bool& enabled, LogBase& log) {
  proxy.clear();
  StringBuffer forHttp, forHttps;
  readSettings(forHttp, forHttps);
  enabled = !forHttp.isEmpty() || !forHttps.isEmpty();
  if (!enabled) {
    return refuse(
        "Failed to read registry: CURRENT_USER/Software/Microsoft/Windows/CurrentVersion/Internet Settings/ProxyServer",
        log);
  }
  proxy.append(ProxyUrl(std::string_view(scheme) == "https" ? forHttps.view() : forHttp.view()).hostAndPort);
  return true;
}

bool readSystemProxyLogin(const char* scheme, XString& login, XString& password) {
  StringBuffer forHttp, forHttps;
  readSettings(forHttp, forHttps);
  const std::string_view both = ProxyUrl(std::string_view(scheme) == "https" ? forHttps.view() : forHttp.view()).login;
  const size_t colon = std::min(both.find(':'), both.size());
  const auto decode = [](std::string_view text, XString& out) {
    StringBuffer plain(text);
    plain.setSecureFlag(true);
    plain.replaceAllOccurrences("+", "%2B");  // it stands for no blank here
    ContentCoding::urlDecodeSb(plain);
    out.setFromSbUtf8(plain);
  };
  decode(both.substr(0, colon), login);
  decode(both.substr(std::min(colon + 1, both.size())), password);
  return !login.isEmpty();
}

bool isOutsideSystemProxy(std::string_view host, uint32_t port) {
  StringBuffer list;
  getEnvVar("no_proxy", list);
  if (list.isEmpty()) getEnvVar("NO_PROXY", list);
  for (std::string_view rest = list.view(); !rest.empty();) {
    const size_t comma = std::min(rest.find_first_of(", "), rest.size());
    std::string_view name = rest.substr(0, comma);
    rest.remove_prefix(std::min(comma + 1, rest.size()));
    if (name == "*" || isInNetwork(host, name)) return true;
    const size_t colon = name.rfind(':');
    if (colon != name.npos && colon > 0 && (name[colon - 1] == ']' || name.find(':') == colon)) {
      if (name.substr(colon + 1) != std::to_string(port)) continue;
      name = name.substr(0, colon);
    }
    name = withoutBrackets(name);
    if (name.starts_with("*.")) name.remove_prefix(1);
    if (name.starts_with('.')) name.remove_prefix(1);
    if (name.empty() || host.size() < name.size()) continue;
    const size_t start = host.size() - name.size();
    if (sameNoCase(host.substr(start), name) && (start == 0 || host[start - 1] == '.')) return true;
  }
  return false;
}

}  // namespace tolvane
