// The connection object that every protocol client holds. It hides the road of the bytes: TCP, directly or through a
// proxy; TLS over it; a channel of an SSH connection; TLS inside such a channel. As a sink, a source and a reader up to
// a match it fits into every pipeline of src/io/.
//
//   Ref<Socket2> connection = Socket2::createNew();
//   if (!connection->socket2Connect(host, port, tls, *this, maxWait, sp, log)) return false;
//   connection->sendBytesChecked(line.getString(), line.getSize(), maxWait, sp, log);
//   connection->readUntilMatchDb("\r\n", {}, answer, 2048, maxWait, ended, sp, log);
//
// Settings are those of the public object. A MaxWait is the time without any progress. What went wrong stands in sp. After a time-out, an abort or a malformed answer
// close the connection, or drop the answer that is still to come.
//
// One thread may receive while another sends, and any thread may close or ask for the state: hold a reference for the
// call. Waits lend the locks of the calling object (core/object/lent_locks.h). To end them from another thread, ring
// the wake-up handle that the call has in SocketParams::m_wakeUp; closing by force ends them too.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "core/bytes/data_buffer_view.h"
#include "core/object/object.h"
#include "core/object/ref.h"
#include "io/data_source.h"
#include "io/output.h"
#include "io/read_until_match.h"
#include "net/connection/connection_settings.h"
#include "net/connection/ssh_road.h"
#include "net/socket/tolvane_socket.h"
#include "net/tls/tls_turn.h"

namespace tolvane {

class CertRepository;
class SChannelTolvane;
class TlsSessionInfo;
class _clsTls;

// Told after every piece of a long send, for example to keep another connection alive. False stops the send.
class _qxSendOnSocketCb {
 public:
  virtual ~_qxSendOnSocketCb() = default;
  virtual bool onChunkSent(SocketParams& /*sp*/, LogBase& /*log*/) { return true; }
};

class Socket2 : public RefCountedObject, public _qxOutput, public DataSource, public ReadUntilMatchSrc {
 public:
  static Ref<Socket2> createNew();
  ~Socket2() override;  // closes within 60 ms, without a word to a TLS peer

