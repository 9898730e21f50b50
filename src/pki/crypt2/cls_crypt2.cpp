// The settings of Crypt2.
#include "pki/crypt2/cls_crypt2.h"

#include <algorithm>
#include <new>

#include "core/log/refuse.h"
#include "crypto/cipher/cipher_registry.h"
#include "crypto/random/random.h"
#include "pki/crypt2/crypt2_arguments.h"
#include "pki/crypt2/message_text.h"
#include "platform/system.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"
#include "text/first_letter.h"

namespace tolvane {

namespace {

// Has no entry for ECB: modeName gives "ecb" for a mode that it doesn't find here, and
// put_CipherMode falls back to it.
constexpr struct {
  const char* name;
  CipherMode mode;
} kModes[] = {{"cbc", kModeCbc}, {"cfb", kModeCfb},   {"ofb", kModeOfb},
              {"gcm", kModeGcm}, {"aead", kModeAead}, {"ctr", kModeCtr}};

const char* modeName(uint32_t mode) {
  for (const auto& entry : kModes)
    if (entry.mode == mode) return entry.name;
  return "ecb";
}

// " AES-256-GCM " becomes "aes256gcm". Only whitespace at the ends goes; put_CipherMode removes
// inner spaces itself.
void normalizeName(const XString& name, StringBuffer& out) {
  out.setStringSb(name.getUtf8Sb());
  out.removeChar('-');
  out.trimWhitespace();
  out.toLowerCase();
}

void nameOf(bool (*appendName)(int, StringBuffer&), int id, XString& out) {
  out.clear();
  appendName(id, out.getUtf8Sb_rw());
}

bool getEncoded(const DataBuffer& bytes, const XString& encoding, XString& out, MethodFrame& frame) {
  return frame.done(NamedEncoding(encoding).encode(bytes, out, frame.log));
}

// For values that are no secrets. A text that is refused changes nothing.
bool setEncoded(const XString& text, const XString& encoding, DataBuffer& out, MethodFrame& frame) {
  // The value itself goes to the log here, so a key must not take this way: SetEncodedKey decodes
  // on its own and logs only the encoding.
  frame.log.LogDataX("inStr", text);
  frame.log.LogDataX("encoding", encoding);
  // Decoding fills a buffer of its own, and out takes it over only after success.
  DataBuffer bytes;
  return frame.done(NamedEncoding(encoding).decodeKeyIfAny(text, bytes, frame.log) && out.takeData(bytes));
}

}  // namespace

ClsCrypt2::ClsCrypt2() { m_charset.setByCodePage(getAnsiCodePage()); }

ClsCrypt2* ClsCrypt2::createNew() { return new (std::nothrow) ClsCrypt2; }

// ---- numbers ----

void ClsCrypt2::put_BCryptWorkFactor(int32_t cost) { m_bcryptCost = std::clamp(cost, 4, 31); }
void ClsCrypt2::put_HavalRounds(int32_t rounds) { m_havalRounds = std::clamp(rounds, 3, 5); }
void ClsCrypt2::put_IterationCount(int64_t count) {
  // The clamp works on 64 bits, before the number is narrowed: 3000000000 becomes 2147483647
  // instead of a negative count, and 0 becomes 1.
  m_iterationCount = int32_t(std::clamp<int64_t>(count, 1, INT32_MAX));
}

// A running cipher reads these four again and again, so a change waits for it. Reading them does not.
template <class Number>
static int32_t peek(Number& setting) {
  // The settings are plain numbers, so atomic_ref is what lets this read run beside a store in
  // change without a lock.
  return int32_t(std::atomic_ref(setting).load());
}
template <class Number>
static void change(ClsCrypt2& crypt, Number& setting, int32_t value) {
  // Both are needed: the lock keeps the change out while a cipher runs, and the atomic store
  // matches the reads in peek, which take no lock.
  const CritSecExitor lock(&crypt);
  std::atomic_ref(setting).store(Number(value));
}

int32_t ClsCrypt2::get_InitialCount() { return peek(m_symmetric.m_initialCount); }
// The count passes through change as an int32_t, so 4294967295 travels as -1 before it is cast to
// the type of the field.
void ClsCrypt2::put_InitialCount(uint32_t count) { change(*this, m_symmetric.m_initialCount, count); }
int32_t ClsCrypt2::get_KeyLength() { return peek(m_symmetric.m_keyLength); }
void ClsCrypt2::put_KeyLength(int32_t bits) { change(*this, m_symmetric.m_keyLength, bits); }
int32_t ClsCrypt2::get_PaddingScheme() { return peek(m_symmetric.m_paddingScheme); }
void ClsCrypt2::put_PaddingScheme(int32_t scheme) { change(*this, m_symmetric.m_paddingScheme, scheme); }
int32_t ClsCrypt2::get_Rc2EffectiveKeyLength() { return peek(m_symmetric.m_rc2EffectiveKeyLength); }
void ClsCrypt2::put_Rc2EffectiveKeyLength(int32_t bits) { change(*this, m_symmetric.m_rc2EffectiveKeyLength, bits); }

// ChaCha20 counts as a cipher with blocks of 1 byte, so its nonce length has to be told apart
// here. For the others the IV is one block: 16 bytes for AES, 8 for 3DES.
size_t ClsCrypt2::ivLength() const {
  constexpr size_t kNonceBytes = 12;
  return m_cipherId == kCipherChaCha ? kNonceBytes : size_t(get_BlockSize());
}

int32_t ClsCrypt2::get_BlockSize() const {
  // Asked before the cipher id, so ivLength is 0 as well for these algorithms, and RandomizeIV
  // asks for no random bytes.
  if (takesWholeMessagesOnly()) return 0;
  switch (m_cipherId) {
    case kCipherAes:
    case kCipherTwofish:
      return 16;
    case kCipherNone:
    case kCipherArc4:
    case kCipherChaCha:
      return 1;
    default:
      return 8;
  }
}

// ---- algorithms by name ----

void ClsCrypt2::get_CryptAlgorithm(XString& out) {
  Crypt2Frame frame(*this, "CryptAlgorithm");
  frame.quiet();
  frame.log.LogDataLong("encryptionId", m_cipherId);
  frame.log.LogDataSb("algorithmStr", m_cipherName);
  // Gives the normalized name that was set, not one derived from the id: after "AES-256" a script
  // reads "aes256".
  out.setFromSbUtf8(m_cipherName);
}

void ClsCrypt2::put_CryptAlgorithm(const XString& name) {
  // Name, id and the flag change under one lock, because checkNames judges them together.
  const CritSecExitor lock(this);
  normalizeName(name, m_cipherName);
  // An unknown name still yields an id, by which older data can be decrypted. The flag is what
  // makes checkNames refuse to encrypt under it.
  const NamedAlgorithm named = cryptAlgorithmIdFromName(m_cipherName.getString());
  m_cipherId = named.id;
  m_isKnownCipher = named.isKnown;
}

void ClsCrypt2::get_CipherMode(XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8(modeName(m_symmetric.m_cipherMode));
}

void ClsCrypt2::put_CipherMode(const XString& name) {
  StringBuffer text;
  normalizeName(name, text);
  text.removeChar(' ');
  const CritSecExitor lock(this);
  // First a guess, then the exact names below override it. "cbc-pkcs5" becomes "cbcpkcs5" and is
  // CBC by its first letters; "gcm" starts as ECB here and is set right by the loop.
  m_symmetric.m_cipherMode = text.beginsWith("cb") ? kModeCbc : kModeEcb;
  for (const auto& entry : kModes)
    if (text.view() == entry.name) m_symmetric.m_cipherMode = entry.mode;
  // ECB is also the fallback, so it counts as chosen only if the text was empty or contains "ecb".
  // "xyz" gives ECB with the flag false, and checkNames then refuses to encrypt.
  m_isKnownMode = m_symmetric.m_cipherMode != kModeEcb || text.isEmpty() || text.containsSubstring("ecb");
}

// Before something is encrypted.
bool ClsCrypt2::checkNames(LogBase& log) const {
  const uint32_t mode = m_symmetric.m_cipherMode;
  // "aes-256-gcm" and "chacha20-poly1305" are what they say when CipherMode says the same.
  const bool fitsMode = m_cipherId == kCipherChaCha
                            ? mode == kModeAead
                            : m_cipherName.beginsWith("aes") && m_cipherName.endsWith(modeName(mode));
  // With "aes256gcm" and the mode GCM the name ends in the mode's name and passes, even if the
  // registry doesn't know it. With CBC it doesn't fit, and an unknown name is refused.
  if (!m_isKnownCipher && !fitsMode) return checkCipherName({m_cipherId, false}, log);
  // An unknown mode is no obstacle for "none" or for algorithms that take whole messages only.
  return m_isKnownMode || m_cipherId == kCipherNone || takesWholeMessagesOnly() ||
         NamedAlgorithm(0, false).checkIsKnown(modeName(mode), log);
}

void ClsCrypt2::get_HashAlgorithm(XString& out) const { nameOf(hashAlgorithmName, m_hashId.load(), out); }
// Id and known-flag sit in one atomic NamedAlgorithm, so a reader without the lock can't get the
// id of one name with the flag of another. The OAEP hashes and the cipher for "pki" are kept the
// same way.
void ClsCrypt2::put_HashAlgorithm(const XString& name) { m_hashId = hashIdFromExactName(name.getUtf8()); }
void ClsCrypt2::get_OaepHash(XString& out) const { nameOf(hashAlgorithmName, m_oaepHashId.load(), out); }
void ClsCrypt2::put_OaepHash(const XString& name) { m_oaepHashId = hashIdFromExactName(name.getUtf8()); }
void ClsCrypt2::get_OaepMgfHash(XString& out) const { nameOf(hashAlgorithmName, m_oaepMgfHashId.load(), out); }
void ClsCrypt2::put_OaepMgfHash(const XString& name) { m_oaepMgfHashId = hashIdFromExactName(name.getUtf8()); }
void ClsCrypt2::get_MacAlgorithm(XString& out) const { nameOf(macAlgorithmName, m_macId, out); }

void ClsCrypt2::put_MacAlgorithm(const XString& name) {
  const CritSecExitor lock(this);
  normalizeName(name, m_macName);
  // The id is looked up by the name as given, while m_macName holds the normalized form.
  m_macId = macAlgorithmIdFromName(name.getUtf8());
}

void ClsCrypt2::get_Pkcs7CryptAlg(XString& out) const { nameOf(cryptAlgorithmName, m_pkcs7CipherId.load(), out); }
void ClsCrypt2::put_Pkcs7CryptAlg(const XString& name) { m_pkcs7CipherId = cryptAlgorithmIdFromName(name.getUtf8()); }
void ClsCrypt2::get_SigningAlg(XString& out) const { out.setFromUtf8(m_signWithPss ? "RSASSA-PSS" : "PKCS1-V1_5"); }
// Any text with "pss" in it, in upper or lower case, chooses PSS. Every other text, an empty one
// too, chooses PKCS1-V1_5.
void ClsCrypt2::put_SigningAlg(const XString& name) { m_signWithPss = name.containsSubstringNoCaseUtf8("pss"); }

// ---- texts and bytes ----

void ClsCrypt2::get_PbesAlgorithm(XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(m_pbesAlgorithm);
}

void ClsCrypt2::put_PbesAlgorithm(const XString& name) {
  const CritSecExitor lock(this);
  m_pbesAlgorithm.copyFromX(name);
}

void ClsCrypt2::get_PbesPassword(XString& out) {
  const CritSecExitor lock(this);
  // The mark comes before the copy, so the password never lies in a text that is not marked as
  // secret.
  out.setSecureX(true);
  out.copyFromX(m_pbesPassword);
}

void ClsCrypt2::put_PbesPassword(const XString& password) {
  const CritSecExitor lock(this);
  // The old password is wiped before the new one is appended; appending alone would join the two.
  m_pbesPassword.secureClear();
  m_pbesPassword.appendX(password);
}

void ClsCrypt2::get_IV(DataBuffer& out) {
  const CritSecExitor lock(this);
  out.clear();
  // The mode is asked at the time of reading, so after a change of CipherMode the same IV may come
  // back in another length.
  out.append(m_symmetric.m_cipherMode == kModeGcm ? m_symmetric.gcmIv() : m_symmetric.m_iv.view());
}

void ClsCrypt2::put_IV(const DataBuffer& iv) {
  const CritSecExitor lock(this);
  static constexpr uint8_t kNothing = 0;  // an empty IV is filled with zeros like any short one
  // For an empty IV the size passed on is still 0; kNothing only provides a pointer that is valid.
  m_symmetric.setIVBytes(iv.isEmpty() ? &kNothing : iv.getData(), iv.getSize());
  // An IV given as bytes counts as set, even an empty one. SetEncodedIV relies on being able to
  // take this back afterwards.
  m_hasIv = true;
}

void ClsCrypt2::get_Salt(DataBuffer& out) {
  const CritSecExitor lock(this);
  out.copyFrom(m_salt);
}

void ClsCrypt2::put_Salt(const DataBuffer& salt) {
  const CritSecExitor lock(this);
  m_salt.copyFrom(salt);
  m_hasSalt = true;
}

void ClsCrypt2::get_SecretKey(DataBuffer& out) {
  const CritSecExitor lock(this);
  out.copyFrom(m_symmetric.m_secretKey);
}

void ClsCrypt2::put_SecretKey(const DataBuffer& key) {
  const CritSecExitor lock(this);
  // Wipes the old key first. KeyLength stays as it is, so a caller whose key has another size must
  // set it too, as SetEncodedKey does.
  m_symmetric.m_secretKey.secureClear();
  m_symmetric.m_secretKey.appendDb(key);
}

void ClsCrypt2::get_Charset(XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8(m_charset.getName());
}

void ClsCrypt2::put_Charset(const XString& name) {
  const CritSecExitor lock(this);
  StringBuffer text(name.getUtf8());
  text.trimWhitespace();
  text.toLowerCase();
  _qxCharset named;  // a new one, which has no choice about the byte-order mark yet
  named.setByName(text.getString());
  // "ansi" and names without a code page both end at the system's ANSI code page, so a misspelled
  // name raises no error.
  if (text.view() == "ansi" || named.getCodePage() == 0) named.setByCodePage(getAnsiCodePage());
  m_charset.copyFrom(named);
}

// ---- settings in an encoding ----

bool ClsCrypt2::GetEncodedAad(const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "GetEncodedAad");
  return getEncoded(m_symmetric.m_aad, encoding, out, frame);
}

