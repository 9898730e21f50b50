// While it lives, the bytes that pass don't move the percentage: for the commands of a protocol beside its contents.
#pragma once
#include <utility>

#include "core/call/progress.h"

namespace tolvane {

class PercentPaused {
 public:
  explicit PercentPaused(ProgressMonitor* monitor) : m_monitor(monitor) {
    if (m_monitor) m_before = std::exchange(m_monitor->m_suppressPercent, true);
  }
  PercentPaused(const PercentPaused&) = delete;
  PercentPaused& operator=(const PercentPaused&) = delete;
  ~PercentPaused() {
    if (m_monitor) m_monitor->m_suppressPercent = m_before;
  }

 private:
  ProgressMonitor* const m_monitor;
  bool m_before = false;
};

}  // namespace tolvane
