// The public classes SFtpDir, a listing, and SFtpFile, one entry of it. Any thread may call them.
#pragma once
#include <vector>

#include "core/call/cls_base.h"
#include "ssh/sftp/sftp_client.h"
#include "text/cls_date_time.h"

namespace tolvane {

class ClsSFtpFile : public ClsBase {
 public:
  static ClsSFtpFile* createNew();  // null when memory runs out
  static ClsSFtpFile* createFrom(const SftpEntry& entry);

  void get_Filename(XString& out);
  void get_FileType(XString& out);  // "regular", "directory", "symLink" ...
  bool get_IsRegular() { return m_entry.attr.fileType == kSftpRegular; }
  bool get_IsDirectory() { return m_entry.attr.fileType == kSftpDirectory; }
  bool get_IsSymLink() { return m_entry.attr.fileType == kSftpSymLink; }
  bool get_IsReadOnly() { return hasBit(0x1); }  // these come from servers of version 5 and 6
  bool get_IsSystem() { return hasBit(0x2); }
  bool get_IsHidden() { return hasBit(0x4); }
  bool get_IsCaseInsensitive() { return hasBit(0x8); }
  bool get_IsArchive() { return hasBit(0x10); }
  bool get_IsEncrypted() { return hasBit(0x20); }
  bool get_IsCompressed() { return hasBit(0x40); }
  bool get_IsSparse() { return hasBit(0x80); }
  bool get_IsAppendOnly() { return hasBit(0x100); }
  bool get_IsImmutable() { return hasBit(0x200); }
  bool get_IsSync() { return hasBit(0x400); }
  int32_t get_Uid() { return int32_t(m_entry.attr.uid); }
  int32_t get_Gid() { return int32_t(m_entry.attr.gid); }
  void get_Owner(XString& out);
  void get_Group(XString& out);
  int32_t get_Permissions() { return int32_t(m_entry.attr.permissions); }
  int64_t get_Size64() { return int64_t(m_entry.attr.size); }
  int32_t get_Size32() { return m_entry.attr.size > UINT32_MAX ? -1 : int32_t(uint32_t(m_entry.attr.size)); }
  void get_SizeStr(XString& out);
  // Local times; now, when the server told none.
  void get_CreateTimeStr(XString& out) { getText(&SFtpFileAttr::createTime, out); }
  void get_LastAccessTimeStr(XString& out) { getText(&SFtpFileAttr::accessTime, out); }
  void get_LastModifiedTimeStr(XString& out) { getText(&SFtpFileAttr::modifyTime, out); }

  ClsDateTime* GetCreateDt() { return getDate(&SFtpFileAttr::createTime); }
  ClsDateTime* GetLastAccessDt() { return getDate(&SFtpFileAttr::accessTime); }
  ClsDateTime* GetLastModifiedDt() { return getDate(&SFtpFileAttr::modifyTime); }

 private:
  using Time = SFtpFileAttr::Time SFtpFileAttr::*;
  bool hasBit(uint32_t bit) { return (m_entry.attr.attribBits & bit) != 0; }
  TolvaneSysTime timeOf(Time time) const;
  void getText(Time time, XString& out) const;
  ClsDateTime* getDate(Time time) const;

  SftpEntry m_entry;  // never changes
};

class ClsSFtpDir : public ClsBase {
 public:
  ClsSFtpDir() { m_classCode = 19; }
  static ClsSFtpDir* createNew();  // null when memory runs out
  static ClsSFtpDir* createFrom(std::vector<SftpEntry>&& entries, std::string_view path);

  int32_t get_NumFilesAndDirs() { return int32_t(m_entries.size()); }
  void get_OriginalPath(XString& out);
  bool GetFilename(int32_t index, XString& out);  // these two fail for an index that is out of range
  ClsSFtpFile* GetFileObject(int32_t index);

 private:
  std::vector<SftpEntry> m_entries;  // never change
  std::string m_path;
};

}  // namespace tolvane
