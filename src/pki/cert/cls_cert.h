// The public class Cert: one certificate, with its private key where that is known, and the certificates among which
// its issuers are sought. Any thread may call it.
#pragma once
#include <optional>

#include "core/call/cls_base.h"
#include "pki/certstore/system_certs.h"

namespace tolvane {

class ClsBinData;
class ClsCertChain;
class ClsDateTime;
class ClsPrivateKey;
class ClsPublicKey;
class ClsXmlCertVault;

class ClsCert : public ClsBase, public SystemCertsHolder {
 public:
  static constexpr uint32_t kClassCode = 3;
  ClsCert() { m_classCode = kClassCode; }
  static ClsCert* createNew();  // null when memory runs out

  // Loading. The old certificate is gone even when it fails, and so are the issuers known so far, except with
  // SetFromEncoded and LoadFromSmartcard.
  bool LoadFromFile(const XString& path);  // DER or PEM; of several certificates the first
  bool LoadFromBinary(const DataBuffer& bytes);
  bool LoadFromBd(ClsBinData* bytes);
  bool LoadFromBase64(const XString& text);
  bool LoadPem(const XString& text);
  bool SetFromEncoded(const XString& text);
  bool LoadByCommonName(const XString& commonName);
  bool LoadByEmailAddress(const XString& emailAddress);
  bool LoadByIssuerAndSerialNumber(const XString& issuerCN, const XString& serialNumber);
  bool LoadFromSmartcard(const XString& preferredCsp);
  bool LoadPfxData(const DataBuffer& bytes, const XString& password);
  bool LoadPfxBd(ClsBinData* bytes, const XString& password);
  bool LoadPfxFile(const XString& path, const XString& password);

  // Exporting.
  bool ExportCertDer(DataBuffer& out);
  bool ExportCertDerBd(ClsBinData* out);        // appends
  bool ExportCertDERFile(const XString& path);  // scripts write ExportCertDerFile
  bool SaveToFile(const XString& path);
  bool GetEncoded(XString& out);
  bool ExportCertPEM(XString& out);  // scripts write ExportCertPem and ExportCertPemFile
  bool ExportCertPEMFile(const XString& path);
  bool ExportCertXml(XString& out);
  bool X509PKIPathv1(XString& out);
  bool PemFileToDerFile(const XString& pemPath, const XString& derPath);
  bool ExportToPfxData(const XString& password, bool includeCertChain, DataBuffer& out);
  bool ExportToPfxBd(const XString& password, bool includeCertChain, ClsBinData* out);  // replaces
  bool ExportToPfxFile(const XString& path, const XString& password, bool includeCertChain);

  // Keys.
  bool HasPrivateKey();
  ClsPrivateKey* ExportPrivateKey();
  bool GetPrivateKeyPem(XString& out);
  bool SetPrivateKey(ClsPrivateKey* key);
  bool SetPrivateKeyPem(const XString& pem);
  ClsPublicKey* ExportPublicKey();

  // Issuers and trust. Issuers are sought in the PFX file that was loaded, in a vault, and among trusted roots.
  ClsCert* FindIssuer();  // of a self-signed certificate: this same object
  ClsCertChain* GetCertChain();
  bool UseCertVault(ClsXmlCertVault* vault);  // until the next load
  bool VerifySignature();                     // of the whole chain, which must reach a root
  bool get_SignatureVerified() { return VerifySignature(); }
  bool get_TrustedRoot();
  bool get_Revoked();  // always false: nobody is asked

