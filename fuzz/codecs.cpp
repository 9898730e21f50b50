// The readers of bzip2, .Z, LZMA, PPMd, shrunk and imploded data, and that they read what the writers make of any
// bytes.
#include <cstdlib>
#include <vector>

#include "compress/bzip2.h"
#include "compress/lzma.h"
#include "compress/lzw.h"
#include "compress/ppmd.h"
#include "compress/zip_legacy.h"
#include "core/log_base.h"
#include "fuzz.h"

using namespace tolvane;

namespace {

// Refuses more after a while: a few bytes can stand for gigabytes.
class LimitedOutput : public _qxOutput {
  bool _writeBytes(const void*, uint32_t, _qxIoParams&, LogBase&) override { return m_bytesWritten < 4 << 20; }
};

// `read` and `write` take a source and a sink.
void tryCodec(const uint8_t* data, size_t size, auto write, auto read) {
  MemoryDataSource source;
  source.initializeMemSource(data, size);
  LimitedOutput anything;
  read(source, anything);

  DataBuffer coded, back;
  OutputDataBuffer codedSink(coded), backSink(back);
  source.rewind();
  if (!write(source, codedSink)) abort();
  source.takeDataBuffer(coded);
  if (!read(source, backSink) || back.view() != std::string_view(reinterpret_cast<const char*>(data), size)) abort();
}

LogNull noLog;
_qxIoParams io;

}  // namespace

FUZZ(bzip2, const uint8_t* data, size_t size) {
  tryCodec(
      data, size, [](auto& in, auto& out) { return TolvaneBzip2().compressSource(in, out, noLog, nullptr); },
      [](auto& in, auto& out) { return TolvaneBzip2().decompressSource(in, out, noLog, nullptr); });
}

FUZZ(lzw, const uint8_t* data, size_t size) {
  tryCodec(
      data, size, [](auto& in, auto& out) { return TolvaneLzw::compressSource(in, out, false, io, noLog); },
      [](auto& in, auto& out) { return TolvaneLzw::decompressSource(in, out, false, io, noLog); });
}

FUZZ(lzma, const uint8_t* data, size_t size) {
  uint64_t plainSize = kLzmaUnknownSize;
  tryCodec(
      data, size, [&](auto& in, auto& out) { return plainSize = size, lzmaEncodeSource(in, out, io, noLog); },
      [&](auto& in, auto& out) { return lzmaDecodeSource(out, in, false, plainSize, io, noLog); });
}

// The first byte chooses the parameters, and whether so much follows that the model's memory runs out.
FUZZ(ppmd, const uint8_t* data, size_t size) {
  if (size < 2) return;
  const int order = 2 + data[0] % 16 % 15, restoration = data[0] / 16 % 4;
  std::vector<uint8_t> input(data + 1, data + size);
  for (size_t i = 0; data[0] >= 0xC0 && i < 60000; i++)
    input.push_back(uint8_t(input[i] + input[i / 2] % 3 + (i * i >> 20) % 5));
  tryCodec(
      input.data(), input.size(),
      [&](auto& in, auto& out) { return PpmdI1Platform::encodeSource(restoration, order, 1, in, out, nullptr, noLog); },
      [&](auto& in, auto& out) {
        return PpmdI1Platform::decodeSource(restoration, order, 1, in, out, nullptr, noLog);
      });
}

FUZZ(shrunk_imploded, const uint8_t* data, size_t size) {
  DataBuffer out;
  Unshrink::Decode({data, size}, 1 << 20, out, noLog);
  Implode::Explode({data, size}, 1 << 20, size & 1, size & 2, out, noLog);
}
