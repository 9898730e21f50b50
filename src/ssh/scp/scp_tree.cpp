/*
 * Mirrors a directory tree in either direction. A download runs one remote scp and answers the
 * entries that arrive with ready or skip; the same traversal, with every file skipped, lists the
 * server's files or adds up the total. An upload first lists the server unless its mode takes all
 * files, then walks the local tree depth first and sends it to a second scp. Meanwhile a remote
 * shell, if one can be had, moves finished files from a staging folder to their places. A failure
 * of one file clears m_isComplete and the walk goes on, but losing step with the server ends it.
 */
#include "ssh/scp/scp_tree.h"

#include <algorithm>
#include <set>

#include "core/log/refuse.h"
#include "io/data_source.h"
#include "io/file_sys.h"
#include "io/unfinished_name.h"
#include "net/files/remote_name.h"
#include "platform/system.h"

namespace tolvane {

using std::string_view;

constexpr int64_t kDirectoryCost = 100;  // in bytes, for the percentage
constexpr size_t kLongestPath = 8192;    // no system has longer ones, but a server can go deeper and deeper

bool ScpTree::isAborted() {
  if (!m_sp.abortCheck(m_log)) return false;
  m_sp.m_aborted = true;
  return true;
}

// True in every case, so that a caller can write leaveOut(...) && scp.isInStep() and go on where
// that is possible. The cleared m_isComplete makes the whole transfer fail in the end.
bool ScpTree::leaveOut(const std::string& relativePath, const char* why) {
  m_isComplete = false;
  m_log.LogError(why);
  m_log.LogData("notMoved", relativePath.c_str());
  return true;
}

// Finding the total costs a walk through the tree.
bool ScpTree::needsTotal() const { return m_sp.m_monitor && m_sp.m_monitor->getProgressEvent()->wantsPercent(); }

void ScpTree::setTotal() {
  m_log.LogDataInt64("totalByteCount", m_numBytes);
  m_log.LogDataInt64("totalNumDirs", m_numDirs);
  // For 3 directories and 5000 bytes the total is 5300. The transfer itself adds to the same
  // counters, so the total has to be handed over before it starts.
  if (m_sp.m_monitor) m_sp.m_monitor->progressReset(m_numDirs * kDirectoryCost + m_numBytes, m_log);
}

// --- Downloads ------------------------------------------------------------------------------------------------------

bool ScpTree::download(string_view remoteRoot, const XString& localRoot) {
  if (!TreeMode::forDownload(m_options.mode, m_mode, m_log)) return false;
  m_localRoot.copyFromX(localRoot);
  if (needsTotal()) {
    if (!traverseRemote(remoteRoot, Purpose::Count))
      return refuse("Failed to get total size of what needs to be downloaded.", m_log);
    setTotal();
  }
  m_isComplete = true;
  return traverseRemote(remoteRoot, Purpose::Transfer) && m_isComplete;
}

bool ScpTree::traverseRemote(string_view remoteRoot, Purpose purpose) {
  const LogContextExitor context(m_log, "doRemoteTraverse");
  // -f makes the remote program the source, which waits for a first ready byte before it sends
  // anything; -p makes it send the times.
  std::string command = "scp -rpf ";
  if (!appendPathWord(remoteRoot, m_options.codePage, command, m_log))
    return refuse("The remote path can't be used.", m_log);
  ScpChannel channel(m_transport);
  if (!channel.run(command, m_sp, m_log)) return false;
  ScpProtocol scp(channel, m_options.codePage, m_sp, m_log);
  const bool ok = scp.sendReady() && receiveTree(scp, purpose);
  channel.logErrors(m_log);
  return ok || refuse("Consume recursive response failed.", m_log);
}

// "scp: /home/joe/a.txt: Permission denied"
static string_view nameInComplaint(string_view text) {
  // Cuts off the reason after the last colon, then all up to the last slash. Without a slash rfind
  // gives npos, and npos + 1 is 0, so the whole text stays.
  text = text.substr(0, text.rfind(": "));
  return text.substr(text.rfind('/') + 1);
}

// The stack follows the server: a directory that is answered with ready is pushed, and its end
// line pops it. With "" and "a/" on it, a file b.txt gets the relative path "a/b.txt". The loop
// ends when the root is popped, or after one file if the root is a file.
bool ScpTree::receiveTree(ScpProtocol& scp, Purpose purpose) {
  std::vector<std::string> directories;  // relative paths of those that we are in; the first is the root's
  for (;;) {
    ScpFileInfo entry;
    if (isAborted() || !scp.receiveFileInfo(entry)) return false;
    if (!entry.complaint.empty()) {
      // During the listing the name is kept in m_hidden: the file may exist, and an upload must
      // not take it for missing.
      const std::string directory = directories.empty() ? "" : directories.back();
      const std::string complaint = decodeRemoteName(entry.complaint, m_options.codePage);
      // A link that leads nowhere is no file.
      if (purpose == Purpose::List && complaint.find("No such file") == complaint.npos)
        m_hidden.insert(directory + std::string(nameInComplaint(complaint)));
      leaveOut(directory, complaint.c_str());
      continue;
    }
    if (entry.isEndOfDirectory) {
      if (directories.empty()) {
        scp.abortRemainder();
        return refuse("unexpected empty dir stack.", m_log);
      }
      directories.pop_back();
      if (!scp.sendReady()) return false;
      if (directories.empty()) return true;
      continue;
    }
    const bool isRoot = directories.empty();
    const StringBuffer name(entry.name);
    // A listing uses names only as keys for comparison, and the root directory gets the local
    // root's name, so neither has to be fit for the local file system.
    const bool isNameUsed = purpose != Purpose::List && !(isRoot && entry.isDirectory);
    const bool isSafe = !isNameUsed || isRemoteFileName(entry.name);
    if (!isSafe) {
      m_log.LogDataQP("unusableRemoteName", entry.name.data(), entry.name.size());
      leaveOut(entry.name, "A file on the server has a name that can't be used here.");
    }
    if (!isRoot || !entry.isDirectory) entry.relativePath = (isRoot ? "" : directories.back()) + entry.name;
    if (entry.relativePath.size() > kLongestPath)
      return refuse("The server's directories are nested too deeply.", m_log);
    if (!entry.isDirectory) {
      const bool isUsable = isSafe && !m_options.filter.skipFile(name) && !isUnfinishedName(entry.name);
      if (!receiveFile(scp, entry, purpose, isUsable)) return false;
      if (isRoot) return true;
    } else if (!isRoot && (!isSafe || !m_options.recurse || m_options.filter.skipDirectory(name) ||
                           isUnfinishedName(entry.name))) {  // the root is taken whatever its name is
      // After a skip the server sends neither contents nor an end line for this directory, so
      // nothing is pushed.
      if (!scp.sendSkip()) return false;
    } else {
      if (!receiveDirectory(scp, entry, purpose)) return false;
      directories.push_back(isRoot ? "" : entry.relativePath + "/");
    }
  }
}

bool ScpTree::getLocalPath(const ScpFileInfo& entry, XString& out) const {
  if (entry.relativePath.empty()) return out.copyFromX(m_localRoot);
  XString relative;
  return relative.setFromUtf8(entry.relativePath.c_str()) && FileSys::combineInside(m_localRoot, relative, out);
}

// A directory is needed only if it is missing. For a file, no reason from m_mode means that it
// stays as it is.
bool ScpTree::needToDownload(const ScpFileInfo& entry, const XString& localPath) const {
  FileStatus here;
  const bool exists = FileSys::status(localPath.getUtf8(), here);
  if (entry.isDirectory) return !exists;
  const char* const why =
      m_mode.reason(exists, uint64_t(entry.size) != here.size, [&] { return entry.lastModified > here.modified; });
  if (why && m_log.m_verboseLogging) m_log.LogData(why, entry.relativePath.c_str());
  return why;
}

bool ScpTree::receiveFile(ScpProtocol& scp, ScpFileInfo& entry, Purpose purpose, bool isUsable) {
  XString localPath;
  if (purpose == Purpose::List) {
    if (isUsable) m_remote[entry.relativePath] = entry;
    return scp.sendSkip();
  }
  if (!isUsable || !getLocalPath(entry, localPath) || !needToDownload(entry, localPath)) return scp.sendSkip();
  if (purpose == Purpose::Count) {
    // Both terms are capped, so the sum is at most INT64_MAX / 2 and can't overflow, whatever
    // sizes are claimed.
    constexpr int64_t kMost = INT64_MAX / 4;  // the server says how long its files are
    m_numBytes = std::min(m_numBytes, kMost) + std::min(entry.size, kMost);
    return scp.sendSkip();
  }
  if (!scp.streamToFile(localPath, entry))
    return leaveOut(entry.relativePath, "Failed to download a file.") && scp.isInStep();
  syncedFiles += entry.relativePath + "\r\n";
  tell("scp-localfile-created", localPath.getUtf8());
  return true;
}

bool ScpTree::receiveDirectory(ScpProtocol& scp, const ScpFileInfo& entry, Purpose purpose) {
  XString localPath;
  if (purpose != Purpose::List && getLocalPath(entry, localPath) && needToDownload(entry, localPath)) {
    m_numDirs++;
    if (purpose == Purpose::Transfer) {
      // The owner's rights are added so that files can be written into it: 0555 becomes 0755.
      const uint32_t mode = (entry.permissions & 0777) | 0700;
      if (!makeDirectory(nativePath(localPath.getUtf8()).c_str(), mode) &&
          !FileSys::ensureDirUtf8(localPath.getUtf8(), m_log)) {
        scp.abortRemainder();
        return refuse("Failed to create local directory.", m_log);
      }
      tell("scp-localdir-created", localPath.getUtf8());
      if (m_sp.m_monitor) m_sp.m_monitor->consumeProgressNoAbort(kDirectoryCost, m_log);
    }
  }
  return scp.sendReady();
}

// --- Uploads --------------------------------------------------------------------------------------------------------

bool ScpTree::upload(const XString& localRoot, string_view remoteRoot) {
  if (!TreeMode::forUpload(m_options.mode, m_mode, m_log)) return false;
  m_localRoot.copyFromX(localRoot);
  m_localRoot.replaceChar('\\', '/');
  std::string target(remoteRoot);
  std::replace(target.begin(), target.end(), '\\', '/');
  m_target = target.ends_with('/') ? target : target + "/";
  // The listing fills m_remote and m_hidden, which the walk compares with. A mode that takes all
  // files has nothing to compare.
  if (!m_mode.all && !traverseRemote(target, Purpose::List))
    return refuse("Initial remote traverse to identify existing files failed.", m_log);
  if (needsTotal()) {
    if (!walkLocal(nullptr)) return refuse("local traverse to compute total cost failed.", m_log);
    setTotal();
  }
  m_isComplete = true;
  openShell();
  std::string command = "scp -rpdt ";  // the target must be a directory, or each file would replace the one before
  if (!appendPathWord(target, m_options.codePage, command, m_log))
    return refuse("The remote path can't be used.", m_log);
  bool ok = false;
  {
    ScpChannel channel(m_transport);
    if (!channel.run(command, m_sp, m_log)) return false;
    ScpProtocol scp(channel, m_options.codePage, m_sp, m_log);
    ok = scp.readReadyResponse() && walkLocal(&scp);
    channel.logErrors(m_log);
    if (ok) channel.finish(m_sp, m_log);
  }
  // placeStaged stands first so that files which arrived before a failure can still get their
  // places. After a complete walk nothing is staged any more and it returns true at once.
  return placeStaged() && ok && m_isComplete;
}

// --- What is on its way ---------------------------------------------------------------------------------------------

// A file that belongs to somebody else keeps its owner, and a link leads where it led: they get only the content.
constexpr char kPlace[] = R"(s=
trap '[ -z "$s" ] || rm -rf "$s"' 0
place() {
d=$1; replaces=; shift
for f; do [ -e "$d$f" ] || [ -L "$d$f" ] || continue
replaces=1
if [ -L "$d$f" ] || [ ! -O "$d$f" ]
then cat "$s/$f" >"$d$f" && { touch -r "$s/$f" "$d$f"; rm -f "$s/$f"; }; fi; done
[ -z "$replaces" ] || keepRights "$@"
n=$#; while [ $n -gt 0 ]; do [ -e "$s/$1" ] && set -- "$@" "$s/$1"; shift; n=$((n-1)); done
[ $# = 0 ] || mv -f "$@" "$d"
for f; do [ -e "$f" ] && printf '%s\n' "${f##*/}"; done
rm -rf "$s"; s=
for f in "$d".tolvane.*unfinished; do
[ -d "$f" ] && n=$(find "$f" -mmin -60 2>/dev/null) && [ -z "$n" ] && rm -rf "$f"; done
printf '/\n'; }
printf 'ready\n'
)";

// What is replaced keeps its rights, and few processes see to that, however many files there are.
constexpr char kKeepRights[] = R"(keepRights() {
(cd "$d" && stat -c %a/%n -- "$@") 2>/dev/null | sort | { m=; set --
while IFS=/ read -r r f; do [ "$r" = "$m" ] || { [ $# = 0 ] || chmod "$m" "$@"; m=$r; set --; }
[ -f "$s/$f" ] && set -- "$@" "$s/$f"; done
[ $# = 0 ] || chmod "$m" "$@"; }; }
)";

void ScpTree::openShell() {
  m_shell = std::make_unique<ScpChannel>(m_transport);
  LogNull quiet;
  std::string answer;
  // place takes a directory and file names, moves those files there from $s and prints the names
  // that are still in $s, then a line with "/". With permissions given, keepRights does nothing,
  // or the rights of replaced files would override them.
  const std::string script = (m_options.permissions ? "keepRights() { :; }\n" : kKeepRights) + std::string(kPlace);
  // The first line must be exactly "ready". A server without sh, or one whose login prints
  // something first, gets no staging.
  if (!m_shell->run("sh", m_sp, quiet) || !m_shell->send(script, m_sp, quiet) ||
      !m_shell->readLine(answer, m_sp, quiet) || answer != "ready")
    m_shell.reset();  // then files are written in their places
}

// Does its work at the first file of a batch; later calls return at once. The shell learns the
// folder's name before scp creates it, so there is no moment at which its trap would miss the
// folder.
bool ScpTree::beginStaging(ScpProtocol& scp, const std::string& directory) {
  if (m_isStaging || !m_shell) return true;
  m_stagedIn = directory;
  // The shell removes the folder also when the call breaks off.
  std::string command = "s=";
  if (!appendPathWord(m_target + directory + m_options.staging, m_options.codePage, command, m_log) ||
      !m_shell->send(command + "\n", m_sp, m_log))
    return false;
  // From here the scp on the server is inside the staging folder, and files land there. If it
  // refuses the folder, the shell is given up, and this and later files are written directly.
  m_isStaging = scp.sendDirInfo(0700, m_options.staging);
  if (!m_isStaging) m_shell.reset();
  return scp.isInStep();
}

// The order counts: the end line brings scp back to the real directory before place removes the
// folder.
bool ScpTree::endStaging(ScpProtocol& scp) { return !m_isStaging || (scp.sendEndOfDirectory() && placeStaged()); }

// The beginning of a file that found no room would leave none for the others.
bool ScpTree::removeStaged(const std::string& name) {
  std::string command = "rm -f \"$s\"/", answer;
  if (!m_isStaging || !appendPathWord(name, m_options.codePage, command, m_log)) return true;  // then it was never sent
  // The printf gives an answer to wait for, so the removal is over before the next file is sent.
  return m_shell->send(command + "\nprintf '/\\n'\n", m_sp, m_log) && m_shell->readLine(answer, m_sp, m_log);
}

bool ScpTree::placeStaged() {
  if (!std::exchange(m_isStaging, false)) return true;
  const std::vector<std::string> names = std::move(m_staged);
  m_staged.clear();
  std::string command = "place ", answer;
  bool ok = appendPathWord(m_target + m_stagedIn, m_options.codePage, command, m_log);
  for (const std::string& name : names) {
    command += ' ';
    ok = ok && appendPathWord(name, m_options.codePage, command, m_log);
  }
  ok = ok && m_shell->send(command + "\n", m_sp, m_log);
  std::set<std::string> left;
  // For a.txt and b.txt, the answers "b.txt" and "/" mean that a.txt was placed and b.txt was not.
  // A file name can't contain a slash, so "/" can't be confused with one.
  while (ok && answer != "/") {
    ok = m_shell->readLine(answer, m_sp, m_log);
    left.insert(decodeRemoteName(answer, m_options.codePage));
  }
  m_shell->logErrors(m_log);
  // If the answer breaks off, it is unknown which files were placed, and all count as left out.
  for (const std::string& name : names) {
    if (ok && !left.contains(name))
      syncedFiles += m_stagedIn + name + "\r\n";
    else
      leaveOut(m_stagedIn + name, "The file did not get its place.");
  }
  return ok;
}

// --- The local tree -------------------------------------------------------------------------------------------------

bool ScpTree::enter(std::string path, std::string relativePath, const FileStatus& status, std::vector<Level>& levels) {
  Level level{std::move(path), std::move(relativePath), status, {}, 0};
  if (!listDirectory(level.path.c_str(), level.entries)) {
    if (levels.empty()) return refuse("Failed to open directory", "curLocalPath", level.path.c_str(), m_log);
    // The level is pushed with no entries all the same: in an upload the server has already
    // entered this directory and needs its end line.
    leaveOut(level.relativePath, "Failed to open a local directory.");
  }
  levels.push_back(std::move(level));
  return true;
}

// Without scp it only counts. Each level handles its files first and sets its directories aside,
// because a staging folder is open for one directory at a time. If a and c are directories, the
// entries a, b.txt, c are taken in the order b.txt, a, c.
bool ScpTree::walkLocal(ScpProtocol* scp) {
  std::vector<Level> levels;
  FileStatus status;
  const std::string root(m_localRoot.view());
  if (!fileStatus(root.c_str(), status) || !enter(root, "", status, levels))
    return refuse("Failed to open local root directory", m_log);
  while (!levels.empty()) {
    if (isAborted()) return refuse("Aborted by application callback", m_log);
    // enter adds to levels and may move them, so level and entry must not be used after it.
    Level& level = levels.back();
    if (level.next == level.entries.size() && !level.directories.empty()) {
      // The staging folder has to be left first, or the subdirectories would be created inside it.
      if (scp && !endStaging(*scp)) return false;
      level.entries = std::exchange(level.directories, {});
      level.next = 0;
      level.areDirectories = true;
    }
    if (level.next == level.entries.size()) {
      if (scp && (!endStaging(*scp) || !scp->sendEndOfDirectory())) return false;
      if (scp && levels.size() > 1) tell("scp-localdir-leaving", level.path);
      levels.pop_back();
      continue;
    }
    const DirectoryEntry& entry = level.entries[level.next++];
    const std::string name = entry.name;
    const std::string path = FileSys::joinName(level.path, name), relativePath = level.relativePath + name;
    const StringBuffer nameText(name);
    if (!fileStatus(path.c_str(), status)) continue;  // a link that leads nowhere, or just deleted
    if (status.kind == FileKind::File) {
      if (m_options.filter.skipFile(nameText) || isUnfinishedName(name) || !needToUpload(relativePath, status))
        continue;
      // The listing got a complaint instead of this file, so it looks missing though it may be
      // there, and sending it could replace something that was never compared.
      if (isHidden(relativePath)) {
        if (scp) leaveOut(relativePath, "The server has a file of this name that can't be compared.");
        continue;
      }
      m_numBytes += int64_t(status.size);
      if (scp && !sendFile(*scp, path, name, level.relativePath)) return false;
    } else if (status.kind == FileKind::Directory && !level.areDirectories) {
      level.directories.push_back(entry);
    } else if (status.kind == FileKind::Directory && m_options.recurse && !m_options.filter.skipDirectory(nameText) &&
               !isUnfinishedName(name)) {
      // A link that leads back up would never end.
      if (std::any_of(levels.begin(), levels.end(),
                      [&](const Level& above) { return above.status.isSameFile(status); }))
        continue;
      m_numDirs++;
      if (scp) {
        tell("scp-localdir-entered", path);
        // Another client may make it between the server's look and its own attempt. The second look finds it.
        const auto isTaken = [&] { return scp->sendDirInfo(status.mode, name); };
        if (!isTaken() && !(scp->isInStep() && isTaken())) {
          leaveOut(relativePath, "The server takes no such directory.");
          if (!scp->isInStep()) return false;
          continue;
        }
        if (m_sp.m_monitor) m_sp.m_monitor->consumeProgressNoAbort(kDirectoryCost, m_log);
      }
      if (!enter(path, relativePath + "/", status, levels)) return false;
    }
  }
  return true;
}

// A hidden directory hides what is below it: for "a/b/c.txt" the names "a/b/c.txt", "a/b" and "a"
// are looked up in turn.
bool ScpTree::isHidden(string_view relativePath) const {
  while (!m_hidden.contains(relativePath)) {
    const size_t slash = relativePath.rfind('/');
    if (slash == relativePath.npos) return false;
    relativePath = relativePath.substr(0, slash);
  }
  return true;
}

bool ScpTree::needToUpload(const std::string& relativePath, const FileStatus& file) const {
  const auto found = m_remote.find(relativePath);
  const bool exists = found != m_remote.end();
  const char* const why = m_mode.reason(exists, exists && int64_t(file.size) != found->second.size,
                                        [&] { return file.modified > found->second.lastModified; });
  if (why && m_log.m_verboseLogging) m_log.LogData(why, relativePath.c_str());
  return why;
}

bool ScpTree::sendFile(ScpProtocol& scp, const std::string& path, const std::string& name,
                       const std::string& directory) {
  // The limit keeps the argument list short that place gives to mv: 1200 files in a directory go
  // as 500, 500 and 200.
  constexpr size_t kMostStaged = 500;
  XString localPath;
  localPath.setFromUtf8(path.c_str());
  FileDataSource source;
  ScpFileInfo entry;
  entry.name = name;
  // The file is opened before the staging begins, so one that can't be read sends nothing to the
  // server.
  if (!source.openDataSourceFile(localPath, m_log) || !openedFileInfo(source, m_options.permissions, entry, m_log)) {
    tell("scp-localfile-cannot-open", path);
    return leaveOut(directory + name, "Unable to open local file..");
  }
  if (!beginStaging(scp, directory)) return false;
  if (!scp.sendFile(source, entry)) {
    tell("scp-localfile-upload-failed", path);
    return leaveOut(directory + name, "Failed to upload a file.") && scp.isInStep() && removeStaged(name);
  }
  tell("scp-localfile-uploaded", path);
  // Only a file written straight to its place is done at this point; a staged one enters
  // syncedFiles when placeStaged has its confirmation.
  if (!m_isStaging) {
    syncedFiles += directory + name + "\r\n";
    return true;
  }
  m_staged.push_back(name);
  return m_staged.size() < kMostStaged || endStaging(scp);
}

}  // namespace tolvane
