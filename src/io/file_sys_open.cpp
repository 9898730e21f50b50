// Opening files, and reading or writing them whole.
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "io/file_sys.h"
#include "io/staged_file.h"
#include "platform/system.h"

namespace tolvane {

static OpenError openErrorOf(uint32_t systemError) {
  switch (systemError) {
    case kErrorAccessDenied:
    case kErrorSharingViolation:
      return kOpenDenied;
    case kErrorPathNotFound:
      return kOpenNoDirectory;
    default:
      return kOpenOtherError;
  }
}

bool FileSys::open(TolvaneHandle& out, const char* path, const FileOpen& how, uint32_t& error, LogBase& log) {
  error = kOpenOk;
  if (!path || !*path) {
    log.LogError("openFileWin32: file path is empty.");
    setLastError(kErrorPathNotFound);
    error = kOpenOtherError;
    return false;
  }
  const std::string name = nativePath(path);
  int file = openFile(name.c_str(), how);
  for (int retry = 0; file == kNoFile && getLastError() == kErrorSharingViolation && retry < 3; retry++) {
    sleepMs(50);  // whoever has it may be about to close it
    file = openFile(name.c_str(), how);
  }
  if (file != kNoFile) {
    TolvaneHandle opened(file);
    out.takeHandle(opened);
    return true;
  }
  error = openErrorOf(getLastError());
  KeepLastError keep;
  log.LogError("Failed to open file (3)");
  log.LogData("localWindowsFilePath", name.c_str());
  log.LogData("osErrorInfo", getLastErrorText());
  return false;
}

static uint32_t newFileMode(OpenHow how) { return how.ownerOnly ? 0600 : 0666; }

bool FileSys::openForReadInto(TolvaneHandle& out, const char* path, uint32_t& error, LogBase& log) {
  return open(out, path, {.read = true}, error, log);
}

bool FileSys::checkRegularFile(const char* path, FileStatus& found, LogBase& log) {
  if (!status(path, found))
    log.LogLastWindowsError();
  else if (found.kind == FileKind::File)
    return true;
  else if (found.kind == FileKind::Directory)
    log.LogError("The path names a directory, not a file.");
  else
    log.LogError("The path names a pipe, a device or a broken link, not a regular file.");
  log.LogData("path", path);
  return false;
}

bool FileSys::openRegularFileInto(TolvaneHandle& out, const char* path, FileStatus& found, LogBase& log) {
  uint32_t error = kOpenOk;
  return checkRegularFile(path, found, log) && openForReadInto(out, path, error, log);
}

bool FileSys::openForRewriteInto(TolvaneHandle& out, const char* path, uint64_t newSize, OpenHow how, LogBase& log) {
  const FileOpen options{
      .write = true, .missing = FileOpen::Missing::Create, .exclusive = how.exclusive, .mode = newFileMode(how)};
  uint32_t error = kOpenOk;
  if (!open(out, path, options, error, log)) return false;
  const int file = out.descriptor();
  FileStatus old;
  if (fileStatus(file, old) && (old.kind != FileKind::File || old.size == 0)) return true;
  if (reserveFileSpace(file, newSize) && (old.size <= newSize || truncateFile(file, newSize))) return true;
  log.LogError("There is no room for the new content. The file is unchanged.");
  log.LogLastWindowsError();
  log.LogDataInt64("size", static_cast<int64_t>(newSize));
  out.closeHandle();
  return false;
}

bool FileSys::openForWriteInto(TolvaneHandle& out, const char* path, OpenHow how, uint32_t& error, LogBase& log) {
  const FileOpen options{.write = true,
                         .missing = FileOpen::Missing::Create,
                         .truncate = true,
                         .exclusive = how.exclusive,
                         .mode = newFileMode(how)};
  return open(out, path, options, error, log);
}

bool FileSys::openForReadWriteInto(TolvaneHandle& out, const char* path, OpenHow how, uint32_t& error, LogBase& log) {
  const FileOpen options{.read = true,
                         .write = true,
                         .missing = FileOpen::Missing::Create,
                         .exclusive = how.exclusive,
                         .mode = newFileMode(how)};
  return open(out, path, options, error, log);
}

bool FileSys::openForAppendInto(TolvaneHandle& out, const char* path, uint32_t& error, LogBase& log) {
  // Others may write to the same log, or empty it, so each piece goes to what is the end by then.
  return openForReadWriteInto(out, path, {}, error, log) && out.beginAppending(log);
}

bool FileSys::openReplacingInto(TolvaneHandle& out, const char* path, OpenHow how, uint32_t& error, LogBase& log) {
  const FileOpen options{.read = true,
                         .write = true,
                         .missing = FileOpen::Missing::Create,
                         .truncate = true,
                         .exclusive = true,
                         .mode = newFileMode(how)};
  LogNull quiet;
  if (open(out, path, options, error, quiet)) return true;
  // A file whose permissions forbid writing is replaced by a new one.
  FileStatus found;
  if (getLastError() == kErrorAccessDenied && status(path, found) && found.kind == FileKind::File &&
      !(found.mode & 0200))
    deleteFileUtf8(path);
  return open(out, path, options, error, log);
}

bool FileSys::createNewInto(TolvaneHandle& out, const char* path, OpenHow how, uint32_t& error, LogBase& log) {
  const FileOpen options{.read = true,
                         .write = true,
                         .missing = FileOpen::Missing::MustCreate,
                         .exclusive = how.exclusive,
                         .mode = newFileMode(how)};
  return open(out, path, options, error, log);
}

// ---- whole files ----

static bool writeFailed(const char* path, const char* message, LogBase& log) {
  return refuse(message, "filename", path, log);
}

static bool writeWhole(const char* path, std::string_view start, std::string_view rest, OpenHow how, LogBase& log) {
  StagedFile file;
  return file.beginPermitted(path, start.size() + rest.size(), how, log) &&
         file.writeBytesPM(start.data(), start.size(), nullptr, log) &&
         file.writeBytesPM(rest.data(), rest.size(), nullptr, log) && file.commit(log);
}

bool FileSys::writeFileUtf8(const char* path, const void* bytes, uint64_t n, LogBase* log, OpenHow how) {
  LogNull quiet;
  LogBase& out = log ? *log : quiet;
  return writeWhole(path, {static_cast<const char*>(bytes), bytes ? n : 0}, {}, how, out) ||
         writeFailed(path, "Failed to write complete file (1)", out);
}

bool FileSys::writeFileDb(const char* path, const DataBuffer& bytes, LogBase* log, OpenHow how) {
  return writeFileUtf8(path, bytes.getData(), bytes.getSize(), log, how);
}

bool FileSys::writeFileWithHeader(const char* path, const DataBuffer& header, const DataBuffer& data, LogBase* log) {
  LogNull quiet;
  LogBase& out = log ? *log : quiet;
  return writeWhole(path, header.view(), data.view(), {}, out) ||
         writeFailed(path, "Failed to write header and file data.", out);
}

bool FileSys::appendFileX(const XString& path, const void* bytes, uint64_t n, LogBase* log) {
  if (!bytes || n == 0) return true;
  LogNull quiet;
  LogBase& out = log ? *log : quiet;
  TolvaneHandle file;
  uint32_t error = kOpenOk;
  if (!openForAppendInto(file, path.getUtf8(), error, out)) return false;
  return (file.writeBytes(bytes, n, out) && file.finish(out)) ||
         writeFailed(path.getUtf8(), "Failed to write complete file (2)", out);
}

}  // namespace tolvane
