/*
 * Brings bytes from files, memory or another source to a caller or an output, and keeps a byte
 * count, an optional CRC and progress on the way. The copy loops in the base class ask endOfStream
 * before each block and then call readSource, so a source has to report its end truthfully, also
 * after a failed read. A file source holds that end in a flag which reads set and successful seeks
 * clear, under its own lock. Sources of known length compare a position with the length instead.
 * The buffered source fills a block from another source and remembers whether that one ended or
 * failed.
 */
#include "io/data_source.h"

#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <memory>

#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "io/file_sys.h"
#include "io/output.h"
#include "platform/system.h"

namespace tolvane {

constexpr uint32_t kBlockSize = 1 << 17;

// Null when memory is short, instead of an exception, so each caller tests the result.
static std::unique_ptr<uint8_t[]> newBlock() {
  return std::unique_ptr<uint8_t[]>(new (std::nothrow) uint8_t[kBlockSize]);
}

// ---- DataSource ----

bool DataSource::readSource(void*, uint32_t, uint32_t& numRead, bool& endOfStream, _qxIoParams&, MaxWait, LogBase&) {
  // A source that supplies no read of its own is empty: the read succeeds, brings nothing and
  // reports the end.
  numRead = 0;
  endOfStream = true;
  return true;
}

bool DataSource::_readSourceDb(DataBuffer&, bool& endOfStream, _qxIoParams&, uint32_t, MaxWait, LogBase&) {
  endOfStream = true;
  return true;
}

// The CRC covers only what passes through here. computeCrcAndSize has a running value of its own
// and leaves this one and the byte count alone.
void DataSource::countRead(const void* bytes, uint32_t n) {
  m_bytesRead += n;
  if (m_computeCrc) m_crc.moreData(static_cast<const uint8_t*>(bytes), n);
}

bool DataSource::reportRead(uint32_t n, _qxIoParams& io, const char* abortMessage, LogBase& log) {
  if (!io.m_monitor) return true;
  // Both monitor calls return true for an abort, while this method returns true to go on. Without
  // m_progressByBytes the monitor is only asked for an abort, and its progress doesn't move.
  if (!(m_progressByBytes ? io.m_monitor->consumeProgress(n, log) : io.m_monitor->abortCheck(log))) return true;
  return refuse(abortMessage, log);
}

bool DataSource::readSourcePM(void* out, uint32_t maxBytes, uint32_t& numRead, bool& endOfStream, _qxIoParams& io,
                              MaxWait maxWait, LogBase& log) {
  if (!readSource(out, maxBytes, numRead, endOfStream, io, maxWait, log)) return false;
  if (numRead == 0) return true;
  countRead(out, numRead);
  // After an abort the result is false, but the bytes are already in out, numRead is set and they
  // have been counted.
  return reportRead(numRead, io, "Source read aborted by application callback.", log);
}

bool DataSource::readSource(void* out, uint32_t maxBytes, uint32_t& numRead, ProgressMonitor* monitor, LogBase& log) {
  _qxIoParams io(monitor);
  bool end = false;
  // The end flag is dropped here, so callers of this overload ask endOfStream instead.
  return readSourcePM(out, maxBytes, numRead, end, io, MaxWait::hours(), log);
}

// Reads from the current position to the end and leaves the source there, so a caller that wants
// the bytes afterwards has to go back first. Both results stay 0 unless the whole source was read.
bool DataSource::computeCrcAndSize(uint32_t& crc, int64_t& size, ProgressMonitor* monitor, LogBase& log) {
  crc = 0;
  size = 0;
  const auto block = newBlock();
  if (!block) return false;
  ZipCRC running;
  int64_t total = 0;
  _qxIoParams io(monitor);
  while (!endOfStream()) {
    uint32_t numRead = 0;
    bool end = false;
    if (!readSource(block.get(), kBlockSize, numRead, end, io, MaxWait::hours(), log)) return false;
    if (monitor && monitor->consumeProgress(numRead, log)) return false;
    running.moreData(block.get(), numRead);
    total += numRead;
  }
  crc = running.endStream();
  size = total;
  return true;
}

// ---- copies ----

bool DataSource::copyNToOutputBuf(int64_t n, _qxOutput& out, void* block, uint32_t blockSize, _qxIoParams& io,
                                  MaxWait maxWait, LogBase& log) {
  if (n < 0) return false;
  if (n == 0 || !block || blockSize == 0) return true;
  while (!endOfStream()) {
    uint32_t numRead = 0;
    bool end = false;
    // Never asks for more than is still due, so the source stops right behind the n bytes. With n
    // = 300000 and a block of 131072, the reads ask for at most 131072, 131072 and 37856.
    const auto wanted = static_cast<uint32_t>(std::min<int64_t>(n, blockSize));
    if (!readSource(block, wanted, numRead, end, io, maxWait, log)) break;
    // A read may bring nothing without being the end. The loop condition decides whether to try
    // again.
    if (numRead == 0) continue;
    countRead(block, numRead);
    n -= numRead;
    if (!out.writeBytes(block, numRead, io, log)) return refuse("Failed to write data to output.", log);
    if (!reportRead(numRead, io, "Input aborted by application callback.", log)) return false;
    // Tested before the loop asks for the end, because the last byte wanted may also be the last
    // one of the source.
    if (n == 0) return true;
  }
  // Reached when the source ends too early and also when a read fails.
  return refuse("Data source did not contain the full amount expected.", log);
}

bool DataSource::copyNToOutput(_qxOutput& out, int64_t n, _qxIoParams& io, MaxWait maxWait, LogBase& log) {
  const auto block = newBlock();
  return block && copyNToOutputBuf(n, out, block.get(), kBlockSize, io, maxWait, log);
}

bool DataSource::copyNToOutputPM(_qxOutput& out, int64_t n, ProgressMonitor* monitor, LogBase& log) {
  _qxIoParams io(monitor);
  return copyNToOutput(out, n, io, MaxWait::hours(), log);
}

bool DataSource::copyToOutput(_qxOutput& out, int64_t* numCopied, _qxIoParams& io, MaxWait maxWait, LogBase& log) {
  if (numCopied) *numCopied = 0;
  const auto block = newBlock();
  if (!block) return refuse("Failed to allocate temp buffer.", log);
  while (!endOfStream()) {
    uint32_t numRead = 0;
    bool end = false;
    if (!readSource(block.get(), kBlockSize, numRead, end, io, maxWait, log))
      return refuse("Failed to read more from data source.", log);
    if (numRead == 0) continue;
    countRead(block.get(), numRead);
    // Counts what was read, before it is written. After a failed write the number includes the
    // block that didn't get through.
    if (numCopied) *numCopied += numRead;
    if (!out.writeBytes(block.get(), numRead, io, log)) return refuse("Failed to write data to output.", log);
    if (!reportRead(numRead, io, "Copy-to-output aborted in application event callback.", log)) return false;
  }
  return true;
}

bool DataSource::copyToOutputPM(_qxOutput& out, int64_t* numCopied, ProgressMonitor* monitor, LogBase& log) {
  _qxIoParams io(monitor);
  return copyToOutput(out, numCopied, io, MaxWait::hours(), log);
}

// ---- FileDataSource ----

FileDataSource::~FileDataSource() { closeFileDataSource(); }

bool FileDataSource::openDataSourceFile(const XString& path, LogBase& log) {
  return openDataSourceFileUtf8(path.getUtf8(), log);
}

bool FileDataSource::openDataSourceFileUtf8(const char* path, LogBase& log) {
  CritSecExitor lock(this);
  closeFileDataSource();
  uint32_t error = kOpenOk;
  const bool ok = FileSys::openForReadInto(m_file, path, error, log);
  // A missing folder counts as a missing file. The system's error is looked at before anything is
  // logged, so that logging can't change it.
  m_fileNotFound = !ok && (getLastError() == kErrorFileNotFound || getLastError() == kErrorPathNotFound);
  m_accessDenied = error == kOpenDenied;
  if (!ok) log.LogError("Failed to open file data source.");
  return ok;
}

void FileDataSource::closeFileDataSource() {
  CritSecExitor lock(this);
  m_file.closeHandle();
  // The flag is ready for the next file. Until one is open, endOfStream still returns true because
  // there is no open handle.
  m_atEnd = false;
}

int64_t FileDataSource::getFileSize64(LogBase& log) {
  CritSecExitor lock(this);
  return m_file.fileSize64(log);
}

bool FileDataSource::getFileTimes(int64_t& created, int64_t& accessed, int64_t& modified) {
  CritSecExitor lock(this);
  return m_file.getFileTimes(created, accessed, modified);
}

uint32_t FileDataSource::getPosixMode() {
  CritSecExitor lock(this);
  FileStatus status;
  // If the system can't tell, 0644 stands in: the owner may read and write, others may read.
  return fileStatus(m_file.descriptor(), status) ? status.mode : 0644;
}

bool FileDataSource::readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& endOfStream, _qxIoParams&,
                                MaxWait, LogBase& log) {
  CritSecExitor lock(this);
  numRead = 0;
  endOfStream = false;
  if (!out || maxBytes == 0 || !m_file.isHandleOpen()) return false;
  const bool ok = m_file.readBytes(out, maxBytes, numRead, endOfStream, log);
  // A failed read counts as the end too. Otherwise a loop that runs until endOfStream and ignores
  // the failure would never finish.
  m_atEnd = !ok || endOfStream;
  return ok;
}

