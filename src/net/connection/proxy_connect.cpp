#include "net/connection/proxy_connect.h"

#include "net/connection/cls_tcp.h"
#include "net/socket/tolvane_socket.h"
#include "text/host_name.h"

namespace tolvane {

bool hasProxyFor(const _clsTcp& settings, bool tls) {
  return settings.m_socksVersion != 0 || (settings.hasHttpProxy() && (tls || !settings.m_httpProxyForHttp ||
                                                                      settings.isProxyAuthNtlmDigestNegotiate()));
}

bool proxyConnect(TolvaneSocket& socket, std::string_view host, uint32_t port, bool tls, _clsTcp& settings,
                  MaxWait maxWait, SocketParams& sp, LogBase& log) {
  sp.clearResults();
  if (maxWait == MaxWait::hours()) maxWait = settings.m_connectTimeout;
  const std::string name = sentHostName(host);
  const bool connected =
      settings.m_socksVersion == 4   ? proxySocks4Connect(socket, name, port, settings, maxWait, sp, log)
      : settings.m_socksVersion == 5 ? proxySocks5Connect(socket, name, port, settings, maxWait, sp, log)
                                     : httpProxyConnect(socket, name, port, tls, settings, maxWait, sp, log);
  if (connected) return true;
  socket.closeSocketNow();
  if (sp.m_failReason == kConnected)
    sp.m_failReason = sp.m_aborted ? kFailAborted : sp.m_timedOut ? kFailTimeout : kFailRejected;
  return false;
}

}  // namespace tolvane
