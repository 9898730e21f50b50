// The public class TrustedRoots: collects roots, one for each subject, and makes them those of the process. Any thread
// may call it.
#pragma once
#include <unordered_map>
#include <vector>

#include "core/call/cls_base.h"
#include "pki/x509/x509.h"

namespace tolvane {

class ClsCert;
class ClsJavaKeyStore;
class ProgressEvent;
class ProgressMonitor;

class ClsTrustedRoots : public ClsBase {
 public:
  static ClsTrustedRoots* createNew();  // null when memory runs out

  int32_t get_NumCerts();
  bool get_TrustSystemCaRoots();  // of the whole process
  void put_TrustSystemCaRoots(bool trust);

  bool AddCert(ClsCert* cert);
  bool AddJavaKeyStore(ClsJavaKeyStore* store, ProgressEvent* events);  // its trusted certificates; false for none
  bool LoadCaCertsPem(const XString& path, ProgressEvent* events);
  ClsCert* GetCert(int32_t index);
  bool Activate();    // without roots: no root is trusted for being one, for good
  bool Deactivate();  // empties this object too

  // For other classes. The monitor may be null.
  bool addCert(ClsCert& cert, ProgressMonitor* monitor, LogBase& log);
  bool containsRoot(const TolvaneX509& cert);  // with its subject and its key

 private:
  void addTrustedRoot(TolvaneX509& root, ProgressMonitor* monitor, LogBase& log);

  std::vector<Ref<TolvaneX509>> m_roots;
  std::unordered_map<std::string_view, const TolvaneX509*> m_bySubject;
};

}  // namespace tolvane