bool ClsCrypt2::GetEncodedAuthTag(const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "GetEncodedAuthTag");
  return getEncoded(m_symmetric.m_authTag, encoding, out, frame);
}

bool ClsCrypt2::GetEncodedKey(const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "GetEncodedKey");
  return getEncoded(m_symmetric.m_secretKey, encoding, out, frame);
}

bool ClsCrypt2::GetEncodedSalt(const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "GetEncodedSalt");
  return getEncoded(m_salt, encoding, out, frame);
}

bool ClsCrypt2::GetEncodedIV(const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "GetEncodedIV");
  DataBuffer block;
  // The block is only lent from the settings, not copied. Outside GCM it is cut to what the cipher
  // uses: of 16 stored bytes, 8 for DES and 12 for ChaCha20.
  lend(m_symmetric.m_cipherMode == kModeGcm ? m_symmetric.gcmIv() : m_symmetric.m_iv.view().substr(0, ivLength()),
       block);
  return getEncoded(block, encoding, out, frame);
}

bool ClsCrypt2::SetEncodedAad(const XString& aad, const XString& encoding) {
  Crypt2Frame frame(*this, "SetEncodedAad");
  return setEncoded(aad, encoding, m_symmetric.m_aad, frame);
}

bool ClsCrypt2::SetEncodedAuthTag(const XString& tag, const XString& encoding) {
  Crypt2Frame frame(*this, "SetEncodedAuthTag");
  return setEncoded(tag, encoding, m_symmetric.m_authTag, frame);
}

