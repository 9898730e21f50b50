// Uploads: parts are sent ahead of the answers to earlier ones. One refused part fails the whole.
#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/keys/ssh_wire.h"
#include "io/data_source.h"
#include "io/file_list.h"
#include "io/file_sys.h"
#include "platform/system.h"
#include "ssh/sftp/sftp_client.h"

namespace tolvane {

using std::string_view;

// With the largest chunk, 32 writes are up to 8355840 bytes on their way without an answer.
constexpr size_t kMaxAhead = 32;
// The 1024 bytes between the two numbers leave room for what precedes the data in a packet: type,
// number, handle, offset and lengths.
constexpr uint32_t kMaxChunk = 261120;  // OpenSSH drops a session that sends packets of more than 262144 bytes

// Waits until no more than atMost writes are unanswered; 0 waits for all of them. Each answer
// takes one number out of sent, so what remains there after a failure is exactly what the caller
// still has to forget.
bool SftpClient::getWriteStatusReplies(std::deque<uint32_t>& sent, size_t atMost, SocketParams& sp, LogBase& log) {
  // Those that have come are taken in any case, so that the server never waits for us.
  while (!sent.empty() && (sent.size() > atMost || m_stream.hasAnswer(sp))) {
    SftpAnswer answer;
    // readAnswer wants the number of the earliest request that waits, but may give the answer to a
    // later one.
    if (!m_stream.readAnswer(sent.front(), answer, sp, log)) {
      if (sp.m_connectionClosed)
        log.LogInfo("Try setting the SFtp.UploadChunkSize property to a small value such as 4096 or 2048.");
      return refuse("Failed to read packet (write status response) in SFTP file upload", log);
    }
    const auto request = std::find(sent.begin(), sent.end(), answer.id);
    // Servers may answer out of order, so the number of the answer is looked up. One that isn't in
    // the list takes the place of the earliest, so the list shrinks in any case. This comes before
    // the status check, since a refused write has been answered too.
    sent.erase(request == sent.end() ? sent.begin() : request);
    if (!checkStatus("SSH_FXP_WRITE", false, answer, log)) return false;
  }
  return true;
}

// Writes the source from its current position to its end, beginning at offset in the remote file.
// True means that the server has confirmed each part, not just that all were sent.
bool SftpClient::writeDataSource(bool quiet, string_view handle, uint64_t offset, DataSource& source, SocketParams& sp,
                                 LogBase& log) {
  const LogContextExitor context(log, "writeDataSource", !quiet || log.m_verboseLogging);
  uint32_t chunkSize = std::min(settings.uploadChunkSize, kMaxChunk);
  // Small windows get chunks of which several fit: with a window of 32768 bytes a chunk has at
  // most 3600, so nine of them take 32400. From 120000 on, and for 0, the configured size stays.
  if (m_serverWindow != 0) {
    if (m_serverWindow < 36000)
      chunkSize = std::min(chunkSize, 3600u);
    else if (m_serverWindow < 80000)
      chunkSize = std::min(chunkSize, 8000u);
    else if (m_serverWindow < 120000)
      chunkSize = std::min(chunkSize, 12000u);
  }
  // With 1, the call in the loop waits for 0 open writes, so a part is sent only after the one
  // before it was confirmed. With 32, up to 31 may stay open.
  const size_t maxAhead = settings.sendAhead ? kMaxAhead : 1;
  if (!settings.sendAhead && log.m_verboseLogging) log.LogInfo("The NoUploadPreSend directive is in effect.");
  DataBuffer handleBytes, chunk;
  // The handle is encoded once, since it is the same in all the requests.
  putHandle(handle, handleBytes);
  if (!chunk.ensureBuffer(chunkSize)) return false;
  source.m_progressByBytes = true;
  uploadRate.beginPerformanceChunk();
  std::deque<uint32_t> sent;
  const uint64_t start = offset;
  // A lambda, so that whichever way the loop ends, the steps below it still run.
  const auto run = [&] {
    while (!source.endOfStream()) {
      uint32_t n = 0;
      bool isEnd = false;
      if (!source.readSourcePM(chunk.getData(), chunkSize, n, isEnd, sp, m_stream.maxSilence(), log))
        return refuse("Failed to get next chunk from data source.", log);
      if (n == 0) break;
      DataBuffer& body = m_stream.begin(kFxpWrite);
      body.appendDb(handleBytes);
      body.appendInt64_be(int64_t(offset));
      sshPutString({reinterpret_cast<const char*>(chunk.getData()), n}, body);
      // The number is noted before the flush, so it is also forgotten if sending fails.
      sent.push_back(m_stream.end());
      if (!m_stream.flush(sp, log)) return refuse("Failed to send packet in SFTP file upload", log);
      // Moves on when the part is sent, not when it is confirmed. That is why the offset is kept
      // for the next write only if the whole run succeeded.
      offset += n;
      xferByteCount += n;
      uploadRate.updatePerformance(n, sp.m_monitor);
      if (!getWriteStatusReplies(sent, maxAhead - 1, sp, log))
        return refuse("Failed to get write status replies (1)", log);
    }
    return getWriteStatusReplies(sent, 0, sp, log);
  };
  const bool ok = run();
  // After a failure, answers to these can still arrive. The stream then passes over them, and the
  // session stays usable for other requests. After a success the list is empty.
  for (const uint32_t id : sent) m_stream.forget(id);
  uploadRate.endPerformanceChunk(sp.m_monitor);
  // After a failure nobody knows how much is there, so the next write begins where this one did.
  if (SftpLastRead* const state = findHandle(handle); state && ok) state->m_nextWriteIdx = offset;
  if (!quiet) log.LogDataInt64("totalNumBytesSent", int64_t(offset - start));
  return ok;
}

// Sends a local file through an open handle. When resuming, it skips as many local bytes as the
// server has, without comparing them; resumeUpload does that beforehand.
bool SftpClient::uploadFile(bool quiet, string_view handle, const XString& localPath, bool resume, int64_t remoteSize,
                            SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "uploadFile", !quiet || log.m_verboseLogging);
  if (!quiet) log.LogDataX("fromLocalPath", localPath);
  SftpLastRead* const state = findHandle(handle);
  if (!state) return refuse("Invalid handle.", log);
  const bool tells = !quiet || log.m_verboseLogging;
  if (tells && remoteSize >= 0) log.LogDataInt64("existingRemoteFileSize", remoteSize);
  uint64_t start = 0;
  if (resume) {
    if (remoteSize == kAskForSize) {
      log.LogInfo("Resuming upload.  Getting remote file size..");
      remoteSize = getFileSize(quiet, handle, true, true, sp, log);
    }
    // A negative size counts as 0, so the file is then sent from its beginning.
    start = uint64_t(std::max<int64_t>(remoteSize, 0));
    log.LogDataInt64("startingRemoteFileSize", int64_t(start));
  }
  FileDataSource source;
  if (!source.openDataSourceFile(localPath, log)) return refuse("Failed to create data source", log);
  const int64_t localSize = source.getFileSize64(log);
  if (localSize < 0) return false;
  if (!quiet && sp.m_monitor) sp.m_monitor->progressReset(localSize, log);
  // Must come before the subtraction and the seek below, which rely on start lying within the
  // local file.
  if (start > uint64_t(localSize)) return refuse("The file on the server is larger than the local one.", log);
  if (start > 0) {
    // Nothing is missing, so no write is sent.
    if (start == uint64_t(localSize)) return true;
    if (!source.seekSource(int64_t(start), log)) return refuse("Failed to seek ahead on local file.", log);
    log.LogDataInt64("numBytesToUpload", localSize - int64_t(start));
    // The skipped part counts as done. With 400 of 1000 bytes on the server, the progress begins
    // at 40 percent and 600 bytes follow.
    if (!quiet && sp.m_monitor) sp.m_monitor->consumeProgressNoAbort(int64_t(start), log);
  }
  const int64_t begin = monotonicMs();
  // Without a resumed part the write goes on where the last successful one through this handle
  // ended, or at 0 for a fresh handle.
  const uint64_t position = start > 0 ? start : state->m_nextWriteIdx.value_or(0);
  if (!writeDataSource(quiet, handle, position, source, sp, log)) return false;
  if (!tells) return true;
  // A short upload can take 0 ms, which must not become a divisor. The rate covers what was sent:
  // 600 bytes in 300 ms are 2000 per second.
  if (const int64_t elapsed = monotonicMs() - begin; elapsed > 0) {
    log.LogDataInt64("elapsedTimeMs", elapsed);
    log.LogDataInt64("bytesPerSecond", int64_t(double(localSize - int64_t(start)) * 1000 / double(elapsed)));
  }
  log.LogInfo("uploadFileSuccess");
  return true;
}

