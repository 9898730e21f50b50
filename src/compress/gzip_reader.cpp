/*
 * Feeds input to a GzipDecoder and gives the verdict on the whole. The decoder searches for the
 * first signature; when it meets data of Unix compress instead, it stops, and the rest goes to
 * TolvaneLzw from the byte behind the two signature bytes. Otherwise its end decides whether the
 * data was complete. Sources are read in pieces, while a buffer is decoded in one call. Asc-gzip
 * blocks take a path of their own, without the decoder.
 */
#include "compress/gzip_reader.h"

#include "compress/lzw.h"
#include "core/bytes/byte_order.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "io/data_source.h"
#include "io/output.h"

namespace tolvane {

bool GzipReader::feed(DataSource& source, _qxOutput& out) {
  constexpr uint32_t kPieceSize = 1 << 16;
  constexpr MaxWait kWait = MaxWait::ms(30000);
  DataBuffer piece;
  if (!piece.ensureBuffer(kPieceSize)) return false;
  for (bool atEnd = false; !atEnd && !m_decoder.hasStopped() && !source.endOfStream();) {
    uint32_t n = 0;
    if (!source.readSourcePM(piece.getData(), kPieceSize, n, atEnd, m_io, kWait, m_log)) return false;
    if (!m_decoder.more(piece.getData(), n, out, m_io, m_log)) return false;
  }
  // This also holds for input that was cut short; the callers find that out from end.
  return true;
}

bool GzipReader::gunzipSource(DataSource& source, _qxOutput& out) {
  m_decoder.begin({.search = true});
  if (!feed(source, out)) return false;
  if (!m_decoder.foundCompressData()) return m_decoder.end(m_log);
  // The piece was read beyond the signature, so the source goes back: if 100 bytes were read and
  // the signature came first, by 98.
  return source.skip(-int64_t(m_decoder.unread()), m_log) &&
         TolvaneLzw::decompressSource(source, out, false, m_io, m_log);
}

// The last four bytes are the size of the last member, mostly the only one. It is believed as far as it is usual.
static size_t likelySize(const DataBuffer& in) {
  constexpr size_t kUsualRatioAtMost = 16;
  if (in.getSize() < kGzipTrailerSize) return 0;
  const size_t claimed = readUint32(true, in.getData() + in.getSize() - sizeof(uint32_t));
  // For 1000 bytes of input a claim of 12000 is taken and one of 20000 is not.
  return claimed <= in.getSize() * kUsualRatioAtMost ? claimed : 0;
}

bool GzipReader::gunzipDb(const DataBuffer& in, DataBuffer& out) {
  // A failure here is passed over, as inflateMemory makes room by itself.
  if (const size_t size = likelySize(in)) InflateState::reserve(out, size);
  m_decoder.begin({.search = true});
  if (!m_decoder.all(in.getData(), in.getSize(), out, m_io, m_log)) return false;
  if (!m_decoder.foundCompressData()) return m_decoder.end(m_log);
  MemoryDataSource source;
  source.initializeMemSource(in.getData() + in.getSize() - m_decoder.unread(), m_decoder.unread());
  OutputDataBuffer sink(out);
  return TolvaneLzw::decompressSource(source, sink, false, m_io, m_log);
}

bool GzipReader::examine(DataSource& source) {
  _qxOutput nowhere;
  m_decoder.begin({.search = true, .headerOnly = true});
  if (!feed(source, nowhere)) return false;
  if (m_decoder.foundCompressData()) m_log.LogError("This is data of Unix compress (.Z), which has no gzip header.");
  return m_decoder.end(m_log);
}

// Null, or what is wrong.
static const char* inflateAscGzipBlock(const DataBuffer& in, uint32_t& at, DataBuffer& out, LogBase& log) {
  constexpr uint32_t kZlibHeaderSize = 2;
  uint16_t size = 0, decodedSize = 0;
  DataBuffer block;
  InflateReport report;
  if (!in.parseUint16(at, false, size)) return "Failed to get compressed len (asc-gzip)";
  if (!in.parseUint16(at, false, decodedSize)) return "Failed to get uncompressed len (asc-gzip)";
  if (size < kZlibHeaderSize) return "The block is too short for a zlib stream (asc-gzip).";
  if (!in.parseBytes(at, size, block)) return "Failed to get compressed data (asc-gzip).";
  block.removeHead(kZlibHeaderSize);
  const bool ok = TolvaneDeflate::inflateDbPM(false, block, out, false, nullptr, log, &report);
  // The promised size is enough even without the end of the stream; with another size the stream
  // must have finished.
  return ok && (report.bytesOut == decodedSize || report.checkFinished(log)) ? nullptr : "Failed to inflate asc-gzip";
}

bool inflateAscGzip(const DataBuffer& in, DataBuffer& out, LogBase& log) {
  for (uint32_t at = 0; at < in.getSize();) {
    if (const char* problem = inflateAscGzipBlock(in, at, out, log)) return refuse(problem, log);
  }
  // Empty input fails without a message.
  return !in.isEmpty();
}

}  // namespace tolvane
