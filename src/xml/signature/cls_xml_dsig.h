// The public class XmlDSig: verifies the signatures of an XML text, one at a time. Any thread may call it.
//
// A key that the script names is the only one that counts. Without one, the key in the signature proves that the
// document is whole, but not who signed it. And no signature fixes where the signed element stands: a script reads the
// element that ReferenceUri names, in the very text that was verified (GetKeyInfo().GetRoot() is its tree).
#pragma once
#include <map>
#include <memory>

#include "crypto/keys/cls_public_key.h"
#include "crypto/keys/expected_keys.h"
#include "crypto/secret.h"
#include "pki/certstore/system_certs.h"
#include "xml/signature/signed_document.h"

namespace tolvane {

class ClsBinData;
class ClsStringArray;
class ClsStringBuilder;
class ClsXmlCertVault;
class SigKeyInfo;

/// Checks the signatures of an XML text. Name the key that you expect with `SetPublicKey`: the one in the signature
/// proves only that the text is whole.
/// - The first key that you set for a signature after a check replaces all that checked it before, also a secret.
class ClsXmlDSig : public ClsBase, public SystemCertsHolder {
 public:
  static ClsXmlDSig* createNew();  // null when memory runs out

  /// Folders, with ";" between, where signed files are sought.
  void get_ExternalRefDirs(XString& out);
  void put_ExternalRefDirs(const XString& directories);
  /// Passes over signed things that are not in the text.
  bool get_IgnoreExternalRefs() const { return m_ignoreExternalRefs; }
  void put_IgnoreExternalRefs(bool ignore) { m_ignoreExternalRefs = ignore; }
  /// How many things the signature covers.
  int32_t get_NumReferences();
  /// The number of signatures.
  int32_t get_NumSignatures();
  /// Why the last thing did not fit: 1 it was changed, 2 external data is missing, 3 no such index, 4 nothing says
  /// which object is meant, 5 it was not found, or more than once, or has no canonical form, 99 another reason.
  int32_t get_RefFailReason() const { return int32_t(m_refOutcome.load()); }
  /// Which signature is meant, from 0.
  int32_t get_Selector();
  void put_Selector(int32_t index);

  /// Loads a signed XML text, which must be as it came: `Xml` changes the white space, and that breaks signatures.
  /// A path won't do.
  bool LoadSignature(XString&& xml);
  /// Loads signed XML from a `StringBuilder`.
  bool LoadSignatureSb(ClsStringBuilder* xml);
  /// Loads signed XML from a `BinData`.
  bool LoadSignatureBd(ClsBinData* xml);

  /// Whether a signed thing is not in the text.
  bool IsReferenceExternal(int32_t index);
  /// What is signed, such as `#id`. Read that element, in the text that was checked.
  bool ReferenceUri(int32_t index, XString& out);
  /// Appends the certificates in the signature, in base64. Only the first is the signer's.
  bool GetCerts(ClsStringArray* out);
  /// What the signature says about its key.
  ClsXml* GetKeyInfo();
  /// The key in the signature. Anybody can make one.
  ClsPublicKey* GetPublicKey();

  // The first four are for the signature that is selected now. All of them outlast a load.
  /// The public key that you expect, for the signature that `Selector` means now. It stays when another text is loaded.
  bool SetPublicKey(ClsPublicKey* key);
  /// The bytes of a signed thing that is not in the text. They stay when another text is loaded.
  bool SetRefDataBd(int32_t index, ClsBinData* bytes);
  /// The file of a signed thing that is not in the text. It stays when another text is loaded.
  bool SetRefDataFile(int32_t index, const XString& path);
  /// The text of a signed thing that is not in the text. It stays when another text is loaded.
  bool SetRefDataSb(int32_t index, ClsStringBuilder* text, const XString& charset);
  /// The secret key that you expect, from encoded text. `utf-8` takes the text itself.
  bool SetHmacKey(const XString& key, const XString& encoding);
  /// Looks for certificates in a vault.
  bool UseCertVault(ClsXmlCertVault* vault);

  // In sig_verify.cpp.
  /// Whether the signature is valid, and with `verifyReferenceDigests` also all that it covers.
  bool VerifySignature(bool verifyReferenceDigests);
  /// Whether a signed thing is unchanged.
  bool VerifyReferenceDigest(int32_t index);

  /// The canonical form of XML, by the method `C14N` or `EXCL_C14N`.
  bool CanonicalizeXml(const XString& xml, const XString& method, bool withComments, XString& out);
  /// The canonical form of the element with an id: see `CanonicalizeXml`.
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
  std::map<int32_t, _qxPublicKey> m_suppliedKeys;                      // by selector
  std::map<std::pair<int32_t, int32_t>, ExternalData> m_externalData;  // by selector and reference
  SecretBytes m_hmacKey;
  bool m_expectsHmac = false;   // also after a key that could not be decoded
  ExpectedKeys m_expectedKeys;  // by selector
  std::atomic<bool> m_ignoreExternalRefs{false};
  std::atomic<RefOutcome> m_refOutcome{RefOutcome::kOk};
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane
