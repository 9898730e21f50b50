// Downloads: many requests are on their way at once, and what comes is written as it arrives.
#include <algorithm>

#include "core/call/percent_paused.h"
#include "core/log/refuse.h"
#include "io/file_list.h"
#include "io/staged_file.h"
#include "io/unfinished_name.h"
#include "net/files/end_of_part.h"
#include "ssh/sftp/sftp_client.h"

namespace tolvane {

using std::string_view;

// Ceilings for how many requests are on their way at once. A run that starts with one request
// doubles after a full answer, so it goes 1, 2, 4 and so on up to 64, or 1, 2, 3 under the smaller
// ceiling.
constexpr size_t kMaxRequests = 64, kMaxRequestsForRecords = 3;
// The message for a timeout in run() says 60 seconds as well, so the two must change together.
constexpr MaxWait kMaxSilence = MaxWait::ms(60000);

// One run over a range of a file.
class SftpClient::Download {
 public:
  // The object holds references to the output, the counters and the call's parameters, so these
  // must outlive it; downloadToOutput uses it as a temporary within one statement. With an open
  // end m_end is the largest uint64_t, so requests go on until an answer tells the end or
  // something fails.
  Download(SftpClient& client, string_view handle, const Range& range, _qxOutput& out, Received& received,
           SocketParams& sp, LogBase& log)
      : m_client(client),
        m_stream(client.m_stream),
        m_range(range),
        m_output(out),
        m_received(received),
        m_sp(sp),
        m_log(log),
        m_maxSilence(m_stream.maxSilence()),
        m_next(range.offset),
        m_end(range.untilEnd ? UINT64_MAX : range.offset + range.numBytes) {
    putHandle(handle, m_handle);
    m_maxRequests = client.isCoZServer ? kMaxRequestsForRecords : kMaxRequests;
    // This size also decides in takeData what counts as a full answer. With 64 requests of 16371
    // bytes, up to 1,047,744 bytes are on their way at once.
    m_requestSize = client.isCoZServer ? 32755 : client.m_serverLine.starts_with("SSH-2.0-OpenSSH_5.") ? 7279 : 16371;
    m_numRequests = range.untilEnd ? 1 : m_maxRequests;  // many files of unknown size are short
    m_stream.setMaxSilence(kMaxSilence);
  }
  // Runs however run() has ended. The stream belongs to the client and lives on, so it gets its
  // former limit back, and the ids still unanswered are handed to forget(), since nobody here will
  // read their answers.
  ~Download() {
    m_stream.setMaxSilence(m_maxSilence);
    forgetFrom(m_sent.begin());
  }

  // Alternates between sending and taking one answer. takeData and takeStatus change m_next,
  // m_end, m_numRequests and the eof flag, and request() acts on these in the next round. True
  // means that nothing is left to ask for, not that the expected number of bytes came; callers
  // that care use isComplete.
  bool run() {
    for (;;) {
      // Answers that are already buffered are taken first, so that several free places are filled
      // and sent in one go. Before a wait for the network, request() runs and with it the check
      // for an abort.
      if ((m_sent.empty() || !m_stream.hasBufferedAnswer()) && !request()) return false;
      // Still empty after request() means that the end was told or m_next has reached m_end. A
      // range of zero bytes ends here at once, without any request.
      if (m_sent.empty()) return true;
      SftpStream::Head head;
      // The id of the oldest request is what the stream is asked for, but head.id may be that of
      // another one, which is why both handlers look it up.
      if (!m_stream.readHead(m_sent.front().id, head, m_sp, m_log)) {
        return m_sp.m_timedOut ? refuse("Did nothing for 60 seconds!", m_log) : false;
      }
      if (head.type == kFxpData) {
        if (!takeData(head.id)) return false;
      } else if (head.type == kFxpStatus) {
        if (!takeStatus(head.id)) return false;
      } else {
        return refuse("Unexpected FXP message.", "fxpMsgType", sftpTypeName(head.type), m_log);
      }
    }
  }

 private:
  using Place = std::deque<ReadRequest>::iterator;

