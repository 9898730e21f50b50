#include "pki/x509/certificate.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "crypto/secret.h"
#include "pki/asn1/der_writer.h"
#include "pki/certstore/cert_store.h"
#include "pki/certstore/system_certs.h"
#include "text/content_coding.h"

namespace tolvane {

namespace {

constexpr std::string_view kBeginPkcs7 = "-----BEGIN PKCS7-----";

bool contains(std::string_view text, std::string_view part) { return text.find(part) != std::string_view::npos; }

// As PemBlock::isCertificate. Empty: the text has no certificate.
std::string_view findOpeningOfCertificate(std::string_view text) {
  for (const std::string_view opening :
       {"-----BEGIN CERTIFICATE-----", "-----BEGIN X509 CERTIFICATE-----", "-----BEGIN TRUSTED CERTIFICATE-----"}) {
    if (contains(text, opening)) return opening;
  }
  return {};
}

// The bytes of the first block with this opening line, which the text has. The closing line may be missing.
bool decodeBlock(std::string_view text, std::string_view opening, DataBuffer& out, LogBase& log) {
  text.remove_prefix(text.find(opening) + opening.size());
  text = text.substr(0, text.find("-----END"));
  if (ContentCoding::decodeBase64(text.data(), text.size(), out) && !out.isEmpty()) return true;
  log.LogError("Decode from base64 failed.");
  return false;
}

Ref<Certificate> createFromPkcs7Pem(std::string_view text, SystemCerts* repository, LogBase& log) {
  DataBuffer der;
  if (!decodeBlock(text, kBeginPkcs7, der, log)) return {};
  return Certificate::certCreateFromDer(der.view(), repository, log);
}

using Certs = std::vector<Ref<TolvaneX509>>;

// Authorities deliver them in any order, and with some that were renewed or that another authority has signed too. All
// that stand above the first one may be useful: which of them lead to a trusted root can change.
void addIssuersBehind(const TolvaneX509& first, std::string_view text, SystemCerts& repository) {
  constexpr size_t kMostIssuers = 100;
  Certs certs, issuers;
  LogNull quiet;  // the first one can be used without the others
  readCertBundle(text, certs, quiet);
  std::erase_if(certs, [&](const auto& cert) { return cert->der() == first.der(); });
  const TolvaneX509* issued = &first;
  for (size_t next = 0; issued; issued = next < issuers.size() ? issuers[next++].get() : nullptr) {
    for (Ref<TolvaneX509>& cert : certs) {
      if (cert && issuers.size() < kMostIssuers && issued->isIssuedBy(*cert)) issuers.push_back(std::move(cert));
    }
  }
  for (const Ref<TolvaneX509>& issuer : issuers) repository.addCertDer(issuer->der(), quiet);
}

bool oidOfPart(const char* part, DataBuffer& oid) {
  static constexpr struct {
    std::string_view name;
    OidBytes oid;
  } kParts[] = {{"CN", kOidCommonName}, {"C", kOidCountry}, {"L", kOidLocality}, {"O", kOidOrganization},
                {"OU", kOidUnit},       {"S", kOidState},   {"ST", kOidState},   {"E", kOidEmail}};
  for (const auto& known : kParts) {
    if (known.name == part) return oid.append(known.oid);
  }
  return false;
}

bool getPart(const TolvaneX509& cert, bool subject, const char* part, XString& out, LogBase& log) {
  out.weakClear();
  DataBuffer oid;
  const bool named = oidOfPart(part, oid);
  if ((named || oidFromDottedText(part, oid)) &&
      (subject ? cert.getSubjectPart(oid.view(), out) : cert.getIssuerPart(oid.view(), out)))
    return true;
  if (!named) {
    log.LogError(subject ? "Unrecognized certificate subject part" : "Unrecognized certificate issuer part");
    log.LogData("part", part);
  }
  return false;
}

}  // namespace

// The second byte, the start of a long length, is in no text there.
bool beginsAsDer(std::string_view bytes) {
  return bytes.size() > 1 && bytes[0] == '\x30' && uint8_t(bytes[1]) >= 0x80 && uint8_t(bytes[1]) <= 0x84;
}

Ref<Certificate> Certificate::createFromX509Ref(Ref<TolvaneX509> x509) {
  return Ref<Certificate>(x509 ? new Certificate(std::move(x509)) : nullptr);
}

Ref<Certificate> Certificate::certCreateFromDer(std::string_view der, SystemCerts* repository, LogBase& log) {
  return createFromX509Ref(TolvaneX509::loadX509DerAlt(der, repository, log));
}

Ref<Certificate> Certificate::createFromBinary(std::string_view bytes, SystemCerts* repository, LogBase& log) {
  // DER goes first: a certificate with the PEM text of another one in an extension must not pass for that one.
  if (beginsAsDer(bytes) || bytes.empty()) return certCreateFromDer(bytes, repository, log);
  if (bytes.starts_with("\xFF\xFE")) {  // UTF-16, as PowerShell writes what a program prints
    SecretBytes text;
    SecretBytes(bytes).utf16LeToUtf8Db(text);
    return createFromBinary(withoutUtf8Mark(text.view()), repository, log);
  }
  if (findOpeningOfCertificate(bytes).empty() && contains(bytes, kBeginPkcs7))
    return createFromPkcs7Pem(bytes, repository, log);
  if (contains(bytes, "-----BEGIN ")) return createFromPemCertificate(bytes, repository, log);
  if (ContentCoding::isBase64Text(bytes.data(), bytes.size())) return createFromBase64OrPem(bytes, repository, log);
  if (!ContentCoding::isUtf16LeBase64Text(bytes.data(), bytes.size())) return certCreateFromDer(bytes, repository, log);
  std::string narrow;  // the decoder passes over what is left of a byte-order mark
  for (size_t i = 0; i < bytes.size(); i += 2) narrow += bytes[i];
  return createFromBase64OrPem(narrow, repository, log);
}

Ref<Certificate> Certificate::createFromFile(const char* path, SystemCerts* repository, LogBase& log) {
  DataBuffer bytes;
  bytes.setSecureFlag(true);  // a PEM file may hold the private key too
  if (!bytes.loadFileUtf8(path, &log)) return {};
  return createFromBinary(bytes.view(), repository, log);
}

Ref<Certificate> Certificate::createFromBase64OrPem(std::string_view text, SystemCerts* repository, LogBase& log) {
  if (!findOpeningOfCertificate(text).empty()) return createFromPemCertificate(text, repository, log);
  if (text.starts_with(kBeginPkcs7)) return createFromPkcs7Pem(text, repository, log);
  DataBuffer bytes;
  if (!ContentCoding::decodeBase64(text.data(), text.size(), bytes)) return {};
  return createFromBinary(bytes.view(), repository, log);  // each round takes a quarter off the size
}

Ref<Certificate> Certificate::createFromPemCertificate(std::string_view text, SystemCerts* repository, LogBase& log) {
  const std::string_view opening = findOpeningOfCertificate(text);
  if (opening.empty()) {
    log.LogError("Did not find -----BEGIN CERTIFICATE-----");
    return {};
  }
  DataBuffer bytes;
  if (!decodeBlock(text, opening, bytes, log)) return {};
  if (!beginsAsDer(bytes.view()) && !findOpeningOfCertificate(bytes.view()).empty())  // encoded twice
    return createFromPemCertificate(bytes.view(), repository, log);
  Ref<Certificate> cert = certCreateFromDer(bytes.view(), repository, log);
  if (cert && repository) addIssuersBehind(cert->x509(), text, *repository);
  return cert;
}

bool Certificate::getBase64Der(StringBuffer& out) const {
  return ContentCoding::encodePemLines(m_x509->der().data(), m_x509->der().size(), out);
}

bool Certificate::getPem(StringBuffer& out) const {
  DataBuffer der;
  if (!getCertDer(der)) return false;
  _qxPublicKey::derToPem("CERTIFICATE", der, out);
  return true;
}

bool Certificate::getPkiPathBase64(StringBuffer& out) const {
  DerWriter path;
  path.item(AsnTag::Sequence, m_x509->der());
  return path.ok() && out.appendBase64(path.written().data(), path.size());
}

bool Certificate::saveDerToFile(const XString& path, LogBase& log) const {
  DataBuffer der;
  return getCertDer(der) && der.saveToFileUtf8(path.getUtf8(), &log);
}

bool Certificate::getSubjectPart(const char* part, XString& out, LogBase& log) const {
  return getPart(*m_x509, true, part, out, log);
}

bool Certificate::getIssuerPart(const char* part, XString& out, LogBase& log) const {
  return getPart(*m_x509, false, part, out, log);
}

bool Certificate::forSecureEmail() const {
  if (m_x509->listsPurpose(kOidSecureEmail)) return true;
  XString email;
  return m_x509->getExtensionDer(kOidExtKeyUsage) && m_x509->getSubjectPart(kOidEmail, email) &&
         email.containsSubstringUtf8("@");
}

bool Certificate::getCertPublicKey(_qxPublicKey& key, LogBase& log) const {
  const LogContextExitor context(log, "getCertPublicKey");
  if (m_x509->loadPublicKey(key, log)) return true;
  log.LogError("Unable to load public key DER.");
  return false;
}

bool Certificate::hasPrivateKey() {
  const CritSecExitor lock(this);
  if (!m_privateKey.isEmpty()) return true;
  const bool found = findKeyInStores(*m_x509, m_privateKey);
  noticePssKey();
  return found;
}

// The file of the key need not say so.
void Certificate::noticePssKey() {
  if (m_privateKey.isRsa() && m_x509->allowsOnlyPss()) m_privateKey.getRsaKey()->allowsOnlyPss = true;
}

bool Certificate::wasGivenPrivateKey() {
  const CritSecExitor lock(this);
  return m_keyWasGiven;
}

bool Certificate::getPrivateKey(_qxPublicKey& key, LogBase& log) {
  const CritSecExitor lock(this);
  return hasPrivateKey() && key.copyFromPubKey(m_privateKey, log);
}

bool Certificate::certGetPrivateKeyAsDER(DataBuffer& out, LogBase& log) {
  out.setSecureFlag(true);
  out.clear();
  const CritSecExitor lock(this);
  return hasPrivateKey() && m_privateKey.toPrivKeyDer(true, out, log);
}

bool Certificate::getPrivateKeyPem(StringBuffer& out, LogBase& log) {
  out.setSecureFlag(true);
  const CritSecExitor lock(this);
  return hasPrivateKey() && m_privateKey.toPrivateKeyPem(true, out, log);
}

template <class Load>
bool Certificate::replacePrivateKey(Load load, LogBase& log) {
  const CritSecExitor lock(this);
  m_privateKey.clear();
  m_keyWasGiven = load() && m_privateKey.isPrivateKey();
  noticePssKey();
  if (m_keyWasGiven) return true;
  log.LogError("No private key was given.");
  m_privateKey.clear();
  return false;
}

bool Certificate::setPrivateKey(const _qxPublicKey& key, LogBase& log) {
  return replacePrivateKey([&] { return m_privateKey.copyFromPubKey(key, log); }, log);
}

bool Certificate::setPrivateKeyDer(const DataBuffer& der, LogBase& log) {
  return replacePrivateKey([&] { return !der.isEmpty() && m_privateKey.loadAnyDer(der, log); }, log);
}

void sortBestFirst(std::vector<Ref<Certificate>>& certs) {
  std::ranges::stable_sort(certs, [](const Ref<Certificate>& a, const Ref<Certificate>& b) {
    const bool isExpired = a->x509().isExpired(), otherIsExpired = b->x509().isExpired();
    return isExpired == otherIsExpired ? a->x509().isValidLongerThan(b->x509()) : otherIsExpired;
  });
}

}  // namespace tolvane
