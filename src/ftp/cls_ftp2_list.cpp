// Ftp2: remote directories, single files in them, and what the listing tells.
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "ftp/cls_ftp2_frame.h"
#include "ftp/ftp_tree.h"
#include "text/cls_date_time.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {

// ---- commands with a path ----

bool ClsFtp2::simpleCommand(const char* method, const char* verb, const XString& path, const char* tag,
                            ProgressEvent* events) {
  // The shared path of the methods that send one verb with one path. The verb goes in front of the
  // converted bytes, and the caller's method name goes to the frame, so the public methods need no
  // code of their own.
  Frame frame(*this, method, events);
  frame.log.LogDataX(tag, path);
  std::string bytes;
  // begun() is tested first, so a call that did not start converts nothing and sends nothing.
  if (!frame.begun() || !frame.toServer(path, bytes)) return frame.done(false);
  // Marked before the command goes out and whatever the answer is. The server may have acted even
  // when its reply gets lost, and a held listing would then be out of date.
  m_ftp.markListingChanged();
  return frame.done(m_ftp.accepted(std::string(verb) + " " + bytes, frame.sp, frame.log));
}

bool ClsFtp2::ChangeRemoteDir(const XString& dir, ProgressEvent* events) {
  Frame frame(*this, "ChangeRemoteDir", events);
  frame.log.LogDataX("dir", dir);
  std::string bytes;
  return frame.done(frame.begun() && frame.toServer(dir, bytes) && m_ftp.changeDir(bytes, frame.sp, frame.log));
}

bool ClsFtp2::GetCurrentRemoteDir(XString& out, ProgressEvent* events) {
  Frame frame(*this, "GetCurrentRemoteDir", events);
  std::string bytes;
  // The server's answer comes as raw bytes. They are turned into text by the code page for
  // commands, not by the one for listings, since the path came in a reply.
  if (!frame.begun() || !m_ftp.currentDir(bytes, frame.sp, frame.log)) return frame.done(false);
  DataBuffer raw;
  return frame.done(raw.append(bytes) && out.setFromDb_cp(int(m_ftp.commandCodePage()), raw, &frame.log));
}

bool ClsFtp2::CreateRemoteDir(const XString& dir, ProgressEvent* events) {
  return simpleCommand("CreateRemoteDir", "MKD", dir, "dir", events);
}

bool ClsFtp2::RemoveRemoteDir(const XString& dir, ProgressEvent* events) {
  return simpleCommand("RemoveRemoteDir", "RMD", dir, "dir", events);
}

bool ClsFtp2::DeleteRemoteFile(const XString& path, ProgressEvent* events) {
  return simpleCommand("DeleteRemoteFile", "DELE", path, "remotePath", events);
}

bool ClsFtp2::RenameRemoteFile(const XString& from, const XString& to, ProgressEvent* events) {
  // Renaming takes two commands that belong together: RNFR names the old path and RNTO the new
  // one. Nothing may be sent between them, which is why both paths are converted up front.
  Frame frame(*this, "RenameRemoteFile", events);
  frame.log.LogDataX("existingFilename", from);
  frame.log.LogDataX("newFilename", to);
  std::string oldPath, newPath;
  // Both are checked before the first goes out.
  if (!frame.begun() || !frame.toServer(from, oldPath) || !frame.toServer(to, newPath) ||
      !m_ftp.isOneLine(newPath, frame.log) || !m_ftp.command("RNFR " + oldPath, frame.sp, frame.log)) {
    return frame.done(false);
  }
  // That command() succeeded does not yet mean that the server agreed to RNFR. Without a reply
  // that asks for more, RNTO must not follow, so the reply is logged and the call ends.
  if (!m_ftp.m_lastReply.asksForMore()) {
    frame.log.LogData("reply", m_ftp.m_lastReply.text.c_str());
    return frame.done(false);
  }
  // RNFR alone changes nothing on the server, so the listing is marked here, just before the
  // command that does.
  m_ftp.markListingChanged();
  return frame.done(m_ftp.accepted("RNTO " + newPath, frame.sp, frame.log));
}