// Scripts get no result from the next three, so what cannot be read must not leave the value of the message before.
bool ClsCrypt2::SetEncodedSalt(const XString& salt, const XString& encoding) {
  Crypt2Frame frame(*this, "SetEncodedSalt");
  // After a refused text m_salt still holds the bytes from before, so m_hasSalt must be asked
  // before the salt is used.
  m_hasSalt = setEncoded(salt, encoding, m_salt, frame);
  return m_hasSalt;
}

bool ClsCrypt2::SetEncodedIV(const XString& iv, const XString& encoding) {
  Crypt2Frame frame(*this, "SetEncodedIV");
  DataBuffer bytes;
  const bool decoded = setEncoded(iv, encoding, bytes, frame);
  // After a failed decoding bytes is empty, so this overwrites the old IV with zeros. It also sets
  // m_hasIv, which is why the flag gets its real value only afterwards.
  put_IV(bytes);
  m_hasIv = decoded;
  return decoded;
}

bool ClsCrypt2::SetEncodedKey(const XString& key, const XString& encoding) {
  Crypt2Frame frame(*this, "SetEncodedKey");
  frame.log.LogDataX("encoding", encoding);
  SecretBytes bytes;
  const bool decoded = NamedEncoding(encoding).decodeKey(key, bytes, frame.log);
  // Done before the result is looked at, so that the old key is gone in either case.
  put_SecretKey(bytes);
  if (!decoded)
    return refuse("There is no secret key now, or the next message would be under the one before.", frame.log);
  // The length follows the bytes: 32 of them set 256 bits, 16 set 128. A KeyLength set earlier is
  // lost.
  put_KeyLength(int32_t(bytes.getSize() * 8));
  frame.log.LogDataLong("keyLengthInBits", get_KeyLength());
  return frame.done(true);
}

