// JavaKeyStore: from and to the other stores of keys and certificates.
#include "core/refuse.h"
#include "crypto/cls_private_key.h"
#include "pki/cls_cert.h"
#include "pki/cls_cert_chain.h"
#include "pki/jks/cls_java_key_store.h"
#include "pki/pkcs12/cls_pfx.h"

namespace tolvane {

// Certificates without a key become no entries, but complete the chains.
bool ClsJavaKeyStore::addPfx(ClsPfx& pfx, const XString& alias, const XString& password, LogBase& log) {
  const CritSecExitor lock(this), pfxLock(&pfx);
  const LogContextExitor context(log, "addPfx");
  log.LogDataLong("numPfxCerts", pfx.get_NumCerts());
  log.LogDataLong("numPfxPrivateKeys", pfx.get_NumPrivateKeys());
  int numKeys = 0;
  for (int i = 0; i < pfx.get_NumCerts(); i++) {
    const LogContextExitor certContext(log, "certWithinPfx");
    const auto cert = Ref<ClsCert>::adopt(pfx.getCert(i, log));
    if (!cert) return false;
    if (!introduceCert(*cert, log)) continue;
    if (!addJksPrivateKey(*cert, numKeys++ == 0 ? alias.view() : "", password, log)) return false;
    trustUnderItsSubject(*cert->getCertificate(), log);
  }
  log.LogDataLong("numCertsWithPrivateKeys", numKeys);
  return true;
}

bool ClsJavaKeyStore::AddPfx(ClsPfx* pfx, const XString& alias, const XString& password) {
  MethodFrame frame(*this, "AddPfx");
  return frame.done(checkObjectArg(pfx, frame.log) && addPfx(*pfx, alias, password, frame.log));
}

template <class AddKey>
bool ClsJavaKeyStore::exportPrivateKeys(const XString& password, AddKey addKey, LogBase& log) {
  for (int i = 0; i < get_NumPrivateKeys(); i++) {
    const auto key = Ref<ClsPrivateKey>::adopt(getPrivateKeyAt(password, i, log));
    const auto chain = Ref<ClsCertChain>::adopt(getCertChainAt(i, log));
    if (!key || !chain) {
      log.LogData("leftOut", m_file.privateKeys[size_t(i)].alias.c_str());
    } else if (!addKey(*key, *chain)) {
      return false;
    }
  }
  return true;
}

ClsPfx* ClsJavaKeyStore::ToPfx(const XString& password) {
  MethodFrame frame(*this, "ToPfx");
  auto pfx = Ref<ClsPfx>::adopt(ClsPfx::createNew());
  const auto addKey = [&](auto& key, auto& chain) { return pfx->addPfxPrivateKey(key, chain, frame.log); };
  if (!pfx || !exportPrivateKeys(password, addKey, frame.log)) return nullptr;
  for (const JksTrustedCert& entry : m_file.trustedCerts) pfx->addCertWithoutKey(*entry.cert, frame.log);
  return frame.done(pfx.release());
}

}  // namespace tolvane
