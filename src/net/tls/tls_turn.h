// A lock that can be waited for with a limit, so that closing a connection never waits for a peer. The thread that has
// it may take it again.
#pragma once
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

namespace tolvane {

class TlsTurn {
 public:
  bool take(uint32_t maxWaitMs);  // false: another thread still has it
  void giveBack();
  bool isMine();

 private:
  std::mutex m_mutex;
  std::condition_variable m_free;
  std::thread::id m_owner;
  uint32_t m_depth = 0;
};

// Has the turn for the length of a scope, if it got it.
class TlsTurnHolder {
 public:
  TlsTurnHolder(TlsTurn& turn, uint32_t maxWaitMs) : m_turn(turn), m_taken(turn.take(maxWaitMs)) {}
  TlsTurnHolder(const TlsTurnHolder&) = delete;
  TlsTurnHolder& operator=(const TlsTurnHolder&) = delete;
  ~TlsTurnHolder() { release(); }

  explicit operator bool() const { return m_taken; }
  void release() {
    if (m_taken) m_turn.giveBack();
    m_taken = false;
  }

 private:
  TlsTurn& m_turn;
  bool m_taken;
};

}  // namespace tolvane
