/*
 * Writes the chosen entries of a Zip below a target folder and reports progress to the
 * application. extractAll goes through the list twice: first to choose entries and add up their
 * sizes, then to write them. Each one passes through inflateToDir, which turns its name into a
 * place inside the folder and makes a directory or a file there. A failed entry makes the result
 * false but lets the others go on, whereas an abort ends the run at once.
 */
#include "archive/zip/zip_extract.h"

#include "archive/zip/zip_reader.h"
#include "compress/abort_check.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "io/file_sys.h"

namespace tolvane {
namespace {

constexpr const char* kAborted = "Unzip aborted by application";

}  // namespace

// ---- which entries ----

bool ZipExtractor::aborted() { return shallAbort(m_monitor, m_log); }

bool ZipExtractor::extractAll(const std::vector<ZipEntryPtr>& entries) {
  LogContextExitor context(m_log, "unzipFromBaseDir");
  std::vector<const ZipEntryBase*> chosen;
  uint64_t total = 0;
  for (const ZipEntryPtr& entry : entries) {
    if (aborted()) return refuse(kAborted, m_log);
    if (!isChosen(*entry)) continue;
    // Plain pointers suffice, because the caller's list keeps the entries alive during the call.
    chosen.push_back(entry.get());
    total += entry->getUncompressedSize64();
  }
  m_log.LogDataInt64("totalSizeToUnzip", total);
  if (m_monitor) m_monitor->progressReset(total, m_log);

  bool ok = true;
  for (const ZipEntryBase* entry : chosen) {
    if (aborted()) return refuse(kAborted, m_log);
    const bool written = inflateToDir(*entry, m_settings.clearReadOnlyAttr);
    // After a success the application is told and may abort in its answer. After a failure
    // aborted() tells a cancelled run from an entry that merely failed.
    if (written ? !announceDone(*entry) : aborted()) return refuse(kAborted, m_log);
    ok &= written;
  }
  if (m_monitor) m_monitor->consumeRemaining(m_log);
  return ok;
}

bool ZipExtractor::isChosen(const ZipEntryBase& entry) {
  const std::string name = entry.getFileName();
  ProgressEvent* events = m_monitor ? m_monitor->getProgressEvent() : nullptr;
  if (m_selection.pattern && !wildcardMatch(name.c_str(), withSlashes(m_selection.pattern).c_str(), false))
    return false;
  // This comes before the BeforeUnzip callback, so the application isn't asked about an entry that
  // is held back anyway; it hears SkippedForUnzip instead.
  if (const char* reason = reasonToKeepTarget(entry, name)) {
    if (m_log.m_verboseLogging) m_log.LogData(reason, name.c_str());
    if (!events) return false;
    events->SkippedForUnzip(name.c_str(), entry.getCompressedSize64(), entry.getUncompressedSize64(), false);
    m_monitor->progressInfo("skippedForUnzip", name.c_str());
    return false;
  }
  bool skip = false;
  if (events)
    events->BeforeUnzip(name.c_str(), entry.getCompressedSize64(), entry.getUncompressedSize64(), entry.isDirectory(),
                        skip);
  if (skip && m_log.m_verboseLogging) m_log.LogData("excludeByCallback", name.c_str());
  return !skip;
}

const char* ZipExtractor::reasonToKeepTarget(const ZipEntryBase& entry, std::string_view name) {
  std::string place;
  FileStatus target;
  // Null lets the entry through. That includes a name without a valid place, so that inflateToDir
  // can report it as a failure instead of a silent skip.
  if ((m_settings.overwriteExisting && !m_selection.onlyNewer) || entry.isDirectory() || !placeOf(name, place) ||
      !m_folder.status(place, target))
    return nullptr;
  // Times without a zone have steps of two seconds: a file that was edited within the same one is not older.
  const int64_t there = entry.getUtcTime() ? target.modified : zip::DosTime::fromUnixTime(target.modified).toUnixTime();
  // Equal times count as not newer. Entries that come from no archive skip this comparison, and
  // only the overwrite setting can hold them back.
  if (m_selection.onlyNewer && entry.asMapped() && entry.getUnixTime() <= there) return "excludeNotNewer";
  return m_settings.overwriteExisting ? nullptr : "excludeNoOverwrite";
}

bool ZipExtractor::announceDone(const ZipEntryBase& entry) {
  if (!m_monitor) return true;
  const std::string name = entry.getFileName();
  bool abort = false;
  m_monitor->getProgressEvent()->FileUnzipped(name.c_str(), entry.getCompressedSize64(), entry.getUncompressedSize64(),
                                              entry.isDirectory(), abort);
  if (!abort) m_monitor->progressInfo("fileUnzipped", name.c_str());
  return !abort;
}

// ---- one entry ----

bool ZipExtractor::placeOf(std::string_view name, std::string& place) {
  if (!m_selection.withoutPaths) return TargetFolder::placeOf(name, place);
  if (!TargetFolder::placeOf(finalPart(name), place)) return false;
  // "a/x.txt" and "b/x.txt" both shrink to "x.txt", so the whole name goes along to tell them
  // apart. An entry can come through here twice, when it is chosen and when it is written, and
  // both calls must yield the same place.
  place = m_flatNames.nameFor(std::move(place), name);
  return true;
}

bool ZipExtractor::inflateToDir(const ZipEntryBase& entry, bool clearReadOnly) {
  const std::string name = entry.getFileName();
  // Without paths there are no directories to make, and passing over one counts as success.
  if (entry.isDirectory()) return m_selection.withoutPaths || extractDirectory(entry, name);
  if (name.empty()) return refuse("Zip entry has null filename.", m_log);
  std::string place;
  if (placeOf(name, place)) return extractFile(entry, place, clearReadOnly);
  m_log.LogError("The name of the entry leads to no file inside the target directory.");
  return failFile(entry, name);
}

bool ZipExtractor::extractDirectory(const ZipEntryBase& entry, const std::string& name) {
  std::string place;
  // Names such as "./" or "/" mean the target folder, for which place stays empty. One with ".."
  // goes on to placeOf.
  if (name.find_first_not_of("./\\") == name.npos && name.find("..") == name.npos)  // the folder itself
    return m_folder.makeDirectory(place, m_log) || failDirectory(place);
  if (!placeOf(name, place)) {
    m_log.LogError("The name of the entry leads out of the target directory.");
    m_log.LogData("UnzipFailedDir", name.c_str());
    return false;
  }
  if (!m_folder.makeDirectory(place, m_log)) return failDirectory(place);
  const int64_t modified = entry.getUnixTime();
  setFileTimes(m_folder.pathOf(place).c_str(), modified, modified);
  return true;
}

bool ZipExtractor::wouldReplaceArchive(const ZipEntryBase& entry, const std::string& place) const {
  // The entry's data is read from the archive during the writing, so that file must not be
  // overwritten. Final names are compared first, which spares a file lookup for most entries;
  // isFile then decides whether the file there is the archive itself.
  const MemoryData* archive = entry.asMapped() ? &entry.asMapped()->archive().data() : nullptr;
  FileStatus there;
  return archive && finalPart(place) == finalPart(archive->filePath()) && m_folder.status(place, there) &&
         archive->isFile(there);
}

bool ZipExtractor::extractFile(const ZipEntryBase& entry, const std::string& place, bool clearReadOnly) {
  if (wouldReplaceArchive(entry, place)) {
    m_log.LogError("The entry would replace the archive.");
    return failFile(entry, m_folder.pathOf(place));
  }
  const auto unzipFailed = [&] {
    m_log.LogError("Unzip failed");
    m_log.LogData("path", m_folder.pathOf(place).c_str());
    return false;
  };
  // First, so that a wrong password costs no file that is there.
  ZipEntryReader reader(entry, m_settings, m_monitor, m_log);
  if (!reader.open()) return unzipFailed();
  // For "a/b/c.txt" the failed directory is "a/b/". Without a slash, npos + 1 wraps to 0 and
  // leaves the empty place, the target folder.
  if (!m_folder.makeParent(place, m_log)) return failDirectory(place.substr(0, place.rfind('/') + 1));
  TolvaneHandle file;
  if (!m_folder.createFile(place, file, m_log))
    return mayDoWithout(entry, place) || failFile(entry, m_folder.pathOf(place));
  HandleOutput out(file);
  const bool isWhole = reader.copyTo(out);
  // The times are set through the handle, so this must come before endFile.
  file.setAllFileTimes(entry.getUnixTime(), m_log);
  // An incomplete copy is still handed to endFile, and its answer alone decides whether the entry
  // counts as written.
  if (!m_folder.endFile(place, file, isWhole, m_log)) return unzipFailed();
  ++m_numFiles;
  // The file is counted by now, so a read-only attribute that can't be set makes the entry fail
  // without lowering m_numFiles.
  if (clearReadOnly || !(entry.getFileAttributes().bits & kAttributeReadOnly)) return true;
  const std::string path = m_folder.pathOf(place);
  if (FileSys::setFileAttributesUtf8(path.c_str(), kAttributeReadOnly)) return true;
  m_log.LogError("Failed to set file attributes");
  m_log.LogLastWindowsError();
  m_log.LogData("filename", path.c_str());
  return false;
}

// Right after a file could not be made.
bool ZipExtractor::mayDoWithout(const ZipEntryBase& entry, const std::string& place) {
  // Read first, because the status call below may change the last error.
  const bool denied = getLastError() == kErrorAccessDenied;
  // True makes extractFile report success, so extractAll announces the entry as done although no
  // file was made.
  if (entry.getUncompressedSize64() == 0) {
    m_log.LogInfo("Ignoring error because file size is zero.");
    return true;
  }
  FileStatus target;
  // Thumbs.db is excused whatever the error was. Other files need a denied access, the setting for
  // it, and a regular file already in that place.
  return place.ends_with("Thumbs.db") ||
         (denied && m_settings.ignoreAccessDenied && m_folder.status(place, target) && target.kind == FileKind::File);
}

bool ZipExtractor::failDirectory(std::string_view place) {
  if (place.ends_with('/')) place.remove_suffix(1);
  // The set remembers each place, so a hundred files below one directory that can't be made log it
  // once.
  if (m_failedDirectories.emplace(place).second) m_log.LogData("UnzipFailedDir", m_folder.pathOf(place).c_str());
  return false;
}

bool ZipExtractor::failFile(const ZipEntryBase& entry, const std::string& path) {
  m_log.LogData("UnzipFailedFilename", path.c_str());
  // extractAll counted this size in its total, so it is consumed here; otherwise the progress
  // would lag behind by the entry.
  if (m_monitor) m_monitor->consumeProgressNoAbort(entry.getUncompressedSize64(), m_log);
  return false;
}

}  // namespace tolvane
