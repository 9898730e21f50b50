#include "io/file_sys.h"

#include <string.h>

#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "platform/file_owner.h"
#include "platform/random.h"
#include "platform/system.h"

namespace tolvane {

static bool logSystemError(LogBase* log, const char* tag = nullptr, const char* value = nullptr) {
  if (!log) return false;
  KeepLastError keep;
  log->LogLastWindowsError();
  if (tag) log->LogData(tag, value);
  return false;
}

static bool isMissing(uint32_t error) { return error == kErrorFileNotFound || error == kErrorPathNotFound; }

// ---- what a path leads to ----

bool FileSys::status(const char* path, FileStatus& out) { return fileStatus(nativePath(path).c_str(), out); }

bool FileSys::fileExistsUtf8(const char* path, LogBase* log) {
  FileStatus found;
  if (!path || !*path) return false;
  if (status(path, found)) return true;
  if (isMissing(getLastError())) return false;
  logSystemError(log);
  return true;
}

bool FileSys::fileExistsX(const XString& path, bool& couldNotTell, LogBase* log) {
  FileStatus found;
  const bool exists = fileExistsUtf8(path.getUtf8(), log);
  couldNotTell = exists && !status(path.getUtf8(), found);
  return exists;
}

bool FileSys::IsExistingDirectory(const XString& path, bool& cannotRead, LogBase* log) {
  FileStatus found;
  cannotRead = !status(path.getUtf8(), found);
  if (cannotRead) return logSystemError(log);
  return found.kind == FileKind::Directory;
}

bool FileSys::isSameFile(const char* a, const char* b) {
  FileStatus first, second;
  return status(a, first) && status(b, second) && first.isSameFile(second);
}

FileSys::PathKind FileSys::getPathKind(const char* path, LogBase& log) {
  FileStatus found;
  if (!path || !*path) return kMissing;
  if (!status(path, found)) {
    if (isMissing(getLastError())) return kMissing;
    logSystemError(&log);
    return kError;
  }
  if (found.isLink) return kSymbolicLink;
  return found.kind == FileKind::File ? kRegularFile : found.kind == FileKind::Directory ? kDirectory : kOtherKind;
}

uint32_t FileSys::fileAttributes(const char* path, const FileStatus& status) {
  const char* slash = strrchr(path, '/');
  uint32_t attributes = status.kind == FileKind::Directory ? uint32_t{kAttributeDirectory} : kAttributeArchive;
  if (!(status.mode & 0200)) attributes |= kAttributeReadOnly;
  if (*(slash ? slash + 1 : path) == '.') attributes |= kAttributeHidden;
  if (status.isLink) attributes |= kAttributeLink;
  return attributes;
}

bool FileSys::setFileAttributesUtf8(const char* path, uint32_t attributes) {
  const std::string name = nativePath(path);
  FileStatus found;
  if (!fileStatus(name.c_str(), found)) return false;
  const uint32_t mode = attributes & kAttributeReadOnly ? found.mode & ~0222u : found.mode | 0200;
  return mode == found.mode || setFileMode(name.c_str(), mode);
}

bool FileSys::applyPosixWriteBit(const char* path, uint8_t mode) {
  return setFileAttributesUtf8(path, mode & 0200 ? 0u : kAttributeReadOnly);
}

int64_t FileSys::fileSizeUtf8_64(const char* path, LogBase* log, bool& ok) {
  FileStatus found;
  LogNull quiet;
  ok = checkRegularFile(path, found, log ? *log : quiet);
  return ok ? static_cast<int64_t>(found.size) : 0;
}

bool FileSys::getFileTimes(const char* path, int64_t& created, int64_t& accessed, int64_t& modified, LogBase& log) {
  FileStatus found;
  if (!status(path, found)) return logSystemError(&log, "filename", path);
  created = found.created;
  accessed = found.accessed;
  modified = found.modified;
  return true;
}

bool FileSys::setFileTimes(const char* path, int64_t accessed, int64_t modified, LogBase& log) {
  return tolvane::setFileTimes(nativePath(path).c_str(), accessed, modified) || logSystemError(&log, "filename", path);
}

// ---- deleting ----

bool FileSys::deleteFileUtf8(const char* path, LogBase* log) {
  if (deleteFile(nativePath(path).c_str()) || getLastError() == kErrorFileNotFound) return true;
  return logSystemError(log, "failedToDeleteFilepath", path);
}

void FileSys::deleteMatchingFiles(const char* pattern, bool listOnly, LogBase& log) {
  const std::string name = nativePath(pattern);
  if (!name.ends_with("*.*")) {
    log.LogError("expected wildcarded path ending in *.*");
    log.LogData("deleteMatchingPath", pattern);
    return;
  }
  // What stands before "*.*" in the last part is the beginning of the names that match.
  const size_t slash = name.rfind('/');
  const std::string dir = slash == std::string::npos ? "" : name.substr(0, slash + 1);
  const std::string start = name.substr(dir.size(), name.size() - dir.size() - 3);
  std::vector<DirectoryEntry> entries;
  listDirectory(dir.empty() ? "." : dir.c_str(), entries);
  for (const DirectoryEntry& entry : entries) {
    const std::string path = dir + entry.name;
    FileStatus found;
    if (!entry.name.starts_with(start) || !fileStatus(path.c_str(), found)) continue;
    if (found.kind == FileKind::Directory && !found.isLink) continue;
    if (!listOnly) deleteFile(path.c_str());
    log.LogData("deleteFile", path.c_str());
  }
}

// The tree is emptied from its leaves up, with a list of its own in place of recursion.
bool FileSys::deleteTree(const char* dir, LogBase& log) {
  const std::string top = nativePath(dir);
  std::string link = top;  // "link/" would name what the link leads to
  while (link.ends_with('/')) link.pop_back();
  FileStatus found;
  const bool isLink = fileStatus(link.c_str(), found) && found.isLink;
  if (link.empty() || (!isLink && isSameFile(top.c_str(), "/")))
    return refuse("Refusing to delete the root directory.", log);
  // Nobody who means one of these says it so: a variable with the name was empty, or the place is another than thought.
  if (const std::string name = link.substr(link.rfind('/') + 1); name == "." || name == "..")
    return refuse("Refusing to delete a directory by \".\" or \"..\". Say its name.", log);
  if (top.find('*') != std::string::npos) return refuse("Cannot use wildcards when deleting a directory tree.", log);
  if (isLink) return deleteFile(link.c_str()) || logSystemError(&log);

  bool ok = true;
  std::vector<std::string> directories{top};
  for (size_t next = 0; next < directories.size(); next++) {
    std::vector<DirectoryEntry> entries;
    const std::string parent = directories[next];
    listDirectory(parent.c_str(), entries);
    for (const DirectoryEntry& entry : entries) {
      const std::string path = joinName(parent, entry.name);
      FileStatus status;
      const bool isDirectory =
          entry.kindKnown ? entry.kind == FileKind::Directory
                          : fileStatus(path.c_str(), status) && !status.isLink && status.kind == FileKind::Directory;
      if (isDirectory) {
        directories.push_back(path);
      } else if (!deleteFile(path.c_str())) {
        ok = false;
        if (log.m_verboseLogging) log.LogData("failedToDeleteFile", path.c_str());
      }
    }
  }
  while (!directories.empty()) {
    const std::string path = std::move(directories.back());
    directories.pop_back();
    if (removeDirectory(path.c_str()) || getLastError() == kErrorFileNotFound) continue;
    ok = false;
    if (directories.empty() || log.m_verboseLogging) logSystemError(&log, "failedToDeleteDir", path.c_str());
  }
  return ok;
}

// ---- directories ----

bool FileSys::createDir(const char* path, LogBase* log) {
  return makeDirectory(nativePath(path).c_str()) || logSystemError(log, "path", path);
}

static bool isDirectory(const std::string& path) {
  FileStatus found;
  return fileStatus(path.c_str(), found) && found.kind == FileKind::Directory;
}

bool FileSys::ensureDirUtf8(const char* path, LogBase& log, ExtPtrArraySb* created) {
  const std::string name = nativePath(path);
  if (name.empty() || isDirectory(name)) return true;
  LogContextExitor context(log, "ensureDir");
  for (size_t end = name.find_first_not_of('/'); end != std::string::npos;) {
    end = name.find('/', end + 1);
    const std::string level = name.substr(0, end);
    if (isDirectory(level)) continue;
    if (makeDirectory(level.c_str())) {
      if (created) created->appendString((level + 'D').c_str());
      continue;
    }
    if (KeepLastError keep; isDirectory(level)) continue;  // another thread was quicker
    log.LogError("Cannot ensure directory existence (2)");
    return logSystemError(&log, "path", level.c_str());
  }
  return true;
}

bool FileSys::ensureFileUtf8(const char* path, LogBase& log) {
  const std::string name = nativePath(path);
  const size_t slash = name.rfind('/');
  return slash == std::string::npos || ensureDirUtf8(name.substr(0, slash + 1).c_str(), log);
}

bool FileSys::removeDirectoryX(const XString& path, LogBase* log) {
  const std::string name = nativePath(path.getUtf8());
  FileStatus found;
  const bool isLink = fileStatus(name.c_str(), found) && found.isLink && found.kind == FileKind::Directory;
  if (isLink ? deleteFile(name.c_str()) : removeDirectory(name.c_str())) return true;
  return getLastError() == kErrorFileNotFound || logSystemError(log, "path", name.c_str());
}

// ---- copying and moving ----

static bool copyInto(TolvaneHandle& target, TolvaneHandle& source, const FileStatus& original) {
  const int file = target.descriptor();
  FileStatus copy;
  if (!copyFileContent(source.descriptor(), file) || !fileStatus(file, copy)) return false;
  if (copy.kind != FileKind::File) return true;  // a device keeps its permissions
  const int64_t size = seekFile(file, 0, SeekFrom::Here);
  if (size < 0 || (copy.size > uint64_t(size) && !truncateFile(file, size))) return false;
  // Only the owner of a file may set these, and the content is there without them.
  setFileMode(file, original.mode);
  tolvane::setFileTimes(file, kKeepTime, original.modified);
  return true;
}

bool FileSys::copyFileX(const XString& from, const XString& to, bool failIfExists, LogBase* log) {
  LogNull quiet;
  LogBase& out = log ? *log : quiet;
  if (isSameFile(from.getUtf8(), to.getUtf8())) return refuse("Source and target are the same file.", out);
  TolvaneHandle source, target;
  FileStatus original;
  if (!openRegularFileInto(source, from.getUtf8(), original, out)) return false;
  // Nobody else reads a new copy before it has the permissions of the original.
  const OpenHow how{.exclusive = true, .ownerOnly = true};
  const bool isNew = failIfExists || !fileExistsUtf8(to.getUtf8());
  uint32_t error = kOpenOk;
  if (!(isNew ? createNewInto(target, to.getUtf8(), how, error, out)
              : openForRewriteInto(target, to.getUtf8(), original.size, how, out)))
    return false;
  if (copyInto(target, source, original) && target.finish(out)) return true;
  logSystemError(log);
  if (isNew) deleteFileUtf8(to.getUtf8());
  return false;
}

// The original is about to go, so its copy gets its owner, where that is allowed, and has to be on the disk.
static bool settleCopy(const char* copy, const char* original, LogBase* log) {
  TolvaneHandle file;
  uint32_t error = kOpenOk;
  LogNull quiet;
  if (!FileSys::openForReadInto(file, copy, error, quiet)) return true;  // its permissions forbid that
  prepareToStandIn(file.descriptor(), original);
  return syncFile(file.descriptor()) || logSystemError(log, "path", copy);
}

// To another file system a file is copied beside the target first, so that the target is whole at every moment.
static bool moveFile(const XString& from, const XString& to, bool (*rename)(const char*, const char*), LogBase* log) {
  const std::string source = nativePath(from.getUtf8()), target = nativePath(to.getUtf8());
  if (rename(source.c_str(), target.c_str())) return true;
  if (!failedForOtherFileSystem() || isDirectory(source)) return logSystemError(log, "path", source.c_str());
  const XString dir(target.substr(0, target.rfind('/') + 1).c_str());
  XString beside;
  LogNull quiet;
  if (!FileSys::getTempFilenameX(dir, XString("moving"), beside, log ? *log : quiet) ||
      !FileSys::copyFileX(from, beside, true, log))
    return false;
  if (settleCopy(beside.getUtf8(), source.c_str(), log)) {
    if (rename(beside.getUtf8(), target.c_str())) return FileSys::deleteFileUtf8(source.c_str(), log);
    logSystemError(log, "path", target.c_str());
  }
  deleteFile(beside.getUtf8());
  return false;
}

bool FileSys::renameFileX(const XString& from, const XString& to, LogBase* log) {
  return moveFile(from, to, renameFile, log);
}

bool FileSys::moveFileReplacing(const XString& from, const XString& to, LogBase* log) {
  FileStatus moved, replaced;
  if (status(from.getUtf8(), moved) && status(to.getUtf8(), replaced) && moved.kind == FileKind::File &&
      replaced.kind == FileKind::File && moved.mode != replaced.mode)
    setFileMode(nativePath(from.getUtf8()).c_str(), replaced.mode);
  return moveFile(from, to, renameFileReplacing, log);
}

// ---- temporary names ----

static void appendRandomName(std::string& out) {
  uint8_t random[4];
  while (!getEntropy(random, sizeof random)) sleepMs(1);
  for (const uint8_t byte : random) out += "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789"[byte % 36];
}

bool FileSys::getTempFilenameX(const XString& dir, const XString& prefix, XString& out, LogBase& log) {
  LogContextExitor context(log, "getTempFilename");
  XString part;
  getFinalPathPart(prefix, part);
  std::string name(part.isEmpty() ? "x" : part.getUtf8());
  if (name.find('.') == std::string::npos) name += ".tmp";
  const size_t dot = name.rfind('.');
  for (int candidate = 0; candidate < 201; candidate++) {
    std::string path = joinName(nativePath(dir.getUtf8()), name.substr(0, dot)) + "_";
    appendRandomName(path);
    path += name.substr(dot);
    if (!fileExistsUtf8(path.c_str())) return out.setFromUtf8(path.c_str());
    if (candidate > 10) log.LogData("targetAlreadyExists", path.c_str());
  }
  out.clear();
  return false;
}

bool FileSys::getSystemTempFilename(const XString& prefix, XString& out, LogBase& log) {
  XString dir;
  dir.setFromUtf8(temporaryDirectory().c_str());
  return getTempFilenameX(dir, prefix, out, log);
}

// ---- links ----

bool FileSys::createSymbolicLink(const XString& target, const XString& link, LogBase& log) {
  XString full;
  getFullPath(target, full);
  FileStatus found;
  if (!fileStatus(full.getUtf8(), found)) return logSystemError(&log, "targetFull", full.getUtf8());
  return makeSymbolicLink(full.getUtf8(), nativePath(link.getUtf8()).c_str()) ||
         logSystemError(&log, "linkPath", link.getUtf8());
}

bool FileSys::getSymbolicLinkTarget(const XString& path, XString& out, LogBase& log) {
  std::string real;
  out.clear();
  return (resolvePath(nativePath(path.getUtf8()).c_str(), real) && out.setFromUtf8(real.c_str())) ||
         logSystemError(&log, "path", path.getUtf8());
}

}  // namespace tolvane
