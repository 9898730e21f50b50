#include "crypto/random/uuid.h"

#include "core/cstring.h"
#include "core/data_buffer.h"
#include "core/string_buffer.h"
#include "core/xstring.h"
#include "crypto/hash/md.h"
#include "crypto/random/random.h"
#include "text/content_coding.h"

namespace tolvane {

bool generateRandomUuid(StringBuffer& out) {
  uint8_t bytes[16];
  fillGlobalRandomBytes(sizeof bytes, bytes);
  bytes[6] = (bytes[6] & 0x0F) | 0x40;  // version 4
  bytes[8] = (bytes[8] & 0x3F) | 0x80;  // and the form of the rest
  for (int i = 0; i < 16; i++) {
    if (i == 4 || i == 6 || i == 8 || i == 10) out.appendChar('-');
    _qxMd5::hexLower(&bytes[i], 1, out);
  }
  return true;
}

static void passwordKey(const void* password, size_t length, DataBuffer& key) {
  uint8_t digests[32];
  StringBuffer base64;
  base64.setSecureFlag(true);
  ContentCoding::encodeBase64NoCrlf(password, length, base64);
  _qxMd5::digestBytes(password, length, digests);
  _qxMd5::digestSb(base64, digests + 16);
  key.setSecureFlag(true);
  key.clear();
  key.append(digests, sizeof digests);
  explicit_bzero(digests, sizeof digests);
}

void passwordToKey32(const DataBuffer& password, DataBuffer& key) {
  passwordKey(password.getData(), password.getSize(), key);
}

void passwordToKey32Sz(const char* password, DataBuffer& key) { passwordKey(password, safeStrlen(password), key); }

void passwordToKey32X(const XString& password, const _qxCharset& charset, DataBuffer& key) {
  DataBuffer bytes;
  bytes.setSecureFlag(true);
  password.getConvertedCs(charset, bytes);
  passwordToKey32(bytes, key);
}

}  // namespace tolvane
