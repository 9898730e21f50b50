// Writes entries and their central directory into a sink that can seek. New entries are compressed and encrypted on the
// way; those of an opened archive are carried over without being compressed anew. An object serves one call, in its
// thread.
#pragma once
#include "archive/zip/zip_system.h"
#include "io/output.h"

namespace tolvane {

// Who listens to a call.
struct ZipListener {
  ProgressEvent* events = nullptr;
  uint32_t heartbeatMs = 0, percentDoneScale = 100;
};

// Collects an archive in large pieces, so that the header of a small entry is completed before it leaves memory.
class ZipOutput : public _qxOutput {
 public:
  // The sink, which is lent, stands at this offset of the archive.
  ZipOutput(_qxOutput& sink, uint64_t offset) : m_sink(sink), m_origin(offset - sink.getPosition()), m_start(offset) {}

  uint64_t offset() const { return m_start + m_pending.size(); }
  bool write(std::string_view bytes, LogBase& log);
  bool overwrite(uint64_t offset, std::string_view bytes, LogBase& log);
  bool goBackTo(uint64_t offset, LogBase& log);  // what lies behind it stays in the sink until it is overwritten
  bool flush(LogBase& log);

  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override;

 private:
  _qxOutput& m_sink;
  const uint64_t m_origin;  // the offset of the sink's first byte
  uint64_t m_start;         // of the pending bytes
  std::string m_pending;
};

class ZipWriter {
 public:
  ZipWriter(ZipSystem& system, _qxOutput& sink, uint64_t offset, const ZipListener& listener, LogBase& log);

  using FileTest = std::function<bool(const FileStatus&)>;
  void leaveOut(FileTest isItself) { m_isItself = std::move(isItself); }  // an archive does not hold itself
  // With `before`, the archive is the continuation of one whose directory began at the first offset.
  bool write(const ZipArchive* before = nullptr);
  uint64_t endOffset() const { return m_out.offset(); }  // the sink may hold more: the caller cuts it there

 private:
  enum class Outcome : uint8_t { Written, LeftOut, Changed, Failed };  // Changed: between two readings of its file
  class NewEntry;

  bool checkSettings();
  ZipSettings::Password passwordFor(zip::Protection protection) const;  // its bytes
  zip::Protection protectionFor(const ZipEntryBase& entry) const;
  bool copyFront();
  bool writeEntries();
  bool announceAndWrite(const ZipEntryBase& entry);
  Outcome writeNew(const ZipEntryNew& entry);
  Outcome passOver(const ZipEntryNew& entry, const ZipContent& content);
  Outcome carryOver(const ZipEntryMapped& entry);
  std::optional<uint64_t> sizeOfData(const ZipEntryMapped& entry, LogBase& log);
  enum class Sealed : uint8_t { Right, ToBeReplaced, WithAnother };
  Sealed howSealed(const ZipEntryMapped& entry, ZipSettings::Password& opening);
  Outcome sealAnew(const ZipEntryMapped& entry, const ZipSettings::Password& opening);
  bool addToDirectory(const zip::Header& header);
  bool writeEnd(const ZipArchive* before);
  bool aborted();

  ZipSystem& m_system;
  const std::shared_ptr<const ZipSettings> m_settings;
  const std::vector<ZipEntryPtr> m_entries;
  ZipSettings::Password m_password;
  const ZipArchive* m_openArchive = nullptr;  // the last one whose first encrypted entry that password opens
  ProgressEvent* const m_events;
  ProgressMonitorPtr m_progress;
  _qxIoParams m_io;
  LogBase& m_log;
  ZipOutput m_out;
  FileTest m_isItself;
  bool m_foundItself = false, m_missedFile = false, m_wroteFile = false;
  std::string m_directory;
  uint64_t m_count = 0;
  uint16_t m_highestVersion = zip::kVersionZip64;
};

// Into the file that the settings name. One that exists is replaced only when all is written.
bool writeZipToFile(ZipSystem& system, const ZipListener& listener, LogBase& log);
// Appends to the buffer. The archive's offsets count from `offsetOfBuffer` bytes before its start.
bool writeZipToMemory(ZipSystem& system, DataBuffer& out, uint64_t offsetOfBuffer, const ZipListener& listener,
                      LogBase& log);
// Adds the entries to an archive on disk without moving its own. After a failure the file is as it was.
bool quickAppend(ZipSystem& system, const char* path, const ZipListener& listener, LogBase& log);

}  // namespace tolvane
