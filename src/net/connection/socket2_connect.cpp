/*
 * Opens, converts and accepts the connections of a Socket2: plain TCP, TLS over TCP, either of
 * these behind a proxy, or a channel inside an SSH connection. socket2Connect clears what an
 * earlier connection left and picks one route from the settings, and each route passes through
 * beginConnecting before it opens anything. m_type tells which transport is in charge, so it has
 * to change together with the TLS channel or the SSH transport. convertToTls and ConvertFromTls
 * switch a live connection, handing the socket or the SSH channel from one holder to the other.
 */
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "net/connection/cls_tls.h"
#include "net/connection/late_close.h"
#include "net/connection/proxy_connect.h"
#include "net/connection/socket2.h"
#include "net/socket/host_resolver.h"
#include "net/tls/tls_channel.h"
#include "net/tls/tls_endpoint.h"
#include "platform/system.h"

namespace tolvane {

// ---- connecting ----

bool Socket2::socket2Connect(std::string_view host, uint32_t port, bool tls, _clsTls& settings, MaxWait idleTimeout,
                             SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "socket2Connect");
  m_idleTimeout = idleTimeout;
  settings.setNegotiated("", "");  // that was another connection
  // Both buffers belong to the earlier connection. If they were kept, old bytes would pass for the
  // first data of the new peer.
  clearReadAhead();
  m_sourceBuffer.clear();
  // A zero in the settings does not lift a limit: whatever was set on this object before stays in
  // force.
  if (settings.m_bandwidthThrottleDown != 0) setBandwidthThrottleDown(settings.m_bandwidthThrottleDown);
  if (settings.m_bandwidthThrottleUp != 0) setBandwidthThrottleUp(settings.m_bandwidthThrottleUp);
  host = trimmedView(host);
  {
    // The copy is made before the lock is taken, so the lock covers no more than the assignment.
    const ConnectionSettings now = settings.connectionSettings();
    const std::lock_guard guard(m_stateLock);
    m_settings = now;
  }
  // Behind a proxy it is the SSH server that was reached through that.
  if (settings.m_sshWay.isSet()) return connectThroughSsh(host, port, tls, settings, sp, log);
  if (!hasProxyFor(settings, tls)) return connectDirectly(host, port, tls, settings, sp, log);
  // The other two routes log their reason for failing themselves. connectByProxy does not, so it
  // is done here.
  if (connectByProxy(host, port, tls, settings, sp, log)) return true;
  TolvaneSocket::logConnectFailReason(sp.m_failReason, log);
  return false;
}

bool Socket2::connectByProxy(std::string_view host, uint32_t port, bool tls, _clsTls& settings, SocketParams& sp,
                             LogBase& log) {
  const std::string proxy =
      settings.m_socksVersion == 0 ? "HTTP proxy" : "SOCKS" + std::to_string(settings.m_socksVersion);
  beginConnecting(host, port, log);
  if (!proxyConnect(*m_socket, host, port, tls, settings, m_idleTimeout, sp, log)) return false;
  // TLS starts only when the proxy has opened the way, on the same socket and with the name of the
  // host, not that of the proxy.
  if (!tls || convertToTls(host, settings, m_idleTimeout, sp, log)) return true;
  return refuse(("Failed to establish SSL/TLS channel after " + proxy + " connection.").c_str(), log);
}

// Ends what is left of an earlier connection.
void Socket2::beginConnecting(std::string_view host, uint32_t port, LogBase& log) {
  {
    // Host and port change under one lock, so nobody who holds it can see the new host with the
    // old port. The lock is released again before the closing below.
    const std::lock_guard guard(m_stateLock);
    m_host = host;
    m_port = port;
  }
  sockClose(true, false, {}, nullptr, log, true);
  m_type = kPlain;
}

// Connects without a proxy or SSH. With tls the TLS channel makes the TCP connection as well, on a
// socket of its own, and m_socket only lends its options.
bool Socket2::connectDirectly(std::string_view host, uint32_t port, bool tls, _clsTls& settings, SocketParams& sp,
                              LogBase& log) {
  const LogContextExitor context(log, "connect2");
  sp.clearResults();
  if (log.m_verboseLogging) {
    log.LogData("hostname", std::string(host).c_str());
    log.LogDataUint32("port", port);
    log.LogDataBool("ssl", tls);
  }
  beginConnecting(host, port, log);
  if (tls ? connectTls(host, settings, sp, log) : m_socket->connectSocket(host, port, settings, sp, log)) return true;
  TolvaneSocket::logConnectFailReason(sp.m_failReason, log);
  return false;
}