  bool request() {
    if (m_sp.abortCheck(m_log)) {  // sending would fail as well, and leave the session in doubt
      m_sp.m_aborted = true;
      return refuse("Aborted by application.", m_log);
    }
    // The window is filled up to m_numRequests. After the end has been told nothing more is sent,
    // though earlier requests may still be waiting for their answers.
    while (!m_received.eof && m_sent.size() < m_numRequests && m_next < m_end) {
      // The last request asks for a byte more than there should be.
      const uint64_t left = m_end - m_next;
      // Take a whole file of 20000 bytes and a request size of 16371. The first request asks for
      // 16371 bytes, the second for 3629 + 1 = 3630. If 3629 come, m_next goes back to 20000 and
      // the run ends; if 3630 come, the file has grown and takeData opens the end. Other ranges
      // ask for exactly what is left.
      const uint32_t size = left <= m_requestSize ? uint32_t(left + m_range.isWholeFile) : m_requestSize;
      DataBuffer& body = m_stream.begin(kFxpRead);
      body.appendDb(m_handle);
      body.appendInt64_be(int64_t(m_next));
      body.appendUint32_be(size);
      m_sent.push_back({m_stream.end(), m_next, size});
      m_next += size;
    }
    // Flushes even if the loop has added nothing, which also sends a message that was begun
    // earlier, such as the close that closeAfterDownload leaves behind.
    return m_stream.flush(m_sp, m_log) || refuse("Failed to send FXP_READ..", m_log);
  }

  // Drops requests from the given place to the back. It leaves m_next alone, so a caller that
  // still wants those bytes must set it back itself.
  void forgetFrom(Place first) {
    for (Place request = first; request != m_sent.end(); ++request) m_stream.forget(request->id);
    m_sent.erase(first, m_sent.end());
  }

  Place find(uint32_t id) {
    return std::find_if(m_sent.begin(), m_sent.end(), [&](const ReadRequest& request) { return request.id == id; });
  }

  bool refuseId(const char* why, uint32_t id) { return refuse(why, "fxpRequestId", id, m_log); }

  // The message holds a length, that many bytes and perhaps one more byte about the end. Bytes go
  // to the output straight away, so they are accepted for the oldest request alone; otherwise the
  // output would get them in the wrong order.
  bool takeData(uint32_t id) {
    const Place place = find(id);
    if (place == m_sent.end()) return refuseId("Received non-matching request ID in FXP_DATA", id);
    if (place != m_sent.begin()) {  // it answers in another order, so each request waits for the one before
      // The bytes that came are given up and reading starts again at the oldest open offset. If
      // requests for 0, 16371 and 32742 are out and the second is answered first, m_next becomes
      // 0, and from then on one request is out at a time until this run ends.
      m_next = m_sent.front().offset;
      // Its answer is here already, so it is erased without forget(). The erase invalidates
      // iterators, hence the fresh begin() in the next step.
      m_sent.erase(place);
      forgetFrom(m_sent.begin());
      m_maxRequests = m_numRequests = 1;
      return true;
    }
    const ReadRequest request = m_sent.front();
    m_sent.pop_front();
    uint32_t size = 0;
    if (!m_stream.readNumber(size, m_sp, m_log)) return false;
    const uint32_t rest = m_stream.sizeOfRest();
    // The first test must come first: with size above rest the unsigned subtraction would wrap
    // round.
    if (size > rest || rest - size > 1) {  // the last byte can tell that this is the end
      m_log.LogDataUint32("szFxpData", size);
      return refuse("Inconsistent FX_DATA message", "fxpPacketMsgDataLen", rest, m_log);
    }
    const bool tellsEnd = rest > size;
    // More bytes than asked for would overlap the range of the next request and be written twice.
    if (size > request.size) {
      m_log.LogDataUint32("numBytesRequested", request.size);
      return refuse("The server sent more than was asked for.", "fxpMsgDataLen", size, m_log);
    }
    // The message is passed on in pieces as they arrive, so it need not fit in memory as a whole.
    for (uint32_t left = size; left > 0;) {
      string_view bytes;
      if (!m_stream.readSome(bytes, left, m_sp, m_log)) return false;
      if (!m_output.writeBytes(bytes.data(), bytes.size(), m_sp, m_log)) {
        return refuse("The entire FXP_DATA message was not emitted to the output.", "szFxpMsgDataRemaining", left,
                      m_log);
      }
      left -= uint32_t(bytes.size());
      // Counted after the write has succeeded, so numBytes is what the output really took, even
      // when the run fails halfway. receiveFile and readFileBytes rely on that.
      m_received.numBytes += bytes.size();
      m_client.xferByteCount += bytes.size();
      m_client.downloadRate.updatePerformance(bytes.size(), m_sp.m_monitor);
    }
    string_view end;
    // This byte is read even though it may be zero, and must be read after the data. Zero means
    // that the file goes on.
    if (tellsEnd && !m_stream.readSome(end, 1, m_sp, m_log)) return false;
    if (tellsEnd && end[0] != 0) {
      m_received.eof = true;
      forgetFrom(m_sent.begin());
    } else if (size == request.size || m_client.isCoZServer) {
      // A full answer doubles the window up to the ceiling. A short one from a server marked
      // isCoZServer is treated the same, so the requests behind it stay valid there.
      m_numRequests = std::min(m_numRequests * 2, m_maxRequests);
      if (request.offset + size > m_end) m_end = UINT64_MAX;  // the file is longer than the server has said
    } else {
      // The requests behind this one would leave a gap.
      if (size == 0) return refuse("Empty FXP message data?", m_log);
      // An empty answer was refused above because m_next would not move and the same request would
      // be sent again and again.
      forgetFrom(m_sent.begin());
      constexpr uint32_t kSmallestRequest = 4096;  // a short answer may also be an accident
      m_next = request.offset + size;
      // Later requests shrink to what the server seems willing to give. If 8192 of 16371 bytes
      // come, the next ones ask for 8192; if 1000 come, they ask for 4096. The window starts again
      // at one and can grow.
      m_requestSize = std::max(size, kSmallestRequest);
      m_numRequests = 1;
    }
    return true;
  }

