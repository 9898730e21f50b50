// What the logs say about numbers: errors of the sockets, and reasons why no connection could be made.
#include <algorithm>

#include "core/log/log_base.h"
#include "core/string/format.h"
#include "net/socket/tolvane_socket.h"
#include "platform/system.h"

namespace tolvane {

static constexpr struct {
  uint32_t number;
  const char* text;
} kSocketErrors[] = {
    {kSocketWouldBlock, "WSAEWOULDBLOCK The socket would block."},
    {kSocketAborted, "WSAECONNABORTED An established connection was aborted by the software in your host machine."},
    {kSocketNetworkDown, "WSAENETDOWN The network subsystem or the associated service provider has failed."},
    {kSocketNoFamily, "WSAEAFNOSUPPORT The specified address family is not supported."},
    {kSocketNotConnected,
     "WSAENOTCONN A request to send or receive data was disallowed because the socket is not connected."},
    {kSocketInProgress,
     "WSAEINPROGRESS A blocking Windows Sockets 1.1 call is in progress, or the service provider is still processing a "
     "callback function."},
    {kSocketTooMany, "WSAEMFILE No more socket descriptors are available."},
    {kSocketNoBuffers, "WSAENOBUFS No buffer space is available. The socket cannot be created."},
    {kSocketNoProtocol, "WSAEPROTONOSUPPORT The specified protocol is not supported."},
    {kSocketNoType, "WSAESOCKTNOSUPPORT The specified socket type is not supported in this address family."},
    {kSocketNetworkUnreachable, "WSAENETUNREACH A socket operation was attempted to an unreachable network."},
    {kSocketTimedOut,
     "WSAETIMEDOUT A connection attempt failed because the connected party did not properly respond after a period of "
     "time, or established connection failed because connected host has failed to respond."},
    {kSocketRefused, "WSAECONNREFUSED No connection could be made because the target machine actively refused it."},
    {kSocketReset, "WSAECONNRESET An existing connection was forcibly closed by the remote host."},
    {kSocketAddressInUse,
     "WSAEADDRINUSE Only one usage of each socket address (protocol/network address/port) is normally permitted."},
    {kSocketNoAccess, "WSAEACCES An attempt was made to access a socket in a way forbidden by its access permissions."},
    {kSocketInvalid, "WSAEINVAL An invalid argument was supplied."},
    {kSocketAddressNotAvailable, "WSAEADDRNOTAVAIL Cannot assign requested address."},
    {kHostNotFound, "WSAHOST_NOT_FOUND No such host is known."},
    {kHostNoData, "WSANO_DATA The requested name is valid, but no data of the requested type was found."},
};

static SocketParams::ErrorKind kindOf(uint32_t number) {
  switch (number) {
    case kSocketReset:
      return SocketParams::kConnectionReset;
    case kSocketAborted:
      return SocketParams::kConnectionAborted;
    case kSocketWouldBlock:
      return SocketParams::kWouldBlock;
    default:
      return SocketParams::kOtherError;
  }
}

void TolvaneSocket::logSocketError(uint32_t number, SocketParams* sp, LogBase& log) {
  if (sp) sp->m_errorKind = kindOf(number);
  if (number == 0) {
    if (log.m_verboseLogging) log.LogInfo("No socket error. (errno=0)");
    return;
  }
  const auto* known = std::find_if(std::begin(kSocketErrors), std::end(kSocketErrors),
                                   [=](const auto& error) { return error.number == number; });
  if (known == std::end(kSocketErrors)) {
    StringBuffer text("Error 0x");
    text.appendHex(number, true, 0);
    log.LogDataSb("SocketError", text);
    log.LogError("Check to make sure the connection is not blocked by a firewall or anti-virus port filtering.");
    return;
  }
  log.LogData("SocketError", known->text);
  if (number == kHostNoData)
    log.LogInfo("WSANO_DATA typically indicates a problem with DNS -- possibly a missing CNAME record for the host.");
}

uint32_t TolvaneSocket::logLastSocketError(SocketParams* sp, LogBase& log) {
  const KeepLastError keep;
  const uint32_t number = getLastError();
  logSocketError(number, sp, log);
  return number;
}

void TolvaneSocket::logConnectFailReason(uint32_t reason, LogBase& log) {
  constexpr const char* kTag = "ConnectFailReason";
  switch (reason) {
    case kFailEmptyHostname:
      log.LogData(kTag, "Empty hostname");
      break;
    case kFailDnsLookup:
      log.LogData(kTag, "DNS lookup failed");
      break;
    case kFailDnsTimeout:
      log.LogData(kTag, "DNS timeout");
      break;
    case kFailAborted:
      log.LogData(kTag, "App aborted in event callback");
      break;
    case kFailInternal:
      log.LogData(kTag, "Internal error");
      break;
    case kFailTimeout:
      log.LogData(kTag, "Timeout");
      log.LogError("A few possible causes for a connection timeout are:");
      log.LogError(
          "- The remote host is not reachable (perhaps a firewall is blocking the connection on the remote end).");
      log.LogError("- Your ISP is blocking the outbound connection (this is common for SMTP port 25).");
      log.LogError("- If your timeout is too short, then maybe the server is just too slow to accept the connection.");
      break;
    case kFailRejected:
      log.LogData(kTag, "Connection rejected");
      log.LogError("A few possible causes for a connection being rejected are:");
      log.LogError("- A firewall (software or hardware), such as Windows Firewall, is blocking the connection .");
      log.LogError("- Nothing is listening at the remote host:port");
      break;
    case kFailNoServerCert:
      log.LogData(kTag, "No server certificate");
      break;
    case kFailServerCertInvalid:
      log.LogData(kTag, "Server certificate validation failed");
      break;
    case kFailServerCertRequirement:
      log.LogData(kTag, "App-defined server certificate requirements failure");
      break;
    default:
      log.LogDataUint32(kTag, reason);
  }
}

}  // namespace tolvane
