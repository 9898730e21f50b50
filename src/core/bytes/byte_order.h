// Integers as bytes in a chosen order. A null source reads as 0, a null target is left alone. Safe from any thread.
#pragma once
#include <bit>
#include <cstdint>
#include <cstring>

namespace tolvane {

// The functions below swap for big-endian only, which is right only on a machine that is itself
// little-endian.
static_assert(std::endian::native == std::endian::little);

inline uint16_t swapBytes(uint16_t v) { return __builtin_bswap16(v); }
inline uint32_t swapBytes(uint32_t v) { return __builtin_bswap32(v); }
inline uint64_t swapBytes(uint64_t v) { return __builtin_bswap64(v); }

// memcpy allows p to be unaligned. The big-endian bytes 00 00 01 02 load as 0x02010000 and are
// swapped to 258.
template <class Int>
Int readUint(bool littleEndian, const void* p) {
  if (!p) return 0;
  Int v;
  std::memcpy(&v, p, sizeof v);
  return littleEndian ? v : swapBytes(v);
}
// Swaps its own copy of v, then stores sizeof v bytes: as a big-endian uint16_t, 258 becomes 01
// 02. The type of v sets the width, hence the fixed-width wrappers below.
template <class Int>
void writeUint(bool littleEndian, Int v, void* out) {
  if (!out) return;
  if (!littleEndian) v = swapBytes(v);
  std::memcpy(out, &v, sizeof v);
}

inline uint16_t readUint16(bool littleEndian, const void* p) { return readUint<uint16_t>(littleEndian, p); }
inline uint32_t readUint32(bool littleEndian, const void* p) { return readUint<uint32_t>(littleEndian, p); }
inline uint64_t readUint64(bool littleEndian, const void* p) { return readUint<uint64_t>(littleEndian, p); }
inline void writeUint16(bool littleEndian, uint16_t v, void* out) { writeUint(littleEndian, v, out); }
inline void writeUint32(bool littleEndian, uint32_t v, void* out) { writeUint(littleEndian, v, out); }
inline void writeUint64(bool littleEndian, uint64_t v, void* out) { writeUint(littleEndian, v, out); }

}  // namespace tolvane
