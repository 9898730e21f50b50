// The public class Socket: one TCP connection of a script, as a client or a server, with or without TLS, directly or
// through proxies and SSH. Or a set of such sockets: while one of them is selected, the methods and most properties of
// the set are those of that member.
//
// Any thread may call it. One call may receive while another one sends; Close ends both. What a call finds of the
// object after a wait may be new, so it works with its own reference to the connection: see socket_call.h.
#pragma once
#include <string>
#include <vector>

#include "core/log/data_log.h"
#include "net/connection/cls_tls.h"
#include "net/connection/socket2.h"
#include "net/tls/tls_session_info.h"

namespace tolvane {

class ClsBinData;
class ClsSsh;
class ClsSshKey;
class ClsStringBuilder;

class ClsSocket : public _clsTls {
 public:
  // What AcceptFailReason, ReceiveFailReason and SendFailReason tell.
  enum FailReason : int32_t {
    kNoFailure = 0,
    kNoConnection = 2,
    kOtherFailure = 3,
    kNothingToDo = 4,  // no bytes to send, or nothing to look for
    kTimedOut = 5,
    kAborted = 6,
    kReset = 7,  // by the peer
    kAbortedHere = 8,
    kFatalError = 9,
    kClosed = 10,  // by the peer
    kNotDecoded = 11,
    kInUse = 12,
    kNotListening = 20,
  };

  ClsSocket();
  explicit ClsSocket(const Ref<Socket2>& connection);
  ~ClsSocket() override;
  static ClsSocket* createNew();

  // ---- the connection ----
  bool Connect(const XString& host, int32_t port, bool tls, int32_t maxWaitMs, ProgressEvent* events);
  bool ConvertToSsl(ProgressEvent* events);  // an accepted connection becomes the server
  bool ConvertFromSsl(ProgressEvent* events);
  bool TlsRenegotiate(ProgressEvent* events);
  bool Close(int32_t maxWaitMs, ProgressEvent* events);
  ClsSocket* CloneSocket();                // shares the connection
  bool TakeConnection(ClsSocket* socket);  // with its settings; the other one is left without
  ClsCert* GetMyCert();
  ClsCert* GetSslServerCert();
  bool get_IsConnected();
  void get_LocalIpAddress(XString& out);
  int32_t get_LocalPort();
  void get_RemoteIpAddress(XString& out);
  int32_t get_RemotePort();

  // ---- a server ----
  bool BindAndListen(int32_t port, int32_t backlog, ProgressEvent* events);  // port 0: any
  int32_t BindAndListenPortRange(int32_t firstPort, int32_t lastPort, int32_t backlog, ProgressEvent* events);
  ClsSocket* AcceptNextConnection(int32_t maxWaitMs, ProgressEvent* events);
  bool InitSslServer(ClsCert* cert);
  bool AddSslAcceptableClientCaDn(const XString& name);  // counts from the next InitSslServer on
  bool GetSslAcceptableClientCaDn(int32_t index, XString& out);
  int32_t get_NumSslAcceptableClientCAs();
  ClsCert* GetReceivedClientCert(int32_t index);
  int32_t get_NumReceivedClientCerts();
  int32_t get_ListenPort() { return read(m_listenPort); }

