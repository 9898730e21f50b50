// The public class XmlDSigGen: signs XML. A script says where the signature goes and what it covers, gives a key, and
// signs any number of documents with that. References and objects only add up, and the rules of a document family stay
// in force, so one object serves one kind of document. Any thread may call it.
#pragma once
#include "core/string/text_view.h"
#include "xml/signature/sig_plan.h"

namespace tolvane {

class ClsStringBuilder;

/// Signs XML: say what is signed and where the signature goes, give a key, then `CreateXmlDSig`.
/// - References and objects stay for the next document. If other things are signed there, take a new `XmlDSigGen`.
class ClsXmlDSigGen : public ClsBase {
 public:
  static ClsXmlDSigGen* createNew();  // null when memory runs out

  /// Words that change details: `IndentedSignature`, `CompactSignedXml`, `NoXmlShorthand`, `EmptyTypeAttrs`,
  /// `KeepSigningTime`, `LocalSigningTime`, `FullLocalSigningTime`, `OmitAlreadyDefinedSigNamespace`,
  /// `ForceAddEnvelopedSignatureTransform`, `TransformSignatureXPath`, `ebXmlTransform`; for names and serial numbers
  /// of certificates `DnReverseOrder`, `IssuerSerialHex`, `IssuerSerialHexLower`, which stay in force for the object.
  void get_Behaviors(XString& out) { read(m_plan.behaviors, out); }
  void put_Behaviors(const XString& text) { write(m_plan.behaviors, text.view()); }
  /// The XML that tells about the key, with `KeyInfoType` `Custom`.
  void get_CustomKeyInfoXml(XString& out) { read(m_plan.customKeyInfo, out); }
  void put_CustomKeyInfoXml(const XString& text) { write(m_plan.customKeyInfo, trimmedView(text.view())); }
  /// The prefix of `InclusiveNamespaces` elements, `ec` at first.
  void get_IncNamespacePrefix(XString& out) { read(m_plan.inclusivePrefix, out); }
  void put_IncNamespacePrefix(const XString& text) { write(m_plan.inclusivePrefix, text.view()); }
  /// The namespace of `InclusiveNamespaces` elements.
  void get_IncNamespaceUri(XString& out) { read(m_plan.inclusiveUri, out); }
  void put_IncNamespaceUri(const XString& text) { write(m_plan.inclusiveUri, text.view()); }
  /// The id of the element that tells about the key.
  void get_KeyInfoId(XString& out) { read(m_plan.keyInfoId, out); }
  void put_KeyInfoId(const XString& text) { write(m_plan.keyInfoId, trimmedView(text.view())); }
  /// The name of the key, with `KeyInfoType` `KeyName`.
  void get_KeyInfoKeyName(XString& out) { read(m_plan.keyName, out); }
  void put_KeyInfoKeyName(const XString& text) { write(m_plan.keyName, trimmedView(text.view())); }
  /// What the signature tells about its key: `KeyValue`, `X509Data`, `X509Data+KeyValue`, `KeyName`, `Custom` or
  /// `None`.
  void get_KeyInfoType(XString& out) { read(m_plan.keyInfoType, out); }
  void put_KeyInfoType(const XString& text) { write(m_plan.keyInfoType, text.view()); }
  /// The id of the signature.
  void get_SigId(XString& out) { read(m_plan.signatureId, out); }
  void put_SigId(const XString& text) { write(m_plan.signatureId, trimmedView(text.view())); }
  /// Where the signature goes: the tags from the root down, such as `Envelope|Header`.
  void get_SigLocation(XString& out) { read(m_plan.location, out); }
  void put_SigLocation(const XString& text) { write(m_plan.location, text.view()); }
  /// The prefix of the signature's elements, `ds` at first.
  void get_SigNamespacePrefix(XString& out) { read(m_plan.prefix, out); }
  void put_SigNamespacePrefix(const XString& text) { write(m_plan.prefix, text.view()); }
  /// The namespace of the signature's elements.
  void get_SigNamespaceUri(XString& out) { read(m_plan.namespaceUri, out); }
  void put_SigNamespaceUri(const XString& text) { write(m_plan.namespaceUri, text.view()); }
  /// `EXCL_C14N`, as at first, or `C14N`.
  void get_SignedInfoCanonAlg(XString& out) { read(m_plan.canonAlg, out); }
  void put_SignedInfoCanonAlg(const XString& text) { write(m_plan.canonAlg, text.view()); }
  /// The hash of the signature, such as `sha256`.
  void get_SignedInfoDigestMethod(XString& out) { read(m_plan.digestMethod, out); }
  void put_SignedInfoDigestMethod(const XString& text) { write(m_plan.digestMethod, text.view()); }
  /// The id of the `SignedInfo` element.
  void get_SignedInfoId(XString& out) { read(m_plan.signedInfoId, out); }
  void put_SignedInfoId(const XString& text) { write(m_plan.signedInfoId, text.view()); }
  /// Namespace prefixes that the canonical form of `SignedInfo` declares in any case, with blanks between.
  void get_SignedInfoPrefixList(XString& out) { read(m_plan.prefixList, out); }
  void put_SignedInfoPrefixList(const XString& text) { write(m_plan.prefixList, text.view()); }
  /// `PKCS1-v1_5`, as at first, or `RSASSA-PSS`.
  void get_SigningAlg(XString& out) { read(m_plan.signingAlg, out); }
  void put_SigningAlg(const XString& text) { write(m_plan.signingAlg, text.view()); }
  /// The id of the element with the value of the signature.
  void get_SigValueId(XString& out) { read(m_plan.signatureValueId, out); }
  void put_SigValueId(const XString& text) { write(m_plan.signatureValueId, trimmedView(text.view())); }
  /// What the signature tells about the certificate: any of `Certificate`, `CertChain`, `IssuerSerial`, `SubjectName`
  /// and `SKI`.
  void get_X509Type(XString& out) { read(m_plan.x509Type, out); }
  void put_X509Type(const XString& text) { write(m_plan.x509Type, trimmedView(text.view())); }
  /// 0 into `SigLocation`, as its last child, 1 behind it, 2 before it.
  int32_t get_SigLocationMod();
  void put_SigLocationMod(int32_t placement);  // 0 as last child of SigLocation, 1 behind it, 2 before it

