#include "ftp/ftp_tree.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <set>

#include "core/lists/text_map.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/file_list.h"
#include "io/file_sys.h"
#include "io/unfinished_name.h"
#include "platform/system.h"

namespace tolvane {

// ---- walking on the server ----

bool FtpTree::aborted() {
  if (!m_sp.m_aborted && !m_sp.abortCheck(m_log)) return false;
  m_log.LogError("Aborted by application.");
  return true;
}

// The rest goes on, as long as there is a connection, and the call fails.
bool FtpTree::leaveOut(const std::string& path) {
  m_leftSomething = true;
  m_log.LogData("notMoved", path.c_str());
  m_ftp.logFailure(m_sp, m_log);
  return m_ftp.connection() && !aborted();
}

template <class Work>
bool FtpTree::fromStart(Work work) {
  if (!m_ftp.currentDir(m_start, m_sp, m_log)) return false;
  m_filter.rebuildPatternLists();
  const bool ok = work();
  // Also when nothing was moved: it may be that the server was asked about a file and didn't answer.
  if (!m_ftp.connection()) return refuse("The connection to the FTP server is lost.", m_log);
  // Later commands name files of the start.
  if (!m_ftp.changeDir(m_start, m_sp, m_log)) {
    m_ftp.closeQuietly();
    return refuse("Failed to go back to the directory.", m_log);
  }
  return ok && !m_leftSomething;
}

bool FtpTree::enter(const Dir& dir) {
  std::string path = m_start;
  if (!dir.bytes.empty()) {
    if (!path.ends_with('/')) path += '/';
    path.append(dir.bytes, 0, dir.bytes.size() - 1);
  }
  if (m_sp.m_monitor) m_sp.m_monitor->progressInfo("syncRemoteDir", dir.path.empty() ? "." : dir.path.c_str());
  return m_ftp.changeDir(path, m_sp, m_log);
}

template <class Visit>
bool FtpTree::walk(_qxFtp2::For purpose, Visit visit) {
  m_pending = {};
  if (!m_pending.add({}, m_log)) return false;
  while (!m_pending.isEmpty()) {
    const Dir dir = m_pending.take();
    FtpListing listing;
    if (aborted()) return false;
    const bool isListed = enter(dir) && m_ftp.fetchEntries(listing, purpose, m_sp, m_log);
    if (!isListed && !leaveOut(dir.path)) return false;
    const size_t numMoved = m_numDeleted;
    if (isListed && !visit(dir, listing)) return false;
    if (!listing.isCut) continue;
    if (numMoved != m_numDeleted) {  // the rest comes now
      if (!m_pending.add(dir, m_log)) return false;
    } else {
      m_log.LogError("The FTP server lists only a part of the directory.");
      if (!leaveOut(dir.path)) return false;
    }
  }
  return true;
}

FtpTree::Dir FtpTree::below(const Dir& dir, const FtpEntry& entry) {
  return {dir.path + entry.name + "/", dir.bytes + std::string(entry.sent()) + "/", dir.depth + 1};
}

bool FtpTree::enterLater(const Dir& dir, const FtpEntry& entry) { return m_pending.add(below(dir, entry), m_log); }

bool FtpTree::isUsable(const FtpEntry& entry, bool safe) {
  if (safe) return true;
  m_log.LogError("Unsafe name in listing.");
  m_log.LogData("notMoved", entry.name.c_str());
  m_leftSomething = true;
  return false;
}

// Links never count as what they lead to.
bool FtpTree::settleKind(FtpEntry& entry) {
  if (entry.kind != FtpEntry::Open) return true;
  bool isDirectory = false;
  if (!m_ftp.isDirectory(entry.inCommand(), isDirectory, m_sp, m_log)) return false;
  entry.kind = isDirectory ? FtpEntry::Directory : FtpEntry::File;
  return true;
}

// Of a file on the server; `here` is that of the local one. Servers that tell local time are found out when it matters:
// when the two differ by what time zones differ by.
int64_t FtpTree::timeOf(const FtpEntry& entry, bool isExact, int64_t here) {
  constexpr int64_t kStep = 900, kMost = 14 * 3600;
  int64_t time = FtpEntry::kNoTime;
  if (isExact && entry.modified != FtpEntry::kNoTime) return entry.modified;
  LogNull noLog;
  if (!m_ftp.connection() || !m_ftp.getModified(entry.inCommand(), time, m_sp, noLog)) return entry.modified;
  const int64_t apart = time - here;
  if (apart != 0 && apart % kStep == 0 && std::abs(apart) <= kMost) m_ftp.habits(m_sp, m_log);
  return time - m_ftp.clockAhead();
}

// ---- downloads ----

bool FtpTree::download(const XString& localRoot, const TreeMode& mode) {
  if (localRoot.isEmpty() || !FileSys::ensureDirUtf8(localRoot.getUtf8(), m_log))
    return refuse("Failed to create local root", "localRoot", localRoot, m_log);
  return fromStart([&] {
    return walk(_qxFtp2::For::Tree, [&](const Dir& dir, FtpListing& listing) {
      for (FtpEntry& entry : listing.entries) {
        if (entry.kind == FtpEntry::Link || entry.kind == FtpEntry::Special || isUnfinishedName(entry.name)) continue;
        XString relative, localPath;
        relative.setFromUtf8((dir.path + entry.name).c_str());
        if (!isUsable(entry, entry.isSafeLocally() && FileSys::combineInside(localRoot, relative, localPath))) continue;
        if (aborted() || !settleKind(entry)) return false;
        const StringBuffer name(entry.name);
        if (entry.kind == FtpEntry::File) {
          if (!m_filter.skipFile(name) && !downloadFile(dir, entry, listing.exactTimes, localPath, mode) &&
              !leaveOut(dir.path + entry.name))
            return false;
        } else if (m_recurse && !m_filter.skipDirectory(name)) {
          if (m_filter.m_createAllLocalDirs && !FileSys::ensureDirUtf8(localPath.getUtf8(), m_log) &&
              !leaveOut(dir.path + entry.name))
            return false;
          if (!enterLater(dir, entry)) return false;
        }
      }
      return true;
    });
  });
}

bool FtpTree::downloadFile(const Dir& dir, const FtpEntry& entry, bool exactTimes, const XString& localPath,
                           const TreeMode& mode) {
  const std::string path = dir.path + entry.name;
  FileStatus here;
  const bool exists = FileSys::status(localPath.getUtf8(), here);
  if (!exists && getLastError() != kErrorFileNotFound && getLastError() != kErrorPathNotFound)
    return refuse(getLastErrorText(), m_log);
  int64_t time = FtpEntry::kNoTime;
  const auto timeThere = [&] {
    return time == FtpEntry::kNoTime ? time = timeOf(entry, exactTimes, exists ? here.modified : 0) : time;
  };
  if (!mode.reason(exists, entry.size >= 0 && uint64_t(entry.size) != here.size,
                   [&] { return timeThere() > here.modified; }))
    return true;
  if (m_oldest != FtpEntry::kNoTime && timeThere() != FtpEntry::kNoTime && time < m_oldest) {
    m_log.LogInfo("Skipping because remote file on server is too old according to SetOldestDate.");
    m_log.LogData("remoteFile", path.c_str());
    return true;
  }
  timeThere();  // or the file would seem newer than the one that it was made from
  if (!m_ftp.connection()) return refuse("The connection to the FTP server is lost.", m_log);
  m_log.pushNullLogging(true);
  const bool ok = FileSys::ensureFileUtf8(localPath.getUtf8(), m_log) &&
                  m_ftp.downloadToFile(entry.inCommand(), localPath,
                                       {.isOneOfMany = true, .listedSize = entry.size, .time = time}, m_sp, m_log);
  m_log.popNullLogging();
  if (ok) m_moved.append(path).append("\r\n");
  return ok;
}

// ---- uploads ----

namespace {

class KeepAlive : public _qxTreeSizeCb {  // while the disk is searched
 public:
  KeepAlive(_qxFtp2& ftp, SocketParams& sp) : m_ftp(ftp), m_sp(sp) {}
  bool treeSizeCallback(LogBase& log) override { return m_ftp.keepAlive(m_sp, log); }

