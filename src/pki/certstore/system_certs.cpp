/*
 * Finds certificates, their issuers and their private keys for other classes. Lookups other than
 * findByCommonName ask the repository in memory first, then the system's stores or trusted roots;
 * what those give goes through remember, which attaches a known key and puts it in the repository.
 * buildCertChain climbs by sysCertsFindIssuer, where findAnyIssuer finds an authority and
 * nearestToTrust picks the best of its certificates. The lock must let the same thread in again;
 * remember, findByKeyId, findBySubject, findAnyIssuer and nearestToTrust take none and count on
 * their caller's.
 */
#include "pki/certstore/system_certs.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "pki/certstore/cert_mgr.h"
#include "pki/certstore/cert_store.h"
#include "pki/certstore/trusted_path.h"
#include "pki/certstore/trusted_roots.h"
#include "pki/x509/cert_holder.h"

namespace tolvane {

namespace {

using enum StoreName;
constexpr std::initializer_list<StoreName> kAllStores = {My, AddressBook, Ca, Root};
constexpr size_t kMaxChainLength = 32;

// The serial must already be in the form of comparableSerial. The issuer may be the text of
// issuerValues, the common name or the whole DN, and only the DN is compared in any case.
bool hasSerialAndIssuer(const TolvaneX509& cert, const StringBuffer& serial, const char* issuer) {
  XString text;
  cert.getSerialNumber(text);
  if (!serial.equalsIgnoreCase(comparableSerial(text.view()).data())) return false;
  if (cert.issuerValues() == issuer || (cert.getIssuerPart(kOidCommonName, text) && text.equalsUtf8(issuer)))
    return true;
  LogNull log;
  cert.getDN(false, {}, text, log);
  return text.equalsIgnoreCaseUtf8(issuer);
}

// Of an authority that has both, the self-signed certificate is better than one that another authority signed.
Ref<TolvaneX509> findKeyIdInStores(std::initializer_list<StoreName> stores, std::string_view keyId, LogBase& log) {
  return findInStores(
      stores,
      [&](const TolvaneX509& cert) {
        if (cert.subjectKeyId() != keyId) return StoreMatch::No;
        return cert.isSelfSigned() ? StoreMatch::Yes : StoreMatch::Fallback;
      },
      log);
}

// A guess from the common name: "Example Root CA" passes if the certificate is not self-signed. A
// wrong guess costs findByKeyId one more search in the Root store, after which it keeps the
// certificate it had.
bool mayBeCrossSignedRoot(const TolvaneX509& cert) {
  if (cert.isSelfSigned()) return false;
  XString name;
  cert.getSubjectPart(kOidCommonName, name);
  return name.endsWithStr(" CA") || name.endsWithStr("CA Root") ||
         name.containsSubstringUtf8("Certification Authority") || name.containsSubstringUtf8("Primary Root");
}

// Where the issuers above a certificate lead, as far as they are known. The best comes last.
class WayUp {
 public:
  // The order is the ranking: std::max and the comparison in nearestToTrust rely on it.
  enum End { Expired, Unknown, FurtherRoot, ItsOwnRoot, TrustedRoot };

  explicit WayUp(const CertRepository& known) : m_known(known) {}

  End endFrom(const TolvaneX509& cert) {
    // Comes before the test for trust, so even a trusted root ranks lowest once it has expired.
    if (cert.isExpired()) return Expired;
    // One count for the whole object, so it bounds all branches together and also ends a circle of
    // issuers. The first 50 calls that reach this line go on; later ones get Unknown.
    if (m_stepsLeft-- <= 0) return Unknown;
    if (findTrustedRoot(cert)) return TrustedRoot;
    LogNull quiet;  // anybody can write a certificate with this name and key, but not sign it
    if (cert.isSelfSigned()) return cert.isSignedBy(cert, quiet) ? ItsOwnRoot : Unknown;
    if (const Ref<TolvaneX509> root = findTrustedIssuer(cert); root && cert.isSignedBy(*root, quiet))
      return TrustedRoot;
    const Certificate* const issuer = m_known.findIssuerByName(cert);
    if (!issuer || !cert.isSignedBy(issuer->x509(), quiet)) return Unknown;
    End best = Unknown;
    for (const Certificate* const twin : m_known.findTwins(issuer->x509())) {
      const End end = endFrom(twin->x509());
      // ItsOwnRoot becomes FurtherRoot one step down: a self-signed certificate (3) beats its twin
      // signed by another untrusted root (2), while TrustedRoot (4) keeps its rank over any number
      // of steps. As best starts at Unknown, expired issuers do not make the lower certificate
      // Expired.
      best = std::max(best, end == ItsOwnRoot ? FurtherRoot : end);
    }
    return best;
  }

