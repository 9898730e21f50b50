// Measures how fast one direction of a connection is, and tells the application with the events SendRate and
// ReceiveRate, ten times a second at most. The rate is that of all chunks since the last reset. One thread at a time.
#pragma once
#include <cstdint>

namespace tolvane {

class LogBase;
class ProgressMonitor;

class PerformanceMon {
 public:
  enum Direction : uint8_t { kSend = 1, kReceive = 2 };
  explicit PerformanceMon(Direction direction) : m_direction(direction) { resetPerformanceMon(); }

  void resetPerformanceMon();
  // Around each transfer, so that the time between two of them doesn't count.
  void beginPerformanceChunk();
  void updatePerformance(uint64_t n, ProgressMonitor* monitor);
  void endPerformanceChunk(ProgressMonitor* monitor);  // without a monitor the chunk is not added

 private:
  void fireEvent(ProgressMonitor& monitor, int64_t now);

  const Direction m_direction;
  int64_t m_chunkStart, m_lastEvent;
  uint64_t m_chunkBytes, m_pastBytes, m_pastMs;
  uint64_t m_toldBytes, m_toldRate;
};

}  // namespace tolvane