// One kind of server, recognised by its identification line, gets its files opened for reading as
// well.
const char* SftpClient::accessForUpload() const {
  return m_serverLine.find("Devart") != std::string::npos ? "readWrite" : "writeOnly";
}

bool SftpClient::uploadFileByName(string_view remotePath, const XString& localPath, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "uploadFileByName");
  log.LogData("remoteFilePath", textOf(remotePath).c_str());
  log.LogDataX("localFilePath", localPath);
  // Taken before the upload. If the file changes meanwhile, the remote one gets the older time,
  // and a later comparison still sees the local one as newer.
  FileStatus before;
  if (!FileSys::status(localPath.getUtf8(), before))
    return refuse("The local file to be uploaded could not be opened.", log);
  Opened remote;
  {
    // Opened on trial and closed again at once. The next step truncates the remote file, which
    // must not happen for a local file that can't be read.
    FileDataSource source;
    if (!source.openDataSourceFile(localPath, log))
      return refuse("The local file to be uploaded could not be opened.", log);
  }
  if (!sftpOpenFile(false, remotePath, accessForUpload(), "createTruncate", localPath, remote, sp, log))
    return refuse("Failed to open file.", log);
  const int64_t begin = monotonicMs();
  bool ok =
      uploadFile(false, remote.handle, localPath, false, kAskForSize, sp, log) || refuse("Failed to upload file.", log);
  log.LogDataInt64("fileUploadTimeMs", monotonicMs() - begin);
  // Says that the time still has to be set. It is tried through the handle first; if that is
  // refused, it is tried by path once the handle is closed. A time that can't be set is logged and
  // doesn't fail the upload.
  bool setsTime = ok && settings.preserveDate;
  if (setsTime && setLastModifiedTime(false, remote.handle, true, before.modified, sp, log)) setsTime = false;
  if (setsTime) {
    log.LogInfo(
        "Failed to preserve the last-mod date/time for the uploaded file.  Will retry after closing the handle.");
  }
  // The handle is closed after a failed upload too, as long as the session works; otherwise it
  // would stay open on the server.
  if (isReady() && !sp.m_aborted) {
    // Servers that store the data later tell here that there was no room.
    if (!sftpCloseHandle(false, remote.handle, sp, log)) ok = false;
    if (ok && setsTime && !setLastModifiedTime(false, remote.path, false, before.modified, sp, log))
      log.LogInfo("Unable to preserve the last-mod date/time for the uploaded file.");
  }
  // What the cache knows about the file, such as its size, is out of date now, even if the upload
  // failed halfway.
  clearCache();
  return ok;
}

