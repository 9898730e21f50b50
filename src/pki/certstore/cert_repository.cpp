#include "pki/certstore/cert_repository.h"

#include <span>

#include "core/log/log_base.h"
#include "pki/x509/distinguished_name.h"

namespace tolvane {

namespace {

std::string serialAndIssuer(std::string_view serial, std::string_view issuer) {
  StringBuffer key(comparableSerial(serial));
  key.toUpperCase();
  return std::string(key.view()).append(":").append(issuer);
}

std::string serialAndIssuer(const TolvaneX509& cert) {
  XString serial, commonName;
  cert.getSerialNumber(serial);
  cert.getIssuerPart(kOidCommonName, commonName);
  return serialAndIssuer(serial.view(), commonName.isEmpty() ? cert.issuerValues() : commonName.view());
}

std::string lowerCase(const char* text) {
  XString lower(text);
  lower.toLowerCase();
  return std::string(lower.view());
}

Certificate* findIn(const TextMap<Certificate*>& index, std::string_view key) {
  const auto found = index.find(key);
  return found == index.end() ? nullptr : found->second;
}

// A message must not be able to hide a certificate by one of its own.
void takeIfBetter(Certificate& cert, Certificate*& best) {
  const bool isOnlySent = cert.cameWithMessage;
  if (!best || (best->cameWithMessage != isOnlySent ? !isOnlySent : cert.x509().isValidLongerThan(best->x509())))
    best = &cert;
}

constexpr size_t kMaxNamesakesTried = 8;

}  // namespace

std::string_view comparableSerial(std::string_view hex) {
  return hex.substr(std::min(hex.find_first_not_of('0'), hex.size()));
}

// The object that stands for these bytes from now on.
Certificate* CertRepository::keep(Certificate& cert, LogBase& log) {
  Certificate* kept = &cert;
  if (const auto known = m_byDer.find(cert.x509().der()); known != m_byDer.end()) {
    kept = known->second;
  } else {
    m_all.emplace_back(kept);
    m_byDer.emplace(cert.x509().der(), kept);
  }
  if (!cert.cameWithMessage) kept->cameWithMessage = false;
  passPrivateKey(cert, *kept, log);
  if (kept->wasGivenPrivateKey()) m_keyOwners.emplace(kept->x509().x509_getPublicKey(), kept);
  return kept;
}

void CertRepository::passPrivateKey(Certificate& from, Certificate& to, LogBase& log) {
  _qxPublicKey key;
  if (&from == &to || to.hasPrivateKey() || !from.getPrivateKey(key, log)) return;
  log.LogInfo("Adding the private key to the cached cert.");
  to.setPrivateKey(key, log);
}

// A renewed certificate often has the old key.
Certificate* CertRepository::withItsKey(Certificate* found) const {
  if (!found || found->cameWithMessage || found->wasGivenPrivateKey()) return found;
  if (const auto owner = m_keyOwners.find(found->x509().x509_getPublicKey()); owner != m_keyOwners.end()) {
    LogNull quiet;
    passPrivateKey(*owner->second, *found, quiet);
  }
  return found;
}

Certificate* CertRepository::addCertificate(Certificate& cert, LogBase& log) {
  const size_t numBefore = m_all.size();
  Certificate* const kept = keep(cert, log);
  const TolvaneX509& x509 = kept->x509();
  Namesakes& namesakes = m_bySubject[x509.subjectValues()];
  if (m_all.size() > numBefore) namesakes.all.push_back(kept);
  takeIfBetter(*kept, namesakes.best);
  for (const std::string& address : x509.emailAddresses()) takeIfBetter(*kept, m_byEmail[address]);

  const auto entry = m_bySerialAndIssuer.emplace(serialAndIssuer(x509), kept).first;
  Certificate* indexed = entry->second;
  if (indexed->x509().hasSameKey(x509)) {
    passPrivateKey(*kept, *indexed, log);
  } else {
    log.LogError("Warning: Certificates found having the same issuer:serialNum but with a different public keys!");
    log.LogData("hashKey", entry->first.c_str());
    // A message must not be able to hide the certificate whose key opens the next one.
    if (indexed->hasPrivateKey() && !kept->hasPrivateKey()) return kept;
    indexed = entry->second = kept;
  }

  if (!x509.subjectKeyId().empty()) {
    Certificate*& last = m_byKeyId[std::string(x509.subjectKeyId())];
    const bool mayReplace = !last || last->cameWithMessage || !indexed->cameWithMessage;
    if (mayReplace && (!last || !last->hasPrivateKey() || indexed->hasPrivateKey())) last = indexed;
  }
  return kept;
}

Certificate* CertRepository::findCertB(std::string_view serial, const char* issuerCN, const char* issuerDN) const {
  const auto find = [&](const char* issuer) {
    return issuer ? findIn(m_bySerialAndIssuer, serialAndIssuer(serial, issuer)) : nullptr;
  };
  if (Certificate* const found = find(issuerCN)) return found;
  if (Certificate* const found = find(issuerDN)) return found;
  StringBuffer commonName;
  return issuerDN && DistinguishedName::getDnPart(issuerDN, "CN", commonName) ? find(commonName.getString()) : nullptr;
}

bool CertRepository::hasNamesakeOf(const TolvaneX509& cert) const {
  const Certificate* const sameId = crpFindBySubjectKeyId(cert.subjectKeyId());
  return findIn(m_bySerialAndIssuer, serialAndIssuer(cert)) || (sameId && !sameId->x509().hasSameKey(cert));
}

Certificate* CertRepository::findBySubjectDN(std::string_view subjectValues) const {
  const auto found = m_bySubject.find(subjectValues);
  return found == m_bySubject.end() ? nullptr : withItsKey(found->second.best);
}

Certificate* CertRepository::findIssuerByName(const TolvaneX509& issued) const {
  const auto found = m_bySubject.find(issued.issuerValues());
  if (found == m_bySubject.end()) return nullptr;
  const auto& [best, all] = found->second;
  LogNull quiet;
  if (all.size() == 1 || issued.isSignedBy(best->x509(), quiet)) return best;
  for (Certificate* const cert : std::span(all).first(std::min(all.size(), kMaxNamesakesTried))) {
    if (cert != best && issued.isSignedBy(cert->x509(), quiet)) return cert;
  }
  return best;
}

std::vector<Certificate*> CertRepository::findTwins(const TolvaneX509& cert) const {
  std::vector<Certificate*> twins;
  const auto found = m_bySubject.find(cert.subjectValues());
  if (found == m_bySubject.end()) return twins;
  for (Certificate* const namesake : found->second.all) {
    if (twins.size() < kMaxNamesakesTried && namesake->x509().hasSameKey(cert)) twins.push_back(namesake);
  }
  return twins;
}

Certificate* CertRepository::crpFindBySubjectKeyId(std::string_view keyId) const { return findIn(m_byKeyId, keyId); }

Certificate* CertRepository::crpFindByEmailAddr(const char* email) const {
  return withItsKey(findIn(m_byEmail, lowerCase(email)));
}

}  // namespace tolvane
