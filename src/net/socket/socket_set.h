// A set of connections to wait for, each with a number that its caller chose. Fill it, select once, read what is ready,
// and clear it. One thread at a time may use a set.
#pragma once
#include <cstdint>
#include <vector>

#include "core/call/max_wait.h"
#include "platform/socket_api.h"

namespace tolvane {

class LogBase;
class SocketParams;

class TolvaneFdSet {
 public:
  bool addSocket(SocketHandle socket, int id);  // false for no socket. Several members may share one
  void clear() { m_members.clear(); }

  // Waits until some can be read from, or written to; only these are left in the set. There are none after the time-out
  // and after an abort, as sp tells. False when the set is empty or the system refuses.
  bool fdSetSelect(MaxWait maxWait, bool forRead, SocketParams& sp, LogBase& log, int& numReady);

  int getIdAt(int index) const;  // -1 beyond the last one, here and below

 private:
  struct Member {
    SocketHandle socket;
    int id;
  };
  std::vector<Member> m_members;
};

}  // namespace tolvane
