// Writes handshake messages, and makes what is in them: randoms, choices, ephemeral keys.
#include <algorithm>
#include <ctime>

#include "core/log/refuse.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/dh/dh.h"
#include "crypto/keys/public_key.h"
#include "crypto/random/prng.h"
#include "crypto/random/random.h"
#include "crypto/rsa/rsa.h"
#include "net/connection/cls_tls.h"
#include "net/tls/handshake_signatures.h"
#include "net/tls/tls_protocol.h"
#include "pki/certstore/trusted_roots.h"
#include "pki/x509/distinguished_name.h"
#include "pki/x509/x509_names.h"

namespace tolvane {
namespace {

constexpr uint32_t kMaxHostName = 255;

// What is appended while it lives stands behind its length, which has some bytes itself.
class Counted {
 public:
  Counted(uint32_t lengthBytes, DataBuffer& out) : m_out(out), m_lengthBytes(lengthBytes) {
    out.appendCharN(0, lengthBytes);
    m_start = out.getSize();
  }
  Counted(const Counted&) = delete;
  Counted& operator=(const Counted&) = delete;
  // The length is known only now and is written backwards from m_start, lowest byte first. With
  // three length bytes and 300 bytes of content, 2C, 01 and 00 go to m_start - 1, - 2 and - 3,
  // which reads 00 01 2C. Nested objects close from the inside out, and filling in a length leaves
  // the size alone, so the outer counts stay right. A length too big for its bytes loses its high
  // part, so callers must keep within the range.
  ~Counted() {
    uint32_t length = m_out.getSize() - m_start;
    for (uint32_t i = 1; i <= m_lengthBytes; i++, length >>= 8) {
      if (uint8_t* const at = m_out.getDataAt(m_start - i)) *at = uint8_t(length);
    }
  }

 private:
  DataBuffer& m_out;
  const uint32_t m_lengthBytes;
  uint32_t m_start;
};

// A handshake message: the type byte, three bytes of length, the body. begin writes the type while
// the argument of the base is made, so it stands ahead of the length. The message is complete when
// the object dies; two in one scope would nest.
class Message : Counted {
 public:
  Message(TlsMessageType type, DataBuffer& out) : Counted(3, begin(type, out)) {}

