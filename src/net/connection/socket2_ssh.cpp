// Connections through an SSH server: this object holds the SSH connection and the number of a channel. With TLS inside,
// an inner connection below the TLS channel holds both.
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "net/connection/socket2.h"
#include "net/tls/tls_channel.h"
#include "net/tls/tls_endpoint.h"

namespace tolvane {

// ---- who has the SSH connection ----

void Socket2::setSshTransport(const Ref<SshRoad>& transport, uint32_t channel) {
  Ref<SshRoad> before;  // let go without the lock
  const std::lock_guard guard(m_stateLock);
  before = std::exchange(m_sshTransport, transport);
  m_sshChannel = channel;
  if (transport || m_type == kSsh) m_type = transport ? kSsh : kPlain;
}

Ref<SshRoad> Socket2::takeSshTransport() {
  const std::lock_guard guard(m_stateLock);
  m_sshChannel = kNoSshChannel;
  return std::exchange(m_sshTransport, {});
}

void Socket2::dropSshTransport() { setSshTransport({}, kNoSshChannel); }

void Socket2::releaseSshTransport(SocketParams& sp, LogBase& log) {
  const Ref<SshRoad> road = takeSshTransport();
  if (!road || road->getRefCount() > 1) return;
  road->sendDisconnect(sp, log);
  road->closeConnection(log);
}

Ref<Socket2> Socket2::cloneForNewSshChannel(LogBase& log) {
  const LogContextExitor context(log, "cloneForNewSshChannel");
  if (!hasSshTransport()) {
    log.LogError("Not an SSH tunnel..");
    return {};
  }
  const Ref<Socket2> clone = createNew();
  clone->m_idleTimeout = getIdleTimeout();
  clone->m_socket->copyOptionsFrom(*m_socket);
  clone->setSshTransport(getSshTransport(), kNoSshChannel);
  return clone;
}

// ---- the SSH connection ----

bool Socket2::finishSshLogin(bool loggedIn, const char* failure, SocketParams& sp, LogBase& log) {
  if (loggedIn) return true;
  log.LogError(failure);
  if (sp.m_connectionClosed || sp.m_fatalError) {
    log.LogError("Socket connection lost.  Must reconnect with SSH server.");
    dropSshTransport();
  }
  return false;
}

bool Socket2::sshAuthenticatePw(std::string_view login, std::string_view password, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshAuthenticatePw");
  const Ref<SshRoad> road = getSshTransport();
  if (!road) return refuse("No SSH connection established!", log);
  return finishSshLogin(road->authenticateWithPassword(login, password, sp, log), "SSH password authentication failed.",
                        sp, log);
}

bool Socket2::sshAuthenticatePk(std::string_view login, _qxPublicKey& key, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshAuthenticatePk");
  const Ref<SshRoad> road = getSshTransport();
  if (!road) return refuse("No SSH connection established!", log);
  return finishSshLogin(road->authenticateWithKey(login, key, sp, log), "SSH publickey authentication failed.", sp,
                        log);
}

// ---- its channels ----

static bool isChannel(uint32_t number) { return number < 0xFFFFFFFE; }

bool Socket2::sshOpenChannel(std::string_view host, uint32_t port, uint32_t maxPacket, SshReadParams& params,
                             SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshOpenChannel");
  const Ref<SshRoad> road = getSshTransport();
  if (!road) return refuse("No SSH connection established!", log);
  if (isChannel(getSshChannelNum())) {
    log.LogInfo("Closing SSH Channel. (SSH tunnel remains open.)");
    LogNull noLog;
    sshCloseChannel(params, sp, noLog);
    sp.clearResults();
  }
  if (log.m_verboseLogging) log.LogInfo("Opening new SSH channel within SSH tunnel.");
  SshRoad::OpenFailure failure;
  if (road->openDirectChannel(trimmedView(host), port, maxPacket, params, failure, sp, log)) {
    setSshTransport(road, params.m_channelNum);
    if (!log.m_verboseLogging) return true;
    log.LogInfo("[SSH] Direct TCP/IP channel successfully opened.");
    log.LogDataUint32("sshChannelNum", params.m_channelNum);
    return true;
  }
  log.LogError("Failed to open direct-tcpip channel");
  log.LogDataUint32("failCode", failure.code);
  log.LogDataSb("failReason", failure.reason);
  if (!params.m_disconnected) return false;
  dropSshTransport();
  return refuse("SSH server disconnected.", log);
}

bool Socket2::sshCloseChannel(SshReadParams& params, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshCloseChannel");
  if (const auto tls = tlsChannel()) {
    if (Ref<SshRoad> road = tls->endpoint().sshTlsEndpointCloseChannel(params, sp, log)) {
      setSshTransport(road, kNoSshChannel);
      tls->closeTransport(true, log);
    }
    return true;
  }
  const Ref<SshRoad> road = getSshTransport();
  if (!road) return refuse("No SSH connection exists.", log);
  const uint32_t channel = getSshChannelNum();
  if (!isChannel(channel)) return true;
  params.m_channelNum = channel;
  const bool closed = road->closeChannel(params, sp, log);
  road->releaseChannel(channel);
  setSshTransport(road, kNoSshChannel);
  if (!params.m_disconnected) return closed;
  dropSshTransport();
  return refuse("SSH server disconnected.", log);
}

bool Socket2::sshCloseTunnel(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshCloseTunnel");
  if (const auto tls = tlsChannel()) tls->endpoint().sshTlsEndpointCloseTunnel(sp, log);
  releaseSshTransport(sp, log);
  m_type = kPlain;
  return true;
}

bool Socket2::receiveFromChannel(SshRoad& road, DataBuffer& out, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const uint32_t channel = getSshChannelNum();
  if (!isChannel(channel)) {
    sp.m_connectionClosed = true;
    return refuse("No SSH channel for reading.", log);
  }
  SshReadParams params;
  params.m_channelNum = channel;
  params.m_out = &out;
  params.m_idleTimeout = maxWait;
  const bool received = road.readChannelData(channel, params, sp, log);
  sp.m_sshChannelEof = params.m_receivedEof;
  sp.m_sshChannelClosed = params.m_receivedClose;
  if (params.m_receivedEof) {
    log.LogInfo("Received EOF on SSH channel.");
    return received;
  }
  if (!params.m_receivedClose && !params.m_disconnected && !params.m_channelGone) return received;
  log.LogInfo(params.m_receivedClose  ? "Received Close on SSH channel."
              : params.m_disconnected ? "Disconnected from SSH server."
                                      : "Channel no longer exists..");
  dropSshTransport();
  return received && params.m_receivedClose;
}

bool Socket2::sendToChannel(SshRoad& road, const void* data, uint32_t n, MaxWait maxWait, SocketParams& sp,
                            LogBase& log) {
  const uint32_t channel = getSshChannelNum();
  if (!isChannel(channel)) {
    sp.m_connectionClosed = true;
    return refuse("No SSH channel for sending.", log);
  }
  SshReadParams params;
  params.m_channelNum = channel;
  params.m_idleTimeout = maxWait;
  return road.sendChannelData(channel, data, n, params, sp, log);
}

}  // namespace tolvane
