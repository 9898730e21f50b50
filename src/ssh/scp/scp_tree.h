// Whole trees over SCP, in one direction. For one call.
//
// A file gets its name when it is whole; on the server only where it runs commands for us. What can't be moved is left
// out: the rest goes on, the log names it, and the call fails.
#pragma once
#include <set>

#include "net/files/tree_mode.h"
#include "platform/file_api.h"
#include "ssh/scp/scp_protocol.h"

namespace tolvane {

struct ScpTreeOptions {
  FileMatchingSpec filter;  // its lists are built
  int32_t mode = 0;
  bool recurse = false;
  uint32_t permissions = 0;  // of sent files; 0: their own
  uint32_t codePage = 0;     // of names on the server
  std::string staging;       // the folder on the server for what is on its way; no other call has it
};

class ScpTree {
 public:
  ScpTree(Ref<SshTransport> transport, const ScpTreeOptions& options, SocketParams& sp, LogBase& log)
      : m_transport(std::move(transport)), m_options(options), m_sp(sp), m_log(log) {}

  bool download(std::string_view remoteRoot, const XString& localRoot);
  bool upload(const XString& localRoot, std::string_view remoteRoot);

  std::string syncedFiles;  // what was moved, below the roots, each with CR LF

 private:
  enum class Purpose : uint8_t { Transfer, Count, List };
  bool traverseRemote(std::string_view remoteRoot, Purpose purpose);
  bool receiveTree(ScpProtocol& scp, Purpose purpose);
  bool receiveFile(ScpProtocol& scp, ScpFileInfo& entry, Purpose purpose, bool isUsable);
  bool receiveDirectory(ScpProtocol& scp, const ScpFileInfo& entry, Purpose purpose);
  bool getLocalPath(const ScpFileInfo& entry, XString& out) const;
  bool needToDownload(const ScpFileInfo& entry, const XString& localPath) const;
  bool leaveOut(const std::string& relativePath, const char* why);  // the rest can go on

  struct Level {
    std::string path, relativePath;  // the second ends with "/" or is empty
    FileStatus status;
    std::vector<DirectoryEntry> entries;  // first the files, then what is left for later
    size_t next = 0;
    std::vector<DirectoryEntry> directories{};
    bool areDirectories = false;  // the entries
  };
  bool walkLocal(ScpProtocol* scp);  // without one it only counts
  bool enter(std::string path, std::string relativePath, const FileStatus& status, std::vector<Level>& levels);
  bool sendFile(ScpProtocol& scp, const std::string& path, const std::string& name, const std::string& directory);
  bool needToUpload(const std::string& relativePath, const FileStatus& file) const;
  bool isHidden(std::string_view relativePath) const;  // or lies in a folder that is
  void openShell();
  bool beginStaging(ScpProtocol& scp, const std::string& directory);
  bool endStaging(ScpProtocol& scp);
  bool removeStaged(const std::string& name);
  bool placeStaged();

  bool isAborted();
  void tell(const char* name, const std::string& value) {
    if (m_sp.m_monitor) m_sp.m_monitor->progressInfo(name, value.c_str());
  }
  bool needsTotal() const;
  void setTotal();

  const Ref<SshTransport> m_transport;
  const ScpTreeOptions& m_options;
  SocketParams& m_sp;
  LogBase& m_log;
  TreeMode m_mode;
  bool m_isComplete = true;
  XString m_localRoot;
  std::string m_target;  // of an upload, with a final "/"
  // On the server a file lies in a folder of its own until it is whole. A shell moves it from there, if we get one.
  std::unique_ptr<ScpChannel> m_shell;
  bool m_isStaging = false;
  std::string m_stagedIn;                       // the directory that they belong to: "" or "sub/deeper/"
  std::vector<std::string> m_staged;            // the names of those that are whole
  int64_t m_numBytes = 0, m_numDirs = 0;        // that are to be moved
  std::map<std::string, ScpFileInfo> m_remote;  // files that are there, by their relative paths
  std::set<std::string, std::less<>> m_hidden;  // what is there, too, but may not be read
};

}  // namespace tolvane
