/*
 * Wraps the DSA functions of dsa.h and the key container m_key in an object whose calls are
 * logged. A key comes in through a loader, a generator or explicit numbers, and the hash and the
 * signature are kept beside it as bytes. SignHash reads the key and the hash and writes
 * m_signature as DER; Verify reads all three, so these must be set first. The encoded setters and
 * getters convert between those buffers and text. Replacing the key leaves the hash and the
 * signature as they were.
 */
#include "crypto/dsa/cls_dsa.h"

#include <new>

#include "core/log/refuse.h"
#include "crypto/cipher/cipher.h"
#include "crypto/dsa/signature_pair.h"
#include "crypto/keys/key_text_file.h"
#include "crypto/secret.h"
#include "io/file_sys.h"
#include "io/staged_file.h"
#include "text/cls_encode.h"
#include "text/pem_coder.h"

namespace tolvane {

ClsDsa* ClsDsa::createNew() { return new (std::nothrow) ClsDsa; }

int32_t ClsDsa::get_GroupSize() {
  const CritSecExitor lock(this);
  return m_groupSize;
}

// Takes any number; the range is tested when GenKey hands the size to dsaMakeKey. groupBytes
// divides by 8 and drops the rest, so 160 gives 20 bytes, and so does 167.
void ClsDsa::put_GroupSize(int32_t bits) {
  const CritSecExitor lock(this);
  m_groupSize = bits;
}

// Getters and setters of the hash and the signature both come here, so that one lock covers the
// emptying and the filling. A second thread that takes the lock cannot meet a half-copied buffer.
void ClsDsa::copyLocked(const DataBuffer& from, DataBuffer& to) {
  const CritSecExitor lock(this);
  to.clear();
  to.appendDb(from);
}

// The pointer to member lets one body serve p, q, g, y and x. Without a DSA key the output stays
// empty, and no error is reported.
void ClsDsa::getHex(mp_int dsa_key::*number, XString& out) {
  const CritSecExitor lock(this);
  out.clear();
  // Only x is private, so the flag is switched on for x and off for the others, before the digits
  // are written.
  out.setSecureX(number == &dsa_key::x);
  if (const dsa_key* key = m_key.getDsaKey()) mp_int::toHexString(key->*number, out.getUtf8Sb_rw());
}

// Callers stop on null without a message of their own, because the error is logged here.
const dsa_key* ClsDsa::loadedKey(LogBase& log) const {
  if (!m_key.isDsa()) log.LogError("No DSA key has been loaded yet.");
  return m_key.getDsaKey();
}

// Loading.

bool ClsDsa::fromDer(const char* method, const DataBuffer& der) {
  MethodFrame frame(*this, method);
  return frame.done(m_key.loadAnyDer(der, frame.log));
}

bool ClsDsa::fromDerFile(const char* method, const XString& path) {
  MethodFrame frame(*this, method);
  frame.log.LogDataX("path", path);
  // Clearing before the read means that an unreadable file leaves no key, rather than the previous
  // one under a failed call.
  m_key.clear();
  // The file may hold a private key, hence SecretBytes and not a DataBuffer.
  SecretBytes der;
  return frame.done(der.loadFileX(path, frame.log) && m_key.loadAnyDer(der, frame.log));
}

bool ClsDsa::FromPem(const XString& pem) {
  MethodFrame frame(*this, "FromPem");
  return frame.done(m_key.loadPem(true, pem, frame.log));
}

bool ClsDsa::FromPublicPem(const XString& pem) {
  MethodFrame frame(*this, "FromPublicPem");
  return frame.done(m_key.loadPem(false, pem, frame.log));
}

bool ClsDsa::FromEncryptedPem(const XString& password, const XString& pem) {
  MethodFrame frame(*this, "FromEncryptedPem");
  return frame.done(m_key.loadPem2(false, password, pem, frame.log));
}

bool ClsDsa::FromXml(const XString& xml) {
  MethodFrame frame(*this, "FromXml");
  return frame.done(m_key.loadAnyXml(xml.getUtf8Sb(), frame.log));
}

// New keys.

// Half a key, or one that failed its check, must not be used afterwards.
template <class Make>
bool ClsDsa::replaceKey(const char* method, Make make) {
  MethodFrame frame(*this, method);
  // createKeyOfType must succeed before getDsaKey is dereferenced, and && keeps that order. The
  // previous key is given up here, so after a failure the object has none.
  const bool made = m_key.createKeyOfType(_qxPublicKey::kDsa) && make(*m_key.getDsaKey(), frame.log);
  if (!made) m_key.clear();
  return frame.done(made);
}

bool ClsDsa::GenKey(int32_t bits) {
  return replaceKey("GenKey", [&](dsa_key& key, LogBase& log) {
    // Rounds up to whole bytes: 1024 bits give 128, 1025 give 129. The 64-bit sum keeps the + 7
    // from overflowing near the top of int32_t. A negative size turns into a huge unsigned one
    // below, which dsaMakeKey refuses.
    const int32_t bytes = int32_t((int64_t(bits) + 7) / 8);
    log.LogDataLong("numbits", bits);
    log.LogDataLong("numBytes", bytes);
    log.LogDataLong("groupSize", m_groupSize);
    if (!dsaMakeKey(groupBytes(), uint32_t(bytes), key, log)) return false;
    log.LogInfo("Verifying DSA key...");
    // Runs the same check as VerifyKey on the fresh key; if it fails, replaceKey discards the key.
    if (!dsaVerifyKey(key, log)) return false;
    log.LogInfo("Key verified.");
    return true;
  });
}

bool ClsDsa::GenKeyFromParamsDer(const DataBuffer& der) {
  return replaceKey("GenKeyFromParamsDer",
                    [&](dsa_key& key, LogBase& log) { return dsaMakeKeyFromParams(der, groupBytes(), key, log); });
}

bool ClsDsa::GenKeyFromParamsDerFile(const XString& path) {
  return replaceKey("GenKeyFromParamsDerFile", [&](dsa_key& key, LogBase& log) {
    DataBuffer der;
    return der.loadFileX(path, log) && dsaMakeKeyFromParams(der, groupBytes(), key, log);
  });
}

// From the first block, whatever its label.
static bool makeKeyFromPem(std::string_view pem, uint32_t groupBytes, dsa_key& key, LogBase& log) {
  PemCoder block;
  DataBuffer der;
  if (!block.loadPemSb(pem, log)) return false;
  return block.getPemBody(der) ? dsaMakeKeyFromParams(der, groupBytes, key, log)
                               : refuse("The PEM block is empty.", log);
}

bool ClsDsa::GenKeyFromParamsPem(const XString& pem) {
  return replaceKey("GenKeyFromParamsPem",
                    [&](dsa_key& key, LogBase& log) { return makeKeyFromPem(pem.view(), groupBytes(), key, log); });
}

bool ClsDsa::GenKeyFromParamsPemFile(const XString& path) {
  return replaceKey("GenKeyFromParamsPemFile", [&](dsa_key& key, LogBase& log) {
    StringBuffer pem;
    return pem.loadFromFile(path, log) && makeKeyFromPem(pem.view(), groupBytes(), key, log);
  });
}

bool ClsDsa::SetKeyExplicit(int32_t groupBytes, const XString& p, const XString& q, const XString& g,
                            const XString& x) {
  return replaceKey("SetKeyExplicit", [&](dsa_key& key, LogBase& log) {
    // Here groupBytes is the parameter, already in bytes, and hides the member function that
    // derives a size from m_groupSize. The same holds in SetPubKeyExplicit.
    return dsaSetKeyExplicit(uint32_t(groupBytes), p.getUtf8(), q.getUtf8(), g.getUtf8(), x.getUtf8(), key, log);
  });
}

bool ClsDsa::SetPubKeyExplicit(int32_t groupBytes, const XString& p, const XString& q, const XString& g,
                               const XString& y) {
  return replaceKey("SetPubKeyExplicit", [&](dsa_key& key, LogBase& log) {
    return dsaSetPubKeyExplicit(uint32_t(groupBytes), p.getUtf8(), q.getUtf8(), g.getUtf8(), y.getUtf8(), key, log);
  });
}

bool ClsDsa::VerifyKey() {
  MethodFrame frame(*this, "VerifyKey");
  const dsa_key* key = loadedKey(frame.log);
  return frame.done(key && dsaVerifyKey(*key, frame.log));
}

// The hash and the signature.

static bool decode(const XString& encoding, const XString& text, DataBuffer& out, LogBase& log) {
  _clsEncode coder;
  coder.put_EncodingMode(encoding);
  // A text with content must yield at least one byte, even when the coder accepts it. An empty
  // text counts as success whatever the coder says.
  return (coder.decodeBinary(text, out, false, log) && !out.isEmpty()) || text.isEmpty() ||
         refuse("The text cannot be decoded.", log);
}

static bool encode(const XString& encoding, const DataBuffer& bytes, XString& out, LogBase& log) {
  _clsEncode coder;
  coder.put_EncodingMode(encoding);
  return coder.encodeBinary(bytes, out, false, log);
}

bool ClsDsa::SetEncodedHash(const XString& encoding, const XString& text) {
  MethodFrame frame(*this, "SetEncodedHash");
  return frame.done(decode(encoding, text, m_hash, frame.log));
}

bool ClsDsa::GetEncodedHash(const XString& encoding, XString& out) {
  MethodFrame frame(*this, "GetEncodedHash");
  return frame.done(encode(encoding, m_hash, out, frame.log));
}

bool ClsDsa::SetEncodedSignature(const XString& encoding, const XString& text) {
  MethodFrame frame(*this, "SetEncodedSignature");
  return frame.done(decode(encoding, text, m_signature, frame.log));
}

bool ClsDsa::SetEncodedSignatureRS(const XString& encoding, const XString& r, const XString& s) {
  MethodFrame frame(*this, "SetEncodedSignatureRS");
  // Each number is decoded by itself and read as unsigned, so a first byte of 0x80 or more does
  // not make it negative.
  const auto read = [&](const XString& text, mp_int& number) {
    DataBuffer bytes;
    return decode(encoding, text, bytes, frame.log) &&
           mp_int::loadUnsignedBytes(number, bytes.getData(), bytes.getSize());
  };
  SignaturePair signature;
  // Emptied before the numbers are read, so that a bad r or s cannot leave the earlier signature
  // in place to be verified by mistake.
  m_signature.clear();
  return frame.done(read(r, signature.r) && read(s, signature.s) && signature.writeDer(m_signature));
}

bool ClsDsa::GetEncodedSignature(const XString& encoding, XString& out) {
  MethodFrame frame(*this, "GetEncodedSignature");
  return frame.done(encode(encoding, m_signature, out, frame.log));
}

bool ClsDsa::SignHash() {
  MethodFrame frame(*this, "SignHash");
  const dsa_key* key = loadedKey(frame.log);
  if (!key) return false;
  if (m_hash.isEmpty()) return refuse("No hash has been set.", frame.log);
  // dsaSignHashDer empties m_signature before it signs, so a failure in there loses the earlier
  // signature, while the two returns above keep it.
  return frame.done(dsaSignHashDer(m_hash.getData(), m_hash.getSize(), *key, m_signature, frame.log));
}

bool ClsDsa::Verify() {
  MethodFrame frame(*this, "Verify");
  const dsa_key* key = loadedKey(frame.log);
  if (!key) return false;
  if (m_hash.isEmpty()) return refuse("No hash has been set.", frame.log);
  if (m_signature.isEmpty()) return refuse("No signature has been set.", frame.log);
  // Needs no start value, since verifyDsaSigAsn sets it to false first. A false result of that
  // call means that the check could not run; false in here means that it ran and the signature
  // does not fit. Both make Verify return false, and the log tells them apart.
  bool valid;
  if (!verifyDsaSigAsn(m_signature.getData(), m_signature.getSize(), m_hash.getData(), m_hash.getSize(), *key, valid,
                       frame.log)) {
    return refuse("Failed to verify DSA signature.", frame.log);
  }
  return frame.done(valid || refuse("DSA signature is invalid.", frame.log));
}

// Saving.

static StringBuffer& emptied(XString& out) {
  out.clear();
  out.setSecureX(true);
  return out.getUtf8Sb_rw();
}

bool ClsDsa::ToDer(DataBuffer& out) {
  MethodFrame frame(*this, "ToDer");
  return frame.done(m_key.toDer(true, out, frame.log));
}

bool ClsDsa::ToDerFile(const XString& path) {
  MethodFrame frame(*this, "ToDerFile");
  SecretBytes der;
  return frame.done(m_key.toDer(true, der, frame.log) &&
                    (m_key.isPrivateKey() ? saveSecret(der.view(), path, frame.log)
                                          : FileSys::writeFileDb(path.getUtf8(), der, &frame.log)));
}

bool ClsDsa::ToPem(XString& out) {
  MethodFrame frame(*this, "ToPem");
  return frame.done(m_key.toPem(true, emptied(out), frame.log));
}

bool ClsDsa::ToEncryptedPem(const XString& password, XString& out) {
  MethodFrame frame(*this, "ToEncryptedPem");
  // 192 bits are 24 bytes, the size of three DES keys of 8 bytes each, and the IV is as long as
  // the 8-byte DES block.
  constexpr int kKeyBits = 192, kIvLength = 8;
  return frame.done(
      m_key.toPrivateKeyEncryptedPem(true, password, kCipherDes, kKeyBits, kIvLength, emptied(out), frame.log));
}

bool ClsDsa::ToPublicDer(DataBuffer& out) {
  MethodFrame frame(*this, "ToPublicDer");
  return frame.done(m_key.toPubKeyDer(true, out, frame.log));
}

bool ClsDsa::ToPublicDerFile(const XString& path) {
  MethodFrame frame(*this, "ToPublicDerFile");
  DataBuffer der;
  return frame.done(m_key.toPubKeyDer(true, der, frame.log) && der.saveToFileUtf8(path.getUtf8(), &frame.log));
}

bool ClsDsa::ToPublicPem(XString& out) {
  MethodFrame frame(*this, "ToPublicPem");
  return frame.done(m_key.toPublicKeyPem(true, emptied(out), frame.log));
}

bool ClsDsa::ToXml(bool publicOnly, XString& out) {
  MethodFrame frame(*this, "ToXml");
  const dsa_key* key = loadedKey(frame.log);
  return frame.done(key && toDsaKeyValueXml(*key, publicOnly, emptied(out), frame.log));
}

bool ClsDsa::LoadText(const XString& path, XString& out) {
  MethodFrame frame(*this, "LoadText");
  // The file may hold a key, so the flag is set before its text arrives.
  out.setSecureX(true);
  return frame.done(out.loadTextFile(path.getUtf8(), "ansi", &frame.log));
}

bool ClsDsa::SaveText(const XString& text, const XString& path) {
  MethodFrame frame(*this, "SaveText");
  return frame.done(saveKeyText(text, path, frame.log));
}

}  // namespace tolvane
