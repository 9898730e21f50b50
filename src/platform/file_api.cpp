/*
 * Wraps the Linux calls for files, folders and links so that they report failure in one way:
 * failed() turns errno into the last error and returns false, hence the many lines of the form
 * "call == 0 || failed()". Calls that a signal may interrupt are repeated by untilDone, and
 * transfers of a whole buffer run through inSteps on top of it. Because any later call may
 * overwrite errno, cleanup code saves the cause first and restores it before failed() reads it.
 */
#include "platform/file_api.h"

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "platform/system.h"
#include "platform/working_directory.h"

namespace tolvane {

// Has to run before anything else can change errno. The path, where one is given, goes into the
// error.
static bool failed(const char* path = nullptr) {
  setLastErrorFromErrno(errno, path);
  return false;
}

template <class Call>
static auto untilDone(Call call) {
  auto result = call();
  while (result < 0 && errno == EINTR) result = call();
  return result;
}

// ---- status ----

static void fillStatus(const struct statx& from, FileStatus& out) {
  out.kind = S_ISREG(from.stx_mode) ? FileKind::File : S_ISDIR(from.stx_mode) ? FileKind::Directory : FileKind::Other;
  out.mode = from.stx_mode & 0777;
  out.size = from.stx_size;
  // The major number takes the upper half: major 8, minor 1 becomes 0x800000001.
  out.device = uint64_t{from.stx_dev_major} << 32 | from.stx_dev_minor;
  out.inode = from.stx_ino;
  out.accessed = from.stx_atime.tv_sec;
  out.modified = from.stx_mtime.tv_sec;
  out.modifiedNanoseconds = from.stx_mtime.tv_nsec;
  // Not every file system records a time of birth; the mask tells, and otherwise the time of
  // modification stands in.
  out.created = from.stx_mask & STATX_BTIME ? from.stx_btime.tv_sec : from.stx_mtime.tv_sec;
}

bool fileStatusAt(int directory, const char* name, FileStatus& out) {
  constexpr unsigned kWanted = STATX_BASIC_STATS | STATX_BTIME;
  struct statx info;
  // The first look does not follow a link, as only that reveals one. A name inside another
  // directory is no complete path, so the error goes without it.
  if (statx(directory, name, AT_SYMLINK_NOFOLLOW, kWanted, &info) != 0)
    return failed(directory == AT_FDCWD ? name : nullptr);
  out.isLink = S_ISLNK(info.stx_mode);
  if (out.isLink) {
    struct statx target;
    // When the target cannot be reached, info keeps describing the link itself, and fillStatus
    // makes that Other.
    if (statx(directory, name, 0, kWanted, &target) == 0) info = target;
  }
  fillStatus(info, out);
  return true;
}

bool fileStatus(const char* path, FileStatus& out) { return fileStatusAt(AT_FDCWD, path, out); }

bool fileStatus(int file, FileStatus& out) {
  struct statx info;
  // The empty name with AT_EMPTY_PATH makes statx describe the descriptor itself.
  if (statx(file, "", AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &info) != 0) return failed();
  out.isLink = false;
  fillStatus(info, out);
  return true;
}

// ---- open files ----

static int openFlags(const FileOpen& how) {
  int flags = O_CLOEXEC | O_NOCTTY | (how.read && how.write ? O_RDWR : how.write ? O_WRONLY : O_RDONLY);
  if (how.missing != FileOpen::Missing::Fail) flags |= O_CREAT;
  if (how.missing == FileOpen::Missing::MustCreate) flags |= O_EXCL;
  if (how.append) flags |= O_APPEND;
  if (how.noFollow) flags |= O_NOFOLLOW;
  return flags;
}

int openFileAt(int directory, const char* name, const FileOpen& how) {
  const int file = untilDone([&] { return openat(directory, name, openFlags(how), how.mode); });
  if (file < 0) {
    failed(directory == AT_FDCWD ? name : nullptr);
    return kNoFile;
  }
  if (how.bare) return file;
  // close may change errno, so the cause is passed in and put back afterwards.
  const auto refuse = [&](int cause) {
    close(file);
    errno = cause;
    failed();
    return kNoFile;
  };
  struct stat info;
  if (fstat(file, &info) != 0) return refuse(errno);
  if (S_ISDIR(info.st_mode) && !how.directory) return refuse(EISDIR);
  // Pipes, devices and permitted directories leave here, neither locked nor truncated.
  if (!S_ISREG(info.st_mode)) return file;
  // The locks tell only programs that take them too, and some file systems have none.
  if (flock(file, (how.exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB) != 0 && how.exclusive && errno == EWOULDBLOCK) {
    close(file);
    setLastError(kErrorSharingViolation, EBUSY);
    return kNoFile;
  }
  // Done here because O_TRUNC would have emptied the file inside openat, before the lock was even
  // requested.
  if (how.truncate && info.st_size != 0 && ftruncate(file, 0) != 0) return refuse(errno);
  return file;
}

// The lock belongs to this opening of the file, not to the process, so a second opening in the
// same process conflicts too. A length of zero reaches to the end however far the file grows.
// Errors other than a conflict count as success.
bool lockForChange(int file) {
  struct flock whole = {};
  whole.l_type = F_WRLCK;
  whole.l_whence = SEEK_SET;
  return fcntl(file, F_OFD_SETLK, &whole) == 0 || (errno != EAGAIN && errno != EACCES);
}

int openFile(const char* path, const FileOpen& how) { return openFileAt(AT_FDCWD, path, how); }

bool closeFile(int file) {
  // EINTR is no reason to repeat: Linux has released the descriptor by then, and its number may
  // already belong to a file that another thread opened.
  if (file == kNoFile || close(file) == 0 || errno == EINTR) return true;
  return failed();
}

// Closing a duplicate makes the file system report pending write errors, while the original
// descriptor keeps the file open and its flock held. If no duplicate can be made, nothing is known
// and the answer is true.
bool closesWell(int file) {
  const int copy = fcntl(file, F_DUPFD_CLOEXEC, 0);
  return copy < 0 || closeFile(copy);
}

void setFileAppends(int file, bool on) {
  const int flags = fcntl(file, F_GETFL);
  // F_SETFL replaces the changeable flags as a whole, so the present ones are read first;
  // otherwise O_NONBLOCK, for one, would be lost.
  if (flags >= 0) fcntl(file, F_SETFL, on ? flags | O_APPEND : flags & ~O_APPEND);
}

template <class Step>
static int64_t inSteps(size_t n, Step step) {
  // Linux moves slightly less than 2 GiB per call at most. A request for 2.5 GiB takes at least
  // three steps here.
  constexpr size_t kLargest = 1 << 30;
  size_t done = 0;
  while (done < n) {
    const ssize_t some = untilDone([&] { return step(done, std::min(n - done, kLargest)); });
    if (some < 0) {
      failed();
      return -1;
    }
    // For a read this is the end of the file, so the caller gets a short count and no error.
    if (some == 0) break;
    done += static_cast<size_t>(some);
  }
  return static_cast<int64_t>(done);
}

int64_t readFile(int file, void* out, size_t n) {
  return inSteps(n, [=](size_t done, size_t more) { return read(file, static_cast<char*>(out) + done, more); });
}

int64_t readFileAt(int file, uint64_t offset, void* out, size_t n) {
  return inSteps(n, [=](size_t done, size_t more) {
    // pread does not move the position, so each step has to add what is done: after 100 bytes from
    // offset 4096 the next step starts at 4196.
    return pread(file, static_cast<char*>(out) + done, more, static_cast<off_t>(offset + done));
  });
}

int64_t readFileSome(int file, void* out, size_t n) {
  const ssize_t some = untilDone([&] { return read(file, out, n); });
  if (some < 0) failed();
  return some;
}

int64_t writeFile(int file, const void* bytes, size_t n) {
  return inSteps(n,
                 [=](size_t done, size_t more) { return write(file, static_cast<const char*>(bytes) + done, more); });
}

int64_t seekFile(int file, int64_t offset, SeekFrom from) {
  const int whence = from == SeekFrom::Start ? SEEK_SET : from == SeekFrom::Here ? SEEK_CUR : SEEK_END;
  const off_t position = lseek(file, offset, whence);
  if (position < 0) failed();
  return position;
}

bool truncateFile(int file, uint64_t size) {
  return untilDone([=] { return ftruncate(file, static_cast<off_t>(size)); }) == 0 || failed();
}

bool reserveFileSpace(int file, uint64_t size) {
  rlimit limit;
  // A write beyond this limit raises SIGXFSZ, which ends the process by default. Asking first
  // turns that into an ordinary EFBIG.
  if (getrlimit(RLIMIT_FSIZE, &limit) == 0 && size > limit.rlim_cur) {
    errno = EFBIG;
    return failed();
  }
  // fallocate rejects a length of zero, so that case is answered before the call.
  // FALLOC_FL_KEEP_SIZE reserves blocks without changing the visible size.
  if (size == 0 || untilDone([=] { return fallocate(file, FALLOC_FL_KEEP_SIZE, 0, static_cast<off_t>(size)); }) == 0)
    return true;
  if (errno != ENOSPC && errno != EDQUOT && errno != EFBIG) return true;  // the file system cannot promise room
  const int cause = errno;
  struct stat info;
  // Cutting the file to the size it already has removes no content, only blocks reserved behind
  // its end.
  if (fstat(file, &info) == 0) truncateFile(file, info.st_size);  // gives back the part that it did get
  errno = cause;
  return failed();
}

bool syncFile(int file) {
  return untilDone([=] { return fsync(file); }) == 0 || failed();
}

// ---- times and permissions ----

static timespec timeOrKeep(int64_t seconds) {
  timespec time{};
  // The marker is INT64_MIN and not -1, so times before 1970 remain usable.
  if (seconds == kKeepTime)
    time.tv_nsec = UTIME_OMIT;
  else
    time.tv_sec = seconds;
  return time;
}

bool setFileTimes(int file, int64_t accessed, int64_t modified) {
  const timespec times[] = {timeOrKeep(accessed), timeOrKeep(modified)};
  return futimens(file, times) == 0 || failed();
}

bool setFileTimes(const char* path, int64_t accessed, int64_t modified) {
  const timespec times[] = {timeOrKeep(accessed), timeOrKeep(modified)};
  return utimensat(AT_FDCWD, path, times, 0) == 0 || failed(path);
}

bool setFileMode(const char* path, uint32_t mode) { return chmod(path, mode) == 0 || failed(path); }
bool setFileMode(int file, uint32_t mode) { return fchmod(file, mode) == 0 || failed(); }

// ---- names ----

bool deleteFile(const char* path) {
  if (unlink(path) == 0) return true;
  struct stat info;
  const int cause = errno;
  // EPERM may mean a directory or a true lack of permission; lstat tells them apart. It can
  // overwrite errno, hence the saved cause.
  errno = cause == EPERM && lstat(path, &info) == 0 && S_ISDIR(info.st_mode) ? EISDIR : cause;
  return failed(path);
}

bool makeDirectory(const char* path, uint32_t mode) { return mkdir(path, mode) == 0 || failed(path); }
bool removeDirectory(const char* path) { return rmdir(path) == 0 || failed(path); }

bool renameFile(const char* from, const char* to) {
  // The kernel checks and renames in one step, so a target created at the last moment is not
  // replaced.
  if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return true;
  if (errno != EINVAL && errno != ENOSYS) return failed(errno == ENOENT ? from : nullptr);
  // A file system that cannot refuse to replace: a second name for the file can.
  if (link(from, to) == 0) return unlink(from) == 0 || failed();
  struct stat info;  // a directory has no second name; an empty one in its place would be replaced, so look first
  // File systems without hard links answer EPERM as well, so ordinary files can take this way too.
  if (errno == EPERM && lstat(to, &info) != 0) return rename(from, to) == 0 || failed(from);
  return failed(errno == ENOENT ? from : nullptr);
}

bool renameFileReplacing(const char* from, const char* to) { return rename(from, to) == 0 || failed(from); }

bool failedForOtherFileSystem() { return getLastError() == kErrorOther + EXDEV; }

int64_t copyInsideSystem(int from, int to, uint64_t maxBytes) {
  // The null offsets make the call use and advance both file positions. A failure becomes 0, just
  // like the end of the file.
  return std::max<ssize_t>(untilDone([=] { return copy_file_range(from, nullptr, to, nullptr, maxBytes, 0); }), 0);
}

bool copyFileContent(int from, int to) {
  constexpr size_t kStep = 1 << 30;
  // Since both positions move along, the loop below continues exactly where this one stops. After
  // a complete copy its first read returns 0.
  while (copyInsideSystem(from, to, kStep) > 0) {
  }
  // The rest, if there is any, and the reason of a failure come by plain reads and writes.
  std::vector<char> block(1 << 18);
  for (;;) {
    const int64_t n = readFileSome(from, block.data(), block.size());
    if (n <= 0) return n == 0;
    if (writeFile(to, block.data(), static_cast<size_t>(n)) != n) return false;
  }
}

bool makeSymbolicLink(const char* target, const char* link) { return symlink(target, link) == 0 || failed(link); }

bool resolvePath(const char* path, std::string& out) {
  // realpath allocates the result when given no buffer, so it has to be freed. Every part of the
  // path must exist.
  char* real = realpath(path, nullptr);
  if (!real) return failed(path);
  out = real;
  free(real);
  return true;
}

std::string currentDirectory() {
  // Takes precedence over the directory of the process. changeDirectory moves only the latter, so
  // it does not alter this answer.
  if (ownDirectory) return *ownDirectory;
  char* path = getcwd(nullptr, 0);
  if (!path) return {};
  std::string result(path);
  free(path);
  return result;
}

bool changeDirectory(const char* path) { return chdir(path) == 0 || failed(path); }

std::string temporaryDirectory() {
  for (const char* name : {"TMPDIR", "TMP", "TEMP"}) {
    const char* value = getenv(name);
    // A variable that is set but empty counts as unset, and the next one is tried.
    if (value && *value) return value;
  }
  return "/tmp";
}

// ---- directories ----

bool listDirectory(int directory, std::vector<DirectoryEntry>& out) {
  // Opening "." gives the stream a descriptor and a read position of its own. closedir then leaves
  // the caller's descriptor open, and a repeated listing starts from the beginning again.
  const int own = openat(directory, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  DIR* stream = own < 0 ? nullptr : fdopendir(own);
  if (!stream) {
    const int cause = errno;
    if (own >= 0) close(own);
    errno = cause;
    return failed();
  }
  // readdir returns null both at the end and on failure, and only errno tells which. It is cleared
  // again after each push_back, which may have changed it.
  errno = 0;
  while (const dirent* entry = readdir(stream)) {
    const char* name = entry->d_name;
    if (strcmp(name, ".") == 0 || strcmp(name, "..") == 0) continue;
    const FileKind kind = entry->d_type == DT_REG   ? FileKind::File
                          : entry->d_type == DT_DIR ? FileKind::Directory
                                                    : FileKind::Other;
    out.push_back({name, kind, entry->d_type == DT_LNK, entry->d_type != DT_UNKNOWN});
    errno = 0;
  }
  const int cause = errno;
  closedir(stream);
  // Sorts everything in out, including entries from before the call, and does so even when reading
  // broke off. Bytes are compared without regard to the locale, so "B" comes before "a".
  std::sort(out.begin(), out.end(), [](const auto& a, const auto& b) { return a.name < b.name; });
  errno = cause;
  return cause == 0 || failed();
}

int openDirectory(const char* path) {
  const int directory = untilDone([=] { return open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC); });
  if (directory < 0) failed(path);
  return directory;
}

bool listDirectory(const char* path, std::vector<DirectoryEntry>& out) {
  const int directory = openDirectory(path);
  if (directory == kNoFile) return false;
  const bool ok = listDirectory(directory, out);
  KeepLastError keep;
  close(directory);
  return ok;
}

}  // namespace tolvane
