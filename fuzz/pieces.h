// What the entries of decoders share: input in small pieces, and a sink that soon has enough.
#pragma once
#include <algorithm>
#include <cstdlib>
#include <span>

#include "io/data_source.h"
#include "io/output.h"

namespace tolvane {

// Gives its bytes as a connection may: a few at a time, and now and then none.
class Trickle : public MemoryDataSource {
 public:
  Trickle(std::span<const uint8_t> bytes, uint32_t pieceSize) : m_pieceSize(pieceSize) {
    initializeMemSource(bytes.data(), bytes.size());
  }
  bool readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& ended, _qxIoParams& io, MaxWait maxWait,
                  LogBase& log) override {
    numRead = 0;
    ended = false;
    return ++m_reads % 8 == 0 ||
           MemoryDataSource::readSource(out, std::min(maxBytes, m_pieceSize), numRead, ended, io, maxWait, log);
  }

 private:
  const uint32_t m_pieceSize;
  uint32_t m_reads = 0;
};

// A few bytes can stand for gigabytes.
class ShortOutput : public _qxOutput {
 public:
  ShortOutput() { m_computeAdler = true; }
  bool _writeBytes(const void*, uint32_t n, _qxIoParams&, LogBase&) override { return m_bytesWritten + n < 1 << 17; }
};

// What `decode` makes of a source and a sink must not depend on the size of the pieces.
void decodeWholeAndInPieces(std::span<const uint8_t> bytes, auto decode) {
  Trickle whole(bytes, UINT32_MAX), pieces(bytes, 1 + bytes.size() % 41);
  ShortOutput first, second;
  const bool ok = decode(whole, first);
  if (first.m_failed) return;
  if (decode(pieces, second) != ok || (ok && first.m_adler != second.m_adler)) abort();
}

}  // namespace tolvane
