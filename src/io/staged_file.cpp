#include "io/staged_file.h"

#include "core/log/refuse.h"
#include "io/file_sys.h"
#include "io/unfinished_name.h"
#include "platform/file_owner.h"
#include "platform/random.h"
#include "platform/system.h"

namespace tolvane {

StagedFile::~StagedFile() {
  closeFile();
  if (!m_unfinished.isEmpty()) FileSys::deleteFileUtf8(m_unfinished.getUtf8());
}

static bool isWriteProtected(const FileStatus& file) { return !(file.mode & 0200); }

std::string StagedFile::realDirectoryOf(const char* path) {
  std::string real;
  return resolvePath(nativePath(path).c_str(), real) ? real.substr(0, real.rfind('/') + 1) : "";
}

bool StagedFile::beginAs(const XString& stagingPath, const char* existing, LogBase& log) {
  std::string real;
  TolvaneHandle file;
  uint32_t error = kOpenOk;
  if (!FileSys::checkRegularFile(existing, m_old, log) || !resolvePath(nativePath(existing).c_str(), real) ||
      !FileSys::createNewInto(file, stagingPath.getUtf8(), {.ownerOnly = true}, error, log))
    return false;
  // Nothing can be copied into a protected file: it gives way whatever it is.
  m_canStandIn = prepareToStandIn(file.descriptor(), real.c_str()) || isWriteProtected(m_old);
  m_isOnlyCopy = true;
  return beginWith(file, stagingPath.getUtf8(), real);
}

bool StagedFile::beginWith(TolvaneHandle& file, const char* stagingPath, const std::string& real) {
  adopt(file, stagingPath);
  fileStatus(descriptor(), m_new);
  return m_unfinished.setFromUtf8(stagingPath) && m_replaced.setFromUtf8(real.c_str());
}

// What lies there is the rest of a call that was cut off, unless somebody has it open.
static int openUnfinished(std::string& path, const StagedFile::Arriving& how) {
  constexpr FileOpen existing{.read = true, .write = true, .exclusive = true, .noFollow = true};
  const FileOpen fresh{.read = true,
                       .write = true,
                       .missing = FileOpen::Missing::MustCreate,
                       .exclusive = true,
                       .mode = how.mode | 0600};
  int file = how.continues ? openFile(path.c_str(), existing) : kNoFile;
  if (file != kNoFile) {
    seekFile(file, 0, SeekFrom::End);
    return file;
  }
  file = openFile(path.c_str(), fresh);
  if (file != kNoFile || getLastError() == kErrorPathNotFound || getLastError() == kErrorAccessDenied) return file;
  if (const int rest = openFile(path.c_str(), existing); rest != kNoFile) {
    deleteFile(path.c_str());
    closeFile(rest);
  } else {
    uint32_t random = 0;
    getEntropy(&random, sizeof random);
    path = unfinishedPath(path.substr(0, path.rfind('/') + 1) + std::to_string(random));
  }
  return openFile(path.c_str(), fresh);
}

bool StagedFile::beginArriving(const XString& path, const Arriving& how, LogBase& log) {
  const bool exists = FileSys::status(path.getUtf8(), m_old);
  std::string real = nativePath(path.getUtf8());
  uint32_t error = kOpenOk;
  if (exists && m_old.kind == FileKind::File) {
    TolvaneHandle permitted;  // a file that is protected stays
    if (!FileSys::open(permitted, path.getUtf8(), {.write = true}, error, log) || !resolvePath(real.c_str(), real))
      return false;
  }
  if (!exists || m_old.kind == FileKind::File) {
    std::string staging = unfinishedPath(real);
    TolvaneHandle file(openUnfinished(staging, how));
    if (file.isHandleOpen()) {
      m_canStandIn = !exists || prepareToStandIn(file.descriptor(), real.c_str());
      return beginWith(file, staging.c_str(), real);
    }
  }
  // A pipe, a device, or a directory that takes no further file.
  return open(path.getUtf8(), how.continues ? kAppend : kReplace, error, log);
}

void StagedFile::keepUnfinished() {
  closeFile();
  m_unfinished.clear();
}

bool StagedFile::beginBeside(const char* existing) {
  const XString directory(realDirectoryOf(existing).c_str());
  LogNull quiet;
  XString name;
  return !directory.isEmpty() && FileSys::getTempFilenameX(directory, XString("unfinished"), name, quiet) &&
         beginAs(name, existing, quiet);
}

bool StagedFile::begin(const XString& path, const XString& inputPath, LogBase& log) {
  const bool exists = FileSys::status(path.getUtf8(), m_old);
  if (exists && m_old.kind == FileKind::File) {
    const bool isInput = FileSys::isSameFile(path.getUtf8(), inputPath.getUtf8());
    const bool staged = !(isInput && isWriteProtected(m_old)) && beginBeside(path.getUtf8());
    m_isOnlyCopy = isInput;
    if (staged) return true;
    if (isInput) return refuse("The output file is the input file, and it cannot be replaced.", "path", path, log);
  }
  FileStatus input;
  const bool isPrivate = !inputPath.isEmpty() && FileSys::status(inputPath.getUtf8(), input) &&
                         input.kind == FileKind::File && !(input.mode & 077);
  uint32_t error = kOpenOk;
  if (!open(path.getUtf8(), kReplace, error, log, isPrivate)) return false;
  fileStatus(descriptor(), m_new);
  return exists || m_unfinished.copyFromX(path);
}

bool StagedFile::beginPermitted(const char* path, uint64_t size, OpenHow how, LogBase& log) {
  const bool exists = FileSys::status(path, m_old);
  if (exists && m_old.kind == FileKind::File) {
    TolvaneHandle permitted;
    uint32_t error = kOpenOk;
    if (!FileSys::open(permitted, path, {.write = true, .exclusive = how.exclusive}, error, log)) return false;
    if (how.ownerOnly && (m_old.mode & 077)) setFileMode(permitted.descriptor(), m_old.mode & 0700);
    permitted.closeHandle();
    if (m_old.size > 0 && beginBeside(path)) {
      m_isOnlyCopy = false;
      return true;
    }
  }
  TolvaneHandle file;
  if (!FileSys::openForRewriteInto(file, path, size, how, log)) return false;
  adopt(file, path);
  return exists || m_unfinished.setFromUtf8(path);
}

bool StagedFile::copyOverReplaced(LogBase& log) {
  TolvaneHandle written, target;
  FileStatus status;  // a caller may have set the times
  uint32_t error = kOpenOk;
  if (!FileSys::openForReadInto(written, m_unfinished.getUtf8(), error, log) ||
      !fileStatus(written.descriptor(), status) ||
      !FileSys::openForRewriteInto(target, m_replaced.getUtf8(), status.size, {}, log))
    return false;
  if (copyFileContent(written.descriptor(), target.descriptor())) {
    target.setFileTimes(status.accessed, status.modified, log);
    if (target.finish(log)) return true;
  }
  log.LogLastWindowsError();
  log.LogDataX("keptAs", m_unfinished);
  m_unfinished.clear();
  return refuse("The file was replaced only in part. All of the new content is kept beside it.", log);
}

bool StagedFile::commit(LogBase& log) {
  // Some file systems tell only now that they are full, and this is about to become the only copy.
  if (m_isOnlyCopy && !syncFile(descriptor())) {
    log.LogLastWindowsError();
    return refuse("The new content did not reach the disk. The file is unchanged.", log);
  }
  if (!closesWell(descriptor())) {
    log.LogLastWindowsError();
    return refuse("The disk has not taken all that was written. The file is unchanged.", log);
  }
  // It is closed last: until then nobody else takes it for the rest of a call that was cut off.
  if (!m_replaced.isEmpty()) {
    LogNull quiet;  // a file that is mounted by itself can't be moved to, but written
    if (!m_canStandIn || !FileSys::moveFileReplacing(m_unfinished, m_replaced, &quiet)) return copyOverReplaced(log);
  }
  closeFile();
  m_unfinished.clear();
  return true;
}

bool saveStaged(const DataBuffer& bytes, const XString& path, const XString& inputPath, LogBase& log) {
  StagedFile file;
  return file.begin(path, inputPath, log) && file.writeDbPM(bytes, nullptr, log) && file.commit(log);
}

bool StagedFile::saveEdited(const char* path, std::string_view content, LogBase& log) {
  StagedFile file;
  if (!file.beginPermitted(path, content.size(), {}, log)) return false;
  file.m_isOnlyCopy = true;
  return file.writeBytesPM(content.data(), content.size(), nullptr, log) && file.commit(log);
}

bool saveSecret(std::string_view bytes, const XString& path, LogBase& log) {
  constexpr uint32_t kOwner = 0700;
  FileStatus old;
  if (!FileSys::status(path.getUtf8(), old) || old.kind != FileKind::File)
    return FileSys::writeFileUtf8(path.getUtf8(), bytes.data(), bytes.size(), &log, {.ownerOnly = true});
  // The new file gets the permissions of the old one.
  if ((old.mode & 0777 & ~kOwner) && !setFileMode(nativePath(path.getUtf8()).c_str(), old.mode & kOwner))
    return refuse("The file cannot be closed to other users.", "path", path, log);
  DataBuffer lent;
  lent.borrowData(const_cast<char*>(bytes.data()), uint32_t(bytes.size()));
  return saveStaged(lent, path, XString(), log);
}

bool saveKeyStore(const DataBuffer& bytes, const XString& path, LogBase& log) {
  FileStatus old;
  return FileSys::status(path.getUtf8(), old) ? saveStaged(bytes, path, XString(), log)
                                              : saveSecret(bytes.view(), path, log);
}

}  // namespace tolvane
