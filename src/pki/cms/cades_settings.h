// The base of the public classes that sign: which attributes their signatures get. The settings have a lock of their
// own, so that a script can set them while a task runs.
#pragma once
#include <mutex>
#include <string>

namespace tolvane {

class XString;

struct CadesSettings {
  bool isPolicyEnabled() const { return enabled && !policyId.empty() && !policyUri.empty(); }
  bool isIcpBrasil() const { return policyUri.find("icpbrasil") != std::string::npos; }  // Brazil's signature profile

  bool enabled = false;
  std::string policyId, policyUri;
  std::string policyHash;  // base64
  std::string signingAttributes = R"({ "contentType": 1, "signingTime": 1, "messageDigest": 1 })";
};

class _clsCades {
 public:
  virtual ~_clsCades() = default;

  /// Signs in the form CAdES, with the policy below.
  bool get_CadesEnabled() { return cadesSettings().enabled; }
  void put_CadesEnabled(bool enabled);
  /// The id of the signature policy.
  void get_CadesSigPolicyId(XString& out) { getText(m_cades.policyId, out); }
  void put_CadesSigPolicyId(const XString& oid) { putText(m_cades.policyId, oid); }
  /// Where the signature policy can be read.
  void get_CadesSigPolicyUri(XString& out) { getText(m_cades.policyUri, out); }
  void put_CadesSigPolicyUri(const XString& uri) { putText(m_cades.policyUri, uri); }
  /// The hash of the signature policy.
  void get_CadesSigPolicyHash(XString& out) { getText(m_cades.policyHash, out); }
  void put_CadesSigPolicyHash(const XString& hash) { putText(m_cades.policyHash, hash); }
  /// What is signed beside the data, as JSON.
  void get_SigningAttributes(XString& out) { getText(m_cades.signingAttributes, out); }
  void put_SigningAttributes(const XString& json) { putText(m_cades.signingAttributes, json); }

  CadesSettings cadesSettings() const;

 private:
  void getText(const std::string& setting, XString& out) const;
  void putText(std::string& setting, const XString& value);

  mutable std::mutex m_cadesLock;
  CadesSettings m_cades;
};

}  // namespace tolvane
