// Crypt2: keys from passwords, encryption under passwords and under other keys, and random values.
#include <algorithm>
#include <climits>

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "crypto/cipher/aes.h"
#include "crypto/cipher/cipher_registry.h"
#include "crypto/password/bcrypt.h"
#include "crypto/password/password_key.h"
#include "crypto/password/pkcs5.h"
#include "crypto/random/random.h"
#include "crypto/random/uuid.h"
#include "pki/crypt2/cls_crypt2.h"
#include "pki/crypt2/crypt2_arguments.h"
#include "pki/crypt2/password_check.h"

namespace tolvane {

// Letter case and white space around the name do not count: " Hex " is "hex".
static bool isName(const XString& given, const char* name) {
  StringBuffer text(given.getUtf8());
  text.trimWhitespace();
  return equalsNoCase(text.getString(), name);
}

// For the schemes that take a password up to its first zero byte.
static const char* asCString(DataBuffer& password) {
  // The zero byte becomes part of the buffer and its size grows by one, so take the size before
  // this call if it matters. The pointer belongs to the buffer and holds only while that lives
  // unchanged; it is null when there was no room for the byte.
  return password.appendChar(0) ? reinterpret_cast<const char*>(password.getData()) : nullptr;
}

// ---- the object's own key from a password ----

bool ClsCrypt2::generateSecretKey(const XString& password, DataBuffer& out, LogBase& log) {
  const LogContextExitor scope(log, "generateSecretKey");
  SecretBytes bytes;
  // The old key is wiped before anything can fail, so a failed call does not leave it behind as if
  // it were the new one.
  out.secureClear();
  if (!secretToBytes(password, bytes, log)) return false;
  passwordToKey32(bytes, out);
  const int32_t bits = get_KeyLength();
  log.LogDataLong("charsetCodePage", m_charset.getCodePage());
  log.LogDataUint32("numKeyMaterialBytes", out.getSize());
  log.LogDataLong("desiredKeyLengthInBits", bits);
  // shorten takes the number of bytes to drop, so this keeps the first bits / 8 of them. With 128
  // bits, 16 of 32 bytes are dropped and 16 stay; with 256 none are dropped. A longer KeyLength,
  // such as 448, still gives 32 bytes, and one below 8 gives an empty key.
  out.shorten(out.getSize() - std::min(out.getSize(), uint32_t(std::max(bits, 0) / 8)));
  return true;
}

bool ClsCrypt2::SetSecretKeyViaPassword(const XString& password) {
  Crypt2Frame frame(*this, "SetSecretKeyViaPassword");
  // The old password is forgotten first. If the new key fails, checkOpenSslEnc then finds none,
  // rather than one that does not belong to the key.
  m_password.reset();
  // The password is kept beside the key, protected by m_protectionKey, because checkOpenSslEnc has
  // to derive another key from it for each salt.
  return frame.done(generateSecretKey(password, m_symmetric.m_secretKey, frame.log) &&
                    m_password.emplace().setSecString(m_protectionKey, password.getUtf8(), frame.log));
}

bool ClsCrypt2::GenerateSecretKey(const XString& password, DataBuffer& out) {
  Crypt2Frame frame(*this, "GenerateSecretKey");
  // The key goes only to the caller; the object's own key and password stay as they are.
  return frame.done(generateSecretKey(password, out, frame.log));
}

bool ClsCrypt2::GenEncodedSecretKey(const XString& password, const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "GenEncodedSecretKey");
  frame.log.LogDataX("encoding", encoding);
  // These names are refused before the key is made, since key bytes can have values that such text
  // cannot show.
  if (isName(encoding, "ansi") || isName(encoding, "ascii")) {
    frame.log.LogError("Cannot use ansi/ascii for encoding binary bytes.");
    frame.log.LogInfo(
        "Choose a different encoding, such as base64 or hex, that is capable of encoding all byte values as printable "
        "chars.");
    return false;
  }
  SecretBytes key;
  return frame.done(generateSecretKey(password, key, frame.log) && NamedEncoding(encoding).encode(key, out, frame.log));
}

// ---- data of `openssl enc`: "Salted__", the salt, the cipher text ----

