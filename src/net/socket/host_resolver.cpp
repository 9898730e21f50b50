#include "net/socket/host_resolver.h"

#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "net/socket/tolvane_socket.h"
#include "platform/ip_address.h"

namespace tolvane {

static bool cleanHost(std::string_view host, StringBuffer& out, LogBase& log) {
  out.setString(host);
  out.replaceFirstOccurrence("http://", "");
  out.replaceFirstOccurrence("https://", "");
  out.truncateAtFirstChar('/');
  out.truncateAtFirstChar(':');
  out.trimWhitespace();
  if (!out.isEmpty()) return true;
  log.LogData("hostname", std::string(host).c_str());
  return refuse("Invalid hostname for resolving hostname to IP address.", log);
}

bool resolveHostname6(std::string_view host, HostFamily family, uint32_t /*timeoutMs*/, SocketParams& sp, LogBase& log,
                      std::vector<SocketAddress>& addresses) {
  const LogContextExitor context(log, "resolveHostname6");
  StringBuffer name;
  if (!cleanHost(host, name, log)) return false;
  if (sp.m_monitor) sp.m_monitor->progressInfo("HostnameResolve", name.getString());
  if (lookUpHost(name.getString(), family, addresses) && !addresses.empty()) return true;
  TolvaneSocket::logLastSocketError(&sp, log);
  log.LogDataSb("hostOrIpAddr", name);
  return refuse("Failed to get host address info. (3)", log);
}

bool domainLookupIpv4(std::string_view host, uint32_t timeoutMs, SocketParams& sp, LogBase& log,
                      StringBuffer& address) {
  const LogContextExitor context(log, "domainLookup_ipv4");
  address.clear();
  std::vector<SocketAddress> addresses;
  if (!resolveHostname6(host, HostFamily::Ipv4, timeoutMs, sp, log, addresses)) return false;
  address.setString(ipAddressText(addresses.front().ip));
  if (sp.m_monitor) sp.m_monitor->progressInfo("ResolvedToIp", address.getString());
  return true;
}

bool dnsLookup(std::string_view host, uint32_t timeoutMs, SocketParams& sp, LogBase& log, StringBuffer& address) {
  const LogContextExitor context(log, "dnsLookup");
  sp.clearResults();
  StringBuffer name(host);
  name.trimWhitespace();
  if (name.isEmpty()) return refuse("DNS lookup failed; domain name is empty", log);
  if (name.equalsIgnoreCase("localhost")) return address.setString("127.0.0.1");
  if (ipAddressBytes(name.getString()).size() == 4) return address.setStringSb(name);
  if (domainLookupIpv4(name.view(), timeoutMs, sp, log, address)) return true;
  log.LogDataSb("domain", name);
  return refuse("DNS lookup failed.", log);
}

}  // namespace tolvane