  // Handles the end of the file and read errors. Requests in front of the one answered stay in
  // m_sent, so run() still collects their data after the end is known. With five out and the end
  // told for the third, the last two are forgotten and the first two awaited.
  bool takeStatus(uint32_t id) {
    const Place place = find(id);
    if (place == m_sent.end()) return refuseId("Received non-matching request ID in SSH_FXP_STATUS", id);
    forgetFrom(place + 1);  // what lies behind the end, or behind a gap
    // After forgetFrom the answered request is the last one, so this removes exactly that.
    m_sent.pop_back();
    string_view body;
    if (!m_stream.readRest(body, m_sp, m_log)) return false;
    SshFields fields(body);
    const uint32_t code = fields.number();
    if (!fields.ok()) return refuse("Failed to parse FXP status code.", m_log);
    // Any other code fails the run, even one for success, since a read is answered with data or an
    // end.
    if (code == kFxEof) {
      m_received.eof = true;
      return true;
    }
    logSftpStatusName(code, m_log);
    return refuse("The server could not read the file.", "FXP_status_message", std::string(fields.string()).c_str(),
                  m_log);
  }

  SftpClient& m_client;
  SftpStream& m_stream;
  const Range m_range;
  _qxOutput& m_output;
  Received& m_received;
  SocketParams& m_sp;
  LogBase& m_log;
  // Read from m_stream in the constructor, so it must stay declared after m_stream.
  const MaxWait m_maxSilence;
  uint64_t m_next;
  // Exclusive end of the range. It can grow to the largest uint64_t during the run.
  uint64_t m_end;
  DataBuffer m_handle;
  size_t m_maxRequests, m_numRequests;
  uint32_t m_requestSize;
  // Unanswered requests in the order of their offsets, each beginning where the one before ends.
  // The front is the one whose bytes the output needs next.
  std::deque<ReadRequest> m_sent;
};

// Returns true also when the file ended before the range did. The temporary is destroyed at the
// end of its statement, so the stream is restored before the performance chunk is closed.
bool SftpClient::downloadToOutput(string_view handle, const Range& range, _qxOutput& out, Received& received,
                                  SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "downloadToOutput", log.m_verboseLogging);
  received = {};
  out.m_progressByBytes = true;
  downloadRate.beginPerformanceChunk();
  const bool ok = Download(*this, handle, range, out, received, sp, log).run();
  downloadRate.endPerformanceChunk(sp.m_monitor);
  return ok;
}