  /// Signs the element with this id; empty: the whole document. `digestMethod` is a hash such as `sha256`,
  /// `canonMethod` a canonical form such as `EXCL_C14N`. An id stands in an attribute named `Id` in any letter case, or
  /// `AssertionID`, with or without a prefix.
  bool AddSameDocRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                     const XString& prefixList, const XString& refType);
  /// Adds an object to the signature. `AddObjectRef` signs it.
  bool AddObject(const XString& id, const XString& content, const XString& mimeType, const XString& encoding);
  /// Signs an object of `AddObject`.
  bool AddObjectRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                    const XString& prefixList, const XString& refType);
  /// Adds an object with this content, and signs it.
  bool AddEnvelopedRef(const XString& id, ClsStringBuilder* content, const XString& digestMethod,
                       const XString& canonMethod, const XString& refType);
  /// Signs a file, which is not in the text.
  bool AddExternalFileRef(const XString& uri, const XString& path, const XString& digestMethod, const XString& refType);
  /// Signs the text of a `StringBuilder`, which is not in the text.
  bool AddExternalTextRef(const XString& uri, ClsStringBuilder* text, const XString& charset, bool includeBom,
                          const XString& digestMethod, const XString& refType);
  /// Signs the bytes of a `BinData`, which are not in the text.
  bool AddExternalBinaryRef(const XString& uri, ClsBinData* bytes, const XString& digestMethod, const XString& refType);
  /// Signs the XML of a `StringBuilder`, which is not in the text.
  bool AddExternalXmlRef(const XString& uri, ClsStringBuilder* xml, const XString& digestMethod,
                         const XString& canonMethod, const XString& refType);
  /// Gives an id to the `Reference` that names this URI or id.
  bool SetRefIdAttr(const XString& uriOrId, const XString& value);
  /// Adds a namespace to the signature.
  bool AddSignatureNamespace(const XString& prefix, const XString& uri);

  // A private key goes before an HMAC key.
  /// The private key that signs.
  bool SetPrivateKey(ClsPrivateKey* key);
  /// The certificate that the signature tells about, and whose key signs if you like.
  bool SetX509Cert(ClsCert* cert, bool usePrivateKey);
  /// The secret key that signs, from encoded text. `utf-8` takes the text itself. Of several keys the last one signs.
  bool SetHmacKey(const XString& key, const XString& encoding);

  /// Signs a document and gives it with the signature.
  bool CreateXmlDSig(const XString& document, XString& out);
  /// Signs the document in a `StringBuilder`. It stays as it was when that fails.
  bool CreateXmlDSigSb(ClsStringBuilder* document);
  /// What is to be signed, for somebody else who has the key.
  bool ConstructSignedInfo(ClsStringBuilder* document, XString& out);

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
