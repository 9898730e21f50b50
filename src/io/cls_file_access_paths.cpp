// What a FileAccess does with files and directories by their paths, without a look at the content.
#include "core/call/light_frame.h"
#include "core/log/refuse.h"
#include "io/cls_file_access.h"
#include "io/file_sys.h"
#include "io/shortcut.h"
#include "text/cls_date_time.h"

namespace tolvane {

// Serves questions and changes that need just a path, and leaves the object's open file alone.
// Most methods open a logging frame and pass the path on to FileSys, whose answer they return.
// FileType() and SymlinkTarget() share typeOf(), which also treats Windows shortcuts as a kind of
// link and loads them on the way. The methods for times go through newFileTime() for reading and
// loggedTime() for setting. The last group works on the path as text.
static constexpr int32_t kShortcut = 4;  // a FileType beside those of FileSys::PathKind

void ClsFileAccess::get_CurrentDir(XString& out) { FileSys::getCurrentDir(out); }
// The current folder belongs to the process and not to this object, so a change also affects how
// relative paths are resolved in other threads.
bool ClsFileAccess::SetCurrentDir(const XString& path) { return FileSys::setCurrentDir(path); }

// ---- what a path leads to ----

static int32_t existence(const XString& path, bool whenUnknown, LogBase& log) {
  log.LogDataX("path", path);
  bool couldNotTell = false;
  const bool exists = FileSys::fileExistsX(path, couldNotTell, &log);
  // FileExists3() passes false and gets -1 when the system does not tell. FileExists() passes
  // true, because its result becomes a bool and -1 would turn into true; it gets what
  // fileExistsX() returned.
  const int32_t answer = couldNotTell && !whenUnknown ? -1 : exists;
  log.LogDataLong("retval", answer);
  return answer;
}

bool ClsFileAccess::FileExists(const XString& path) {
  LightFrame frame(*this, "FileExists");
  return existence(path, true, frame.log);
}

int32_t ClsFileAccess::FileExists3(const XString& path) {
  LightFrame frame(*this, "FileExists3");
  return existence(path, false, frame.log);
}

int32_t ClsFileAccess::FileSize(const XString& path) {
  LightFrame frame(*this, "FileSize");
  bool ok = false;
  const int64_t size = FileSys::fileSizeUtf8_64(path.getUtf8(), &frame.log, ok);
  // 2,147,483,647 bytes is the largest size that can be returned; one byte more gives -1, as does
  // a failure, and the log tells the two apart.
  if (size <= INT32_MAX) return ok ? static_cast<int32_t>(size) : -1;
  frame.log.LogError("The size does not fit in 32 bits.");
  frame.log.LogDataInt64("fileSize", size);
  return -1;
}

// The kind of a path, with kShortcut for a file that loads as a shortcut. That shortcut is then
// left in the caller's object, so SymlinkTarget() need not read it again.
static int32_t typeOf(const XString& path, Shortcut& shortcut, LogBase& log) {
  std::string name = path.getUtf8();
  const FileSys::PathKind kind = FileSys::getPathKind(name.c_str(), log);
  if (kind == FileSys::kMissing) {
    // A path that leads nowhere gets a second try, as shortcuts are often named without their
    // ending: for "docs/a" the file "docs/a.lnk" is looked at. If that is no regular file, the
    // answer remains kMissing.
    name += ".lnk";
    if (FileSys::getPathKind(name.c_str(), log) != FileSys::kRegularFile) return kind;
    log.LogInfo("Found shortcut by adding .lnk to path");
  } else if (kind != FileSys::kRegularFile || !(name.ends_with(".lnk") || name.ends_with(".LNK"))) {
    return kind;
  }
  // When the file does not load as a shortcut, the kind of the path as given stands: kRegularFile
  // for an existing .lnk file, kMissing if the ending was added above.
  return shortcut.loadFile(name.c_str(), log) ? kShortcut : int32_t{kind};
}

int32_t ClsFileAccess::FileType(const XString& path) {
  LightFrame frame(*this, "FileType");
  Shortcut shortcut;
  return typeOf(path, shortcut, frame.log);
}

bool ClsFileAccess::SymlinkTarget(const XString& link, XString& out) {
  LightFrame frame(*this, "SymlinkTarget");
  out.clear();
  Shortcut shortcut;
  // Two kinds of link are served: for a symbolic link FileSys is asked, and for a shortcut the
  // target comes from what typeOf() has loaded.
  const int32_t type = typeOf(link, shortcut, frame.log);
  if (type == FileSys::kSymbolicLink) return FileSys::getSymbolicLinkTarget(link, out, frame.log);
  if (type != kShortcut) {
    frame.log.LogError("Not a symbolic link");
    frame.log.LogDataX("linkPath", link);
    return false;
  }
  frame.log.LogDataX("shortcutRelPath", shortcut.relativePath);
  frame.log.LogDataX("shortcutWorkingDir", shortcut.workingDir);
  shortcut.getTarget(out);
  // A shortcut may load and still yield no target, which counts as a failure.
  return !out.isEmpty();
}

// ---- changes ----

bool ClsFileAccess::FileCopy(const XString& from, const XString& to, bool failIfExists) {
  LightFrame frame(*this, "FileCopy");
  frame.log.LogDataX("FromFile", from);
  frame.log.LogDataX("ToFile", to);
  if (FileSys::copyFileX(from, to, failIfExists, &frame.log)) return true;
  return refuse("Failed to copy file", frame.log);
}

bool ClsFileAccess::FileDelete(const XString& path) {
  LightFrame frame(*this, "FileDelete");
  return FileSys::deleteFileUtf8(path.getUtf8(), &frame.log);
}

bool ClsFileAccess::FileRename(const XString& from, const XString& to) {
  LightFrame frame(*this, "FileRename");
  return FileSys::renameFileX(from, to, &frame.log);
}

bool ClsFileAccess::DirAutoCreate(const XString& filePath) {
  MethodFrame frame(*this, "DirAutoCreate");
  frame.quiet();
  return FileSys::ensureFileUtf8(filePath.getUtf8(), frame.log);
}

bool ClsFileAccess::DirCreate(const XString& path) {
  LightFrame frame(*this, "DirCreate");
  return FileSys::createDir(path.getUtf8(), &frame.log);
}

bool ClsFileAccess::DirDelete(const XString& path) {
  LightFrame frame(*this, "DirDelete");
  return FileSys::removeDirectoryX(path, &frame.log);
}

bool ClsFileAccess::DirEnsureExists(const XString& path) {
  MethodFrame frame(*this, "DirEnsureExists");
  frame.quiet();
  return FileSys::ensureDirUtf8(path.getUtf8(), frame.log);
}

bool ClsFileAccess::TreeDelete(const XString& path) {
  MethodFrame frame(*this, "TreeDelete");
  return frame.done(FileSys::deleteTree(path.getUtf8(), frame.log));
}

bool ClsFileAccess::GetTempFilename(const XString& dir, const XString& prefix, XString& out) {
  LightFrame frame(*this, "GetTempFilename");
  return FileSys::getTempFilenameX(dir, prefix, out, frame.log);
}

bool ClsFileAccess::SymlinkCreate(const XString& target, const XString& link) {
  LightFrame frame(*this, "SymlinkCreate");
  return FileSys::createSymbolicLink(target, link, frame.log);
}

// ---- times ----

enum WhichTime : int32_t { kModified, kAccessed, kCreated };

// Makes a new object on each call, or gives null when the times cannot be read or the object
// cannot be made. Any number but 1 and 2 means the time of the last change, so 0 and 7 do the
// same.
static ClsDateTime* newFileTime(const XString& path, int32_t which, LogBase& log) {
  // Not initialised, so they may be read only after getFileTimes() has succeeded.
  int64_t created, accessed, modified;
  if (!FileSys::getFileTimes(path.getUtf8(), created, accessed, modified, log)) return nullptr;
  ClsDateTime* time = ClsDateTime::createNew();
  // Takes the same false as loggedTime() does, so that a time read here and set again there is
  // understood in one way.
  if (time) time->SetFromUnixTime64(false, which == kCreated ? created : which == kAccessed ? accessed : modified);
  return time;
}

static int64_t loggedTime(ClsDateTime* date, const char* tag, LogBase& log) {
  const UnixTimeRec time{date->GetAsUnixTime64(false)};
  time.logTime(log, tag);
  return time.seconds;
}

ClsDateTime* ClsFileAccess::GetFileTime(const XString& path, int32_t which) {
  MethodFrame frame(*this, "GetFileTime");
  return frame.done(newFileTime(path, which, frame.log));
}

ClsDateTime* ClsFileAccess::GetLastModified(const XString& path) {
  MethodFrame frame(*this, "GetLastModified");
  return frame.done(newFileTime(path, kModified, frame.log));
}

bool ClsFileAccess::SetFileTimes(const XString& path, ClsDateTime* created, ClsDateTime* accessed,
                                 ClsDateTime* modified) {
  MethodFrame frame(*this, "SetFileTimes");
  frame.log.LogDataX("path", path);
  // The date is logged and its result dropped, but it is still called, so the caller must pass a
  // real object for all three.
  loggedTime(created, "createTime", frame.log);  // which the system does not let anybody set
  const int64_t accessTime = loggedTime(accessed, "lastAccessTime", frame.log);
  const int64_t writeTime = loggedTime(modified, "lastModTime", frame.log);
  return frame.done(FileSys::setFileTimes(path.getUtf8(), accessTime, writeTime, frame.log));
}

bool ClsFileAccess::SetLastModified(const XString& path, ClsDateTime* modified) {
  MethodFrame frame(*this, "SetLastModified");
  frame.log.LogDataX("path", path);
  const int64_t time = loggedTime(modified, "lastModifiedTime", frame.log);
  return frame.done(FileSys::setAllFileTimes(path.getUtf8(), time, frame.log));
}

// ---- paths as text ----

bool ClsFileAccess::GetDirectoryName(const XString& path, XString& out) {
  LightFrame frame(*this, "GetDirectoryName");
  // Copied first, because the file name is then cut off in place and the caller's path must stay
  // as it is.
  out.copyFromX(path);
  FileSys::removeFilenamePart(out);
  return true;
}

bool ClsFileAccess::GetExtension(const XString& path, XString& out) {
  LightFrame frame(*this, "GetExtension");
  // Cut down to the last part first, so that a dot in a folder's name is not taken for the start
  // of the ending. In "x.tar.gz" the last dot is at 5, and removing the 5 characters before it
  // leaves ".gz".
  FileSys::getFinalPathPart(path, out);
  if (const size_t dot = out.view().rfind('.'); dot != std::string_view::npos)
    out.getUtf8Sb_rw().removeRange(0, static_cast<uint32_t>(dot));
  return true;
}

bool ClsFileAccess::GetFileName(const XString& path, XString& out) {
  LightFrame frame(*this, "GetFileName");
  FileSys::getFinalPathPart(path, out);
  return true;
}

bool ClsFileAccess::GetFileNameWithoutExtension(const XString& path, XString& out) {
  LightFrame frame(*this, "GetFileNameWithoutExtension");
  FileSys::getFinalPathPart(path, out);
  // Cuts at the last dot, so "dir/x.tar.gz" gives "x.tar".
  out.chopAtLastChar('.');
  return true;
}

bool ClsFileAccess::GenBlockId(int32_t index, int32_t length, const XString& encoding, XString& out) {
  LightFrame frame(*this, "GenBlockId");
  const std::string digits = std::to_string(index);
  DataBuffer id;
  out.clear();
  // Index 7 with length 5 gives "00007", which is MDAwMDc= in base64. The length counts the
  // characters before encoding. It is compared first, as the subtraction is unsigned and would
  // wrap around if the number had more digits than that; index 123456 with length 5 is therefore
  // refused.
  if (length >= std::ssize(digits) && id.appendCharN('0', length - digits.size()) && id.append(digits) &&
      id.encodeDB(encoding.getUtf8(), out.getUtf8Sb_rw()) && !out.isEmpty())
    return true;
  frame.log.LogDataLong("index", index);
  frame.log.LogDataLong("length", length);
  frame.log.LogDataX("encoding", encoding);
  logSuccessFailed(false);
  return false;
}

}  // namespace tolvane
