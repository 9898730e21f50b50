// Crypt2: encryption for certificates (CMS enveloped data), and where certificates and keys come from.
#include "core/log/refuse.h"
#include "crypto/keys/cls_private_key.h"
#include "io/data_source.h"
#include "pki/cert/cert_sources.h"
#include "pki/cert/cls_cert.h"
#include "pki/cms/cms_envelope.h"
#include "pki/crypt2/cls_crypt2.h"
#include "pki/crypt2/crypt2_arguments.h"
#include "pki/crypt2/message_text.h"

namespace tolvane {

// Encrypts messages for a list of recipient certificates and opens such messages again. Encryption
// needs at least one certificate in m_encryptCerts. Decryption uses the certificate in
// m_decryptCert if there is one, and otherwise searches the PFX and installed certificates that
// the system certificates offer. The certificate that opened the last message is kept in
// m_lastDecryptCert for GetDecryptCert.
Ref<Certificate> ClsCrypt2::takeCert(ClsCert* cert, LogBase& log) { return takeCertFrom(cert, *this, log); }

bool ClsCrypt2::AddPfxSourceData(const DataBuffer& pfx, const XString& password) {
  Crypt2Frame frame(*this, "AddPfxSourceData");
  return frame.done(addPfxSource(pfx, password, *this, frame.log));
}

bool ClsCrypt2::AddPfxSourceFile(const XString& path, const XString& password) {
  Crypt2Frame frame(*this, "AddPfxSourceFile");
  return frame.done(addPfxSource(path, password, *this, frame.log));
}

bool ClsCrypt2::UseCertVault(ClsXmlCertVault* vault) {
  Crypt2Frame frame(*this, "UseCertVault");
  return frame.done(addCertVault(vault, *this, frame.log));
}

// ---- encrypting ----

bool ClsCrypt2::addEncryptCert(ClsCert* cert, LogBase& log) {
  return addEncryptRecipient(takeCert(cert, log), m_encryptCerts);
}

bool ClsCrypt2::AddEncryptCert(ClsCert* cert) {
  Crypt2Frame frame(*this, "AddEncryptCert");
  return frame.done(addEncryptCert(cert, frame.log));
}

bool ClsCrypt2::SetEncryptCert(ClsCert* cert) {
  Crypt2Frame frame(*this, "SetEncryptCert");
  // The list is emptied before the new certificate is tried, so a failure cannot leave earlier
  // recipients who would still be able to read the next message.
  m_encryptCerts.clear();
  return frame.done(addEncryptCert(cert, frame.log));
}

void ClsCrypt2::ClearEncryptCerts() {
  Crypt2Frame frame(*this, "ClearEncryptCerts");
  frame.quiet();
  m_encryptCerts.clear();
}

bool ClsCrypt2::encryptPki(const DataBuffer& in, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "encryptPki");
  if (log.m_verboseLogging) log.LogData("algorithm", "pki");
  if (m_encryptCerts.empty()) return refuse("No encryption certificates were specified.", log);
  MemoryDataSource source;
  source.initializeMemSource(in.getData(), in.getSize());
  // The cipher has its own setting here, m_pkcs7CipherId, while the key length is shared with the
  // symmetric settings. The padding flag is turned round: without OAEP the content key is wrapped
  // with PKCS #1 v1.5.
  const EnvelopeOptions options{.cipherId = m_pkcs7CipherId,
                                .keyBits = m_symmetric.m_keyLength,
                                .usePkcs15 = !m_oaepPadding,
                                .oaepHash = m_oaepHashId,
                                .mgfHash = m_oaepMgfHashId};
  return createPkcs7Enveloped(source, in.getSize(), options, m_encryptCerts, out, log);
}

// ---- decrypting ----

bool ClsCrypt2::setDecryptCert(ClsCert* cert, LogBase& log) {
  // A stored key belongs to the certificate set with it. If it stayed, getDecryptKey would use it
  // with the new certificate. When the new certificate fails, m_decryptCert is empty and
  // decryptPkcs7 searches for one instead.
  m_decryptKey.secureClear();
  m_decryptCert = takeCert(cert, log);
  return bool(m_decryptCert);
}

