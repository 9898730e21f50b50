#include "net/socket/tolvane_socket.h"

#include <algorithm>

#include "net/socket/open_socket.h"
#include "net/socket/socket_set.h"
#include "net/socket/socket_wait.h"
#include "platform/ip_address.h"
#include "platform/system.h"

namespace tolvane {

TolvaneSocket::TolvaneSocket() : m_flow(std::make_unique<Flow>()) {}

TolvaneSocket::~TolvaneSocket() {
  LogNull noLog;
  terminateConnection(false, MaxWait::ms(10), nullptr, noLog);
}

// ---- the handle ----

TolvaneSocket::Handle TolvaneSocket::current() const {
  const std::lock_guard guard(m_lock);
  return m_open;
}

SocketHandle TolvaneSocket::getSocketHandle() const {
  const Handle open = current();
  return open ? open->handle : kNoSocket;
}

void TolvaneSocket::adopt(Handle handle, bool listening) {
  m_connected = handle && !listening;
  m_listening = handle && listening;
  m_finSent = false;
  const std::lock_guard guard(m_lock);
  m_open.swap(handle);
}

// Others may be using the handle: they wake up, and the last of them closes it.
void TolvaneSocket::letGo() {
  const Handle open = current();
  adopt(nullptr, false);
  if (open && open.use_count() > 1) shutdownSocket(open->handle, SocketSide::Both);
}

void TolvaneSocket::takeSocketFrom(TolvaneSocket& other) {
  LogNull noLog;
  terminateConnection(false, MaxWait::ms(10), nullptr, noLog);
  const bool listening = other.m_listening;
  const Handle open = other.current();
  other.adopt(nullptr, false);
  m_serverSide = other.m_serverSide.load();
  copyOptionsFrom(other);
  adopt(open, listening);
}

// ---- closing ----

void TolvaneSocket::closeSocketNow() {
  if (const Busy closing(m_closing); closing) letGo();
}

bool TolvaneSocket::passiveClose(LogBase& log) {
  const Busy closing(m_closing);
  const Handle open = current();
  if (!closing || !open) return true;
  const LogContextExitor context(log, "passiveClose");
  const bool clean = shutdownSocket(open->handle, SocketSide::Both) || getLastError() == kSocketNotConnected;
  if (!clean && log.m_verboseLogging) {
    log.LogError("error on socket shutdown.");
    logLastSocketError(nullptr, log);
  }
  letGo();
  if (log.m_verboseLogging)
    log.LogInfo(clean ? "Passive socket closing complete." : "Passive socket closing finished.");
  return clean;
}

bool TolvaneSocket::sendFinOnly(LogBase& log) {
  const LogContextExitor context(log, "sendFinOnly");
  const Handle open = current();
  if (!open) return true;
  if (m_finSent.exchange(true)) {
    log.LogError("Already sent FIN.");
    return true;
  }
  if (shutdownSocket(open->handle, SocketSide::Send)) return true;
  const Busy closing(m_closing);
  if (!closing) return false;
  log.LogError("error on socket shutdown(SD_SEND).");
  logLastSocketError(nullptr, log);
  letGo();
  return false;
}

bool TolvaneSocket::awaitPeerClose(SocketHandle socket, MaxWait maxWait, ProgressMonitor* monitor, LogBase& log) {
  const Deadline end(maxWait.atMost(MaxWait::ms(30000)));
  SocketParams sp(monitor);
  for (char dropped[16384];;) {
    const int64_t n = receiveFromSocket(socket, dropped, sizeof dropped);
    if (n == 0) return true;
    if (end.isOver() || (n < 0 && getLastError() != kSocketWouldBlock)) return false;
    if (n < 0 && waitForSocket(socket, SocketSide::Receive, end.left(), sp, log) != WaitResult::Ready) return false;
  }
}

bool TolvaneSocket::terminateConnection(bool force, MaxWait maxWait, ProgressMonitor* monitor, LogBase& log) {
  const Handle open = current();
  if (force && open) shutdownSocket(open->handle, SocketSide::Both);  // ends a close in another thread, too
  const Busy closing(m_closing);
  if (!closing || !open) return true;
  const LogContextExitor context(log, "terminateConnection");
  const bool listening = m_listening;
  bool clean = true;
  if (!force && m_connected && !m_finSent.exchange(true)) {
    if (!shutdownSocket(open->handle, SocketSide::Send)) {
      log.LogError("error on socket shutdown.");
      logLastSocketError(nullptr, log);
      letGo();
      return false;
    }
    clean = awaitPeerClose(open->handle, maxWait, monitor, log);
    if (clean && log.m_verboseLogging) log.LogInfo("TCP connection cleanly closed by peer.");
  }
  letGo();
  if (log.m_verboseLogging)
    log.LogInfo(listening ? "Closed listen socket."
                : clean   ? "Cleanly terminated TCP connection."
                          : "Terminated TCP connection.");
  return clean;
}

// ---- options ----

template <class T>
static void copy(std::atomic<T>& to, const std::atomic<T>& from) {
  to = from.load();
}

void TolvaneSocket::copyOptionsFrom(const TolvaneSocket& other) {
  const Options& from = other.m_options;
  copy(m_options.keepAlive, from.keepAlive);
  copy(m_options.reuseAddress, from.reuseAddress);
  copy(m_options.monitorRates, from.monitorRates);
  copy(m_options.sendBuffer, from.sendBuffer);
  copy(m_options.receiveBuffer, from.receiveBuffer);
  m_flow->throttleUp.setLimit(other.m_flow->throttleUp.getLimit());
  m_flow->throttleDown.setLimit(other.m_flow->throttleDown.getLimit());
}

void TolvaneSocket::setKeepAlive(bool on) {
  m_options.keepAlive = on;
  if (const Handle open = current()) setSocketOption(open->handle, SocketOption::KeepAlive, on);
}

static void applyBufferSize(SocketHandle socket, SocketOption option, uint32_t n, LogBase& log) {
  if (n == 0) return;
  const bool receive = option == SocketOption::ReceiveBuffer;
  if (log.m_verboseLogging) {
    log.LogInfo(receive ? "Setting SO_RCVBUF size" : "Setting SO_SNDBUF size");
    log.LogDataUint32(receive ? "recvBufSize" : "sendBufSize", n);
  }
  setSocketOption(socket, option, int(n));
}

void TolvaneSocket::setBufferSize(SocketOption option, std::atomic<uint32_t>& kept, uint32_t n, LogBase& log) {
  if (n != 0 && n < 4096) return;
  const uint32_t size = std::min(n, 8388608u) / 4096 * 4096;
  if (kept.exchange(size) == size) return;
  if (const Handle open = current()) applyBufferSize(open->handle, option, size, log);
}

void TolvaneSocket::setRecvBufferSize(uint32_t n, LogBase& log) {
  setBufferSize(SocketOption::ReceiveBuffer, m_options.receiveBuffer, n, log);
}

void TolvaneSocket::setSendBufferSize(uint32_t n, LogBase& log) {
  setBufferSize(SocketOption::SendBuffer, m_options.sendBuffer, n, log);
}

void TolvaneSocket::applyOptions(SocketHandle socket, LogBase& log) const {
  applyBufferSize(socket, SocketOption::SendBuffer, m_options.sendBuffer, log);
  applyBufferSize(socket, SocketOption::ReceiveBuffer, m_options.receiveBuffer, log);
  setSocketOption(socket, SocketOption::NoDelay, 1);  // or a small message waits until the last one is confirmed
  if (m_options.keepAlive) setSocketOption(socket, SocketOption::KeepAlive, 1);
}

void TolvaneSocket::logSocketOptions(LogBase& log) const {
  const Handle open = current();
  if (!open) return;
  const LogContextExitor context(log, "socketOptions");
  constexpr std::pair<const char*, SocketOption> kShown[] = {{"SO_SNDBUF", SocketOption::SendBuffer},
                                                             {"SO_RCVBUF", SocketOption::ReceiveBuffer},
                                                             {"TCP_NODELAY", SocketOption::NoDelay},
                                                             {"SO_KEEPALIVE", SocketOption::KeepAlive}};
  for (const auto& [name, option] : kShown)
    if (int value; getSocketOption(open->handle, option, value)) log.LogDataLong(name, value);
}

void TolvaneSocket::setBandwidthThrottleDown(uint32_t bytesPerSecond) { m_flow->throttleDown.setLimit(bytesPerSecond); }
void TolvaneSocket::setBandwidthThrottleUp(uint32_t bytesPerSecond) { m_flow->throttleUp.setLimit(bytesPerSecond); }

BandwidthThrottle& TolvaneSocket::getThrottle(bool receive) {
  return receive ? m_flow->throttleDown : m_flow->throttleUp;
}

void TolvaneSocket::beginTransferRateChunk(bool receive) {
  (receive ? m_flow->receiveRate : m_flow->sendRate).beginPerformanceChunk();
}

void TolvaneSocket::endTransferRateChunk(bool receive, ProgressMonitor* monitor) {
  (receive ? m_flow->receiveRate : m_flow->sendRate).endPerformanceChunk(monitor);
}

// ---- names ----

static void takeName(const SocketAddress& from, StringBuffer& address, uint32_t& port) {
  address.setString(ipAddressText(from.ip));
  port = from.port;
}

bool TolvaneSocket::getPeerName(StringBuffer& address, uint32_t& port) const {
  const Handle open = current();
  SocketAddress name;
  if (!open || !tolvane::getPeerName(open->handle, name)) return false;
  takeName(name, address, port);
  return true;
}

bool TolvaneSocket::getSockName(StringBuffer& address, uint32_t& port, LogBase& log) const {
  const Handle open = current();
  const LogContextExitor context(log, open && open->isIpv6 ? "qx_getsockname_ipv6" : "qx_getsockname_ipv4");
  if (!open) return refuse("Cannot get socket name: INVALID_SOCKET.", log);
  SocketAddress name;
  if (!getSocketName(open->handle, name)) {
    log.LogError(open->isIpv6 ? "Failed to getsockname ipv6" : "Failed to getsockname");
    logLastSocketError(nullptr, log);
    return false;
  }
  takeName(name, address, port);
  return true;
}

bool TolvaneSocket::addToSocketSet(TolvaneFdSet& set, int id) const { return set.addSocket(getSocketHandle(), id); }

}  // namespace tolvane
