/*
 * Holds certificates and private keys in m_pkcs12 and registers added certificates with the
 * object's own system certificates, where issuers are looked up. Encoded text and files are turned
 * into bytes for load, while PEM goes through a temporary ClsPem and loadClsPem. Keys that are
 * added one by one or from PEM meet in addUnshroudedKey, which checks them against their chain.
 * The scriptable calls open a MethodFrame and pass its log to inner methods, many of which take
 * the lock themselves because other classes call them too. Output is built from m_pkcs12 with the
 * password given for that call, not with the remembered one.
 */
#include "pki/pkcs12/cls_pfx.h"

#include <new>
#include <span>

#include "core/log/refuse.h"
#include "crypto/encode_by_name.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/secret.h"
#include "io/staged_file.h"
#include "pki/cert/cert_sources.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/jks/cls_java_key_store.h"
#include "pki/pem/cls_pem.h"
#include "pki/pem/pem_export.h"
#include "pki/pkcs12/java_trust.h"

namespace tolvane {

ClsPfx* ClsPfx::createNew() { return new (std::nothrow) ClsPfx; }

int32_t ClsPfx::get_NumCerts() {
  const CritSecExitor lock(this);
  return m_pkcs12.numCerts();
}

int32_t ClsPfx::get_NumPrivateKeys() {
  const CritSecExitor lock(this);
  return m_pkcs12.numPrivateKeys();
}

void ClsPfx::getPfxPassword(XString& out, LogBase& log) {
  const CritSecExitor lock(this);
  out.setSecureX(true);
  out.clear();
  // m_passwordKey must be the one that setSecString worked with when the password was stored, so
  // the two members belong together.
  m_password.getSecString(m_passwordKey, out, log);
}

// Callers read the number of certificates before they add some and pass it as first. With 3 held
// and 2 added, first is 3 and the certificates 3 and 4 are registered. This relies on new ones
// being put at the end.
void ClsPfx::addCertsToSystemCerts(int first, LogBase& log) {
  for (int i = first; i < m_pkcs12.numCerts(); i++) getSystemCerts()->addCertificate_2(m_pkcs12.getCert(i), log);
}

bool ClsPfx::load(const DataBuffer& bytes, const XString& password, LogBase& log) {
  // The old password goes first, so that a failed load does not leave it behind. The new one is
  // stored only after it has opened the bytes.
  m_password.secureClear();
  if (!m_pkcs12.pkcs12FromDb(bytes, password, log)) return false;
  addCertsToSystemCerts(0, log);
  return m_password.setSecString(m_passwordKey, password.getUtf8(), log);
}

bool ClsPfx::LoadPfxBytes(const DataBuffer& bytes, const XString& password) {
  MethodFrame frame(*this, "LoadPfxBytes");
  return frame.done(load(bytes, password, frame.log));
}

bool ClsPfx::LoadPfxEncoded(const XString& text, const XString& encoding, const XString& password) {
  MethodFrame frame(*this, "LoadPfxEncoded");
  frame.log.LogDataX("encoding", encoding);
  // Cleared before decoding, so text that cannot be decoded leaves no earlier keys or certificates
  // in the object.
  m_pkcs12.clear();
  SecretBytes bytes;
  if (!bytes.appendEncoded(text.getUtf8(), encoding.getUtf8())) return refuse("Invalid encoded data.", frame.log);
  return frame.done(load(bytes, password, frame.log));
}

bool ClsPfx::LoadPfxFile(const XString& path, const XString& password) {
  MethodFrame frame(*this, "LoadPfxFile");
  frame.log.LogDataX("path", path);
  m_pkcs12.clear();
  SecretBytes bytes;
  return frame.done(bytes.loadFileX(path, frame.log) && load(bytes, password, frame.log));
}

bool ClsPfx::loadClsPem(ClsPem& pem, LogBase& log) {
  // addUnshroudedKey and addCertWithoutKey take this lock again on the same thread, so it has to
  // be re-entrant.
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "loadClsPem");
  if (pem.get_NumPrivateKeys() == 0)
    return refuse("At least one private key must be present in the PEM to convert to PKCS12/PFX", log);
  // Keys are added one at a time to what is already held. If the second one fails, the first
  // stays.
  for (int i = 0; i < pem.get_NumPrivateKeys(); i++) {
    auto key = std::make_unique<UnshroudedKey2>();
    const std::vector<Ref<ClsCertChain>> chains = pem.getPrivateKeyChains(i, log);
    if (chains.empty() || !pem.loadPrivateKey(i, key->key, log) ||
        !addUnshroudedKey(std::move(key), *chains.front(), log))
      return false;
    // The first chain went in with the key; the certificates of the others are added on their own.
    // With a single chain the span is empty. addCertWithoutKey skips what is already held, so an
    // issuer shared by two chains is not doubled.
    for (const Ref<ClsCertChain>& older : std::span(chains).subspan(1)) {
      for (const Ref<Certificate>& cert : older->getCertificates()) addCertWithoutKey(*cert, log);
    }
  }
  return true;
}

