#include "net/connection/performance_mon.h"

#include <algorithm>

#include "core/call/progress.h"
#include "platform/system.h"

namespace tolvane {

void PerformanceMon::resetPerformanceMon() {
  m_pastBytes = m_pastMs = m_toldBytes = m_toldRate = 0;
  beginPerformanceChunk();
}

void PerformanceMon::beginPerformanceChunk() {
  m_chunkBytes = 0;
  m_lastEvent = 0;
  m_chunkStart = monotonicMs();
}

void PerformanceMon::updatePerformance(uint64_t n, ProgressMonitor* monitor) {
  if (n == 0) return;
  m_chunkBytes += n;
  if (!monitor) return;
  const int64_t now = monotonicMs();
  if (now - m_lastEvent < 100) return;
  m_lastEvent = now;
  if (now != m_chunkStart) fireEvent(*monitor, now);
}

void PerformanceMon::endPerformanceChunk(ProgressMonitor* monitor) {
  if (!monitor) return;
  const int64_t now = monotonicMs();
  fireEvent(*monitor, now);
  m_pastBytes += m_chunkBytes;
  m_pastMs += uint64_t(now - m_chunkStart);
  beginPerformanceChunk();
}

void PerformanceMon::fireEvent(ProgressMonitor& monitor, int64_t now) {
  const uint64_t elapsed = std::max<uint64_t>(uint64_t(now - m_chunkStart) + m_pastMs, 1);
  const uint64_t total = m_pastBytes + m_chunkBytes;
  const uint64_t rate = uint64_t(double(total) * 1000 / double(elapsed));
  if (rate > UINT32_MAX || (total == m_toldBytes && rate == m_toldRate)) return;
  m_toldBytes = total;
  m_toldRate = rate;
  if (m_direction == kSend)
    monitor.sendRate(total, uint32_t(rate));
  else
    monitor.receiveRate(total, uint32_t(rate));
}

}  // namespace tolvane
