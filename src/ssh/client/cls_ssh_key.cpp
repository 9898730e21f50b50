#include "ssh/client/cls_ssh_key.h"

#include "core/log/refuse.h"
#include "crypto/cipher/cipher.h"
#include "crypto/keys/key_text_file.h"
#include "crypto/keys/openssh_key.h"
#include "crypto/keys/putty_key.h"
#include "crypto/keys/ssh_key_text.h"
#include "crypto/rsa/rsa.h"
#include "crypto/secret.h"
#include "io/regular_file.h"
#include "text/pem_coder.h"

namespace tolvane {

ClsSshKey::ClsSshKey() { m_secret.setSecureFlag(true); }

ClsSshKey* ClsSshKey::createNew() { return new (std::nothrow) ClsSshKey; }

// --- Properties -----------------------------------------------------------------------------------------------------

void ClsSshKey::get_Comment(XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(m_comment);
}

void ClsSshKey::put_Comment(const XString& comment) {
  const CritSecExitor lock(this);
  m_comment.copyFromX(comment);
}

void ClsSshKey::get_Password(XString& out) {
  const CritSecExitor lock(this);
  LogNull log;
  out.setSecureX(true);
  out.clear();
  getPassword(out, log);
}

void ClsSshKey::put_Password(const XString& password) {
  const CritSecExitor lock(this);
  LogNull log;
  m_password.setSecString(m_secret, password.getUtf8(), log);
}

bool ClsSshKey::get_IsRsaKey() {
  const CritSecExitor lock(this);
  return m_key.isRsa();
}

bool ClsSshKey::get_IsDsaKey() {
  const CritSecExitor lock(this);
  return m_key.isDsa();
}

bool ClsSshKey::get_IsPrivateKey() {
  const CritSecExitor lock(this);
  return m_key.isPrivateKey();
}

bool ClsSshKey::copyToPublicKey(_qxPublicKey& holder, LogBase& log) {
  const CritSecExitor lock(this);
  return !m_key.isEmpty() && holder.copyFromPubKey(m_key, log);
}

// --- Reading --------------------------------------------------------------------------------------------------------

bool ClsSshKey::loadPutty(const XString& text, LogBase& log) {
  XBurnAfterUsing password;
  XString comment;
  if (!getPassword(password, log) || !fromPuttyPrivateKey(text, password, m_key, comment, log)) return false;
  m_comment.copyFromX(comment);
  return m_key.m_comment.setString(comment.getUtf8());
}

bool ClsSshKey::loadPrivatePem(const XString& text, LogBase& log) {
  XBurnAfterUsing password;
  if (!getPassword(password, log)) return false;
  PemCoder pem;
  SecretBytes bytes;
  const bool isNewForm = pem.loadPemSb(text.view(), log) && pem.getPemBody(bytes) && isOpenSshKeyV1(bytes);
  const bool loaded =
      isNewForm ? loadAnyOpenSshKey(bytes, password, m_key, log) : m_key.loadPem2(true, password, text, log);
  if (!loaded)
    return refuse(m_password.isEmpty() ? "Did you forget to set the Password property on this SshKey object prior to "
                                         "loading this private key?"
                                       : "Check the password, it may be incorrect.",
                  log);
  if (!m_key.m_comment.isEmpty()) m_comment.setFromSbUtf8(m_key.m_comment);
  return true;
}

// As in a .pub file.
static bool isPublicLine(const XString& text) {
  return (text.beginsWithUtf8("ssh-", false) || text.beginsWithUtf8("ecdsa-", false)) &&
         text.containsSubstringUtf8(" AAAA");
}

bool ClsSshKey::loadPrivate(XString& text, LogBase& log) {
  if (m_comment.view() == m_key.m_comment.view()) m_comment.clear();  // it came with the key before
  m_key.clear();
  if (!isPublicLine(text) && !text.containsSubstringUtf8("BEGIN") && !looksLikePuttyKey(text.getUtf8Sb())) {
    log.LogInfo("Perhaps a file path was passed.  Trying to load a file...");
    XString path;
    path.copyFromX(text);
    text.setSecureX(true);
    if (!mayBeReadAsText(path.getUtf8(), log) || !text.loadTextFile(path.getUtf8(), "ansi", &log)) return false;
  }
  if (looksLikePuttyKey(text.getUtf8Sb())) return loadPutty(text, log);
  if (text.containsSubstringUtf8("PUBLIC KEY") || isPublicLine(text))
    return refuse("This is actually a public key and not a private key.", log);
  return loadPrivatePem(text, log);
}

bool ClsSshKey::FromOpenSshPrivateKey(XString&& text) {
  MethodFrame frame(*this, "FromOpenSshPrivateKey");
  const bool ok = loadPrivate(text, frame.log);
  text.secureClear();
  return frame.done(ok);
}

bool ClsSshKey::FromPuttyPrivateKey(XString&& text) {
  MethodFrame frame(*this, "FromPuttyPrivateKey");
  const bool ok = loadPrivate(text, frame.log);
  text.secureClear();
  return frame.done(ok);
}

bool ClsSshKey::FromOpenSshPublicKey(const XString& line) {
  MethodFrame frame(*this, "FromOpenSshPublicKey");
  XString text;
  text.copyFromX(line);
  return frame.done(m_key.loadOpenSshPublicKey(text, m_comment, frame.log));
}

bool ClsSshKey::FromRfc4716PublicKey(const XString& text) {
  MethodFrame frame(*this, "FromRfc4716PublicKey");
  XString copy;
  copy.copyFromX(text);
  return frame.done(m_key.loadRfc4716PublicKey(copy, m_comment, frame.log));
}

bool ClsSshKey::FromXml(XString&& text) {
  MethodFrame frame(*this, "FromXml");
  const bool ok =
      looksLikePuttyKey(text.getUtf8Sb()) ? loadPutty(text, frame.log) : m_key.loadAnyXml(text.getUtf8Sb(), frame.log);
  text.secureClear();
  return frame.done(ok);
}

// --- New keys -------------------------------------------------------------------------------------------------------

static int32_t bytesFor(int32_t bits) { return int32_t((int64_t{bits} + 7) / 8); }

bool ClsSshKey::GenerateRsaKey(int32_t bits, int32_t exponent) {
  constexpr uint32_t kExponent = 65537;
  MethodFrame frame(*this, "GenerateRsaKey");
  frame.log.LogDataLong("numBits", bits);
  frame.log.LogDataLong("e", exponent);
  _qxPublicKey key;
  return frame.done(key.createKeyOfType(_qxPublicKey::kRsa) &&
                    Rsa2::generateKey(uint32_t(bytesFor(bits)), kExponent, *key.getRsaKey(), frame.log) &&
                    m_key.copyFromPubKey(key, frame.log));
}

bool ClsSshKey::GenerateDsaKey(int32_t bits) {
  constexpr uint32_t kGroupBytes = 20;
  MethodFrame frame(*this, "GenerateDsaKey");
  frame.log.LogDataLong("numBits", bits);
  _qxPublicKey key;
  return frame.done(key.createKeyOfType(_qxPublicKey::kDsa) &&
                    dsaMakeKey(kGroupBytes, uint32_t(bytesFor(bits)), *key.getDsaKey(), frame.log) &&
                    m_key.copyFromPubKey(key, frame.log));
}

// --- Writing --------------------------------------------------------------------------------------------------------

static StringBuffer& secretOutput(XString& out) {
  out.clear();
  out.setSecureX(true);
  return out.getUtf8Sb_rw();
}

bool ClsSshKey::GenFingerprint(XString& out) {
  MethodFrame frame(*this, "GenFingerprint");
  return frame.done(m_key.getFingerprint(out.getUtf8Sb_rw(), frame.log));
}

bool ClsSshKey::ToOpenSshPrivateKey(bool encrypt, XString& out) {
  constexpr int kKeyBits = 192, kIvBytes = 8;
  MethodFrame frame(*this, "ToOpenSshPrivateKey");
  StringBuffer& pem = secretOutput(out);
  if (!m_key.isPrivateKey()) return refuse("This is a public key.  A private key is required.", frame.log);
  if (m_key.isEd25519()) return refuse("An Ed25519 key has no such form. Take ToPuttyPrivateKey.", frame.log);
  if (!encrypt) return frame.done(m_key.toPrivateKeyPem(true, pem, frame.log));
  XBurnAfterUsing password;
  return frame.done(getPassword(password, frame.log) &&
                    m_key.toPrivateKeyEncryptedPem(true, password, kCipherDes, kKeyBits, kIvBytes, pem, frame.log));
}

bool ClsSshKey::ToPuttyPrivateKey(bool encrypt, XString& out) {
  MethodFrame frame(*this, "ToPuttyPrivateKey");
  XBurnAfterUsing password;
  if (encrypt && (!getPassword(password, frame.log) || password.isEmpty()))
    return refuse("The Password is empty, so the key would be open to all.", frame.log);
  return frame.done(toPuttyPrivateKey(m_key, password, m_comment.view(), secretOutput(out), frame.log));
}

bool ClsSshKey::ToOpenSshPublicKey(XString& out) {
  MethodFrame frame(*this, "ToOpenSshPublicKey");
  return frame.done(toOpenSshPublicKey(m_key, m_comment.view(), out.getUtf8Sb_rw(), frame.log));
}

bool ClsSshKey::ToRfc4716PublicKey(XString& out) {
  MethodFrame frame(*this, "ToRfc4716PublicKey");
  return frame.done(toRfc4716PublicKey(m_key, m_comment.view(), out.getUtf8Sb_rw(), frame.log));
}

bool ClsSshKey::ToXml(XString& out) {
  MethodFrame frame(*this, "ToXml");
  return frame.done(m_key.toXml(secretOutput(out), frame.log));
}

// --- Files ----------------------------------------------------------------------------------------------------------

bool ClsSshKey::LoadText(const XString& path, XString& out) {
  MethodFrame frame(*this, "LoadText");
  out.setSecureX(true);
  return frame.done(out.loadTextFile(path.getUtf8(), "ansi", &frame.log));
}

bool ClsSshKey::SaveText(const XString& text, const XString& path) {
  MethodFrame frame(*this, "SaveText");
  return frame.done(saveKeyText(text, path, frame.log));
}

}  // namespace tolvane
