/*
 * Joins an endpoint, which carries raw bytes over a socket or through an SSH connection, with an
 * engine that speaks TLS over it, and offers the pair as one channel for plain bytes. The ways to
 * connect drop the old connection, obtain a transport and run the handshake; in the client's role
 * the server's certificate is then stored and checked, so connecting can fail after a finished
 * handshake. Calls that move data bundle endpoint, wait, results and log into a TlsIo for the
 * engine. Certificate, own chain and requirement are exchanged under m_certLock, which does not
 * cover the engine or the endpoint. closeTransport ends both halves together.
 */
#include "net/tls/tls_channel.h"

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/output.h"
#include "net/connection/cls_tls.h"
#include "net/connection/performance_mon.h"
#include "net/connection/socket2.h"
#include "net/socket/tolvane_socket.h"
#include "net/tls/tls_endpoint.h"
#include "net/tls/tls_protocol.h"
#include "pki/certstore/cert_repository.h"
#include "pki/x509/cert_check.h"
#include "platform/system.h"

namespace tolvane {

static constexpr MaxWait kCloseWait = MaxWait::ms(300);

SChannelTolvane::SChannelTolvane()
    : m_endpoint(std::make_unique<TlsEndpoint>()), m_engine(std::make_unique<TlsProtocol>()) {}

SChannelTolvane::~SChannelTolvane() {
  LogNull log;
  closeTransport(false, log);
}

// --- Connections ----------------------------------------------------------------------------------------------------

static void tell(SocketParams& sp, const char* name, const char* value) {
  if (sp.m_monitor) sp.m_monitor->progressInfo(name, value);
}

// Must run before the new transport is attached, because it closes whatever the endpoint holds.
// Forgetting the certificate keeps a failed attempt from showing the previous server's.
void SChannelTolvane::prepare(SocketParams& sp, LogBase& log) {
  closeTransport(false, log);
  keepServerCert({});
  sp.clearResults();
}

void SChannelTolvane::keepServerCert(Ref<TolvaneX509> cert) {
  const std::lock_guard lock(m_certLock);
  m_serverCert = cert ? Certificate::createFromX509Ref(std::move(cert)) : Ref<Certificate>();
  // A new certificate starts as unverified, and so does an empty one. Only checkServerCert sets
  // the flag, after real verification.
  m_serverCertVerified = false;
}

// The numbers in the messages tell the road: 1 an open connection, 2 through SSH, 3 a new one.
static bool failOnRoad(const char* why, int road, LogBase& log) {
  // For road 3, "Client handshake failed." becomes "Client handshake failed. (3)".
  StringBuffer text(why);
  text.append(" (");
  text.appendInt(road);
  text.append(")");
  return refuse(text.getString(), log);
}

// Sockets accept a URL for a host; a certificate knows only the name in it.
static std::string_view nameIn(std::string_view host) {
  if (const size_t scheme = host.find("://"); scheme != host.npos) host.remove_prefix(scheme + 3);
  return trimmedView(host.substr(0, host.find('/')));
}

bool SChannelTolvane::handshakeAsClient(std::string_view host, _clsTls& settings, MaxWait maxWait, int road,
                                        SocketParams& sp, LogBase& log) {
  tell(sp, "SslHandshake", "Starting");
  // Holds references to the endpoint, sp and log of this call, so it is built anew for each
  // operation and not stored.
  TlsIo io = {*m_endpoint, maxWait, sp, log};
  if (!m_engine->clientHandshake(false, nameIn(host), settings, io)) {
    if (road == 1) log.LogDataBool("connectionClosed", sp.m_connectionClosed);
    return failOnRoad("Client handshake failed.", road, log);
  }
  tell(sp, "SslHandshake", "Finished");
  // Both checks below fetch the certificate through getRemoteServerCert, so it has to be stored
  // first. It also stays available to the caller if one of them refuses it.
  keepServerCert(m_engine->getServerCert(0, log));
  if (!checkServerCert(nameIn(host), settings, sp, log))
    return failOnRoad("Server certificate verification failed.", road, log);
  return checkServerCertRequirement(sp, log) ||
         failOnRoad("Server certificate did not have the user-specified requirement.", road, log);
}

bool SChannelTolvane::connectImplicitSsl(std::string_view host, uint32_t port, _clsTls& settings, MaxWait maxWait,
                                         SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "connectImplicitSsl");
  prepare(sp, log);
  // The TCP connection comes first; the TLS handshake then starts at once, with no plain-text
  // exchange before it.
  if (!m_endpoint->getOrCreateSocket()->connectSocket(host, port, settings, sp, log)) {
    if (log.m_verboseLogging) log.LogError("pmConnect failed.");
    return false;
  }
  if (!handshakeAsClient(host, settings, maxWait, 3, sp, log)) return false;
  if (log.m_verboseLogging) log.LogInfo("SSL/TLS Channel Established.");
  return true;
}

