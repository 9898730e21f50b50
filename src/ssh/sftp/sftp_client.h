// One SFTP session, for versions 3 to 6 of the protocol: files, handles, directories and whole trees. The public class
// SFtp gives it a channel and its settings. One call at a time.
//
// Paths are bytes as the server wants them: toServer() makes them from a script's text, and an SftpEntry has them as
// they came. A handle is named by the text that scripts get, which never comes again: servers give the same bytes to
// another file. Where a function is quiet, it logs only what went wrong, since a tree has many files.
#pragma once
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/lists/pairs.h"
#include "core/string/xstring.h"
#include "io/unfinished_name.h"
#include "net/connection/performance_mon.h"
#include "platform/file_api.h"
#include "ssh/sftp/sftp_attr.h"
#include "ssh/sftp/sftp_stream.h"

namespace tolvane {

class DataSource;
class OutputFile;
class _qxOutput;

struct SftpSettings {
  bool forceV3 = true;
  bool includeDotDirs = false;
  bool preserveDate = false;
  bool enableCache = false;
  bool sendAhead = true;  // else each part of an upload is answered before the next one goes out
  uint32_t uploadChunkSize = 32000;
  XString filenameCharset;  // of remote names, unless the server names one; empty: UTF-8
  XString readDirMustMatch, readDirMustNotMatch;
};

struct SftpEntry {
  std::string name;   // UTF-8
  std::string bytes;  // as the server wrote it
  SFtpFileAttr attr;
};

// What is known of an open handle.
struct SftpLastRead {
  bool m_eof = false;
  uint64_t m_lastReadNumBytes = 0;
  uint64_t m_nextReadIdx = 0;
  std::optional<uint64_t> m_nextWriteIdx{};  // none: the end of the file, which nobody has asked for yet
  std::string m_cutLetter{};                 // of a text; the next read begins with it
  bool m_lastReadFailed = false;
  std::string m_dirPath{};
};

class SftpClient {
 public:
  SftpSettings settings;
  uint64_t xferByteCount = 0;  // of the last transfer
  bool isCoZServer = false;    // a mainframe, whose files have records
  PerformanceMon uploadRate{PerformanceMon::kSend}, downloadRate{PerformanceMon::kReceive};

  // ---- session ----

  // The server's line tells its habits. Its window for the channel limits what is sent at once; 0: unknown.
  bool begin(std::unique_ptr<SftpLink> link, std::string_view serverLine, uint32_t serverWindow, MaxWait maxSilence,
             SocketParams& sp, LogBase& log);
  void end();
  bool isReady() const { return m_isReady && !m_stream.isBroken(); }
  uint32_t version() const { return m_version; }
  SftpStream& stream() { return m_stream; }

  // ---- names ----

  bool toServer(std::string_view text, std::string& out, LogBase& log) const;
  std::string textOf(std::string_view name) const;
  const XString& filenameCharset() const {
    return m_serverCharset.isEmpty() ? settings.filenameCharset : m_serverCharset;
  }
  void setFilenameCharset(const XString& name) {
    m_serverCharset.clear();
    settings.filenameCharset.copyFromX(name);
  }

  // ---- attributes ----

  bool fetchAttributes(bool quiet, std::string_view pathOrHandle, bool followLinks, bool isHandle, bool sizeOnly,
                       SFtpFileAttr& out, SocketParams& sp, LogBase& log);
  int64_t getFileSize(bool quiet, std::string_view pathOrHandle, bool followLinks, bool isHandle, SocketParams& sp,
                      LogBase& log);  // -1: unknown
  bool setAttributes(bool quiet, const char* request, std::string_view pathOrHandle, bool isHandle,
                     const SFtpFileAttr& attr, SocketParams& sp, LogBase& log);
  bool copyLocalAttributes(const XString& localPath, std::string_view pathOrHandle, bool isHandle, SocketParams& sp,
                           LogBase& log);
  bool setLastModifiedTime(bool quiet, std::string_view pathOrHandle, bool isHandle, int64_t seconds, SocketParams& sp,
                           LogBase& log);
  void clearCache() { m_cache.clear(); }

  // ---- paths ----

