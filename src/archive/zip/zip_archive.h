// An archive that was opened, in a file or in memory. Its central directory is read in one piece and kept; a record is
// decoded when somebody asks for it. Once open, it may be read by any number of threads, each through a ZipStoredData.
#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "archive/zip/zip_records.h"
#include "io/memory_data.h"

namespace tolvane {

class DataTransform;

class ZipArchive {
 public:
  // Null when it is no archive; the log says why.
  static std::shared_ptr<ZipArchive> openFile(const char* path, LogBase& log);
  static std::shared_ptr<ZipArchive> openBytes(DataBuffer& bytes, LogBase& log);  // takes them over

  uint32_t count() const { return uint32_t(m_records.size()); }
  zip::Header header(uint32_t index) const { return zip::parseCentral(m_directory.getData() + m_records[index]); }
  const zip::EndRecords& end() const { return m_end; }
  // Whether bytes of no known use lie between the directory and the records at the end.
  bool hasGapBeforeEnd() const { return m_end.directoryOffset + m_end.directorySize < m_endOffset; }
  std::string_view directory() const { return m_directory.view(); }
  // How many bytes stand in front of the first entry: a program, most often, which runs with the archive behind it.
  bool findFront(uint64_t& size, LogBase& log) const;
  const MemoryData& data() const { return m_data; }
  int64_t heapBytes() const;

  // Where the next entry or the directory begins. Entries that shared bytes could hold terabytes in a few kilobytes.
  uint64_t limitOf(uint32_t index) const;

  std::atomic<int32_t> m_nameCodePage{0};

 private:
  bool read(LogBase& log);
  bool readEndRecords(LogBase& log);
  bool readZip64End(uint64_t endPosition, LogBase& log);
  bool readDirectory(LogBase& log);
  void findLimits() const;

  MemoryData m_data;
  zip::EndRecords m_end;
  uint64_t m_endOffset = 0;  // of the first of those records
  DataBuffer m_directory;
  std::vector<uint32_t> m_records;  // where each begins in the directory
  mutable std::once_flag m_limitsFound;
  mutable std::vector<uint64_t> m_limits;
};

// The bytes of one entry as they lie in the archive, read from front to back. For one thread at a time.
class ZipStoredData : public DataSource {
 public:
  // Reads the local header, and a small entry with it. The archive is lent.
  bool open(const ZipArchive& archive, uint32_t index, LogBase& log);
  const zip::Header& central() const { return m_central; }
  const zip::Header& local() const { return m_local; }
  uint64_t statedSize() const;  // the most that it may give when it is decompressed

  // Up to maxBytes, without a copy; valid until the next call.
  bool nextPiece(std::span<uint8_t>& piece, LogBase& log, uint64_t maxBytes = UINT64_MAX);
  bool readExactly(uint8_t* out, uint32_t n, LogBase& log);
  bool copyRest(_qxOutput& out, _qxIoParams& io, LogBase& log);
  uint64_t remaining() const { return m_remaining; }

  // What follows passes through the cipher, which is lent, and ends before a trailer of this size.
  void beginDecrypting(DataTransform& cipher, uint32_t trailerSize);
  bool readTrailer(uint8_t* out, LogBase& log);  // passes over what is left before it

  using DataSource::readSource;
  bool readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& ended, _qxIoParams& io, MaxWait maxWait,
                  LogBase& log) override;
  bool endOfStream() override { return m_remaining == 0; }

 private:
  bool fillWindow(uint64_t available, LogBase& log);

  const ZipArchive* m_archive = nullptr;
  zip::Header m_central, m_local;
  std::string m_localBytes;
  DataBuffer m_window;
  std::span<uint8_t> m_unread;  // of the window
  uint64_t m_nextOffset = 0;    // of what follows the window
  uint64_t m_remaining = 0;
  DataTransform* m_cipher = nullptr;
  uint32_t m_trailerSize = 0;
};

}  // namespace tolvane
