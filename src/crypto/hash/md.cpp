#include "crypto/hash/md.h"

#include <new>

#include "core/string/cstring.h"
#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"

namespace tolvane {

_qxMd5* _qxMd5::createMd5() { return new (std::nothrow) _qxMd5; }
_qxMd4* _qxMd4::createMd4() { return new (std::nothrow) _qxMd4; }
_qxMd2* _qxMd2::createMd2() { return new (std::nothrow) _qxMd2; }

void _qxMd5::digestBytes(const void* data, size_t length, uint8_t* out) { hashOnce(kMd5Engine, data, length, out); }
void _qxMd5::digestDb(const DataBuffer& in, uint8_t* out) { digestBytes(in.getData(), in.getSize(), out); }
void _qxMd5::digestSb(const StringBuffer& in, uint8_t* out) { digestBytes(in.getString(), in.getSize(), out); }
void _qxMd5::digestBufferSet(const _qxBufferSet& pieces, uint8_t* out) { hashSet(kMd5Engine, pieces, out); }

void _qxMd5::hexLower(const uint8_t* bytes, int count, StringBuffer& out) {
  for (int i = 0; i < count; i++) out.appendChar2(kHexLower[bytes[i] >> 4], kHexLower[bytes[i] & 15]);
}

void _qxMd4::digestDb(const DataBuffer& in, uint8_t* out) {
  if (out) hashOnce(kMd4Engine, in.getData(), in.getSize(), out);
}

void _qxMd4::digestUtf16Le(const XString& text, DataBuffer& out) {
  DataBuffer utf16;
  utf16.setSecureFlag(true);
  text.getUtf16Le(false, utf16);
  uint8_t digest[16];
  digestDb(utf16, digest);
  out.append(digest, sizeof digest);
}

void _qxMd2::final(uint8_t* out) {
  if (out) m_state.final(out);
}

void _qxMd2::digestBytes(const void* data, size_t length, uint8_t* out) { hashOnce(kMd2Engine, data, length, out); }
void _qxMd2::digestBufferSet(const _qxBufferSet& pieces, uint8_t* out) { hashSet(kMd2Engine, pieces, out); }

}  // namespace tolvane