 private:
  static DataBuffer& begin(TlsMessageType type, DataBuffer& out) {
    out.appendChar(uint8_t(type));
    return out;
  }
};

void appendCounted(uint32_t lengthBytes, const DataBuffer& bytes, DataBuffer& out) {
  const Counted counted(lengthBytes, out);
  out.appendDb(bytes);
}

void appendExtension(TlsExtension type, std::string_view content, DataBuffer& out) {
  out.appendUint16_be(type);
  const Counted counted(2, out);
  out.append(content);
}

// Two lengths, one inside the other: 12 bytes of verify data give an inner length of 12 and an
// outer one of 13; no verify data gives 0 and 1.
void appendRenegotiationInfo(const DataBuffer& verifyData, DataBuffer& out) {
  out.appendUint16_be(kTlsRenegotiationInfo);
  const Counted content(2, out);
  appendCounted(1, verifyData, out);
}

}  // namespace

// Makes the 32 bytes of a random: four of time in seconds, then 28 from the generator. The hellos
// write it without a length, so its size must stay 32.
bool TlsProtocol::createRandom(DataBuffer& out, LogBase& log) {
  out.clear();
  return (out.appendUint32_be(uint32_t(time(nullptr))) && appendGlobalRandomBytesLog(28, out, log)) ||
         refuse("Failed to generate random bytes.", log);
}

// --- The client's messages ------------------------------------------------------------------------------------------

bool TlsProtocol::buildClientHello(const TlsSessionInfo* session, LogBase& log) {
  const Ref<TlsClientHello> hello(new TlsClientHello);
  hello->m_majorVersion = 3;
  hello->m_minorVersion = m_reqMinorVersion;
  if (!createRandom(hello->m_random, log)) return false;
  if (session) hello->m_sessionId.appendDb(session->m_sessionId);
  hello->m_compressionMethods.appendChar(0);
  for (const TlsCipherSuite* suite :
       allowedCipherSuites(m_settings->m_sslAllowedCiphers.view(), m_reqMinorVersion, log))
    hello->m_cipherSuites.appendUint16_be(suite->m_id);
  if (hello->m_cipherSuites.isEmpty()) return refuse("SslAllowedCiphers leaves no cipher suite to offer.", log);
  m_clientHello = hello;
  return true;
}

// The tests come before the first byte is written, so a refusal leaves out as it was. message and
// extensions live to the end of the method, and their lengths are filled in when it returns.
bool TlsProtocol::compileClientHello(bool renegotiating, DataBuffer& out, LogBase& log) const {
  if (!m_clientHello) return refuse("No client hello to send!", log);
  if (m_sniHostname.getSize() > kMaxHostName) return refuse("The host name is too long.", log);
  const TlsClientHello& hello = *m_clientHello;
  const Message message(kTlsClientHello, out);
  out.appendChar(uint8_t(hello.m_majorVersion));
  out.appendChar(uint8_t(hello.m_minorVersion));
  out.appendDb(hello.m_random);
  appendCounted(1, hello.m_sessionId, out);
  appendCounted(2, hello.m_cipherSuites, out);
  appendCounted(1, hello.m_compressionMethods, out);

  // Some old servers fail when an empty extension comes last.
  const Counted extensions(2, out);
  if (!m_sniHostname.isEmpty()) {
    out.appendUint16_be(kTlsServerName);
    // For the 11 bytes of "example.com" the lengths become 11 for the name, 14 for the list (type,
    // length, name) and 16 for the content. name is declared last and so closes first.
    const Counted content(2, out), names(2, out);
    out.appendChar(0);  // a host name
    const Counted name(2, out);
    out.appendSb(m_sniHostname);
  }
  appendExtension(kTlsEllipticCurves, {"\0\4\0\x17\0\x18", 6}, out);  // secp256r1, secp384r1
  appendExtension(kTlsPointFormats, {"\1\0", 2}, out);                // uncompressed
  appendExtension(kTlsStatusRequest, {"\1\0\0\0\0", 5}, out);         // OCSP
  // This extension is empty; renegotiation_info, which has at least one byte of content, follows
  // it at any version. Keep one with content at the end when adding others.
  if (hello.m_minorVersion > 0) appendExtension(kTlsExtendedMasterSecret, {}, out);
  const DataBuffer none;
  appendRenegotiationInfo(renegotiating ? m_clientVerifyData : none, out);
  if (hello.m_minorVersion >= 3) {
    out.appendUint16_be(kTlsSignatureAlgorithms);
    const Counted content(2, out), schemes(2, out);
    for (const TlsSignatureScheme& scheme : kOfferedSignatures) {
      out.appendChar(scheme.hash);
      out.appendChar(scheme.signature);
    }
  }
  return true;
}

// Serves both roles. A null chain gives a message with an empty list, a body of three zero bytes.
// One certificate of 1000 bytes makes a list of 1003 and a body of 1006. getCertDer has to append,
// since the lengths already stand in out.
bool TlsProtocol::buildCertificatesMessage(const SharedCertChain& chain, DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "buildCertificatesMessage");
  const std::vector<Ref<Certificate>> certs = chain ? chain->getCertificates() : std::vector<Ref<Certificate>>();
  if (log.m_verboseLogging) log.LogDataInt64("numCerts", int64_t(certs.size()));
  const Message message(kTlsCertificate, out);
  const Counted list(3, out);
  for (const Ref<Certificate>& cert : certs) {
    const Counted counted(3, out);
    cert->getCertDer(out);
  }
  return true;
}

