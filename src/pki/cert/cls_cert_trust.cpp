// Cert: issuers, the chain, and whether it ends in a trusted root.
#include "core/log/refuse.h"
#include "pki/cert/cert_sources.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/certstore/trusted_roots.h"

namespace tolvane {

ClsCert* ClsCert::findIssuer(LogBase& log) {
  const CritSecExitor lock(this);
  if (!needCert(log)) return nullptr;
  // A self-signed certificate is its own issuer. The caller gets this same object with one more
  // reference, which he has to release just as he would a new object.
  if (m_cert->isSelfSigned()) return Ref<ClsCert>(this).release();
  if (Certificate* const issuer = getSystemCerts()->sysCertsFindIssuer(*m_cert, log))
    return createSharing(issuer, *getSystemCerts());
  log.LogError("Did not find the issuer certificate.");
  log.LogData("issuerDN", m_cert->x509().issuerValues().c_str());
  return nullptr;
}

// Asks `first`, then falls back on findIssuer. Without a certificate it goes there as well, where
// needCert deals with that case. findIssuer takes the lock again, so the lock must be re-entrant.
ClsCert* ClsCert::findIssuer2(SystemCerts& first, LogBase& log) {
  const CritSecExitor lock(this);
  Certificate* const issuer = m_cert ? first.sysCertsFindIssuer(*m_cert, log) : nullptr;
  return issuer ? createSharing(issuer, first) : findIssuer(log);
}

ClsCert* ClsCert::FindIssuer() {
  MethodFrame frame(*this, "FindIssuer");
  return frame.done(findIssuer(frame.log));
}

ClsCertChain* ClsCert::getCertChain(bool mustReachRoot, LogBase& log) {
  const CritSecExitor lock(this);
  return needCert(log) ? ClsCertChain::constructCertChain(*m_cert, *getSystemCerts(), mustReachRoot, log) : nullptr;
}

ClsCertChain* ClsCert::GetCertChain() {
  MethodFrame frame(*this, "GetCertChain");
  return frame.done(getCertChain(false, frame.log));
}

bool ClsCert::UseCertVault(ClsXmlCertVault* vault) {
  MethodFrame frame(*this, "UseCertVault");
  // The cached verdict was reached without this vault, so it goes before the vault is added, even
  // if adding fails.
  m_verdict.reset();
  return frame.done(addCertVault(vault, *this, frame.log));
}

bool ClsCert::VerifySignature() {
  return inspect("VerifySignature", [&](LogBase& log) {
    // Read before the chain is built, not after. If the counter goes from 7 to 8 meanwhile, the
    // verdict is stored with 7, and the next call sees 8 and verifies again.
    const uint64_t changes = numTrustChanges();
    if (m_verdict && m_verdict->numTrustChanges == changes) {
      log.LogInfo("Cert chain previously built and signatures previously verified.  Using the cached result.");
      return m_verdict->verified;
    }
    const auto chain = Ref<ClsCertChain>::adopt(getCertChain(true, log));
    // A chain that can't be built leaves no verdict, so the next call tries again. A failed
    // signature check is cached like a good one.
    if (!chain) return false;
    m_verdict = {chain->verifyCertSignatures(log), changes};
    log.LogDataLong("signaturesVerified", m_verdict->verified);
    return m_verdict->verified;
  });
}

// The signatures count too: a chain is put together by names, and anybody can name a trusted root as his issuer.
bool ClsCert::get_TrustedRoot() {
  MethodFrame frame(*this, "TrustedRoot");
  frame.quiet();
  if (!m_cert) return false;
  const auto chain = Ref<ClsCertChain>::adopt(getCertChain(true, frame.log));
  // The root is the last in the chain: with three certificates, the one at index 2.
  const bool trusted = chain && isTrustedRoot(chain->getCertificate(chain->get_NumCerts() - 1)->x509()) &&
                       chain->verifyCertSignatures(frame.log);
  frame.log.LogDataLong("isTrustedRoot", trusted);
  return trusted;
}

}  // namespace tolvane
