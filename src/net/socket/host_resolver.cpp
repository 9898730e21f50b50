#include "net/socket/host_resolver.h"

#include <algorithm>

#include "core/string/string_buffer.h"
#include "net/socket/ask_system.h"
#include "net/socket/dns_cache.h"
#include "net/socket/tolvane_socket.h"
#include "platform/ip_address.h"
#include "platform/system.h"
#include "text/host_name.h"

namespace tolvane {

static bool cleanHost(std::string_view host, StringBuffer& out, LogBase& log) {
  out.setString(host);
  out.replaceFirstOccurrence("http://", "");
  out.replaceFirstOccurrence("https://", "");
  out.truncateAtFirstChar('/');
  if (std::ranges::count(out.view(), ':') == 1) out.truncateAtFirstChar(':');  // else it is fe80::1%eth0
  out.trimWhitespace();
  out.setString(sentHostName(out.view()));
  if (!out.isEmpty()) return true;
  return refuse("Invalid hostname for resolving hostname to IP address.", "hostname", std::string(host).c_str(), log);
}

bool resolveHostname6(std::string_view host, HostFamily family, MaxWait maxWait, bool& cached, SocketParams& sp,
                      LogBase& log, std::vector<SocketAddress>& addresses) {
  const LogContextExitor context(log, "resolveHostname6");
  StringBuffer cleaned;
  if (!cleanHost(host, cleaned, log)) return false;
  const std::string name = cleaned.getString();
  if (sp.m_monitor) sp.m_monitor->progressInfo("HostnameResolve", name.c_str());
  cached = cached && dnsCacheLookup(name, family, addresses);
  if (cached) {
    if (log.m_verboseLogging) log.LogData("dnsCacheHit", name.c_str());
    return true;
  }
  struct Answer {
    std::vector<SocketAddress> addresses;
    uint32_t error = 0;
  };
  const auto answer = askSystem<Answer>(
      [name, family](Answer& out) {
        if (!hostLookUp.load()(name.c_str(), family, out.addresses)) out.error = getLastError();
      },
      maxWait, sp, log);
  if (!answer) return false;
  if (!answer->addresses.empty()) {
    addresses = std::move(answer->addresses);
    dnsCacheInsert(name, family, addresses);
    return true;
  }
  TolvaneSocket::logSocketError(answer->error, &sp, log);
  return refuse("Failed to get host address info. (3)", "hostOrIpAddr", cleaned, log);
}

void forgetHostname(std::string_view host) {
  LogNull noLog;
  if (StringBuffer cleaned; cleanHost(host, cleaned, noLog)) dnsCacheForget(cleaned.getString());
}

static bool findIpv4(std::string_view host, MaxWait maxWait, SocketParams& sp, LogBase& log, StringBuffer& address) {
  std::vector<SocketAddress> addresses;
  bool cached = true;
  if (!resolveHostname6(host, HostFamily::Ipv4, maxWait, cached, sp, log, addresses)) return false;
  address.setString(ipAddressText(addresses.front().ip));
  if (sp.m_monitor) sp.m_monitor->progressInfo("ResolvedToIp", address.getString());
  return true;
}

bool domainLookupIpv4(std::string_view host, MaxWait maxWait, SocketParams& sp, LogBase& log, StringBuffer& address) {
  const LogContextExitor context(log, "domainLookup_ipv4");
  address.clear();
  const Deadline end(maxWait);
  const auto find = [&](std::string_view name) { return findIpv4(name, end.left(), sp, log, address); };
  const auto gaveUp = [&] { return sp.m_aborted || sp.m_timedOut; };
  if (find(host)) return true;
  StringBuffer name(host);
  name.trimWhitespace();
  for (const char odd : std::string_view(" \t\r\n'\"<>:/@?")) name.removeChar(odd);
  name.toLowerCase();
  if (gaveUp() || name.isEmpty()) return false;
  if (name.getSize() != host.size() && find(name.view())) return true;
  if (gaveUp() || std::ranges::count(name.view(), '.') != 1) return false;
  name.prepend("www.");
  return find(name.view());
}

bool dnsLookup(std::string_view host, MaxWait maxWait, SocketParams& sp, LogBase& log, StringBuffer& address) {
  const LogContextExitor context(log, "dnsLookup");
  sp.clearResults();
  StringBuffer name(host);
  name.trimWhitespace();
  if (log.m_verboseLogging) log.LogDataSb("domain", name);
  if (name.isEmpty()) return refuse("DNS lookup failed; domain name is empty", log);
  if (name.equalsIgnoreCase("localhost")) return address.setString("127.0.0.1");
  if (const std::string ip = ipAddressBytes(std::string(withoutBrackets(name.view())).c_str()); !ip.empty())
    return address.setString(ipAddressText(ip));
  if (domainLookupIpv4(name.view(), maxWait, sp, log, address)) return true;
  return refuse("DNS lookup failed.", "domain", name, log);
}

}  // namespace tolvane
