// SystemCerts: certificates and keys from PFX files.
#include "core/log/refuse.h"
#include "pki/certstore/system_certs.h"
#include "pki/pkcs12/pkcs12.h"

namespace tolvane {

bool SystemCerts::addPfxSource(const DataBuffer& pfxBytes, const XString& password, Ref<Certificate>* primary,
                               LogBase& log) {
  const LogContextExitor context(log, "addPfxSource");
  if (primary) *primary = {};
  if (pfxBytes.isEmpty()) return refuse("The PFX data is empty.", log);
  Pkcs12 pkcs12;
  if (!pkcs12.pkcs12FromDb(pfxBytes, password, log)) return refuse("Failed to load and parse PCKS12.", log);
  addPkcs12(pkcs12, log);
  if (primary) *primary = Ref<Certificate>(pkcs12.getPrimaryCert());
  return true;
}

void SystemCerts::addPkcs12(const Pkcs12& pkcs12, LogBase& log) {
  const LogContextExitor context(log, "addPkcs12");
  log.LogDataLong("numCerts", pkcs12.numCerts());
  const CritSecExitor lock(this);
  for (const Ref<Certificate>& cert : pkcs12.certs()) addCertificate_2(cert.get(), log);
}

}  // namespace tolvane
