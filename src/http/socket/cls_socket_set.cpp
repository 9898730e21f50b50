// A socket as a set of others. Its members are found by their ObjectIds, since the system gives the number of a closed
// connection to the next one.
#include <algorithm>

#include "http/socket/socket_call.h"
#include "net/socket/socket_set.h"
#include "platform/system.h"

namespace tolvane {

// Gives the member that the selector indexes point to, or an empty Ref if the call is meant for
// this socket itself. An index out of range also gives an empty Ref. The Ref keeps the member
// alive after the lock is released.
Ref<ClsSocket> ClsSocket::findSelected() {
  const CritSecExitor lock(this);
  if (m_members.empty()) return {};
  const auto at = [](const auto& list, int32_t index) {
    return index >= 0 && size_t(index) < list.size() ? &list[size_t(index)] : nullptr;
  };
  if (m_selectorIndex >= 0) {
    const auto* member = at(m_members, m_selectorIndex);
    return member ? *member : Ref<ClsSocket>();
  }
  // These indexes count in the result of the last select, not in m_members. With m_readable
  // holding 12 and 15, read index 1 means the member whose ObjectId is 15.
  const int32_t* const id = !m_readable.empty() && m_selectorReadIndex >= 0    ? at(m_readable, m_selectorReadIndex)
                            : !m_writable.empty() && m_selectorWriteIndex >= 0 ? at(m_writable, m_selectorWriteIndex)
                                                                               : nullptr;
  if (!id) return {};
  // The member may have left the set since that select, and then nothing is found.
  const auto found = std::ranges::find_if(m_members, [=](const auto& member) { return member->m_objectId == *id; });
  return found == m_members.end() ? Ref<ClsSocket>() : *found;
}

// A member can be a set itself, so the search goes down until a socket selects no other.
Ref<ClsSocket> ClsSocket::selected() {
  Ref<ClsSocket> socket(this);
  while (Ref<ClsSocket> member = socket->findSelected()) socket = member;
  return socket;
}

// Prepares the selected member for a new connection by giving it the settings of the set. A socket
// that selects no member is returned unchanged.
Ref<ClsSocket> ClsSocket::selectedForConnecting() {
  Ref<ClsSocket> socket = selected();
  if (socket.get() == this) return socket;
  // The member's own settings, and over them those that the set has now: it may have given up earlier ones.
  Ref<_clsTls>& own = socket->m_ownSettings;
  // Saved only the first time, because the member's settings are overwritten below and would later
  // no longer be its own.
  if (!own) {
    own = Ref<_clsTls>::adopt(new _clsTls);
    const CritSecExitor lock(socket.get());
    own->replaceSettings(*socket);
  }
  // Built apart from the member, with the set's settings over the member's own, so the member
  // never shows a half-made mixture.
  const auto now = Ref<_clsTls>::adopt(new _clsTls);
  now->replaceSettings(*own);
  now->copyTlsSettingsFrom(*this);
  now->copyRoadFrom(*this);
  socket->replaceSettings(*now);  // at once, since a call may be connecting it
  socket->copyRoadFrom(*this);
  return socket;
}

// The write index is kept: it has no effect while this index is 0 or more, and can count again
// after -1.
void ClsSocket::put_SelectorIndex(int32_t index) {
  const CritSecExitor lock(this);
  m_selectorIndex = index;
  m_selectorReadIndex = -1;
}

void ClsSocket::put_SelectorReadIndex(int32_t index) {
  const CritSecExitor lock(this);
  m_selectorReadIndex = index;
  m_selectorIndex = m_selectorWriteIndex = -1;
}

void ClsSocket::put_SelectorWriteIndex(int32_t index) {
  const CritSecExitor lock(this);
  m_selectorWriteIndex = index;
  m_selectorIndex = -1;
  // A negative write index leaves the read index as it is.
  if (index >= 0) m_selectorReadIndex = -1;  // it would go first
}

void ClsSocket::put_AbortCurrent(bool abort) {
  _clsTls::put_AbortCurrent(abort);
  // The member passes it on to its own selected member, so it reaches the socket that is working.
  if (const Ref<ClsSocket> member = findSelected()) member->put_AbortCurrent(abort);
}

void ClsSocket::put_HeartbeatMs(int32_t ms) {
  const CritSecExitor lock(this);
  _clsTls::put_HeartbeatMs(ms);
  // Calls the base class directly, so it goes one level down and not to the members of members.
  for (const Ref<ClsSocket>& member : m_members) member->_clsTls::put_HeartbeatMs(ms);
}

int32_t ClsSocket::get_NumSocketsInSet() {
  const CritSecExitor lock(this);
  return int32_t(m_members.size());
}

// The set does not keep the given object. It makes a new member, which takes over the connection.
bool ClsSocket::TakeSocket(ClsSocket* socket) {
  MethodFrame frame(*this, "TakeSocket");
  if (!checkObjectArg(socket, frame.log)) return false;
  // Without a connection there is nothing to take: it succeeds and the set stays the same.
  if (!socket->getSocket2()) return frame.done(true);
  auto member = Ref<ClsSocket>::adopt(createNew());
  if (!member || !member->takeConnection(*socket, frame.log)) return false;
  // With 0 in the set, the member keeps the value it has.
  if (m_heartbeatMs != 0) member->m_heartbeatMs = m_heartbeatMs.load();
  m_members.push_back(std::move(member));
  return frame.done(true);
}

int32_t ClsSocket::SelectForReading(int32_t timeoutMs, ProgressEvent* events) {
  return select("SelectForReading", timeoutMs, true, events);
}

int32_t ClsSocket::SelectForWriting(int32_t timeoutMs, ProgressEvent* events) {
  return select("SelectForWriting", timeoutMs, false, events);
}

// Returns how many members are ready, 0 if none is in time, or -1 if no usable member is left. The
// ObjectIds of the ready ones go to m_readable or m_writable, where findSelected looks them up.
int32_t ClsSocket::select(const char* method, int32_t timeoutMs, bool forRead, ProgressEvent* events) {
  SocketCall call(Ref(this), method, events);
  std::vector<int32_t>& ready = forRead ? m_readable : m_writable;
  std::vector<std::pair<Ref<ClsSocket>, Ref<Socket2>>> connections;
  // Members without a usable connection leave the set for good, which moves the indexes of those
  // behind them. The Refs kept in connections hold the others alive during the wait.
  std::erase_if(m_members, [&](const auto& member) {
    const Ref<Socket2> connection = member->getSocket2();
    const bool usable = connection && !connection->isSocketInvalid() && member->read(member->m_whyGone) != kClosed;
    if (usable) connections.emplace_back(member, connection);
    return !usable;
  });
  if (connections.empty()) {
    ready.clear();
    call.log.LogError("No valid sockets in set for select.");
    call.done(false);
    return -1;
  }
  // A member that has meanwhile got another connection counts as closed too, as the one waited for
  // is no longer its own.
  const auto isClosed = [](const auto& one) {
    return one.second->isSocketInvalid() || one.first->getSocket2().get() != one.second.get();
  };
  // One deadline serves all rounds, so going round again does not lengthen the wait.
  const Deadline end(MaxWait::ms(timeoutMs));
  int numReady = 0;
  std::vector<int32_t> found;
  for (bool again = true; again;) {
    std::erase_if(connections, isClosed);
    // What was received already does not show in the system's socket, and SSH channels share one.
    for (const auto& [member, connection] : connections)
      if (forRead &&
          (connection->getReadAheadBuffer()->getViewSize() != 0 || connection->pollDataAvailable(call.sp, call.log)))
        found.push_back(member->m_objectId);
    numReady = int(found.size());
    // Bytes that wait here already must end the search, since the system might wait in vain for
    // them.
    if (numReady != 0) break;
    TolvaneFdSet set;
    for (const auto& [member, connection] : connections) connection->addToSocketSet(set, member->m_objectId);
    if (set.fdSetSelect(end.left(), forRead, call.sp, call.log, numReady)) {
      // The system tells that something is readable, but not for which channel. The next round
      // polls each member and fills found.
      again = forRead && numReady > 0;
      for (int i = 0; i < numReady && !forRead; ++i) found.push_back(set.getIdAt(i));
    } else {  // another thread has closed a member
      // If no member was closed, the failure is a real one and the loop ends.
      again = std::ranges::any_of(connections, isClosed);
    }
  }
  // Replaces the earlier result even after a timeout or failure, so old read or write indexes then
  // find no member.
  ready = std::move(found);
  call.log.LogDataLong("numReady", numReady);
  call.done(numReady >= 0);
  return numReady;
}

}  // namespace tolvane