  // Less what the server masks.
  bool createDir(std::string_view path, bool quiet, SocketParams& sp, LogBase& log, uint32_t mode = 0777);
  bool removeDir(std::string_view path, bool quiet, SocketParams& sp, LogBase& log);
  bool removeFile(std::string_view path, bool quiet, SocketParams& sp, LogBase& log);
  bool rename(std::string_view from, std::string_view to, SocketParams& sp, LogBase& log);
  bool readLink(std::string_view path, std::string& target, SocketParams& sp, LogBase& log);
  bool realPath(std::string_view path, std::string_view compose, std::string& out, SocketParams& sp, LogBase& log);
  bool symLink(std::string_view from, std::string_view to, SocketParams& sp, LogBase& log);
  bool hardLink(std::string_view from, std::string_view to, SocketParams& sp, LogBase& log);
  bool fsync(std::string_view handle, SocketParams& sp, LogBase& log);

  // ---- handles ----

  struct Opened {
    std::string handle;
    std::string path;         // the one that the server took
    uint32_t statusCode = 0;  // of a refusal
  };
  // A new file gets the rights and times of a local one, if that path is not empty.
  bool sftpOpenFile(bool quiet, std::string_view path, std::string_view access, std::string_view disposition,
                    const XString& likeLocal, Opened& out, SocketParams& sp, LogBase& log);
  bool sftpCloseHandle(bool quiet, std::string_view handle, SocketParams& sp, LogBase& log);
  SftpLastRead* findHandle(std::string_view handle);  // null: unknown

  // ---- directories ----

  bool openDir(bool quiet, std::string_view path, std::string& handle, SocketParams& sp, LogBase& log);
  // All names as they came, but for the filter, whose lists are built.
  bool readDir(bool quiet, std::string_view handle, const FileMatchingSpec& filter, std::vector<SftpEntry>& out,
               SocketParams& sp, LogBase& log);

  // ---- downloads ----

  struct Range {
    uint64_t offset = 0;
    uint64_t numBytes = 0;
    bool untilEnd = false;     // whatever numBytes says
    bool isWholeFile = false;  // which may have grown since the server has told its size
  };
  struct Received {
    uint64_t numBytes = 0;
    bool eof = false;
  };
  bool downloadToOutput(std::string_view handle, const Range& range, _qxOutput& out, Received& received,
                        SocketParams& sp, LogBase& log);
  // The local file is touched when all has come. What came before a failure stays beside it, for Resumed; in a tree
  // nothing stays.
  enum class As : uint8_t { File, Resumed, InTree };
  bool downloadFileByName(As how, std::string_view remotePath, const XString& localPath, SocketParams& sp,
                          LogBase& log);
  bool downloadFile(std::string_view handle, const XString& localPath, SocketParams& sp, LogBase& log);
  bool downloadToDb(std::string_view remotePath, DataBuffer& out, SocketParams& sp, LogBase& log);
  // At the current position when the offset is negative. Appends.
  bool readFileBytes(std::string_view handle, int64_t offset, int64_t numBytes, DataBuffer& out, SocketParams& sp,
                     LogBase& log);

  // Files of a tree, quietly. What the server told of them may have changed since then.
  struct ListedFile {
    std::string remotePath, localPath;
    std::string relativePath;             // for the caller
    std::optional<SFtpFileAttr> there{};  // what an upload replaces
    bool isLink = false;                  // that leads to it
  };
  using Others = std::vector<const ListedFile*>;  // that could not be moved together, for whatever reason
  bool isSmall(const SFtpFileAttr& listed) const;
  bool downloadSmallFiles(const std::vector<ListedFile>& files, const std::function<void(const ListedFile&)>& whenDone,
                          Others& others, SocketParams& sp, LogBase& log);

  // What is at many paths, without a cache; nothing where there is no file. Links are told as such.
  bool fetchTogether(const std::vector<std::string>& paths, std::vector<std::optional<SFtpFileAttr>>& out,
                     SocketParams& sp, LogBase& log);

  // ---- uploads ----

  bool writeDataSource(bool quiet, std::string_view handle, uint64_t offset, DataSource& source, SocketParams& sp,
                       LogBase& log);
  static constexpr int64_t kNoSize = -1, kAskForSize = -2;
  bool uploadFile(bool quiet, std::string_view handle, const XString& localPath, bool resume, int64_t remoteSize,
                  SocketParams& sp, LogBase& log);
  bool uploadFileByName(std::string_view remotePath, const XString& localPath, SocketParams& sp, LogBase& log);
  // A file of a tree gets its name when it is whole, with the time of the local one.
  bool uploadListed(const ListedFile& file, bool& localOpenFailed, SocketParams& sp, LogBase& log);
  bool sendsSmall(const ListedFile& file, uint64_t size) const;
  bool uploadSmallFiles(const std::vector<ListedFile>& files, const std::function<void(const ListedFile&)>& whenDone,
                        Others& others, SocketParams& sp, LogBase& log);
  bool resumeUpload(std::string_view remotePath, const XString& localPath, SocketParams& sp, LogBase& log);
  bool uploadFileFromDb(std::string_view remotePath, const DataBuffer& bytes, SocketParams& sp, LogBase& log);
  bool writeFileBytes(std::string_view handle, int64_t offset, const DataBuffer& bytes, SocketParams& sp, LogBase& log);

