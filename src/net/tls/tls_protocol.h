// The TLS engine, SSL 3.0 to TLS 1.2, of one connection in either role: its state, and what each of its sources does.
//
//   source              does
//   tls_protocol        the state, small questions
//   cipher_suites       which suites, which versions
//   key_schedule        secrets, keys, Finished, what is signed
//   record_protection   encrypts and decrypts records
//   record_layer        records, alerts, new keys, the reset
//   handshake_build     writes messages; handshake_parse reads them
//   client_handshake    server_handshake
//   cert_verify         CertificateVerify; peer_certs checks the peer's certificates
//   app_data            application data, and handshakes in the middle of it
//
// Threads. One may receive while another sends and a third closes. Whoever reads records has the reading turn, and with
// it all the state of the handshake. Whoever writes records has the writing turn from encryption to the end of the
// send. A handshake has both: a TlsHandshakeScope takes them, so that application data waits until it is over. The
// questions that other threads may ask are answered from a copy of what the last handshake found.
#pragma once
#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "core/call/io_params.h"
#include "core/call/percent_paused.h"
#include "core/string/string_buffer.h"
#include "net/tls/cipher_suites.h"
#include "net/tls/record_protection.h"
#include "net/tls/tls_messages.h"
#include "net/tls/tls_session_info.h"
#include "net/tls/tls_turn.h"
#include "pki/cert/cls_cert_chain.h"

namespace tolvane {

class SystemCerts;
class TlsEndpoint;
class TolvaneDh;
class _clsTls;
class _qxEccKey;
class _qxPublicKey;
struct TlsSignatureScheme;

enum TlsAlertDescription : uint32_t {
  kAlertCloseNotify = 0,
  kAlertUnexpectedMessage = 10,
  kAlertBadRecordMac = 20,
  kAlertRecordOverflow = 22,
  kAlertHandshakeFailure = 40,
  kAlertBadCertificate = 42,
  kAlertUnsupportedCertificate = 43,
  kAlertCertificateUnknown = 46,
  kAlertIllegalParameter = 47,
  kAlertDecodeError = 50,
  kAlertDecryptError = 51,
  kAlertProtocolVersion = 70,
  kAlertInsufficientSecurity = 71,
  kAlertInternalError = 80,
  kAlertInappropriateFallback = 86,
  kAlertNoRenegotiation = 100,
};

// Where a handshake failed, as the property ConnectFailReason tells it beside the reasons of ConnectFailReason.
enum TlsFailReason : uint32_t {
  kFailTlsInternal = 100,
  kFailTlsSendClientHello = 101,
  kFailTlsUnexpected = 102,  // a message that has no place here, or one with impossible values
  kFailTlsReadServerHello = 103,
  kFailTlsMajorVersion = 105,
  kFailTlsVersion = 107,
  kFailTlsReadHandshake = 109,
  kFailTlsSendClientCert = 110,
  kFailTlsSendKeyExchange = 111,
  kFailTlsClientKey = 112,
  kFailTlsSendCertVerify = 113,
  kFailTlsSendChangeCipherSpec = 114,
  kFailTlsSendFinished = 115,
  kFailTlsWrongFinished = 116,
  kFailTlsClientVersion = 117,
  kFailTlsServerHello = 118,
  kFailTlsClientHello = 119,
  kFailTlsSendServerFlight = 120,
  kFailTlsClientCert = 121,
  kFailTlsKeyExchange = 123,
  kFailTlsCertVerify = 124,
  kFailTlsSsl2 = 125,
};

// The road to the peer and the limits of one call. Every function that talks to the peer gets it.
struct TlsIo {
  TlsEndpoint& endpoint;
  MaxWait maxWait;  // the longest wait for one read or write, and for a handshake as a whole
  SocketParams& sp;
  LogBase& log;
};

// What reading brought.
struct TlsIncomingSummary {
  uint32_t m_numApp = 0;  // records of application data
  uint32_t m_numHandshake = 0;
  uint32_t m_numCcs = 0;
  uint32_t m_numFatal = 0;    // alerts
  uint32_t m_numWarning = 0;  // and a close-notify

