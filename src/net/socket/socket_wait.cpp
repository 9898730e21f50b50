#include "net/socket/socket_wait.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "core/object/lent_locks.h"
#include "platform/system.h"

namespace tolvane {

// How long a wait may go on without asking whether to stop.
static MaxWait stepOf(const SocketParams& sp) {
  if (sp.m_monitor && sp.m_monitor->m_heartbeatMs != 0) return MaxWait::ms(std::max(sp.m_monitor->m_heartbeatMs, 50u));
  return MaxWait::ms(sp.isAsyncCall() ? 66 : 333);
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
static WaitResult waitForAll(SocketWait* all, size_t count, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  if (sp.m_wakeUp) all[count - 1] = {sp.m_wakeUp->handle(), true};
  const Deadline end(maxWait);
  const MaxWait step = stepOf(sp);
  for (MaxWait next = MaxWait::ms(step.inMs() / 2);; next = step) {
    const int ready = waitOnce(all, count, end.left().atMost(next).inMs());
    if (ready < 0) {
      sp.m_fatalError = true;
      return WaitResult::Failed;
    }
    if (sp.m_wakeUp && sp.m_wakeUp->isRung()) return abortedBy(sp);
    if (ready > 0) return WaitResult::Ready;
    if (sp.abortCheck(log)) return abortedBy(sp);
    if (end.isOver()) {
      sp.m_timedOut = true;
      return WaitResult::TimedOut;
    }
  }
}

WaitResult waitForSockets(SocketWait* sockets, size_t count, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  std::vector<SocketWait> all(sockets, sockets + count);
  all.emplace_back();
  const WaitResult result = waitForAll(all.data(), all.size(), maxWait, sp, log);
  std::copy_n(all.begin(), count, sockets);
  return result;
}

WaitResult waitForSocket(SocketHandle socket, SocketSide side, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  SocketWait all[] = {{socket, side != SocketSide::Send, side != SocketSide::Receive}, {}};
  return waitForAll(all, 2, maxWait, sp, log);
}

bool sleepUnlessAborted(MaxWait time, SocketParams& sp, LogBase& log) {
  const bool timedOut = sp.m_timedOut;
  const bool aborted = waitForSocket(kNoSocket, SocketSide::Receive, time, sp, log) == WaitResult::Aborted;
  sp.m_timedOut = timedOut;
  return !aborted;
}

}  // namespace tolvane
