// Raw deflate and zlib. The gzip operations are in gzip.cpp.
#include "compress/deflate.h"

#include <algorithm>

#include "compress/abort_check.h"
#include "compress/file_pair.h"
#include "core/log/refuse.h"

namespace tolvane {
namespace {

// A zlib reader takes these two bytes as one big-endian number that must be a multiple of 31, and
// 30876 = 31 * 996 is. They go out the same for every level.
constexpr uint16_t kZlibHeader = 0x789C;
constexpr MaxWait kReadWait = MaxWait::ms(30000);
// feed() cuts its input by this: 600000 bytes go as 262144, 262144 and 75712, with one look at the
// monitor after each.
constexpr size_t kBetweenAbortChecks = 1 << 18;

// True means stop, the reverse of the helpers below, so callers negate it or turn it into false
// themselves.
bool aborted(const char* message, ProgressMonitor* monitor, LogBase& log) {
  if (!shallAbort(monitor, log)) return false;
  log.LogInfo(message);
  return true;
}

bool outOfMemory(LogBase& log) { return refuse("Failed to allocated deflate buffer", log); }
bool notInitialized(LogBase& log) { return refuse("Deflate not initialized.", log); }

// The trailer is big-endian and belongs right behind the last block, so the stream has to be ended
// before this is called.
bool appendAdler(uint32_t adler, DataBuffer& out, LogBase& log) {
  if (log.m_verboseLogging) {
    log.LogInfo("Adding adler checksum.");
    log.LogHex("adlerChecksum", adler);
  }
  return out.appendUint32_be(adler) || refuse("Failed to write adler checksum.", log);
}

// Compresses a whole source. Without a sink the output stays in the buffer.
class SourceDeflation {
 public:
  // One object serves one run: the byte counts and checksums get their start values here, and
  // run() does not reset them. The buffer may already hold bytes of the caller, so its size is
  // noted.
  SourceDeflation(DataBuffer& buffer, _qxOutput* sink, _qxIoParams& io, LogBase& log)
      : m_buffer(buffer), m_sink(sink), m_io(io), m_log(log), m_sizeBefore(buffer.getSize()) {}

  // The input is a source, or a buffer that stays as it is.
  template <class Input>
  bool run(bool zlib, Input& input, int level) {
    LogContextExitor context(m_log, "deflateFromSource", m_log.m_verboseLogging);
    m_zlib = zlib;
    // The header enters the buffer ahead of the compressed bytes and, where there is a sink,
    // leaves with the first drain.
    if (!m_stream.begin(level) || (zlib && !m_buffer.appendUint16_be(kZlibHeader))) return outOfMemory(m_log);
    if (!compress(input)) return false;
    if (m_log.m_verboseLogging) m_log.LogInfo("End of data source.");
    return finish();
  }

  // Has to be set before run(), since the CRC grows piece by piece and cannot be made up
  // afterwards.
  bool m_computeCrc = false;
  ZipCRC m_crc;
  // Counts uncompressed bytes. Zero also marks the first chunk for the log and the messages, and
  // the loop over a lent buffer ends by this count.
  uint64_t m_bytesIn = 0;

 private:
  // Reads straight into the stream's own room, which is asked for anew each round. A source that
  // is at its end from the start skips the loop, and finish() still writes the end of an empty
  // stream.
  bool compress(DataSource& source) {
    for (bool atEnd = false; !atEnd && !source.endOfStream();) {
      const auto room = m_stream.room();
      uint32_t n = 0;
      if (!source.readSourcePM(room.data(), uint32_t(room.size()), n, atEnd, m_io, kReadWait, m_log))
        return refuse(m_bytesIn ? "Failed to read Nth chunk for file deflate" : "Failed to read 1st chunk for deflate",
                      m_log);
      if (!compressNext(room.first(n))) return false;
    }
    return true;
  }

  // The stream is lent the whole input once and gives it back in pieces; the loop ends because
  // compressNext() adds each one to m_bytesIn. The input must not be the output buffer, which
  // grows meanwhile.
  bool compress(const DataBuffer& input) {
    m_stream.lend({input.getData(), input.getSize()});
    while (m_bytesIn < input.getSize())
      if (!compressNext(m_stream.nextLent())) return false;
    return true;
  }

