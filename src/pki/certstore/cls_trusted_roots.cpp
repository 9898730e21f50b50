/*
 * Gathers root certificates from single certificates, Java key stores and PEM files in one list,
 * which Activate hands to the process and Deactivate takes back. All ways in end in
 * addTrustedRoot, which drops exact duplicates and reports each new subject to the log and the
 * monitor. The set of DER views points into the certificates that the list holds, so the two must
 * change together.
 */
#include "pki/certstore/cls_trusted_roots.h"

#include <algorithm>
#include <new>

#include "core/call/progress.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "pki/cert/cls_cert.h"
#include "pki/certstore/cert_store.h"
#include "pki/certstore/trusted_roots.h"
#include "pki/jks/cls_java_key_store.h"

namespace tolvane {

ClsTrustedRoots* ClsTrustedRoots::createNew() { return new (std::nothrow) ClsTrustedRoots; }

int32_t ClsTrustedRoots::get_NumCerts() {
  const CritSecExitor lock(this);
  return int32_t(m_roots.size());
}

bool ClsTrustedRoots::get_TrustSystemCaRoots() { return trustSystemCaRoots(); }
void ClsTrustedRoots::put_TrustSystemCaRoots(bool trust) { setTrustSystemCaRoots(trust); }

// Takes no lock itself: addCert does so before the call.
void ClsTrustedRoots::addTrustedRoot(TolvaneX509& root, ProgressMonitor* monitor, LogBase& log) {
  const std::string& subject = root.subjectValues();
  // Only equal bytes make a duplicate, so a renewed root with an old name and key is added too.
  // addCert returns true for a duplicate as well.
  if (m_ders.contains(root.der())) return;
  m_roots.emplace_back(&root);
  m_ders.insert(root.der());
  log.LogData("SubjectDN", subject.c_str());
  if (monitor) monitor->progressInfo("SubjectDN", subject.c_str());
}

bool ClsTrustedRoots::addCert(ClsCert& cert, ProgressMonitor* monitor, LogBase& log) {
  const Ref<Certificate> root = cert.getCertificate();
  if (!root) return refuse("No certificate", log);
  if (root->x509().subjectValues().empty()) return refuse("Failed to get certificate DN", log);
  const CritSecExitor lock(this);
  addTrustedRoot(root->x509(), monitor, log);
  return true;
}

bool ClsTrustedRoots::AddCert(ClsCert* cert) {
  MethodFrame frame(*this, "AddCert");
  return frame.done(checkObjectArg(cert, frame.log) && addCert(*cert, nullptr, frame.log));
}

bool ClsTrustedRoots::AddJavaKeyStore(ClsJavaKeyStore* store, ProgressEvent* events) {
  MethodFrame frame(*this, "AddJavaKeyStore");
  if (!checkObjectArg(store, frame.log)) return false;
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale);
  const int count = store->get_NumTrustedCerts();
  frame.log.LogDataLong("numJksTrustedCerts", count);
  for (int i = 0; i < count; i++) {
    const auto cert = Ref<ClsCert>::adopt(store->getTrustedCertAt(i, frame.log));
    // An entry that gives no certificate is skipped, but a refused one ends the loop, and the
    // roots added before it stay.
    if (cert && !addCert(*cert, progress.getPm(), frame.log)) return false;
  }
  return frame.done(count > 0);
}

bool ClsTrustedRoots::LoadCaCertsPem(const XString& path, ProgressEvent* events) {
  MethodFrame frame(*this, "LoadCaCertsPem");
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale);
  StringBuffer text;
  std::vector<Ref<TolvaneX509>> roots;
  const bool read = text.loadFromFile(path, frame.log) && readCertBundle(text.view(), roots, frame.log);
  // Whatever the bundle gave is added even when read is false, and the result still reports the
  // failure.
  for (const Ref<TolvaneX509>& root : roots) addTrustedRoot(*root, progress.getPm(), frame.log);
  // One in DER, for example. An empty file is a list of none.
  if (read && roots.empty() && !trimmedView(text.view()).empty())
    return refuse("The file has no certificate in PEM.", frame.log);
  return frame.done(read);
}

ClsCert* ClsTrustedRoots::GetCert(int32_t index) {
  MethodFrame frame(*this, "GetCert");
  frame.log.LogDataLong("index", index);
  // The cast turns a negative index into a huge one, -1 into the largest size_t, so one comparison
  // refuses both ends.
  if (size_t(index) >= m_roots.size()) return nullptr;
  return frame.done(ClsCert::createFromCert(Certificate::createFromX509Ref(m_roots[size_t(index)]).get(), frame.log));
}

bool ClsTrustedRoots::containsRoot(const TolvaneX509& cert) {
  const CritSecExitor lock(this);
  // Compares no bytes: another certificate with the same subject and key counts as the root.
  return std::ranges::any_of(m_roots, [&](const Ref<TolvaneX509>& root) {
    return root->subjectValues() == cert.subjectValues() && root->hasSameKey(cert);
  });
}

bool ClsTrustedRoots::Activate() {
  MethodFrame frame(*this, "Activate");
  frame.log.LogDataLong("numTrustedRoots", get_NumCerts());
  setTrustedRoots(m_roots, true);
  return frame.done(true);
}

bool ClsTrustedRoots::Deactivate() {
  MethodFrame frame(*this, "Deactivate");
  // The views go first, while the bytes they point to still exist.
  m_ders.clear();
  m_roots.clear();
  setTrustedRoots(m_roots, false);
  return frame.done(true);
}

}  // namespace tolvane
