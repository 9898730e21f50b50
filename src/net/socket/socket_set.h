// A set of connections to wait for, each with a number that its caller chose. Fill it, select once, read what is ready,
// and drop it or clear it. One thread at a time may use a set.
#pragma once
#include <cstdint>
#include <vector>

#include "platform/socket_api.h"

namespace tolvane {

class LogBase;
class ProgressMonitor;

class TolvaneFdSet {
 public:
  bool addSocket(SocketHandle socket, int id);  // false for no socket; one that is there already changes nothing
  void clear();

  // Waits until some can be read from, or written to. False when the set is empty or the system refuses. numReady is 0
  // after the time-out or an abort; otherwise only the ready ones are left in the set.
  bool fdSetSelect(uint32_t timeoutMs, bool forRead, LogBase& log, int& numReady);
  // The same with abort checks.
  bool fdSetSelectHB(uint32_t heartbeatMs, uint32_t timeoutMs, bool forRead, LogBase& log, int& numReady,
                     ProgressMonitor* monitor);

  int getIdAt(int index) const;               // -1 beyond the ready ones
  SocketHandle getSocketAt(int index) const;  // the same

 private:
  struct Member {
    SocketHandle socket;
    int id;
  };
  std::vector<Member> m_members;
  std::vector<Member> m_ready;
};

}  // namespace tolvane
