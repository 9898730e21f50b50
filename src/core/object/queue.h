// What threads hand things over with: a queue of pointers and a semaphore.
#pragma once
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>

#include "core/object/locks.h"

namespace tolvane {

class LogBase;

// First in, first out. Does not own what it carries: empty it before it goes. Threads may share it after enableLock().
class _qxQueue : public OptThreadSafe {
 public:
  bool push(void* obj);  // null is a legal element
  void* pop();           // null when empty
  void* peek() const;
  bool isEmpty() const;

 private:
  std::deque<void*> m_items;
};

// Wakes a waiting thread. Signals that nobody waits for add up to 9 at most. Any thread may call everything here.
class _qxSemaphore {
 public:
  static _qxSemaphore* createNewSemaphore(int initial, LogBase& log);  // 1: the first wait returns at once
  _qxSemaphore(const _qxSemaphore&) = delete;
  _qxSemaphore& operator=(const _qxSemaphore&) = delete;
  virtual ~_qxSemaphore() = default;

  bool releaseOne(LogBase& log);
  bool waitWithTimeout(uint32_t ms, bool& timedOut, LogBase& log);  // false: timed out
  uint32_t getPendingCount() const;

 private:
  explicit _qxSemaphore(uint32_t pending) : m_pending(pending) {}
  mutable std::mutex m_mutex;
  std::condition_variable m_signal;
  uint32_t m_pending;
};

}  // namespace tolvane
