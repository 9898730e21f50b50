// How a thread waits without keeping others from the objects that it has locked: it opens this scope around the wait.
//
//   {
//     const LocksLent lent;  // other threads may use the object of this call now, and change it
//     numReady = waitForSockets(sockets, count, ms);
//   }
//
// What is lent are the locks that were named before they were taken. A WaitingFrame (core/call/waiting_frame.h) does so
// for the object whose method runs. An engine that locks a further public object for the length of a call that waits
// names that lock itself, with a LendableLock before its CritSecExitor.
//
// Progress functions need this too. The order of locks is: a chain's run, a task's run, the object whose method runs, its
// arguments. A progress function breaks it, since it runs with the lock of its object held: if it waited for a task that
// needs this object, both would wait for good. So the thread lends its locks for as long as it waits, and the task runs
// just as if the function had made the call itself.
//
// Everything here lives on the stack of one thread.
#pragma once
#include "core/object/locks.h"

namespace tolvane {

// Names, for the length of a scope, a lock that this thread is about to take and can lend while it holds it.
class LendableLock {
 public:
  explicit LendableLock(TolvaneCritSec& lock);
  LendableLock(const LendableLock&) = delete;
  LendableLock& operator=(const LendableLock&) = delete;
  ~LendableLock();

  // Every lock tells when this thread enters (1) or leaves it (-1).
  static void count(const TolvaneCritSec& lock, int change) {
    LendableLock* named = s_innermost;
    while (named && &named->m_lock != &lock) named = named->m_outer;
    if (named) named->m_depth += change;
  }

 private:
  friend class LocksLent;
  static inline thread_local constinit LendableLock* s_innermost = nullptr;
  TolvaneCritSec& m_lock;
  LendableLock* m_outer;
  int m_depth = 0;
};

// Gives up all lendable locks of this thread, and takes them back at the end of the scope.
class LocksLent {
 public:
  LocksLent();
  LocksLent(const LocksLent&) = delete;
  LocksLent& operator=(const LocksLent&) = delete;
  ~LocksLent();

 private:
  static void takeBack(const LendableLock* named);

  LendableLock* m_innermost;
};

}  // namespace tolvane
