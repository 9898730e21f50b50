// Where engines read from: a file, memory, a window of an archive, a script's stream, a connection. Engines take a
// DataSource& and read until endOfStream(). A read may bring fewer bytes than asked, or none, before the end.
//
// A FileDataSource may be used by several threads; the others belong to one at a time.
#pragma once
#include <cstdint>

#include "core/bytes/checksum.h"
#include "core/bytes/data_buffer.h"
#include "core/call/io_params.h"
#include "core/call/max_wait.h"
#include "core/object/locks.h"
#include "io/file_handle.h"

namespace tolvane {

class LogBase;
class XString;
class _qxOutput;

class DataSource {
 public:
  DataSource() = default;
  DataSource(const DataSource&) = delete;
  DataSource& operator=(const DataSource&) = delete;
  virtual ~DataSource() = default;

  virtual void releaseData() {}
  // The raw reads of a kind of source. Engines call the counted ones below.
  virtual bool readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& endOfStream, _qxIoParams& io,
                          MaxWait maxWait, LogBase& log);
  virtual bool _readSourceDb(DataBuffer& out, bool& endOfStream, _qxIoParams& io, uint32_t maxBytes, MaxWait maxWait,
                             LogBase& log);
  virtual bool endOfStream() { return true; }
  // Sources that cannot seek answer false, and 0 as their position.
  virtual bool seekSource(int64_t /*position*/, LogBase& /*log*/) { return false; }
  virtual bool skip(int64_t /*distance*/, LogBase& /*log*/) { return false; }  // back when negative
  virtual int64_t position() { return 0; }
  virtual void rewind() {}
  // Moves behind the next four bytes that hold this value, least significant first.
  virtual bool scanForUint32(uint32_t /*value*/, LogBase& /*log*/) { return false; }

  // Reads that count, feed the CRC, decode and report their progress. False also when the application aborts.
  bool readSourcePM(void* out, uint32_t maxBytes, uint32_t& numRead, bool& endOfStream, _qxIoParams& io,
                    MaxWait maxWait, LogBase& log);
  bool readSource(void* out, uint32_t maxBytes, uint32_t& numRead, ProgressMonitor* monitor, LogBase& log);

  // Copies exactly n bytes, or everything that is left.
  bool copyNToOutputBuf(int64_t n, _qxOutput& out, void* block, uint32_t blockSize, _qxIoParams& io, MaxWait maxWait,
                        LogBase& log);
  bool copyNToOutput(_qxOutput& out, int64_t n, _qxIoParams& io, MaxWait maxWait, LogBase& log);
  bool copyNToOutputPM(_qxOutput& out, int64_t n, ProgressMonitor* monitor, LogBase& log);
  bool copyToOutput(_qxOutput& out, int64_t* numCopied, _qxIoParams& io, MaxWait maxWait, LogBase& log);
  bool copyToOutputPM(_qxOutput& out, int64_t* numCopied, ProgressMonitor* monitor, LogBase& log);

  uint32_t getFinalCrc() const { return m_crc.endStream(); }
  bool computeCrcAndSize(uint32_t& crc, int64_t& size, ProgressMonitor* monitor, LogBase& log);  // of the whole source

  uint64_t m_bytesRead = 0;        // by counted reads
  bool m_computeCrc = false;       // over what was read, before it is decoded
  bool m_progressByBytes = false;  // reads move the percentage; else they only ask for an abort

 protected:
  void countRead(const void* bytes, uint32_t n);
  bool reportRead(uint32_t n, _qxIoParams& io, const char* abortMessage, LogBase& log);

 private:
  ZipCRC m_crc;
};

class FileDataSource : public DataSource, private TolvaneCritSec {
 public:
  ~FileDataSource() override;

  bool openDataSourceFile(const XString& path, LogBase& log);
  bool openDataSourceFileUtf8(const char* path, LogBase& log);
  void closeFileDataSource();
  bool isOpen() const { return m_file.isHandleOpen(); }
  int64_t getFileSize64(LogBase& log);  // -1 without a file
  bool getFileTimes(int64_t& created, int64_t& accessed, int64_t& modified);
  uint32_t getPosixMode();

  bool m_fileNotFound = false;  // why the last open failed
  bool m_accessDenied = false;

  using DataSource::readSource;
  bool readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& endOfStream, _qxIoParams& io, MaxWait maxWait,
                  LogBase& log) override;
  bool _readSourceDb(DataBuffer& out, bool& endOfStream, _qxIoParams& io, uint32_t maxBytes, MaxWait maxWait,
                     LogBase& log) override;
  bool endOfStream() override;
  bool seekSource(int64_t position, LogBase& log) override;
  bool skip(int64_t distance, LogBase& log) override;
  int64_t position() override;
  void rewind() override;
  bool scanForUint32(uint32_t value, LogBase& log) override;

 private:
  TolvaneHandle m_file;
  bool m_atEnd = false;
};

// A source whose length is known, and in which a position is only a number.
class SizedSource : public DataSource {
 public:
  bool endOfStream() override { return m_position >= m_length; }
  bool seekSource(int64_t position, LogBase& log) override;  // these stop at the ends
  bool skip(int64_t distance, LogBase& log) override;
  int64_t position() override { return m_position; }
  void rewind() override { m_position = 0; }

  uint64_t remainingSize() const { return uint64_t(m_length - m_position); }

 protected:
  uint32_t nextReadSize(uint32_t most) const { return remainingSize() < most ? uint32_t(remainingSize()) : most; }

  int64_t m_length = 0, m_position = 0;
};

class MemoryDataSource : public SizedSource {
 public:
  ~MemoryDataSource() override { releaseData(); }

  void initializeMemSource(const void* bytes, uint64_t n);  // lent by the caller
  void takeDataBuffer(DataBuffer& bytes);                   // empty afterwards

  using DataSource::readSource;
  void releaseData() override;
  bool readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& endOfStream, _qxIoParams& io, MaxWait maxWait,
                  LogBase& log) override;
  bool _readSourceDb(DataBuffer& out, bool& endOfStream, _qxIoParams& io, uint32_t maxBytes, MaxWait maxWait,
                     LogBase& log) override;
  bool scanForUint32(uint32_t value, LogBase& log) override;

  // What is left, for engines that work on memory directly. They skip() what they used.
  const uint8_t* remainingData() const { return m_data + m_position; }

 private:
  void setMemory(const uint8_t* data, uint64_t length, bool owned);

  bool m_owned = false;
  const uint8_t* m_data = nullptr;
};

// Single bytes from a source, for decoders that take one at a time.
class BufferedSource {
 public:
  BufferedSource() = default;
  BufferedSource(const BufferedSource&) = delete;
  BufferedSource& operator=(const BufferedSource&) = delete;

  void setSource(DataSource* source);
  int getByte(ProgressMonitor* monitor, LogBase& log) {  // -1 at the end
    if (m_index == m_size && !refill(monitor, log)) return -1;
    m_total++;
    return m_block[m_index++];
  }
  bool atEnd() const { return m_atEnd; }
  bool hasFailed() const { return m_failed; }
  uint64_t totalBytes() const { return m_total; }

 private:
  bool refill(ProgressMonitor* monitor, LogBase& log);

  DataSource* m_source = nullptr;
  uint32_t m_index = 0, m_size = 0;
  bool m_atEnd = false, m_failed = false;
  uint64_t m_total = 0;
  uint8_t m_block[32768];
};

}  // namespace tolvane
