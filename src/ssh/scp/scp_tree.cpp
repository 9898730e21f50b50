#include "ssh/scp/scp_tree.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "io/data_source.h"
#include "io/file_list.h"
#include "io/partial_file.h"
#include "net/files/remote_name.h"

namespace tolvane {

using std::string_view;

constexpr int64_t kDirectoryCost = 100;  // in bytes, for the percentage
constexpr size_t kLongestPath = 8192;    // no system has longer ones, but a server can go deeper and deeper

bool ScpTree::isAborted() {
  if (!m_sp.abortCheck(m_log)) return false;
  m_sp.m_aborted = true;
  return true;
}

// Finding the total costs a walk through the tree.
bool ScpTree::needsTotal() const { return m_sp.m_monitor && m_sp.m_monitor->getProgressEvent()->wantsPercent(); }

void ScpTree::setTotal() {
  m_log.LogDataInt64("totalByteCount", m_numBytes);
  m_log.LogDataInt64("totalNumDirs", m_numDirs);
  if (m_sp.m_monitor) m_sp.m_monitor->progressReset(m_numDirs * kDirectoryCost + m_numBytes, m_log);
}

// --- Downloads ------------------------------------------------------------------------------------------------------

bool ScpTree::download(string_view remoteRoot, const XString& localRoot) {
  m_localRoot.copyFromX(localRoot);
  if (needsTotal()) {
    if (!traverseRemote(remoteRoot, Purpose::Count))
      return refuse("Failed to get total size of what needs to be downloaded.", m_log);
    setTotal();
  }
  return traverseRemote(remoteRoot, Purpose::Transfer);
}

bool ScpTree::traverseRemote(string_view remoteRoot, Purpose purpose) {
  const LogContextExitor context(m_log, "doRemoteTraverse");
  std::string command = "scp -rpf ";
  if (!m_appendPath(remoteRoot, command)) return refuse("The remote path can't be used.", m_log);
  ScpChannel channel(m_transport);
  if (!channel.run(command, m_sp, m_log)) return false;
  ScpProtocol scp(channel, m_sp, m_log);
  const bool ok = scp.sendReady() && receiveTree(scp, purpose);
  channel.logErrors(m_log);
  return ok || refuse("Consume recursive response failed.", m_log);
}

bool ScpTree::receiveTree(ScpProtocol& scp, Purpose purpose) {
  std::vector<std::string> directories;  // relative paths of those that we are in; the first is the root's
  for (;;) {
    ScpFileInfo entry;
    if (isAborted() || !scp.receiveFileInfo(entry)) return false;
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
    const bool isTarget = isRoot && purpose == Purpose::List;  // of an upload, whatever its name is
    const StringBuffer name(entry.name);
    const bool isNameUsed = purpose != Purpose::List && !(isRoot && entry.isDirectory);
    const bool isSafe = !isNameUsed || isRemoteFileName(entry.name);
    if (!isSafe) m_log.LogDataQP("unusableRemoteName", entry.name.data(), entry.name.size());
    if (!isRoot || !entry.isDirectory) entry.relativePath = (isRoot ? "" : directories.back()) + entry.name;
    if (entry.relativePath.size() > kLongestPath)
      return refuse("The server's directories are nested too deeply.", m_log);
    if (!entry.isDirectory) {
      if (!receiveFile(scp, entry, purpose, isSafe && !m_options.filter.skipFile(name))) return false;
      if (isRoot) return true;
    } else if (!isSafe || (!isTarget && m_options.filter.skipDirectory(name)) || (!isRoot && !m_options.recurse)) {
      if (!scp.sendSkip()) return false;
      if (isRoot) return true;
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

bool ScpTree::because(const char* why, const std::string& relativePath) const {
  if (!m_log.m_verboseLogging) return true;
  m_log.LogData("relativePath", relativePath.c_str());
  return m_log.LogInfo(why);
}

bool ScpTree::needToDownload(const ScpFileInfo& entry, const XString& localPath) const {
  const int32_t mode = m_options.mode;
  qxFileInfo file;
  const bool exists = file.loadFileInfo(localPath.getUtf8());
  if (entry.isDirectory) return !exists;
  if (mode == 0) return true;
  if (!exists) {
    return file.doesNotExist && (mode == 1 || mode == 2 || mode == 5 || mode == 6) &&
           because("because local file does not exist.", entry.relativePath);
  }
  if (mode == 1) return false;
  if (mode != 5 && entry.lastModified > file.lastWrite.seconds)
    return because("because remote file is newer.", entry.relativePath);
  return (mode == 5 || mode == 6) && uint64_t(entry.size) != file.size &&
         because("because remote file has a different size.", entry.relativePath);
}

bool ScpTree::receiveFile(ScpProtocol& scp, ScpFileInfo& entry, Purpose purpose, bool isUsable) {
  XString localPath;
  if (purpose == Purpose::List) {
    if (isUsable) m_remote[entry.relativePath] = entry;
    return scp.sendSkip();
  }
  if (!isUsable || !getLocalPath(entry, localPath) || !needToDownload(entry, localPath)) return scp.sendSkip();
  if (purpose == Purpose::Count) {
    constexpr int64_t kMost = INT64_MAX / 4;  // the server says how long its files are
    m_numBytes = std::min(m_numBytes, kMost) + std::min(entry.size, kMost);
    return scp.sendSkip();
  }
  const PartialFile partial(localPath);
  if (!scp.streamToFile(localPath, entry)) {
    partial.giveUp(m_options.mode == 1);
    m_log.LogDataX("localFilePath", localPath);
    return false;
  }
  syncedFiles += entry.relativePath + "\r\n";
  tell("scp-localfile-created", localPath.getUtf8());
  return true;
}

bool ScpTree::receiveDirectory(ScpProtocol& scp, const ScpFileInfo& entry, Purpose purpose) {
  XString localPath;
  if (purpose != Purpose::List && getLocalPath(entry, localPath) && needToDownload(entry, localPath)) {
    m_numDirs++;
    if (purpose == Purpose::Transfer) {
      if (!FileSys::ensureDirUtf8(localPath.getUtf8(), m_log)) {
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
  m_localRoot.copyFromX(localRoot);
  m_localRoot.replaceChar('\\', '/');
  std::string target(remoteRoot);
  std::replace(target.begin(), target.end(), '\\', '/');
  if (m_options.mode != 0 && !traverseRemote(target, Purpose::List))
    return refuse("Initial remote traverse to identify existing files failed.", m_log);
  if (needsTotal()) {
    if (!walkLocal(nullptr)) return refuse("local traverse to compute total cost failed.", m_log);
    setTotal();
  }
  std::string command = "scp -rpdt ";  // the target must be a directory, or each file would replace the one before
  if (!m_appendPath(target, command)) return refuse("The remote path can't be used.", m_log);
  ScpChannel channel(m_transport);
  if (!channel.run(command, m_sp, m_log)) return false;
  ScpProtocol scp(channel, m_sp, m_log);
  const bool ok = scp.readReadyResponse() && walkLocal(&scp);
  channel.logErrors(m_log);
  if (!ok) return false;
  channel.finish(m_sp, m_log);
  return true;
}

bool ScpTree::enter(std::string path, std::string relativePath, const FileStatus& status, std::vector<Level>& levels) {
  Level level{std::move(path), std::move(relativePath), status, {}, 0};
  if (!listDirectory(level.path.c_str(), level.entries))
    return refuse("Failed to open directory", "curLocalPath", level.path.c_str(), m_log);
  levels.push_back(std::move(level));
  return true;
}

bool ScpTree::walkLocal(ScpProtocol* scp) {
  std::vector<Level> levels;
  FileStatus status;
  const std::string root(m_localRoot.view());
  if (!fileStatus(root.c_str(), status) || !enter(root, "", status, levels))
    return refuse("Failed to open local root directory", m_log);
  while (!levels.empty()) {
    if (isAborted()) return refuse("Aborted by application callback", m_log);
    Level& level = levels.back();
    if (level.next == level.entries.size()) {
      if (scp && !scp->sendEndOfDirectory()) return false;
      if (scp && levels.size() > 1) tell("scp-localdir-leaving", level.path);
      levels.pop_back();
      continue;
    }
    const std::string name = level.entries[level.next++].name;
    const std::string path = FileSys::joinName(level.path, name), relativePath = level.relativePath + name;
    const StringBuffer nameText(name);
    if (!fileStatus(path.c_str(), status)) continue;  // a link that leads nowhere, or just deleted
    if (status.kind == FileKind::File) {
      if (m_options.filter.skipFile(nameText) || !needToUpload(relativePath, status)) continue;
      m_numBytes += int64_t(status.size);
      if (scp && !sendFile(*scp, path, name, relativePath)) return false;
    } else if (status.kind == FileKind::Directory && m_options.recurse && !m_options.filter.skipDirectory(nameText)) {
      // A link that leads back up would never end.
      if (std::any_of(levels.begin(), levels.end(),
                      [&](const Level& above) { return above.status.isSameFile(status); }))
        continue;
      m_numDirs++;
      if (scp) {
        tell("scp-localdir-entered", path);
        if (!scp->sendDirInfo(status.mode, name)) return false;
        if (m_sp.m_monitor) m_sp.m_monitor->consumeProgressNoAbort(kDirectoryCost, m_log);
      }
      if (!enter(path, relativePath + "/", status, levels)) return false;
    }
  }
  return true;
}

bool ScpTree::needToUpload(const std::string& relativePath, const FileStatus& file) const {
  const int32_t mode = m_options.mode;
  if (mode == 0) return true;
  const auto found = m_remote.find(relativePath);
  if (found == m_remote.end()) {
    return (mode == 1 || mode == 2 || mode == 4 || mode == 5) &&
           because("because remote file does not yet exist.", relativePath);
  }
  if (mode == 1) return false;
  if (mode != 4 && file.modified > found->second.lastModified)
    return because("because local file is newer.", relativePath);
  return (mode == 4 || mode == 5) && int64_t(file.size) != found->second.size &&
         because("because remote file has a different size.", relativePath);
}

bool ScpTree::sendFile(ScpProtocol& scp, const std::string& path, const std::string& name,
                       const std::string& relativePath) {
  XString localPath;
  localPath.setFromUtf8(path.c_str());
  FileDataSource source;
  ScpFileInfo entry;
  entry.name = name;
  if (!source.openDataSourceFile(localPath, m_log) || !openedFileInfo(source, m_options.permissions, entry, m_log)) {
    m_log.LogError("Unable to open local file..");
    tell("scp-localfile-cannot-open", path);
    return true;
  }
  if (!scp.sendFile(source, entry)) {
    tell("scp-localfile-upload-failed", path);
    return false;
  }
  syncedFiles += relativePath + "\r\n";
  tell("scp-localfile-uploaded", path);
  return true;
}

}  // namespace tolvane
