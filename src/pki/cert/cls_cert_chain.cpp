/*
 * Builds, stores and checks a list of certificates in which an entry is meant to be followed by
 * its issuer. The list is filled from the certificates that a SystemCerts knows, through
 * constructCertChain and copyChain, or from the x5c array of a JSON key, through loadX5C; both
 * ways end in appendCert. Neither of them checks a signature, so a filled chain proves nothing
 * until VerifyCertSignatures or IsRootTrusted has been asked. Members take the object's lock and
 * call one another while they hold it, so that lock has to be re-entrant.
 */
#include "pki/cert/cls_cert_chain.h"

#include <algorithm>
#include <new>

#include "core/log/refuse.h"
#include "docs/json/cls_json_object.h"
#include "pki/cert/cls_cert.h"
#include "pki/certstore/cls_trusted_roots.h"
#include "pki/x509/cert_check.h"
#include "pki/x509/cert_holder.h"

namespace tolvane {

ClsCertChain* ClsCertChain::createNew() { return new (std::nothrow) ClsCertChain; }

ClsCertChain* ClsCertChain::constructCertChain(Certificate& cert, SystemCerts& known, bool mustReachRoot,
                                               LogBase& log) {
  const LogContextExitor context(log, "constructCertChain");
  log.LogDataLong("bMustReachRoot", mustReachRoot);
  ExtPtrArray holders;
  // The holders are freed when this array goes out of scope. copyChain takes references of its own
  // to the certificates before that, so the chain outlives them.
  holders.ownsObjects = true;
  bool reachedRoot;
  const bool built = known.buildCertChain(cert, true, true, holders, reachedRoot, log);
  log.LogDataLong("completedChainToRoot", reachedRoot);
  // A partial chain is dropped if the caller insists on a root: after the info line, control falls
  // through to the error and null below. Without that demand, a chain that was built is returned
  // even though reachedRoot is false.
  if (mustReachRoot && !reachedRoot) {
    log.LogInfo("Chain not completed to root certificate (this is not an error).");
  } else if (auto chain = Ref<ClsCertChain>::adopt(createNew()); built && chain) {
    chain->copyChain(holders);
    log.LogDataLong("numCertsInChain", holders.getSize());
    return chain.release();
  }
  log.LogError("Failed to construct certificate chain.");
  return nullptr;
}

// Goes through a temporary chain that is freed on return. The result stays valid because
// getCertInChain makes a new object that holds its own references. A root is not demanded, so a
// certificate with missing issuers still comes back.
ClsCert* ClsCertChain::createCertWithIssuers(Certificate& cert, SystemCerts& known) {
  LogNull quiet;
  const auto chain = Ref<ClsCertChain>::adopt(constructCertChain(cert, known, false, quiet));
  return chain ? chain->getCertInChain(0, quiet) : nullptr;
}

void ClsCertChain::appendCert(Certificate& cert) {
  const CritSecExitor lock(this);
  m_certs.emplace_back(&cert);
}

void ClsCertChain::copyChain(const ExtPtrArray& holders) {
  const CritSecExitor lock(this);
  m_certs.clear();
  for (int i = 0; i < holders.getSize(); i++) {
    // A holder that yields no certificate is skipped, so the chain can be shorter than the array.
    if (Certificate* const cert = CertificateHolder::getNthCert(holders, i)) appendCert(*cert);
  }
}

int32_t ClsCertChain::get_NumCerts() {
  const CritSecExitor lock(this);
  return int32_t(m_certs.size());
}

int32_t ClsCertChain::get_NumExpiredCerts() {
  const CritSecExitor lock(this);
  return int32_t(std::ranges::count_if(m_certs, [](auto& cert) { return cert->isExpired(); }));
}

bool ClsCertChain::get_ReachesRoot() {
  const CritSecExitor lock(this);
  // Looks at the last certificate alone: self-signed counts as a root here, whether anybody trusts
  // it or not. An empty chain gives false.
  return !m_certs.empty() && m_certs.back()->isSelfSigned();
}

Ref<Certificate> ClsCertChain::getCertificate(int index) {
  const CritSecExitor lock(this);
  // A negative index becomes a huge size_t, so one comparison refuses both -1 and an index past
  // the end.
  return size_t(index) < m_certs.size() ? m_certs[size_t(index)] : Ref<Certificate>();
}

std::vector<Ref<Certificate>> ClsCertChain::getCertificates() {
  const CritSecExitor lock(this);
  return m_certs;
}

// Gives the new object the certificates behind this one as known issuers, but not those before it:
// in a chain of three, index 1 yields certificate 1, which knows 2 and not 0. For an index out of
// range, createFromCert gets null and fails, and the loop does not run.
ClsCert* ClsCertChain::getCertInChain(int index, LogBase& log) {
  ClsCert* const cert = ClsCert::createFromCert(getCertificate(index).get(), log);
  for (int issuer = index + 1; cert && issuer < get_NumCerts(); issuer++)
    cert->getSystemCerts()->addCertificate_2(getCertificate(issuer).get(), log);
  return cert;
}

ClsCert* ClsCertChain::GetCert(int32_t index) {
  MethodFrame frame(*this, "GetCert");
  frame.log.LogDataLong("index", index);
  return frame.done(getCertInChain(index, frame.log));
}

bool ClsCertChain::getPrivateKey(int index, DataBuffer& out, LogBase& log) {
  out.secureClear();
  const Ref<Certificate> cert = getCertificate(index);
  return cert && cert->certGetPrivateKeyAsDER(out, log);
}

bool ClsCertChain::IsRootTrusted(ClsTrustedRoots* roots) {
  MethodFrame frame(*this, "IsRootTrusted");
  frame.quiet();
  if (!checkObjectArg(roots, frame.log) || m_certs.empty()) return false;
  const TolvaneX509& root = m_certs.back()->x509();
  // A chain is put together by names, and anybody can name a trusted root as his issuer.
  const auto isNotSigned = [&](const Ref<Certificate>& cert, const Ref<Certificate>& issuer) {
    return !cert->x509().isSignedBy(issuer->x509(), frame.log);
  };
  // adjacent_find looks for the first neighbours where the second has not signed the first, and
  // reaching the end means that there are none. For A, B, R it tests A against B and B against R.
  // A chain of one has no neighbours, so there the list of roots decides alone. Signatures are not
  // computed when the root is not in the list.
  const bool trusted = roots->containsRoot(root) && std::ranges::adjacent_find(m_certs, isNotSigned) == m_certs.end();
  frame.log.LogData("rootSubjectDN", root.subjectValues().c_str());
  frame.log.LogDataLong("trusted", trusted);
  return trusted;
}

bool ClsCertChain::verifyCertSignatures(LogBase& log) {
  const LogContextExitor context(log, "verifyCertSignatures");
  const CritSecExitor lock(this);
  std::vector<Ref<TolvaneX509>> path;
  for (const Ref<Certificate>& cert : m_certs) path.emplace_back(&cert->x509());
  if (!verifyPath(path, log)) return false;
  log.LogInfo("Revocation and policies are not checked.");
  return true;
}

bool ClsCertChain::VerifyCertSignatures() {
  MethodFrame frame(*this, "VerifyCertSignatures");
  return frame.done(verifyCertSignatures(frame.log));
}

// Appends to what the chain holds already, in the order of the array, without checking that an
// entry was issued by the next. When an entry fails, those before it stay in the chain: a bad
// x5c[2] leaves x5c[0] and x5c[1] behind.
bool ClsCertChain::loadX5C(ClsJsonObject& json, LogBase& log) {
  const LogContextExitor context(log, "loadX5C");
  for (int i = 0, count = json.sizeOfArray("x5c", log); i < count; i++) {
    StringBuffer text;
    const bool found = json.sbOfPath(("x5c[" + std::to_string(i) + "]").c_str(), text, log);
    const Ref<Certificate> cert =
        found ? Certificate::createFromBase64OrPem(text.view(), nullptr, log) : Ref<Certificate>();
    if (!cert) {
      log.LogError(found ? "Failed to parse cert at index." : "Failed to get cert at index.");
      log.LogDataLong("index", i);
      return false;
    }
    appendCert(*cert);
  }
  return true;
}

bool ClsCertChain::LoadX5C(ClsJsonObject* json) {
  MethodFrame frame(*this, "LoadX5C");
  return frame.done(checkObjectArg(json, frame.log) && loadX5C(*json, frame.log));
}

void ClsCertChain::logCertChain(LogBase& log) {
  const CritSecExitor lock(this);
  if (m_certs.empty()) log.LogInfo("The certificate chain is empty..");
  for (const Ref<Certificate>& cert : m_certs) {
    XString subject;
    cert->getSubjectDN(subject, log);
    log.LogDataX("subjectDN", subject);
  }
}

}  // namespace tolvane
