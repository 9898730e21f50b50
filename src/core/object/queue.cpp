/*
 * The queue's methods hold the optional lock from start to end, so a look and the removal after it
 * are one step for other threads. The semaphore keeps its signals as a number under its mutex:
 * releaseOne adds one and waitWithTimeout takes one away, so a signal that comes before the wait
 * is not lost.
 */
#include "core/object/queue.h"

#include <chrono>
#include <new>

#include "core/bytes/grow.h"
#include "core/log/log_base.h"

namespace tolvane {

bool _qxQueue::push(void* obj) {
  CritSecExitor lock(optLock());
  return tryToGrow([&] { m_items.push_back(obj); });
}

void* _qxQueue::pop() {
  CritSecExitor lock(optLock());
  if (m_items.empty()) return nullptr;
  void* obj = m_items.front();
  m_items.pop_front();
  return obj;
}

void* _qxQueue::peek() const {
  CritSecExitor lock(optLock());
  return m_items.empty() ? nullptr : m_items.front();
}

bool _qxQueue::isEmpty() const {
  CritSecExitor lock(optLock());
  return m_items.empty();
}

_qxSemaphore* _qxSemaphore::createNewSemaphore(int initial, LogBase& log) {
  auto* semaphore = new (std::nothrow) _qxSemaphore(initial == 1 ? 1 : 0);
  if (!semaphore) log.LogError("Failed to create semaphore.");
  return semaphore;
}

bool _qxSemaphore::releaseOne(LogBase&) {
  {
    std::lock_guard lock(m_mutex);
    // At 8 one more still counts, which makes 9; at 9 the signal is dropped and the call reports
    // success.
    if (m_pending > 8) return true;
    ++m_pending;
  }
  m_signal.notify_one();
  return true;
}

bool _qxSemaphore::waitWithTimeout(uint32_t ms, bool& timedOut, LogBase&) {
  std::unique_lock lock(m_mutex);
  // The condition is tested before sleeping and after each wake-up, so a stray wake-up takes no
  // signal.
  timedOut = !m_signal.wait_for(lock, std::chrono::milliseconds(ms), [this] { return m_pending > 0; });
  if (!timedOut) --m_pending;
  return !timedOut;
}

uint32_t _qxSemaphore::getPendingCount() const {
  std::lock_guard lock(m_mutex);
  return m_pending;
}

}  // namespace tolvane
