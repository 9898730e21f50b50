#include <algorithm>

#include "core/call/progress.h"
#include "platform/system.h"

namespace tolvane {

void sleepWithAbort(int ms, ProgressMonitor* monitor, LogBase& log) {
  const int slice = monitor ? 50 : ms;
  for (; ms > 0; ms -= slice) {
    sleepMs(uint32_t(std::min(ms, slice)));
    if (monitor && monitor->abortCheck(log)) return;
  }
}

}  // namespace tolvane
