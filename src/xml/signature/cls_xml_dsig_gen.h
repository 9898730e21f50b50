// The public class XmlDSigGen: signs XML. A script says where the signature goes and what it covers, gives a key, and
// signs any number of documents with that. References and objects only add up, and the rules of a document family stay
// in force, so one object serves one kind of document. Any thread may call it.
#pragma once
#include "core/string/text_view.h"
#include "xml/signature/sig_plan.h"

namespace tolvane {

class ClsStringBuilder;

class ClsXmlDSigGen : public ClsBase {
 public:
  static ClsXmlDSigGen* createNew();  // null when memory runs out

  // Any of the words IndentedSignature, CompactSignedXml, NoXmlShorthand, EmptyTypeAttrs, KeepSigningTime,
  // LocalSigningTime, FullLocalSigningTime, OmitAlreadyDefinedSigNamespace, ForceAddEnvelopedSignatureTransform,
  // TransformSignatureXPath and ebXmlTransform.
  void get_Behaviors(XString& out) { read(m_plan.behaviors, out); }
  void put_Behaviors(const XString& text) { write(m_plan.behaviors, text.view()); }
  void get_CustomKeyInfoXml(XString& out) { read(m_plan.customKeyInfo, out); }
  void put_CustomKeyInfoXml(const XString& text) { write(m_plan.customKeyInfo, trimmedView(text.view())); }
  void get_IncNamespacePrefix(XString& out) { read(m_plan.inclusivePrefix, out); }
  void put_IncNamespacePrefix(const XString& text) { write(m_plan.inclusivePrefix, text.view()); }
  void get_IncNamespaceUri(XString& out) { read(m_plan.inclusiveUri, out); }
  void put_IncNamespaceUri(const XString& text) { write(m_plan.inclusiveUri, text.view()); }
  void get_KeyInfoId(XString& out) { read(m_plan.keyInfoId, out); }
  void put_KeyInfoId(const XString& text) { write(m_plan.keyInfoId, trimmedView(text.view())); }
  void get_KeyInfoKeyName(XString& out) { read(m_plan.keyName, out); }
  void put_KeyInfoKeyName(const XString& text) { write(m_plan.keyName, trimmedView(text.view())); }
  // "KeyValue", "X509Data", "X509Data+KeyValue", "KeyName", "Custom" or "None".
  void get_KeyInfoType(XString& out) { read(m_plan.keyInfoType, out); }
  void put_KeyInfoType(const XString& text) { write(m_plan.keyInfoType, text.view()); }
  void get_SigId(XString& out) { read(m_plan.signatureId, out); }
  void put_SigId(const XString& text) { write(m_plan.signatureId, trimmedView(text.view())); }
  void get_SigLocation(XString& out) { read(m_plan.location, out); }  // the tags from the root down: "Envelope|Header"
  void put_SigLocation(const XString& text) { write(m_plan.location, text.view()); }
  void get_SigNamespacePrefix(XString& out) { read(m_plan.prefix, out); }
  void put_SigNamespacePrefix(const XString& text) { write(m_plan.prefix, text.view()); }
  void get_SigNamespaceUri(XString& out) { read(m_plan.namespaceUri, out); }
  void put_SigNamespaceUri(const XString& text) { write(m_plan.namespaceUri, text.view()); }
  void get_SignedInfoCanonAlg(XString& out) { read(m_plan.canonAlg, out); }  // "EXCL_C14N" or "C14N"
  void put_SignedInfoCanonAlg(const XString& text) { write(m_plan.canonAlg, text.view()); }
  void get_SignedInfoDigestMethod(XString& out) { read(m_plan.digestMethod, out); }
  void put_SignedInfoDigestMethod(const XString& text) { write(m_plan.digestMethod, text.view()); }
  void get_SignedInfoId(XString& out) { read(m_plan.signedInfoId, out); }
  void put_SignedInfoId(const XString& text) { write(m_plan.signedInfoId, text.view()); }
  void get_SignedInfoPrefixList(XString& out) { read(m_plan.prefixList, out); }
  void put_SignedInfoPrefixList(const XString& text) { write(m_plan.prefixList, text.view()); }
  void get_SigningAlg(XString& out) { read(m_plan.signingAlg, out); }  // "PKCS1-v1_5" or "RSASSA-PSS"
  void put_SigningAlg(const XString& text) { write(m_plan.signingAlg, text.view()); }
  void get_SigValueId(XString& out) { read(m_plan.signatureValueId, out); }
  void put_SigValueId(const XString& text) { write(m_plan.signatureValueId, trimmedView(text.view())); }
  // Any of "Certificate", "CertChain", "IssuerSerial", "SubjectName" and "SKI".
  void get_X509Type(XString& out) { read(m_plan.x509Type, out); }
  void put_X509Type(const XString& text) { write(m_plan.x509Type, trimmedView(text.view())); }
  int32_t get_SigLocationMod();
  void put_SigLocationMod(int32_t placement);  // 0 as last child of SigLocation, 1 behind it, 2 before it

  // What is signed. An empty id stands for the whole document. Texts and bytes are copied at once.
  bool AddSameDocRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                     const XString& prefixList, const XString& refType);
  bool AddObject(const XString& id, const XString& content, const XString& mimeType, const XString& encoding);
  bool AddObjectRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                    const XString& prefixList, const XString& refType);
  bool AddEnvelopedRef(const XString& id, ClsStringBuilder* content, const XString& digestMethod,
                       const XString& canonMethod, const XString& refType);  // both of the two before
  bool AddExternalFileRef(const XString& uri, const XString& path, const XString& digestMethod, const XString& refType);
  bool AddExternalTextRef(const XString& uri, ClsStringBuilder* text, const XString& charset, bool includeBom,
                          const XString& digestMethod, const XString& refType);
  bool AddExternalBinaryRef(const XString& uri, ClsBinData* bytes, const XString& digestMethod, const XString& refType);
  bool AddExternalXmlRef(const XString& uri, ClsStringBuilder* xml, const XString& digestMethod,
                         const XString& canonMethod, const XString& refType);
  bool SetRefIdAttr(const XString& uriOrId, const XString& value);  // the Id of the Reference element itself
  bool AddSignatureNamespace(const XString& prefix, const XString& uri);

  // A private key goes before an HMAC key.
  bool SetPrivateKey(ClsPrivateKey* key);
  bool SetX509Cert(ClsCert* cert, bool usePrivateKey);
  bool SetHmacKey(const XString& key, const XString& encoding);

  bool CreateXmlDSig(const XString& document, XString& out);
  bool CreateXmlDSigSb(ClsStringBuilder* document);                    // which stays as it was after a failure
  bool ConstructSignedInfo(ClsStringBuilder* document, XString& out);  // its canonical form, to be signed elsewhere

 private:
  void read(const std::string& setting, XString& out);
  void write(std::string& setting, std::string_view text);
  bool addReference(const char* method, PlannedReference reference);
  void addObject(std::string_view id, std::string_view content, std::string_view mimeType, std::string_view encoding,
                 LogBase& log);
  bool sign(const char* method, const XString& document, SigProduct product, XString& out);

  SigPlan m_plan;
};

}  // namespace tolvane