// The client alone makes this secret: two bytes of version and 46 random ones, 48 in all. The
// plain secret stays in m_premasterSecret for the master secret; the encrypted one goes to
// exchangeKeys.
static bool buildClientKeyExchangeRsa(TlsProtocol& tls, DataBuffer& exchangeKeys, LogBase& log) {
  const LogContextExitor context(log, "buildClientKeyExchangeRsa");
  _qxPublicKey key;
  if (!tls.getServerCertPublicKey(key, log)) return false;
  if (!key.isRsa()) return refuse("Expected an RSA key here..", log);
  if (!tls.m_settings->checkRsaKeySize(key.getRsaKey()->getModulusBitLen(), log))
    return refuse("RSA key size is not correct.", log);
  DataBuffer& secret = tls.m_premasterSecret;
  // The version of the hello and not the one agreed on: after an offer of 3.3 and an answer of 3.1
  // the bytes are 03 03. The server can compare them with the hello that it received.
  secret.appendChar(uint8_t(tls.m_clientHello->m_majorVersion));
  secret.appendChar(uint8_t(tls.m_clientHello->m_minorVersion));
  tls.m_premasterHasVersion = true;
  return (appendGlobalRandomBytesLog(46, secret, log) &&
          Rsa2::encrypt(secret.getData(), secret.getSize(), nullptr, 0, 0, 0, Rsa2::kPkcs1, *key.getRsaKey(),
                        Rsa2::kPublicKey, true, exchangeKeys, log)) ||
         refuse("Failed to encrypt with server certificate's public key.", log);
}

// Works in the group that the server sent. create_E makes our private number and the public m_E;
// find_K joins the private one with the server's value to m_K, so it has to come second. The size
// asked of create_E follows the server's value: 256 bytes give 2048 bits.
static bool buildClientKeyExchangeDh(TlsProtocol& tls, DataBuffer& exchangeKeys, LogBase& log) {
  const LogContextExitor context(log, "buildClientKeyExchangeDh");
  const TlsServerKeyExchange& server = *tls.m_serverKeyExchange;
  TolvaneDh dh;
  TolvaneBignum serverValue;
  return dh.set_pg_bytes(server.m_dhP, server.m_dhG) &&
         serverValue.loadBytes(server.m_dhYs.getData(), server.m_dhYs.getSize()) &&
         dh.create_E(int(server.m_dhYs.getSize()) * 8, log) && dh.find_K(serverValue) &&
         dh.m_E.appendBytes(exchangeKeys) && dh.m_K.appendBytes(tls.m_premasterSecret);
}

// Both keys must lie on the curve that the server named. Our own is made anew for this handshake:
// its public point goes into the message, and the shared secret stays in m_premasterSecret.
static bool buildClientKeyExchangeECDHE(TlsProtocol& tls, DataBuffer& exchangeKeys, LogBase& log) {
  const LogContextExitor context(log, "buildClientKeyExchangeECDHE");
  const TlsServerKeyExchange& server = *tls.m_serverKeyExchange;
  const char* const curve = namedCurveName(server.m_namedCurve);
  if (!curve) return refuse("Unsupported ECDHE curve.", "namedCurveId", server.m_namedCurve, log);
  _qxEccKey own, peer;
  _qxPrngR250 prng;
  if (!own.generateNewKey_ecc(curve, prng, log)) return refuse("Failed to generate new ECC key.", log);
  if (!peer.loadSshPubKey(curve, server.m_ecPoint, log)) return refuse("Failed to load server's ECDH public key.", log);
  return own.exportPublicPoint(exchangeKeys, log) && own.sharedSecret(peer, tls.m_premasterSecret, log);
}

bool TlsProtocol::buildClientKeyExchange(LogBase& log) {
  const LogContextExitor context(log, "buildClientKeyExchange");
  m_clientKeyExchange = {};
  // The builders append to the secret, so what an earlier handshake left must go first.
  m_premasterSecret.secureClear();
  if (!m_serverHello || !m_clientHello) return refuse("Cannot build ClientKeyExchange, missing hello objects.", log);
  const Ref<TlsClientKeyExchange> message(new TlsClientKeyExchange);
  if (m_cipherSuite.m_keyExchange == kKxRsa) {
    if (!buildClientKeyExchangeRsa(*this, message->m_exchangeKeys, log)) return false;
  } else {
    m_premasterHasVersion = false;
    if (!m_serverKeyExchange) return refuse("Cannot build ClientKeyExchange, missing ServerKeyExchange", log);
    // The server's ephemeral key is tied to its certificate by this signature, so it is checked
    // before a secret is made with that key.
    if (!verifyServerKeyExchange(log)) return false;
    if (log.m_verboseLogging) log.LogInfo("Verified server key exchange.");
    const auto build = m_cipherSuite.isEcdhe() ? buildClientKeyExchangeECDHE : buildClientKeyExchangeDh;
    if (!build(*this, message->m_exchangeKeys, log)) return false;
  }
  m_clientKeyExchange = message;
  return true;
}

