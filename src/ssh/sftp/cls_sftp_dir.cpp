/*
 * Wraps a finished folder listing and its entries as objects that answer from stored values,
 * without going back to the server. The listing takes over the entries together with the choice
 * between UTC and local time, and hands a copy of one entry and that choice to each file object it
 * makes. Nothing here changes the entries once createFrom() has filled an object.
 */
#include "ssh/sftp/cls_sftp_dir.h"

#include <iterator>
#include <new>

namespace tolvane {

// --- SFtpFile -------------------------------------------------------------------------------------------------------

ClsSFtpFile* ClsSFtpFile::createNew() { return new (std::nothrow) ClsSFtpFile; }

ClsSFtpFile* ClsSFtpFile::createFrom(const SftpEntry& entry, bool inUtc) {
  ClsSFtpFile* const file = createNew();
  if (!file) return nullptr;
  file->m_entry = entry;
  file->m_inUtc = inUtc;
  return file;
}

static void setText(const std::string& text, XString& out) { out.setFromUtf8N(text.data(), text.size()); }

void ClsSFtpFile::get_Filename(XString& out) { setText(m_entry.name, out); }
void ClsSFtpFile::get_Owner(XString& out) { setText(m_entry.attr.owner, out); }
void ClsSFtpFile::get_Group(XString& out) { setText(m_entry.attr.group, out); }
void ClsSFtpFile::get_SizeStr(XString& out) { setText(std::to_string(m_entry.attr.size), out); }

void ClsSFtpFile::get_FileType(XString& out) {
  static constexpr const char* names[] = {"regular", "directory",  "symLink",     "special", "unknown",
                                          "socket",  "charDevice", "blockDevice", "fifo"};
  const uint8_t type = m_entry.attr.fileType;
  // Types count from 1, so 2 gives names[1], "directory", and 9 gives "fifo". 0 and 10 lie outside
  // the table and fall back to "regular".
  out.setFromUtf8(names[type >= 1 && type <= std::size(names) ? type - 1 : 0]);
}

TolvaneSysTime ClsSFtpFile::timeOf(Time time) const {
  TolvaneSysTime out;
  // The member pointer picks the create, access or modify time, so one function serves all three.
  out.setFromUnixTime64(false, (m_entry.attr.*time).seconds);
  if (!m_inUtc) out.toLocalTime();
  return out;
}

void ClsSFtpFile::getText(Time time, XString& out) const {
  out.clear();
  timeOf(time).getRfc822String(out);
}

ClsDateTime* ClsSFtpFile::getDate(Time time) const { return ClsDateTime::createFrom(timeOf(time)); }

// --- SFtpDir --------------------------------------------------------------------------------------------------------

ClsSFtpDir* ClsSFtpDir::createNew() { return new (std::nothrow) ClsSFtpDir; }

ClsSFtpDir* ClsSFtpDir::createFrom(std::vector<SftpEntry>&& entries, std::string_view path, bool inUtc) {
  ClsSFtpDir* const dir = createNew();
  if (!dir) return nullptr;
  // The move comes after the null check, so a failed allocation leaves the caller's vector as it
  // was.
  dir->m_entries = std::move(entries);
  dir->m_path = path;
  dir->m_inUtc = inUtc;
  return dir;
}

void ClsSFtpDir::get_OriginalPath(XString& out) { setText(m_path, out); }

bool ClsSFtpDir::GetFilename(int32_t index, XString& out) {
  out.clear();
  if (index < 0 || size_t(index) >= m_entries.size()) return false;
  setText(m_entries[size_t(index)].name, out);
  return true;
}

ClsSFtpFile* ClsSFtpDir::GetFileObject(int32_t index) {
  if (index < 0 || size_t(index) >= m_entries.size()) return nullptr;
  // Null can mean a bad index or a lack of memory.
  return ClsSFtpFile::createFrom(m_entries[size_t(index)], m_inUtc);
}

}  // namespace tolvane