bool ClsFtp2::setTime(int64_t time, const XString& path, SocketParams& sp, LogBase& log) {
  std::string bytes;
  // This must come before setModified, which is to work with what habits() found out. Its result
  // is not looked at, so a failure here does not by itself stop the change of the time. A server
  // with MLST is not asked.
  if (!m_ftp.m_features.mlst) m_ftp.habits(sp, log);  // how its clock counts
  return m_ftp.pathToServer(path.view(), bytes, sp, log) && m_ftp.setModified(bytes, time, sp, log);
}

bool ClsFtp2::SetRemoteFileDateTimeStr(const XString& date, const XString& path, ProgressEvent* events) {
  Frame frame(*this, "SetRemoteFileDateTimeStr", events);
  TolvaneSysTime time;
  // The text is parsed before anything is sent, so a date that can't be read leaves the remote
  // file as it was. The date is logged in that case.
  if (!frame.begun() || !time.setFromRfc822(date.getUtf8(), frame.log)) {
    frame.log.LogDataX("dateTime", date);
    return frame.done(false);
  }
  return frame.done(setTime(time.toUnixTime64(), path, frame.sp, frame.log));
}

bool ClsFtp2::SetRemoteFileDt(ClsDateTime* time, const XString& path, ProgressEvent* events) {
  Frame frame(*this, "SetRemoteFileDt", events);
  // The object has to pass this check before the next line dereferences it.
  if (!frame.begun() || !checkObjectArg(time, frame.log)) return frame.done(false);
  const int64_t seconds = time->GetAsUnixTime64(false);
  return frame.done(setTime(seconds, path, frame.sp, frame.log));
}

bool ClsFtp2::deleteListed(const FtpListing& listing, std::string_view pattern, int32_t& numDeleted, SocketParams& sp,
                           LogBase& log) {
  // Becomes false at the first file that stays, but the loop goes on with the others. numDeleted
  // is added to and not reset, so that the caller can count over several listings.
  bool all = true;
  for (const FtpEntry& entry : listing.entries) {
    // Links, and entries whose kind is still open, are not skipped here: DELE is tried on them if
    // they match, and the server decides.
    if (entry.kind == FtpEntry::Directory || entry.kind == FtpEntry::Special || !listing.matches(entry, pattern))
      continue;
    // Such a name is never sent. It is logged and left in place, and the result tells that the
    // work is incomplete.
    if (!entry.isSafeInCommands()) {
      log.LogError("Unsafe name in listing.");
      log.LogData("name", entry.name.c_str());
      all = false;
    } else if (m_ftp.accepted("DELE " + entry.inCommand(), sp, log)) {
      ++numDeleted;
    } else {
      all = false;
      // A refused DELE concerns one file, but without a connection the remaining ones would fail
      // too, so the loop ends.
      if (!m_ftp.connection()) return false;
    }
    if (sp.abortCheck(log)) return false;
  }
  return all;
}

int32_t ClsFtp2::DeleteMatching(const XString& pattern, ProgressEvent* events) {
  Frame frame(*this, "DeleteMatching", events);
  frame.log.LogDataX("pattern", pattern);
  // From here on, -1 stands for each outcome other than full success, also when some files were
  // already deleted. 0 means that the work was done and no file had to go.
  if (!frame.begun()) return -1;
  if (pattern.isEmpty()) {  // mostly a mistake, and a costly one
    frame.log.LogError("The pattern is empty. To delete all files, say \"*\".");
    return -1;
  }
  const std::string wanted(pattern.view());
  int32_t numDeleted = 0;
  bool all = true;
  // Each round lists anew and deletes what it sees. With 2500 matching files and a server that
  // shows 1000 at a time, the rounds delete 1000, 1000 and 500. The third listing is not cut, so
  // the loop ends with 2500.
  for (bool isCut = true; all && isCut;) {  // some servers list a large directory in parts
    FtpListing listing;
    // Kept to see whether this round got anywhere.
    const int32_t before = numDeleted;
    if (!m_ftp.fetchEntries(listing, _qxFtp2::For::Reading, frame.sp, frame.log)) return -1;
    // The loop works on its own listing. The held one is dropped before the deletes, because its
    // entries are about to go and later calls by index must not rely on them.
    m_ftp.dropListing();
    isCut = listing.isCut;
    // deleteListed has to run before the comparison, as it raises numDeleted. If a cut listing led
    // to no delete, the next one would likely show the same part again and the loop might not end,
    // so that counts as a failure.
    all = deleteListed(listing, wanted, numDeleted, frame.sp, frame.log) && !(isCut && numDeleted == before);
  }
  if (!all) frame.log.LogError("Not all files deleted");
  frame.done(all);
  return all ? numDeleted : -1;
}

