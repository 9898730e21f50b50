// The public class SshTunnel: listens on a port of this machine, and lets whoever connects there through an SSH server,
// to one destination or, as a SOCKS proxy, to any. Any thread may call it.
//
// The work goes on in threads of its own: one listens, one reads the SSH connection, and each client has one. They
// share what they need with this object and never take its lock. So a tunnel works on when its object is gone, until
// the process ends.
#pragma once
#include <functional>
#include <memory>

#include "core/log/tolvane_log.h"
#include "core/object/ref.h"
#include "net/connection/cls_tls.h"
#include "ssh/client/tunnel_client.h"
#include "ssh/transport/transport.h"

namespace tolvane {

class ClsSecureString;
class ClsSsh;
class ClsSshKey;
class SshLogin;

class ClsSshTunnel : public _clsTls {
 public:
  ClsSshTunnel();
  static ClsSshTunnel* createNew();  // null when memory runs out
  ~ClsSshTunnel() override;

  // ---- properties. Those about clients count from the next BeginAccepting on ----

  void get_AcceptLog(XString& out) { getLog(*m_acceptLog, out); }
  void put_AcceptLog(const XString& text) { m_acceptLog->setText(text.getUtf8()); }
  void get_AcceptLogPath(XString& out) { getPath(*m_acceptLog, out); }
  void put_AcceptLogPath(const XString& path) { m_acceptLog->setFilePath(path.getUtf8()); }
  bool get_KeepAcceptLog() { return m_acceptLog->m_keep; }
  void put_KeepAcceptLog(bool on) { m_acceptLog->m_keep = on; }
  void get_TunnelLog(XString& out) { getLog(*m_tunnelLog, out); }
  void put_TunnelLog(const XString& text) { m_tunnelLog->setText(text.getUtf8()); }
  void get_TunnelLogPath(XString& out) { getPath(*m_tunnelLog, out); }
  void put_TunnelLogPath(const XString& path) { m_tunnelLog->setFilePath(path.getUtf8()); }
  bool get_KeepTunnelLog() { return m_tunnelLog->m_keep; }
  void put_KeepTunnelLog(bool on) { m_tunnelLog->m_keep = on; }

  void get_DestHostname(XString& out) { read(m_destHostname, out); }
  void put_DestHostname(const XString& host) { write(m_destHostname, host); }
  int32_t get_DestPort() { return read(m_destPort); }
  void put_DestPort(int32_t port) { write(m_destPort, port); }
  bool get_DynamicPortForwarding() { return read(m_isDynamic); }  // as a SOCKS proxy
  void put_DynamicPortForwarding(bool on) { write(m_isDynamic, on); }
  void get_InboundSocksUsername(XString& out) { read(m_inboundUsername, out); }
  void put_InboundSocksUsername(const XString& name) { write(m_inboundUsername, name); }
  void get_InboundSocksPassword(XString& out) { read(m_inboundPassword, out); }
  void put_InboundSocksPassword(const XString& password) { write(m_inboundPassword, password); }
  int32_t get_IdleTimeoutMs() { return read(m_idleTimeoutMs); }  // of a client in both directions
  void put_IdleTimeoutMs(int32_t ms) { write(m_idleTimeoutMs, ms < 0 ? 0 : ms); }
  void get_ListenBindIpAddress(XString& out) { read(m_listenAddress, out); }  // empty: all
  void put_ListenBindIpAddress(const XString& address) { write(m_listenAddress, address); }
  int32_t get_ListenPort() { return read(m_listenPort); }
  void get_OutboundBindIpAddress(XString& out) { read(m_outboundAddress, out); }
  void put_OutboundBindIpAddress(const XString& address) { write(m_outboundAddress, address); }
  int32_t get_OutboundBindPort() { return read(m_outboundPort); }
  void put_OutboundBindPort(int32_t port) { write(m_outboundPort, port); }
  bool get_IsAccepting();
  void get_HostKeyFingerprint(XString& out) { read(m_hostKeyFingerprint, out); }

  // ---- the SSH connection ----

  bool Connect(const XString& host, int32_t port, ProgressEvent* events);
  bool ConnectThroughSsh(ClsSsh* ssh, const XString& host, int32_t port, ProgressEvent* events);
  bool AuthenticatePw(const XString& login, const XString& password, ProgressEvent* events);
  bool AuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events);
  bool AuthenticatePwPk(const XString& login, const XString& password, ClsSshKey* key, ProgressEvent* events);
  bool AuthenticateSecPw(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events);
  bool AuthenticateSecPwPk(ClsSecureString* login, ClsSecureString* password, ClsSshKey* key, ProgressEvent* events);
  bool IsSshConnected();
  bool CloseTunnel(bool wait);  // stops all of it

  // ---- clients ----

  bool BeginAccepting(int32_t port, ProgressEvent* events);  // 0: the system chooses one, see ListenPort
  bool StopAccepting(bool wait);                             // the clients stay
  bool DisconnectAllClients(bool wait);
  bool GetCurrentState(XString& out);

 private:
  class Worker;  // a thread that can be stopped and waited for
  using OpenConnection = std::function<bool(SshTransport&)>;

  static void getLog(TolvaneLog& log, XString& out);
  static void getPath(TolvaneLog& log, XString& out);
  bool connect(const OpenConnection& open, LogBase& log);
  bool logIn(const SshLogin& login, SocketParams& sp, LogBase& log);
  bool startReading(const Ref<SshTransport>& transport, LogBase& log);
  SocketHandle listen(uint32_t port, LogBase& log);
  bool stopAccepting(bool wait, LogBase& log);
  void disconnectAllClients(bool wait, LogBase& log);

  const std::shared_ptr<TolvaneLog> m_acceptLog, m_tunnelLog;
  const std::shared_ptr<TunnelClients> m_clients;
  Ref<SshTransport> m_transport;
  std::shared_ptr<Worker> m_listener, m_reader;
  XString m_hostKeyFingerprint, m_hostname;
  int32_t m_port = 0, m_listenPort = 0;

  XString m_destHostname, m_inboundUsername, m_listenAddress, m_outboundAddress;
  XBurnAfterUsing m_inboundPassword;
  bool m_isDynamic = false;
  int32_t m_destPort = 0, m_idleTimeoutMs = 30000, m_outboundPort = 0;
};

}  // namespace tolvane