  // What the certificate says.
  void get_SubjectDN(XString& out);
  void get_SubjectC(XString& out) { getSubjectPart("SubjectC", kOidCountry, out); }
  void get_SubjectCN(XString& out) { getSubjectPart("SubjectCN", kOidCommonName, out); }
  void get_SubjectE(XString& out) { getSubjectPart("SubjectE", kOidEmail, out); }
  void get_SubjectL(XString& out) { getSubjectPart("SubjectL", kOidLocality, out); }
  void get_SubjectO(XString& out) { getSubjectPart("SubjectO", kOidOrganization, out); }
  void get_SubjectOU(XString& out) { getSubjectPart("SubjectOU", kOidUnit, out); }
  void get_SubjectS(XString& out) { getSubjectPart("SubjectS", kOidState, out); }
  void get_IssuerDN(XString& out);
  void get_IssuerC(XString& out) { getIssuerPart("IssuerC", kOidCountry, out); }
  void get_IssuerCN(XString& out) { getIssuerPart("IssuerCN", kOidCommonName, out); }
  void get_IssuerE(XString& out) { getIssuerPart("IssuerE", kOidEmail, out); }
  void get_IssuerL(XString& out) { getIssuerPart("IssuerL", kOidLocality, out); }
  void get_IssuerO(XString& out) { getIssuerPart("IssuerO", kOidOrganization, out); }
  void get_IssuerOU(XString& out) { getIssuerPart("IssuerOU", kOidUnit, out); }
  void get_IssuerS(XString& out) { getIssuerPart("IssuerS", kOidState, out); }
  void get_SerialNumber(XString& out);
  void get_SerialDecimal(XString& out);
  void get_Sha1Thumbprint(XString& out);
  void get_SubjectKeyId(XString& out);
  void get_AuthorityKeyId(XString& out);
  void get_OcspUrl(XString& out);
  void get_Rfc822Name(XString& out);
  void get_ValidFromStr(XString& out);
  void get_ValidToStr(XString& out);
  int32_t get_CertVersion();
  // Bits: 0x80 signatures, 0x40 non-repudiation, 0x20 key and 0x10 data encipherment, 0x08 key agreement, 0x04 signs
  // certificates, 0x02 signs revocation lists.
  int32_t get_IntendedKeyUsage();
  bool get_Expired();
  bool get_SelfSigned();
  bool get_IsRoot();
  bool get_ForServerAuthentication() { return listsPurpose("ForServerAuthentication", kOidServerAuth); }
  bool get_ForClientAuthentication() { return listsPurpose("ForClientAuthentication", kOidClientAuth); }
  bool get_ForCodeSigning() { return listsPurpose("ForCodeSigning", kOidCodeSigning); }
  bool get_ForTimeStamping() { return listsPurpose("ForTimeStamping", kOidTimeStamping); }
  bool get_ForSecureEmail();
  ClsDateTime* GetValidFromDt();
  ClsDateTime* GetValidToDt();
  bool GetExtensionAsXml(const XString& oid, XString& out);
  bool GetSpkiFingerprint(const XString& hashAlg, const XString& encoding, XString& out);
  // The part is "SubjectDN", "IssuerDN", "SubjectPublicKey" or "IssuerPublicKey".
  bool HashOf(const XString& part, const XString& hashAlg, const XString& encoding, XString& out);

  bool toXString(XString& out) override;  // as GetEncoded

  // For other classes. New objects are the caller's, and null when they cannot be made.
  static ClsCert* createFromCert(Certificate* cert, LogBase& log);
  static ClsCert* createSharing(Certificate* cert, SystemCerts& known);  // and adds nothing to them
  ClsCert* cloneClsCert();                                               // shares the certificate and the known issuers
  Ref<Certificate> getCertificate();                                     // none when the object is empty
  std::vector<Ref<Certificate>> getSigners();                            // it and those that were loaded with it
  bool injectCert(Certificate* cert, LogBase& log);                      // the known issuers stay
  bool loadFromBinary(std::string_view bytes, LogBase& log);
  bool getFriendlyName(XString& out);
  bool hasPrivateKey(LogBase& log);
  ClsPrivateKey* exportPrivateKey(LogBase& log);
  ClsPublicKey* exportPublicKey(LogBase& log);
  bool setPrivateKey(ClsPrivateKey& key, LogBase& log);
  ClsCert* findIssuer(LogBase& log);
  ClsCert* findIssuer2(SystemCerts& first, LogBase& log);  // looks there before it looks here
  ClsCertChain* getCertChain(bool mustReachRoot, LogBase& log);

 private:
  struct Verdict {
    bool verified;
    uint64_t numTrustChanges;  // when it was reached
  };

  bool needCert(LogBase& log) const;  // logs the error
  // The frame of a member that ends without "Success.", and gives its neutral value when there is no certificate.
  template <class Read>
  auto inspect(const char* member, Read read) -> std::invoke_result_t<Read, LogBase&> {
    MethodFrame frame(*this, member);
    frame.quiet();
    return needCert(frame.log) ? read(frame.log) : std::invoke_result_t<Read, LogBase&>();
  }

  void setCert(Certificate* cert);
  void beginLoad();  // forgets the certificate and the known issuers
  bool finishLoad(Certificate* cert, LogBase& log);
  bool loadEncoded(const XString& text, LogBase& log);
  bool loadPfx(const DataBuffer& bytes, const XString& password, LogBase& log);
  bool exportToPfx(DataBuffer& out, const XString& password, bool includeCertChain, LogBase& log);
  bool takeFound(Certificate* found, LogBase& log);
  bool exportText(const char* method, bool (Certificate::*append)(StringBuffer&) const, XString& out);
  void getSubjectPart(const char* property, std::string_view oid, XString& out);
  void getIssuerPart(const char* property, std::string_view oid, XString& out);
  bool listsPurpose(const char* property, std::string_view oid);
  TolvaneSysTime getValidity(const char* member, bool fromDate);

  Ref<Certificate> m_cert;
  std::optional<Verdict> m_verdict;  // of VerifySignature
};

}  // namespace tolvane
