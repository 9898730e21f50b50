// The rules that every file operation of the module follows: which file a path means, how files are opened, replaced
// and deleted, and how names that came from outside are kept inside their directory. Any thread may call everything
// here.
//
// Paths are UTF-8 with "/" between their parts. A path that a caller gives may also separate with "\" alone (nativePath
// in platform/system.h). Names read from the disk are joined with joinName and used byte for byte. Names from archives,
// servers and mail go through combineInside.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/string/xstring.h"
#include "io/file_handle.h"

namespace tolvane {

class DataBuffer;
class ExtPtrArraySb;
class LogBase;
class ProgressMonitor;
class StringBuffer;

// Why a file did not open.
enum OpenError : uint32_t { kOpenOk = 0, kOpenDenied = 1, kOpenNoDirectory = 2, kOpenOtherError = 3 };

struct OpenHow {
  bool exclusive = false;  // nobody else may have it open
  bool ownerOnly = false;  // a new file is for its owner alone: keys, passwords, cookies
};

enum FileAttribute : uint32_t {
  kAttributeReadOnly = 0x1,  // the owner may not write
  kAttributeHidden = 0x2,    // the name begins with "."
  kAttributeDirectory = 0x10,
  kAttributeArchive = 0x20,  // every file
  kAttributeLink = 0x400,
};

class FileSys {
 public:
  // ---- paths as text; only getFullPath and the current directory ask the system ----

  static void getFullPath(const XString& path, XString& out);       // absolute and folded: for comparing and showing
  static void getFinalPathPart(const XString& path, XString& out);  // a/b.txt: b.txt; a/: nothing
  static void removeFilenamePart(XString& path);                    // a/b.txt: a/
  static void stripPathRoot(XString& path);                         // /a, c:\a and \\server\share\a: a
  static void combineDirAndFilename(const XString& dir, const XString& name, XString& out);
  static void combineDirAndFilePart(const XString& dir, const XString& path, XString& out);
  static void resolveAgainstDir(const XString& dir, const XString& path, XString& out);
  static bool isAbsolutePath(const char* path);
  static void canonicalizePath(XString& path);  // folds "." and ".." in a path with "\", such as a shortcut's target
  static std::string joinName(std::string_view dir, std::string_view name);
  // The path of a name from outside below dir. False when it would leave dir or names no file in it.
  static bool combineInside(const XString& dir, const XString& name, XString& out);
  static void getCurrentDir(XString& out);
  static bool setCurrentDir(const XString& path);  // of the whole process

  // ---- what a path leads to ----

  static bool status(const char* path, FileStatus& out);
  static bool fileExistsUtf8(const char* path, LogBase* log = nullptr);  // true when the system does not tell
  static bool fileExistsX(const XString& path, bool& couldNotTell, LogBase* log = nullptr);
  static bool IsExistingDirectory(const XString& path, bool& failed, LogBase* log = nullptr);
  static bool isSameFile(const char* a, const char* b);
  enum PathKind : int {
    kError = -1,
    kMissing = 0,
    kRegularFile = 1,
    kDirectory = 2,
    kSymbolicLink = 3,
    kOtherKind = 99
  };
  static PathKind getPathKind(const char* path, LogBase& log);
  static uint32_t fileAttributes(const char* path, const FileStatus& status);
  static bool setFileAttributesUtf8(const char* path, uint32_t attributes);  // only read-only has an effect
  static bool applyPosixWriteBit(const char* path, uint8_t mode);
  static int64_t fileSizeUtf8_64(const char* path, LogBase* log, bool& ok);
  static bool getFileTimes(const char* path, int64_t& created, int64_t& accessed, int64_t& modified, LogBase& log);
  static bool setFileTimes(const char* path, int64_t accessed, int64_t modified, LogBase& log);
  static bool setAllFileTimes(const char* path, int64_t time, LogBase& log) {
    return setFileTimes(path, time, time, log);
  }

  // ---- changes to the file system ----

  static bool deleteFileUtf8(const char* path, LogBase* log = nullptr);  // true when there is none
  static void deleteMatchingFiles(const char* pattern, bool listOnly, LogBase& log);
  static bool deleteTree(const char* dir, LogBase& log);  // links are removed, never entered
  static bool createDir(const char* path, LogBase* log = nullptr);
  // The directory and those above it. Each one that is made goes into the list, with a "D" behind its path.
  static bool ensureDirUtf8(const char* path, LogBase& log, ExtPtrArraySb* created = nullptr);
  static bool ensureFileUtf8(const char* path, LogBase& log);  // the directory that the file will lie in
  static bool removeDirectoryX(const XString& path, LogBase* log = nullptr);
  static bool copyFileX(const XString& from, const XString& to, bool failIfExists, LogBase* log = nullptr);
  static bool renameFileX(const XString& from, const XString& to, LogBase* log = nullptr);  // fails when to exists
  static bool moveFileReplacing(const XString& from, const XString& to, LogBase* log = nullptr);
  static bool createSymbolicLink(const XString& target, const XString& link, LogBase& log);
  static bool getSymbolicLinkTarget(const XString& path, XString& out, LogBase& log);

  // An unused name such as report_K3Q9.tmp. Whoever makes the file opens it with createNewInto.
  static bool getTempFilenameX(const XString& dir, const XString& prefix, XString& out, LogBase& log);
  static bool getSystemTempFilename(const XString& prefix, XString& out, LogBase& log);

  // ---- opening ----

  static bool open(TolvaneHandle& out, const char* path, const FileOpen& how, uint32_t& error, LogBase& log);
  static bool openForReadInto(TolvaneHandle& out, const char* path, uint32_t& error, LogBase& log);
  // For work that needs a size, or would never end: refuses directories, pipes and devices without opening them.
  static bool checkRegularFile(const char* path, FileStatus& status, LogBase& log);
  static bool openRegularFileInto(TolvaneHandle& out, const char* path, FileStatus& status, LogBase& log);
  // A file that is about to be written whole. What it holds is given up only when there is room for the new content,
  // as far as the file system can promise that. Content that exists nowhere else is replaced through a StagedFile.
  static bool openForRewriteInto(TolvaneHandle& out, const char* path, uint64_t newSize, OpenHow how, LogBase& log);
  static bool openForWriteInto(TolvaneHandle& out, const char* path, OpenHow how, uint32_t& error, LogBase& log);
  static bool openForReadWriteInto(TolvaneHandle& out, const char* path, OpenHow how, uint32_t& error, LogBase& log);
  static bool openForAppendInto(TolvaneHandle& out, const char* path, uint32_t& error, LogBase& log);
  // An empty file in place of what stands there, which keeps its owner, permissions and links.
  static bool openReplacingInto(TolvaneHandle& out, const char* path, OpenHow how, uint32_t& error, LogBase& log);
  static bool createNewInto(TolvaneHandle& out, const char* path, OpenHow how, uint32_t& error, LogBase& log);

  // ---- whole files ----

  static bool writeFileUtf8(const char* path, const void* bytes, uint64_t n, LogBase* log = nullptr, OpenHow how = {});
  static bool writeFileDb(const char* path, const DataBuffer& bytes, LogBase* log = nullptr, OpenHow how = {});
  static bool writeFileWithHeader(const char* path, const DataBuffer& header, const DataBuffer& data,
                                  LogBase* log = nullptr);
  static bool appendFileX(const XString& path, const void* bytes, uint64_t n, LogBase* log = nullptr);
  static bool hashFile(int hashId, const char* path, DataBuffer& out, ProgressMonitor* monitor, LogBase& log);
};

}  // namespace tolvane
