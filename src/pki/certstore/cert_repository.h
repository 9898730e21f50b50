// Certificates in memory, with their private keys, and the indexes that find them. It only grows: what it returns stays
// valid as long as it lives. It is used under the lock of its owner.
#pragma once
#include <string>
#include <vector>

#include "core/lists/text_map.h"
#include "pki/x509/certificate.h"
#include "pki/x509/x509_names.h"

namespace tolvane {

std::string_view comparableSerial(std::string_view hex);  // without its leading zeros

class CertRepository {
 public:
  // The certificate as it is kept: a known one stays, and gets the private key of the new one if it has none.
  // Several may bear the same name: a renewed certificate stands beside the old one.
  Certificate* addCertificate(Certificate& cert, LogBase& log);
  const std::vector<Ref<Certificate>>& all() const { return m_all; }  // in the order in which they came

  // The serial number in hexadecimal, with or without a leading 00. Either name may be null.
  Certificate* findCertB(std::string_view serial, const char* issuerCN, const char* issuerDN) const;
  Certificate* findBySubjectDN(std::string_view subjectValues) const;  // the one that is valid longest
  Certificate* findIssuerByName(const TolvaneX509& issued) const;      // the one whose key signed, if any
  // Those of the same name and key: of an authority its own certificate, and what others have signed for it.
  std::vector<Certificate*> findTwins(const TolvaneX509& cert) const;
  Certificate* crpFindBySubjectKeyId(std::string_view keyId) const;  // the bytes; the one that came last
  Certificate* crpFindByEmailAddr(const char* email) const;          // in any case; the one that is valid longest
  bool hasNamesakeOf(const TolvaneX509& cert) const;  // by serial number and issuer, or by the id of another key
  // A certificate of the repository, which gets the private key of another one that has the same key.
  Certificate* withItsKey(Certificate* found) const;

 private:
  struct Namesakes {
    Certificate* best = nullptr;
    std::vector<Certificate*> all;
  };

  Certificate* keep(Certificate& cert, LogBase& log);
  static void passPrivateKey(Certificate& from, Certificate& to, LogBase& log);

  std::vector<Ref<Certificate>> m_all;
  TextMap<Certificate*, std::string_view> m_byDer;
  TextMap<Certificate*, std::string_view> m_keyOwners;  // by public key: the first one that came with the private key
  TextMap<Certificate*> m_bySerialAndIssuer, m_byKeyId, m_byEmail;
  NameMap<Namesakes> m_bySubject;
};

}  // namespace tolvane