// ---- by index ----

void ClsFtp2::ClearDirCache() {
  MethodFrame frame(*this, "ClearDirCache");
  frame.quiet();
  m_ftp.dropListing();
}

int32_t ClsFtp2::GetDirCount(ProgressEvent* events) {
  Frame frame(*this, "GetDirCount", events);
  frame.log.LogData("listPattern", m_ftp.m_listPattern.c_str());
  // Failure gives -1, which keeps 0 free for an empty listing. The methods by index load their
  // listing by the same call, so the count and the indexes refer to the same entries as long as
  // the listing is held.
  if (!frame.begun() || !m_ftp.loadListing(frame.sp, frame.log)) return -1;
  frame.done(true);
  return m_ftp.listingSize();
}

template <class Use>
bool ClsFtp2::withEntry(const char* method, int32_t index, ProgressEvent* events, Use use) {
  // Common path of the getters by index: load the listing, find the entry, hand it to the
  // callable. The result of the callable becomes the result of the method. The entry belongs to
  // the held listing, so the callable must not do anything that replaces it.
  Frame frame(*this, method, events);
  if (!frame.begun() || !m_ftp.loadListing(frame.sp, frame.log)) return frame.done(false);
  const FtpEntry* const entry = m_ftp.entryAt(index);
  if (entry) return frame.done(use(*entry));
  // Reached when the listing is there but has no entry at this index. A listing that failed to
  // load has already returned above, without this message.
  frame.log.LogDataLong("index", index);
  return frame.done(refuse("The index is out of range.", frame.log));
}

bool ClsFtp2::GetFilename(int32_t index, XString& out, ProgressEvent* events) {
  // Entry texts are held as UTF-8, whatever code page the listing came in, so the getters need no
  // conversion by code page.
  return withEntry("GetFilename", index, events, [&](auto& entry) { return out.setFromUtf8(entry.name.c_str()); });
}

bool ClsFtp2::GetOwner(int32_t index, XString& out, ProgressEvent* events) {
  return withEntry("GetOwner", index, events, [&](auto& entry) { return out.setFromUtf8(entry.owner.c_str()); });
}

bool ClsFtp2::GetGroup(int32_t index, XString& out, ProgressEvent* events) {
  return withEntry("GetGroup", index, events, [&](auto& entry) { return out.setFromUtf8(entry.group.c_str()); });
}

bool ClsFtp2::GetPermissions(int32_t index, XString& out, ProgressEvent* events) {
  return withEntry("GetPermissions", index, events,
                   [&](auto& entry) { return out.setFromUtf8(entry.permissions.c_str()); });
}

bool ClsFtp2::GetPermType(int32_t index, XString& out, ProgressEvent* events) {
  return withEntry("GetPermType", index, events, [&](auto& entry) { return out.setFromUtf8(entry.permissionType); });
}

bool ClsFtp2::GetIsDirectory(int32_t index, ProgressEvent* events) {
  Frame frame(*this, "GetIsDirectory", events);
  frame.quiet();
  // False has several meanings here: no directory, no such index, or no listing. A caller who must
  // tell them apart can ask GetDirCount first.
  if (!frame.begun() || !m_ftp.loadListing(frame.sp, frame.log)) return false;
  const FtpEntry* const entry = m_ftp.entryAt(index);
  // The entry is copied because the call gets the socket parameters and may talk to the server.
  // The copy stays valid even if the held listing is replaced meanwhile.
  return entry && m_ftp.leadsToDirectory(FtpEntry(*entry), frame.sp, frame.log);
}

bool ClsFtp2::GetIsSymbolicLink(int32_t index, ProgressEvent* events) {
  Frame frame(*this, "GetIsSymbolicLink", events);
  frame.quiet();
  if (!frame.begun() || !m_ftp.loadListing(frame.sp, frame.log)) return false;
  const FtpEntry* const entry = m_ftp.entryAt(index);
  // Judged by the kind alone, with no question to the server, so where the link leads does not
  // matter.
  return entry && entry->kind == FtpEntry::Link;
}

