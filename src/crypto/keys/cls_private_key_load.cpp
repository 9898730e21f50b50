// The class PrivateKey: loading, whatever form the bytes have.
#include <algorithm>

#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/key_text.h"
#include "crypto/keys/putty_key.h"
#include "crypto/keys/ssh_key_text.h"
#include "crypto/secret.h"
#include "io/regular_file.h"
#include "text/content_coding.h"

namespace tolvane {

// A word counts wherever it stands in the text, so a key is recognised even when other lines come
// before its header.
static bool containsAny(const StringBuffer& text, std::initializer_list<const char*> words) {
  return std::any_of(words.begin(), words.end(),
                     [&text](const char* word) { return text.containsSubstringNoCase(word); });
}

// Tries a short input as the name of a file and, if that file loads, puts its content in place of
// the input. The 7 bytes of "key.pem" are tried; a PEM text of 1700 bytes is over the limit of 99
// and returns at once. When no file can be loaded the bytes stay as they were and are read as a
// key.
static void replaceByFileIfPath(DataBuffer& bytes, LogBase& log) {
  constexpr uint32_t kLongestPath = 99;
  if (bytes.getSize() > kLongestPath) return;
  log.LogInfo("Maybe a path was passed instead of the expected data?");
  SecretBytes content;
  const SecretText path(bytes.view());
  LogNull quiet;  // the log would show the "path", which may be a short key
  // The test for a zero byte comes first because a C string ends there, and a shortened name could
  // open another file.
  if (!bytes.containsChar(0) && mayBeReadAsText(path.getString(), quiet) &&
      content.loadFileUtf8(path.getString(), nullptr))
    bytes.copyFrom(content);
}

// The last step of each way in: whatever a reader put into m_key stays only if it is a private
// key. After a failed read the key is cleared without a further message, since the second half of
// the condition logs only for a public key that did load.
bool ClsPrivateKey::keepIfPrivate(bool loaded, LogBase& log) {
  if (loaded && m_key.isPrivateKey()) return true;
  m_key.clear();
  return loaded && refuse("This is a public key, not a private key.", log);
}

// The input is copied because the next two steps may change it in place: first a path gives way to
// its file, then UTF-16 becomes UTF-8. In the other order, a UTF-16 file named by a path would
// reach the readers unconverted.
bool ClsPrivateKey::loadPrivateKey(std::string_view input, const XString& password, int hint, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "loadPrivateKey");
  m_key.clear();
  SecretBytes bytes(input);
  log.LogDataUint32("dbKeyNumBytes", bytes.getSize());
  // Under the other hints the bytes are taken for the key itself and no file is opened.
  if (hint == kPem || hint == kXml) replaceByFileIfPath(bytes, log);
  keytext::toUtf8IfUtf16(bytes);
  return keepIfPrivate(readAnyForm(bytes, password, hint, log), log);
}

// Picks the reader by marks in the text. The first match decides: if that reader fails, no other
// is tried. The hint matters only in loadBinaryForms, so LoadPem also reads a key in XML or JWK.
bool ClsPrivateKey::readAnyForm(const DataBuffer& bytes, const XString& password, int hint, LogBase& log) {
  XBurnAfterUsing text;
  XString comment;
  // The mark is cut off for the text forms only; loadBinaryForms gets the bytes whole.
  const std::string_view unmarked = withoutUtf8Mark(bytes.view());
  text.setFromUtf8N(unmarked.data(), unmarked.size());
  const StringBuffer& utf8 = text.getUtf8Sb();
  if (looksLikePuttyKey(utf8)) return fromPuttyPrivateKey(text, password, m_key, comment, log);
  if (containsAny(utf8, {"-----BEGIN", "---- BEGIN"})) return m_key.loadPem2(true, password, text, log);
  if (containsAny(utf8, {"RSAKeyValue", "ECCKeyValue", "DSAKeyValue"})) return m_key.loadAnyXml(utf8, log);
  // The quotes belong to the search, so that the bare letters kty in other text do not count as
  // JSON.
  if (containsAny(utf8, {"\"kty\""})) return m_key.loadAnyJwk(utf8, log);
  // Tested before the binary forms, so that the caller learns what is wrong instead of getting the
  // general message.
  if (looksLikeOpenSshPublicKey(utf8)) return refuse("This is a public key, not a private key.", log);
  return loadBinaryForms(bytes, password, hint, log) || refuse("No private key could be read from the data.", log);
}

// DER or a bare number, as bytes or in base64, or a PVK file.
bool ClsPrivateKey::loadBinaryForms(const DataBuffer& bytes, const XString& password, int hint, LogBase& log) {
  SecretBytes decoded;
  // Base64 that decodes but holds no key does not end the attempt; the undecoded bytes are tried
  // below. A text of 44 characters, one of them padding, gives 32 bytes here.
  if (ContentCoding::isBase64Text(bytes.getData(), bytes.getSize()) &&
      ContentCoding::decodeBase64(bytes.view().data(), bytes.getSize(), decoded) &&
      m_key.loadAnyDerPw(decoded, password, log))
    return true;
  // Any 32 bytes pass for a curve's private number, but a mistyped path of that length must not become a key.
  const bool textExpected = hint == kJwk || hint == kPem || hint == kXml;
  // With kPem, the 32 characters of config/partner-keys/private1.pem stop here if no such file
  // could be read; with kPkcs8 they would go on. Bytes that are not valid UTF-8 go on under every
  // hint, so LoadPemFile can also read DER.
  if (textExpected && SecretText(bytes.view()).isValidUtf8()) return false;
  if (m_key.loadAnyDerPw(bytes, password, log)) return true;
  constexpr char kSequence = '\x30';  // which begins every key in DER, and no PVK file
  constexpr std::string_view kPvkMagic = "\x1E\xF1\xB5\xB0";
  LogNull quiet;
  // PVK is tried even without its magic number, but then its errors go to the quiet log, as they
  // would say little about data of another kind.
  return !bytes.view().starts_with(kSequence) &&
         m_key.loadPvk(bytes, password, bytes.view().starts_with(kPvkMagic) ? log : quiet);
}

