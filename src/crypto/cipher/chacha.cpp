/*
 * Runs ChaCha20 as a bare stream or, with Poly1305, as an authenticated message over one context.
 * initCrypt loads key, counter and nonce into the state; a setup call begins a message,
 * cryptStream passes its pieces through cipher and tag, and a finalize call makes or compares the
 * tag. The context carries the key stream and the stage of the message, while the object holds the
 * tag's sum, the additional data and the byte count, so the two belong together until the message
 * ends.
 */
#include "crypto/cipher/chacha.h"

#include <string.h>

#include <algorithm>
#include <atomic>

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "crypto/cipher/chacha_core.h"
#include "crypto/cipher/chacha_poly1305.h"

namespace tolvane {

bool _qxCryptChaCha::initCrypt(bool, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) {
  const LogContextExitor scope(log, "initCrypt_chacha20");
  // Block 0 is the key of the tag. A script may be reading InitialCount.
  if (settings.m_cipherMode == kModeAead) std::atomic_ref(settings.m_initialCount) = 1;
  if (!context) return refuse("chacha20 needs context for initialization.", log);
  const uint32_t keyBytes = settings.m_secretKey.getSize();
  if (keyBytes != 16 && keyBytes != 32) return refuse("ChaCha20 needs 256-bit or 128-bit secret key.", log);
  if (settings.m_iv.getSize() < 12) return refuse("ChaCha20 needs an 12-byte IV.", log);
  chachaSetKey(context->m_chacha, settings.m_secretKey.getData(), keyBytes);
  // Word 12 is the number of the first block, words 13 to 15 are the nonce. After setIVBytes the
  // IV buffer holds 16 bytes, so the last four are left out here.
  context->m_chacha[12] = settings.m_initialCount;
  memcpy(context->m_chacha + 13, settings.m_iv.getData(), 12);
  keyed(settings, context);
  return true;
}

bool _qxCryptChaCha::cryptStream(_qxCryptContext& context, const uint8_t* in, uint8_t* out, size_t length,
                                 bool encrypting) {
  // Outside a begun message there is no tag to feed. A piece of 100 bytes uses up two blocks, and
  // the next piece starts with the third.
  if (context.m_message != MessageState::Begun) {
    chachaXor(context.m_chacha, in, out, length);
    return true;
  }
  m_cipherBytes += length;
  size_t n = 0;
  if (!m_isStarted) {
    // The tag's key comes from the same run of the key stream as the first text, so this waits for
    // the first piece. chachaStart may serve only a part of it; n is where chachaGoOn takes over.
    n = chachaStart(context.m_chacha, m_mac, m_aad.getData(), m_aad.getSize(), in, out, length, encrypting);
    m_isStarted = true;
  }
  chachaGoOn(context.m_chacha, m_mac, in + n, out + n, length - n, encrypting);
  return true;
}

bool _qxCryptChaCha::aead_encrypt_setup(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  if (settings.m_keyLength != 256 || settings.m_secretKey.getSize() != 32)
    return refuse("chacha20_poly1305_aead key must be 256-bits.", log);
  std::atomic_ref(settings.m_initialCount) = 0;
  if (settings.m_iv.getSize() < 12) {
    log.LogError("initAeadState failed.");
    log.LogDataUint32("secretKeySize", settings.m_secretKey.getSize());
    log.LogDataUint32("ivSize", settings.m_iv.getSize());
    return false;
  }
  chachaSetKey(context.m_chacha, settings.m_secretKey.getData(), 32);
  context.m_chacha[12] = 0;
  memcpy(context.m_chacha + 13, settings.m_iv.getData(), 12);
  m_aad.clear();
  // A copy, because the data is hashed only when the first piece or the end arrives, and its
  // length is needed once more for the tag.
  if (!m_aad.appendDb(settings.m_aad)) return false;
  m_isStarted = false;
  m_cipherBytes = 0;
  context.m_message = MessageState::Begun;
  return true;
}

bool _qxCryptChaCha::aead_decrypt_setup(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  // The key stream is the same in both directions; only the flag given to cryptStream decides
  // which side is hashed.
  return aead_encrypt_setup(context, settings, log);
}

// False when no message was begun.
bool _qxCryptChaCha::endText(_qxCryptContext& context) {
  if (context.m_message != MessageState::Begun) return false;
  // From here on a second finalize fails, and the tag can no longer change through cryptStream.
  context.m_message = MessageState::Ended;
  // A message without text still has a tag over its additional data. With length 0 this leaves the
  // counter at 1, where aead_decrypt_last then begins its text.
  if (!m_isStarted) {
    chachaStart(context.m_chacha, m_mac, m_aad.getData(), m_aad.getSize(), nullptr, nullptr, 0, true);
    m_isStarted = true;
  }
  return true;
}

bool _qxCryptChaCha::aead_encrypt_finalize(_qxCryptContext& context, _qxSymSettings& settings, LogBase&) {
  if (!endText(context)) return false;
  uint8_t tag[16];
  chachaFinish(m_mac, m_aad.getSize(), m_cipherBytes, tag);
  settings.m_authTag.clear();
  return settings.m_authTag.append(tag, sizeof tag);
}

static bool wrongTag(const _qxSymSettings& settings, LogBase& log) {
  log.LogError("AEAD chacha20_poly1305 decrypt authentication tag not equal to the expected value.");
  log.LogDataHexDb("expectedTag", settings.m_authTag);
  return false;
}

bool _qxCryptChaCha::aead_decrypt_finalize(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  if (!endText(context)) return false;
  uint8_t tag[16];
  chachaFinish(m_mac, m_aad.getSize(), m_cipherBytes, tag);
  const bool same = constantTimeEquals(tag, 16, settings.m_authTag.getData(), settings.m_authTag.getSize());
  // For a rejected message this is the tag that would have been accepted, so it must not stay on
  // the stack.
  explicit_bzero(tag, sizeof tag);
  return same || wrongTag(settings, log);
}

// The tag may follow the cipher text or lie in the settings. It is checked before anything is decrypted.
bool _qxCryptChaCha::aead_decrypt_last(_qxCryptContext& context, _qxSymSettings& settings, const uint8_t* last,
                                       uint32_t length, DataBuffer& output, LogBase& log) {
  if (!endText(context)) return false;
  const auto fits = [&](uint32_t textLength, const uint8_t* expected, uint32_t expectedLength) {
    // Works on a copy of the sum, since a first guess that fails must leave m_mac as it was for
    // the second.
    _qxPoly1305 mac = m_mac;
    mac.update(last, textLength);
    uint8_t tag[16];
    chachaFinish(mac, m_aad.getSize(), m_cipherBytes + textLength, tag);
    const bool same = constantTimeEquals(tag, 16, expected, expectedLength);
    explicit_bzero(tag, sizeof tag);
    return same;
  };
  // Of 116 bytes, the first try takes 100 as text and 16 as tag. If that does not fit, all 116 are
  // text and the tag is the one in the settings.
  if (length >= 16 && fits(length - 16, last + length - 16, 16)) {
    length -= 16;
  } else if (!fits(length, settings.m_authTag.getData(), settings.m_authTag.getSize())) {
    return wrongTag(settings, log);
  }
  // The output's size grows only after the text has been written into the reserved space.
  uint8_t* out = output.getAppendPtr(length);
  if (!out) return false;
  chachaXor(context.m_chacha, last, out, length);
  return length == 0 || output.addToSize(length);
}

}  // namespace tolvane
