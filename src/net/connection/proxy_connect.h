// Connecting a socket through a proxy. Afterwards its bytes are the target's: nothing of what was said to the proxy is
// left in it.
#pragma once
#include <cstdint>
#include <string_view>

#include "core/call/max_wait.h"

namespace tolvane {

class LogBase;
class SocketParams;
class TolvaneSocket;
class _clsTcp;

// Whether the settings name a proxy for such a connection. Without TLS some want to reach targets directly. An SSH
// connection counts as one with TLS.
bool hasProxyFor(const _clsTcp& settings, bool tls);

// By the proxy of the settings: SOCKS 4 or 5, else one for HTTP. The time-out is for each step of the talk with the
// proxy; hours are cut to that for connecting. After a failure the socket is closed.
bool proxyConnect(TolvaneSocket& socket, std::string_view host, uint32_t port, bool tls, _clsTcp& settings,
                  MaxWait maxWait, SocketParams& sp, LogBase& log);

// Its parts.
bool proxySocks4Connect(TolvaneSocket& socket, std::string_view host, uint32_t port, _clsTcp& settings, MaxWait maxWait,
                        SocketParams& sp, LogBase& log);
bool proxySocks5Connect(TolvaneSocket& socket, std::string_view host, uint32_t port, _clsTcp& settings, MaxWait maxWait,
                        SocketParams& sp, LogBase& log);
// With Basic or NTLM as its login. The proxy's answer is kept as sp.m_proxyResponseHeader.
bool httpProxyConnect(TolvaneSocket& socket, std::string_view host, uint32_t port, bool tls, _clsTcp& settings,
                      MaxWait maxWait, SocketParams& sp, LogBase& log);

}  // namespace tolvane
