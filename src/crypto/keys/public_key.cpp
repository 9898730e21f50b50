// The key holder: what it holds, and the writers, which hand over to the key's own.
#include "crypto/keys/public_key.h"

#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/ssh_wire.h"
#include "crypto/rsa/rsa.h"
#include "crypto/secret.h"

namespace tolvane {

_qxPublicKey* _qxPublicKey::createNew() { return new (std::nothrow) _qxPublicKey; }

void _qxPublicKey::clear() {
  m_rsa.reset();
  m_dsa.reset();
  m_ecc.reset();
  m_ed25519.reset();
  m_comment.clear();
}

bool _qxPublicKey::keepIf(bool loaded) {
  if (!loaded) clear();
  return loaded;
}

bool _qxPublicKey::createKeyOfType(int type) {
  clear();
  if (type == kRsa) m_rsa.reset(rsa_key::createNew());
  if (type == kDsa) m_dsa.reset(dsa_key::createNew());
  if (type == kEcc) m_ecc.reset(_qxEccKey::createNew());
  if (type == kEd25519) m_ed25519.reset(new (std::nothrow) _qxEd25519);
  return !isEmpty();
}

bool _qxPublicKey::copyFromPubKey(const _qxPublicKey& other, LogBase&) {
  if (&other == this) return true;
  if (!createKeyOfType(other.getKeyType())) return other.isEmpty() && m_comment.setStringSb(other.m_comment);
  if (m_rsa) return keepIf(other.copyRsaTo(*m_rsa));
  if (m_dsa) return keepIf(other.copyDsaTo(*m_dsa));
  if (m_ecc) return keepIf(other.copyEccTo(*m_ecc));
  return keepIf(m_ed25519->m_public.appendDb(other.m_ed25519->m_public) &&
                m_ed25519->m_private.appendDb(other.m_ed25519->m_private));
}

bool _qxPublicKey::copyRsaTo(rsa_key& key) const { return m_rsa && key.copyFrom(*m_rsa); }
bool _qxPublicKey::copyDsaTo(dsa_key& key) const { return m_dsa && key.copyFrom(*m_dsa); }
bool _qxPublicKey::copyEccTo(_qxEccKey& key) const { return m_ecc && key.copyFrom(*m_ecc); }

bool _qxPublicKey::setEd25519Key(const uint8_t* public32, const uint8_t* private32, const char* comment) {
  clear();
  if (!public32 || !private32 || !createKeyOfType(kEd25519)) return false;
  uint8_t ownPublic[kEd25519KeyBytes];  // a signature made with a foreign one would give the private half away
  ed25519PublicKey(private32, ownPublic);
  return keepIf(m_ed25519->m_public.append(ownPublic, kEd25519KeyBytes) &&
                m_ed25519->m_private.append(private32, kEd25519KeyBytes) && m_comment.append(comment));
}

int _qxPublicKey::getKeyType() const {
  return m_rsa ? kRsa : m_dsa ? kDsa : m_ecc ? kEcc : m_ed25519 ? kEd25519 : kEmpty;
}

const char* _qxPublicKey::getKeyTypeName() const {
  return m_rsa ? "rsa" : m_dsa ? "dsa" : m_ecc ? "ecc" : m_ed25519 ? "ed25519" : "empty";
}

bool _qxPublicKey::isPrivateKey() const {
  return (m_rsa && m_rsa->isPrivate()) || (m_dsa && m_dsa->isPrivate()) || (m_ecc && m_ecc->isPrivate()) ||
         (m_ed25519 && m_ed25519->isPrivate());
}

int _qxPublicKey::getBitLength() const {
  if (m_ed25519) return kEd25519KeyBytes * 8;
  return int(m_rsa ? m_rsa->getModulusBitLen() : m_dsa ? m_dsa->getBitLength() : m_ecc ? m_ecc->getBitLength() : 0);
}

_qxKeyBase* _qxPublicKey::getKeyBase() const {
  if (m_rsa) return m_rsa.get();
  if (m_dsa) return m_dsa.get();
  return m_ecc.get();
}

bool _qxPublicKey::keyAttributesText(StringBuffer& out, LogBase& log) const {
  return !getKeyBase() || getKeyBase()->keyAttributesToText(out, log);
}

bool _qxPublicKey::setKeyAttributes(const char* text, LogBase& log) {
  return !getKeyBase() || getKeyBase()->setKeyAttributes(text, log);
}

bool _qxPublicKey::getFingerprint(StringBuffer& out, LogBase& log) const {
  out.clear();
  if (m_rsa) return Rsa2::sshFingerprint(*m_rsa, out);
  if (m_dsa) return sshDssFingerprint(*m_dsa, out);
  if (m_ecc) return m_ecc->sshFingerprint(out, log);
  if (m_ed25519) return sshFingerprintText("ssh-ed25519", 0, m_ed25519->m_public.view(), out);
  return refuse("No public key.", log);
}

// An AlgorithmIdentifier holds the identifier alone.
static bool writeEd25519(const _qxEd25519& key, bool asPrivate, DataBuffer& out) {
  static constexpr std::string_view kAlgorithm = "\x06\x03\x2B\x65\x70", kSeedHeader = "\x04\x20";
  if (!asPrivate) return _qxKeyBase::writePublicKeyInfo(kAlgorithm, key.m_public.view(), out);
  SecretBytes octets(kSeedHeader);
  return octets.append(key.m_private.view()) && _qxKeyBase().writePrivateKeyInfo(kAlgorithm, octets.view(), out);
}

bool _qxPublicKey::toPubKeyDer(bool shortForm, DataBuffer& out, LogBase& log) const {
  out.clear();
  if (m_rsa) return shortForm ? m_rsa->toRsaPkcs1PublicKeyDer(out, log) : m_rsa->toRsaPkcs8PublicKeyDer(out, log);
  if (m_dsa) return m_dsa->toDsaPkcs8PublicKeyDer(out, log);
  if (m_ecc) return m_ecc->toPublicKeyDer_shortFmt(out, log);  // few programs read a curve that is spelled out
  if (m_ed25519) return writeEd25519(*m_ed25519, false, out);
  return refuse("No public key.", log);
}

// For the text forms that DSA and Ed25519 lack.
static bool refuseTextForm(const _qxPublicKey& key, const char* whenEmpty, LogBase& log) {
  if (key.isEd25519()) return refuse("An Ed25519 key is written as DER or PEM only.", log);
  return refuse(key.isDsa() ? "JWK format for DSA is not yet defined." : whenEmpty, log);
}

bool _qxPublicKey::toPublicKeyPem(bool shortForm, StringBuffer& out, LogBase& log) const {
  if (m_rsa) return m_rsa->toRsaPublicKeyPem(shortForm, out, log);
  if (m_dsa) return m_dsa->toDsaPublicKeyPem(out, log);
  DataBuffer der;
  if (!toPubKeyDer(shortForm, der, log)) return false;
  derToPem("PUBLIC KEY", der, out);
  return true;
}

bool _qxPublicKey::toPubKeyJwk(bool thumbprintOrder, StringBuffer& out, LogBase& log) const {
  out.clear();
  if (m_rsa) return m_rsa->toRsaPublicKeyJwk(thumbprintOrder, out, log);
  if (m_ecc) return m_ecc->toEccPublicKeyJwk(thumbprintOrder, out, log);
  return refuseTextForm(*this, "No public key.", log);
}

bool _qxPublicKey::toPubKeyXml(StringBuffer& out, LogBase& log) const {
  out.clear();
  if (m_rsa) return m_rsa->toRsaPublicKeyXml(out, log);
  if (m_dsa) return m_dsa->toXml(false, out, log);
  if (m_ecc) return m_ecc->toEccPublicKeyXml(out, log);
  return refuseTextForm(*this, "No public key.", log);
}

bool _qxPublicKey::getJwkThumbprint(const char* hashName, StringBuffer& out, LogBase& log) const {
  out.clear();
  StringBuffer jwk;
  if (!toPubKeyJwk(true, jwk, log)) return false;
  const NamedAlgorithm hashId = hashIdFromLooseName(hashName);
  if (!checkHashName(hashId, log)) return false;
  if (!hashEngineFor(hashId)) return refuse("This hash algorithm is not available.", "hashAlgorithm", hashName, log);
  DataBuffer digest;
  hashBytesToDb(jwk.getString(), jwk.getSize(), hashId, digest);
  return digest.encodeDB("base64url", out);
}

bool _qxPublicKey::checkPrivate(LogBase& log) const {
  return isPrivateKey() || refuse(isEmpty() ? "No private key." : "This is a public key, not a private key.", log);
}

bool _qxPublicKey::toPrivKeyDer(bool traditional, DataBuffer& out, LogBase& log) const {
  out.setSecureFlag(true);
  out.clear();
  if (!checkPrivate(log)) return false;
  if (m_rsa) return traditional ? m_rsa->toRsaPkcs1PrivateKeyDer(out, log) : m_rsa->toRsaPkcs8PrivateKeyDer(out, log);
  if (m_dsa) return traditional ? m_dsa->toDsaPkcs1PrivateKeyDer(out, log) : m_dsa->toDsaPkcs8PrivateKeyDer(out, log);
  if (m_ecc) return traditional ? m_ecc->toEccPkcs1PrivateKeyDer(out, log) : m_ecc->toEccPkcs8PrivateKeyDer(out, log);
  if (m_ed25519) return writeEd25519(*m_ed25519, true, out);
  return refuse("No private key.", log);
}

bool _qxPublicKey::toPrivateKeyPem(bool traditional, StringBuffer& out, LogBase& log) const {
  out.setSecureFlag(true);
  if (m_rsa) return m_rsa->toRsaPrivateKeyPem(traditional, out, log);
  if (m_dsa) return m_dsa->toDsaPrivateKeyPem(traditional, out, log);
  if (m_ecc) return m_ecc->toEccPrivateKeyPem(traditional, out, log);
  SecretBytes der;
  if (!toPrivKeyDer(traditional, der, log)) return false;
  derToPem("PRIVATE KEY", der, out);
  return true;
}

bool _qxPublicKey::toPrivKeyJwk(StringBuffer& out, LogBase& log) const {
  out.setSecureFlag(true);
  out.clear();
  if (!checkPrivate(log)) return false;
  if (m_rsa) return m_rsa->toRsaPrivateKeyJwk(out, log);
  if (m_ecc) return m_ecc->toEccPrivateKeyJwk(out, log);
  return refuseTextForm(*this, "No private key.", log);
}

bool _qxPublicKey::toPrivKeyXml(StringBuffer& out, LogBase& log) const {
  out.setSecureFlag(true);
  out.clear();
  if (!checkPrivate(log)) return false;
  if (m_rsa) return m_rsa->toRsaPrivateKeyXml(out, log);
  if (m_dsa) return m_dsa->toXml(true, out, log);
  if (m_ecc) return m_ecc->toEccPrivateKeyXml(out, log);
  return refuseTextForm(*this, "No private key.", log);
}

bool _qxPublicKey::toDer(bool flag, DataBuffer& out, LogBase& log) const {
  return isPrivateKey() ? toPrivKeyDer(flag, out, log) : toPubKeyDer(flag, out, log);
}

bool _qxPublicKey::toPem(bool flag, StringBuffer& out, LogBase& log) const {
  return isPrivateKey() ? toPrivateKeyPem(flag, out, log) : toPublicKeyPem(flag, out, log);
}

bool _qxPublicKey::toXml(StringBuffer& out, LogBase& log) const {
  return isPrivateKey() ? toPrivKeyXml(out, log) : toPubKeyXml(out, log);
}

}  // namespace tolvane
