// Cert: the public key, and the private key that goes with it.
#include "core/log/refuse.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "pki/cert/cls_cert.h"
#include "pki/certstore/cert_store.h"

namespace tolvane {

bool ClsCert::hasPrivateKey(LogBase& log) {
  // Keeps a reference and lets go of the object's lock, so another thread may load a new
  // certificate meanwhile without pulling this one away.
  const Ref<Certificate> cert = getCertificate();
  return cert ? cert->hasPrivateKey() : refuse("No certificate loaded.", log);
}

bool ClsCert::HasPrivateKey() {
  return inspect("HasPrivateKey", [&](LogBase& log) {
    const bool hasKey = m_cert->hasPrivateKey();
    log.LogDataLong("hasKey", hasKey);
    if (!hasKey) logSkippedInStores(log);
    return hasKey;
  });
}

ClsPrivateKey* ClsCert::exportPrivateKey(LogBase& log) {
  const CritSecExitor lock(this);
  if (!needCert(log)) return nullptr;
  _qxPublicKey holder;
  if (!m_cert->getPrivateKey(holder, log)) {
    log.LogError("Failed to export private key.");
    return nullptr;
  }
  // The Ref owns the new object until release hands it to the caller, so it is freed if loading
  // the key into it fails.
  auto key = Ref<ClsPrivateKey>::adopt(ClsPrivateKey::createNew());
  return key && key->loadFromKeyHolder(holder, log) ? key.release() : nullptr;
}

ClsPrivateKey* ClsCert::ExportPrivateKey() {
  MethodFrame frame(*this, "ExportPrivateKey");
  return frame.done(exportPrivateKey(frame.log));
}

bool ClsCert::GetPrivateKeyPem(XString& out) {
  MethodFrame frame(*this, "GetPrivateKeyPem");
  // Marked as secret before the key is written into it, and cleared so that a failure leaves no
  // older text behind.
  out.setSecureX(true);
  out.clear();
  if (!needCert(frame.log)) return false;
  if (!m_cert->hasPrivateKey()) return refuse("This certificate does not have a private key.", frame.log);
  return frame.done(m_cert->getPrivateKeyPem(out.getUtf8Sb_rw(), frame.log));
}

// Compares public keys: the certificate's own is written as DER, and the given key must match it.
// Only then is the private key copied, so a mismatch leaves the certificate as it was. The key
// goes into the Certificate itself, which clones share, so they have it from then on as well.
bool ClsCert::setPrivateKey(ClsPrivateKey& key, LogBase& log) {
  const CritSecExitor lock(this);
  if (!needCert(log)) return false;
  _qxPublicKey own, given;
  DataBuffer publicDer;
  if (!m_cert->getCertPublicKey(own, log) || !own.toPubKeyDer(true, publicDer, log) ||
      !key.matchesPubKey(publicDer, log))
    return refuse("This is not the private key for this certificate.", log);
  return key.copyKeyTo(given, log) && m_cert->setPrivateKey(given, log);
}

bool ClsCert::SetPrivateKey(ClsPrivateKey* key) {
  MethodFrame frame(*this, "SetPrivateKey");
  return frame.done(checkObjectArg(key, frame.log) && setPrivateKey(*key, frame.log));
}

bool ClsCert::SetPrivateKeyPem(const XString& pem) {
  MethodFrame frame(*this, "SetPrivateKeyPem");
  if (!needCert(frame.log)) return false;
  _qxPublicKey key;  // stays empty for an empty text, which takes the key away
  // An empty text skips both the parsing and the match. For any other text, PEM that cannot be
  // read and a key that does not fit end in the same refusal, and the certificate keeps what it
  // had.
  if (!pem.isEmpty() && !(key.loadPem(true, pem, frame.log) && m_cert->x509().matchesKey(key)))
    return refuse("This is not the private key for this certificate.", frame.log);
  return frame.done(m_cert->setPrivateKey(key, frame.log));
}

// Passes the key on as DER, from which the new object is loaded, so the caller gets an object that
// is independent of this certificate.
ClsPublicKey* ClsCert::exportPublicKey(LogBase& log) {
  const CritSecExitor lock(this);
  _qxPublicKey holder;
  DataBuffer der;
  if (!needCert(log) || !m_cert->getCertPublicKey(holder, log) || !holder.toPubKeyDer(true, der, log)) return nullptr;
  auto key = Ref<ClsPublicKey>::adopt(ClsPublicKey::createNew());
  return key && key->loadAnyDer(der, log) ? key.release() : nullptr;
}

ClsPublicKey* ClsCert::ExportPublicKey() {
  MethodFrame frame(*this, "ExportPublicKey");
  return frame.done(exportPublicKey(frame.log));
}

}  // namespace tolvane
