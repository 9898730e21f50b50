// The public classes SFtpDir, a listing, and SFtpFile, one entry of it. Any thread may call them.
#pragma once
#include <vector>

#include "core/call/cls_base.h"
#include "ssh/sftp/sftp_client.h"
#include "text/cls_date_time.h"

namespace tolvane {

/// A file or folder on a server, as a listing shows it.
class ClsSFtpFile : public ClsBase {
 public:
  static ClsSFtpFile* createNew();  // null when memory runs out
  static ClsSFtpFile* createFrom(const SftpEntry& entry, bool inUtc);

  /// The name.
  void get_Filename(XString& out);
  /// `regular`, `directory`, `symLink`, `special` or `unknown`.
  void get_FileType(XString& out);
  /// Whether it is a file.
  bool get_IsRegular() { return m_entry.attr.fileType == kSftpRegular; }
  /// Whether it is a folder.
  bool get_IsDirectory() { return m_entry.attr.fileType == kSftpDirectory; }
  /// Whether it is a symbolic link.
  bool get_IsSymLink() { return m_entry.attr.fileType == kSftpSymLink; }
  /// Whether it is read-only. Only servers of version 5 or 6 tell this and the like.
  bool get_IsReadOnly() { return hasBit(0x1); }
  /// Whether it belongs to the system.
  bool get_IsSystem() { return hasBit(0x2); }
  /// Whether it is hidden.
  bool get_IsHidden() { return hasBit(0x4); }
  /// Whether the letter case of names in it doesn't matter.
  bool get_IsCaseInsensitive() { return hasBit(0x8); }
  /// Whether it is marked for the next backup.
  bool get_IsArchive() { return hasBit(0x10); }
  /// Whether the server keeps it encrypted.
  bool get_IsEncrypted() { return hasBit(0x20); }
  /// Whether the server keeps it compressed.
  bool get_IsCompressed() { return hasBit(0x40); }
  /// Whether the server leaves out its empty parts.
  bool get_IsSparse() { return hasBit(0x80); }
  /// Whether one can only append to it.
  bool get_IsAppendOnly() { return hasBit(0x100); }
  /// Whether it can't be changed at all.
  bool get_IsImmutable() { return hasBit(0x200); }
  /// Whether changes are written to the disk at once.
  bool get_IsSync() { return hasBit(0x400); }
  /// The number of its owner.
  int32_t get_Uid() { return int32_t(m_entry.attr.uid); }
  /// The number of its group.
  int32_t get_Gid() { return int32_t(m_entry.attr.gid); }
  /// Its owner; empty with most servers, which tell only the number: see `Uid`.
  void get_Owner(XString& out);
  /// Its group; empty with most servers, which tell only the number: see `Gid`.
  void get_Group(XString& out);
  /// The access rights. Mostly the number holds the type, too: `& 0o777` leaves the rights.
  int32_t get_Permissions() { return int32_t(m_entry.attr.permissions); }
  /// The size in bytes.
  int64_t get_Size64() { return int64_t(m_entry.attr.size); }
  /// The size in bytes, right only below 2 GB: ask `Size64`.
  int32_t get_Size32() { return m_entry.attr.size > UINT32_MAX ? -1 : int32_t(uint32_t(m_entry.attr.size)); }
  /// The size in bytes, as text.
  void get_SizeStr(XString& out);
  /// When it was made.
  void get_CreateTimeStr(XString& out) { getText(&SFtpFileAttr::createTime, out); }
  /// When it was last read.
  void get_LastAccessTimeStr(XString& out) { getText(&SFtpFileAttr::accessTime, out); }
  /// When it was last changed.
  void get_LastModifiedTimeStr(XString& out) { getText(&SFtpFileAttr::modifyTime, out); }

  /// When it was made.
  ClsDateTime* GetCreateDt() { return getDate(&SFtpFileAttr::createTime); }
  /// When it was last read.
  ClsDateTime* GetLastAccessDt() { return getDate(&SFtpFileAttr::accessTime); }
  /// When it was last changed.
  ClsDateTime* GetLastModifiedDt() { return getDate(&SFtpFileAttr::modifyTime); }

 private:
  using Time = SFtpFileAttr::Time SFtpFileAttr::*;
  bool hasBit(uint32_t bit) { return (m_entry.attr.attribBits & bit) != 0; }
  TolvaneSysTime timeOf(Time time) const;
  void getText(Time time, XString& out) const;
  ClsDateTime* getDate(Time time) const;

  SftpEntry m_entry;  // never changes
  bool m_inUtc = false;
};

/// The entries of a remote folder.
class ClsSFtpDir : public ClsBase {
 public:
  ClsSFtpDir() { m_classCode = 19; }
  static ClsSFtpDir* createNew();  // null when memory runs out
  static ClsSFtpDir* createFrom(std::vector<SftpEntry>&& entries, std::string_view path, bool inUtc);

  /// The number of entries.
  int32_t get_NumFilesAndDirs() { return int32_t(m_entries.size()); }
  /// The path of the folder.
  void get_OriginalPath(XString& out);
  /// The name of an entry by its index.
  bool GetFilename(int32_t index, XString& out);
  /// An entry by its index.
  ClsSFtpFile* GetFileObject(int32_t index);

 private:
  std::vector<SftpEntry> m_entries;  // never change
  std::string m_path;
  bool m_inUtc = false;
};

}  // namespace tolvane
