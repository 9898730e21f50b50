#include "pki/x509/cert_check.h"

#include <algorithm>

#include "core/cstring.h"
#include "core/log_base.h"
#include "core/xstring.h"
#include "pki/x509/x509.h"
#include "platform/ip_address.h"
#include "text/punycode.h"

namespace tolvane {

namespace {

constexpr OidBytes kOidAnyPurpose("2.5.29.37.0");
constexpr uint32_t kKeyCertSign = 0x04;
constexpr size_t kNone = std::string_view::npos;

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

// A name as it is compared: lower-case ASCII without a final dot. Empty for what cannot be a name.
std::string comparable(std::string_view name) {
  if (name.ends_with('.')) name.remove_suffix(1);
  if (name.find('\0') != kNone) return {};
  std::string result;
  for (size_t start = 0; start <= name.size();) {
    const std::string_view label = name.substr(start, name.find('.', start) - start);
    if (label.empty()) return {};
    if (start) result += '.';
    start += label.size() + 1;
    if (is7bit(label.data(), label.size())) {
      result += label;
      continue;
    }
    XString letters, encoded;
    LogNull log;
    letters.setFromUtf8N(label.data(), label.size());
    letters.toLowerCase();
    if (!punycodeEncode(letters, encoded, log)) return {};
    result.append("xn--").append(encoded.view());
  }
  std::ranges::transform(result, result.begin(), asciiLower);
  return result;
}

// The host is comparable and not empty.
bool matchesName(std::string_view certName, std::string_view host) {
  constexpr size_t kLongestName = 1024;  // also in UTF-8; Punycode takes quadratic time
  if (certName.size() > kLongestName) return false;
  const std::string pattern = comparable(certName);
  if (!pattern.starts_with("*.")) return pattern == host;
  const std::string_view domain = std::string_view(pattern).substr(1);
  const size_t firstDot = host.find('.');
  return domain.find('.', 1) != kNone && firstDot != kNone && host.substr(firstDot) == domain;
}

bool namesHost(const TolvaneX509& cert, std::string_view hostAsGiven) {
  if (hostAsGiven.starts_with('[') && hostAsGiven.ends_with(']'))
    hostAsGiven = hostAsGiven.substr(1, hostAsGiven.size() - 2);
  const std::string host = comparable(hostAsGiven);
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
  StringBuffer text;
  appendAsnText(commonName, text);
  return matchesName(text.view(), host);
}

}  // namespace

bool mayIssue(const TolvaneX509& issuer, int numCasBelow, LogBase& log) {
  if (const auto constraints = issuer.getExtensionDer(kOidBasicConstraints)) {
    const std::optional<int64_t> pathLength = allowedPathLength(*constraints);
    if (!pathLength) return refuse(issuer, "The issuer is not a certificate authority.", log);
    if (numCasBelow > *pathLength) {
      log.LogDataInt64("pathLength", *pathLength);
      return refuse(issuer, "More certificate authorities stand below the issuer than it allows.", log);
    }
  } else if (LogNull quiet; !issuer.isSelfIssued() || !issuer.verifyCertSignature(nullptr, quiet)) {
    return refuse(issuer, "The issuer has no basic constraints and is not a trusted root.", log);
  }
  if (issuer.getExtensionDer(kOidKeyUsage) && !(issuer.getIntendedKeyUsage() & kKeyCertSign))
    return refuse(issuer, "The key usage of the issuer does not allow it to sign certificates.", log);
  return true;
}

bool fitsPurpose(const TolvaneX509& cert, CertPurpose purpose, LogBase& log) {
  const bool server = purpose == CertPurpose::Server;
  if (!cert.getExtensionDer(kOidExtKeyUsage) || cert.listsPurpose(server ? kOidServerAuth : kOidClientAuth) ||
      cert.listsPurpose(kOidAnyPurpose))
    return true;
  return refuse(cert,
                server ? "The certificate is not meant for server authentication."
                       : "The certificate is not meant for client authentication.",
                log);
}

bool matchesHostName(const TolvaneX509& cert, std::string_view host, LogBase& log) {
  if (namesHost(cert, host)) return true;
  log.LogDataSb("hostname", StringBuffer(host));
  return refuse(cert, "The certificate was not issued for this host.", log);
}

}  // namespace tolvane
