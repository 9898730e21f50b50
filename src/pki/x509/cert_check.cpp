#include "pki/x509/cert_check.h"

#include <algorithm>
#include <set>

#include "core/log/refuse.h"
#include "core/string/xstring.h"
#include "pki/certstore/trusted_roots.h"
#include "pki/x509/name_constraints.h"
#include "platform/ip_address.h"
#include "text/host_name.h"

namespace tolvane {

namespace {

constexpr OidBytes kOidAnyPurpose("2.5.29.37.0"), kOidNameConstraints("2.5.29.30");
constexpr uint32_t kDigitalSignature = 0x80, kKeyEncipherment = 0x20, kKeyAgreement = 0x08, kKeyCertSign = 0x04;
constexpr size_t kMaxPathLength = 100;
constexpr size_t kNone = std::string_view::npos;

// The extensions that may be critical: those that are checked here, and those that ask nothing of somebody who takes
// any policy and looks for no revocation.
constexpr OidBytes kKnownExtensions[] = {
    kOidKeyUsage,
    kOidSubjectAltName,
    kOidBasicConstraints,
    kOidNameConstraints,
    kOidExtKeyUsage,
    "2.5.29.31",             // where revocation lists lie
    "2.5.29.32",             // policies
    "2.5.29.33",             // policy mappings
    "2.5.29.36",             // policy constraints
    "2.5.29.54",             // inhibit any policy
    "1.3.6.1.5.5.7.48.1.5",  // an OCSP responder whose revocation is not checked
};

bool refuse(const TolvaneX509& cert, const char* why, LogBase& log) {
  log.LogError(why);
  XString subject;
  cert.getDN(true, {}, subject, log);
  log.LogDataX("subjectDN", subject);
  return false;
}

// How many authorities may stand below; nothing when the constraints are not those of an authority.
std::optional<int64_t> allowedPathLength(std::string_view basicConstraints) {
  DerReader reader(basicConstraints, DerReader::Ber);
  DerItem item;
  if (!reader.read(AsnTag::Sequence, item)) return {};
  reader = reader.inside(item);
  bool isCa = false;
  if (!reader.read(AsnTag::Boolean, item) || !item.getBool(isCa) || !isCa) return {};
  int64_t length = INT64_MAX;
  if (!reader.atEnd() && !(reader.read(AsnTag::Integer, item) && item.getInt(length))) return {};
  return length;
}

bool hasKnownExtensions(const TolvaneX509& cert, LogBase& log) {
  std::set<std::string_view> seen;
  for (const X509Extension& extension : cert.extensions()) {
    const bool isRepeated = !seen.insert(extension.oid).second;
    const auto isThis = [&](const OidBytes& known) { return extension.oid == known; };
    if (!isRepeated && (!extension.critical || std::ranges::any_of(kKnownExtensions, isThis))) continue;
    if (StringBuffer text; oidToText(extension.oid, text)) log.LogDataSb("extensionOid", text);
    return refuse(
        cert,
        isRepeated ? "The certificate has an extension twice." : "The certificate has an unknown critical extension.",
        log);
  }
  return true;
}

bool allowsKeyUsage(const TolvaneX509& cert, uint32_t anyOf) {
  return !cert.getExtensionDer(kOidKeyUsage) || (cert.getIntendedKeyUsage() & anyOf);
}

// An authority's new key under its old name does not count.
int64_t numAuthoritiesIn(CertPath path) {
  return std::ranges::count_if(path.subspan(1),
                               [](auto& cert) { return !isSameName(cert->subject(), cert->issuer()); });
}

// The host is comparable and not empty.
bool matchesName(std::string_view certName, std::string_view host) {
  const std::string pattern = comparableHostName(certName);
  if (!pattern.starts_with("*.")) return pattern == host;
  const std::string_view domain = std::string_view(pattern).substr(1);
  const size_t firstDot = host.find('.');
  return domain.find('.', 1) != kNone && firstDot != kNone && host.substr(firstDot) == domain;
}

bool namesHost(const TolvaneX509& cert, std::string_view hostAsGiven) {
  const std::string host = comparableHostName(sentHostName(withoutBrackets(hostAsGiven)));
  if (host.empty()) return false;
  const std::string address = ipAddressBytes(host.c_str());

  DerReader names = cert.altNames();
  bool commonNameCounts = address.empty() && !(names.atEnd() && cert.getExtensionDer(kOidSubjectAltName));
  for (DerItem name; names.next(name);) {
    if (name.isContext(kAltDnsName)) {
      if (address.empty() && matchesName(name.content, host)) return true;
      commonNameCounts = false;
    } else if (name.isContext(kAltIpAddress)) {
      if (!address.empty() && name.content == address) return true;
      commonNameCounts = false;
    }
  }
  DerItem commonName;
  if (!commonNameCounts || names.failed() || !findNameAttribute(cert.subject(), kOidCommonName, commonName))
    return false;
  return matchesName(asnStringAsUtf8(commonName), host);
}

}  // namespace

bool verifyPath(CertPath path, LogBase& log) {
  if (path.empty()) return refuse("The certificate chain is empty.", log);
  if (path.size() > kMaxPathLength) return refuse("The certificate chain is too long.", log);
  for (size_t i = 0; i < path.size(); i++) {
    const TolvaneX509* const issuer = i + 1 < path.size() ? path[i + 1].get() : nullptr;
    if (!path[i]->verifyCertSignature(issuer, log) || !hasKnownExtensions(*path[i], log)) return false;
  }
  for (size_t i = 1; i < path.size(); i++) {
    if (!mayIssue(*path[i], path.first(i), log)) return false;
  }
  // Whoever has the key of a root can sign himself a copy without its constraints: the one that is trusted decides.
  const Ref<TolvaneX509> trusted = findTrustedRoot(*path.back());
  if (!trusted || trusted->der() == path.back()->der()) return true;
  return hasKnownExtensions(*trusted, log) &&
         (path.size() == 1 || mayIssue(*trusted, path.first(path.size() - 1), log));
}

bool mayIssue(const TolvaneX509& issuer, CertPath below, LogBase& log) {
  if (below.empty() || !isSameName(below.back()->issuer(), issuer.subject()))
    return refuse(issuer, "The certificate names another issuer than the one who signed it.", log);
  if (const auto constraints = issuer.getExtensionDer(kOidBasicConstraints)) {
    const std::optional<int64_t> pathLength = allowedPathLength(*constraints);
    if (!pathLength) return refuse(issuer, "The issuer is not a certificate authority.", log);
    if (numAuthoritiesIn(below) > *pathLength) {
      log.LogDataInt64("pathLength", *pathLength);
      return refuse(issuer, "More certificate authorities stand below the issuer than it allows.", log);
    }
  } else if (LogNull quiet; !issuer.isSelfSigned() || !issuer.verifyCertSignature(nullptr, quiet)) {
    return refuse(issuer, "The issuer has no basic constraints and is not a trusted root.", log);
  }
  if (!allowsKeyUsage(issuer, kKeyCertSign))
    return refuse(issuer, "The key usage of the issuer does not allow it to sign certificates.", log);
  const auto names = issuer.getExtensionDer(kOidNameConstraints);
  return !names || obeysNameConstraints(*names, below, log) ||
         refuse(issuer, "The name constraints of the issuer do not allow the certificate.", log);
}

bool fitsPurpose(CertPath path, CertPurpose purpose, LogBase& log) {
  struct Rule {
    const char* why;
    std::string_view oid;
    int keyUsage;
  };
  const Rule rules[] = {
      {"The certificate is not meant for server authentication.", kOidServerAuth, kKeyEncipherment},
      {"The certificate is not meant for client authentication.", kOidClientAuth, 0},
      {"The certificate is not meant for e-mail.", kOidSecureEmail, kKeyEncipherment},
  };
  const auto& [why, oid, keyUsage] = rules[int(purpose)];
  if (path.empty()) return refuse(why, log);
  if (!allowsKeyUsage(*path[0], kDigitalSignature | kKeyAgreement | keyUsage)) return refuse(*path[0], why, log);
  for (const Ref<TolvaneX509>& cert : path) {
    if (cert->getExtensionDer(kOidExtKeyUsage) && !cert->listsPurpose(oid) && !cert->listsPurpose(kOidAnyPurpose))
      return refuse(*cert, why, log);
  }
  return true;
}

bool matchesHostName(const TolvaneX509& cert, std::string_view host, LogBase& log) {
  if (namesHost(cert, host)) return true;
  log.LogDataSb("hostname", StringBuffer(host));
  return refuse(cert, "The certificate was not issued for this host.", log);
}

}  // namespace tolvane
