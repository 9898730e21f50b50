// AES as a cipher of the common interface, and the operations that are built on AES alone. The functions use nothing
// but their arguments; any thread may call them.
#pragma once
#include "crypto/cipher/aes_core.h"
#include "crypto/cipher/cipher.h"

namespace tolvane {

class _qxCryptAes2 : public _qxCrypt {
 public:
  _qxCryptAes2() : _qxCrypt("aes", kCipherAes, 16, 16) {}
  bool initCrypt(bool encrypt, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) override;

  void encryptBlocks(const uint8_t* in, uint8_t* out, size_t blocks) const override;
  void decryptBlocks(const uint8_t* in, uint8_t* out, size_t blocks) const override;
  void cbcEncryptBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) const override;
  void cbcDecryptBlocks(uint8_t* chain, const uint8_t* in, uint8_t* out, size_t blocks) const override;
  void ctr32Blocks(uint8_t* counter, const uint8_t* in, uint8_t* out, size_t blocks) const override;
  void gcmBlocks(GcmContext& gcm, const uint8_t* in, uint8_t* out, size_t blocks, bool encrypting) const override;

 private:
  AesKey m_key;
};

// The functions here would fill up a key of another length with zeros.
bool isAesKeyLength(uint32_t bytes);

// GCM. The tag has 16 bytes; decryption takes 12 to 16, and leaves no plain text when the tag is wrong.
bool aesGcmEncrypt(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad, const DataBuffer& plainText,
                   DataBuffer& cipherText, DataBuffer& tag, LogBase& log);
bool aesGcmDecrypt(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad, const DataBuffer& cipherText,
                   const DataBuffer& expectedTag, DataBuffer& plainText, LogBase& log);

// Keys encrypted under a key (RFC 3394), in multiples of 8 bytes. A wrong key leaves nothing in keyData.
bool aesKeyWrap(const DataBuffer& kek, const DataBuffer& keyData, DataBuffer& wrapped, LogBase& log);
bool aesKeyUnwrap(const DataBuffer& kek, const DataBuffer& wrapped, DataBuffer& keyData, LogBase& log);

}  // namespace tolvane
