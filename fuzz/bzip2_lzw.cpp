// The readers of bzip2 and .Z data, and that they read what the writers make of any bytes.
#include <cstdlib>

#include "compress/bzip2.h"
#include "compress/lzw.h"
#include "core/log_base.h"
#include "fuzz.h"

using namespace tolvane;

namespace {

// Refuses more after a while: a few bytes can stand for gigabytes.
class LimitedOutput : public _qxOutput {
  bool _writeBytes(const void*, uint32_t, _qxIoParams&, LogBase&) override { return m_bytesWritten < 4 << 20; }
};

}  // namespace

FUZZ(bzip2, const uint8_t* data, size_t size) {
  LogNull log;
  MemoryDataSource source;
  source.initializeMemSource(data, size);
  LimitedOutput sink;
  TolvaneBzip2().decompressSource(source, sink, log, nullptr);

  DataBuffer plain, coded, back;
  plain.append(data, size);
  if (!TolvaneBzip2::compressWithHeader(plain, coded) || !TolvaneBzip2::decompressWithHeader(coded, back)) abort();
  if (!back.equals(plain)) abort();
}

FUZZ(lzw, const uint8_t* data, size_t size) {
  LogNull log;
  _qxIoParams io;
  MemoryDataSource source;
  source.initializeMemSource(data, size);
  LimitedOutput sink;
  TolvaneLzw::decompressSource(source, sink, false, io, log);

  DataBuffer plain, coded, back;
  plain.append(data, size);
  if (!TolvaneLzw::compressDb(plain, coded, io, log) || !TolvaneLzw::decompressDb(coded, back, io, log)) abort();
  if (!back.equals(plain)) abort();
}
