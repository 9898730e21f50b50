// The public class XmlCertVault: certificates and private keys that are kept in one XML document, for other objects to
// search. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/object/ref.h"

namespace tolvane {

class CertMgr;
class Certificate;
class ClsCert;
class ClsCertChain;
class ClsPfx;
class Pkcs12;
class SystemCerts;

/// Certificates and keys that many classes can use to find what they need, kept as XML.
class ClsXmlCertVault : public ClsBase {
 public:
  ClsXmlCertVault();
  ~ClsXmlCertVault() override;
  static ClsXmlCertVault* createNew();  // null when memory runs out

  /// The password for the keys in the XML. Set one of your own.
  void get_MasterPassword(XString& out);
  void put_MasterPassword(const XString& password);

  /// Adds a certificate, with its key if it has one.
  bool AddCert(ClsCert* cert);
  /// Adds a certificate from bytes.
  bool AddCertBinary(const DataBuffer& bytes);
  /// Adds certificates.
  bool AddCertChain(ClsCertChain* chain);
  /// Adds a certificate from encoded text.
  bool AddCertEncoded(const XString& encoded, const XString& encoding);
  /// Adds a certificate from a file.
  bool AddCertFile(const XString& path);
  /// Adds a certificate from PEM or base64.
  bool AddCertString(const XString& text);
  /// Adds the keys and certificates of a PEM file or text. A key is kept only if its certificate stands beside it.
  bool AddPemFile(const XString& pathOrText, const XString& password);
  /// Adds the keys and certificates of a `Pfx`.
  bool AddPfx(ClsPfx* pfx);
  /// Adds the keys and certificates in the bytes of a PFX file.
  bool AddPfxBinary(const DataBuffer& bytes, const XString& password);
  /// Adds the keys and certificates of a PFX file in encoded text.
  bool AddPfxEncoded(const XString& encoded, const XString& encoding, const XString& password);
  /// Adds the keys and certificates of a PFX file.
  bool AddPfxFile(const XString& path, const XString& password);

  /// All of it as XML.
  bool GetXml(XString& out);
  /// Loads the XML of `GetXml`.
  bool LoadXml(const XString& text);
  /// Loads the XML of `GetXml` from a file.
  bool LoadXmlFile(const XString& path);
  /// Writes all of it to a file, as XML.
  bool SaveXml(const XString& path);
  bool toXString(XString& out) override;  // as GetXml

  // What each UseCertVault does: the source gets the certificates and keys that the vault holds now. False for a vault
  // that was never used.
  bool addTo(SystemCerts& source, LogBase& log);

 private:
  CertMgr& vault();  // made at the first use
  bool addCertificate(const Ref<Certificate>& cert, LogBase& log);
  bool addPfxData(const DataBuffer& bytes, const XString& password, LogBase& log);
  bool addPkcs12(const Pkcs12& pkcs12, const XString& password, LogBase& log);

  Ref<CertMgr> m_vault;
};

}  // namespace tolvane
