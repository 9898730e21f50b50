// The handshake in the role of the server. It is always a full one: sessions are not resumed.
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/dh/dh.h"
#include "crypto/keys/public_key.h"
#include "crypto/random/random.h"
#include "crypto/rsa/rsa.h"
#include "net/connection/cls_tls.h"
#include "net/tls/tls_protocol.h"

namespace tolvane {
namespace {

// The steps up to the client's Finished.
class ServerHandshake {
 public:
  // Holds references only, so tls and io must outlive this object; serverHandshake2 keeps it on
  // its own stack. m_log is the log inside io.
  ServerHandshake(TlsProtocol& tls, TlsIo& io) : m_tls(tls), m_io(io), m_log(io.log) {}

  // These five steps run in this order, and a false from one ends the handshake. Keys are derived
  // and reading is switched over between the last two.
  bool svrReadClientHello(bool renegotiating);
  bool svrChooseProtocolVersion();
  bool sendServerFlight(_clsTls& settings);
  bool takeClientFlight();
  bool takeClientFinished();

 private:
  // Its result becomes the result of the step. The text may be null where the failed call was
  // given the log itself.
  bool fail(const char* why, uint32_t alert, uint32_t reason) { return m_tls.failHandshake(why, alert, reason, m_io); }
  bool checkRenegotiationInfo(bool renegotiating);
  bool svrProcessCertificate();
  bool svrProcessClientKeyExchange();
  bool decryptPremaster();
  bool agreeOnPremaster();

