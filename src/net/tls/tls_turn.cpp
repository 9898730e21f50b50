#include "net/tls/tls_turn.h"

#include <chrono>

#include "core/object/lent_locks.h"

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

}  // namespace tolvane
