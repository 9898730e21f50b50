/*
 * Keeps an account of bytes in five buckets of a second each and makes the caller sleep when the
 * account runs ahead of the limit. The bytes of a transfer are booked before it starts; refund
 * then corrects the bucket that throttle used last.
 */
#include "net/connection/bandwidth_throttle.h"

#include <algorithm>

#include "net/socket/socket_wait.h"
#include "platform/system.h"

namespace tolvane {

// The bucket of the running second; null when all five are in use, which are then freed.
BandwidthThrottle::Bucket* BandwidthThrottle::bucketFor(int64_t now) {
  for (Bucket& bucket : m_buckets)
    if (bucket.start != 0 && now - bucket.start <= 1000) return &bucket;
  for (Bucket& bucket : m_buckets) {
    if (bucket.start != 0) continue;
    bucket = {now, 0};
    return &bucket;
  }
  std::fill(std::begin(m_buckets), std::end(m_buckets), Bucket{});
  return nullptr;
}

bool BandwidthThrottle::throttle(uint32_t n, SocketParams& sp, LogBase& log) {
  const int64_t limit = m_limit, now = monotonicMs();
  if (limit == 0 || n == 0) return false;
  int64_t sum = 0, oldest = 0;
  for (Bucket& bucket : m_buckets) {
    if (bucket.start != 0 && now - bucket.start > 5000) bucket = {};
    if (bucket.start == 0 || bucket.bytes == 0) continue;
    sum += bucket.bytes;
    oldest = oldest == 0 ? bucket.start : std::min(oldest, bucket.start);
  }
  Bucket* const current = bucketFor(now);
  if (!current) return false;
  m_current = current;
  current->bytes += n;
  if (oldest == 0) return false;
  // The time the bytes should take, less the time since the oldest bucket began. With limit 1000,
  // sum 3000, n 1000 and an oldest start 2500 ms ago that is 4000 - 2500 = 1500 ms.
  const int64_t wait = std::min<int64_t>((n + sum) * 1000 / limit - (now - oldest), 10000);
  return wait > 0 && !sleepUnlessAborted(MaxWait::ms(wait), sp, log);
}

void BandwidthThrottle::refund(int64_t delta) { m_current->bytes = std::max<int64_t>(m_current->bytes + delta, 0); }

}  // namespace tolvane
