// Where an archive is written to: memory, a new file, the place of an old one, the end of an old one. Whatever goes
// wrong, a whole archive remains. An old one that has further names, or an owner that we cannot give to a new file, is
// written over once the new one is complete: other objects that have it open can then no longer read their entries.
#include "archive/zip/zip_writer.h"
#include "core/log/refuse.h"
#include "io/file_sys.h"
#include "io/staged_file.h"
#include "platform/system.h"

namespace tolvane {
namespace {

bool writeAnnounced(ZipWriter& writer, ProgressEvent* events) {
  if (!events) return writer.write();
  events->WriteZipBegin();
  events->ProgressInfo("writeZipBegin", "writeZipBegin");
  const bool ok = writer.write();
  events->WriteZipEnd();
  events->ProgressInfo("writeZipEnd", "writeZipEnd");
  return ok;
}

// Never in place: the entries may come from the old file, under any name.
bool beginReplacing(StagedFile& file, const char* path, std::string tempDir, LogBase& log) {
  log.LogInfo("File already exists at target zip path.");
  log.LogInfo("Will first write to temp file, then if successful,");
  log.LogInfo("will delete existing zip and move new zip into its place.");
  if (tempDir.empty() || tempDir == ".") tempDir = StagedFile::realDirectoryOf(path);
  log.LogData("tempDir_ifNeeded", tempDir.c_str());
  XString tempPath;
  if (!FileSys::getTempFilenameX(XString(tempDir.c_str()), XString("qxz"), tempPath, log))
    return refuse("Failed to get temporary filename (A)", log);
  log.LogDataX("tempZipPath", tempPath);
  return file.beginAs(tempPath, path, log);
}

bool moveFromTempZipToTarget(StagedFile& file, LogBase& log) {
  LogContextExitor context(log, "moveFromTempZipToTarget");
  log.LogInfo("Moving just-created temp zip to target...");
  return file.commit(log) || refuse("Unable to replace the existing zip with the new zip.", log);
}

bool holdsEntriesOf(const ZipSystem& system, const FileStatus& file) {
  for (const ZipEntryPtr& entry : system.entries())
    if (entry->asMapped() && entry->asMapped()->archive().data().isFile(file)) return true;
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

// Other processes may add to the same archive, or put another one in its place.
bool openForChange(const char* path, TolvaneHandle& file, FileStatus& status, LogBase& log) {
  constexpr int64_t kLongestWaitMs = 60000;
  constexpr uint32_t kMsBetweenLooks = 10;
  uint32_t error = kOpenOk;
  for (const int64_t end = monotonicMs() + kLongestWaitMs; monotonicMs() < end && !log.m_abortCurrent;) {
    if (!FileSys::open(file, path, {.write = true}, error, log)) return false;
    FileStatus named;
    if (lockForChange(file.descriptor()) && fileStatus(file.descriptor(), status) && FileSys::status(path, named) &&
        named.isSameFile(status))
      return true;
    file.closeHandle();
    sleepMs(kMsBetweenLooks);
  }
  return refuse("Others are changing the archive.", log);
}

}  // namespace

bool writeZipToFile(ZipSystem& system, const ZipListener& listener, LogBase& log) {
  const auto settings = system.settings();
  const XString path(settings->targetPath.c_str());
  log.LogDataX("targetZipPath", path);
  FileStatus old;
  const bool exists = FileSys::status(path.getUtf8(), old);
  if (exists && !system.mayReplace(path.getUtf8(), log)) return false;
  StagedFile file;
  if (!(exists ? beginReplacing(file, path.getUtf8(), settings->tempDir, log) : file.begin(path, XString(), log)))
    return refuse("Failed to create output file.", log);
  ZipWriter writer(system, file, 0, listener, log);
  writer.leaveOut([&](const FileStatus& other) { return file.isItself(other); });
  if (!writeAnnounced(writer, listener.events) || !file.truncateAt(writer.endOffset(), log) ||
      !(exists ? system.mayReplace(path.getUtf8(), log) && moveFromTempZipToTarget(file, log) : file.commit(log)))
    return false;
  if (!settings->encryptPassword->isEmpty())  // it opens what was written
    system.changeSettings([&](ZipSettings& now) { now.decryptPassword = settings->encryptPassword; });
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
  TolvaneHandle handle;
  FileStatus status;
  if (!openForChange(path, handle, status, log)) return false;
  const auto existing = ZipArchive::openFile(path, log);
  if (!existing) return false;
  if (holdsEntriesOf(system, status)) return refuse("An archive cannot be appended to itself.", log);
  if (existing->hasGapBeforeEnd())
    return refuse("Other data lies behind the central directory, and would be lost.", log);

  OutputFile file;
  file.adopt(handle, path);
  const uint64_t offset = existing->end().directoryOffset;
  SavedTail tail(file, log);
  if (!tail.save(*existing) || !file.setFilePointer(offset, log)) return false;
  ZipWriter writer(system, file, offset, listener, log);
  writer.leaveOut([&](const FileStatus& other) { return other.isSameFile(status); });
  if (!writer.write(existing.get()) || !file.truncateAt(writer.endOffset(), log)) return false;
  tail.letGo();
  return file.finish(log);
}

}  // namespace tolvane