// Each digest covers the one before it, the password and the salt.
static bool deriveOpenSslKeyIv(const ChosenDigest& fresh, std::string_view password, std::string_view salt,
                               uint32_t length, DataBuffer& out) {
  // out must be empty at the start, because its size steers the loop and its bytes go into the
  // digest. For 48 bytes a 32-byte digest takes two rounds and leaves 64 bytes, a 16-byte one
  // takes three and leaves 48. Bytes beyond length stay in out, and the caller has to leave them
  // aside.
  for (uint32_t previous = 0; out.getSize() < length;) {
    // Each round starts from a copy of the unused digest, since the one before has been finished.
    ChosenDigest digest = fresh;
    // previous marks where the last digest begins. In the first round out is still empty, so only
    // the password and the salt are hashed.
    digest.update(out.view().substr(previous));
    digest.update(password);
    digest.update(salt);
    previous = out.getSize();
    if (!digest.final(out)) return false;
  }
  return true;
}

// If the data has the header, takes it off. The key and the IV that follow from its salt are for this message alone.
bool ClsCrypt2::checkOpenSslEnc(std::string_view& data, LogBase& log) {
  constexpr std::string_view kMagic = "Salted__";
  constexpr size_t kSaltBytes = 8;
  // Data without the header is no error: it stays whole and is decrypted under the object's own
  // key.
  if (!data.starts_with(kMagic)) return true;
  const LogContextExitor scope(log, "checkOpenSslEnc");
  if (log.m_verboseLogging) log.LogInfo("Detected openssl Salted__ header.");
  // From here on the salt is known to be complete. Exactly 16 bytes pass and leave an empty cipher
  // text.
  if (data.size() < kMagic.size() + kSaltBytes) return refuse("Not enough bytes for the salt.", log);
  // Else whoever sends the data could replace our key by one that follows from the salt alone.
  if (!m_password) return refuse("Salted data needs a password: call SetSecretKeyViaPassword first.", log);

  // The lengths follow the key that is set now and the block size of the cipher. A 32-byte key and
  // a 16-byte block need 48 derived bytes: the first 32 are the key, the next 16 the IV.
  const uint32_t keyBytes = m_symmetric.m_secretKey.getSize(), ivBytes = uint32_t(get_BlockSize());
  const auto digest = newDigest(m_hashId.load().id, log);
  SecretBytes password, derived;
  if (!digest || !m_password->getSecBytes(m_protectionKey, password, log) ||
      !deriveOpenSslKeyIv(*digest, password.view(), data.substr(kMagic.size(), kSaltBytes), keyBytes + ivBytes,
                          derived))
    return false;
  if (log.m_verboseLogging) log.LogInfo("Generated openssl key/iv from password and salt.");
  // The derived key goes into settings of its own, so that m_symmetric keeps its key and IV for
  // other messages. Whatever is not copied below has its default value, so a new setting that
  // affects decryption must be added here too.
  auto settings = std::make_unique<_qxSymSettings>();
  settings->m_cipherMode = m_symmetric.m_cipherMode;
  settings->m_paddingScheme = m_symmetric.m_paddingScheme;
  settings->m_keyLength = m_symmetric.m_keyLength;
  settings->m_initialCount = m_symmetric.m_initialCount;
  settings->m_rc2EffectiveKeyLength = m_symmetric.m_rc2EffectiveKeyLength;
  settings->m_secretKey.append(derived.view().substr(0, keyBytes));
  settings->setIVBytes(derived.getData() + keyBytes, ivBytes);
  // The finished settings are handed over and the header is cut off only at the end, so an error
  // above leaves both data and m_saltedSettings as they were.
  m_saltedSettings = std::move(settings);
  data.remove_prefix(kMagic.size() + kSaltBytes);
  return true;
}

// ---- PKCS #5 ----

static bool checkHashName(const XString& name, LogBase& log) {
  return checkHashExists(hashIdFromLooseName(name.getUtf8()), log);
}

// form names either an encoding or a charset: under "hex" the password "616263" is the three bytes
// of abc, under "utf-8" it is six characters. An empty password is accepted with a charset and
// gives no bytes, without asking the converter.
static bool passwordBytes(const XString& password, const XString& form, DataBuffer& out, LogBase& log) {
  const bool ok = isName(form, "hex") || isName(form, "base64")
                      ? NamedEncoding(form).decodeKeyIfAny(password, out, log)
                      : password.isEmpty() || bool(password.getConverted(form.getUtf8(), out));
  if (ok) return true;
  return refuse("The password cannot be read in this charset or encoding.", "passwordForm", form, log);
}

// The key size is later cast to int and divided by 8, rounding down: 135 bits give 16 bytes, and 7
// would give none, hence the lower limit.
static bool checkDerivation(int64_t rounds, int64_t keyBits, LogBase& log) {
  if (rounds > INT_MAX) return refuse("The iteration count is out of range.", "iterationCount", rounds, log);
  if (keyBits >= CHAR_BIT && keyBits <= INT_MAX) return true;
  return refuse("The key must have at least 8 bits.", "outputKeyBitLen", keyBits, log);
}

