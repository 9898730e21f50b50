/*
 * Gives one thread at a time a turn that it may take again, and lets the others wait for it with a
 * limit. The mutex guards only the owner and the depth, and is not kept while a turn lasts.
 * giveBack wakes the waiters once the depth is back at zero.
 */
#include "net/tls/tls_turn.h"

#include <chrono>

#include "core/call/io_params.h"
#include "core/object/lent_locks.h"
#include "net/socket/tolvane_socket.h"
#include "platform/system.h"

namespace tolvane {

bool TlsTurn::take(MaxWait maxWait) {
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
    if (maxWait.isNone()) return false;
  }
  const LocksLent lent;  // the thread that has the turn may need them to go on
  std::unique_lock lock(m_mutex);
  return m_free.wait_for(lock, std::chrono::milliseconds(maxWait.inMs()), takeIfFree);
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

TurnScope::TurnScope(TlsTurn& turn, MaxWait maxWait, SocketParams& sp, LogBase& log,
                     const std::atomic<uint32_t>* progress)
    : m_turn(turn) {
  Deadline end(maxWait);
  uint32_t lastCount = progress ? progress->load() : 0;
  while (!(m_taken = turn.take(maxWait.atMost(MaxWait::ms(50))))) {
    // Waiting in slices of at most 50 ms leaves room to look for progress and aborts. With a limit
    // of 10 s, a count that moves after 8 s lets the wait go on until 18 s.
    if (const uint32_t count = progress ? progress->load() : 0; count != lastCount) {
      lastCount = count;
      end = Deadline(maxWait);
    }
    sp.m_aborted = sp.m_aborted || sp.abortCheck(log);
    sp.m_timedOut = end.isOver();
    if (sp.m_aborted || sp.m_timedOut) return;
  }
}

}  // namespace tolvane
