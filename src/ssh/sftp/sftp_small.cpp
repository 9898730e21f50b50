// Small files of a tree. Requests go out together, for many files where nothing can be lost by that.
#include "core/log/refuse.h"
#include "crypto/keys/ssh_wire.h"
#include "io/data_source.h"
#include "io/file_sys.h"
#include "io/output.h"
#include "ssh/sftp/sftp_client.h"

namespace tolvane {

using std::string_view;

constexpr uint32_t kSmall = 16371;  // what every server gives and takes at once

// The answers to requests that went out together. Some servers give them in another order.
class SftpClient::Answers {
 public:
  Answers(SftpStream& stream, SocketParams& sp, LogBase& log) : m_stream(stream), m_sp(sp), m_log(log) {}
  ~Answers() {
    for (const uint32_t id : m_awaited) m_stream.forget(id);
  }
  void expect(uint32_t id) {
    m_awaited.insert(id);
    m_order.push_back(id);
  }
  // That to the next request.
  bool next(SftpAnswer& answer) {
    const uint32_t id = m_order.front();
    m_order.pop_front();
    while (m_awaited.contains(id)) {
      if (!m_stream.readAnswer(id, answer, m_sp, m_log)) return false;
      if (m_awaited.erase(answer.id) == 0) return refuse("Unexpected response.", m_log);
      if (answer.id == id) return true;
      m_early[answer.id] = {answer.type, std::string(answer.body)};
    }
    m_current = std::move(m_early[id]);
    m_early.erase(id);
    answer = {m_current.type, id, m_current.body};
    return true;
  }

