// Whether a chain of certificates is good. Each check logs why it fails. Any thread.
//
// A peer is accepted when verifyPath, fitsPurpose and (for a server) matchesHostName pass, no certificate isExpired,
// and the last one isTrustedRoot (certstore/trusted_roots.h). Revocation is not checked, and any policy will do.
#pragma once
#include <span>
#include <string_view>

#include "pki/x509/x509.h"

namespace tolvane {

using CertPath = std::span<const Ref<TolvaneX509>>;  // a certificate, its issuer, that one's issuer and so on

// Every signature, the root's own as verifyCertSignature judges it; mayIssue for every link; and no certificate has an
// extension twice, or a critical one that is unknown here.
bool verifyPath(CertPath path, LogBase& log);

// Whether the issuer is the authority that the last certificate of `below` names, and its path length, key usage and
// name constraints allow all of `below`.
bool mayIssue(const TolvaneX509& issuer, CertPath below, LogBase& log);

// By the key usage of the first certificate and the extended key usage of all, which binds an authority too. What is
// absent allows every purpose.
enum class CertPurpose { Server, Client, Mail };
bool fitsPurpose(CertPath path, CertPurpose purpose, LogBase& log);

// The host is a name in any script (UTF-8), or an IP address, with or without brackets.
bool matchesHostName(const TolvaneX509& cert, std::string_view host, LogBase& log);

}  // namespace tolvane