bool ClsCrypt2::SetMacKeyBytes(const DataBuffer& key) {
  Crypt2Frame frame(*this, "SetMacKeyBytes");
  // The old key is wiped first here and in the two methods below, so after a failure no earlier
  // key makes codes unnoticed.
  m_macKey.secureClear();
  return frame.done(m_macKey.appendDb(key));
}

bool ClsCrypt2::SetMacKeyEncoded(const XString& key, const XString& encoding) {
  Crypt2Frame frame(*this, "SetMacKeyEncoded");
  m_macKey.secureClear();
  return frame.done(NamedEncoding(encoding).decodeKey(key, m_macKey, frame.log));
}

bool ClsCrypt2::SetMacKeyString(const XString& key) {
  Crypt2Frame frame(*this, "SetMacKeyString");
  m_macKey.secureClear();
  // The key depends on Charset at the time of this call: "é" is two bytes in utf-8 and one in
  // windows-1252. A later change of Charset doesn't alter it.
  return frame.done(secretToBytes(key, m_macKey, frame.log));
}

void ClsCrypt2::RandomizeIV() {
  Crypt2Frame frame(*this, "RandomizeIV");
  DataBuffer iv;
  frame.done(appendGlobalRandomBytes(ivLength(), iv));
  put_IV(iv);
  // put_IV fills a short IV up with zeros, so the size is set back to that of the random bytes: 12
  // for ChaCha20, 8 for 3DES.
  m_symmetric.m_iv.setDataSize(iv.getSize());
}

