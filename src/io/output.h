// Where engines write to: a file, memory, a script's stream, or a converter in front of another sink. Engines take an
// _qxOutput& and call writeBytes and its siblings, which count, encode, checksum and report.
//
// An OutputFile may be used by several threads; the others belong to one at a time.
#pragma once
#include <cstdint>

#include "core/bytes/data_buffer.h"
#include "core/call/io_params.h"
#include "core/object/locks.h"
#include "core/string/xstring.h"
#include "io/data_transform.h"
#include "io/file_handle.h"

namespace tolvane {

class LogBase;

class _qxOutput {
 public:
  enum Kind : uint32_t { kUnset = 0, kMemory = 1, kFile = 2, kCrlf = 3 };

  explicit _qxOutput(Kind kind = kUnset) : m_kind(kind) {}
  _qxOutput(const _qxOutput&) = delete;
  _qxOutput& operator=(const _qxOutput&) = delete;
  virtual ~_qxOutput();

  // The raw write of a kind of sink. This one drops everything.
  virtual bool _writeBytes(const void* /*bytes*/, uint32_t /*n*/, _qxIoParams& /*io*/, LogBase& /*log*/) {
    return true;
  }
  virtual bool seekToEnd(LogBase& /*log*/) { return true; }
  virtual bool setFilePointer(int64_t /*position*/, LogBase& /*log*/) { return true; }
  virtual int64_t getPosition() { return 0; }
  virtual bool resetOutput(LogBase& /*log*/) { return true; }  // drops what was written and starts again empty

  bool writeBytes(const void* bytes, size_t n, _qxIoParams& io, LogBase& log);
  bool writeBytesPM(const void* bytes, size_t n, ProgressMonitor* monitor, LogBase& log);
  bool writeDb(const DataBuffer& bytes, _qxIoParams& io, LogBase& log);
  bool writeDbPM(const DataBuffer& bytes, ProgressMonitor* monitor, LogBase& log);
  bool writeSb(const StringBuffer& text, _qxIoParams& io, LogBase& log);

  // Numbers, least significant byte first. These neither report progress nor ask for an abort.
  bool writeUInt16Le(uint16_t value, _qxIoParams& io, LogBase& log) {
    return writeNumber(&value, sizeof value, io, log);
  }
  bool writeUInt64Le(uint64_t value, _qxIoParams& io, LogBase& log) {
    return writeNumber(&value, sizeof value, io, log);
  }

  void setTransform(DataTransform* transform);  // owned from now on

  void resetCounters();  // a new transfer begins now

  Kind kind() const { return m_kind; }

  bool m_failed = false;           // a write failed or was aborted
  bool m_progressByBytes = false;  // writes move the percentage; else they only ask for an abort
  bool m_computeAdler = false;
  uint32_t m_adler = 1;  // over the bytes as they are stored
  uint64_t m_bytesWritten = 0;

  // Figures of a transfer that the caller wants to see, all lent.
  struct Statistics {
    uint32_t* bytesPerSecond = nullptr;
    uint64_t* byteTotal = nullptr;
    uint32_t* percentDone = nullptr;
    int64_t expectedTotal = 0;
  };
  Statistics m_statistics;

 private:
  bool writePiece(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log);
  bool writeNumber(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log);
  bool abortedBy(uint32_t n, _qxIoParams& io, LogBase& log);
  void updateStatistics(uint32_t n);

  const Kind m_kind;
  uint32_t m_startTick = 0;
  DataTransform* m_transform = nullptr;
};

class OutputOwner {
 public:
  OutputOwner() = default;
  OutputOwner(const OutputOwner&) = delete;
  OutputOwner& operator=(const OutputOwner&) = delete;
  ~OutputOwner() { delete m_output; }

  _qxOutput* m_output = nullptr;
};

class OutputFile : public _qxOutput, private TolvaneCritSec {
 public:
  enum Existing : uint8_t { kReplace = 1, kContinue = 2, kAppend = 3 };  // kContinue and kAppend begin at the end

  OutputFile() : _qxOutput(kFile) {}
  ~OutputFile() override;