  // What the stream has in its room, or was lent.
  bool compressNext(std::span<const uint8_t> bytes) {
    if (m_log.m_verboseLogging && !m_bytesIn) m_log.LogDataUint32("firstChunkNumBytes", uint32_t(bytes.size()));
    m_bytesIn += bytes.size();
    // Both checksums cover the uncompressed bytes. They are taken before filled() hands the piece
    // to the stream, while the span surely still holds it.
    if (m_zlib) m_adler = adler32(m_adler, bytes.data(), bytes.size());
    if (m_computeCrc) m_crc.moreData(bytes.data(), bytes.size());
    if (!m_stream.filled(bytes.size(), m_buffer)) return outOfMemory(m_log);
    // With a sink, draining after each piece keeps the buffer small. What was drained before an
    // abort stays in the sink.
    return drain("Failed to write compressed data to output file.") &&
           !aborted("Deflate file aborted by application", m_io.m_monitor, m_log);
  }

  bool finish() {
    if (m_log.m_verboseLogging) m_log.LogInfo("Finalizing compressed output...");
    // The order counts: end() gives the last bits, the Adler-32 must lie right behind them, and
    // the drain after that carries both to the sink.
    if (!m_stream.end(m_buffer)) return outOfMemory(m_log);
    if (aborted("Deflate file aborted by application (2)", m_io.m_monitor, m_log)) return false;
    if (m_zlib && !appendAdler(m_adler, m_buffer, m_log)) return false;
    if (!drain("Failed to write compressed data to output. (2)")) return false;
    // Holds with and without a sink. Without one, 10 bytes before and 110 now give 0 + 110 - 10 =
    // 100; with one, the buffer has just been emptied and m_drained has the sum.
    if (m_log.m_verboseLogging) m_log.LogDataInt64("outputByteCount", m_drained + m_buffer.getSize() - m_sizeBefore);
    return true;
  }

  bool drain(const char* failure) {
    // Without a sink the buffer itself is the result, so it must not be cleared.
    if (!m_sink) return true;
    if (!m_sink->writeDb(m_buffer, m_io, m_log)) return refuse(failure, m_log);
    m_drained += m_buffer.getSize();
    // Emptied after each write, or the next drain would send the same bytes again.
    m_buffer.clear();
    return true;
  }