void ClsCrypt2::RandomizeKey() {
  Crypt2Frame frame(*this, "RandomizeKey");
  m_symmetric.m_secretKey.secureClear();
  // The size comes from KeyLength, which must therefore be set before: 256 bits give 32 bytes, and
  // a negative length counts as 0.
  frame.done(appendGlobalRandomBytes(size_t(std::max(get_KeyLength(), 0) / 8), m_symmetric.m_secretKey));
}

// ---- what the settings make of arguments and results ----

bool ClsCrypt2::textToBytes(const XString& text, DataBuffer& out, LogBase& log) const {
  // UTF-8 needs conversion, too, when a byte-order mark is wanted, because the text's own bytes
  // don't have one.
  if (m_charset.getCodePage() != CodePage::utf8 || m_charset.getBomChoice() == _qxCharset::bomWanted)
    return getStringBytesInCharset(m_charset, text, out, false, true, log);
  // No copy is made: out points into text, so text must outlive it and stay unchanged meanwhile.
  lend(text.view(), out);
  return true;
}

bool ClsCrypt2::bytesToText(const DataBuffer& bytes, XString& out, LogBase& log) const {
  appendFirstLetterIfMark(m_charset, bytes, out);
  // A failed conversion does not end the call, since the last line can still take the bytes as
  // ANSI. That line tells by the emptiness of out whether anything came, so out has to be empty at
  // the start.
  appendBytesInCodePage(m_charset.getCodePage(), bytes, out, log).anyway();
  const std::string_view raw = bytes.view();
  // Data that is nothing but a byte-order mark rightly gives an empty text. Without this test its
  // bytes would be appended as ANSI letters.
  const bool isBomAlone = raw == "\xFF\xFE" || raw == "\xFE\xFF" || raw == "\xEF\xBB\xBF";
  return !out.isEmpty() || isBomAlone || out.appendAnsiN(raw.data(), raw.size());
}