bool SChannelTolvane::convertToTls(std::string_view host, _clsTls& settings, TolvaneSocket& oldSocket,
                                   std::string_view received, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "convertToTls", log.m_verboseLogging);
  // Asked before takeSocketFrom, while the old object still has its socket.
  const bool isServer = oldSocket.isServerSide();
  const SharedCertChain serverChain = getServerCertChain();
  // Checked before prepare, so that a missing chain leaves this channel's present connection and
  // the old socket alone. The results have to be cleared by hand for the same reason.
  if (isServer && !serverChain) {
    sp.clearResults();
    sp.m_failReason = kFailNoServerCert;
    return refuse("No server certificate has been specified.", log);
  }
  prepare(sp, log);
  m_endpoint->getOrCreateSocket()->takeSocketFrom(oldSocket);
  if (!isServer) {
    if (!handshakeAsClient(host, settings, maxWait, 1, sp, log)) return false;
  } else {
    // The caller may have read the start of the client's hello already. Bytes that begin with 22,
    // the handshake record type, go back to the endpoint so that the engine finds the record
    // whole.
    if (received.starts_with(char(kTlsHandshake))) m_endpoint->putBack(received);
    tell(sp, "SslHandshake", "Starting");
    TlsIo io = {*m_endpoint, maxWait, sp, log};
    if (!m_engine->serverHandshake(false, false, settings, serverChain, io)) {
      log.LogDataBool("connectionClosed", sp.m_connectionClosed);
      return refuse("Server handshake failed. (1)", log);
    }
    tell(sp, "SslHandshake", "Finished");
  }
  if (log.m_verboseLogging) log.LogInfo("Secure Channel Established.");
  return true;
}

bool SChannelTolvane::connectTlsThroughSsh(std::string_view host, _clsTls& settings, Socket2& inner, MaxWait maxWait,
                                           SocketParams& sp, LogBase& log) {
  prepare(sp, log);
  // Has to follow prepare, which would otherwise close the inner connection just set. From here
  // the handshake runs as on a socket of its own.
  m_endpoint->setInnerConnection(Ref<Socket2>(&inner));
  if (!handshakeAsClient(host, settings, maxWait, 2, sp, log)) return false;
  log.LogInfo("Secure Channel through SSH Established.");
  return true;
}

