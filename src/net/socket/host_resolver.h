// Host names to addresses. Any thread may call everything here.
#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/socket_api.h"

namespace tolvane {

class LogBase;
class SocketParams;
class StringBuffer;

// All addresses of a name, in the system's order. A scheme, a path and a port around the name are left out. After a
// failure sp tells a time-out and an abort apart. A time-out of 0 means no limit.
bool resolveHostname6(std::string_view host, HostFamily family, uint32_t timeoutMs, SocketParams& sp, LogBase& log,
                      std::vector<SocketAddress>& addresses);

// The text of an IPv4 address. The name may need some cleaning, or "www." in front.
bool domainLookupIpv4(std::string_view host, uint32_t timeoutMs, SocketParams& sp, LogBase& log, StringBuffer& address);

// The same for callers that have no connection: an address is its own answer, and "localhost" is 127.0.0.1.
bool dnsLookup(std::string_view host, uint32_t timeoutMs, SocketParams& sp, LogBase& log, StringBuffer& address);

}  // namespace tolvane
