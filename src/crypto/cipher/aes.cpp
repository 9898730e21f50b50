/*
 * Encrypts and decrypts runs of AES blocks, and builds on them GCM for a message in memory and the
 * wrapping of one key under another. initCrypt must come first, because the block functions work
 * with the m_key it sets. Where m_key.fast is set, the chained and counter modes go to its
 * routines, otherwise to those of the base class. The GCM functions make their own settings and
 * context for each call and go through key, setup, one segment and finalize in that order; the tag
 * travels in the settings. Key wrap needs single blocks only, and unwrapping undoes its steps from
 * the last to the first.
 */
#include "crypto/cipher/aes.h"

#include <string.h>

#include <algorithm>

#include "core/bytes/byte_order.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "crypto/cipher/aes_x86.h"
#include "crypto/cipher/gcm.h"

namespace tolvane {

// --- The cipher -----------------------------------------------------------------------------------------------------

bool _qxCryptAes2::initCrypt(bool, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) {
  // The direction isn't read, since one m_key serves both; wrapKey can therefore pass true for
  // unwrapping as well. It also passes a null context.
  const LogContextExitor scope(log, "initCrypt_aes2");
  const int bits = settings.setKeyLength(settings.m_keyLength, kCipherAes);
  uint8_t key[32];
  settings.copyKey(key, sizeof key);
  m_key.set(key, bits);
  explicit_bzero(key, sizeof key);
  keyed(settings, context);
  return true;
}

void _qxCryptAes2::encryptBlocks(const uint8_t* in, uint8_t* out, size_t blocks) const {
  m_key.encrypt(in, out, blocks);
}

void _qxCryptAes2::decryptBlocks(const uint8_t* in, uint8_t* out, size_t blocks) const {
  m_key.decrypt(in, out, blocks);
}

void _qxCryptAes2::cbcEncryptBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) const {
  // The fallback must name _qxCrypt: without it the call would come back to this function and
  // never end. The same holds for the three functions below.
  m_key.fast ? m_key.fast->cbcEncrypt(m_key, chain, in, out, blocks)
             : _qxCrypt::cbcEncryptBlocks(chain, in, out, blocks);
}

void _qxCryptAes2::cbcDecryptBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) const {
  m_key.fast ? m_key.fast->cbcDecrypt(m_key, chain, in, out, blocks)
             : _qxCrypt::cbcDecryptBlocks(chain, in, out, blocks);
}

void _qxCryptAes2::ctr32Blocks(uint8_t* counter, const uint8_t* in, uint8_t* out, size_t blocks) const {
  m_key.fast ? m_key.fast->ctr32(m_key, counter, in, out, blocks) : _qxCrypt::ctr32Blocks(counter, in, out, blocks);
}

void _qxCryptAes2::gcmBlocks(GcmContext& gcm, const uint8_t* in, uint8_t* out, size_t blocks, bool encrypting) const {
  if (!m_key.fast) return _qxCrypt::gcmBlocks(gcm, in, out, blocks, encrypting);
  (encrypting ? m_key.fast->gcmEncrypt : m_key.fast->gcmDecrypt)(m_key, m_hashKey, gcm.m_hash, gcm.m_counter, in, out,
                                                                 blocks);
}

// --- GCM ------------------------------------------------------------------------------------------------------------

static void gcmSettings(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad, _qxSymSettings& settings) {
  settings.m_cipherMode = kModeGcm;
  // The cap equals the key buffer in initCrypt, and applied before the multiplication it keeps the
  // number of bits far inside int32_t.
  settings.m_keyLength = int32_t(std::min(key.getSize(), 32u) * 8);
  settings.m_secretKey.appendDb(key);
  settings.setIV(iv);
  settings.m_aad.appendDb(aad);
}

bool aesGcmEncrypt(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad, const DataBuffer& plainText,
                   DataBuffer& cipherText, DataBuffer& tag, LogBase& log) {
  // The outputs are emptied before the inputs are read, so neither may be the same buffer as an
  // input. tag stays empty unless finalize succeeds.
  cipherText.clear();
  tag.clear();
  _qxCryptAes2 aes;
  _qxSymSettings settings;
  _qxCryptContext context;
  gcmSettings(key, iv, aad, settings);
  if (!aes.initCrypt(true, settings, &context, log)) return false;
  if (!gcm_encrypt_setup(aes, context, settings, log)) return refuse("gcm_encrypt_setup failed.", log);
  if (!aes.encryptSegment(&context, settings, plainText.getData(), plainText.getSize(), cipherText, log))
    return refuse("AES GCM encryption failed.", log);
  if (!gcm_encrypt_finalize(aes, context, settings, log)) return refuse("AES GCM encrypt finalize failed.", log);
  return tag.appendDb(settings.m_authTag);
}

