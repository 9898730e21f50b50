// Pem: its settings, and single items going in and out.
#include "pki/pem/cls_pem.h"

#include <new>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "crypto/secret.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "text/decode_key.h"

namespace tolvane {

// Brings the setting to one spelling, so that " PKCS1 " is kept as "pkcs1". No value is refused.
static void setFormat(XString& setting, const XString& format) {
  setting.copyFromX(format);
  setting.trim2();
  setting.toLowerCase();
}

ClsPem* ClsPem::createNew() { return new (std::nothrow) ClsPem; }

void ClsPem::get_PrivateKeyFormat(XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(m_privateKeyFormat);
}

void ClsPem::put_PrivateKeyFormat(const XString& format) {
  const CritSecExitor lock(this);
  setFormat(m_privateKeyFormat, format);
}

void ClsPem::get_PublicKeyFormat(XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(m_publicKeyFormat);
}

void ClsPem::put_PublicKeyFormat(const XString& format) {
  const CritSecExitor lock(this);
  setFormat(m_publicKeyFormat, format);
}

// Adding.

bool ClsPem::addCertificate(Certificate* cert, LogBase& log) {
  const CritSecExitor lock(this);
  // The certificate also goes into the shared pool, where the chain builders look for issuers.
  // This comes first, so that a certificate the pool refuses doesn't enter the list.
  if (!getSystemCerts()->addCertificate_2(cert, log)) return false;
  m_certs.emplace_back(cert);
  // getPrivateKeyChains rebuilds this index only when it is empty, so leaving it filled would hide
  // the new certificate.
  m_certsByKey.clear();
  return true;
}

bool ClsPem::addKey(const _qxPublicKey& key, bool asPrivate, LogBase& log) {
  if (key.isEmpty()) return refuse("The key is empty.", log);
  // Checked in one direction only: a key that should be private must have its private part, while
  // one added as public is not tested for lacking it.
  if (asPrivate && !key.isPrivateKey()) return refuse("This is a public key, not a private key.", log);
  const CritSecExitor lock(this);
  // The new item goes to the end of the list. addBlock counts on this when it reaches for the last
  // private key to give it its attributes.
  return (asPrivate ? m_privateKeys : m_publicKeys)
      .emplace_back(std::make_unique<UnshroudedKey2>())
      ->key.copyFromPubKey(key, log);
}

bool ClsPem::addPrivateKey(ClsPrivateKey& source, LogBase& log) {
  _qxPublicKey key;
  return source.copyKeyTo(key, log) && addKey(key, true, log);
}

bool ClsPem::addPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain, LogBase& log) {
  _qxPublicKey holder;
  // The match is tested before anything is added, so a mismatch leaves the lists unchanged. With
  // an empty chain there is nothing to compare, and the key is added alone. If the copy fails
  // here, the test is passed over and addPrivateKey below meets the same copy again.
  const Ref<Certificate> own = chain.getCertificate(0);
  if (own && key.copyKeyTo(holder, log) && !own->x509().matchesKey(holder))
    return refuse("The private key does not belong to the first certificate of the chain.", log);
  bool ok = addPrivateKey(key, log);
  // Stops at the first certificate that fails; the key and the certificates before it stay.
  for (int i = 0; ok && i < chain.get_NumCerts(); i++) ok = addCertificate(chain.getCertificate(i).get(), log);
  return ok;
}

bool ClsPem::AddCert(ClsCert* cert, bool includeChain) {
  MethodFrame frame(*this, "AddCert");
  if (!checkObjectArg(cert, frame.log)) return false;
  if (!includeChain)
    return frame.done(addCertificate(cert->getCertificate().get(), frame.log) || refuse("No certificate", frame.log));
  // The chain is a new object, which adopt takes over, so it is released on every way out.
  const auto chain = Ref<ClsCertChain>::adopt(cert->getCertChain(false, frame.log));
  bool ok = bool(chain);
  for (int i = 0; ok && i < chain->get_NumCerts(); i++) ok = addCertificate(chain->getCertificate(i).get(), frame.log);
  return frame.done(ok);
}

bool ClsPem::AddPrivateKey(ClsPrivateKey* key) {
  MethodFrame frame(*this, "AddPrivateKey");
  return frame.done(checkObjectArg(key, frame.log) && addPrivateKey(*key, frame.log));
}