bool TlsProtocol::compileClientKeyExchange(DataBuffer& out, LogBase& log) const {
  if (!m_clientKeyExchange) return refuse("No ClientKeyExchange to send!", log);
  const Message message(kTlsClientKeyExchange, out);
  // An uncompressed P-256 point of 65 bytes gets the one-byte length 41 in hex; an RSA result of
  // 256 bytes gets the two bytes 01 00. A count of 0 makes Counted write no length at all.
  appendCounted(m_minorVersion == 0 ? 0 : m_cipherSuite.isEcdhe() ? 1 : 2, m_clientKeyExchange->m_exchangeKeys, out);
  return true;
}

// --- The server's messages ------------------------------------------------------------------------------------------

// The first common curve, 0 for none.
static uint32_t chooseCurve(const TlsClientHello& hello) {
  return hello.m_curveP256        ? kCurveP256
         : hello.m_curveP384      ? kCurveP384
         : hello.m_curveP521      ? kCurveP521
         : hello.m_curveSecp256k1 ? kCurveSecp256k1
                                  : 0u;
}

// Whether the client offered the suite and both sides can go through with it. A server signs with RSA only.
static bool isSuitable(const TlsCipherSuite& suite, const TlsClientHello& hello, uint32_t minorVersion) {
  if (suite.m_keyExchange == kKxEcdheEcdsa || (suite.needsTls12() && minorVersion < 3)) return false;
  // Without a common curve an ECDHE suite is passed over here, and the search goes on to suites
  // that need none, instead of failing later in addServerEcDheEx.
  if (suite.isEcdhe() && !chooseCurve(hello)) return false;
  const std::string_view offered = hello.m_cipherSuites.view();
  for (size_t i = 0; i + 1 < offered.size(); i += 2) {
    if (uint8_t(offered[i]) == suite.m_id >> 8 && uint8_t(offered[i + 1]) == (suite.m_id & 0xFF)) return true;
  }
  return false;
}

bool TlsProtocol::buildServerHello(LogBase& log) {
  const LogContextExitor context(log, "buildServerHello");
  if (!m_clientHello) return refuse("Cannot build ServerHello, no ClientHello is available.", log);
  if (m_majorVersion < 3) return refuse("SSL v2.0 not supported.", log);
  m_minorVersion = std::min(m_minorVersion, 3u);
  m_serverHello = Ref<TlsServerHello>(new TlsServerHello);
  m_serverHello->m_majorVersion = m_majorVersion;
  m_serverHello->m_minorVersion = m_minorVersion;
  if (!createRandom(m_serverHello->m_random, log)) return false;
  // We could do TLS 1.2 but go lower, so the end of the random gives way to the mark that
  // acceptServerHello looks for. The size stays the same: a mark of 8 bytes leaves 24 of the old
  // ones in front.
  if (m_reqMinorVersion >= 3 && m_minorVersion < 3) {
    m_serverHello->m_random.shorten(uint32_t(kTlsDowngradeMark.size()));
    m_serverHello->m_random.append(kTlsDowngradeMark);
  }

  const auto suites = allowedCipherSuites(m_settings->m_sslAllowedCiphers.view(), m_minorVersion, log);
  // The first hit wins, so the order of our list decides and not that of the client.
  const auto chosen = std::ranges::find_if(
      suites, [&](const TlsCipherSuite* suite) { return isSuitable(*suite, *m_clientHello, m_minorVersion); });
  if (chosen == suites.end()) return refuse("Unable to select suitable cipher suite.", log);
  m_cipherSuite = **chosen;
  m_serverHello->m_cipherSuite[0] = uint8_t(m_cipherSuite.m_id >> 8);
  m_serverHello->m_cipherSuite[1] = uint8_t(m_cipherSuite.m_id);
  if (!m_clientHello->m_compressionMethods.containsChar(0))
    return refuse("Unable to select suitable compression method.", log);
  m_extendedMasterSecret = m_clientHello->m_extendedMasterSecret && m_minorVersion > 0;
  return true;
}

