// Directories, paths and attributes.
#include "core/log/refuse.h"
#include "ssh/sftp/cls_sftp_dir.h"
#include "ssh/sftp/cls_sftp_frame.h"

namespace tolvane {

static bool setText(bool ok, const std::string& text, XString& out) {
  return ok && out.setFromUtf8N(text.data(), text.size());
}

// --- Directories and paths ------------------------------------------------------------------------------------------

bool ClsSFtp::OpenDir(const XString& path, XString& handle, ProgressEvent* events) {
  SftpFrame frame(*this, "OpenDir", events);
  handle.clear();
  if (!frame.ready()) return false;
  if (path.containsSubstringUtf8("+mode=binary")) m_client.isCoZServer = true;
  XString adjusted(path.getUtf8());
  adjusted.replaceChar('\\', '/');
  std::string name, text;
  return frame.ready(adjusted, name) &&
         frame.done(setText(m_client.openDir(false, name, text, frame.sp, frame.log), text, handle));
}

ClsSFtpDir* ClsSFtp::ReadDir(const XString& handle, ProgressEvent* events) {
  SftpFrame frame(*this, "ReadDir", events);
  if (!frame.ready()) return nullptr;
  std::vector<SftpEntry> entries;
  FileMatchingSpec filter;
  filter.m_mustMatchFiles.copyFromX(m_client.settings.readDirMustMatch);
  filter.m_mustNotMatchFiles.copyFromX(m_client.settings.readDirMustNotMatch);
  filter.rebuildPatternLists();
  if (!m_client.readDir(false, handle.view(), filter, entries, frame.sp, frame.log))
    return frame.done<ClsSFtpDir*>(nullptr);
  const SftpLastRead* const state = m_client.findHandle(handle.view());
  return frame.done(ClsSFtpDir::createFrom(std::move(entries), state ? state->m_dirPath : std::string(), m_utcMode));
}

bool ClsSFtp::CreateDir(const XString& path, ProgressEvent* events) {
  SftpFrame frame(*this, "CreateDir", events);
  std::string name;
  return frame.ready(path, name) && frame.done(m_client.createDir(name, false, frame.sp, frame.log));
}

bool ClsSFtp::RemoveDir(const XString& path, ProgressEvent* events) {
  SftpFrame frame(*this, "RemoveDir", events);
  std::string name;
  return frame.ready(path, name) && frame.done(m_client.removeDir(name, false, frame.sp, frame.log));
}

bool ClsSFtp::RemoveFile(const XString& path, ProgressEvent* events) {
  SftpFrame frame(*this, "RemoveFile", events);
  std::string name;
  return frame.ready(path, name) && frame.done(m_client.removeFile(name, false, frame.sp, frame.log));
}

bool ClsSFtp::RenameFileOrDir(const XString& oldPath, const XString& newPath, ProgressEvent* events) {
  SftpFrame frame(*this, "RenameFile", events);
  frame.log.LogDataX("oldPath", oldPath);
  frame.log.LogDataX("newPath", newPath);
  std::string from, to;
  return frame.ready(oldPath, from) && frame.ready(newPath, to) &&
         frame.done(m_client.rename(from, to, frame.sp, frame.log));
}

bool ClsSFtp::ReadLink(const XString& path, XString& out, ProgressEvent* events) {
  SftpFrame frame(*this, "ReadLink", events);
  out.clear();
  frame.log.LogDataX("path", path);
  std::string name, target;
  return frame.ready(path, name) &&
         frame.done(setText(m_client.readLink(name, target, frame.sp, frame.log), target, out));
}

bool ClsSFtp::RealPath(const XString& originalPath, const XString& composePath, XString& out, ProgressEvent* events) {
  SftpFrame frame(*this, "RealPath", events);
  out.clear();
  frame.log.LogDataX("originalPath", originalPath);
  frame.log.LogDataX("composePath", composePath);
  std::string name, compose, path;
  return frame.ready(originalPath, name) && frame.ready(composePath, compose) &&
         frame.done(setText(m_client.realPath(name, compose, path, frame.sp, frame.log), path, out));
}

bool ClsSFtp::SymLink(const XString& oldPath, const XString& newPath, ProgressEvent* events) {
  SftpFrame frame(*this, "SymLink", events);
  frame.log.LogDataX("oldPath", oldPath);
  frame.log.LogDataX("newPath", newPath);
  std::string from, to;
  return frame.ready(oldPath, from) && frame.ready(newPath, to) &&
         frame.done(m_client.symLink(from, to, frame.sp, frame.log));
}

bool ClsSFtp::HardLink(const XString& oldPath, const XString& newPath, ProgressEvent* events) {
  SftpFrame frame(*this, "HardLink", events);
  frame.log.LogDataX("oldPath", oldPath);
  frame.log.LogDataX("newPath", newPath);
  std::string from, to;
  return frame.ready(oldPath, from) && frame.ready(newPath, to) &&
         frame.done(m_client.hardLink(from, to, frame.sp, frame.log));
}

// --- Reading attributes ---------------------------------------------------------------------------------------------

namespace {

class AttrCall : public SftpFrame {
 public:
  AttrCall(ClsSFtp& sftp, SftpClient& client, const char* method, const XString& file, bool followLinks, bool isHandle,
           ProgressEvent* events)
      : SftpFrame(sftp, method, events) {
    log.LogDataX(isHandle ? "handle" : "filename", file);
    log.LogDataBool("followLinks", followLinks);
    isReady = ready();
    std::string name;
    ok = isReady && ready(file, name, isHandle) &&
         client.fetchAttributes(false, name, followLinks, isHandle, false, attr, sp, log);
  }

