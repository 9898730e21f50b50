/*
 * Puts two MD5 digests side by side as a key of 32 bytes, so equal passwords give equal keys.
 */
#include "crypto/password/password_key.h"

#include "core/string/cstring.h"
#include "core/string/xstring.h"
#include "crypto/hash/md.h"
#include "crypto/secret.h"
#include "text/content_coding.h"

namespace tolvane {

static void passwordKey(const void* password, size_t length, DataBuffer& key) {
  uint8_t digests[32];
  SecretText base64;
  ContentCoding::encodeBase64NoCrlf(password, length, base64);
  _qxMd5::digestBytes(password, length, digests);
  _qxMd5::digestSb(base64, digests + 16);
  // Both digests are ready before the key changes, so password and key may be the same buffer. The
  // flag is set before secret bytes go in.
  key.setSecureFlag(true);
  key.clear();
  key.append(digests, sizeof digests);
  explicit_bzero(digests, sizeof digests);
}

void passwordToKey32(const DataBuffer& password, DataBuffer& key) {
  passwordKey(password.getData(), password.getSize(), key);
}

void passwordToKey32Sz(const char* password, DataBuffer& key) { passwordKey(password, safeStrlen(password), key); }

}  // namespace tolvane
