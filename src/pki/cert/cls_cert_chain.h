// The public class CertChain: a certificate, its issuer, that one's issuer and so on. Any thread may call it, so a
// connection and a script can share one chain: each keeps a Ref.
#pragma once
#include <vector>

#include "core/call/cls_base.h"
#include "core/lists/arrays.h"
#include "pki/x509/certificate.h"

namespace tolvane {

class ClsCert;
class ClsJsonObject;
class ClsTrustedRoots;

/// A certificate with its issuers, the root last.
class ClsCertChain : public ClsBase {
 public:
  static constexpr uint32_t kClassCode = 4;
  ClsCertChain() { m_classCode = kClassCode; }
  static ClsCertChain* createNew();  // null when memory runs out

  /// The number of certificates.
  int32_t get_NumCerts();
  /// How many of them are expired.
  int32_t get_NumExpiredCerts();
  /// Whether the last one is a root.
  bool get_ReachesRoot();

  /// A certificate by its index, 0 for the first.
  ClsCert* GetCert(int32_t index);
  /// Whether the root is in the list and has signed what leads to the first one.
  bool IsRootTrusted(ClsTrustedRoots* roots);
  /// Appends the certificates in the member `x5c` of a JSON key.
  bool LoadX5C(ClsJsonObject* json);
  /// Whether all signatures are valid. Dates are not looked at: ask `NumExpiredCerts`.
  bool VerifyCertSignatures();  // all of verifyPath (x509/cert_check.h); no dates

  // For other classes. The arrays hold CertificateHolders.
  // As far up as issuers are found, unverified; null when that fails.
  static ClsCertChain* constructCertChain(Certificate& cert, SystemCerts& known, bool mustReachRoot, LogBase& log);
  // For a script that takes one out of a collection: whoever signs with it must be able to send its issuers, too.
  static ClsCert* createCertWithIssuers(Certificate& cert, SystemCerts& known);  // null when memory runs out
  void appendCert(Certificate& cert);
  void copyChain(const ExtPtrArray& holders);  // replaces the chain
  Ref<Certificate> getCertificate(int index);  // none for an index out of range
  std::vector<Ref<Certificate>> getCertificates();
  ClsCert* getCertInChain(int index, LogBase& log);
  bool getPrivateKey(int index, DataBuffer& out, LogBase& log);
  bool loadX5C(ClsJsonObject& json, LogBase& log);
  bool verifyCertSignatures(LogBase& log);
  void logCertChain(LogBase& log);

 private:
  std::vector<Ref<Certificate>> m_certs;
};

using SharedCertChain = Ref<ClsCertChain>;

}  // namespace tolvane
