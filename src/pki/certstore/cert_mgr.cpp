#include "pki/certstore/cert_mgr.h"

#include "core/log/refuse.h"
#include "crypto/keys/key_cipher.h"
#include "crypto/secret.h"
#include "io/file_sys.h"
#include "platform/system.h"

namespace tolvane {

namespace {

constexpr char kDefaultMasterPassword[] = "default";
constexpr KeyCipher kVaultCipher{kCipherAes, 32};
constexpr char kZeroIv[16] = {};
constexpr uint32_t kOwnerOnly = 0600;

bool describe(const TolvaneX509& cert, ClsXml& element, LogBase& log) {
  XString email;
  LogNull quiet;
  cert.getEmailAddress(email, quiet);
  email.toLowerCase();
  return element.newChild2("subjectDN", cert.subjectValues().c_str()) &&
         element.newChild2("issuerDN", cert.issuerValues().c_str()) &&
         (email.isEmpty() || element.newChild2("email", email.getUtf8())) && cert.x509ToXmlInfo(element, log);
}

}  // namespace

CertMgr::CertMgr() : m_document(ClsXml::createNew()) {
  LogNull log;
  m_document->setTagUtf8("vault");
  m_document->newChild2("certFiles", "");
  m_document->newChild2("pfxFiles", "");
  SecretText configured;
  getEnvVar("TOLVANE_VAULT_PASSWORD", configured);
  m_masterPassword.setSecString(m_protectKey, configured.isEmpty() ? kDefaultMasterPassword : configured.getString(),
                                log);
}

// Secrets.

void CertMgr::getMasterPassword(XString& out) {
  const CritSecExitor lock(this);
  LogNull log;
  out.setSecureX(true);
  out.clear();
  m_masterPassword.getSecString(m_protectKey, out, log);
}

void CertMgr::setMasterPassword(const XString& password) {
  const CritSecExitor lock(this);
  LogNull log;
  m_masterPassword.secureClear();
  m_masterPassword.setSecString(m_protectKey, password.getUtf8(), log);
}

bool CertMgr::crypt(bool encrypting, const DataBuffer& in, DataBuffer& out, LogBase& log) {
  XString password;
  getMasterPassword(password);
  if (encrypting && password.equalsUtf8(kDefaultMasterPassword))
    log.LogInfo("A secret is stored under the default master password, which protects nothing.");
  _qxSymSettings settings;
  settings.setKeyFromPassword(password.getUtf8());
  const std::string_view key = settings.m_secretKey.view(), iv(kZeroIv, sizeof kZeroIv);
  return encrypting ? kVaultCipher.encrypt(key, iv, in, out, log) : kVaultCipher.decrypt(key, iv, in, out, log);
}

bool CertMgr::encryptSecret(const DataBuffer& secret, StringBuffer& base64, LogBase& log) {
  DataBuffer encrypted;
  return secret.isEmpty() ||
         (crypt(true, secret, encrypted, log) && base64.appendBase64(encrypted.getData(), encrypted.getSize()));
}

// The index.

CertMgr::Entry& CertMgr::entryFor(const Ref<TolvaneX509>& cert) {
  if (const auto known = m_byDer.find(cert->der()); known != m_byDer.end()) return m_entries[known->second];
  m_byDer.emplace(cert->der(), m_entries.size());
  return m_entries.emplace_back(Entry{cert, {}, {}});
}

int CertMgr::numCerts() {
  const CritSecExitor lock(this);
  return int(m_entries.size());
}

Ref<Certificate> CertMgr::getCertByIndex(int index, LogBase& log) {
  const CritSecExitor lock(this);
  if (size_t(index) >= m_entries.size()) return {};
  const Entry& entry = m_entries[size_t(index)];
  Ref<Certificate> cert = Certificate::createFromX509Ref(entry.x509);
  if (!cert || entry.encryptedKey.empty()) return cert;
  SecretBytes encrypted, der;
  LogNull quiet;
  if (!encrypted.appendEncoded(entry.encryptedKey.c_str(), "base64") || !crypt(false, encrypted, der, quiet) ||
      !cert->setPrivateKeyDer(der, quiet)) {
    log.LogError("A private key of the vault cannot be decrypted. The master password may be wrong.");
    log.LogData("subjectDN", entry.x509->subjectValues().c_str());
  }
  return cert;
}

// Adding.

XmlPtr CertMgr::section(const char* tag, LogBase& log) {
  XmlPtr found(m_document->findChild(tag));
  if (!found) log.LogError((std::string("No ") + tag + " child found.").c_str());
  return found;
}

bool CertMgr::storeKey(Entry& entry, Certificate& cert, LogBase& log) {
  // Whoever adds a bare certificate does not expect the key from his store to travel with the document.
  if (entry.element->hasChildWithTag("encryptedPrivKey") || !cert.wasGivenPrivateKey()) return true;
  SecretBytes der;
  StringBuffer base64;
  if (!cert.certGetPrivateKeyAsDER(der, log) || !encryptSecret(der, base64, log)) return false;
  entry.encryptedKey = base64.view();
  return entry.element->newChild2("encryptedPrivKey", base64.getString());
}

bool CertMgr::importUnder(ClsXml& parent, Certificate& cert, LogBase& log) {
  const LogContextExitor context(log, "importTolvaneX509");
  const Ref<TolvaneX509> x509(&cert.x509());
  Entry& entry = entryFor(x509);
  log.LogData(entry.element ? "certAlreadyCached" : "cachingCert", x509->subjectValues().c_str());
  if (!entry.element) {
    XmlPtr element(parent.newChild("cert", "", log));
    if (!element || !describe(*x509, *element, log)) return false;
    entry.element = std::move(element);
  }
  return storeKey(entry, cert, log);
}

bool CertMgr::importCertificate(Certificate& cert, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "importCertificate");
  const XmlPtr parent = section("certFiles", log);
  return parent && importUnder(*parent, cert, log);
}

