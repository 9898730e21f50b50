/*
 * Reads a big-endian 32-bit length and points data at that many bytes behind it, or leaves data
 * null when too few remain.
 */
#include "core/bytes/byte_order.h"

namespace tolvane {

void readLengthPrefixed(const uint8_t*& cursor, uint32_t& remaining, const uint8_t*& data, uint32_t& length) {
  data = nullptr;
  if (!cursor || remaining < 4) return;
  length = readUint32(false, cursor);
  cursor += 4;
  remaining -= 4;
  if (remaining < length) return;
  data = cursor;
  cursor += length;
  remaining -= length;
}

}  // namespace tolvane