bool ClsPfx::LoadPem(const XString& text, const XString& password) {
  MethodFrame frame(*this, "LoadPem");
  // loadClsPem adds to the content, so replacing it takes this call first.
  m_pkcs12.clear();
  const auto pem = Ref<ClsPem>::adopt(ClsPem::createNew());
  return frame.done(pem && pem->loadPem(text.view(), password, nullptr, frame.log) && loadClsPem(*pem, frame.log) &&
                    m_password.setSecString(m_passwordKey, password.getUtf8(), frame.log));
}

bool ClsPfx::UseCertVault(ClsXmlCertVault* vault) {
  MethodFrame frame(*this, "UseCertVault");
  return frame.done(addCertVault(vault, *this, frame.log));
}

// Takes over the key, which is destroyed if a check refuses it. The chain must begin with the
// key's own certificate. These checks come before the first change to m_pkcs12, so a refusal
// leaves the content as it was.
bool ClsPfx::addUnshroudedKey(std::unique_ptr<UnshroudedKey2> key, ClsCertChain& chain, LogBase& log) {
  const LogContextExitor context(log, "addUnshroudedKey");
  const std::vector<Ref<Certificate>> certs = chain.getCertificates();
  if (certs.empty()) return refuse("Certificate chain is empty.", log);
  if (!key->key.isPrivateKey()) return refuse("No private key.", log);
  if (!certs.front()->x509().matchesKey(key->key))
    return refuse("The private key does not belong to the first certificate of the chain.", log);
  // The local key ID is what ties a key to its certificate in PKCS#12. It has to exist before
  // mergeAdditionalCerts is given the key.
  if (!key->makeLocalKeyId(log)) return false;
  const CritSecExitor lock(this);
  // Java finds the key by this name, unless another one has it.
  StringBuffer& name = key->bagAttrs.friendlyName;
  const StringBuffer& certName = certs.front()->bagAttributes.friendlyName;
  // A name that the key already has is kept. The search must come before addPrivateKey, or the key
  // could find its own name. If another key has the certificate's name, this one stays unnamed.
  if (name.isEmpty() && !m_pkcs12.hasKeyNamed(certName.view())) name.append(certName.view());
  const int numBefore = m_pkcs12.numCerts();
  // The merge reads the key, so it has to come before the move in the next statement, which leaves
  // the pointer null.
  m_pkcs12.mergeAdditionalCerts(*key, certs, log);
  m_pkcs12.addPrivateKey(std::move(key), log);
  addCertsToSystemCerts(numBefore, log);
  return true;
}

bool ClsPfx::addPfxPrivateKey(ClsPrivateKey& key, ClsCertChain& chain, std::string_view name, LogBase& log) {
  const LogContextExitor context(log, "addPfxPrivateKey");
  auto copy = std::make_unique<UnshroudedKey2>();
  // Works on a copy, so the caller's key object is left with its own key. With an empty name,
  // addUnshroudedKey may take the one of the certificate.
  if (!key.copyKeyTo(copy->key, log)) return refuse("No private key.", log);
  copy->bagAttrs.friendlyName.append(name);
  return addUnshroudedKey(std::move(copy), chain, log);
}

bool ClsPfx::AddPrivateKey(ClsPrivateKey* key, ClsCertChain* chain) {
  MethodFrame frame(*this, "AddPrivateKey");
  return frame.done(checkObjectArg(key, frame.log) && checkObjectArg(chain, frame.log) &&
                    addPfxPrivateKey(*key, *chain, {}, frame.log));
}

bool ClsPfx::addCert(ClsCert& cert, bool includeChain, bool mustReachRoot, LogBase& log) {
  const LogContextExitor context(log, "addCert");
  const CritSecExitor lock(this), certLock(&cert);
  // A certificate whose private key cannot be exported ends here, before anything is added.
  const auto key = Ref<ClsPrivateKey>::adopt(cert.exportPrivateKey(log));
  if (!key) return false;
  const Ref<Certificate> own = cert.getCertificate();
  Ref<ClsCertChain> chain;
  if (includeChain) {
    SystemCertsHolder known;  // the issuers may also be in a vault that was given to this object
    known.mergeSysCerts(cert, log);
    known.mergeSysCerts(*this, log);
    chain =
        Ref<ClsCertChain>::adopt(ClsCertChain::constructCertChain(*own, *known.getSystemCerts(), mustReachRoot, log));
  } else if ((chain = Ref<ClsCertChain>::adopt(ClsCertChain::createNew()))) {
    chain->appendCert(*own);
  }
  // A null chain stands for a failure of either branch: no chain could be constructed, or no
  // object could be made.
  return chain && addPfxPrivateKey(*key, *chain, {}, log);
}

bool ClsPfx::AddCert(ClsCert* cert, bool includeChain) {
  MethodFrame frame(*this, "AddCert");
  return frame.done(checkObjectArg(cert, frame.log) && addCert(*cert, includeChain, false, frame.log));
}

Certificate& ClsPfx::addCertWithoutKey(Certificate& cert, LogBase& log) {
  const CritSecExitor lock(this);
  // If the certificate is already held, the count does not change and nothing is registered again.
  const int numBefore = m_pkcs12.numCerts();
  Certificate& held = m_pkcs12.addCertOnce(cert, log);
  addCertsToSystemCerts(numBefore, log);
  return held;
}

