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

class ClsXmlCertVault : public ClsBase {
 public:
  ClsXmlCertVault();
  ~ClsXmlCertVault() override;
  static ClsXmlCertVault* createNew();  // null when memory runs out

  void get_MasterPassword(XString& out);  // protects the keys in the XML; "default" until it is set
  void put_MasterPassword(const XString& password);

  bool AddCert(ClsCert* cert);
  bool AddCertBinary(const DataBuffer& bytes);
  bool AddCertChain(ClsCertChain* chain);
  bool AddCertEncoded(const XString& encoded, const XString& encoding);
  bool AddCertFile(const XString& path);
  bool AddCertString(const XString& text);
  bool AddPemFile(const XString& pathOrText, const XString& password);
  bool AddPfx(ClsPfx* pfx);
  bool AddPfxBinary(const DataBuffer& bytes, const XString& password);
  bool AddPfxEncoded(const XString& encoded, const XString& encoding, const XString& password);
  bool AddPfxFile(const XString& path, const XString& password);

  bool GetXml(XString& out);
  bool LoadXml(const XString& text);
  bool LoadXmlFile(const XString& path);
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