  SFtpFileAttr attr;
  bool isReady, ok;
};

}  // namespace

int32_t ClsSFtp::FileExists(const XString& path, bool followLinks, ProgressEvent* events) {
  AttrCall call(*this, m_client, "FileExists", path, followLinks, false, events);
  if (!call.isReady) return -1;
  call.done(call.ok);
  if (call.ok) return call.attr.fileType;
  return call.sp.hasAnyError() || !m_client.isReady() ? -1 : 0;
}

int64_t ClsSFtp::GetFileSize64(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events) {
  AttrCall call(*this, m_client, "GetFileSize64", file, followLinks, isHandle, events);
  if (!call.isReady) return -1;
  if (call.ok && !call.attr.hasSize) call.log.LogError("SFTP server is not providing the file size upon request.");
  const bool known = call.ok && call.attr.hasSize && call.attr.size <= INT64_MAX;
  call.done(known);
  return known ? int64_t(call.attr.size) : -1;
}

int32_t ClsSFtp::GetFileSize32(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events) {
  const int64_t size = GetFileSize64(file, followLinks, isHandle, events);
  return size > INT32_MAX ? -1 : int32_t(size);
}

bool ClsSFtp::GetFileSizeStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                             ProgressEvent* events) {
  out.clear();
  const int64_t size = GetFileSize64(file, followLinks, isHandle, events);
  out.appendInt64(size);
  return size >= 0;
}

bool ClsSFtp::getTime(const char* method, Time time, const XString& file, bool followLinks, bool isHandle,
                      TolvaneSysTime& out, ProgressEvent* events) {
  AttrCall call(*this, m_client, method, file, followLinks, isHandle, events);
  if (!call.isReady) return false;
  if (call.ok) {
    out.setFromUnixTime64(false, (call.attr.*time).seconds);
    if (!m_utcMode) {
      call.log.LogInfo("Converting to local time...");
      out.toLocalTime();
    }
    call.log.LogDataSysTime("dateTime", out);
  }
  return call.done(call.ok);
}

ClsDateTime* ClsSFtp::getDate(const char* method, Time time, const XString& file, bool followLinks, bool isHandle,
                              ProgressEvent* events) {
  TolvaneSysTime date;
  return getTime(method, time, file, followLinks, isHandle, date, events) ? ClsDateTime::createFrom(date) : nullptr;
}

bool ClsSFtp::getDateText(const char* method, Time time, const XString& file, bool followLinks, bool isHandle,
                          XString& out, ProgressEvent* events) {
  TolvaneSysTime date;
  out.clear();
  if (!getTime(method, time, file, followLinks, isHandle, date, events)) return false;
  date.getRfc822String(out);
  return true;
}

