// The deflate compressor: bytes in, a raw stream (RFC 1951) out. One thread at a time. Most callers want TolvaneDeflate
// (compress/deflate.h).
//
// It needs about 4 MB, of which short inputs touch little. A thread keeps the memory of its last compressor for the
// next, so making one for each of many small inputs is cheap. The output depends on the bytes and the level alone.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

#include "compress/deflate/thread_spare.h"

namespace tolvane {

class DataBuffer;

// Output is appended. An operation is false when memory runs out, or when no stream is open.
class ZeeStream {
 public:
  static constexpr int kDefaultLevel = 6, kMaxLevel = 9;

  bool begin(int level);  // 0 stores; what is no level means the default
  bool more(const uint8_t* bytes, size_t n, DataBuffer& out);
  // Hands out everything so far, ending in 00 00 FF FF. What follows does not refer to it.
  bool flush(DataBuffer& out);
  // Instead of both: a piece that can be decoded at once, and that may refer to the pieces before it. A stored one is
  // not compressed, nor referred to.
  bool addPiece(const uint8_t* bytes, size_t n, bool stored, DataBuffer& out);
  bool setLevel(int level, DataBuffer& out);  // for what follows
  bool end(DataBuffer& out);
  bool isOpen() const { return m_open; }

  // Instead of more, for input that is read in place: fill some of the room, then say how much.
  std::span<uint8_t> room();
  bool filled(size_t n, DataBuffer& out);

  // Instead of both, for all input at once, which stays where it is until the end and is hardly copied: call filled for
  // one part after the other.
  void lend(std::span<const uint8_t> input);
  std::span<const uint8_t> nextLent() const;

 private:
  struct Memory;

  void forgetInput();
  void dropAllButWindow();
  void findInput();
  void makeSearchable();
  const uint8_t* noiseAhead();
  void choosePrices(uint32_t stop);
  bool compress(uint32_t stop, DataBuffer& out);
  bool endBlock(bool last, DataBuffer& out);

  ThreadSpare<Memory> m_memory;
  bool m_open = false;
  int m_level = kDefaultLevel;
  uint32_t m_position = 0, m_size = 0;  // how much of the buffer is compressed, and filled
  const uint8_t* m_data = nullptr;      // the buffer, or the same bytes where they were lent
  std::span<const uint8_t> m_lent;
  size_t m_numLentUsed = 0;
};

}  // namespace tolvane
