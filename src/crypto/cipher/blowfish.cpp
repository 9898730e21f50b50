/*
 * Connects the Blowfish core to the cipher interface, in two variants that differ in the byte
 * order of the halves. initCrypt builds the key tables in m_core, and the block functions only
 * read them. Each reads a block as two words, lets the core change them in place and writes them
 * back in the same order.
 */
#include "crypto/cipher/blowfish.h"

#include <string.h>

#include <algorithm>

#include "core/log/log_base.h"

namespace tolvane {

template <bool isOld>
BlowfishCipher<isOld>::BlowfishCipher()
    : BlockCipher<BlowfishCipher>(isOld ? "blowfish" : "blowfish2", isOld ? kCipherOldBlowfish : kCipherBlowfish, 8) {
  m_core.reset();
}

template <bool isOld>
BlowfishCipher<isOld>::~BlowfishCipher() {
  explicit_bzero(&m_core, sizeof m_core);
}

template <bool isOld>
bool BlowfishCipher<isOld>::initCrypt(bool, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) {
  const LogContextExitor scope(log, "initCrypt_blowfish");
  uint8_t key[64];
  const size_t length = size_t(std::clamp(settings.m_keyLength / 8, 1, int(sizeof key)));
  settings.copyKey(key, length);
  // expand mixes the key into the tables, so a second key must start from the initial ones again.
  m_core.reset();
  m_core.expand(key, length);
  explicit_bzero(key, sizeof key);
  this->keyed(settings, context);
  return true;
}

template <bool isOld>
void BlowfishCipher<isOld>::encryptOne(const uint8_t* in, uint8_t* out) const {
  uint32_t left = readUint32(isOld, in), right = readUint32(isOld, in + 4);
  m_core.encrypt(left, right);
  writeHalves(isOld, left, right, out);
}

template <bool isOld>
void BlowfishCipher<isOld>::decryptOne(const uint8_t* in, uint8_t* out) const {
  uint32_t left = readUint32(isOld, in), right = readUint32(isOld, in + 4);
  m_core.decrypt(left, right);
  writeHalves(isOld, left, right, out);
}

// Each block waits for the one before it, which therefore stays in words.
template <bool isOld>
void BlowfishCipher<isOld>::cbcEncryptBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) const {
  uint32_t left = readUint32(isOld, chain), right = readUint32(isOld, chain + 4);
  for (; blocks; --blocks, in += 8, out += 8) {
    // Both words are read before the output is written, so `in` and `out` may be the same memory.
    left ^= readUint32(isOld, in), right ^= readUint32(isOld, in + 4);
    m_core.encrypt(left, right);
    writeHalves(isOld, left, right, out);
  }
  writeHalves(isOld, left, right, chain);
}

// The members are defined here and not in the header, so both variants have to be instantiated
// here.
template class BlowfishCipher<false>;
template class BlowfishCipher<true>;

}  // namespace tolvane
