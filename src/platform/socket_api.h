// The sockets of the operating system: the only place with its headers. Every socket is non-blocking, is not inherited
// by programs that the host starts, and raises no signal.
//
// A call that fails answers false, -1 or kNoSocket and leaves its number as getLastError() (platform/system.h). Any
// thread may call everything here. But a number may be reused as soon as its socket is closed, so only the last user of
// a socket closes it: the others are woken by shutdownSocket.
#pragma once
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace tolvane {

using SocketHandle = int;
constexpr SocketHandle kNoSocket = -1;

// Numbers as the logs of this module have always shown them.
enum SocketError : uint32_t {
  kSocketNoAccess = 10013,
  kSocketInvalid = 10022,
  kSocketTooMany = 10024,
  kSocketWouldBlock = 10035,
  kSocketInProgress = 10036,
  kSocketNoProtocol = 10043,
  kSocketNoType = 10044,
  kSocketNoFamily = 10047,
  kSocketAddressInUse = 10048,
  kSocketAddressNotAvailable = 10049,
  kSocketNetworkDown = 10050,
  kSocketNetworkUnreachable = 10051,
  kSocketAborted = 10053,
  kSocketReset = 10054,
  kSocketNoBuffers = 10055,
  kSocketNotConnected = 10057,
  kSocketTimedOut = 10060,
  kSocketRefused = 10061,
  kSocketHostUnreachable = 10065,
  kHostNotFound = 11001,  // from here on the numbers of name look-ups
  kHostTryAgain = 11002,
  kHostNoRecovery = 11003,
  kHostNoData = 11004,
};
const char* getSocketErrorText(uint32_t number);  // null for a number that is not in the list

struct SocketAddress {
  std::string ip;  // 4 or 16 bytes, as ipAddressBytes (platform/ip_address.h) gives them
  uint16_t port = 0;
  uint32_t scope = 0;  // the network interface of a link-local IPv6 address

  bool isIpv6() const { return ip.size() == 16; }
  static SocketAddress any(bool ipv6, uint16_t port = 0) { return {std::string(ipv6 ? 16 : 4, '\0'), port}; }
};

SocketHandle openTcpSocket(bool ipv6);
SocketHandle openUdpSocket(bool ipv6);
enum class SocketSide : uint8_t { Receive, Send, Both };
bool shutdownSocket(SocketHandle socket, SocketSide side);  // wakes every thread that waits for that side
bool closeSocket(SocketHandle socket);
// Closes it so that the peer cannot take it for an ordinary end. What was sent and has not arrived is lost.
bool resetSocket(SocketHandle socket);

// A connection is complete when the socket can be written to and getSocketFailure gives 0.
enum class ConnectStart : uint8_t { Done, Waiting, Failed };
ConnectStart startConnect(SocketHandle socket, const SocketAddress& to);
bool getSocketFailure(SocketHandle socket, uint32_t& number);  // what went wrong since the last look; 0: nothing
bool bindSocket(SocketHandle socket, const SocketAddress& to);
bool listenOnSocket(SocketHandle socket, int backlog);
SocketHandle acceptFromSocket(SocketHandle listening);
bool getSocketName(SocketHandle socket, SocketAddress& out);
bool getPeerName(SocketHandle socket, SocketAddress& out);

// The number of bytes, 0 when the peer has ended its side, or -1.
int64_t receiveFromSocket(SocketHandle socket, void* out, size_t n, bool peek = false);
int64_t sendToSocket(SocketHandle socket, const void* bytes, size_t n);
bool sendDatagram(SocketHandle socket, const void* bytes, size_t n, const SocketAddress& to);

// AckNow confirms what has come without the usual delay, and holds only for a moment.
enum class SocketOption : uint8_t { NoDelay, KeepAlive, ReuseAddress, Broadcast, SendBuffer, ReceiveBuffer, AckNow };
bool setSocketOption(SocketHandle socket, SocketOption option, int value);
bool getSocketOption(SocketHandle socket, SocketOption option, int& value);

// The addresses of a name, in the system's order. This takes as long as the system likes.
enum class HostFamily : uint8_t { Any, Ipv4, Ipv6 };
bool lookUpHost(const char* host, HostFamily family, std::vector<SocketAddress>& addresses);

// Waiting for any of several sockets. A socket that failed or was closed by its peer counts as ready: the operation
// that follows tells. Entries with kNoSocket are left out.
struct SocketWait {
  SocketHandle socket = kNoSocket;
  bool forRead = false, forWrite = false;
  bool canRead = false, canWrite = false;  // the answers
};
int waitForSockets(SocketWait* sockets, size_t count, uint32_t timeoutMs);  // how many are ready, or -1

// Something to wait for together with sockets: another thread rings it. It stays readable until it is cleared.
class WakeUpHandle {
 public:
  WakeUpHandle() = default;
  WakeUpHandle(const WakeUpHandle&) = delete;
  WakeUpHandle& operator=(const WakeUpHandle&) = delete;
  ~WakeUpHandle();

  void ring();
  void clear();
  bool isRung() const;
  SocketHandle handle();    // made by the first call
  bool sleep(uint32_t ms);  // true: it was rung

 private:
  mutable std::mutex m_lock;
  SocketHandle m_event = kNoSocket;
  bool m_rung = false;
};

}  // namespace tolvane
