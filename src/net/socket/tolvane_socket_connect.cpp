#include <algorithm>

#include "net/connection/cls_tcp.h"
#include "net/socket/host_resolver.h"
#include "net/socket/open_socket.h"
#include "net/socket/socket_wait.h"
#include "platform/ip_address.h"
#include "platform/system.h"

namespace tolvane {

// Set once a host could only be reached by IPv4 although IPv6 was preferred: from then on IPv4 is tried first.
static std::atomic<bool> ipv4First{false};

static bool normalizeHostname(StringBuffer& host, SocketParams& sp, LogBase& log) {
  host.trimWhitespace();
  for (const char* scheme : {"ftp://", "http://", "https://"}) host.replaceFirstOccurrence(scheme, "");
  host.removeChar('/');
  host.trimWhitespace();
  if (host.beginsWith("[") && host.containsChar(':') && !host.containsChar('.')) {
    host.removeChar('[');
    host.removeChar(']');
  }
  if (!host.isEmpty()) return true;
  sp.m_failReason = kFailEmptyHostname;
  return refuse("Cannot connect, hostname is zero length", log);
}

// Tells the application "host:port".
static void tell(SocketParams& sp, const char* name, std::string_view host, uint32_t port) {
  if (!sp.m_monitor) return;
  StringBuffer value(host);
  value.appendChar(':');
  value.appendUint32(port);
  sp.m_monitor->progressInfo(name, value.getString());
}

static bool findAddresses(const StringBuffer& host, const _clsTcp& settings, bool& cached, SocketParams& sp,
                          LogBase& log, std::vector<SocketAddress>& addresses) {
  if (host.equalsIgnoreCase("localhost"))
    addresses = {{ipAddressBytes("127.0.0.1")}, {ipAddressBytes("::1")}};
  else if (std::string ip = ipAddressBytes(host.getString()); !ip.empty())
    addresses.push_back({std::move(ip)});
  if (!addresses.empty()) {
    cached = false;
    return true;
  }
  if (resolveHostname6(host.view(), HostFamily::Any, settings.m_connectTimeout, cached, sp, log, addresses))
    return true;
  sp.m_otherFailure = true;
  sp.m_failReason = sp.m_aborted ? kFailAborted : sp.m_timedOut ? kFailDnsTimeout : kFailDnsLookup;
  return refuse("Domain to IP address resolution failed.", log);
}

bool TolvaneSocket::connectSocket(std::string_view host, uint32_t port, _clsTcp& settings, SocketParams& sp,
                                  LogBase& log) {
  const LogContextExitor context(log, "connectSocket");
  StringBuffer name(host);
  if (log.m_verboseLogging) {
    log.LogDataSb("domainOrIpAddress", name);
    log.LogDataUint32("port", port);
    log.LogDataUint32("connectTimeoutMs", settings.m_connectTimeout.inMs());
  }
  sp.clearResults();
  tell(sp, "SocketConnect", host, port);
  if (!normalizeHostname(name, sp, log)) return false;
  if (port == 0 || port > 65535) {
    sp.m_failReason = kFailInternal;
    return refuse("This is no port number.", "port", port, log);
  }

  bool cached = true;
  const auto attempt = [&] {
    std::vector<SocketAddress> addresses;
    if (!findAddresses(name, settings, cached, sp, log, addresses)) return false;
    const bool ipv6First = settings.m_preferIpv6 && !ipv4First;
    std::ranges::stable_partition(addresses, [=](const SocketAddress& one) { return one.isIpv6() == ipv6First; });
    // Each of them gets its share of the time, so that a dead one leaves some for the others.
    const Deadline end(settings.m_connectTimeout);
    uint32_t firstReason = kConnected, left = uint32_t(addresses.size());
    for (const SocketAddress& one : addresses) {
      if (connect(one, uint16_t(port), MaxWait::ms(end.left().inMs() / left--), settings, sp, log)) {
        if (ipv6First && addresses.front().isIpv6() && !one.isIpv6()) ipv4First = true;
        return true;
      }
      if (sp.m_aborted) return false;
      if (firstReason == kConnected) firstReason = sp.m_failReason;
    }
    sp.m_failReason = firstReason;
    return false;
  };
  bool connected = attempt();
  if (!connected) {
    forgetHostname(name.view());
    connected = cached && sp.m_failReason == kFailRejected && attempt();
  }
  if (connected) tell(sp, "SocketConnected", host, port);
  return connected;
}

TolvaneSocket::Handle TolvaneSocket::createSocket(bool ipv6, _clsTcp& settings, LogBase& log) {
  closeSocketNow();
  const SocketHandle socket = openTcpSocket(ipv6);
  if (socket == kNoSocket) {
    logLastSocketError(nullptr, log);
    log.LogError(ipv6 ? "Failed to create TCP socket (AF_INET6 / SOCK_STREAM)"
                      : "Failed to create TCP socket (AF_INET / SOCK_STREAM)");
    return nullptr;
  }
  if (settings.m_applySoSndBuf) setSendBufferSize(settings.m_soSndBuf, log);
  if (settings.m_applySoRcvBuf) setRecvBufferSize(settings.m_soRcvBuf, log);
  applyOptions(socket, log);
  return std::make_shared<OpenSocket>(socket, ipv6);
}

bool TolvaneSocket::bindTo(const OpenSocket& socket, _clsTcp& settings, uint32_t port, LogBase& log) {
  SocketAddress address = SocketAddress::any(socket.isIpv6, uint16_t(port));
  if (!settings.m_clientIpAddress.isEmpty()) address.ip = ipAddressBytes(settings.m_clientIpAddress.getString());
  if (address.ip.size() != (socket.isIpv6 ? 16u : 4u)) {
    setLastError(kSocketInvalid);
    return refuse(socket.isIpv6 ? "Invalid IPv6 address" : "Invalid IPv4 address",
                  socket.isIpv6 ? "ipv6Addr" : "ipAddr", settings.m_clientIpAddress, log);
  }
  if (bindSocket(socket.handle, address)) return true;
  const KeepLastError keep;
  logLastSocketError(nullptr, log);
  return refuse("Socket bind failed.", log);
}

bool TolvaneSocket::connect(SocketAddress address, uint16_t port, MaxWait maxWait, _clsTcp& settings, SocketParams& sp,
                            LogBase& log) {
  sp.clearResults();
  address.port = port;
  if (log.m_verboseLogging) log.LogData("ipAddress", ipAddressText(address.ip).c_str());
  const Handle socket = createSocket(address.isIpv6(), settings, log);
  if (!socket) {
    sp.m_failReason = kFailInternal;
    return refuse("Failed to create socket for connecting.", log);
  }
  if (!settings.m_clientIpAddress.isEmpty() || settings.m_clientPort != 0) {
    log.LogDataSb("bindIpAddr", settings.m_clientIpAddress);
    if (settings.m_clientPort != 0) {
      log.LogDataUint32("bindPort", settings.m_clientPort);
      setSocketOption(socket->handle, SocketOption::ReuseAddress, 1);  // the last connection had the same port
    }
    if (!bindTo(*socket, settings, settings.m_clientPort, log)) {
      sp.m_failReason = kFailInternal;
      return refuse("Failed to bind to local IP address", log);
    }
  }
  m_serverSide = false;
  adopt(socket, false);  // from now on another thread can close it
  if (!awaitConnection(socket, address, maxWait, sp, log)) {
    closeSocketNow();
    return false;
  }
  m_flow->sendRate.resetPerformanceMon();
  m_flow->receiveRate.resetPerformanceMon();
  if (SocketAddress own; log.m_verboseLogging && getSocketName(socket->handle, own)) {
    log.LogData("myIP", ipAddressText(own.ip).c_str());
    log.LogDataUint32("myPort", own.port);
    log.LogInfo("socket connect successful.");
  }
  return true;
}

bool TolvaneSocket::awaitConnection(const Handle& socket, const SocketAddress& address, MaxWait maxWait,
                                    SocketParams& sp, LogBase& log) {
  const ConnectStart start = startConnect(socket->handle, address);
  if (start == ConnectStart::Waiting) {
    const WaitResult result = waitForSocket(socket->handle, SocketSide::Send, maxWait, sp, log);
    if (result != WaitResult::Ready) {
      sp.m_failReason = result == WaitResult::Aborted    ? kFailAborted
                        : result == WaitResult::TimedOut ? kFailTimeout
                                                         : kFailRejected;
      log.LogDataUint32("timeoutMs", maxWait.inMs());
      sp.logSocketResults("failedWaitToConnect", log);
      return false;
    }
  }
  uint32_t failure = getLastError();
  if (start != ConnectStart::Failed && getSocketFailure(socket->handle, failure) && failure == 0) {
    if (current() == socket) return true;
    failure = kSocketAborted;  // another thread has closed it meanwhile
  }
  sp.m_failReason = kFailRejected;
  logSocketError(failure, &sp, log);
  if (SocketAddress own; failure == kSocketAddressNotAvailable && getSocketName(socket->handle, own) && own.port != 0) {
    sp.m_failReason = kFailInternal;
    log.LogError(
        "The system keeps this local port for a minute after the last connection to the same server. Take another one, "
        "or 0 for any.");
  }
  return false;
}

}  // namespace tolvane
