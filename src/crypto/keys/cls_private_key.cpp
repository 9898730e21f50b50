/*
 * Gives out a private key as DER, PEM, XML or JWK, to the caller or to a file, and derives or
 * checks the public key that belongs to it. The public export methods open a MethodFrame, whose
 * log the work writes to, and pass a finished result through frame.done. Variants of one format
 * share a helper that takes the method's name and the choice of form. PKCS#8 encryption starts at
 * toEncryptedDer, which reads the algorithm name stored by put_Pkcs8EncryptAlg, so that name has
 * to be set before the export.
 */
#include "crypto/keys/cls_private_key.h"

#include "core/log/refuse.h"
#include "core/object/ref.h"
#include "crypto/cipher/cipher.h"
#include "crypto/encode_by_name.h"
#include "crypto/keys/cls_public_key.h"
#include "crypto/secret.h"
#include "io/staged_file.h"

namespace tolvane {

ClsPrivateKey* ClsPrivateKey::createNew() { return new (std::nothrow) ClsPrivateKey; }

// The lock is held until the return, so the key can't be replaced halfway by another method that
// takes it.
int32_t ClsPrivateKey::get_BitLength() {
  const CritSecExitor lock(this);
  return m_key.getBitLength();
}

void ClsPrivateKey::get_KeyType(XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8(m_key.getKeyTypeName());
}

void ClsPrivateKey::get_Pkcs8EncryptAlg(XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(m_pkcs8EncryptAlg);
}

// Accepts any text. An unknown name is refused only when a key is to be encrypted.
void ClsPrivateKey::put_Pkcs8EncryptAlg(const XString& name) {
  const CritSecExitor lock(this);
  m_pkcs8EncryptAlg.copyFromX(name);
}

// Case and outer spaces don't count: " AES256 " gives AES with a key of 256 bits and an IV of 16
// bytes. An empty name means 3DES, with 192 bits for three DES keys of 8 bytes, parity bits
// included, and an IV of 8 bytes. When a name is refused, the three outputs stay unset.
bool ClsPrivateKey::pkcs8EncryptParams(const XString& name, int& cipherId, int& keyBits, int& ivLength, LogBase& log) {
  StringBuffer plain(name.getUtf8());
  plain.trimWhitespace();
  plain.toLowerCase();
  const int aesBits = plain.equals("aes128") ? 128 : plain.equals("aes192") ? 192 : plain.equals("aes256") ? 256 : 0;
  if (!aesBits && !plain.isEmpty() && !plain.equals("3des") && !plain.equals("des3"))
    return refuse("Keys are encrypted with aes128, aes192, aes256 or 3des.", "encryptAlg", plain, log);
  cipherId = aesBits ? kCipherAes : kCipherDes;
  keyBits = aesBits ? aesBits : 192;
  ivLength = aesBits ? 16 : 8;
  return true;
}

// The numbers have no value until pkcs8EncryptParams succeeds, and the order around && keeps them
// from being read after a refusal. Takes no lock itself.
bool ClsPrivateKey::toEncryptedDer(const XString& password, DataBuffer& out, LogBase& log) const {
  int cipherId, keyBits, ivLength;
  return pkcs8EncryptParams(m_pkcs8EncryptAlg, cipherId, keyBits, ivLength, log) &&
         m_key.toPkcs8EncryptedDer(password, cipherId, keyBits, ivLength, out, log);
}

// Clears the output first, so that a failed encryption leaves it empty and not with the text of an
// earlier call.
bool ClsPrivateKey::toEncryptedPem(const XString& password, StringBuffer& out, LogBase& log) const {
  out.clear();
  DataBuffer der;
  if (!toEncryptedDer(password, der, log)) return false;
  _qxPublicKey::derToPem("ENCRYPTED PRIVATE KEY", der, out);
  return true;
}

// The secure mark has to be set before the key text is written. The caller then writes straight
// into the marked string, with no unmarked copy in between.
static StringBuffer& secretOutput(XString& out) {
  out.clear();
  out.setSecureX(true);
  return out.getUtf8Sb_rw();
}

bool ClsPrivateKey::GetJwk(XString& out) {
  MethodFrame frame(*this, "GetJwk");
  return frame.done(getJwkText(out, frame.log));
}

bool ClsPrivateKey::GetJwkThumbprint(const XString& hashName, XString& out) {
  MethodFrame frame(*this, "GetJwkThumbprint");
  return frame.done(m_key.getJwkThumbprint(hashName.getUtf8(), out.getUtf8Sb_rw(), frame.log));
}

bool ClsPrivateKey::GetXml(XString& out) {
  MethodFrame frame(*this, "GetXml");
  return frame.done(getXmlText(out, frame.log));
}

bool ClsPrivateKey::GetPkcs1(DataBuffer& out) {
  MethodFrame frame(*this, "GetPkcs1");
  return frame.done(m_key.toPrivKeyDer(true, out, frame.log));
}

bool ClsPrivateKey::GetPkcs8(DataBuffer& out) {
  MethodFrame frame(*this, "GetPkcs8");
  return frame.done(m_key.toPrivKeyDer(false, out, frame.log));
}

// The unencrypted DER stays in a SecretBytes, and nothing is encoded when the export fails.
bool ClsPrivateKey::getEncodedDer(const char* method, bool traditional, const XString& encoding, XString& out) {
  MethodFrame frame(*this, method);
  SecretBytes der;
  return frame.done(m_key.toPrivKeyDer(traditional, der, frame.log) && encodeByName(der, encoding, out, frame.log));
}

bool ClsPrivateKey::GetPkcs1ENC(const XString& encoding, XString& out) {
  return getEncodedDer("GetPkcs1ENC", true, encoding, out);
}

bool ClsPrivateKey::GetPkcs8ENC(const XString& encoding, XString& out) {
  return getEncodedDer("GetPkcs8ENC", false, encoding, out);
}

// The argument secretOutput(out) is evaluated before the export begins, so the old text is gone
// even if the export fails.
bool ClsPrivateKey::getPem(const char* method, bool traditional, XString& out) {
  MethodFrame frame(*this, method);
  return frame.done(m_key.toPrivateKeyPem(traditional, secretOutput(out), frame.log));
}

bool ClsPrivateKey::GetPkcs1Pem(XString& out) { return getPem("GetPkcs1Pem", true, out); }

bool ClsPrivateKey::GetPkcs8Pem(XString& out) { return getPem("GetPkcs8Pem", false, out); }

bool ClsPrivateKey::GetPkcs8Encrypted(const XString& password, DataBuffer& out) {
  MethodFrame frame(*this, "GetPkcs8Encrypted");
  return frame.done(toEncryptedDer(password, out, frame.log));
}

bool ClsPrivateKey::GetPkcs8EncryptedENC(const XString& encoding, const XString& password, XString& out) {
  MethodFrame frame(*this, "GetPkcs8EncryptedENC");
  // This DER is already encrypted, so an ordinary DataBuffer holds it, where getEncodedDer uses a
  // SecretBytes.
  DataBuffer der;
  return frame.done(toEncryptedDer(password, der, frame.log) && encodeByName(der, encoding, out, frame.log));
}

bool ClsPrivateKey::GetPkcs8EncryptedPem(const XString& password, XString& out) {
  MethodFrame frame(*this, "GetPkcs8EncryptedPem");
  return frame.done(toEncryptedPem(password, out.getUtf8Sb_rw(), frame.log));
}

// The public part travels as DER into a new object, so the result doesn't depend on this key
// afterwards. Returns null on failure; otherwise the caller owns the object.
ClsPublicKey* ClsPrivateKey::GetPublicKey() {
  MethodFrame frame(*this, "GetPublicKey");
  const auto fail = [&frame](const char* message) {
    frame.log.LogError(message);
    return nullptr;
  };
  if (m_key.isEmpty()) return fail("No private key is loaded.");
  DataBuffer der;
  if (!m_key.toPubKeyDer(true, der, frame.log)) return fail("Failed to get public key DER.");
  auto key = Ref<ClsPublicKey>::adopt(ClsPublicKey::createNew());
  // A failed allocation ends here too, with the same message. Ref keeps the object until release()
  // passes it on, so one that fails to load isn't leaked.
  if (!key || !key->loadAnyDer(der, frame.log)) return fail("Failed to load public key DER.");
  return frame.done(key.release());
}

// The file is written only after the PEM has been made, so a failed export leaves an existing file
// as it was.
bool ClsPrivateKey::savePem(const char* method, bool traditional, const XString& path) {
  MethodFrame frame(*this, method);
  SecretText pem;
  return frame.done(m_key.toPrivateKeyPem(traditional, pem, frame.log) && saveSecret(pem.view(), path, frame.log));
}

bool ClsPrivateKey::SavePemFile(const XString& path) { return savePem("SavePemFile", false, path); }

bool ClsPrivateKey::SavePkcs8PemFile(const XString& path) { return savePem("SavePkcs8PemFile", true, path); }

bool ClsPrivateKey::saveDer(const char* method, bool traditional, const XString& path) {
  MethodFrame frame(*this, method);
  SecretBytes der;
  return frame.done(m_key.toPrivKeyDer(traditional, der, frame.log) && saveSecret(der.view(), path, frame.log));
}

bool ClsPrivateKey::SavePkcs1File(const XString& path) { return saveDer("SavePkcs1File", true, path); }

bool ClsPrivateKey::SavePkcs8File(const XString& path) { return saveDer("SavePkcs8File", false, path); }

bool ClsPrivateKey::SavePkcs8EncryptedFile(const XString& password, const XString& path) {
  MethodFrame frame(*this, "SavePkcs8EncryptedFile");
  DataBuffer der;
  if (!toEncryptedDer(password, der, frame.log)) return false;
  frame.log.LogDataUint32("outFileSize", der.getSize());
  return frame.done(saveSecret(der.view(), path, frame.log));
}

bool ClsPrivateKey::SavePkcs8EncryptedPemFile(const XString& password, const XString& path) {
  MethodFrame frame(*this, "SavePkcs8EncryptedPemFile");
  StringBuffer pem;
  return frame.done(toEncryptedPem(password, pem, frame.log) && saveSecret(pem.view(), path, frame.log));
}

bool ClsPrivateKey::SaveXmlFile(const XString& path) {
  MethodFrame frame(*this, "SaveXmlFile");
  SecretText xml;
  return frame.done(m_key.toPrivKeyXml(xml, frame.log) && saveSecret(xml.view(), path, frame.log));
}

// This method and those below open no MethodFrame: they write to the caller's log and take the
// lock themselves.
bool ClsPrivateKey::copyKeyTo(_qxPublicKey& holder, LogBase& log) {
  const CritSecExitor lock(this);
  return holder.copyFromPubKey(m_key, log);
}

// Gives the same traditional form as GetPkcs1.
bool ClsPrivateKey::getPrivateKeyDer(DataBuffer& out, LogBase& log) {
  const CritSecExitor lock(this);
  return m_key.toPrivKeyDer(true, out, log);
}

bool ClsPrivateKey::getJwkText(XString& out, LogBase& log) {
  const CritSecExitor lock(this);
  return m_key.toPrivKeyJwk(secretOutput(out), log);
}

bool ClsPrivateKey::getXmlText(XString& out, LogBase& log) {
  const CritSecExitor lock(this);
  return m_key.toPrivKeyXml(secretOutput(out), log);
}

bool ClsPrivateKey::toJksProtectedKey(const XString& password, DataBuffer& out, LogBase& log) {
  const CritSecExitor lock(this);
  return m_key.toJksProtectedKey(password, out, log);
}

// Type and bit length are compared first and give a more exact reason for a refusal; the
// fingerprints decide. An RSA key of 2048 bits against one of 3072 is refused before any
// fingerprint is made. A public key that can't be loaded counts as no match.
bool ClsPrivateKey::matchesPubKey(const DataBuffer& publicKeyDer, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "matchesPubKey");
  _qxPublicKey other;
  if (!other.loadAnyDer(publicKeyDer, log)) return false;
  if (other.getKeyType() != m_key.getKeyType()) return refuse("Key types are different (RSA, ECC, DSA)", log);
  if (other.getBitLength() != m_key.getBitLength()) return refuse("Modulus bit lengths are different.", log);
  StringBuffer theirs, ours;
  if (!other.getFingerprint(theirs, log)) return refuse("Failed to get public key fingerprint.", log);
  if (!m_key.getFingerprint(ours, log)) return refuse("Failed to get private key fingerprint.", log);
  if (ours.equalsSb(theirs)) return true;
  // On a mismatch both fingerprints reach the log: this one here, the other through refuse.
  log.LogDataSb("privKeyFingerprint", ours);
  return refuse("Public key fingerprint differs from private key fingerprint.", "pubKeyFingerprint", theirs, log);
}

}  // namespace tolvane
