// Brings a local tree and a remote one into line, in one direction. For one call.
//
// A file gets its name when it is whole, with the time of the other one; a new one also has its rights. What can't be
// moved is left out: the rest goes on, the log names it, and the call fails.
#pragma once
#include <map>
#include <set>
#include <string>
#include <vector>

#include "io/pending_dirs.h"
#include "net/files/tree_mode.h"
#include "platform/file_api.h"
#include "ssh/sftp/sftp_client.h"

namespace tolvane {

struct SftpSyncOptions {
  FileMatchingSpec filter, listed;  // for both ways; for the server's names. Their lists are built.
  int32_t mode = 0;
  bool recurse = false;
  bool createAllLocalDirs = false;  // also those without a file to download
  bool ignoreLocalOpenFailures = false;
};

class SftpSync {
 public:
  SftpSync(SftpClient& client, const SftpSyncOptions& options, SocketParams& sp, LogBase& log)
      : m_client(client), m_options(options), m_sp(sp), m_log(log) {}

  bool download(std::string_view remoteRoot, const XString& localRoot);
  bool upload(const XString& localRoot, std::string_view remoteRoot);

  std::string syncedFiles;  // what was moved, below the roots, each with CR LF

 private:
  bool setRoots(const XString& localRoot, std::string_view remoteRoot);
  bool downloadDirectory(const RemoteDir& directory);
  bool downloadEntry(const SftpEntry& entry, const RemoteDir& directory);
  bool enterLater(const SftpEntry& entry, const RemoteDir& directory, const std::string& localPath);
  bool deleteUnlessHere(const std::string& remotePath, const std::string& localPath, const std::string& relativePath);
  bool makeLocalDir(const std::string& relativePath);  // with the rights that it has on the server
  bool downloadFile(const SftpClient::ListedFile& file);
  bool downloadWaiting();
  struct LocalFile {
    std::string path, relativePath;
    FileStatus status;
  };
  bool makeRemoteDir(const std::string& relativePath, const FileStatus& status);
  bool uploadFound();
  bool uploadEntry(const LocalFile& found, std::string&& remotePath, std::optional<SFtpFileAttr>&& there);
  bool uploadFile(const SftpClient::ListedFile& file);
  bool uploadWaiting();

  bool isAborted();
  // For what can't be moved. False: nothing else can be, either.
  bool leaveOut(const std::string& relativePath, const char* why);
  void tell(const char* name, const std::string& value) {
    if (m_sp.m_monitor) m_sp.m_monitor->progressInfo(name, value.c_str());
  }
  void count(const std::string& relativePath) { syncedFiles += relativePath + "\r\n"; }

  SftpClient& m_client;
  const SftpSyncOptions& m_options;
  SocketParams& m_sp;
  LogBase& m_log;
  TreeMode m_mode;
  bool m_deletesRemote = false;  // instead of moving anything
  bool m_isComplete = true;
  XString m_localRoot;
  std::string m_remoteRoot;  // bytes
  PendingDirs m_directories;
  std::map<std::string, uint32_t> m_dirModes;     // of remote ones, by their relative paths
  std::set<std::string> m_names;                  // in one directory, of those that mean other bytes
  std::vector<LocalFile> m_found;                 // of an upload; the server is asked for many of them at once
  std::vector<SftpClient::ListedFile> m_waiting;  // small files, which are moved together
};

}  // namespace tolvane
