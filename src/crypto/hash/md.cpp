/*
 * Digests whole buffers with MD5, the buffer forms passing their bytes and size on to digestBytes,
 * and writes bytes as hexadecimal text.
 */
#include "crypto/hash/md.h"

#include "core/bytes/data_buffer.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"

namespace tolvane {

void _qxMd5::digestBytes(const void* data, size_t length, uint8_t* out) { hashOnce(kMd5Engine, data, length, out); }
void _qxMd5::digestDb(const DataBuffer& in, uint8_t* out) { digestBytes(in.getData(), in.getSize(), out); }
void _qxMd5::digestSb(const StringBuffer& in, uint8_t* out) { digestBytes(in.getString(), in.getSize(), out); }

void _qxMd5::hexLower(const uint8_t* bytes, int count, StringBuffer& out) {
  // Two digits for each byte, the high half first: 0x3F becomes "3f".
  for (int i = 0; i < count; i++) out.appendChar2(kHexLower[bytes[i] >> 4], kHexLower[bytes[i] & 15]);
}

}  // namespace tolvane
