// The certificates of an e-mail, and bodies under a password.
#include "core/log/refuse.h"
#include "crypto/cipher/factory.h"
#include "crypto/keys/cls_private_key.h"
#include "mail/message/cls_email.h"
#include "pki/cert/cert_sources.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/cms/cms_envelope.h"

namespace tolvane {

namespace {

// One empty reference that lives as long as the program. firstOf returns by reference, and a
// temporary made for an empty list would be gone before the caller could test it.
const Ref<Certificate> kNone;

// The reference points into the list, so it holds only until that list is changed. The getters
// below use it at once, inside the same call.
const Ref<Certificate>& firstOf(const std::vector<Ref<Certificate>>& certs) {
  return certs.empty() ? kNone : certs.front();
}

}  // namespace

// The certificate of an argument, and all that is known to it.
Ref<Certificate> ClsEmail::takeCert(ClsCert* cert, LogBase& log) { return takeCertFrom(cert, *this, log); }

// An empty certificate gives null, so a getter can pass on what firstOf found without a test of
// its own.
ClsCert* ClsEmail::giveCert(const Ref<Certificate>& cert) {
  return cert ? ClsCert::createSharing(cert.get(), *getSystemCerts()) : nullptr;
}

// ---- For encrypting ----

bool ClsEmail::AddEncryptCert(ClsCert* cert) {
  return run("AddEncryptCert", [=, this](Email2& email, LogBase& log) {
    return addEncryptRecipient(takeCert(cert, log), email.common().m_encryptCerts);
  });
}
bool ClsEmail::SetEncryptCert(ClsCert* cert) {
  return run("SetEncryptCert", [=, this](Email2& email, LogBase& log) {
    const Ref<Certificate> own = takeCert(cert, log);
    // Tested before anything is stored: a refused argument leaves the earlier certificates in
    // place.
    if (!own) return false;
    XString subject;
    own->getSubjectDN(subject, log);
    log.LogDataX("DN", subject);
    // The whole list is replaced: if it held A and B, a call with C leaves C alone. AddEncryptCert
    // hands the existing list to addEncryptRecipient instead.
    email.common().m_encryptCerts = {own};
    return true;
  });
}
void ClsEmail::ClearEncryptCerts() {
  runQuietly("ClearEncryptCerts", [](Email2& email, LogBase&) { email.common().m_encryptCerts.clear(); });
}
ClsCert* ClsEmail::GetEncryptCert() {
  return run("GetEncryptCert", [this](Email2& email, LogBase& log) {
    // Only the first is given back, even when the list holds several.
    const Ref<Certificate>& cert = firstOf(email.common().m_encryptCerts);
    if (!cert) log.LogError("No encrypt certificate has been set for this email.");
    return giveCert(cert);
  });
}

// ---- For signing ----

bool ClsEmail::setSigningCertX(ClsCert* cert, LogBase& log) {
  const CritSecExitor lock(this);
  const Ref<Certificate> own = takeCert(cert, log);
  if (!own || !checkEmail(log)) return false;
  m_email->common().m_signingCert = own;
  // The certificate is already stored by now. The result tells whether it also entered the system
  // certificates, which is where FindIssuer and GetSignedByCertChain look.
  return getSystemCerts()->addCertificate_2(own.get(), log);
}
bool ClsEmail::SetSigningCert(ClsCert* cert) {
  return run("SetSigningCert", [=, this](Email2&, LogBase& log) { return setSigningCertX(cert, log); });
}
bool ClsEmail::SetSigningCert2(ClsCert* cert, ClsPrivateKey* key) {
  return run("SetSigningCert2", [=, this](Email2&, LogBase& log) {
    if (!checkObjectArg(cert, log) || !checkObjectArg(key, log)) return false;
    // The key is put on the caller's own object. This comes first because setSigningCertX takes
    // the certificate from that object. If the key is refused, the signing certificate of the
    // e-mail stays as it was.
    return cert->setPrivateKey(*key, log) ? setSigningCertX(cert, log) : refuse("Invalid private key.", log);
  });
}
ClsCert* ClsEmail::GetSigningCert() {
  return run("GetSigningCert", [this](Email2& email, LogBase& log) {
    const Ref<Certificate>& cert = email.common().m_signingCert;
    if (!cert) log.LogError("No signing certificate has been set for this email.");
    return giveCert(cert);
  });
}

// ---- What was found on a message ----

ClsCert* ClsEmail::GetEncryptedByCert() {
  // No error text is written here when there is no certificate, unlike in GetSigningCert: a
  // message that was not encrypted is an ordinary case.
  return run("GetEncryptedByCert",
             [this](Email2& email, LogBase&) { return giveCert(firstOf(email.common().m_decryptCerts)); });
}
ClsCert* ClsEmail::GetSignedByCert() {
  return run("GetSignedByCert",
             [this](Email2& email, LogBase&) { return giveCert(firstOf(email.common().m_signerCerts)); });
}
ClsCertChain* ClsEmail::GetSignedByCertChain() {
  return run("GetSignedByCertChain", [this](Email2& email, LogBase& log) -> ClsCertChain* {
    const Ref<Certificate>& cert = firstOf(email.common().m_signerCerts);
    return cert ? ClsCertChain::constructCertChain(*cert, *getSystemCerts(), true, log) : nullptr;
  });
}

// ---- Where certificates and keys are sought. All of this comes before an encrypted message is loaded. ----

bool ClsEmail::SetDecryptCert(ClsCert* cert) {
  return run("SetDecryptCert", [=, this](Email2&, LogBase& log) { return addDecryptCert(cert, *this, log); });
}
bool ClsEmail::SetDecryptCert2(ClsCert* cert, ClsPrivateKey* key) {
  return run("SetDecryptCert2", [=, this](Email2&, LogBase& log) { return addDecryptCert(cert, key, *this, log); });
}
bool ClsEmail::AddPfxSourceData(const DataBuffer& pfx, const XString& password) {
  MethodFrame frame(*this, "AddPfxSourceData");
  return frame.done(addPfxSource(pfx, password, *this, frame.log));
}
bool ClsEmail::AddPfxSourceFile(const XString& path, const XString& password) {
  MethodFrame frame(*this, "AddPfxSourceFile");
  return frame.done(addPfxSource(path, password, *this, frame.log));
}
bool ClsEmail::UseCertVault(ClsXmlCertVault* vault) {
  MethodFrame frame(*this, "UseCertVault");
  return frame.done(addCertVault(vault, *this, frame.log));
}
ClsCert* ClsEmail::FindIssuer(ClsCert* cert) {
  MethodFrame frame(*this, "FindIssuer");
  // The outcome of takeCert serves as the test that cert can be used, before findIssuer2 is called
  // on it.
  return frame.done(takeCert(cert, frame.log) ? cert->findIssuer2(*getSystemCerts(), frame.log) : nullptr);
}

// ---- Bodies under a password ----

bool ClsEmail::cryptBodies(const char* method, const XString& password,
                           bool (Email2::*crypt)(_qxCrypt&, _qxSymSettings&, LogBase&)) {
  return run(method, [&](Email2& email, LogBase& log) {
    const std::unique_ptr<_qxCrypt> cipher = createNewCrypt(kCipherAes);
    _qxSymSettings settings;
    // Both directions come through here, so AesDecrypt builds its settings just as AesEncrypt did:
    // a 128-bit key from the UTF-8 text of the password. They differ only in the member function
    // passed as crypt.
    settings.setKeyLength(128, kCipherAes);
    settings.setKeyFromPassword(password.getUtf8());
    // The bodies are changed in a clone. If the cipher, the clone or the work itself fails,
    // m_email has not been replaced, and no message is left with only some of its bodies changed.
    Email2::Part copy = email.clone_v3(false, log);
    if (!cipher || !copy || !(copy.get()->*crypt)(*cipher, settings, log)) return false;
    m_email = std::move(copy);
    return true;
  });
}
bool ClsEmail::AesEncrypt(const XString& password) {
  return cryptBodies("AesEncrypt", password, &Email2::symmetricEncryptBodies);
}
bool ClsEmail::AesDecrypt(const XString& password) {
  return cryptBodies("AesDecrypt", password, &Email2::symmetricDecryptBodies);
}

}  // namespace tolvane