bool FileDataSource::_readSourceDb(DataBuffer& out, bool& endOfStream, _qxIoParams& io, uint32_t maxBytes,
                                   MaxWait maxWait, LogBase& log) {
  // A request for 0 bytes becomes 1, since readSource refuses 0, and more than 65536 is cut to
  // that. The size of out grows only after a successful read, so the reserved space doesn't show
  // up as data after a failure.
  const uint32_t wanted = std::clamp<uint32_t>(maxBytes, 1, 65536);
  uint8_t* space = out.getAppendPtr(wanted);
  uint32_t numRead = 0;
  return space && readSource(space, wanted, numRead, endOfStream, io, maxWait, log) && out.addToSize(numRead);
}

bool FileDataSource::endOfStream() {
  CritSecExitor lock(this);
  return m_atEnd || !m_file.isHandleOpen();
}

bool FileDataSource::seekSource(int64_t position, LogBase& log) {
  CritSecExitor lock(this);
  if (!m_file.isHandleOpen() || !m_file.setFilePointerAbsolute(position, log)) return false;
  // Only a successful seek takes back the end. After a failed one the source stays as it was.
  m_atEnd = false;
  return true;
}

bool FileDataSource::skip(int64_t distance, LogBase& log) {
  CritSecExitor lock(this);
  if (!m_file.isHandleOpen()) return refuse("Cannot fseek relative, file already closed.", log);
  if (!m_file.setFilePointerRelative(distance, log)) return refuse("Failed to seek to relative offset in file", log);
  m_atEnd = false;
  return true;
}

