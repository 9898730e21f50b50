#include "crypto/keys/key_cipher.h"

#include "core/log/refuse.h"
#include "crypto/cipher/factory.h"

namespace tolvane {

static bool crypt(const KeyCipher& kind, bool encrypting, std::string_view key, std::string_view iv,
                  const DataBuffer& in, DataBuffer& out, LogBase& log) {
  out.clear();
  const auto cipher = createNewCrypt(kind.id);
  if (!cipher) {
    log.LogError("Unknown cipher.");
    log.LogDataLong("encAlgId", kind.id);
    return false;
  }
  _qxSymSettings settings;
  settings.m_cipherMode = kind.mode == KeyCipher::kCfb ? kModeCfb : kind.mode == KeyCipher::kCtr ? kModeCtr : kModeCbc;
  settings.m_secretKey.append(key.substr(0, kind.keyBytes));
  settings.setKeyLength(int(kind.keyBytes * 8), kind.id);
  settings.m_rc2EffectiveKeyLength = kind.keyBytes * 8;
  settings.setIVBytes(reinterpret_cast<const uint8_t*>(iv.data()), uint32_t(iv.size()));
  if (kind.mode != KeyCipher::kBareCbc)
    return encrypting ? cipher->encryptAll(settings, in, out, log) : cipher->decryptAll(settings, in, out, log);

  _qxCryptContext context;
  if (!cipher->initCrypt(encrypting, settings, &context, log)) return false;
  context.loadInitialIv(cipher->m_blockSize, settings);
  return encrypting ? cipher->encryptSegment(&context, settings, in.getData(), in.getSize(), out, log)
                    : cipher->decryptSegment(&context, settings, in.getData(), in.getSize(), out, log);
}

bool KeyCipher::encrypt(std::string_view key, std::string_view iv, const DataBuffer& in, DataBuffer& out,
                        LogBase& log) const {
  return crypt(*this, true, key, iv, in, out, log);
}

bool KeyCipher::decrypt(std::string_view key, std::string_view iv, const DataBuffer& in, DataBuffer& out,
                        LogBase& log) const {
  return crypt(*this, false, key, iv, in, out, log) && (mode != kPaddedCbc || checkPaddingWasRemoved(in, out, log));
}

bool checkPaddingWasRemoved(const DataBuffer& cipherText, DataBuffer& plainText, LogBase& log) {
  if (plainText.getSize() < cipherText.getSize()) return true;
  plainText.secureClear();
  return refuse("The decrypted data has no valid padding.", log);
}

}  // namespace tolvane
