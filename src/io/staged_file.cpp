#include "io/staged_file.h"

#include "core/refuse.h"
#include "io/file_sys.h"
#include "platform/system.h"

namespace tolvane {

StagedFile::~StagedFile() {
  closeFile();
  if (!m_unfinished.isEmpty()) FileSys::deleteFileUtf8(m_unfinished.getUtf8());
}

// Makes an empty file in the directory where the existing one really lies.
bool StagedFile::stageBeside(const char* existing) {
  std::string real;
  if (!resolvePath(nativePath(existing).c_str(), real)) return false;
  LogNull quiet;
  XString name;
  TolvaneHandle claim;
  uint32_t error = kOpenOk;
  const XString directory(real.substr(0, real.rfind('/') + 1).c_str());
  return FileSys::getTempFilenameX(directory, XString("unfinished"), name, quiet) &&
         FileSys::createNewInto(claim, name.getUtf8(), {.ownerOnly = true}, error, quiet) &&
         m_unfinished.copyFromX(name) && m_replaced.setFromUtf8(real.c_str());
}

bool StagedFile::begin(const XString& path, const XString& inputPath, LogBase& log) {
  constexpr uint32_t kOwnerWrites = 0200;
  uint32_t error = kOpenOk;
  FileStatus existing;
  if (!FileSys::status(path.getUtf8(), existing))
    return open(path.getUtf8(), kReplace, error, log) && m_unfinished.copyFromX(path);
  if (existing.kind == FileKind::File) {
    if ((existing.mode & kOwnerWrites) && stageBeside(path.getUtf8()))
      return open(m_unfinished.getUtf8(), kReplace, error, log);
    if (FileSys::isSameFile(path.getUtf8(), inputPath.getUtf8())) {
      log.LogDataX("path", path);
      return refuse("The output file is the input file, and it cannot be replaced.", log);
    }
  }
  return open(path.getUtf8(), kReplace, error, log);
}

bool StagedFile::commit(LogBase& log) {
  closeFile();
  if (!m_replaced.isEmpty() && !FileSys::moveFileReplacing(m_unfinished, m_replaced, &log)) return false;
  m_unfinished.clear();
  return true;
}

bool saveStaged(const DataBuffer& bytes, const XString& path, const XString& inputPath, LogBase& log) {
  StagedFile file;
  return file.begin(path, inputPath, log) && file.writeDbPM(bytes, nullptr, log) && file.commit(log);
}

}  // namespace tolvane
