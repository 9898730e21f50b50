// What name servers answer.
#include "fuzz.h"
#include "platform/dns_query.h"

using namespace tolvane;

FUZZ(dns_answer, const uint8_t* data, size_t size) {
  // The same answer is read for both types, with a fresh list for each.
  for (const DnsType type : {DnsType::Mx, DnsType::Txt}) {
    std::vector<DnsRecord> records;
    parseDnsAnswer(data, size, type, records);
  }
}
