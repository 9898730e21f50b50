#include "pki/x509/cert_holder.h"

#include <memory>

#include "pki/certstore/system_certs.h"

namespace tolvane {

static bool appendHolder(CertificateHolder* created, ExtPtrArray& array) {
  std::unique_ptr<CertificateHolder> holder(created);
  return holder && array.appendObject(holder.get()) && holder.release();
}

CertificateHolder::CertificateHolder(Certificate* cert, Reader reader, std::string_view source, SystemCerts* repository)
    : m_cert(cert), m_reader(reader), m_source(source), m_repository(repository) {}

CertificateHolder::~CertificateHolder() = default;

CertificateHolder* CertificateHolder::createFromCert(Certificate* cert) {
  return cert ? new CertificateHolder(cert, nullptr, {}, nullptr) : nullptr;
}

CertificateHolder* CertificateHolder::createFromDer(std::string_view der) {
  return new CertificateHolder(nullptr, Certificate::certCreateFromDer, der, nullptr);
}

CertificateHolder* CertificateHolder::createFromPemText(std::string_view pemOrBase64, SystemCerts* repository) {
  return new CertificateHolder(nullptr, Certificate::createFromBase64OrPem, pemOrBase64, repository);
}

CertificateHolder* CertificateHolder::createFromBinaryLazy(std::string_view anyForm, SystemCerts* repository) {
  return new CertificateHolder(nullptr, Certificate::createFromBinary, anyForm, repository);
}

CertificateHolder* CertificateHolder::cloneHolder() const {
  return new CertificateHolder(m_cert.get(), m_reader, m_source, m_repository.get());
}

void CertificateHolder::clearSources() {
  m_reader = nullptr;
  std::string().swap(m_source);
  m_repository = {};
}

Certificate* CertificateHolder::getCertPtr(LogBase& log) {
  if (m_reader) {
    m_cert = m_reader(m_source, m_repository.get(), log);
    clearSources();
  }
  return m_cert.get();
}

void CertificateHolder::setCert(Certificate* cert) {
  if (!cert) return;
  m_cert = Ref<Certificate>(cert);
  clearSources();
}

bool CertificateHolder::appendNewCertHolder(Certificate* cert, ExtPtrArray& array) {
  return appendHolder(createFromCert(cert), array);
}

Certificate* CertificateHolder::getNthCert(const ExtPtrArray& array, int index, LogBase& log) {
  auto* const holder = static_cast<CertificateHolder*>(array.elementAt(index));
  return holder ? holder->getCertPtr(log) : nullptr;
}

bool CertificateHolder::cloneHolderArray(const ExtPtrArray& source, ExtPtrArray& target) {
  for (int i = 0, count = source.getSize(); i < count; i++) {
    const auto* const holder = static_cast<const CertificateHolder*>(source.elementAt(i));
    if (holder && !appendHolder(holder->cloneHolder(), target)) return false;
  }
  return true;
}

}  // namespace tolvane
