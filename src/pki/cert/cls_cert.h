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

/// A certificate, with its private key if it has one.
class ClsCert : public ClsBase, public SystemCertsHolder {
 public:
  static constexpr uint32_t kClassCode = 3;
  ClsCert() { m_classCode = kClassCode; }
  static ClsCert* createNew();  // null when memory runs out

  // Loading. The old certificate is gone even when it fails, and so are the issuers known so far, except with
  // SetFromEncoded and LoadFromSmartcard.
  /// Loads a certificate from a file, DER or PEM, with the issuers behind it, but no key: see `SetPrivateKeyPem`.
  bool LoadFromFile(const XString& path);
  /// Loads a certificate from bytes, DER or PEM.
  bool LoadFromBinary(const DataBuffer& bytes);
  /// Loads a certificate from a `BinData`.
  bool LoadFromBd(ClsBinData* bytes);
  /// Loads a certificate from base64 or PEM.
  bool LoadFromBase64(const XString& text);
  /// Loads the first certificate of a PEM text, with the issuers behind it.
  bool LoadPem(const XString& text);
  /// Loads a certificate from base64, and keeps the issuers known so far.
  bool SetFromEncoded(const XString& text);
  /// Loads the certificate of the system's store with this name.
  bool LoadByCommonName(const XString& commonName);
  /// Loads the certificate of the system's store with this address.
  bool LoadByEmailAddress(const XString& emailAddress);
  /// Loads the certificate of the system's store with this issuer and number.
  bool LoadByIssuerAndSerialNumber(const XString& issuerCN, const XString& serialNumber);
  /// Loads a certificate from a smart card, which are not supported here.
  bool LoadFromSmartcard(const XString& preferredCsp);
  /// Loads a certificate with its key from the bytes of a PFX file.
  bool LoadPfxData(const DataBuffer& bytes, const XString& password);
  /// Loads a certificate with its key from a PFX file in a `BinData`.
  bool LoadPfxBd(ClsBinData* bytes, const XString& password);
  /// Loads a certificate with its key from a PFX file.
  bool LoadPfxFile(const XString& path, const XString& password);

  // Exporting.
  /// The certificate as bytes (DER).
  bool ExportCertDer(DataBuffer& out);
  /// Appends the certificate to a `BinData`, as DER.
  bool ExportCertDerBd(ClsBinData* out);
  /// Writes the certificate to a file, as DER.
  bool ExportCertDERFile(const XString& path);
  /// Writes the certificate to a file, as DER.
  bool SaveToFile(const XString& path);
  /// The certificate in base64.
  bool GetEncoded(XString& out);
  /// The certificate as PEM.
  bool ExportCertPEM(XString& out);
  /// Writes the certificate to a file, as PEM.
  bool ExportCertPEMFile(const XString& path);
  /// The certificate as XML.
  bool ExportCertXml(XString& out);
  /// The certificate in the form PkiPath, in base64.
  bool X509PKIPathv1(XString& out);
  /// Converts a PEM file.
  bool PemFileToDerFile(const XString& pemPath, const XString& derPath);
  /// The certificate with its key as the bytes of a PFX file.
  bool ExportToPfxData(const XString& password, bool includeCertChain, DataBuffer& out);
  /// Puts the certificate with its key into a `BinData`, as a PFX file.
  bool ExportToPfxBd(const XString& password, bool includeCertChain, ClsBinData* out);
  /// Writes the certificate with its key to a PFX file.
  bool ExportToPfxFile(const XString& path, const XString& password, bool includeCertChain);

  // Keys.
  /// Whether the private key is there.
  bool HasPrivateKey();
  /// The private key.
  ClsPrivateKey* ExportPrivateKey();
  /// The private key as PEM.
  bool GetPrivateKeyPem(XString& out);
  /// Adds the private key. It must fit the certificate.
  bool SetPrivateKey(ClsPrivateKey* key);
  /// Adds the private key from PEM. It must fit the certificate.
  bool SetPrivateKeyPem(const XString& pem);
  /// The public key.
  ClsPublicKey* ExportPublicKey();

  // Issuers and trust. Issuers are sought in the PFX file that was loaded, in a vault, and among trusted roots.
  /// The certificate of the issuer.
  ClsCert* FindIssuer();
  /// The certificate with its issuers.
  ClsCertChain* GetCertChain();
  /// Looks for issuers and keys in a vault. Load the certificate first.
  bool UseCertVault(ClsXmlCertVault* vault);
  /// Whether the signatures of it and its issuers are valid, up to a root. Ask `CertChain.IsRootTrusted`, too.
  bool VerifySignature();
  /// Whether the signatures of it and its issuers are valid, up to a root.
  bool get_SignatureVerified() { return VerifySignature(); }
  /// Whether its issuers lead to a trusted root.
  bool get_TrustedRoot();
  /// Always false: nobody is asked. See `Http.CreateOcspRequest`.
  bool get_Revoked();

