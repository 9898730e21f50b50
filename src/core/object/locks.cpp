#include "core/object/locks.h"

#include "core/object/lent_locks.h"

namespace tolvane {

void badObjectHook(int) {}

TolvaneCritSec::~TolvaneCritSec() {
  if (m_lockTag == kAlive) {
    if (!m_mutex.try_lock()) m_mutex.lock();  // a free lock has no place in any order: objects die under all others
    m_lockTag = 0;
    m_mutex.unlock();
  } else {
    badObjectHook(0);
  }
}

bool TolvaneCritSec::enterCriticalSection() {
  if (m_lockTag != kAlive) {
    badObjectHook(0);
    return false;
  }
  m_mutex.lock();
  LendableLock::count(*this, 1);
  return true;
}

bool TolvaneCritSec::tryEnter() {
  if (m_lockTag != kAlive) {
    badObjectHook(0);
    return false;
  }
  if (!m_mutex.try_lock()) return false;
  LendableLock::count(*this, 1);
  return true;
}

void TolvaneCritSec::leaveCriticalSection() {
  if (m_lockTag != kAlive) return badObjectHook(0);
  LendableLock::count(*this, -1);
  m_mutex.unlock();
}

CritSecExitor::CritSecExitor(TolvaneCritSec* lock) : m_lock(lock) {
  if (m_lock && !m_lock->enterCriticalSection()) m_lock = nullptr;
}

CritSecExitor::~CritSecExitor() {
  if (m_tag != kAlive)
    badObjectHook(0);
  else if (m_lock)
    m_lock->leaveCriticalSection();
  m_lock = nullptr;
  m_tag = 0;
}

}  // namespace tolvane
