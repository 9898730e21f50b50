// Host names to addresses. Any thread may call everything here.
//
// The system looks names up on a thread of its own, for as long as it likes. The caller waits until its time-out (0: no
// limit) or an abort, which sp tells apart after a failure.
#pragma once
#include <atomic>
#include <cstdint>
#include <string_view>
#include <vector>

#include "core/call/max_wait.h"
#include "platform/socket_api.h"

namespace tolvane {

class LogBase;
class SocketParams;
class StringBuffer;

// All addresses of a name, in the system's order. A scheme, a path and a port around the name are left out. `cached`:
// whether an answer from the cache will do, and then whether it was one.
bool resolveHostname6(std::string_view host, HostFamily family, MaxWait maxWait, bool& cached, SocketParams& sp,
                      LogBase& log, std::vector<SocketAddress>& addresses);

// For a host that did not answer: it may have moved, so the next look-up asks the system.
void forgetHostname(std::string_view host);

// The text of an IPv4 address. The name may need some cleaning, or "www." in front.
bool domainLookupIpv4(std::string_view host, MaxWait maxWait, SocketParams& sp, LogBase& log, StringBuffer& address);

// The same for callers that have no connection: an address is its own answer, and "localhost" is 127.0.0.1.
bool dnsLookup(std::string_view host, MaxWait maxWait, SocketParams& sp, LogBase& log, StringBuffer& address);

inline constinit std::atomic<decltype(&lookUpHost)> hostLookUp{lookUpHost};  // tests put their own in its place

}  // namespace tolvane
