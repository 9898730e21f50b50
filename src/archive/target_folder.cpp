/*
 * Maps names from archives to places below one folder and creates directories and files there. The
 * directory used last stays open, so that createFile can make a new file by its bare name. If that
 * fails, it writes a second file beside the old one, or as a last resort opens the old path for
 * replacing. endFile then moves the second file into place or removes what was begun. One file can
 * be under way at a time.
 */
#include "archive/target_folder.h"

#include <algorithm>

#include "archive/entry_name.h"
#include "core/log/log_base.h"
#include "io/file_sys.h"
#include "io/inside_path.h"
#include "platform/file_owner.h"
#include "platform/system.h"

namespace tolvane {

// "a/b/c" gives "a/b", and "c" gives the empty place. The result is a view into the argument.
static std::string_view parentOf(std::string_view place) {
  const size_t slash = place.rfind('/');
  return place.substr(0, slash == place.npos ? 0 : slash);
}

TargetFolder::TargetFolder(std::string_view directory)
    : m_path(nativePath(directory.empty() ? "." : std::string(directory).c_str())) {}

bool TargetFolder::placeOf(std::string_view name, std::string& place) {
  XString text;
  // A zero byte is refused because the system calls take C strings and would see only the part
  // before it.
  if (name.find('\0') != name.npos || !text.setFromUtf8N(name.data(), name.size())) return false;
  FileSys::stripPathRoot(text);
  return foldInside(text.view(), place);
}

bool TargetFolder::unixPlaceOf(std::string_view name, std::string& place) {
  if (beginsWithDrive(name)) return placeOf(name, place);
  return name.find('\0') == name.npos && foldInside(name, place);
}

std::string TargetFolder::pathOf(std::string_view place) const { return FileSys::joinName(m_path, place); }

bool TargetFolder::status(std::string_view place, FileStatus& out) const {
  return fileStatus(pathOf(place).c_str(), out);
}

// The old handle gives way even if opening fails, so m_openPlace says something only while m_open
// is open.
bool TargetFolder::enter(std::string_view place) {
  TolvaneHandle directory(openDirectory(pathOf(place).c_str()));
  m_open.takeHandle(directory);
  m_openPlace = place;
  return m_open.isHandleOpen();
}

bool TargetFolder::makeDirectory(std::string_view place, LogBase& log) {
  // The handle is checked too, since m_openPlace starts empty, which is also the place of the
  // folder itself. Opening comes first because the directory often exists; then one level is
  // tried, and only then the whole path.
  if ((m_open.isHandleOpen() && place == m_openPlace) || enter(place)) return true;
  const std::string path = pathOf(place);
  if (!tolvane::makeDirectory(path.c_str()) && !FileSys::ensureDirUtf8(path.c_str(), log)) return false;
  enter(place);  // one that may be written but not read does without
  return true;
}

bool TargetFolder::makeParent(std::string_view place, LogBase& log) { return makeDirectory(parentOf(place), log); }

bool TargetFolder::createFile(const std::string& place, TolvaneHandle& out, LogBase& log, uint32_t mode) {
  dropReplacement();
  const std::string_view parent = parentOf(place);
  if (m_open.isHandleOpen() && parent == m_openPlace) {
    // Skips the parent and its slash: in "a/b/c.txt" the name starts at 4.
    const char* name = place.c_str() + (parent.empty() ? 0 : parent.size() + 1);
    const FileOpen newFile{
        .write = true, .missing = FileOpen::Missing::MustCreate, .bare = true, .mode = mode ? mode : 0666};
    TolvaneHandle file(openFileAt(m_open.descriptor(), name, newFile));
    out.takeHandle(file);
    if (out.isHandleOpen()) return true;
  }
  if (createReplacement(place, out, mode, log)) return true;
  uint32_t error = kOpenOk;
  return FileSys::openReplacingInto(out, pathOf(place).c_str(), {}, error, log);
}

// Only for a file that can give way to another: one with a single name, whose owner the new one can get.
bool TargetFolder::createReplacement(const std::string& place, TolvaneHandle& out, uint32_t mode, LogBase& log) {
  const std::string path = pathOf(place);
  FileStatus old;
  std::string real;
  XString name;
  // Links are resolved first, so that the new file lies beside the real one and the rename
  // replaces that, not the link.
  if (!FileSys::status(path.c_str(), old) || old.kind != FileKind::File || !resolvePath(path.c_str(), real) ||
      !FileSys::getTempFilenameX(XString(real.substr(0, real.rfind('/') + 1).c_str()), XString("unfinished"), name,
                                 log))
    return false;
  TolvaneHandle file(
      openFile(name.getUtf8(),
               {.write = true, .missing = FileOpen::Missing::MustCreate, .bare = true, .mode = mode ? mode : 0600}));
  if (!file.isHandleOpen()) return false;
  // Noted before the next step can fail, since dropReplacement finds the file by this name.
  m_replacement = name.getUtf8();
  m_replaced = real;
  m_keepsMode = mode == 0;
  if (!prepareToStandIn(file.descriptor(), real.c_str())) {
    dropReplacement();
    return false;
  }
  out.takeHandle(file);
  return true;
}

void TargetFolder::dropReplacement() {
  if (!m_replacement.empty()) deleteFile(m_replacement.c_str());
  m_replacement.clear();
}

bool TargetFolder::endFile(const std::string& place, TolvaneHandle& file, bool ok, LogBase& log) {
  // The file is finished even if ok is already false, so finish must stay on the left.
  ok = file.finish(log) && ok;
  if (m_replacement.empty()) {
    if (!ok) deleteFile(pathOf(place).c_str());
    return ok;
  }
  const XString from(m_replacement.c_str()), to(m_replaced.c_str());
  if (ok &&
      (m_keepsMode ? FileSys::moveFileReplacing(from, to, &log) : renameFileReplacing(from.getUtf8(), to.getUtf8()))) {
    // The name no longer exists after the move, so the destructor must not try to delete it.
    m_replacement.clear();
    return true;
  }
  dropReplacement();
  return false;
}

}  // namespace tolvane
