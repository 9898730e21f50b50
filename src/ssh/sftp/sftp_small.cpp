// Small files of a tree: what follows the opening of a file goes out at once, so that each costs two round trips.
#include "core/log/refuse.h"
#include "crypto/keys/ssh_wire.h"
#include "io/data_source.h"
#include "io/file_list.h"
#include "io/output.h"
#include "ssh/sftp/sftp_client.h"

namespace tolvane {

using std::string_view;

constexpr uint32_t kSmall = 16371;  // what every server gives and takes at once

// The answers to requests that went out together, in their order.
class SftpClient::Answers {
 public:
  Answers(SftpStream& stream, SocketParams& sp, LogBase& log) : m_stream(stream), m_sp(sp), m_log(log) {}
  ~Answers() {
    for (const uint32_t id : m_ids) m_stream.forget(id);
  }
  void expect(uint32_t id) { m_ids.push_back(id); }
  bool next(SftpAnswer& answer) {
    const uint32_t id = m_ids.front();
    m_ids.pop_front();
    return m_stream.readAnswer(id, answer, m_sp, m_log) && (answer.id == id || refuse("Unexpected response.", m_log));
  }

 private:
  SftpStream& m_stream;
  SocketParams& m_sp;
  LogBase& m_log;
  std::deque<uint32_t> m_ids;
};

bool SftpClient::downloadListedFile(string_view remotePath, const SFtpFileAttr& listed, const XString& localPath,
                                    SocketParams& sp, LogBase& log) {
  const auto anyFile = [&] { return downloadFileByName(true, remotePath, localPath, false, sp, log); };
  if (isCoZServer || !listed.hasSize || listed.size > kSmall) return anyFile();
  Opened remote;
  if (!sftpOpenFile(true, remotePath, "readOnly", "openExisting", XString(), remote, sp, log)) return false;
  DataBuffer handle;
  putHandle(remote.handle, handle);
  m_handles.erase(remote.handle);
  SFtpFileAttr attr;
  DataBuffer content;
  {
    Answers answers(m_stream, sp, log);
    DataBuffer& stat = m_stream.begin(kFxpFstat);
    stat.appendDb(handle);
    if (m_version >= 4) stat.appendUint32_be(m_version == 4 ? 0xFD : 0x8000FFFD);
    answers.expect(m_stream.end());
    DataBuffer& read = m_stream.begin(kFxpRead);
    read.appendDb(handle);
    read.appendInt64_be(0);
    read.appendUint32_be(kSmall);
    answers.expect(m_stream.end());
    m_stream.begin(kFxpClose).appendDb(handle);
    answers.expect(m_stream.end());
    SftpAnswer answer;
    if (!m_stream.flush(sp, log) || !answers.next(answer)) return false;
    SshFields fields(answer.body);
    const bool hasAttr = answer.type == kFxpAttrs && attr.unpackFileAttr(m_version, fields, log);
    if (!answers.next(answer)) return false;
    SshFields data(answer.body);
    if (answer.type == kFxpData) content.append(data.string());
    const bool isWhole = hasAttr && attr.hasSize && attr.size == content.getSize() && data.ok() &&
                         (answer.type == kFxpData || (answer.type == kFxpStatus && data.number() == kFxEof));
    if (!answers.next(answer)) return false;
    if (!isWhole) return anyFile();  // it is another file by now
  }
  OutputFile file;
  uint32_t error = 0;
  if (!file.open(localPath.getUtf8(), OutputFile::kReplace, error, log))
    return refuse("Failed to create output file on local filesystem.", log);
  file.m_progressByBytes = true;
  if (!file.writeDb(content, sp, log)) return false;
  xferByteCount += content.getSize();
  file.closeFile();
  if (settings.preserveDate) setLocalTimes(attr, localPath, log);
  return true;
}

bool SftpClient::uploadWithTime(string_view remotePath, const XString& localPath, bool& localOpenFailed,
                                SocketParams& sp, LogBase& log) {
  FileDataSource source;
  int64_t created = 0, accessed = 0, modified = 0;
  localOpenFailed = !source.openDataSourceFile(localPath, log);
  if (localOpenFailed) return refuse("The local file to be uploaded could not be opened.", log);
  if (!source.getFileTimes(created, accessed, modified))
    return refuse("Failed to get local file's last-mod date/time.", log);
  uint8_t content[kSmall + 1];
  uint32_t size = 0;
  bool isSmall = source.getFileSize64(log) <= int64_t(kSmall) && settings.sendAhead &&
                 settings.uploadChunkSize >= kSmall && (m_serverWindow == 0 || m_serverWindow >= 120000);
  while (isSmall && !source.endOfStream()) {
    uint32_t n = 0;
    bool isEnd = false;
    if (!source.readSource(content + size, uint32_t(sizeof content) - size, n, isEnd, sp, 0, log))
      return refuse("Failed to get next chunk from data source.", log);
    if (n == 0) break;
    size += n;
    isSmall = size <= kSmall;  // it may be growing
  }
  source.closeFileDataSource();
  if (!isSmall) {
    return uploadFileByName(remotePath, localPath, true, localOpenFailed, sp, log) &&
           setLastModifiedTime(false, remotePath, false, modified, sp, log);
  }
  Opened remote;
  if (!sftpOpenFile(true, remotePath, accessForUpload(), "createTruncate", localPath, remote, sp, log)) return false;
  DataBuffer handle;
  putHandle(remote.handle, handle);
  m_handles.erase(remote.handle);
  clearCache();
  SFtpFileAttr attr;
  attr.fileType = kSftpUnknown;
  attr.validFlags = m_version < 4 ? kAttrAccessTime : kAttrModifyTime;
  attr.accessTime.seconds = attr.modifyTime.seconds = modified;
  Answers answers(m_stream, sp, log);
  if (size > 0) {
    DataBuffer& write = m_stream.begin(kFxpWrite);
    write.appendDb(handle);
    write.appendInt64_be(0);
    sshPutString({reinterpret_cast<const char*>(content), size}, write);
    answers.expect(m_stream.end());
  }
  DataBuffer& setTime = m_stream.begin(kFxpFsetstat);
  setTime.appendDb(handle);
  attr.packFileAttr(m_version, setTime);
  answers.expect(m_stream.end());
  m_stream.begin(kFxpClose).appendDb(handle);
  answers.expect(m_stream.end());
  SftpAnswer answer;
  if (!m_stream.flush(sp, log)) return false;
  if (size > 0 && !(answers.next(answer) && checkStatus("SSH_FXP_WRITE", false, answer, log))) return false;
  xferByteCount += size;
  if (sp.m_monitor && sp.m_monitor->consumeProgress(size, log)) sp.m_aborted = true;
  if (!answers.next(answer)) return false;
  const bool hasTime = checkStatus("SetLastModifiedTime", true, answer, log);
  if (!answers.next(answer) || !checkStatus("FXP_CLOSE", false, answer, log)) return false;
  return hasTime || setLastModifiedTime(false, remote.path, false, modified, sp, log);
}

}  // namespace tolvane
