/*
 * Draws 16 random bytes, sets the version and variant bits, and appends them as 32 hex digits with
 * hyphens before bytes 4, 6, 8 and 10.
 */
#include "crypto/random/uuid.h"

#include "core/string/string_buffer.h"
#include "crypto/hash/md.h"
#include "crypto/random/random.h"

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

}  // namespace tolvane
