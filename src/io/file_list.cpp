#include "io/file_list.h"

#include "core/call/progress.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "platform/system.h"

namespace tolvane {

// ---- one path ----

bool qxFileInfo::loadFileInfo(const char* filePath, LogBase* log) {
  *this = {};
  if (!filePath) return false;
  FileStatus status;
  const bool found = FileSys::status(filePath, status);
  if (found && !(status.isLink && status.kind == FileKind::Other)) {
    setFrom(filePath, status);
    return true;
  }
  doesNotExist = !found && (getLastError() == kErrorFileNotFound || getLastError() == kErrorPathNotFound);
  openRefused = !found && getLastError() == kErrorAccessDenied;
  if (log) {
    log->LogError(found ? "The link leads to no file." : doesNotExist ? "File does not exist." : getLastErrorText());
    log->LogData("path", filePath);
  }
  return false;
}

void qxFileInfo::setFrom(std::string filePath, const FileStatus& status) {
  path = std::move(filePath);
  isDirectory = status.kind == FileKind::Directory;
  size = isDirectory ? 0 : status.size;
  attributes = FileSys::fileAttributes(path.c_str(), status) & ~kAttributeLink;
  posixMode = status.mode;
  lastWrite = {status.modified};
  created = {status.created};
  lastAccess = {status.accessed};
}

// ---- lists ----

// "*.txt" of "a*.txt"; all names when the pattern has no fixed extension.
static std::string extensionPattern(const std::string& pattern) {
  const size_t dot = pattern.rfind('.');
  return dot == pattern.npos || pattern.find_first_of("*?", dot) != pattern.npos ? "*" : "*" + pattern.substr(dot);
}

// One run of addFilesMax.
class _qxFileList2::Collector {
 public:
  Collector(_qxFileList2& list, int32_t maximum, const FileMatchingSpec& filter, const ExtPtrArraySb* excludedDirs,
            ProgressMonitor* monitor, LogBase& log)
      : m_list(list),
        m_walk(list.baseDir.empty() ? currentDirectory().c_str() : list.baseDir.c_str()),
        m_pattern(list.pattern),
        m_extension(extensionPattern(list.pattern)),
        m_left(maximum > 0 ? maximum : INT64_MAX),
        m_filter(filter),
        m_excludedDirs(excludedDirs),
        m_monitor(monitor),
        m_log(log) {}

  bool run() {
    while (m_left > 0 && m_walk.nextDirectory())
      if (!(m_walk.couldList() ? addDirectory() : passOverUnreadable())) return false;
    return true;
  }

 private:
  bool addDirectory() {
    std::vector<DirectoryWalk::Entry> below;
    while (const DirectoryWalk::Entry* entry = m_left > 0 ? m_walk.nextEntry() : nullptr) {
      if (entry->isDirectory() && m_list.recurse) {
        if (!isExcluded(*entry)) below.push_back(*entry);
      } else if (entry->isDirectory() == m_list.dirsOnly && m_pattern.matches(entry->name) && !offer(*entry)) {
        return false;
      }
    }
    for (const DirectoryWalk::Entry& directory : below) {
      if (m_left > 0 && !offer(directory)) return false;
      m_walk.enterLater(directory);
    }
    return true;
  }

  bool passOverUnreadable() {
    const std::string& path = m_walk.path();
    if (!m_walk.isAtBase() && m_list.skipUnreadableDirs && getLastError() == kErrorAccessDenied) {
      m_log.LogInfo("Directory skipped because access denied");
      m_log.LogData("dir", path.c_str());
      return true;
    }
    m_log.LogError("FindFirst on sub-directory failed.");
    m_log.LogData("dir", path.c_str());
    m_log.LogData("winError", getLastErrorText());
    return false;
  }

  bool isExcluded(const DirectoryWalk::Entry& entry) const {
    if (!m_list.includeHidden && entry.name.starts_with('.')) return true;
    const StringBuffer name(entry.name);
    if (!entry.isDirectory()) return m_filter.skipFile(name);
    return m_filter.skipDirectory(name) || (m_excludedDirs && m_excludedDirs->containsStr(name.getString(), true));
  }

  bool offer(const DirectoryWalk::Entry& found) {
    if (m_monitor && m_monitor->abortCheck(m_log)) return refuse("Aborted by application callback.", m_log);
    --m_left;
    if ((found.isDirectory() && !m_extension.matches(found.name)) || isExcluded(found)) return true;
    Entry& entry = m_list.entries.emplace_back();
    entry.setFrom(m_walk.fullPath(found), found.status);
    entry.name = found.name;
    entry.relativePath = m_list.baseDir.empty() ? entry.path : m_walk.relativePath(found);
    return true;
  }

  _qxFileList2& m_list;
  DirectoryWalk m_walk;
  const NamePattern m_pattern, m_extension;
  int64_t m_left;  // candidates until the maximum is reached
  const FileMatchingSpec& m_filter;
  const ExtPtrArraySb* m_excludedDirs;
  ProgressMonitor* m_monitor;
  LogBase& m_log;
};

bool _qxFileList2::addFilesMax(int32_t maximum, const FileMatchingSpec& filter, const ExtPtrArraySb* excludedDirs,
                               ProgressMonitor* monitor, LogBase& log) {
  LogContextExitor context(log, "addFilesMax");
  return Collector(*this, maximum, filter, excludedDirs, monitor, log).run();
}

// ---- sizes ----

static void addSizes(DirectoryWalk& walk, bool recurse, const FileMatchingSpec& filter, TreeSize& out) {
  while (const DirectoryWalk::Entry* entry = walk.nextEntry()) {
    const StringBuffer name(entry->name);
    if (entry->isDirectory()) {
      if (!recurse || filter.skipDirectory(name)) continue;
      ++out.numDirs;
      walk.enterLater(*entry);
    } else if (!filter.skipFile(name)) {
      ++out.numFiles;
      out.bytes += entry->status.size;
    }
  }
}

bool treeSize(const char* directory, bool recurse, const FileMatchingSpec& filter, TreeSize& out,
              _qxTreeSizeCb* callback, ProgressEvent* events, uint32_t heartbeatMs, LogBase& log) {
  LogContextExitor context(log, "treeSize");
  const uint32_t start = getTickCount();
  out = {};
  FileMatchingSpec patterns;
  patterns.copyPatternsFrom(filter);
  patterns.rebuildPatternLists();
  uint32_t lastBeat = start;
  for (DirectoryWalk walk(directory); walk.nextDirectory();) {
    addSizes(walk, recurse, patterns, out);
    if (events && heartbeatMs && getTickCount() - lastBeat > heartbeatMs) {
      events->AbortCheck(out.aborted);
      lastBeat = getTickCount();
    }
    if (out.aborted || (callback && !callback->treeSizeCallback(log))) return false;
  }
  log.LogElapsedMs("treeSize", start);
  return true;
}

}  // namespace tolvane