// Goes on with a partial upload, but only after comparing what the server has with the beginning
// of the local file. If that differs, the file is sent anew from the start.
bool SftpClient::resumeUpload(string_view remotePath, const XString& localPath, SocketParams& sp, LogBase& log) {
  clearCache();  // an old size would leave a gap
  SFtpFileAttr attr;
  Opened remote;
  // Cleared so that the code read below comes from this request and not from an earlier one.
  m_status = {};
  const bool exists = fetchAttributes(false, remotePath, true, false, false, attr, sp, log);
  // Only these two codes prove that the file is missing. Any other failure says nothing about it,
  // and guessing could damage a file that exists.
  if (!exists && m_status.code != kFxNoSuchFile && m_status.code != kFxNoSuchPath)
    return refuse("The server does not tell whether the file is there.", log);
  if (exists && (!attr.hasSize || attr.size > INT64_MAX))
    return refuse("The server does not tell how much of the file is there.", log);
  int64_t remoteSize = exists ? int64_t(attr.size) : 0;
  const char* disposition = exists ? "openExisting" : "createNew";
  FileStatus here;
  // A remote file that is larger than the local one isn't compared, as uploadFile refuses it
  // anyway.
  if (remoteSize > 0 && FileSys::status(localPath.getUtf8(), here) && attr.size <= here.size) {
    Opened part;
    if (sftpOpenFile(true, remotePath, "readOnly", "openExisting", XString(), part, sp, log)) {
      const std::optional<bool> isPart = isPartOf(localPath.getUtf8(), part.handle, attr.size, sp, log);
      // Closed before the file is opened again for writing.
      closeAfterDownload(true, part.handle, sp, log);
      // An empty result means that the comparison itself failed, which is no reason to replace the
      // file; false means that the bytes differ.
      if (!isPart || !isReady() || sp.hasAnyError()) return false;
      if (!*isPart) {
        log.LogInfo("What the server has is no part of this file, and is replaced.");
        disposition = "createTruncate";
        // Has to change along with the disposition. If 400 bytes were cut off and the upload still
        // began at 400, the file would start with a gap.
        remoteSize = 0;
      }
    } else if (part.statusCode != kFxPermissionDenied) {  // where nobody may read it, its size has to do
      return refuse("What is there already could not be compared.", log);
    }
  }
  if (!sftpOpenFile(false, remotePath, accessForUpload(), disposition, localPath, remote, sp, log)) return false;
  const bool ok = uploadFile(false, remote.handle, localPath, true, remoteSize, sp, log);
  clearCache();
  // ok is tested last, so that the handle is closed after a failed upload too.
  if (!isReady() || sp.m_aborted || !sftpCloseHandle(false, remote.handle, sp, log) || !ok) return false;
  int64_t created, accessed, modified;
  if (settings.preserveDate && !(FileSys::getFileTimes(localPath.getUtf8(), created, accessed, modified, log) &&
                                 setLastModifiedTime(false, remote.path, false, modified, sp, log)))
    log.LogInfo("Unable to preserve the last-mod date/time for the uploaded file.");
  return true;
}

