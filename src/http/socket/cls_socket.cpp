#include "http/socket/cls_socket.h"

#include <atomic>

#include "core/log/mask.h"
#include "core/object/threads.h"
#include "http/message/url_object.h"
#include "http/socket/socket_call.h"
#include "pki/cert/cls_cert.h"
#include "platform/system.h"

namespace tolvane {

static int32_t nextObjectId() {
  static std::atomic<int32_t> last{0};
  return ++last;
}

ClsSocket::ClsSocket() : m_objectId(nextObjectId()) {
  m_classCode = 21;
  m_httpProxyForHttp = false;
  m_stringCharset.setFromUtf8("ansi");
  m_sessionLogEncoding.setFromUtf8("esc");
}

ClsSocket::ClsSocket(const Ref<Socket2>& connection) : ClsSocket() {
  m_connection = connection;
  m_sessionLogEncoding.clear();
}

ClsSocket::~ClsSocket() = default;

ClsSocket* ClsSocket::createNew() { return new (std::nothrow) ClsSocket; }

// The member of a set is chosen when the task is made: the script goes on to the next one at once.
TaskPlan ClsSocket::planTask(std::string_view method, int32_t) {
  const auto is = [=](auto... names) { return ((method == names) || ...); };
  if (method.starts_with("SelectFor")) return {this, TaskPlan::kAtOnce, method == "SelectForReading"};
  const bool connects = is("Connect", "ConvertToSsl", "SshOpenTunnel", "SshOpenChannel");
  const Ref<ClsSocket> socket = connects ? selectedForConnecting() : selected();
  if (method.starts_with("Send")) return {socket.get(), TaskPlan::kSending};
  if (method.starts_with("Receive") || method == "AcceptNextConnection")
    return {socket.get(), TaskPlan::kReceiving, true};
  if (is("Close", "SshCloseTunnel", "DnsLookup")) return {socket.get(), TaskPlan::kAtOnce};
  if (is("SshOpenChannel", "CheckWriteable", "PollDataAvailable")) return {socket.get(), WorkPlace::kBeside};
  return {socket.get(), WorkPlace::kAlone};  // else a text could go to the last server, or out before TLS begins
}

// ---- the connection object ----

Ref<Socket2> ClsSocket::getSocket2() {
  const CritSecExitor lock(this);
  return m_connection;
}

Ref<Socket2> ClsSocket::getSocket2ToSet() {
  const CritSecExitor lock(this);
  return m_connection ? m_connection : m_newConnection;
}

void ClsSocket::ensureSocket2() {
  if (!m_connection) m_connection = newSocket2();
}

Ref<Socket2> ClsSocket::newSocket2() {
  const Ref<Socket2> connection = Socket2::createNew();
  LogNull noLog;
  if (m_applySoSndBuf) connection->setSendBufferSize(m_soSndBuf, noLog);
  if (m_applySoRcvBuf) connection->setRecvBufferSize(m_soRcvBuf, noLog);
  connection->setIdleTimeout(m_maxReadIdle);
  connection->setBandwidthThrottleUp(m_bandwidthThrottleUp);  // those that it accepts have them, too
  connection->setBandwidthThrottleDown(m_bandwidthThrottleDown);
  if (m_serverChain) connection->initTlsServer(m_serverChain);
  for (const std::string& name : m_acceptableCaNames) connection->addAcceptableClientCaDn(name);
  return connection;
}

void ClsSocket::forgetConnection() {
  m_connection = m_newConnection = {};
  m_listenPort = m_backlog = 0;
  m_whyGone = kNoConnection;
}

// The call that asks counts, too.
bool ClsSocket::forgetUnused(LogBase& log) {
  if (m_newConnection || (m_connection && m_numCalls > 1))
    return refuse("Cannot recreate socket because it is in use.", log);
  forgetConnection();
  return true;
}

// ---- connecting ----

bool ClsSocket::Connect(const XString& host, int32_t port, bool tls, int32_t maxWaitMs, ProgressEvent* events) {
  SocketCall call(selectedForConnecting(), "Connect_Socket", events);
  XString name;
  name.copyFromX(host);
  call.connection = {};  // the last one ends first: some servers talk to one client at a time
  return call.done(
      call.socket.clsSocketConnect(name, uint32_t(port), tls, MaxWait::ofScript(maxWaitMs), call.sp, call.log));
}

static bool takeHostOfUrl(XString& host, LogBase& log) {
  if (!host.view().starts_with("http://") && !host.view().starts_with("https://")) return true;
  log.LogError("The 1st arg SHOULD be a hostname (i.e. a domain name or IP address).  It should NOT be a URL.");
  logMasked(log, "arg1", host.view());
  UrlObject url;
  if (!url.loadUrl(host.view(), log))
    return refuse("Sorry, unable to parse the malformed URL that was passed in arg1.", log);
  host.setFromSbUtf8(url.m_host);
  log.LogDataX("extractedHostname", host);
  return true;
}

ClsSocket::Target ClsSocket::getLastTarget() {
  const CritSecExitor lock(this);
  return m_lastTarget;
}

bool ClsSocket::clsSocketConnect(XString& host, uint32_t port, bool tls, MaxWait maxWait, SocketParams& sp,
                                 LogBase& log) {
  const LendableLock lendable(*this);
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "clsSocketConnect");
  m_lastTarget = {std::string(host.view()), port, tls};
  m_connectFailReason = kConnected;
  const auto failed = [&](uint32_t reason) {
    m_connectFailReason = reason;
    return false;
  };
  if (!takeHostOfUrl(host, log)) return failed(8);
  log.LogDataX("hostname", host);
  log.LogDataUint32("port", port);
  log.LogDataBool("tls", tls);
  log.LogDataUint32("maxWaitMs", maxWait.inMs());
  if (!forgetUnused(log)) return failed(kFailInternal);