// Decides whether a successful run brought enough. Of 20000 expected bytes, 19000 are refused;
// 25000 are accepted if the range reaches the told end of the file, since it may have grown
// meanwhile.
static bool isComplete(const SftpClient::Range& range, const SftpClient::Received& received, LogBase& log) {
  const bool isLonger = range.isWholeFile && received.numBytes > range.numBytes;
  if (range.untilEnd || isLonger || received.numBytes == range.numBytes) return true;
  log.LogDataInt64("numBytesExpected", int64_t(range.numBytes));
  return refuse("Num bytes sent to output was not equal to the expected number.", "numBytesSentToOutput",
                int64_t(received.numBytes), log);
}

static void restartProgress(const SftpClient::Range& range, SocketParams& sp, LogBase& log) {
  if (sp.m_monitor) sp.m_monitor->progressReset(range.untilEnd ? 0 : int64_t(range.numBytes), log);
}

// Files without a size, such as those in /proc, say that it is 0.
static bool tellsSize(const SFtpFileAttr& attr) { return attr.hasSize && attr.size != 0; }

// A size counts only for a regular file and if it isn't 0. An empty file is therefore read until
// the end, which costs one request.
static SftpClient::Range wholeRange(const SFtpFileAttr& attr) {
  const bool isKnown = tellsSize(attr) && attr.fileType == kSftpRegular;
  return {.numBytes = isKnown ? attr.size : 0, .untilEnd = !isKnown, .isWholeFile = isKnown};
}

// Each time stands in for the other if that one is missing. With neither there is nothing to set,
// and that counts as success.
bool SftpClient::setTimes(const SFtpFileAttr& attr, OutputFile& file, LogBase& log) {
  const SFtpFileAttr::Time &accessed = attr.accessTime, &modified = attr.modifyTime;
  const int64_t time = modified.isKnown ? modified.seconds : accessed.seconds;
  return (!modified.isKnown && time == 0) || file.setFileTimes(accessed.seconds ? accessed.seconds : time, time, log);
}

// Compares the end of the local part with the same place in the remote file. For a size of 5000
// and a known end of 100 bytes, it reads bytes 4900 to 4999. An empty optional means that the read
// failed, which differs from a mismatch.
std::optional<bool> SftpClient::isPartOf(const char* localPath, string_view handle, uint64_t size, SocketParams& sp,
                                         LogBase& log) {
  const std::string known = isCoZServer ? "" : endOfPart(localPath, int64_t(size));  // that one reads in sequence
  if (known.empty()) return true;
  DataBuffer there;
  OutputDataBuffer sink(there);
  Received received;
  const PercentPaused paused(sp.m_monitor);
  const uint64_t countBefore = xferByteCount;
  const bool isRead = downloadToOutput(handle, {size - known.size(), known.size()}, sink, received, sp, log);
  // takeData has counted the compared bytes too; they are no part of the transfer, so the count is
  // put back even after a failure.
  xferByteCount = countBefore;
  // If the remote file ends earlier, fewer bytes arrive and the comparison fails, as it should for
  // a part that does not fit.
  if (isRead) return there.view() == known;
  log.LogError("What is there already could not be compared.");
  return std::nullopt;
}