// ---- sizes ----

int64_t ClsFtp2::sizeAt(int32_t index, bool& found, SocketParams& sp, LogBase& log) {
  // Set at once, so that callers may read it after any return. It tells a missing entry from one
  // of size 0, which the returned number alone does not.
  found = false;
  if (!m_ftp.loadListing(sp, log)) return -1;
  const FtpEntry* const entry = m_ftp.entryAt(index);
  found = entry != nullptr;
  // Only an entry of open kind without a size costs an extra SIZE command. If that fails, the size
  // counts as 0, while found stays true.
  if (entry && entry->kind == FtpEntry::Open && entry->size < 0 && entry->isSafeInCommands()) {  // only names came
    int64_t size = 0;
    // A copy of the name, so that nothing here depends on the held listing while the command runs.
    // The entry is not used after this.
    const std::string name(entry->sent());
    return m_ftp.getSize(name, size, sp, log) ? size : 0;
  }
  // An entry without a known size gives 0. With no entry, index -3 gives -1, but index 7 in a
  // listing of five gives 0.
  return entry ? std::max<int64_t>(entry->size, 0) : index < 0 ? -1 : 0;
}

static int32_t inThirtyTwoBits(int64_t size, LogBase& log) {
  // 2147483647 still passes, while 2147483648 is logged and becomes -1. A size of -1 passes
  // unchanged, so an earlier failure stays a failure and adds no second message.
  if (size <= INT32_MAX) return int32_t(size);
  log.LogError("Size to large for 32-bits");
  return -1;
}

int64_t ClsFtp2::GetSize64(int32_t index, ProgressEvent* events) {
  Frame frame(*this, "GetSize64", events);
  bool found;
  // What sizeAt says in found is not used here, so an index past the end gives 0 and counts as
  // success. GetSizeStr is stricter.
  const int64_t size = frame.begun() ? sizeAt(index, found, frame.sp, frame.log) : -1;
  frame.done(size >= 0);
  return size;
}

int32_t ClsFtp2::GetSize(int32_t index, ProgressEvent* events) {
  Frame frame(*this, "GetSize", events);
  bool found;
  const int32_t size = frame.begun() ? inThirtyTwoBits(sizeAt(index, found, frame.sp, frame.log), frame.log) : -1;
  frame.done(size >= 0);
  return size;
}

bool ClsFtp2::GetSizeStr(int32_t index, XString& out, ProgressEvent* events) {
  Frame frame(*this, "GetSizeStr", events);
  // Needs a starting value, because it is read below even when the call did not begin and sizeAt
  // never ran.
  bool found = false;
  const int64_t size = frame.begun() ? sizeAt(index, found, frame.sp, frame.log) : -1;
  // Here an index past the end fails, since found is false, although sizeAt returns 0 for it.
  return frame.done(found && size >= 0 && out.appendInt64(size));
}

int64_t ClsFtp2::sizeNamed(const XString& name, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "GetSizeByName");
  log.LogDataX("fileName", name);
  log.LogData("commandCharset", std::string(m_ftp.commandCharset()).c_str());
  int64_t size = -1;
  // The cheapest source comes first: the held listing, then SIZE, then a fresh listing. A known
  // file whose size was not told keeps the value below 0, and so the server is still asked.
  if (const FtpEntry* known = m_ftp.fileNamed(name.view())) size = known->size;
  std::string bytes;
  // The order matters: the last reply says something about SIZE only after getSize has run and
  // failed. A 550 means that the file itself was refused, so -1 stands. A 502, say, leads on to
  // the listing.
  if (size < 0 && m_ftp.pathToServer(name.view(), bytes, sp, log) && !m_ftp.getSize(bytes, size, sp, log) &&
      m_ftp.connection() && m_ftp.m_lastReply.code != 550) {  // it knows no SIZE
    FtpListing listing;
    if (m_ftp.fetchEntries(listing, _qxFtp2::For::Reading, sp, log)) {
      const auto found = std::find_if(listing.entries.begin(), listing.entries.end(),
                                      [&](const FtpEntry& entry) { return entry.name == name.view(); });
      // The entry may itself lack a size, and then the result stays below 0, the same as for a
      // name that is not there.
      if (found != listing.entries.end()) size = found->size;
    }
  }
  log.LogDataInt64("sizeInBytes", size);
  return size;
}

