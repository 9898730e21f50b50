#include "io/staged_file.h"

#include "core/refuse.h"
#include "io/file_sys.h"
#include "platform/file_owner.h"
#include "platform/system.h"

namespace tolvane {

StagedFile::~StagedFile() {
  closeFile();
  if (!m_unfinished.isEmpty()) FileSys::deleteFileUtf8(m_unfinished.getUtf8());
}

// Opens an empty file in the directory where the existing one really lies.
bool StagedFile::stageBeside(const char* existing) {
  std::string real;
  if (!resolvePath(nativePath(existing).c_str(), real)) return false;
  LogNull quiet;
  XString name;
  TolvaneHandle file;
  uint32_t error = kOpenOk;
  const XString directory(real.substr(0, real.rfind('/') + 1).c_str());
  if (!FileSys::getTempFilenameX(directory, XString("unfinished"), name, quiet) ||
      !FileSys::createNewInto(file, name.getUtf8(), {.ownerOnly = true}, error, quiet))
    return false;
  m_canStandIn = prepareToStandIn(file.descriptor(), real.c_str());
  adopt(file, name.getUtf8());
  return m_unfinished.copyFromX(name) && m_replaced.setFromUtf8(real.c_str());
}

bool StagedFile::begin(const XString& path, const XString& inputPath, LogBase& log) {
  constexpr uint32_t kOwnerWrites = 0200;
  uint32_t error = kOpenOk;
  FileStatus existing;
  if (!FileSys::status(path.getUtf8(), existing))
    return open(path.getUtf8(), kReplace, error, log) && m_unfinished.copyFromX(path);
  if (existing.kind == FileKind::File) {
    m_replacesInput = FileSys::isSameFile(path.getUtf8(), inputPath.getUtf8());
    if ((existing.mode & kOwnerWrites) && stageBeside(path.getUtf8())) return true;
    if (m_replacesInput) {
      log.LogDataX("path", path);
      return refuse("The output file is the input file, and it cannot be replaced.", log);
    }
  }
  return open(path.getUtf8(), kReplace, error, log);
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
  if (m_replacesInput && !syncFile(descriptor())) {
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
    if (StagedFile file; file.stageBeside(path)) {
      file.m_replacesInput = true;
      return file.writeBytesPM(content.data(), content.size(), nullptr, log) && file.commit(log);
    }
  }
  return FileSys::writeFileUtf8(path, content.data(), content.size(), &log);  // which at least makes sure of the room
}

}  // namespace tolvane
