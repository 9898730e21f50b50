// Cert: what the certificate says.
#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "pki/cert/cls_cert.h"
#include "text/cls_date_time.h"

namespace tolvane {

// The lambda may use m_cert without a test, because inspect runs it only after needCert has found
// a certificate. Without one, out is not touched. The other getters built on inspect depend on
// this, too.
void ClsCert::get_SubjectDN(XString& out) {
  inspect("SubjectDN", [&](LogBase& log) { m_cert->getSubjectDN(out, log); });
}

void ClsCert::get_IssuerDN(XString& out) {
  inspect("IssuerDN", [&](LogBase& log) { m_cert->getIssuerDN(out, log); });
}

void ClsCert::getSubjectPart(const char* property, std::string_view oid, XString& out) {
  inspect(property, [&](LogBase&) { m_cert->x509().getSubjectPart(oid, out); });
}

void ClsCert::getIssuerPart(const char* property, std::string_view oid, XString& out) {
  inspect(property, [&](LogBase&) { m_cert->x509().getIssuerPart(oid, out); });
}

void ClsCert::get_SerialNumber(XString& out) {
  inspect("SerialNumber", [&](LogBase&) { m_cert->getSerialNumber(out); });
}

void ClsCert::get_SerialDecimal(XString& out) {
  inspect("SerialDecimal", [&](LogBase&) { m_cert->x509().getSerialDecimal(out); });
}

void ClsCert::get_Sha1Thumbprint(XString& out) {
  inspect("Sha1Thumbprint", [&](LogBase&) { m_cert->x509().getSha1Thumbprint(out); });
}

void ClsCert::get_SubjectKeyId(XString& out) {
  inspect("SubjectKeyId", [&](LogBase&) { m_cert->x509().getSubjectKeyIdentifier(out); });
}

void ClsCert::get_AuthorityKeyId(XString& out) {
  inspect("AuthorityKeyId", [&](LogBase&) { m_cert->x509().getAuthorityKeyIdentifier(out); });
}

void ClsCert::get_OcspUrl(XString& out) {
  inspect("OcspUrl", [&](LogBase& log) { m_cert->x509().getOcspUrl(out, log); });
}

void ClsCert::get_Rfc822Name(XString& out) {
  inspect("Rfc822Name", [&](LogBase& log) { m_cert->x509().getRfc822Name(out, log); });
}

int32_t ClsCert::get_CertVersion() {
  return inspect("CertVersion", [&](LogBase&) { return m_cert->x509().getCertVersion(); });
}

// Gives 0 when there is no certificate, so 0 alone does not tell a missing certificate from one
// that names no usage.
int32_t ClsCert::get_IntendedKeyUsage() {
  return inspect("IntendedKeyUsage", [&](LogBase& log) {
    const uint32_t usage = m_cert->x509().getIntendedKeyUsage();
    log.LogHex("intendedKeyUsage", usage);
    return int32_t(usage);
  });
}

bool ClsCert::get_Expired() {
  return inspect("Expired", [&](LogBase&) { return m_cert->isExpired(); });
}

bool ClsCert::get_SelfSigned() {
  return inspect("SelfSigned", [&](LogBase&) { return m_cert->isSelfSigned(); });
}

// The same test as SelfSigned. No list of trusted roots is consulted, so true says nothing about
// trust.
bool ClsCert::get_IsRoot() {
  return inspect("IsRoot", [&](LogBase&) { return m_cert->isSelfSigned(); });
}

bool ClsCert::listsPurpose(const char* property, std::string_view oid) {
  return inspect(property, [&](LogBase&) { return m_cert->x509().listsPurpose(oid); });
}

bool ClsCert::get_ForSecureEmail() {
  return inspect("ForSecureEmail", [&](LogBase&) { return m_cert->forSecureEmail(); });
}

// Does not go through inspect, since the answer does not depend on a certificate. False means that
// nobody looked, which is why the log says so.
bool ClsCert::get_Revoked() {
  MethodFrame frame(*this, "get_Revoked");
  frame.quiet();
  frame.log.LogInfo("Revocation is not checked.");
  return false;
}

// Has three outcomes that callers must tell apart: the date from the certificate, the current time
// when no certificate is loaded, and a cleared time when the date cannot be read. The last one is
// recognized by its year of 0.
TolvaneSysTime ClsCert::getValidity(const char* member, bool fromDate) {
  MethodFrame frame(*this, member);
  frame.quiet();
  TolvaneSysTime time;
  if (!m_cert) frame.log.LogError("No certificate, returning current date/time.");
  if (!m_cert) {
    time.getCurrentGmt();
  } else if (!m_cert->x509().getValidityTime(fromDate, time, frame.log)) {
    time.clear();  // an impossible one must not look like today
  }
  return time;
}

// A year of 0 marks the cleared time from getValidity. Nothing is written then, instead of a date
// that would look real.
static void showTime(const TolvaneSysTime& time, XString& out) {
  if (time.year) time.toRfc822Sb(out.getUtf8Sb_rw());
}

void ClsCert::get_ValidFromStr(XString& out) { showTime(getValidity("ValidFrom", true), out); }
void ClsCert::get_ValidToStr(XString& out) { showTime(getValidity("ValidTo", false), out); }

// Turns the cleared time into null. With no certificate loaded the caller still gets an object,
// because getValidity answers with the current time.
static ClsDateTime* timeObject(const TolvaneSysTime& time) {
  return time.year ? ClsDateTime::createFrom(time) : nullptr;
}

ClsDateTime* ClsCert::GetValidFromDt() { return timeObject(getValidity("GetValidFromDt", true)); }
ClsDateTime* ClsCert::GetValidToDt() { return timeObject(getValidity("GetValidToDt", false)); }

bool ClsCert::getFriendlyName(XString& out) {
  out.clear();
  const Ref<Certificate> cert = getCertificate();
  // The certificate can be shared by several objects, so the lock of this object, which
  // getCertificate has released by now, would not protect the attributes. They are read under the
  // certificate's own lock. An empty name counts as none and gives false.
  const CritSecExitor lock(cert.get());
  return cert && out.setFromSbUtf8(cert->bagAttributes.friendlyName) && !out.isEmpty();
}

bool ClsCert::GetExtensionAsXml(const XString& oid, XString& out) {
  MethodFrame frame(*this, "GetExtensionAsXml");
  frame.log.LogDataX("oid", oid);
  out.clear();
  return frame.done(needCert(frame.log) && m_cert->x509().getExtensionAsXml(oid.getUtf8(), out, frame.log));
}

static bool digestAsText(std::string_view bytes, const XString& hashAlg, const XString& encoding, XString& out,
                         LogBase& log) {
  // The name of the hash is checked first, so that a later failure of encodeDigestOf can be blamed
  // on the encoding in the log.
  if (!checkHashName(hashIdFromLooseName(hashAlg.getUtf8()), log)) return false;
  if (encodeDigestOf(bytes, hashAlg.getUtf8(), encoding.getUtf8(), out)) return true;
  return refuse("The encoding is unknown.", "encoding", encoding, log);
}

bool ClsCert::GetSpkiFingerprint(const XString& hashAlg, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "GetSpkiFingerprint");
  out.clear();
  // Hashes what getSpkiDer returns, while HashOf takes x509_getPublicKey for SubjectPublicKey. The
  // two need not give the same digest for one certificate, so do not replace one by the other.
  return frame.done(needCert(frame.log) &&
                    digestAsText(m_cert->x509().getSpkiDer(), hashAlg, encoding, out, frame.log));
}