 private:
  struct Early {
    uint8_t type = 0;
    std::string body;
  };
  SftpStream& m_stream;
  SocketParams& m_sp;
  LogBase& m_log;
  std::set<uint32_t> m_awaited;
  std::deque<uint32_t> m_order;
  std::map<uint32_t, Early> m_early;
  Early m_current;
};

bool SftpClient::fetchTogether(const std::vector<std::string>& paths, std::vector<std::optional<SFtpFileAttr>>& out,
                               SocketParams& sp, LogBase& log) {
  Answers answers(m_stream, sp, log);
  for (const std::string& path : paths) {
    DataBuffer& body = m_stream.begin(kFxpStat);
    sshPutString(path, body);
    putWantedAttributes(false, body);
    answers.expect(m_stream.end());
  }
  if (!m_stream.flush(sp, log)) return false;
  out.clear();
  out.resize(paths.size());
  for (std::optional<SFtpFileAttr>& attr : out) {
    SftpAnswer answer;
    if (!answers.next(answer)) return false;
    if (answer.type == kFxpStatus) continue;
    SshFields fields(answer.body);
    if (answer.type != kFxpAttrs || !attr.emplace().unpackFileAttr(m_version, fields, log))
      return refuse("Failed to unpack ATTRS", log);
  }
  return true;
}

bool SftpClient::isSmall(const SFtpFileAttr& listed) const {
  return !isCoZServer && listed.hasSize && listed.size <= kSmall;
}

bool SftpClient::downloadSmallFiles(const std::vector<ListedFile>& files,
                                    const std::function<void(const ListedFile&)>& whenDone, SocketParams& sp,
                                    LogBase& log) {
  Answers answers(m_stream, sp, log);
  SFtpFileAttr attr;
  attr.fileType = kSftpRegular;
  for (const ListedFile& file : files) {
    DataBuffer& open = m_stream.begin(kFxpOpen);
    sshPutString(file.remotePath, open);
    if (m_version >= 5) open.appendUint32_be(0x81);  // reads data and attributes
    open.appendUint32_be(m_version >= 5 ? 2 : 1);    // what exists; reads
    attr.packFileAttr(m_version, open);
    answers.expect(m_stream.end());
  }
  if (!m_stream.flush(sp, log)) return false;

  std::vector<const ListedFile*> opened, others;
  SftpAnswer answer;
  for (const ListedFile& file : files) {
    if (!answers.next(answer)) return false;
    (answer.type == kFxpHandle ? opened : others).push_back(&file);
    if (answer.type != kFxpHandle) continue;
    const std::string handle(SshFields(answer.body).string());
    DataBuffer& stat = m_stream.begin(kFxpFstat);
    sshPutString(handle, stat);
    putWantedAttributes(false, stat);
    answers.expect(m_stream.end());
    DataBuffer& read = m_stream.begin(kFxpRead);
    sshPutString(handle, read);
    read.appendInt64_be(0);
    read.appendUint32_be(kSmall);
    answers.expect(m_stream.end());
    sshPutString(handle, m_stream.begin(kFxpClose));
    answers.expect(m_stream.end());
  }
  if (!m_stream.flush(sp, log)) return false;

  for (const ListedFile* const file : opened) {
    if (!answers.next(answer)) return false;
    SshFields fields(answer.body);
    const bool hasAttr = answer.type == kFxpAttrs && attr.unpackFileAttr(m_version, fields, log);
    if (!answers.next(answer)) return false;
    SshFields data(answer.body);
    const string_view content = answer.type == kFxpData ? data.string() : string_view();
    const bool isWhole = hasAttr && attr.hasSize && attr.size == content.size() && data.ok() &&
                         (answer.type == kFxpData || (answer.type == kFxpStatus && data.number() == kFxEof));
    if (isWhole && !saveSmallFile(*file, attr, content, sp, log)) return false;
    isWhole ? whenDone(*file) : others.push_back(file);  // it is another file by now
    if (!answers.next(answer)) return false;
  }
  for (const ListedFile* const file : others) {
    XString localPath;
    localPath.setFromUtf8(file->localPath.c_str());
    if (!downloadFileByName(true, file->remotePath, localPath, false, sp, log)) return false;
    whenDone(*file);
  }
  return true;
}

bool SftpClient::saveSmallFile(const ListedFile& listed, const SFtpFileAttr& attr, string_view content,
                               SocketParams& sp, LogBase& log) {
  OutputFile file;
  uint32_t error = 0;
  if (!file.open(listed.localPath.c_str(), OutputFile::kReplace, error, log))
    return refuse("Failed to create output file on local filesystem.", log);
  file.m_progressByBytes = true;
  if (!file.writeBytes(content.data(), content.size(), sp, log)) return false;
  xferByteCount += content.size();
  file.closeFile();
  if (settings.preserveDate) setLocalTimes(attr, file.path(), log);
  return true;
}

bool SftpClient::uploadWithTime(string_view remotePath, const XString& localPath, bool& localOpenFailed,
                                SocketParams& sp, LogBase& log) {
  int64_t created = 0, accessed = 0, modified = 0;
  {
    FileDataSource source;
    localOpenFailed = !source.openDataSourceFile(localPath, log);
    if (localOpenFailed) return refuse("The local file to be uploaded could not be opened.", log);
    if (!source.getFileTimes(created, accessed, modified))
      return refuse("Failed to get local file's last-mod date/time.", log);
  }
  return uploadFileByName(remotePath, localPath, true, localOpenFailed, sp, log) &&
         setLastModifiedTime(false, remotePath, false, modified, sp, log);
}

bool SftpClient::sendsSmall(uint64_t size) const {
  return size <= kSmall && settings.sendAhead && settings.uploadChunkSize >= kSmall &&
         (m_serverWindow == 0 || m_serverWindow >= 120000);
}

// The whole of a file, unless it can't be read or has grown.
static bool readSmallFile(const std::string& path, DataBuffer& out, int64_t& modified) {
  LogNull quiet;
  TolvaneHandle file;
  FileStatus status;
  uint32_t size = 0;
  bool isEnd = false;
  if (!out.ensureBuffer(kSmall + 1) || !FileSys::openRegularFileInto(file, path.c_str(), status, quiet) ||
      !file.readBytes(out.getData(), kSmall + 1, size, isEnd, quiet) || size > kSmall)
    return false;
  out.setDataSize(size);
  modified = status.modified;
  return true;
}

// A file that is made here counts as very old until it is complete, so that the next synchronisation uploads it again
// if this one is cut off.
bool SftpClient::uploadSmallFiles(const std::vector<ListedFile>& files, bool replaces,
                                  const std::function<void(const ListedFile&)>& whenDone,
                                  std::vector<const ListedFile*>& others, SocketParams& sp, LogBase& log) {
  const uint32_t timeFlag = m_version < 4 ? kAttrAccessTime : kAttrModifyTime;
  Answers answers(m_stream, sp, log);
  SFtpFileAttr none, old, whole;
  none.fileType = kSftpRegular;
  old.fileType = whole.fileType = kSftpUnknown;
  old.validFlags = timeFlag;
  old.accessTime.seconds = old.modifyTime.seconds = 1;
  whole.validFlags = timeFlag;
  struct Sent {
    const ListedFile* file = nullptr;
    DataBuffer content;
    int64_t modified = 0;
  };
  std::deque<Sent> all;
  for (const ListedFile& file : files) {
    Sent& sent = all.emplace_back();
    sent.file = &file;
    if (!readSmallFile(file.localPath, sent.content, sent.modified)) {  // then the server's file stays as it is
      all.pop_back();
      others.push_back(&file);
      continue;
    }
    DataBuffer& open = m_stream.begin(kFxpOpen);
    sshPutString(file.remotePath, open);
    // Write data and attributes; make the file, which either must be new or is emptied.
    if (m_version >= 5) open.appendUint32_be(0x102);
    open.appendUint32_be(m_version >= 5 ? replaces : replaces ? 0x1A : 0x2A);
    none.packFileAttr(m_version, open);
    answers.expect(m_stream.end());
    if (!file.isMissing) continue;
    DataBuffer& setTime = m_stream.begin(kFxpSetstat);
    sshPutString(file.remotePath, setTime);
    old.packFileAttr(m_version, setTime);
    answers.expect(m_stream.end());
  }
  if (!m_stream.flush(sp, log)) return false;

  std::vector<const ListedFile*> opened;
  SftpAnswer answer;
  for (const Sent& sent : all) {
    if (!answers.next(answer)) return false;
    const std::string handle(answer.type == kFxpHandle ? SshFields(answer.body).string() : string_view());
    if (sent.file->isMissing && !answers.next(answer)) return false;
    (handle.empty() ? others : opened).push_back(sent.file);
    if (handle.empty()) continue;
    DataBuffer& write = m_stream.begin(kFxpWrite);
    sshPutString(handle, write);
    write.appendInt64_be(0);
    sshPutString(sent.content.view(), write);
    answers.expect(m_stream.end());
    whole.accessTime.seconds = whole.modifyTime.seconds = sent.modified;
    DataBuffer& finish = m_stream.begin(kFxpFsetstat);
    sshPutString(handle, finish);
    whole.packFileAttr(m_version, finish);
    answers.expect(m_stream.end());
    sshPutString(handle, m_stream.begin(kFxpClose));
    answers.expect(m_stream.end());
    xferByteCount += sent.content.getSize();
    if (sp.m_monitor && sp.m_monitor->consumeProgress(sent.content.getSize(), log)) sp.m_aborted = true;
  }
  clearCache();
  if (!m_stream.flush(sp, log)) return false;

  for (const ListedFile* const file : opened) {
    bool isStored = true;
    for (const char* const request : {"SSH_FXP_WRITE", "FXP_FSETSTAT", "FXP_CLOSE"}) {
      if (!answers.next(answer)) return false;
      if (!checkStatus(request, true, answer, log)) isStored = false;
    }
    isStored ? whenDone(*file) : others.push_back(file);
  }
  return true;
}

}  // namespace tolvane