void ClsPfx::addTrustedCert(Certificate& cert, std::string_view name, LogBase& log) {
  const CritSecExitor lock(this);
  // The reference points into m_pkcs12, so the lock taken above must last until the attributes are
  // set.
  Certificate& held = addCertWithoutKey(cert, log);
  if (held.hasPrivateKey()) return;  // Java would no longer find it for its key
  trustInJava(held.bagAttributes);
  // Replaces any name the held certificate had, also when it was there before this call.
  held.bagAttributes.friendlyName.setString(std::string(name).c_str());
}

ClsCert* ClsPfx::getCert(int index, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "getCert");
  log.LogDataLong("index", index);
  Certificate* const cert = m_pkcs12.getCert(index);
  // The new object shares the held certificate and gets this object's system certificates to go
  // with it.
  return cert ? ClsCert::createSharing(cert, *getSystemCerts()) : nullptr;
}

ClsCert* ClsPfx::GetCert(int32_t index) {
  MethodFrame frame(*this, "GetCert");
  return frame.done(getCert(index, frame.log));
}

ClsPrivateKey* ClsPfx::pfxGetPrivateKey(int index, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "pfxGetPrivateKey");
  log.LogDataLong("index", index);
  const UnshroudedKey2* const held = m_pkcs12.getPrivateKey(index);
  auto key = Ref<ClsPrivateKey>::adopt(ClsPrivateKey::createNew());
  // The held key is read under the lock and loaded into a new object. When there is no such key or
  // loading fails, Ref frees that object and the caller gets null.
  return held && key && key->loadFromKeyHolder(held->key, log) ? key.release() : nullptr;
}

ClsPrivateKey* ClsPfx::GetPrivateKey(int32_t index) {
  MethodFrame frame(*this, "GetPrivateKey");
  return frame.done(pfxGetPrivateKey(index, frame.log));
}

bool ClsPfx::pfxToDb(const XString& password, DataBuffer& out, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "pfxToDb");
  return m_pkcs12.pkcs12ToDb(password, out, log);
}

bool ClsPfx::ToBinary(const XString& password, DataBuffer& out) {
  MethodFrame frame(*this, "ToBinary");
  return frame.done(pfxToDb(password, out, frame.log));
}

bool ClsPfx::ToEncodedString(const XString& password, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "ToEncodedString");
  frame.log.LogDataX("encoding", encoding);
  out.clear();
  DataBuffer bytes;
  return frame.done(pfxToDb(password, bytes, frame.log) && encodeByName(bytes, encoding, out, frame.log));
}

bool ClsPfx::ToFile(const XString& password, const XString& path) {
  MethodFrame frame(*this, "ToFile");
  frame.log.LogDataX("outPath", path);
  DataBuffer bytes;
  // The whole file is built in memory first, so a failure in pfxToDb leaves the path untouched.
  return frame.done(pfxToDb(password, bytes, frame.log) && saveKeyStore(bytes, path, frame.log));
}

ClsJavaKeyStore* ClsPfx::ToJavaKeyStore(const XString& alias, const XString& password) {
  MethodFrame frame(*this, "ToJavaKeyStore");
  auto store = Ref<ClsJavaKeyStore>::adopt(ClsJavaKeyStore::createNew());
  if (!store) return nullptr;
  store->put_RequireCompleteChain(false);  // roots are seldom in a PFX
  return frame.done(store->addPfx(*this, alias, password, frame.log) ? store.release() : nullptr);
}

bool ClsPfx::pfxToPem(const PemExport& form, XString& out, LogBase& log) {
  out.setSecureX(true);
  out.clear();
  StringBuffer& text = out.getUtf8Sb_rw();
  if (!form.noKeys) {
    // Asked before the first key is written, so a refusal leaves out empty. With noKeys it is not
    // asked at all.
    if (!m_pkcs12.checkNoKeyIsLeftOut(log)) return false;
    log.LogDataLong("numKeys", m_pkcs12.numPrivateKeys());
    for (int i = 0; i < m_pkcs12.numPrivateKeys(); i++) {
      if (!form.appendKey(*m_pkcs12.getPrivateKey(i), text, log)) return false;
    }
  }
  return form.appendCerts(m_pkcs12.certs(), text, log);
}

bool ClsPfx::ToPem(XString& out) {
  MethodFrame frame(*this, "ToPem");
  const XString none;
  // The other members keep their defaults: PKCS#8 keys without attributes, and all the
  // certificates.
  return frame.done(pfxToPem({.encryptAlg = none, .password = none}, out, frame.log));
}

bool ClsPfx::ToPemEx(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts, const XString& encryptAlg,
                     const XString& password, XString& out) {
  MethodFrame frame(*this, "ToPemEx");
  const PemExport form{extendedAttrs, noKeys, noCerts, noCaCerts, encryptAlg, password};
  form.logChoices(frame.log);
  return frame.done(pfxToPem(form, out, frame.log));
}

}  // namespace tolvane
