// Whom the process trusts: the list of roots that a script activated, and the root stores of the system. Nothing else
// is a reason for trust, least of all that a peer sent a certificate. Any thread.
#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "pki/x509/x509.h"

namespace tolvane {

// Replaces the list. An empty one that is `deliberate` ends the implicit trust for good.
void setTrustedRoots(const std::vector<Ref<TolvaneX509>>& roots, bool deliberate);
// In the list. Of several roots with one name, the one that is valid longest, and the one whose key signed, if any.
Ref<TolvaneX509> findTrustedRootBySubjectDN(std::string_view subjectValues);
Ref<TolvaneX509> findListedRoot(const TolvaneX509& cert);  // with its subject and its key
Ref<TolvaneX509> findTrustedIssuerInList(const TolvaneX509& cert);

// True as long as there is no list: Cert and CertChain then accept every root. Peers must never be checked that way.
bool trustsEveryRoot();

bool trustSystemCaRoots();  // whether the root stores count; true at first
void setTrustSystemCaRoots(bool trust);
uint64_t numTrustChanges();  // moves whenever an answer of these functions may have changed

// The root of the list, or of the stores if they count, that has the subject and the key of the certificate.
Ref<TolvaneX509> findTrustedRoot(const TolvaneX509& cert);
inline bool isTrustedRoot(const TolvaneX509& cert) { return bool(findTrustedRoot(cert)); }

// The trusted root that the certificate names as its issuer, or none. The caller checks the signature.
Ref<TolvaneX509> findTrustedIssuer(const TolvaneX509& cert);
Ref<TolvaneX509> findIssuerInRootStores(const TolvaneX509& cert);  // also when they don't count

}  // namespace tolvane