  bool open(const char* path, Existing existing, uint32_t& error, LogBase& log, bool ownerOnly = false);
  void adopt(TolvaneHandle& file, const char* path);  // one that the caller has opened

  bool isOpen() const { return m_file.isHandleOpen(); }
  void closeFile();
  bool finish(LogBase& log);  // closes the file after the last write; false when some of it is lost
  int64_t getFileSize64(LogBase& log);
  bool truncateAt(int64_t size, LogBase& log);
  bool setFileTime(int64_t time, LogBase& log) { return setFileTimes(time, time, log); }
  bool setFileTimes(int64_t accessed, int64_t modified, LogBase& log);  // also after the file was closed
  const XString& path() const { return m_path; }

  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override;
  bool seekToEnd(LogBase& log) override;
  bool setFilePointer(int64_t position, LogBase& log) override;
  int64_t getPosition() override;
  bool resetOutput(LogBase& log) override;

 protected:
  int descriptor() const { return m_file.descriptor(); }

 private:
  TolvaneHandle m_file;
  XString m_path;
  uint64_t m_rawBytesWritten = 0;
};

// Writes to a file that stays the caller's.
class HandleOutput : public _qxOutput {
 public:
  explicit HandleOutput(TolvaneHandle& file) : _qxOutput(kFile), m_file(file) {}
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams&, LogBase& log) override {
    return m_file.writeBytes(bytes, n, log);
  }

 private:
  TolvaneHandle& m_file;
};

// Writes into a buffer as if it were a file: from its end on, or over its bytes after setFilePointer.
class OutputDataBuffer : public _qxOutput {
 public:
  explicit OutputDataBuffer(DataBuffer& target) : _qxOutput(kMemory), m_target(target), m_index(target.getSize()) {}

  bool ensureCapacity(uint32_t n) { return m_target.ensureBuffer(n); }

  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override;
  bool seekToEnd(LogBase& log) override;
  bool setFilePointer(int64_t position, LogBase& log) override;
  int64_t getPosition() override { return m_index; }
  bool resetOutput(LogBase& log) override;

 private:
  DataBuffer& m_target;
  uint32_t m_index;
  bool m_outOfMemory = false;
};

// Converts line ends on their way to the next sink, which is lent.
class OutputPipeCrlf : public _qxOutput {
 public:
  enum Mode : uint32_t { kUnchanged = 0, kToCrlf = 1, kToLf = 2, kBareLfToCrlf = 3 };

  OutputPipeCrlf() : _qxOutput(kCrlf) {}
  void setNextSink(_qxOutput* next) { m_next = next; }
  void setMode(uint32_t mode) { m_mode = mode; }

  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override;
  bool seekToEnd(LogBase& log) override { return !m_next || m_next->seekToEnd(log); }
  bool setFilePointer(int64_t position, LogBase& log) override {
    return !m_next || m_next->setFilePointer(position, log);
  }
  int64_t getPosition() override { return m_next ? m_next->getPosition() : 0; }
  bool resetOutput(LogBase& log) override { return !m_next || m_next->resetOutput(log); }

 private:
  _qxOutput* m_next = nullptr;
  uint32_t m_mode = kToCrlf;
  uint8_t m_previous = 0;  // the last byte of the write before
};

// Collects single bytes and small pieces for the next sink, which is lent. Its owner flushes it after the last write.
class BufferedOutput : public _qxOutput {
 public:
  void setSink(_qxOutput* next);
  bool putByte(uint8_t byte, ProgressMonitor* monitor, LogBase& log) {
    if (m_size == sizeof m_block) flushToSink(monitor, log);
    m_block[m_size++] = byte;
    m_total++;
    return !m_failed;
  }
  bool writeItems(const void* bytes, size_t n, ProgressMonitor* monitor, LogBase& log);
  bool flushToSink(ProgressMonitor* monitor, LogBase& log);
  bool hasFailed() const { return m_failed; }
  uint64_t totalBytes() const { return m_total; }

  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    return writeItems(bytes, n, io.m_monitor, log);
  }

 private:
  _qxOutput* m_next = nullptr;
  uint32_t m_size = 0;
  uint64_t m_total = 0;
  uint8_t m_block[32768];
};

}  // namespace tolvane