  DataBuffer& m_buffer;
  _qxOutput* const m_sink;
  _qxIoParams& m_io;
  LogBase& m_log;
  const uint32_t m_sizeBefore;
  ZeeStream m_stream;
  bool m_zlib = false;
  // Adler-32 starts at 1, not 0, and this is also the right trailer for empty input.
  uint32_t m_adler = 1;
  int64_t m_drained = 0;
};

template <class Decode>
bool inflateWhole(bool zlib, bool deflate64, InflateReport* report, LogBase& log, Decode decode) {
  LogContextExitor context(log, "inflateFromSource");
  InflateState state;
  // When begin() fails, nothing is decoded, yet the report is filled below. The Adler-32 is looked
  // at only after the decoding succeeded.
  const bool ok = state.begin({zlib, deflate64, report != nullptr}) && decode(state);
  if (report) *report = state.report();
  return ok ? state.checkAdler(log) : refuse("Inflate from source failed.", log);
}

}  // namespace

// ---- in one call ----

bool TolvaneDeflate::deflateFromSource(bool zlib, DataSource& source, _qxOutput& out, int level, _qxIoParams& io,
                                       LogBase& log) {
  DataBuffer buffer;
  return SourceDeflation(buffer, &out, io, log).run(zlib, source, level);
}

// Appends directly to `out`. After a failure or an abort, what was appended until then stays
// there.
bool TolvaneDeflate::deflateDb(bool zlib, const DataBuffer& in, DataBuffer& out, int level, ProgressMonitor* monitor,
                               LogBase& log) {
  LogContextExitor context(log, "deflateFromSource");
  _qxIoParams io(monitor);
  return SourceDeflation(out, nullptr, io, log).run(zlib, in, level);
}

bool TolvaneDeflate::deflateFile(bool zlib, const XString& inPath, const XString& outPath, int level,
                                 ProgressMonitor* monitor, LogBase& log) {
  FilePair files;
  if (!files.open(inPath.getUtf8(), outPath.getUtf8(), log)) return false;
  files.input.m_progressByBytes = true;
  LogContextExitor context(log, "deflateFile");
  _qxIoParams io(monitor);
  // end() is given the result of the work and so is called after a failure, too.
  return files.end(deflateFromSource(zlib, files.input, files.output, level, io, log), log);
}

bool TolvaneDeflate::deflateSourceWithCrc(DataSource& source, int level, _qxOutput& out, uint32_t& crc,
                                          uint64_t& length, _qxIoParams& io, LogBase& log) {
  DataBuffer buffer;
  SourceDeflation deflation(buffer, &out, io, log);
  deflation.m_computeCrc = true;
  const bool ok = deflation.run(false, source, level);
  // A failure gives zero for both, so that the values of half a source cannot pass for those of
  // the whole. The length is that of the uncompressed bytes, like the CRC.
  crc = ok ? deflation.m_crc.endStream() : 0;
  length = ok ? deflation.m_bytesIn : 0;
  return ok;
}

bool TolvaneDeflate::inflateFromSource(bool zlib, DataSource& source, _qxOutput& out, bool deflate64, _qxIoParams& io,
                                       MaxWait maxWait, LogBase& log, InflateReport* report) {
  return inflateWhole(zlib, deflate64, report, log,
                      [&](InflateState& state) { return state.inflateSource(source, out, io, maxWait, log); });
}

bool TolvaneDeflate::inflateFromSourcePM(bool zlib, DataSource& source, _qxOutput& out, bool deflate64,
                                         ProgressMonitor* monitor, LogBase& log, InflateReport* report) {
  _qxIoParams io(monitor);
  return inflateFromSource(zlib, source, out, deflate64, io, MaxWait::hours(), log, report);
}

bool TolvaneDeflate::inflateDb(bool zlib, const DataBuffer& in, DataBuffer& out, bool deflate64, _qxIoParams& io,
                               LogBase& log, InflateReport* report) {
  return inflateWhole(zlib, deflate64, report, log, [&](InflateState& state) {
    return state.inflateMemory(in.getData(), in.getSize(), out, io, log);
  });
}

bool TolvaneDeflate::inflateDbPM(bool zlib, const DataBuffer& in, DataBuffer& out, bool deflate64,
                                 ProgressMonitor* monitor, LogBase& log, InflateReport* report) {
  _qxIoParams io(monitor);
  return inflateDb(zlib, in, out, deflate64, io, log, report);
}

bool TolvaneDeflate::inflateFile(bool zlib, const XString& inPath, const XString& outPath, bool deflate64,
                                 ProgressMonitor* monitor, LogBase& log, InflateReport* report) {
  FilePair files;
  if (!files.open(inPath.getUtf8(), outPath.getUtf8(), log)) return false;
  files.input.m_progressByBytes = true;
  LogContextExitor context(log, "inflateFile");
  return files.end(inflateFromSourcePM(zlib, files.input, files.output, deflate64, monitor, log, report), log);
}

// ---- in pieces ----

bool TolvaneDeflate::feed(const uint8_t* bytes, size_t n, DataBuffer& out, const char* abortMessage, LogBase& log,
                          ProgressMonitor* monitor) {
  // An empty piece succeeds even without a stream. An abort below closes the stream, so the next
  // piece that has bytes is refused here.
  if (n && !m_deflater.isOpen()) return notInitialized(log);
  while (n) {
    const size_t piece = std::min(n, kBetweenAbortChecks);
    if (m_zlib) m_adler = adler32(m_adler, bytes, piece);
    if (!m_deflater.more(bytes, piece, out)) return outOfMemory(log);
    if (aborted(abortMessage, monitor, log)) {
      DataBuffer unwanted;
      m_deflater.end(unwanted);  // else the next piece would follow, and nobody would see that there is a gap
      return false;
    }
    bytes += piece;
    n -= piece;
  }
  return true;
}

bool TolvaneDeflate::beginDeflate(const uint8_t* bytes, size_t n, DataBuffer& out, LogBase& log,
                                  ProgressMonitor* monitor) {
  // Makes feed() skip the Adler-32 and writeAdlerTrailer() refuse, also when this object held a
  // zlib stream before.
  m_zlib = false;
  if (!m_deflater.begin(kDefaultLevel)) return outOfMemory(log);
  return feed(bytes, n, out, "Deflate aborted by application (1)", log, monitor);
}

bool TolvaneDeflate::beginDeflateDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  return beginDeflate(in.getData(), in.getSize(), out, log, monitor);
}