bool aesGcmDecrypt(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad, const DataBuffer& cipherText,
                   const DataBuffer& expectedTag, DataBuffer& plainText, LogBase& log) {
  const LogContextExitor scope(log, "aesGcmDecrypt");
  plainText.clear();
  if (expectedTag.isEmpty()) return refuse("Expected auth tag is empty.", log);
  _qxCryptAes2 aes;
  _qxSymSettings settings;
  _qxCryptContext context;
  gcmSettings(key, iv, aad, settings);
  // The expected tag reaches gcm_decrypt_finalize only through the settings.
  settings.m_authTag.appendDb(expectedTag);
  if (!aes.initCrypt(false, settings, &context, log)) return false;
  if (!gcm_decrypt_setup(aes, context, settings, log)) return refuse("gcm_decrypt_setup failed.", log);
  if (!aes.decryptSegment(&context, settings, cipherText.getData(), cipherText.getSize(), plainText, log))
    return refuse("AES GCM decryption failed.", log);
  if (gcm_decrypt_finalize(aes, context, settings, log)) return true;
  // decryptSegment has written the text before the tag could be checked, so what fails the check
  // is wiped here and doesn't reach the caller.
  plainText.secureClear();
  return refuse("AES GCM decrypt finalize failed.", log);
}

// --- Key wrap -------------------------------------------------------------------------------------------------------

static constexpr uint64_t kWrapCheck = 0xA6A6A6A6A6A6A6A6;

static bool wrapKey(const DataBuffer& kek, _qxCryptAes2& aes, LogBase& log) {
  _qxSymSettings settings;
  settings.m_keyLength = int32_t(std::min(kek.getSize(), 32u) * 8);
  settings.m_secretKey.appendDb(kek);
  return aes.initCrypt(true, settings, nullptr, log);
}

static bool checkWrapLength(const DataBuffer& data, uint32_t least, LogBase& log) {
  // The loops below work on pieces of 8 bytes, and a shorter rest at the end would be copied
  // without being encrypted. Wrapping asks for at least one piece, unwrapping for the check value
  // and one piece.
  if (data.getSize() >= least && data.getSize() % 8 == 0) return true;
  log.LogError("Key data must be a multiple of 8 bytes in length.");
  log.LogDataUint32("keyDataLen", data.getSize());
  return false;
}

bool isAesKeyLength(uint32_t bytes) { return bytes == 16 || bytes == 24 || bytes == 32; }

// A key of another length is filled with zeros or cut, and so are those under which older data was wrapped.
bool aesKeyWrap(const DataBuffer& kek, const DataBuffer& keyData, DataBuffer& wrapped, LogBase& log) {
  wrapped.clear();
  if (!isAesKeyLength(kek.getSize()))
    return refuse("The key that wraps must have 16, 24 or 32 bytes.", "numBytes", kek.getSize(), log);
  _qxCryptAes2 aes;
  if (!wrapKey(kek, aes, log) || !checkWrapLength(keyData, 8, log)) return false;
  // The bytes of kWrapCheck are all equal, so its copy from memory is the same in either byte
  // order.
  if (!wrapped.append(&kWrapCheck, 8) || !wrapped.appendDb(keyData)) return false;
  const uint64_t n = keyData.getSize() / 8;
  // Taken after both appends, as these may move the buffer; the pieces are then encrypted in
  // place.
  uint8_t* const out = wrapped.getData();
  uint8_t block[16];
  memcpy(block, out, 8);
  // Six rounds over the n pieces in a single count, which also goes into the block and so makes
  // each step differ. With n = 2, t runs from 1 to 12 and r lies at offsets 8, 16, 8, 16 and so
  // on. Offset 0 is left for the first half of block, which is handed from step to step and stored
  // last.
  for (uint64_t t = 1; t <= 6 * n; ++t) {
    uint8_t* const r = out + 8 * ((t - 1) % n + 1);
    memcpy(block + 8, r, 8);
    aes.encryptBlock(block, block);
    writeUint64(false, readUint64(false, block) ^ t, block);
    memcpy(r, block + 8, 8);
  }
  memcpy(out, block, 8);
  explicit_bzero(block, sizeof block);
  return true;
}

bool aesKeyUnwrap(const DataBuffer& kek, const DataBuffer& wrapped, DataBuffer& keyData, LogBase& log) {
  keyData.clear();
  _qxCryptAes2 aes;
  if (!wrapKey(kek, aes, log) || !checkWrapLength(wrapped, 16, log)) return false;
  if (!keyData.append(wrapped.getData() + 8, wrapped.getSize() - 8)) return false;
  const uint64_t n = keyData.getSize() / 8;
  uint8_t* const out = keyData.getData();
  uint8_t block[16];
  memcpy(block, wrapped.getData(), 8);
  // Each step of aesKeyWrap backwards: t was mixed in after the encryption, so it is taken out
  // before the decryption. keyData has no check value in front, so with n = 2 the offsets run 8,
  // 0, 8, 0, from t = 12 down to 1.
  for (uint64_t t = 6 * n; t; --t) {
    uint8_t* const r = out + 8 * ((t - 1) % n);
    writeUint64(false, readUint64(false, block) ^ t, block);
    memcpy(block + 8, r, 8);
    aes.decryptBlock(block, block);
    memcpy(r, block + 8, 8);
  }
  // With the right key and unchanged data the first half is back at kWrapCheck. Damaged data end
  // in the same refusal as a wrong key, and keyData, already overwritten with the result, is
  // wiped.
  const bool isRight = constantTimeEquals(block, 8, &kWrapCheck, 8);
  explicit_bzero(block, sizeof block);
  if (isRight) return true;
  keyData.secureClear();
  return refuse("KEK is not the correct key.", log);
}

// --- Byte runs under a password or key ------------------------------------------------------------------------------

}  // namespace tolvane
