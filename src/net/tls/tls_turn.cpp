#include "net/tls/tls_turn.h"

#include <chrono>

#include "core/call/io_params.h"
#include "core/object/lent_locks.h"
#include "net/socket/tolvane_socket.h"
#include "platform/system.h"

namespace tolvane {

bool TlsTurn::take(uint32_t maxWaitMs) {
  const auto self = std::this_thread::get_id();
  const auto takeIfFree = [&] {
    if (m_depth && m_owner != self) return false;
    m_owner = self;
    ++m_depth;
    return true;
  };
  {
    const std::lock_guard lock(m_mutex);
    if (takeIfFree()) return true;
    if (maxWaitMs == 0) return false;
  }
  const LocksLent lent;  // the thread that has the turn may need them to go on
  std::unique_lock lock(m_mutex);
  return m_free.wait_for(lock, std::chrono::milliseconds(maxWaitMs), takeIfFree);
}

void TlsTurn::giveBack() {
  const std::lock_guard lock(m_mutex);
  if (--m_depth == 0) m_free.notify_all();
}

bool TlsTurn::isTakenByOthers() {
  const std::lock_guard lock(m_mutex);
  return m_depth && m_owner != std::this_thread::get_id();
}

uint32_t TlsTurn::myDepth() {
  const std::lock_guard lock(m_mutex);
  return m_owner == std::this_thread::get_id() ? m_depth : 0;
}

TurnScope::TurnScope(TlsTurn& turn, uint32_t timeoutMs, SocketParams& sp, LogBase& log,
                     const std::atomic<uint32_t>* progress)
    : m_turn(turn) {
  const bool waits = timeoutMs != kNoWaiting;
  int64_t begin = monotonicMs();
  uint32_t lastCount = progress ? progress->load() : 0;
  while (!(m_taken = turn.take(waits ? 50 : 0))) {
    if (const uint32_t count = progress ? progress->load() : 0; count != lastCount) {
      lastCount = count;
      begin = monotonicMs();
    }
    sp.m_aborted = sp.m_aborted || sp.abortCheck(log);
    sp.m_timedOut = !waits || (timeoutMs != 0 && monotonicMs() - begin >= timeoutMs);
    if (sp.m_aborted || sp.m_timedOut) return;
  }
}

}  // namespace tolvane
