#include "pki/certstore/cert_store.h"

#include <memory>
#include <mutex>

#include "core/log/refuse.h"
#include "crypto/keys/pem_keys.h"
#include "crypto/keys/public_key.h"
#include "pki/certstore/store_folder.h"
#include "platform/cert_folder.h"
#include "platform/system.h"
#include "text/content_coding.h"

namespace tolvane {

namespace {

using StoreContent = std::vector<Ref<TolvaneX509>>;
using Paths = std::vector<std::string>;

constexpr int64_t kLookIntervalMs = 1000;
constexpr size_t kFoldersPerStore = 2;  // the user's and the machine's

// What some files held when they were last looked at. A reader keeps his copy however they change.
template <class Content>
class Watched {
 public:
  Watched(Paths paths, Content (*read)(const Paths&)) : m_paths(std::move(paths)), m_read(read) {}

  std::shared_ptr<const Content> get() {
    const std::lock_guard lock(m_lock);
    look();
    if (!m_content) m_content = std::make_shared<const Content>(m_read(m_paths));
    return m_content;
  }

  uint64_t numChanges() {
    const std::lock_guard lock(m_lock);
    look();
    return m_numChanges;
  }

 private:
  void look() {
    const int64_t now = monotonicMs();
    if (now < m_nextLook) return;
    m_nextLook = now + kLookIntervalMs;
    std::string stamp;
    for (const std::string& path : m_paths) appendChangeStamp(path, stamp);
    if (stamp == m_stamp) return;
    m_stamp = std::move(stamp);
    m_content.reset();
    m_numChanges++;
  }

  const Paths m_paths;
  Content (*const m_read)(const Paths&);
  std::mutex m_lock;
  std::shared_ptr<const Content> m_content;
  std::string m_stamp;
  int64_t m_nextLook = 0;
  uint64_t m_numChanges = 0;
};

Paths folderPaths() {
  Paths paths;
  for (const char* name : {"my", "addressbook", "ca", "root"}) {  // in the order of StoreName
    paths.push_back(userCertFolder(name));
    paths.push_back(machineCertFolder(name));
  }
  return paths;
}

using Folders = std::vector<std::unique_ptr<StoreFolder>>;

Watched<Folders>& folders() {
  static auto& watched = *new Watched<Folders>(folderPaths(), [](const Paths& paths) {
    Folders all;
    for (const std::string& path : paths) all.push_back(std::make_unique<StoreFolder>(path));
    return all;
  });
  return watched;
}

Watched<StoreContent>& systemCaBundle() {
  const Paths places(std::begin(kSystemCaBundles), std::end(kSystemCaBundles));
  static auto& watched = *new Watched<StoreContent>(places, [](const Paths& paths) {
    StoreContent roots;
    DataBuffer text;
    LogNull log;
    for (size_t i = 0; i < paths.size() && roots.empty(); i++)
      if (text.loadFileUtf8(paths[i].c_str(), &log)) readCertBundle(text.view(), roots, log);
    return roots;
  });
  return watched;
}

Ref<TolvaneX509> findIn(const StoreContent& store, const std::function<StoreMatch(const TolvaneX509&)>& match) {
  Ref<TolvaneX509> fallback;
  for (const Ref<TolvaneX509>& cert : store) {
    const StoreMatch result = match(*cert);
    if (result == StoreMatch::Yes) return cert;
    if (result == StoreMatch::Fallback && !fallback) fallback = cert;
  }
  return fallback;
}

}  // namespace

Ref<TolvaneX509> findInStores(std::initializer_list<StoreName> stores,
                              const std::function<StoreMatch(const TolvaneX509&)>& match, LogBase& log) {
  const auto all = folders().get();
  for (const StoreName name : stores) {
    for (size_t i = 0; i < kFoldersPerStore; i++) {
      if (Ref<TolvaneX509> found = findIn((*all)[size_t(name) * kFoldersPerStore + i]->certs(), match)) return found;
    }
    if (name != StoreName::Root) continue;
    if (Ref<TolvaneX509> found = findIn(*systemCaBundle().get(), match)) return found;
  }
  logSkippedInStores(log);
  return {};
}

bool findKeyInStores(const TolvaneX509& cert, _qxPublicKey& key) {
  const auto all = folders().get();
  for (const auto& folder : *all) {
    LogNull log;
    if (const DataBuffer* const der = folder->findKeyDer(cert)) return key.loadAnyDer(*der, log);
  }
  return false;
}

void logSkippedInStores(LogBase& log) {
  const auto all = folders().get();
  for (const auto& folder : *all) folder->logSkipped(log);
}

bool hasSystemCaBundle() { return !systemCaBundle().get()->empty(); }

uint64_t numStoreChanges() { return folders().numChanges() + systemCaBundle().numChanges(); }

bool readCertBundle(std::string_view text, std::vector<Ref<TolvaneX509>>& out, LogBase& log) {
  PemScanner scanner(text);
  DataBuffer der;
  for (PemBlock block; scanner.next(block);) {
    if (!block.isCertificate()) continue;
    Ref<TolvaneX509> cert;
    if (ContentCoding::decodeBase64(block.body.data(), block.body.size(), der))
      cert = TolvaneX509::loadX509Der(der.view(), log);
    if (!cert) return refuse("Failed to load certificate DER", log);
    out.push_back(std::move(cert));
  }
  scanner.logCutBlock(log);
  return true;
}

}  // namespace tolvane
