// Where a public object seeks certificates and private keys: the steps behind SetDecryptCert, AddPfxSourceFile,
// UseCertVault and their kin, which many classes have. Each works on the object under the object's own lock.
#pragma once
#include "pki/certstore/system_certs.h"

namespace tolvane {

class ClsCert;
class ClsPrivateKey;
class ClsXmlCertVault;

// The certificate, or none with the reason in the log. The object gets to know all that the argument knows. A private
// key that the argument lacks may come from the sources that the object was given before.
Ref<Certificate> takeCertFrom(ClsCert* cert, SystemCertsHolder& object, LogBase& log);

bool addDecryptCert(ClsCert* cert, SystemCertsHolder& object, LogBase& log);
bool addDecryptCert(ClsCert* cert, ClsPrivateKey* key, SystemCertsHolder& object, LogBase& log);
bool addPfxSource(const DataBuffer& pfx, const XString& password, SystemCertsHolder& object, LogBase& log);
bool addPfxSource(const XString& path, const XString& password, SystemCertsHolder& object, LogBase& log);
bool addCertVault(ClsXmlCertVault* vault, SystemCertsHolder& object, LogBase& log);

}  // namespace tolvane
