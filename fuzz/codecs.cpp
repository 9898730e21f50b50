// The readers of bzip2, .Z, LZMA, PPMd, shrunk and imploded data, and that they read what the writers make of any
// bytes.
#include <vector>

#include "compress/bzip2.h"
#include "compress/lzma.h"
#include "compress/lzw.h"
#include "compress/ppmd.h"
#include "compress/zip_legacy.h"
#include "core/log/log_base.h"
#include "fuzz.h"
#include "pieces.h"

using namespace tolvane;

namespace {

LogNull noLog;
_qxIoParams io;

bool readBzip2(DataSource& in, _qxOutput& out) {
  TolvaneBzip2 bzip2;
  return bzip2.decompressSource(in, out, noLog, nullptr) && bzip2.wasComplete(noLog);
}

bool readLzw(DataSource& in, _qxOutput& out) { return TolvaneLzw::decompressSource(in, out, false, io, noLog); }

auto ppmd(decltype(PpmdI1Platform::encodeSource) code, uint8_t parameters) {
  return [=](DataSource& in, _qxOutput& out) {
    return code(parameters / 16 % 4, 2 + parameters % 16 % 15, 1, in, out, nullptr, noLog);
  };
}

void roundTrip(std::span<const uint8_t> plain, auto write, auto read) {
  DataBuffer coded, back;
  OutputDataBuffer codedSink(coded), backSink(back);
  if (Trickle source(plain, 1 + plain.size() / 9); !write(source, codedSink)) abort();
  if (Trickle source({coded.getData(), coded.getSize()}, 1 + coded.getSize() / 9); !read(source, backSink)) abort();
  if (!back.equalsBytes(plain.data(), plain.size())) abort();
}

}  // namespace

FUZZ(bzip2, const uint8_t* data, size_t size) { decodeWholeAndInPieces({data, size}, readBzip2); }

FUZZ(lzw, const uint8_t* data, size_t size) { decodeWholeAndInPieces({data, size}, readLzw); }

// With the field for the size, which may say that there is an end mark.
FUZZ(lzma, const uint8_t* data, size_t size) {
  decodeWholeAndInPieces({data, size},
                         [](auto& in, auto& out) { return lzmaDecodeSource(out, in, true, 0, io, noLog); });
}

// The first byte chooses the parameters.
FUZZ(ppmd, const uint8_t* data, size_t size) {
  if (size) decodeWholeAndInPieces({data + 1, size - 1}, ppmd(PpmdI1Platform::decodeSource, data[0]));
}

// The first byte chooses the method and its variant.
FUZZ(shrunk_imploded, const uint8_t* data, size_t size) {
  constexpr uint64_t kPlainSize = 1 << 15;
  if (size == 0) return;
  DataBuffer out;
  if (data[0] & 1)
    Unshrink::Decode({data + 1, size - 1}, kPlainSize, out, noLog);
  else
    Implode::Explode({data + 1, size - 1}, kPlainSize, data[0] & 2, data[0] & 4, out, noLog);
  if (out.getSize() > kPlainSize) abort();
}

// The first byte chooses the writer, and the parameters of PPMd.
FUZZ(packers, const uint8_t* data, size_t size) {
  if (size == 0) return;
  const std::span plain(data + 1, size - 1);
  switch (data[0] / 64) {
    case 0:
      return roundTrip(
          plain, [](auto& in, auto& out) { return TolvaneBzip2().compressSource(in, out, noLog, nullptr); }, readBzip2);
    case 1:
      return roundTrip(
          plain, [](auto& in, auto& out) { return TolvaneLzw::compressSource(in, out, false, io, noLog); }, readLzw);
    case 2:
      return roundTrip(
          plain, [](auto& in, auto& out) { return lzmaEncodeSource(in, out, io, noLog); },
          [&](auto& in, auto& out) { return lzmaDecodeSource(out, in, false, plain.size(), io, noLog); });
    default:
      return roundTrip(plain, ppmd(PpmdI1Platform::encodeSource, data[0]), ppmd(PpmdI1Platform::decodeSource, data[0]));
  }
}

// Slow of necessity: the input is spun out until the memory of the model has run out more than once.
FUZZ(ppmd_full, const uint8_t* data, size_t size) {
  if (size < 2) return;
  std::vector<uint8_t> plain(data + 1, data + size);
  for (size_t i = 0; i < 60000; i++) plain.push_back(uint8_t(plain[i] + plain[i / 2] % 3 + (i * i >> 20) % 5));
  roundTrip(plain, ppmd(PpmdI1Platform::encodeSource, data[0]), ppmd(PpmdI1Platform::decodeSource, data[0]));
}
