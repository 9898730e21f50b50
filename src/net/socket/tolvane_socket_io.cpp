#include <algorithm>

#include "io/output.h"
#include "net/socket/open_socket.h"
#include "net/socket/socket_wait.h"
#include "platform/system.h"

namespace tolvane {

// ---- receiving ----

bool TolvaneSocket::mayReceive(const Busy& receiving, SocketParams& sp, LogBase& log) {
  sp.clearResults();
  if (!isSocketInvalid() && receiving && !m_closing) return true;
  sp.m_fatalError = true;
  return refuse(isSocketInvalid() ? "This socket is not connected"
                : !receiving      ? "Another thread is already receiving on this socket."
                                  : "Another thread is closing this socket.",
                log);
}

bool TolvaneSocket::receiveOnce(void* out, uint32_t& count, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  constexpr uint32_t kCharged = 4096;  // to the limit, before it is known how much will come
  const uint32_t most = std::min(count, 1u << 20);
  count = 0;
  const Handle open = current();
  if (sp.abortCheck(log)) {  // a peer that always has a few bytes ready would never let a wait ask
    sp.m_aborted = true;
    return refuse("Socket recv aborted by application", log);
  }
  BandwidthThrottle& throttle = m_flow->throttleDown;
  if (throttle.throttle(kCharged, sp, log)) return refuse("Aborted by application while download throttling (2)", log);
  for (;;) {
    const int64_t n = open ? receiveFromSocket(open->handle, out, most) : 0;
    if (n > 0) {
      count = uint32_t(n);
      throttle.refund(n - kCharged);
      if (m_options.monitorRates) m_flow->receiveRate.updatePerformance(count, sp.m_monitor);
      if (sp.m_monitor) sp.m_monitor->consumeProgressNoAbort(n, log);
      return true;
    }
    if (n == 0) {
      sp.m_connectionClosed = true;
      if (!open || current() != open) {  // by another thread, so the peer may have had more to say
        sp.m_otherFailure = true;
        return refuse("The socket is already closed.  Cannot recv.", log);
      }
      if (log.m_verboseLogging) {
        log.LogDataUint32("maxToReceive", most);
        log.LogError("Connection closed by peer.");
      }
      if (!m_serverSide) passiveClose(log);  // a client may have ended only its side, and wait for the answer
      return false;
    }
    if (getLastError() != kSocketWouldBlock) {
      logLastSocketError(&sp, log);
      log.LogDataUint32("maxToReceive", most);
      sp.m_fatalError = true;
      m_connected = false;
      return refuse("Failed to receive data on the TCP socket", log);
    }
    if (maxWait.isNone()) {
      sp.m_timedOut = true;
      return false;
    }
    switch (waitForSocket(open->handle, SocketSide::Receive, maxWait, sp, log)) {
      case WaitResult::Ready:
        break;
      case WaitResult::TimedOut:
        return false;
      case WaitResult::Aborted:
        return refuse("Socket recv aborted by application", log);
      case WaitResult::Failed:
        return refuse("Socket recv failed.", log);
    }
  }
}

bool TolvaneSocket::receiveBytes(void* out, uint32_t& count, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const Busy receiving(m_receiving);
  if (!mayReceive(receiving, sp, log)) count = 0;
  return count == 0 ? !sp.hasAnyError() : receiveOnce(out, count, maxWait, sp, log);
}

bool TolvaneSocket::receiveBytesExact(void* out, uint32_t n, MaxWait maxWait, uint32_t& received, SocketParams& sp,
                                      LogBase& log) {
  received = 0;
  const Busy receiving(m_receiving);
  if (!mayReceive(receiving, sp, log)) return false;
  const Deadline end(maxWait);
  while (received < n) {
    uint32_t count = n - received;
    if (!receiveOnce(static_cast<uint8_t*>(out) + received, count, end.left(), sp, log)) return false;
    received += count;
  }
  return true;
}

void TolvaneSocket::receiveToOutput(_qxOutput& out, uint64_t maxBytes, uint32_t chunkSize, PerformanceMon* rateMonitor,
                                    bool& writeFailed, uint32_t& bytesPerSecond, uint64_t& total, MaxWait maxWait,
                                    SocketParams& sp, LogBase& log) {
  writeFailed = false;
  bytesPerSecond = 0;
  DataBuffer block;
  const uint32_t size = std::clamp(chunkSize, 65536u, 1u << 20);
  if (!block.ensureBuffer(size)) {
    sp.clearResults();
    sp.m_fatalError = true;
    log.LogMemoryAllocFailed(0, size);
    return;
  }
  const int64_t start = monotonicMs();
  uint64_t received = 0;
  if (rateMonitor) rateMonitor->beginPerformanceChunk();
  for (;;) {
    uint32_t count = maxBytes == 0 ? size : uint32_t(std::min<uint64_t>(size, maxBytes - received));
    if (!receiveBytes(block.getData(), count, maxWait, sp, log)) break;
    received += count;
    total += count;
    if (rateMonitor) rateMonitor->updatePerformance(count, sp.m_monitor);
    if (!out.writeBytes(block.getData(), count, sp, log)) {
      writeFailed = true;
      break;
    }
    if (const int64_t elapsed = monotonicMs() - start; elapsed > 0)
      bytesPerSecond = uint32_t(double(received) * 1000 / double(elapsed));
    if (sp.abortCheck(log)) {
      sp.m_aborted = true;
      log.LogError("socket read aborted by application callback");
      break;
    }
    if (maxBytes != 0 && received >= maxBytes) break;
  }
  if (rateMonitor) rateMonitor->endPerformanceChunk(sp.m_monitor);
}

// ---- sending ----

bool TolvaneSocket::sendSome(const OpenSocket& socket, const uint8_t* from, uint32_t n, uint32_t& sent,
                             SocketParams& sp, LogBase& log) {
  sent = 0;
  const int64_t some = sendToSocket(socket.handle, from, n);
  if (some < 0 && getLastError() != kSocketWouldBlock) {
    log.LogError("Error sending on socket (1)");
    logLastSocketError(&sp, log);
    log.LogDataUint32("send_size", n);
    sp.m_fatalError = true;
    // A peer that closes often says why, and that can still be received.
    char byte;
    if (receiveFromSocket(socket.handle, &byte, 1, true) > 0)
      m_connected = false;
    else
      closeSocketNow();
    return false;
  }
  sent = uint32_t(std::max<int64_t>(some, 0));
  if (sent == 0) return true;
  if (m_options.monitorRates) m_flow->sendRate.updatePerformance(sent, sp.m_monitor);
  if (!sp.m_monitor || !sp.m_monitor->consumeProgress(sent, log)) return true;
  sp.m_aborted = true;
  return refuse("Socket send aborted by application", log);
}

bool TolvaneSocket::sendBytes(const void* data, uint32_t n, uint32_t chunkSize, bool noWait, MaxWait idleTimeout,
                              uint32_t& sent, SocketParams& sp, LogBase& log) {
  sp.clearResults();
  sent = 0;
  const Handle open = current();
  const Busy sending(m_sending);
  if (!open || !sending || m_closing) {
    sp.m_fatalError = true;
    return refuse(!open      ? "No socket exists for sending."
                  : !sending ? "Another thread is already sending on this socket."
                             : "Another thread is closing this socket.",
                  log);
  }
  constexpr uint32_t kLargest = 16800;
  BandwidthThrottle& throttle = m_flow->throttleUp;
  const uint32_t step = !sp.m_monitor && throttle.getLimit() == 0 ? UINT32_MAX
                        : chunkSize == 0                          ? kLargest
                                                                  : std::clamp(chunkSize, 1024u, kLargest);
  while (sent < n) {
    const uint32_t piece = std::min(n - sent, step);
    if (sp.abortCheck(log)) {
      sp.m_aborted = true;
      return refuse("Socket SendBytes2 aborted by application. (1a)", log);
    }
    if (throttle.throttle(piece, sp, log)) return refuse("Aborted by application while upload throttling (1b)", log);
    uint32_t some;
    const bool ok = sendSome(*open, static_cast<const uint8_t*>(data) + sent, piece, some, sp, log);
    sent += some;
    throttle.refund(int64_t(some) - piece);
    if (!ok) return false;
    if (some != 0) continue;
    if (noWait) {
      sp.m_sendWouldBlock = true;
      return false;
    }
    if (!waitWriteableSocket(idleTimeout, sp, log)) {
      if (!sp.m_timedOut)
        return refuse(sp.m_aborted ? "Socket send aborted by application" : "Socket send failed.", log);
      return refuse("Socket send idle timeout", "idleTimeoutMs_wf", idleTimeout.inMs(), log);
    }
  }
  return true;
}

// ---- waiting ----

static bool waitFor(SocketHandle socket, SocketSide side, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  sp.clearResults();
  if (socket == kNoSocket) {
    sp.m_fatalError = true;
    return refuse("Invalid socket.", log);
  }
  const WaitResult result = waitForSocket(socket, side, maxWait, sp, log);
  if (result == WaitResult::Aborted) log.LogError("socket operation aborted by application");
  return result == WaitResult::Ready;
}

bool TolvaneSocket::waitReadableSocket(MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const Handle open = current();
  return waitFor(open ? open->handle : kNoSocket, SocketSide::Receive, maxWait, sp, log);
}

bool TolvaneSocket::waitWriteableSocket(MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const Handle open = current();
  return waitFor(open ? open->handle : kNoSocket, SocketSide::Send, maxWait, sp, log);
}

bool TolvaneSocket::isConnected(LogBase& log) {
  const Handle open = current();
  if (!open || !m_connected || m_closing) return false;
  if (m_sending || m_receiving) return true;
  char byte;
  const int64_t n = receiveFromSocket(open->handle, &byte, 1, true);
  if (n > 0 || (n < 0 && getLastError() == kSocketWouldBlock)) return true;
  if (n == 0) {
    if (!m_serverSide) passiveClose(log);
    return false;
  }
  const LogContextExitor context(log, "isConnected_recv_peek");
  logLastSocketError(nullptr, log);
  return false;
}

}  // namespace tolvane