int64_t ClsFtp2::GetSizeByName64(const XString& name, ProgressEvent* events) {
  Frame frame(*this, "GetSizeByName64", events);
  const int64_t size = frame.begun() ? sizeNamed(name, frame.sp, frame.log) : -1;
  frame.done(size >= 0);
  return size;
}

int32_t ClsFtp2::GetSizeByName(const XString& name, ProgressEvent* events) {
  Frame frame(*this, "GetSizeByName", events);
  // -1 covers both a file without a known size and one too large for 32 bits. GetSizeByName64
  // gives the number in the second case.
  const int32_t size = frame.begun() ? inThirtyTwoBits(sizeNamed(name, frame.sp, frame.log), frame.log) : -1;
  frame.done(size >= 0);
  return size;
}

bool ClsFtp2::GetSizeStrByName(const XString& name, XString& out, ProgressEvent* events) {
  Frame frame(*this, "GetSizeStrByName", events);
  const int64_t size = frame.begun() ? sizeNamed(name, frame.sp, frame.log) : -1;
  return frame.done(size >= 0 && out.appendInt64(size));
}

// ---- times ----

static bool noTime(int number, LogBase& log) {
  // The number tells from the log which lookup failed: 9 and 10 are by index, 11 and 12 by name.
  // The odd ones stand for the creation time, the even ones for the other two.
  return refuse(("Failed to get directory information (" + std::to_string(number) + ")").c_str(), log);
}

static void setLocal(int64_t seconds, TolvaneSysTime& out) {
  // The seconds are set first and converted afterwards, so both kinds of lookup hand out local
  // time.
  out.setFromUnixTime64(false, seconds);
  out.toLocalTime();
}

bool ClsFtp2::timeOf(Time which, int32_t index, TolvaneSysTime& out, SocketParams& sp, LogBase& log) {
  // The parameter which is a pointer to a member of FtpEntry, so one body serves the times of
  // creation, access and change. A failed listing, a bad index and a time that the server did not
  // tell all end in the same refusal.
  const FtpEntry* const entry = m_ftp.loadListing(sp, log) ? m_ftp.entryAt(index) : nullptr;
  if (!entry || entry->*which == FtpEntry::kNoTime) {
    log.LogDataLong("index", index);
    return noTime(which == &FtpEntry::created ? 9 : 10, log);
  }
  setLocal(entry->*which, out);
  return true;
}

bool ClsFtp2::timeOf(Time which, const XString& name, TolvaneSysTime& out, SocketParams& sp, LogBase& log) {
  log.LogDataX("fileName", name);
  const FtpEntry* entry = m_ftp.fileNamed(name.view());
  // Declared out here because entry may point into it until the end of the method.
  FtpListing listing;
  std::string bytes;
  if (int64_t time = 0; !entry && which == &FtpEntry::modified && m_ftp.m_features.mdtm &&
                        m_ftp.pathToServer(name.view(), bytes, sp, log)) {  // one question in place of a whole listing
    if (m_ftp.getModified(bytes, time, sp, log)) {
      // The server's answer follows its own clock, so its lead is taken off. With a clock 3600
      // seconds ahead, 1700003600 becomes 1700000000. Times from a listing are used below without
      // this step.
      setLocal(time - m_ftp.clockAhead(), out);
      return true;
    }
    // A link to a folder has only its own time.
    if (m_ftp.m_lastReply.code == 550 && !m_ftp.entryNamed(name.view())) return noTime(12, log);
  }
  // Reached for times of creation and access, without MDTM, or when MDTM gave no answer that
  // settles the matter. It is skipped if the held listing had the file, even when that entry lacks
  // the wanted time.
  if (!entry && m_ftp.fetchEntries(listing, _qxFtp2::For::Reading, sp, log)) {
    for (const FtpEntry& one : listing.entries) {
      // There is no break, so if a name occurs twice, the last entry counts.
      if (one.name == name.view()) entry = &one;
    }
  }
  if (!entry || entry->*which == FtpEntry::kNoTime) return noTime(which == &FtpEntry::created ? 11 : 12, log);
  setLocal(entry->*which, out);
  return true;
}