  uint32_t total() const { return m_numApp + m_numHandshake + m_numCcs + m_numFatal + m_numWarning; }
};

class TlsProtocol : public TolvaneObject {
 public:
  TlsProtocol();
  ~TlsProtocol() override;

  // --- For the channel, on any thread. Each takes the turns that it needs.

  // The host name is for server_name: "*" keeps the last one. The results go to the settings (setNegotiated).
  bool clientHandshake(bool renegotiating, std::string_view hostname, _clsTls& settings, TlsIo& io);
  // Without a chain the last one stays. With clientHelloQueued the client began a renegotiation.
  bool serverHandshake(bool renegotiating, bool clientHelloQueued, _clsTls& settings, const SharedCertChain& chain,
                       TlsIo& io);
  // Appends to the output, at least one byte unless the peer ended the session. A renegotiation may happen meanwhile;
  // with returnAfterRenegotiation it ends the call.
  bool receiveApplicationData(DataBuffer& out, bool returnAfterRenegotiation, bool& renegotiated, TlsIo& io);
  void putBackApplicationData(std::string_view data);               // by the thread that received it
  bool hasApplicationData() const { return !m_appData.isEmpty(); }  // for the thread that receives
  bool sendApplicationData(const uint8_t* data, size_t length, TlsIo& io);
  // Only what the road takes at once. False with sp.m_sendWouldBlock when something is left: data, or records of those
  // that were accepted. The next call, which may bring no data, goes on with them.
  bool sendWithoutWaiting(const uint8_t* data, size_t length, size_t& accepted, TlsIo& io);
  bool initiateRenegotiate(_clsTls& settings, TlsIo& io);
  bool sendCloseNotify(TlsIo& io);
  bool readCloseNotify(TlsIo& io, DataBuffer* unread);  // which gets the data before it, or that is dropped
  // Forgets the connection, which must be closed already so that nobody waits for the peer. The names of acceptable
  // authorities stay unless told otherwise.
  void resetTlsState(bool resetAcceptableCaDns, LogBase& log);

  bool saveSessionInfo(TlsSessionInfo& session);
  int numServerCerts();
  Ref<TolvaneX509> getServerCert(int index, LogBase& log);  // none for an index out of range
  int numClientCerts();
  Ref<TolvaneX509> getClientCert(int index, LogBase& log);
  void addAcceptableCaDn(std::string_view name);
  int numAcceptableCaDns();
  bool getAcceptableCaDn(int index, StringBuffer& out);
  const char* negotiatedVersionText() const;  // "TLS 1.2"; "NONE" before a handshake

  // --- The small operations of the handshakes. From here on everything belongs to the thread that has the turn.

  // The next queued message if it has this type, else none.
  template <class Message>
  Ref<Message> takeMessage() {
    if (m_handshakeQueue.empty() || m_handshakeQueue.front()->m_msgType != Message::kType) return {};
    return Ref<Message>::adopt(static_cast<Message*>(takeAnyMessage().release()));
  }
  Ref<TlsHandshakeMessage> takeAnyMessage();
  int nextMessageType() const;  // -1 when none is queued
  void clearHandshakeMessages();
  void adoptSettings(_clsTls& settings);  // fills m_settings
  bool getServerRandom(const DataBuffer*& random, LogBase& log) const;
  bool getServerCertPublicKey(_qxPublicKey& key, LogBase& log) const;
  void cacheClientCerts(const SharedCertChain& chain, LogBase& log);
  // Ends a handshake: the line for the log (may be null), a fatal alert (0: none) and the reason that the caller reads
  // as ConnectFailReason. False, always.
  bool failHandshake(const char* why, uint32_t alert, uint32_t reason, TlsIo& io);
  // The same without an alert, where the socket may already have told a better reason.
  bool failHandshakeIo(const char* why, uint32_t reason, TlsIo& io);

  // --- cipher_suites

  void setProtocolVersions(int32_t sslProtocolCode);
  // The suites that SslAllowedCiphers names, in the order of preference, for both roles. GCM is left out below TLS 1.2.
  static std::vector<const TlsCipherSuite*> allowedCipherSuites(std::string_view allowed, uint32_t highestMinorVersion,
                                                                LogBase& log);

