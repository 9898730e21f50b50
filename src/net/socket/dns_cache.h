// Names that were looked up, with their addresses, for the whole process. Scripts switch it on
// (Global.EnableDnsCaching) and say how long an answer counts (Global.DnsTimeToLive). Any thread.
#pragma once
#include <string>
#include <vector>

#include "platform/socket_api.h"

namespace tolvane {

// An answer with all addresses of a name also serves those who want one family.
bool dnsCacheLookup(const std::string& host, HostFamily family, std::vector<SocketAddress>& addresses);
void dnsCacheInsert(const std::string& host, HostFamily family, const std::vector<SocketAddress>& addresses);
void dnsCacheForget(const std::string& host);
void clearDnsCache();

}  // namespace tolvane