  // What the certificate says.
  /// The owner's full name, with all parts.
  void get_SubjectDN(XString& out);
  /// The owner's country.
  void get_SubjectC(XString& out) { getSubjectPart("SubjectC", kOidCountry, out); }
  /// The owner's name, such as a host or a person.
  void get_SubjectCN(XString& out) { getSubjectPart("SubjectCN", kOidCommonName, out); }
  /// The owner's e-mail address.
  void get_SubjectE(XString& out) { getSubjectPart("SubjectE", kOidEmail, out); }
  /// The owner's city.
  void get_SubjectL(XString& out) { getSubjectPart("SubjectL", kOidLocality, out); }
  /// The owner's organization.
  void get_SubjectO(XString& out) { getSubjectPart("SubjectO", kOidOrganization, out); }
  /// The owner's department.
  void get_SubjectOU(XString& out) { getSubjectPart("SubjectOU", kOidUnit, out); }
  /// The owner's state.
  void get_SubjectS(XString& out) { getSubjectPart("SubjectS", kOidState, out); }
  /// The issuer's full name, with all parts.
  void get_IssuerDN(XString& out);
  /// The issuer's country.
  void get_IssuerC(XString& out) { getIssuerPart("IssuerC", kOidCountry, out); }
  /// The issuer's name.
  void get_IssuerCN(XString& out) { getIssuerPart("IssuerCN", kOidCommonName, out); }
  /// The issuer's e-mail address.
  void get_IssuerE(XString& out) { getIssuerPart("IssuerE", kOidEmail, out); }
  /// The issuer's city.
  void get_IssuerL(XString& out) { getIssuerPart("IssuerL", kOidLocality, out); }
  /// The issuer's organization.
  void get_IssuerO(XString& out) { getIssuerPart("IssuerO", kOidOrganization, out); }
  /// The issuer's department.
  void get_IssuerOU(XString& out) { getIssuerPart("IssuerOU", kOidUnit, out); }
  /// The issuer's state.
  void get_IssuerS(XString& out) { getIssuerPart("IssuerS", kOidState, out); }
  /// The serial number in hex.
  void get_SerialNumber(XString& out);
  /// The serial number as a decimal number.
  void get_SerialDecimal(XString& out);
  /// Its SHA-1 fingerprint in hex.
  void get_Sha1Thumbprint(XString& out);
  /// The id of its key, in base64.
  void get_SubjectKeyId(XString& out);
  /// The id of the issuer's key, in base64.
  void get_AuthorityKeyId(XString& out);
  /// Where one can ask whether it was revoked.
  void get_OcspUrl(XString& out);
  /// The e-mail address that it is for, or else the hosts.
  void get_Rfc822Name(XString& out);
  /// The first day on which it is valid, as text.
  void get_ValidFromStr(XString& out);
  /// The last day on which it is valid, as text.
  void get_ValidToStr(XString& out);
  /// The version of its form, mostly 3.
  int32_t get_CertVersion();
  // Bits: 0x80 signatures, 0x40 non-repudiation, 0x20 key and 0x10 data encipherment, 0x08 key agreement, 0x04 signs
  // certificates, 0x02 signs revocation lists.
  /// What the key is for, as bits: 0x80 signatures, 0x40 non-repudiation, 0x20 encrypting keys, 0x10 encrypting data,
  /// 0x08 key agreement, 0x04 signing certificates, 0x02 signing revocation lists.
  int32_t get_IntendedKeyUsage();
  /// Whether it is valid no more, or not yet.
  bool get_Expired();
  /// Whether it has issued itself.
  bool get_SelfSigned();
  /// Whether it has issued itself.
  bool get_IsRoot();
  /// Whether it is made for servers.
  bool get_ForServerAuthentication() { return listsPurpose("ForServerAuthentication", kOidServerAuth); }
  /// Whether it is made for clients.
  bool get_ForClientAuthentication() { return listsPurpose("ForClientAuthentication", kOidClientAuth); }
  /// Whether it is made for signing programs.
  bool get_ForCodeSigning() { return listsPurpose("ForCodeSigning", kOidCodeSigning); }
  /// Whether it is made for time stamps.
  bool get_ForTimeStamping() { return listsPurpose("ForTimeStamping", kOidTimeStamping); }
  /// Whether it is made for e-mails.
  bool get_ForSecureEmail();
  /// The first time at which it is valid.
  ClsDateTime* GetValidFromDt();
  /// The last time at which it is valid.
  ClsDateTime* GetValidToDt();
  /// An extension by its id, as XML.
  bool GetExtensionAsXml(const XString& oid, XString& out);
  /// A fingerprint of the public key, such as for `TlsPinSet`.
  bool GetSpkiFingerprint(const XString& hashAlg, const XString& encoding, XString& out);
  /// The hash of a part: `SubjectDN`, `IssuerDN`, `SubjectPublicKey` or `IssuerPublicKey`.
  bool HashOf(const XString& part, const XString& hashAlg, const XString& encoding, XString& out);

  bool toXString(XString& out) override;  // as GetEncoded

  // For other classes. New objects are the caller's, and null when they cannot be made.
  static ClsCert* createFromCert(Certificate* cert, LogBase& log);
  static ClsCert* createSharing(Certificate* cert, SystemCerts& known);  // and adds nothing to them
  ClsCert* cloneClsCert();                                               // shares the certificate and the known issuers
  Ref<Certificate> getCertificate();                                     // none when the object is empty
  std::vector<Ref<Certificate>> getSigners();                            // it and those that were loaded with it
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