  // --- key_schedule

  void prf(const DataBuffer& secret, const char* label, std::string_view seed, uint8_t* out, size_t outLength) const;
  bool computeMasterSecret(LogBase& log);  // and wipes the pre-master secret
  bool derive_keys(bool isClient, TlsIo& io);
  // The verify data of the client's or the server's Finished, over the transcript up to now or up to the peer's.
  bool calc_finished(bool wholeTranscript, bool ofClient, DataBuffer& out, TlsIo& io);
  bool buildFinished(bool asClient, TlsIo& io);
  // What a CertificateVerify signs. Before TLS 1.2 the hash is kHashSslHandshake.
  bool calcCertVerify(bool forSending, int hashId, DataBuffer& hash, LogBase& log) const;
  // The hash that a ServerKeyExchange signs. Signature algorithms as in TLS 1.2.
  bool composeVerifyData(uint32_t sigAlg, DataBuffer& hash, int& hashId, LogBase& log) const;

  // --- record_layer

  bool readIncomingMessages(TlsIncomingSummary& summary, TlsIo& io);
  // Waits until a handshake message is queued, or a ChangeCipherSpec has come if that is allowed: see m_ccsReceived.
  bool readHandshakeMessages(bool allowCcs, TlsIo& io);
  // Handshake messages and a ChangeCipherSpec leave together with the Finished that follows them; holdFlight begins to
  // collect. Without it each call sends.
  void holdFlight() { m_holdingFlight = true; }
  bool sendHandshakeMessages(const DataBuffer& bytes, TlsIo& io);  // does not touch the transcript
  bool sendChangeCipherSpec(TlsIo& io);                            // always waits for the Finished
  bool sendFinished(bool asClient, TlsIo& io);                     // what buildFinished made
  bool sendAlert(uint32_t level, uint32_t description, TlsIo& io);
  bool sendFatalAlert(uint32_t description, TlsIo& io);  // and closes the connection
  void installReadParams();                              // the pending ones, from here on
  void installWriteParams();
  static void logAlert(uint32_t level, uint32_t description, LogBase& log);

  // --- handshake_build. All append to `out`, header included, and leave the transcript alone.

  static bool createRandom(DataBuffer& out, LogBase& log);
  // Fills m_clientHello, from m_settings. A session to resume may be null.
  bool buildClientHello(const TlsSessionInfo* session, LogBase& log);
  bool compileClientHello(bool renegotiating, DataBuffer& out, LogBase& log) const;
  bool buildCertificatesMessage(const SharedCertChain& chain, DataBuffer& out, LogBase& log) const;  // none: empty list
  bool buildClientKeyExchange(LogBase& log);  // fills m_clientKeyExchange and the pre-master secret
  bool compileClientKeyExchange(DataBuffer& out, LogBase& log) const;
  bool buildServerHello(LogBase& log);  // from m_settings
  bool compileToServerHelloDone(DataBuffer& out, LogBase& log);

  // --- handshake_parse

  // Puts the message into the queue. The transcript has it already.
  bool processHandshakeMessage(uint32_t type, const uint8_t* body, uint32_t length, TlsIo& io);
  bool verifyServerKeyExchange(LogBase& log);
  void logHandshakeQueue(LogBase& log) const;

  // --- cert_verify

  // How the client can prove that it has the key of its certificate. False when the server takes no such proof.
  bool chooseClientSignature(TlsSignatureScheme& chosen, LogBase& log) const;
  bool sendCertificateVerify(const DataBuffer& privateKeyDer, TlsSignatureScheme scheme, TlsIo& io);
  bool svrProcessCertificateVerify(TlsIo& io);

  // --- peer_certs

  // Who sent them: a path from the first one to a trusted root, good for the purpose. Leaves that path in the record.
  // System certificates may be null.
  bool validateCerts(TlsCertificates& certs, bool isClientCerts, SystemCerts* systemCerts, LogBase& log);
  bool validateServerCerts(SystemCerts* systemCerts, LogBase& log);