int64_t FileDataSource::position() {
  CritSecExitor lock(this);
  LogNull quiet;
  return m_file.getPosition64(quiet);
}

void FileDataSource::rewind() {
  LogNull quiet;
  seekSource(0, quiet);
}

// The position of a little-endian value in a block, or n.
static size_t findValue(const uint8_t* block, size_t n, uint32_t value) {
  uint8_t bytes[4];
  // The bytes are compared in the machine's own order, which is little-endian on a little-endian
  // machine: 0x11223344 is searched for as 44 33 22 11. The result n can't be mistaken for a
  // match, because a match begins before n.
  memcpy(bytes, &value, sizeof bytes);
  const void* found = n < 4 ? nullptr : memmem(block, n, bytes, sizeof bytes);
  return found ? static_cast<size_t>(static_cast<const uint8_t*>(found) - block) : n;
}

bool FileDataSource::scanForUint32(uint32_t value, LogBase& log) {
  CritSecExitor lock(this);
  const auto block = newBlock();
  if (!block || !m_file.isHandleOpen()) return false;
  uint32_t kept = 0;  // bytes from the block before, where the value may have begun
  for (;;) {
    uint32_t numRead = 0;
    bool end = false;
    if (!m_file.readBytes(block.get() + kept, kBlockSize - kept, numRead, end, log) || numRead == 0) return false;
    const uint32_t size = kept + numRead;
    const size_t at = findValue(block.get(), size, value);
    // The file already stands at the end of the block, so this goes back to just behind the value.
    // With size 100 and a match at 40 the distance is 44 - 100 = -56. skip also clears the end
    // flag.
    if (at != size) return skip(static_cast<int64_t>(at) + 4 - size, log);
    // A value cut by the block's end has at most 3 of its 4 bytes here. They move to the front and
    // the next read continues behind them. The ranges overlap when the block holds fewer than 6
    // bytes, hence memmove.
    kept = std::min<uint32_t>(size, 3);
    memmove(block.get(), block.get() + size - kept, kept);
  }
}

