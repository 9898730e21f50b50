/*
 * Hashes messages with SHA-1 and SHA-2: the objects pass their pieces to a HashState, and the
 * static functions hand a whole message to hashOnce with the matching engine.
 */
#include "crypto/hash/sha.h"

#include <new>

#include "core/bytes/byte_order.h"
#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"

namespace tolvane {

void _qxSha1::finalDigestEx(uint8_t* out, bool fold) {
  if (!out) return;
  uint8_t digest[20];
  m_state.final(fold ? digest : out);
  if (!fold) return;
  // The fold takes the five chain words, not the digest bytes, so it must come after final(); the
  // local buffer only gives final() somewhere to write.
  const uint32_t* h = m_state.chain().w32;
  writeUint32(true, h[0] ^ h[2] ^ h[4], out);
  writeUint32(true, h[1] ^ h[3], out + 4);
}

void _qxSha1::digestBytes(const void* data, size_t length, uint8_t* out) { hashOnce(kSha1Engine, data, length, out); }

// Any size above 256 other than 384 selects SHA-512.
_qxSha2::_qxSha2(uint32_t bits) : m_state(bits <= 256 ? kSha256Engine : bits == 384 ? kSha384Engine : kSha512Engine) {}

_qxSha2* _qxSha2::create(uint32_t bits) { return new (std::nothrow) _qxSha2(bits); }

void _qxSha2::FinalDigest(uint8_t* out) {
  m_state.final(out);
  m_state.reset();
}

static bool digest(const HashEngine& engine, const void* data, size_t length, uint8_t* out) {
  if (out) hashOnce(engine, data, length, out);
  return out;
}

bool _qxSha2::digestSha256Bytes(const void* p, size_t n, uint8_t* out) { return digest(kSha256Engine, p, n, out); }
bool _qxSha2::digestSha512Bytes(const void* p, size_t n, uint8_t* out) { return digest(kSha512Engine, p, n, out); }
bool _qxSha2::digestSha256Db(const DataBuffer& in, uint8_t* out) {
  return digestSha256Bytes(in.getData(), in.getSize(), out);
}

}  // namespace tolvane
