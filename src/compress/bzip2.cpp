/*
 * Moves bytes from a source to an output through a Bzip2Encoder or a Bzip2Decoder. A whole
 * operation is its begin step, which runs the more step on the same source, and then its end step;
 * the buffer forms wrap their arguments and take the same path. At most one coder is open, and an
 * error closes it, so that no later step goes on with a broken stream. The sized form keeps no
 * state between calls and drives a decoder of its own.
 */
#include "compress/bzip2.h"

#include "compress/bzip2/bzip2_decoder.h"
#include "compress/bzip2/bzip2_encoder.h"
#include "core/bytes/byte_order.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"

namespace tolvane {

constexpr uint32_t kBlockSize = 3;
constexpr uint32_t kReadSize = 32 << 10, kWriteSize = 128 << 10;
constexpr uint32_t kSizedMagic = 0xB394A7E1, kSizedHeader = 8;
constexpr uint32_t kSizedTolerance = 20;  // bytes that a stream may hold beyond the length in its header

// Defined here because the header only declares the two coder classes, and unique_ptr needs the
// whole type to delete one.
TolvaneBzip2::TolvaneBzip2() = default;
TolvaneBzip2::~TolvaneBzip2() = default;

// One allocation on first use, kept for later streams: kReadSize bytes of input, then kWriteSize
// bytes that only decompression uses.
uint8_t* TolvaneBzip2::buffers() {
  if (!m_buffers) m_buffers.reset(new uint8_t[kReadSize + kWriteSize]);
  return m_buffers.get();
}

// Leaves m_bytesIn and m_streamEnded alone, since wasComplete is asked after the decoder has gone.
void TolvaneBzip2::endStream() {
  m_encoder.reset();
  m_decoder.reset();
}

bool TolvaneBzip2::abandon(const char* why, LogBase& log) {
  endStream();
  return refuse(why, log);
}

// Compression.

bool TolvaneBzip2::compressSource(DataSource& in, _qxOutput& out, LogBase& log, ProgressMonitor* monitor) {
  return beginCompressSource(in, out, log, monitor) && endCompress(out, log, monitor);
}

bool TolvaneBzip2::beginCompressSource(DataSource& in, _qxOutput& out, LogBase& log, ProgressMonitor* monitor) {
  // Drops whatever stream was open, in either direction, so that the two coders never exist
  // together.
  endStream();
  m_encoder = std::make_unique<Bzip2Encoder>(kBlockSize);
  return moreCompressSource(in, out, log, monitor);
}

bool TolvaneBzip2::moreCompressSource(DataSource& in, _qxOutput& out, LogBase& log, ProgressMonitor* monitor) {
  // The source is asked first: with nothing left to read this succeeds even when no stream was
  // begun.
  while (!in.endOfStream()) {
    if (!m_encoder) return abandon("Bzip2 compression stream not initialized.", log);
    uint8_t* const chunk = buffers();
    uint32_t size = 0;
    if (!in.readSource(chunk, kReadSize, size, monitor, log))
      return abandon("Failed to read next chunk from data source", log);
    for (size_t taken = 0; taken < size;) {
      // The encoder may accept less than it is offered, so its output is fetched after each part
      // and the rest offered again.
      taken += m_encoder->take(chunk + taken, size - taken);
      if (!writeCoded(out, log, monitor)) return false;
    }
  }
  return true;
}

bool TolvaneBzip2::endCompress(_qxOutput& out, LogBase& log, ProgressMonitor* monitor) {
  if (!m_encoder) return abandon("Bzip2 compression stream not initialized.", log);
  m_encoder->finish();
  const bool ok = writeCoded(out, log, monitor);
  endStream();
  return ok;
}

bool TolvaneBzip2::writeCoded(_qxOutput& out, LogBase& log, ProgressMonitor* monitor) {
  const std::span<const uint8_t> coded = m_encoder->takeOutput();
  if (coded.empty() || out.writeBytesPM(coded.data(), coded.size(), monitor, log)) return true;
  // This destroys the encoder that handed out the span, so from here on only the span's size may
  // be used, not its bytes.
  abandon("Failed to send Bzip2 compressed bytes to output", log);
  log.LogDataInt64("numBytes", int64_t(coded.size()));
  return false;
}

// Decompression.

bool TolvaneBzip2::decompressSource(DataSource& in, _qxOutput& out, LogBase& log, ProgressMonitor* monitor) {
  return beginDecompressSource(in, out, log, monitor) && endDecompress(log);
}

bool TolvaneBzip2::beginDecompressSource(DataSource& in, _qxOutput& out, LogBase& log, ProgressMonitor* monitor) {
  endStream();
  m_decoder = std::make_unique<Bzip2Decoder>(true);
  m_bytesIn = 0;
  m_streamEnded = false;
  return moreDecompressSource(in, out, log, monitor);
}

bool TolvaneBzip2::moreDecompressSource(DataSource& in, _qxOutput& out, LogBase& log, ProgressMonitor* monitor) {
  while (!in.endOfStream()) {
    // Without a decoder there are two cases: the stream finished earlier, and further input is
    // left unread with success, or none was begun or it failed, which is an error.
    if (!m_decoder) return m_streamEnded || failDecoding(Bzip2Decoder::kNotBegun, log);
    uint8_t *const chunk = buffers(), *const decoded = chunk + kReadSize;
    uint32_t size = 0;
    // Cleared before anything can fail, so that a failed stream is not taken for a finished one by
    // the next call.
    m_streamEnded = false;
    if (!in.readSource(chunk, kReadSize, size, monitor, log))
      return abandon("Failed to read next chunk from data source", log);
    m_bytesIn += size;
    m_decoder->setInput(chunk, size);

    Bzip2Decoder::Status status;
    do {
      // decode moves the front of this span past what it wrote. If 31072 of the 131072 bytes are
      // left, 100000 were decoded.
      std::span<uint8_t> room(decoded, kWriteSize);
      status = m_decoder->decode(room);
      const size_t count = kWriteSize - room.size();
      // Comes before the test of the status, so bytes that were decoded ahead of an error still
      // reach the output.
      if (count && !out.writeBytesPM(decoded, count, monitor, log)) {
        abandon("Failed to send Bzip2 decompressed bytes to output", log);
        log.LogDataInt64("numBytes", int64_t(count));
        return false;
      }
    } while (status == Bzip2Decoder::kNeedsRoom);
    if (status < 0) return failDecoding(status, log);
    // Must be asked before endStream destroys the decoder. With joined streams a whole stream
    // usually ends in a request for more input, not in kFinished, so the status alone does not
    // tell.
    m_streamEnded = m_decoder->isAtEndOfStream();
    if (status == Bzip2Decoder::kFinished) endStream();
  }
  return true;
}

bool TolvaneBzip2::endDecompress(LogBase& log) {
  // A decoder that still waits for input is accepted here; only wasComplete tells that the data
  // was cut short.
  if (!m_decoder && !m_streamEnded) return failDecoding(Bzip2Decoder::kNotBegun, log);
  endStream();
  return true;
}

bool TolvaneBzip2::failDecoding(int32_t status, LogBase& log) {
  log.LogError(Bzip2Decoder::describe(Bzip2Decoder::Status(status)));
  // The two values are read before abandon destroys the decoder. kNotBegun comes here without a
  // decoder and must stay out of this branch.
  if (status == Bzip2Decoder::kWrongBlockCrc || status == Bzip2Decoder::kWrongStreamCrc) {
    log.LogHex("storedCrc", m_decoder->m_storedCrc);
    log.LogHex("computedCrc", m_decoder->m_computedCrc);
  }
  log.LogDataLong("BzipErrorCode", status);
  return abandon("Failed to Bzip2 decompress data", log);
}

bool TolvaneBzip2::wasComplete(LogBase& log) const {
  if (m_streamEnded || m_bytesIn == 0) return true;
  log.LogError("The bzip2 data ends before its stream does.");
  log.LogDataInt64("numBytesRead", int64_t(m_bytesIn));
  return false;
}

// The same on buffers.

bool TolvaneBzip2::onBuffers(SourceOperation operation, const DataBuffer& in, DataBuffer& out, LogBase& log,
                             ProgressMonitor* monitor) {
  // Source and sink live for this one call. Between the steps of a stream, only the coder carries
  // state.
  MemoryDataSource source;
  source.initializeMemSource(in.getData(), in.getSize());
  OutputDataBuffer sink(out);
  return (this->*operation)(source, sink, log, monitor);
}

bool TolvaneBzip2::compressDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  return onBuffers(&TolvaneBzip2::compressSource, in, out, log, monitor);
}