// A charset drops the characters that it lacks, up to all of them: other passwords would then give the same key.
bool ClsCrypt2::secretToBytes(const XString& secret, DataBuffer& out, LogBase& log) const {
  // An empty secret is valid and skips the conversion, so it can't be reported as one with missing
  // characters.
  if (secret.isEmpty() || secret.getConverted_cp(m_charset.getCodePage(), out)) return true;
  return refuse("The password has characters that the Charset lacks. Set Charset to utf-8.", "charsetCodePage",
                m_charset.getCodePage(), log);
}

bool ClsCrypt2::encodeResult(const DataBuffer& bytes, XString& out, LogBase& log) const {
  return encodeBinary(bytes, out, false, log);
}

bool ClsCrypt2::decodeInput(const XString& text, DataBuffer& out, LogBase& log) {
  // An empty text is good and gives no bytes, but a text that has letters and decodes to nothing
  // is an error.
  if (text.isEmpty() || (decodeBinary(text, out, false, log) && !out.isEmpty())) return true;
  constexpr uint32_t kLongestLogged = 999;
  log.LogError("Input string does not conform to EncodingMode");
  // A text of 1000 bytes or more is left out, which keeps the log short.
  if (text.getSizeUtf8() <= kLongestLogged) log.LogDataX("InStr", text);
  logEncodingMode(log);
  return false;
}

bool ClsCrypt2::decodeMessage(const XString& text, DataBuffer& out, LogBase& log) {
  const std::string_view body = withoutPemLines(text.view());
  // Equal sizes mean that no PEM lines were taken off, so the text itself can be decoded without a
  // copy.
  if (body.size() == text.view().size()) return decodeInput(text, out, log);
  XString bare;
  return bare.setFromUtf8N(body.data(), body.size()) && decodeInput(bare, out, log);
}

// Data that was encrypted in pieces may have been put together as text, where each piece ends in its own padding.
bool ClsCrypt2::decodeCipherText(const XString& text, DataBuffer& out, LogBase& log) {
  if (m_cipherId == kCipherPki) return decodeMessage(text, out, log);
  std::string_view rest = text.view();
  // A piece reaches to the end of its padding and the whitespace after it. In "QUI=Qw==" the first
  // "=" is at 3 and the next other letter at 4, so the piece is "QUI="; then "Qw==" has nothing
  // behind its padding and takes the rest. Together they give "ABC".
  const auto sizeOfPiece = [&] { return std::min(rest.find_first_not_of("= \t\r\n", rest.find('=')), rest.size()); };
  const bool hasPadding = getMode() == EncodingMode::base64 || getMode() == EncodingMode::base64Mime;
  // A single piece takes the usual way, and so does text with letters foreign to base64, whose
  // errors are then handled in one place.
  if (!hasPadding || sizeOfPiece() == rest.size() || !ContentCoding::isBase64Text(rest.data(), rest.size()))
    return decodeInput(text, out, log);
  out.clear();
  while (!rest.empty()) {
    XString piece;
    DataBuffer bytes;
    const size_t size = sizeOfPiece();
    // A piece has at least one letter while anything is left, so the loop ends. On failure out may
    // already hold earlier pieces, so callers must go by the result.
    if (!piece.setFromUtf8N(rest.data(), size) || !decodeInput(piece, bytes, log) || !out.appendDb(bytes)) return false;
    rest.remove_prefix(size);
  }
  return true;
}

void ClsCrypt2::logCryptDetails(uint32_t numPlainBytes, LogBase& log) const {
  const LogContextExitor scope(log, "cryptDetails");
  log.LogDataSb("algorithm", m_cipherName);
  log.LogDataLong("keyLength", m_symmetric.m_keyLength);
  log.LogDataLong("paddingScheme", m_symmetric.m_paddingScheme);
  log.LogData("cipherMode", modeName(m_symmetric.m_cipherMode));
  log.LogData("encodingMode", encodingModeName(getMode()));
  log.LogData("charset", m_charset.getName());
  // The key appears by its size alone, and the PBES password not at all; the IV is no secret and
  // is written in full.
  log.LogDataUint32("secretKeyLen", m_symmetric.m_secretKey.getSize());
  log.LogDataHexDb("iv", m_symmetric.m_iv);
  log.LogDataUint32("dataNumBytes", numPlainBytes);
}

}  // namespace tolvane
