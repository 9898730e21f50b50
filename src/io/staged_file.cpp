#include "io/staged_file.h"

#include "core/log/refuse.h"
#include "io/file_sys.h"
#include "platform/file_owner.h"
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
  adopt(file, stagingPath.getUtf8());
  fileStatus(descriptor(), m_new);
  return m_unfinished.copyFromX(stagingPath) && m_replaced.setFromUtf8(real.c_str());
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
  uint32_t error = kOpenOk;
  if (!open(path.getUtf8(), kReplace, error, log)) return false;
  fileStatus(descriptor(), m_new);
  return exists || m_unfinished.copyFromX(path);
}

bool StagedFile::copyOverReplaced(LogBase& log) {
  TolvaneHandle target;
  const int64_t size = getFileSize64(log);
  if (size < 0 || !setFilePointer(0, log) || !FileSys::openForRewriteInto(target, m_replaced.getUtf8(), size, {}, log))
    return false;
  if (copyFileContent(descriptor(), target.descriptor())) return true;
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
  if (!m_canStandIn) return copyOverReplaced(log);
  closeFile();
  if (!m_replaced.isEmpty() && !FileSys::moveFileReplacing(m_unfinished, m_replaced, &log)) return false;
  m_unfinished.clear();
  return true;
}

bool saveStaged(const DataBuffer& bytes, const XString& path, const XString& inputPath, LogBase& log) {
  StagedFile file;
  return file.begin(path, inputPath, log) && file.writeDbPM(bytes, nullptr, log) && file.commit(log);
}

bool StagedFile::saveEdited(const char* path, std::string_view content, LogBase& log) {
  FileStatus existing;
  if (FileSys::status(path, existing) && existing.kind == FileKind::File) {
    TolvaneHandle permitted;
    uint32_t error = kOpenOk;
    if (!FileSys::open(permitted, path, {.write = true}, error, log)) return false;
    if (StagedFile file; file.beginBeside(path))
      return file.writeBytesPM(content.data(), content.size(), nullptr, log) && file.commit(log);
  }
  return FileSys::writeFileUtf8(path, content.data(), content.size(), &log);  // which at least makes sure of the room
}

}  // namespace tolvane