bool SChannelTolvane::scAcceptConnection(_clsTls& settings, TolvaneSocket& listenSocket, SChannelTolvane& listener,
                                         MaxWait maxWait, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "scAcceptConnection");
  // The chain comes from the listening channel, not from this one, and is fetched before this
  // channel's old connection is given up.
  const SharedCertChain serverChain = listener.getServerCertChain();
  sp.clearResults();
  if (!serverChain) return refuse("No server certificate has been specified.", log);
  prepare(sp, log);
  if (!listenSocket.acceptNextConnection(*m_endpoint->getOrCreateSocket(), true, sp, log)) return false;
  tell(sp, "SslHandshake", "Starting");
  TlsIo io = {*m_endpoint, maxWait, sp, log};
  const bool done = m_engine->serverHandshake(false, false, settings, serverChain, io);
  {
    // This channel keeps the listener's chain even if the handshake failed. The lock is taken for
    // the assignment alone, not during the handshake, which may wait for the peer.
    const std::lock_guard lock(m_certLock);
    m_serverChain = serverChain;
  }
  tell(sp, "TlsHandshake", done ? "Finished" : "Failed");
  return done || refuse("Server handshake failed.", log);
}

// --- Who the server is ----------------------------------------------------------------------------------------------

bool SChannelTolvane::checkServerCert(std::string_view host, _clsTls& settings, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "checkServerCert");
  // True then means merely that no verification was wanted; m_serverCertVerified stays false,
  // which tells the two cases apart.
  if (!settings.get_RequireSslCertVerify()) {
    if (log.m_verboseLogging) {
      log.LogInfo("Not verifying server certificate...");
      log.LogInfo("Set the RequireSslCertVerify property to enable verification.");
    }
    return true;
  }
  const Ref<Certificate> cert = getRemoteServerCert();
  if (!cert) {
    sp.m_failReason = kFailNoServerCert;
    m_endpoint->terminate(kCloseWait, sp.m_monitor, log, false);
    return refuse("No server certificate is available.", log);
  }
  if (log.m_verboseLogging) log.LogInfo("Verifying server certificate...");
  Ref<SystemCerts> known;
  {
    // The settings are locked just long enough to fetch the reference, so other users of them need
    // not wait for the validation.
    const CritSecExitor lock(&settings);
    known = Ref<SystemCerts>(settings.getSystemCerts());
  }
  // The host name is compared only once the chain has been accepted. Both must hold: a valid
  // certificate for another host is refused too.
  if (!m_engine->validateServerCerts(known.get(), log) || !matchesHostName(cert->x509(), host, log)) {
    sp.m_failReason = kFailServerCertInvalid;
    return refuse("SSL server certificate verification failed.", log);
  }
  if (log.m_verboseLogging) log.LogInfo("Server certificate is verified.");
  return m_serverCertVerified = true;
}

void SChannelTolvane::setServerCertRequirement(const char* name, const char* value) {
  // A null name or value empties both, which removes the requirement. The name is trimmed and
  // lowered, so " SubjectCN" is stored as "subjectcn", the form that checkServerCertRequirement
  // looks for. The value keeps its case and spaces and loses just a UTF-8 mark.
  const std::lock_guard lock(m_certLock);
  m_requirementName.setString(name && value ? trimmedView(name) : "");
  m_requirementName.toLowerCase();
  m_requirementValue.setString(name && value ? withoutUtf8Mark(value) : "");
}

