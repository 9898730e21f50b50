// The handshake in the role of the client, full and resumed.
#include <algorithm>
#include <cstring>

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/text_view.h"
#include "net/connection/cls_tls.h"
#include "net/socket/tolvane_socket.h"
#include "net/tls/handshake_signatures.h"
#include "net/tls/tls_protocol.h"
#include "platform/ip_address.h"
#include "text/host_name.h"

namespace tolvane {

// A name that a server could know. Addresses and "localhost" are not sent.
static bool isSentAsServerName(const StringBuffer& host) {
  return !host.isEmpty() && !host.equalsIgnoreCase("localhost") && ipAddressBytes(host.getString()).empty();
}

// Sets up name, certificates, settings and versions, then leaves the exchange to clientHandshake2.
// A host name of "*" keeps the m_sniHostname that is already there. When the exchange fails, the
// messages collected so far are cleared before false goes back.
bool TlsProtocol::clientHandshake(bool renegotiating, std::string_view hostname, _clsTls& settings, TlsIo& io) {
  const LogContextExitor context(io.log, "clientHandshake");
  TlsHandshakeScope scope(*this, renegotiating, io);
  if (!scope) return failHandshakeIo(nullptr, kFailTlsInternal, io);
  if (!renegotiating) settings.setNegotiated("", "");
  if (hostname != "*") {
    m_sniHostname.setString(sentHostName(withoutBrackets(trimmedView(hostname))));
    if (m_sniHostname.lastChar() == '.') m_sniHostname.shorten(1);  // servers know their names without it
    if (!isSentAsServerName(m_sniHostname)) m_sniHostname.clear();
  }
  cacheClientCerts(settings.getClientCertChain(), io.log);
  adoptSettings(settings);
  setProtocolVersions(m_settings->m_sslProtocol);
  m_isServer = false;
  m_lastAlertLevel = 0;
  if (clientHandshake2(renegotiating, settings, io)) return true;
  clearHandshakeMessages();
  return false;
}

// The transcript takes the very bytes that are sent, in the order of sending, because both sides
// hash it for their Finished messages. When the append fails, nothing is sent.
bool TlsProtocol::sendInTranscript(const DataBuffer& message, TlsIo& io) {
  return m_handshakeMessages.appendDb(message) && sendHandshakeMessages(message, io);
}

// Sends the ClientHello, reads the ServerHello and then goes one of two ways: the short one of a
// resumed session, or the full one with both flights. On either way true means that
// takeServerFinished has accepted the server's verify data.
bool TlsProtocol::clientHandshake2(bool renegotiating, _clsTls& settings, TlsIo& io) {
  const LogContextExitor context(io.log, "clientHandshake2");
  clearHandshakeMessages();
  // Each handshake has its own transcript: with bytes left from the one before, the Finished
  // messages would not match. The lengths below are positions in this buffer and go back to 0 with
  // it.
  m_handshakeMessages.clear();
  m_transcriptLenAfterKeyExchange = m_transcriptLenAtCertVerify = m_transcriptLenAtFinished = 0;
  m_closeNotifyReceived = io.sp.m_closeNotifyReceived = false;
  m_ccsReceived = m_resumingSession = false;
  m_extendedMasterSecret = false;

  // A renegotiation makes all keys anew.
  const TlsSessionInfo* session = renegotiating ? nullptr : io.sp.m_tlsSession;
  if (session && !session->canResume()) session = nullptr;
  DataBuffer hello;
  if (!buildClientHello(session, io.log) || !compileClientHello(renegotiating, hello, io.log))
    return failHandshake("Failed to build ClientHello", renegotiating ? 0u : kAlertInternalError, kFailTlsInternal, io);
  if (!sendInTranscript(hello, io)) return failHandshakeIo("Failed to send ClientHello", kFailTlsSendClientHello, io);

  if (!acceptServerHello(renegotiating, settings, io)) return false;
  // There are three outcomes. True: the session resumes as it was. False with m_resumingSession
  // set: it resumes with other parameters, and the failure is already reported. False without it:
  // a new session and a full handshake.
  if (resumesSession(session, io)) {
    bool isFullHandshake = false;
    if (!finishClientHandshakeForReuse(*session, isFullHandshake, io)) return false;
    if (!isFullHandshake) return true;
    // The server repeated the session id but sent a Certificate. That message has been looked at,
    // not taken, so takeServerFlight finds it as the first of its flight.
    m_resumingSession = false;
  } else if (m_resumingSession) {
    return false;
  }
  if (!takeServerFlight(io) || !sendClientFlight(io)) return false;

  if (!readHandshakeMessages(true, io)) return failHandshakeIo(nullptr, kFailTlsReadHandshake, io);
  if (!m_ccsReceived)
    return failHandshake("Did not receive the expected ChangeCipherSpec (3)", kAlertUnexpectedMessage,
                         kFailTlsUnexpected, io);
  // The keys were derived in sendClientFlight. They must be in place before the next read, because
  // the server's Finished is the first message that it encrypts with them.
  installReadParams();
  if (!takeServerFinished(io)) return false;
  saveSecureRenegInfo(true);
  return true;
}

// --- The ServerHello ------------------------------------------------------------------------------------------------

bool TlsProtocol::acceptServerHello(bool renegotiating, _clsTls& settings, TlsIo& io) {
  if (!readHandshakeMessages(false, io)) return failHandshakeIo(nullptr, kFailTlsReadServerHello, io);
  if (nextMessageType() == kTlsHelloRequest) {
    takeAnyMessage();
    if (!readHandshakeMessages(false, io)) return failHandshakeIo(nullptr, kFailTlsReadServerHello, io);
  }
  if (!m_serverHello) m_serverHello = takeMessage<TlsServerHello>();
  if (!m_serverHello) {
    if (nextMessageType() == kTlsHelloRequest) {
      io.log.LogInfo("Has waiting HELLO_REQUEST. The server is also trying to renegotiate;");
      sendAlert(1, kAlertNoRenegotiation, io);
      return failHandshakeIo(nullptr, kFailTlsUnexpected, io);
    }
    return failHandshake("Did not receive the ServerHello.", kAlertUnexpectedMessage, kFailTlsUnexpected, io);
  }
  m_handshakeComplete = false;

  const TlsServerHello& hello = *m_serverHello;
  // Minor 0 is SSL 3.0, 1 is TLS 1.0 and 3 is TLS 1.2. With a minimum of 1, an offer of 3 and no
  // exact version required, the checks below let 1, 2 and 3 pass; 0 is too low and 4 was not
  // offered.
  if (hello.m_majorVersion != 3)
    return failHandshake("Unexpected major version number received from server.", kAlertUnexpectedMessage,
                         kFailTlsMajorVersion, io);
  if (m_exactVersion && hello.m_minorVersion != m_reqMinorVersion)
    return failHandshake("Server did not choose the exact version of SSL/TLS that is required.", kAlertHandshakeFailure,
                         kFailTlsVersion, io);
  if (hello.m_minorVersion < m_minMinorVersion)
    return failHandshake("Server did not choose a high enough version of SSL/TLS.", kAlertHandshakeFailure,
                         kFailTlsVersion, io);
  if (hello.m_minorVersion > m_reqMinorVersion)
    return failHandshake("Server chose a higher version of SSL/TLS than was offered.", kAlertIllegalParameter,
                         kFailTlsVersion, io);
  // A server that knows TLS 1.2 but settles for less ends its random with this mark, as
  // buildServerHello does. An offer of 3, an answer of 2 and the mark together mean that the offer
  // did not reach the server as it was sent. Without the mark the server is simply old.
  if (m_reqMinorVersion >= 3 && hello.m_minorVersion < 3 && hello.m_random.view().ends_with(kTlsDowngradeMark))
    return failHandshake("Somebody has made the server choose an older version.", kAlertIllegalParameter,
                         kFailTlsVersion, io);
  m_majorVersion = 3;
  m_minorVersion = hello.m_minorVersion;

  // Only what was offered, and what the version knows.
  const DataBuffer& offered = m_clientHello->m_cipherSuites;
  bool wasOffered = false;
  // The loop steps by two, so it cannot match across a border: in C0 2F C0 30 it compares C0 2F
  // and C0 30, but not 2F C0. The bound i + 1 covers an empty list, too.
  for (uint32_t i = 0; i + 1 < offered.getSize(); i += 2)
    wasOffered |= memcmp(offered.getData() + i, hello.m_cipherSuite, 2) == 0;
  const TlsCipherSuite* suite = findCipherSuite(uint32_t(hello.m_cipherSuite[0] << 8 | hello.m_cipherSuite[1]));
  // The offer was made for the highest version, so having been offered is not enough: a GCM suite
  // offered for TLS 1.2 is refused when the server answers with TLS 1.1.
  if (!suite || !wasOffered || (suite->needsTls12() && m_minorVersion < 3) || hello.m_compressionMethod != 0)
    return failHandshake("Server chose a cipher suite or compression method that was not offered.",
                         kAlertIllegalParameter, kFailTlsUnexpected, io);
  m_cipherSuite = *suite;
  m_extendedMasterSecret = hello.m_extendedMasterSecret && m_minorVersion > 0;
  settings.setNegotiated(negotiatedVersionText(), m_cipherSuite.m_name);

  // The first handshake has nothing to refer to; a later one proves that it continues the one before.
  DataBuffer expected;
  // With 12 bytes of verify data from each side, a renegotiation expects 24 bytes, the client's
  // first. In a first handshake expected stays empty, which an empty extension matches.
  if (renegotiating) {
    expected.appendDb(m_clientVerifyData);
    expected.appendDb(m_serverVerifyData);
  }
  if ((renegotiating && !hello.m_hasRenegotiationInfo) || !expected.equals(hello.m_renegotiationInfo))
    return failHandshake("The renegotiation_info of the server does not match.", kAlertHandshakeFailure,
                         kFailTlsUnexpected, io);
  return true;
}

// --- A resumed session ----------------------------------------------------------------------------------------------

// False with m_resumingSession set: the server resumes the session, but not as it was.
bool TlsProtocol::resumesSession(const TlsSessionInfo* session, TlsIo& io) {
  if (!session || !session->m_sessionId.equals(m_serverHello->m_sessionId)) return false;
  m_resumingSession = true;
  // The stored master secret was made under this version, suite and way of derivation. A session
  // saved with TLS 1.2 and answered with TLS 1.1 is refused, not adapted.
  if (session->m_minorVersion == m_minorVersion && session->m_cipherSuite == m_cipherSuite.m_id &&
      session->m_extendedMasterSecret == m_extendedMasterSecret)
    return true;
  return failHandshake("The server resumes the session with other parameters.", kAlertIllegalParameter,
                       kFailTlsUnexpected, io);
}

// In the short handshake the server finishes first: its ChangeCipherSpec and Finished come in
// before ours go out. The new keys come from the stored master secret and the randoms of the new
// hellos. If isFullHandshake comes back true, no message has been taken and the caller goes on
// with the full handshake.
bool TlsProtocol::finishClientHandshakeForReuse(const TlsSessionInfo& session, bool& isFullHandshake, TlsIo& io) {
  const LogContextExitor context(io.log, "finishClientHandshakeForReuse");
  if (!readHandshakeMessages(true, io)) return failHandshakeIo(nullptr, kFailTlsReadHandshake, io);
  if (!m_ccsReceived) {
    if (nextMessageType() != kTlsCertificate)
      return failHandshake("Expected server certificates, but did not receive it.", kAlertUnexpectedMessage,
                           kFailTlsUnexpected, io);
    io.log.LogInfo("Server sent certificates.  Apparently it is not going to re-use the session.");
    return isFullHandshake = true;
  }
  m_serverCertificates = session.m_serverCerts;
  if (!acceptServerCertificate(io)) return false;
  m_masterSecret.secureClear();
  m_masterSecret.appendDb(session.m_masterSecret);
  if (!derive_keys(true, io)) return failHandshake("Failed to derive keys.", 0, kFailTlsInternal, io);
  installReadParams();
  if (!takeServerFinished(io)) return false;
  // The ChangeCipherSpec still goes out under the old write keys, and the Finished is the first
  // message under the new ones, so installWriteParams stands between them. Our Finished also
  // covers the server's and is therefore built after takeServerFinished.
  if (!sendChangeCipherSpec(io))
    return failHandshakeIo("Failed to send ChangeCipherSpec", kFailTlsSendChangeCipherSpec, io);
  installWriteParams();
  if (!buildFinished(true, io))
    return failHandshake("Failed to build client Finished message", 0, kFailTlsInternal, io);
  if (!sendFinished(true, io))
    return failHandshakeIo("Failed to send client Finished message.", kFailTlsSendFinished, io);
  saveSecureRenegInfo(true);
  return true;
}

// --- The server's flight --------------------------------------------------------------------------------------------

// Pins count whenever a session begins, and nobody may change in the middle of a connection.
bool TlsProtocol::acceptServerCertificate(TlsIo& io) {
  const bool hasCert = m_serverCertificates && !m_serverCertificates->m_certs.empty();
  const StringBuffer& pins = m_settings->m_tlsPinSet.getUtf8Sb();
  if (!pins.isEmpty()) {
    if (!hasCert) return failHandshake("No server certificate.", kAlertHandshakeFailure, kFailTlsUnexpected, io);
    if (!m_serverCertificates->m_certs[0]->matchesPinSet(pins, io.log))
      return failHandshake("Server certificate does not match any SPKI fingerprints in the TlsPinSet",
                           kAlertHandshakeFailure, kFailNoServerCert, io);
  }
  if (!m_renegotiating) return true;
  LogNull quiet;
  const Ref<TolvaneX509> before = getServerCert(0, quiet);
  // The whole encoding is compared, so even a renewed certificate with the same name and key is
  // refused. When no earlier certificate is known, the new one passes.
  if (before && (!hasCert || m_serverCertificates->m_certs[0]->der() != before->der()))
    return failHandshake("The server has another certificate than before the renegotiation.", kAlertBadCertificate,
                         kFailTlsUnexpected, io);
  return true;
}

// Leading zeros do not count, as a number may come padded. For 00 01 FF, first is 1 and two bytes
// remain: 16 bits less the 7 leading zeros of 01 make 9. __builtin_clz counts in 32 bits, hence
// the 24 taken off; it has no defined result for 0, hence the early return.
static uint32_t bitLength(const DataBuffer& number) {
  const std::string_view bytes = number.view();
  const size_t first = bytes.find_first_not_of('\0');
  if (first == bytes.npos) return 0;
  return uint32_t((bytes.size() - first) * 8 - size_t(__builtin_clz(uint8_t(bytes[first])) - 24));
}

// Takes the flight in its fixed order. isNext reads and looks without taking, so an optional
// message that is absent leaves the next one for the following test. After a failed read isNext
// stays false, and the next required step reports the loss through unexpected.
bool TlsProtocol::takeServerFlight(TlsIo& io) {
  bool isLost = false;  // no further message can be read
  const auto isNext = [&](uint32_t type) {
    isLost = isLost || !readHandshakeMessages(false, io);
    return !isLost && nextMessageType() == int(type);
  };
  const auto unexpected = [&](const char* why) {
    if (isLost) return failHandshakeIo(nullptr, kFailTlsReadHandshake, io);
    io.log.LogDataLong("nextHandshakeMessageType", nextMessageType());
    return failHandshake(why, kAlertUnexpectedMessage, kFailTlsUnexpected, io);
  };
  if (isNext(kTlsCertificate)) m_serverCertificates = takeMessage<TlsCertificates>();
  if (!m_serverCertificates || m_serverCertificates->m_certs.empty())
    return unexpected("Expected server certificates, but did not receive it.");
  if (!acceptServerCertificate(io)) return false;
  if (isNext(kTlsCertificateStatus)) takeAnyMessage();

  // The suite decides whether the server sends a key.
  const bool needsKey = m_cipherSuite.isDhe() || m_cipherSuite.isEcdhe();
  // Compares both ways: an ECDHE suite without the message fails, and so does an RSA suite with
  // it. A failed read under an RSA suite passes here and is reported at the ServerHelloDone.
  if (isNext(kTlsServerKeyExchange) != needsKey)
    return unexpected(needsKey ? "Expected ServerKeyExchange message, but did not receive it."
                               : "Unexpected ServerKeyExchange message.");
  if (needsKey) {
    m_serverKeyExchange = takeMessage<TlsServerKeyExchange>();
    if (m_cipherSuite.isDhe() && !m_settings->checkRsaKeySize(bitLength(m_serverKeyExchange->m_dhP), io.log))
      return failHandshake("The Diffie-Hellman group of the server is too small.", kAlertInsufficientSecurity,
                           kFailTlsUnexpected, io);
  }
  if (isNext(kTlsCertificateRequest)) m_certificateRequest = takeMessage<TlsCertificateRequest>();
  if (!isNext(kTlsServerHelloDone)) return unexpected("Expected ServerHelloDone, but did not receive it.");
  takeAnyMessage();
  if (m_handshakeQueue.empty() && m_partialHandshake.isEmpty()) return true;
  logHandshakeQueue(io.log);
  return unexpected("Received handshake messages behind the ServerHelloDone.");
}

// --- Our answer -----------------------------------------------------------------------------------------------------

bool TlsProtocol::sendClientFlight(TlsIo& io) {
  LogBase& log = io.log;
  holdFlight();
  TlsSignatureScheme scheme;
  const bool hasCert = m_certificateRequest && chooseClientSignature(scheme, log);
  if (m_certificateRequest) {
    if (log.m_verboseLogging)
      log.LogInfo(hasCert ? "Sending client-side certificate(s)..." : "Sending 0-length certificate (this is normal).");
    DataBuffer message;
    if (!buildCertificatesMessage(hasCert ? m_clientCertChain : SharedCertChain(), message, log) ||
        !sendInTranscript(message, io))
      return failHandshakeIo(hasCert ? "Failed to send client certificate." : "Failed to send 0-length certificate.",
                             kFailTlsSendClientCert, io);
  }
  DataBuffer keyExchange;
  // Building also checks the server's signature over its ephemeral key, so a wrong one stops the
  // handshake before our key exchange is sent.
  if (!buildClientKeyExchange(log) || !compileClientKeyExchange(keyExchange, log))
    return failHandshake("Failed to build ClientKeyExchange", kAlertInternalError, kFailTlsInternal, io);
  if (!sendInTranscript(keyExchange, io))
    return failHandshakeIo("Failed to send ClientKeyExchange", kFailTlsSendKeyExchange, io);
  // Marks the transcript from the ClientHello through the ClientKeyExchange, the part that an
  // extended master secret is bound to. It must be taken before computeMasterSecret and before a
  // CertificateVerify makes the transcript longer.
  m_transcriptLenAfterKeyExchange = m_handshakeMessages.getSize();
  if (!computeMasterSecret(log)) return failHandshake(nullptr, kAlertInternalError, kFailTlsInternal, io);
  if (hasCert) {
    SecretBytes privateKey;
    if (!m_clientCertChain->getPrivateKey(0, privateKey, log) || privateKey.isEmpty())
      return failHandshake("Failed to get certificate's private key for sending the CertificateVerify",
                           kAlertInternalError, kFailTlsClientKey, io);
    if (!sendCertificateVerify(privateKey, scheme, io))
      return failHandshakeIo("Failed to send client certificate verify message.", kFailTlsSendCertVerify, io);
  }
  if (!sendChangeCipherSpec(io))
    return failHandshakeIo("Failed to send ChangeCipherSpec", kFailTlsSendChangeCipherSpec, io);
  if (!derive_keys(true, io)) return failHandshake("Failed to derive keys.", 0, kFailTlsInternal, io);
  installWriteParams();
  if (!buildFinished(true, io))
    return failHandshake("Failed to build client Finished message", 0, kFailTlsInternal, io);
  return sendFinished(true, io) || failHandshakeIo("Failed to send client Finished message.", kFailTlsSendFinished, io);
}

// Serves both kinds of handshake; installReadParams must have run, or the encrypted message could
// not be read. The verify data is calculated on our side, too: a match shows that both sides have
// the same master secret and saw the same messages.
bool TlsProtocol::takeServerFinished(TlsIo& io) {
  if (!readHandshakeMessages(false, io)) return failHandshakeIo(nullptr, kFailTlsReadHandshake, io);
  const int type = nextMessageType();
  m_serverFinished = takeMessage<TlsFinished>();
  if (!m_serverFinished) {
    io.log.LogDataLong("handshakeMessageType", type);
    return failHandshake("Expected FINISHED message from server, but received something else.", kAlertUnexpectedMessage,
                         kFailTlsUnexpected, io);
  }
  DataBuffer expected;
  if (!calc_finished(false, false, expected, io))
    return failHandshake("Failed to calculate expected FINISHED verify data.", 0, kFailTlsInternal, io);
  const DataBuffer& received = m_serverFinished->m_verifyData;
  if (constantTimeEquals(expected.getData(), expected.getSize(), received.getData(), received.getSize())) return true;
  // The number in the text tells the ways apart: (1) is a resumed session, (2) a full handshake.
  return failHandshake(m_resumingSession ? "Verify data in Server FINISHED message is invalid (1)."
                                         : "Verify data in Server FINISHED message is invalid (2).",
                       kAlertHandshakeFailure, kFailTlsWrongFinished, io);
}

}  // namespace tolvane
