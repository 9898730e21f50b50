#include "net/socket/dns_records.h"

#include "core/string/string_buffer.h"
#include "net/socket/ask_system.h"

namespace tolvane {

static bool query(std::string_view name, DnsType type, SocketParams& sp, LogBase& log,
                  std::vector<DnsRecord>& records) {
  struct Answer {
    std::vector<DnsRecord> records;
    DnsStatus status = kDnsServerFailure;
  };
  const auto answer = askSystem<Answer>(
      [name = std::string(name), type](Answer& out) { out.status = queryDns(name, type, out.records); },
      MaxWait::ms(15000), sp, log);
  if (answer) records = std::move(answer->records);
  // A domain that takes no mail says so with one server without a name.
  const bool none = type == DnsType::Mx && records.size() == 1 && records.front().text.empty();
  const DnsStatus status = !answer ? kDnsTimedOut : none ? kDnsNoRecords : answer->status;
  if (status == kDnsOk) return true;
  records.clear();
  log.LogError(type == DnsType::Mx ? "Failed to lookup MX record" : "Failed to lookup DKIM record");
  log.LogData("domain", std::string(name).c_str());
  log.LogHex("dnsQueryError", status);
  if (status == kDnsNoRecords) log.LogError("No records found for DNS query.");
  return false;
}

bool dnsQueryMx(std::string_view domain, SocketParams& sp, LogBase& log, std::vector<DnsRecord>& servers) {
  return query(domain, DnsType::Mx, sp, log, servers);
}

bool domainKeyDnsLookup(std::string_view name, SocketParams& sp, LogBase& log, StringBuffer& text) {
  const LogContextExitor context(log, "domainKeyDnsLookup");
  std::vector<DnsRecord> records;
  if (!query(name, DnsType::Txt, sp, log, records)) return false;
  for (const DnsRecord& record : records) text.append(record.text);
  log.LogDataSbTrimmed("DnsText", text);
  return !text.isEmpty();
}

}  // namespace tolvane