ClsDateTime* ClsSFtp::GetFileCreateDt(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events) {
  return getDate("GetFileCreateTime", &SFtpFileAttr::createTime, file, followLinks, isHandle, events);
}
ClsDateTime* ClsSFtp::GetFileLastAccessDt(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events) {
  return getDate("GetFileLastAccess", &SFtpFileAttr::accessTime, file, followLinks, isHandle, events);
}
ClsDateTime* ClsSFtp::GetFileLastModifiedDt(const XString& file, bool followLinks, bool isHandle,
                                            ProgressEvent* events) {
  return getDate("GetFileLastModified", &SFtpFileAttr::modifyTime, file, followLinks, isHandle, events);
}
bool ClsSFtp::GetFileCreateTimeStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                                   ProgressEvent* events) {
  return getDateText("GetFileCreateTime", &SFtpFileAttr::createTime, file, followLinks, isHandle, out, events);
}
bool ClsSFtp::GetFileLastAccessStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                                   ProgressEvent* events) {
  return getDateText("GetFileLastAccess", &SFtpFileAttr::accessTime, file, followLinks, isHandle, out, events);
}
bool ClsSFtp::GetFileLastModifiedStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                                     ProgressEvent* events) {
  return getDateText("GetFileLastModified", &SFtpFileAttr::modifyTime, file, followLinks, isHandle, out, events);
}

bool ClsSFtp::getOwner(const char* method, bool group, const XString& file, bool followLinks, bool isHandle,
                       XString& out, ProgressEvent* events) {
  AttrCall call(*this, m_client, method, file, followLinks, isHandle, events);
  out.clear();
  if (!call.isReady) return false;
  const SFtpFileAttr& attr = call.attr;
  const std::string text = m_client.version() < 4 ? std::to_string(group ? attr.gid : attr.uid)
                           : group                ? attr.group
                                                  : attr.owner;
  return call.done(setText(call.ok, text, out));
}

bool ClsSFtp::GetFileOwner(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* events) {
  return getOwner("GetFileOwner", false, file, followLinks, isHandle, out, events);
}

bool ClsSFtp::GetFileGroup(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* events) {
  return getOwner("GetFileGroup", true, file, followLinks, isHandle, out, events);
}

int32_t ClsSFtp::GetFilePermissions(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events) {
  AttrCall call(*this, m_client, "GetFilePermissions", file, followLinks, isHandle, events);
  if (!call.isReady) return 0;
  return call.done(call.ok) ? int32_t(call.attr.permissions) : -1;
}

// --- Changing attributes --------------------------------------------------------------------------------------------

bool ClsSFtp::setTime(const char* method, uint32_t which, const XString& file, bool isHandle,
                      const TolvaneSysTime& date, ProgressEvent* events) {
  SftpFrame frame(*this, method, events);
  frame.log.LogDataX("filename", file);
  frame.log.LogDataBool("isHandle", isHandle);
  frame.log.LogDataSysTime("DateTime", date);
  std::string name;
  if (!frame.ready(file, name, isHandle)) return false;
  SFtpFileAttr attr;
  attr.fileType = kSftpUnknown;
  const int64_t seconds = date.toUnixTime64();
  attr.accessTime.seconds = attr.createTime.seconds = attr.modifyTime.seconds = seconds;
  attr.validFlags = which;
  if (m_client.version() < 4 && (seconds < 0 || seconds > UINT32_MAX))
    return frame.done(refuse("Version 3 of the protocol knows only dates from 1970 to 2106.", frame.log));
  if (m_client.version() < 4 && which != kAttrCreateTime) {  // it sets the two together
    SFtpFileAttr before;
    if (!m_client.fetchAttributes(false, name, true, isHandle, false, before, frame.sp, frame.log))
      return frame.done(false);
    if (before.validFlags & kAttrAccessTime)
      (which == kAttrModifyTime ? attr.accessTime : attr.modifyTime) =
          which == kAttrModifyTime ? before.accessTime : before.modifyTime;
    attr.validFlags = kAttrAccessTime;
  }
  return frame.done(m_client.setAttributes(false, method, name, isHandle, attr, frame.sp, frame.log));
}

bool ClsSFtp::setTime(const char* method, uint32_t which, const XString& file, bool isHandle, ClsDateTime* date,
                      ProgressEvent* events) {
  if (!checkMagic(date)) return false;
  TolvaneSysTime time;
  {
    const CritSecExitor lock(date);
    time = date->getSysTime();
  }
  return setTime(method, which, file, isHandle, time, events);
}

bool ClsSFtp::setTime(const char* method, uint32_t which, const XString& file, bool isHandle, const XString& date,
                      ProgressEvent* events) {
  TolvaneSysTime time;
  {
    MethodFrame frame(*this, method);
    if (!time.setFromRfc822(date.getUtf8(), frame.log))
      return frame.done(refuse("The date is not valid.", "DateTime", date, frame.log));
    frame.quiet();
  }
  return setTime(method, which, file, isHandle, time, events);
}

