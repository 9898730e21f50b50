// Bytes that can be read at any offset, whether they lie in memory or in a file: an archive, for instance. A file is
// read, never mapped, since another program may cut it short. Offsets may come from outside and are checked.
//
// One thread at a time may use an object. Only readAt may be called by several at once, and so several windows can be
// read side by side.
#pragma once
#include <string>

#include "io/data_source.h"

namespace tolvane {

class MemoryData {
 public:
  MemoryData() = default;
  MemoryData(const MemoryData&) = delete;
  MemoryData& operator=(const MemoryData&) = delete;

  bool takeDataBuffer(DataBuffer& bytes);  // empty afterwards
  bool setDataFromFileUtf8(const char* path, LogBase& log);
  void clear();

  bool isFileBacked() const { return m_file.isHandleOpen(); }
  bool isFile(const FileStatus& file) const { return isFileBacked() && m_status.isSameFile(file); }
  bool hasFileChanged() const;  // somebody has written into it since it was opened
  const std::string& filePath() const { return m_path; }
  int64_t getSize64() const { return m_size; }

  // Null on failure. The bytes are valid until the next call.
  const uint8_t* getBytesAtExact(int64_t offset, uint32_t n, LogBase& log);
  const uint8_t* getBytesAtMost(int64_t offset, uint32_t n, uint32_t& numGot, LogBase& log);
  bool readAt(int64_t offset, void* out, uint32_t n, LogBase& log) const;  // exactly n
  // Moves the offset on to the next four bytes that hold this value, least significant first.
  bool findUint32(int64_t& offset, uint32_t value);

 private:
  bool checkRange(int64_t offset, uint32_t n, LogBase& log) const;

  const uint8_t* m_memory = nullptr;
  int64_t m_size = 0;
  TolvaneHandle m_file;
  FileStatus m_status;  // when it was opened
  std::string m_path;
  DataBuffer m_bytes;  // the memory when it is owned; of a file the piece that was read last
  int64_t m_pieceOffset = 0;
};

// A range of a MemoryData, which is lent, as a source.
class MemDataObjSource : public SizedSource {
 public:
  void initWindow(MemoryData* data, int64_t start, int64_t length);

  using DataSource::readSource;
  bool readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& endOfStream, _qxIoParams& io, MaxWait maxWait,
                  LogBase& log) override;
  bool _readSourceDb(DataBuffer& out, bool& endOfStream, _qxIoParams& io, uint32_t maxBytes, MaxWait maxWait,
                     LogBase& log) override;
  bool scanForUint32(uint32_t value, LogBase& log) override;

 private:
  MemoryData* m_data = nullptr;
  int64_t m_start = 0;
};

}  // namespace tolvane
