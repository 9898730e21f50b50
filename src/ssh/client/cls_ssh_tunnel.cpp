#include "ssh/client/cls_ssh_tunnel.h"

#include <condition_variable>
#include <mutex>

#include "core/call/waiting_frame.h"
#include "core/log/refuse.h"
#include "core/object/threads.h"
#include "platform/ip_address.h"
#include "platform/system.h"
#include "ssh/client/cls_ssh_connect.h"

namespace tolvane {

constexpr MaxWait kLook = MaxWait::ms(10000);  // how often the threads see whether the tunnel is of any use

class ClsSshTunnel::Worker {
 public:
  using Work = std::function<void(WakeUpHandle& stop)>;
  static std::shared_ptr<Worker> start(const Work& work) {  // null: there is no thread
    const auto worker = std::make_shared<Worker>();
    const auto run = [worker, work] {
      work(worker->m_stop);
      const std::lock_guard guard(worker->m_lock);
      worker->m_isRunning = false;
      worker->m_ended.notify_all();
    };
    return startThread(ThreadKind::Helper, run, [worker] { worker->stop(); }) ? worker : nullptr;
  }
  void stop() { m_stop.ring(); }
  bool isRunning() const {
    const std::lock_guard guard(m_lock);
    return m_isRunning;
  }
  bool waitForEnd(MaxWait maxWait) {
    std::unique_lock guard(m_lock);
    return m_ended.wait_for(guard, std::chrono::milliseconds(maxWait.inMs()), [this] { return !m_isRunning; });
  }

