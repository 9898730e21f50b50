// How "scp" programs talk: a line for each file and directory, one byte as the answer to everything. The server's
// program is the source of downloads and the sink of uploads.
#pragma once
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "core/lists/pairs.h"
#include "ssh/scp/scp_channel.h"

namespace tolvane {

class FileDataSource;

struct ScpFileInfo {
  bool isDirectory = false;
  bool isEndOfDirectory = false;
  uint32_t permissions = 0644;
  bool hasTimes = false;
  int64_t lastModified = 0, lastAccess = 0;  // seconds since 1970
  std::string name;                          // UTF-8
  std::string complaint;                     // of the server, in place of a file that it can't give
  int64_t size = 0;
  std::string relativePath;  // below the root of the transfer
};

// Size, times and rights of a file that is about to be sent. The permissions are its own if none are given.
bool openedFileInfo(FileDataSource& source, uint32_t permissions, ScpFileInfo& entry, LogBase& log);

// Appends one word for the server's shell, which changes nothing in it. False for an empty path.
bool appendShellWord(std::string_view path, std::string& command);
// The same for the text of a path. The server's shell sees bytes, and in some charsets a letter has the byte of a quote.
bool appendPathWord(std::string_view path, uint32_t codePage, std::string& command, LogBase& log);

class ScpProtocol {
 public:
  ScpProtocol(ScpChannel& channel, uint32_t codePage, SocketParams& sp, LogBase& log)
      : m_channel(channel), m_codePage(codePage), m_sp(sp), m_log(log) {}

  // False also when the server refuses one file. If it is in step then, the next one can follow.
  bool readReadyResponse();
  bool isInStep() const { return m_isInStep; }
  bool sendReady() { return m_channel.send(std::string_view("\0", 1), m_sp, m_log); }
  bool sendSkip() { return m_channel.send("\1skip\n", m_sp, m_log); }
  void abortRemainder();

  // Downloads.
  bool receiveFileInfo(ScpFileInfo& entry);
  bool receiveFileData(_qxOutput& out, const ScpFileInfo& entry);         // and acknowledges it
  bool streamToFile(const XString& localPath, const ScpFileInfo& entry);  // which is touched when all has come

  // Uploads. The server has said that it is ready.
  bool sendFile(DataSource& source, const ScpFileInfo& entry);
  bool sendDirInfo(uint32_t permissions, std::string_view name);
  bool sendEndOfDirectory() { return m_channel.send("E\n", m_sp, m_log) && readReadyResponse(); }

 private:
  bool sendEntry(const std::string& start, char type, uint32_t permissions, int64_t size, std::string_view name);
  bool parseEntry(std::string_view line, ScpFileInfo& entry);
  bool refuseLine(const char* why, std::string_view line);

  bool failed() { return m_isInStep = false; }

  ScpChannel& m_channel;
  const uint32_t m_codePage;  // of names
  bool m_isInStep = true;
  SocketParams& m_sp;
  LogBase& m_log;
};

}  // namespace tolvane
