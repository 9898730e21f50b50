#include "core/string/text_view.h"
#include "crypto/keys/public_key.h"
#include "http/socket/socket_call.h"
#include "pki/cert/cls_cert.h"

namespace tolvane {

// ---- listening ----

bool ClsSocket::BindAndListen(int32_t port, int32_t backlog, ProgressEvent* events) {
  SocketCall call(selected(), "BindAndListen", events);
  call.connection = {};  // it may have the same port
  auto chosen = uint32_t(port);
  return call.done(call.socket.bindAndListen(chosen, backlog, call.sp, call.log));
}

int32_t ClsSocket::BindAndListenPortRange(int32_t firstPort, int32_t lastPort, int32_t backlog, ProgressEvent* events) {
  SocketCall call(selected(), "BindAndListenPortRange", events);
  call.connection = {};
  const int32_t port = call.socket.bindAndListenPortRange(uint32_t(firstPort), uint32_t(lastPort), backlog, call.log);
  call.done(port != -1);
  return port;
}

bool ClsSocket::prepareListening(LogBase& log) {
  if (!forgetUnused(log)) return false;
  ensureSocket2();
  m_connection->setReuseAddr(m_reuseAddr);
  m_connection->setKeepAlive(m_keepAlive);
  return true;
}

bool ClsSocket::bindAndListen(uint32_t& port, int backlog, SocketParams& sp, LogBase& log) {
  const LendableLock lendable(*this);
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "bindAndListen");
  log.LogDataUint32("port", port);
  log.LogDataLong("backlog", backlog);
  if (!prepareListening(log)) return false;
  const Ref<Socket2> connection = m_connection;
  if (!connection->bindAndListen(*this, port, backlog, sp, log)) return false;
  log.LogDataUint32("listenPort", port);
  m_listenPort = int32_t(port);
  m_backlog = backlog;
  return true;
}

int32_t ClsSocket::bindAndListenPortRange(uint32_t firstPort, uint32_t lastPort, int backlog, LogBase& log) {
  const LendableLock lendable(*this);
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "bindAndListenPortRange");
  log.LogDataUint32("startPort", firstPort);
  log.LogDataUint32("endPort", lastPort);
  log.LogDataLong("backlog", backlog);
  if (!prepareListening(log)) return -1;
  const Ref<Socket2> connection = m_connection;
  uint32_t port = 0;
  if (!connection->bindAndListenPortRange(*this, firstPort, lastPort, backlog, port, log)) return -1;
  m_listenPort = int32_t(port);
  m_backlog = backlog;
  return m_listenPort;
}

// ---- accepting ----

ClsSocket* ClsSocket::AcceptNextConnection(int32_t maxWaitMs, ProgressEvent* events) {
  const Ref<ClsSocket> self = selected();
  SocketCall call(self, "AcceptNextConnection", events, &ClsSocket::m_acceptFailReason);
  if (self->m_busy.exchange(true)) {
    call.fail(kInUse, "Another thread is already waiting for clients.");
    return call.done<ClsSocket>(nullptr);
  }
  const std::unique_ptr<std::atomic<bool>, void (*)(std::atomic<bool>*)> busy(
      &self->m_busy, [](std::atomic<bool>* flag) { *flag = false; });
  call.log.LogDataLong("listenPort", self->m_listenPort);
  if (!call.connection || self->m_listenPort == 0) {
    call.fail(kNotListening, "Need to first Listen on a port");
    return call.done<ClsSocket>(nullptr);
  }
  call.connection->setIdleTimeout(self->m_maxReadIdle);
  const Ref<Socket2> connection = call.connection->acceptNextConnectionHB(
      self->m_ssl, *self, true, MaxWait::ofScript(maxWaitMs), call.sp, call.log);
  if (!connection) {
    if (!call.sp.hasAnyError() && call.sp.m_failReason != 0) call.setFailure(call.sp.m_failReason);
    return call.done<ClsSocket>(nullptr);
  }
  auto accepted = Ref<ClsSocket>::adopt(new (std::nothrow) ClsSocket(connection));
  if (accepted) self->passSettingsTo(*accepted);
  return call.done(accepted.release());
}