 private:
  WakeUpHandle m_stop;
  mutable std::mutex m_lock;
  std::condition_variable m_ended;
  bool m_isRunning = true;
};

ClsSshTunnel::ClsSshTunnel()
    : m_acceptLog(std::make_shared<TolvaneLog>()),
      m_tunnelLog(std::make_shared<TolvaneLog>()),
      m_clients(std::make_shared<TunnelClients>(m_tunnelLog)) {
  m_tcpNoDelay = true;
  m_heartbeatMs = 100;  // scripts cannot set it, but may have an AbortCheck
}

ClsSshTunnel* ClsSshTunnel::createNew() { return new (std::nothrow) ClsSshTunnel; }
ClsSshTunnel::~ClsSshTunnel() { m_clients->m_isHeld = false; }

// A connect ends the one before. Whoever logs in or accepts clients waits for it.
TaskPlan ClsSshTunnel::planTask(std::string_view method, int32_t) {
  return {this, method.starts_with("Connect") ? WorkPlace::kOpening : WorkPlace::kAlone};
}

void ClsSshTunnel::getLog(TolvaneLog& log, XString& out) {
  StringBuffer text;
  log.getText(text);
  out.setFromSbUtf8(text);
}

void ClsSshTunnel::getPath(TolvaneLog& log, XString& out) {
  StringBuffer path;
  log.getFilePath(path);
  out.setFromSbUtf8(path);
}

// --- The SSH connection ---------------------------------------------------------------------------------------------

bool ClsSshTunnel::connect(const OpenConnection& open, LogBase& log) {
  if (const Ref<SshTransport> former = m_transport) {
    disconnectAllClients(true, log);
    if (m_reader) m_reader->stop();
    former->closeConnection(log);
  }
  m_clients->use({});
  m_hostKeyFingerprint.clear();
  const Ref<SshTransport> transport = m_transport = SshTransport::createNew();
  transport->setKeepAliveMs(20000);
  const MaxWait loginTimeout = transport->getIdleTimeout();
  transport->setIdleTimeout(m_connectTimeout);  // IdleTimeoutMs is that of the clients
  const bool connected = open(*transport);
  transport->setIdleTimeout(loginTimeout);
  if (m_transport.get() != transport.get()) return refuse("Another connect came in between.", log);
  if (!connected) {
    m_transport = {};
    return false;
  }
  StringBuffer fingerprint;
  transport->getStringProp("hostkeyfingerprint", fingerprint);
  m_hostKeyFingerprint.setFromSbUtf8(fingerprint);
  return true;
}

bool ClsSshTunnel::Connect(const XString& host, int32_t port, ProgressEvent* events) {
  WaitingFrame frame(*this, "Connect_SshTunnel", events);
  m_hostname.copyFromX(host);
  m_port = port;
  const auto open = [&](SshTransport& transport) {
    return connectSsh(transport, host, port, *this, frame.sp, frame.log);
  };
  return frame.done(connect(open, frame.log));
}

bool ClsSshTunnel::ConnectThroughSsh(ClsSsh* ssh, const XString& host, int32_t port, ProgressEvent* events) {
  WaitingFrame frame(*this, "ConnectThroughSsh_Tunnel", events);
  m_hostname.copyFromX(host);
  m_port = port;
  const auto open = [&](SshTransport& transport) {
    return connectSshThrough(transport, ssh, host, port, *this, frame.sp, frame.log);
  };
  return frame.done(connect(open, frame.log));
}

// A look at a lost connection lends the lock, and another one may come here meanwhile.
Ref<SshTransport> ClsSshTunnel::getConnected(LogBase& log) const {
  const Ref<SshTransport> transport = m_transport;
  return transport && transport->isConnected(log) ? transport : Ref<SshTransport>();
}

bool ClsSshTunnel::IsSshConnected() {
  MethodFrame frame(*this, "IsSshConnected");
  return frame.done(bool(getConnected(frame.log)));
}

bool ClsSshTunnel::logIn(const SshLogin& login, SocketParams& sp, LogBase& log) {
  const Ref<SshTransport> transport = getConnected(log);
  if (!transport) return refuse("Not yet connected to the SSH tunnel.", log);
  if (transport->isAuthenticated()) return refuse("Already authenticated.", log);
  int32_t reason;
  return login.run(*transport, reason, sp, log) && startReading(transport, log);
}

// Somebody reads the connection all the time, so that it also lives on without clients.
bool ClsSshTunnel::startReading(const Ref<SshTransport>& transport, LogBase& log) {
  const auto read = [transport, clients = m_clients, tunnelLog = m_tunnelLog](WakeUpHandle& stop) {
    SocketParams sp;
    sp.m_wakeUp = &stop;
    SshReadParams params;
    params.m_idleTimeout = kLook;
    const auto tellClient = [&](SshChannel& channel) {
      if (std::exchange(channel.hasNews, false)) clients->look(channel.number);
      return false;
    };
    LogNull quiet;
    do {
      transport->waitForChannel(kNoSshChannel, tellClient, params, sp, quiet);
      if (clients->isForsaken()) return;
    } while (sp.isTimeoutOnly());
    if (stop.isRung()) return;
    tunnelLog->LogError("The SSH connection was lost.");
    clients->endAll();
  };
  m_reader = Worker::start(read);
  if (!m_reader) return refuse("The SSH tunnel thread did not start.", log);
  m_clients->use(transport);
  return true;
}

bool ClsSshTunnel::AuthenticatePw(const XString& login, const XString& password, ProgressEvent* events) {
  WaitingFrame frame(*this, "AuthenticatePw", events);
  return frame.done(logIn(SshLogin(login, &password), frame.sp, frame.log));
}

bool ClsSshTunnel::AuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events) {
  WaitingFrame frame(*this, "AuthenticatePk", events);
  SshLogin with(login);
  with.setKey(key, frame.log);
  return frame.done(logIn(with, frame.sp, frame.log));
}

bool ClsSshTunnel::AuthenticatePwPk(const XString& login, const XString& password, ClsSshKey* key,
                                    ProgressEvent* events) {
  WaitingFrame frame(*this, "AuthenticatePwPk", events);
  SshLogin with(login, &password);
  with.setKey(key, frame.log);
  return frame.done(logIn(with, frame.sp, frame.log));
}

bool ClsSshTunnel::AuthenticateSecPw(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events) {
  WaitingFrame frame(*this, "AuthenticateSecPw", events);
  return frame.done(logIn(SshLogin(login, password, frame.log), frame.sp, frame.log));
}

