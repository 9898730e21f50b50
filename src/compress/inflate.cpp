/*
 * Decodes deflate, zlib and deflate64 data through deflate::Decoder, while keeping counts and
 * checksums. begin has to succeed before anything is decoded, as it acquires the working memory
 * that end gives back. There are two ways: inflateBlock decodes into a window and passes it on to
 * a sink, and inflateMemory decodes straight into the caller's buffer. Both call decode again
 * while it asks for room. They also succeed when the input ends too early; checkComplete and
 * checkFinished tell afterwards.
 */
#include "compress/inflate.h"

#include <algorithm>

#include "compress/abort_check.h"
#include "compress/deflate/inflate_decoder.h"
#include "core/bytes/checksum.h"
#include "core/log/refuse.h"
#include "io/data_source.h"
#include "io/output.h"
#include "platform/large_pages.h"

namespace tolvane {

using Status = deflate::Decoder::Status;

constexpr uint32_t kHistory = deflate::kWindowSize64;
constexpr uint32_t kSlice = 1 << 18;  // decoded at a time: checksums and sinks find it in the cache
// Reads begin small and double, so that little is read in vain behind a short stream.
constexpr uint32_t kFirstRead = 1 << 12, kLargestRead = 1 << 17;

struct InflateState::Memory {
  deflate::Decoder decoder;
  uint8_t window[kHistory + kSlice];
  uint8_t input[kLargestRead];
};

struct InflateState::Step : deflate::Decoder::Buffers {
  Status status = Status::NeedsRoom;
};

bool InflateState::begin(Options options) {
  m_options = options;
  m_report = {};
  // Adler-32 starts at 1, not 0.
  m_adler = 1;
  m_trailerAdler = m_windowFill = 0;
  m_open = m_memory.acquire();
  if (m_open) m_memory->decoder.begin(options.zlib, options.deflate64);
  return m_open;
}

void InflateState::end() {
  // The report and checksums stay, so they can be checked after this.
  m_open = false;
  m_memory.release();
}

bool InflateState::decode(Step& step, _qxIoParams& io, LogBase& log) {
  if (shallAbort(io.m_monitor, log)) return refuse("Inflate aborted by application.", log);
  deflate::Decoder& decoder = m_memory->decoder;
  const uint8_t *const in = step.in, *const out = step.out;
  step.status = decoder.run(step);
  const size_t n = step.out - out;
  m_report.finished = decoder.finished();
  m_report.bytesIn += step.in - in;
  m_report.bytesOut += n;
  m_trailerAdler = decoder.trailerAdler();
  if (m_options.zlib) m_adler = adler32(m_adler, out, n);
  // The report holds the finished CRC; inverting it gives back the register, so the next slice can
  // go on from there.
  if (m_options.computeCrc) m_report.crc = ~crc32Register(~m_report.crc, out, n);
  if (step.status != Status::Damaged) return true;
  decoder.logDamage(log);
  log.LogDataInt64("nearInputOffset", int64_t(m_report.bytesIn));
  return false;
}

bool InflateState::inflateBlock(const uint8_t* bytes, size_t n, size_t& leftOver, _qxOutput& out, _qxIoParams& io,
                                LogBase& log) {
  leftOver = 0;
  uint8_t* const window = m_memory->window;
  Step step{{bytes, bytes + n, window, window + m_windowFill, std::end(m_memory->window)}};
  while (step.status == Status::NeedsRoom) {
    // The window is full: its last kHistory bytes move to the front, because later data may refer
    // back to them, and decoding goes on behind them.
    if (step.out == step.outEnd) step.out = std::copy_n(step.outEnd - kHistory, kHistory, window);
    const uint8_t* const start = step.out;
    const bool ok = decode(step, io, log);
    m_windowFill = uint32_t(step.out - window);
    // Before ok is looked at, so that the bytes ahead of the damage still reach the sink.
    if (!out.writeBytes(start, step.out - start, io, log)) return refuse("Failed to flush to output.", log);
    if (!ok) return false;
  }
  leftOver = step.inEnd - step.in;
  return true;
}

bool InflateState::inflateSource(DataSource& source, _qxOutput& out, _qxIoParams& io, MaxWait maxWait, LogBase& log) {
  LogContextExitor context(log, "inflateSource");
  out.resetCounters();
  size_t leftOver = 0;
  bool atEnd = false;
  for (uint32_t wanted = kFirstRead; !m_report.finished && !atEnd && !source.endOfStream();) {
    uint32_t numRead = 0;
    if (!source.readSourcePM(m_memory->input, wanted, numRead, atEnd, io, maxWait, log))
      return refuse("Data source read failed.", log);
    if (!inflateBlock(m_memory->input, numRead, leftOver, out, io, log)) return refuse("inflateBlock failed.", log);
    wanted = std::min(2 * wanted, kLargestRead);
  }
  // Bytes behind the end of the stream go back to the source, and its count is corrected to match.
  if (leftOver && source.skip(-int64_t(leftOver), log)) source.m_bytesRead -= leftOver;
  return true;
}

constexpr size_t kLeastRoom = 1024;

bool InflateState::reserve(DataBuffer& out, size_t n) {
  if (n + kLeastRoom <= out.getCapacity() - out.getSize()) return true;
  // Buffer sizes have 32 bits. Near that limit less than n may be added, and the call still
  // succeeds.
  if (out.getSize() == UINT32_MAX || !out.ensureBuffer(std::min<size_t>(out.getSize() + n + kLeastRoom, UINT32_MAX)))
    return false;
  preferLargePagesForBlock(out.getData(), out.getCapacity());
  return true;
}

// Room goes by what is really there: a guess from the input that is left, or as much again as was decoded so far.
static bool makeRoom(DataBuffer& out, size_t inputLeft) {
  constexpr size_t kUsualRatio = 5, kLargestGuess = 64 << 20;
  // With 1 MiB of input left, an empty buffer gets about 5 MiB, and one that holds 10 MiB gets
  // about 10 MiB more.
  return out.getCapacity() - out.getSize() >= kLeastRoom ||
         InflateState::reserve(out, std::max<size_t>(out.getSize(), std::min(inputLeft * kUsualRatio, kLargestGuess)));
}

bool InflateState::inflateMemory(const uint8_t* bytes, size_t n, DataBuffer& out, _qxIoParams& io, LogBase& log) {
  const uint32_t first = out.getSize();
  Step step{{bytes, bytes + n, nullptr, nullptr, nullptr}};
  while (step.status == Status::NeedsRoom) {
    if (!makeRoom(out, step.inEnd - step.in)) {
      log.LogError("Failed to allocate memory for output data buffer.");
      log.LogDataUint32("size", out.getSize());
      return false;
    }
    // makeRoom may have moved the block, so the pointers are taken anew from offsets. History
    // starts at first: what was in the buffer before is not part of it.
    step.history = out.getData() + first;
    step.out = out.getData() + out.getSize();
    step.outEnd = step.out + std::min(out.getCapacity() - out.getSize(), kSlice);
    const bool ok = decode(step, io, log);
    out.setDataSize(uint32_t(step.out - out.getData()));
    if (!ok) return false;
  }
  return true;
}

bool InflateState::checkAdler(LogBase& log) const {
  if (!m_options.zlib || (m_report.finished && m_adler == m_trailerAdler)) return true;
  log.LogError("Computed and received Adler checksums do NOT match.");
  log.LogHex("computedAdler", m_adler);
  // The received value is logged only for a finished stream, since the trailer stands behind the
  // data.
  if (m_report.checkFinished(log)) log.LogHex("receivedAdler", m_trailerAdler);
  return false;
}

// A stream cut short stops at the first check, so it is reported once.
bool InflateState::checkComplete(LogBase& log) const { return m_report.checkFinished(log) && checkAdler(log); }

bool InflateReport::checkFinished(LogBase& log) const {
  if (finished) return true;
  log.LogError("The compressed data ends too early.");
  log.LogDataInt64("numBytesDecoded", int64_t(bytesOut));
  return false;
}

}  // namespace tolvane
