// What the name servers know besides addresses. These calls take as long as the system likes: up to 12 seconds when no
// server answers. Any thread.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace tolvane {

enum class DnsType : uint16_t { Mx = 15, Txt = 16 };

struct DnsRecord {
  std::string text;         // all strings of a TXT record, or the name of a mail server
  uint16_t preference = 0;  // of a mail server: the lowest one comes first
};

enum DnsStatus : uint32_t {
  kDnsOk = 0,
  kDnsTimedOut = 1460,
  kDnsServerFailure = 9002,
  kDnsNoName = 9003,
  kDnsNoRecords = 9501,
};

// The records in the order of the answer, at least one when this is kDnsOk.
DnsStatus queryDns(const std::string& name, DnsType type, std::vector<DnsRecord>& records);
// The same for an answer that has arrived. False when it is damaged.
bool parseDnsAnswer(const uint8_t* answer, size_t size, DnsType type, std::vector<DnsRecord>& records);

std::string officialHostName(const std::string& name);  // that the name stands for; empty for an unknown one

inline constinit std::atomic<uint16_t> testDnsPort{0};  // tests ask a server of their own, at 127.0.0.1

}  // namespace tolvane
