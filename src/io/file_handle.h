// An open file, closed when the object goes. One thread at a time may use a handle; sources and sinks lock around
// theirs. A closed handle makes every operation fail.
#pragma once
#include <cstdint>

#include "platform/file_api.h"

namespace tolvane {

class LogBase;

class TolvaneHandle {
 public:
  TolvaneHandle() = default;
  explicit TolvaneHandle(int file) : m_file(file) {}
  TolvaneHandle(const TolvaneHandle&) = delete;
  TolvaneHandle& operator=(const TolvaneHandle&) = delete;
  ~TolvaneHandle() { closeHandle(); }

  bool isHandleOpen() const { return m_file != kNoFile; }
  void closeHandle();
  // For a file that was written: some disks tell only now that they are full, and what came is lost.
  bool finish(LogBase& log);
  void takeHandle(TolvaneHandle& other);  // other is closed afterwards
  int descriptor() const { return m_file; }

  int64_t fileSize64(LogBase& log) const;     // -1 when it cannot be had
  int64_t getPosition64(LogBase& log) const;  // -1 on failure
  bool setFilePointerAbsolute(int64_t offset, LogBase& log);
  bool setFilePointerRelative(int64_t distance, LogBase& log);
  bool setFilePointerToEnd(LogBase& log);
  // From now on each write goes to the end, wherever that is by then, until the position is set.
  bool beginAppending(LogBase& log);
  bool truncateAt(int64_t size, LogBase& log);  // the position is there afterwards

  // Fewer than n bytes come only at the end of the file, which is a success.
  bool readBytes(void* out, uint32_t n, uint32_t& numRead, bool& endOfFile, LogBase& log);
  bool writeBytes(const void* bytes, uint64_t n, LogBase& log);

  // Seconds since 1970, UTC. The creation time cannot be set.
  bool getFileTimes(int64_t& created, int64_t& accessed, int64_t& modified) const;
  bool setFileTimes(int64_t accessed, int64_t modified, LogBase& log);
  bool setAllFileTimes(int64_t time, LogBase& log) { return setFileTimes(time, time, log); }

 private:
  bool seek(int64_t offset, SeekFrom from, const char* message, LogBase& log);

  int m_file = kNoFile;
  bool m_appends = false;
};

}  // namespace tolvane