bool ClsCrypt2::Pbkdf1(const XString& password, const XString& form, const XString& hashName, const XString& salt,
                       int64_t rounds, int64_t keyBits, const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "Pbkdf1");
  LogBase& log = frame.log;
  // One encoding serves both for reading the salt and for writing the key.
  NamedEncoding named(encoding);
  SecretBytes secret, key;
  DataBuffer saltBytes;
  if (!checkDerivation(rounds, keyBits, log) || !checkHashName(hashName, log) ||
      !passwordBytes(password, form, secret, log) || !named.decodeKeyIfAny(salt, saltBytes, log))
    return false;
  // Pbkdf1 reads the password as zero-terminated text, so one given in hex with a 00 inside ends
  // there. This must come after passwordBytes, which fills the buffer.
  const char* const text = asCString(secret);
  if (!text || !Pkcs5::Pbkdf1(text, hashName.getUtf8(), saltBytes, int(rounds), int(keyBits / 8), key)) return false;
  if (log.m_verboseLogging) log.LogDataUint32("numDerivedBytes", key.getSize());
  return frame.done(named.encode(key, out, log));
}

bool ClsCrypt2::Pbkdf2(const XString& password, const XString& form, const XString& hashName, const XString& salt,
                       int64_t rounds, int64_t keyBits, const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "Pbkdf2");
  LogBase& log = frame.log;
  log.LogDataX("charset", form);
  log.LogDataX("hashAlg", hashName);
  log.LogDataX("salt", salt);
  log.LogDataInt64("iterationCount", rounds);
  log.LogDataInt64("outputKeyBitLen", keyBits);
  log.LogDataX("encoding", encoding);
  NamedEncoding named(encoding);
  SecretBytes secret, key;
  DataBuffer saltBytes;
  if (!checkDerivation(rounds, keyBits, log) || !checkHashName(hashName, log) ||
      !passwordBytes(password, form, secret, log) || !named.decodeKeyIfAny(salt, saltBytes, log))
    return false;
  // Of the password only the sizes are logged. They differ when it was given encoded: "616263" in
  // hex has 6 characters and 3 bytes.
  if (log.m_verboseLogging) {
    log.LogDataUint32("pwSzUtf8", password.getSizeUtf8());
    log.LogDataUint32("pwNumBytes", secret.getSize());
  }
  log.LogDataUint32("numBytesSalt", saltBytes.getSize());
  // Unlike Pbkdf1, this takes the buffer with its size, so zero bytes inside the password count
  // and no terminator may be added.
  if (!Pkcs5::Pbkdf2(secret, hashName.getUtf8(), saltBytes, int(rounds), int(keyBits / 8), key, log))
    return refuse("Pbkdf2 failed.", log);
  log.LogDataUint32("pbkdf2ResultLen", key.getSize());
  return frame.done(named.encode(key, out, log));
}

// Data that was encrypted under a remnant of the password can still be opened, but no more of it is made.
bool ClsCrypt2::getPbesPassword(Direction direction, DataBuffer& out, LogBase& log) {
  // The conversion runs for both directions, and for decryption its outcome is ignored: whatever
  // bytes it gave are used.
  const bool isConverted = secretToBytes(m_pbesPassword, out, log);
  if (direction == Direction::Decrypt) return true;
  if (m_pbesPassword.isEmpty()) return refuse("Without a PbesPassword anybody could decrypt it.", log);
  if (!isConverted) return false;
  // The password is later read up to its first zero byte. In utf-16 "ab" is 61 00 62 00, and only
  // the "a" would count. The search must come before asCString, which adds a zero byte of its own.
  if (out.view().find('\0') != std::string_view::npos)
    return refuse("In this Charset the password has a zero byte, where it would end. Set Charset to utf-8.", log);
  // A KeyLength below 8 bits makes a key of no bytes. PBES1 is exempt, as its encryption is not
  // given the KeyLength.
  if (m_cipherId == kCipherPbes1 || get_KeyLength() >= CHAR_BIT) return true;
  return refuse("With this KeyLength nothing of the password would reach the key.", "keyLength", get_KeyLength(), log);
}