  // --- The state.

  // Versions: the minor number counts, 0 for SSL 3.0 to 3 for TLS 1.2.
  uint32_t m_reqMinorVersion = 3;  // the highest one that is offered or accepted
  uint32_t m_minMinorVersion = 0;
  bool m_exactVersion = false;                      // the highest one or none
  uint32_t m_majorVersion = 0, m_minorVersion = 0;  // negotiated; 0.0 until then
  TlsCipherSuite m_cipherSuite;                     // of the handshake that runs or ran last

  bool m_isServer = false;
  Ref<_clsTls> m_settings;  // a copy of the caller's, never null in a handshake
  StringBuffer m_sniHostname;
  SharedCertChain m_serverCertChain;  // a server's own
  SharedCertChain m_clientCertChain;  // a client's own
  std::unique_ptr<TolvaneDh> m_dh;    // a server's, for one handshake
  std::unique_ptr<_qxEccKey> m_ecdhKey;
  _qxStringTable m_acceptableCaDns;  // a server asks for client certificates if there are any

  SecretBytes m_premasterSecret;
  bool m_premasterHasVersion = true;  // it begins with the version of the ClientHello
  SecretBytes m_masterSecret;
  bool m_extendedMasterSecret = false;  // both sides want it bound to the transcript
  std::atomic<bool> m_resumingSession{false};

  DataBuffer m_handshakeMessages;  // the transcript
  // How long it was with the ClientKeyExchange, and before the peer's CertificateVerify and Finished. Messages are
  // appended as they come in, not as they are taken.
  uint32_t m_transcriptLenAfterKeyExchange = 0;
  uint32_t m_transcriptLenAtCertVerify = 0;
  uint32_t m_transcriptLenAtFinished = 0;

  std::deque<Ref<TlsHandshakeMessage>> m_handshakeQueue;  // received, not yet taken
  Ref<TlsClientHello> m_clientHello;
  Ref<TlsServerHello> m_serverHello;
  Ref<TlsCertificates> m_serverCertificates;  // received, or from the resumed session
  Ref<TlsServerKeyExchange> m_serverKeyExchange;
  Ref<TlsCertificateRequest> m_certificateRequest;
  Ref<TlsCertificates> m_clientCertificates;  // received by a server
  Ref<TlsClientKeyExchange> m_clientKeyExchange;
  Ref<TlsFinished> m_clientFinished, m_serverFinished;

  // For renegotiation_info: whether the peer knows it, and what both Finished messages of the last handshake said.
  bool m_secureRenegotiation = false;
  DataBuffer m_clientVerifyData, m_serverVerifyData;

  bool m_ccsReceived = false;     // a ChangeCipherSpec that no handshake has taken note of
  bool m_finishedIsNext = false;  // after new read keys nothing else may come
  std::atomic<bool> m_handshakeComplete{false};
  std::atomic<bool> m_renegotiating{false};
  std::atomic<bool> m_closeNotifyReceived{false};
  uint32_t m_lastAlertLevel = 0, m_lastAlertDescription = 0;  // received

 private:
  bool clientHandshake2(bool renegotiating, _clsTls& settings, TlsIo& io);
  bool acceptServerHello(bool renegotiating, _clsTls& settings, TlsIo& io);
  bool resumesSession(const TlsSessionInfo* session, TlsIo& io);
  bool finishClientHandshakeForReuse(const TlsSessionInfo& session, bool& isFullHandshake, TlsIo& io);
  bool takeServerFlight(TlsIo& io);
  bool acceptServerCertificate(TlsIo& io);
  bool sendClientFlight(TlsIo& io);
  bool takeServerFinished(TlsIo& io);
  bool sendInTranscript(const DataBuffer& message, TlsIo& io);
  bool serverHandshake2(bool renegotiating, bool sendHelloRequest, _clsTls& settings, TlsIo& io);
  bool isStillOpen(uint32_t connection, TlsIo& io);
  enum class Received : uint8_t { Data, Nothing, Failure };  // the end of the session is data, too
  Received receiveWhatIsThere(DataBuffer& out, bool returnAfterRenegotiation, bool& renegotiated, TlsIo& io);
  bool answerHandshakeMessage(bool& renegotiated, TlsIo& io);
  // The end of every successful handshake: m_handshakeComplete, the verify data, the results for other threads.
  void saveSecureRenegInfo(bool weAreClient);

