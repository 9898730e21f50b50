// A lock that can be waited for with a limit, so that closing a connection never waits for a peer. The thread that has
// it may take it again.
#pragma once
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

#include "core/call/max_wait.h"

namespace tolvane {

class LogBase;
class SocketParams;

class TlsTurn {
 public:
  bool take(MaxWait maxWait);  // false: another thread still has it
  void giveBack();
  bool isTakenByOthers();
  uint32_t myDepth();  // how often this thread has it

 private:
  std::mutex m_mutex;
  std::condition_variable m_free;
  std::thread::id m_owner;
  uint32_t m_depth = 0;
};

// Has a turn for the length of a scope, unless the wait for it was too long or aborted.
class TurnScope {
 public:
  TurnScope(TlsTurn& turn, MaxWait maxWait) : m_turn(turn), m_taken(turn.take(maxWait)) {}
  // With the time-outs of sockets. What ended the wait is set in sp. Whoever has the turn may count his progress: then
  // the time runs only while he gets no further.
  TurnScope(TlsTurn& turn, MaxWait maxWait, SocketParams& sp, LogBase& log,
            const std::atomic<uint32_t>* progress = nullptr);
  TurnScope(const TurnScope&) = delete;
  TurnScope& operator=(const TurnScope&) = delete;
  ~TurnScope() {
    if (m_taken) m_turn.giveBack();
  }
  explicit operator bool() const { return m_taken; }

 private:
  TlsTurn& m_turn;
  bool m_taken;
};

}  // namespace tolvane