  // ---- receiving. What was received beyond the result is kept for the next call ----
  bool ReceiveBytes(DataBuffer& out, ProgressEvent* events);
  bool ReceiveBd(ClsBinData* out, ProgressEvent* events);
  bool ReceiveBytesENC(const XString& encoding, XString& out, ProgressEvent* events);
  bool ReceiveBytesToFile(const XString& path, ProgressEvent* events);
  bool ReceiveBytesN(uint32_t n, DataBuffer& out, ProgressEvent* events);
  bool ReceiveBdN(uint32_t n, ClsBinData* out, ProgressEvent* events);
  bool ReceiveNBytesENC(uint32_t n, const XString& encoding, XString& out, ProgressEvent* events);
  bool ReceiveString(XString& out, ProgressEvent* events);
  bool ReceiveSb(ClsStringBuilder* out, ProgressEvent* events);
  bool ReceiveStringMaxN(int32_t maxBytes, XString& out, ProgressEvent* events);
  bool ReceiveStringUntilByte(int32_t last, XString& out, ProgressEvent* events);  // without that byte
  bool ReceiveToCRLF(XString& out, ProgressEvent* events);
  bool ReceiveUntilMatch(const XString& match, XString& out, ProgressEvent* events);
  bool ReceiveUntilByte(int32_t last, DataBuffer& out, ProgressEvent* events);
  bool ReceiveUntilByteBd(int32_t last, ClsBinData* out, ProgressEvent* events);
  bool ReceiveByte(bool isUnsigned, ProgressEvent* events);  // these three set ReceivedInt
  bool ReceiveInt16(bool bigEndian, bool isUnsigned, ProgressEvent* events);
  bool ReceiveInt32(bool bigEndian, ProgressEvent* events);
  int32_t ReceiveCount(ProgressEvent* events);
  bool PollDataAvailable(ProgressEvent* events);

  // ---- sending ----
  bool SendBytes(const DataBuffer& data, ProgressEvent* events);
  bool SendBd(ClsBinData* data, uint32_t offset, uint32_t n, ProgressEvent* events);  // n 0: all from there on
  bool SendBytesENC(const XString& encoded, const XString& encoding, ProgressEvent* events);
  bool SendString(const XString& text, ProgressEvent* events);
  bool SendSb(ClsStringBuilder* text, ProgressEvent* events);
  bool SendByte(int32_t value, ProgressEvent* events);
  bool SendInt16(int32_t value, bool bigEndian, ProgressEvent* events);
  bool SendInt32(int32_t value, bool bigEndian, ProgressEvent* events);
  bool SendCount(int32_t count, ProgressEvent* events);
  int32_t CheckWriteable(int32_t maxWaitMs, ProgressEvent* events);  // 1, 0, or -1 without a connection

  // ---- a set of sockets ----
  bool TakeSocket(ClsSocket* socket);  // its connection becomes a new member
  int32_t get_NumSocketsInSet();
  int32_t SelectForReading(int32_t timeoutMs, ProgressEvent* events);  // how many are ready, or -1
  int32_t SelectForWriting(int32_t timeoutMs, ProgressEvent* events);
  int32_t get_SelectorIndex() { return read(m_selectorIndex); }
  void put_SelectorIndex(int32_t index);
  int32_t get_SelectorReadIndex() { return read(m_selectorReadIndex); }  // among those that the last select found
  void put_SelectorReadIndex(int32_t index);
  int32_t get_SelectorWriteIndex() { return read(m_selectorWriteIndex); }
  void put_SelectorWriteIndex(int32_t index);

  // ---- through SSH ----
  bool UseSsh(ClsSsh* ssh);  // connected and logged in; Connect then opens channels of it
  bool SshOpenTunnel(const XString& host, int32_t port, ProgressEvent* events);
  bool SshAuthenticatePw(const XString& login, const XString& password, ProgressEvent* events);
  bool SshAuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events);
  ClsSocket* SshOpenChannel(const XString& host, int32_t port, bool tls, int32_t maxWaitMs, ProgressEvent* events);
  bool SshCloseTunnel(ProgressEvent* events);
  void useSshTransport(const Ref<SshRoad>& road, LogBase& log);  // that is connected and logged in; under the lock

  // ---- other things ----
  bool DnsLookup(const XString& host, int32_t maxWaitMs, XString& out, ProgressEvent* events);
  void DnsCacheClear();
  void get_MyIpAddress(XString& out);
  bool SendWakeOnLan(const XString& macHex, int32_t port, const XString& broadcastIp);
  bool SendWakeOnLan2(const XString& macHex, int32_t port, const XString& broadcastIp, const XString& passwordHex);
  bool BuildHttpGetRequest(const XString& url, XString& out);  // which is not sent
  void StartTiming();
  int32_t get_ElapsedSeconds();

