#include "net/socket/dns_cache.h"

#include <mutex>
#include <utility>

#include "core/call/global_settings.h"
#include "core/lists/text_map.h"
#include "platform/system.h"

namespace tolvane {

namespace {

struct Record {
  std::vector<SocketAddress> addresses;
  HostFamily family;
  int64_t storedMs;
};

// Two generations: when one is full it becomes the old one, and what was old is forgotten.
struct Cache {
  static constexpr int kGeneration = 800;  // insertions
  std::mutex lock;
  TextMap<Record> current, previous;
  int insertions = 0;
};

Cache& cache() {
  static Cache* const only = new Cache;  // never destroyed: threads may outlive everything else
  return *only;
}

}  // namespace

bool dnsCacheLookup(const std::string& host, HostFamily family, std::vector<SocketAddress>& addresses) {
  if (!globalSettings.enableDnsCaching) return false;
  Cache& names = cache();
  const std::lock_guard lock(names.lock);
  for (auto* generation : {&names.current, &names.previous}) {
    const auto found = generation->find(host);
    if (found == generation->end()) continue;
    const Record& record = found->second;
    const uint32_t timeToLive = globalSettings.dnsTimeToLive;
    if (timeToLive != 0 && monotonicMs() - record.storedMs > timeToLive) {
      generation->erase(found);
      return false;
    }
    if (record.family != HostFamily::Any && record.family != family) return false;
    for (const SocketAddress& address : record.addresses)
      if (family == HostFamily::Any || address.isIpv6() == (family == HostFamily::Ipv6)) addresses.push_back(address);
    return !addresses.empty();
  }
  return false;
}

void dnsCacheInsert(const std::string& host, HostFamily family, const std::vector<SocketAddress>& addresses) {
  if (!globalSettings.enableDnsCaching) return;
  Cache& names = cache();
  const std::lock_guard lock(names.lock);
  if (names.insertions == Cache::kGeneration) {
    names.previous = std::exchange(names.current, {});
    names.insertions = 0;
  }
  names.current.insert_or_assign(host, Record{addresses, family, monotonicMs()});
  ++names.insertions;
}

void dnsCacheForget(const std::string& host) {
  Cache& names = cache();
  const std::lock_guard lock(names.lock);
  for (auto* generation : {&names.current, &names.previous})
    if (const auto found = generation->find(host); found != generation->end()) generation->erase(found);
}

void clearDnsCache() {
  Cache& names = cache();
  const std::lock_guard lock(names.lock);
  names.current.clear();
  names.previous.clear();
  names.insertions = 0;
}

}  // namespace tolvane