  // ---- connecting ----
  // By the way of the settings: through SSH, SOCKS or an HTTP proxy, or directly.
  bool socket2Connect(std::string_view host, uint32_t port, bool tls, _clsTls& settings, MaxWait idleTimeout,
                      SocketParams& sp, LogBase& log);
  // As STARTTLS: what was read ahead in the clear is dropped. An accepted connection plays the server. The host is the
  // server's name; "": the one that was connected to. A failure closes the connection.
  bool convertToTls(std::string_view host, _clsTls& settings, MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool ConvertFromTls(MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool socket2_tlsRenegotiate(_clsTls& settings, MaxWait maxWait, SocketParams& sp, LogBase& log);
  static bool dnsLookup(std::string_view host, MaxWait maxWait, SocketParams& sp, LogBase& log, XString& address);

  // ---- listening ----
  // Port 0: the system chooses one.
  bool bindAndListen(_clsTls& settings, uint32_t& port, int backlog, SocketParams& sp, LogBase& log);
  bool bindAndListenPortRange(_clsTcp& settings, uint32_t firstPort, uint32_t lastPort, int backlog, uint32_t& port,
                              LogBase& log);
  // None when nobody came. serverSide: a later convertToTls of the new connection plays the server.
  Ref<Socket2> acceptNextConnectionHB(bool tls, _clsTls& settings, bool serverSide, MaxWait maxWait, SocketParams& sp,
                                      LogBase& log);
  // A TLS server's certificate, and the authorities that it asks its clients' certificates from.
  void initTlsServer(const SharedCertChain& serverChain);
  Ref<Certificate> getTlsServerCert();
  void addAcceptableClientCaDn(std::string_view name);
  bool getAcceptableClientCaDn(int index, StringBuffer& out);
  int getNumAcceptableClientCaDns();
  int getNumReceivedClientCerts();
  Ref<Certificate> getReceivedClientCert(int index, LogBase& log);

  // ---- closing ----
  // Orderly: the peer is told, and has maxWait to answer. Through SSH only the channel closes. With closeSocket a TLS
  // peer learns at once that no data follows. By force: without a word. True: the peer has answered.
  bool sockClose(bool closeSocket, bool sendCloseNotify, MaxWait maxWait, ProgressMonitor* monitor, LogBase& log,
                 bool force = false);
  void sockCloseNoLog(bool closeSocket, bool sendCloseNotify, MaxWait maxWait, ProgressMonitor* monitor);

  // ---- receiving. These append, and take what was read ahead only where it says so ----
  bool receiveBytes(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, SocketParams& sp, LogBase& log);
  // Until the peer closes, or maxBytes (0: no limit) have come. sp and writeFailed tell how it ended.
  void receiveToOutput(_qxOutput& out, uint64_t maxBytes, uint32_t chunk, PerformanceMon* rateMonitor,
                       bool& writeFailed, uint32_t& bytesPerSecond, uint64_t& total, MaxWait maxWait, SocketParams& sp,
                       LogBase& log);
  bool pollDataAvailable(SocketParams& sp, LogBase& log);  // whether a receive would tell something at once
  bool waitReadable(MaxWait maxWait, SocketParams& sp, LogBase& log);

  // What was read ahead: received, but not asked for yet.
  void pushBackReadAhead(const void* bytes, uint32_t n);
  void takeReadAhead(DataBuffer& out);  // appends
  void clearReadAhead();

  // The bytes that receives have handed out, after decryption.
  uint64_t getReceivedCount() const { return m_receivedCount; }
  void setReceivedCount(uint64_t n) { m_receivedCount = n; }

  // ---- sending ----
  // chunk is a step of progress and throttling, not of packets. noWait: only what fits into the system's buffer. False
  // with sp.m_sendWouldBlock: call it again with the rest, even if that is nothing, since TLS has a rest of its own.
  bool sendBytes2(const void* data, uint32_t n, uint32_t chunk, bool noWait, MaxWait maxWait, uint32_t& sent,
                  SocketParams& sp, LogBase& log);
  bool sendDataBuffer(const DataBuffer& data, uint32_t chunk, bool noWait, MaxWait maxWait, uint32_t& sent,
                      SocketParams& sp, LogBase& log);
  // All or nothing counts. A time below 3 seconds is raised to 3.
  bool sendBytesChecked(const void* data, uint32_t n, MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool sendBytesReportPartial(const void* data, uint32_t n, uint32_t chunk, MaxWait maxWait, SocketParams& sp,
                              LogBase& log);

  struct SendFigures {  // kept up to date while a source is sent
    uint32_t bytesPerSecond = 0;
    uint64_t totalSent = 0;  // the caller's starting point is kept
    uint64_t totalExpected = 0;
    uint32_t percentDone = 0;

    void add(uint32_t n, int64_t startMs, uint64_t sentBefore);
  };
  // Everything that the source has. expectedSize (0: not known) chooses the size of the pieces. lastBytes, if given,
  // holds the last 16 bytes of the last piece.
  bool sendOnSocketFromSource(DataSource& source, uint64_t expectedSize, MaxWait maxWait, PerformanceMon* rateMonitor,
                              bool reportProgress, SendFigures& figures, DataBuffer* lastBytes,
                              _qxSendOnSocketCb* callback, SocketParams& sp, LogBase& log);
  bool deflateFromSource(DataSource& source, SocketParams& sp, LogBase& log);  // as one zlib stream

  // ---- through SSH ----
  bool sshOpenChannel(std::string_view host, uint32_t port, uint32_t maxPacket, SshReadParams& params, SocketParams& sp,
                      LogBase& log);
  void setSshTransport(const Ref<SshRoad>& transport, uint32_t channel);
  Ref<SshRoad> getSshTransport() const;
  uint32_t getSshChannelNum() const;  // kNoSshChannel without one
  Ref<SshRoad> takeSshTransport();    // which this object forgets

  // ---- state ----
  // With checkChannel, the channel has to be open too, not only the SSH connection.
  bool isConnected(bool checkChannel, LogBase& log);
  // Open, and the peer has said nothing unasked: ask this before a kept connection gets the next command or request.
  // What he has said is read ahead, unless another thread receives, whose answer it may be.
  bool isAtRest(LogBase& log);
  bool isMadeWith(_clsTls& settings) const;  // as they are now
  bool isTls() const { return m_type == kTls; }
  bool isSshTunnel() const { return bool(getSshTransport()); }
  bool hasSshTransport() const;  // this object itself: no TLS lies between
  bool isSocketInvalid() const;
  bool isListening() const;
  void logConnectionType(LogBase& log) const;
  // What the last connect was asked for: the server, not a proxy before it.
  void getConnectedHostname(StringBuffer& out) const;
  uint32_t getConnectedPort() const;
  bool getPeerName(StringBuffer& address, uint32_t& port) const;
  bool getSockName(StringBuffer& address, uint32_t& port, LogBase& log) const;
  void getRemoteIpAddress(XString& out) const;
  uint32_t getRemotePort() const;
  void getLocalIpAddress(XString& out, LogBase& log) const;
  uint32_t getLocalPort(LogBase& log) const;
  std::shared_ptr<TolvaneSocket> getUnderlyingSocket() const;  // never null
  SocketHandle getSocketHandle() const { return getUnderlyingSocket()->getSocketHandle(); }
  bool addToSocketSet(TolvaneFdSet& set, int id);  // data that is buffered already doesn't count: pollDataAvailable

  // The TLS peer. Without TLS there is none.
  bool getRemoteServerCerts(CertRepository* addChainTo, LogBase& log);
  Ref<Certificate> getRemoteServerCert();
  bool isServerCertVerified();
  bool getTlsSessionInfo(TlsSessionInfo& out);
  void setServerCertRequirement(const char* name, const char* value);  // null: none

  // ---- options. They go to the socket that carries the bytes, and to the next one ----
  void setKeepAlive(bool on);
  void setReuseAddr(bool on);
  void setRecvBufferSize(uint32_t n, LogBase& log);  // 0: as the system likes
  void setSendBufferSize(uint32_t n, LogBase& log);
  void setBandwidthThrottleDown(uint32_t bytesPerSecond);
  void setBandwidthThrottleUp(uint32_t bytesPerSecond);
  void enableTransferRateMonitor(bool on);
  void beginTransferRateChunk(bool receive);
  void endTransferRateChunk(bool receive, ProgressMonitor* monitor);
  void setIdleTimeout(MaxWait time);  // for the reads and sends of pipelines
  MaxWait getIdleTimeout() const { return m_idleTimeout; }
  void logSocketOptions(LogBase& log) const;

  // ---- as a sink, a source, and a reader up to a match ----
  using DataSource::readSource;
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override;
  bool readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& endOfStream, _qxIoParams& io, MaxWait maxWait,
                  LogBase& log) override;
  bool _readSourceDb(DataBuffer& out, bool& endOfStream, _qxIoParams& io, uint32_t maxBytes, MaxWait maxWait,
                     LogBase& log) override;
  bool endOfStream() override;
  DataBufferView* getReadAheadBuffer() override { return &m_readAhead; }
  bool readMoreForMatch(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, bool& endOfData, _qxIoParams& io,
                        LogBase& log) override;
  bool isConnectedForMatch(LogBase& log) override;

 private:
  enum Type : uint8_t { kPlain = 1, kTls = 2, kSsh = 3 };

  Socket2();

  std::shared_ptr<SChannelTolvane> tlsChannel() const;  // null unless TLS is on
  SChannelTolvane& makeTlsChannel();
  Ref<Socket2> innerConnection() const;  // that carries the TLS of this one
  template <class Do>
  void setOption(Do set) const;
  template <class Do>
  void setLimit(Do set) const;

  void beginConnecting(std::string_view host, uint32_t port, LogBase& log);
  void drop();
  bool connectByProxy(std::string_view host, uint32_t port, bool tls, _clsTls& settings, SocketParams& sp,
                      LogBase& log);
  bool connectDirectly(std::string_view host, uint32_t port, bool tls, _clsTls& settings, SocketParams& sp,
                       LogBase& log);
  bool connectThroughSsh(std::string_view host, uint32_t port, bool tls, _clsTls& settings, SocketParams& sp,
                         LogBase& log);
  bool connectTls(std::string_view host, _clsTls& settings, SocketParams& sp, LogBase& log);
  bool startTlsThroughSsh(std::string_view host, _clsTls& settings, MaxWait maxWait, SocketParams& sp, LogBase& log);
  void beTlsServerLike(Socket2& listener);

  bool receiveSome(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool receiveAny(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool receiveFromChannel(SshRoad& road, DataBuffer& out, MaxWait maxWait, SocketParams& sp, LogBase& log);
  void channelToOutput(_qxOutput& out, uint64_t maxBytes, PerformanceMon* rateMonitor, bool& writeFailed,
                       uint64_t& total, MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool sendAllWithRetry(const void* data, uint32_t n, uint32_t chunk, MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool sshCloseChannel(SshReadParams& params, SocketParams& sp, LogBase& log);
  bool sendWithinLimit(const void* data, uint32_t n, MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool sendToChannel(SshRoad& road, const void* data, uint32_t n, MaxWait maxWait, SocketParams& sp, LogBase& log);

  TlsTurn m_receiveTurn, m_sendTurn;
  const std::shared_ptr<TolvaneSocket> m_socket;  // the plain road; its options are those of this connection
  std::atomic<Type> m_type{kPlain};
  std::atomic<MaxWait> m_idleTimeout{MaxWait::ms(30000)};
  std::atomic<uint64_t> m_receivedCount{0};
  DataBufferView m_readAhead;
  DataBuffer m_sourceBuffer;  // received for readSource, and not handed out yet

  mutable std::mutex m_stateLock;  // for what any thread may ask for: the next lines
  Ref<SshRoad> m_sshTransport;
  uint32_t m_sshChannel = kNoSshChannel;
  std::string m_host;
  uint32_t m_port = 0;
  ConnectionSettings m_settings;
  std::shared_ptr<SChannelTolvane> m_tls;  // made at the first use
};

}  // namespace tolvane
