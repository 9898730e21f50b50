#include "pki/certstore/cert_store.h"

#include "core/data_buffer.h"
#include "core/log_base.h"
#include "text/content_coding.h"

namespace tolvane {

namespace {

using StoreContent = std::vector<Ref<TolvaneX509>>;

constexpr char kSystemCaBundle[] = "/etc/ssl/certs/ca-certificates.crt";

const StoreContent& systemCaBundle() {
  static const StoreContent& roots = *[] {
    auto* const content = new StoreContent;
    DataBuffer text;
    LogNull log;
    if (text.loadFileUtf8(kSystemCaBundle, &log)) readCertBundle(text.view(), *content, log);
    return content;
  }();
  return roots;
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
                              const std::function<StoreMatch(const TolvaneX509&)>& match) {
  for (const StoreName name : stores) {
    if (name != StoreName::Root) continue;
    if (Ref<TolvaneX509> found = findIn(systemCaBundle(), match)) return found;
  }
  return {};
}

bool readCertBundle(std::string_view text, std::vector<Ref<TolvaneX509>>& out, LogBase& log) {
  constexpr std::string_view kBegin = "-----BEGIN CERTIFICATE-----", kEnd = "-----END CERTIFICATE-----";
  DataBuffer der;
  for (size_t begin; (begin = text.find(kBegin)) != std::string_view::npos;) {
    text.remove_prefix(begin + kBegin.size());
    const size_t end = text.find(kEnd);
    if (end == std::string_view::npos) {
      log.LogError("Found beginning of certificate without a matching end marker.");
      break;
    }
    Ref<TolvaneX509> cert;
    if (ContentCoding::decodeBase64(text.data(), end, der)) cert = TolvaneX509::loadX509Der(der.view(), log);
    if (!cert) {
      log.LogError("Failed to load certificate DER");
      return false;
    }
    out.push_back(std::move(cert));
    text.remove_prefix(end + kEnd.size());
  }
  return true;
}

}  // namespace tolvane
