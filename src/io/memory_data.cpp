#include "io/memory_data.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "io/file_sys.h"

namespace tolvane {

static constexpr uint32_t kSearchBlockSize = 65536;

void MemoryData::clear() {
  m_file.closeHandle();
  m_path.clear();
  m_bytes.clearWithDeallocate();
  m_memory = nullptr;
  m_size = 0;
}

bool MemoryData::takeDataBuffer(DataBuffer& bytes) {
  clear();
  if (!m_bytes.takeData(bytes)) return false;
  m_memory = m_bytes.getData();
  m_size = m_bytes.getSize();
  return true;
}

bool MemoryData::setDataFromFileUtf8(const char* path, LogBase& log) {
  clear();
  if (!FileSys::openRegularFileInto(m_file, path, m_status, log)) {
    log.LogError("Failed to set MemoryData from file.");
    log.LogData("filePath", path);
    return false;
  }
  m_path = path;
  m_size = m_file.fileSize64(log);
  return true;
}

bool MemoryData::hasFileChanged() const {
  FileStatus now;
  return isFileBacked() && !(fileStatus(m_file.descriptor(), now) && now.isUnchanged(m_status));
}

bool MemoryData::checkRange(int64_t offset, uint32_t n, LogBase& log) const {
  if (offset < 0 || offset >= m_size)
    log.LogError("Address is beyond data length");
  else if (n > m_size - offset)
    log.LogError("Not enough bytes remaining to fulfill memory-data request.");
  else
    return true;
  log.LogDataInt64("addr64", offset);
  log.LogDataInt64("dataLen", m_size);
  return false;
}

bool MemoryData::readAt(int64_t offset, void* out, uint32_t n, LogBase& log) const {
  if (!checkRange(offset, n, log)) return false;
  if (m_memory) return std::memcpy(out, m_memory + offset, n);
  const int64_t numRead = readFileAt(m_file.descriptor(), offset, out, n);
  if (numRead == n) return true;
  if (numRead < 0) log.LogLastWindowsError();
  return refuse("File access error: did not read full requested amount of data.", log);
}

const uint8_t* MemoryData::getBytesAtExact(int64_t offset, uint32_t n, LogBase& log) {
  if (!checkRange(offset, n, log)) return nullptr;
  if (m_memory) return m_memory + offset;
  const int64_t inPiece = offset - m_pieceOffset;
  if (inPiece >= 0 && inPiece < m_bytes.getSize() && n <= m_bytes.getSize() - inPiece)
    return m_bytes.getData() + inPiece;
  m_bytes.clear();
  uint8_t* piece = m_bytes.getAppendPtr(n);
  if (!piece) log.LogMemoryAllocFailed(1060, n);
  if (!piece || !readAt(offset, piece, n, log)) return nullptr;
  m_bytes.addToSize(n);
  m_pieceOffset = offset;
  return piece;
}

const uint8_t* MemoryData::getBytesAtMost(int64_t offset, uint32_t n, uint32_t& numGot, LogBase& log) {
  if (offset >= 0 && offset < m_size) n = static_cast<uint32_t>(std::min<int64_t>(n, m_size - offset));
  const uint8_t* bytes = getBytesAtExact(offset, n, log);
  numGot = bytes ? n : 0;
  return bytes;
}

bool MemoryData::findUint32(int64_t& offset, uint32_t value) {
  LogNull quiet;
  uint32_t size = 0;
  for (int64_t at = offset;; at += size - (sizeof value - 1)) {  // the value may lie across two blocks
    const uint8_t* block = getBytesAtMost(at, kSearchBlockSize, size, quiet);
    if (size < sizeof value) return false;
    if (const uint8_t* found = DataBuffer::findBytesIn(block, size, &value, sizeof value)) {
      offset = at + (found - block);
      return true;
    }
  }
}

// ---- windows ----

void MemDataObjSource::initWindow(MemoryData* data, int64_t start, int64_t length) {
  m_data = data;
  m_start = start;
  m_length = std::max<int64_t>(length, 0);
  if (start > 0) m_length = std::min(m_length, std::max<int64_t>(INT64_MAX - start, 1));  // so that sums fit
  m_position = 0;
}

bool MemDataObjSource::readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& ended, _qxIoParams&, MaxWait,
                                  LogBase& log) {
  numRead = 0;
  ended = endOfStream();
  if (ended) return true;
  if (!out || maxBytes == 0 || !m_data)
    return refuse(m_data ? "Internal error: No output buffer provided." : "Internal error: No memData.", log);
  // A window that reaches beyond the data gives what there is, and fails after that.
  const int64_t offset = m_start + m_position;
  uint32_t n = nextReadSize(maxBytes);
  if (offset >= 0 && offset < m_data->getSize64()) n = uint32_t(std::min<int64_t>(n, m_data->getSize64() - offset));
  if (!m_data->readAt(offset, out, n, log)) {
    log.LogError("Failed to get bytes at current index.");
    log.LogDataInt64("curIndex", offset);
    return false;
  }
  numRead = n;
  m_position += n;
  ended = endOfStream();
  return true;
}

bool MemDataObjSource::_readSourceDb(DataBuffer& out, bool& ended, _qxIoParams& io, uint32_t maxBytes, MaxWait maxWait,
                                     LogBase& log) {
  constexpr uint32_t kLargestRead = 1 << 20;  // the length of the window is no reason to reserve memory
  const uint32_t wanted = nextReadSize(std::min(maxBytes, kLargestRead));
  uint32_t numRead = 0;
  return readSource(out.getAppendPtr(wanted), wanted, numRead, ended, io, maxWait, log) &&
         (numRead == 0 || out.addToSize(numRead));
}

bool MemDataObjSource::scanForUint32(uint32_t value, LogBase&) {
  int64_t offset = m_start + m_position;
  const bool found = m_data && m_data->findUint32(offset, value);
  m_position = found ? offset + int64_t{sizeof value} - m_start : m_length;
  m_length = std::max(m_length, m_position);
  return found;
}

}  // namespace tolvane
