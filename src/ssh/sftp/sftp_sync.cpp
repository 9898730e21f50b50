#include "ssh/sftp/sftp_sync.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "io/file_list.h"
#include "io/partial_file.h"
#include "net/files/remote_name.h"

namespace tolvane {

using std::string_view;

constexpr int32_t kDeleteRemote = 99;
constexpr size_t kTogether = 32;

static std::string withSlash(string_view path) {
  return path.empty() || path.ends_with('/') ? std::string(path) : std::string(path) + "/";
}

bool SftpSync::setRemoteRoot(string_view root) {
  std::string text(root);
  std::replace(text.begin(), text.end(), '\\', '/');
  return m_client.toServer(withSlash(text), m_remoteRoot, m_log);
}

bool SftpSync::isAborted() {
  if (!m_sp.abortCheck(m_log)) return false;
  m_sp.m_aborted = true;
  return true;
}

// --- Downloads ------------------------------------------------------------------------------------------------------

bool SftpSync::download(string_view remoteRoot, const XString& localRoot) {
  const char* const text = m_options.mode == 0   ? "mode 0: Download all files."
                           : m_options.mode == 1 ? "mode 1: Download only missing files."
                           : m_options.mode == 2 ? "mode 2: Download missing and newer files."
                           : m_options.mode == 3 ? "mode 3: Download only newer (already existing) files."
                           : m_options.mode == 5 ? "mode 5: Download missing or files with size differences."
                           : m_options.mode == 6 ? "mode 6: Download missing, newer, or files with size differences."
                           : m_options.mode == kDeleteRemote
                               ? "mode 99: Do not download files, but instead delete remote files that do not exist "
                                 "locally."
                               : nullptr;
  if (!text) return refuse("Not a valid mode", m_log);
  m_log.LogInfo(text);
  m_localRoot.copyFromX(localRoot);
  m_localRoot.replaceChar('\\', '/');
  if (!setRemoteRoot(remoteRoot)) return false;
  m_log.LogDataBracketed("localBaseDir", m_localRoot.getUtf8());
  m_log.LogDataBracketed("remoteBaseDir", m_remoteRoot.c_str());
  m_log.LogDataBool("recursiveDescend", m_options.recurse);
  if (m_options.mode == kDeleteRemote) {
    // A local folder that is not there, such as a disk that is not mounted, does not ask for an empty server.
    bool failed = false;
    if (!FileSys::IsExistingDirectory(m_localRoot, failed, &m_log))
      return refuse("The local root directory does not exist.", m_log);
  } else if (!FileSys::ensureDirUtf8(m_localRoot.getUtf8(), m_log)) {
    return refuse("Failed to create local root directory.", m_log);
  }
  bool ok = m_directories.add({}, m_log);
  while (ok && !m_directories.isEmpty()) ok = downloadDirectory(m_directories.take());
  return ok;
}

bool SftpSync::downloadDirectory(const RemoteDir& directory) {
  const std::string remotePath = m_remoteRoot + directory.bytes;
  tell("syncRemoteDir", remotePath);
  std::string handle;
  std::vector<SftpEntry> entries;
  if (!m_client.openDir(true, remotePath, handle, m_sp, m_log))
    return refuse("Failed to open the remote directory.", "remoteDir", remotePath.c_str(), m_log);
  if (!m_client.readDir(true, handle, entries, m_sp, m_log))
    return refuse("Failed to read the remote directory.", "remoteDir", remotePath.c_str(), m_log);
  if (!m_client.sftpCloseHandle(true, handle, m_sp, m_log))
    return refuse("Failed to close remote directory handle.", m_log);
  return std::all_of(entries.begin(), entries.end(),
                     [&](const SftpEntry& entry) { return !isAborted() && downloadEntry(entry, directory); }) &&
         downloadWaiting();
}

bool SftpSync::downloadFile(SftpClient::ListedFile&& file, const SFtpFileAttr& listed) {
  if (m_client.isSmall(listed)) {
    m_waiting.push_back(std::move(file));
    return m_waiting.size() < kTogether || downloadWaiting();
  }
  XString localPath;
  localPath.setFromUtf8(file.localPath.c_str());
  const PartialFile partial(localPath);
  if (!m_client.downloadFileByName(true, file.remotePath, localPath, false, m_sp, m_log)) {
    partial.giveUp(m_options.mode == 1);
    return refuse("Failed to download a file.", "remotePath", file.remotePath.c_str(), m_log);
  }
  count(file.relativePath);
  return true;
}

bool SftpSync::downloadWaiting() {
  const std::vector<SftpClient::ListedFile> files = std::move(m_waiting);
  m_waiting.clear();
  const auto whenDone = [this](const SftpClient::ListedFile& file) { count(file.relativePath); };
  return files.empty() || m_client.downloadSmallFiles(files, whenDone, m_sp, m_log) ||
         refuse("Failed to download files.", m_log);
}

bool SftpSync::isWanted(const SftpEntry& entry, bool exists, uint64_t localSize, int64_t localTime,
                        const char*& why) const {
  const int32_t mode = m_options.mode;
  if (mode == 0) {
    why = "syncDownload.all";
    return true;
  }
  if (!exists) {
    why = "syncDownload.nonExist";
    return mode != 3;
  }
  if (mode == 1) return false;
  if ((mode == 5 || mode == 6) && entry.attr.size != localSize) {
    why = "syncDownload.sizeDiff";
    return true;
  }
  why = "syncDownload.newer";
  return mode != 5 && entry.attr.modifyTime.seconds > localTime;
}

bool SftpSync::downloadEntry(const SftpEntry& entry, const RemoteDir& directory) {
  constexpr uint32_t kSparse = 0x80;
  const bool isDirectory = entry.attr.fileType == kSftpDirectory;
  if (entry.name == "." || entry.name == ".." || (entry.attr.attribBits & kSparse) ||
      (!isDirectory && entry.attr.fileType != kSftpRegular))
    return true;
  const std::string relativePath = directory.path + entry.name;
  XString relative, local;
  relative.setFromUtf8(relativePath.c_str());
  if (!isRemoteFileName(entry.name) || !FileSys::combineInside(m_localRoot, relative, local)) {
    m_log.LogDataQP("unusableRemoteName", entry.name.data(), entry.name.size());
    return true;
  }
  const StringBuffer name(entry.name);
  if (isDirectory ? m_options.filter.skipDirectory(name) : m_options.filter.skipFile(name)) return true;

  const std::string remoteName = directory.bytes + entry.bytes, remotePath = m_remoteRoot + remoteName;
  qxFileInfo file;
  const bool exists = file.loadFileInfo(local.getUtf8());
  if (!exists && !file.doesNotExist) return file.loadFileInfo(local.getUtf8(), &m_log) || true;  // logs the reason
  if (isDirectory) {
    if (m_options.recurse && !m_directories.add({relativePath + "/", remoteName + "/", directory.depth + 1}, m_log))
      return false;
    if (exists || !m_options.createAllLocalDirs || m_options.mode == kDeleteRemote) return true;
    tell("syncCreateLocalDir", local.getUtf8());
    if (!FileSys::ensureDirUtf8(local.getUtf8(), m_log)) return refuse("Failed to create local directory.", m_log);
    count(relativePath + "/");
    return true;
  }
  if (m_options.mode == kDeleteRemote) {
    if (exists) return true;
    tell("syncDeleteRemoteFile", remotePath);
    if (!m_client.removeFile(remotePath, true, m_sp, m_log)) return false;
    count(relativePath);
    return true;
  }
  const char* why = nullptr;
  if (!isWanted(entry, exists, file.size, file.lastWrite.seconds, why)) return true;
  tell(why, remotePath);
  if (m_log.m_verboseLogging) m_log.LogData(why, remotePath.c_str());
  if (!exists && !FileSys::ensureFileUtf8(local.getUtf8(), m_log))
    return refuse("Failed to create local directory.", m_log);
  return downloadFile({remotePath, std::string(local.view()), relativePath}, entry.attr);
}

// --- Uploads --------------------------------------------------------------------------------------------------------

bool SftpSync::upload(const XString& localRoot, string_view remoteRoot) {
  static constexpr const char* modes[] = {"mode 0: Upload all files.",
                                          "mode 1: Upload only missing files.",
                                          "mode 2: Upload missing and newer files.",
                                          "mode 3: Upload only newer (already existing) files.",
                                          "mode 4: Upload missing or files with size differences.",
                                          "mode 5: Upload missing, newer, or files with size differences."};
  if (m_options.mode >= 0 && m_options.mode <= 5) m_log.LogInfo(modes[m_options.mode]);
  m_localRoot.copyFromX(localRoot);
  m_localRoot.replaceChar('\\', '/');
  if (!setRemoteRoot(remoteRoot)) return false;
  m_log.LogDataBracketed("localBaseDir", m_localRoot.getUtf8());
  m_log.LogDataBracketed("remoteBaseDir", m_remoteRoot.c_str());
  m_log.LogDataLong("syncMode", m_options.mode);
  m_log.LogDataBool("recursiveDescend", m_options.recurse);
  bool failed = false;
  if (!FileSys::IsExistingDirectory(m_localRoot, failed, &m_log))
    return refuse("Local root directory not accessible. Check to make sure the local directory exists.", m_log);
  std::string handle;
  if (!m_client.openDir(true, m_remoteRoot, handle, m_sp, m_log))
    return refuse("The remote base directory does not exist.", m_log);
  if (!m_client.sftpCloseHandle(true, handle, m_sp, m_log)) {
    return refuse("Failed to close directory handle after test to determine remote base directory existence.", m_log);
  }
  if (m_sp.m_monitor && m_sp.m_monitor->getProgressEvent()->wantsPercent()) {
    TreeSize size;
    if (treeSize(m_localRoot.getUtf8(), m_options.recurse, m_options.filter, size, nullptr,
                 m_sp.m_monitor->getProgressEvent(), m_sp.m_monitor->m_heartbeatMs, m_log)) {
      m_sp.m_monitor->progressReset(int64_t(size.bytes), m_log);
      m_log.LogDataUint32("fileCount", size.numFiles);
      m_log.LogDataUint32("dirCount", size.numDirs);
      m_log.LogDataInt64("totalSizeInBytes", int64_t(size.bytes));
      m_log.LogInfo("This is the total size if all files are uploaded.");
    } else if (size.aborted) {
      return refuse("Aborted by application", m_log);
    } else {
      m_log.LogError("Failed to get summed size of directory tree.");
      m_log.LogInfo("Continuing without percent-done callbacks.");
    }
  }

  bool isEmpty = true;
  DirectoryWalk walk(m_localRoot.getUtf8(), 64);
  while (walk.nextDirectory()) {
    if (!walk.couldList()) return refuse("Failed to open directory", "localDir", walk.path().c_str(), m_log);
    while (const DirectoryWalk::Entry* const entry = walk.nextEntry()) {
      if (isAborted()) return refuse("Aborted by application", m_log);
      isEmpty = false;
      const std::string relativePath = walk.relativePath(*entry);
      if (!entry->isDirectory()) {
        if (m_options.filter.skipFile(StringBuffer(entry->name))) continue;
        m_found.push_back({walk.fullPath(*entry), relativePath, entry->status});
        if (m_found.size() == kTogether && !uploadFound()) return false;
      } else if (m_options.recurse) {
        std::string remotePath;
        if (!remotePathOf(relativePath, remotePath)) return false;
        if (m_client.createDir(remotePath, true, m_sp, m_log)) {
          tell("createdRemoteDir", remotePath);
          count(relativePath);
        } else if (!m_client.isReady()) {
          return false;
        }
        walk.enterLater(*entry);
      }
    }
  }
  if (isEmpty) m_log.LogInfo("The local base directory is empty.  There is nothing to upload.");
  return uploadFound() && uploadWaiting();
}

bool SftpSync::remotePathOf(const std::string& relativePath, std::string& out) {
  if (!m_client.toServer(relativePath, out, m_log))
    return refuse("Failed to upload a file.", "localPath", relativePath.c_str(), m_log);
  out.insert(0, m_remoteRoot);
  return true;
}

bool SftpSync::uploadFound() {
  const std::vector<LocalFile> files = std::move(m_found);
  m_found.clear();
  std::vector<std::string> paths(files.size());
  for (size_t i = 0; i < files.size(); i++)
    if (!remotePathOf(files[i].relativePath, paths[i])) return false;
  std::vector<std::optional<SFtpFileAttr>> there(files.size());
  if (m_options.mode != 0 && !m_client.fetchTogether(paths, there, m_sp, m_log)) return false;
  for (size_t i = 0; i < files.size(); i++) {
    if (isAborted()) return refuse("Aborted by application", m_log);
    if (!uploadEntry(files[i], paths[i], there[i])) return false;
  }
  return true;
}

bool SftpSync::isWantedThere(const FileStatus& file, const std::optional<SFtpFileAttr>& there) const {
  const int32_t mode = m_options.mode;
  if (mode == 0) return true;
  const char* why = nullptr;
  if (!there)
    why = mode != 3 ? "Uploading because remote file is missing." : nullptr;
  else if ((mode == 2 || mode == 3 || mode == 5) && file.modified > there->modifyTime.seconds)
    why = "Uploading because local file is newer.";
  else if ((mode == 4 || mode == 5) && there->hasSize && there->size != file.size)
    why = "Uploading because of size difference.";
  if (why && m_log.m_verboseLogging) m_log.LogInfo(why);
  return why;
}

bool SftpSync::uploadEntry(const LocalFile& found, const std::string& remotePath,
                           const std::optional<SFtpFileAttr>& there) {
  const FileStatus& status = found.status;
  SftpClient::ListedFile file = {remotePath, found.path, found.relativePath};
  file.isMissing = m_options.mode != 0 && !there;
  const bool isWanted = isWantedThere(status, there);
  if (!isWanted) {
    if (m_sp.m_monitor) m_sp.m_monitor->consumeProgressNoAbort(int64_t(status.size), m_log);
    return true;
  }
  if (m_sp.m_monitor) {
    StringBuffer from(found.path), to(file.remotePath);
    from.escapeXmlChars();
    to.escapeXmlChars();
    tell("syncUploadFile",
         "<file localPath=\"" + std::string(from.view()) + "\" remotePath=\"" + std::string(to.view()) + "\" />");
  }
  if (!m_client.sendsSmall(status.size)) return uploadFile(file);
  if (m_options.mode != 0 && !file.isMissing) return uploadSmall({file}, true);
  m_waiting.push_back(std::move(file));
  return m_waiting.size() < kTogether || uploadWaiting();
}

bool SftpSync::uploadFile(const SftpClient::ListedFile& file) {
  XString local;
  local.setFromUtf8(file.localPath.c_str());
  bool localOpenFailed = false;
  if (!m_client.uploadWithTime(file.remotePath, local, localOpenFailed, m_sp, m_log)) {
    if (localOpenFailed && m_options.ignoreLocalOpenFailures) return true;
    return refuse("Failed to upload a file.", "localPath", file.localPath.c_str(), m_log);
  }
  count(file.relativePath);
  return true;
}

bool SftpSync::uploadSmall(const std::vector<SftpClient::ListedFile>& files, bool replaces) {
  std::vector<const SftpClient::ListedFile*> others;
  const auto whenDone = [this](const SftpClient::ListedFile& file) { count(file.relativePath); };
  if (!m_client.uploadSmallFiles(files, replaces, whenDone, others, m_sp, m_log))
    return refuse("Failed to upload files.", m_log);
  // Those that exist are replaced one by one, so that a cut connection costs no more than one of them.
  return std::all_of(others.begin(), others.end(), [&](const SftpClient::ListedFile* file) {
    return !isAborted() && (replaces ? uploadFile(*file) : uploadSmall({*file}, true));
  });
}

bool SftpSync::uploadWaiting() {
  const std::vector<SftpClient::ListedFile> files = std::move(m_waiting);
  m_waiting.clear();
  return files.empty() || uploadSmall(files, false);
}

}  // namespace tolvane
