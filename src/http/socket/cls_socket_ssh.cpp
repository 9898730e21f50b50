// Connections of a Socket through an SSH server. The only source here that needs SSH keys.
#include "crypto/keys/public_key.h"
#include "http/socket/socket_call.h"
#include "ssh/client/cls_ssh.h"
#include "ssh/client/cls_ssh_key.h"

namespace tolvane {

// ---- the SSH connection ----

Ref<SshRoad> ClsSocket::getSshTransport(LogBase& log) {
  const LogContextExitor context(log, "getSshTransport");
  const Ref<Socket2> connection = getSocket2();
  return connection ? connection->getSshTransport() : Ref<SshRoad>();
}

void ClsSocket::useSshTransport(const Ref<SshRoad>& road, LogBase& log) {
  ensureSocket2();
  m_connection->setSshTransport(road, kNoSshChannel);
  if (log.m_verboseLogging) m_connection->logConnectionType(log);
}

bool ClsSocket::UseSsh(ClsSsh* ssh) {
  MethodFrame frame(*this, "UseSsh");
  if (!checkObjectArg(ssh, frame.log)) return frame.done(false);
  const Ref<SshTransport> transport = ssh->getSshTransport();
  if (!transport)
    return frame.done(
        refuse("No SSH transport exists (the SSH object was not connected to an SSH server).", frame.log));
  useSshTransport(Ref<SshRoad>(transport.get()), frame.log);
  ssh->put_StderrToStdout(false);
  return frame.done(true);
}

bool ClsSocket::SshOpenTunnel(const XString& host, int32_t port, ProgressEvent* events) {
  SocketCall call(selected(), "SshOpenTunnel", events);
  ClsSocket& self = call.socket;
  self.m_connectFailReason = kConnected;
  call.log.LogDataX("sshHostname", host);
  call.log.LogDataLong("port", port);
  if (!self.checkRecreate(false, call.sp, call.log)) {
    self.m_connectFailReason = kFailInternal;
    return call.done(false);
  }
  const Ref<Socket2> connection = self.m_connection;
  if (!connection->sshTunnel(host.view(), uint32_t(port), self, call.sp, call.log)) {
    if (self.m_connection.get() == connection.get()) self.forgetConnection();
    self.m_connectFailReason = call.sp.m_failReason != kConnected ? call.sp.m_failReason : uint32_t(kFailInternal);
    return call.done(false);
  }
  if (self.m_tcpNoDelay) connection->setTcpNoDelay(true, call.log);
  if (self.m_keepAlive) connection->setKeepAlive(true);
  connection->logSocketOptions(call.log);
  return call.done(true);
}

bool ClsSocket::SshAuthenticatePw(const XString& login, const XString& password, ProgressEvent* events) {
  SocketCall call(selected(), "SshAuthenticatePw", events, &ClsSocket::m_sendFailReason);
  return call.done(call.takeReading() && call.takeWriting() && call.hasConnection() &&
                   call.connection->sshAuthenticatePw(login.view(), password.view(), call.sp, call.log));
}

bool ClsSocket::SshAuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events) {
  SocketCall call(selected(), "SshAuthenticatePk", events, &ClsSocket::m_sendFailReason);
  _qxPublicKey copy;
  return call.done(call.takeReading() && call.takeWriting() && call.hasConnection() && checkObjectArg(key, call.log) &&
                   key->copyToPublicKey(copy, call.log) &&
                   call.connection->sshAuthenticatePk(login.view(), copy, call.sp, call.log));
}

bool ClsSocket::SshCloseTunnel(ProgressEvent* events) {
  SocketCall call(selected(), "SshCloseTunnel", events, &ClsSocket::m_sendFailReason);
  return call.done(call.hasConnection() && call.connection->sshCloseTunnel(call.sp, call.log));
}

// ---- its channels ----

ClsSocket* ClsSocket::SshOpenChannel(const XString& host, int32_t port, bool tls, int32_t maxWaitMs,
                                     ProgressEvent* events) {
  SocketCall call(selected(), "SshOpenChannel", events);
  const auto failed = [&](const char* why) {
    call.log.LogError(why);
    return call.done<ClsSocket>(nullptr);
  };
  if (!call.connection) return failed("No SSH tunnel for creating a new channel.");
  if (!call.connection->isSshTunnel()) return failed("Must be an SSH tunnel to create an SSH channel.");
  auto channel = Ref<ClsSocket>::adopt(call.socket.newSharing(call.connection->cloneForNewSshChannel(call.log)));
  XString name;
  name.copyFromX(host);
  const bool connected =
      channel && channel->m_connection &&
      channel->clsSocketConnect(name, uint32_t(port), tls, MaxWait::ofScript(maxWaitMs), call.sp, call.log);
  return call.done(connected ? channel.release() : nullptr);
}

}  // namespace tolvane
