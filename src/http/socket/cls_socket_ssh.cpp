// Connections of a Socket through an SSH server. The only source here that needs SSH keys.
#include "crypto/keys/public_key.h"
#include "http/socket/socket_call.h"
#include "ssh/client/cls_ssh.h"
#include "ssh/client/cls_ssh_key.h"

namespace tolvane {

// ---- the SSH connection ----

Ref<SshRoad> ClsSocket::getSshTransport(LogBase& log) {
  const LogContextExitor context(log, "getSshTransport");
  SshWay way;
  {
    // The way is copied under the lock and asked for its road outside it, so the lock is not held
    // during that work.
    const CritSecExitor lock(this);
    way = m_sshWay;
  }
  return way.isSet() ? way.road(log) : Ref<SshRoad>();
}

// The old connection belongs to the old road and is dropped first. It is gone even if use() then
// refuses the new road.
bool ClsSocket::useSshTransport(const Ref<SshRoad>& road) {
  forgetConnection();
  return m_sshWay.use(road);
}

bool ClsSocket::UseSsh(ClsSsh* ssh) {
  MethodFrame frame(*this, "UseSsh");
  if (!checkObjectArg(ssh, frame.log)) return frame.done(false);
  // The socket uses the connection that the SSH object already has and opens none itself.
  if (!useSshTransport(Ref<SshRoad>(ssh->getSshTransport().get())))
    return frame.done(
        refuse("No SSH transport exists (the SSH object was not connected to an SSH server).", frame.log));
  // This changes the caller's SSH object, too.
  ssh->put_StderrToStdout(false);
  return frame.done(true);
}

bool ClsSocket::SshOpenTunnel(const XString& host, int32_t port, ProgressEvent* events) {
  SocketCall call(selectedForConnecting(), "SshOpenTunnel", events);
  ClsSocket& self = call.socket;
  self.m_connectFailReason = kConnected;
  call.log.LogDataX("sshHostname", host);
  call.log.LogDataLong("port", port);
  // Stands until the outcome is known, so the early return below reports a failure and not an
  // earlier result.
  self.m_connectFailReason = kFailInternal;
  self.m_connectTimeout = MaxWait::ms(30000);  // what the last Connect was given may be too short for this server
  call.connection = {};
  if (!self.forgetUnused(call.log)) return call.done(false);
  SocketParams& sp = call.sp;
  // Serves as a mark that open() has given no reason. If it is still there after a failure, the
  // reason is worked out from the abort and timeout flags, in that order.
  sp.m_failReason = kConnected;
  const bool opened = self.m_sshWay.open(host.view(), uint32_t(port), self, self.m_maxReadIdle, sp, call.log);
  if (!opened && sp.m_failReason == kConnected)  // it was reached, but is no good SSH server
    sp.m_failReason = sp.m_aborted ? kFailAborted : sp.m_timedOut ? kFailTimeout : kFailInternal;
  self.m_connectFailReason = sp.m_failReason;
  // The road is asked for only after success, and may have no underlying socket, so both are
  // tested before the options are set.
  const Ref<SshRoad> road = opened ? self.m_sshWay.road(call.log) : Ref<SshRoad>();
  if (const auto socket = road ? road->getUnderlyingSocket() : nullptr) {
    socket->setKeepAlive(self.m_keepAlive);
    socket->logSocketOptions(call.log);
  }
  return call.done(opened);
}

bool ClsSocket::SshAuthenticatePw(const XString& login, const XString& password, ProgressEvent* events) {
  SocketCall call(selected(), "SshAuthenticatePw", events, &ClsSocket::m_sendFailReason);
  // Logging in both sends and waits for answers, so it takes both directions before it starts.
  // Failures are reported through m_sendFailReason.
  return call.done(call.takeReading() && call.takeWriting() &&
                   call.socket.m_sshWay.logIn(login.view(), password.view(), call.sp, call.log));
}

bool ClsSocket::SshAuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events) {
  SocketCall call(selected(), "SshAuthenticatePk", events, &ClsSocket::m_sendFailReason);
  // The login works with its own copy of the key, made after the check for null and before
  // anything is sent.
  _qxPublicKey copy;
  return call.done(call.takeReading() && call.takeWriting() && checkObjectArg(key, call.log) &&
                   key->copyToPublicKey(copy, call.log) &&
                   call.socket.m_sshWay.logIn(login.view(), copy, call.sp, call.log));
}

bool ClsSocket::SshCloseTunnel(ProgressEvent* events) {
  SocketCall call(selected(), "SshCloseTunnel", events, &ClsSocket::m_sendFailReason);
  ClsSocket& self = call.socket;
  if (!self.m_sshWay.isSet()) return call.done(call.fail(kNoConnection, "No SSH tunnel to close."));
  // The reference is moved out of the call, so the connection outlives forgetConnection and can
  // still be closed below.
  const Ref<Socket2> connection = std::exchange(call.connection, {});
  self.forgetConnection();
  // The connection runs through the tunnel, so it is closed before the tunnel is, with a wait of
  // at most 100 ms.
  if (connection) connection->sockCloseNoLog(true, true, MaxWait::ms(100), call.sp.m_monitor);
  self.m_sshWay.close(call.sp, call.log);
  return call.done(true);
}

// ---- its channels ----

ClsSocket* ClsSocket::SshOpenChannel(const XString& host, int32_t port, bool tls, int32_t maxWaitMs,
                                     ProgressEvent* events) {
  SocketCall call(selectedForConnecting(), "SshOpenChannel", events);
  const auto failed = [&](const char* why) {
    call.log.LogError(why);
    return call.done<ClsSocket>(nullptr);
  };
  // A channel needs a tunnel to run through, so this is checked before a new socket is made.
  if (!call.socket.m_sshWay.isSet()) return failed("No SSH tunnel for creating a new channel.");
  // The channel is a ClsSocket of its own, connected like others, with this call's sp and log.
  auto channel = Ref<ClsSocket>::adopt(call.socket.newSharing({}));
  XString name;
  name.copyFromX(host);
  const bool connected =
      channel && channel->clsSocketConnect(name, uint32_t(port), tls, MaxWait::ofScript(maxWaitMs), call.sp, call.log);
  // On success release() hands the reference over to the caller. On failure the Ref keeps it, and
  // the new socket goes when the method ends.
  return call.done(connected ? channel.release() : nullptr);
}

}  // namespace tolvane
