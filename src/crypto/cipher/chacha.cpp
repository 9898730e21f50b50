#include "crypto/cipher/chacha.h"

#include <string.h>

#include <algorithm>

#include "core/cstring.h"
#include "core/refuse.h"
#include "crypto/cipher/chacha_core.h"
#include "crypto/cipher/modes.h"

namespace tolvane {

bool _qxCryptChaCha::initCrypt(bool, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) {
  const LogContextExitor scope(log, "initCrypt_chacha20");
  if (settings.m_cipherMode == kModeAead) settings.m_initialCount = 1;  // block 0 is the key of the tag
  if (!context) return refuse("chacha20 needs context for initialization.", log);
  const uint32_t keyBytes = settings.m_secretKey.getSize();
  if (keyBytes != 16 && keyBytes != 32) return refuse("ChaCha20 needs 256-bit or 128-bit secret key.", log);
  if (settings.m_iv.getSize() < 12) return refuse("ChaCha20 needs an 12-byte IV.", log);
  chachaSetKey(context->m_chacha, settings.m_secretKey.getData(), keyBytes);
  context->m_chacha[12] = settings.m_initialCount;
  memcpy(context->m_chacha + 13, settings.m_iv.getData(), 12);
  keyed(settings, context);
  return true;
}

_qxCryptChaCha::~_qxCryptChaCha() { explicit_bzero(m_ahead, sizeof m_ahead); }

bool _qxCryptChaCha::cryptStream(_qxCryptContext& context, const uint8_t* in, uint8_t* out, size_t length,
                                 bool encrypting) {
  if (context.m_message != MessageState::Begun) {
    chachaXor(context.m_chacha, in, out, length);
    return true;
  }
  const bool isFirst = m_cipherBytes == 0;
  m_cipherBytes += length;
  size_t n = isFirst ? std::min(length, m_aheadBytes - 64) : 0;
  if (n) {
    if (!encrypting) m_mac.update(in, n);
    xorBytes(out, in, m_ahead + 64, n);
    if (encrypting) m_mac.update(out, n);
    context.m_chacha[12] += uint32_t((n + 63) / 64);
  }
  constexpr size_t step = 8192;  // stays in the first cache between the two passes
  for (in += n, out += n, length -= n; length; length -= n, in += n, out += n) {
    n = std::min(length, step);
    if (!encrypting) m_mac.update(in, n);
    chachaXor(context.m_chacha, in, out, n);
    if (encrypting) m_mac.update(out, n);
  }
  return true;
}

bool _qxCryptChaCha::aead_encrypt_setup(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  if (settings.m_keyLength != 256 || settings.m_secretKey.getSize() != 32)
    return refuse("chacha20_poly1305_aead key must be 256-bits.", log);
  settings.m_initialCount = 0;
  if (settings.m_iv.getSize() < 12) {
    log.LogError("initAeadState failed.");
    log.LogDataUint32("secretKeySize", settings.m_secretKey.getSize());
    log.LogDataUint32("ivSize", settings.m_iv.getSize());
    return false;
  }
  uint32_t state[16];
  chachaSetKey(state, settings.m_secretKey.getData(), 32);
  state[12] = 0;
  memcpy(state + 13, settings.m_iv.getData(), 12);
  m_aheadBytes = chachaStep();
  memset(m_ahead, 0, m_aheadBytes);
  chachaXor(state, m_ahead, m_ahead, m_aheadBytes);
  m_mac.init(m_ahead);
  state[12] = 1;
  memcpy(context.m_chacha, state, sizeof state);
  explicit_bzero(state, sizeof state);
  static constexpr uint8_t zeros[16] = {};
  const uint32_t aadBytes = settings.m_aad.getSize();
  m_mac.update(settings.m_aad.getData(), aadBytes);
  m_mac.update(zeros, -aadBytes % 16);
  m_cipherBytes = 0;
  context.m_message = MessageState::Begun;
  return true;
}

bool _qxCryptChaCha::aead_decrypt_setup(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  return aead_encrypt_setup(context, settings, log);
}

void _qxCryptChaCha::finish(_qxPoly1305 mac, uint64_t cipherBytes, const _qxSymSettings& settings, uint8_t* tag) const {
  static constexpr uint8_t zeros[16] = {};
  const uint64_t lengths[2] = {settings.m_aad.getSize(), cipherBytes};
  mac.update(zeros, -cipherBytes % 16);
  mac.update(lengths, sizeof lengths);
  mac.finish(tag);
}

bool _qxCryptChaCha::aead_encrypt_finalize(_qxCryptContext& context, _qxSymSettings& settings, LogBase&) {
  if (context.m_message != MessageState::Begun) return false;
  context.m_message = MessageState::Ended;
  uint8_t tag[16];
  finish(m_mac, m_cipherBytes, settings, tag);
  settings.m_authTag.clear();
  return settings.m_authTag.append(tag, sizeof tag);
}

static bool wrongTag(const _qxSymSettings& settings, LogBase& log) {
  log.LogError("AEAD chacha20_poly1305 decrypt authentication tag not equal to the expected value.");
  log.LogDataHexDb("expectedTag", settings.m_authTag);
  return false;
}

bool _qxCryptChaCha::aead_decrypt_finalize(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log) {
  if (context.m_message != MessageState::Begun) return false;
  context.m_message = MessageState::Ended;
  uint8_t tag[16];
  finish(m_mac, m_cipherBytes, settings, tag);
  const bool same = constantTimeEquals(tag, 16, settings.m_authTag.getData(), settings.m_authTag.getSize());
  explicit_bzero(tag, sizeof tag);
  return same || wrongTag(settings, log);
}

// The tag may follow the cipher text or lie in the settings. It is checked before anything is decrypted.
bool _qxCryptChaCha::aead_decrypt_last(_qxCryptContext& context, _qxSymSettings& settings, const uint8_t* last,
                                       uint32_t length, DataBuffer& output, LogBase& log) {
  if (context.m_message != MessageState::Begun) return false;
  context.m_message = MessageState::Ended;
  const auto fits = [&](uint32_t textLength, const uint8_t* expected, uint32_t expectedLength) {
    _qxPoly1305 mac = m_mac;
    mac.update(last, textLength);
    uint8_t tag[16];
    finish(mac, m_cipherBytes + textLength, settings, tag);
    const bool same = constantTimeEquals(tag, 16, expected, expectedLength);
    explicit_bzero(tag, sizeof tag);
    return same;
  };
  if (length >= 16 && fits(length - 16, last + length - 16, 16)) {
    length -= 16;
  } else if (!fits(length, settings.m_authTag.getData(), settings.m_authTag.getSize())) {
    return wrongTag(settings, log);
  }
  uint8_t* out = output.getAppendPtr(length);
  if (!out) return false;
  chachaXor(context.m_chacha, last, out, length);
  return length == 0 || output.addToSize(length);
}

}  // namespace tolvane
