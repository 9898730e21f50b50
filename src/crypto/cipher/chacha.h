// ChaCha20, alone and with Poly1305 as mode AEAD. Keys have 32 bytes, without Poly1305 also 16; 12 bytes of the IV
// count. The key stream lies in the context. An object serves one AEAD message at a time.
#pragma once
#include "crypto/cipher/cipher.h"
#include "crypto/cipher/poly1305.h"

namespace tolvane {

class _qxCryptChaCha : public _qxCrypt {
 public:
  _qxCryptChaCha() : _qxCrypt("chacha20", kCipherChaCha, 1, 64) {}
  bool initCrypt(bool encrypt, _qxSymSettings& settings, _qxCryptContext* context, LogBase& log) override;

  bool aead_encrypt_setup(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log) override;
  bool aead_encrypt_finalize(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log) override;
  bool aead_decrypt_setup(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log) override;
  bool aead_decrypt_finalize(_qxCryptContext& context, _qxSymSettings& settings, LogBase& log) override;
  bool aead_decrypt_last(_qxCryptContext& context, _qxSymSettings& settings, const uint8_t* last, uint32_t length,
                         DataBuffer& output, LogBase& log) override;

 protected:
  bool cryptStream(_qxCryptContext& context, const uint8_t* in, uint8_t* out, size_t length, bool encrypting) override;

 private:
  bool endText(_qxCryptContext& context);

  _qxPoly1305 m_mac;
  DataBuffer m_aad;
  uint64_t m_cipherBytes = 0;
  bool m_isStarted = false;  // the tag has its key and the additional data
};

}  // namespace tolvane
