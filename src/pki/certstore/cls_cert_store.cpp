#include "pki/certstore/cls_cert_store.h"

#include <new>

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "crypto/secret.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/certstore/cert_import.h"
#include "pki/certstore/cert_repository.h"
#include "pki/pkcs12/pkcs12.h"

namespace tolvane {

namespace {

template <const OidBytes& oid>
bool hasPart(const TolvaneX509& cert, const XString& wanted) {
  XString value;
  return cert.getSubjectPart(oid, value) && value.equalsX(wanted);
}

bool hasAddress(const TolvaneX509& cert, const XString& wanted) { return cert.isForEmail(wanted); }

// Other programs write hexadecimal with blanks or colons, in either case, and serial numbers without leading zeros.
// What is copied from a window that shows a certificate may begin with an invisible mark.
bool isSameHex(const XString& text, const XString& wanted) {
  std::string digits(wanted.view());
  std::erase_if(digits, [](char c) { return hexDigitValue(c) < 0; });
  return !digits.empty() && equalsNoCase(comparableSerial(text.view()).data(), comparableSerial(digits).data());
}

bool hasSerial(const TolvaneX509& cert, const XString& wanted) {
  XString serial;
  cert.getSerialNumber(serial);
  return isSameHex(serial, wanted);
}

bool hasThumbprint(const TolvaneX509& cert, const XString& wanted) {
  XString thumbprint;
  cert.getSha1Thumbprint(thumbprint);
  return isSameHex(thumbprint, wanted);
}

void passGivenKey(Certificate& from, Certificate& to, LogBase& log) {
  if (_qxPublicKey key; from.wasGivenPrivateKey() && from.getPrivateKey(key, log)) to.setPrivateKey(key, log);
}

}  // namespace

ClsCertStore* ClsCertStore::createNew() { return new (std::nothrow) ClsCertStore; }

// What a script does to its Cert must not change the store. A renewed certificate often has the old key.
ClsCert* ClsCertStore::copyOf(Certificate& stored, LogBase& log) {
  const Ref<Certificate> copy = Certificate::createFromX509Ref(Ref<TolvaneX509>(&stored.x509()));
  if (const auto owner = m_keyOwners.find(stored.x509().x509_getPublicKey()); owner != m_keyOwners.end())
    passGivenKey(*owner->second, *copy, log);
  return ClsCertChain::createCertWithIssuers(*copy, *m_issuers.getSystemCerts());
}

int32_t ClsCertStore::get_NumCertificates() {
  const CritSecExitor lock(this);
  return int32_t(m_certs.size());
}

void ClsCertStore::add(const std::vector<Ref<Certificate>>& certs, LogBase& log) {
  for (const Ref<Certificate>& cert : certs) {
    const auto [place, isNew] = m_byDer.emplace(cert->x509().der(), cert.get());
    if (isNew) {
      m_certs.push_back(cert);
      m_issuers.getSystemCerts()->addCertificate_2(
          Certificate::createFromX509Ref(Ref<TolvaneX509>(&cert->x509())).get(), log);
    } else {
      log.LogData("certAlreadyCached", cert->x509().subjectValues().c_str());
      passGivenKey(*cert, *place->second, log);
    }
    Certificate& kept = *place->second;
    if (kept.wasGivenPrivateKey()) m_keyOwners.emplace(kept.x509().x509_getPublicKey(), &kept);
  }
}

bool ClsCertStore::loadPem(const XString& pathOrText, LogBase& log) {
  std::vector<Ref<Certificate>> certs;
  if (!importPemCerts(pathOrText, nullptr, certs, log)) return false;
  add(certs, log);
  return true;
}

bool ClsCertStore::LoadPemStr(const XString& text) {
  MethodFrame frame(*this, "LoadPemStr");
  frame.quiet();
  return loadPem(text, frame.log);
}

bool ClsCertStore::LoadPemFile(const XString& path) {
  MethodFrame frame(*this, "LoadPemFile");
  XBurnAfterUsing text;
  if (!text.loadTextFile(path.getUtf8(), "utf-8", &frame.log)) return false;
  // What a file holds must not be taken for the path of another one.
  if (!text.containsSubstringUtf8("-----BEGIN")) return refuse("The file has no PEM block.", frame.log);
  return frame.done(loadPem(text, frame.log));
}

bool ClsCertStore::loadPfx(const DataBuffer& bytes, const XString& password, LogBase& log) {
  const LogContextExitor context(log, "importPfxData");
  Pkcs12 pkcs12;
  if (!pkcs12.pkcs12FromDb(bytes, password, log)) return false;
  add(pkcs12.certs(), log);
  return true;
}

bool ClsCertStore::LoadPfxData(const DataBuffer& bytes, const XString& password) {
  MethodFrame frame(*this, "LoadPfxData");
  return frame.done(loadPfx(bytes, password, frame.log));
}

bool ClsCertStore::LoadPfxFile(const XString& path, const XString& password) {
  MethodFrame frame(*this, "LoadPfxFile");
  frame.log.LogDataX("pfxPath", path);
  SecretBytes bytes;
  return frame.done(bytes.loadFileX(path, frame.log) && loadPfx(bytes, password, frame.log));
}

ClsCert* ClsCertStore::GetCertificate(int32_t index) {
  MethodFrame frame(*this, "GetCertificate");
  frame.log.LogDataLong("index", index);
  if (size_t(index) >= m_certs.size()) return nullptr;
  return frame.done(copyOf(*m_certs[size_t(index)], frame.log));
}

ClsCert* ClsCertStore::find(const char* method, const char* tag, const XString& text,
                            std::initializer_list<Test> tests) {
  MethodFrame frame(*this, method);
  XString wanted(text.getUtf8());
  wanted.trim2();
  frame.log.LogDataX(tag, wanted);
  for (const Test test : tests) {
    if (test == hasAddress && tests.size() > 1) frame.log.LogInfo("Searching by RFC822 name...");
    Certificate* best = nullptr;
    for (const Ref<Certificate>& cert : m_certs) {
      if (test(cert->x509(), wanted) && (!best || cert->x509().isValidLongerThan(best->x509()))) best = cert.get();
    }
    if (best) return frame.done(copyOf(*best, frame.log));
  }
  return nullptr;
}

ClsCert* ClsCertStore::FindCertByRfc822Name(const XString& address) {
  return find("FindCertByRfc822Name", "rfc822Name", address, {hasAddress});
}

ClsCert* ClsCertStore::FindCertBySerial(const XString& serialNumber) {
  return find("FindCertBySerial", "serialNumber", serialNumber, {hasSerial});
}

ClsCert* ClsCertStore::FindCertBySha1Thumbprint(const XString& thumbprint) {
  return find("FindCertBySha1Thumbprint", "thumbprint", thumbprint, {hasThumbprint});
}

ClsCert* ClsCertStore::FindCertBySubject(const XString& anyPart) {
  return find("FindCertBySubject", "subject", anyPart,
              {hasPart<kOidCommonName>, hasPart<kOidEmail>, hasAddress, hasPart<kOidOrganization>, hasPart<kOidUnit>,
               hasPart<kOidLocality>, hasPart<kOidState>, hasPart<kOidCountry>});
}

ClsCert* ClsCertStore::FindCertBySubjectCN(const XString& commonName) {
  return find("FindCertBySubjectCN", "subjectCN", commonName, {hasPart<kOidCommonName>});
}

ClsCert* ClsCertStore::FindCertBySubjectE(const XString& address) {
  return find("FindCertBySubjectE", "subjectE", address, {hasPart<kOidEmail>, hasAddress});
}

ClsCert* ClsCertStore::FindCertBySubjectO(const XString& organization) {
  return find("FindCertBySubjectO", "subjectO", organization, {hasPart<kOidOrganization>});
}

}  // namespace tolvane