bool SChannelTolvane::checkServerCertRequirement(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "checkServerCertRequirement");
  // Asked before the requirement is looked at, so a connection without a server certificate fails
  // even if nothing was required.
  const Ref<Certificate> cert = getRemoteServerCert();
  if (!cert) {
    sp.m_failReason = kFailNoServerCert;
    return refuse("No server cert.", log);
  }
  StringBuffer name, value;
  {
    // Name and value are copied under one lock, so a concurrent setServerCertRequirement cannot
    // leave the name of one requirement with the value of another.
    const std::lock_guard lock(m_certLock);
    name.setStringSb(m_requirementName);
    value.setStringSb(m_requirementValue);
  }
  if (name.isEmpty() || value.isEmpty()) return true;
  log.LogDataSb("reqName", name);
  log.LogDataSb("reqValue", value);
  const auto fail = [&](const char* why) {
    sp.m_failReason = kFailServerCertRequirement;
    return refuse(why, log);
  };
  XString found;
  const char* tag;
  if (name.equals("subjectdn")) {
    tag = "subjectDN";
    cert->getSubjectDN(found, log);
  } else if (name.equals("issuerdn")) {
    tag = "issuerDN";
    cert->getIssuerDN(found, log);
  } else if (name.equals("subjectcn")) {
    tag = "subjectCN";
    if (!cert->getSubjectPart("CN", found, log)) return fail("Failed to get subject CN");
  } else if (name.equals("issuercn")) {
    tag = "issuerCN";
    if (!cert->getIssuerPart("CN", found, log)) return fail("Failed to get issuer CN");
  } else {  // a mistyped name would let every server pass
    return fail("There is no such requirement: it is SubjectDN, IssuerDN, SubjectCN or IssuerCN.");
  }
  // The whole text must match, case included: a required "Shop" does not accept "shop" or "Shop
  // Ltd". The tag serves the log only.
  if (found.view() != value.view()) {
    log.LogDataX(tag, found);
    return fail("SSL server requirement does not match.");
  }
  log.LogInfo("SSL server cert matches the requirement.");
  return true;
}

Ref<Certificate> SChannelTolvane::getRemoteServerCert() {
  const std::lock_guard lock(m_certLock);
  return m_serverCert;
}

Ref<Certificate> SChannelTolvane::getRemoteServerCerts(CertRepository* addChainTo, LogBase& log) {
  // Without a repository the loop does not run. Certificates the engine cannot deliver are
  // skipped, and the result is the stored server certificate in either case.
  for (int i = 0; addChainTo && i < m_engine->numServerCerts(); ++i) {
    if (Ref<TolvaneX509> cert = m_engine->getServerCert(i, log))
      addChainTo->addCertificate(*Certificate::createFromX509Ref(std::move(cert)), log);
  }
  return getRemoteServerCert();
}

bool SChannelTolvane::getSessionInfo(TlsSessionInfo& info) { return m_engine->saveSessionInfo(info); }

// --- Data -----------------------------------------------------------------------------------------------------------

bool SChannelTolvane::scReceiveBytes(DataBuffer& out, MaxWait maxWait, bool returnAfterRenegotiation,
                                     bool& renegotiated, bool& endOfSession, SocketParams& sp, LogBase& log) {
  TlsIo io = {*m_endpoint, maxWait, sp, log};
  const bool received = m_engine->receiveApplicationData(out, returnAfterRenegotiation, renegotiated, io);
  // Read after the call, since close_notify may arrive during it. The end can thus be reported
  // together with the last bytes, and callers must look at out first.
  endOfSession = m_engine->m_closeNotifyReceived;
  return received;
}

