#include "io/whole_file.h"

namespace tolvane {

bool replaceWholeFile(const std::string& path, std::string_view header, std::string_view content, OpenHow how,
                      LogBase& log) {
  const XString target(path.c_str());
  XString folder, beside;
  folder.copyFromX(target);
  FileSys::removeFilenamePart(folder);
  uint32_t error = kOpenOk;
  TolvaneHandle file;
  if (!FileSys::getTempFilenameX(folder, XString("new"), beside, log) ||
      !FileSys::createNewInto(file, beside.getUtf8(), how, error, log))
    return false;
  const bool written =
      file.writeBytes(header.data(), header.size(), log) && file.writeBytes(content.data(), content.size(), log);
  if (file.finish(log) && written && FileSys::moveFileReplacing(beside, target, &log)) return true;
  FileSys::deleteFileUtf8(beside.getUtf8());
  return false;
}

}  // namespace tolvane
