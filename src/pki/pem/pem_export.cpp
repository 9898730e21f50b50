/*
 * Appends keys and certificates as PEM text to a buffer of the caller, steered by the choices in
 * PemExport. appendKey writes one key, in the clear or encrypted; appendCerts picks the
 * certificates and passes them to appendCert. With extendedAttrs, attributes and names come ahead
 * of the PEM block they belong to. The form refers to the algorithm and the password without
 * owning them, so both strings must outlive it.
 */
#include "pki/pem/pem_export.h"

#include <algorithm>

#include "crypto/keys/cls_private_key.h"
#include "pki/pkcs12/unshrouded_key.h"

namespace tolvane {

// "C=US, CN=Test" becomes "C=US/CN=Test".
static void dnToSlashForm(XString& dn, bool everyOccurrence) {
  // Comma and equals sign are part of the match, so ", C=" does not hit ", DC=". "C=US, OU=A,
  // OU=B" becomes "C=US/OU=A/OU=B", or "C=US/OU=A, OU=B" when only first occurrences count. The
  // first part has no comma; its slash comes from the title.
  for (const std::string type : {"CN=", "SN=", "SERIALNUMBER=", "C=", "L=", "ST=", "S=", "STREET=", "O=", "OU=", "T=",
                                 "G=", "E=", "UID=", "DC="}) {
    const std::string comma = ", " + type, slash = "/" + type;
    if (everyOccurrence) {
      dn.replaceAllOccurancesUtf8(comma.c_str(), slash.c_str());
    } else {
      dn.replaceFirstOccuranceUtf8(comma.c_str(), slash.c_str());
    }
  }
}

static void appendNameLine(const char* title, XString& dn, const PemExport& form, StringBuffer& out) {
  if (dn.isEmpty()) return;
  dnToSlashForm(dn, form.slashRepeatedParts);
  // Whoever makes a certificate chooses its names. They must not begin a PEM block, which needs no line of its own.
  for (const char lineEnd : {'\r', '\n'}) dn.replaceChar(lineEnd, ' ');
  // "-----BEGIN" becomes "-_-_-BEGIN", which no longer has the five dashes of a PEM boundary.
  dn.replaceAllOccurancesUtf8("----", "-_-_");
  for (const std::string_view part : {title, dn.getUtf8(), "\r\n"}) out.append(part);
}

static bool appendCert(Certificate& cert, const PemExport& form, StringBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "certificate");
  XString subject, issuer;
  cert.getSubjectDN(subject, log);
  cert.getIssuerDN(issuer, log);
  log.LogDataX("subjectDN", subject);
  log.LogDataX("issuerDN", issuer);
  if (form.extendedAttrs) {
    const CritSecExitor lock(&cert);
    cert.bagAttributes.exportPemBagAttributes(out, log);
    appendNameLine("subject=/", subject, form, out);
    // A self-signed certificate is its own issuer, so the second line would repeat the first.
    if (!cert.isSelfSigned()) appendNameLine("issuer=/", issuer, form, out);
  }
  return cert.getPem(out);
}

void PemExport::logChoices(LogBase& log) const {
  log.LogDataLong("bExtendedAttrs", extendedAttrs);
  log.LogDataLong("bNoKeys", noKeys);
  log.LogDataLong("bNoCerts", noCerts);
  log.LogDataLong("bNoCaCerts", noCaCerts);
  log.LogDataX("encryptAlg", encryptAlg);
}

bool PemExport::appendKey(const UnshroudedKey2& key, StringBuffer& out, LogBase& log) const {
  if (extendedAttrs) {
    key.bagAttrs.exportPemBagAttributes(out, log);
    key.key.keyAttributesText(out, log);
  }
  if (encryptAlg.isEmpty()) return key.key.toPrivateKeyPem(traditionalKeys, out, log);
  int cipherId, keyBits, ivLength;
  // An algorithm that is not accepted fails the export; the key is not written in the clear
  // instead. Attribute text may already be in out.
  if (!ClsPrivateKey::pkcs8EncryptParams(encryptAlg, cipherId, keyBits, ivLength, log)) return false;
  return key.key.toPrivateKeyEncryptedPem(traditionalKeys, password, cipherId, keyBits, ivLength, out, log);
}

bool PemExport::appendCerts(const std::vector<Ref<Certificate>>& certs, StringBuffer& out, LogBase& log) const {
  if (noCerts) return true;
  log.LogDataInt64("numCerts", int64_t(certs.size()));
  const auto append = [&](const Ref<Certificate>& cert) { return appendCert(*cert, *this, out, log); };
  // With fewer than two certificates there is nothing to choose. This also keeps front() below
  // from meeting an empty list.
  if (!noCaCerts || certs.size() < 2) return std::ranges::all_of(certs, append);
  log.LogInfo("Only exporting the client cert...");
  // For a CA certificate followed by a client certificate with its key, clientHasKey picks the
  // second. Without the flag, or when none has a key, the first is taken.
  const auto withKey = std::ranges::find_if(certs, [&](auto& cert) { return clientHasKey && cert->hasPrivateKey(); });
  return append(withKey != certs.end() ? *withKey : certs.front());
}

}  // namespace tolvane
