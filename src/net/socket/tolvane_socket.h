// One TCP socket: a client's connection, an accepted one, or a listening socket. Everything that the module exchanges
// with a peer passes through here, but protocol clients use the connection object above it (net/connection/socket2.h).
//
// One thread may receive while another sends; a second receiver or sender is refused. Any thread may close: that wakes
// those who wait, and the system's handle lives until the last of them has left. Hold sockets by shared_ptr.
//
// Every wait asks for aborts, ends when the call's wake-up handle rings, and lends the locks of the calling object
// (lent_locks.h). What went wrong stands in the call's SocketParams.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/call/io_params.h"
#include "io/read_until_match.h"
#include "platform/socket_api.h"

namespace tolvane {

class BandwidthThrottle;
class PerformanceMon;
class TolvaneFdSet;
class _clsTcp;
class _qxOutput;

// Why no connection could be made, as the property ConnectFailReason tells it. The TLS engine adds those from 100 on.
enum ConnectFailReason : uint32_t {
  kConnected = 0,
  kFailEmptyHostname = 1,
  kFailDnsLookup = 2,
  kFailDnsTimeout = 3,
  kFailAborted = 4,
  kFailInternal = 5,
  kFailTimeout = 6,
  kFailRejected = 7,
  kFailProxyLogin = 50,
  kFailNoServerCert = 104,
  kFailServerCertInvalid = 106,
  kFailServerCertRequirement = 108,
};

class TolvaneSocket {
 public:
  TolvaneSocket();
  TolvaneSocket(const TolvaneSocket&) = delete;
  TolvaneSocket& operator=(const TolvaneSocket&) = delete;
  ~TolvaneSocket();

  // The handle, and with it the connection, moves over; the other one is left empty.
  void takeSocketFrom(TolvaneSocket& other);
  SocketHandle getSocketHandle() const;
  bool isSocketInvalid() const { return getSocketHandle() == kNoSocket; }
  bool isListening() const { return m_listening; }
  bool isServerSide() const { return m_serverSide; }  // accepted: a later TLS handshake plays the server

  // ---- connecting and closing ----
  bool connectSocket(std::string_view host, uint32_t port, _clsTcp& settings, SocketParams& sp, LogBase& log);

  void closeSocketNow();
  bool passiveClose(LogBase& log);  // after the peer has closed
  bool sendFinOnly(LogBase& log);   // ends our side; the peer may go on
  // Ends our side and waits for the peer to end his, 30 seconds at most. True: that was clean. By force: at once.
  bool terminateConnection(bool force, MaxWait maxWait, ProgressMonitor* monitor, LogBase& log);

  // ---- listening, at the address of the settings ----
  bool bindAndListenPortRange(_clsTcp& settings, uint32_t firstPort, uint32_t lastPort, int backlog, uint32_t& port,
                              LogBase& log);
  // Port 0: the system chooses one. A port in use is tried again for up to 2 seconds.
  bool listenOnPort(_clsTcp& settings, uint32_t& port, int backlog, SocketParams& sp, LogBase& log);
  // Does not wait: waitReadableSocket first.
  bool acceptNextConnection(TolvaneSocket& target, bool serverSide, SocketParams& sp, LogBase& log);