bool ClsPem::AddPrivateKey2(ClsPrivateKey* key, ClsCertChain* chain) {
  MethodFrame frame(*this, "AddPrivateKey2");
  return frame.done(checkObjectArg(key, frame.log) && checkObjectArg(chain, frame.log) &&
                    addPrivateKey2(*key, *chain, frame.log));
}

bool ClsPem::AddPublicKey(ClsPublicKey* source) {
  MethodFrame frame(*this, "AddPublicKey");
  DataBuffer der;  // of the public half alone
  _qxPublicKey key;
  return frame.done(checkObjectArg(source, frame.log) && source->getDer(der, frame.log) &&
                    key.loadAnyDer(der, frame.log) && addKey(key, false, frame.log));
}

bool ClsPem::AddItem(const XString& itemType, const XString& encoding, const XString& itemData) {
  MethodFrame frame(*this, "AddItem");
  frame.log.LogDataX("itemType", itemType);
  frame.log.LogDataX("encoding", encoding);
  // Held as secret bytes whatever the type, because the item may be a private key.
  SecretBytes der;
  if (!decodeKey(itemData, encoding, der, frame.log))
    return refuse("Failed to decode the item.", frame.log);

  const std::string_view type = itemType.view();
  // The type given by the caller decides the list, not the content: a public key passed as
  // "privateKey" is refused by addKey.
  if (const bool isPrivate = sameNoCase(type, "privateKey"); isPrivate || sameNoCase(type, "publicKey")) {
    _qxPublicKey key;
    return frame.done(key.loadAnyDer(der, frame.log) && addKey(key, isPrivate, frame.log));
  }
  // The beginning is enough, so "certificate" works like "cert". If the bytes are no certificate,
  // the null reference makes addCertificate return false.
  if (beginsNoCase(type, "cert"))
    return frame.done(addCertificate(Certificate::certCreateFromDer(der.view(), nullptr, frame.log).get(), frame.log));
  if (!sameNoCase(type, "csr") && !sameNoCase(type, "crl")) return refuse("Unrecognized item type", frame.log);
  // Requests and revocation lists are kept as base64 whatever encoding they came in, to match
  // those read from PEM. Their content is not parsed here.
  StringBuffer base64;
  if (!base64.appendBase64(der.getData(), der.getSize())) return false;
  (sameNoCase(type, "csr") ? m_csrs : m_crls).emplace_back(base64.view());
  return frame.done(true);
}

// Getting.

Ref<Certificate> ClsPem::getCertificate(int index) {
  const CritSecExitor lock(this);
  // The cast covers negative indexes as well: -1 becomes the largest size_t and fails the
  // comparison. Unlike hasIndex, this logs nothing.
  return size_t(index) < m_certs.size() ? m_certs[size_t(index)] : Ref<Certificate>();
}

ClsCert* ClsPem::getCert(int index, LogBase& log) {
  const CritSecExitor lock(this);
  if (!hasIndex(m_certs, index, log)) return nullptr;
  return ClsCertChain::createCertWithIssuers(*m_certs[size_t(index)], *getSystemCerts());
}

ClsCert* ClsPem::GetCert(int32_t index) {
  MethodFrame frame(*this, "GetCert");
  frame.log.LogDataLong("index", index);
  return frame.done(getCert(index, frame.log));
}

bool ClsPem::loadPrivateKey(int index, _qxPublicKey& key, LogBase& log) {
  const CritSecExitor lock(this);
  // Emptied first, so that a wrong index doesn't leave the caller with the key from an earlier
  // call.
  key.clear();
  return hasIndex(m_privateKeys, index, log) && key.copyFromPubKey(m_privateKeys[size_t(index)]->key, log);
}

ClsPrivateKey* ClsPem::getClsPrivateKey(int index, LogBase& log) {
  _qxPublicKey key;
  // The reference owns the new object until every step has succeeded; release then hands it to the
  // caller, and on failure it is freed.
  auto created = Ref<ClsPrivateKey>::adopt(ClsPrivateKey::createNew());
  return created && loadPrivateKey(index, key, log) && created->loadFromKeyHolder(key, log) ? created.release()
                                                                                            : nullptr;
}

ClsPrivateKey* ClsPem::GetPrivateKey(int32_t index) {
  MethodFrame frame(*this, "GetPrivateKey");
  frame.log.LogDataLong("index", index);
  return frame.done(getClsPrivateKey(index, frame.log));
}

