/*
 * Sets up, keeps and ends one SSH connection over a socket, a proxy or a channel of another SSH
 * connection. connectWithSettings opens the road through connectOnce, and setUpConnection then
 * builds the engine, the login and the channels in State and waits for the first key exchange.
 * That state is guarded by one lock, which is let go during slow network work, so what was known
 * before such a step must be checked again after it. A lost connection keeps its engine until the
 * next attempt, so its disconnect reason can still be read.
 */
#include "ssh/transport/transport.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "crypto/keys/ssh_blob.h"
#include "net/connection/cls_tcp.h"
#include "net/connection/proxy_connect.h"
#include "net/socket/tolvane_socket.h"
#include "platform/socket_api.h"
#include "ssh/transport/idle_watch.h"
#include "ssh/transport/transport_state.h"

namespace tolvane {

constexpr MaxWait kGoodbye = MaxWait::ms(500);

SshTransport::SshTransport() : m_state(std::make_unique<State>()) {}
// connectWithSettings gives this object to the idle watch. It is taken off here, while m_state
// still exists, since members are destroyed only after this body.
SshTransport::~SshTransport() { forgetIdle(*this); }

Ref<SshTransport> SshTransport::createNew() { return Ref<SshTransport>(new SshTransport); }
// The temporary Ref lives to the end of the expression, so the object is still held while the new
// Ref takes it over.
Ref<SshRoad> SshRoad::createNew() { return Ref<SshRoad>(SshTransport::createNew().get()); }

// --- Settings -------------------------------------------------------------------------------------------------------

template <class Lock, class Member, class Value>
static void set(Lock& lock, Member& member, const Value& value) {
  const std::lock_guard guard(lock);
  member = value;
}
template <class Lock, class Member>
static Member get(Lock& lock, const Member& member) {
  const std::lock_guard guard(lock);
  // Returns a copy made under the lock, so the caller holds nothing that another thread could
  // change.
  return member;
}

// connectOnce copies host and port as it starts, so a change during an attempt counts for the next
// one.
void SshTransport::setHostname(std::string_view host) { set(m_state->lock, m_state->host, host); }
void SshTransport::setPort(uint32_t port) { set(m_state->lock, m_state->port, port); }
void SshTransport::setCompression(bool on) { set(m_state->lock, m_state->offer.compression, on); }
void SshTransport::setPreferRsa(bool on) { set(m_state->lock, m_state->offer.preferRsa, on); }
void SshTransport::setOldGexRequest(bool on) { set(m_state->lock, m_state->offer.oldGroupRequest, on); }
void SshTransport::setIdleTimeout(MaxWait time) { set(m_state->lock, m_state->idleTimeout, time); }
void SshTransport::setReadTimeout(MaxWait time) { set(m_state->lock, m_state->readTimeout, time); }
void SshTransport::setKeepAliveMs(uint32_t ms) { set(m_state->lock, m_state->keepAliveMs, ms); }
void SshTransport::setKeepSessionLog(bool on) { set(m_state->lock, m_state->keepsSessionLog, on); }
bool SshTransport::getCompression() const { return get(m_state->lock, m_state->offer.compression); }
bool SshTransport::getPreferRsa() const { return get(m_state->lock, m_state->offer.preferRsa); }
MaxWait SshTransport::getIdleTimeout() const { return get(m_state->lock, m_state->idleTimeout); }

// Names are compared without regard to case, and an unknown one is ignored. Values are not checked
// here: setUpConnection refuses an unusable cipher or client line.
void SshTransport::setStringProp(const char* name, std::string_view value) {
  const std::lock_guard guard(m_state->lock);
  if (equalsNoCase(name, "forcecipher")) m_state->offer.forceCipher = value;
  if (equalsNoCase(name, "clientversion")) m_state->offer.clientLine = value;
}

void SshTransport::getStringProp(const char* name, StringBuffer& out) const {
  const std::lock_guard guard(m_state->lock);
  const SshEngine* const engine = m_state->engine.get();
  out.clear();
  if (equalsNoCase(name, "forcecipher")) {
    out.setString(m_state->offer.forceCipher);
  } else if (equalsNoCase(name, "clientversion")) {
    // What follows comes from the engine, so before the first connection these properties read as
    // empty.
    out.setString(m_state->offer.clientLine);
  } else if (!engine) {
    return;
  } else if (equalsNoCase(name, "serverversion")) {
    out.setString(engine->serverLine());
  } else if (equalsNoCase(name, "lastdisconnectreason")) {
    out.setString(engine->disconnectText());
  } else if (equalsNoCase(name, "banner")) {
    // login needs no test of its own: begin makes it together with the engine, and forget drops
    // both under the same lock.
    out.setString(m_state->login->banner());
  } else if (stristr(name, "fingerprint") && !engine->hostKeyBlob().isEmpty()) {
    // A host key that can't be parsed leaves the result empty.
    _qxPublicKey key;
    LogNull log;
    if (publicKeyBlobsToKey(engine->hostKeyBlob(), DataBuffer(), true, key, log)) key.getFingerprint(out, log);
  }
}

bool SshTransport::stringPropContains(const char* name, const char* text) const {
  StringBuffer value;
  getStringProp(name, value);
  return value.containsSubstringNoCase(text);
}

uint32_t SshTransport::lastDisconnectCode() const {
  const std::lock_guard guard(m_state->lock);
  return m_state->engine ? m_state->engine->disconnectCode() : 0;
}

// --- Connecting -----------------------------------------------------------------------------------------------------

void SshTransport::State::forget(Guard& guard) {
  // Waiting releases the lock, so a reader or writer at work can finish. Only when both are gone
  // may the objects they use be destroyed.
  changed.wait(guard, [this] { return !hasReader && !hasWriter; });
  // The last channel number outlives the channels, and begin hands it to the next set.
  if (channels) lastChannel = channels->lastNumber();
  // Channels and login were built on a reference to the engine, so they go before it.
  channels.reset();
  login.reset();
  engine.reset();
}

// Call with the lock held and after forget, since this replaces objects that a reader or writer
// might still be using.
void SshTransport::State::begin() {
  engine = std::make_unique<SshEngine>(offer);
  // Capturing this is sound because the state owns the engine and so outlives the observer.
  engine->m_observer = [this](bool isOurs, uint8_t type) {
    // Window changes and channel data, 93 to 95, come with each transfer and would drown the rest
    // of the session log, as would IGNORE.
    const bool isFrequent = type == kSshIgnore || (type >= kSshChannelWindow && type <= kSshChannelExtended);
    if (!keepsSessionLog || isFrequent) return;
    StringBuffer line(isOurs ? "SSH> " : "SSH< ");
    line.append(sshMessageName(type));
    line.appendCRLF();
    sessionLog.appendSb(line);
  };
  login = std::make_unique<SshUserauth>(*engine);
  channels = std::make_unique<SshChannels>(*engine, lastChannel);
  // Bytes left unsent by the previous connection must not reach the new one, where they would mean
  // nothing.
  sending.clear();
  sendingAt = 0;
  isLost = isHungUp = closedDuringKex = lostAfterSetup = false;
}

void SshTransport::State::hangUp(Guard& guard, LogBase& log) {
  isLost = true;
  // Only the first caller ends the connection; later ones return at once, without waiting for it
  // to finish. begin arms this again.
  if (std::exchange(isHungUp, true)) return;
  // Ending may take up to kGoodbye, and the lock is free meanwhile, so a caller can't rely on what
  // it saw in the state before.
  guard.unlock();
  endpoint.terminate(kGoodbye, nullptr, log, false);
  guard.lock();
  // Wakes threads waiting for a change, so that they see isLost.
  changed.notify_all();
}

bool SshTransport::connectOnce(_clsTcp& settings, const Ref<SshTransport>& through, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshConnect");
  State& s = *m_state;
  State::Guard guard(s.lock);
  // begin clears these too, but an attempt can fail before it gets there, and connectWithSettings
  // would then decide by the flags of the previous attempt.
  s.closedDuringKex = s.lostAfterSetup = false;
  // Hanging up comes first: it ends the connection on which a reader or writer may be waiting, and
  // forget waits for both to leave.
  s.hangUp(guard, log);
  s.forget(guard);
  const std::string host = s.host;
  const uint32_t port = s.port;
  // Connecting is slow and must not block other threads. getIdleTimeout below also takes this lock
  // itself.
  guard.unlock();
  log.LogData("hostname", host.c_str());
  log.LogDataUint32("port", port);
  sp.clearResults();
  s.endpoint.reset();
  // The host is reached through a channel of the other SSH connection, so no socket is opened and
  // the throttles and proxy settings are not applied here.
  if (through) {
    s.endpoint.attachSshTransport(Ref<SshRoad>(through.get()));
    SshReadParams params;
    initReadParams(params);
    return s.endpoint.openSshChannel(host, port, params, sp, log) && setUpConnection(sp, log);
  }
  const auto socket = s.endpoint.getOrCreateSocket();
  socket->setBandwidthThrottleDown(settings.m_bandwidthThrottleDown);
  socket->setBandwidthThrottleUp(settings.m_bandwidthThrottleUp);
  if (!(hasProxyFor(settings, true) ? proxyConnect(*socket, host, port, true, settings, getIdleTimeout(), sp, log)
                                    : socket->connectSocket(host, port, settings, sp, log))) {
    TolvaneSocket::logConnectFailReason(sp.m_failReason, log);
    return false;
  }
  return setUpConnection(sp, log);
}

// Makes at most two attempts. The second follows only if the first failed in a way that a changed
// setting may cure, and never after an abort. The changed setting stays, so later connections
// start with it.
bool SshTransport::connectWithSettings(_clsTcp& settings, SocketParams& sp, LogBase& log,
                                       const Ref<SshTransport>& through) {
  watchIdle(*this);
  if (connectOnce(settings, through, sp, log)) return true;
  if (sp.m_aborted) return false;
  // The server hung up while its key exchange reply was awaited. If RSA was already preferred, the
  // same offer would just be repeated, so this way is skipped.
  if (get(m_state->lock, m_state->closedDuringKex) && !getPreferRsa()) {
    log.LogInfo("Trying again with a preference for RSA host keys...");
    setPreferRsa(true);
  } else if (get(m_state->lock, m_state->lostAfterSetup) && getCompression()) {
    log.LogInfo("Trying again without compression...");
    setCompression(false);
  } else {
    return false;
  }
  return connectOnce(settings, through, sp, log);
}

// With CR and LF the line comes to 255 bytes at most, the limit of the protocol. Control
// characters are refused because a line break inside would end the line early.
static bool isClientLine(std::string_view line) {
  constexpr size_t kLongest = 253;
  return line.starts_with("SSH-2.0-") && line.size() <= kLongest &&
         std::all_of(line.begin(), line.end(), [](char c) { return c >= ' ' && c <= '~'; });
}

bool SshTransport::setUpConnection(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sshSetupConnection");
  State& s = *m_state;
  State::Guard guard(s.lock);
  sp.clearResults();
  if (!isClientLine(s.offer.clientLine)) return refuse("The client identifier is not valid.", log);
  if (s.offer.ciphers().empty())
    return refuse("There is no such cipher.", "forceCipher", s.offer.forceCipher.c_str(), log);
  // The lock was free while the road was being opened, so the state is emptied again before begin
  // fills it.
  s.forget(guard);
  s.begin();
  s.engine->start();
  if (!s.waitUntil(
          guard, [&s] { return s.isUp() && s.engine->isReady(); }, {s.idleTimeout}, sp, log)) {
    // Must be worked out before hangUp, which releases the lock. The engine is tested because
    // waiting may release it too, and another thread may have called forget.
    s.closedDuringKex = sp.m_connectionClosed && s.engine && s.engine->awaitsKexReply();
    if (sp.m_timedOut) log.LogError("SSH read timed out (IdleTimeoutMs).");
    if (s.engine && s.engine->serverLine().empty()) log.LogError("The server did not say that it speaks SSH.");
    s.hangUp(guard, log);
    return refuse("The SSH connection could not be set up.", log);
  }
  // Some servers accept the exchange and close only afterwards. An IGNORE asks for no answer, so
  // it can go out here without disturbing what follows, and the look after it shows whether the
  // connection has survived.
  s.engine->sendIgnore();
  s.look(guard, log);
  if (s.isUp()) return true;
  s.lostAfterSetup = true;
  sp.m_connectionClosed = true;
  return refuse("The server closed the connection right after the key exchange.", log);
}

// --- The connection as a whole --------------------------------------------------------------------------------------

bool SshTransport::isConnected(LogBase&) {
  State::Guard guard(m_state->lock);
  LogNull quiet;
  // A close by the server shows only when someone looks, hence the second isUp after this. Asking
  // is not a failure, so nothing is logged.
  if (m_state->isUp()) m_state->look(guard, quiet);
  return m_state->isUp();
}

void SshTransport::answerWhileIdle() {
  constexpr MaxWait kSend = MaxWait::ms(1);
  State& s = *m_state;
  // Never waits for the lock: if another thread holds it, the connection is in use and this round
  // is skipped.
  State::Guard guard(s.lock, std::try_to_lock);
  if (!guard || !s.isUp() || !s.engine->isReady() || s.hasReader || s.hasWriter) return;
  const auto socket = s.endpoint.getSocket();  // that of the outer connection, if there is one
  char seen[16384];
  const int64_t numUnread = socket ? receiveFromSocket(socket->getSocketHandle(), seen, sizeof seen, true) : 0;
  // With 100 bytes unread last time, 100 now are nothing new, but 180 are and get an IGNORE in
  // return. A full buffer can't show growth, so it always counts as new.
  const bool isNew = numUnread > s.numUnread || numUnread == sizeof seen;
  // A failed read counts as zero, so that the next bytes to arrive are seen as new.
  s.numUnread = std::max<int64_t>(numUnread, 0);
  if (!isNew) return;
  SocketParams sp;
  LogNull quiet;
  s.engine->sendIgnore();
  // The result doesn't matter here, and the short limit keeps one slow connection from holding up
  // the caller.
  s.flush(guard, kSend, sp, quiet);
}

bool SshTransport::sendIgnore(SocketParams& sp, LogBase& log) {
  State& s = *m_state;
  State::Guard guard(s.lock);
  sp.clearResults();
  if (s.isUp()) {
    s.engine->sendIgnore();
    if (s.flush(guard, s.idleTimeout, sp, log)) {
      // Sending can succeed although the other side has already closed, so only a connection that
      // is still up after this look counts as success.
      s.look(guard, log);
      if (s.isUp()) return true;
    }
  }
  if (!s.isUp()) sp.m_connectionClosed = true;
  return refuse("Error sending IGNORE message", log);
}

bool SshTransport::reKey(SocketParams& sp, LogBase& log) {
  State& s = *m_state;
  State::Guard guard(s.lock);
  if (s.isUp()) s.engine->startRekey();
  const uint32_t before = s.engine ? s.engine->numExchanges() : 0;
  // Both conditions are needed: the higher count shows that an exchange has taken place since the
  // request, the other that none is still running.
  return s.awaitAnswer(
      guard, [&] { return s.isUp() && s.engine->numExchanges() > before && !s.engine->isExchangingKeys(); },
      {s.idleTimeout}, sp, log);
}

bool SshTransport::sendDisconnect(SocketParams& sp, LogBase& log) {
  State& s = *m_state;
  State::Guard guard(s.lock);
  sp.clearResults();
  if (!s.isUp()) return false;
  // Only says goodbye and leaves the connection itself open; closeConnection ends it.
  s.engine->disconnect(kSshByApplication, "disconnect by application");
  return s.flush(guard, kGoodbye, sp, log);
}

// The engine stays, so the disconnect code and text can still be asked for until the next
// connection.
void SshTransport::closeConnection(LogBase& log) {
  State::Guard guard(m_state->lock);
  m_state->hangUp(guard, log);
}

// --- Session log and facts ------------------------------------------------------------------------------------------

void SshTransport::sessionLogAppend(const char* prefix, const char* text, const char* suffix) {
  if (!get(m_state->lock, m_state->keepsSessionLog)) return;
  StringBuffer line;
  line.append3(prefix, text, suffix);
  m_state->sessionLog.appendSb(line);
}

// Neither begin nor forget empties the log, so it runs on across reconnects until clearSessionLog.
void SshTransport::getSessionLog(StringBuffer& out) const {
  out.clear();
  m_state->sessionLog.appendToSb(out);
}

void SshTransport::clearSessionLog() { m_state->sessionLog.clear(); }
// Null when there is no socket. The shared pointer keeps the socket object alive for the caller
// even if the connection lets go of it.
std::shared_ptr<TolvaneSocket> SshTransport::getUnderlyingSocket() const { return m_state->endpoint.getSocket(); }

void SshTransport::logSocketOptions(LogBase& log) const {
  if (const auto socket = getUnderlyingSocket()) socket->logSocketOptions(log);
}

void SshTransport::logAlgorithms(LogBase& log) const {
  const std::lock_guard guard(m_state->lock);
  // Before the first exchange is complete nothing has been agreed, and the pointers read below
  // can't be relied on.
  if (!m_state->engine || !m_state->engine->isReady()) return;
  const SshEngine::Agreed& agreed = m_state->engine->agreed();
  // Shows the sending direction only; the two directions are negotiated separately and may differ.
  // The names are passed on as C strings, so they must end in a zero byte.
  log.LogData("cryptAlgorithm", agreed.cipherOut->name.data());
  log.LogData("macAlgorithm", agreed.macOut ? agreed.macOut->name.data() : "none");
  log.LogData("compression", agreed.compressionOut->name.data());
}

}  // namespace tolvane
