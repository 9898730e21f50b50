#include "pki/certstore/trusted_roots.h"

#include <atomic>
#include <functional>
#include <mutex>

#include "core/log/log_base.h"
#include "pki/certstore/cert_store.h"
#include "pki/x509/x509_names.h"

namespace tolvane {

namespace {

struct RootList {
  std::mutex lock;
  NameMap<std::vector<Ref<TolvaneX509>>> bySubject;
  bool emptyActivated = false;
};

RootList& rootList() {
  static auto& list = *new RootList;
  return list;
}

std::atomic<bool> g_trustSystemCaRoots{true};
std::atomic<uint64_t> g_numTrustChanges{0};

bool isSameRoot(const TolvaneX509& root, const TolvaneX509& cert) {
  return root.subjectValues() == cert.subjectValues() && root.hasSameKey(cert);
}

// In the list. Of several the one that is valid longest.
Ref<TolvaneX509> findListed(std::string_view subjectValues, const std::function<bool(const TolvaneX509&)>& match) {
  std::vector<Ref<TolvaneX509>> namesakes;
  {
    RootList& list = rootList();
    const std::lock_guard lock(list.lock);
    if (const auto found = list.bySubject.find(subjectValues); found != list.bySubject.end()) namesakes = found->second;
  }
  Ref<TolvaneX509> best;
  for (const Ref<TolvaneX509>& root : namesakes) {
    if ((!best || root->isValidLongerThan(*best)) && match(*root)) best = root;
  }
  return best;
}

}  // namespace

void setTrustedRoots(const std::vector<Ref<TolvaneX509>>& roots, bool deliberate) {
  decltype(RootList::bySubject) bySubject;
  for (const Ref<TolvaneX509>& root : roots) bySubject[root->subjectValues()].push_back(root);
  RootList& list = rootList();
  const std::lock_guard lock(list.lock);
  list.bySubject.swap(bySubject);
  if (roots.empty() && deliberate) list.emptyActivated = true;
  ++g_numTrustChanges;
}

Ref<TolvaneX509> findTrustedRootBySubjectDN(std::string_view subjectValues) {
  return findListed(subjectValues, [](const TolvaneX509&) { return true; });
}

Ref<TolvaneX509> findListedRoot(const TolvaneX509& cert) {
  return findListed(cert.subjectValues(), [&](const TolvaneX509& root) { return isSameRoot(root, cert); });
}

Ref<TolvaneX509> findTrustedIssuerInList(const TolvaneX509& cert) {
  LogNull quiet;
  const auto signedIt = [&](const TolvaneX509& root) { return cert.isIssuedBy(root) && cert.isSignedBy(root, quiet); };
  if (Ref<TolvaneX509> root = findListed(cert.issuerValues(), signedIt)) return root;
  return findListed(cert.issuerValues(), [&](const TolvaneX509& root) { return cert.isIssuedBy(root); });
}

bool trustsEveryRoot() {
  RootList& list = rootList();
  const std::lock_guard lock(list.lock);
  return list.bySubject.empty() && !list.emptyActivated;
}

bool trustSystemCaRoots() { return g_trustSystemCaRoots; }

void setTrustSystemCaRoots(bool trust) {
  g_trustSystemCaRoots = trust;
  ++g_numTrustChanges;
}

uint64_t numTrustChanges() { return g_numTrustChanges + numStoreChanges(); }

Ref<TolvaneX509> findTrustedRoot(const TolvaneX509& cert) {
  if (Ref<TolvaneX509> root = findListedRoot(cert)) return root;
  if (!trustSystemCaRoots()) return {};
  LogNull quiet;
  return findInStores(
      {StoreName::Root},
      [&](const TolvaneX509& root) { return isSameRoot(root, cert) ? StoreMatch::Yes : StoreMatch::No; }, quiet);
}

Ref<TolvaneX509> findTrustedIssuer(const TolvaneX509& cert) {
  if (Ref<TolvaneX509> root = findTrustedIssuerInList(cert)) return root;
  return trustSystemCaRoots() ? findIssuerInRootStores(cert) : Ref<TolvaneX509>();
}

Ref<TolvaneX509> findIssuerInRootStores(const TolvaneX509& cert) {
  LogNull quiet;
  return findInStores(
      {StoreName::Root},
      [&](const TolvaneX509& root) {
        if (!cert.isIssuedBy(root)) return StoreMatch::No;
        return cert.isSignedBy(root, quiet) ? matchIfValid(root) : StoreMatch::Fallback;
      },
      quiet);
}

}  // namespace tolvane