// Extensions answer those of the client.
static void compileServerHello(const TlsProtocol& tls, DataBuffer& out) {
  const TlsServerHello& hello = *tls.m_serverHello;
  const Message message(kTlsServerHello, out);
  out.appendChar(uint8_t(hello.m_majorVersion));
  out.appendChar(uint8_t(hello.m_minorVersion));
  out.appendDb(hello.m_random);
  appendCounted(1, hello.m_sessionId, out);
  out.append(hello.m_cipherSuite, sizeof hello.m_cipherSuite);
  out.appendChar(hello.m_compressionMethod);

  DataBuffer extensions;
  if (tls.m_clientHello->m_hasRenegotiationInfo) {
    DataBuffer verifyData;
    verifyData.appendDb(tls.m_clientVerifyData);
    verifyData.appendDb(tls.m_serverVerifyData);
    appendRenegotiationInfo(verifyData, extensions);
  }
  if (tls.m_cipherSuite.isEcdhe() && tls.m_clientHello->m_hasPointFormats)
    appendExtension(kTlsPointFormats, {"\1\0", 2}, extensions);
  if (tls.m_extendedMasterSecret) appendExtension(kTlsExtendedMasterSecret, {}, extensions);
  // The extensions are collected apart so that, when there are none, their length is left out of
  // the message as well.
  if (!extensions.isEmpty()) appendCounted(2, extensions, out);
}

// Needs m_params complete, because the signature covers the parameters together with the randoms
// of both hellos. composeVerifyData sets hashId along with the hash; when it fails, nothing is
// signed.
static bool signServerKeyExchange(TlsProtocol& tls, LogBase& log) {
  if (!tls.m_serverCertChain) return refuse("No server cert chain.", log);
  const Ref<Certificate> cert = tls.m_serverCertChain->getCertificate(0);
  _qxPublicKey key;
  if (!cert || !cert->getPrivateKey(key, log)) return refuse("Failed to get the server certificate private key.", log);
  if (!key.isRsa()) return refuse("Non-RSA keys not supported.", log);
  if (!tls.m_settings->checkRsaKeySize(key.getRsaKey()->getModulusBitLen(), log)) return false;
  TlsServerKeyExchange& message = *tls.m_serverKeyExchange;
  if (tls.m_minorVersion >= 3) {
    message.m_hashAlg = kTlsSha256;
    message.m_sigAlg = kTlsRsa;
  }
  DataBuffer hash;
  int hashId;
  return tls.composeVerifyData(kTlsRsa, hash, hashId, log) &&
         signHandshakeHash(hash, hashId, key, message.m_signature, log);
}

static bool addServerDheEx(TlsProtocol& tls, LogBase& log) {
  const LogContextExitor context(log, "addServerDheEx");
  constexpr int kPrivateBits = 256;  // as strong as the group
  TlsServerKeyExchange& message = *tls.m_serverKeyExchange;
  // Kept in the protocol object, because our private number is needed again when the client's
  // public value arrives.
  tls.m_dh = std::make_unique<TolvaneDh>();
  if (!tls.m_dh->use_oakley_group(14) || !tls.m_dh->create_E(kPrivateBits, log) ||
      !tls.m_dh->get_pge_bytes(message.m_dhP, message.m_dhG, message.m_dhYs))
    return false;
  // Each number gets two bytes of length: with 256 bytes for the prime and the public value and
  // one for the generator, m_params has 258 + 3 + 258 = 519 bytes.
  for (const DataBuffer* number : {&message.m_dhP, &message.m_dhG, &message.m_dhYs})
    appendCounted(2, *number, message.m_params);
  return true;
}

