// The public class CertChain: a certificate, its issuer, that one's issuer and so on. Any thread may call it, so a
// connection and a script can share one chain: each keeps a Ref.
#pragma once
#include <vector>

#include "core/lists/arrays.h"
#include "core/call/cls_base.h"
#include "pki/x509/certificate.h"

namespace tolvane {

class ClsCert;
class ClsJsonObject;
class ClsTrustedRoots;

class ClsCertChain : public ClsBase {
 public:
  static constexpr uint32_t kClassCode = 4;
  ClsCertChain() { m_classCode = kClassCode; }
  static ClsCertChain* createNew();  // null when memory runs out

  int32_t get_NumCerts();
  int32_t get_NumExpiredCerts();
  bool get_ReachesRoot();

  ClsCert* GetCert(int32_t index);
  bool IsRootTrusted(ClsTrustedRoots* roots);
  bool LoadX5C(ClsJsonObject* json);  // appends
  bool VerifyCertSignatures();        // all of verifyPath (x509/cert_check.h); no dates

  // For other classes. The arrays hold CertificateHolders.
  // As far up as issuers are found, unverified; null when that fails.
  static ClsCertChain* constructCertChain(Certificate& cert, SystemCerts& known, bool mustReachRoot, LogBase& log);
  void appendCert(Certificate& cert);
  void copyChain(const ExtPtrArray& holders, LogBase& log);  // replaces the chain
  bool copyToChain(ExtPtrArray& holders);                    // replaces what the array holds
  Ref<Certificate> getCertificate(int index);                // none for an index out of range
  std::vector<Ref<Certificate>> getCertificates();
  ClsCert* getCertInChain(int index, LogBase& log);
  bool getCertBinary(int index, DataBuffer& out);  // replaces out
  bool getPrivateKey(int index, DataBuffer& out, LogBase& log);
  bool loadX5C(ClsJsonObject& json, LogBase& log);
  bool verifyCertSignatures(LogBase& log);
  void logCertChain(LogBase& log);

 private:
  std::vector<Ref<Certificate>> m_certs;
};

using SharedCertChain = Ref<ClsCertChain>;

}  // namespace tolvane