bool Socket2::connectTls(std::string_view host, _clsTls& settings, SocketParams& sp, LogBase& log) {
  SChannelTolvane& tls = makeTlsChannel();
  // This must come before the connect, or the options set on this object would not apply to the
  // socket that is really used.
  tls.endpoint().getOrCreateSocket()->copyOptionsFrom(*m_socket);
  m_type = kTls;
  if (tls.connectImplicitSsl(host, getConnectedPort(), settings, m_idleTimeout, sp, log)) return true;
  // Kept across the closing, so that the caller learns why the connect failed and not what the
  // clean-up left behind.
  const SocketParams::ErrorKind kind = sp.m_errorKind;
  tls.closeTransport(true, log);
  sp.m_errorKind = kind;
  // The channel is closed, so the object counts as a plain socket again and is ready for another
  // attempt.
  m_type = kPlain;
  return false;
}

// Starts TLS as the client on a connection that is already open. An empty host stands for the name
// this object is connected to. A connection that has TLS already is refused and left as it is, but
// any later failure drops the connection, so after false the caller cannot go on in plain text.
bool Socket2::convertToTls(std::string_view host, _clsTls& settings, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  sp.clearResults();
  if (isTls()) return refuse("This connection is encrypted already.", log);
  // Whoever sits between us and the peer could have sent this before the encryption began. Only a client's hello counts.
  DataBuffer received;
  // On the direct route these bytes are handed to the TLS channel. On the SSH route nobody gets
  // them and they end with this buffer.
  takeReadAhead(received);
  m_sourceBuffer.clear();
  StringBuffer name(host);
  if (host.empty()) getConnectedHostname(name);
  if (hasSshTransport()) {
    if (startTlsThroughSsh(name.view(), settings, maxWait, sp, log)) return true;
    TolvaneSocket::logConnectFailReason(sp.m_failReason, log);
  } else {
    m_type = kTls;
    if (makeTlsChannel().convertToTls(name.view(), settings, *m_socket, received.view(), maxWait, sp, log)) return true;
    closeLater(*m_socket);  // which is still there if the handshake never began
  }
  drop();  // nothing may go out in the clear now, or to a stranger
  return false;
}

// Puts TLS inside the SSH channel. A new inner connection takes over the transport and the channel
// number, and the TLS channel of this object then talks through that inner connection.
bool Socket2::startTlsThroughSsh(std::string_view host, _clsTls& settings, MaxWait maxWait, SocketParams& sp,
                                 LogBase& log) {
  log.LogInfo("Setting up SSL/TLS to run through an SSH tunnel...");
  const Ref<Socket2> inner = createNew();
  inner->m_idleTimeout = maxWait;
  inner->m_socket->copyOptionsFrom(*m_socket);
  // Read first, because takeSshTransport resets the number.
  const uint32_t channel = getSshChannelNum();
  inner->setSshTransport(takeSshTransport(), channel);
  SChannelTolvane& tls = makeTlsChannel();
  // takeSshTransport leaves m_type alone, so the change from SSH to TLS is made here.
  m_type = kTls;
  return tls.connectTlsThroughSsh(host, settings, *inner, maxWait, sp, log);
}

// Ends TLS and keeps the connection beneath it. The transport has to be out of the endpoint before
// closeTransport runs, or it would be closed together with the TLS channel.
bool Socket2::ConvertFromTls(MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "ConvertFromTls");
  sp.clearResults();
  const auto tls = tlsChannel();
  if (!tls) return refuse("Not a TLS connection.", log);
  // What the peer still sends under TLS ends with his own close-notify. Behind it the plain text begins.
  DataBuffer unread;
  if (tls->sendCloseNotify(maxWait, sp, log)) tls->readCloseNotify(maxWait, sp, log, &unread);
  if (const Ref<Socket2> inner = tls->endpoint().detachInnerConnection()) {
    // What the inner connection had read ahead arrived after the bytes that TLS took from it, so
    // it is appended behind them.
    inner->takeReadAhead(unread);
    const uint32_t channel = inner->getSshChannelNum();
    // This sets m_type to SSH as well. The other branch has to set it by hand.
    setSshTransport(inner->takeSshTransport(), channel);
  } else {
    m_socket->takeSocketFrom(*tls->endpoint().getOrCreateSocket());
    m_type = kPlain;
  }
  pushBackReadAhead(unread.getData(), unread.getSize());
  tls->closeTransport(true, log);
  // A failed exchange of close-notifies is no failure here. What counts is that a usable transport
  // is left.
  return hasSshTransport() || !m_socket->isSocketInvalid() ||
         refuse("Socket is invalid after converting from TLS.", log);
}

