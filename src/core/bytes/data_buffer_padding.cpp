// Filling up to the block size of a cipher, and taking that off again.
#include <string.h>

#include "core/bytes/data_buffer.h"
#include "crypto/random/random.h"

namespace tolvane {

uint32_t DataBuffer::appendPadding(int scheme, int blockSize) {
  if (scheme < 0 || scheme > 4) return 0;
  // A block size other than 8 counts as 16, so the 16 bytes below hold the largest padding.
  const uint32_t block = blockSize == 8 ? 8 : 16;
  uint32_t count = block - m_size % block;
  // Schemes 0 and 1 add a whole block to data that is already full, 16 bytes to 32, because unpad
  // looks for a count in the last byte.
  if (scheme > 1 && count == block) return 0;
  uint8_t bytes[16];
  memset(bytes, scheme == 0 ? int(count) : scheme == 4 ? ' ' : 0, sizeof bytes);
  if (scheme == 1 || scheme == 2) fillGlobalRandomBytes(count, bytes);
  if (scheme == 1) bytes[count - 1] = uint8_t(count);
  return append(bytes, count) ? count : 0;
}

bool DataBuffer::unpad(int scheme, uint32_t maxPad) {
  if (!checkValidity()) return false;
  const uint32_t count = lastByte();
  if ((scheme != 0 && scheme != 1) || count == 0 || count > maxPad) return true;
  if (scheme == 0 && count > 1) {
    if (count > m_size) return true;
    // Scheme 0 repeats the count in its bytes: 03 03 03 is taken off, 01 03 03 stays.
    for (uint32_t i = 1; i <= count; ++i) {
      if (m_data[m_size - i] != count) return true;
    }
  }
  shorten(count);
  return true;
}

}  // namespace tolvane
