#include "io/file_handle.h"

#include <utility>

#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "platform/system.h"

namespace tolvane {

static bool refuseWithCause(const char* message, LogBase& log) {
  log.LogError(message);
  log.LogLastWindowsError();
  return false;
}

void TolvaneHandle::closeHandle() {
  closeFile(m_file);
  m_file = kNoFile;
}

bool TolvaneHandle::finish(LogBase& log) {
  const int file = std::exchange(m_file, kNoFile);
  return closeFile(file) || refuseWithCause("The disk has not taken all that was written.", log);
}

void TolvaneHandle::takeHandle(TolvaneHandle& other) {
  if (this == &other) return;
  closeHandle();
  m_file = std::exchange(other.m_file, kNoFile);
  m_appends = std::exchange(other.m_appends, false);
}

int64_t TolvaneHandle::fileSize64(LogBase& log) const {
  FileStatus status;
  if (!isHandleOpen()) return -1;
  if (fileStatus(m_file, status)) return static_cast<int64_t>(status.size);
  refuseWithCause("Failed to get file size (64)", log);
  return -1;
}

int64_t TolvaneHandle::getPosition64(LogBase& log) const {
  if (!isHandleOpen()) return -1;
  const int64_t position = seekFile(m_file, 0, SeekFrom::Here);
  if (position < 0) refuseWithCause("Failed to get file position (2)", log);
  return position;
}

bool TolvaneHandle::seek(int64_t offset, SeekFrom from, const char* message, LogBase& log) {
  if (!isHandleOpen()) return false;
  if (std::exchange(m_appends, false)) setFileAppends(m_file, false);
  if (seekFile(m_file, offset, from) >= 0) return true;
  refuseWithCause(message, log);
  log.LogDataInt64("position", offset);
  return false;
}

bool TolvaneHandle::setFilePointerAbsolute(int64_t offset, LogBase& log) {
  return seek(offset, SeekFrom::Start, "Failed to SetFilePointer to absolute file position", log);
}

bool TolvaneHandle::setFilePointerRelative(int64_t distance, LogBase& log) {
  return seek(distance, SeekFrom::Here, "Failed to SetFilePointer to relative file position", log);
}

bool TolvaneHandle::setFilePointerToEnd(LogBase& log) {
  return seek(0, SeekFrom::End, "Failed to SetFilePointer to end of file.", log);
}

bool TolvaneHandle::beginAppending(LogBase& log) {
  if (!setFilePointerToEnd(log)) return false;
  setFileAppends(m_file, true);
  return m_appends = true;
}

bool TolvaneHandle::truncateAt(int64_t size, LogBase& log) {
  if (!setFilePointerAbsolute(size, log)) return false;
  if (truncateFile(m_file, static_cast<uint64_t>(size))) return true;
  refuseWithCause("Failed to SetEndOfFile", log);
  log.LogDataInt64("position", size);
  return false;
}

bool TolvaneHandle::readBytes(void* out, uint32_t n, uint32_t& numRead, bool& endOfFile, LogBase& log) {
  numRead = 0;
  endOfFile = false;
  if (!out || !isHandleOpen()) return refuse(out ? "No file is open." : "NULL buf pointer.", log);
  const int64_t got = readFile(m_file, out, n);
  if (got < 0) {
    log.LogLastWindowsError();
    return false;
  }
  numRead = static_cast<uint32_t>(got);
  endOfFile = numRead < n;
  return true;
}

bool TolvaneHandle::writeBytes(const void* bytes, uint64_t n, LogBase& log) {
  if (!isHandleOpen()) return refuse("Failed to write because file is not open.", log);
  if (writeFile(m_file, bytes, n) == static_cast<int64_t>(n)) return true;
  LogContextExitor context(log, "WriteFileError");
  log.LogLastWindowsError();
  return false;
}

bool TolvaneHandle::getFileTimes(int64_t& created, int64_t& accessed, int64_t& modified) const {
  FileStatus status;
  if (!isHandleOpen() || !fileStatus(m_file, status)) return false;
  created = status.created;
  accessed = status.accessed;
  modified = status.modified;
  return true;
}

bool TolvaneHandle::setFileTimes(int64_t accessed, int64_t modified, LogBase& log) {
  if (!isHandleOpen()) return refuse("Cannot set file time because file is not open.", log);
  return tolvane::setFileTimes(m_file, accessed, modified) || refuseWithCause("Failed to set file time.", log);
}

}  // namespace tolvane