  // ---- receiving ----
  // One receive of at most 1 MB; count becomes what came.
  bool receiveBytes(void* out, uint32_t& count, MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool receiveBytesExact(void* out, uint32_t n, MaxWait maxWait, uint32_t& received, SocketParams& sp, LogBase& log);
  // Until the peer closes or maxBytes (0: no limit) have come. sp and writeFailed tell how it ended.
  void receiveToOutput(_qxOutput& out, uint64_t maxBytes, uint32_t chunkSize, PerformanceMon* rateMonitor,
                       bool& writeFailed, uint32_t& bytesPerSecond, uint64_t& total, MaxWait maxWait, SocketParams& sp,
                       LogBase& log);

  // ---- sending ----
  // In pieces of chunkSize, so that progress is told and aborts are asked for. noWait: only what fits into the system's
  // buffer.
  bool sendBytes(const void* data, uint32_t n, uint32_t chunkSize, bool noWait, MaxWait idleTimeout, uint32_t& sent,
                 SocketParams& sp, LogBase& log);

  // ---- waiting ----
  bool waitReadableSocket(MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool waitWriteableSocket(MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool isConnected(LogBase& log);  // looks whether the peer has closed
  bool addToSocketSet(TolvaneFdSet& set, int id) const;

  // ---- options. They hold for an open socket, and for those that follow ----
  void copyOptionsFrom(const TolvaneSocket& other);
  void setKeepAlive(bool on);
  void setReuseAddr(bool on) { m_options.reuseAddress = on; }  // for listening; on unless it is turned off
  // From 4096 bytes to 8 MB, in steps of 4096; smaller sizes change nothing. 0 leaves it to the system, which does
  // better.
  void setRecvBufferSize(uint32_t n, LogBase& log);
  void setSendBufferSize(uint32_t n, LogBase& log);
  void setBandwidthThrottleDown(uint32_t bytesPerSecond);
  void setBandwidthThrottleUp(uint32_t bytesPerSecond);
  BandwidthThrottle& getThrottle(bool receive);  // for those whose bytes go another road
  void enableTransferRateMonitor(bool on) { m_options.monitorRates = on; }
  void beginTransferRateChunk(bool receive);
  void endTransferRateChunk(bool receive, ProgressMonitor* monitor);
  void logSocketOptions(LogBase& log) const;
  bool getPeerName(StringBuffer& address, uint32_t& port) const;
  bool getSockName(StringBuffer& address, uint32_t& port, LogBase& log) const;

  // ---- texts ----
  static void logSocketError(uint32_t number, SocketParams* sp, LogBase& log);
  static uint32_t logLastSocketError(SocketParams* sp, LogBase& log);  // the thread's last one, which it returns
  static void logConnectFailReason(uint32_t reason, LogBase& log);

 private:
  class OpenSocket;  // closes the handle when its last user has left
  struct Flow;       // limits and rates
  class Busy;

  using Handle = std::shared_ptr<OpenSocket>;

  Handle current() const;
  void adopt(Handle handle, bool listening);
  void letGo();
  static bool awaitPeerClose(SocketHandle socket, MaxWait maxWait, ProgressMonitor* monitor, LogBase& log);

  Handle createSocket(bool ipv6, _clsTcp& settings, LogBase& log);
  static bool bindTo(const OpenSocket& socket, _clsTcp& settings, uint32_t port, LogBase& log);
  bool connect(SocketAddress address, uint16_t port, MaxWait maxWait, _clsTcp& settings, SocketParams& sp,
               LogBase& log);
  bool awaitConnection(const Handle& socket, const SocketAddress& address, MaxWait maxWait, SocketParams& sp,
                       LogBase& log);
  Handle createForListening(_clsTcp& settings, LogBase& log);
  bool listen(Handle socket, int backlog, LogBase& log);

  bool mayReceive(const Busy& receiving, SocketParams& sp, LogBase& log);
  bool receiveOnce(void* out, uint32_t& count, MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool sendSome(const OpenSocket& socket, const uint8_t* from, uint32_t n, uint32_t& sent, SocketParams& sp,
                LogBase& log);
  void setBufferSize(SocketOption option, std::atomic<uint32_t>& kept, uint32_t n, LogBase& log);
  void applyOptions(SocketHandle socket, LogBase& log) const;

  mutable std::mutex m_lock;  // for the handle
  Handle m_open;
  const std::unique_ptr<Flow> m_flow;
  struct Options {
    std::atomic<bool> keepAlive{false}, reuseAddress{true}, monitorRates{false};
    std::atomic<uint32_t> sendBuffer{0}, receiveBuffer{0};
  } m_options;
  std::atomic<bool> m_sending{false}, m_receiving{false}, m_closing{false};
  std::atomic<bool> m_connected{false}, m_listening{false}, m_finSent{false}, m_serverSide{false};
};

}  // namespace tolvane
