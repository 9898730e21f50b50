// The class Rsa: where its key comes from, and where it goes.
#include "core/log/refuse.h"
#include "core/object/ref.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "crypto/rsa/cls_rsa.h"
#include "crypto/rsa/rsa.h"

namespace tolvane {

bool ClsRsa::GenerateKey(int32_t numBits) {
  constexpr int32_t kFewestBits = 512, kMostBits = 8192;
  constexpr uint32_t kExponent = 65537;
  MethodFrame frame(*this, "GenerateKey");
  frame.log.LogDataLong("numBits", numBits);
  // Both limits are allowed sizes. A refused size returns before m_key is touched, so a key loaded
  // earlier stays in use.
  if (numBits < kFewestBits || numBits > kMostBits) {
    frame.log.LogError("RSA key size out of range");
    frame.log.LogDataLong("minKeySize", kFewestBits);
    frame.log.LogDataLong("maxKeySize", kMostBits);
    return false;
  }
  // The size is passed in bytes, rounded up: 2048 bits give 256 bytes, while 1025 give (1025 + 7)
  // / 8 = 129 bytes, which is 1032 bits.
  return frame.done(Rsa2::generateKey(uint32_t(numBits + 7) / 8, kExponent, m_key, frame.log));
}

static bool checkIsRsa(const _qxPublicKey& holder, LogBase& log) {
  return holder.isRsa() || refuse("Was not an RSA key.", log);
}

static bool checkIsPrivate(const _qxPublicKey& holder, LogBase& log) {
  return holder.isPrivateKey() || refuse("Not a private key.", log);
}

// The last step of the imports, where the loaded key reaches m_key. It locks for itself, since
// other classes get here through importPrivateKeyObj and importPublicKeyObj without a method frame
// of this class.
bool ClsRsa::takeKey(const _qxPublicKey& holder, LogBase& log) {
  const CritSecExitor lock(this);
  // The type is checked before the copy, so a key of another kind does not touch m_key.
  return checkIsRsa(holder, log) && holder.copyRsaTo(m_key);
}

// Each import forgets the key before: after one that fails, nothing is encrypted for the wrong person.

bool ClsRsa::ImportPrivateKey(const XString& text) {
  MethodFrame frame(*this, "ImportPrivateKey");
  _qxPublicKey holder;
  m_key.clear();
  // The text is parsed into a local holder, and m_key is filled only after the checks. A public
  // key given here is refused and leaves the object without a key.
  return frame.done(holder.loadAnyString(true, text, frame.log) && checkIsPrivate(holder, frame.log) &&
                    takeKey(holder, frame.log));
}

bool ClsRsa::ImportPublicKey(const XString& text) {
  MethodFrame frame(*this, "ImportPublicKey");
  _qxPublicKey holder;
  m_key.clear();
  return frame.done(holder.loadAnyString(false, text, frame.log) && takeKey(holder, frame.log));
}

// Does not clear m_key: on failure the key from before remains. A caller that wants it forgotten
// must clear first, as ImportPrivateKeyObj does.
bool ClsRsa::importPrivateKeyObj(ClsPrivateKey& key, LogBase& log) {
  _qxPublicKey holder;
  return key.copyKeyTo(holder, log) && checkIsPrivate(holder, log) && takeKey(holder, log);
}

bool ClsRsa::importPublicKeyObj(ClsPublicKey& key, LogBase& log) {
  _qxPublicKey holder;
  if (!key.copyPublicKeyTo(holder, log)) return false;
  // Has to happen before takeKey copies the numbers. The test for RSA comes first because only
  // then is there an RSA key to strip; another kind is left for takeKey to refuse.
  if (holder.isRsa()) holder.getRsaKey()->dropPrivateNumbers();  // it may have been loaded from a private key's file
  return takeKey(holder, log);
}

bool ClsRsa::ImportPrivateKeyObj(ClsPrivateKey* key) {
  MethodFrame frame(*this, "ImportPrivateKeyObj");
  m_key.clear();
  return frame.done(checkObjectArg(key, frame.log) && importPrivateKeyObj(*key, frame.log));
}

bool ClsRsa::ImportPublicKeyObj(ClsPublicKey* key) {
  MethodFrame frame(*this, "ImportPublicKeyObj");
  m_key.clear();
  return frame.done(checkObjectArg(key, frame.log) && importPublicKeyObj(*key, frame.log));
}

bool ClsRsa::ExportPrivateKey(XString& xml) {
  MethodFrame frame(*this, "ExportPrivateKey");
  // Set before the private key's text is written into the string.
  xml.setSecureX(true);
  return frame.done(m_key.toRsaPrivateKeyXml(xml.getUtf8Sb_rw(), frame.log));
}

bool ClsRsa::ExportPublicKey(XString& xml) {
  MethodFrame frame(*this, "ExportPublicKey");
  return frame.done(m_key.toRsaPublicKeyXml(xml.getUtf8Sb_rw(), frame.log));
}

template <class Key>
static Key* newKeyFromDer(const DataBuffer& der, LogBase& log) {
  // The Ref owns the new object while it loads. If loading fails, the object is released on return
  // and the result is null; on success release() passes ownership to the caller.
  auto key = Ref<Key>::adopt(Key::createNew());
  return key && key->loadAnyDer(der, log) ? key.release() : nullptr;
}

// The key travels through its PKCS #8 DER form into a new object, so a later import into this Rsa
// does not change what was exported.
ClsPrivateKey* ClsRsa::ExportPrivateKeyObj() {
  MethodFrame frame(*this, "ExportPrivateKeyObj");
  DataBuffer der;
  if (!m_key.toRsaPkcs8PrivateKeyDer(der, frame.log)) return nullptr;
  return frame.done(newKeyFromDer<ClsPrivateKey>(der, frame.log));
}

ClsPublicKey* ClsRsa::ExportPublicKeyObj() {
  MethodFrame frame(*this, "ExportPublicKeyObj");
  DataBuffer der;
  if (!m_key.toRsaPkcs8PublicKeyDer(der, frame.log)) return nullptr;
  return frame.done(newKeyFromDer<ClsPublicKey>(der, frame.log));
}

// Judges the text alone and leaves m_key as it is. The RSA check must precede getRsaKey, and the
// numbers are tested last, once a private RSA key is known to be there.
bool ClsRsa::VerifyPrivateKey(const XString& text) {
  MethodFrame frame(*this, "VerifyPrivateKey");
  _qxPublicKey holder;
  return frame.done(holder.loadAnyString(true, text, frame.log) && checkIsRsa(holder, frame.log) &&
                    checkIsPrivate(holder, frame.log) && Rsa2::verifyKey(*holder.getRsaKey(), frame.log));
}

// Converts from file to text only; the key in this object is neither used nor replaced.
bool ClsRsa::SnkToXml(const XString& path, XString& xml) {
  MethodFrame frame(*this, "SnkToXml");
  return frame.done(Rsa2::snkToXml(path, xml.getUtf8Sb_rw(), frame.log));
}

}  // namespace tolvane