bool TolvaneBzip2::decompressDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  return onBuffers(&TolvaneBzip2::decompressSource, in, out, log, monitor);
}

bool TolvaneBzip2::beginCompressDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  return onBuffers(&TolvaneBzip2::beginCompressSource, in, out, log, monitor);
}

bool TolvaneBzip2::moreCompressDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  return onBuffers(&TolvaneBzip2::moreCompressSource, in, out, log, monitor);
}

bool TolvaneBzip2::endCompressDb(DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  OutputDataBuffer sink(out);
  return endCompress(sink, log, monitor);
}

bool TolvaneBzip2::beginDecompressDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  return onBuffers(&TolvaneBzip2::beginDecompressSource, in, out, log, monitor);
}

// The sized form.

bool TolvaneBzip2::compressWithHeader(const DataBuffer& in, DataBuffer& out) {
  LogNull log;
  out.clear();
  // Empty input gives the eight header bytes and no stream, which decompressWithHeader accepts as
  // length 0. The output was cleared before the input is read, so the two must be different
  // buffers.
  return out.appendUint32_le(kSizedMagic) && out.appendUint32_le(in.getSize()) &&
         (in.isEmpty() || TolvaneBzip2().compressDb(in, out, log, nullptr));
}

bool TolvaneBzip2::decompressWithHeader(const DataBuffer& in, DataBuffer& out) {
  // Checked before the output is cleared, so data with another magic number leaves it as it was.
  if (in.getSize() >= kSizedHeader && readUint32(true, in.getData()) != kSizedMagic) return false;
  out.clear();
  // Held in 64 bits so that adding the tolerance cannot wrap for a length near 2^32.
  const uint64_t claimed = in.getSize() > kSizedHeader ? readUint32(true, in.getData() + 4) : 0;
  if (claimed == 0) return true;

  // The length only sets a limit: the memory grows with what is really there.
  const auto decoder = std::make_unique<Bzip2Decoder>(false);
  decoder->setInput(in.getData() + kSizedHeader, in.getSize() - kSizedHeader);
  Bzip2Decoder::Status status = Bzip2Decoder::kNeedsRoom;
  while (status == Bzip2Decoder::kNeedsRoom && out.getSize() < claimed + kSizedTolerance) {
    // For a claimed length of 200000 the first round offers 131072 bytes and the second, if the
    // first was filled, 200020 - 131072 = 68948.
    const size_t size = std::min<uint64_t>(kWriteSize, claimed + kSizedTolerance - out.getSize());
    uint8_t* const start = out.getAppendPtr(size);
    if (!start) return false;
    std::span<uint8_t> room(start, size);
    status = decoder->decode(room);
    out.addToSize(uint32_t(size - room.size()));
  }
  // The claimed length itself is not compared. A stream that is cut short, or that still needs
  // room at the limit, gives false, although the output keeps what was decoded.
  return status == Bzip2Decoder::kFinished;
}

}  // namespace tolvane
