/*
 * Finds out which object carries the bytes of a connection at the moment, and hands questions
 * about its state, its options and its closing to that object. The carrier is the plain socket,
 * the endpoint of a TLS channel, or an SSH connection; for TLS inside SSH the endpoint holds an
 * inner Socket2, which is asked in turn. getSshTransport and getUnderlyingSocket make this choice
 * for nearly all the others. m_stateLock is held just long enough to copy a member, and is
 * released before another object is called.
 */
#include "net/connection/socket2.h"

#include <algorithm>

#include "net/connection/cls_tls.h"
#include "net/connection/late_close.h"
#include "net/socket/socket_set.h"
#include "net/tls/tls_channel.h"
#include "net/tls/tls_endpoint.h"

namespace tolvane {

Socket2::Socket2() : m_socket(std::make_shared<TolvaneSocket>()) {}

Ref<Socket2> Socket2::createNew() { return Ref<Socket2>(new Socket2); }

Socket2::~Socket2() { drop(); }

// The socket under an SSH channel may serve other channels, so closeLater is left out for it.
// sockClose calls closeLater only when it has no time to wait, and here it has 60 ms, so the call
// is made first.
void Socket2::drop() {
  LogNull noLog;
  if (!getSshTransport()) closeLater(*getUnderlyingSocket());
  sockClose(true, false, MaxWait::ms(60), nullptr, noLog);
}

// ---- the road ----

SChannelTolvane& Socket2::makeTlsChannel() {
  const std::lock_guard guard(m_stateLock);
  if (!m_tls) m_tls = std::make_shared<SChannelTolvane>();
  return *m_tls;
}

// A channel that has been made already is still withheld while the type isn't kTls. The shared
// pointer keeps it alive for the caller after the lock is released.
std::shared_ptr<SChannelTolvane> Socket2::tlsChannel() const {
  const std::lock_guard guard(m_stateLock);
  return m_type == kTls ? m_tls : nullptr;
}

Ref<Socket2> Socket2::innerConnection() const {
  const auto tls = tlsChannel();
  return tls ? tls->endpoint().getInnerConnection() : Ref<Socket2>();
}

bool Socket2::hasSshTransport() const {
  const std::lock_guard guard(m_stateLock);
  return bool(m_sshTransport);
}

// Looks at this object first, then at the inner connection. For TLS inside SSH the outer object
// has no transport of its own and returns the inner one's. The lock must be free before
// innerConnection, which takes the same mutex.
Ref<SshRoad> Socket2::getSshTransport() const {
  if (hasSshTransport()) {
    const std::lock_guard guard(m_stateLock);
    return m_sshTransport;
  }
  const Ref<Socket2> inner = innerConnection();
  return inner ? inner->getSshTransport() : Ref<SshRoad>();
}

// Belongs together with getSshTransport: where an inner connection carries the TLS, the number is
// the inner one's.
uint32_t Socket2::getSshChannelNum() const {
  if (const Ref<Socket2> inner = innerConnection()) return inner->getSshChannelNum();
  const std::lock_guard guard(m_stateLock);
  return m_sshChannel;
}

// An SSH connection that yields no socket leads to m_socket, not to the TLS endpoint.
std::shared_ptr<TolvaneSocket> Socket2::getUnderlyingSocket() const {
  if (const Ref<SshRoad> road = getSshTransport()) {
    if (auto socket = road->getUnderlyingSocket()) return socket;
  } else if (const auto tls = tlsChannel()) {
    return tls->endpoint().getOrCreateSocket();
  }
  return m_socket;
}

// The order counts: isTls is true for TLS inside SSH as well, so the inner connection has to be
// tested before it.
void Socket2::logConnectionType(LogBase& log) const {
  log.LogData("ConnectionType", hasSshTransport()   ? "TCP inside SSH Tunnel"
                                : innerConnection() ? "TLS inside SSH Tunnel"
                                : isTls()           ? "SSL/TLS"
                                                    : "Unencrypted TCP/IP");
}

// ---- state ----

bool Socket2::isConnected(bool checkChannel, LogBase& log) {
  if (const Ref<SshRoad> road = getSshTransport()) {
    if (!road->isConnected(log)) {
      if (log.m_verboseLogging) log.LogInfo("SSH tunnel is not connected.");
      return false;
    }
    if (!checkChannel) return true;
    if (log.m_verboseLogging) log.LogInfo("Checking SSH channel...");
    return road->isChannelOpen(getSshChannelNum());
  }
  const auto tls = tlsChannel();
  if (!tls) return m_socket->isConnected(log);
  // Looking for data counts as receiving and needs the turn. If another thread has it, the
  // endpoint is asked instead.
  if (!m_receiveTurn.take({})) return tls->endpoint().isConnected(log);
  const bool open = tls->lookForData() != SChannelTolvane::Waiting::End;
  m_receiveTurn.giveBack();
  return open;
}

// Reads up to 4096 bytes without waiting and puts them into m_readAhead, where a later reader
// finds them. If the peer has sent 20 bytes unasked, the view holds 20 and the answer is false,
// and it stays false until they are taken or cleared. Without the turn, only what was read ahead
// earlier and the state of the connection decide.
bool Socket2::isAtRest(LogBase& log) {
  if (m_receiveTurn.take({})) {
    LogNull noLog;
    SocketParams sp;
    DataBuffer said;
    if (pollDataAvailable(sp, noLog)) receiveBytes(said, 4096, MaxWait::none(), sp, noLog);
    pushBackReadAhead(said.getData(), said.getSize());
    m_receiveTurn.giveBack();
  }
  return m_readAhead.getViewSize() == 0 && isConnected(true, log);
}

bool Socket2::isMadeWith(_clsTls& settings) const {
  // Gathered before the lock is taken, so that m_stateLock isn't held while the settings object
  // works.
  const ConnectionSettings now = settings.connectionSettings();
  const std::lock_guard guard(m_stateLock);
  return m_settings == now;
}

bool Socket2::isSocketInvalid() const { return getUnderlyingSocket()->isSocketInvalid(); }
bool Socket2::isListening() const { return m_type == kPlain && m_socket->isListening(); }

void Socket2::getConnectedHostname(StringBuffer& out) const {
  const std::lock_guard guard(m_stateLock);
  out.setString(m_host);
}

uint32_t Socket2::getConnectedPort() const {
  const std::lock_guard guard(m_stateLock);
  return m_port;
}

bool Socket2::getPeerName(StringBuffer& address, uint32_t& port) const {
  return getUnderlyingSocket()->getPeerName(address, port);
}

bool Socket2::getSockName(StringBuffer& address, uint32_t& port, LogBase& log) const {
  return getUnderlyingSocket()->getSockName(address, port, log);
}

void Socket2::getRemoteIpAddress(XString& out) const {
  StringBuffer address;
  uint32_t port;
  getPeerName(address, port);
  out.setFromSbUtf8(address);
}

uint32_t Socket2::getRemotePort() const {
  StringBuffer address;
  // Starts at 0, so the result is defined even if no port is filled in.
  uint32_t port = 0;
  getPeerName(address, port);
  return port;
}

void Socket2::getLocalIpAddress(XString& out, LogBase& log) const {
  StringBuffer address;
  uint32_t port;
  getSockName(address, port, log);
  out.setFromSbUtf8(address);
}

uint32_t Socket2::getLocalPort(LogBase& log) const {
  StringBuffer address;
  uint32_t port = 0;
  getSockName(address, port, log);
  return port;
}

// An SSH connection also needs the channel number, since one socket can carry several channels.
bool Socket2::addToSocketSet(TolvaneFdSet& set, int id) {
  if (const Ref<SshRoad> road = getSshTransport()) return road->addToSocketSet(getSshChannelNum(), set, id);
  return getUnderlyingSocket()->addToSocketSet(set, id);
}

// ---- options ----

// For the connection that there is, and for the next one.
template <class Do>
void Socket2::setOption(Do set) const {
  set(*m_socket);
  // On a plain connection both are the same socket, which is then set only once. Through SSH the
  // carrier is the socket of the SSH connection, so the option reaches its other channels too.
  if (const auto carrier = getUnderlyingSocket(); carrier != m_socket) set(*carrier);
}

void Socket2::setKeepAlive(bool on) {
  setOption([=](TolvaneSocket& socket) { socket.setKeepAlive(on); });
}
void Socket2::setReuseAddr(bool on) {
  setOption([=](TolvaneSocket& socket) { socket.setReuseAddr(on); });
}
void Socket2::setRecvBufferSize(uint32_t n, LogBase& log) {
  setOption([&](TolvaneSocket& socket) { socket.setRecvBufferSize(n, log); });
}
void Socket2::setSendBufferSize(uint32_t n, LogBase& log) {
  setOption([&](TolvaneSocket& socket) { socket.setSendBufferSize(n, log); });
}

// An SSH connection may serve others, so each channel has limits of its own.
template <class Do>
void Socket2::setLimit(Do set) const {
  // Without SSH this is the same as setOption. With it the shared carrier is left alone: the limit
  // goes to this object's own socket and, for TLS inside SSH, to that of the inner connection.
  const Ref<Socket2> inner = innerConnection();
  if (!inner && !hasSshTransport()) return setOption(set);
  set(*m_socket);
  if (inner) set(*inner->m_socket);
}
void Socket2::setBandwidthThrottleDown(uint32_t bytesPerSecond) {
  setLimit([=](TolvaneSocket& socket) { socket.setBandwidthThrottleDown(bytesPerSecond); });
}
void Socket2::setBandwidthThrottleUp(uint32_t bytesPerSecond) {
  setLimit([=](TolvaneSocket& socket) { socket.setBandwidthThrottleUp(bytesPerSecond); });
}

void Socket2::enableTransferRateMonitor(bool on) {
  setOption([=](TolvaneSocket& socket) { socket.enableTransferRateMonitor(on); });
}

// Begin and end each look up the carrier anew, so a pair belongs together only while the road
// stays the same.
void Socket2::beginTransferRateChunk(bool receive) { getUnderlyingSocket()->beginTransferRateChunk(receive); }
void Socket2::endTransferRateChunk(bool receive, ProgressMonitor* monitor) {
  getUnderlyingSocket()->endTransferRateChunk(receive, monitor);
}

void Socket2::setIdleTimeout(MaxWait time) { m_idleTimeout = time; }

void Socket2::logSocketOptions(LogBase& log) const { getUnderlyingSocket()->logSocketOptions(log); }

// ---- closing ----

bool Socket2::sockClose(bool closeSocket, bool sendCloseNotify, MaxWait maxWait, ProgressMonitor* monitor, LogBase& log,
                        bool force) {
  // Has to come before the TLS case, because TLS inside SSH has a TLS channel too. The close
  // notify goes out first, while the SSH channel can still carry it, and is given at least 1 ms.
  if (isSshTunnel()) {
    SocketParams sp(monitor);
    SshReadParams params;
    params.m_idleTimeout = params.m_readTimeout = force ? MaxWait::none() : maxWait;
    if (const auto tls = tlsChannel(); tls && sendCloseNotify && !force)
      tls->sendCloseNotify(maxWait.atLeast(MaxWait::ms(1)), sp, log);
    return sshCloseChannel(params, sp, log);
  }
  const auto tls = tlsChannel();
  // Nobody waits for the peer, who may still read. What he says meanwhile must not take that away from him.
  if (!tls && !force && maxWait.isNone()) closeLater(*m_socket);
  if (!tls) return m_socket->terminateConnection(force, maxWait, monitor, log);
  // By force the shutdown is skipped and the result is false.
  const bool clean = !force && tls->shutdownChannel(closeSocket, sendCloseNotify, maxWait, monitor, log);
  // shutdownChannel is told about closeSocket itself, so without force the transport is closed
  // here only when closeSocket is false. The result remains that of the shutdown.
  if (force || !closeSocket) tls->closeTransport(force, log);
  return clean;
}

void Socket2::sockCloseNoLog(bool closeSocket, bool sendCloseNotify, MaxWait maxWait, ProgressMonitor* monitor) {
  LogNull noLog;
  // Cuts the wait to 100 ms at most: 5000 becomes 100, while 20 stays 20.
  sockClose(closeSocket, sendCloseNotify, maxWait.atMost(MaxWait::ms(100)), monitor, noLog);
}

}  // namespace tolvane
