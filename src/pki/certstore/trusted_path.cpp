#include "pki/certstore/trusted_path.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/xstring.h"
#include "pki/certstore/cert_store.h"
#include "pki/certstore/system_certs.h"
#include "pki/certstore/trusted_roots.h"

namespace tolvane {
namespace {

constexpr size_t kMaxLength = 20;
// A message full of namesakes must not cost a check for each of their combinations.
constexpr int kMaxSteps = 100, kMaxChecks = 8;

void logSubject(const char* tag, const TolvaneX509& cert, LogBase& log) {
  XString subject;
  cert.getDN(true, {}, subject, log);
  log.LogDataX(tag, subject);
}

class PathSearch {
 public:
  explicit PathSearch(const TrustedPathRequest& request) : m_request(request) {}

  bool run(std::vector<Ref<TolvaneX509>>& out, LogBase& log) {
    m_path.push_back(m_request.sent[0]);
    if (climb()) {
      out = std::move(m_path);
      return true;
    }
    if (!m_refused.empty()) {
      if (!isGood(m_refused, log)) return false;  // once more, for the log
      out = std::move(m_refused);                 // the trusted roots have changed meanwhile
      return true;
    }
    if (m_isTooLong) return refuse("The chain of authentication is too long.  This is likely an infinite loop..", log);
    if (!trustSystemCaRoots() && findIssuerInRootStores(*m_deadEnd))
      log.LogInfo("Ignoring the root cert found in the system certificates because TrustSystemCaRoots is false.");
    if (trustSystemCaRoots() && !hasSystemCaBundle())
      log.LogInfo("This system has no trusted roots: install ca-certificates, or activate a TrustedRoots list.");
    XString issuer;
    m_deadEnd->getDN(false, {}, issuer, log);
    return refuse("Unable to build certificate chain to root..", "issuerDN_notFound", issuer, log);
  }

 private:
  // Goes on from the last certificate of the path. Leaves the path as it was when that leads nowhere.
  bool climb() {
    const Ref<TolvaneX509> top = m_path.back();
    if (top->isSelfSigned()) {
      if (isTrustedRoot(*top)) return isAccepted();
      // An authority signs the certificate of its new key with the old one, and all names in it are its own.
      if (top->isSignedBy(*top, m_quiet)) return endAt(top);
    }
    if (m_path.size() == kMaxLength) {
      m_isTooLong = true;
      return false;
    }
    if (climbTo(findTrustedIssuer(*top))) return true;
    for (const Ref<TolvaneX509>& cert : m_request.sent) {
      if (top->isIssuedBy(*cert) && climbTo(cert)) return true;
    }
    return climbTo(findKnownIssuer(top)) || endAt(top);
  }

  bool climbTo(const Ref<TolvaneX509>& issuer) {
    const auto isSame = [&](const Ref<TolvaneX509>& other) { return other->der() == issuer->der(); };
    if (!issuer || std::ranges::any_of(m_path, isSame) || ++m_numSteps > kMaxSteps) return false;
    m_path.push_back(issuer);
    if (climb()) return true;
    m_path.pop_back();
    return false;
  }

  Ref<TolvaneX509> findKnownIssuer(const Ref<TolvaneX509>& cert) {
    if (!m_request.known) return {};
    const Certificate* const issuer =
        m_request.known->sysCertsFindIssuer(*Certificate::createFromX509Ref(cert), m_quiet);
    return issuer && cert->isIssuedBy(issuer->x509()) ? Ref<TolvaneX509>(&issuer->x509()) : Ref<TolvaneX509>();
  }

  bool endAt(const Ref<TolvaneX509>& cert) {
    if (!m_deadEnd) m_deadEnd = cert;
    return false;
  }

  bool isAccepted() {
    if (++m_numChecks <= kMaxChecks && isGood(m_path, m_quiet)) return true;
    if (m_refused.empty()) m_refused = m_path;
    return false;
  }

  bool isGood(CertPath path, LogBase& log) const {
    for (const Ref<TolvaneX509>& cert : path) {
      if (!cert->isExpired()) continue;
      logSubject("expiredCert", *cert, log);
      return refuse("A certificate is expired or not yet valid.", log);
    }
    return verifyPath(path, log) && fitsPurpose(path, m_request.purpose, log) &&
           (!m_request.acceptsRoot || m_request.acceptsRoot(*path.back(), log));
  }

  const TrustedPathRequest& m_request;
  std::vector<Ref<TolvaneX509>> m_path;
  std::vector<Ref<TolvaneX509>> m_refused;  // the first one that reached a trusted root and was not good
  Ref<TolvaneX509> m_deadEnd;               // the first one whose issuer was not found
  bool m_isTooLong = false;
  int m_numSteps = 0, m_numChecks = 0;
  LogNull m_quiet;
};

}  // namespace

bool findTrustedPath(const TrustedPathRequest& request, std::vector<Ref<TolvaneX509>>& path, LogBase& log) {
  path.clear();
  if (request.sent.empty()) return refuse("The peer sent no certificate.", log);
  return PathSearch(request).run(path, log);
}

}  // namespace tolvane
