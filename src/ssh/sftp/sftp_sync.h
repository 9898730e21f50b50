// Brings a local tree and a remote one into line, in one direction. For one call.
#pragma once
#include <string>
#include <vector>

#include "io/pending_dirs.h"
#include "platform/file_api.h"
#include "ssh/sftp/sftp_client.h"

namespace tolvane {

struct SftpSyncOptions {
  FileMatchingSpec filter;  // its lists are built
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
  bool downloadDirectory(const RemoteDir& directory);
  bool downloadEntry(const SftpEntry& entry, const RemoteDir& directory);
  bool downloadFile(SftpClient::ListedFile&& file, const SFtpFileAttr& listed);
  bool downloadWaiting();
  bool isWanted(const SftpEntry& entry, bool exists, uint64_t localSize, int64_t localTime, const char*& why) const;
  struct LocalFile {
    std::string path, relativePath;
    FileStatus status;
  };
  bool uploadFound();
  bool uploadEntry(const LocalFile& file, const std::string& remotePath, const std::optional<SFtpFileAttr>& there);
  bool isWantedThere(const FileStatus& file, const std::optional<SFtpFileAttr>& there) const;
  bool uploadFile(const SftpClient::ListedFile& file);
  bool uploadSmall(const std::vector<SftpClient::ListedFile>& files, bool replaces);
  bool uploadWaiting();
  bool remotePathOf(const std::string& relativePath, std::string& out);
  bool setRemoteRoot(std::string_view root);
  bool isAborted();
  void tell(const char* name, const std::string& value) {
    if (m_sp.m_monitor) m_sp.m_monitor->progressInfo(name, value.c_str());
  }
  void count(const std::string& relativePath) { syncedFiles += relativePath + "\r\n"; }

  SftpClient& m_client;
  const SftpSyncOptions& m_options;
  SocketParams& m_sp;
  LogBase& m_log;
  XString m_localRoot;
  std::string m_remoteRoot;
  PendingDirs m_directories;
  std::vector<LocalFile> m_found;                 // of an upload; the server is asked for many of them at once
  std::vector<SftpClient::ListedFile> m_waiting;  // small files, which are moved together
};

}  // namespace tolvane
