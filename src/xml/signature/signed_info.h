// What a SignedInfo says. A verifier believes it only when it was read from the very bytes that the signature covers.
#pragma once
#include "xml/signature/sig_transform.h"

namespace tolvane {

class TreeNode;

struct DSigReference {
  bool isExternal() const;

  std::optional<std::string> uri;
  SigTransforms transforms;
  int hashId = kDefaultDigest;
  std::string digestValue;  // base64, without white space
};

struct SignedInfo {
  static SignedInfo read(const TreeNode* element, LogBase& log);  // empty for null

  std::optional<std::string> canonUri, signatureUri;
  CanonMethod canon;  // Canonical XML 1.0 when the identifier is not known
  std::vector<DSigReference> references;
};

}  // namespace tolvane
