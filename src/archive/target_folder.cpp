#include "archive/target_folder.h"

#include "core/log/log_base.h"
#include "io/file_sys.h"
#include "platform/system.h"

namespace tolvane {

static std::string_view parentOf(std::string_view place) {
  const size_t slash = place.rfind('/');
  return place.substr(0, slash == place.npos ? 0 : slash);
}

TargetFolder::TargetFolder(std::string_view directory)
    : m_path(directory.empty() ? "." : nativePath(std::string(directory).c_str())) {}

bool TargetFolder::placeOf(std::string_view name, std::string& place) {
  constexpr std::string_view kHere = "./";
  XString text, path;
  if (name.find('\0') != name.npos || !text.setFromUtf8N(name.data(), name.size()) ||
      !FileSys::combineInside(XString(kHere.data()), text, path))
    return false;
  place = path.view().substr(kHere.size());
  return true;
}

std::string TargetFolder::pathOf(std::string_view place) const { return FileSys::joinName(m_path, place); }

bool TargetFolder::status(std::string_view place, FileStatus& out) const {
  return fileStatus(pathOf(place).c_str(), out);
}

bool TargetFolder::enter(std::string_view place) {
  TolvaneHandle directory(openDirectory(pathOf(place).c_str()));
  m_open.takeHandle(directory);
  m_openPlace = place;
  return m_open.isHandleOpen();
}

bool TargetFolder::makeDirectory(std::string_view place, LogBase& log) {
  if ((m_open.isHandleOpen() && place == m_openPlace) || enter(place)) return true;
  const std::string path = pathOf(place);
  if (!tolvane::makeDirectory(path.c_str()) && !FileSys::ensureDirUtf8(path.c_str(), log)) return false;
  enter(place);  // one that may be written but not read does without
  return true;
}

bool TargetFolder::makeParent(std::string_view place, LogBase& log) { return makeDirectory(parentOf(place), log); }

bool TargetFolder::createFile(const std::string& place, TolvaneHandle& out, LogBase& log) {
  const std::string_view parent = parentOf(place);
  if (m_open.isHandleOpen() && parent == m_openPlace) {
    const char* name = place.c_str() + (parent.empty() ? 0 : parent.size() + 1);
    constexpr FileOpen kNewFile{.write = true, .missing = FileOpen::Missing::MustCreate, .bare = true};
    TolvaneHandle file(openFileAt(m_open.descriptor(), name, kNewFile));
    out.takeHandle(file);
    if (out.isHandleOpen()) return true;
  }
  uint32_t error = kOpenOk;
  return FileSys::openReplacingInto(out, pathOf(place).c_str(), {}, error, log);
}

}  // namespace tolvane