 private:
  _qxFtp2& m_ftp;
  SocketParams& m_sp;
};

}  // namespace

bool FtpTree::upload(const XString& localRoot, const TreeMode& mode) {
  FileStatus root;
  if (localRoot.isEmpty() || !FileSys::status(localRoot.getUtf8(), root) || root.kind != FileKind::Directory) {
    return refuse("Local root directory not accessible. Check to make sure the local directory exists.", "localRoot",
                  localRoot, m_log);
  }
  return fromStart([&] {
    if (m_sp.m_monitor) {
      KeepAlive keepAlive(m_ftp, m_sp);
      TreeSize total;
      if (!treeSize(localRoot.getUtf8(), m_recurse, m_filter, total, &keepAlive, m_sp.m_monitor->getProgressEvent(),
                    m_sp.m_monitor->m_heartbeatMs, m_log)) {
        return refuse("Failed to get summed size of directory tree.", m_log);
      }
      m_sp.m_monitor->progressReset(int64_t(total.bytes), m_log);
    }
    for (DirectoryWalk local(localRoot.getUtf8()); local.nextDirectory();) {
      if (!local.couldList()) {
        m_log.LogError("Failed to list the local directory.");
        if (!leaveOut(local.path())) return false;
        continue;
      }
      Dir dir;
      dir.path = local.path().substr(
          std::min(FileSys::joinName(nativePath(localRoot.getUtf8()), "").size(), local.path().size()));
      if (!dir.path.empty()) dir.path += '/';
      dir.depth = int(std::count(dir.path.begin(), dir.path.end(), '/'));
      if (dir.depth > PendingDirs::kMaxDepth) return refuse("The local directories are nested too deeply.", m_log);
      if ((!m_ftp.toServer(dir.path, dir.bytes, m_log) || !uploadDir(dir, local, mode)) && !leaveOut(local.path()))
        return false;
    }
    return true;
  });
}

// The directory may be one that the server lacks. A preview leaves it so.
bool FtpTree::makeAndEnter(const Dir& dir, bool& isThere, bool& isNew) {
  isThere = true;
  isNew = false;
  if (!dir.bytes.empty() && !m_previewOnly) {
    std::string path = m_start;
    if (!path.ends_with('/')) path += '/';
    path.append(dir.bytes, 0, dir.bytes.size() - 1);
    if (!m_ftp.command("MKD " + path, m_sp, m_log)) return false;
    isNew = m_ftp.m_lastReply.ok();
  }
  LogNull noLog;
  const bool entered = enter(dir);
  if (!entered && m_previewOnly && m_ftp.connection()) {
    isThere = false;
    return true;
  }
  return entered;
}

// Of an upload that broke off. One that has grown since it was listed is the work of another client, and so may be one
// that is empty.
bool FtpTree::removeRest(const FtpEntry& rest) {
  if (rest.size == 0) return true;
  int64_t size = 0;
  LogNull noLog;
  if (m_ftp.getSize(rest.inCommand(), size, m_sp, noLog) && size == rest.size)
    m_ftp.accepted("DELE " + rest.inCommand(), m_sp, noLog);
  return bool(m_ftp.connection());
}

bool FtpTree::uploadDir(const Dir& dir, DirectoryWalk& local, const TreeMode& mode) {
  bool isThere, isNew;
  if (!makeAndEnter(dir, isThere, isNew)) return false;
  FtpListing listing;
  // What is replaced keeps its owner and its rights, so it has to be known in any mode.
  if (isThere && !isNew && !m_ftp.fetchEntries(listing, _qxFtp2::For::Tree, m_sp, m_log)) return false;
  const auto keyOf = [&](std::string name) {
    if (listing.ignoresCase) std::transform(name.begin(), name.end(), name.begin(), asciiLower);
    return name;
  };
  // Also by their texts: an old name may be written in another charset, and is the same file.
  TextMap<const FtpEntry*> byBytes, byText;
  for (const FtpEntry& entry : listing.entries) {
    byBytes.emplace(keyOf(std::string(entry.sent())), &entry);
    byText.emplace(keyOf(entry.name), &entry);
  }

  // Some list a link as the file that it leads to. That is found out when one is replaced.
  std::optional<std::set<std::string, std::less<>>> links;
  const auto isLink = [&](std::string_view bytes) {
    if (!links) {
      FtpListing again;
      links.emplace();
      if (listing.exactTimes) m_ftp.fetchEntries(again, _qxFtp2::For::Deletion, m_sp, m_log);
      for (const FtpEntry& entry : again.entries)
        if (entry.kind == FtpEntry::Link) links->emplace(entry.sent());
    }
    return links->contains(bytes);
  };

  std::vector<const FtpEntry*> rests;
  for (const FtpEntry& entry : listing.entries)
    if (entry.kind == FtpEntry::File && isUnfinishedName(entry.sent())) rests.push_back(&entry);

  while (const DirectoryWalk::Entry* entry = local.nextEntry()) {
    if (aborted()) return false;
    const StringBuffer name(entry->name);
    if (isUnfinishedName(entry->name)) continue;
    if (entry->isDirectory()) {
      if (m_recurse && !m_filter.skipDirectory(name)) local.enterLater(*entry);
      continue;
    }
    if (m_filter.skipFile(name)) continue;
    const std::string path = dir.path + entry->name;
    std::string bytes;
    if (!m_ftp.toServer(entry->name, bytes, m_log)) {
      if (!leaveOut(path)) return false;
      continue;
    }
    auto found = byBytes.find(keyOf(bytes));
    if (found == byBytes.end()) found = byText.find(keyOf(entry->name));
    const FtpEntry* const there = found == byText.end() || found == byBytes.end() ? nullptr : found->second;
    if (there) bytes = there->sent();
    const FileStatus& here = entry->status;
    // A link stands for the file that it leads to, while the listing tells its own size and time.
    const bool leadsOn = there && there->kind == FtpEntry::Link;
    int64_t size = there ? there->size : -1;
    if (LogNull noLog; leadsOn && mode.otherSize) m_ftp.getSize(there->inCommand(), size, m_sp, noLog);
    const bool isMoved = mode.reason(there, size >= 0 && uint64_t(size) != here.size, [&] {
      return here.modified > timeOf(*there, listing.exactTimes && !leadsOn, here.modified);
    });
    if (!isMoved) {
      if (m_sp.m_monitor) m_sp.m_monitor->consumeProgressNoAbort(int64_t(here.size), m_log);
      continue;
    }
    if (!m_previewOnly) {
      XString localPath;
      localPath.setFromUtf8(local.fullPath(*entry).c_str());
      m_log.pushNullLogging(true);
      FtpEntry replaced = there ? *there : FtpEntry();
      if (there && isLink(bytes)) replaced.kind = FtpEntry::Link;
      const bool ok = m_ftp.uploadListed(localPath, ftpNameInCommand(bytes), there ? &replaced : nullptr, m_sp, m_log);
      m_log.popNullLogging();
      if (!ok) {
        if (!leaveOut(path)) return false;
        continue;
      }
      for (const FtpEntry* const rest : rests)
        if (_qxFtp2::isRestOf(bytes, rest->sent()) && !removeRest(*rest)) return false;
    }
    m_moved.append(path).append("\r\n");
  }
  return true;
}

// ---- deletions ----

bool FtpTree::deleteMissing(const XString& localRoot) {
  // With a mistyped root everything would be missing.
  FileStatus root;
  if (localRoot.isEmpty() || !FileSys::status(localRoot.getUtf8(), root) || root.kind != FileKind::Directory)
    return refuse("Failed to create local root", "localRoot", localRoot, m_log);
  const auto pathOf = [&](const std::string& relative) {
    return FileSys::joinName(nativePath(localRoot.getUtf8()), relative);
  };
  const auto isMissing = [&](const std::string& relative) {
    LogNull noLog;
    return FileSys::getPathKind(pathOf(relative).c_str(), noLog) == FileSys::kMissing;
  };
  return fromStart([&] {
    return walk(_qxFtp2::For::Tree, [&](const Dir& dir, FtpListing& listing) {
      for (FtpEntry& entry : listing.entries) {
        if (entry.kind == FtpEntry::Link || entry.kind == FtpEntry::Special) continue;
        if (!isUsable(entry, entry.isSafeLocally())) continue;
        if (aborted() || !settleKind(entry)) return false;
        const StringBuffer name(entry.name);
        if (entry.kind == FtpEntry::Directory) {
          if (m_filter.skipDirectory(name)) continue;
          // Behind a link to a disk that is not mounted nothing is missing.
          FileStatus here;
          const bool leadsNowhere = FileSys::status(pathOf(dir.path + entry.name).c_str(), here) && here.isLink &&
                                    here.kind != FileKind::Directory;
          if (leadsNowhere ? !leaveOut(dir.path + entry.name) : !enterLater(dir, entry)) return false;
          continue;
        }
        // A name in another charset may lie on the disk as it came.
        if (m_filter.skipFile(name) || !isMissing(dir.path + entry.name) ||
            !isMissing(dir.bytes + std::string(entry.sent()))) {
          continue;
        }
        const std::string path = dir.path + entry.name;
        if (m_sp.m_monitor) m_sp.m_monitor->progressInfo("syncDeleteRemoteFile", path.c_str());
        if (m_ftp.accepted("DELE " + entry.inCommand(), m_sp, m_log)) {
          ++m_numDeleted;
          m_moved.append(path).append("\r\n");
        } else if (!leaveOut(path))
          return false;
      }
      return true;
    });
  });
}

bool FtpTree::deleteAll() {
  return fromStart([&] {
    PendingDirs emptied;
    std::set<std::string> found;
    const bool ok = walk(_qxFtp2::For::Deletion, [&](const Dir& dir, FtpListing& listing) {
      for (const FtpEntry& entry : listing.entries) {
        if (!isUsable(entry, entry.isSafeInCommands())) continue;
        if (aborted()) return false;
        if (entry.kind == FtpEntry::Directory) {
          if (!found.insert(dir.path + entry.name).second) continue;  // listed once more
          if (!enterLater(dir, entry) || !emptied.add(below(dir, entry), m_log)) return false;
        } else if (m_ftp.accepted("DELE " + entry.inCommand(), m_sp, m_log)) {
          ++m_numDeleted;
        } else if (!leaveOut(dir.path + entry.name)) {
          // Where the listing doesn't tell, it may be a directory or a link to one. Never enter that.
          return false;
        }
      }
      return true;
    });
    if (!ok || !enter({})) return false;
    // Each stands behind the one that holds it.
    while (!emptied.isEmpty()) {
      const Dir dir = emptied.take();
      if (aborted()) return false;
      if (!m_ftp.accepted("RMD " + ftpNameInCommand(dir.bytes.substr(0, dir.bytes.size() - 1)), m_sp, m_log) &&
          !leaveOut(dir.path))
        return false;
    }
    return true;
  });
}

// ---- as XML ----

// No XML has control characters.
void FtpTree::toXmlText(const std::string& name, StringBuffer& out) {
  out.clear();
  for (const char c : name) uint8_t(c) < 0x20 || c == 0x7F ? out.append("\uFFFD") : out.appendChar(c);
  out.escapeXmlChars();
}

static void appendAttribute(const char* name, const std::string& value, StringBuffer& out) {
  StringBuffer text;
  FtpTree::toXmlText(value, text);
  out.append3(" ", name, "=\"");
  out.append(text.view());
  out.append("\"");
}

void FtpTree::entryToXml(const FtpEntry& entry, bool close, StringBuffer& out) {
  const bool isDirectory = entry.kind == FtpEntry::Directory;
  out.append(isDirectory ? "<dir" : "<file");
  appendAttribute("name", entry.name, out);
  if (!isDirectory) {
    if (entry.size >= 0) appendAttribute("size", std::to_string(entry.size), out);
    if (entry.modified != FtpEntry::kNoTime) {
      const std::string t = formatFtpTime(entry.modified);
      appendAttribute("modified",
                      t.substr(0, 4) + "-" + t.substr(4, 2) + "-" + t.substr(6, 2) + "T" + t.substr(8, 2) + ":" +
                          t.substr(10, 2) + ":" + t.substr(12, 2) + "Z",
                      out);
    }
  }
  out.append(isDirectory && !close ? ">" : "/>");
}

bool FtpTree::toXml(StringBuffer& out) {
  constexpr uint64_t kMaxSize = 4 * kLargeAnswer;
  TextMap<std::vector<FtpEntry>> content;  // of each directory
  uint64_t size = 0;
  const bool ok = fromStart([&] {
    return walk(_qxFtp2::For::Tree, [&](const Dir& dir, FtpListing& listing) {
      for (FtpEntry& entry : listing.entries) {
        size += sizeof entry + entry.name.size() + entry.bytes.size();
        if (size > kMaxSize) return refuse("There are too many files on the server.", m_log);
        if (!entry.isSafeInCommands()) continue;
        if (!settleKind(entry) || (entry.kind == FtpEntry::Directory && !enterLater(dir, entry))) return false;
      }
      content[dir.path] = std::move(listing.entries);
      return true;
    });
  });
  if (!ok) return false;
  struct Level {
    std::string path;
    size_t next = 0;
  };
  std::vector<Level> levels{{}};
  out.append("<dirTree>");
  while (!levels.empty()) {
    Level& level = levels.back();
    const auto& entries = content[level.path];
    if (level.next == entries.size()) {
      levels.pop_back();
      out.append(levels.empty() ? "</dirTree>" : "</dir>");
      continue;
    }
    const FtpEntry& entry = entries[level.next++];
    const bool isOpen = entry.kind == FtpEntry::Directory && entry.isSafeInCommands();
    entryToXml(entry, !isOpen, out);
    if (isOpen) levels.push_back({level.path + entry.name + "/"});
  }
  return true;
}

}  // namespace tolvane
