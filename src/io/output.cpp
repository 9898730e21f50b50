#include "io/output.h"

#include <string.h>

#include <algorithm>

#include "core/bytes/checksum.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "io/file_sys.h"
#include "platform/system.h"

namespace tolvane {

// ---- _qxOutput ----

_qxOutput::~_qxOutput() { delete m_transform; }

void _qxOutput::setTransform(DataTransform* transform) {
  if (m_transform != transform) delete m_transform;
  m_transform = transform;
}

void _qxOutput::resetCounters() {
  m_startTick = getTickCount();
  if (m_statistics.bytesPerSecond) *m_statistics.bytesPerSecond = 0;
  if (m_statistics.byteTotal) *m_statistics.byteTotal = 0;
  if (m_statistics.percentDone) *m_statistics.percentDone = 0;
}

void _qxOutput::updateStatistics(uint32_t n) {
  const Statistics& s = m_statistics;
  if (!s.byteTotal) return;
  *s.byteTotal += n;
  if (const uint32_t elapsed = getTickCount() - m_startTick; s.bytesPerSecond && elapsed)
    *s.bytesPerSecond = static_cast<uint32_t>(static_cast<double>(*s.byteTotal) * 1000 / elapsed);
  if (s.percentDone)
    *s.percentDone =
        s.expectedTotal < 1
            ? 0
            : static_cast<uint32_t>(static_cast<double>(*s.byteTotal) * 100 / static_cast<double>(s.expectedTotal));
}

bool _qxOutput::abortedBy(uint32_t n, _qxIoParams& io, LogBase& log) {
  if (!io.m_monitor) return false;
  if (!(m_progressByBytes ? io.m_monitor->consumeProgress(n, log) : io.m_monitor->abortCheck(log))) return false;
  log.LogError("Output aborted by application callback.");
  return m_failed = true;
}

bool _qxOutput::writePiece(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  updateStatistics(n);
  if (m_computeAdler) m_adler = adler32(m_adler, static_cast<const uint8_t*>(bytes), n);
  if (!_writeBytes(bytes, n, io, log)) {
    m_failed = true;
    return false;
  }
  m_bytesWritten += n;
  return true;
}

bool _qxOutput::writeBytes(const void* bytes, size_t n, _qxIoParams& io, LogBase& log) {
  if (!bytes) return true;
  constexpr size_t kEncoded = 1 << 15, kPlain = 1 << 30;
  uint8_t encoded[kEncoded];
  const auto* from = static_cast<const uint8_t*>(bytes);
  while (n > 0) {
    const auto piece = static_cast<uint32_t>(std::min(n, m_transform ? kEncoded : kPlain));
    const uint8_t* stored = from;
    if (m_transform) {
      memcpy(encoded, from, piece);
      if (!m_transform->encodeInPlace(encoded, piece)) {
        log.LogError("transform/encode failed.");
        m_failed = true;
        return false;
      }
      stored = encoded;
    }
    if (!writePiece(stored, piece, io, log))
      return refuse(m_transform ? "Failed to write encoded bytes." : "Failed to write bytes.", log);
    if (abortedBy(piece, io, log)) return false;
    from += piece;
    n -= piece;
  }
  return true;
}

bool _qxOutput::writeBytesPM(const void* bytes, size_t n, ProgressMonitor* monitor, LogBase& log) {
  _qxIoParams io(monitor);
  return writeBytes(bytes, n, io, log);
}

bool _qxOutput::writeDb(const DataBuffer& bytes, _qxIoParams& io, LogBase& log) {
  return writeBytes(bytes.getData(), bytes.getSize(), io, log);
}

bool _qxOutput::writeDbPM(const DataBuffer& bytes, ProgressMonitor* monitor, LogBase& log) {
  return writeBytesPM(bytes.getData(), bytes.getSize(), monitor, log);
}

bool _qxOutput::writeSb(const StringBuffer& text, _qxIoParams& io, LogBase& log) {
  return writeBytes(text.getString(), text.getSize(), io, log);
}

bool _qxOutput::writeNumber(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  uint8_t stored[8];
  memcpy(stored, bytes, n);
  if (m_transform && !m_transform->encodeInPlace(stored, n)) {
    log.LogError("transform/encode failed.");
    m_failed = true;
    return false;
  }
  return writePiece(stored, n, io, log);
}

// ---- OutputFile ----

OutputFile::~OutputFile() { closeFile(); }

bool OutputFile::open(const char* path, Existing existing, uint32_t& error, LogBase& log, bool ownerOnly) {
  CritSecExitor lock(this);
  m_path.setFromUtf8(path);
  m_rawBytesWritten = 0;
  const OpenHow how{.exclusive = true, .ownerOnly = ownerOnly};
  return existing == kReplace ? FileSys::openReplacingInto(m_file, path, how, error, log)
                              : FileSys::openForAppendInto(m_file, path, error, log);
}

void OutputFile::adopt(TolvaneHandle& file, const char* path) {
  CritSecExitor lock(this);
  m_file.takeHandle(file);
  m_path.setFromUtf8(path);
  m_rawBytesWritten = 0;
}

void OutputFile::closeFile() {
  CritSecExitor lock(this);
  m_file.closeHandle();
}

bool OutputFile::finish(LogBase& log) {
  CritSecExitor lock(this);
  return m_file.finish(log);
}

int64_t OutputFile::getFileSize64(LogBase& log) {
  CritSecExitor lock(this);
  return m_file.fileSize64(log);
}

bool OutputFile::truncateAt(int64_t size, LogBase& log) {
  CritSecExitor lock(this);
  return m_file.truncateAt(size, log);
}

bool OutputFile::setFileTimes(int64_t accessed, int64_t modified, LogBase& log) {
  CritSecExitor lock(this);
  if (m_file.isHandleOpen()) return m_file.setFileTimes(accessed, modified, log);
  if (!m_path.isEmpty()) return FileSys::setFileTimes(m_path.getUtf8(), accessed, modified, log);
  return refuse("Cannot set file time because output file path is empty.", log);
}

bool OutputFile::_writeBytes(const void* bytes, uint32_t n, _qxIoParams&, LogBase& log) {
  CritSecExitor lock(this);
  if (!m_file.writeBytes(bytes, n, log)) return false;
  m_rawBytesWritten += n;
  return true;
}

bool OutputFile::seekToEnd(LogBase& log) {
  CritSecExitor lock(this);
  return m_file.setFilePointerToEnd(log);
}

bool OutputFile::setFilePointer(int64_t position, LogBase& log) {
  CritSecExitor lock(this);
  return m_file.setFilePointerAbsolute(position, log);
}

int64_t OutputFile::getPosition() {
  CritSecExitor lock(this);
  LogNull quiet;
  return m_file.getPosition64(quiet);
}

bool OutputFile::resetOutput(LogBase& log) {
  CritSecExitor lock(this);
  if (m_rawBytesWritten == 0) return true;
  m_rawBytesWritten = 0;
  return m_file.truncateAt(0, log);
}

// ---- OutputDataBuffer ----

bool OutputDataBuffer::_writeBytes(const void* bytes, uint32_t n, _qxIoParams&, LogBase& log) {
  if (m_outOfMemory) return false;
  const uint64_t end = uint64_t{m_index} + n;
  const uint32_t size = m_target.getSize();
  const uint32_t over = m_index < size ? std::min(n, size - m_index) : 0;  // bytes that replace others
  const bool gapFilled = m_index <= size || m_target.appendCharN(0, m_index - size);
  if (end > UINT32_MAX || !gapFilled || !m_target.append(static_cast<const uint8_t*>(bytes) + over, n - over)) {
    log.LogError("Failed to allocate memory for output data buffer.");
    log.LogDataUint32("m_idx", m_index);
    log.LogDataUint32("size", n);
    m_outOfMemory = true;
    return false;
  }
  if (over) memcpy(m_target.getData() + m_index, bytes, over);
  m_index = static_cast<uint32_t>(end);
  return true;
}

bool OutputDataBuffer::seekToEnd(LogBase&) {
  m_index = m_target.getSize();
  return true;
}

bool OutputDataBuffer::setFilePointer(int64_t position, LogBase&) {
  if (m_outOfMemory || position < 0 || position > UINT32_MAX) return false;
  m_index = static_cast<uint32_t>(position);
  return true;
}

bool OutputDataBuffer::resetOutput(LogBase&) {
  m_index = 0;
  m_target.clear();
  return true;
}

// ---- OutputPipeCrlf ----

bool OutputPipeCrlf::_writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  if (!m_next) return false;
  if (m_mode < kToCrlf || m_mode > kBareLfToCrlf) return m_next->writeBytes(bytes, n, io, log);
  uint8_t converted[16384];
  size_t size = 0;
  const auto* from = static_cast<const uint8_t*>(bytes);
  uint8_t previous = m_previous;
  for (uint32_t i = 0; i < n; i++) {
    const uint8_t c = from[i];
    if (m_mode == kToLf) {
      // A CR becomes an LF at once; an LF that follows it says nothing new.
      if (c == '\r')
        converted[size++] = '\n';
      else if (c != '\n' || previous != '\r')
        converted[size++] = c;
    } else {
      if (c == '\n' && previous != '\r') converted[size++] = '\r';
      if (c != '\n' && previous == '\r' && m_mode == kToCrlf) converted[size++] = '\n';
      converted[size++] = c;
    }
    previous = c;
    if (size + 2 > sizeof converted) {
      if (!m_next->writeBytes(converted, size, io, log)) return false;
      size = 0;
    }
  }
  m_previous = previous;
  return m_next->writeBytes(converted, size, io, log);
}

// ---- BufferedOutput ----

void BufferedOutput::setSink(_qxOutput* next) {
  if (m_next != next) m_failed = false;
  m_next = next;
}

bool BufferedOutput::writeItems(const void* bytes, size_t n, ProgressMonitor* monitor, LogBase& log) {
  if (!bytes || n == 0) return true;
  m_total += n;
  if (n > sizeof m_block - m_size) {
    if (!flushToSink(monitor, log)) return false;
    if (n >= sizeof m_block) {
      if (m_next && !m_next->writeBytesPM(bytes, n, monitor, log)) m_failed = true;
      return !m_failed;
    }
  }
  memcpy(m_block + m_size, bytes, n);
  m_size += static_cast<uint32_t>(n);
  return !m_failed;
}

bool BufferedOutput::flushToSink(ProgressMonitor* monitor, LogBase& log) {
  const bool ok = !m_next || m_next->writeBytesPM(m_block, m_size, monitor, log);
  m_size = 0;
  if (!ok) m_failed = true;
  return ok;
}

}  // namespace tolvane
