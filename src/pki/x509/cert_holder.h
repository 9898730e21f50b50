// A certificate as an element of an ExtPtrArray: a reference to it, or its source, which is read at the first use. A
// holder has no lock; it is used under that of its container. Code that needs neither takes a Ref<Certificate>.
#pragma once
#include <string>

#include "core/lists/arrays.h"
#include "pki/x509/certificate.h"

namespace tolvane {

class CertificateHolder : public NonRefCountedObj {
 public:
  ~CertificateHolder() override;

  // New holders, which are the caller's; null for no certificate.
  static CertificateHolder* createFromCert(Certificate* cert);
  // These copy the source and read nothing yet. The repository, which may be null, gets all of a PKCS#7 bundle.
  static CertificateHolder* createFromDer(std::string_view der);
  static CertificateHolder* createFromPemText(std::string_view pemOrBase64, SystemCerts* repository);
  static CertificateHolder* createFromBinaryLazy(std::string_view anyForm, SystemCerts* repository);
  CertificateHolder* cloneHolder() const;

  Certificate* getCertPtr(LogBase& log);  // stays the holder's; null, from then on, when the source cannot be read
  void setCert(Certificate* cert);        // null changes nothing

  // Arrays of holders. They should own their elements.
  static bool appendNewCertHolder(Certificate* cert, ExtPtrArray& array);
  static Certificate* getNthCert(const ExtPtrArray& array, int index, LogBase& log);
  static bool cloneHolderArray(const ExtPtrArray& source, ExtPtrArray& target);  // appends

 private:
  using Reader = Ref<Certificate> (*)(std::string_view, SystemCerts*, LogBase&);
  CertificateHolder(Certificate* cert, Reader reader, std::string_view source, SystemCerts* repository);
  void clearSources();

  Ref<Certificate> m_cert;
  Reader m_reader;  // null once there is no source
  std::string m_source;
  Ref<SystemCerts> m_repository;
};

}  // namespace tolvane
