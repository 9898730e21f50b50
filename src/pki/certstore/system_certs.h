// Where a public object finds certificates, issuers and private keys: among those that it was given or has met, then in
// the trusted roots, then in the stores of the system. What is found outside is remembered. Any thread may call it, and
// the certificates that it returns live as long as it does.
//
// Being found here says nothing about trust, since messages and peers add their certificates: see trusted_roots.h.
#pragma once
#include "core/lists/arrays.h"
#include "pki/certstore/cert_repository.h"

namespace tolvane {

class CertMgr;
class Pkcs12;

class SystemCerts : public RefCountedObject {
 public:
  bool addCertificate_2(Certificate* cert, LogBase& log);  // false for null
  void addCertDer(std::string_view der, LogBase& log);
  void mergeSysCerts(SystemCerts& other, LogBase& log);
  // Certificates with their keys. `primary`, which may be null, gets the first one with a key, else the first.
  bool addPfxSource(const DataBuffer& pfxBytes, const XString& password, Ref<Certificate>* primary, LogBase& log);
  void addPkcs12(const Pkcs12& pkcs12, LogBase& log);
  bool addCertVault(CertMgr& vault, LogBase& log);  // what it holds now, with the private keys; always true
  // Only if it bears neither the serial number and issuer nor the key identifier of a known one, which it would hide.
  // An authority may have several certificates for its one key.
  void addFromMessage(Certificate& cert, LogBase& log);
  bool hasMetMessages();  // then it may hold anybody's certificates
  // The certificate as it is kept here if that one has a private key, else as it is.
  Ref<Certificate> withKnownKey(Certificate& cert, LogBase& log);
  template <class Visit>
  void forEachCertificate(Visit visit) {  // in the order in which they came, under the lock
    const CritSecExitor lock(this);
    for (const Ref<Certificate>& cert : m_repository.all()) visit(cert.get());
  }

  // Serial numbers are hexadecimal, key identifiers base64. Either name of an issuer may be null. `dn` has the values
  // alone (TolvaneX509::subjectValues); `storeDn`, for the system's stores, has the attribute names too.
  Certificate* findCertificate(const char* serial, const char* issuerCN, const char* issuerDN, LogBase& log);
  Certificate* findBySubjectKeyId(const char* keyId, LogBase& log);
  Certificate* findBySubjectDN(const char* dn, const char* storeDn, LogBase& log);
  Certificate* findByEmailAddr(const char* email, LogBase& log, bool mustHaveKey = false);  // the private one
  Certificate* findByCommonName(const char* commonName, LogBase& log);     // in the system's stores alone
  Certificate* sysCertsFindIssuer(const Certificate& cert, LogBase& log);  // null for a self-signed one

  // Replace keyDer, which then wipes itself, and certDer, which may be null.
  bool findPrivateKey(const char* serial, const char* issuerCN, const char* issuerDN, DataBuffer& keyDer,
                      DataBuffer* certDer, LogBase& log);
  bool findPrivateKeyBySubjectKeyId(const char* keyId, DataBuffer& keyDer, DataBuffer* certDer, LogBase& log);

  // Appends a CertificateHolder for the certificate and for each issuer above it. It also succeeds where an issuer is
  // missing: reachedRoot tells. Only signatures are verified, if anything (cert_check.h has the rest).
  bool buildCertChain(Certificate& cert, bool includeRoot, bool skipVerify, ExtPtrArray& chain, bool& reachedRoot,
                      LogBase& log);

 private:
  Certificate* remember(Ref<TolvaneX509> found, LogBase& log);
  Certificate* findByKeyId(std::string_view keyId, LogBase& log);
  Certificate* findBySubject(std::string_view subjectValues, LogBase& log);
  Certificate* findAnyIssuer(const TolvaneX509& issued, LogBase& log);
  Certificate* nearestToTrust(Certificate& authority, LogBase& log);

  CertRepository m_repository;
  bool m_hasMetMessages = false;
};

// The base of the public classes that work with certificates. It is used under their lock.
class SystemCertsHolder {
 public:
  virtual ~SystemCertsHolder() = default;

  SystemCerts* getSystemCerts();             // never null
  void setSystemCerts(SystemCerts* shared);  // null changes nothing
  void mergeSysCerts(SystemCertsHolder& other, LogBase& log);
  void clearSystemCerts() { m_systemCerts = {}; }  // others that share them keep them

 private:
  Ref<SystemCerts> m_systemCerts;  // made at the first use
};

}  // namespace tolvane