bool ClsSFtp::SetCreateDt(const XString& file, bool isHandle, ClsDateTime* date, ProgressEvent* events) {
  return setTime("SetCreateTime", kAttrCreateTime, file, isHandle, date, events);
}
bool ClsSFtp::SetCreateTimeStr(const XString& file, bool isHandle, const XString& date, ProgressEvent* events) {
  return setTime("SetCreateTime", kAttrCreateTime, file, isHandle, date, events);
}
bool ClsSFtp::SetLastAccessDt(const XString& file, bool isHandle, ClsDateTime* date, ProgressEvent* events) {
  return setTime("SetLastAccessTime", kAttrAccessTime, file, isHandle, date, events);
}
bool ClsSFtp::SetLastAccessTimeStr(const XString& file, bool isHandle, const XString& date, ProgressEvent* events) {
  return setTime("SetLastAccessTime", kAttrAccessTime, file, isHandle, date, events);
}
bool ClsSFtp::SetLastModifiedDt(const XString& file, bool isHandle, ClsDateTime* date, ProgressEvent* events) {
  return setTime("SetLastModifiedTime", kAttrModifyTime, file, isHandle, date, events);
}
bool ClsSFtp::SetLastModifiedTimeStr(const XString& file, bool isHandle, const XString& date, ProgressEvent* events) {
  return setTime("SetLastModifiedTime", kAttrModifyTime, file, isHandle, date, events);
}

bool ClsSFtp::SetOwnerAndGroup(const XString& file, bool isHandle, const XString& owner, const XString& group,
                               ProgressEvent* events) {
  SftpFrame frame(*this, "SetOwnerAndGroup", events);
  frame.log.LogDataX("filename", file);
  frame.log.LogDataBool("isHandle", isHandle);
  std::string name;
  if (!frame.ready(file, name, isHandle)) return false;
  SFtpFileAttr attr;
  attr.fileType = kSftpUnknown;
  attr.validFlags = kAttrOwnerGroup;
  attr.owner = owner.view();
  attr.group = group.view();
  if (m_client.version() < 4) {
    const auto number = [](const std::string& text, uint32_t& out) {
      char* end = nullptr;
      const unsigned long long value = strtoull(text.c_str(), &end, 10);
      out = uint32_t(value);
      return !text.empty() && text[0] >= '0' && text[0] <= '9' && *end == 0 && value <= UINT32_MAX;
    };
    attr.validFlags = kAttrUidGid;
    if (!number(attr.owner, attr.uid) || !number(attr.group, attr.gid))
      return frame.done(refuse("In version 3 of the protocol, owner and group are decimal numbers.", frame.log));
  }
  return frame.done(m_client.setAttributes(false, "SetOwnerAndGroup", name, isHandle, attr, frame.sp, frame.log));
}

bool ClsSFtp::SetPermissions(const XString& file, bool isHandle, int32_t permissions, ProgressEvent* events) {
  SftpFrame frame(*this, "SetPermissions", events);
  frame.log.LogDataX("filename", file);
  frame.log.LogDataBool("isHandle", isHandle);
  char octal[16];
  snprintf(octal, sizeof octal, "%o", uint32_t(permissions));
  frame.log.LogData("octalPermissions", octal);
  std::string name;
  if (!frame.ready(file, name, isHandle)) return false;
  SFtpFileAttr attr;
  attr.fileType = kSftpUnknown;
  attr.validFlags = kAttrPermissions;
  attr.permissions = uint32_t(permissions);
  return frame.done(m_client.setAttributes(false, "SetPermissions", name, isHandle, attr, frame.sp, frame.log));
}

bool ClsSFtp::CopyFileAttr(const XString& localFile, const XString& file, bool isHandle, ProgressEvent* events) {
  SftpFrame frame(*this, "CopyFileAttr", events);
  frame.log.LogDataX("localFilename", localFile);
  frame.log.LogDataX("remoteFilenameOrHandle", file);
  frame.log.LogDataBool("isHandle", isHandle);
  std::string name;
  return frame.ready(file, name, isHandle) &&
         frame.done(m_client.copyLocalAttributes(localFile, name, isHandle, frame.sp, frame.log));
}

}  // namespace tolvane