bool ClsSshTunnel::AuthenticateSecPwPk(ClsSecureString* login, ClsSecureString* password, ClsSshKey* key,
                                       ProgressEvent* events) {
  WaitingFrame frame(*this, "AuthenticateSecPwPk", events);
  SshLogin with(login, password, frame.log);
  with.setKey(key, frame.log);
  return frame.done(logIn(with, frame.sp, frame.log));
}

bool ClsSshTunnel::CloseTunnel(bool wait) {
  constexpr MaxWait kMaxWait = MaxWait::ms(1500);
  endWaits();
  MethodFrame frame(*this, "CloseTunnel");
  stopAccepting(wait, frame.log);
  m_clients->use({});
  disconnectAllClients(wait, frame.log);
  bool hasStopped = true;
  if (m_reader && m_reader->isRunning()) {
    frame.log.LogInfo("Stopping SSH tunnel thread.");
    m_reader->stop();
    hasStopped = !wait || m_reader->waitForEnd(kMaxWait);
    if (!hasStopped) frame.log.LogError("Tunnel thread did not stop.");
  } else {
    frame.log.LogInfo("SSH tunnel thread is not running.");
  }
  if (const Ref<SshTransport> transport = std::exchange(m_transport, {})) {
    SocketParams sp;
    transport->sendDisconnect(sp, frame.log);
    transport->closeConnection(frame.log);
  }
  return frame.done(hasStopped);
}

// --- Clients --------------------------------------------------------------------------------------------------------

bool ClsSshTunnel::get_IsAccepting() {
  const CritSecExitor lock(this);
  return m_listener && m_listener->isRunning();
}

SocketHandle ClsSshTunnel::listen(uint32_t port, LogBase& log) {
  constexpr int kBacklog = 512;
  SocketAddress address = SocketAddress::any(m_preferIpv6, uint16_t(port));
  if (!m_listenAddress.isEmpty()) address.ip = ipAddressBytes(m_listenAddress.getUtf8());
  if (address.ip.empty() || port > UINT16_MAX) {
    log.LogDataX("listenBindIpAddress", m_listenAddress);
    log.LogDataUint32("port", port);
    log.LogError("Invalid address or port to listen at.");
    return kNoSocket;
  }
  const SocketHandle socket = openTcpSocket(address.isIpv6());
  if (socket != kNoSocket) {
    setSocketOption(socket, SocketOption::ReuseAddress, 1);
    SocketAddress bound;
    if (bindSocket(socket, address) && listenOnSocket(socket, kBacklog) && getSocketName(socket, bound)) {
      m_listenPort = bound.port;
      return socket;
    }
  }
  log.LogDataUint32("port", port);
  log.LogError(getLastErrorText());
  if (socket != kNoSocket) closeSocket(socket);
  return kNoSocket;
}

std::shared_ptr<const TunnelTarget> ClsSshTunnel::target() const {
  const auto target = std::make_shared<TunnelTarget>();
  if (!m_isDynamic) {
    target->host = m_destHostname.view();
    target->port = uint32_t(m_destPort);
  }
  target->isDynamic = m_isDynamic;
  target->user.append(m_inboundUsername.view());
  target->password.append(m_inboundPassword.view());
  target->idleTimeout = m_idleTimeout;
  return target;
}

