// Deflate and gzip data from outside, and any bytes through the compressor.
#include "compress/deflate.h"

#include <cstdlib>

#include "compress/gzip_reader.h"
#include "core/log/log_base.h"
#include "fuzz.h"
#include "pieces.h"

using namespace tolvane;

// The first byte chooses the format and a size of pieces, which must not change the result.
FUZZ(inflate, const uint8_t* data, size_t size) {
  if (size-- == 0) return;
  const uint8_t choice = *data++;
  const InflateState::Options options{.zlib = bool(choice & 1), .deflate64 = bool(choice & 2), .computeCrc = true};
  if (options.deflate64) size = std::min<size_t>(size, 1000);  // three bytes can stand for 64 KB
  LogNull log;
  _qxIoParams io;
  DataBuffer out;
  _qxOutput nowhere;
  InflateState state;
  if (!state.begin(options)) return;
  bool ok = true;
  for (size_t at = 0, piece = 1 + choice / 4, leftOver; ok && at < size; at += piece)
    ok = state.inflateBlock(data + at, std::min(piece, size - at), leftOver, nowhere, io, log);
  const InflateReport a = state.report();
  if (!state.begin(options) || ok != state.inflateMemory(data, size, out, io, log)) abort();
  const InflateReport& b = state.report();
  if (a.finished != b.finished || a.crc != b.crc || a.bytesOut != b.bytesOut || (ok && a.bytesIn != b.bytesIn)) abort();
}

FUZZ(gunzip, const uint8_t* data, size_t size) {
  LogNull log;
  _qxIoParams io;
  DataBuffer in, out;
  in.append(data, size);
  decodeWholeAndInPieces({data, size},
                         [&](auto& source, auto& sink) { return GzipReader(io, log).gunzipSource(source, sink); });
  GzipReader(io, log).gunzipDb(in, out);
  inflateAscGzip(in, out, log);
}

// The first byte is the level.
FUZZ(deflate, const uint8_t* data, size_t size) {
  if (size == 0) return;
  LogNull log;
  DataBuffer in, packed, back;
  in.append(data + 1, size - 1);
  if (!TolvaneDeflate::deflateDb(true, in, packed, data[0] % 10, nullptr, log) ||
      !TolvaneDeflate::inflateDbPM(true, packed, back, false, nullptr, log) || !back.equals(in))
    abort();
}
