/*
 * Keeps the TLS settings of an object: protocol versions, allowed ciphers, pins, the smallest RSA
 * key and the client certificate. The setters turn a script's text into codes and numbers. Each
 * way to set a client certificate runs through installClientCert, whose builder adds issuers to
 * the system certificates and ends in chainWithKey. Settings pass between objects either by
 * merging, as in copyTlsSettingsFrom, or whole, as in replaceSettings; connectionSettings
 * condenses what shapes a connection into one number.
 */
#include "net/connection/cls_tls.h"

#include "core/lists/hash_slots.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/keys/public_key.h"
#include "crypto/secret.h"
#include "io/regular_file.h"
#include "pki/cert/cls_cert.h"
#include "pki/pem/cls_pem.h"

namespace tolvane {

// The names of SslProtocol, with what "or higher" and "or lower" make of them. A limit that allows everything is none.
namespace {
// plain is the shown name as put_SslProtocol leaves it: small letters, no spaces, no dots. Change
// the two together.
struct ProtocolName {
  const char *shown, *plain;
  SslProtocolCode exact, orHigher, orLower;
};
constexpr ProtocolName kProtocolNames[] = {
    {"SSL 3.0", "ssl30", kSsl30, kSslDefault, kSsl30},
    {"TLS 1.0", "tls10", kTls10, kTls10OrHigher, kTls10OrLower},
    {"TLS 1.1", "tls11", kTls11, kTls11OrHigher, kTls11OrLower},
    {"TLS 1.2", "tls12", kTls12, kTls12OrHigher, kTls12},
};
}  // namespace

void _clsTls::put_SslProtocol(const XString& name) {
  StringBuffer text(name.getUtf8());
  text.toLowerCase();
  text.removeWhitespace();
  text.removeChar('.');
  std::string_view version = text.view();
  const auto cut = [&](std::string_view suffix) {
    if (!version.ends_with(suffix)) return false;
    version.remove_suffix(suffix.size());
    return true;
  };
  // "TLS 1.2 or higher" has become tls12orhigher by now; the cut leaves tls12 to be found in the
  // table.
  const bool orHigher = cut("orhigher"), orLower = !orHigher && cut("orlower");
  const bool allowsAll = version.empty() || version == "default" || orLower;
  // A name from later times is no wish for old versions.
  SslProtocolCode code = allowsAll ? kSslDefault : kTls12OrHigher;
  // A known name overrides the fallback. tls13 isn't in the table and stays at TLS 1.2 or higher,
  // while tls13orlower stays at the default.
  for (const ProtocolName& known : kProtocolNames) {
    if (version == known.plain) code = orHigher ? known.orHigher : orLower ? known.orLower : known.exact;
  }
  write(m_sslProtocol, code);
}

void _clsTls::get_SslProtocol(XString& out) {
  const int32_t code = read(m_sslProtocol);
  out.setFromUtf8("DEFAULT");
  // "SSL 3.0 or higher" is stored as the default as well, so it reads back as DEFAULT.
  if (code == kSslDefault) return;
  for (const ProtocolName& known : kProtocolNames) {
    if (code != known.exact && code != known.orHigher && code != known.orLower) continue;
    out.setFromUtf8(known.shown);
    if (code != known.exact) out.appendUtf8(code == known.orHigher ? " or higher" : " or lower");
  }
}

void _clsTls::put_SslAllowedCiphers(const XString& ciphers) {
  const CritSecExitor lock(this);
  m_sslAllowedCiphers.copyFromX(ciphers);
  m_sslAllowedCiphers.toLowerCase();
  uint32_t keyBits = UINT32_MAX;  // of several sizes the smallest counts
  std::string_view rest = m_sslAllowedCiphers.view();
  // The last word has no comma after it: comma is npos then, nothing more is removed and the loop
  // ends. A list with rsa2048 and rsa1024 gives 1024.
  for (size_t comma = 0; comma != rest.npos; rest.remove_prefix(comma == rest.npos ? 0 : comma + 1)) {
    comma = rest.find(',');
    const std::string_view word = trimmedView(rest.substr(0, comma));
    if (word == "rsa512") keyBits = std::min(keyBits, 512u);
    if (word == "rsa1024") keyBits = std::min(keyBits, 1024u);
    if (word == "rsa2048") keyBits = std::min(keyBits, 2048u);
  }
  if (keyBits != UINT32_MAX) m_minRsaKeyBits = keyBits;
}

void _clsTls::get_TlsVersion(XString& out) {
  const CritSecExitor lock(this);
  out.setFromSbUtf8(m_tlsVersion);
}

void _clsTls::get_TlsCipherSuite(XString& out) {
  const CritSecExitor lock(this);
  out.setFromSbUtf8(m_tlsCipherSuite);
}

void _clsTls::setNegotiated(const char* version, const char* cipherSuite) {
  const CritSecExitor lock(this);
  m_tlsVersion.setString(version);
  m_tlsCipherSuite.setString(cipherSuite);
}

bool _clsTls::checkRsaKeySize(uint32_t bits, LogBase& log) const {
  // Takes no lock, so the caller must hold the object's. A key of just the minimum size passes.
  if (bits >= m_minRsaKeyBits) return true;
  log.LogError("RSA key size is too small.");
  log.LogDataUint32("minAcceptableRsaSize", m_minRsaKeyBits);
  log.LogDataUint32("tooSmallKeySize", bits);
  return false;
}

void _clsTls::copyTlsSettingsFrom(_clsTls& other) {
  // Everything is read from other before this object's lock is taken, so that the two needn't be
  // held at once.
  XString ciphers, pins;
  other.get_SslAllowedCiphers(ciphers);
  other.get_TlsPinSet(pins);
  const uint32_t keyBits = other.read(other.m_minRsaKeyBits);
  const int32_t protocol = other.read(other.m_sslProtocol);
  const bool mustVerify = other.get_RequireSslCertVerify();
  SharedCertChain chain = other.getClientCertChain();
  const CritSecExitor lock(this);
  // The key size goes with the cipher list, since put_SslAllowedCiphers may have derived it from
  // there. If other has a list, its size counts even when smaller; without one it can only raise
  // the minimum: 1024 doesn't replace 2048.
  if (!ciphers.isEmpty() || keyBits > m_minRsaKeyBits) m_minRsaKeyBits = keyBits;
  if (!ciphers.isEmpty()) m_sslAllowedCiphers.copyFromX(ciphers);
  if (!pins.isEmpty()) m_tlsPinSet.copyFromX(pins);
  if (protocol != kSslDefault) m_sslProtocol = protocol;
  // Merging can turn the check on but not off.
  if (mustVerify) m_requireSslCertVerify = true;
  if (chain) m_clientCertChain = std::move(chain);
}

// Unlike copyTlsSettingsFrom it also takes over empty and default values. by isn't locked here, so
// nobody may change it meanwhile. Time-outs, the local address and m_sshWay stay as they are.
void _clsTls::replaceSettings(const _clsTls& by) {
  const CritSecExitor lock(this);
  copySocksSettingsFrom(by);
  copyProxySettingsFrom(by);
  m_sslAllowedCiphers.copyFromX(by.m_sslAllowedCiphers);
  m_minRsaKeyBits = by.m_minRsaKeyBits;
  m_sslProtocol = by.m_sslProtocol;
  m_tlsPinSet.copyFromX(by.m_tlsPinSet);
  m_requireSslCertVerify = by.m_requireSslCertVerify;
  m_clientCertChain = by.m_clientCertChain;
}

ConnectionSettings _clsTls::connectionSettings() {
  const CritSecExitor lock(this);
  ConnectionSettings all{1, m_clientCertChain};
  // Order counts: through the multiplication a host name weighs differently as HTTP proxy than as
  // SOCKS proxy. Equal settings give equal numbers, but as this is a hash, equal numbers are no
  // proof of equal settings. The certificate chain isn't mixed in; it travels beside the number.
  const auto add = [&](uint64_t value) { all.number = (all.number ^ value) * 0x9E3779B97F4A7C15; };
  for (const XString* text : {&m_httpProxyHostname, &m_httpProxyAuthMethod, &m_httpProxyUsername, &m_httpProxyDomain,
                              &m_socksHostname, &m_socksUsername, &m_sslAllowedCiphers, &m_tlsPinSet})
    add(hashText(text->view()));
  add(hashText(m_httpProxyPassword.view()));
  add(hashText(m_socksPassword.view()));
  add(hashText(m_clientIpAddress.view()));
  for (const uint64_t value :
       {uint64_t(m_httpProxyPort), uint64_t(m_useIEProxy), uint64_t(m_httpProxyForHttp), uint64_t(m_socksPort),
        uint64_t(m_socksVersion), uint64_t(m_clientPort), uint64_t(m_sslProtocol), uint64_t(m_requireSslCertVerify),
        uint64_t(m_minRsaKeyBits), m_sshWay.number()})
    add(value);
  return all;
}

// The client certificate.

bool _clsTls::installClientCert(const char* method, auto build) {
  MethodFrame frame(*this, method);
  // The former chain goes first, so after a failed build there is no client certificate rather
  // than the old one.
  m_clientCertChain = {};
  m_clientCertChain = SharedCertChain::adopt(build(frame.log));
  if (!m_clientCertChain) return false;
  closeAllConnectionsHook();
  return frame.done(true);
}

bool _clsTls::SetSslClientCert(ClsCert* cert) {
  return installClientCert("SetSslClientCert", [&](LogBase& log) {
    return checkObjectArg(cert, log) ? buildSslClientCertChain(*cert, *getSystemCerts(), log) : nullptr;
  });
}

bool _clsTls::SetSslClientCertPem(const XString& pemOrPath, const XString& password) {
  return installClientCert("SetSslClientCertPem", [&](LogBase& log) {
    return buildSslClientCertChainPem(pemOrPath, password, *getSystemCerts(), log);
  });
}

bool _clsTls::SetSslClientCertPfx(const XString& path, const XString& password) {
  return installClientCert("SetSslClientCertPfx", [&](LogBase& log) {
    return buildSslClientCertChainPfx(path, password, *getSystemCerts(), log);
  });
}

// Others than these curves are not offered in a handshake, and no PSS either, so the peer would not take them.
static bool hasKeyForTls(const TolvaneX509& cert, LogBase& log) {
  _qxPublicKey key;
  if (cert.allowsOnlyPss() || !cert.loadPublicKey(key, log)) return false;
  const _qxEccKey* const ecc = key.getEccKey();
  return ecc ? ecc->m_curve.m_name.equals("secp256r1") || ecc->m_curve.m_name.equals("secp384r1") : key.isRsa();
}

// The last step of all three builders. cert may be null, as when a PEM text holds no certificate,
// and the log tells that case from a missing key. The caller owns the chain that comes back.
static ClsCertChain* chainWithKey(Certificate* cert, SystemCerts& known, LogBase& log) {
  if (!cert || !cert->hasPrivateKey()) {
    log.LogError(cert ? "The certificate has no private key." : "There is no certificate.");
    return nullptr;
  }
  if (!hasKeyForTls(cert->x509(), log)) {
    log.LogError(
        "For TLS the certificate must have a key of RSA (not for PSS alone), P-256 or P-384: with others handshakes "
        "would fail.");
    return nullptr;
  }
  return ClsCertChain::constructCertChain(*cert, known, false, log);
}

ClsCertChain* buildSslClientCertChain(ClsCert& cert, SystemCerts& known, LogBase& log) {
  Ref<SystemCerts> issuers;
  {
    // The lock is held just to fetch the issuers; the reference keeps them alive for the merge
    // after it.
    const CritSecExitor lock(&cert);
    issuers = Ref(cert.getSystemCerts());
  }
  known.mergeSysCerts(*issuers, log);
  return chainWithKey(cert.getCertificate().get(), known, log);
}

ClsCertChain* buildSslClientCertChainPem(const XString& pemOrPath, const XString& password, SystemCerts& known,
                                         LogBase& log) {
  XString text;
  text.setSecureX(true);
  if (pemOrPath.containsSubstringUtf8("BEGIN")) {
    text.copyFromX(pemOrPath);
  } else if (!mayBeReadAsText(pemOrPath.getUtf8(), log) || !text.loadTextFile(pemOrPath.getUtf8(), "utf-8", &log)) {
    return nullptr;
  }
  const auto pem = Ref<ClsPem>::adopt(ClsPem::createNew());
  if (!pem || !pem->loadPem(text.view(), password, nullptr, log)) return nullptr;
  // Must come before the search below, which goes by hasPrivateKey.
  pem->attachPrivateKeys(log);
  known.mergeSysCerts(*pem->getSystemCerts(), log);
  // The first certificate with a key wins, wherever it stands: if the issuer comes first and the
  // client's own second, the second is used. A null reference ends the loop.
  for (int i = 0; const Ref<Certificate> cert = pem->getCertificate(i); ++i) {
    if (cert->hasPrivateKey()) return chainWithKey(cert.get(), known, log);
  }
  // No certificate has a key here, so this call only serves to log the reason and returns null.
  return chainWithKey(pem->getCertificate(0).get(), known, log);
}

ClsCertChain* buildSslClientCertChainPfx(const XString& path, const XString& password, SystemCerts& known,
                                         LogBase& log) {
  SecretBytes bytes;
  Ref<Certificate> own;
  // One call both adds the file's certificates to known and fills own; if own stays null,
  // chainWithKey reports it.
  if (!bytes.loadFileX(path, log) || !known.addPfxSource(bytes, password, &own, log)) return nullptr;
  return chainWithKey(own.get(), known, log);
}

}  // namespace tolvane
