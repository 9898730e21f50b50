#include "net/socket/socket_wait.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "core/object/lent_locks.h"
#include "platform/system.h"

namespace tolvane {

// How long a wait may go on without asking whether to stop.
static uint32_t stepOf(const SocketParams& sp) {
  if (sp.m_monitor && sp.m_monitor->m_heartbeatMs != 0) return std::max(sp.m_monitor->m_heartbeatMs, 50u);
  return sp.isAsyncCall() ? 66 : 333;
}

static WaitResult abortedBy(SocketParams& sp) {
  sp.m_aborted = true;
  return WaitResult::Aborted;
}

static int waitOnce(SocketWait* sockets, size_t count, uint32_t ms) {
  if (ms == 0) return waitForSockets(sockets, count, 0);
  const LocksLent lent;
  return waitForSockets(sockets, count, ms);
}

// The last entry is for the call's wake-up handle.
static WaitResult waitForAll(SocketWait* all, size_t count, uint32_t timeoutMs, SocketParams& sp, LogBase& log) {
  if (sp.m_wakeUp) all[count - 1] = {sp.m_wakeUp->handle(), true};
  const int64_t end = monotonicMs() + timeoutMs;
  const uint32_t step = stepOf(sp);
  for (uint32_t next = step / 2;; next = step) {
    const int64_t left = std::max<int64_t>(end - monotonicMs(), 0);
    const int ready = waitOnce(all, count, uint32_t(std::min<int64_t>(left, next)));
    if (ready < 0) {
      sp.m_fatalError = true;
      return WaitResult::Failed;
    }
    if (sp.m_wakeUp && sp.m_wakeUp->isRung()) return abortedBy(sp);
    if (ready > 0) return WaitResult::Ready;
    if (sp.abortCheck(log)) return abortedBy(sp);
    if (monotonicMs() >= end) {
      sp.m_timedOut = true;
      return WaitResult::TimedOut;
    }
  }
}

WaitResult waitForSockets(SocketWait* sockets, size_t count, uint32_t timeoutMs, SocketParams& sp, LogBase& log) {
  std::vector<SocketWait> all(sockets, sockets + count);
  all.emplace_back();
  const WaitResult result = waitForAll(all.data(), all.size(), timeoutMs, sp, log);
  std::copy_n(all.begin(), count, sockets);
  return result;
}

WaitResult waitForSocket(SocketHandle socket, SocketSide side, uint32_t timeoutMs, SocketParams& sp, LogBase& log) {
  SocketWait all[] = {{socket, side != SocketSide::Send, side != SocketSide::Receive}, {}};
  return waitForAll(all, 2, timeoutMs, sp, log);
}

bool sleepUnlessAborted(uint32_t ms, SocketParams& sp, LogBase& log) {
  const bool timedOut = sp.m_timedOut;
  const bool aborted = waitForSocket(kNoSocket, SocketSide::Receive, ms, sp, log) == WaitResult::Aborted;
  sp.m_timedOut = timedOut;
  return !aborted;
}

}  // namespace tolvane