ClsPublicKey* ClsPem::GetPublicKey(int32_t index) {
  MethodFrame frame(*this, "GetPublicKey");
  frame.log.LogDataLong("index", index);
  DataBuffer der;
  // The key travels as public DER, so the new object gets the public half and shares nothing with
  // the list.
  if (!hasIndex(m_publicKeys, index, frame.log) || !m_publicKeys[size_t(index)]->key.toPubKeyDer(true, der, frame.log))
    return nullptr;
  auto key = Ref<ClsPublicKey>::adopt(ClsPublicKey::createNew());
  return frame.done(key && key->loadAnyDer(der, frame.log) ? key.release() : nullptr);
}

std::vector<Ref<ClsCertChain>> ClsPem::getPrivateKeyChains(int index, LogBase& log) {
  const CritSecExitor lock(this);
  std::vector<Ref<ClsCertChain>> chains;
  if (!hasIndex(m_privateKeys, index, log)) return chains;
  // Groups the certificates by the identity of their public key, on first use after a change to
  // the list. Several can share a key, for instance a renewed certificate and the one before it.
  if (m_certsByKey.empty()) {
    for (const Ref<Certificate>& cert : m_certs) m_certsByKey[cert->x509().getKeyIdentity()].push_back(cert);
  }
  if (const auto own = m_certsByKey.find(keyIdentity(m_privateKeys[size_t(index)]->key)); own != m_certsByKey.end()) {
    // Sorts the group inside the index itself, which is why the lock must be held throughout.
    sortBestFirst(own->second);
    // Compares the full DER, so two copies of one certificate give one chain, while two different
    // certificates for the same key give two. The views stay valid because the index holds the
    // certificates.
    TextSet<std::string_view> seen;  // a text may have one twice
    for (const Ref<Certificate>& cert : own->second) {
      if (!seen.insert(cert->x509().der()).second) continue;
      auto chain = Ref<ClsCertChain>::adopt(ClsCertChain::constructCertChain(*cert, *getSystemCerts(), false, log));
      if (chain) chains.push_back(std::move(chain));
    }
  }
  // Reached both when no certificate has this key and when no chain could be built from those that
  // do.
  if (chains.empty()) log.LogError("Failed to find/build certificate chain for a private key.");
  return chains;
}

void ClsPem::attachPrivateKeys(LogBase& log) {
  const CritSecExitor lock(this);
  if (m_privateKeys.empty()) return;
  // The pointers lead into m_privateKeys, so the map must not outlive the lock.
  TextMap<const _qxPublicKey*> keys;
  for (const auto& item : m_privateKeys) keys.emplace(keyIdentity(item->key), &item->key);
  for (const Ref<Certificate>& cert : m_certs) {
    // The certificates are shared by reference, so other holders of the same object see the key
    // too. Those without a matching key are left as they are.
    if (const auto own = keys.find(cert->x509().getKeyIdentity()); own != keys.end())
      cert->setPrivateKey(*own->second, log);
  }
}

// Removing.

bool ClsPem::RemoveCert(int32_t index) {
  MethodFrame frame(*this, "RemoveCert");
  if (!hasIndex(m_certs, index, frame.log)) return false;
  // Later certificates move down by one index. The removed one stays in the shared pool and can
  // still serve as an issuer.
  m_certs.erase(m_certs.begin() + index);
  m_certsByKey.clear();
  return frame.done(true);
}

bool ClsPem::RemovePrivateKey(int32_t index) {
  MethodFrame frame(*this, "RemovePrivateKey");
  if (!hasIndex(m_privateKeys, index, frame.log)) return false;
  // The index by key holds certificates only, so it stays valid here.
  m_privateKeys.erase(m_privateKeys.begin() + index);
  return frame.done(true);
}

// The certificates can still be found as issuers.
void ClsPem::clearItems() {
  // Takes no lock of its own; loadPem and loadP7b call it under theirs. The formats and the append
  // mode are settings and stay.
  m_privateKeys.clear();
  m_publicKeys.clear();
  m_certs.clear();
  m_certsByKey.clear();
  m_csrs.clear();
  m_crls.clear();
}

bool ClsPem::Clear() {
  MethodFrame frame(*this, "Clear");
  clearItems();
  return frame.done(true);
}

}  // namespace tolvane
