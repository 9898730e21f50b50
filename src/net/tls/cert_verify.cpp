// Proofs of possession: the server's signature under its ephemeral key, the client's CertificateVerify.
#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/public_key.h"
#include "net/connection/cls_tls.h"
#include "net/tls/handshake_signatures.h"
#include "net/tls/tls_protocol.h"

namespace tolvane {

// Checks that the ephemeral key was signed with the key of the server's certificate.
// composeVerifyData gives the hash that the server must have signed, and verifyHandshakeHash
// compares it with the signature in the message.
bool TlsProtocol::verifyServerKeyExchange(LogBase& log) {
  const LogContextExitor context(log, "verifyServerKeyExchange");
  if (!m_serverKeyExchange) return refuse("No server key exchange.", log);
  const TlsServerKeyExchange& message = *m_serverKeyExchange;
  _qxPublicKey key;
  if (!getServerCertPublicKey(key, log)) return refuse("Failed to get the server cert's public key.", log);
  // The cipher suite decides which kind of key the certificate must have; a certificate of the
  // other kind ends the handshake, however good its signature.
  const bool isEcdsa = m_cipherSuite.m_keyExchange == kKxEcdheEcdsa;
  if (isEcdsa && !key.isEcc()) return refuse("Unable to parse ECC public key.", log);
  if (!isEcdsa && !key.isRsa()) return refuse("Unable to parse RSA public key.", log);
  if (key.isRsa() && !m_settings->checkRsaKeySize(key.getRsaKey()->getModulusBitLen(), log)) return false;

  const uint32_t signature = isEcdsa ? kTlsEcdsa : kTlsRsa;
  // The scheme must fit the suite and be one that was offered. If an ECDSA suite comes with a
  // message that names RSA, no entry can equal both, so it is refused.
  const auto isUsed = [&](const TlsSignatureScheme& offered) {
    return offered.signature == signature && offered.signature == message.m_sigAlg && offered.hash == message.m_hashAlg;
  };
  // Only from TLS 1.2 on, minor version 3, does the message name its hash and signature. Before
  // that the version fixes them, and there is nothing to compare.
  if (m_minorVersion >= 3 && std::ranges::none_of(kOfferedSignatures, isUsed)) {
    log.LogDataUint32("sigAlg", message.m_sigAlg);
    return refuse("Unsupported kex signature algorithm.", "hashAlg", message.m_hashAlg, log);
  }
  DataBuffer hash;
  int hashId;
  if (!composeVerifyData(signature, hash, hashId, log)) return false;
  return verifyHandshakeHash(hash, hashId, message.m_signature, key, log) ||
         refuse("Server key exchange signature was not valid.", log);
}

// --- CertificateVerify ----------------------------------------------------------------------------------------------

bool TlsProtocol::chooseClientSignature(TlsSignatureScheme& chosen, LogBase& log) const {
  // Without a chain or a first certificate the result is a plain false, with no message from here.
  const Ref<Certificate> cert = m_clientCertChain ? m_clientCertChain->getCertificate(0) : Ref<Certificate>();
  _qxPublicKey key;
  if (!cert || !cert->x509().loadPublicKey(key, log)) return false;
  // The server's request must have been received before this is called.
  const TlsCertificateRequest& request = *m_certificateRequest;
  const uint8_t signature = key.isRsa() ? kTlsRsa : kTlsEcdsa;
  const auto isTaken = [&](const TlsSignatureScheme& scheme) {
    constexpr char kCurveKeys = 64;
    if (scheme.signature != signature) return false;
    // Older requests list kinds of keys but no hashes, so the first offered scheme for the key is
    // taken. An RSA key passes without a look at the list.
    if (m_minorVersion < 3) return key.isRsa() || request.m_keyTypes.find(kCurveKeys) != std::string::npos;
    return std::ranges::any_of(request.m_signaturePairs, [&](const auto& pair) {
      return pair.m_sigAlg == signature && pair.m_hashAlg == scheme.hash;
    });
  };
  // The order of kOfferedSignatures decides, not that of the server: if the server names two
  // hashes for RSA, the one that stands first in our own table wins.
  const auto* const best = std::ranges::find_if(kOfferedSignatures, isTaken);
  if (best == std::end(kOfferedSignatures))
    return refuse("The server takes no client certificate with a key of this kind, so it gets none.", log);
  chosen = *best;
  return true;
}

bool TlsProtocol::sendCertificateVerify(const DataBuffer& privateKeyDer, TlsSignatureScheme scheme, TlsIo& io) {
  LogBase& log = io.log;
  const LogContextExitor context(log, "sendCertificateVerify");
  if (log.m_verboseLogging) log.LogInfo("Sending ClientCertVerify message...");
  _qxPublicKey key;
  // The scheme was chosen by the certificate, so a private key of the other kind could not make
  // the signature that the message announces.
  if (!key.loadAnyDer(privateKeyDer, log) || !key.isPrivateKey() || key.isRsa() != (scheme.signature == kTlsRsa))
    return refuse("The private key does not belong to the client certificate.", log);
  if (key.isRsa() && !m_settings->checkRsaKeySize(key.getRsaKey()->getModulusBitLen(), log))
    return refuse("RSA key size verification failure.", log);
  const bool isTls12 = m_minorVersion >= 3;
  const int hashId = isTls12 ? hashIdOf(scheme.hash) : int{kHashSslHandshake};
  DataBuffer hash, signature;
  // The hash covers the handshake up to now, so it must be made before this message is appended to
  // m_handshakeMessages below.
  if (!calcCertVerify(true, hashId, hash, log)) return refuse("Failed to calculate the cert verify hash.", log);
  if (!signHandshakeHash(hash, hashId, key, signature, log)) return refuse("Failed to sign.", log);
  if (log.m_verboseLogging) log.LogDataUint32("signatureSize", signature.getSize());

  DataBuffer message;
  // The type takes the top byte and the length the other three. A signature of 256 bytes makes a
  // body of 260 in TLS 1.2, with two bytes for the scheme and two for the size, and of 258 before
  // it.
  message.appendUint32_be(kTlsCertificateVerify << 24 | ((isTls12 ? 4 : 2) + signature.getSize()));
  if (isTls12) {
    message.appendChar(scheme.hash);
    message.appendChar(scheme.signature);
  }
  message.appendUint16_be(uint16_t(signature.getSize()));
  message.appendDb(signature);
  // The message joins the transcript as well, because the Finished messages cover it.
  return m_handshakeMessages.appendDb(message) && sendHandshakeMessages(message, io);
}

// Proves that the client has the private key of the certificate it sent. Whether that certificate
// is acceptable at all is not decided here. Every failure goes through fail, which passes on the
// alert for the peer.
bool TlsProtocol::svrProcessCertificateVerify(TlsIo& io) {
  LogBase& log = io.log;
  const LogContextExitor context(log, "svrProcessCertificateVerify");
  const auto fail = [&](const char* why, uint32_t alert) { return failHandshake(why, alert, kFailTlsCertVerify, io); };
  const Ref<TlsCertificateVerify> message = takeMessage<TlsCertificateVerify>();
  if (!message) return fail("Expected CertifificateVerify, but did not receive it..", kAlertUnexpectedMessage);
  int hashId = kHashSslHandshake;
  if (m_minorVersion >= 3) {
    hashId = hashIdOf(message->m_hashAlg);
    // Narrower than what this side signs with as a client: RSA with SHA-1 or SHA-256, and nothing
    // else.
    if ((hashId != kHashSha1 && hashId != kHashSha256) || message->m_sigAlg != kTlsRsa) {
      log.LogDataUint32("unsupportedHashAlg", message->m_hashAlg);
      return fail(nullptr, kAlertUnexpectedMessage);
    }
  }
  DataBuffer hash;
  if (!calcCertVerify(false, hashId, hash, log))
    return fail("Failed to calculate the certificate verify message.", kAlertUnexpectedMessage);
  if (!m_clientCertificates || m_clientCertificates->m_certs.empty())
    return fail("Unable to check CertificateVerify message: did not receive client certificate.",
                kAlertUnexpectedMessage);
  _qxPublicKey key;
  // The client's own certificate comes first in the list, before those of its issuers.
  if (!m_clientCertificates->m_certs[0]->loadPublicKey(key, log))
    return fail("Failed to get public key from client certificate.", kAlertCertificateUnknown);
  // Needed besides the test of m_sigAlg, since messages before TLS 1.2 name no scheme and the key
  // itself has not been looked at yet.
  if (!key.isRsa()) return fail("Non-RSA keys not supported.", kAlertCertificateUnknown);
  if (!m_settings->checkRsaKeySize(key.getRsaKey()->getModulusBitLen(), log))
    return fail(nullptr, kAlertInsufficientSecurity);
  if (!verifyHandshakeHash(hash, hashId, message->m_signature, key, log)) {
    log.LogError(
        "It is likely the wrong certificate, and thus the wrong public key was used to unsign/verify this signature.");
    return fail("CertificateVerify signature is invalid.", kAlertBadCertificate);
  }
  if (log.m_verboseLogging) log.LogInfo("CertificateVerify signature is valid.");
  return true;
}

}  // namespace tolvane
