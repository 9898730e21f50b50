// Waiting, receiving and sending: see transport_state.h.
#include <algorithm>

#include "core/log/refuse.h"
#include "core/object/lent_locks.h"
#include "net/socket/socket_wait.h"
#include "net/socket/tolvane_socket.h"
#include "platform/system.h"
#include "ssh/transport/transport_state.h"

namespace tolvane {

constexpr uint32_t kReceived = 65536;  // at once; the C library would ask the system for each block of much more
constexpr uint32_t kSmall = 4096;
constexpr MaxWait kSlice = MaxWait::ms(66);  // of a wait for another thread
constexpr uint32_t kMaxLateLooks = 64;  // when time is up; a server that never stops sending would hold us for ever

// --- Messages -------------------------------------------------------------------------------------------------------

void SshTransport::State::take(LogBase& log) {
  for (std::string_view message; engine->nextMessage(message, log);) handle(message, log);
}

void SshTransport::State::handle(std::string_view message, LogBase& log) {
  ++numMessages;
  const uint8_t type = uint8_t(message[0]);
  if (type < kSshGlobalRequest && login->isRunning())
    login->handle(message, log);
  else if (type == kSshUnimplemented)
    ++numRejected;
  else if (type < kSshGlobalRequest || !login->isLoggedIn())
    engine->rejectMessage();
  else if (!channels->handle(message, log))
    engine->disconnect(kSshProtocolError, "Protocol error.");
}

uint64_t SshTransport::State::countMessages(uint32_t channel) const {
  const SshChannel* one = channel == kNoSshChannel ? nullptr : find(channel);
  return one ? one->numMessages : numMessages;
}

// --- Receiving ------------------------------------------------------------------------------------------------------

SshTransport::State::Step SshTransport::State::receive(Guard& guard, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  hasReader = true;
  DataBuffer& bytes = engine->input();  // only the reader touches it
  const uint32_t before = bytes.getSize();
  guard.unlock();
  // First a look: a connection within another one has a single lock for reading and sending, and must not wait in it.
  bool received = endpoint.readSome(kReceived, bytes, MaxWait::none(), sp, log);
  if (!received && sp.isTimeoutOnly() && !maxWait.isNone())
    received = endpoint.waitReadable(maxWait, sp, log) && endpoint.readSome(kReceived, bytes, MaxWait::none(), sp, log);
  // Servers may hold a small packet back until the one before is confirmed, and the system would take 40 ms for that.
  const auto socket = received && bytes.getSize() - before <= kSmall ? endpoint.getSocket() : nullptr;
  if (socket) setSocketOption(socket->getSocketHandle(), SocketOption::AckNow, 1);
  guard.lock();
  hasReader = false;
  changed.notify_all();
  take(log);
  if (received) return Step::Done;
  if (sp.isTimeoutOnly()) return Step::Nothing;
  if (!sp.m_aborted) isLost = true;
  return Step::Failed;
}

// Another thread is reading or writing, and will tell.
SshTransport::State::Step SshTransport::State::sleep(Guard& guard, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  guard.unlock();
  {
    const LocksLent lent;
    guard.lock();
    if (hasReader || hasWriter) changed.wait_for(guard, std::chrono::milliseconds(maxWait.atMost(kSlice).inMs()));
    guard.unlock();
  }
  const bool aborted = (sp.m_wakeUp && sp.m_wakeUp->isRung()) || sp.abortCheck(log);
  guard.lock();
  if (!aborted) return Step::Done;
  sp.m_aborted = true;
  return Step::Failed;
}

bool SshTransport::State::waitUntil(Guard& guard, const std::function<bool()>& isDone, const Limits& limits,
                                    SocketParams& sp, LogBase& log) {
  sp.clearResults();
  const Deadline end(limits.total);
  Deadline silenceEnd(limits.silence);
  uint64_t news = countMessages(limits.channel);
  uint32_t numLate = 0;
  for (bool hasLooked = false;;) {
    const bool done = isDone();
    if (!isLost && !hasWriter && outputSize() != 0) {
      const bool flushed = flush(guard, limits.silence.atLeast(MaxWait::ms(1)), sp, log);
      if (!done && !flushed) return false;
      if (!done) continue;
      sp.clearResults();
    }
    if (done) return true;
    if (!isUp()) {
      hangUp(guard, log);
      sp.clearResults();
      sp.m_connectionClosed = true;
      return refuse("The SSH connection was lost.", log);
    }
    if (news != countMessages(limits.channel)) {
      news = countMessages(limits.channel);
      silenceEnd = Deadline(limits.silence);
    }
    MaxWait left = silenceEnd.left().atMost(end.left());
    numLate = left.isNone() ? numLate + 1 : 0;
    if (left.isNone() && (hasLooked || numLate > kMaxLateLooks)) {
      sp.clearResults();
      sp.m_timedOut = true;
      return end.isOver() ? refuse("readTimeoutMs exceeded.", log) : false;
    }
    if (keepAliveMs) {
      const int64_t now = monotonicMs(), due = lastSent + keepAliveMs - now;
      if (due <= 0) {
        engine->sendIgnore();
        lastSent = now;
        continue;
      }
      left = left.atMost(MaxWait::ms(due));
    }
    if (sp.abortCheck(log)) sp.m_aborted = true;
    const Step step = sp.m_aborted ? Step::Failed
                      : hasReader  ? sleep(guard, left, sp, log)
                                   : receive(guard, left, sp, log);
    if (step == Step::Failed && sp.m_aborted) return refuse("Aborted by application.", log);
    hasLooked = step != Step::Done || hasReader;
  }
}

bool SshTransport::State::awaitAnswer(Guard& guard, const std::function<bool()>& isDone, const Limits& limits,
                                      SocketParams& sp, LogBase& log) {
  return waitUntil(guard, isDone, limits, sp, log) ||
         (sp.isTimeoutOnly() && refuse("The SSH server did not answer in time.", log));
}

void SshTransport::State::look(Guard& guard, LogBase& log) {
  SocketParams sp;
  waitUntil(
      guard, [] { return false; }, {MaxWait::none()}, sp, log);
}

// --- Sending --------------------------------------------------------------------------------------------------------

bool SshTransport::State::flush(Guard& guard, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  if (hasWriter) return true;  // who takes it along
  hasWriter = true;
  bool ok = true;
  while (ok && !isLost) {
    if (sendingAt == sending.getSize()) {
      sendingAt = 0;
      sending.swapData(engine->output());
      if (sending.isEmpty()) break;
    }
    ok = sendSome(guard, maxWait, sp, log);
  }
  lastSent = monotonicMs();
  hasWriter = false;
  changed.notify_all();
  if (isLost) sp.m_connectionClosed = true;
  return ok && !isLost;
}

bool SshTransport::State::waitForWriter(Guard& guard, uint32_t size, MaxWait silence, SocketParams& sp, LogBase& log) {
  Deadline end(silence);
  for (uint32_t before = UINT32_MAX; !isLost && hasWriter && outputSize() >= size;) {
    if (outputSize() < before) end = Deadline(silence);
    before = outputSize();
    if (end.isOver()) {
      sp.m_timedOut = true;
      return false;
    }
    if (sleep(guard, kSlice, sp, log) == Step::Failed) return refuse("Aborted by application.", log);
  }
  return true;
}

// What could not be sent stays, so that the stream of packets goes on after a time-out or an abort.
bool SshTransport::State::sendSome(Guard& guard, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const uint8_t* const from = sending.getData() + sendingAt;
  const uint32_t n = sending.getSize() - sendingAt;
  uint32_t sent = 0;
  guard.unlock();
  const bool isNested = endpoint.hasInnerConnection();
  const auto socket = endpoint.getSocket();
  const bool ok = isNested ? endpoint.sendBytes(from, n, maxWait, sent, sp, log)
                           : socket && socket->sendBytes(from, n, n, true, maxWait, sent, sp, log);
  guard.lock();
  sendingAt += sent;
  if (ok) return true;
  if (isNested || !sp.m_sendWouldBlock) {
    if (!sp.m_aborted && !sp.m_timedOut) isLost = true;
    return false;
  }

  const bool reads = !hasReader;
  if (reads) hasReader = true;
  DataBuffer* const bytes = reads ? &engine->input() : nullptr;
  guard.unlock();
  SocketWait wait{socket->getSocketHandle(), reads, true};
  sp.clearResults();
  const bool isReady = waitForSockets(&wait, 1, maxWait, sp, log) == WaitResult::Ready;
  bool isEnded = false;
  if (isReady && wait.canRead) {
    SocketParams look;
    isEnded = !endpoint.readSome(kReceived, *bytes, MaxWait::none(), look, log) && !look.isTimeoutOnly();
  }
  guard.lock();
  if (reads) hasReader = false;
  changed.notify_all();
  if (reads) take(log);
  if (isEnded) isLost = true;
  return isReady && !isEnded;
}

}  // namespace tolvane
