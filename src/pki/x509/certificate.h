// A certificate with what travels with it: its private key, where that is known, and its PKCS#12 attributes. It is
// shared, and any thread may call it. All that the certificate itself says is in x509(), which never changes.
//
// Text outputs are replaced unless they are said to be appended.
#pragma once
#include <atomic>

#include "crypto/keys/public_key.h"
#include "pki/pkcs12/safe_bag_attributes.h"
#include "pki/x509/x509.h"

namespace tolvane {

bool beginsAsDer(std::string_view bytes);  // whether a certificate or a bundle is in DER, and not a text

class Certificate : public RefCountedObject {
 public:
  // None for what cannot be read. Of several certificates the first counts; the repository, which may be null, gets all
  // those of a PKCS#7 bundle, and of a PEM text the issuers that follow.
  static Ref<Certificate> createFromX509Ref(Ref<TolvaneX509> x509);
  static Ref<Certificate> certCreateFromDer(std::string_view der, SystemCerts* repository, LogBase& log);
  // Any form: DER, PEM, base64 (also in UTF-16), of a certificate or a bundle.
  static Ref<Certificate> createFromBinary(std::string_view bytes, SystemCerts* repository, LogBase& log);
  static Ref<Certificate> createFromFile(const char* path, SystemCerts* repository, LogBase& log);
  static Ref<Certificate> createFromBase64OrPem(std::string_view text, SystemCerts* repository, LogBase& log);
  static Ref<Certificate> createFromPemCertificate(std::string_view text, SystemCerts* repository, LogBase& log);

  TolvaneX509& x509() const { return *m_x509; }

  // Forms, which are appended.
  bool getCertDer(DataBuffer& out) const { return out.append(m_x509->der()); }
  bool getBase64Der(StringBuffer& out) const;  // in lines of 64
  bool getPem(StringBuffer& out) const;
  bool getPkiPathBase64(StringBuffer& out) const;  // a path of this one certificate
  bool saveDerToFile(const XString& path, LogBase& log) const;

  // Names. A part is "CN", "C", "L", "O", "OU", "S", "ST", "E" or a dotted identifier.
  void getSubjectDN(XString& out, LogBase& log) const { m_x509->getDN(true, {}, out, log); }
  void getIssuerDN(XString& out, LogBase& log) const { m_x509->getDN(false, {}, out, log); }
  bool getSubjectPart(const char* part, XString& out, LogBase& log) const;
  bool getIssuerPart(const char* part, XString& out, LogBase& log) const;

  void getSerialNumber(XString& out) const { m_x509->getSerialNumber(out); }
  bool isExpired() const { return m_x509->isExpired(); }
  bool isSelfSigned() const { return m_x509->isSelfSigned(); }
  bool forSecureEmail() const;
  bool verifyCertSignature(const Certificate* issuer, LogBase& log) const {
    return m_x509->verifyCertSignature(issuer ? &issuer->x509() : nullptr, log);
  }

  // Keys. A private key goes out in its traditional form (PKCS#1, SEC1), into a buffer that wipes itself. The setters
  // drop the old key first, and do not ask whether the new one fits. One that was given none has the key that lies
  // beside it in a store of the system.
  bool getCertPublicKey(_qxPublicKey& key, LogBase& log) const;
  bool hasPrivateKey();
  bool wasGivenPrivateKey();
  bool getPrivateKey(_qxPublicKey& key, LogBase& log);  // a copy
  bool certGetPrivateKeyAsDER(DataBuffer& out, LogBase& log);
  bool getPrivateKeyPem(StringBuffer& out, LogBase& log);  // appends
  bool setPrivateKey(const _qxPublicKey& key, LogBase& log);
  bool setPrivateKeyDer(const DataBuffer& der, LogBase& log);

  SafeBagAttributes bagAttributes;  // under the object's lock

  // Nobody but the sender of a message says that it is who it claims to be.
  std::atomic<bool> cameWithMessage{false};

 private:
  explicit Certificate(Ref<TolvaneX509> x509) : m_x509(std::move(x509)) {}
  void noticePssKey();
  template <class Load>
  bool replacePrivateKey(Load load, LogBase& log);

  const Ref<TolvaneX509> m_x509;
  _qxPublicKey m_privateKey;
  bool m_keyWasGiven = false;
};

// Of several certificates for one key, the one to use comes first: valid now, and for the longest time.
void sortBestFirst(std::vector<Ref<Certificate>>& certs);

}  // namespace tolvane
