/*
 * Walks one tree, looks up the counterpart of what it finds in the other, and lets the mode decide
 * whether a file is moved. A download takes directories from a queue that grows as listings are
 * read; an upload walks the local disk and asks the server about its files in groups. Large files
 * go at once, small ones gather in m_waiting and go together, so both directions must empty that
 * list before they end. Most helpers return whether the run can go on, not whether their item
 * succeeded: leaveOut records a loss in m_isComplete, which the public calls add to their result.
 * That state is not reset, so an object serves one call.
 */
#include "ssh/sftp/sftp_sync.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "io/file_list.h"
#include "io/unfinished_name.h"
#include "net/files/remote_name.h"
#include "platform/system.h"

namespace tolvane {

using std::string_view;

// This mode is handled here and never reaches TreeMode, so m_mode stays unset while remote files
// are being deleted.
constexpr int32_t kDeleteRemote = 99;
// The size of a group, both for small files that are moved together and for local files whose
// remote attributes are asked for together.
constexpr size_t kTogether = 32;

// True once the application wants to stop. The flag in m_sp lets the client's calls and their
// callers see it too; refuse yields false, hence the "|| true".
bool SftpSync::isAborted() {
  if (!m_sp.abortCheck(m_log)) return false;
  m_sp.m_aborted = true;
  return refuse("Aborted by application", m_log) || true;
}

// The call as a whole can't succeed after this, but the result only says whether the session still
// works. Callers return it directly, so one bad file doesn't end the run while a lost connection
// does.
bool SftpSync::leaveOut(const std::string& relativePath, const char* why) {
  m_isComplete = false;
  m_log.LogError(why);
  m_log.LogData("notMoved", relativePath.c_str());
  return m_client.isReady() && !m_sp.hasAnyError();
}

bool SftpSync::setRoots(const XString& localRoot, string_view remoteRoot) {
  m_localRoot.copyFromX(localRoot);
  m_localRoot.replaceChar('\\', '/');
  std::string root(remoteRoot);
  std::replace(root.begin(), root.end(), '\\', '/');
  // The slash at the end lets relative paths be appended as they are: "docs\in" becomes
  // "docs/in/". An empty root stays empty, since a slash would turn it into the root of the
  // server's file system.
  if (!root.empty() && !root.ends_with('/')) root += '/';
  m_log.LogDataBracketed("localBaseDir", m_localRoot.getUtf8());
  m_log.LogDataBracketed("remoteBaseDir", root.c_str());
  m_log.LogDataBool("recursiveDescend", m_options.recurse);
  return m_client.toServer(root, m_remoteRoot, m_log);
}

// --- Downloads ------------------------------------------------------------------------------------------------------

bool SftpSync::download(string_view remoteRoot, const XString& localRoot) {
  // This has to be known before the roots are checked: a download may create the local root, a
  // deletion must find it there.
  m_deletesRemote = m_options.mode == kDeleteRemote;
  if (m_deletesRemote)
    m_log.LogInfo("mode 99: Do not download files, but instead delete remote files that do not exist locally.");
  else if (!TreeMode::forDownload(m_options.mode, m_mode, m_log))
    return false;
  if (!setRoots(localRoot, remoteRoot)) return false;
  if (m_deletesRemote) {
    // A local folder that is not there, such as a disk that is not mounted, does not ask for an empty server.
    bool failed = false;
    if (!FileSys::IsExistingDirectory(m_localRoot, failed, &m_log))
      return refuse("The local root directory does not exist.", m_log);
  } else if (!FileSys::ensureDirUtf8(m_localRoot.getUtf8(), m_log)) {
    return refuse("Failed to create local root directory.", m_log);
  }
  // The root is the entry with empty paths. downloadDirectory adds the directories below it to the
  // same queue, so the loop ends when no listing has brought a new one.
  bool ok = m_directories.add({}, m_log);
  while (ok && !m_directories.isEmpty()) ok = downloadDirectory(m_directories.take());
  return ok && m_isComplete;
}

// Reads the whole listing and closes the handle before it touches an entry, so no directory stays
// open on the server while files are moved. If the root can't be opened the run ends; a directory
// further down is just left out.
bool SftpSync::downloadDirectory(const RemoteDir& directory) {
  const std::string remotePath = m_remoteRoot + directory.bytes;
  tell("syncRemoteDir", m_client.textOf(remotePath));
  std::string handle;
  std::vector<SftpEntry> entries;
  if (!m_client.openDir(true, remotePath, handle, m_sp, m_log))
    return leaveOut(directory.path, "Failed to open the remote directory.") && !directory.path.empty();
  const bool isWhole = m_client.readDir(true, handle, FileMatchingSpec(), entries, m_sp, m_log);
  // What was read before the failure is still worked through. That is also right for deletions,
  // which look only at names the server did list.
  if (!isWhole && !leaveOut(directory.path, "Failed to read the remote directory.")) return false;
  // A handle that can't be closed matters only if the session is lost with it.
  if (!m_client.sftpCloseHandle(true, handle, m_sp, m_log) && !m_client.isReady()) return false;
  // Names can collide only within one directory.
  m_names.clear();
  return std::all_of(entries.begin(), entries.end(),
                     [&](const SftpEntry& entry) { return !isAborted() && downloadEntry(entry, directory); }) &&
         downloadWaiting();
}

// Decides about one entry of a listing. True also stands for entries that are passed over on
// purpose, which don't make the call fail; false ends the run.
bool SftpSync::downloadEntry(const SftpEntry& entry, const RemoteDir& directory) {
  constexpr uint32_t kSparse = 0x80;
  const bool isDirectory = entry.attr.fileType == kSftpDirectory;
  // Anything that is neither a directory nor a regular file is passed over silently. Names of
  // unfinished files are skipped when downloading, but a deletion treats them like other files.
  if (entry.name == "." || entry.name == ".." || (entry.attr.attribBits & kSparse) ||
      (!isDirectory && entry.attr.fileType != kSftpRegular) || (!m_deletesRemote && isUnfinishedName(entry.name)))
    return true;
  const StringBuffer name(entry.name);
  for (const FileMatchingSpec* filter : {&m_options.filter, &m_options.listed})
    if (isDirectory ? filter->skipDirectory(name) : filter->skipFile(name)) return true;
  const std::string relativePath = directory.path + entry.name;
  XString relative, local;
  relative.setFromUtf8(relativePath.c_str());
  // The name comes from the server and becomes part of a local path, so it has to pass both checks
  // before the disk is touched.
  if (!isRemoteFileName(entry.name) || !FileSys::combineInside(m_localRoot, relative, local)) {
    m_log.LogDataQP("unusableRemoteName", entry.name.data(), entry.name.size());
    return leaveOut(relativePath, "A file on the server has a name that can't be used here.");
  }
  // Bytes that the charset doesn't know can make one name of two.
  if (entry.name != entry.bytes && !m_names.insert(entry.name).second)
    return leaveOut(relativePath, "Two files on the server have the same name here.");

  // The remote path is built from the bytes the server sent, the local one from the decoded name,
  // because decoded text may not lead back to the same bytes.
  const std::string remotePath = m_remoteRoot + directory.bytes + entry.bytes, localPath(local.view());
  if (isDirectory) return !m_options.recurse || enterLater(entry, directory, localPath);
  if (m_deletesRemote) return deleteUnlessHere(remotePath, localPath, relativePath);
  FileStatus here;
  const bool exists = FileSys::status(localPath.c_str(), here);
  // Only these two errors mean that the file is missing. After another one, such as a denied
  // access, it may well be there, so it is left out and not fetched. The error must be read before
  // another call can change it.
  if (!exists && getLastError() != kErrorFileNotFound && getLastError() != kErrorPathNotFound)
    return leaveOut(relativePath, getLastErrorText());
  // Null means that there is nothing to do. A listing without a size counts as no difference. With
  // 500 bytes on both sides and times of 1000 there and 900 here, the size is equal and the
  // server's file is newer; the mode decides whether that is enough.
  const char* const why = m_mode.reason(exists, entry.attr.hasSize && entry.attr.size != here.size,
                                        [&] { return entry.attr.modifyTime.seconds > here.modified; });
  if (!why) return true;
  tell((std::string("syncDownload.") + why).c_str(), m_client.textOf(remotePath));
  if (m_log.m_verboseLogging) m_log.LogData(why, relativePath.c_str());
  // Directories come into being when a first file needs them, so those without one are not created
  // unless createAllLocalDirs asks for it.
  if (!exists && !makeLocalDir(directory.path)) return leaveOut(relativePath, "Failed to create local directory.");
  SftpClient::ListedFile file = {.remotePath = remotePath, .localPath = localPath, .relativePath = relativePath};
  if (!m_client.isSmall(entry.attr)) return downloadFile(file);
  // The 32nd small file sends the group on its way; a smaller remainder is fetched at the end of
  // the directory.
  m_waiting.push_back(std::move(file));
  return m_waiting.size() < kTogether || downloadWaiting();
}

bool SftpSync::downloadFile(const SftpClient::ListedFile& file) {
  const XString localPath(file.localPath.c_str());
  if (!m_client.downloadFileByName(SftpClient::As::InTree, file.remotePath, localPath, m_sp, m_log))
    return leaveOut(file.relativePath, "Failed to download a file.");
  count(file.relativePath);
  return true;
}

// Queues a directory and remembers its rights for makeLocalDir, which may create it much later.
// The slash at the end belongs to the key, as makeLocalDir looks paths up in that form.
bool SftpSync::enterLater(const SftpEntry& entry, const RemoteDir& directory, const std::string& localPath) {
  const std::string relativePath = directory.path + entry.name + "/";
  FileStatus here;
  const bool exists = FileSys::status(localPath.c_str(), here);
  // Behind a link to a disk that is not mounted nothing is missing.
  if (exists && here.isLink && here.kind != FileKind::Directory)
    return leaveOut(relativePath, "The local directory is a link that leads nowhere.");
  // The map keeps its entries until the run ends, so their number is limited here.
  if (m_dirModes.size() >= kMostEntries) return refuse("There are too many directories on the server.", m_log);
  // Drops the set-id and sticky bits and makes sure that the owner can write files into the
  // directory: 0555 becomes 0755. Without rights from the server it is 0777.
  m_dirModes[relativePath] = entry.attr.validFlags & kAttrPermissions ? (entry.attr.permissions & 0777) | 0700 : 0777;
  if (!m_directories.add({relativePath, directory.bytes + entry.bytes + "/", directory.depth + 1}, m_log)) return false;
  if (exists || !m_options.createAllLocalDirs || m_deletesRemote) return true;
  tell("syncCreateLocalDir", localPath);
  if (!makeLocalDir(relativePath)) return leaveOut(relativePath, "Failed to create local directory.");
  count(relativePath);
  return true;
}

// Deletes only if the local path is certainly missing. Anything else of that name, even a
// directory, keeps the remote file, and so does an error. Remote directories are entered but not
// removed.
bool SftpSync::deleteUnlessHere(const std::string& remotePath, const std::string& localPath,
                                const std::string& relativePath) {
  const FileSys::PathKind kind = FileSys::getPathKind(localPath.c_str(), m_log);
  if (kind == FileSys::kError) return leaveOut(relativePath, "Nobody can tell whether the file is here.");
  if (kind != FileSys::kMissing) return true;
  tell("syncDeleteRemoteFile", m_client.textOf(remotePath));
  if (!m_client.removeFile(remotePath, true, m_sp, m_log)) return leaveOut(relativePath, "Failed to delete a file.");
  count(relativePath);
  return true;
}

// Climbs from the wanted directory to the first one that exists, then creates the missing ones
// from the top down. An empty path is the root, which download has already made sure of.
bool SftpSync::makeLocalDir(const std::string& relativePath) {
  std::vector<std::string> missing;
  const std::string root = FileSys::joinName(nativePath(m_localRoot.getUtf8()), "");
  FileStatus status;
  for (std::string path = relativePath; !path.empty() && !FileSys::status((root + path).c_str(), status);) {
    missing.push_back(path);
    path.pop_back();
    // Cuts off the last name: "a/b/" loses its slash and becomes "a/". For "a" there is no slash,
    // npos + 1 wraps to 0, and the empty path ends the loop.
    path.resize(path.rfind('/') + 1);
  }
  return std::all_of(missing.rbegin(), missing.rend(), [&](const std::string& path) {
    const auto known = m_dirModes.find(path);
    return makeDirectory((root + path).c_str(), known == m_dirModes.end() ? 0777 : known->second) ||
           (m_log.LogLastWindowsError(), false);
  });
}

bool SftpSync::downloadWaiting() {
  // The list is emptied before anything is sent, so a failure can't leave files in it that would
  // be tried twice. The clear is needed since a moved-from vector has no promised content.
  const std::vector<SftpClient::ListedFile> files = std::move(m_waiting);
  m_waiting.clear();
  if (files.empty()) return true;
  SftpClient::Others others;
  const auto whenDone = [this](const SftpClient::ListedFile& file) { count(file.relativePath); };
  // A failure here ends the run, unlike that of a single file. What the client puts into others is
  // fetched one by one below.
  if (!m_client.downloadSmallFiles(files, whenDone, others, m_sp, m_log))
    return refuse("Failed to download files.", m_log);
  return std::all_of(others.begin(), others.end(),
                     [&](const SftpClient::ListedFile* file) { return !isAborted() && downloadFile(*file); });
}

// --- Uploads --------------------------------------------------------------------------------------------------------

bool SftpSync::upload(const XString& localRoot, string_view remoteRoot) {
  if (!TreeMode::forUpload(m_options.mode, m_mode, m_log) || !setRoots(localRoot, remoteRoot)) return false;
  bool failed = false;
  if (!FileSys::IsExistingDirectory(m_localRoot, failed, &m_log))
    return refuse("Local root directory not accessible. Check to make sure the local directory exists.", m_log);
  std::string handle;
  // Opened just to learn whether it exists. An upload doesn't create its remote root, while a
  // download does create the local one.
  if (!m_client.openDir(true, m_remoteRoot, handle, m_sp, m_log))
    return refuse("The remote base directory does not exist.", m_log);
  if (!m_client.sftpCloseHandle(true, handle, m_sp, m_log)) {
    return refuse("Failed to close directory handle after test to determine remote base directory existence.", m_log);
  }
  // Percentages need the total beforehand, which costs a second walk through the tree. If it can't
  // be had, the upload goes on without them, unless the application stopped it.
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
    if (!walk.couldList() && !leaveOut(walk.path(), "Failed to open a local directory.")) return false;
    while (const DirectoryWalk::Entry* const entry = walk.nextEntry()) {
      if (isAborted()) return false;
      // Set before the filters, so a directory whose files are all skipped is not reported as
      // empty.
      isEmpty = false;
      const std::string relativePath = walk.relativePath(*entry);
      const StringBuffer name(entry->name);
      if (isUnfinishedName(entry->name)) continue;
      if (!entry->isDirectory()) {
        if (m_options.filter.skipFile(name)) continue;
        m_found.push_back({walk.fullPath(*entry), relativePath, entry->status});
        if (m_found.size() == kTogether && !uploadFound()) return false;
      } else if (m_options.recurse && !m_options.filter.skipDirectory(name)) {
        // The remote directory is made before the walk enters the local one, so it is there when
        // the files in it are sent.
        if (!makeRemoteDir(relativePath, entry->status)) return false;
        walk.enterLater(*entry);
      }
    }
  }
  if (isEmpty) m_log.LogInfo("The local base directory is empty.  There is nothing to upload.");
  // The order matters, as uploadFound can add to m_waiting. Of 40 files, 32 were looked up in the
  // loop and the last 8 are looked up here.
  return uploadFound() && uploadWaiting() && m_isComplete;
}