 private:
  struct ReadRequest {
    uint32_t id;
    uint64_t offset;
    uint32_t size;
  };
  class Download;
  class Answers;

  uint32_t filenameCodePage() const;
  static constexpr size_t kHandleNumberSize = 8;  // at the end of a handle's text
  static void putHandle(std::string_view handle, DataBuffer& body);
  void putPathOrHandle(std::string_view pathOrHandle, bool isHandle, DataBuffer& body) const;
  void putWantedAttributes(bool sizeOnly, DataBuffer& body) const;
  bool serverIs(const char* part) const;  // in any case

  // Sends what was begun, and reads its answer.
  bool ask(SftpAnswer& answer, SocketParams& sp, LogBase& log);
  bool askStatus(const char* request, bool quiet, SocketParams& sp, LogBase& log);
  bool checkStatus(const char* request, bool quiet, const SftpAnswer& answer, LogBase& log);
  void logStatusReply(const char* request, LogBase& log) const;  // m_status
  bool refuseAnswer(const char* why, const SftpAnswer& answer, LogBase& log) const;

  bool removeOnce(std::string_view path, bool quiet, SocketParams& sp, LogBase& log);
  bool openOnce(bool quiet, std::string& path, std::string_view access, std::string_view disposition,
                const XString& likeLocal, std::string& handle, SocketParams& sp, LogBase& log);
  void closeAfterDownload(bool quiet, std::string_view handle, SocketParams& sp, LogBase& log);
  bool takeHandle(const SftpAnswer& answer, bool quiet, std::string_view dirPath, std::string& handle, LogBase& log);
  bool loadSshFxpName(std::string_view body, std::vector<SftpEntry>& out, uint32_t& count,
                      const FileMatchingSpec* filter, LogBase& log);
  void fetchOpened(bool quiet, const Opened& remote, SFtpFileAttr& attr, SocketParams& sp, LogBase& log);
  static bool setTimes(const SFtpFileAttr& attr, OutputFile& file, LogBase& log);
  // Whether the open file has the same bytes before that offset as the local one. Nothing: the reading broke off.
  std::optional<bool> isPartOf(const char* localPath, std::string_view handle, uint64_t size, SocketParams& sp,
                               LogBase& log);
  bool receiveFile(As how, std::string_view handle, const SFtpFileAttr& attr, const XString& localPath,
                   SocketParams& sp, LogBase& log);
  bool saveSmallFile(const ListedFile& listed, const SFtpFileAttr& attr, std::string_view content, SocketParams& sp,
                     LogBase& log);
  enum class Sent : uint8_t { Whole, NotOpened, Refused, Failed };  // the server takes no such file; it broke off
  Sent sendListed(const std::string& path, const char* disposition, const ListedFile& file, bool& localOpenFailed,
                  SocketParams& sp, LogBase& log);
  SFtpFileAttr wholeAttributes(const ListedFile& file, const FileStatus& before) const;
  void putReplace(std::string_view from, std::string_view to);
  bool replaceFile(std::string_view from, std::string_view to, bool exists, SocketParams& sp, LogBase& log);
  bool getWriteStatusReplies(std::deque<uint32_t>& sent, size_t atMost, SocketParams& sp, LogBase& log);
  const char* accessForUpload() const;

  std::unique_ptr<SftpLink> m_link;
  SftpStream m_stream;
  bool m_isReady = false;
  uint32_t m_version = 0;
  std::string m_serverLine;
  XString m_serverCharset;  // of this session; empty: it names none
  uint32_t m_serverWindow = 0;
  LikeLocal m_opensWith = LikeLocal::Both;  // what the server takes
  bool m_renamesOver = false;             // a rename can replace a file
  bool m_stagesUploads = true;            // the server lets us rename what we have sent
  const std::string m_mark = newMark();
  struct {
    uint32_t code = 0;
    std::string message;
  } m_status;                                                  // the server's last one
  std::map<std::string, SftpLastRead, std::less<>> m_handles;  // by their texts
  struct Cached {
    std::string path;
    bool followsLinks;
    SFtpFileAttr attr;
  };
  std::deque<Cached> m_cache;  // the newest last
};

}  // namespace tolvane
