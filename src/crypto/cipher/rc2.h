// RC2. The key has up to 128 bytes; how many bits of it count is a setting of its own, which peers must agree on.
#pragma once
#include "crypto/cipher/block_cipher.h"

namespace tolvane {

class _qxCryptRc2 : public BlockCipher<_qxCryptRc2> {
 public:
  _qxCryptRc2() : BlockCipher("rc2", kCipherRc2, 8) {}
  ~_qxCryptRc2() override;
  bool initCrypt(bool encrypt, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) override;

  void encryptOne(const uint8_t* in, uint8_t* out) const;
  void decryptOne(const uint8_t* in, uint8_t* out) const;

 private:
  uint16_t m_key[64] = {};
};

// In an AlgorithmIdentifier the effective key length is a "version". Numbers without a counterpart stand for
// themselves.
uint32_t rc2VersionOfBits(uint32_t bits);
uint32_t rc2BitsOfVersion(uint32_t version);

}  // namespace tolvane
