// The public class TrustedRoots: collects roots and makes them those of the process. Any thread
// may call it.
#pragma once
#include <vector>

#include "core/call/cls_base.h"
#include "core/lists/text_map.h"
#include "pki/x509/x509.h"

namespace tolvane {

class ClsCert;
class ClsJavaKeyStore;
class ProgressEvent;
class ProgressMonitor;

/// The root certificates that this process trusts: collect them, then `Activate`.
/// Until a list is active, methods that verify accept any root (ask `IsRootTrusted`).
/// - The roots of the system are those of its package `ca-certificates`, which slim images lack. Those of Node.js are in
///   `tls.rootCertificates`: write them to a file for `LoadCaCertsPem`.
class ClsTrustedRoots : public ClsBase {
 public:
  ClsTrustedRoots() {
    m_heartbeatMs = 100;  // scripts cannot set it, but may have an AbortCheck
  }
  static ClsTrustedRoots* createNew();  // null when memory runs out

  /// The number of roots.
  int32_t get_NumCerts();
  /// Also trusts the roots of the system, as at first. It holds for the whole process.
  bool get_TrustSystemCaRoots();
  void put_TrustSystemCaRoots(bool trust);

  /// Adds a root.
  bool AddCert(ClsCert* cert);
  /// Adds the trusted certificates of a key store.
  bool AddJavaKeyStore(ClsJavaKeyStore* store, ProgressEvent* events);
  /// Loads the roots of a PEM file.
  bool LoadCaCertsPem(const XString& path, ProgressEvent* events);
  /// A root by its index.
  ClsCert* GetCert(int32_t index);
  /// From now on, this process trusts only these roots.
  bool Activate();  // without roots: no root is trusted for being one, for good
  /// Ends what `Activate` has begun, and removes the roots from this object.
  bool Deactivate();

  // For other classes. The monitor may be null.
  bool addCert(ClsCert& cert, ProgressMonitor* monitor, LogBase& log);
  bool containsRoot(const TolvaneX509& cert);  // with its subject and its key

 private:
  void addTrustedRoot(TolvaneX509& root, ProgressMonitor* monitor, LogBase& log);

  std::vector<Ref<TolvaneX509>> m_roots;
  TextSet<std::string_view> m_ders;  // which lie in the certificates
};

}  // namespace tolvane
