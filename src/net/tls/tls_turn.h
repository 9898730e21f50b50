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
  bool isTakenByOthers();
  uint32_t myDepth();  // how often this thread has it

 private:
  std::mutex m_mutex;
  std::condition_variable m_free;
  std::thread::id m_owner;
  uint32_t m_depth = 0;
};

}  // namespace tolvane
