/*
 * Keeps a certificate vault as an XML document with an index beside it. The index is a list of
 * entries, each with a certificate, its element in the document and its encrypted key, and a map
 * from the certificate's DER to the position in that list. Imports and loaded documents both go
 * through entryFor, so a certificate has one entry however often it turns up. Keys and file
 * passwords are stored encrypted under the master password and opened on demand. Methods call one
 * another with the lock held, so it must be re-entrant.
 */
#include "pki/certstore/cert_mgr.h"

#include <deque>

#include "core/log/refuse.h"
#include "crypto/keys/key_cipher.h"
#include "crypto/secret.h"
#include "io/staged_file.h"
#include "pki/asn1/der_reader.h"
#include "platform/system.h"
#include "text/unicode.h"

namespace tolvane {

namespace {

constexpr char kDefaultMasterPassword[] = "default";
constexpr KeyCipher kVaultCipher{kCipherAes, 32};
constexpr char kZeroIv[16] = {};

bool describe(const TolvaneX509& cert, ClsXml& element, LogBase& log) {
  // A certificate without an e-mail address is no error: the lookup logs nowhere and the child is
  // left out.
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
  // Both sections are made here because `section` only looks them up and never creates one.
  m_document->setTagUtf8("vault");
  m_document->newChild2("certFiles", "");
  m_document->newChild2("pfxFiles", "");
  SecretText configured;
  getEnvVar("TOLVANE_VAULT_PASSWORD", configured);
  // Set directly and not through setMasterPassword, which would mark the vault as having secrets
  // of its own.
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

// Moves all secrets that open under the present password to the new one; the others stay as they
// are. Say key A is under "one", the present password, and B under "two". Setting "three" moves
// only A. Setting "two" then moves A there, B opens as well, and setting "three" again moves both.
// This is the way out that checkOnePassword describes.
void CertMgr::setMasterPassword(const XString& password) {
  const CritSecExitor lock(this);
  LogNull log;
  std::deque<std::pair<Entry*, SecretBytes>> keys;  // secrets are not moved
  std::deque<std::pair<XmlPtr, SecretBytes>> filePasswords;
  for (Entry& entry : m_entries) {
    if (SecretBytes der; openKey(entry, der)) keys.emplace_back(&entry, der.view());
  }
  const XmlPtr files(m_document->findChild("pfxFiles"));
  for (int i = 0; files && i < files->get_NumChildren(); i++) {
    const XmlPtr file(files->getChild(i));
    XmlPtr element(file ? file->findChild("encryptedPassword") : nullptr);
    StringBuffer base64;
    // A file password has no structure to check as a key has, so valid UTF-8 is what tells a
    // successful decryption here.
    if (SecretBytes text; element && element->getContentAppend(base64) && decryptSecret(base64.view(), text) &&
                          isValidUtf8(text.view().data(), text.getSize(), UINT32_MAX))
      filePasswords.emplace_back(std::move(element), text.view());
  }

  // Both loops above must be done by now: decryptSecret works with the password held here, and
  // after the change it could no longer open the old texts.
  m_masterPassword.secureClear();
  m_masterPassword.setSecString(m_protectKey, password.getUtf8(), log);
  m_hasOwnSecrets = true;
  for (const auto& [entry, der] : keys) {
    StringBuffer base64;
    if (!encryptSecret(der, base64, log)) continue;
    // The encrypted key exists twice, in the entry and in the document, and both must change
    // together. An entry without an element has only the first.
    entry->encryptedKey = base64.view();
    const XmlPtr element(entry->element ? entry->element->findChild("encryptedPrivKey") : nullptr);
    if (element) element->setContentUtf8(base64.getString());
  }
  for (const auto& [element, text] : filePasswords) {
    StringBuffer base64;
    if (encryptSecret(text, base64, log)) element->setContentUtf8(base64.getString());
  }
}

// Both directions derive the key here. Changing the derivation or the cipher would make the
// secrets in existing vaults unreadable.
static bool cryptUnder(const XString& password, bool encrypting, const DataBuffer& in, DataBuffer& out, LogBase& log) {
  _qxSymSettings settings;
  settings.setKeyFromPassword(password.getUtf8());
  const std::string_view key = settings.m_secretKey.view(), iv(kZeroIv, sizeof kZeroIv);
  return encrypting ? kVaultCipher.encrypt(key, iv, in, out, log) : kVaultCipher.decrypt(key, iv, in, out, log);
}

bool CertMgr::encryptSecret(const DataBuffer& secret, StringBuffer& base64, LogBase& log) {
  // An empty secret succeeds and leaves `base64` as it was, so a file without a password is
  // recorded with an empty encryptedPassword.
  if (secret.isEmpty()) return true;
  XString password;
  getMasterPassword(password);
  if (password.equalsUtf8(kDefaultMasterPassword))
    log.LogInfo("A secret is stored under the default master password, which protects nothing.");
  DataBuffer encrypted;
  m_hasOwnSecrets = true;
  return cryptUnder(password, true, secret, encrypted, log) &&
         base64.appendBase64(encrypted.getData(), encrypted.getSize());
}

bool CertMgr::decryptSecret(std::string_view base64, DataBuffer& out) {
  XString password;
  getMasterPassword(password);
  DataBuffer encrypted;
  LogNull log;
  // The copy gives the text the terminating zero that a string_view may lack. Success means only
  // that decoding and decryption went through, so callers check the plain text themselves.
  return encrypted.appendEncoded(std::string(base64).c_str(), "base64") &&
         cryptUnder(password, false, encrypted, out, log);
}

// A wrong password can leave sound padding by chance, but hardly a whole key.
bool CertMgr::openKey(const Entry& entry, DataBuffer& der) {
  if (entry.encryptedKey.empty() || !decryptSecret(entry.encryptedKey, der)) return false;
  DerReader reader(der.view(), DerReader::Ber);
  DerItem key;
  // The key must be one SEQUENCE that fills the text to its end; bytes left over count as a wrong
  // password.
  return reader.read(AsnTag::Sequence, key) && reader.atEnd();
}

bool CertMgr::checkOnePassword(LogBase& log) {
  if (!m_hasOwnSecrets) return true;  // a document that goes on as it came
  for (const Entry& entry : m_entries) {
    SecretBytes der;
    // Entries without an element are not part of the document that is about to be written, so
    // their keys don't matter.
    if (!entry.element || entry.encryptedKey.empty() || openKey(entry, der)) continue;
    log.LogData("subjectDN", entry.x509->subjectValues().c_str());
    return refuse(
        "A private key of the vault is under another master password. Set MasterPassword to that one, and then "
        "to the new one.",
        log);
  }
  return true;
}

// The index.

CertMgr::Entry& CertMgr::entryFor(const Ref<TolvaneX509>& cert) {
  if (const auto known = m_byDer.find(cert->der()); known != m_byDer.end()) return m_entries[known->second];
  // The size before the append is the position of the new entry. The map holds positions, so
  // entries must not be erased or reordered.
  m_byDer.emplace(cert->der(), m_entries.size());
  return m_entries.emplace_back(Entry{cert, {}, {}});
}

int CertMgr::numCerts() {
  const CritSecExitor lock(this);
  return int(m_entries.size());
}

Ref<Certificate> CertMgr::getCertByIndex(int index, LogBase& log) {
  const CritSecExitor lock(this);
  // The cast also catches negative numbers: -1 becomes the largest size_t, which is past the end.
  if (size_t(index) >= m_entries.size()) return {};
  const Entry& entry = m_entries[size_t(index)];
  Ref<Certificate> cert = Certificate::createFromX509Ref(entry.x509);
  if (!cert || entry.encryptedKey.empty()) return cert;
  SecretBytes der;
  LogNull quiet;
  // A key that can't be opened is logged but doesn't fail the call: the certificate comes back
  // without it.
  if (!openKey(entry, der) || !cert->setPrivateKeyDer(der, quiet)) {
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
  if (!cert.wasGivenPrivateKey()) return true;
  SecretBytes der;
  // A stored key that opens under the present password is left alone. The entry must have its
  // element by now, which importUnder sees to.
  if (entry.element->hasChildWithTag("encryptedPrivKey") && openKey(entry, der)) return true;
  StringBuffer base64;  // also in place of one under a password that was lost
  if (!cert.certGetPrivateKeyAsDER(der, log) || !encryptSecret(der, base64, log)) return false;
  entry.encryptedKey = base64.view();
  return entry.element->updateChildContent("encryptedPrivKey", base64.getString());
}

bool CertMgr::importUnder(ClsXml& parent, Certificate& cert, LogBase& log) {
  const LogContextExitor context(log, "importTolvaneX509");
  const Ref<TolvaneX509> x509(&cert.x509());
  Entry& entry = entryFor(x509);
  log.LogData(entry.element ? "certAlreadyCached" : "cachingCert", x509->subjectValues().c_str());
  // A certificate that already has an element gets no second one, not even under another parent,
  // but storeKey may still add its key. An entry that lost its element to a newly loaded document
  // gets a new one here.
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
    // Stops at the first failure, and what was imported before it stays. If one of three
    // certificates is in the vault already, the new file element gets only two children.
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
  // When a document holds a certificate twice, the first element stands and the later one is
  // passed over without an error.
  if (entry.element) return true;
  StringBuffer key;
  element->getChildContent("encryptedPrivKey", key);
  entry.element = std::move(element);
  // Only a key that is there replaces the known one, so an entry from before the load keeps its
  // key if the new document has none.
  if (!key.isEmpty()) entry.encryptedKey = key.view();
  return true;
}

bool CertMgr::indexChildren(ClsXml* parent, LogBase& log) {
  bool ok = true;
  // Goes on after a bad element: the others are still indexed, but the result is false.
  for (int i = 0; parent && i < parent->get_NumChildren(); i++) ok &= indexElement(XmlPtr(parent->getChild(i)), log);
  return ok;
}

bool CertMgr::takeDocument(XmlPtr document, LogBase& log) {
  const XmlPtr files(document->findChild("pfxFiles")), singles(document->findChild("certFiles"));
  // Checked before anything is changed, so a refused document leaves the vault as it was. One of
  // the two sections is enough.
  if (!files && !singles) return refuse("This document is no certificate vault.", log);
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "initializeHashMaps");
  m_document = std::move(document);
  // The elements belong to the document just replaced. The entries themselves stay, so their
  // certificates can still be had by index but are not written with the new document.
  for (Entry& entry : m_entries) entry.element.reset();
  bool ok = true;
  for (int i = 0; files && i < files->get_NumChildren(); i++) {
    const XmlPtr file(files->getChild(i)), certs(file ? file->findChild("certs") : nullptr);
    ok &= certs ? indexChildren(certs.get(), log) : refuse("No certs child found.", log);
  }
  // indexChildren stands on the left so that it also runs when a file above has failed.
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
  return checkOnePassword(log) && m_document->getXml(false, out.getUtf8Sb_rw(), log);
}

bool CertMgr::saveXml(const char* path, LogBase& log) {
  XString text;
  // The text is complete before the file is touched, so a refusal by checkOnePassword leaves an
  // existing file alone.
  if (!getXml(text, log)) return false;
  return saveSecret(text.view(), XString(path), log);
}

}  // namespace tolvane
