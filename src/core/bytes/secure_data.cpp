/*
 * Keeps secrets as AES ciphertext and decrypts them into the caller's buffer on request, with a
 * key that the caller passes each time. The text class hands its bytes to the byte class, and both
 * directions end in runAes. Empty ciphertext stands for no secret, so reading asks for that before
 * it needs a key.
 */
#include "core/bytes/secure_data.h"

#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "crypto/cipher/factory.h"
#include "crypto/random/random.h"

namespace tolvane {

static constexpr uint32_t kKeyBytes = 32;

static bool runAes(bool encrypt, const DataBuffer& key, const DataBuffer& in, DataBuffer& out, LogBase& log) {
  const auto aes = createNewCrypt(kCipherAes);
  _qxSymSettings settings;
  settings.m_secretKey.setSecureFlag(true);
  if (!aes || !settings.m_secretKey.appendDb(key)) return false;
  return encrypt ? aes->encryptAll(settings, in, out, log) : aes->decryptAll(settings, in, out, log);
}

// ---- Bytes ----

qxSecureData::~qxSecureData() { secureClear(); }

void qxSecureData::secureClear() { m_encrypted.secureClear(); }

bool qxSecureData::setSecData(DataBuffer& key, const void* p, uint32_t n, LogBase& log) {
  key.setSecureFlag(true);
  // Only an empty key is filled: replacing one in use would make the secrets stored under it
  // unreadable.
  if (key.isEmpty() && !appendGlobalRandomBytesLog(kKeyBytes, key, log)) {
    log.LogError("Failed to generate 32 random bytes.");
    return false;
  }
  // The old secret goes first, so null or zero bytes simply clear it, and a failed encryption does
  // not bring it back.
  secureClear();
  if (!p || n == 0) return true;
  DataBuffer plain;
  plain.borrowData(const_cast<void*>(p), n);
  return runAes(true, key, plain, m_encrypted, log);
}

bool qxSecureData::getSecData(DataBuffer& key, DataBuffer& out, LogBase& log) const {
  key.setSecureFlag(true);
  out.setSecureFlag(true);
  out.clear();
  if (isEmpty()) return true;
  // No key is made here, since a new one could not decrypt what is stored.
  return !key.isEmpty() && runAes(false, key, m_encrypted, out, log);
}

// ---- Texts ----

bool qxSecureString::setSecString(DataBuffer& key, const char* utf8, LogBase& log) {
  return m_data.setSecData(key, utf8, uint32_t(safeStrlen(utf8)), log);
}

bool qxSecureString::getSecBytes(DataBuffer& key, DataBuffer& out, LogBase& log) const {
  key.setSecureFlag(true);
  out.setSecureFlag(true);
  return isEmpty() || m_data.getSecData(key, out, log);
}

bool qxSecureString::getSecStringSb(DataBuffer& key, StringBuffer& out, LogBase& log) const {
  // Starts empty, so a missing secret adds nothing to the cleared text.
  DataBuffer plain;
  out.clear();
  return getSecBytes(key, plain, log) && out.appendDataBuffer(plain);
}

bool qxSecureString::getSecString(DataBuffer& key, XString& out, LogBase& log) const {
  DataBuffer plain;
  out.setSecureX(true);
  out.secureClear();
  return getSecBytes(key, plain, log) && out.appendUtf8N(plain.view().data(), plain.getSize());
}

}  // namespace tolvane
