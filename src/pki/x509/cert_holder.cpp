#include "pki/x509/cert_holder.h"

#include <memory>

namespace tolvane {

bool CertificateHolder::appendNewCertHolder(Certificate* cert, ExtPtrArray& array) {
  if (!cert) return false;
  auto holder = std::make_unique<CertificateHolder>(cert);
  return array.appendObject(holder.get()) && holder.release();
}

Certificate* CertificateHolder::getNthCert(const ExtPtrArray& array, int index) {
  const auto* const holder = static_cast<CertificateHolder*>(array.elementAt(index));
  return holder ? holder->m_cert.get() : nullptr;
}

}  // namespace tolvane
