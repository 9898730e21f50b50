// A certificate as an element of an ExtPtrArray. Code that needs no such array takes a Ref<Certificate>.
#pragma once
#include "core/lists/arrays.h"
#include "pki/x509/certificate.h"

namespace tolvane {

class CertificateHolder : public NonRefCountedObj {
 public:
  explicit CertificateHolder(Certificate* cert) : m_cert(cert) {}

  // Arrays of holders. They should own their elements.
  static bool appendNewCertHolder(Certificate* cert, ExtPtrArray& array);
  static Certificate* getNthCert(const ExtPtrArray& array, int index);  // stays the holder's; null beyond the last one

 private:
  const Ref<Certificate> m_cert;
};

}  // namespace tolvane
