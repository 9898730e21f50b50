// Where an archive is written to: memory, a new file, the place of an old one, the end of an old one. Whatever goes
// wrong, an archive that was there stays whole.
#include "archive/zip/zip_writer.h"
#include "core/refuse.h"
#include "io/file_sys.h"

namespace tolvane {
namespace {

// A file that is deleted again unless somebody keeps it.
class UnfinishedFile {
 public:
  UnfinishedFile() = default;
  UnfinishedFile(const UnfinishedFile&) = delete;
  ~UnfinishedFile() {
    if (!m_path.empty()) deleteFile(m_path.c_str());
  }

  bool create(const std::string& path, OpenHow how, LogBase& log) {
    TolvaneHandle file;
    uint32_t error = kOpenOk;
    if (!FileSys::createNewInto(file, path.c_str(), how, error, log))
      return refuse("Failed to create output file.", log);
    m_path = path;
    fileStatus(file.descriptor(), status);
    out.adopt(file, path.c_str());
    return true;
  }
  void keep() { m_path.clear(); }

  OutputFile out;
  FileStatus status;

 private:
  std::string m_path;
};

bool writeAnnounced(ZipWriter& writer, ProgressEvent* events) {
  if (!events) return writer.write();
  events->WriteZipBegin();
  events->ProgressInfo("writeZipBegin", "writeZipBegin");
  const bool ok = writer.write();
  events->WriteZipEnd();
  events->ProgressInfo("writeZipEnd", "writeZipEnd");
  return ok;
}

bool writeInto(UnfinishedFile& file, const FileStatus* replaced, ZipSystem& system, const ZipListener& listener,
               LogBase& log) {
  ZipWriter writer(system, file.out, 0, listener, log);
  writer.leaveOut(file.status);
  if (replaced) writer.leaveOut(*replaced);
  return writeAnnounced(writer, listener.events) && file.out.truncateAt(writer.endOffset(), log);
}

bool replaceFile(const std::string& link, const FileStatus& old, ZipSystem& system, const ZipListener& listener,
                 LogBase& log) {
  log.LogInfo("File already exists at target zip path.");
  log.LogInfo("Will first write to temp file, then if successful,");
  log.LogInfo("will delete existing zip and move new zip into its place.");
  std::string path;
  if (old.kind != FileKind::File || !resolvePath(link.c_str(), path)) {
    log.LogError("The target path names no regular file.");
    return refuse("Failed to create output file.", log);
  }
  // Beside the target unless told otherwise: there, one step swaps the two.
  std::string directory = system.settings()->tempDir;
  if (directory.empty() || directory == ".") directory = path.substr(0, path.rfind('/') + 1);
  log.LogData("tempDir_ifNeeded", directory.c_str());
  XString tempPath;
  if (!FileSys::getTempFilenameX(XString(directory.c_str()), XString("qxz"), tempPath, log))
    return refuse("Failed to get temporary filename (A)", log);
  log.LogDataX("tempZipPath", tempPath);

  UnfinishedFile temp;  // gets the permissions of the old file when it takes its place
  if (!temp.create(tempPath.getUtf8(), {.ownerOnly = true}, log) || !writeInto(temp, &old, system, listener, log))
    return false;
  temp.out.closeFile();
  LogContextExitor context(log, "moveFromTempZipToTarget");
  log.LogInfo("Moving just-created temp zip to target...");
  if (!FileSys::moveFileReplacing(tempPath, XString(path.c_str()), &log))
    return refuse("Unable to replace the existing zip with the new zip.", log);
  temp.keep();
  return true;
}

bool holdsEntriesOf(const ZipSystem& system, const FileStatus& file) {
  for (const ZipEntryPtr& entry : system.entries())
    if (entry->asMapped() && entry->asMapped()->archive().isFile(file)) return true;
  return false;
}

// The end of an archive, from its directory on, which is written back unless somebody lets it go.
class SavedTail {
 public:
  SavedTail(OutputFile& file, LogBase& log) : m_file(file), m_log(log) {}
  SavedTail(const SavedTail&) = delete;
  ~SavedTail() {
    if (m_bytes.isEmpty()) return;
    if (!m_file.setFilePointer(m_offset, m_log) || !m_file.writeDbPM(m_bytes, nullptr, m_log) ||
        !m_file.truncateAt(m_offset + m_bytes.getSize(), m_log))
      m_log.LogError("Failed to restore the old end of the archive.");
  }

  bool save(const ZipArchive& archive) {
    m_offset = archive.end().directoryOffset;
    const uint64_t size = archive.data().getSize64() - m_offset;
    uint8_t* bytes = size && size < zip::kMax32 ? m_bytes.getAppendPtr(size) : nullptr;
    return (bytes && archive.data().readAt(m_offset, bytes, uint32_t(size), m_log) &&
            m_bytes.addToSize(uint32_t(size))) ||
           refuse("Failed to read the end of the existing archive.", m_log);
  }
  void letGo() { m_bytes.clear(); }

 private:
  OutputFile& m_file;
  LogBase& m_log;
  uint64_t m_offset = 0;
  DataBuffer m_bytes;
};

}  // namespace

bool writeZipToFile(ZipSystem& system, const ZipListener& listener, LogBase& log) {
  const std::string path = nativePath(system.settings()->targetPath.c_str());
  log.LogData("targetZipPath", path.c_str());
  if (FileStatus old; fileStatus(path.c_str(), old)) return replaceFile(path, old, system, listener, log);
  UnfinishedFile file;
  if (!file.create(path, {}, log) || !writeInto(file, nullptr, system, listener, log)) return false;
  file.keep();
  return true;
}

bool writeZipToMemory(ZipSystem& system, DataBuffer& out, uint64_t offsetOfBuffer, const ZipListener& listener,
                      LogBase& log) {
  log.LogData("targetZipPath", system.settings()->targetPath.c_str());
  OutputDataBuffer sink(out);
  ZipWriter writer(system, sink, offsetOfBuffer + out.getSize(), listener, log);
  if (!writeAnnounced(writer, listener.events)) return false;
  out.setDataSize(uint32_t(writer.endOffset() - offsetOfBuffer));
  return true;
}

bool quickAppend(ZipSystem& system, const char* path, const ZipListener& listener, LogBase& log) {
  LogContextExitor context(log, "quickAppend");
  log.LogData("exitingZipPath", path);
  const auto existing = ZipArchive::openFile(path, log);
  TolvaneHandle handle;
  FileStatus status;
  uint32_t error = kOpenOk;
  if (!existing || !FileSys::open(handle, path, {.write = true}, error, log) ||
      !fileStatus(handle.descriptor(), status))
    return false;
  if (holdsEntriesOf(system, status)) return refuse("An archive cannot be appended to itself.", log);
  if (existing->hasGapBeforeEnd())
    return refuse("Other data lies behind the central directory, and would be lost.", log);

  OutputFile file;
  file.adopt(handle, path);
  const uint64_t offset = existing->end().directoryOffset;
  SavedTail tail(file, log);
  if (!tail.save(*existing) || !file.setFilePointer(offset, log)) return false;
  ZipWriter writer(system, file, offset, listener, log);
  writer.leaveOut(status);
  if (!writer.write(existing.get()) || !file.truncateAt(writer.endOffset(), log)) return false;
  tail.letGo();
  return true;
}

}  // namespace tolvane
