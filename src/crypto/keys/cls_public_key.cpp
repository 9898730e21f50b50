/*
 * Reads a public key from text, bytes or a file into one key holder, m_key, and writes it out
 * again as DER, PEM, JWK or XML. The parsing and encoding are the holder's work; the code here
 * adds the lock or method frame, the log and the access to files. A load has to come before the
 * output methods, which all draw on that one holder. The methods that save build the whole output
 * in memory first, so a key that cannot be converted leaves the file untouched.
 */
#include "crypto/keys/cls_public_key.h"

#include "core/log/refuse.h"
#include "crypto/encode_by_name.h"
#include "crypto/keys/key_text.h"
#include "crypto/secret.h"

namespace tolvane {

ClsPublicKey* ClsPublicKey::createNew() { return new (std::nothrow) ClsPublicKey; }

int32_t ClsPublicKey::get_KeySize() {
  MethodFrame frame(*this, "KeySize");
  frame.quiet();
  // Rounds up to whole bytes: 2047 bits give 2048, 521 give 528, and an empty key of 0 bits stays
  // 0.
  return (m_key.getBitLength() + 7) / 8 * 8;
}

void ClsPublicKey::get_KeyType(XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8(m_key.getKeyTypeName());
}

bool ClsPublicKey::LoadBase64(const XString& text) {
  MethodFrame frame(*this, "LoadBase64");
  // The same call as in LoadFromString, so PEM, JWK and XML are accepted here as well; only the
  // method's name in the frame differs.
  return frame.done(m_key.loadAnyString(false, text, frame.log));
}

bool ClsPublicKey::LoadFromBinary(const DataBuffer& der) {
  MethodFrame frame(*this, "LoadFromBinary");
  frame.quiet();
  return m_key.loadAnyDer(der, frame.log);
}

bool ClsPublicKey::LoadFromString(const XString& text) {
  MethodFrame frame(*this, "LoadFromString");
  return frame.done(m_key.loadAnyString(false, text, frame.log));
}

bool ClsPublicKey::LoadFromFile(const XString& path) {
  MethodFrame frame(*this, "LoadFromFile");
  // Comes before the file is read, so that an unreadable file does not leave the previous key in
  // place.
  m_key.clear();
  SecretBytes file;  // may be a private key's
  if (!file.loadFileX(path, frame.log)) return false;
  // Has to precede loadAnyFormat, for a key file saved as UTF-16 would otherwise not show the text
  // marks of its form.
  keytext::toUtf8IfUtf16(file);
  return frame.done(m_key.loadAnyFormat(false, file, frame.log));
}

bool ClsPublicKey::GetDer(bool shortForm, DataBuffer& out) {
  MethodFrame frame(*this, "GetDer");
  frame.quiet();
  return m_key.toPubKeyDer(shortForm, out, frame.log);
}

bool ClsPublicKey::GetEncoded(bool shortForm, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "GetEncoded");
  DataBuffer der;
  // If the key cannot be written as DER, encodeByName is not reached and the output stays as the
  // caller passed it.
  return frame.done(m_key.toPubKeyDer(shortForm, der, frame.log) && encodeByName(der, encoding, out, frame.log));
}

bool ClsPublicKey::GetJwk(XString& out) {
  MethodFrame frame(*this, "GetJwk");
  frame.quiet();
  return m_key.toPubKeyJwk(false, out.getUtf8Sb_rw(), frame.log);
}

bool ClsPublicKey::GetJwkThumbprint(const XString& hashName, XString& out) {
  MethodFrame frame(*this, "GetJwkThumbprint");
  return frame.done(m_key.getJwkThumbprint(hashName.getUtf8(), out.getUtf8Sb_rw(), frame.log));
}

bool ClsPublicKey::GetPem(bool shortForm, XString& out) {
  MethodFrame frame(*this, "GetPem");
  frame.quiet();
  // Emptied first, so that a failure does not leave an older key's text in the output.
  out.clear();
  return m_key.toPublicKeyPem(shortForm, out.getUtf8Sb_rw(), frame.log);
}

bool ClsPublicKey::GetXml(XString& out) {
  MethodFrame frame(*this, "GetXml");
  frame.quiet();
  return m_key.toPubKeyXml(out.getUtf8Sb_rw(), frame.log);
}

bool ClsPublicKey::SaveDerFile(bool shortForm, const XString& path) {
  MethodFrame frame(*this, "SaveDerFile");
  DataBuffer der;
  return frame.done(m_key.toPubKeyDer(shortForm, der, frame.log) && der.saveToFileUtf8(path.getUtf8(), &frame.log));
}

bool ClsPublicKey::SavePemFile(bool shortForm, const XString& path) {
  MethodFrame frame(*this, "SavePemFile");
  StringBuffer pem;
  return frame.done(m_key.toPublicKeyPem(shortForm, pem, frame.log) && pem.saveToFile(path.getUtf8(), frame.log));
}

bool ClsPublicKey::SaveXmlFile(const XString& path) {
  MethodFrame frame(*this, "SaveXmlFile");
  StringBuffer xml;
  return frame.done(m_key.toPubKeyXml(xml, frame.log) && xml.saveToFile(path.getUtf8(), frame.log));
}

// The holder is cleared before anything can fail, so after a refusal the caller has no key instead
// of the one it held before.
bool ClsPublicKey::copyPublicKeyTo(_qxPublicKey& holder, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "copyPublicKeyTo");
  holder.clear();
  return m_key.isEmpty() ? refuse("The public key is empty.", log) : holder.copyFromPubKey(m_key, log);
}

// Callers that need the SubjectPublicKeyInfo must use GetDer with shortForm false; this one gives
// an RSA key as PKCS#1.
bool ClsPublicKey::getDer(DataBuffer& out, LogBase& log) {
  const CritSecExitor lock(this);
  return m_key.toPubKeyDer(true, out, log);
}

bool ClsPublicKey::loadAnyDer(const DataBuffer& der, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "loadAnyDer");
  return m_key.loadAnyDer(der, log);
}

}  // namespace tolvane
