// Certificates in memory, with their private keys, and the indexes that find them. It only grows: what it returns stays
// valid as long as it lives. It is used under the lock of its owner.
#pragma once
#include <string>
#include <unordered_map>
#include <vector>

#include "pki/x509/certificate.h"

namespace tolvane {

std::string_view comparableSerial(std::string_view hex);  // without its leading zeros

class CertRepository {
 public:
  // The certificate as it is kept: a known one stays, and gets the private key of the new one if it has none.
  Certificate* addCertificate(Certificate& cert, LogBase& log);
  const std::vector<Ref<Certificate>>& all() const { return m_all; }  // in the order in which they came

  // The serial number in hexadecimal, with or without a leading 00. Either name may be null.
  Certificate* findCertB(std::string_view serial, const char* issuerCN, const char* issuerDN) const;
  Certificate* findBySubjectDN(std::string_view subjectValues) const;  // the one that came first
  Certificate* crpFindBySubjectKeyId(std::string_view keyId) const;    // the bytes; the one that came last
  Certificate* crpFindByEmailAddr(const char* email) const;            // in any case
  bool hasNamesakeOf(const TolvaneX509& cert) const;  // by serial number and issuer, or by key identifier

 private:
  Certificate* keep(Certificate& cert, LogBase& log);
  static void passPrivateKey(Certificate& from, Certificate& to, LogBase& log);

  std::vector<Ref<Certificate>> m_all;
  std::unordered_map<std::string_view, Certificate*> m_byDer;
  std::unordered_map<std::string, Certificate*> m_bySerialAndIssuer, m_bySubject, m_byKeyId, m_byEmail;
};

}  // namespace tolvane