// Chooses between continuing an unfinished part, appending to the file itself and starting afresh,
// then downloads and either commits or keeps what came. The check by isPartOf precedes the
// opening, so a failed comparison leaves the local file as it was.
bool SftpClient::receiveFile(As how, string_view handle, const SFtpFileAttr& attr, const XString& localPath,
                             SocketParams& sp, LogBase& log) {
  const bool tells = how != As::InTree;
  Range range = wholeRange(attr);
  StagedFile file;
  uint32_t error = 0;
  FileStatus existing;
  FileStatus part;
  const bool hasPart = how == As::Resumed && FileSys::status(unfinishedPath(localPath.view()).c_str(), part);
  // It may be that of an older file.
  bool continues = hasPart && part.size <= attr.size && part.modified == attr.modifyTime.seconds;
  // Without one the file itself may be a part, from whomever.
  bool appends = how == As::Resumed && !hasPart && FileSys::status(localPath.getUtf8(), existing);
  if (appends || continues) {
    const std::string path = appends ? localPath.getUtf8() : unfinishedPath(localPath.view());
    const uint64_t size = appends ? existing.size : part.size;
    // A local file longer than the remote one is compared up to the remote size: with 30000 here
    // and 20000 there, the bytes before 20000 count.
    const auto isPart = isPartOf(path.c_str(), handle, range.untilEnd ? size : std::min(size, attr.size), sp, log);
    // This tests whether there is an answer at all; the next test looks at the answer itself.
    if (!isPart) return false;
    if (!*isPart) {
      log.LogInfo("What is here is no part of this file, and is replaced.");
      appends = continues = false;
    }
  }
  if (!(appends ? file.open(localPath.getUtf8(), OutputFile::kAppend, error, log)
                : file.beginArriving(localPath, {.mode = attr.modeOfNewFile(), .continues = continues}, log)))
    return refuse("Failed to create output file on local filesystem.", log);
  if (appends || continues) {
    const int64_t localSize = file.getFileSize64(log);
    if (localSize < 0) return refuse("Failed to get local file size for resuming download.", log);
    log.LogDataInt64("startingLocalFileSize", localSize);
    range.offset = uint64_t(localSize);
    if (!range.untilEnd && range.offset >= attr.size) {
      log.LogInfo("Local file size is already equal or greater than remote file size");
      return file.commit(log);
    }
  }
  // Cannot wrap, since an offset at or beyond attr.size has returned above. Resuming a file of
  // 20000 at 5000 leaves 15000, which is also what the progress and isComplete work with.
  if (!range.untilEnd) range.numBytes = attr.size - range.offset;
  if (tells) {
    range.untilEnd ? (void)log.LogInfo("Reading until end of file..")
                   : log.LogDataInt64("numBytesToDownload", int64_t(range.numBytes));
    restartProgress(range, sp, log);
  }
  Received received;
  const bool isWhole = downloadToOutput(handle, range, file, received, sp, log) && isComplete(range, received, log);
  // Done before commit, while the file is still open. The result is ignored, so a time that cannot
  // be set does not fail the download.
  if (how == As::InTree || settings.preserveDate) setTimes(attr, file, log);
  if (isWhole) return file.commit(log);
  // Also when nothing has come: else a later call would take an older copy for the part that is there.
  const bool isRefused = isReady() && !sp.hasAnyError();
  if (tells && !appends && !isRefused &&
      (received.numBytes + range.offset > 0 || FileSys::status(localPath.getUtf8(), existing))) {
    // A later resume accepts the part only if its time equals the remote one, so it is set here
    // even if PreserveDate is off.
    file.setFileTime(attr.modifyTime.seconds, log);
    file.keepUnfinished();
  }
  return false;
}

bool SftpClient::downloadFileByName(As how, string_view remotePath, const XString& localPath, SocketParams& sp,
                                    LogBase& log) {
  const bool quiet = how == As::InTree;
  const LogContextExitor context(log, "downloadFileByName", !quiet || log.m_verboseLogging);
  if (!quiet) {
    log.LogDataBool("PreserveDate", settings.preserveDate);
    log.LogData("fromFilePath", textOf(remotePath).c_str());
    log.LogDataX("toFilePath", localPath);
  }
  Opened remote;
  if (!sftpOpenFile(quiet, remotePath, "readOnly", "openExisting", XString(), remote, sp, log)) return false;
  SFtpFileAttr attr;
  if (isCoZServer) {
    if (!quiet) log.LogInfo("The server is an IBM mainframe...");
  } else {
    fetchOpened(quiet, remote, attr, sp, log);
    if (!quiet && attr.hasSize) log.LogDataInt64("remoteFileSize", int64_t(attr.size));
    if (!quiet && !attr.hasSize) log.LogInfo("SFTP server did not provide remote file size.");
  }
  // fetchOpened returns nothing, so a session lost there shows up only in isReady(). The close
  // below is tried whether or not the download worked.
  const bool ok = isReady() && receiveFile(how, remote.handle, attr, localPath, sp, log);
  closeAfterDownload(quiet, remote.handle, sp, log);
  if (ok && !quiet && sp.m_monitor) sp.m_monitor->consumeRemaining(log);
  return ok;
}