  // ---- settings and outcomes, of the selected socket where there is one ----
  int32_t get_AcceptFailReason() { return chosen(&ClsSocket::m_acceptFailReason); }
  int32_t get_ReceiveFailReason() { return chosen(&ClsSocket::m_receiveFailReason); }
  int32_t get_SendFailReason() { return chosen(&ClsSocket::m_sendFailReason); }
  bool get_LastMethodFailed() { return chosen(&ClsSocket::m_lastMethodFailed); }
  int32_t get_ObjectId() { return chosen(&ClsSocket::m_objectId); }
  int32_t get_ReceivedInt() { return chosen(&ClsSocket::m_receivedInt); }
  void put_ReceivedInt(int32_t value) { choose(&ClsSocket::m_receivedInt, value); }
  int32_t get_ReceivedCount();  // since the connection was made
  void put_ReceivedCount(int32_t n);
  bool get_BigEndian() { return chosen(&ClsSocket::m_bigEndian); }
  void put_BigEndian(bool on) { choose(&ClsSocket::m_bigEndian, on); }
  bool get_SoReuseAddr() { return chosen(&ClsSocket::m_reuseAddr); }
  void put_SoReuseAddr(bool on) { choose(&ClsSocket::m_reuseAddr, on); }
  bool get_Ssl() { return chosen(&ClsSocket::m_ssl); }
  void put_Ssl(bool on) { choose(&ClsSocket::m_ssl, on); }
  bool get_KeepAlive() { return chosen(&ClsSocket::m_keepAlive); }
  void put_KeepAlive(bool on);
  int32_t get_MaxReadIdleMs() { return chosen(&ClsSocket::m_maxReadIdleMs); }  // 0: hours
  void put_MaxReadIdleMs(int32_t ms);
  int32_t get_MaxSendIdleMs() { return chosen(&ClsSocket::m_maxSendIdleMs); }
  void put_MaxSendIdleMs(int32_t ms) { choose(&ClsSocket::m_maxSendIdleMs, ms); }
  int32_t get_ReceivePacketSize() { return chosen(&ClsSocket::m_receivePacketSize); }
  void put_ReceivePacketSize(int32_t n) { choose(&ClsSocket::m_receivePacketSize, n); }
  int32_t get_SendPacketSize() { return chosen(&ClsSocket::m_sendPacketSize); }
  void put_SendPacketSize(int32_t n) { choose(&ClsSocket::m_sendPacketSize, n); }
  void get_StringCharset(XString& out) { chosen(&ClsSocket::m_stringCharset, out); }
  void put_StringCharset(const XString& name) { choose(&ClsSocket::m_stringCharset, name); }
  void get_UserData(XString& out) { chosen(&ClsSocket::m_userData, out); }
  void put_UserData(const XString& text) { choose(&ClsSocket::m_userData, text); }
  bool get_KeepSessionLog() { return chosen(&ClsSocket::m_keepSessionLog); }
  void put_KeepSessionLog(bool on) { choose(&ClsSocket::m_keepSessionLog, on); }
  void get_SessionLog(XString& out);
  void get_SessionLogEncoding(XString& out) { chosen(&ClsSocket::m_sessionLogEncoding, out); }
  void put_SessionLogEncoding(const XString& name) { choose(&ClsSocket::m_sessionLogEncoding, name); }
  void ClearSessionLog();
  int32_t get_DebugDnsDelayMs() { return read(m_debugDnsDelayMs); }  // these two are only stored
  void put_DebugDnsDelayMs(int32_t ms) { write(m_debugDnsDelayMs, ms); }
  int32_t get_DebugConnectDelayMs() { return read(m_debugConnectDelayMs); }
  void put_DebugConnectDelayMs(int32_t ms) { write(m_debugConnectDelayMs, ms); }

  // What the bases have, now of the selected socket and for its connection.
  bool get_TcpNoDelay();
  void put_TcpNoDelay(bool on) override;
  void put_SoSndBuf(int32_t bytes) override;
  void put_SoRcvBuf(int32_t bytes) override;
  void put_BandwidthThrottleUp(int32_t bytesPerSecond) override;
  void put_BandwidthThrottleDown(int32_t bytesPerSecond) override;
  void get_LastErrorText(XString& out) override;
  void get_LastErrorXml(XString& out) override;
  void get_LastErrorHtml(XString& out) override;
  bool SaveLastError(const XString& path) override;
  bool get_VerboseLogging();
  void put_VerboseLogging(bool on);
  void get_DebugLogFilePath(XString& out);
  void put_DebugLogFilePath(const XString& path);

