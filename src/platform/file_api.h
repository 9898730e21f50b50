// Files, folders and links as the operating system knows them. Nothing above this calls the system for them.
//
// Paths go to the system byte for byte; whoever has a path from a script passes it through nativePath (system.h) first.
// A call that fails leaves the reason in getLastError() and getLastErrorText(). Interrupted calls go on by themselves.
// Any thread may call everything here; a descriptor belongs to one thread at a time.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace tolvane {

constexpr int kNoFile = -1;

enum class FileKind : uint8_t { File, Directory, Other };

// What stands behind a name. For a link all but isLink describes the target; a broken link is of kind Other.
struct FileStatus {
  FileKind kind = FileKind::Other;
  bool isLink = false;
  uint32_t mode = 0;  // the nine permission bits
  uint64_t size = 0;
  uint64_t device = 0, inode = 0;
  int64_t created = 0, accessed = 0, modified = 0;  // seconds since 1970, UTC
  uint32_t modifiedNanoseconds = 0;                 // behind the seconds

  bool isSameFile(const FileStatus& other) const { return device == other.device && inode == other.inode; }
  bool isUnchanged(const FileStatus& since) const {
    return isSameFile(since) && size == since.size && modified == since.modified &&
           modifiedNanoseconds == since.modifiedNanoseconds;
  }
};

bool fileStatus(const char* path, FileStatus& out);
bool fileStatusAt(int directory, const char* name, FileStatus& out);  // a name in an open directory
bool fileStatus(int file, FileStatus& out);

struct FileOpen {
  enum class Missing : uint8_t { Fail, Create, MustCreate };  // MustCreate: fails when the name is taken

  bool read = false;
  bool write = false;
  Missing missing = Missing::Fail;
  bool truncate = false;   // only after the lock was given
  bool exclusive = false;  // nobody else may have the file open; else the file is shared with all who share it
  bool append = false;     // every write goes to the end, wherever the position is
  bool directory = false;  // a directory may be opened too, for its times
  bool noFollow = false;   // a link as the last name fails
  bool bare = false;       // for many files whose kind is known: only opened, not looked at, locked or truncated
  uint32_t mode = 0666;    // of a new file, less the umask
};

// A descriptor, or kNoFile. Error kErrorSharingViolation: somebody else has the file open.
int openFile(const char* path, const FileOpen& how);
int openFileAt(int directory, const char* name, const FileOpen& how);
bool closeFile(int file);  // false: what was written before is lost, as a disk in the network may tell only now
bool closesWell(int file);  // what closing would tell now, while the file stays open and locked
void setFileAppends(int file, bool on);  // every write goes to the end, wherever the position is

// Reads up to n bytes, in as many steps as it takes; fewer only at the end of the file. Negative: failed.
int64_t readFile(int file, void* out, size_t n);
int64_t readFileAt(int file, uint64_t offset, void* out, size_t n);  // leaves the position alone
int64_t readFileSome(int file, void* out, size_t n);                 // one read: what a pipe has now; 0 at the end
int64_t writeFile(int file, const void* bytes, size_t n);            // n, or it has failed
enum class SeekFrom : uint8_t { Start, Here, End };
int64_t seekFile(int file, int64_t offset, SeekFrom from);  // the new position, or -1
bool truncateFile(int file, uint64_t size);
// Keeps away all others who ask so, until the file is closed; it does not concern those who only read. False: one of them
// has it. Where the file system knows no such locks, all get it.
bool lockForChange(int file);
// Sets room aside for a file of this size, and changes no byte. False: the disk, a quota or a limit would not allow it.
bool reserveFileSpace(int file, uint64_t size);
bool syncFile(int file);

constexpr int64_t kKeepTime = INT64_MIN;
bool setFileTimes(int file, int64_t accessed, int64_t modified);
bool setFileTimes(const char* path, int64_t accessed, int64_t modified);
bool setFileMode(const char* path, uint32_t mode);
bool setFileMode(int file, uint32_t mode);

bool deleteFile(const char* path);  // a file or a link, never a directory
bool makeDirectory(const char* path, uint32_t mode = 0777);
bool removeDirectory(const char* path);                      // an empty one
bool renameFile(const char* from, const char* to);           // fails when the target exists
bool failedForOtherFileSystem();                             // whether that is why the last rename failed
bool renameFileReplacing(const char* from, const char* to);  // within one file system
// From position to position, without the bytes leaving the system: how many. 0 where it cannot be done, and at the end.
int64_t copyInsideSystem(int from, int to, uint64_t maxBytes);
bool copyFileContent(int from, int to);  // all that is left, inside the system where it can

bool makeSymbolicLink(const char* target, const char* link);
bool resolvePath(const char* path, std::string& out);  // the real path, without links
std::string currentDirectory();                        // empty when it is gone
bool changeDirectory(const char* path);
std::string temporaryDirectory();

struct DirectoryEntry {
  std::string name;
  FileKind kind;
  bool isLink;     // kind is then that of the link itself: Other
  bool kindKnown;  // some file systems tell only through fileStatusAt
};
// The names in a directory, sorted by their bytes, without "." and "..".
bool listDirectory(const char* path, std::vector<DirectoryEntry>& out);
int openDirectory(const char* path);  // for the calls that take one; kNoFile for anything else
bool listDirectory(int directory, std::vector<DirectoryEntry>& out);  // leaves the descriptor open

}  // namespace tolvane
