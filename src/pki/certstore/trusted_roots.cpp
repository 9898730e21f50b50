#include "pki/certstore/trusted_roots.h"

#include <atomic>
#include <mutex>
#include <unordered_map>

#include "core/log/log_base.h"
#include "pki/certstore/cert_store.h"

namespace tolvane {

namespace {

struct RootList {
  std::mutex lock;
  std::unordered_map<std::string_view, Ref<TolvaneX509>> bySubject;  // the keys lie in the certificates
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

}  // namespace

void setTrustedRoots(const std::vector<Ref<TolvaneX509>>& roots, bool deliberate) {
  decltype(RootList::bySubject) bySubject;
  for (const Ref<TolvaneX509>& root : roots) bySubject.emplace(root->subjectValues(), root);
  RootList& list = rootList();
  const std::lock_guard lock(list.lock);
  list.bySubject.swap(bySubject);
  if (roots.empty() && deliberate) list.emptyActivated = true;
  ++g_numTrustChanges;
}

Ref<TolvaneX509> findTrustedRootBySubjectDN(std::string_view subjectValues) {
  RootList& list = rootList();
  const std::lock_guard lock(list.lock);
  const auto found = list.bySubject.find(subjectValues);
  return found == list.bySubject.end() ? Ref<TolvaneX509>() : found->second;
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
  if (Ref<TolvaneX509> root = findTrustedRootBySubjectDN(cert.subjectValues()); root && isSameRoot(*root, cert))
    return root;
  if (!trustSystemCaRoots()) return {};
  LogNull quiet;
  return findInStores(
      {StoreName::Root},
      [&](const TolvaneX509& root) { return isSameRoot(root, cert) ? StoreMatch::Yes : StoreMatch::No; }, quiet);
}

Ref<TolvaneX509> findTrustedIssuer(const TolvaneX509& cert) {
  if (Ref<TolvaneX509> root = findTrustedRootBySubjectDN(cert.issuerValues()); root && cert.isIssuedBy(*root))
    return root;
  if (!trustSystemCaRoots()) return {};
  LogNull quiet;
  return findInStores(
      {StoreName::Root},
      [&](const TolvaneX509& root) {
        return root.subjectValues() == cert.issuerValues() && cert.isIssuedBy(root) ? matchIfValid(root)
                                                                                    : StoreMatch::No;
      },
      quiet);
}

}  // namespace tolvane
