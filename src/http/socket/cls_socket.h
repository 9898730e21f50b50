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

/// A TCP connection, as a client or a server, with or without TLS, also through proxies and SSH. It can also hold a set
/// of sockets to wait on.
/// - A receive waits for hours unless `MaxReadIdleMs` is set, and a send unless `MaxSendIdleMs` is.
/// - While a task receives, the script may send, and `Close` ends the receive. A second receive fails at once.
/// - Begin TLS (`ConvertToSsl`) only after the other side has agreed to it: what came before that in the clear is
///   dropped.
/// - `AcceptNextConnection` with TLS serves one client at a time, and a silent one keeps it for the whole wait. Accept
///   without TLS, and call `InitSslServer` and `ConvertToSsl` on each new socket in a task of its own.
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
  TaskPlan planTask(std::string_view method, int32_t number) override;

  // ---- the connection ----
  /// Connects to a host; `maxWaitMs` 0 leaves the limit to the system.
  bool Connect(const XString& host, int32_t port, bool tls, int32_t maxWaitMs, ProgressEvent* events);
  /// Begins TLS on the connection. An accepted one becomes the server, after `InitSslServer`.
  bool ConvertToSsl(ProgressEvent* events);
  /// Ends TLS and goes on in the clear.
  bool ConvertFromSsl(ProgressEvent* events);
  /// Makes new keys for the connection.
  bool TlsRenegotiate(ProgressEvent* events);
  /// Closes the connection, and ends the calls that wait on it.
  bool Close(int32_t maxWaitMs, ProgressEvent* events);
  /// Another object for the same connection.
  ClsSocket* CloneSocket();
  /// Takes over the connection of another socket, which is left without.
  bool TakeConnection(ClsSocket* socket);
  /// The certificate of this end, if it is the server.
  ClsCert* GetMyCert();
  /// The certificate that the server has shown.
  ClsCert* GetSslServerCert();
  /// Whether there is a connection. After the peer has closed it, lines that came before can still be received.
  bool get_IsConnected();
  /// The address of this end of the connection.
  void get_LocalIpAddress(XString& out);
  /// The port of this end of the connection.
  int32_t get_LocalPort();
  /// The address of the peer.
  void get_RemoteIpAddress(XString& out);
  /// The port of the peer.
  int32_t get_RemotePort();

  // ---- a server ----
  /// Listens on a port; 0: any that is free, see `ListenPort`.
  bool BindAndListen(int32_t port, int32_t backlog, ProgressEvent* events);
  /// Listens on the first free port of a range, and gives it, or -1.
  int32_t BindAndListenPortRange(int32_t firstPort, int32_t lastPort, int32_t backlog, ProgressEvent* events);
  /// Waits for a client and gives its socket, whose limits and charset are those of a new one. `Close` ends that. With
  /// TLS a silent client holds up others: `ConvertToSsl`.
  ClsSocket* AcceptNextConnection(int32_t maxWaitMs, ProgressEvent* events);
  /// The certificate, with its private key, for the connections that will be accepted.
  bool InitSslServer(ClsCert* cert);
  /// Names an authority whose client certificates the server accepts: a root, as `SubjectDN` of its certificate tells
  /// it. From then on clients need one.
  bool AddSslAcceptableClientCaDn(const XString& name);
  /// The name of an authority that the server accepts, by its index.
  bool GetSslAcceptableClientCaDn(int32_t index, XString& out);
  /// How many authorities the server accepts for client certificates.
  int32_t get_NumSslAcceptableClientCAs();
  /// A certificate that the client has shown, by its index.
  ClsCert* GetReceivedClientCert(int32_t index);
  /// How many certificates the client has shown.
  int32_t get_NumReceivedClientCerts();
  /// The port on which the socket listens.
  int32_t get_ListenPort() { return read(m_listenPort); }

  // ---- receiving. What was received beyond the result is kept for the next call ----
  /// Waits for bytes and gives those that are there.
  bool ReceiveBytes(DataBuffer& out, ProgressEvent* events);
  /// Waits for bytes and appends them to a `BinData`.
  bool ReceiveBd(ClsBinData* out, ProgressEvent* events);
  /// The same as `ReceiveBytes`, as encoded text.
  bool ReceiveBytesENC(const XString& encoding, XString& out, ProgressEvent* events);
  /// Waits for bytes and appends them to a file.
  bool ReceiveBytesToFile(const XString& path, ProgressEvent* events);
  /// Waits for so many bytes.
  bool ReceiveBytesN(uint32_t n, DataBuffer& out, ProgressEvent* events);
  /// Waits for so many bytes and appends them to a `BinData`.
  bool ReceiveBdN(uint32_t n, ClsBinData* out, ProgressEvent* events);
  /// Waits for so many bytes and gives them as encoded text.
  bool ReceiveNBytesENC(uint32_t n, const XString& encoding, XString& out, ProgressEvent* events);
  /// Waits for a text and gives what is there.
  bool ReceiveString(XString& out, ProgressEvent* events);
  /// Waits for a text and appends it to a `StringBuilder`.
  bool ReceiveSb(ClsStringBuilder* out, ProgressEvent* events);
  /// The same as `ReceiveString`, with at most so many bytes.
  bool ReceiveStringMaxN(int32_t maxBytes, XString& out, ProgressEvent* events);
  /// Receives text up to a byte, and drops that byte.
  bool ReceiveStringUntilByte(int32_t last, XString& out, ProgressEvent* events);
  /// Receives a line, with its CR LF.
  bool ReceiveToCRLF(XString& out, ProgressEvent* events);
  /// Receives text up to and with the given one.
  bool ReceiveUntilMatch(const XString& match, XString& out, ProgressEvent* events);
  /// Receives bytes up to a byte, and that byte, too.
  bool ReceiveUntilByte(int32_t last, DataBuffer& out, ProgressEvent* events);
  /// Receives bytes up to a byte, with it, and appends them to a `BinData`.
  bool ReceiveUntilByteBd(int32_t last, ClsBinData* out, ProgressEvent* events);
  /// Waits for a byte: see `ReceivedInt`.
  bool ReceiveByte(bool isUnsigned, ProgressEvent* events);
  /// Waits for a number of 2 bytes: see `ReceivedInt`.
  bool ReceiveInt16(bool bigEndian, bool isUnsigned, ProgressEvent* events);
  /// Waits for a number of 4 bytes: see `ReceivedInt`.
  bool ReceiveInt32(bool bigEndian, ProgressEvent* events);
  /// Receives a number of 4 bytes, as `SendCount` sends it; -1 when it fails.
  int32_t ReceiveCount(ProgressEvent* events);
  /// Whether there is something to receive. It does not wait.
  bool PollDataAvailable(ProgressEvent* events);

  // ---- sending ----
  /// Sends bytes.
  bool SendBytes(const DataBuffer& data, ProgressEvent* events);
  /// Sends so many bytes of a `BinData` from an offset on; `n` 0: all.
  bool SendBd(ClsBinData* data, uint32_t offset, uint32_t n, ProgressEvent* events);
  /// Decodes a text and sends its bytes.
  bool SendBytesENC(const XString& encoded, const XString& encoding, ProgressEvent* events);
  /// Sends a text, in `StringCharset`.
  bool SendString(const XString& text, ProgressEvent* events);
  /// Sends the text of a `StringBuilder`, in `StringCharset`.
  bool SendSb(ClsStringBuilder* text, ProgressEvent* events);
  /// Sends one byte.
  bool SendByte(int32_t value, ProgressEvent* events);
  /// Sends a number in 2 bytes.
  bool SendInt16(int32_t value, bool bigEndian, ProgressEvent* events);
  /// Sends a number in 4 bytes.
  bool SendInt32(int32_t value, bool bigEndian, ProgressEvent* events);
  /// Sends a number in 4 bytes: see `BigEndian`.
  bool SendCount(int32_t count, ProgressEvent* events);
  /// 1 when something can be sent at once, 0 when not within that time, -1 without a connection.
  int32_t CheckWriteable(int32_t maxWaitMs, ProgressEvent* events);

  // ---- a set of sockets ----
  /// The connection of another socket becomes a member of this set.
  bool TakeSocket(ClsSocket* socket);
  /// The number of sockets in the set.
  int32_t get_NumSocketsInSet();
  /// Waits until sockets of the set have something to receive. Gives their number, or -1.
  int32_t SelectForReading(int32_t timeoutMs, ProgressEvent* events);
  /// Waits until something can be sent on sockets of the set. Gives their number, or -1.
  int32_t SelectForWriting(int32_t timeoutMs, ProgressEvent* events);
  /// The socket of the set that methods and properties mean.
  int32_t get_SelectorIndex() { return read(m_selectorIndex); }
  void put_SelectorIndex(int32_t index);
  /// The same, counted among those that `SelectForReading` has found.
  int32_t get_SelectorReadIndex() { return read(m_selectorReadIndex); }
  void put_SelectorReadIndex(int32_t index);
  /// The same, counted among those that `SelectForWriting` has found.
  int32_t get_SelectorWriteIndex() { return read(m_selectorWriteIndex); }
  void put_SelectorWriteIndex(int32_t index);

  // ---- through SSH ----
  /// Connects through an `Ssh` object that is connected and logged in.
  bool UseSsh(ClsSsh* ssh);
  /// Connects to an SSH server, through which later connections go. Log in next.
  bool SshOpenTunnel(const XString& host, int32_t port, ProgressEvent* events);
  /// Logs in to the SSH server of the tunnel with a password.
  bool SshAuthenticatePw(const XString& login, const XString& password, ProgressEvent* events);
  /// Logs in to the SSH server of the tunnel with a key.
  bool SshAuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events);
  /// A socket that the SSH server connects to a host.
  ClsSocket* SshOpenChannel(const XString& host, int32_t port, bool tls, int32_t maxWaitMs, ProgressEvent* events);
  /// Closes the connection to the SSH server.
  bool SshCloseTunnel(ProgressEvent* events);
  bool useSshTransport(const Ref<SshRoad>& road);  // that is connected and logged in; under the lock

  // ---- other things ----
  /// The address of a host.
  bool DnsLookup(const XString& host, int32_t maxWaitMs, XString& out, ProgressEvent* events);
  /// Forgets the addresses of hosts: the next connect asks again.
  void DnsCacheClear();
  /// The address of this machine.
  void get_MyIpAddress(XString& out);
  /// Wakes a machine by its network address, such as `00112233AABB`.
  bool SendWakeOnLan(const XString& macHex, int32_t port, const XString& broadcastIp);
  /// The same as `SendWakeOnLan`, with the machine's password.
  bool SendWakeOnLan2(const XString& macHex, int32_t port, const XString& broadcastIp, const XString& passwordHex);
  /// The text of a GET request. Nothing is sent.
  bool BuildHttpGetRequest(const XString& url, XString& out);
  /// Starts the clock of `ElapsedSeconds`.
  void StartTiming();
  /// Seconds since `StartTiming`.
  int32_t get_ElapsedSeconds();

  // ---- settings and outcomes, of the selected socket where there is one ----
  // As the base tells it.
  int32_t get_ConnectFailReason() { return selected()->_clsTls::get_ConnectFailReason(); }
  /// Why the last accept failed: 5 time-out, 6 aborted, 12 another accept is waiting, 20 nobody listens; 0: it did not.
  int32_t get_AcceptFailReason() { return chosen(&ClsSocket::m_acceptFailReason); }
  /// Why the last receive failed: 2 no connection, 5 time-out, 6 aborted, 7 reset by the peer, 10 closed by the peer,
  /// 12 another receive is waiting; 0: it did not. Some servers don't end TLS before they close, so 10 doesn't prove that
  /// nobody has cut off the rest.
  int32_t get_ReceiveFailReason() { return chosen(&ClsSocket::m_receiveFailReason); }
  /// Why the last send failed: 2 no connection, 5 time-out, 6 aborted, 7 reset by the peer, 10 closed by the peer, 12
  /// another send is waiting; 0: it did not.
  int32_t get_SendFailReason() { return chosen(&ClsSocket::m_sendFailReason); }
  /// The opposite of `LastMethodSuccess`.
  bool get_LastMethodFailed() { return !get_LastMethodSuccess(); }
  /// A number of its own for each object.
  int32_t get_ObjectId() { return chosen(&ClsSocket::m_objectId); }
  /// What `ReceiveByte`, `ReceiveInt16` and `ReceiveInt32` have received.
  int32_t get_ReceivedInt() { return chosen(&ClsSocket::m_receivedInt); }
  void put_ReceivedInt(int32_t value) { choose(&ClsSocket::m_receivedInt, value); }
  /// Bytes received since the connection was made.
  int64_t get_ReceivedCount();
  void put_ReceivedCount(int64_t n);
  /// The byte order of `SendCount` and `ReceiveCount`, where it means the opposite. Both sides must have the same
  /// value.
  bool get_BigEndian() { return chosen(&ClsSocket::m_bigEndian); }
  void put_BigEndian(bool on) { choose(&ClsSocket::m_bigEndian, on); }
  /// Lets a server take a port that was in use a moment ago, as at first.
  bool get_SoReuseAddr() { return chosen(&ClsSocket::m_reuseAddr); }
  void put_SoReuseAddr(bool on) { choose(&ClsSocket::m_reuseAddr, on); }
  /// Whether the connection uses TLS. Of a server: whether those of its clients will.
  bool get_Ssl();
  void put_Ssl(bool on) { choose(&ClsSocket::m_ssl, on); }
  /// The system asks a silent peer from time to time whether it is still there, as at first.
  bool get_KeepAlive() { return chosen(&ClsSocket::m_keepAlive); }
  void put_KeepAlive(bool on);
  /// Milliseconds without a byte after which a receive gives up; 0: it waits for hours. What came before is there for
  /// the next receive.
  int32_t get_MaxReadIdleMs() { return chosen(&ClsSocket::m_maxReadIdle).forScript(); }
  void put_MaxReadIdleMs(int32_t ms);
  /// Milliseconds without progress after which a send gives up; 0: it waits for hours.
  int32_t get_MaxSendIdleMs() { return chosen(&ClsSocket::m_maxSendIdle).forScript(); }
  void put_MaxSendIdleMs(int32_t ms) { choose(&ClsSocket::m_maxSendIdle, MaxWait::ofScript(ms)); }
  /// How many bytes are read at once.
  int32_t get_ReceivePacketSize() { return chosen(&ClsSocket::m_receivePacketSize); }
  void put_ReceivePacketSize(int32_t n) { choose(&ClsSocket::m_receivePacketSize, n); }
  /// How many bytes are sent at once.
  int32_t get_SendPacketSize() { return chosen(&ClsSocket::m_sendPacketSize); }
  void put_SendPacketSize(int32_t n) { choose(&ClsSocket::m_sendPacketSize, n); }
  /// The charset of texts that are sent and received.
  void get_StringCharset(XString& out) { chosen(&ClsSocket::m_stringCharset, out); }
  void put_StringCharset(const XString& name) { choose(&ClsSocket::m_stringCharset, name); }
  /// Any text that you want to keep with the socket.
  void get_UserData(XString& out) { chosen(&ClsSocket::m_userData, out); }
  void put_UserData(const XString& text) { choose(&ClsSocket::m_userData, text); }
  /// Keeps all that is sent and received in `SessionLog`.
  bool get_KeepSessionLog() { return chosen(&ClsSocket::m_keepSessionLog); }
  void put_KeepSessionLog(bool on) { choose(&ClsSocket::m_keepSessionLog, on); }
  /// What was sent and received, if `KeepSessionLog` is on.
  void get_SessionLog(XString& out);
  /// How bytes look in `SessionLog`: `esc` with escapes, `hex`, or another encoding.
  void get_SessionLogEncoding(XString& out) { chosen(&ClsSocket::m_sessionLogEncoding, out); }
  void put_SessionLogEncoding(const XString& name) { choose(&ClsSocket::m_sessionLogEncoding, name); }
  /// Empties `SessionLog`.
  void ClearSessionLog();
  /// It is only stored.
  int32_t get_DebugDnsDelayMs() { return read(m_debugDnsDelayMs); }
  void put_DebugDnsDelayMs(int32_t ms) { write(m_debugDnsDelayMs, ms); }
  /// It is only stored.
  int32_t get_DebugConnectDelayMs() { return read(m_debugConnectDelayMs); }
  void put_DebugConnectDelayMs(int32_t ms) { write(m_debugConnectDelayMs, ms); }

  // What the bases have, now of the selected socket and for its connection.
  void put_SoSndBuf(int32_t bytes) override;
  void put_SoRcvBuf(int32_t bytes) override;
  void put_BandwidthThrottleUp(int32_t bytesPerSecond) override;
  void put_BandwidthThrottleDown(int32_t bytesPerSecond) override;
  int32_t get_BandwidthThrottleUp() { return selected()->_clsTls::get_BandwidthThrottleUp(); }
  int32_t get_BandwidthThrottleDown() { return selected()->_clsTls::get_BandwidthThrottleDown(); }
  void get_TlsVersion(XString& out) override { selected()->_clsTls::get_TlsVersion(out); }
  void get_TlsCipherSuite(XString& out) override { selected()->_clsTls::get_TlsCipherSuite(out); }
  void put_AbortCurrent(bool abort);
  void put_HeartbeatMs(int32_t ms);  // of all members, since nobody else can set theirs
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
  Ref<SshRoad> getSshTransport(LogBase& log);  // through which connections run; none: the log may say why
  struct Target {
    std::string host;
    uint32_t port = 0;
    bool tls = false;
  };
  Target getLastTarget();  // of clsSocketConnect
  // A host that is a URL is replaced by the URL's host.
  bool clsSocketConnect(XString& host, uint32_t port, bool tls, MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool bindAndListen(uint32_t& port, int backlog, SocketParams& sp, LogBase& log);
  int32_t bindAndListenPortRange(uint32_t firstPort, uint32_t lastPort, int backlog, LogBase& log);
  void closeSocket(MaxWait maxWait, ProgressMonitor* monitor, LogBase& log);

 private:
  friend class SocketCall;
  friend class ReceiveCall;
  friend class SendCall;

  Ref<ClsSocket> selected();  // the member of the set that is selected, or one of its members; else this one
  Ref<ClsSocket> selectedForConnecting();  // with the TLS settings and proxies that the script has given to the set
  Ref<ClsSocket> findSelected();
  Ref<Socket2> getSocket2ToSet();  // the connection, or the one that a call is still making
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
  void ensureSocket2();
  Ref<Socket2> newSocket2();
  bool forgetUnused(LogBase& log);  // false: other calls use the connection
  bool prepareListening(LogBase& log);
  bool takeConnection(ClsSocket& from, LogBase& log);
  void forgetConnection();

  void copyNegotiatedFrom(ClsSocket& other);
  void passSettingsTo(ClsSocket& accepted);
  ClsCert* newCert(const Ref<Certificate>& cert, LogBase& log);
  int32_t select(const char* method, int32_t timeoutMs, bool forRead, ProgressEvent* events);
  ClsSocket* newSharing(const Ref<Socket2>& connection);  // with these settings

  Ref<Socket2> m_connection;
  Ref<Socket2> m_newConnection;               // which a call is still making
  uint32_t m_numCalls = 0;                    // that use the connection now
  bool m_reading = false, m_writing = false;  // a call receives, a call sends
  FailReason m_whyGone = kNoConnection;       // what calls are told while there is no connection, or only half of one
  SharedCertChain m_serverChain;              // of InitSslServer. All connections get it, and the names that follow
  std::vector<std::string> m_acceptableCaNames;

  std::vector<Ref<ClsSocket>> m_members;
  std::vector<int32_t> m_readable, m_writable;  // ObjectIds of the members that the last selects found
  int32_t m_selectorIndex = -1, m_selectorReadIndex = -1, m_selectorWriteIndex = -1;

  // To whom m_tlsSession belongs. With another certificate the script is another client.
  std::string m_lastServer;  // "host:port"
  ConnectionSettings m_lastSettings;
  std::shared_ptr<TlsSessionInfo> m_tlsSession;
  Target m_lastTarget;
  Ref<_clsTls> m_ownSettings;  // of a member of a set: without those that the set lends to it

  const int32_t m_objectId;
  bool m_bigEndian = true, m_reuseAddr = true, m_keepAlive = true, m_ssl = false;
  bool m_keepSessionLog = false;
  int32_t m_receivedInt = 0;
  MaxWait m_maxReadIdle = MaxWait::hours(), m_maxSendIdle = MaxWait::hours();
  int32_t m_sendPacketSize = 65535, m_receivePacketSize = 4096;
  int32_t m_listenPort = 0, m_backlog = 0;
  int32_t m_acceptFailReason = 0, m_receiveFailReason = 0, m_sendFailReason = 0;
  int32_t m_debugDnsDelayMs = 0, m_debugConnectDelayMs = 0;
  int64_t m_startTime = 0;  // in milliseconds; 0: not started
  XString m_stringCharset, m_sessionLogEncoding, m_userData;
  DataLog m_sessionLog;
};

}  // namespace tolvane