void SChannelTolvane::s2_ReadMax2Output(_qxOutput& output, uint64_t maxBytes, MaxWait maxWait, PerformanceMon* rateMon,
                                        bool& writeFailed, uint32_t& bytesPerSec, uint64_t& totalBytes,
                                        SocketParams& sp, LogBase& log) {
  if (log.m_verboseLogging) log.LogInfo("s2_ReadMax2Output...");
  writeFailed = false;
  bytesPerSec = 0;
  DataBuffer data;
  uint64_t received = 0;
  const int64_t start = monotonicMs();
  if (rateMon) rateMon->beginPerformanceChunk();
  for (bool goesOn = true; goesOn;) {
    bool renegotiated = false, isOver = false;
    data.clear();
    // False does not mean that data is empty: the last bytes may come together with the end or a
    // failure. They are still written below before the loop stops.
    goesOn = scReceiveBytes(data, maxWait, true, renegotiated, isOver, sp, log) && !isOver;
    // received stays below a nonzero maxBytes here, because the loop ends once it is reached, so
    // the subtraction cannot wrap. With a limit of 100, 60 received and 70 new bytes, 40 are kept
    // and 30 go back. The tail is handed back before the buffer is cut, as the view points into
    // it. A limit of 0 means none.
    if (maxBytes && data.getSize() > maxBytes - received) {  // the rest belongs to whatever comes next
      const auto wanted = uint32_t(maxBytes - received);
      m_engine->putBackApplicationData(data.view().substr(wanted));
      data.setDataSize(wanted);
    }
    if (!data.isEmpty()) {
      // Counted before writing, so a chunk that the output refuses is included in totalBytes.
      received += data.getSize();
      totalBytes += data.getSize();
      if (rateMon) rateMon->updatePerformance(data.getSize(), sp.m_monitor);
      if (!output.writeDb(data, sp, log)) {
        log.LogError("Failed to write to SSL/TLS output.");
        writeFailed = true;
        break;
      }
      // The average since the start, including time spent in the output: 5000 bytes after 250 ms
      // give 20000. Within the first millisecond the value stays as it was, to avoid dividing by
      // zero.
      if (const int64_t elapsed = monotonicMs() - start; elapsed > 0)
        bytesPerSec = uint32_t(double(received) * 1000 / double(elapsed));
      if (maxBytes && received >= maxBytes) break;
    }
    // Asked after the chunk was written, so an abort does not lose bytes that were already taken
    // from the engine.
    if (goesOn && sp.abortCheck(log)) {
      sp.m_aborted = true;
      log.LogError("SSL/TLS read aborted by application callback.");
      break;
    }
  }
  if (rateMon) rateMon->endPerformanceChunk(sp.m_monitor);
}

SChannelTolvane::Waiting SChannelTolvane::lookForData() {
  // Bytes already decrypted come first: the socket may be silent or closed while they still wait
  // here.
  if (m_engine->hasApplicationData()) return Waiting::Data;
  LogNull noLog;
  SocketParams sp;
  if (m_engine->m_closeNotifyReceived || !m_endpoint->isConnected(noLog)) return Waiting::End;
  if (!m_endpoint->pollDataAvailable(sp, noLog)) return Waiting::Nothing;
  DataBuffer data;
  bool renegotiated = false, isOver = false;
  // Readable bytes on the socket may be an alert or part of a record, so only a real read without
  // waiting can tell. A mere timeout means nothing yet, not the end.
  const bool goesOn =
      scReceiveBytes(data, MaxWait::none(), true, renegotiated, isOver, sp, noLog) || sp.isTimeoutOnly();
  if (data.isEmpty()) return goesOn && !isOver ? Waiting::Nothing : Waiting::End;
  // Looking must not consume, so the bytes go back for the next read. If the end came with them,
  // Data is reported first and End by a later call.
  m_engine->putBackApplicationData(data.view());
  return Waiting::Data;
}

bool SChannelTolvane::scSendBytes(const uint8_t* data, uint32_t length, MaxWait maxWait, uint32_t& sent,
                                  SocketParams& sp, LogBase& log) {
  sent = 0;
  TlsIo io = {*m_endpoint, maxWait, sp, log};
  // Without waiting, part of the data may be accepted, and sent tells how much; the caller has to
  // offer the rest again. An empty call reaches the engine here too. With a wait, sent is either
  // the full length or 0.
  if (maxWait.isNone()) {
    size_t accepted = 0;
    const bool ok = m_engine->sendWithoutWaiting(data, length, accepted, io);
    sent = uint32_t(accepted);
    return ok;
  }
  if (!data || length == 0) return true;
  if (!m_engine->sendApplicationData(data, length, io)) return false;
  sent = length;
  return true;
}

bool SChannelTolvane::renegotiate(_clsTls& settings, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  TlsIo io = {*m_endpoint, maxWait, sp, log};
  return m_engine->initiateRenegotiate(settings, io);
}

// --- The end --------------------------------------------------------------------------------------------------------

bool SChannelTolvane::sendCloseNotify(MaxWait maxWait, SocketParams& sp, LogBase& log) {
  TlsIo io = {*m_endpoint, maxWait, sp, log};
  return m_engine->sendCloseNotify(io);
}

