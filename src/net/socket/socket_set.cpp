#include "net/socket/socket_set.h"

#include "core/log/refuse.h"
#include "net/socket/socket_wait.h"

namespace tolvane {

bool TolvaneFdSet::addSocket(SocketHandle socket, int id) {
  if (socket == kNoSocket) return false;
  m_members.push_back({socket, id});
  return true;
}

bool TolvaneFdSet::fdSetSelect(MaxWait maxWait, bool forRead, SocketParams& sp, LogBase& log, int& numReady) {
  numReady = -1;
  if (m_members.empty()) return refuse("No sockets exists for fdSetSelect.", log);
  std::vector<SocketWait> waits;
  for (const Member& member : m_members) waits.push_back({member.socket, forRead, !forRead});
  const WaitResult result = waitForSockets(waits.data(), waits.size(), maxWait, sp, log);
  std::vector<Member> ready;
  for (size_t i = 0; i < waits.size(); ++i)
    if (waits[i].canRead || waits[i].canWrite) ready.push_back(m_members[i]);
  m_members.swap(ready);
  if (result == WaitResult::Failed) return refuse("select system call failed.", log);
  if (result == WaitResult::Aborted) log.LogInfo("socket set select aborted by application callback");
  numReady = int(m_members.size());
  return true;
}

int TolvaneFdSet::getIdAt(int index) const {
  return size_t(index) < m_members.size() ? m_members[size_t(index)].id : -1;
}

}  // namespace tolvane