bool Socket2::socket2_tlsRenegotiate(_clsTls& settings, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "socket2_tlsRenegotiate");
  sp.clearResults();
  if (hasSshTransport()) return refuse("No TLS renegotiation supported within an SSH tunnel.", log);
  const auto tls = tlsChannel();
  if (!tls) return refuse("This is not a TLS connection.", log);
  if (!tls->renegotiate(settings, maxWait, sp, log)) return false;
  // An abort by the application makes the call fail even though the renegotiation itself went
  // through.
  return !sp.abortCheck(log) || refuse("Socket SendBytes2 aborted by application.", log);
}

bool Socket2::dnsLookup(std::string_view host, MaxWait maxWait, SocketParams& sp, LogBase& log, XString& address) {
  StringBuffer text;
  // The address is written only after a successful lookup.
  return tolvane::dnsLookup(host, maxWait, sp, log, text) && address.setFromSbUtf8(text);
}

// ---- listening ----

bool Socket2::bindAndListen(_clsTls& settings, uint32_t& port, int backlog, SocketParams& sp, LogBase& log) {
  if (isSshTunnel()) return refuse("Cannot bind and listen on an SSH connection.", log);
  return getUnderlyingSocket()->listenOnPort(settings, port, backlog, sp, log);
}

// Any type but a plain socket gives false at once, without a log entry and with port unchanged.
bool Socket2::bindAndListenPortRange(_clsTcp& settings, uint32_t firstPort, uint32_t lastPort, int backlog,
                                     uint32_t& port, LogBase& log) {
  return m_type == kPlain && m_socket->bindAndListenPortRange(settings, firstPort, lastPort, backlog, port, log);
}

// Waits for a client and returns its connection, or an empty reference after a time-out or an
// error. One new object serves all rounds of the loop, so its options and TLS settings are
// prepared once, ahead of the waiting.
Ref<Socket2> Socket2::acceptNextConnectionHB(bool tls, _clsTls& settings, bool serverSide, MaxWait maxWait,
                                             SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "acceptNextConnectionHB");
  // This only warns; the short wait is used as it is. A value of 30, meant as seconds, gets the
  // hint, while 100 or no wait at all does not.
  if (!maxWait.isNone() && maxWait < MaxWait::ms(100)) {
    log.LogDataUint32("maxAcceptWaitMs", maxWait.inMs());
    log.LogInfo("Warning: The max time to wait for the connection to be accepted seems very small.");
    log.LogInfo(
        "The timeout related properties having names ending in \"Ms\", such as IdleTimeoutMs, have values in "
        "milliseconds, NOT seconds.");
  }
  const auto listener = getUnderlyingSocket();
  const Ref<Socket2> accepted = createNew();
  accepted->m_idleTimeout = getIdleTimeout();
  accepted->m_socket->copyOptionsFrom(*listener);
  if (tls) accepted->beTlsServerLike(*this);
  // Limits the waiting for clients over all rounds together. A TLS handshake gets the full maxWait
  // for itself.
  const Deadline end(maxWait);
  do {  // until there is one that has not given up before it was its turn
    const LogContextExitor waiting(log, "waitForIncoming");
    if (!listener->waitReadableSocket(end.left(), sp, log)) return {};
    if (tls ? accepted->makeTlsChannel().scAcceptConnection(settings, *listener, makeTlsChannel(), maxWait, sp, log)
            : listener->acceptNextConnection(*accepted->m_socket, serverSide, sp, log))
      return accepted;
  } while (sp.m_errorKind == SocketParams::kWouldBlock && !end.isOver());
  // If the last round still ended with would-block, the time ran out before a client stayed, and
  // the caller sees a time-out. Any other error is left as the reason.
  sp.m_timedOut = sp.m_errorKind == SocketParams::kWouldBlock;
  return {};
}

// Gives an accepted connection what the server side needs before its handshake: the socket options
// and the names of the acceptable client CAs, which a TLS server sends when it asks for a
// certificate.
void Socket2::beTlsServerLike(Socket2& listener) {
  SChannelTolvane& tls = makeTlsChannel();
  // m_socket got the listener's options from the caller just before, so this method must not run
  // earlier.
  tls.endpoint().getOrCreateSocket()->copyOptionsFrom(*m_socket);
  StringBuffer name;
  for (int i = 0; listener.getAcceptableClientCaDn(i, name); ++i) tls.addAcceptableClientCaDn(name.view());
  m_type = kTls;
}

}  // namespace tolvane
