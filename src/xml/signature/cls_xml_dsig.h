// The public class XmlDSig: verifies the signatures of an XML text, one at a time. Any thread may call it.
//
// A key that the script names is the only one that counts. Without one, the key in the signature proves that the
// document is whole, but not who signed it. And no signature fixes where the signed element stands: a script reads the
// element that ReferenceUri names, in the very text that was verified (GetKeyInfo().GetRoot() is its tree).
#pragma once
#include <map>
#include <memory>

#include "crypto/keys/cls_public_key.h"
#include "crypto/secret.h"
#include "pki/certstore/system_certs.h"
#include "xml/signature/signed_document.h"

namespace tolvane {

class ClsBinData;
class ClsStringArray;
class ClsStringBuilder;
class ClsXmlCertVault;
class SigKeyInfo;

class ClsXmlDSig : public ClsBase, public SystemCertsHolder {
 public:
  static ClsXmlDSig* createNew();  // null when memory runs out

  void get_ExternalRefDirs(XString& out);  // separated by ";"
  void put_ExternalRefDirs(const XString& directories);
  bool get_IgnoreExternalRefs() const { return m_ignoreExternalRefs; }
  void put_IgnoreExternalRefs(bool ignore) { m_ignoreExternalRefs = ignore; }
  int32_t get_NumReferences();
  int32_t get_NumSignatures();
  // Of the last reference checked: 1 another digest, 2 external data is missing, 3 no such reference, 4 its target is
  // not found, 5 it has no canonical form, 99 anything else.
  int32_t get_RefFailReason() const { return int32_t(m_refOutcome.load()); }
  int32_t get_Selector();  // the signature that is looked at, from 0
  void put_Selector(int32_t index);

  bool LoadSignature(XString&& xml);  // a short text such as "a.xml" names a file, which never verifies
  bool LoadSignatureSb(ClsStringBuilder* xml);
  bool LoadSignatureBd(ClsBinData* xml);

  bool IsReferenceExternal(int32_t index);
  bool ReferenceUri(int32_t index, XString& out);
  bool GetCerts(ClsStringArray* out);  // appends; only the first is the signer's
  ClsXml* GetKeyInfo();
  ClsPublicKey* GetPublicKey();

  // The first four are for the signature that is selected now. All of them outlast a load.
  bool SetPublicKey(ClsPublicKey* key);
  bool SetRefDataBd(int32_t index, ClsBinData* bytes);
  bool SetRefDataFile(int32_t index, const XString& path);
  bool SetRefDataSb(int32_t index, ClsStringBuilder* text, const XString& charset);
  bool SetHmacKey(const XString& key, const XString& encoding);
  bool UseCertVault(ClsXmlCertVault* vault);

  // In sig_verify.cpp.
  bool VerifySignature(bool verifyReferenceDigests);
  bool VerifyReferenceDigest(int32_t index);

  // The method is "C14N" or "EXCL_C14N".
  bool CanonicalizeXml(const XString& xml, const XString& method, bool withComments, XString& out);
  bool CanonicalizeFragment(const XString& xml, const XString& fragmentId, const XString& method,
                            const XString& prefixList, bool withComments, XString& out);

  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  using Signature = SignedDocument::Signature;
  struct ExternalData {
    DataBuffer bytes;
    std::optional<std::string> path;  // in their place
  };

  bool load(StringBuffer& text, bool mayNameFile, LogBase& log);
  const Signature* selected(LogBase& log);
  const DSigReference* getReference(int32_t index, LogBase& log);
  ExternalData* resetExternalData(int32_t index, LogBase& log);
  SigKeyInfo readKeyInfo(LogBase& log);

  bool verifyReferences(const Signature& signature, LogBase& log);
  RefOutcome checkReference(const Signature& signature, int32_t index, SigDigester& digester, bool& lacksData,
                            LogBase& log);
  RefOutcome checkExternal(const DSigReference& reference, int32_t index, bool& lacksData, LogBase& log);
  bool verifyValue(const Signature& signature, LogBase& log);

  std::unique_ptr<SignedDocument> m_document;
  int32_t m_selector = 0;
  std::string m_externalRefDirs;
  std::map<int32_t, Ref<ClsPublicKey>> m_suppliedKeys;                 // by selector
  std::map<std::pair<int32_t, int32_t>, ExternalData> m_externalData;  // by selector and reference
  SecretBytes m_hmacKey;
  bool m_expectsHmac = false;  // also after a key that could not be decoded
  std::atomic<bool> m_ignoreExternalRefs{false};
  std::atomic<RefOutcome> m_refOutcome{RefOutcome::kOk};
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane
