// The lock that every shared object carries, and the scoped holder that takes it. A thread that holds a lock may take
// it again and must leave it as often. Any thread may call everything here.
#pragma once

#include <cstdint>
#include <mutex>

namespace tolvane {

// Called whenever an object turns out to be invalid. It does nothing: the caller then takes its neutral path.
void badObjectHook(int code);

class TolvaneCritSec {
 public:
  TolvaneCritSec() = default;
  TolvaneCritSec(const TolvaneCritSec&) = delete;
  TolvaneCritSec& operator=(const TolvaneCritSec&) = delete;
  // Waits for a thread that still holds the lock.
  virtual ~TolvaneCritSec();

  bool enterCriticalSection();  // false: the lock is gone and nothing was entered
  bool tryEnter();              // false: another thread holds the lock
  void leaveCriticalSection();

 private:
  static constexpr uint32_t kAlive = 0xCBCB2903;
  volatile uint32_t m_lockTag = kAlive;
  std::recursive_mutex m_mutex;
};

// Holds a lock for the length of a scope. A null lock is allowed and does nothing.
class CritSecExitor {
 public:
  explicit CritSecExitor(TolvaneCritSec* lock);
  CritSecExitor(const CritSecExitor&) = delete;
  CritSecExitor& operator=(const CritSecExitor&) = delete;
  virtual ~CritSecExitor();

 private:
  static constexpr uint32_t kAlive = 0x7521A004;
  volatile uint32_t m_tag = kAlive;
  TolvaneCritSec* m_lock;
};

}  // namespace tolvane
