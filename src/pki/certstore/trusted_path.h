// The way from the certificate of a peer to a root that is trusted. Any thread.
#pragma once
#include <functional>
#include <string_view>
#include <vector>

#include "pki/x509/cert_check.h"

namespace tolvane {

class SystemCerts;

struct TrustedPathRequest {
  CertPath sent;  // what the peer sent: first the certificate whose key it has proven to hold, the rest in any order
  CertPurpose purpose = CertPurpose::Server;
  SystemCerts* known = nullptr;  // may have issuers that the peer left out
  std::function<bool(const TolvaneX509& root, LogBase& log)>
      acceptsRoot{};  // asked last; none accepts all trusted roots
};

// Replaces `path` by the certificate, its issuer and so on up to the root. Everything on it was checked but the name
// of the host (matchesHostName). When there is no such path it is empty, and the log says what is wrong.
bool findTrustedPath(const TrustedPathRequest& request, std::vector<Ref<TolvaneX509>>& path, LogBase& log);

}  // namespace tolvane
