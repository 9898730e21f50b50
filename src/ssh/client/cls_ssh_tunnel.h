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

/// Listens on a port of this machine and takes clients through an SSH server to another host, or anywhere as a SOCKS
/// proxy.
/// - The whole network can use the port, unless `ListenBindIpAddress` is `127.0.0.1`.
/// - It works in the background until `CloseTunnel`, or until the script ends: it doesn't keep the script running, as a
///   server or a timer of yours does.
/// - After the SSH connection is lost, the port stays open, and serves again after the next `Connect` and login.
class ClsSshTunnel : public _clsTls {
 public:
  ClsSshTunnel();
  static ClsSshTunnel* createNew();  // null when memory runs out
  TaskPlan planTask(std::string_view method, int32_t number) override;
  ~ClsSshTunnel() override;

  // ---- properties. Those about clients count from the next client on ----

  /// What happened on the port, if `KeepAcceptLog` is on.
  void get_AcceptLog(XString& out) { getLog(*m_acceptLog, out); }
  void put_AcceptLog(const XString& text) { m_acceptLog->setText(text.getUtf8()); }
  /// A file for the same.
  void get_AcceptLogPath(XString& out) { getPath(*m_acceptLog, out); }
  void put_AcceptLogPath(const XString& path) { m_acceptLog->setFilePath(path.getUtf8()); }
  /// Keeps what happens on the port in `AcceptLog`.
  bool get_KeepAcceptLog() { return m_acceptLog->m_keep; }
  void put_KeepAcceptLog(bool on) { m_acceptLog->m_keep = on; }
  /// What happened in the tunnel, if `KeepTunnelLog` is on.
  void get_TunnelLog(XString& out) { getLog(*m_tunnelLog, out); }
  void put_TunnelLog(const XString& text) { m_tunnelLog->setText(text.getUtf8()); }
  /// A file for the same.
  void get_TunnelLogPath(XString& out) { getPath(*m_tunnelLog, out); }
  void put_TunnelLogPath(const XString& path) { m_tunnelLog->setFilePath(path.getUtf8()); }
  /// Keeps what happens in the tunnel in `TunnelLog`.
  bool get_KeepTunnelLog() { return m_tunnelLog->m_keep; }
  void put_KeepTunnelLog(bool on) { m_tunnelLog->m_keep = on; }

  /// The host that all clients get to.
  void get_DestHostname(XString& out) { read(m_destHostname, out); }
  void put_DestHostname(const XString& host) { writeForClients(m_destHostname, host); }
  /// The port that all clients get to.
  int32_t get_DestPort() { return read(m_destPort); }
  void put_DestPort(int32_t port) { writeForClients(m_destPort, port); }
  /// Serves as a SOCKS proxy: clients say where they want to go. Set `InboundSocksUsername`, or it serves anybody who
  /// reaches it.
  bool get_DynamicPortForwarding() { return read(m_isDynamic); }
  void put_DynamicPortForwarding(bool on) { writeForClients(m_isDynamic, on); }
  /// The login that SOCKS clients must give; empty: none.
  void get_InboundSocksUsername(XString& out) { read(m_inboundUsername, out); }
  void put_InboundSocksUsername(const XString& name) { writeForClients(m_inboundUsername, name); }
  /// The password that SOCKS clients must give.
  void get_InboundSocksPassword(XString& out) { read(m_inboundPassword, out); }
  void put_InboundSocksPassword(const XString& password) { writeForClients(m_inboundPassword, password); }
  /// Milliseconds without a byte in any direction after which a client is dropped; 0: hours.
  int32_t get_IdleTimeoutMs() { return read(m_idleTimeout).forScript(); }
  void put_IdleTimeoutMs(int32_t ms) { writeForClients(m_idleTimeout, MaxWait::ofScript(ms)); }
  /// The address to listen at, such as `127.0.0.1`; empty: all addresses of the machine.
  void get_ListenBindIpAddress(XString& out) { read(m_listenAddress, out); }
  void put_ListenBindIpAddress(const XString& address) { write(m_listenAddress, address); }
  /// The port on which clients are accepted.
  int32_t get_ListenPort() { return read(m_listenPort); }
  /// It is only stored.
  void get_OutboundBindIpAddress(XString& out) { read(m_outboundAddress, out); }
  void put_OutboundBindIpAddress(const XString& address) { write(m_outboundAddress, address); }
  /// It is only stored.
  int32_t get_OutboundBindPort() { return read(m_outboundPort); }
  void put_OutboundBindPort(int32_t port) { write(m_outboundPort, port); }
  /// Whether clients are accepted.
  bool get_IsAccepting();
  /// The fingerprint of the server's key, in the form of `Ssh.HostKeyFingerprint`. Compare it before you log in: nobody
  /// else does.
  void get_HostKeyFingerprint(XString& out) { read(m_hostKeyFingerprint, out); }

  // ---- the SSH connection ----

  /// Connects to a server, and waits for its key no longer than `ConnectTimeoutMs`. Log in next.
  bool Connect(const XString& host, int32_t port, ProgressEvent* events);
  /// Connects to a server through another one.
  bool ConnectThroughSsh(ClsSsh* ssh, const XString& host, int32_t port, ProgressEvent* events);
  /// Logs in with a password.
  bool AuthenticatePw(const XString& login, const XString& password, ProgressEvent* events);
  /// Logs in with a key.
  bool AuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events);
  /// Logs in to servers that want both a password and a key.
  bool AuthenticatePwPk(const XString& login, const XString& password, ClsSshKey* key, ProgressEvent* events);
  /// Logs in with `SecureString` objects.
  bool AuthenticateSecPw(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events);
  /// Logs in with a password and a key, from `SecureString` objects.
  bool AuthenticateSecPwPk(ClsSecureString* login, ClsSecureString* password, ClsSshKey* key, ProgressEvent* events);
  /// Whether the SSH connection is there.
  bool IsSshConnected();
  /// Ends all of it, and waits for that if you like.
  bool CloseTunnel(bool wait);

  // ---- clients ----

  /// Listens on a port, in the background; 0: any that is free, see `ListenPort`.
  bool BeginAccepting(int32_t port, ProgressEvent* events);
  /// Accepts no more clients. Those that are there stay.
  bool StopAccepting(bool wait);
  /// Closes the connections of all clients.
  bool DisconnectAllClients(bool wait);
  /// Clients and bytes, as XML.
  bool GetCurrentState(XString& out);

 private:
  class Worker;  // a thread that can be stopped and waited for
  using OpenConnection = std::function<bool(SshTransport&)>;

  template <class Member, class Value>
  void writeForClients(Member& member, const Value& value) {
    const CritSecExitor lock(this);
    write(member, value);
    m_clients->setTarget(target());
  }
  std::shared_ptr<const TunnelTarget> target() const;
  static void getLog(TolvaneLog& log, XString& out);
  static void getPath(TolvaneLog& log, XString& out);
  Ref<SshTransport> getConnected(LogBase& log) const;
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
  int32_t m_destPort = 0, m_outboundPort = 0;
  MaxWait m_idleTimeout = MaxWait::ms(30000);
};

}  // namespace tolvane
