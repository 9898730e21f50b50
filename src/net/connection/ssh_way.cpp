#include "net/connection/ssh_way.h"

#include <utility>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "net/connection/cls_tcp.h"

namespace tolvane {

Ref<SshRoad> SshWay::road(LogBase& log) const {
  const Ref<SshRoad> road = m_road;
  if (road && road->isConnected(log)) return road;
  log.LogError("The SSH connection is lost, and nothing goes past it. Open the tunnel again, or call SshCloseTunnel.");
  return {};
}

bool SshWay::use(const Ref<SshRoad>& road) {
  m_isSet = true;
  m_road = road;
  return bool(road);
}

bool SshWay::open(std::string_view host, uint32_t port, _clsTcp& settings, MaxWait maxSilence, SocketParams& sp,
                  LogBase& log) {
  const LogContextExitor context(log, "sshTunnel");
  use({});
  const Ref<SshRoad> road = SshRoad::createNew();
  if (maxSilence == MaxWait::hours()) maxSilence = settings.m_connectTimeout;
  log.LogDataUint32("tunnelIdleTimeoutMs", maxSilence.inMs());
  log.LogDataUint32("tunnelConnectTimeoutMs", settings.m_connectTimeout.inMs());
  road->setKeepAliveMs(20000);
  road->setIdleTimeout(maxSilence);
  return road->connectRoad(trimmedView(host), port, settings, sp, log) && use(road) && road->sendIgnore(sp, log);
}

template <class Do>
bool SshWay::logInWith(const char* failure, LogBase& log, Do logIn) {
  const Ref<SshRoad> road = m_road;
  if (!road) return refuse("No SSH connection established!", log);
  return logIn(*road) || refuse(failure, log);
}

bool SshWay::logIn(std::string_view login, std::string_view password, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshAuthenticatePw");
  return logInWith("SSH password authentication failed.", log,
                   [&](SshRoad& road) { return road.authenticateWithPassword(login, password, sp, log); });
}

bool SshWay::logIn(std::string_view login, _qxPublicKey& key, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshAuthenticatePk");
  return logInWith("SSH publickey authentication failed.", log,
                   [&](SshRoad& road) { return road.authenticateWithKey(login, key, sp, log); });
}

void SshWay::close(SocketParams& sp, LogBase& log) {
  m_isSet = false;
  const Ref<SshRoad> road = std::exchange(m_road, {});
  if (!road || road->getRefCount() > 1) return;
  road->sendDisconnect(sp, log);
  road->closeConnection(log);
}

}  // namespace tolvane