static bool addServerEcDheEx(TlsProtocol& tls, LogBase& log) {
  const LogContextExitor context(log, "addServerEcDheEx");
  TlsServerKeyExchange& message = *tls.m_serverKeyExchange;
  message.m_namedCurve = chooseCurve(*tls.m_clientHello);
  if (!message.m_namedCurve) return refuse("Client does not support any ECC curves supported by this server.", log);
  _qxPrngR250 prng;
  tls.m_ecdhKey = std::make_unique<_qxEccKey>();
  if (!tls.m_ecdhKey->generateNewKey_ecc(namedCurveName(message.m_namedCurve), prng, log) ||
      !tls.m_ecdhKey->exportPublicPoint(message.m_ecPoint, log))
    return false;
  // With an uncompressed P-256 point m_params has 69 bytes: 03, the curve 00 17, the length 41 in
  // hex and the 65 bytes of the point.
  message.m_params.appendChar(3);  // a named curve
  message.m_params.appendUint16_be(uint16_t(message.m_namedCurve));
  appendCounted(1, message.m_ecPoint, message.m_params);
  return true;
}

// Clients look for a certificate of an authority with the same name, and some compare its bytes: those of the trusted
// root are the right ones.
static bool nameOfAuthority(const StringBuffer& text, DataBuffer& out, LogBase& log) {
  if (!DistinguishedName::dnToDer(text.getString(), out, log)) return false;
  StringBuffer values;
  // The search gets the values without the names of their attributes, so a hit may still be a
  // different name; isSameName decides that. Without a match the name as encoded from the text
  // stays, which is no failure.
  appendNameText(out.view(), {.includeNames = false}, values, log);
  const Ref<TolvaneX509> root = findTrustedRootBySubjectDN(values.view());
  if (!root || !isSameName(root->subject(), out.view())) return true;
  out.clear();
  return out.append(root->subject());
}

static bool appendCertificateRequest(TlsProtocol& tls, DataBuffer& out, LogBase& log) {
  DataBuffer names;
  for (int i = 0; i < tls.m_acceptableCaDns.getCount(); i++) {
    StringBuffer text;
    DataBuffer name;
    tls.m_acceptableCaDns.getStringAt(i, text);
    if (!nameOfAuthority(text, name, log)) {
      names.clear();  // without names clients show what they have
      break;
    }
    appendCounted(2, name, names);
  }
  // Checked before Message writes anything: the list has a two-byte length, in which 65536 would
  // read as 0.
  if (names.getSize() > 0xFFFF) return refuse("There are too many acceptable client certificate authorities.", log);
  const Message message(kTlsCertificateRequest, out);
  out.append("\2\1\2", 3);                                     // certificates with RSA and DSA keys
  if (tls.m_minorVersion >= 3) out.append("\0\4\4\1\2\1", 6);  // RSA with SHA-256 or SHA-1
  appendCounted(2, names, out);
  return true;
}

// Writes the server's first flight into one buffer, after buildServerHello has chosen the suite.
// When it returns false, out may already hold the messages before the failure, so it must not be
// sent.
bool TlsProtocol::compileToServerHelloDone(DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "compileToServerHelloDone");
  compileServerHello(*this, out);
  if (!buildCertificatesMessage(m_serverCertChain, out, log)) return false;
  if (m_cipherSuite.isDhe() || m_cipherSuite.isEcdhe()) {
    m_serverKeyExchange = Ref<TlsServerKeyExchange>(new TlsServerKeyExchange);
    // Parameters first, then the signature over them; the message below carries the same m_params
    // bytes that were signed.
    if (!(m_cipherSuite.isDhe() ? addServerDheEx : addServerEcDheEx)(*this, log) || !signServerKeyExchange(*this, log))
      return false;
    // Lives until the end of this block, so its length is filled in before the next message
    // starts.
    const Message message(kTlsServerKeyExchange, out);
    out.appendDb(m_serverKeyExchange->m_params);
    if (m_minorVersion >= 3) {
      out.appendChar(uint8_t(m_serverKeyExchange->m_hashAlg));
      out.appendChar(uint8_t(m_serverKeyExchange->m_sigAlg));
    }
    appendCounted(2, m_serverKeyExchange->m_signature, out);
  }
  if (m_acceptableCaDns.getCount() > 0 && !appendCertificateRequest(*this, out, log)) return false;
  const Message done(kTlsServerHelloDone, out);
  return true;
}

}  // namespace tolvane