bool ClsCrypt2::cryptPbes(Direction direction, const DataBuffer& in, DataBuffer& out, LogBase& log) {
  const bool encrypting = direction == Direction::Encrypt, isPbes1 = m_cipherId == kCipherPbes1;
  static constexpr const char* kContexts[2][2] = {{"decryptPbes2", "decryptPbes1"}, {"encryptPbes2", "encryptPbes1"}};
  // The two flags serve as indexes 0 or 1: encrypting with PBES1 picks [1][1], "encryptPbes1".
  const LogContextExitor scope(log, kContexts[encrypting][isPbes1]);
  if (log.m_verboseLogging) {
    log.LogData("algorithm", isPbes1 ? "pbes1" : "pbes2");
    log.LogDataX("pbesAlgorithm", m_pbesAlgorithm);
  }
  XString hashName;
  get_HashAlgorithm(hashName);
  SecretBytes secret;
  // password points into secret, so secret must stay alive and unchanged until the Pkcs5 calls
  // below are done.
  const char* const password = getPbesPassword(direction, secret, log) ? asCString(secret) : nullptr;
  // Only PBES2 is given the object's IV, so only there is it checked.
  if (!password || !checkHashName(hashName, log) || !(isPbes1 || checkIv(log))) return false;
  if (!m_hasSalt) return refuse("There is no salt: the text that was given for it could not be read.", log);

  const char* const hash = hashName.getUtf8();
  const NamedAlgorithm cipherId = cryptAlgorithmIdFromName(m_pbesAlgorithm.getUtf8());
  const int rounds = m_iterationCount;
  // New data is made only under a hash and a cipher whose names are known. For decryption this
  // check is left out, so that existing data can still be opened.
  if (encrypting && !(checkHashName(m_hashId, log) && checkCipherName(cipherId, log))) return false;
  if (isPbes1) {
    if (encrypting) return Pkcs5::Pbes1Encrypt(password, hash, cipherId, m_salt, rounds, in, out, log);
    // Decryption by itself does not tell a wrong password from the right one, so the result is
    // accepted only after its padding has been looked at.
    return Pkcs5::Pbes1Decrypt(password, hash, cipherId, get_KeyLength(), m_salt, rounds, in, out, log) &&
           checkPasswordByPadding(in.getSize(), out, log);
  }
  // Both functions take the same arguments, so one call serves both directions.
  const auto pbes2 = encrypting ? Pkcs5::Pbes2Encrypt : Pkcs5::Pbes2Decrypt;
  if (!pbes2(password, hash, cipherId, get_KeyLength(), get_Rc2EffectiveKeyLength(), m_salt, rounds, m_symmetric.m_iv,
             in, out, log))
    return false;
  // The check needs padding to look at. With a cipher that does not pad with PKCS #7 under default
  // settings, the decrypted bytes are returned unchecked.
  return encrypting || !padsWithPkcs7(cipherId, _qxSymSettings()) || checkPasswordByPadding(in.getSize(), out, log);
}

// ---- AES_ENCRYPT and AES_DECRYPT of MySQL ----

namespace {

// AES-128 in ECB mode, under the text of the key folded into 16 bytes.
struct MySqlSettings : _qxSymSettings {
  // Character i of the key is XORed into byte i % 16, so the buffer must start as 16 zero bytes.
  // Of a 20-character key the last four fall on bytes 0 to 3; a 5-character key leaves the other
  // 11 bytes zero.
  explicit MySqlSettings(const XString& keyText) {
    constexpr uint32_t kKeyBytes = 16;
    m_cipherMode = kModeEcb;
    m_keyLength = kKeyBytes * 8;
    // A constructor cannot return false, so lack of memory is thrown.
    if (!m_secretKey.appendCharN(0, kKeyBytes)) throw std::bad_alloc();
    const std::string_view text = keyText.getAnsiSb().view();
    for (size_t i = 0; i < text.size(); i++) m_secretKey.getData()[i % kKeyBytes] ^= uint8_t(text[i]);
  }
};

}  // namespace

bool ClsCrypt2::MySqlAesEncrypt(const XString& text, const XString& key, XString& out) {
  Crypt2Frame frame(*this, "MySqlAesEncrypt");
  MySqlSettings settings(key);
  DataBuffer plain, encrypted;
  if (!textToBytes(text, plain, frame.log) || !_qxCryptAes2().encryptAll(settings, plain, encrypted, frame.log))
    return false;
  // out is written only after the encryption has succeeded.
  encrypted.toHexString(out.getUtf8Sb_rw());
  return frame.done(true);
}

