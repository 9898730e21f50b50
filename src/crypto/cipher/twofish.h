// Twofish with keys of 128, 192 and 256 bits.
#pragma once
#include "crypto/cipher/block_cipher.h"

namespace tolvane {

class _qxCryptTwofish : public BlockCipher<_qxCryptTwofish> {
 public:
  _qxCryptTwofish() : BlockCipher("twofish", kCipherTwofish, 16) {}
  ~_qxCryptTwofish() override;
  // False when the key is shorter than the settings' key length.
  bool initCrypt(bool encrypt, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) override;

  void encryptOne(const uint8_t* in, uint8_t* out) const;
  void decryptOne(const uint8_t* in, uint8_t* out) const;

 private:
  uint32_t g(uint32_t x) const {
    return m_boxes[0][x & 0xFF] ^ m_boxes[1][x >> 8 & 0xFF] ^ m_boxes[2][x >> 16 & 0xFF] ^ m_boxes[3][x >> 24];
  }

  uint32_t m_boxes[4][256] = {};  // the key's S-boxes with the matrix behind them
  uint32_t m_keys[40] = {};
};

}  // namespace tolvane