template <class Key>
ClsDateTime* ClsFtp2::dateTime(const char* method, Time which, const Key& key, ProgressEvent* events) {
  Frame frame(*this, method, events);
  TolvaneSysTime time;
  // The type of key picks the overload of timeOf: a number looks up by index, an XString by name.
  const bool found = frame.begun() && timeOf(which, key, time, frame.sp, frame.log);
  // The caller gets null whenever no time was found, so the result has to be tested before use.
  return frame.done(found ? ClsDateTime::createFrom(time) : nullptr);
}

template <class Key>
bool ClsFtp2::timeText(const char* method, Time which, const Key& key, XString& out, ProgressEvent* events) {
  Frame frame(*this, method, events);
  TolvaneSysTime time;
  if (!frame.begun() || !timeOf(which, key, time, frame.sp, frame.log)) return frame.done(false);
  // The text is written only after the lookup succeeded. A failure returns before out is touched.
  time.getRfc822String(out);
  return frame.done(true);
}

ClsDateTime* ClsFtp2::GetCreateDt(int32_t index, ProgressEvent* events) {
  // The frame gets the same method name as in GetCreateTimeStr, so that name alone does not tell
  // the two apart. The other pairs below work the same way.
  return dateTime("GetCreateTime", &FtpEntry::created, index, events);
}
ClsDateTime* ClsFtp2::GetLastAccessDt(int32_t index, ProgressEvent* events) {
  return dateTime("GetLastAccessTime", &FtpEntry::accessed, index, events);
}
ClsDateTime* ClsFtp2::GetLastModDt(int32_t index, ProgressEvent* events) {
  return dateTime("GetLastModifiedTime", &FtpEntry::modified, index, events);
}
ClsDateTime* ClsFtp2::GetCreateDtByName(const XString& name, ProgressEvent* events) {
  return dateTime("GetCreateTimeByName", &FtpEntry::created, name, events);
}
ClsDateTime* ClsFtp2::GetLastAccessDtByName(const XString& name, ProgressEvent* events) {
  // MDTM knows nothing of access times, so this depends on a listing that tells them.
  return dateTime("GetLastAccessTimeByName", &FtpEntry::accessed, name, events);
}
ClsDateTime* ClsFtp2::GetLastModDtByName(const XString& name, ProgressEvent* events) {
  return dateTime("GetLastModifiedTimeByName", &FtpEntry::modified, name, events);
}
bool ClsFtp2::GetCreateTimeStr(int32_t index, XString& out, ProgressEvent* events) {
  return timeText("GetCreateTime", &FtpEntry::created, index, out, events);
}
bool ClsFtp2::GetLastAccessTimeStr(int32_t index, XString& out, ProgressEvent* events) {
  return timeText("GetLastAccessTime", &FtpEntry::accessed, index, out, events);
}
bool ClsFtp2::GetLastModifiedTimeStr(int32_t index, XString& out, ProgressEvent* events) {
  return timeText("GetLastModifiedTime", &FtpEntry::modified, index, out, events);
}
bool ClsFtp2::GetCreateTimeByNameStr(const XString& name, XString& out, ProgressEvent* events) {
  return timeText("GetCreateTimeByName", &FtpEntry::created, name, out, events);
}
bool ClsFtp2::GetLastAccessTimeByNameStr(const XString& name, XString& out, ProgressEvent* events) {
  return timeText("GetLastAccessTimeByName", &FtpEntry::accessed, name, out, events);
}
bool ClsFtp2::GetLastModifiedTimeByNameStr(const XString& name, XString& out, ProgressEvent* events) {
  // Of the three times by name, this is the one that a single MDTM question can answer without a
  // listing.
  return timeText("GetLastModifiedTimeByName", &FtpEntry::modified, name, out, events);
}

// ---- listings as a text ----

static bool takesAll(const XString& pattern) { return pattern.isEmpty() || pattern.equalsUtf8("*"); }