bool SChannelTolvane::readCloseNotify(MaxWait maxWait, SocketParams& sp, LogBase& log, DataBuffer* unread) {
  TlsIo io = {*m_endpoint, maxWait, sp, log};
  return m_engine->readCloseNotify(io, unread);
}

bool SChannelTolvane::shutdownChannel(bool closeSocket, bool sendNotify, MaxWait maxWait, ProgressMonitor* pm,
                                      LogBase& log) {
  const LogContextExitor context(log, "shutdownChannel");
  if (m_endpoint->isSocketInvalid()) return true;
  SocketParams sp(pm);
  bool peerAnswered = true;
  if (sendNotify) {
    // A wait of none would leave no time for the exchange, so it is raised to one millisecond.
    const MaxWait wait = maxWait.atLeast(MaxWait::ms(1));
    if (log.m_verboseLogging) log.LogInfo("sending close notify...");
    if (!sendCloseNotify(wait, sp, log)) {
      log.LogError("Failed to send SSL/TLS close notify.");
      peerAnswered = false;
    } else {
      // The sending side closes after our close notify, as nothing may follow it, while the
      // receiving side stays open for the answer. If the socket is to survive, it must not be half
      // closed.
      if (closeSocket) m_endpoint->sendFinOnly(log);
      if (log.m_verboseLogging) log.LogInfo("reading SSL/TLS close notify...");
      LogNull quiet;
      // Many peers just drop the connection, so failures in here go to a silent log. The result
      // still reports the missing answer, and the socket is closed regardless.
      peerAnswered = readCloseNotify(wait, sp, quiet);
      if (!peerAnswered && log.m_verboseLogging)
        log.LogInfo("Did not receive SSL/TLS close notify (this is common and not an error).");
    }
  }
  if (closeSocket) {
    if (log.m_verboseLogging) log.LogInfo("(bForceClose) socket shutdown..");
    closeTransport(false, log);
  }
  return peerAnswered;
}

void SChannelTolvane::closeTransport(bool force, LogBase& log) {
  // The engine's state belongs to this one connection, so it is reset with the transport; keys or
  // sequence numbers left over would not fit the next peer.
  m_endpoint->terminate(kCloseWait, nullptr, log, force);
  m_engine->resetTlsState(false, log);
}

// --- The server's role ----------------------------------------------------------------------------------------------

void SChannelTolvane::setServerCertChain(const SharedCertChain& chain) {
  const std::lock_guard lock(m_certLock);
  m_serverChain = chain;
}

SharedCertChain SChannelTolvane::getServerCertChain() const {
  const std::lock_guard lock(m_certLock);
  return m_serverChain;
}

Ref<Certificate> SChannelTolvane::getServerChainCert() const {
  // Works on its own shared reference, so setServerCertChain may replace the chain meanwhile.
  // Without a chain the result is empty.
  const SharedCertChain chain = getServerCertChain();
  return chain ? chain->getCertificate(0) : Ref<Certificate>();
}

void SChannelTolvane::addAcceptableClientCaDn(std::string_view name) { m_engine->addAcceptableCaDn(name); }
int SChannelTolvane::getNumAcceptableClientCaDns() { return m_engine->numAcceptableCaDns(); }
bool SChannelTolvane::getAcceptableClientCaDn(int index, StringBuffer& out) {
  return m_engine->getAcceptableCaDn(index, out);
}

int SChannelTolvane::getNumReceivedClientCerts() { return m_engine->numClientCerts(); }
Ref<Certificate> SChannelTolvane::getReceivedClientCert(int index, LogBase& log) {
  Ref<TolvaneX509> cert = m_engine->getClientCert(index, log);
  return cert ? Certificate::createFromX509Ref(std::move(cert)) : Ref<Certificate>();
}

}  // namespace tolvane