  int transcriptHash() const;  // a HashId
  bool getRandoms(bool clientFirst, const char* purpose, DataBuffer& out, LogBase& log) const;

  bool readTlsRecord(TlsSecurityParams& params, TlsIo& io);
  bool processTlsRecord(bool isProtected, TlsIncomingSummary& summary, TlsIo& io);
  bool processAlert(std::string_view content, TlsIncomingSummary& summary, TlsIo& io);
  bool processHandshakeRecord(std::string_view content, TlsIncomingSummary& summary, TlsIo& io);
  bool sendRecords(uint32_t contentType, const uint8_t* data, size_t length, TlsIo& io);
  bool queueRecords(uint32_t contentType, const uint8_t* data, size_t length, TlsIo& io);
  bool flushRecords(TlsIo& io);
  bool flushWhatFits(TlsIo& io);

  friend class TlsHandshakeScope;
  // The turn to read. What a close on another thread could not reset is reset here.
  class ReadingScope {
   public:
    ReadingScope(TlsProtocol& protocol, TlsIo& io)
        : m_protocol(protocol), m_turn(protocol.m_readTurn, io.maxWait, io.sp, io.log) {
      reset();
    }
    ~ReadingScope() { reset(); }
    explicit operator bool() const { return bool(m_turn); }

   private:
    void reset();
    TlsProtocol& m_protocol;
    TurnScope m_turn;
  };
  void clearState();
  void publishResults();
  _qxStringTable& acceptableCaDns(Ref<TlsCertificateRequest>& keeper);
  std::shared_ptr<TlsSecurityParams> currentParams(bool forWriting);
  void installParams(bool forWriting, std::shared_ptr<TlsSecurityParams> params);

  TlsTurn m_readTurn, m_writeTurn;
  std::atomic<uint32_t> m_connectionNumber{0};
  std::atomic<bool> m_resetPending{false};  // for the thread that still has the reading turn

  std::mutex m_sharedMutex;  // for these alone, and never for long
  std::shared_ptr<TlsSecurityParams> m_readParams, m_writeParams;
  TlsSessionInfo m_lastSession;
  Ref<TlsCertificates> m_lastServerCerts, m_lastClientCerts;
  Ref<TlsCertificateRequest> m_lastCertificateRequest;

  std::shared_ptr<TlsSecurityParams> m_pendingReadParams, m_pendingWriteParams;  // from the next ChangeCipherSpec on

  // Of the thread that reads.
  std::optional<Deadline> m_handshakeEnd;  // of the whole handshake, however busily the peer sends
  DataBuffer m_recordHeader;               // a record may come in pieces, with calls that time out between them
  TlsRawRecord m_rawRecord;
  DataBuffer m_partialHandshake;          // the begin of a message that goes on in the next record
  DataBuffer m_appData;                   // came while nobody was receiving
  DataBuffer* m_appDataTarget = nullptr;  // while somebody is

  // Of the thread that writes.
  DataBuffer m_outRecords;  // protected, to be sent
  bool m_holdingFlight = false;
  bool m_writeFailed = false;  // a record may have left in part: nothing can follow it
};

// What surrounds every handshake: the turns, and progress that stands still.
class TlsHandshakeScope {
 public:
  TlsHandshakeScope(TlsProtocol& protocol, bool renegotiating, TlsIo& io);
  TlsHandshakeScope(const TlsHandshakeScope&) = delete;
  TlsHandshakeScope& operator=(const TlsHandshakeScope&) = delete;
  ~TlsHandshakeScope();

  explicit operator bool() const { return m_reading && m_writing; }  // false: the wait for other threads ended first

 private:
  TlsProtocol& m_protocol;
  TlsProtocol::ReadingScope m_reading;
  const TurnScope m_writing;
  const PercentPaused m_paused;
};

}  // namespace tolvane
