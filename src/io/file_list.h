// What archives and transfers learn about local files before they read them: the record of one path, filtered lists of
// a tree, and its size. No file is opened for that. Everything here belongs to the call that made it.
#pragma once
#include <string>
#include <vector>

#include "core/lists/pairs.h"
#include "io/dir_walk.h"
#include "io/file_sys.h"
#include "text/sys_time.h"

namespace tolvane {

class ProgressEvent;

// Of a link it describes the target.
struct qxFileInfo {
  std::string path;
  bool doesNotExist = false;  // why loading failed: surely not there, or not allowed to look
  bool openRefused = false;
  bool isDirectory = false;
  uint64_t size = 0;
  uint32_t attributes = 0;  // FileAttribute
  uint32_t posixMode = 0;   // the nine permission bits
  UnixTimeRec lastWrite, created, lastAccess;

  bool loadFileInfo(const char* filePath, LogBase* log = nullptr);
  void setFrom(std::string filePath, const FileStatus& status);
  bool isReadOnly() const { return attributes & kAttributeReadOnly; }
  bool isHidden() const { return attributes & kAttributeHidden; }
};

// The files of a directory that fit a pattern; with `recurse` then its directories, and what they hold in turn.
class _qxFileList2 {
 public:
  struct Entry : qxFileInfo {
    std::string name;
    std::string relativePath;  // below baseDir; without one the full path
  };

  std::string baseDir;  // empty: the current directory
  std::string pattern;  // see NamePattern. One that ends in a fixed extension also keeps directories out of the list
  bool recurse = false;
  bool dirsOnly = false;            // the pattern chooses directories instead of files
  bool includeHidden = true;        // names that begin with ".", and what lies in such directories
  bool skipUnreadableDirs = false;  // else one that may not be read fails the walk, as baseDir always does
  std::vector<Entry> entries;

  // Appends to `entries`. Directories that the filter or the list of names excludes are neither listed nor entered.
  // With a maximum above 0 the walk ends when it has looked at so many candidates.
  bool addFilesMax(int32_t maximum, const FileMatchingSpec& filter, const ExtPtrArraySb* excludedDirs,
                   ProgressMonitor* monitor, LogBase& log);
  bool addFiles(const FileMatchingSpec& filter, const ExtPtrArraySb* excludedDirs, ProgressMonitor* monitor,
                LogBase& log) {
    return addFilesMax(0, filter, excludedDirs, monitor, log);
  }

 private:
  class Collector;
};

class _qxTreeSizeCb {
 public:
  virtual ~_qxTreeSizeCb() = default;
  virtual bool treeSizeCallback(LogBase& log) = 0;  // after each directory; false stops the walk
};

struct TreeSize {
  uint64_t bytes = 0;
  uint32_t numFiles = 0, numDirs = 0;
  bool aborted = false;  // by the application's AbortCheck, which is asked every heartbeatMs
};
// False when the walk was stopped; the figures are then those so far.
bool treeSize(const char* directory, bool recurse, const FileMatchingSpec& filter, TreeSize& out,
              _qxTreeSizeCb* callback, ProgressEvent* events, uint32_t heartbeatMs, LogBase& log);

}  // namespace tolvane
