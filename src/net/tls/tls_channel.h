// The TLS channel of one Socket2: the road below (TlsEndpoint), the engine above it (TlsProtocol), and the checks of
// the server's certificate that follow a handshake. One channel serves many connections, one after the other.
//
// Threads: one may receive while another sends and a third closes. All that concerns the socket below (options, names,
// readiness, socket sets) is asked of endpoint().
#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <string_view>

#include "core/call/io_params.h"
#include "core/call/max_wait.h"
#include "core/string/string_buffer.h"
#include "pki/cert/cls_cert_chain.h"

namespace tolvane {

class CertRepository;
class PerformanceMon;
class ProgressMonitor;
class Socket2;
class TlsEndpoint;
class TlsProtocol;
class TolvaneSocket;
class _clsTls;
class _qxOutput;

class SChannelTolvane : public TolvaneObject {
 public:
  SChannelTolvane();
  ~SChannelTolvane() override;

  TlsEndpoint& endpoint() const { return *m_endpoint; }

  // Connections. The host is the server name that is sent (an address or nothing sends none), and that the certificate
  // must have. After a failure the handle stays here, and the caller closes the connection.
  bool connectImplicitSsl(std::string_view host, uint32_t port, _clsTls& settings, MaxWait maxWait, SocketParams& sp,
                          LogBase& log);
  // Takes over the handle of an open plain socket. One that was accepted as a server's becomes the server, for a client
  // whose first words may have been received already.
  bool convertToTls(std::string_view host, _clsTls& settings, TolvaneSocket& oldSocket, std::string_view received,
                    MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool connectTlsThroughSsh(std::string_view host, _clsTls& settings, Socket2& inner, MaxWait maxWait, SocketParams& sp,
                            LogBase& log);
  // Accepts a client with the certificate of the channel that listens.
  bool scAcceptConnection(_clsTls& settings, TolvaneSocket& listenSocket, SChannelTolvane& listener, MaxWait maxWait,
                          SocketParams& sp, LogBase& log);

  // Data. endOfSession: the peer has ended the session in the proper way.
  bool scReceiveBytes(DataBuffer& out, MaxWait maxWait, bool returnAfterRenegotiation, bool& renegotiated,
                      bool& endOfSession, SocketParams& sp, LogBase& log);
  // Writes what comes to the output until the session ends, the reception fails or maxBytes (if not 0) have come.
  void s2_ReadMax2Output(_qxOutput& output, uint64_t maxBytes, MaxWait maxWait, PerformanceMon* rateMon,
                         bool& writeFailed, uint32_t& bytesPerSec, uint64_t& totalBytes, SocketParams& sp,
                         LogBase& log);
  // With MaxWait::none() only what the road takes at once, as TlsProtocol::sendWithoutWaiting does.
  bool scSendBytes(const uint8_t* data, uint32_t length, MaxWait maxWait, uint32_t& sent, SocketParams& sp,
                   LogBase& log);
  // What a receive would find now, for the thread whose turn it is. This takes in what has come, and keeps the data. A
  // part of a record is nothing yet.
  enum class Waiting : uint8_t { Nothing, Data, End };
  Waiting lookForData();
  bool renegotiate(_clsTls& settings, MaxWait maxWait, SocketParams& sp, LogBase& log);

  // The end. A close waits no longer than maxWait for the peer, and not at all for calls in other threads.
  bool sendCloseNotify(MaxWait maxWait, SocketParams& sp, LogBase& log);
  // What the peer has said before its end is appended to unread, or dropped.
  bool readCloseNotify(MaxWait maxWait, SocketParams& sp, LogBase& log, DataBuffer* unread = nullptr);
  bool shutdownChannel(bool closeSocket, bool sendCloseNotify, MaxWait maxWait, ProgressMonitor* pm, LogBase& log);
  void closeTransport(bool force, LogBase& log);

  // The server's role.
  void setServerCertChain(const SharedCertChain& chain);  // for the handshakes that follow
  Ref<Certificate> getServerChainCert() const;            // none without a chain
  void addAcceptableClientCaDn(std::string_view name);
  bool getAcceptableClientCaDn(int index, StringBuffer& out);
  int getNumAcceptableClientCaDns();
  Ref<Certificate> getReceivedClientCert(int index, LogBase& log);
  int getNumReceivedClientCerts();

  // The client's role. The requirement is "SubjectDN", "IssuerDN", "SubjectCN" or "IssuerCN" and its exact value; null
  // clears it.
  void setServerCertRequirement(const char* name, const char* value);
  Ref<Certificate> getRemoteServerCert();                                           // none without a connection
  Ref<Certificate> getRemoteServerCerts(CertRepository* addChainTo, LogBase& log);  // the same; with its whole chain
  bool isServerCertVerified() const { return m_serverCertVerified; }
  bool getSessionInfo(TlsSessionInfo& info);  // to resume the session later

 private:
  void prepare(SocketParams& sp, LogBase& log);
  bool handshakeAsClient(std::string_view host, _clsTls& settings, MaxWait maxWait, int road, SocketParams& sp,
                         LogBase& log);
  void keepServerCert(Ref<TolvaneX509> cert);
  SharedCertChain getServerCertChain() const;
  bool checkServerCert(std::string_view host, _clsTls& settings, SocketParams& sp, LogBase& log);
  bool checkServerCertRequirement(SocketParams& sp, LogBase& log);

  std::unique_ptr<TlsEndpoint> m_endpoint;
  std::unique_ptr<TlsProtocol> m_engine;
  std::atomic<bool> m_serverCertVerified{false};

  mutable std::mutex m_certLock;  // for what follows
  SharedCertChain m_serverChain;
  Ref<Certificate> m_serverCert;  // that the server presented
  StringBuffer m_requirementName, m_requirementValue;
};

}  // namespace tolvane
