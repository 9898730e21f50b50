// How a codec asks, between two pieces of work, whether its call shall stop.
#pragma once
#include "core/call/progress.h"
#include "core/log/log_base.h"

namespace tolvane {

inline bool shallAbort(ProgressMonitor* monitor, LogBase& log) {
  return monitor ? monitor->abortCheck(log) : log.m_abortCurrent.load();
}

}  // namespace tolvane
