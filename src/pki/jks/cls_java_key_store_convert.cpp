// JavaKeyStore: from and to the other stores of keys and certificates.
#include <algorithm>
#include <memory>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/secret.h"
#include "pki/cert/cert_sources.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/jks/cls_java_key_store.h"
#include "pki/pem/cls_pem.h"
#include "pki/pkcs12/cls_pfx.h"
#include "pki/pkcs12/java_trust.h"

namespace tolvane {

// Seals the secret keys of a PFX under the password of the call. The first one that cannot be read
// or sealed ends the loop, and nothing here takes back what earlier rounds have done.
bool ClsJavaKeyStore::addSecretKeysOf(const Pkcs12& pkcs12, const XString& password, LogBase& log) {
  for (const auto& held : pkcs12.secretKeys()) {
    std::string algorithm;
    std::string_view key;
    const std::string_view name = held->bagAttrs.friendlyName.view();
    // A free alias is sought anew for each key, as the rounds before may have used one up. Keys
    // without a friendly name all start from "secret".
    if (!held->get(algorithm, key, log) ||
        !sealSecretKey(key, algorithm, m_file.unusedAlias(name.empty() ? "secret" : name), password, log))
      return false;
  }
  return true;
}

// Certificates without a key complete the chains. They become entries only where they were some in Java, and in a file
// that has nothing else.
bool ClsJavaKeyStore::addPfx(ClsPfx& pfx, const XString& alias, const XString& password, LogBase& log) {
  // The loops below use references and pointers into the PFX, so it stays locked to the end. This
  // store is locked first and the other object second, as in addClsPem; code that locks the same
  // two in the opposite order could leave two threads waiting for each other.
  const CritSecExitor lock(this), pfxLock(&pfx);
  const LogContextExitor context(log, "addPfx");
  log.LogDataLong("numPfxCerts", pfx.get_NumCerts());
  log.LogDataLong("numPfxPrivateKeys", pfx.get_NumPrivateKeys());
  // Has to come before the first addition, so that a PFX refused here leaves the store unchanged.
  if (!pfx.getPkcs12().checkNoKeyIsLeftOut(log)) return false;
  if (!addSecretKeysOf(pfx.getPkcs12(), password, log)) return false;
  int numKeys = 0;
  // The certificates that have their entry already. certsWithKeyOf is asked once for each
  // certificate of the PFX, and what it gives may overlap; comparing the pointers keeps one
  // certificate object from being added twice.
  std::vector<Certificate*> added;
  for (const Ref<Certificate>& each : pfx.getPkcs12().certs()) {
    const LogContextExitor certContext(log, "certWithinPfx");
    for (const Ref<Certificate>& own : pfx.getPkcs12().certsWithKeyOf(*each)) {
      const auto cert = Ref<ClsCert>::adopt(ClsCert::createSharing(own.get(), *pfx.getSystemCerts()));
      if (!cert) return false;
      // The search comes first, so that a certificate already added is not logged again by
      // introduceCert.
      if (std::ranges::find(added, own.get()) != added.end() || !introduceCert(*cert, log)) continue;
      // The count rises after the comparison, so only the first key is given the alias: with three
      // keys and the alias "web" the calls get "web", "" and "".
      if (!addJksPrivateKey(*cert, numKeys++ == 0 ? alias.view() : "", password, log)) return false;
      trustUnderItsSubject(*own, log);
      added.push_back(own.get());
    }
  }
  log.LogDataLong("numCertsWithPrivateKeys", numKeys);
  for (const Ref<Certificate>& each : pfx.getPkcs12().certs()) {
    // This pass needs the final count of keys, so it cannot be merged into the loop above. With
    // numKeys 0 each certificate without a key goes on; with numKeys 2 only those do whose
    // attributes isTrustedInJava accepts.
    if (each->hasPrivateKey() || (numKeys > 0 && !isTrustedInJava(each->bagAttributes))) continue;
    const StringBuffer& name = each->bagAttributes.friendlyName;
    if (name.isEmpty()) {
      trustUnderItsSubject(*each, log);
    } else {
      appendTrustedCertEntry(*each, name.view());
    }
  }
  return true;
}

bool ClsJavaKeyStore::AddPfx(ClsPfx* pfx, const XString& alias, const XString& password) {
  MethodFrame frame(*this, "AddPfx");
  return frame.done(checkObjectArg(pfx, frame.log) && addPfx(*pfx, alias, password, frame.log));
}

// The certificates are trusted only where they come without any key.
bool ClsJavaKeyStore::addClsPem(ClsPem& pem, const XString& alias, const XString& password, LogBase& log) {
  const CritSecExitor lock(this), pemLock(&pem);
  const LogContextExitor context(log, "addClsPem");
  if (pem.get_NumPrivateKeys() == 0) {
    log.LogDataLong("numTrustedCerts", pem.get_NumCerts());
    for (int i = 0; i < pem.get_NumCerts(); i++) {
      // An alias of nothing but spaces counts as none, and each certificate is then named by
      // itself. Otherwise all of them are passed the same alias, which this store allows. The
      // trimmed text serves only for this test; the alias is handed on untrimmed.
      if (trimmedView(alias.view()).empty()) {
        trustUnderItsSubject(*pem.getCertificate(i), log);
      } else {
        appendTrustedCertEntry(*pem.getCertificate(i), alias.view());
      }
    }
    return pem.get_NumCerts() > 0 || refuse("The PEM has neither keys nor certificates.", log);
  }
  log.LogDataLong("numPrivateKeys", pem.get_NumPrivateKeys());
  for (int i = 0; i < pem.get_NumPrivateKeys(); i++) {
    const auto key = Ref<ClsPrivateKey>::adopt(pem.getClsPrivateKey(i, log));
    const std::vector<Ref<ClsCertChain>> chains = pem.getPrivateKeyChains(i, log);
    // One key that cannot be read, or that has no chain, fails the whole call. The keys of earlier
    // rounds are not removed again.
    if (!key || chains.empty()) {
      log.LogDataLong(key ? "failedToGetCertChain" : "failedToGetPrivateKey", i);
      return false;
    }
    for (const Ref<ClsCertChain>& chain : chains) {
      // This compares addresses, which works because `chain` is a reference into `chains`; a copy
      // would never be equal to the front. With two chains for key 0, only the first is given the
      // alias, and the second gets "" as do those of the later keys.
      const bool isFirst = i == 0 && &chain == &chains.front();
      if (!addPrivateKey2(*key, *chain, isFirst ? alias.view() : "", password, log)) return false;
    }
  }
  return true;
}

bool ClsJavaKeyStore::UseCertVault(ClsXmlCertVault* vault) {
  MethodFrame frame(*this, "UseCertVault");
  return frame.done(addCertVault(vault, *this, frame.log));
}

// Opens the private keys one by one and hands each, with its chain and alias, to addKey, whose
// false ends the export. Of three keys where the password opens two, the result is true without
// `all` and a refusal with it. The two have reached addKey by then, so a caller must throw its
// target away on false.
template <class AddKey>
bool ClsJavaKeyStore::exportPrivateKeys(const XString& password, bool all, AddKey addKey, LogBase& log) {
  int numOpened = 0;
  for (int i = 0; i < get_NumPrivateKeys(); i++) {
    const auto key = Ref<ClsPrivateKey>::adopt(getPrivateKeyAt(password, i, log));
    const auto chain = Ref<ClsCertChain>::adopt(getCertChainAt(i, log));
    if (!key || !chain) {
      log.LogData("leftOut", m_file.privateKeys[size_t(i)].alias.c_str());
      continue;
    }
    numOpened++;
    if (!addKey(*key, *chain, m_file.privateKeys[size_t(i)].alias)) return false;
  }
  // A store without private keys is no failure: 0 of 0 passes here and also passes the test for
  // `all` below.
  if (numOpened == 0 && get_NumPrivateKeys() > 0) return refuse("The password opens none of the keys.", log);
  return !all || numOpened == get_NumPrivateKeys() ||
         refuse("The password does not open all keys. The result would lack the others.", log);
}

// Unlike the private keys, none is skipped: the first secret key that the password does not open,
// or that the target does not take, ends the export, and its alias is logged.
bool ClsJavaKeyStore::exportSecretKeys(const XString& password, JksAliases& aliases, Pkcs12& out, LogBase& log) {
  for (const JksSecretKey& entry : m_file.secretKeys) {
    SecretBytes key;
    std::string algorithm;
    auto exported = std::make_unique<Pkcs12SecretKey>();
    if (!entry.sealed.unsealKey(password, key, algorithm, log) || !exported->set(algorithm, key.view(), log))
      return refuse("The result would lack a secret key.", "alias", entry.alias.c_str(), log);
    exported->bagAttrs.friendlyName.append(aliases.next(entry.alias));
    out.addSecretKey(std::move(exported));
  }
  return true;
}

ClsPem* ClsJavaKeyStore::ToPem(const XString& password) {
  MethodFrame frame(*this, "ToPem");
  auto pem = Ref<ClsPem>::adopt(ClsPem::createNew());
  // The lambda uses `pem` through a reference and runs only inside exportPrivateKeys, which is
  // reached after the null test below. It takes the alias without a name, since the call has no
  // place for it.
  const auto addKey = [&](auto& key, auto& chain, auto&) { return pem->addPrivateKey2(key, chain, frame.log); };
  if (!pem || !exportPrivateKeys(password, false, addKey, frame.log)) return nullptr;
  for (const JksTrustedCert& entry : m_file.trustedCerts) pem->addCertificate(entry.cert.get(), frame.log);
  return frame.done(pem.release());
}

ClsPfx* ClsJavaKeyStore::ToPfx(const XString& password) {
  MethodFrame frame(*this, "ToPfx");
  auto pfx = Ref<ClsPfx>::adopt(ClsPfx::createNew());
  // One object names the private keys, the trusted certificates and the secret keys, in this
  // order, so that it sees the names of all three kinds. Changing the order of the steps may
  // change which entry gets which name.
  JksAliases aliases(m_file);
  const auto addKey = [&](auto& key, auto& chain, auto& alias) {
    return pfx->addPfxPrivateKey(key, chain, aliases.next(alias), frame.log);
  };
  if (!pfx || !exportPrivateKeys(password, true, addKey, frame.log)) return nullptr;
  for (const JksTrustedCert& entry : m_file.trustedCerts)
    pfx->addTrustedCert(*entry.cert, aliases.next(entry.alias), frame.log);
  // On a failure the reference drops the PFX that is already partly filled, so the caller gets
  // either the complete result or null.
  if (!exportSecretKeys(password, aliases, pfx->getPkcs12(), frame.log)) return nullptr;
  return frame.done(pfx.release());
}

}  // namespace tolvane