bool ClsSshTunnel::BeginAccepting(int32_t port, ProgressEvent* events) {
  WaitingFrame frame(*this, "BeginAccepting", events);
  LogBase& log = frame.log;
  const Ref<SshTransport> transport = getConnected(log);
  if (!transport) return frame.done(refuse("Not yet connected to the SSH tunnel.", log));
  if (!transport->isAuthenticated()) return frame.done(refuse("Not yet authenticated.", log));
  if (!m_isDynamic) {
    if (m_destPort <= 0 || m_destPort > UINT16_MAX) return frame.done(refuse("Invalid static destination port.", log));
    if (m_destHostname.isEmpty()) return frame.done(refuse("Invalid static destination hostname or IP address.", log));
  }
  if (m_listener && m_listener->isRunning())
    return frame.done(refuse("Background thread for listening is already running or starting.", log));

  m_clients->setTarget(target());
  const SocketHandle listening = listen(uint32_t(port), log);
  if (listening == kNoSocket) return frame.done(false);
  const auto accept = [listening, clients = m_clients, acceptLog = m_acceptLog](WakeUpHandle& stop) {
    constexpr uint32_t kPauseMs = 100;
    while (!stop.isRung() && !clients->isForsaken()) {
      if (clients->isFull()) {  // those behind wait
        stop.sleep(kPauseMs);
        continue;
      }
      SocketWait waits[] = {{listening, true}, {stop.handle(), true}};
      waitForSockets(waits, 2, kLook.inMs());
      if (!waits[0].canRead) continue;
      const SocketHandle client = acceptFromSocket(listening);
      if (client != kNoSocket) {
        SocketAddress address;
        getPeerName(client, address);
        acceptLog->LogData("Accepted", (ipAddressText(address.ip) + ":" + std::to_string(address.port)).c_str());
        clients->add(client);
      } else if (getLastError() != kSocketWouldBlock) {
        acceptLog->LogError(getLastErrorText());
        stop.sleep(kPauseMs);  // until there are sockets again
      }
    }
    closeSocket(listening);
    clients->m_isAccepting = false;
    acceptLog->LogInfo("Listen thread exited.");
  };
  m_clients->m_isAccepting = true;
  m_listener = Worker::start(accept);
  if (m_listener) return frame.done(true);
  m_clients->m_isAccepting = false;
  closeSocket(listening);
  return frame.done(refuse("Listen thread did not start.", log));
}

bool ClsSshTunnel::stopAccepting(bool wait, LogBase& log) {
  constexpr MaxWait kMaxWait = MaxWait::ms(2500);
  if (!m_listener || !m_listener->isRunning()) return true;
  log.LogInfo("Stopping listen thread...");
  m_listener->stop();
  if (!wait) return true;
  if (!m_listener->waitForEnd(kMaxWait)) return refuse("Listen thread did not stop.", log);
  log.LogInfo("Listen thread exited.");
  return true;
}

bool ClsSshTunnel::StopAccepting(bool wait) {
  MethodFrame frame(*this, "StopAccepting");
  return frame.done(stopAccepting(wait, frame.log));
}

void ClsSshTunnel::disconnectAllClients(bool wait, LogBase& log) {
  constexpr MaxWait kMaxWait = MaxWait::ms(2000);
  m_clients->endAll();
  if (wait && m_clients->waitForEnds(kMaxWait)) log.LogInfo("All client threads stopped.");
}

bool ClsSshTunnel::DisconnectAllClients(bool wait) {
  MethodFrame frame(*this, "DisconnectAllClients");
  disconnectAllClients(wait, frame.log);
  return frame.done(true);
}

bool ClsSshTunnel::GetCurrentState(XString& out) {
  MethodFrame frame(*this, "GetCurrentState");
  const auto truth = [](bool is) { return is ? "true" : "false"; };
  StringBuffer xml("<CurrentState><tunnelManager>");
  appendXmlElement("bytesReceived", std::to_string(m_clients->numReceived()), xml);
  appendXmlElement("bytesSent", std::to_string(m_clients->numSent()), xml);
  appendXmlElement("running", truth(m_reader && m_reader->isRunning()), xml);
  appendXmlElement("dynamic", truth(m_isDynamic), xml);
  appendXmlElement("connected", truth(bool(getConnected(frame.log))), xml);
  appendXmlElement("hostname", m_hostname.view(), xml);
  appendXmlElement("port", std::to_string(m_port), xml);
  xml.append("</tunnelManager>");
  m_clients->appendState(xml);
  xml.append("</CurrentState>");
  return frame.done(out.setFromSbUtf8(xml));
}

}  // namespace tolvane