// Goes straight to the DER reader, without a password and without the search for text forms or
// paths in readAnyForm.
bool ClsPrivateKey::loadAnyDer(const DataBuffer& der, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "loadAnyDer");
  return keepIfPrivate(m_key.loadAnyDer(der, log), log);
}

// The holder may contain just a public key, hence the check after copying. Only this object is
// locked, so the caller must keep the holder from changing meanwhile.
bool ClsPrivateKey::loadFromKeyHolder(const _qxPublicKey& holder, LogBase& log) {
  const CritSecExitor lock(this);
  return keepIfPrivate(m_key.copyFromPubKey(holder, log), log);
}

bool ClsPrivateKey::loadInFrame(const char* method, std::string_view bytes, const XString& password, Hint hint) {
  MethodFrame frame(*this, method);
  return frame.done(loadPrivateKey(bytes, password, hint, frame.log));
}

bool ClsPrivateKey::LoadEncryptedPem(const XString& pem, const XString& password) {
  return loadInFrame("LoadEncryptedPem", pem.view(), password, kPem);
}

bool ClsPrivateKey::LoadJwk(const XString& json) { return loadInFrame("LoadJwk", json.view(), XString(), kJwk); }

bool ClsPrivateKey::LoadPem(const XString& pem) { return loadInFrame("LoadPem", pem.view(), XString(), kPem); }

// The hints kPkcs1 and kPkcs8 have the same effect in loadPrivateKey: no path is looked up and no
// text is expected. LoadPkcs1 therefore takes a PKCS#8 key too.
bool ClsPrivateKey::LoadPkcs1(const DataBuffer& der) { return loadInFrame("LoadPkcs1", der.view(), XString(), kPkcs1); }

bool ClsPrivateKey::LoadPkcs8(const DataBuffer& der) { return loadInFrame("LoadPkcs8", der.view(), XString(), kPkcs8); }

bool ClsPrivateKey::LoadPkcs8Encrypted(const DataBuffer& der, const XString& password) {
  return loadInFrame("LoadPkcs8Encrypted", der.view(), password, kPkcs8);
}

bool ClsPrivateKey::LoadXml(const XString& xml) { return loadInFrame("LoadXml", xml.view(), XString(), kXml); }

bool ClsPrivateKey::LoadAnyFormat(ClsBinData* bytes, const XString& password) {
  MethodFrame frame(*this, "LoadAnyFormat");
  SecretBytes copy;
  // The order matters: the pointer is checked before GetBinary is called through it.
  return frame.done(checkObjectArg(bytes, frame.log) && bytes->GetBinary(copy) &&
                    loadPrivateKey(copy.view(), password, kAnyFormat, frame.log));
}

// Drops the old key before the file is opened, so that a file that cannot be read leaves no key
// behind.
bool ClsPrivateKey::readKeyFile(const XString& path, DataBuffer& out, LogBase& log) {
  log.LogDataX("path", path);
  m_key.clear();
  return out.loadFileX(path, log);
}

bool ClsPrivateKey::LoadEncryptedPemFile(const XString& path, const XString& password) {
  MethodFrame frame(*this, "LoadEncryptedPemFile");
  SecretBytes file;
  return frame.done(readKeyFile(path, file, frame.log) && loadPrivateKey(file.view(), password, kPem, frame.log));
}

bool ClsPrivateKey::LoadPemFile(const XString& path) {
  MethodFrame frame(*this, "LoadPemFile");
  SecretBytes file;
  return frame.done(readKeyFile(path, file, frame.log) && loadPrivateKey(file.view(), XString(), kPem, frame.log));
}

// Reads through m_key directly and not through loadPrivateKey, so it has to call keepIfPrivate
// itself; without that, a public key from the file would stay in m_key.
bool ClsPrivateKey::LoadPkcs1File(const XString& path) {
  MethodFrame frame(*this, "LoadPkcs1File");
  SecretBytes file;
  return frame.done(readKeyFile(path, file, frame.log) &&
                    keepIfPrivate(m_key.loadAnyFormat(true, file, frame.log), frame.log));
}

bool ClsPrivateKey::LoadPkcs8EncryptedFile(const XString& path, const XString& password) {
  MethodFrame frame(*this, "LoadPkcs8EncryptedFile");
  SecretBytes file;
  return frame.done(readKeyFile(path, file, frame.log) && loadPrivateKey(file.view(), password, kPkcs8, frame.log));
}

// Takes the same path as LoadPkcs1File, so both accept the same files.
bool ClsPrivateKey::LoadPkcs8File(const XString& path) {
  MethodFrame frame(*this, "LoadPkcs8File");
  SecretBytes file;
  return frame.done(readKeyFile(path, file, frame.log) &&
                    keepIfPrivate(m_key.loadAnyFormat(true, file, frame.log), frame.log));
}

bool ClsPrivateKey::LoadXmlFile(const XString& path) {
  MethodFrame frame(*this, "LoadXmlFile");
  SecretBytes file;
  return frame.done(readKeyFile(path, file, frame.log) && loadPrivateKey(file.view(), XString(), kXml, frame.log));
}

}  // namespace tolvane