bool ClsCrypt2::SetDecryptCert(ClsCert* cert) {
  Crypt2Frame frame(*this, "SetDecryptCert");
  return frame.done(setDecryptCert(cert, frame.log));
}

bool ClsCrypt2::SetDecryptCert2(ClsCert* cert, ClsPrivateKey* key) {
  Crypt2Frame frame(*this, "SetDecryptCert2");
  SecretBytes keyDer;
  // The key must be stored last, because setDecryptCert clears m_decryptKey. If only the key
  // fails, the certificate stays set and getDecryptKey asks it for a private key of its own.
  return frame.done(setDecryptCert(cert, frame.log) && checkObjectArg(key, frame.log) &&
                    key->getPrivateKeyDer(keyDer, frame.log) &&
                    m_decryptKey.setSecData(m_protectionKey, keyDer.getData(), keyDer.getSize(), frame.log));
}

ClsCert* ClsCrypt2::GetDecryptCert() {
  Crypt2Frame frame(*this, "GetDecryptCert");
  frame.quiet();
  // This is the certificate that opened the last message, not the one that was set; it is null
  // after a failed decryption.
  return m_lastDecryptCert ? ClsCert::createSharing(m_lastDecryptCert.get(), *getSystemCerts()) : nullptr;
}

bool ClsCrypt2::getDecryptKey(DataBuffer& keyDer, LogBase& log) {
  log.LogInfo("Using specific decrypt certificate.");
  XString text;
  // m_decryptCert must be set here; decryptPkcs7 checks that before it calls.
  m_decryptCert->getSerialNumber(text);
  log.LogDataX("certSerialNumber", text);
  m_decryptCert->x509().getIssuerPart(kOidCommonName, text);
  log.LogDataX("certIssuerCN", text);
  if (!m_decryptKey.isEmpty()) {
    log.LogInfo("Using pre-specified private key.");
    return m_decryptKey.getSecData(m_protectionKey, keyDer, log);
  }
  log.LogInfo("Getting pre-installed private key.");
  return m_decryptCert->certGetPrivateKeyAsDER(keyDer, log) ||
         refuse("Certificate does not have a private key installed.", log);
}

bool ClsCrypt2::decryptPkcs7(const DataBuffer& in, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "decryptPkcs7");
  if (log.m_verboseLogging) log.LogData("algorithm", "pki");
  // Cleared before anything can fail, since this member also serves as the sign of success at the
  // end.
  m_lastDecryptCert = {};
  SecretBytes keyDer;
  // The key is fetched before the message is parsed, so a certificate without a usable key fails
  // whatever the message holds.
  if (m_decryptCert && !getDecryptKey(keyDer, log)) return false;
  DataBuffer binary;
  Pkcs7 message;
  if (!messageToBinary(in, "The message is text, and is read as base64.", binary, log) ||
      !message.loadPkcs7Der(binary.view(), nullptr, Pkcs7::kEnvelopedData, getSystemCerts(), log))
    return refuse("Not PKCS7 DER", log);

  if (m_decryptCert) {
    log.LogInfo("Using pre-specified certificate for PKCS7 unenvelope.");
    // There is no second try with other certificates if the one that was set does not fit the
    // message.
    if (message.unEnvelopeWithKey(m_decryptCert->x509(), keyDer, out, log)) m_lastDecryptCert = m_decryptCert;
  } else {
    log.LogInfo("Will search for matching PFX and pre-installed certificates for PKCS7 unenvelope.");
    // certDer receives the certificate that fitted. If no certificate object can be made from it,
    // the call counts as failed, although the message was opened.
    if (DataBuffer certDer; message.unEnvelopeEncrypted(*getSystemCerts(), out, certDer, log))
      m_lastDecryptCert = Certificate::certCreateFromDer(certDer.view(), nullptr, log);
  }
  return m_lastDecryptCert || refuse("Failed to unenvelope PKCS7 message", log);
}

}  // namespace tolvane
