// GCM: counter mode with a tag over the cipher text and the settings' additional data, for ciphers with 16-byte blocks.
//
// Each message: set-up, the text in pieces of any size through encryptSegment or encryptBytes, then finalize. The key
// stays set up, so that a connection pays for it once. The tag is in the settings: encryption leaves 16 bytes there;
// decryption compares as many as are there (12 to 16) and returns false when they differ. Nothing that was decrypted
// may be used before that.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class LogBase;
class _qxCrypt;
class _qxCryptContext;
class _qxSymSettings;

// A whole message under an IV of 12 bytes and a cipher that was keyed, without settings: for packets, where each step
// counts. `out` may be `in`, and the tag has 16 bytes. After false nothing that was decrypted may be used.
void gcmSeal(_qxCrypt& cipher, const uint8_t* iv, const void* aad, size_t aadLength, const uint8_t* in, uint8_t* out,
             size_t length, uint8_t* tag);
bool gcmOpen(_qxCrypt& cipher, const uint8_t* iv, const void* aad, size_t aadLength, const uint8_t* in, uint8_t* out,
             size_t length, const uint8_t* tag);

bool gcm_encrypt_setup(_qxCrypt& cipher, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log);
bool gcm_decrypt_setup(_qxCrypt& cipher, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log);
bool gcm_process(_qxCrypt& cipher, _qxCryptContext& context, const uint8_t* in, size_t length, uint8_t* out,
                 bool encrypting, LogBase& log);
bool gcm_encrypt_finalize(_qxCrypt& cipher, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log);
bool gcm_decrypt_finalize(_qxCrypt& cipher, _qxCryptContext& context, _qxSymSettings& settings, LogBase& log);

}  // namespace tolvane
