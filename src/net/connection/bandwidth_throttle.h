// Limits the bytes per second of one direction of a connection: whoever is about to transfer more waits. One thread at
// a time may transfer; the limit can be changed by any.
#pragma once
#include <atomic>
#include <cstdint>

namespace tolvane {

class LogBase;
class SocketParams;

class BandwidthThrottle {
 public:
  void setLimit(uint32_t bytesPerSecond) { m_limit = bytesPerSecond; }  // 0: none
  uint32_t getLimit() const { return m_limit; }
  // Before n bytes are transferred. The last 5 seconds count, and no wait is longer than 10. True: aborted meanwhile.
  bool throttle(uint32_t n, SocketParams& sp, LogBase& log);
  void refund(int64_t delta);  // when it turned out to be another number of bytes

 private:
  struct Bucket {       // the bytes of one second
    int64_t start = 0;  // 0: free
    int64_t bytes = 0;
  };
  Bucket* bucketFor(int64_t now);

  Bucket m_buckets[5];
  Bucket* m_current = m_buckets;
  std::atomic<uint32_t> m_limit{0};
};

}  // namespace tolvane