bool ClsCert::HashOf(const XString& part, const XString& hashAlg, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "HashOf");
  out.clear();
  if (!m_cert) return refuse("No cert loaded.", frame.log);
  // A view into memory that the certificate owns, not a copy. That certificate, possibly the
  // issuer, must stay alive and unchanged until digestAsText has run at the end.
  std::string_view bytes;
  if (part.equalsIgnoreCaseAscii("IssuerPublicKey")) {
    // A self-signed certificate is its own issuer, so no search is needed. Otherwise the issuer
    // must be among the certificates that this object knows, or the call fails. The names of the
    // parts are compared without regard to case, so "issuerpublickey" gets here as well.
    const Certificate* const issuer =
        m_cert->isSelfSigned() ? m_cert.get() : getSystemCerts()->sysCertsFindIssuer(*m_cert, frame.log);
    if (!issuer) return refuse("Failed to get issuer cert.", frame.log);
    bytes = issuer->x509().x509_getPublicKey();
  } else if (part.equalsIgnoreCaseAscii("SubjectPublicKey")) {
    bytes = m_cert->x509().x509_getPublicKey();
  } else if (part.equalsIgnoreCaseAscii("IssuerDN")) {
    bytes = m_cert->x509().issuer();
  } else if (part.equalsIgnoreCaseAscii("SubjectDN")) {
    bytes = m_cert->x509().subject();
  } else {
    // An unknown part fails and is named in the log; there is no default part that could be hashed
    // by mistake.
    frame.log.LogDataX("unknownPart", part);
    return false;
  }
  return frame.done(digestAsText(bytes, hashAlg, encoding, out, frame.log));
}

}  // namespace tolvane
