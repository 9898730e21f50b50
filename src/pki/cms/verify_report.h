// What verification tells about a signed message in the JSON of its log, under "pkcs7.verify". These are the message's
// claims, proven or not. The log's thread uses it.
#pragma once
#include "pki/cms/cms_model.h"

namespace tolvane {

class ClsJsonObject;

class VerifyReport {
 public:
  explicit VerifyReport(LogBase& log);

  void addDigestAlgorithm(const std::string& name);
  void addSigner(size_t index, const SignerInfo& signer);
  void addAttributes(size_t index, const SignerInfo& signer);

 private:
  void addPolicy(const std::string& path, const DerItem& policy);
  void put(const std::string& path, const std::string& text);

  ClsJsonObject* m_json;  // the log's; null when memory ran out
};

}  // namespace tolvane
