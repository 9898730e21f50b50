// Crypt2: encryption and decryption of what lies in memory.
#include "core/classes/bin_data_result.h"
#include "core/classes/cls_secure_string.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "crypto/cipher/factory.h"
#include "pki/crypt2/cls_crypt2.h"
#include "pki/crypt2/crypt2_arguments.h"
#include "pki/crypt2/password_check.h"
#include "text/char_boundary.h"

namespace tolvane {

// ---- from the settings to a cipher ----

bool ClsCrypt2::encryptBytesNew(const DataBuffer& in, DataBuffer& out, LogBase& log) {
  return crypt(Direction::Encrypt, {m_firstChunk, m_lastChunk}, in, out, log);
}

bool ClsCrypt2::decryptBytesNew(const DataBuffer& in, DataBuffer& out, LogBase& log) {
  return crypt(Direction::Decrypt, {m_firstChunk, m_lastChunk}, in, out, log);
}

bool ClsCrypt2::takesWholeMessagesOnly() const {
  return m_cipherId == kCipherPki || m_cipherId == kCipherPbes1 || m_cipherId == kCipherPbes2;
}

bool ClsCrypt2::checkIv(LogBase& log) const {
  return m_hasIv || refuse("There is no IV: the text that was given for it could not be read.", log);
}

bool ClsCrypt2::checkCipherAndKey(Direction direction, LogBase& log) const {
  if (direction == Direction::Encrypt && !checkNames(log)) return false;
  if (m_cipherId == kCipherRetiredBlowfish)
    return refuse(R"(Update your application's source code to use "blowfish2" instead of "blowfish")", log);
  if (m_symmetric.m_cipherMode == kModeGcm && (m_cipherId == kCipherChaCha || m_cipherId == kCipherArc4))
    return refuse(R"(A stream cipher has no mode "gcm". To authenticate, use ChaCha20 in mode "aead".)", log);
  if (m_cipherId == kCipherNone || takesWholeMessagesOnly()) return true;
  if (m_symmetric.m_secretKey.isEmpty())
    return refuse("No secret key has been set.  Need a secret key for symmetric encryption algorithms", log);
  const bool usesIv =
      m_cipherId == kCipherChaCha || (m_cipherId != kCipherArc4 && m_symmetric.m_cipherMode != kModeEcb);
  return !usesIv || m_run || checkIv(log);
}

bool ClsCrypt2::crypt(Direction direction, Piece piece, const DataBuffer& in, DataBuffer& out, LogBase& log) {
  const bool encrypting = direction == Direction::Encrypt;
  if (!encrypting) out.setSecureFlag(true);
  out.clear();
  if (takesWholeMessagesOnly() && !(piece.isFirst && piece.isLast))
    return refuse("This algorithm takes whole messages, not pieces. FirstChunk and LastChunk must be true.", log);
  if (m_cipherId == kCipherPki) return encrypting ? encryptPki(in, out, log) : decryptPkcs7(in, out, log);
  if (takesWholeMessagesOnly()) return cryptPbes(direction, in, out, log);
  if (m_cipherId == kCipherRetiredBlowfish) return checkCipherAndKey(direction, log);

  const LogContextExitor scope(log, encrypting ? "encryptBytesNew" : "decryptBytesNew");
  if (piece.isFirst) m_run.reset();
  if (m_cipherId == kCipherNone) {
    if (log.m_verboseLogging) log.LogData("algorithm", "none");
    return out.appendDb(in);
  }
  return encrypting ? cryptSymmetric(direction, piece, m_symmetric, in, out, log)
                    : decryptSymmetric(piece, in, out, log);
}

bool ClsCrypt2::decryptSymmetric(Piece piece, const DataBuffer& in, DataBuffer& out, LogBase& log) {
  if (piece.isFirst) m_saltedSettings.reset();
  std::string_view data = in.view();
  if (!m_run && !checkOpenSslEnc(data, log)) return refuse("Unable to decrypt OpenSSL enc encrypted data.", log);
  const uint64_t numDecrypted =
      data.size() + (m_run ? m_run->context.m_pending.getSize() + m_run->context.m_heldBack.getSize() : 0);
  _qxSymSettings& settings = m_saltedSettings ? *m_saltedSettings : m_symmetric;
  DataBuffer body;
  lend(data, body);
  if (!cryptSymmetric(Direction::Decrypt, piece, settings, body, out, log)) return false;
  const bool endsInPadding = m_saltedSettings && piece.isLast && padsWithPkcs7(m_cipherId, settings);
  if (!endsInPadding) return true;
  if (piece.isFirst && data.empty()) return refuse("The salted data ends after its header.", log);
  return checkPasswordByPadding(numDecrypted, out, log);
}

bool ClsCrypt2::cryptSymmetric(Direction direction, Piece piece, _qxSymSettings& settings, const DataBuffer& in,
                               DataBuffer& out, LogBase& log) {
  const bool encrypting = direction == Direction::Encrypt;
  // Even a message of nothing has padding, and the end of one may come alone.
  if (in.isEmpty() && !settings.isAeadMode() && !(piece.isLast && (encrypting || m_run))) return true;
  if (!checkCipherAndKey(direction, log)) return false;
  // The tag of a message in mode "aead" may follow it, as it does after pieces.
  const bool isWhole =
      piece.isFirst && piece.isLast && (settings.m_cipherMode != kModeAead || (encrypting && !m_hasPieces));
  if (isWhole) {
    if (log.m_verboseLogging) log.LogDataLong("keyLength", settings.m_keyLength);
    const auto cipher = createNewCrypt(m_cipherId);
    if (!cipher) return false;
    return encrypting ? cipher->encryptAll(settings, in, out, log) : cipher->decryptAll(settings, in, out, log);
  }
  if (!m_run && !beginRun(direction, settings, log)) return false;
  return encrypting ? m_run->cipher->encryptChunk(m_run->context, settings, piece.isLast, in, out, log)
                    : m_run->cipher->decryptChunk(m_run->context, settings, piece.isLast, in, out, log);
}

bool ClsCrypt2::beginRun(Direction direction, _qxSymSettings& settings, LogBase& log) {
  auto run = std::make_unique<Run>();
  run->cipher = createNewCrypt(m_cipherId);
  if (!run->cipher) return false;
  run->context.loadInitialIv(run->cipher->m_blockSize, settings);
  if (!run->cipher->initCrypt(direction == Direction::Encrypt, settings, &run->context, log)) return false;
  m_run = std::move(run);
  return true;
}

// ---- encrypting ----

bool ClsCrypt2::encryptText(const XString& text, XString& out, LogBase& log) {
  DataBuffer plain, encrypted;
  if (!textToBytes(text, plain, log)) return false;
  if (log.m_verboseLogging) {
    log.LogDataUint32("szInput", plain.getSize());
    logCryptDetails(plain.getSize(), log);
  }
  if (!encryptBytesNew(plain, encrypted, log)) return false;
  if (log.m_verboseLogging) log.LogDataUint32("szOutput", encrypted.getSize());
  return encodeResult(encrypted, out, log);
}

bool ClsCrypt2::EncryptBytes(const DataBuffer& data, DataBuffer& out) {
  Crypt2Frame frame(*this, "EncryptBytes");
  frame.log.LogDataUint32("numBytes", data.getSize());
  return frame.done(encryptBytesNew(data, out, frame.log));
}

bool ClsCrypt2::EncryptBytesENC(const DataBuffer& data, XString& out) {
  Crypt2Frame frame(*this, "EncryptBytesENC");
  frame.log.LogDataUint32("numBytesToEncrypt", data.getSize());
  DataBuffer encrypted;
  if (!encryptBytesNew(data, encrypted, frame.log)) return false;
  frame.log.LogDataUint32("numEncryptedBytes", encrypted.getSize());
  return frame.done(encodeResult(encrypted, out, frame.log));
}

bool ClsCrypt2::EncryptString(const XString& text, DataBuffer& out) {
  Crypt2Frame frame(*this, "EncryptString");
  DataBuffer plain;
  return frame.done(textToBytes(text, plain, frame.log) && encryptBytesNew(plain, out, frame.log));
}

bool ClsCrypt2::EncryptStringENC(const XString& text, XString& out) {
  Crypt2Frame frame(*this, "EncryptStringENC");
  return frame.done(encryptText(text, out, frame.log));
}

bool ClsCrypt2::EncryptSecureENC(ClsSecureString* text, XString& out) {
  Crypt2Frame frame(*this, "EncryptSecureENC");
  XBurnAfterUsing clear;
  return frame.done(checkObjectArg(text, frame.log) && text->getSecureString(clear, frame.log) &&
                    encryptText(clear, out, frame.log));
}

bool ClsCrypt2::EncryptEncoded(const XString& data, XString& out) {
  Crypt2Frame frame(*this, "EncryptEncoded");
  SecretBytes plain;
  DataBuffer encrypted;
  if (!decodeBinary(data, plain, false, frame.log))
    return refuse("Input string does not conform to EncodingMode", frame.log);
  return frame.done(encryptBytesNew(plain, encrypted, frame.log) && encodeResult(encrypted, out, frame.log));
}

bool ClsCrypt2::EncryptBd(ClsBinData* data) {
  Crypt2Frame frame(*this, "EncryptBd");
  SecretBytes plain;
  DataBuffer encrypted;
  return frame.done(copyBytesOf(data, plain, frame.log) && encryptBytesNew(plain, encrypted, frame.log) &&
                    replaceBytes(*data, plain, encrypted, frame.log));
}

bool ClsCrypt2::EncryptSb(ClsStringBuilder* text, ClsBinData* out) {
  Crypt2Frame frame(*this, "EncryptSb");
  if (!checkObjectArg(text, frame.log) || !checkObjectArg(out, frame.log)) return false;
  XBurnAfterUsing clear;
  DataBuffer plain, encrypted;
  return frame.done(text->GetAsString(clear) && textToBytes(clear, plain, frame.log) &&
                    encryptBytesNew(plain, encrypted, frame.log) && out->takeBytes(encrypted));
}

// ---- decrypting ----

bool ClsCrypt2::decryptedToText(const DataBuffer& plain, XString& out, LogBase& log) {
  if (m_firstChunk) m_cutLetter.secureClear();
  if (m_lastChunk && m_cutLetter.isEmpty()) return bytesToText(plain, out, log);
  SecretBytes bytes(m_cutLetter.view());
  if (!bytes.appendDb(plain)) return false;
  m_cutLetter.secureClear();
  if (!m_lastChunk) {
    const size_t whole = sizeOfWholeCharacters(uint32_t(m_charset.getCodePage()), bytes.getData(), bytes.getSize());
    if (!m_cutLetter.append(bytes.view().substr(whole))) return false;
    bytes.shorten(m_cutLetter.getSize());
  }
  return bytesToText(bytes, out, log);
}

bool ClsCrypt2::decryptText(const XString& data, XString& out, LogBase& log) {
  constexpr uint32_t kLoggedChars = 256;
  if (log.m_verboseLogging && m_cipherId != kCipherNone) log.LogDataXMax("encodedEncryptedData", data, kLoggedChars);
  DataBuffer encrypted, plain;
  if (!decodeCipherText(data, encrypted, log)) return false;
  if (log.m_verboseLogging) log.LogDataUint32("sizeAfterDecoding", encrypted.getSize());
  if (!decryptBytesNew(encrypted, plain, log)) return false;
  if (log.m_verboseLogging) {
    log.LogDataUint32("decryptedSizeInBytes", plain.getSize());
    log.LogDataLong("codePage", m_charset.getCodePage());
    logCryptDetails(plain.getSize(), log);
  }
  return decryptedToText(plain, out, log);
}

bool ClsCrypt2::DecryptBytes(const DataBuffer& data, DataBuffer& out) {
  Crypt2Frame frame(*this, "DecryptBytes");
  return frame.done(decryptBytesNew(data, out, frame.log));
}

bool ClsCrypt2::DecryptBytesENC(const XString& data, DataBuffer& out) {
  Crypt2Frame frame(*this, "DecryptBytesENC");
  DataBuffer encrypted;
  return frame.done(decodeCipherText(data, encrypted, frame.log) && decryptBytesNew(encrypted, out, frame.log));
}

bool ClsCrypt2::DecryptEncoded(const XString& data, XString& out) {
  Crypt2Frame frame(*this, "DecryptEncoded");
  DataBuffer encrypted, plain;
  return frame.done(decodeCipherText(data, encrypted, frame.log) && decryptBytesNew(encrypted, plain, frame.log) &&
                    encodeResult(plain, out, frame.log));
}

bool ClsCrypt2::DecryptString(const DataBuffer& data, XString& out) {
  Crypt2Frame frame(*this, "DecryptString");
  DataBuffer plain;
  out.clear();
  return frame.done(decryptBytesNew(data, plain, frame.log) && decryptedToText(plain, out, frame.log));
}

bool ClsCrypt2::DecryptStringENC(const XString& data, XString& out) {
  Crypt2Frame frame(*this, "DecryptStringENC");
  out.clear();
  return frame.done(decryptText(data, out, frame.log));
}

bool ClsCrypt2::DecryptSecureENC(const XString& data, ClsSecureString* out) {
  Crypt2Frame frame(*this, "DecryptSecureENC");
  XBurnAfterUsing clear;
  return frame.done(checkObjectArg(out, frame.log) && decryptText(data, clear, frame.log) &&
                    out->appendSecure(clear, frame.log));
}

bool ClsCrypt2::DecryptBd(ClsBinData* data) {
  Crypt2Frame frame(*this, "DecryptBd");
  DataBuffer encrypted, plain;
  return frame.done(copyBytesOf(data, encrypted, frame.log) && decryptBytesNew(encrypted, plain, frame.log) &&
                    replaceBytes(*data, encrypted, plain, frame.log));
}

bool ClsCrypt2::DecryptSb(ClsBinData* data, ClsStringBuilder* out) {
  Crypt2Frame frame(*this, "DecryptSb");
  DataBuffer encrypted, plain;
  XBurnAfterUsing text;
  return frame.done(checkObjectArg(out, frame.log) && copyBytesOf(data, encrypted, frame.log) &&
                    decryptBytesNew(encrypted, plain, frame.log) && decryptedToText(plain, text, frame.log) &&
                    replaceBytes(*data, encrypted, plain, frame.log) && out->Append(text));
}

}  // namespace tolvane
