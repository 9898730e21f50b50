// What the public class Global sets for the whole process. Engines read it on any thread; a change counts from their
// next look on.
#pragma once
#include <atomic>
#include <cstdint>

namespace tolvane {

struct GlobalSettings {
  std::atomic<int32_t> defaultNtlmVersion{2};
  std::atomic<bool> defaultUtf8{false};
  std::atomic<uint32_t> dnsTimeToLive{0};  // in milliseconds; 0: names are kept for good
  std::atomic<bool> enableDnsCaching{false};
  std::atomic<bool> preferIpv6{false};  // for objects that are created from now on
  std::atomic<bool> usePkcsConstructedEncoding{false};
};
inline constinit GlobalSettings globalSettings;

}  // namespace tolvane
