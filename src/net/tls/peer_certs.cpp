// Who the peer is, by his certificates.
#include "core/log/refuse.h"
#include "net/tls/tls_protocol.h"
#include "pki/certstore/trusted_path.h"
#include "pki/x509/distinguished_name.h"
#include "pki/x509/x509_names.h"

namespace tolvane {

// The one text buffer is shared by every getter and written by the lambda, so each value has to be
// logged before the next getter runs.
static void logCertificates(const TlsCertificates& certs, LogBase& log) {
  const LogContextExitor context(log, "certificates");
  for (const Ref<TolvaneX509>& cert : certs.m_certs) {
    const LogContextExitor one(log, "certificate");
    XString text;
    // The second argument is evaluated before the body, so a getter passed there has already
    // filled text. Where it returns false, the tag is left out.
    const auto logText = [&](const char* tag, bool isThere) {
      if (isThere) log.LogDataX(tag, text);
    };
    logText("CN", cert->getSubjectPart(kOidCommonName, text));
    cert->getSerialNumber(text);
    logText("SerialNumber", true);
    logText("IssuerCN", cert->getIssuerPart(kOidCommonName, text));
    logText("AuthorityKeyIdentifier", cert->getAuthorityKeyIdentifier(text));
    logText("SubjectKeyIdentifier", cert->getSubjectKeyIdentifier(text));
  }
}

// A client's certificate counts only below one of the authorities that the server asked for.
static bool isAcceptableCa(const TolvaneX509& root, _qxStringTable& acceptable, LogBase& log) {
  if (log.m_verboseLogging) log.LogInfo("Checking this CA cert against the list of acceptable CA DNs..");
  XString name;
  root.getDN(true, {}, name, log);
  log.LogDataX("ClientCert_Root_CA_DN", name);
  // With no names listed the loop is skipped and the last line accepts any root.
  const int count = acceptable.getCount();
  for (int i = 0; i < count; i++) {
    StringBuffer text;
    acceptable.getStringAt(i, text);
    if (log.m_verboseLogging) log.LogDataSb("AcceptableCA", text);
    // It may have other spaces, or quotation marks.
    DataBuffer der;
    if (text.view() == name.view()) return true;
    // The second try compares encoded names, because the same DN can be written in several ways. A
    // listed name that can't be encoded is passed over, and its errors go to the quiet log.
    if (LogNull quiet;
        DistinguishedName::dnToDer(text.getString(), der, quiet) && isSameName(der.view(), root.subject()))
      return true;
  }
  return count == 0 || refuse("Client's root CA DN does not match any acceptable CA DN.", log);
}

bool TlsProtocol::validateCerts(TlsCertificates& certs, bool isClientCerts, SystemCerts* systemCerts, LogBase& log) {
  const LogContextExitor context(log, "validateCerts");
  if (log.m_verboseLogging) {
    log.LogDataInt64("certListSize", int64_t(certs.m_certs.size()));
    logCertificates(certs, log);
  }
  TrustedPathRequest request{.sent = certs.m_certs, .known = systemCerts};
  if (isClientCerts) {
    if (certs.m_certs.empty()) {
      return m_acceptableCaDns.getCount() == 0 ||
             refuse("The server requires a valid client certificate, but the client provided none.", log);
    }
    // For a client the search itself asks isAcceptableCa about a root, so a path to a trusted but
    // unlisted root doesn't end it.
    request.purpose = CertPurpose::Client;
    request.acceptsRoot = [this](const TolvaneX509& root, LogBase& to) {
      return isAcceptableCa(root, m_acceptableCaDns, to);
    };
  }
  std::vector<Ref<TolvaneX509>> path;
  // On failure certs stays as it was. On success the path must hold at least the root, which is
  // read from its end.
  if (!findTrustedPath(request, path, log)) return false;
  if (isClientCerts) isAcceptableCa(*path.back(), m_acceptableCaDns, log);  // once more, for the log
  // The caller's list is replaced by the path found, so certificates that were sent but not used
  // drop out.
  certs.m_certs = std::move(path);
  if (log.m_verboseLogging) log.LogInfo("All certificate signatures verified.");
  return true;
}

bool TlsProtocol::validateServerCerts(SystemCerts* systemCerts, LogBase& log) {
  const LogContextExitor context(log, "validateServerCerts");
  if (!m_serverCertificates) return refuse("There are no server certificates to validate.", log);
  // The session keeps all that the server has sent: when it goes on, other roots may be trusted.
  const Ref<TlsCertificates> checked(new TlsCertificates);
  // validateCerts overwrites the list it is given, so it works on this copy and
  // m_serverCertificates keeps its own.
  checked->m_certs = m_serverCertificates->m_certs;
  if (!validateCerts(*checked, false, systemCerts, log)) return false;
  // The lock covers just the exchange of the pointer; the slow search above runs without it.
  const std::lock_guard lock(m_sharedMutex);
  m_lastServerCerts = checked;
  return true;
}

}  // namespace tolvane