 private:
  const CertRepository& m_known;
  int m_stepsLeft = 50;  // a message may be full of namesakes
};

bool getKeyAndCert(Certificate* cert, DataBuffer& keyDer, DataBuffer* certDer, LogBase& log) {
  // Both buffers are emptied first, so a failure leaves no older key or certificate in them.
  // Without a key, the certificate is not given out either.
  keyDer.secureClear();
  if (certDer) certDer->clear();
  if (!cert) {
    if (log.m_verboseLogging) log.LogInfo("Did not find matching certificate here..");
    return false;
  }
  if (!cert->certGetPrivateKeyAsDER(keyDer, log)) {
    log.LogInfo("No private key available.");
    return false;
  }
  return !certDer || cert->getCertDer(*certDer);
}

}  // namespace

bool SystemCerts::addCertificate_2(Certificate* cert, LogBase& log) {
  const CritSecExitor lock(this);
  if (!cert) return false;
  m_repository.addCertificate(*cert, log);
  return true;
}

void SystemCerts::addCertDer(std::string_view der, LogBase& log) {
  const CritSecExitor lock(this);
  addCertificate_2(Certificate::createFromX509Ref(TolvaneX509::loadX509Der(der, log)).get(), log);
}

void SystemCerts::addFromMessage(Certificate& cert, LogBase& log) {
  const CritSecExitor lock(this);
  m_hasMetMessages = true;
  // A certificate that is already known wins over a namesake from a message. The flag below makes
  // findByEmailAddr and nearestToTrust stricter with those that are let in.
  if (m_repository.hasNamesakeOf(cert.x509())) return;
  cert.cameWithMessage = true;
  m_repository.addCertificate(cert, log);
}

Ref<Certificate> SystemCerts::withKnownKey(Certificate& cert, LogBase& log) {
  const CritSecExitor lock(this);
  // The repository may know the key from elsewhere. If it does not, the caller gets its own object
  // back, never null.
  Certificate* const known = m_repository.withItsKey(m_repository.addCertificate(cert, log));
  return Ref<Certificate>(known->hasPrivateKey() ? known : &cert);
}

bool SystemCerts::hasMetMessages() {
  const CritSecExitor lock(this);
  return m_hasMetMessages;
}

// One lock at a time: two threads may merge two sources into each other.
void SystemCerts::mergeSysCerts(SystemCerts& other, LogBase& log) {
  if (&other == this) return;
  std::vector<Ref<Certificate>> certs;
  {
    const CritSecExitor lock(&other);
    certs = other.m_repository.all();
  }
  for (const Ref<Certificate>& cert : certs) addCertificate_2(cert.get(), log);
}

bool SystemCerts::addCertVault(CertMgr& vault, LogBase& log) {
  const LogContextExitor context(log, "addCertVault");
  for (int i = 0, count = vault.numCerts(); i < count; i++) addCertificate_2(vault.getCertByIndex(i, log).get(), log);
  return true;
}

// Takes null and returns null, so the result of a search can be passed in directly. The key is
// attached before the certificate goes into the repository, and the pointer returned is the
// repository's.
Certificate* SystemCerts::remember(Ref<TolvaneX509> found, LogBase& log) {
  const Ref<Certificate> cert = Certificate::createFromX509Ref(std::move(found));
  if (!cert) return nullptr;
  if (_qxPublicKey key; findKeyInStores(cert->x509(), key)) cert->setPrivateKey(key, log);
  return m_repository.addCertificate(*cert, log);
}

Certificate* SystemCerts::findCertificate(const char* serial, const char* issuerCN, const char* issuerDN,
                                          LogBase& log) {
  if (!serial || !*serial) return nullptr;
  const CritSecExitor lock(this);
  if (Certificate* const known = m_repository.findCertB(serial, issuerCN, issuerDN)) return known;
  const StringBuffer number(comparableSerial(serial));
  // All stores are searched with the common name before the DN is tried. With both null, only the
  // repository is asked.
  for (const char* issuer : {issuerCN, issuerDN}) {
    if (!issuer) continue;
    Ref<TolvaneX509> found = findInStores(
        kAllStores,
        [&](const TolvaneX509& cert) {
          return hasSerialAndIssuer(cert, number, issuer) ? StoreMatch::Yes : StoreMatch::No;
        },
        log);
    if (found) return remember(std::move(found), log);
  }
  return nullptr;
}

Certificate* SystemCerts::findByKeyId(std::string_view keyId, LogBase& log) {
  // An empty identifier would match each certificate whose own is empty.
  if (keyId.empty()) return nullptr;
  Certificate* const known = m_repository.crpFindBySubjectKeyId(keyId);
  if (!known) return remember(findKeyIdInStores(kAllStores, keyId, log), log);
  // The same key may also have a self-signed certificate in the Root store, where a chain can end.
  // If there is none, the known one is kept.
  if (!mayBeCrossSignedRoot(known->x509())) return known;
  Certificate* const root = remember(findKeyIdInStores({Root}, keyId, log), log);
  return root ? root : known;
}

Certificate* SystemCerts::findBySubjectKeyId(const char* keyId, LogBase& log) {
  DataBuffer bytes;
  bytes.appendEncoded(keyId, "base64").anyway();  // no certificate has half of an identifier
  const CritSecExitor lock(this);
  return findByKeyId(bytes.view(), log);
}

Certificate* SystemCerts::findBySubject(std::string_view subjectValues, LogBase& log) {
  if (subjectValues.empty()) return nullptr;
  Certificate* const known = m_repository.findBySubjectDN(subjectValues);
  return known ? known : remember(findTrustedRootBySubjectDN(subjectValues), log);
}

Certificate* SystemCerts::findBySubjectDN(const char* dn, const char* storeDn, LogBase& log) {
  const CritSecExitor lock(this);
  // The two names have different forms: dn is compared with the subject values, storeDn with the
  // text of getDN. The second is tried only when the first finds nothing.
  if (Certificate* const known = findBySubject(dn ? dn : "", log)) return known;
  if (!storeDn || !*storeDn) return nullptr;
  const auto match = [&](const TolvaneX509& cert) {
    XString subject;
    LogNull quiet;
    cert.getDN(true, {}, subject, quiet);
    return subject.view() == storeDn ? matchIfValid(cert) : StoreMatch::No;
  };
  return remember(findInStores({My, Ca, Root}, match, log), log);
}

Certificate* SystemCerts::findByEmailAddr(const char* email, LogBase& log, bool mustHaveKey) {
  if (!email || !*email) return nullptr;
  const XString wanted(email);
  // A message can bring a certificate for any address: only one that an authority vouches for is its owner's.
  const auto isUsable = [&](Certificate& cert) {
    // With mustHaveKey the private key alone decides, wherever the certificate came from.
    if (mustHaveKey) return cert.hasPrivateKey();
    const Ref<TolvaneX509> x509(&cert.x509());
    std::vector<Ref<TolvaneX509>> path;
    return !cert.cameWithMessage ||
           findTrustedPath({.sent = {&x509, 1}, .purpose = CertPurpose::Mail, .known = this}, path, log);
  };
  const CritSecExitor lock(this);
  if (Certificate* const first = m_repository.crpFindByEmailAddr(email)) {
    if (isUsable(*first)) return first;
    // The first match may be unusable while another for the same address is not, so the rest are
    // tried before the stores.
    for (const Ref<Certificate>& known : m_repository.all()) {
      if (known.get() != first && known->x509().isForEmail(wanted) && isUsable(*known)) return known.get();
    }
  }
  const auto match = [&](const TolvaneX509& cert) {
    return cert.isForEmail(wanted) ? matchIfValid(cert) : StoreMatch::No;
  };
  Certificate* const found = remember(findInStores({My, AddressBook}, match, log), log);
  // remember has attached the key if the stores have it, so only now can its absence be judged.
  return found && (!mustHaveKey || found->hasPrivateKey()) ? found : nullptr;
}

Certificate* SystemCerts::findByCommonName(const char* commonName, LogBase& log) {
  const auto match = [&](const TolvaneX509& cert) {
    XString name;
    return cert.getSubjectPart(kOidCommonName, name) && name.view() == commonName ? matchIfValid(cert) : StoreMatch::No;
  };
  const CritSecExitor lock(this);
  return remember(findInStores(kAllStores, match, log), log);
}

Certificate* SystemCerts::sysCertsFindIssuer(const Certificate& cert, LogBase& log) {
  // This null is what ends the climb in buildCertChain at a root.
  if (cert.x509().isSelfSigned()) return nullptr;
  const CritSecExitor lock(this);
  Certificate* const issuer = findAnyIssuer(cert.x509(), log);
  return issuer ? nearestToTrust(*issuer, log) : nullptr;
}

// An authority may have signed its own certificate while older ones have signed others for it. Each fits what it
// issued, but not every one leads to a root that is trusted, or known at all.
Certificate* SystemCerts::nearestToTrust(Certificate& authority, LogBase& log) {
  // A trusted root that has not expired needs no comparison, since no end ranks higher.
  if (Ref<TolvaneX509> root = findTrustedRoot(authority.x509()); root && !root->isExpired())
    return remember(std::move(root), log);
  const std::vector<Certificate*> twins = m_repository.findTwins(authority.x509());
  if (twins.size() < 2) return &authority;
  WayUp way(m_repository);
  Certificate* best = &authority;
  auto bestEnd = way.endFrom(authority.x509());
  for (Certificate* const twin : twins) {
    // A twin that came with a message may not replace one that did not.
    if (twin == &authority || (twin->cameWithMessage && !authority.cameWithMessage)) continue;
    // Only a strictly better end wins, so among equals the certificate found first stays.
    if (const auto end = way.endFrom(twin->x509()); end > bestEnd) {
      best = twin;
      bestEnd = end;
    }
  }
  return best;
}

Certificate* SystemCerts::findAnyIssuer(const TolvaneX509& issued, LogBase& log) {
  Certificate* const withKeyId = findByKeyId(issued.authorityKeyId(), log);
  // The identifier alone is not enough: isIssuedBy must agree, or the search goes on by name.
  if (withKeyId && issued.isIssuedBy(withKeyId->x509())) return withKeyId;
  Certificate* const withName = m_repository.findIssuerByName(issued);
  // Either test is enough: a signature that fits is accepted even where isIssuedBy says no.
  if (LogNull quiet; withName && (issued.isIssuedBy(withName->x509()) || issued.isSignedBy(withName->x509(), quiet)))
    return withName;
  if (Certificate* const issuer = remember(findTrustedIssuerInList(issued), log)) return issuer;
  const auto match = [&](const TolvaneX509& candidate) {
    return issued.isIssuedBy(candidate) ? matchIfValid(candidate) : StoreMatch::No;
  };
  return remember(findInStores({Ca, Root, My, AddressBook}, match, log), log);
}

bool SystemCerts::findPrivateKey(const char* serial, const char* issuerCN, const char* issuerDN, DataBuffer& keyDer,
                                 DataBuffer* certDer, LogBase& log) {
  return getKeyAndCert(findCertificate(serial, issuerCN, issuerDN, log), keyDer, certDer, log);
}

bool SystemCerts::findPrivateKeyBySubjectKeyId(const char* keyId, DataBuffer& keyDer, DataBuffer* certDer,
                                               LogBase& log) {
  return getKeyAndCert(findBySubjectKeyId(keyId, log), keyDer, certDer, log);
}

// Fills chain from the certificate upwards. A leaf, an intermediate and a root give three entries,
// or two without includeRoot, and reachedRoot is true both times. If no issuer is found on the
// way, the result is still true and only reachedRoot is false, so callers must look at both.
bool SystemCerts::buildCertChain(Certificate& cert, bool includeRoot, bool skipVerify, ExtPtrArray& chain,
                                 bool& reachedRoot, LogBase& log) {
  const LogContextExitor context(log, "buildCertChain");
  reachedRoot = false;
  std::vector<std::string_view> seen;  // by their bytes: an authority has a certificate for each of its keys
  for (Certificate *current = &cert, *issuer; current; current = issuer) {
    XString subject;
    current->getSubjectDN(subject, log);
    log.LogDataX(seen.empty() ? "startCertDN" : "nextCertDN", subject);
    const std::string_view der = current->x509().der();
    if (std::ranges::find(seen, der) != seen.end()) return refuse("Detected an infinite certificate issuer loop.", log);
    // With the limit of 32, the 33rd certificate is refused.
    if (seen.size() == kMaxChainLength) return refuse("Aborting because cert chain is too long.", log);
    seen.push_back(der);

    const bool isRoot = current->isSelfSigned();
    issuer = sysCertsFindIssuer(*current, log);
    // A root is checked with a null issuer, since sysCertsFindIssuer gives none for it. Where
    // another certificate's issuer is unknown, there is nothing to check against.
    if (!skipVerify && (isRoot || issuer)) {
      if (!current->verifyCertSignature(issuer, log)) return refuse("Certificate signature verification failed.", log);
      log.LogInfo("Certificate signature verified.");
    }
    if ((includeRoot || !isRoot) && !CertificateHolder::appendNewCertHolder(current, chain)) return false;
    // Overwritten at each step, so the last certificate decides, even a root that was left out of
    // chain.
    reachedRoot = isRoot;
  }
  log.LogInfo(reachedRoot ? "Certificate chain completed to root." : "Unable to build certificate chain to root.");
  return true;
}

SystemCerts* SystemCertsHolder::getSystemCerts() {
  if (!m_systemCerts) m_systemCerts = Ref<SystemCerts>(new SystemCerts);
  return m_systemCerts.get();
}

void SystemCertsHolder::setSystemCerts(SystemCerts* shared) {
  // From now on this holder shares the given source; what its former one held is not carried over.
  // Null changes nothing.
  if (shared) m_systemCerts = Ref<SystemCerts>(shared);
}

void SystemCertsHolder::mergeSysCerts(SystemCertsHolder& other, LogBase& log) {
  // A holder that has no source yet gives nothing, and none is made for either side.
  if (other.m_systemCerts) getSystemCerts()->mergeSysCerts(*other.m_systemCerts, log);
}

}  // namespace tolvane
