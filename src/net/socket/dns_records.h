// What mail needs to know from the name servers. A call waits 15 seconds at most, and ends with an abort. Any thread.
#pragma once
#include <string_view>
#include <vector>

#include "platform/dns_query.h"

namespace tolvane {

class LogBase;
class SocketParams;
class StringBuffer;

// The mail servers of a domain, in the order of the answer. False also when the domain takes no mail.
bool dnsQueryMx(std::string_view domain, SocketParams& sp, LogBase& log, std::vector<DnsRecord>& servers);

// Appends the TXT records of a name such as "selector._domainkey.example.com", one right after the other.
bool domainKeyDnsLookup(std::string_view name, SocketParams& sp, LogBase& log, StringBuffer& text);

}  // namespace tolvane
