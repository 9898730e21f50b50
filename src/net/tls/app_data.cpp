// Application data in both directions, and the handshakes that begin in the middle of it.
#include <algorithm>
#include <utility>

#include "core/log/refuse.h"
#include "net/connection/cls_tls.h"
#include "net/socket/tolvane_socket.h"
#include "net/tls/tls_endpoint.h"
#include "net/tls/tls_protocol.h"
#include "platform/system.h"

namespace tolvane {

// --- Receiving ------------------------------------------------------------------------------------------------------

// It waits without the turn, so that another thread can renegotiate or end the session meanwhile.
bool TlsProtocol::receiveApplicationData(DataBuffer& out, bool returnAfterRenegotiation, bool& renegotiated,
                                         TlsIo& io) {
  LogBase& log = io.log;
  SocketParams& sp = io.sp;
  // The number is taken before the first wait, so that isStillOpen can tell a connection made
  // meanwhile by another thread from the one this call began with.
  const uint32_t start = getTickCount(), connection = m_connectionNumber;
  renegotiated = false;
  for (;;) {
    {
      const ReadingScope reading(*this, io);
      if (!reading || !isStillOpen(connection, io)) return false;
      const Received received = receiveWhatIsThere(out, returnAfterRenegotiation, renegotiated, io);
      // Nothing leaves the scope, which gives up the turn, and goes on to the wait below; the
      // other two results end the call.
      if (received != Received::Nothing) return received == Received::Data;
    }
    if (!io.maxWait.isNone() && io.endpoint.waitReadable(io.maxWait, sp, log)) continue;
    // When no wait is allowed, sp still holds the timeout of the read attempt, so a mere look for
    // data ends here, and without a log entry unless m_logTimeout asks for one.
    if (sp.isTimeoutOnly() && !sp.m_logTimeout) return false;
    log.LogError("Failed to receive more TLS application data.");
    sp.logSocketResults("tlsApp", log);
    if (sp.m_timedOut) log.LogElapsedMs("elapsedMs", start);
    return false;
  }
}

// Somebody may have closed the connection while this thread waited, and even made another one.
bool TlsProtocol::isStillOpen(uint32_t connection, TlsIo& io) {
  if (m_handshakeComplete && connection == m_connectionNumber) return true;
  io.sp.m_connectionClosed = io.sp.m_otherFailure = true;
  return refuse("There is no TLS session.", io.log);
}

TlsProtocol::Received TlsProtocol::receiveWhatIsThere(DataBuffer& out, bool returnAfterRenegotiation,
                                                      bool& renegotiated, TlsIo& io) {
  LogBase& log = io.log;
  SocketParams& sp = io.sp;
  // Data kept from before goes out ahead of anything newly read, or the order of the stream would
  // break. This also comes before the test for close-notify, so what the peer sent before its end
  // is still delivered.
  if (!m_appData.isEmpty()) {
    const bool taken = out.appendDb(m_appData);
    m_appData.secureClear();
    return taken ? Received::Data : Received::Failure;
  }
  if (m_closeNotifyReceived) {
    log.LogError("Already received close-notify.");
    sp.m_closeNotifyReceived = true;
    // The peer may wait for ours, and take an end without it for an attack.
    LogNull quiet;
    SocketParams answer(sp.m_monitor);
    // The answer has its own results and a silent log, so its failure changes nothing in what the
    // caller is told, and it may take 50 ms at most.
    TlsIo last = {io.endpoint, MaxWait::ms(50), answer, quiet};
    sendCloseNotify(last);
    io.endpoint.terminate(MaxWait::ms(50), sp.m_monitor, log, false);
    sp.setConnectionClosed();
    return Received::Failure;
  }

  struct Target {  // where records go for the length of this call
    // out belongs to the caller, so the old target is restored on every way out of this method;
    // otherwise the member would point to a buffer that may be gone.
    ~Target() { target = before; }
    DataBuffer*& target;
    DataBuffer* const before;
  } target{m_appDataTarget, m_appDataTarget};
  m_appDataTarget = &out;
  const uint32_t sizeBefore = out.getSize();
  // Reads don't wait here because this thread has the turn. The caller does the waiting after
  // giving it up.
  TlsIo now = {io.endpoint, MaxWait::none(), sp, log};
  // Records that add nothing to out, such as an alert that is not fatal, just lead to another
  // round.
  while (out.getSize() == sizeBefore && !m_closeNotifyReceived) {
    TlsIncomingSummary summary;
    // A handshake message that is already queued is answered first, without reading from the
    // socket.
    if (m_handshakeQueue.empty() && !readIncomingMessages(summary, now)) {
      if (sp.isTimeoutOnly()) return Received::Nothing;
      if (sp.m_connectionClosed) {  // which anybody on the way can do, so what came may not be all
        sp.m_otherFailure = true;
        log.LogError("The connection was closed before the peer had ended the TLS session.");
      }
      log.LogError("Failed to receive more TLS application data.");
      sp.logSocketResults("tlsApp", log);
      return Received::Failure;
    }
    if (summary.m_numFatal) return Received::Failure;
    if (m_handshakeQueue.empty()) continue;
    // Gets io and not now, since a handshake has to wait for the peer's messages.
    if (!answerHandshakeMessage(renegotiated, io)) return Received::Failure;
    // Data may then come back with nothing added to out, so the caller has to look at renegotiated
    // as well.
    if (renegotiated && returnAfterRenegotiation) return Received::Data;
  }
  if (m_closeNotifyReceived && log.m_verboseLogging) {
    log.LogInfo("Received close-notify.");
    if (const uint32_t received = out.getSize() - sizeBefore)
      log.LogDataUint32("szReceivedApplicationData", received);
    else
      log.LogInfo("Did not receive additional application data.");
  }
  // A close-notify ends the loop too, so this can be Data with no new bytes. The end of the
  // session is reported by the next call, which finds the flag set at the top.
  return Received::Data;
}

void TlsProtocol::putBackApplicationData(std::string_view data) { m_appData.prepend(data.data(), data.size()); }

// The peer wants to renegotiate; nothing else may come here.
bool TlsProtocol::answerHandshakeMessage(bool& renegotiated, TlsIo& io) {
  const int type = nextMessageType();
  if (type != (m_isServer ? int{kTlsClientHello} : int{kTlsHelloRequest})) {
    io.log.LogError("Received unexpected handshake message when expecting application data..");
    m_handshakeQueue.clear();
    sendFatalAlert(kAlertUnexpectedMessage, io);
    return false;
  }
  // Who only looks whether there is data still has to wait for a handshake.
  TlsIo patient = {io.endpoint, io.maxWait.isNone() ? MaxWait::ms(30000) : io.maxWait, io.sp, io.log};
  if (!m_secureRenegotiation) {
    // Somebody else may have said what came before: the peer can't prove that he is still the same.
    io.log.LogInfo("The peer does not support secure renegotiation, so it is refused.");
    // If the message stayed in the queue, the loop in receiveWhatIsThere would meet it again at
    // once. The alert of level 1 is a warning, and the session goes on under its present keys.
    m_handshakeQueue.clear();
    m_handshakeMessages.clear();
    return sendAlert(1, kAlertNoRenegotiation, patient);
  }
  renegotiated = true;
  // The HelloRequest has done its work and is dropped. A ClientHello stays in the queue for
  // serverHandshake, whose second argument is true here and false when this side begins.
  if (!m_isServer) takeAnyMessage();
  ProgressMonitor* const monitor = io.sp.m_monitor;
  if (monitor) monitor->progressInfo("TlsRenegotiate", "starting");
  // A reference of its own keeps the settings alive until the handshake is over, even if the
  // member changes.
  const Ref<_clsTls> settings = m_settings;
  const bool done = m_isServer ? serverHandshake(true, true, *settings, SharedCertChain(), patient)
                               : clientHandshake(true, "*", *settings, patient);
  if (monitor) monitor->progressInfo("TlsRenegotiate", "finished");
  return done;
}

// --- Sending --------------------------------------------------------------------------------------------------------

static constexpr size_t kPerSend = 3 * kTlsMaxFragment;  // the system carries no four records in one segment

bool TlsProtocol::sendApplicationData(const uint8_t* data, size_t length, TlsIo& io) {
  if (length == 0) return false;
  const uint32_t connection = m_connectionNumber;
  // The turn is given up after each batch, so a renegotiation can start in the middle of long
  // data: seven full fragments go as 3, 3 and 1. For the same reason, data from two threads can
  // alternate at these borders.
  for (size_t n; length; data += n, length -= n) {
    n = std::min(length, kPerSend);
    {
      const TurnScope writing(m_writeTurn, io.maxWait, io.sp, io.log);  // waits while a handshake runs
      if (!writing) {
        return refuse(io.sp.m_aborted ? "Application aborted while waiting for another thread to finish renegotiation."
                                      : "Timeout waiting for another thread to finish renegotiation.",
                      io.log);
      }
      // Asked again for each batch, or the rest of the data could go into a connection made since
      // the last one.
      if (!isStillOpen(connection, io)) return false;
      if (!queueRecords(kTlsApplicationData, data, n, io) || !flushRecords(io)) return false;
    }
  }
  return true;
}

bool TlsProtocol::sendWithoutWaiting(const uint8_t* data, size_t length, size_t& accepted, TlsIo& io) {
  accepted = 0;
  const TurnScope writing(m_writeTurn, MaxWait::none(), io.sp, io.log);
  // There was no wait in which the connection could change, so the number is compared with itself
  // and only m_handshakeComplete counts.
  if (!writing || !isStillOpen(m_connectionNumber, io)) return false;
  // A new batch is queued after the earlier ones have gone. If five fragments are given and the
  // first three don't fit, the result is false with accepted at three: those are queued already,
  // and the caller must go on behind them. A length of 0 just flushes.
  while (flushWhatFits(io)) {
    if (accepted == length) return true;
    const size_t n = std::min(length - accepted, kPerSend);
    if (!queueRecords(kTlsApplicationData, data + accepted, n, io)) return false;
    accepted += n;
  }
  return false;
}

// --- Renegotiation --------------------------------------------------------------------------------------------------

bool TlsProtocol::initiateRenegotiate(_clsTls& settings, TlsIo& io) {
  const LogContextExitor context(io.log, "initiateRenegotiate");
  // Held for the whole handshake, so that no other thread reads the peer's answers as application
  // data.
  const ReadingScope reading(*this, io);
  if (!reading) return false;
  if (!m_handshakeComplete) return refuse("There is no TLS session to renegotiate.", io.log);
  if (!m_secureRenegotiation) return refuse("The peer does not support secure renegotiation.", io.log);
  return m_isServer ? serverHandshake(true, false, settings, SharedCertChain(), io)
                    : clientHandshake(true, "*", settings, io);
}

void TlsProtocol::saveSecureRenegInfo(bool weAreClient) {
  m_clientVerifyData.clear();
  m_serverVerifyData.clear();
  // Each side goes by the hello of the other.
  m_secureRenegotiation = weAreClient ? m_serverHello->m_hasRenegotiationInfo : m_clientHello->m_hasRenegotiationInfo;
  // The next handshake on this connection has to show these values, which tie it to the present
  // session. They are replaced after every handshake, as only the latest ones count.
  m_clientVerifyData.appendDb(m_clientFinished->m_verifyData);
  m_serverVerifyData.appendDb(m_serverFinished->m_verifyData);
  m_handshakeMessages.clearWithDeallocate();
  // From here on isStillOpen lets application data through, so this comes after the values above
  // are in place.
  m_handshakeComplete = true;
  publishResults();
}

}  // namespace tolvane
