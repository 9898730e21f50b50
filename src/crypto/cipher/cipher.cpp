/*
 * Holds the parts that the ciphers share apart from the encryption itself: the settings with key
 * and IV, and the running state of a stream. An IV is kept as a block of 16 bytes together with
 * its given length, because the chaining modes want a full block and GCM the exact bytes.
 * loadInitialIv carries it from the settings into the context, where it becomes the start of the
 * chain.
 */
#include "crypto/cipher/cipher.h"

#include <string.h>

#include <algorithm>
#include <atomic>

#include "core/string/string_buffer.h"
#include "crypto/block16.h"
#include "crypto/password/password_key.h"

namespace tolvane {

// --- Settings -------------------------------------------------------------------------------------------------------

_qxSymSettings::_qxSymSettings() {
  m_secretKey.setSecureFlag(true);
  m_iv.setSecureFlag(true);
  // Left to themselves, buffers start large; wiping that would take longer than to encrypt a short message.
  m_secretKey.ensureBuffer(64);
  m_iv.ensureBuffer(16);
  m_authTag.ensureBuffer(16);
}

void _qxSymSettings::setIVBytes(const uint8_t* iv, uint32_t length) {
  m_wholeIv.clear();
  if (!iv || !m_iv.ensureBuffer(16)) return m_iv.clear();
  m_ivLength = length;
  m_iv.setDataSize(16);
  // An IV of 12 bytes is stored with four zeros behind it and the length 12. One of 20 leaves its
  // first 16 bytes here and goes whole into m_wholeIv.
  storeBlock(m_iv.getData(), length < 16 ? loadShortBlock(iv, length) : loadBlock(iv));
  if (length > 16) m_wholeIv.append(iv, length);
}

void _qxSymSettings::noticeIv() {
  const auto iv = m_iv.view();
  // A block of nothing but zeros counts as no IV.
  if (m_ivLength == 0 && iv.find_first_not_of('\0') != iv.npos) m_ivLength = m_iv.getSize();
}

std::string_view _qxSymSettings::gcmIv() const {
  // Uses the long form only if it is complete. The result points into the settings and lasts until
  // their buffers change.
  return (m_ivLength > 16 && m_wholeIv.getSize() == m_ivLength ? m_wholeIv : m_iv).view().substr(0, m_ivLength);
}

void _qxSymSettings::setKeyFromPassword(const char* password) { passwordToKey32Sz(password, m_secretKey); }

// AES and Twofish round up, so 160 becomes 192. Blowfish rounds down to whole bytes between 32 and
// 448, so 100 becomes 96. DES drops to the next lower size, 128 to 112, but never below 56. Other
// ciphers keep the number as given.
int _qxSymSettings::setKeyLength(int bits, int cipherId) {
  switch (cipherId) {
    case kCipherAes:
    case kCipherTwofish:
      bits = bits <= 128 ? 128 : bits <= 192 ? 192 : 256;
      break;
    case kCipherOldBlowfish:
    case kCipherBlowfish:
      bits = std::max(std::min(bits, 448) / 8 * 8, 32);
      break;
    case kCipherDes:
    case kCipherDes2:
      bits = bits < 112 ? 56 : bits < 168 ? 112 : 168;
      break;
  }
  return std::atomic_ref(m_keyLength) = bits;  // a script may be reading KeyLength
}

void _qxSymSettings::copyKey(uint8_t* out, size_t n) const {
  const size_t have = std::min<size_t>(n, m_secretKey.getSize());
  if (have) memcpy(out, m_secretKey.getData(), have);
  memset(out + have, 0, n - have);
}

// --- Running state --------------------------------------------------------------------------------------------------

void CtrModeContext::setCounter(const uint8_t* iv, uint32_t length) {
  if (iv) memcpy(m_counter, iv, std::min(length, 16u));
  memset(m_keystream, 0, sizeof m_keystream);
  // Forces a new block, so nothing left of the old key stream is used.
  m_position = 0;
}

_qxCryptContext::_qxCryptContext() {
  m_pending.setSecureFlag(true);
  m_heldBack.setSecureFlag(true);
}

_qxCryptContext::~_qxCryptContext() {
  // A plain memset on a dying object could be optimized away.
  explicit_bzero(m_chain, sizeof m_chain);
  explicit_bzero(&m_ctr, sizeof m_ctr);
  explicit_bzero(&m_gcm, sizeof m_gcm);
  explicit_bzero(m_chacha, sizeof m_chacha);
  explicit_bzero(&m_arc4, sizeof m_arc4);
}

void _qxCryptContext::loadInitialIv(uint32_t blockSize, _qxSymSettings& settings) {
  if (blockSize != 8 && blockSize != 16) return;
  // Must come before the zeros are added, or an IV of 12 bytes put in directly would be noted as
  // 16.
  settings.noticeIv();
  const uint32_t have = settings.m_iv.getSize();
  if (have < blockSize && !settings.m_iv.appendCharN(0, blockSize - have)) return;
  memcpy(m_chain, settings.m_iv.getData(), blockSize);
}

}  // namespace tolvane