bool CertMgr::importFile(const std::vector<Ref<Certificate>>& certs, const XString& filePassword, LogBase& log) {
  const CritSecExitor lock(this);
  log.LogDataInt64("numCerts", int64_t(certs.size()));
  const XmlPtr files = section("pfxFiles", log);
  StringBuffer base64;
  if (!files || !encryptSecret(SecretBytes(filePassword.view()), base64, log)) return false;
  const XmlPtr file(files->newChild("pfx", "", log));
  if (!file || !file->newChild2("encryptedPassword", base64.getString())) return false;
  const XmlPtr parent(file->newChild("certs", "", log));
  if (!parent) return refuse("Failed to create 'certs' node", log);
  for (const Ref<Certificate>& cert : certs) {
    if (!importUnder(*parent, *cert, log)) return refuse("Failed to import X.509 certificate...", log);
  }
  return true;
}

// The document.

// Only the certificate itself is believed; the other fields are there for the eye.
bool CertMgr::indexElement(XmlPtr element, LogBase& log) {
  const XmlPtr packed(element ? element->findChild("compressedDer") : nullptr);
  DataBuffer der;
  if (!packed || !packed->getBinaryContent(true, false, "", der, log) || der.isEmpty())
    return refuse("Certificate XML did not contain compressed DER.", log);
  const Ref<TolvaneX509> cert = TolvaneX509::loadX509Der(der.view(), log);
  if (!cert) return false;
  Entry& entry = entryFor(cert);
  if (entry.element) return true;
  StringBuffer key;
  element->getChildContent("encryptedPrivKey", key);
  entry.element = std::move(element);
  if (!key.isEmpty()) entry.encryptedKey = key.view();
  return true;
}

bool CertMgr::indexChildren(ClsXml* parent, LogBase& log) {
  bool ok = true;
  for (int i = 0; parent && i < parent->get_NumChildren(); i++) ok &= indexElement(XmlPtr(parent->getChild(i)), log);
  return ok;
}

bool CertMgr::takeDocument(XmlPtr document, LogBase& log) {
  const XmlPtr files(document->findChild("pfxFiles")), singles(document->findChild("certFiles"));
  if (!files && !singles) return refuse("This document is no certificate vault.", log);
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "initializeHashMaps");
  m_document = std::move(document);
  for (Entry& entry : m_entries) entry.element.reset();
  bool ok = true;
  for (int i = 0; files && i < files->get_NumChildren(); i++) {
    const XmlPtr file(files->getChild(i)), certs(file ? file->findChild("certs") : nullptr);
    ok &= certs ? indexChildren(certs.get(), log) : refuse("No certs child found.", log);
  }
  return indexChildren(singles.get(), log) && ok;
}

bool CertMgr::loadXml(const XString& text, LogBase& log) {
  const LogContextExitor context(log, "CertMgrLoadXml");
  XmlPtr document(ClsXml::createNew());
  return document && document->loadXml(text.getUtf8Sb(), true, log) && takeDocument(std::move(document), log);
}

bool CertMgr::loadXmlFile(const char* path, LogBase& log) {
  const LogContextExitor context(log, "CertMgrLoadXmlFile");
  XmlPtr document(ClsXml::createNew());
  return document && document->loadXmlFile(path, true, log) && takeDocument(std::move(document), log);
}

bool CertMgr::getXml(XString& out, LogBase& log) {
  const CritSecExitor lock(this);
  out.clear();
  return m_document->getXml(false, out.getUtf8Sb_rw(), log);
}

bool CertMgr::saveXml(const char* path, LogBase& log) {
  XString text;
  if (!getXml(text, log)) return false;
  // A file that exists would keep its permissions.
  if (FileStatus old;
      FileSys::status(path, old) && old.kind == FileKind::File && !setFileMode(nativePath(path).c_str(), kOwnerOnly)) {
    return refuse("The file cannot be closed to other users.", "path", path, log);
  }
  return FileSys::writeFileUtf8(path, text.getUtf8(), text.getSizeUtf8(), &log, {.ownerOnly = true});
}

}  // namespace tolvane
