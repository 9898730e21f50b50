#include "pki/cert/cert_sources.h"

#include "core/log/refuse.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/secret.h"
#include "pki/cert/cls_cert.h"
#include "pki/certstore/cls_xml_cert_vault.h"

namespace tolvane {

Ref<Certificate> takeCertFrom(ClsCert* cert, SystemCertsHolder& object, LogBase& log) {
  if (!ClsBase::checkObjectArg(cert, log)) return {};
  const CritSecExitor lock(cert);
  object.mergeSysCerts(*cert, log);
  Ref<Certificate> own = cert->getCertificate();
  if (!own) log.LogError("No certificate");
  return own && !own->hasPrivateKey() ? object.getSystemCerts()->withKnownKey(*own, log) : own;
}

bool addDecryptCert(ClsCert* cert, SystemCertsHolder& object, LogBase& log) {
  const Ref<Certificate> own = takeCertFrom(cert, object, log);
  return own && object.getSystemCerts()->addCertificate_2(own.get(), log);
}

bool addDecryptCert(ClsCert* cert, ClsPrivateKey* key, SystemCertsHolder& object, LogBase& log) {
  return ClsBase::checkObjectArg(cert, log) && ClsBase::checkObjectArg(key, log) && cert->setPrivateKey(*key, log) &&
         addDecryptCert(cert, object, log);
}

bool addPfxSource(const DataBuffer& pfx, const XString& password, SystemCertsHolder& object, LogBase& log) {
  return object.getSystemCerts()->addPfxSource(pfx, password, nullptr, log);
}

bool addPfxSource(const XString& path, const XString& password, SystemCertsHolder& object, LogBase& log) {
  log.LogDataX("path", path);
  SecretBytes pfx;
  return pfx.loadFileX(path, log) && addPfxSource(pfx, password, object, log);
}

bool addCertVault(ClsXmlCertVault* vault, SystemCertsHolder& object, LogBase& log) {
  return ClsBase::checkObjectArg(vault, log) && vault->addTo(*object.getSystemCerts(), log);
}

}  // namespace tolvane
