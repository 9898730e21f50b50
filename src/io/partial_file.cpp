#include "io/partial_file.h"

#include "core/log/log_base.h"
#include "io/file_sys.h"

namespace tolvane {

PartialFile::PartialFile(const XString& path)
    : m_path(path.getUtf8()), m_existed(FileSys::status(m_path.getUtf8(), m_before)) {}

void PartialFile::giveUp(bool onlyMissingAreFetched) const {
  constexpr int64_t kVeryOld = 1;
  FileStatus now;
  if (!FileSys::status(m_path.getUtf8(), now) || now.kind != FileKind::File) return;
  if (m_existed && now.size == m_before.size && now.modified == m_before.modified) return;
  LogNull noLog;
  if (onlyMissingAreFetched && !m_existed) {
    FileSys::deleteFileUtf8(m_path.getUtf8());
  } else {
    FileSys::setAllFileTimes(m_path.getUtf8(), kVeryOld, noLog);
  }
}

}  // namespace tolvane