// ---- SizedSource ----

bool SizedSource::seekSource(int64_t position, LogBase&) {
  // A position outside the source is moved to the nearer end, and the seek still succeeds.
  m_position = std::clamp<int64_t>(position, 0, m_length);
  return true;
}

bool SizedSource::skip(int64_t distance, LogBase&) {
  // The distance is limited before it is added, so the sum can't overflow. At position 10 of 100,
  // a distance of -50 becomes -10 and one of 500 becomes 90. The caller isn't told that it was
  // cut.
  m_position += std::clamp(distance, -m_position, m_length - m_position);
  return true;
}

// ---- MemoryDataSource ----

void MemoryDataSource::releaseData() { setMemory(nullptr, 0, false); }

void MemoryDataSource::setMemory(const uint8_t* data, uint64_t length, bool owned) {
  // Owned memory is given back with free, so it has to come from malloc or its kin. Setting the
  // same pointer again doesn't free it.
  if (m_owned && m_data != data) free(const_cast<uint8_t*>(m_data));
  m_data = data;
  m_length = int64_t(length);
  m_position = 0;
  m_owned = owned;
}

void MemoryDataSource::initializeMemSource(const void* bytes, uint64_t n) {
  // The bytes are borrowed, not copied, and must outlive their use here. A null pointer gives an
  // empty source, whatever n says.
  setMemory(static_cast<const uint8_t*>(bytes), bytes ? n : 0, false);
}

void MemoryDataSource::takeDataBuffer(DataBuffer& bytes) {
  // The size is taken before releaseData gives the bytes away. From then on this source frees
  // them.
  const uint32_t n = bytes.getSize();
  setMemory(bytes.releaseData(), n, true);
}

bool MemoryDataSource::readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& endOfStream, _qxIoParams&,
                                  MaxWait, LogBase&) {
  numRead = 0;
  endOfStream = false;
  if (!out || maxBytes == 0) return false;
  numRead = nextReadSize(maxBytes);
  // Skipped for 0 bytes, since an empty source may have a null pointer.
  if (numRead) memcpy(out, remainingData(), numRead);
  m_position += numRead;
  // Reported together with the last bytes. A read at the end succeeds and brings nothing.
  endOfStream = m_position >= m_length;
  return true;
}

bool MemoryDataSource::_readSourceDb(DataBuffer& out, bool& endOfStream, _qxIoParams&, uint32_t maxBytes, MaxWait,
                                     LogBase&) {
  // A maxBytes of 0 means 1024 here, whereas readSource refuses it.
  const uint32_t n = nextReadSize(maxBytes ? maxBytes : 1024);
  const bool ok = out.append(m_data ? remainingData() : nullptr, n);
  m_position += n;
  endOfStream = m_position >= m_length;
  return ok;
}

bool MemoryDataSource::scanForUint32(uint32_t value, LogBase&) {
  const size_t at = m_data ? findValue(remainingData(), remainingSize(), value) : 0;
  const bool found = at != remainingSize();
  // Found, the position is just behind the value. Not found, everything is skipped to the end. An
  // empty source gets 0 for both at and the remaining size, which counts as not found.
  m_position = found ? m_position + int64_t(at + sizeof value) : m_length;
  return found;
}

// ---- BufferedSource ----

void BufferedSource::setSource(DataSource* source) {
  // Setting the same source again keeps its end and failure. Another source starts without them.
  if (m_source != source) m_atEnd = m_failed = false;
  m_source = source;
}

// Overwrites the block, so the bytes in it must have been used up before. False means that nothing
// more came, and m_failed tells a failure from a plain end.
bool BufferedSource::refill(ProgressMonitor* monitor, LogBase& log) {
  m_index = m_size = 0;
  do {
    // A null source counts as a failed read. The flag stays set through later calls, so nothing
    // more comes until setSource gets a different source.
    m_failed |= !m_source || !m_source->readSource(m_block, sizeof m_block, m_size, monitor, log);
  } while (!m_failed && m_size == 0 && !m_source->endOfStream());  // a read may bring nothing before the end
  // Bytes that a failing read may have brought aren't handed out.
  if (m_failed) m_size = 0;
  if (m_size == 0) m_atEnd = true;
  return m_size != 0;
}

}  // namespace tolvane
