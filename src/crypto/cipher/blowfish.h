// Blowfish, and the same cipher with the bytes of each half of a block in the old order. The old one knows no mode but
// ECB.
#pragma once
#include "crypto/cipher/block_cipher.h"
#include "crypto/cipher/blowfish_core.h"

namespace tolvane {

template <bool isOld>
class BlowfishCipher final : public BlockCipher<BlowfishCipher<isOld>> {
 public:
  BlowfishCipher();
  ~BlowfishCipher() override;
  bool initCrypt(bool encrypt, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) override;

  void encryptOne(const uint8_t* in, uint8_t* out) const;
  void decryptOne(const uint8_t* in, uint8_t* out) const;
  void cbcEncryptBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) const override;

 private:
  BlowfishCore m_core;
};

using _qxCryptBlowfish = BlowfishCipher<false>;
using _qxCryptOldBlowfish = BlowfishCipher<true>;

}  // namespace tolvane