  m_connectTimeout = maxWait;
  StringBuffer server(host.view());
  server.toLowerCase();
  server.appendChar(':');
  server.appendUint32(port);
  const ConnectionSettings settings = connectionSettings();
  const bool isSame = server.view() == m_lastServer && settings == m_lastSettings;
  const auto session = tls && isSame ? m_tlsSession : nullptr;
  sp.m_tlsSession = session && session->canResume() ? session.get() : nullptr;
  // Nobody may use it before it stands: what he says would go to a proxy, and in the clear.
  const Ref<Socket2> connection = m_newConnection = newSocket2();
  const bool connected = connection->socket2Connect(host.view(), port, tls, *this, maxWait, sp, log);
  connection->setIdleTimeout(m_maxReadIdle);
  sp.m_tlsSession = nullptr;
  const bool isWanted = m_newConnection.get() == connection.get();  // else it was closed meanwhile
  if (isWanted) m_newConnection = {};
  if (!connected || !isWanted) {
    m_tlsSession = {};  // which may be why
    return failed(sp.m_failReason != kConnected ? sp.m_failReason : uint32_t(isWanted ? kFailInternal : kFailAborted));
  }
  m_connection = connection;
  if (m_keepAlive) connection->setKeepAlive(true);
  if (tls) {
    m_lastServer = server.view();
    m_lastSettings = settings;
    m_tlsSession = std::make_shared<TlsSessionInfo>();
    connection->getTlsSessionInfo(*m_tlsSession);
  }
  connection->logSocketOptions(log);
  return true;
}

// ---- TLS on an open connection ----

bool ClsSocket::ConvertToSsl(ProgressEvent* events) {
  SocketCall call(selectedForConnecting(), "ConvertToSsl", events, &ClsSocket::m_receiveFailReason);
  if (!call.takeReading() || !call.takeWriting() || !call.hasConnection()) return call.done(false);
  if (!call.connection->isConnected(true, call.log))
    return call.done(call.fail(kNoConnection, "No connection is established (2)"));
  ClsSocket& self = call.socket;
  const MaxWait maxWait = self.m_maxSendIdle != MaxWait::hours() ? self.m_maxSendIdle : self.m_connectTimeout;
  return call.done(call.connection->convertToTls("", self, maxWait, call.sp, call.log));
}