bool ClsFtp2::GetTextDirListing(const XString& pattern, XString& out, ProgressEvent* events) {
  Frame frame(*this, "GetTextDirListing", events);
  frame.log.LogData("dirListingCharset", std::string(m_ftp.listingCharset()).c_str());
  std::string bytes;
  DataBuffer text;
  // The pattern goes to the server, which does the filtering in its own way. An empty pattern or
  // "*" sends a plain LIST.
  if (!frame.begun() || !frame.toServer(pattern, bytes) ||
      !m_ftp.receiveText(takesAll(pattern) ? "LIST" : "LIST " + bytes, text, frame.sp, frame.log)) {
    return frame.done(false);
  }
  const uint32_t codePage = m_ftp.listingCodePage();
  // Some servers are taken for UTF-8 but send other bytes. An é sent as the single byte E9 before
  // a letter is not valid UTF-8, so the whole text is then read as code page 1252.
  const bool isUtf8 = codePage == CodePage::utf8 && isValidUtf8(text.getData(), text.getSize());
  return frame.done(isUtf8 ? Kept(out.takeUtf8Db(text))
                           : out.setFromDb_cp(codePage == CodePage::utf8 ? 1252 : int(codePage), text, &frame.log));
}

bool ClsFtp2::GetXmlDirListing(const XString& pattern, XString& out, ProgressEvent* events) {
  Frame frame(*this, "GetXmlDirListing", events);
  frame.log.LogData("dirListingCharset", std::string(m_ftp.listingCharset()).c_str());
  frame.log.LogDataX("pattern", pattern);
  FtpListing listing;
  if (!frame.begun() || !m_ftp.fetchAll(listing, frame.sp, frame.log)) return frame.done(false);
  StringBuffer xml("<remoteDir>");
  for (const FtpEntry& entry : listing.entries) {
    // The filter works here and not on the server: the pattern never becomes part of a command, so
    // it needs no conversion to the server's bytes.
    if (listing.matches(entry, pattern.view())) FtpTree::entryToXml(entry, true, xml);
  }
  xml.append("</remoteDir>");
  return frame.done(out.takeUtf8Sb(xml));
}

bool ClsFtp2::NlstXml(const XString& pattern, XString& out, ProgressEvent* events) {
  Frame frame(*this, "NlstXml", events);
  frame.log.LogDataX("pattern", pattern);
  std::string bytes;
  DataBuffer text;
  if (!frame.begun() || !frame.toServer(pattern, bytes)) return frame.done(false);
  const auto ask = [&](const std::string& line) {
    // A 550 on a live connection counts as an answer and not as a failure, so whoever calls this
    // must look at the reply code.
    return m_ftp.receiveText(line, text, frame.sp, frame.log) || (m_ftp.m_lastReply.code == 550 && m_ftp.connection());
  };
  const bool all = takesAll(pattern);
  // Without a pattern there is nothing that could have failed to match, so here a 550 is a real
  // failure.
  if (!ask(all ? "NLST" : "NLST " + bytes) || (all && m_ftp.m_lastReply.code == 550)) return frame.done(false);
  // Servers say so when no name fits, but some also when they know no patterns.
  const bool filters = m_ftp.m_lastReply.code == 550 && bytes.find('/') == bytes.npos;
  // Second try: fetch all names and filter them below. For "*.txt", a.txt stays and b.doc goes. A
  // pattern with a slash is left out, as a plain NLST lists just the current directory. A 550 is
  // accepted here too.
  if (filters && !ask("NLST")) return frame.done(false);
  FtpListing names;
  names.parse(text.view(), FtpListForm::Names, m_ftp.listingCodePage(), 0);
  // Done only after the second try, since otherwise the server has already applied the pattern.
  if (filters) std::erase_if(names.entries, [&](auto& entry) { return !names.matches(entry, pattern.view()); });
  StringBuffer xml("<nlst>");
  for (const FtpEntry& entry : names.entries) {
    StringBuffer name;
    // A name such as a&b can't stand in XML as it is, so it passes through here before it is put
    // between the tags.
    FtpTree::toXmlText(entry.name, name);
    xml.append3("<name>", name.getString(), "</name>");
  }
  xml.append("</nlst>");
  return frame.done(out.takeUtf8Sb(xml));
}

}  // namespace tolvane
