#include "core/object/lent_locks.h"

#include <utility>

namespace tolvane {

LendableLock::LendableLock(TolvaneCritSec& lock) : m_lock(lock), m_outer(std::exchange(s_innermost, this)) {}
LendableLock::~LendableLock() { s_innermost = m_outer; }

// The list is set aside meanwhile, so the depths stay as they are.
LocksLent::LocksLent() : m_innermost(std::exchange(LendableLock::s_innermost, nullptr)) {
  for (const LendableLock* named = m_innermost; named; named = named->m_outer) {
    for (int i = 0; i < named->m_depth; ++i) named->m_lock.leaveCriticalSection();
  }
}

LocksLent::~LocksLent() {
  takeBack(m_innermost);
  LendableLock::s_innermost = m_innermost;
}

// From the outside in, as they were taken.
void LocksLent::takeBack(const LendableLock* named) {
  if (!named) return;
  takeBack(named->m_outer);
  for (int i = 0; i < named->m_depth; ++i) named->m_lock.enterCriticalSection();
}

}  // namespace tolvane