  // ---- for other classes ----
  Ref<Socket2> getSocket2();
  Ref<SshRoad> getSshTransport(LogBase& log);  // the SSH connection below; none: the log says so
  struct Target {
    std::string host;
    uint32_t port = 0;
    bool tls = false;
  };
  Target getLastTarget();  // of clsSocketConnect
  // A host that is a URL is replaced by the URL's host.
  bool clsSocketConnect(XString& host, uint32_t port, bool tls, uint32_t maxWaitMs, SocketParams& sp, LogBase& log);
  bool bindAndListen(uint32_t& port, int backlog, SocketParams& sp, LogBase& log);
  int32_t bindAndListenPortRange(uint32_t firstPort, uint32_t lastPort, int backlog, SocketParams& sp, LogBase& log);
  void closeSocket(uint32_t maxWaitMs, ProgressMonitor* monitor, LogBase& log);

 private:
  friend class SocketCall;
  friend class ReceiveCall;
  friend class SendCall;

  Ref<ClsSocket> selected();  // the member of the set that is selected, or one of its members; else this one
  Ref<ClsSocket> findSelected();
  template <class T>
  T chosen(T ClsSocket::*member) {
    const Ref<ClsSocket> socket = selected();
    return socket->read(socket.get()->*member);
  }
  template <class T>
  void choose(T ClsSocket::*member, std::type_identity_t<T> value) {
    const Ref<ClsSocket> socket = selected();
    socket->write(socket.get()->*member, value);
  }
  void chosen(XString ClsSocket::*member, XString& out);
  void choose(XString ClsSocket::*member, const XString& value);

  // These need the lock.
  void copySettingsFrom(ClsSocket& other);
  bool ensureSocket2();
  bool checkRecreate(bool keepSshTunnel, SocketParams& sp, LogBase& log);
  bool prepareListening(SocketParams& sp, LogBase& log);
  bool takeConnection(ClsSocket& from, LogBase& log);
  void forgetConnection();

  void passSettingsTo(ClsSocket& accepted);
  ClsCert* newCert(const Ref<Certificate>& cert, LogBase& log);
  int32_t select(const char* method, int32_t timeoutMs, bool forRead, ProgressEvent* events);
  ClsSocket* newSharing(const Ref<Socket2>& connection);  // with these settings

  Ref<Socket2> m_connection;
  uint32_t m_numCalls = 0;                    // that use the connection now
  bool m_reading = false, m_writing = false;  // a call receives, a call sends
  std::vector<std::string> m_acceptableCaNames;
  bool m_tlsServerReady = false;  // the connection has a certificate, and the next bind takes it

  std::vector<Ref<ClsSocket>> m_members;
  std::vector<int32_t> m_readable, m_writable;  // ObjectIds of the members that the last selects found
  int32_t m_selectorIndex = -1, m_selectorReadIndex = -1, m_selectorWriteIndex = -1;

  std::string m_lastHost;  // to which m_tlsSession belongs
  std::shared_ptr<TlsSessionInfo> m_tlsSession;
  Target m_lastTarget;

  const int32_t m_objectId;
  bool m_bigEndian = true, m_reuseAddr = true, m_keepAlive = true, m_ssl = false;
  bool m_keepSessionLog = false, m_lastMethodFailed = false;
  int32_t m_receivedInt = 0, m_maxReadIdleMs = 0, m_maxSendIdleMs = 0;
  int32_t m_sendPacketSize = 65535, m_receivePacketSize = 4096;
  int32_t m_listenPort = 0, m_backlog = 0;
  int32_t m_acceptFailReason = 0, m_receiveFailReason = 0, m_sendFailReason = 0;
  int32_t m_debugDnsDelayMs = 0, m_debugConnectDelayMs = 0;
  int64_t m_startTime = 0;  // in seconds; 0: not started
  XString m_stringCharset, m_sessionLogEncoding, m_userData;
  DataLog m_sessionLog;
};

}  // namespace tolvane