bool ClsCrypt2::MySqlAesDecrypt(const XString& hex, const XString& key, XString& out) {
  Crypt2Frame frame(*this, "MySqlAesDecrypt");
  MySqlSettings settings(key);
  DataBuffer encrypted;
  SecretBytes plain;
  // The characters are tested here and not left to the decoder. White space and x pass, so hex
  // with a 0x in front or broken over lines reaches the decoder.
  if (hex.view().find_first_not_of("0123456789abcdefABCDEFxX \t\r\n") != std::string_view::npos ||
      !NamedEncoding(XString("hex")).decode(hex, encrypted, frame.log)) {
    frame.log.LogError("Hex input invalid.");
    frame.log.LogDataX("hexInput", hex);
    return false;
  }
  // Input that is not hex leaves out as it was; from here on a failure, such as a wrong key,
  // leaves it empty.
  out.clear();
  return frame.done(_qxCryptAes2().decryptAll(settings, encrypted, plain, frame.log) &&
                    checkPasswordByPadding(encrypted.getSize(), plain, frame.log) &&
                    bytesToText(plain, out, frame.log));
}

// ---- keys under keys ----

static bool runKeyWrap(decltype(aesKeyWrap) operation, const XString& kek, const XString& data, const XString& encoding,
                       XString& out, LogBase& log) {
  // Wrapping and unwrapping differ only in the operation that is passed in. The key encryption
  // key, the input and the result are all text in the same encoding, and out is written only when
  // every step before has succeeded.
  NamedEncoding named(encoding);
  SecretBytes kekBytes, input, result;
  return named.decodeKey(kek, kekBytes, log) && named.decodeKey(data, input, log) &&
         operation(kekBytes, input, result, log) && named.encode(result, out, log);
}

bool ClsCrypt2::AesKeyWrap(const XString& kek, const XString& keyData, const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "AesKeyWrap");
  return frame.done(runKeyWrap(aesKeyWrap, kek, keyData, encoding, out, frame.log));
}

bool ClsCrypt2::AesKeyUnwrap(const XString& kek, const XString& wrapped, const XString& encoding, XString& out) {
  Crypt2Frame frame(*this, "AesKeyUnwrap");
  return frame.done(runKeyWrap(aesKeyUnwrap, kek, wrapped, encoding, out, frame.log));
}

// ---- bcrypt ----

bool ClsCrypt2::BCryptHash(const XString& password, XString& out) {
  Crypt2Frame frame(*this, "BCryptHash");
  constexpr std::string_view kVersionB = "$2b$";  // before the password, it asks for this version
  _qxBcrypt bcrypt;
  const char* text = password.getUtf8();
  // The marker is a switch and not part of the password: "$2b$secret" hashes "secret" with the
  // $2b$ prefix. BCryptVerify does not strip it, so there the password has to be given without it.
  if (password.view().starts_with(kVersionB)) {
    bcrypt.m_prefix.setString(kVersionB.data());
    text += kVersionB.size();
  }
  return frame.done(bcrypt.hashPassword(text, m_bcryptCost, out.getUtf8Sb_rw(), frame.log));
}

bool ClsCrypt2::BCryptVerify(const XString& password, const XString& hash) {
  Crypt2Frame frame(*this, "BCryptVerify");
  SecretText computed;
  // The stored hash is passed in because it carries the salt and the cost. With these the password
  // is hashed again, and m_bcryptCost plays no part.
  if (!_qxBcrypt().bcryptHash(password.getUtf8(), hash.getUtf8(), computed, frame.log)) return false;
  // The comparison takes the same time wherever the texts differ, so its duration does not tell
  // how much of the hash was matched.
  return frame.done(constantTimeEquals(computed.getString(), computed.getSize(), hash.getUtf8(), hash.getSizeUtf8()) ||
                    refuse("The password does not match the hash.", frame.log));
}

// ---- random values ----

bool ClsCrypt2::GenRandomBytesENC(int32_t count, XString& out) {
  Crypt2Frame frame(*this, "GenRandomBytesENC");
  // A negative count would turn into a huge one in the cast to size_t below. Zero is allowed and
  // asks for no bytes.
  if (count < 0) {
    frame.log.LogDataLong("numBytes", count);
    return refuse("Invalid number of bytes", frame.log);
  }
  SecretBytes bytes;
  return frame.done(appendGlobalRandomBytesLog(size_t(count), bytes, frame.log) && encodeResult(bytes, out, frame.log));
}

bool ClsCrypt2::GenerateUuid(XString& out) {
  Crypt2Frame frame(*this, "GenerateUuid");
  return frame.done(generateRandomUuid(out.getUtf8Sb_rw()));
}

}  // namespace tolvane