  TlsProtocol& m_tls;
  TlsIo& m_io;
  LogBase& m_log;
};

// --- The client's hello ---------------------------------------------------------------------------------------------

bool ServerHandshake::svrReadClientHello(bool renegotiating) {
  const LogContextExitor context(m_log, "svrReadClientHello");
  if (!m_tls.readHandshakeMessages(false, m_io))
    return m_tls.failHandshakeIo("Failed to receive ClientHello.", kFailTlsClientHello, m_io);
  const Ref<TlsClientHello> hello = m_tls.takeMessage<TlsClientHello>();
  // A type of 0 or more means that another message is queued. The client has to wait for our
  // answer, so its hello must stand alone.
  if (!hello || m_tls.nextMessageType() >= 0)
    return fail("Expected ClientHello but did not receive it.", kAlertUnexpectedMessage, kFailTlsClientHello);
  // From here on the old session is over.
  m_tls.m_handshakeComplete = false;
  m_tls.clearHandshakeMessages();
  m_tls.m_clientHello = hello;
  return checkRenegotiationInfo(renegotiating);
}

// The first hello has nothing to refer to. A later one must prove that it comes from the same client: else somebody
// could put words of his own before those of another one.
bool ServerHandshake::checkRenegotiationInfo(bool renegotiating) {
  const TlsClientHello& hello = *m_tls.m_clientHello;
  const DataBuffer none;
  // On a first handshake the expected value is empty, so bytes in the hello's field make it fail.
  // Later it must equal the client's verify data of the previous handshake. isMissing tells an
  // absent field from an empty one, which the comparison alone could not do.
  const DataBuffer& expected = renegotiating ? m_tls.m_clientVerifyData : none;
  const bool isMissing = renegotiating && (!hello.m_hasRenegotiationInfo || hello.m_beginsAnew);
  if (!isMissing && hello.m_renegotiationInfo.equals(expected)) {
    if (renegotiating) m_log.LogInfo("Client renegotiation verify data is correct.");
    return true;
  }
  m_log.LogDataUint32("receivedVerifyDataSize", hello.m_renegotiationInfo.getSize());
  m_log.LogDataHexDb("receivedVerifyData", hello.m_renegotiationInfo);
  m_log.LogDataHexDb("savedClientVerifyData", m_tls.m_clientVerifyData);
  m_log.LogDataHexDb("savedServerVerifyData", m_tls.m_serverVerifyData);
  return fail("Client renegotiation verify data does not match.", kAlertHandshakeFailure, kFailTlsClientHello);
}

bool ServerHandshake::svrChooseProtocolVersion() {
  const LogContextExitor context(m_log, "svrChooseProtocolVersion");
  const TlsClientHello& hello = *m_tls.m_clientHello;
  if (hello.m_majorVersion != 3)
    return fail("Unexpected SSL/TLS major version number.", kAlertHandshakeFailure, kFailTlsClientVersion);
  // With an exact version that one is also the lower limit. If minor version 3 is required exactly
  // and the client offers 2, it fails here; with a mere minimum of 1 the same hello goes on.
  const uint32_t lowest = m_tls.m_exactVersion ? m_tls.m_reqMinorVersion : m_tls.m_minMinorVersion;
  if (hello.m_minorVersion < lowest) {
    m_log.LogDataUint32(m_tls.m_exactVersion ? "reqMinorVersion" : "minMinorVersion", lowest);
    m_log.LogDataUint32("clientMaxMinorVersion", hello.m_minorVersion);
    return fail("Server requires higher TLS version than what client can accept.", kAlertHandshakeFailure,
                kFailTlsClientVersion);
  }
  // Whoever kept its first hello from us may want the faults of the old version.
  if (hello.m_isFallback && hello.m_minorVersion < m_tls.m_reqMinorVersion)
    return fail("The client falls back to an older version without need.", kAlertInappropriateFallback,
                kFailTlsClientVersion);
  m_tls.m_majorVersion = 3;
  // An exact 2 answers an offer of 3 with 2; without it the client's own 3 is taken. The fields
  // are written after the checks, so a refused hello does not change them.
  m_tls.m_minorVersion = m_tls.m_exactVersion ? m_tls.m_reqMinorVersion : hello.m_minorVersion;
  return true;
}

// --- Our answer -----------------------------------------------------------------------------------------------------

bool ServerHandshake::sendServerFlight(_clsTls& settings) {
  if (!m_tls.buildServerHello(m_log)) return fail(nullptr, kAlertInternalError, kFailTlsServerHello);
  // serverHandshake blanked these texts at its start; the suite's name is read once the hello has
  // been built.
  settings.setNegotiated(m_tls.negotiatedVersionText(), m_tls.m_cipherSuite.m_name);
  DataBuffer flight;
  if (!m_tls.compileToServerHelloDone(flight, m_log)) return fail(nullptr, kAlertInternalError, kFailTlsInternal);
  // The Finished values cover these messages too, so the transcript gets the very bytes that are
  // sent.
  return (m_tls.m_handshakeMessages.appendDb(flight) && m_tls.sendHandshakeMessages(flight, m_io)) ||
         m_tls.failHandshakeIo("Failed to send the server's handshake messages.", kFailTlsSendServerFlight, m_io);
}

// --- The client's flight --------------------------------------------------------------------------------------------

bool ServerHandshake::svrProcessCertificate() {
  const LogContextExitor context(m_log, "handleClientCert");
  m_tls.m_clientCertificates = m_tls.takeMessage<TlsCertificates>();
  if (m_tls.m_acceptableCaDns.getCount() == 0)
    return fail("The client sent a certificate that it was not asked for.", kAlertUnexpectedMessage,
                kFailTlsUnexpected);
  return m_tls.validateCerts(*m_tls.m_clientCertificates, true, m_tls.m_settings->getSystemCerts(), m_log) ||
         fail("Client certificate not verified.", kAlertUnsupportedCertificate, kFailTlsClientCert);
}

bool ServerHandshake::takeClientFlight() {
  // ChangeCipherSpec stays forbidden until the client's key exchange has been processed. Earlier
  // there is no master secret of this handshake from which new keys could come.
  const auto readNext = [&](bool allowCcs) {
    return m_tls.readHandshakeMessages(allowCcs, m_io) || m_tls.failHandshakeIo(nullptr, kFailTlsReadHandshake, m_io);
  };
  if (!readNext(false)) return false;
  if (m_tls.nextMessageType() == kTlsCertificate) {
    if (!svrProcessCertificate() || !readNext(false)) return false;
  } else if (m_tls.nextMessageType() == kTlsCertificateUrl) {
    // The message is dropped, so m_clientCertificates is not filled by it. If a certificate was
    // requested, the check below then refuses the client.
    m_tls.takeAnyMessage();  // nothing is fetched
    if (!readNext(false)) return false;
  }
  if (!m_tls.m_clientCertificates && m_tls.m_acceptableCaDns.getCount() > 0)
    return fail("The server requires a valid client cert, but the client provided none.", kAlertHandshakeFailure,
                kFailTlsClientCert);

  if (m_tls.nextMessageType() != kTlsClientKeyExchange)
    return fail("Expected to receive the ClientKeyExchange message.", kAlertUnexpectedMessage, kFailTlsUnexpected);
  if (!svrProcessClientKeyExchange() || !readNext(true)) return false;
  // A certificate must be followed by proof that the client owns its key. A message that arrives
  // without a certificate goes the same way, so it is examined and not passed over. The second
  // read waits for ChangeCipherSpec.
  if (m_tls.m_clientCertificates || m_tls.nextMessageType() >= 0) {
    if (!m_tls.svrProcessCertificateVerify(m_io) || !readNext(true)) return false;
  }
  return m_tls.m_ccsReceived ||
         fail("Did not receive the expected ChangeCipherSpec", kAlertUnexpectedMessage, kFailTlsUnexpected);
}

bool ServerHandshake::svrProcessClientKeyExchange() {
  const LogContextExitor context(m_log, "svrProcessClientKeyExchange");
  m_tls.m_clientKeyExchange = m_tls.takeMessage<TlsClientKeyExchange>();
  // The new secret is appended below, so leftovers of an earlier handshake would end up in front
  // of it.
  m_tls.m_premasterSecret.secureClear();
  m_tls.m_premasterHasVersion = m_tls.m_cipherSuite.m_keyExchange == kKxRsa;
  const bool agreed = m_tls.m_premasterHasVersion ? decryptPremaster() : agreeOnPremaster();
  // The ephemeral keys serve one handshake. They go before the result is looked at, so a failed
  // agreement does not keep them either.
  m_tls.m_dh.reset();
  m_tls.m_ecdhKey.reset();
  return agreed && (m_tls.computeMasterSecret(m_log) || fail(nullptr, kAlertInternalError, kFailTlsKeyExchange));
}

bool ServerHandshake::agreeOnPremaster() {
  const DataBuffer& clientKey = m_tls.m_clientKeyExchange->m_exchangeKeys;
  DataBuffer& secret = m_tls.m_premasterSecret;
  if (m_tls.m_cipherSuite.isDhe()) {
    TolvaneBignum clientValue;
    return (m_tls.m_dh && clientValue.loadBytes(clientKey.getData(), clientKey.getSize()) &&
            m_tls.m_dh->find_K(clientValue) && m_tls.m_dh->m_K.appendBytes(secret)) ||
           fail("The client's Diffie-Hellman value is invalid.", kAlertIllegalParameter, kFailTlsKeyExchange);
  }
  const _qxEccKey* const own = m_tls.m_ecdhKey.get();
  _qxEccKey peer;
  // The client sends just its public point, without naming a curve, so it has to be read on the
  // curve of our own key.
  return (own && peer.loadSshPubKey(own->m_curve.m_name.getString(), clientKey, m_log) &&
          own->sharedSecret(peer, secret, m_log)) ||
         fail("Failed to load clients's ECDH public key.", kAlertIllegalParameter, kFailTlsKeyExchange);
}

// Whatever is wrong with the ciphertext, the handshake goes on in the same way and the same time. Only a wrong Finished
// at its end says no: other answers would help to decrypt.
bool ServerHandshake::decryptPremaster() {
  const Ref<Certificate> cert =
      m_tls.m_serverCertChain ? m_tls.m_serverCertChain->getCertificate(0) : Ref<Certificate>();
  // The refusals from here to the key size check concern our own certificate and key. They come
  // before the ciphertext is touched and so reveal nothing about it.
  if (!cert) return fail("No server cert chain.", kAlertInternalError, kFailTlsKeyExchange);
  _qxPublicKey key;
  if (!cert->getPrivateKey(key, m_log))
    return fail("Server certificate does not have a private key.", kAlertInternalError, kFailTlsKeyExchange);
  if (!key.isRsa()) return fail("Failed to parse RSA DER key.", kAlertInternalError, kFailTlsKeyExchange);
  if (!m_tls.m_settings->checkRsaKeySize(key.getRsaKey()->getModulusBitLen(), m_log))
    return fail(nullptr, kAlertInsufficientSecurity, kFailTlsKeyExchange);

  constexpr size_t kSize = 48;
  uint8_t fallback[kSize], secret[kSize];
  // The random substitute is made on each call, before decryption, and not just when that goes
  // wrong; otherwise the extra work would show in the time.
  fillGlobalRandomBytes(kSize, fallback);
  // The premaster begins with the version that the client offered, not the agreed one: after an
  // offer of 3.3 the bytes are 3 and 3, even if 3.1 was chosen. The other 46 stay random.
  fallback[0] = uint8_t(m_tls.m_clientHello->m_majorVersion);
  fallback[1] = uint8_t(m_tls.m_clientHello->m_minorVersion);
  Rsa2::decryptPremaster(*key.getRsaKey(), m_tls.m_clientKeyExchange->m_exchangeKeys, fallback, secret);
  m_tls.m_premasterSecret.append(secret, kSize);
  // Unlike a plain memset, this is not optimized away although the arrays are not read again.
  explicit_bzero(fallback, kSize);
  explicit_bzero(secret, kSize);
  return true;
}

bool ServerHandshake::takeClientFinished() {
  if (!m_tls.readHandshakeMessages(false, m_io))
    return m_tls.failHandshakeIo("Failed to read the HANDSHAKE_FINISHED message.", kFailTlsReadHandshake, m_io);
  // Looked up before the message is taken, so that the log can name what came in place of
  // Finished.
  const int type = m_tls.nextMessageType();
  m_tls.m_clientFinished = m_tls.takeMessage<TlsFinished>();
  if (!m_tls.m_clientFinished) {
    m_log.LogDataLong("handshakeMessageType", type);
    return fail("Expected FINISHED message from client, but received something else.", kAlertUnexpectedMessage,
                kFailTlsUnexpected);
  }
  DataBuffer expected;
  if (!m_tls.calc_finished(false, true, expected, m_io))
    return fail("Failed to calculate expected FINISHED verify data.", 0, kFailTlsInternal);
  const DataBuffer& received = m_tls.m_clientFinished->m_verifyData;
  // The comparison does not stop at the first difference, so its time does not tell how many bytes
  // were right. A wrong RSA premaster also comes to light here.
  return constantTimeEquals(expected.getData(), expected.getSize(), received.getData(), received.getSize()) ||
         fail("Verify data in client FINISHED message is invalid.", kAlertHandshakeFailure, kFailTlsWrongFinished);
}

}  // namespace

bool TlsProtocol::serverHandshake(bool renegotiating, bool clientHelloQueued, _clsTls& settings,
                                  const SharedCertChain& chain, TlsIo& io) {
  const LogContextExitor context(io.log, "serverHandshake");
  const TlsHandshakeScope scope(*this, renegotiating, io);
  if (!scope) return failHandshakeIo(nullptr, kFailTlsInternal, io);
  // Without a new chain the previous one stays in use.
  if (chain) m_serverCertChain = chain;
  settings.setNegotiated("", "");
  adoptSettings(settings);
  setProtocolVersions(m_settings->m_sslProtocol);
  m_isServer = true;
  m_lastAlertLevel = 0;
  // HelloRequest is sent only when we start the renegotiation ourselves. If the client's hello is
  // already queued, it has begun on its own and needs no invitation.
  const bool done = serverHandshake2(renegotiating, renegotiating && !clientHelloQueued, settings, io);
  m_handshakeMessages.clear();
  return done;
}

bool TlsProtocol::serverHandshake2(bool renegotiating, bool sendHelloRequest, _clsTls& settings, TlsIo& io) {
  const LogContextExitor context(io.log, "serverHandshake2");
  // A queued ClientHello already belongs to the transcript of this handshake, so its bytes must
  // stay. Otherwise the transcript starts empty.
  if (nextMessageType() != kTlsClientHello) m_handshakeMessages.clear();
  m_transcriptLenAfterKeyExchange = m_transcriptLenAtCertVerify = m_transcriptLenAtFinished = 0;
  m_closeNotifyReceived = io.sp.m_closeNotifyReceived = false;
  m_ccsReceived = m_resumingSession = m_extendedMasterSecret = false;
  if (sendHelloRequest) {
    DataBuffer helloRequest;
    // The message type is 0 and the body is empty, so type and 24-bit length together are four
    // zero bytes. It is not added to the transcript here, since the Finished hashes leave it out.
    helloRequest.appendUint32_be(kTlsHelloRequest);
    if (!sendHandshakeMessages(helloRequest, io))
      return failHandshakeIo("Failed to send HelloRequest.", kFailTlsSendServerFlight, io);
  }
  ServerHandshake handshake(*this, io);
  if (!handshake.svrReadClientHello(renegotiating)) return false;
  if (!handshake.svrChooseProtocolVersion()) return refuse("Unable to agree on a TLS protocol version.", io.log);
  if (!handshake.sendServerFlight(settings) || !handshake.takeClientFlight()) return false;
  if (!derive_keys(false, io)) return failHandshake("Failed to derive keys.", 0, kFailTlsInternal, io);
  // The client's Finished is the first record under the new keys, so reading switches before it is
  // awaited. Our sending side keeps its old state for now.
  installReadParams();
  if (!handshake.takeClientFinished()) return false;

  if (!sendChangeCipherSpec(io))
    return failHandshakeIo("Failed to send ChangeCipherSpec", kFailTlsSendChangeCipherSpec, io);
  // Must follow ChangeCipherSpec, which still travels under the old protection, and precede
  // Finished, the first record under the new one. Our Finished is built this late because its hash
  // includes the client's.
  installWriteParams();
  if (!buildFinished(false, io))
    return failHandshake("Failed to build server Finished message", 0, kFailTlsInternal, io);
  if (!sendFinished(false, io))
    return failHandshakeIo("Failed to send server Finished message.", kFailTlsSendChangeCipherSpec, io);
  // Reached by a completed handshake only; the next renegotiation is measured against the verify
  // data of this one.
  saveSecureRenegInfo(false);
  return true;
}

}  // namespace tolvane
