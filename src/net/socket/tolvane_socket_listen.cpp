/*
 * Opens listening sockets on a given port, on one the system picks or on a port within a range,
 * and accepts connections from them. Both ways of listening create a socket, bind it and pass it
 * to listen(), which makes it the socket of this object only after the system has agreed.
 * acceptNextConnection later gets that socket through current() and puts the accepted connection
 * into the target object.
 */
#include <algorithm>

#include "crypto/random/random.h"
#include "net/connection/cls_tcp.h"
#include "net/socket/open_socket.h"
#include "net/socket/socket_wait.h"
#include "platform/system.h"

namespace tolvane {

static constexpr uint32_t kLargestPort = 65535;

TolvaneSocket::Handle TolvaneSocket::createForListening(_clsTcp& settings, LogBase& log) {
  Handle socket = createSocket(settings.m_preferIpv6, settings, log);
  if (!socket)
    log.LogError("Failed to create socket.");
  else if (m_options.reuseAddress)
    setSocketOption(socket->handle, SocketOption::ReuseAddress, 1);  // or a port would stay blocked after a close
  return socket;
}

bool TolvaneSocket::listen(Handle socket, int backlog, LogBase& log) {
  if (!listenOnSocket(socket->handle, backlog)) {
    logLastSocketError(nullptr, log);
    return refuse("Failed to listen on socket.", log);
  }
  adopt(std::move(socket), true);
  return true;
}

bool TolvaneSocket::bindAndListenPortRange(_clsTcp& settings, uint32_t firstPort, uint32_t lastPort, int backlog,
                                           uint32_t& port, LogBase& log) {
  port = 0;
  if (std::max(firstPort, lastPort) > kLargestPort)
    return refuse("This is no port number.", "port", std::max(firstPort, lastPort), log);
  Handle socket = createForListening(settings, log);
  if (!socket) return false;
  // Ports that are taken are expected here, so the single tries stay out of the log and just the
  // outcome is written.
  LogNull noLog;
  const uint32_t start = globalRandomIntInRange(firstPort, lastPort);
  uint32_t tried = start;
  while (!bindTo(*socket, settings, tried, noLog)) {
    // Goes up from the random start and wraps at the top: with 5000 to 5003 and a start of 5002 it
    // tries 5002, 5003, 5000 and 5001, then meets the start again and gives up.
    tried = tried >= lastPort ? firstPort : tried + 1;
    if (tried != start) continue;
    log.LogError("Failed to find usable port in range");
    log.LogDataUint32("startingPort", firstPort);
    log.LogDataUint32("endingPort", lastPort);
    return false;
  }
  log.LogDataUint32("port", tried);
  port = tried;
  return listen(std::move(socket), backlog, log);
}

bool TolvaneSocket::listenOnPort(_clsTcp& settings, uint32_t& port, int backlog, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "listenOnPort");
  if (port > kLargestPort) return refuse("This is no port number.", "port", port, log);
  Handle socket = createForListening(settings, log);
  if (!socket) return false;
  const Deadline end(settings.m_connectTimeout.atMost(MaxWait::ms(2000)));
  LogNull noLog;
  // Only an address in use is worth another try. The first try logs in full and the later ones
  // into noLog, or a busy port would fill the log every 100 ms.
  for (LogBase* messages = &log; !bindTo(*socket, settings, port, *messages); messages = &noLog)
    if (getLastError() != kSocketAddressInUse || end.isOver() || !sleepUnlessAborted(MaxWait::ms(100), sp, log))
      return false;
  SocketAddress name;
  // The name has to be read before listen() takes the socket away. port itself is written after
  // that call has succeeded, so a failure leaves the caller's 0.
  if (port == 0 && !getSocketName(socket->handle, name))
    return refuse("Failed to get allocated port for listening.", log);
  if (!listen(std::move(socket), backlog, log)) return false;
  if (port == 0) port = name.port;
  return true;
}

bool TolvaneSocket::acceptNextConnection(TolvaneSocket& target, bool serverSide, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "acceptNextConnection");
  sp.clearResults();
  // A shared reference of its own, so isIpv6 can still be read below even if target is this very
  // object and has let go of its socket.
  const Handle listening = current();
  if (!listening) return refuse("No socket for accepting a connection.", log);
  const SocketHandle accepted = acceptFromSocket(listening->handle);
  if (accepted == kNoSocket) {
    // Without a free handle the client waits until somebody else has gone.
    if (logLastSocketError(&sp, log) == kSocketTooMany && sleepUnlessAborted(MaxWait::ms(500), sp, log))
      sp.m_errorKind = SocketParams::kWouldBlock;
    return refuse("accept socket call returned INVALID_SOCKET", log);
  }
  // The target is left alone until a connection is there; a failed accept doesn't cost it the one
  // it has.
  target.closeSocketNow();
  target.applyOptions(accepted, log);
  target.m_serverSide = serverSide;
  target.adopt(std::make_shared<OpenSocket>(accepted, listening->isIpv6), false);
  return true;
}

}  // namespace tolvane