void ClsSocket::passSettingsTo(ClsSocket& accepted) {
  if (m_applySoSndBuf) accepted.put_SoSndBuf(int32_t(m_soSndBuf));
  if (m_applySoRcvBuf) accepted.put_SoRcvBuf(int32_t(m_soRcvBuf));
  accepted.put_TcpNoDelay(m_tcpNoDelay);
  accepted.m_preferIpv6 = m_preferIpv6;
  accepted.put_SslAllowedCiphers(m_sslAllowedCiphers);
  accepted.m_sslProtocol = m_sslProtocol;
  // One that begins TLS later asks its client for a certificate, too.
  accepted.m_acceptableCaNames = m_acceptableCaNames;
  if (!accepted.m_connection->isTls()) {
    for (const std::string& name : m_acceptableCaNames) accepted.m_connection->addAcceptableClientCaDn(name);
    return;
  }
  accepted.copyNegotiatedFrom(*this);
}

// ---- a server's certificate, and those of its clients ----

bool ClsSocket::InitSslServer(ClsCert* cert) {
  const Ref<ClsSocket> chosen = selected();
  ClsSocket& self = *chosen;
  MethodFrame frame(self, "InitSslServer");
  if (!checkObjectArg(cert, frame.log)) return false;
  if (!cert->getCertificate()) return refuse("No certificate.", frame.log);
  frame.log.LogDataBool("bHasPrivKeyInMemory", cert->hasPrivateKey(frame.log));

  const auto chain = SharedCertChain::adopt(buildSslClientCertChain(*cert, *self.getSystemCerts(), frame.log));
  if (!chain) return refuse("Unable to build server certificate chain.", frame.log);
  _qxPublicKey key;
  if (!chain->getCertificate(0)->x509().loadPublicKey(key, frame.log) || !key.isRsa())
    return refuse("A server's certificate must have an RSA key: with others every handshake would fail.", frame.log);
  frame.log.LogDataLong("serverCertChainLen", chain->get_NumCerts());
  self.m_serverChain = chain;
  LogNull noLog;
  const bool connected = self.m_connection && self.m_connection->isConnected(true, noLog);
  frame.log.LogInfo(connected ? "Socket is already connected." : "Socket not yet connected.");
  if (!connected) self.m_ssl = true;
  if (self.m_connection)
    self.m_connection->initTlsServer(chain);  // the next client gets it
  else
    self.ensureSocket2();
  return frame.done(true);
}

bool ClsSocket::AddSslAcceptableClientCaDn(const XString& name) {
  const Ref<ClsSocket> chosen = selected();
  ClsSocket& self = *chosen;
  if (self.m_busy) return false;  // a call waits for clients
  MethodFrame frame(self, "AddSslAcceptableClientCaDn");
  const std::string_view trimmed = trimmedView(name.view());
  frame.log.LogData("dn", std::string(trimmed).c_str());
  if (trimmed.empty()) return refuse("Empty string passed in argument.", frame.log);
  self.m_acceptableCaNames.emplace_back(trimmed);
  if (self.m_connection) self.m_connection->addAcceptableClientCaDn(trimmed);  // else everybody is let in
  return frame.done(true);
}

bool ClsSocket::GetSslAcceptableClientCaDn(int32_t index, XString& out) {
  const Ref<ClsSocket> self = selected();
  MethodFrame frame(*self, "GetSslAcceptableClientCaDn");
  const Ref<Socket2> connection = self->m_connection;
  if (!connection) return refuse("Not connected.", frame.log);
  StringBuffer name;
  return frame.done(connection->getAcceptableClientCaDn(index, name) && out.setFromSbUtf8(name));
}

int32_t ClsSocket::get_NumSslAcceptableClientCAs() {
  const Ref<Socket2> connection = selected()->getSocket2();
  return connection ? connection->getNumAcceptableClientCaDns() : 0;
}

ClsCert* ClsSocket::GetReceivedClientCert(int32_t index) {
  const Ref<ClsSocket> self = selected();
  MethodFrame frame(*self, "GetReceivedClientCert");
  const Ref<Socket2> connection = self->m_connection;
  if (!connection) frame.log.LogError("No socket.");
  return frame.done(
      self->newCert(connection ? connection->getReceivedClientCert(index, frame.log) : Ref<Certificate>(), frame.log));
}

int32_t ClsSocket::get_NumReceivedClientCerts() {
  const Ref<Socket2> connection = selected()->getSocket2();
  return connection ? connection->getNumReceivedClientCerts() : 0;
}

}  // namespace tolvane