// Replaces the remote file with bytes from memory. There is no local file, so no time is carried
// over.
bool SftpClient::uploadFileFromDb(string_view remotePath, const DataBuffer& bytes, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "uploadFileFromDb");
  log.LogData("remoteFilePath", textOf(remotePath).c_str());
  Opened remote;
  if (!sftpOpenFile(false, remotePath, accessForUpload(), "createTruncate", XString(), remote, sp, log))
    return refuse("Failed to open remote file.", log);
  if (sp.m_monitor) sp.m_monitor->progressReset(bytes.getSize(), log);
  MemoryDataSource source;
  source.initializeMemSource(bytes.getData(), bytes.getSize());
  const bool ok = writeDataSource(false, remote.handle, 0, source, sp, log) || refuse("Failed to upload file.", log);
  clearCache();
  if (!isReady() || sp.m_aborted) return false;
  // Closing comes first, so it also happens after a failed write; a failure to close fails the
  // call.
  return sftpCloseHandle(false, remote.handle, sp, log) && ok;
}

// Writes at the given offset through a handle that the caller keeps open. A negative offset means
// to continue: after the last successful write through this handle, or, if there was none, at the
// end of the remote file.
bool SftpClient::writeFileBytes(string_view handle, int64_t offset, const DataBuffer& bytes, SocketParams& sp,
                                LogBase& log) {
  const LogContextExitor context(log, "writeFileBytes");
  if (offset < 0) {
    const SftpLastRead* const state = findHandle(handle);
    if (!state) return refuse("Invalid handle.", log);
    offset = state->m_nextWriteIdx ? int64_t(*state->m_nextWriteIdx) : getFileSize(false, handle, true, true, sp, log);
    if (offset < 0) return refuse("The server does not tell where the file ends.", log);
    log.LogDataInt64("currentRemoteFilePosition", offset);
  }
  if (sp.m_monitor) sp.m_monitor->progressReset(bytes.getSize(), log);
  MemoryDataSource source;
  source.initializeMemSource(bytes.getData(), bytes.getSize());
  const bool ok = writeDataSource(false, handle, uint64_t(offset), source, sp, log);
  // Done after a failure too, since some of the parts may have arrived.
  clearCache();
  return ok;
}

}  // namespace tolvane
