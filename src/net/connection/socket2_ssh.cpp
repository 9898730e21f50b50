// Connections through an SSH server: this object holds the SSH connection and the number of a channel, as long as that
// is open. With TLS inside, an inner connection below the TLS channel holds both.
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "net/connection/bandwidth_throttle.h"
#include "net/connection/cls_tls.h"
#include "net/connection/socket2.h"
#include "net/tls/tls_channel.h"
#include "net/tls/tls_endpoint.h"

namespace tolvane {

// ---- who has the SSH connection ----

void Socket2::setSshTransport(const Ref<SshRoad>& transport, uint32_t channel) {
  Ref<SshRoad> before;  // let go without the lock
  // The guard is declared after the old reference and so is destroyed before it. In the other
  // order the last release of an SSH connection would run under the lock.
  const std::lock_guard guard(m_stateLock);
  before = std::exchange(m_sshTransport, transport);
  m_sshChannel = channel;
  // Any transport makes this an SSH connection. Without one, only an SSH type falls back to plain,
  // and a TLS type stays.
  if (transport || m_type == kSsh) m_type = transport ? kSsh : kPlain;
}

// Moves the transport out and forgets the channel number, but leaves m_type to the caller. Whoever
// needs the number has to read it before this call.
Ref<SshRoad> Socket2::takeSshTransport() {
  const std::lock_guard guard(m_stateLock);
  m_sshChannel = kNoSshChannel;
  return std::exchange(m_sshTransport, {});
}

// ---- its channels ----

static bool isChannel(uint32_t number) { return number < 0xFFFFFFFE; }

// Opens a channel to host and port through the SSH connection this object already holds. On
// failure the transport stays set, so closing or trying again is up to the caller.
bool Socket2::sshOpenChannel(std::string_view host, uint32_t port, uint32_t maxPacket, SshReadParams& params,
                             SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshOpenChannel");
  const Ref<SshRoad> road = getSshTransport();
  if (!road) return refuse("No SSH connection established!", log);
  if (log.m_verboseLogging) log.LogInfo("Opening new SSH channel within SSH tunnel.");
  SshRoad::OpenFailure failure;
  if (road->openDirectChannel(trimmedView(host), port, maxPacket, params, failure, sp, log)) {
    // The road is the same as before. It is set again so that it and the new channel number are
    // stored under one lock.
    setSshTransport(road, params.m_channelNum);
    if (!log.m_verboseLogging) return true;
    log.LogInfo("[SSH] Direct TCP/IP channel successfully opened.");
    log.LogDataUint32("sshChannelNum", params.m_channelNum);
    return true;
  }
  log.LogError("Failed to open direct-tcpip channel");
  log.LogDataUint32("failCode", failure.code);
  log.LogDataSb("failReason", failure.reason);
  return params.m_disconnected ? refuse("SSH server disconnected.", log) : false;
}

// Takes the SSH connection from the settings, opens a channel to the host in it and, with tls,
// starts TLS inside that channel. If any of these steps fails, this object is closed and
// sp.m_failReason gets a reason in every case.
bool Socket2::connectThroughSsh(std::string_view host, uint32_t port, bool tls, _clsTls& settings, SocketParams& sp,
                                LogBase& log) {
  sp.clearResults();
  beginConnecting(host, port, log);
  const MaxWait maxWait = settings.m_connectTimeout;
  SshReadParams params;
  params.m_idleTimeout = params.m_readTimeout = maxWait;
  const Ref<SshRoad> road = settings.m_sshWay.road(log);
  // Set before there is a channel, because sshOpenChannel looks for the SSH connection in this
  // object.
  if (road) setSshTransport(road, kNoSshChannel);
  if (road && sshOpenChannel(host, port, 32768, params, sp, log) &&
      (!tls || startTlsThroughSsh(host, settings, m_idleTimeout, sp, log)))
    return true;
  // Saved before the closing. If no step has named a reason, it is derived from the flags, with an
  // abort ahead of a time-out and a rejection as what remains.
  const uint32_t reason = sp.m_failReason;
  sockCloseNoLog(true, false, MaxWait::none(), nullptr);
  sp.m_failReason = reason != kConnected ? reason
                    : sp.m_aborted       ? kFailAborted
                    : sp.m_timedOut      ? kFailTimeout
                                         : kFailRejected;
  TolvaneSocket::logConnectFailReason(sp.m_failReason, log);
  return false;
}

// The SSH connection stays, for others.
bool Socket2::sshCloseChannel(SshReadParams& params, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshCloseChannel");
  if (const auto tls = tlsChannel()) {
    // With TLS inside, the inner connection has the channel. It has no TLS of its own, so this
    // call goes only one level deeper.
    const Ref<Socket2> inner = tls->endpoint().detachInnerConnection();
    const bool closed = inner && inner->sshCloseChannel(params, sp, log);
    tls->closeTransport(true, log);
    m_type = kPlain;
    return closed;
  }
  const uint32_t channel = getSshChannelNum();
  const Ref<SshRoad> road = getSshTransport();
  // This object gives up the channel before the closing begins, so nobody can get its number from
  // here meanwhile. The local reference keeps the SSH connection alive until the end.
  setSshTransport({}, kNoSshChannel);
  // Without an open channel there is nothing to close, and that counts as success.
  if (!road || !isChannel(channel)) return true;
  params.m_channelNum = channel;
  const bool closed = road->closeChannel(params, sp, log);
  // The number is released whether or not the closing succeeded.
  road->releaseChannel(channel);
  return params.m_disconnected ? refuse("SSH server disconnected.", log) : closed;
}

// Sends over the SSH channel and keeps to the upload limit, which is kept in m_socket although
// that carries no data here. Without a limit everything goes in one call. With one, 40,000 bytes
// go as 16,384, 16,384 and 7,232, with a possible pause before each piece.
bool Socket2::sendWithinLimit(const void* data, uint32_t n, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const Ref<SshRoad> road = getSshTransport();
  BandwidthThrottle& throttle = m_socket->getThrottle(false);
  if (throttle.getLimit() == 0) return sendToChannel(*road, data, n, maxWait, sp, log);
  const auto* from = static_cast<const uint8_t*>(data);
  for (uint32_t piece; n > 0; from += piece, n -= piece) {
    piece = std::min(n, 16384u);
    // True from throttle means that the application aborted during the pause, so the rest is not
    // sent.
    if (throttle.throttle(piece, sp, log)) return refuse("Aborted by application while upload throttling", log);
    if (!sendToChannel(*road, from, piece, maxWait, sp, log)) return false;
  }
  return true;
}

bool Socket2::receiveFromChannel(SshRoad& road, DataBuffer& out, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const uint32_t channel = getSshChannelNum();
  if (!isChannel(channel)) {
    sp.m_connectionClosed = true;
    return refuse("No SSH channel for reading.", log);
  }
  constexpr uint32_t kCharged = 4096;  // to the limit, before it is known how much will come
  BandwidthThrottle& throttle = m_socket->getThrottle(true);
  if (throttle.throttle(kCharged, sp, log)) return refuse("Aborted by application while download throttling", log);
  const uint32_t before = out.getSize();
  SshReadParams params;
  params.m_channelNum = channel;
  params.m_out = &out;
  params.m_idleTimeout = maxWait;
  const bool received = road.readChannelData(channel, params, sp, log);
  throttle.refund(int64_t(out.getSize()) - before - kCharged);
  // receiveAny and channelToOutput stop at these two flags. Without them they would go on asking a
  // channel that has ended.
  sp.m_sshChannelEof = params.m_receivedEof;
  sp.m_sshChannelClosed = params.m_receivedClose;
  // After EOF the peer sends no more data but can still receive, so the connection is not marked
  // as closed.
  if (params.m_receivedEof) {
    log.LogInfo("Received EOF on SSH channel.");
    return received;
  }
  if (!params.m_receivedClose && !params.m_disconnected && !params.m_channelGone) return received;
  log.LogInfo(params.m_receivedClose  ? "Received Close on SSH channel."
              : params.m_disconnected ? "Disconnected from SSH server."
                                      : "Channel no longer exists..");
  // A proper close is a normal end and keeps the result of the read. A lost server or a vanished
  // channel counts as a broken connection and gives false, even if data came with it.
  if (!params.m_receivedClose) sp.m_connectionClosed = true;
  return received && params.m_receivedClose;
}

bool Socket2::sendToChannel(SshRoad& road, const void* data, uint32_t n, MaxWait maxWait, SocketParams& sp,
                            LogBase& log) {
  const uint32_t channel = getSshChannelNum();
  if (!isChannel(channel)) {
    sp.m_connectionClosed = true;
    return refuse("No SSH channel for sending.", log);
  }
  LogNull noLog;
  road.isConnected(noLog);  // hears that the channel was closed, where nobody reads: its window would take megabytes
  SshReadParams params;
  params.m_channelNum = channel;
  params.m_idleTimeout = maxWait;
  if (road.sendChannelData(channel, data, n, params, sp, log)) return true;
  // Tells the caller that the peer has closed the channel, so the failure is not taken for a
  // time-out.
  if (params.m_receivedClose) sp.m_connectionClosed = true;
  return false;
}

}  // namespace tolvane
