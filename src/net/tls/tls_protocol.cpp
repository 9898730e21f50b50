#include "net/tls/tls_protocol.h"

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/dh/dh.h"
#include "crypto/keys/public_key.h"
#include "net/connection/cls_tls.h"
#include "net/socket/tolvane_socket.h"
#include "platform/system.h"

namespace tolvane {

TlsProtocol::TlsProtocol() { clearState(); }

TlsProtocol::~TlsProtocol() = default;

// --- Turns ----------------------------------------------------------------------------------------------------------

void TlsProtocol::ReadingScope::reset() {
  if (m_turn && m_protocol.m_readTurn.myDepth() == 1 && m_protocol.m_resetPending) m_protocol.clearState();
}

TlsHandshakeScope::TlsHandshakeScope(TlsProtocol& protocol, bool renegotiating, TlsIo& io)
    : m_protocol(protocol),
      m_reading(protocol, io),
      m_writing(protocol.m_writeTurn, io.maxWait, io.sp, io.log),
      m_paused(io.sp.m_monitor) {
  if (!*this) return;
  protocol.m_renegotiating = renegotiating;
  protocol.m_handshakeEnd.emplace(io.maxWait);
}

TlsHandshakeScope::~TlsHandshakeScope() {
  if (!*this) return;
  m_protocol.m_renegotiating = false;
  m_protocol.m_handshakeEnd.reset();
}

// --- The end of a connection ----------------------------------------------------------------------------------------

void TlsProtocol::resetTlsState(bool resetAcceptableCaDns, LogBase& log) {
  if (resetAcceptableCaDns) m_acceptableCaDns.clear();
  m_resetPending = true;
  // Whoever is still reading, or calls this in the middle of a handshake, resets when he is done.
  if (!m_readTurn.take(MaxWait::ms(10000))) return;
  if (m_readTurn.myDepth() == 1) {
    if (log.m_verboseLogging && m_clientCertChain) {
      log.LogInfo("Clearing TLS client certificates.");
      m_clientCertChain->logCertChain(log);
    }
    clearState();
  }
  m_readTurn.giveBack();
}

void TlsProtocol::clearState() {
  if (!m_writeTurn.take(MaxWait::ms(10000))) return;
  m_resetPending = false;
  ++m_connectionNumber;
  clearHandshakeMessages();
  m_handshakeQueue.clear();
  m_handshakeMessages.clearWithDeallocate();
  m_partialHandshake.clearWithDeallocate();
  m_recordHeader.clear();
  m_rawRecord.m_content.secureClear();
  m_appData.secureClearWithDeallocate();
  m_outRecords.clear();
  m_premasterSecret.secureClear();
  m_masterSecret.secureClear();
  m_clientVerifyData.clear();
  m_serverVerifyData.clear();
  m_secureRenegotiation = m_extendedMasterSecret = false;
  m_resumingSession = m_closeNotifyReceived = m_handshakeComplete = false;
  m_ccsReceived = m_finishedIsNext = m_holdingFlight = m_writeFailed = false;
  m_lastAlertLevel = m_lastAlertDescription = 0;
  m_majorVersion = m_minorVersion = 0;
  m_cipherSuite = {};
  m_dh.reset();
  m_ecdhKey.reset();
  m_settings = {};
  m_serverCertChain = m_clientCertChain = {};
  m_pendingReadParams = m_pendingWriteParams = nullptr;
  installParams(false, nullptr);
  installParams(true, nullptr);
  publishResults();
  m_writeTurn.giveBack();
}

void TlsProtocol::clearHandshakeMessages() {
  m_clientHello = {};
  m_serverHello = {};
  m_serverCertificates = {};
  m_serverKeyExchange = {};
  m_certificateRequest = {};
  m_clientCertificates = {};
  m_clientKeyExchange = {};
  m_clientFinished = {};
  m_serverFinished = {};
}

// --- What other threads may ask -------------------------------------------------------------------------------------

void TlsProtocol::publishResults() {
  const std::lock_guard lock(m_sharedMutex);
  m_lastServerCerts = m_serverCertificates;
  m_lastClientCerts = m_clientCertificates;
  m_lastCertificateRequest = m_certificateRequest;
  TlsSessionInfo& session = m_lastSession;
  session.clearSessionInfo();
  session.m_serverCerts = m_serverCertificates;
  if (!m_serverHello || !m_handshakeComplete) return;
  session.m_sessionId.appendDb(m_serverHello->m_sessionId);
  session.m_masterSecret.appendDb(m_masterSecret);
  session.m_minorVersion = m_minorVersion;
  session.m_cipherSuite = m_cipherSuite.m_id;
  session.m_extendedMasterSecret = m_extendedMasterSecret;
}

void TlsSessionInfo::clearSessionInfo() {
  m_serverCerts = {};
  m_sessionId.secureClear();
  m_masterSecret.secureClear();
  m_minorVersion = m_cipherSuite = 0;
  m_extendedMasterSecret = false;
}

bool TlsProtocol::saveSessionInfo(TlsSessionInfo& session) {
  const std::lock_guard lock(m_sharedMutex);
  const TlsSessionInfo& last = m_lastSession;
  session.clearSessionInfo();
  session.m_serverCerts = last.m_serverCerts;
  session.m_sessionId.appendDb(last.m_sessionId);
  session.m_masterSecret.appendDb(last.m_masterSecret);
  session.m_minorVersion = last.m_minorVersion;
  session.m_cipherSuite = last.m_cipherSuite;
  session.m_extendedMasterSecret = last.m_extendedMasterSecret;
  return last.m_masterSecret.getSize() != 0;
}

static Ref<TolvaneX509> certAt(const Ref<TlsCertificates>& certs, int index, LogBase& log) {
  if (!certs) return {};
  if (index >= 0 && size_t(index) < certs->m_certs.size()) return certs->m_certs[size_t(index)];
  log.LogError("Certificate not available in TlsCertificates object.");
  return {};
}

int TlsProtocol::numServerCerts() {
  const std::lock_guard lock(m_sharedMutex);
  return m_lastServerCerts ? int(m_lastServerCerts->m_certs.size()) : 0;
}

Ref<TolvaneX509> TlsProtocol::getServerCert(int index, LogBase& log) {
  const std::lock_guard lock(m_sharedMutex);
  return certAt(m_lastServerCerts, index, log);
}

int TlsProtocol::numClientCerts() {
  const std::lock_guard lock(m_sharedMutex);
  return m_lastClientCerts ? int(m_lastClientCerts->m_certs.size()) : 0;
}

Ref<TolvaneX509> TlsProtocol::getClientCert(int index, LogBase& log) {
  const std::lock_guard lock(m_sharedMutex);
  return certAt(m_lastClientCerts, index, log);
}

void TlsProtocol::addAcceptableCaDn(std::string_view name) {
  const StringBuffer trimmed(trimmedView(name));
  if (!trimmed.isEmpty()) m_acceptableCaDns.appendToTable(false, trimmed);
}

// A client tells what the server asked for, a server what it will ask for.
_qxStringTable& TlsProtocol::acceptableCaDns(Ref<TlsCertificateRequest>& keeper) {
  const std::lock_guard lock(m_sharedMutex);
  keeper = m_lastCertificateRequest;
  return keeper ? keeper->m_caDns : m_acceptableCaDns;
}

int TlsProtocol::numAcceptableCaDns() {
  Ref<TlsCertificateRequest> keeper;
  return acceptableCaDns(keeper).getCount();
}

bool TlsProtocol::getAcceptableCaDn(int index, StringBuffer& out) {
  out.clear();
  Ref<TlsCertificateRequest> keeper;
  return acceptableCaDns(keeper).getStringAt(index, out);
}

// --- Small operations of the handshakes -----------------------------------------------------------------------------

const char* TlsProtocol::negotiatedVersionText() const {
  static constexpr const char* texts[] = {"SSL 3.0", "TLS 1.0", "TLS 1.1", "TLS 1.2"};
  return m_majorVersion == 3 && m_minorVersion < std::size(texts) ? texts[m_minorVersion] : "NONE";
}

Ref<TlsHandshakeMessage> TlsProtocol::takeAnyMessage() {
  if (m_handshakeQueue.empty()) return {};
  Ref<TlsHandshakeMessage> message = std::move(m_handshakeQueue.front());
  m_handshakeQueue.pop_front();
  return message;
}

int TlsProtocol::nextMessageType() const {
  return m_handshakeQueue.empty() ? -1 : int(m_handshakeQueue.front()->m_msgType);
}

void TlsProtocol::adoptSettings(_clsTls& settings) {
  if (&settings == m_settings.get()) return;
  const auto copy = Ref<_clsTls>::adopt(new _clsTls);
  {
    const CritSecExitor lock(&settings);
    // The name stands for more than ciphers.
    if (sameNoCase(trimmedView(settings.m_sslAllowedCiphers.view()), "best-practices")) settings.m_minRsaKeyBits = 1024;
    copy->m_quietTlsLogging = settings.m_quietTlsLogging;
    copy->setSystemCerts(settings.getSystemCerts());
  }
  copy->copyTlsSettingsFrom(settings);
  m_settings = copy;
}

bool TlsProtocol::getServerRandom(const DataBuffer*& random, LogBase& log) const {
  if (!m_serverHello) return refuse("ServerHello is missing.", log);
  random = &m_serverHello->m_random;
  if (random->getSize() == 32) return true;
  return refuse("Server random is not 32 bytes.", "serverRandomSize", random->getSize(), log);
}

bool TlsProtocol::getServerCertPublicKey(_qxPublicKey& key, LogBase& log) const {
  const LogContextExitor scope(log, "getServerCertPublicKey");
  if (!m_serverCertificates) return refuse("No server certificate.", log);
  const Ref<TolvaneX509> cert = certAt(m_serverCertificates, 0, log);
  if (!cert) return refuse("Failed to get server certificate at index 0.", log);
  return cert->loadPublicKey(key, log) || refuse("Failed to get public key from certificate.", log);
}

void TlsProtocol::cacheClientCerts(const SharedCertChain& chain, LogBase& log) {
  m_clientCertChain = chain;
  if (!log.m_verboseLogging) return;
  const LogContextExitor scope(log, "cacheClientCerts");
  log.LogInfo(chain ? "Cached TLS client certificates." : "Client cert chain is NULL.");
  if (chain) chain->logCertChain(log);
}

bool TlsProtocol::failHandshake(const char* why, uint32_t alert, uint32_t reason, TlsIo& io) {
  if (why) io.log.LogError(why);
  if (alert) sendFatalAlert(alert, io);
  io.sp.m_failReason = reason;
  return false;
}

bool TlsProtocol::failHandshakeIo(const char* why, uint32_t reason, TlsIo& io) {
  if (why) io.log.LogError(why);
  if (!io.sp.m_failReason) io.sp.m_failReason = io.sp.m_aborted ? uint32_t(kFailAborted) : reason;
  return false;
}

}  // namespace tolvane
