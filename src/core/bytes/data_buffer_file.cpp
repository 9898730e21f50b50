// Buffers that are loaded from files and saved to them.
#include <algorithm>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/xstring.h"
#include "io/file_sys.h"

namespace tolvane {

static bool failed(LogBase& log, const char* message, const char* path) {
  log.LogError(message);
  log.LogData("path", path);
  return false;
}

// Appends what is left of a file. Its size is only a hint: that of a pipe or of a file in /proc reads as 0.
static bool readRest(TolvaneHandle& file, uint64_t sizeHint, DataBuffer& out, LogBase& log) {
  constexpr uint32_t kStep = 1 << 16;
  if (sizeHint > UINT32_MAX || !out.ensureBuffer(std::min<uint64_t>(sizeHint + kStep + 1, UINT32_MAX))) {
    log.LogError(sizeHint > UINT32_MAX ? "The file is too large to be held in memory."
                                       : "Out of memory for data buffer");
    log.LogDataInt64("fileSize", static_cast<int64_t>(sizeHint));
    return false;
  }
  for (bool end = false; !end;) {
    const uint32_t room = std::max(out.getCapacity() - out.getSize(), kStep + 1) - 1;
    uint8_t* space = out.getAppendPtr(room);
    uint32_t numRead = 0;
    if (!space) {
      log.LogError("Out of memory for data buffer");
      return false;
    }
    if (!file.readBytes(space, room, numRead, end, log) || !out.addToSize(numRead)) return false;
  }
  return true;
}

bool DataBuffer::loadFileX(const XString& path, LogBase& log) { return loadFileUtf8(path.getUtf8(), &log); }

bool DataBuffer::loadFileUtf8(const char* path, LogBase* log) {
  LogNull quiet;
  LogBase& out = log ? *log : quiet;
  LogContextExitor context(out, "loadFileX");
  clearWithDeallocate();
  TolvaneHandle file;
  uint32_t error = kOpenOk;
  if (!FileSys::openForReadInto(file, path, error, out)) return false;
  const int64_t size = file.fileSize64(out);
  if (size >= 0 && readRest(file, static_cast<uint64_t>(size), *this, out)) return true;
  clearWithDeallocate();
  return failed(out, "Failed to read the entire file (2)", path);
}

// A file that begins with the length of its header, counted with the four bytes of the length itself. An empty file is
// no failure and leaves everything empty.
static bool openWithHeader(const char* path, uint32_t maxHeader, TolvaneHandle& file, DataBuffer& header,
                           LogBase& log) {
  uint32_t error = kOpenOk, length = 0, numRead = 0;
  bool end = false;
  if (!FileSys::openForReadInto(file, path, error, log) || !file.readBytes(&length, sizeof length, numRead, end, log))
    return false;
  if (numRead < sizeof length) {
    log.LogError("File is empty or too small");
    file.closeHandle();
    return true;
  }
  if (length < 5 || length > maxHeader) return failed(log, "Invalid header size", path);
  length -= sizeof length;
  header.clear();
  uint8_t* space = header.getAppendPtr(length);
  if (!space) return failed(log, "Out of memory for header.", path);
  if (!file.readBytes(space, length, numRead, end, log) || numRead != length)
    return failed(log, "Failed to read the entire header", path);
  return header.addToSize(length);
}

bool DataBuffer::loadFileWithHeader(const char* path, DataBuffer& header, uint32_t maxHeader, LogBase* log) {
  LogNull quiet;
  LogBase& out = log ? *log : quiet;
  clearWithDeallocate();
  TolvaneHandle file;
  if (!openWithHeader(path, maxHeader, file, header, out)) return false;
  if (!file.isHandleOpen()) return true;
  const int64_t rest = file.fileSize64(out) - file.getPosition64(out);
  if (readRest(file, static_cast<uint64_t>(std::max<int64_t>(rest, 0)), *this, out)) return true;
  clearWithDeallocate();
  return failed(out, "Failed to read the entire file (1)", path);
}

bool DataBuffer::loadFileHeader(const char* path, uint32_t maxHeader, LogBase* log) {
  LogNull quiet;
  clearWithDeallocate();
  TolvaneHandle file;
  return openWithHeader(path, maxHeader, file, *this, log ? *log : quiet);
}

bool DataBuffer::saveToFileUtf8(const char* path, LogBase* log) const { return FileSys::writeFileDb(path, *this, log); }

}  // namespace tolvane