bool SftpSync::makeRemoteDir(const std::string& relativePath, const FileStatus& status) {
  std::string name;
  if (!m_client.toServer(relativePath, name, m_log)) return true;  // each file in it will say so
  if (m_client.createDir(m_remoteRoot + name, true, m_sp, m_log, status.mode)) {
    tell("createdRemoteDir", m_client.textOf(m_remoteRoot) + relativePath);
    count(relativePath);
  }
  // A refused creation is no failure by itself, since the directory may exist already. If it
  // really is missing, its files will fail and be left out.
  return m_client.isReady() && !m_sp.hasAnyError();
}

// Asks for the attributes of all collected files at once and then decides about them in turn.
bool SftpSync::uploadFound() {
  const std::vector<LocalFile> files = std::move(m_found);
  m_found.clear();
  std::vector<std::string> paths;
  std::vector<const LocalFile*> named;
  for (const LocalFile& file : files) {
    std::string name;
    if (m_client.toServer(file.relativePath, name, m_log)) {
      paths.push_back(m_remoteRoot + name);
      // Grows together with paths: a file whose name can't be converted goes into neither, so one
      // index fits named, paths and the answers.
      named.push_back(&file);
    } else if (!leaveOut(file.relativePath, "The server can't have a file of this name.")) {
      return false;
    }
  }
  std::vector<std::optional<SFtpFileAttr>> there;
  if (!m_client.fetchTogether(paths, there, m_sp, m_log)) return false;
  for (size_t i = 0; i < named.size(); i++)
    if (isAborted() || !uploadEntry(*named[i], std::move(paths[i]), std::move(there[i]))) return false;
  return true;
}

