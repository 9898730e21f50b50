// DES and triple DES. The settings' key length chooses: from 168 bits on three keys, from 112 on two, below that one.
#pragma once
#include "crypto/cipher/block_cipher.h"

namespace tolvane {

class _qxCryptDes : public BlockCipher<_qxCryptDes> {
 public:
  _qxCryptDes() : BlockCipher("des", kCipherDes, 8) {}
  ~_qxCryptDes() override;
  bool initCrypt(bool encrypt, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) override;

  void encryptOne(const uint8_t* in, uint8_t* out) const { run(m_encrypting, in, out); }
  void decryptOne(const uint8_t* in, uint8_t* out) const { run(m_decrypting, in, out); }

  struct RoundKey {
    uint32_t even, odd;  // six bits in each byte, for the S-boxes 2, 4, 6, 8 and 1, 3, 5, 7
  };

 private:
  void run(const RoundKey* keys, const uint8_t* in, uint8_t* out) const;

  RoundKey m_encrypting[48] = {}, m_decrypting[48] = {};
  int m_passes = 1;  // 3 for triple DES
};

}  // namespace tolvane
