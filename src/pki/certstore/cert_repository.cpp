#include "pki/certstore/cert_repository.h"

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

Certificate* findIn(const std::unordered_map<std::string, Certificate*>& index, const std::string& key) {
  const auto found = index.find(key);
  return found == index.end() ? nullptr : found->second;
}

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
  passPrivateKey(cert, *kept, log);
  return kept;
}

void CertRepository::passPrivateKey(Certificate& from, Certificate& to, LogBase& log) {
  _qxPublicKey key;
  if (&from == &to || to.hasPrivateKey() || !from.getPrivateKey(key, log)) return;
  log.LogInfo("Adding the private key to the cached cert.");
  to.setPrivateKey(key, log);
}

Certificate* CertRepository::addCertificate(Certificate& cert, LogBase& log) {
  Certificate* const kept = keep(cert, log);
  const TolvaneX509& x509 = kept->x509();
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
    if (!last || !last->hasPrivateKey() || indexed->hasPrivateKey()) last = indexed;
  }
  m_bySubject.emplace(x509.subjectValues(), indexed);
  XString email;
  if (LogNull quiet; x509.getEmailAddress(email, quiet)) m_byEmail.emplace(lowerCase(email.getUtf8()), indexed);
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
  return findIn(m_bySerialAndIssuer, serialAndIssuer(cert)) || crpFindBySubjectKeyId(cert.subjectKeyId());
}

Certificate* CertRepository::findBySubjectDN(std::string_view subjectValues) const {
  return findIn(m_bySubject, std::string(subjectValues));
}

Certificate* CertRepository::crpFindBySubjectKeyId(std::string_view keyId) const {
  return findIn(m_byKeyId, std::string(keyId));
}

Certificate* CertRepository::crpFindByEmailAddr(const char* email) const { return findIn(m_byEmail, lowerCase(email)); }

}  // namespace tolvane
