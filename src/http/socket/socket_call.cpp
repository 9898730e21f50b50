#include "http/socket/socket_call.h"

namespace tolvane {

SocketCall::SocketCall(const Ref<ClsSocket>& of, const char* method, ProgressEvent* events, Reason reason)
    : HeldSocket{of}, WaitingFrame(*of, method, events), socket(*of), connection(of->m_connection), m_reason(reason) {
  ++socket.m_numCalls;
  if (m_reason) socket.*m_reason = ClsSocket::kNoFailure;
}

SocketCall::~SocketCall() {
  --socket.m_numCalls;
  if (m_reads) socket.m_reading = false;
  if (m_writes) socket.m_writing = false;
}

bool SocketCall::fail(ClsSocket::FailReason reason, const char* why) {
  m_failure = reason;
  return refuse(why, log);
}

bool SocketCall::takeReading() {
  if (socket.m_reading) {
    socket.m_receiveFailReason = ClsSocket::kInUse;
    return fail(ClsSocket::kInUse, "Another thread is already reading this socket.");
  }
  return m_reads = socket.m_reading = true;
}

bool SocketCall::takeWriting() {
  if (socket.m_writing) {
    socket.m_sendFailReason = ClsSocket::kInUse;
    return fail(ClsSocket::kInUse, "Another thread is already writing this socket.");
  }
  return m_writes = socket.m_writing = true;
}

bool SocketCall::hasConnection() { return connection || fail(socket.m_whyGone, "No connection is established"); }

// An earlier call, or a look at the connection, has noticed its end already.
bool SocketCall::wasClosedBefore() const {
  return sp.m_fatalError && !sp.m_connectionClosed && sp.m_errorKind == SocketParams::kNoError && connection &&
         connection->isSocketInvalid();
}

int32_t SocketCall::reasonOfOutcome() const {
  if (sp.m_timedOut) return ClsSocket::kTimedOut;
  if (sp.m_aborted) return ClsSocket::kAborted;
  if (sp.m_errorKind == SocketParams::kConnectionReset) return ClsSocket::kReset;
  // A send hears of a peer that has closed as if the connection had ended here.
  if (sp.m_errorKind == SocketParams::kConnectionAborted)
    return m_writes ? ClsSocket::kClosed : ClsSocket::kAbortedHere;
  if (wasClosedBefore()) return ClsSocket::kClosed;
  if (sp.m_fatalError) return ClsSocket::kFatalError;
  return sp.m_connectionClosed ? ClsSocket::kClosed : ClsSocket::kOtherFailure;
}

bool SocketCall::done(bool ok) {
  // Another call may have told its own reason meanwhile.
  if (m_reason) socket.*m_reason = ok ? ClsSocket::kNoFailure : m_failure != 0 ? m_failure : reasonOfOutcome();
  if (ok)
    progress.consumeRemaining(log);
  else
    dropIfDisconnected();
  return WaitingFrame::done(ok);
}

// What the peer has said can still be received. An SSH connection serves the next channel.
void SocketCall::dropIfDisconnected() {
  if (!connection || connection.get() != socket.m_connection.get() || !isOnlyCall() || connection->isListening())
    return;
  LogNull noLog;
  const bool isGone = sp.m_connectionClosed || wasClosedBefore(), isOpen = connection->isAtRest(noLog);
  if (connection->getReadAheadBuffer()->getViewSize() != 0 || (isOpen && !isGone)) return;
  if (isGone) socket.m_whyGone = ClsSocket::kClosed;
  // A client that has ended its side can still be answered.
  const auto carrier = connection->getUnderlyingSocket();
  if (!connection->isTls() && carrier->isServerSide() && !carrier->isSocketInvalid()) return;
  socket.m_connection = {};
}

void SocketCall::keepInSessionLog(const char* tag, std::string_view bytes) {
  if (socket.m_keepSessionLog) socket.m_sessionLog.addChunk(tag, bytes.data(), uint32_t(bytes.size()));
}

}  // namespace tolvane