// Of the file that is open, since another one may have taken its name. What only the name tells is no size.
void SftpClient::fetchOpened(bool quiet, const Opened& remote, SFtpFileAttr& attr, SocketParams& sp, LogBase& log) {
  if (fetchAttributes(quiet, remote.handle, true, true, false, attr, sp, log) || !isReady()) return;
  // The name serves for the type, rights and times. Without a size, wholeRange then reads until
  // the end.
  if (!fetchAttributes(quiet, remote.path, true, false, false, attr, sp, log)) attr = {};
  attr.hasSize = false;
}

// The handle was opened by the caller and stays open afterwards. Missing attributes are tolerated
// as long as the session is ready; the file is then read without a known size.
bool SftpClient::downloadFile(string_view handle, const XString& localPath, SocketParams& sp, LogBase& log) {
  if (!findHandle(handle)) {
    log.LogInfo(
        "IMPORTANT: The DownloadFile method expects a handle, not a filename.  The handle must have been obtained from "
        "a previous call to OpenFile.");
    return refuse("Invalid handle.", log);
  }
  SFtpFileAttr attr;
  if (!fetchAttributes(false, handle, true, true, false, attr, sp, log)) {
    log.LogInfo(
        "Unable to get file size information from open handle.  Proceeding without the ability to monitor progress.");
    attr = {};
  } else if (!attr.hasSize) {
    log.LogInfo("SFTP server did not provide remote file size.");
  }
  if (!isReady() || !receiveFile(As::File, handle, attr, localPath, sp, log)) return false;
  if (sp.m_monitor) sp.m_monitor->consumeRemaining(log);
  return true;
}

bool SftpClient::downloadToDb(string_view remotePath, DataBuffer& out, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "downloadToDb");
  log.LogData("remoteFilePath", textOf(remotePath).c_str());
  Opened remote;
  if (!sftpOpenFile(false, remotePath, "readOnly", "openExisting", XString(), remote, sp, log)) return false;
  SFtpFileAttr attr;
  fetchOpened(false, remote, attr, sp, log);
  const Range range = wholeRange(attr);
  restartProgress(range, sp, log);
  OutputDataBuffer sink(out);
  Received received;
  const bool ok = downloadToOutput(remote.handle, range, sink, received, sp, log) && isComplete(range, received, log);
  closeAfterDownload(false, remote.handle, sp, log);
  if (ok && sp.m_monitor) sp.m_monitor->consumeRemaining(log);
  return ok;
}

// A negative offset continues where the last such read on this handle stopped; any other offset
// leaves the handle's state alone. Reading 1000 bytes at a time from a file of 1500 gives 1000,
// then 500 with the end noted, then 0. A short read is a success here.
bool SftpClient::readFileBytes(string_view handle, int64_t offset, int64_t numBytes, DataBuffer& out, SocketParams& sp,
                               LogBase& log) {
  const LogContextExitor context(log, "readFileBytesToDb");
  if (numBytes < 0) return refuse("The number of bytes must not be negative.", log);
  SftpLastRead* const state = offset < 0 ? findHandle(handle) : nullptr;
  if (offset < 0) {
    if (!state) return refuse("Invalid handle.", log);
    // Bytes held back by an earlier read go in front of the new ones. This precedes the test for
    // the end, or they would be lost there.
    out.append(state->m_cutLetter);
    state->m_cutLetter.clear();
    if (state->m_eof) {
      log.LogError("Already at end-of-file.");
      state->m_lastReadNumBytes = 0;
      state->m_lastReadFailed = false;
      return true;
    }
    offset = int64_t(state->m_nextReadIdx);
    log.LogDataInt64("nextReadIdx", offset);
  }
  log.LogDataInt64("numBytes", numBytes);
  OutputDataBuffer sink(out);
  Received received;
  const Range range = {uint64_t(offset), uint64_t(numBytes)};
  restartProgress(range, sp, log);
  const bool ok = downloadToOutput(handle, range, sink, received, sp, log);
  if (ok && sp.m_monitor) sp.m_monitor->consumeRemaining(log);
  // Also updated after a failure: the index moves by what was written to the output, so the next
  // read neither repeats nor skips bytes.
  if (state) {
    state->m_lastReadNumBytes = received.numBytes;
    state->m_nextReadIdx += received.numBytes;
    state->m_lastReadFailed = !ok;
    state->m_eof = received.eof;
  }
  log.LogDataInt64("numBytesReceived", int64_t(received.numBytes));
  return ok;
}

}  // namespace tolvane
