// All that a script has said about the signature that it wants: settings, references, objects and keys. It is used
// under the lock of its XmlDSigGen.
#pragma once
#include <vector>

#include "crypto/secret.h"
#include "pki/cert/cls_cert.h"
#include "xml/signature/doc_families.h"
#include "xml/signature/sig_transform.h"

namespace tolvane {

struct PlannedReference {
  enum Kind { kSameDocument, kObject, kExternalFile, kExternalBytes, kExternalXml };

  bool isExternal() const { return kind >= kExternalFile; }

  Kind kind;
  std::string target;  // an Id, which is empty for the whole document, or an external URI
  std::string digestMethod, canonMethod = {}, prefixList = {}, type = {};
  std::string data = {};  // the path, the bytes or the XML of an external one
  std::string id = {};    // of the Reference element itself
};

struct PlannedObject {
  std::string id, mimeType, encoding, content;
  std::string properties = {};   // XAdES properties as the script gave them, since each signer fills in his own values
  std::string signingTime = {};  // the one that was filled in last
};

enum class SigProduct { kDocument, kSignedInfo };

struct SigPlan {
  enum Placement { kLastChild = 0, kNextSibling = 1, kPreviousSibling = 2 };

  bool hasBehavior(std::string_view word) const { return hasPartNoCase(behaviors, word); }
  bool isCompact() const { return hasBehavior("CompactSignedXml"); }
  // Such a reference can only be digested once the signature stands in the document.
  bool pointsIntoSignature(const PlannedReference& reference) const {
    return reference.kind == PlannedReference::kObject ||
           (!reference.isExternal() && !keyInfoId.empty() && reference.target == keyInfoId);
  }

  // The signature would bring this Id a second time.
  bool hasOwnId(const std::string& id) const {
    return !id.empty() && (id == signatureId || id == signedInfoId || id == signatureValueId);
  }

  std::string behaviors;
  std::string location;  // the tags from the document element down, with "|" between them
  Placement placement = kLastChild;
  std::string prefix = "ds", namespaceUri{kDsigNamespace};
  std::string inclusivePrefix = "ec", inclusiveUri{kExclusiveCanonUri};
  std::vector<std::pair<std::string, std::string>> moreNamespaces;  // prefix and URI
  std::string signatureId, signedInfoId, signatureValueId, keyInfoId;
  std::string signingAlg = "PKCS1-v1_5", canonAlg = "EXCL_C14N", prefixList, digestMethod = "sha256";
  std::string keyInfoType = "KeyValue", x509Type = "Certificate", keyName, customKeyInfo;

  std::vector<PlannedReference> references;
  std::vector<PlannedObject> objects;
  FamilyRules families;

  _qxPublicKey privateKey;
  Ref<ClsCert> cert;  // an object of our own, which is not empty
  SecretBytes hmacKey;

  // The last call without a key that has set the signing time.
  SigProduct timedProduct = SigProduct::kDocument;
  size_t timedDocument = 0;  // its hash
};

// The signed document, or only the canonical form of its SignedInfo. It replaces `out`, and the plan keeps what the
// document's family has changed. In sig_create.cpp.
bool createSignature(SigPlan& plan, std::string_view document, SigProduct product, StringBuffer& out, LogBase& log);

}  // namespace tolvane