bool ClsSocket::ConvertFromSsl(ProgressEvent* events) {
  SocketCall call(selected(), "ConvertFromSsl", events, &ClsSocket::m_receiveFailReason);
  if (!call.takeReading() || !call.takeWriting() || !call.hasConnection() ||
      !call.connection->ConvertFromTls(call.socket.m_maxReadIdle, call.sp, call.log))
    return call.done(false);
  call.socket.setNegotiated("", "");
  return call.done(true);
}

bool ClsSocket::TlsRenegotiate(ProgressEvent* events) {
  SocketCall call(selected(), "TlsRenegotiate", events, &ClsSocket::m_sendFailReason);
  if (!call.hasConnection() || !call.takeReading() || !call.takeWriting()) return call.done(false);
  ClsSocket& self = call.socket;
  if (self.m_keepSessionLog) self.m_sessionLog.addChunk("Renegotiate", "-", 1);
  return call.done(call.connection->socket2_tlsRenegotiate(self, self.m_maxSendIdle, call.sp, call.log));
}

// ---- closing ----

bool ClsSocket::Close(int32_t maxWaitMs, ProgressEvent* events) {
  if (const Ref<ClsSocket> member = findSelected()) {
    member->Close(maxWaitMs, events);
    const CritSecExitor lock(this);
    std::erase_if(m_members, [&](const Ref<ClsSocket>& one) { return one.get() == member.get(); });
    return true;
  }
  endWaits();
  SocketCall call(Ref(this), "Close", events);
  closeSocket(MaxWait::ms(maxWaitMs), call.sp.m_monitor, call.log);
  return call.done(true);
}

void ClsSocket::closeSocket(MaxWait maxWait, ProgressMonitor* monitor, LogBase& log) {
  const LendableLock lendable(*this);
  const CritSecExitor lock(this);
  const Ref<Socket2> connection = getSocket2ToSet();
  if (!connection) {
    log.LogError("No connection to close");
    return;
  }
  if (m_sshWay.isSet()) log.LogInfo("The SSH tunnel remains open for new tunneled connections...");
  forgetConnection();  // from now on nobody begins to use it
  connection->sockClose(true, true, maxWait, monitor, log);
}

// ---- the same connection in another object ----

void ClsSocket::copyNegotiatedFrom(ClsSocket& other) {
  XString version, suite;
  other._clsTls::get_TlsVersion(version);
  other._clsTls::get_TlsCipherSuite(suite);
  setNegotiated(version.getUtf8(), suite.getUtf8());
}

void ClsSocket::copySettingsFrom(ClsSocket& other) {
  copyTlsSettingsFrom(other);
  copyRoadFrom(other);
  copyNegotiatedFrom(other);
  m_maxReadIdle = other.m_maxReadIdle;
  m_maxSendIdle = other.m_maxSendIdle;
  m_heartbeatMs = other.m_heartbeatMs.load();
  m_sendPacketSize = other.m_sendPacketSize;
  m_receivePacketSize = other.m_receivePacketSize;
  m_ssl = other.m_ssl;
  if (other.m_serverChain) m_serverChain = other.m_serverChain;
  if (!other.m_acceptableCaNames.empty()) m_acceptableCaNames = other.m_acceptableCaNames;
  m_keepSessionLog = other.m_keepSessionLog;
  m_soSndBuf = other.m_soSndBuf;
  m_applySoSndBuf = other.m_applySoSndBuf;
  m_soRcvBuf = other.m_soRcvBuf;
  m_applySoRcvBuf = other.m_applySoRcvBuf;
  m_tcpNoDelay = other.m_tcpNoDelay;
  m_bigEndian = other.m_bigEndian;
  m_startTime = other.m_startTime;
  m_stringCharset.copyFromX(other.m_stringCharset);
  m_sessionLogEncoding.copyFromX(other.m_sessionLogEncoding);
}

ClsSocket* ClsSocket::CloneSocket() {
  const Ref<ClsSocket> self = selected();
  MethodFrame frame(*self, "CloneSocket");
  return frame.done(self->newSharing(self->m_connection));
}

ClsSocket* ClsSocket::newSharing(const Ref<Socket2>& connection) {
  auto clone = Ref<ClsSocket>::adopt(new (std::nothrow) ClsSocket(connection));
  if (!clone) return nullptr;
  clone->copySettingsFrom(*this);
  clone->m_reuseAddr = m_reuseAddr;
  clone->m_keepAlive = m_keepAlive;
  clone->m_listenPort = m_listenPort;
  clone->m_backlog = m_backlog;
  clone->m_debugDnsDelayMs = m_debugDnsDelayMs;
  clone->m_debugConnectDelayMs = m_debugConnectDelayMs;
  clone->m_lastTarget = m_lastTarget;
  return clone.release();
}

bool ClsSocket::TakeConnection(ClsSocket* socket) {
  MethodFrame frame(*this, "TakeConnection");
  frame.quiet();
  return checkObjectArg(socket, frame.log) && takeConnection(*socket, frame.log);
}

bool ClsSocket::takeConnection(ClsSocket& from, LogBase& log) {
  if (&from == this) return true;
  if (m_numCalls != 0) return refuse("Error: synchronous method in progress in caller.", log);
  // Two sockets may be taken by each other at once, so nobody waits for the other one's lock.
  const auto busy = [&] { return refuse("Error: synchronous method in progress in callee.", log); };
  if (!from.tryEnter()) return busy();
  const std::unique_ptr<ClsSocket, void (*)(ClsSocket*)> entered(
      &from, [](ClsSocket* other) { other->leaveCriticalSection(); });
  if (!from.m_connection) return refuse("No socket exists for taking.", log);
  if (from.m_numCalls != 0) return busy();
  copySettingsFrom(from);
  m_userData.copyFromX(from.m_userData);
  m_log.m_verboseLogging = from.m_log.m_verboseLogging;
  m_connectFailReason = from.m_connectFailReason;
  m_receiveFailReason = from.m_receiveFailReason;
  m_sendFailReason = from.m_sendFailReason;
  m_lastTarget = from.m_lastTarget;
  m_connection = from.m_connection;
  m_whyGone = from.m_whyGone;
  m_listenPort = from.m_listenPort;
  m_backlog = from.m_backlog;
  from.forgetConnection();
  return true;
}

// ---- certificates ----

ClsCert* ClsSocket::newCert(const Ref<Certificate>& cert, LogBase& log) {
  ClsCert* const made = cert ? ClsCert::createFromCert(cert.get(), log) : nullptr;
  if (made) made->setSystemCerts(getSystemCerts());
  return made;
}

ClsCert* ClsSocket::GetMyCert() {
  const Ref<ClsSocket> self = selected();
  MethodFrame frame(*self, "GetMyCert");
  const Ref<Socket2> connection = self->m_connection;
  if (!connection) frame.log.LogError("No socket.");
  return frame.done(self->newCert(connection ? connection->getTlsServerCert() : Ref<Certificate>(), frame.log));
}

ClsCert* ClsSocket::GetSslServerCert() {
  const Ref<ClsSocket> self = selected();
  MethodFrame frame(*self, "GetSslServerCert");
  const Ref<Socket2> connection = self->m_connection;
  if (!connection) frame.log.LogError("No socket, must call InitSslServer first.");
  const bool found = connection && connection->getRemoteServerCerts(nullptr, frame.log);
  return frame.done(self->newCert(found ? connection->getRemoteServerCert() : Ref<Certificate>(), frame.log));
}

}  // namespace tolvane
