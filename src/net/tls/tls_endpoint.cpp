#include "net/tls/tls_endpoint.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "net/connection/socket2.h"

namespace tolvane {

TlsEndpoint::TlsEndpoint() = default;
TlsEndpoint::~TlsEndpoint() { reset(); }

// ---- who carries the bytes ----

Ref<Socket2> TlsEndpoint::getInnerConnection() const {
  const std::lock_guard guard(m_lock);
  return m_inner;
}

bool TlsEndpoint::hasInnerConnection() const { return bool(getInnerConnection()); }

std::shared_ptr<TolvaneSocket> TlsEndpoint::getOrCreateSocket() {
  if (const Ref<Socket2> inner = getInnerConnection()) return inner->getUnderlyingSocket();
  const std::lock_guard guard(m_lock);
  if (!m_socket) m_socket = std::make_shared<TolvaneSocket>();
  return m_socket;
}

std::shared_ptr<TolvaneSocket> TlsEndpoint::getSocket() const {
  if (const Ref<Socket2> inner = getInnerConnection()) return inner->getUnderlyingSocket();
  const std::lock_guard guard(m_lock);
  return m_socket;
}

void TlsEndpoint::setInnerConnection(const Ref<Socket2>& inner) {
  reset();
  const std::lock_guard guard(m_lock);
  m_inner = inner;
}

void TlsEndpoint::attachSshTransport(const Ref<SshRoad>& transport) {
  const Ref<Socket2> inner = Socket2::createNew();
  inner->setSshTransport(transport, kNoSshChannel);
  setInnerConnection(inner);
}

Ref<Socket2> TlsEndpoint::detachInnerConnection() {
  const std::lock_guard guard(m_lock);
  if (m_inner) m_inner->pushBackReadAhead(m_pending.getData(), m_pending.getSize());
  m_pending.secureClear();
  return std::exchange(m_inner, {});
}

bool TlsEndpoint::openSshChannel(std::string_view host, uint32_t port, SshReadParams& params, SocketParams& sp,
                                 LogBase& log) {
  const Ref<Socket2> inner = getInnerConnection();
  if (!inner) return refuse("Cannot open SSH channel -- no SSH connection exists.", log);
  return inner->sshOpenChannel(host, port, 32768, params, sp, log);
}

// ---- reading ----

void TlsEndpoint::putBack(std::string_view bytes) {
  const std::lock_guard guard(m_lock);
  m_pending.prepend(bytes.data(), bytes.size());
}

// What one receive brings: at most n bytes, from what is pending first.
bool TlsEndpoint::readSome(uint32_t n, DataBuffer& out, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  {
    const std::lock_guard guard(m_lock);
    if (!m_pending.isEmpty()) {
      const uint32_t count = std::min(n, m_pending.getSize());
      if (!out.append(m_pending.getData(), count)) return false;
      m_pending.removeHead(count);
      return true;
    }
  }
  const Ref<Socket2> inner = getInnerConnection();
  if (!inner) {
    const auto socket = getSocket();
    uint32_t count = n;
    uint8_t* const room = socket ? out.getAppendPtr(n) : nullptr;
    if (!room) {
      sp.clearResults();
      sp.m_fatalError = true;
      return refuse(socket ? "Out of memory for receive buffer.." : "No connection anymore.", log);
    }
    const bool ok = socket->receiveBytes(room, count, maxWait, sp, log);
    return out.addToSize(count) && ok;
  }
  const uint32_t before = out.getSize();
  while (out.getSize() == before) {
    if (!inner->receiveBytes(out, n, maxWait, sp, log)) return false;
    if (sp.m_sshChannelEof || sp.m_sshChannelClosed) break;
  }
  const uint32_t got = out.getSize() - before;
  if (got == 0) {
    sp.m_connectionClosed = true;
    return false;
  }
  if (got <= n) return true;
  const std::lock_guard guard(m_lock);
  const bool kept = m_pending.append(out.getDataAt(before + n), got - n);
  out.shorten(got - n);
  return kept;
}

// ---- sending ----

bool TlsEndpoint::sendBytes(const void* data, uint32_t n, MaxWait maxWait, uint32_t& sent, SocketParams& sp,
                            LogBase& log) {
  sent = 0;
  const bool noWait = maxWait.isNone();
  if (const Ref<Socket2> inner = getInnerConnection())
    return inner->sendBytes2(data, n, n, noWait, maxWait, sent, sp, log);
  if (const auto socket = getSocket()) return socket->sendBytes(data, n, n, noWait, maxWait, sent, sp, log);
  sp.clearResults();
  sp.m_fatalError = true;
  return refuse("No connection anymore.", log);
}

bool TlsEndpoint::sendDataBuffer(const DataBuffer& data, MaxWait maxWait, uint32_t& sent, SocketParams& sp,
                                 LogBase& log) {
  return sendBytes(data.getData(), data.getSize(), maxWait, sent, sp, log);
}

// ---- state ----

bool TlsEndpoint::waitReadable(MaxWait maxWait, SocketParams& sp, LogBase& log) {
  sp.clearResults();
  {
    const std::lock_guard guard(m_lock);
    if (!m_pending.isEmpty()) return true;
  }
  if (const Ref<Socket2> inner = getInnerConnection()) return inner->waitReadable(maxWait, sp, log);
  const auto socket = getSocket();
  return socket && socket->waitReadableSocket(maxWait, sp, log);
}

bool TlsEndpoint::pollDataAvailable(SocketParams& sp, LogBase& log) { return waitReadable(MaxWait::none(), sp, log); }

bool TlsEndpoint::isConnected(LogBase& log) {
  if (const Ref<Socket2> inner = getInnerConnection()) return inner->isConnected(true, log);
  const auto socket = getSocket();
  return socket && socket->isConnected(log);
}

bool TlsEndpoint::isSocketInvalid() const {
  const auto socket = getSocket();
  return !socket || socket->isSocketInvalid();
}

bool TlsEndpoint::sendFinOnly(LogBase& log) {
  if (hasInnerConnection()) return true;
  const auto socket = getSocket();
  return !socket || socket->sendFinOnly(log);
}

void TlsEndpoint::terminate(MaxWait maxWait, ProgressMonitor* monitor, LogBase& log, bool force) {
  if (const Ref<Socket2> inner = getInnerConnection())
    inner->sockClose(true, true, maxWait, monitor, log, force);
  else if (const auto socket = getSocket())
    socket->terminateConnection(force, maxWait, monitor, log);
  const std::lock_guard guard(m_lock);
  m_pending.secureClear();
}

void TlsEndpoint::reset() {
  LogNull noLog;
  if (const auto socket = getSocket(); socket && !hasInnerConnection())
    socket->terminateConnection(true, {}, nullptr, noLog);
  const Ref<Socket2> inner = detachInnerConnection();  // goes without the lock
  const std::lock_guard guard(m_lock);
  m_socket = nullptr;
}

}  // namespace tolvane
