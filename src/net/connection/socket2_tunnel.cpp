// The only thing here that makes an SSH connection, and so needs the transport.
#include "core/string/text_view.h"
#include "net/connection/cls_tcp.h"
#include "net/connection/socket2.h"

namespace tolvane {

bool Socket2::sshTunnel(std::string_view host, uint32_t port, _clsTcp& settings, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshTunnel");
  dropSshTransport();
  const Ref<SshRoad> road = SshRoad::createNew();
  log.LogDataUint32("tunnelIdleTimeoutMs", getIdleTimeout().inMs());
  log.LogDataUint32("tunnelConnectTimeoutMs", settings.m_connectTimeout.inMs());
  road->setKeepAliveMs(20000);
  road->setIdleTimeout(m_idleTimeout);
  if (!road->connectRoad(trimmedView(host), port, settings, sp, log)) return false;
  if (const auto socket = road->getUnderlyingSocket()) socket->copyOptionsFrom(*m_socket);
  setSshTransport(road, kNoSshChannel);
  return road->sendIgnore(sp, log);
}

}  // namespace tolvane