bool SftpSync::uploadEntry(const LocalFile& found, std::string&& remotePath, std::optional<SFtpFileAttr>&& there) {
  SftpClient::ListedFile file = {.remotePath = std::move(remotePath),
                                 .localPath = found.path,
                                 .relativePath = found.relativePath,
                                 .there = std::move(there)};
  // Has to be noted now, because the next call overwrites the attributes of the link with those of
  // its target.
  file.isLink = file.there && file.there->fileType == kSftpSymLink;
  if (file.isLink && !m_client.fetchAttributes(true, file.remotePath, true, false, false, *file.there, m_sp, m_log)) {
    if (!m_client.isReady()) return false;
    // From here on the file counts as missing, while isLink still tells the client that a link is
    // in the way.
    file.there.reset();  // it leads nowhere
  }
  const FileStatus& here = found.status;
  // The time is compared in a function because there may be empty: it may be called only for a
  // file that exists.
  const char* const why =
      m_mode.reason(file.there.has_value(), file.there && file.there->hasSize && file.there->size != here.size,
                    [&] { return here.modified > file.there->modifyTime.seconds; });
  if (!why) {
    // The total was summed before the modes were applied, so a file that needs no upload counts as
    // done; otherwise the percentage would never reach its end.
    if (m_sp.m_monitor) m_sp.m_monitor->consumeProgressNoAbort(int64_t(here.size), m_log);
    return true;
  }
  if (m_log.m_verboseLogging) m_log.LogData(why, file.relativePath.c_str());
  if (m_sp.m_monitor) {
    StringBuffer from(file.localPath), to(m_client.textOf(file.remotePath));
    // The value is a piece of XML, which an ampersand or a quotation mark in a file name would
    // break.
    from.escapeXmlChars();
    to.escapeXmlChars();
    tell("syncUploadFile",
         "<file localPath=\"" + std::string(from.view()) + "\" remotePath=\"" + std::string(to.view()) + "\" />");
  }
  if (!m_client.sendsSmall(file, here.size)) return uploadFile(file);
  m_waiting.push_back(std::move(file));
  return m_waiting.size() < kTogether || uploadWaiting();
}

bool SftpSync::uploadFile(const SftpClient::ListedFile& file) {
  bool localOpenFailed = false;
  if (m_client.uploadListed(file, localOpenFailed, m_sp, m_log)) {
    count(file.relativePath);
    return true;
  }
  // With ignoreLocalOpenFailures such a file is neither listed nor held against the call, which
  // can still succeed.
  return (localOpenFailed && m_options.ignoreLocalOpenFailures) ||
         leaveOut(file.relativePath, "Failed to upload a file.");
}

// Works like downloadWaiting: a failed group ends the run, and what comes back in others is sent
// file by file.
bool SftpSync::uploadWaiting() {
  const std::vector<SftpClient::ListedFile> files = std::move(m_waiting);
  m_waiting.clear();
  SftpClient::Others others;
  const auto whenDone = [this](const SftpClient::ListedFile& file) { count(file.relativePath); };
  if (!files.empty() && !m_client.uploadSmallFiles(files, whenDone, others, m_sp, m_log))
    return refuse("Failed to upload files.", m_log);
  return std::all_of(others.begin(), others.end(),
                     [&](const SftpClient::ListedFile* file) { return !isAborted() && uploadFile(*file); });
}

}  // namespace tolvane
