// Mime: S/MIME signatures and encryption, and the certificates and keys for them.
#include <memory>
#include <string>

#include "core/log/refuse.h"
#include "crypto/cipher/cipher_registry.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/random/uuid.h"
#include "io/data_source.h"
#include "mail/mime/cls_mime.h"
#include "pki/cert/cert_sources.h"
#include "pki/cert/cls_cert.h"
#include "pki/cert/cls_cert_chain.h"
#include "pki/cms/cms_envelope.h"
#include "pki/cms/cms_sign.h"
#include "text/sys_time.h"

namespace tolvane {

// ---- Settings ----

namespace {

void nameOf(bool (*nameFor)(int, StringBuffer&), int id, XString& out) {
  StringBuffer name;
  nameFor(id, name);
  out.takeUtf8Sb(name);
}

}  // namespace

void ClsMime::get_OaepHash(XString& out) const { nameOf(hashAlgorithmName, m_oaepHash.load(), out); }
void ClsMime::get_OaepMgfHash(XString& out) const { nameOf(hashAlgorithmName, m_oaepMgfHash.load(), out); }
void ClsMime::get_SigningHashAlg(XString& out) const { nameOf(hashAlgorithmName, m_signingHashAlg.load(), out); }
void ClsMime::get_Pkcs7CryptAlg(XString& out) const { nameOf(cryptAlgorithmName, m_pkcs7CryptAlg.load(), out); }
void ClsMime::put_Pkcs7CryptAlg(const XString& name) { m_pkcs7CryptAlg = cryptAlgorithmIdFromName(name.getUtf8()); }

int32_t ClsMime::get_NumEncryptCerts() {
  const CritSecExitor lock(this);
  return int32_t(m_unwrapInfo.m_decryptCerts.size());
}

// ---- Certificates and keys ----

Ref<Certificate> ClsMime::takeCert(ClsCert* cert, LogBase& log) { return takeCertFrom(cert, *this, log); }

bool ClsMime::AddEncryptCert(ClsCert* cert) {
  MethodFrame frame(*this, "AddEncryptCert");
  return frame.done(addEncryptRecipient(takeCert(cert, frame.log), m_encryptCerts));
}

void ClsMime::ClearEncryptCerts() {
  MethodFrame frame(*this, "ClearEncryptCerts");
  frame.quiet();
  m_encryptCerts.clear();
}

bool ClsMime::AddDecryptCert(ClsCert* cert) {
  MethodFrame frame(*this, "AddDecryptCert");
  return frame.done(bool(takeCert(cert, frame.log)));
}

bool ClsMime::SetVerifyCert(ClsCert* cert) {
  MethodFrame frame(*this, "SetVerifyCert");
  Ref<Certificate> signer = takeCert(cert, frame.log);
  if (!signer) return false;
  m_unwrapInfo.m_expectedSigners = {std::move(signer)};
  return frame.done(true);
}

bool ClsMime::AddPfxSourceData(const DataBuffer& pfx, const XString& password) {
  MethodFrame frame(*this, "AddPfxSourceData");
  return frame.done(addPfxSource(pfx, password, *this, frame.log));
}

bool ClsMime::AddPfxSourceFile(const XString& path, const XString& password) {
  MethodFrame frame(*this, "AddPfxSourceFile");
  return frame.done(addPfxSource(path, password, *this, frame.log));
}

bool ClsMime::UseCertVault(ClsXmlCertVault* vault) {
  MethodFrame frame(*this, "UseCertVault");
  return frame.done(addCertVault(vault, *this, frame.log));
}

ClsCert* ClsMime::FindIssuer(ClsCert* cert) {
  MethodFrame frame(*this, "FindIssuer");
  const Ref<Certificate> own = takeCert(cert, frame.log);
  if (!own) return nullptr;
  XString subject;
  own->getSubjectDN(subject, frame.log);
  frame.log.LogDataX("subjectDN", subject);
  return frame.done(cert->findIssuer2(*getSystemCerts(), frame.log));
}

// ---- What the last operation found ----

ClsCert* ClsMime::GetEncryptCert(int32_t index) {
  MethodFrame frame(*this, "GetEncryptCert");
  frame.log.LogDataLong("index", index);
  const std::vector<Ref<Certificate>>& certs = m_unwrapInfo.m_decryptCerts;
  if (size_t(index) < certs.size()) {
    return frame.done(ClsCert::createSharing(certs[size_t(index)].get(), *getSystemCerts()));
  }
  frame.log.LogError("Index out of range.");
  return nullptr;
}

ClsCert* ClsMime::GetSignerCert(int32_t index) {
  MethodFrame frame(*this, "GetSignerCert");
  return frame.done(getSignerCert(index, *getSystemCerts(), frame.log));
}

ClsCertChain* ClsMime::GetSignerCertChain(int32_t index) {
  MethodFrame frame(*this, "GetSignerCertChain");
  return frame.done(getSignerCertChain(index, *getSystemCerts(), frame.log));
}

bool ClsMime::HasSignatureSigningTime(int32_t index) {
  MethodFrame frame(*this, "HasSignatureSigningTime");
  return frame.done(hasSignatureSigningTime(index, frame.log));
}

bool ClsMime::GetSignatureSigningTimeStr(int32_t index, XString& out) {
  MethodFrame frame(*this, "GetSignatureSigningTimeStr");
  TolvaneSysTime time;
  if (!getSigningTime(index, time, frame.log)) return false;
  time.getRfc822String(out);
  return frame.done(true);
}

// The results of signing and encrypting add up, but not to those of reading a message.
void ClsMime::beginResults() {
  if (m_haveUnwrapResults) clearResults();
  m_haveUnwrapResults = false;
}

// ---- Signing ----

Ref<Certificate> ClsMime::takeSigningCert(ClsCert* cert, ClsPrivateKey* key, LogBase& log) {
  const Ref<Certificate> own = takeCert(cert, log);
  if (own && key && !own->hasPrivateKey() && !cert->setPrivateKey(*key, log)) return {};
  return own;
}

bool ClsMime::sign(const DataBuffer& content, bool detached, const Ref<Certificate>& cert, DataBuffer& out,
                   LogBase& log) {
  XString hashName;
  get_SigningHashAlg(hashName);
  log.LogDataX("digestAlgorithm", hashName);
  MemoryDataSource source;
  source.initializeMemSource(content.getData(), content.getSize());
  const SignatureOptions options{
      .detached = detached, .usePss = m_signingPss, .hashAlg = m_signingHashAlg, .sizeHint = content.getSize()};
  return createPkcs7Signature(source, options, {&cert, 1}, *getSystemCerts(), out, log);
}

namespace {

// "----=_NextPart_123_4567_9ABCDEF0.12345678"
std::string generateNextPartBoundary() {
  StringBuffer random;
  generateRandomUuid(random);
  const std::string uuid(random.view());
  return "----=_NextPart_" + uuid.substr(0, 3) + "_" + uuid.substr(3, 4) + "_" + uuid.substr(9, 4) +
         uuid.substr(14, 4) + "." + uuid.substr(24, 8);
}

}  // namespace

bool ClsMime::addDetachedSignature(ClsCert* cert, ClsPrivateKey* key, bool transferHeaderFields, LogBase& log) {
  const LogContextExitor context(log, "addDetachedSignature");
  log.LogDataLong("transferHeaders", transferHeaderFields);
  const Ref<Certificate> signer = takeSigningCert(cert, key, log);
  if (!signer) return false;
  const PartLock lock(*this, log);

  // What is signed is a copy, which the new tree gets.
  DataBuffer mime, signature;
  lock.part.getCanonicalMime(mime, log);
  const auto read = [&] {
    auto part = std::make_unique<MimeMessage2>();
    part->setLevel(1);
    part->loadMimeCompleteDb(mime, log);
    return part;
  };
  MimeMessage2::Part content = read();
  MimeHeader moved;
  if (transferHeaderFields) {
    moved.copyFieldsFrom(content->header());
    moved.removeContentFields();
    content->removeNonContentFields();
    mime.clear();
    content->getCanonicalMime(mime, log);
    content = read();  // which keeps its bytes in every form, as changed parts do not
  }
  if (!sign(mime, true, signer, signature, log)) return refuse("Failed to create detached signature", log);
  content->setReceived(ReceivedText::copyOf(mime.view()));
  if (transferHeaderFields) lock.part.removeNonContentFields();

  const char* const type = m_useXPkcs7 ? "application/x-pkcs7-signature" : "application/pkcs7-signature";
  auto proof = std::make_unique<MimeMessage2>();
  proof->setContentTypeAll({.type = type, .name = "smime.p7s"}, log);
  proof->setDisposition("attachment", "smime.p7s", log);
  proof->setTransferEncoding("base64", log);
  proof->moveBodyIn(signature);

  StringBuffer micalg;
  hashAlgorithmName(m_signingHashAlg.load(), micalg);
  MimeMessage2& root = replaceTree();
  root.setContentTypeAll({.type = "multipart/signed",
                          .protocol = type,
                          .micalg = micalg.getString(),
                          .boundary = generateNextPartBoundary().c_str()},
                         log);
  addFields(root, moved, log);
  root.addPart(std::move(content));
  root.addPart(std::move(proof));
  m_heapBytes = 2 * int64_t(mime.getSize());
  m_haveUnwrapResults = false;
  m_unwrapInfo.m_signers.push_back({signer, ""});
  showSigners();
  return true;
}

// The part goes on as a layer around what it was.
void ClsMime::becomeCms(MimeMessage2& part, const char* smimeType, DataBuffer& message, LogBase& log) const {
  part.clearCharset(log);
  part.setContentTypeAll({.type = m_useXPkcs7 ? "application/x-pkcs7-mime" : "application/pkcs7-mime",
                          .name = "smime.p7m",
                          .protocol = "",
                          .micalg = "",
                          .smimeType = smimeType},
                         log);
  part.setDisposition("attachment", "smime.p7m", log);
  part.setTransferEncoding("base64", log);
  part.removeAllParts();
  part.moveBodyIn(message);
}

bool ClsMime::convertToSigned(ClsCert* cert, ClsPrivateKey* key, LogBase& log) {
  const LogContextExitor context(log, "convertToSigned");
  const Ref<Certificate> signer = takeSigningCert(cert, key, log);
  if (!signer) return false;
  const PartLock lock(*this, log);
  DataBuffer mime, message;
  lock.part.getCanonicalMime(mime, log);
  if (!sign(mime, false, signer, message, log)) return refuse("Failed to create opaque signature.", log);
  becomeCms(lock.part, "signed-data", message, log);
  beginResults();
  m_unwrapInfo.m_signers.push_back({signer, ""});
  showSigners();
  return true;
}

bool ClsMime::AddDetachedSignature(ClsCert* cert) {
  MethodFrame frame(*this, "AddDetachedSignature");
  return frame.done(addDetachedSignature(cert, nullptr, false, frame.log));
}

bool ClsMime::AddDetachedSignature2(ClsCert* cert, bool transferHeaderFields) {
  MethodFrame frame(*this, "AddDetachedSignature2");
  return frame.done(addDetachedSignature(cert, nullptr, transferHeaderFields, frame.log));
}

bool ClsMime::AddDetachedSignaturePk(ClsCert* cert, ClsPrivateKey* key) {
  MethodFrame frame(*this, "AddDetachedSignaturePk");
  return frame.done(checkObjectArg(key, frame.log) && addDetachedSignature(cert, key, false, frame.log));
}

bool ClsMime::AddDetachedSignaturePk2(ClsCert* cert, ClsPrivateKey* key, bool transferHeaderFields) {
  MethodFrame frame(*this, "AddDetachedSignaturePk2");
  return frame.done(checkObjectArg(key, frame.log) && addDetachedSignature(cert, key, transferHeaderFields, frame.log));
}

bool ClsMime::ConvertToSigned(ClsCert* cert) {
  MethodFrame frame(*this, "ConvertToSigned");
  return frame.done(convertToSigned(cert, nullptr, frame.log));
}

bool ClsMime::ConvertToSignedPk(ClsCert* cert, ClsPrivateKey* key) {
  MethodFrame frame(*this, "ConvertToSignedPk");
  return frame.done(checkObjectArg(key, frame.log) && convertToSigned(cert, key, frame.log));
}

// ---- Encrypting ----

bool ClsMime::encrypt(const std::vector<Ref<Certificate>>& recipients, LogBase& log) {
  const PartLock lock(*this, log);
  DataBuffer mime, message;
  lock.part.getMimeTextDb(mime, false, log);
  MemoryDataSource source;
  source.initializeMemSource(mime.getData(), mime.getSize());
  const EnvelopeOptions options{.cipherId = m_pkcs7CryptAlg,
                                .keyBits = m_pkcs7KeyLength,
                                .usePkcs15 = !m_oaepPadding,
                                .oaepHash = m_oaepHash,
                                .mgfHash = m_oaepMgfHash};
  if (!createPkcs7Enveloped(source, mime.getSize(), options, recipients, message, log)) return false;
  becomeCms(lock.part, "enveloped-data", message, log);
  beginResults();
  std::vector<Ref<Certificate>>& certs = m_unwrapInfo.m_decryptCerts;
  certs.insert(certs.end(), recipients.begin(), recipients.end());
  return true;
}

bool ClsMime::Encrypt(ClsCert* cert) {
  MethodFrame frame(*this, "Encrypt");
  const Ref<Certificate> recipient = takeCert(cert, frame.log);
  return frame.done(recipient && encrypt({recipient}, frame.log));
}

bool ClsMime::EncryptN() {
  MethodFrame frame(*this, "EncryptN");
  if (m_encryptCerts.empty()) {
    return refuse("Must first add certificates by calling AddEncryptCert one or more times.", frame.log);
  }
  return frame.done(encrypt(m_encryptCerts, frame.log));
}

// ---- Decrypting ----

bool ClsMime::decryptMime(LogBase& log) {
  const LogContextExitor context(log, "decryptMime");
  const PartLock lock(*this, log);
  clearResults();
  unwrapEncryptedNoRecursion(lock.part, m_unwrapInfo, *getSystemCerts(), log);
  showSigners();
  if (m_unwrapInfo.m_numEncrypted == 0) return refuse("Not an encrypted message", log);
  return m_unwrapInfo.m_allDecrypted;
}

bool ClsMime::Decrypt() {
  MethodFrame frame(*this, "Decrypt");
  return frame.done(decryptMime(frame.log));
}

bool ClsMime::DecryptUsingCert(ClsCert* cert) {
  MethodFrame frame(*this, "DecryptUsingCert");
  return frame.done(takeCert(cert, frame.log) && decryptMime(frame.log));
}

bool ClsMime::Decrypt2(ClsCert* cert, ClsPrivateKey* key) {
  MethodFrame frame(*this, "Decrypt2");
  return frame.done(checkObjectArg(cert, frame.log) && checkObjectArg(key, frame.log) &&
                    cert->setPrivateKey(*key, frame.log) && takeCert(cert, frame.log) && decryptMime(frame.log));
}

bool ClsMime::DecryptUsingPfxData(const DataBuffer& pfx, const XString& password) {
  MethodFrame frame(*this, "DecryptUsingPfxData");
  return frame.done(addPfxSource(pfx, password, *this, frame.log) && decryptMime(frame.log));
}

bool ClsMime::DecryptUsingPfxFile(const XString& path, const XString& password) {
  MethodFrame frame(*this, "DecryptUsingPfxFile");
  frame.log.LogDataX("pfxPath", path);
  return frame.done(addPfxSource(path, password, *this, frame.log) && decryptMime(frame.log));
}

// ---- Reading signed messages ----

bool ClsMime::Verify() {
  PartFrame frame(*this, "Verify");
  clearResults();
  unwrapSignedNoRecursion(frame.part, m_unwrapInfo, *getSystemCerts(), frame.log);
  showSigners();
  if (m_unwrapInfo.m_numSigned == 0) return refuse("Not a signed message", frame.log);
  return frame.done(m_unwrapInfo.m_signaturesValid);
}

bool ClsMime::UnwrapSecurity() {
  PartFrame frame(*this, "UnwrapSecurity");
  LogBase& log = frame.log;
  clearResults();
  unwrapSecurityLayers(frame.part, m_unwrapInfo, *getSystemCerts(), log);
  showSigners();
  m_haveUnwrapResults = true;

  const auto& [numSigned, numEncrypted] = std::pair(m_unwrapInfo.m_numSigned, m_unwrapInfo.m_numEncrypted);
  const bool signaturesValid = m_unwrapInfo.m_signaturesValid, allDecrypted = m_unwrapInfo.m_allDecrypted;
  if (m_unwrapExtras) {
    // A sender may have written these himself: an empty value removes them.
    const auto tell = [&](const char* name, uint32_t layers, const std::string& value) {
      frame.part.setHeaderField(name, layers ? value.c_str() : "", log);
    };
    tell("X-NumPartsSigned", numSigned, std::to_string(numSigned));
    tell("X-SignaturesValid", numSigned, signaturesValid ? "yes" : "no");
    tell("X-NumPartsEncrypted", numEncrypted, std::to_string(numEncrypted));
    tell("X-Decrypted", numEncrypted, allDecrypted ? "yes" : "no");
  }
  if (!m_unwrapInfo.m_securityFound) return frame.done(true);

  log.LogInfo(!numEncrypted ? "This message was signed, but not encrypted"
              : !numSigned  ? "This message was encrypted, but not signed"
                            : "This message was signed and encrypted");
  if (!signaturesValid) {
    log.LogError("Not all signatures were valid");
  } else if (numSigned) {
    log.LogInfo("All signatures are valid");
  }
  if (!allDecrypted) {
    log.LogError("Not all data was decrypted");
  } else if (numEncrypted) {
    log.LogInfo("All data successfully decrypted");
  }
  if (numSigned) log.LogDataUint32("num_parts_signed", numSigned);
  if (numEncrypted) log.LogDataUint32("num_parts_encrypted", numEncrypted);
  return frame.done(signaturesValid && allDecrypted);
}

}  // namespace tolvane