bool TolvaneDeflate::moreDeflate(const uint8_t* bytes, size_t n, DataBuffer& out, LogBase& log,
                                 ProgressMonitor* monitor) {
  return feed(bytes, n, out, "Deflate aborted by application (2)", log, monitor);
}

bool TolvaneDeflate::moreDeflateDb(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  return moreDeflate(in.getData(), in.getSize(), out, log, monitor);
}

bool TolvaneDeflate::endDeflate(DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  if (!m_deflater.isOpen()) return notInitialized(log);
  // The stream is ended before the monitor is asked, so after an abort at this point `out` holds
  // the end of the stream although the result is false.
  if (!m_deflater.end(out)) return outOfMemory(log);
  return !aborted("Deflate aborted by application (3)", monitor, log);
}

bool TolvaneDeflate::beginZlibDeflate(DataBuffer& out, LogBase& log) {
  // Stays set past endDeflate(), because writeAdlerTrailer() comes after it and asks for it.
  m_zlib = true;
  // Without this, a second stream of the same object would go on from the sum of the first.
  m_adler = 1;
  return (m_deflater.begin(kDefaultLevel) && out.appendUint16_be(kZlibHeader)) || outOfMemory(log);
}

bool TolvaneDeflate::moreDeflateFlushed(const DataBuffer& in, bool forceStored, DataBuffer& out, LogBase& log,
                                        ProgressMonitor* monitor) {
  constexpr uint32_t kWorthCompressing = 64;
  constexpr int kPieceLevel = 3;
  // Empty input writes nothing, not even a flush.
  if (in.isEmpty()) return true;
  if (!m_deflater.isOpen()) return notInitialized(log);
  // 63 bytes go at level 0 and 64 at level 3, while forceStored takes level 0 for any size. The
  // level is chosen anew for each piece.
  if (!m_deflater.setLevel(forceStored || in.getSize() < kWorthCompressing ? 0 : kPieceLevel, out))
    return outOfMemory(log);
  // The flush has to follow the whole piece. It is skipped when feeding failed, since an abort has
  // closed the stream by then.
  return moreDeflateDb(in, out, log, monitor) && (m_deflater.flush(out) || outOfMemory(log));
}

bool TolvaneDeflate::writeAdlerTrailer(DataBuffer& out, LogBase& log) {
  // Has to come once and after endDeflate(), which does not write the trailer itself.
  return m_zlib ? appendAdler(m_adler, out, log) : notInitialized(log);
}

bool TolvaneDeflate::moreInflate(const uint8_t* bytes, size_t n, _qxOutput& out, LogBase& log,
                                 ProgressMonitor* monitor) {
  // Unlike in feed(), the stream must be open even for an empty piece.
  if (!m_inflater.isOpen()) return refuse("Inflator not initialized.", log);
  _qxIoParams io(monitor);
  size_t leftOver = 0;
  return n == 0 || m_inflater.inflateBlock(bytes, n, leftOver, out, io, log);
}

bool TolvaneDeflate::beginInflate(bool zlib, const uint8_t* bytes, size_t n, DataBuffer& out, LogBase& log,
                                  ProgressMonitor* monitor) {
  OutputDataBuffer sink(out);
  // The sink wraps `out` for this call; later pieces bring their own. With n = 0 this just opens
  // the stream.
  return m_inflater.begin({.zlib = zlib}) && moreInflate(bytes, n, sink, log, monitor);
}

bool TolvaneDeflate::beginInflateDb(bool zlib, const DataBuffer& in, DataBuffer& out, LogBase& log,
                                    ProgressMonitor* monitor) {
  return beginInflate(zlib, in.getData(), in.getSize(), out, log, monitor);
}

bool TolvaneDeflate::endInflate() {
  // Asked before end(), which closes the stream.
  const bool wasOpen = m_inflater.isOpen();
  m_inflater.end();
  return wasOpen;
}

}  // namespace tolvane
