// Ftp2: single files, and several of one directory.
#include <algorithm>

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/classes/give_bytes.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "ftp/cls_ftp2_frame.h"
#include "io/cls_stream.h"
#include "io/dir_walk.h"
#include "io/file_sys.h"
#include "io/memory_data.h"
#include "platform/system.h"

namespace tolvane {

// Moves single files, and the matching files of one directory, between the server and local files,
// memory buffers, streams or text. The work runs inside a Frame, which supplies the log and the
// socket parameters, and a transfer starts after frame.begun() has succeeded. In-memory downloads
// meet in receive() and in-memory uploads in putBytes(); both turn the remote path into the
// server's form before m_ftp gets it. The batch methods carry on past a failed file but then
// return -1 for the whole batch. LargeFileUpload keeps m_largeUpload between calls, so that a
// later call can continue a broken upload.
static constexpr char kNotAll[] = "Not all files transferred";

// ---- downloads ----

bool ClsFtp2::GetFile(const XString& remotePath, const XString& localPath, ProgressEvent* events) {
  Frame frame(*this, "GetFile", events);
  frame.log.LogDataX("remotePath", remotePath);
  frame.log.LogDataX("localPath", localPath);
  std::string path;
  if (!frame.begun() || !frame.fileToServer(remotePath, path)) return frame.done(false);
  if (events) {
    bool skip = false;
    events->BeginDownloadFile(remotePath.getUtf8(), skip);
    // A skip asked for by the callback counts as success: the method returns true though nothing
    // was downloaded, and EndDownloadFile is not raised.
    if (skip) {
      frame.log.LogInfo("Application skipping download from BeginDownloadFile callback.");
      return frame.done(true);
    }
  }
  const bool ok = m_ftp.downloadToFile(path, localPath, {}, frame.sp, frame.log);
  // Raised after a successful download only, so an application can't rely on a closing call for
  // each BeginDownloadFile.
  if (ok && events) events->EndDownloadFile(remotePath.getUtf8(), m_ftp.m_bytesReceived);
  return frame.done(ok);
}

// Shared by the downloads into memory. It opens no Frame of its own, so the caller must have one
// whose begun() succeeded, and passes its sp and log.
bool ClsFtp2::receive(const XString& remotePath, DataBuffer& out, SocketParams& sp, LogBase& log) {
  log.LogDataX("remotePath", remotePath);
  std::string path;
  return m_ftp.pathToServer(remotePath.view(), path, sp, log) && m_ftp.downloadToMemory(path, out, sp, log);
}

bool ClsFtp2::GetRemoteFileBinaryData(const XString& remotePath, DataBuffer& out, ProgressEvent* events) {
  Frame frame(*this, "GetRemoteFileBinaryData", events);
  const bool ok = frame.begun() && receive(remotePath, out, frame.sp, frame.log);
  // Here receive() writes straight into the caller's buffer, so a failure empties it rather than
  // leave the first part of a file there.
  if (!ok) out.clear();
  return frame.done(ok);
}

bool ClsFtp2::GetRemoteFileTextData(const XString& remotePath, XString& out, ProgressEvent* events) {
  Frame frame(*this, "GetRemoteFileTextData", events);
  DataBuffer bytes;
  if (!frame.begun() || !receive(remotePath, bytes, frame.sp, frame.log)) return frame.done(false);
  constexpr std::string_view kMark = "\xEF\xBB\xBF";
  if (bytes.view().starts_with(kMark)) bytes.removeHead(kMark.size());
  // Taken after the mark is removed, so a file of just those three bytes counts as empty and gives
  // empty text with success. If bytes remain but the conversion yields no text, the method fails.
  const bool isEmpty = bytes.isEmpty();
  return frame.done(out.takeAnsiDb(bytes) && (isEmpty || !out.isEmpty()));
}

bool ClsFtp2::GetRemoteFileTextC(const XString& remotePath, const XString& charset, XString& out,
                                 ProgressEvent* events) {
  Frame frame(*this, "GetRemoteFileTextC", events);
  frame.log.LogDataX("charset", charset);
  DataBuffer bytes;
  if (!frame.begun() || !receive(remotePath, bytes, frame.sp, frame.log)) return frame.done(false);
  // The text is added behind what out already holds. A failed download has returned before this
  // point and leaves out untouched.
  return frame.done(out.appendFromCharsetDb(bytes, charset.getUtf8()) ||
                    refuse("Failed to append/convert from charset.", frame.log));
}

bool ClsFtp2::GetFileBd(const XString& remotePath, ClsBinData* out, ProgressEvent* events) {
  Frame frame(*this, "GetFileBd", events);
  DataBuffer bytes;
  // The && chain fixes the order: the object is checked before anything is downloaded, and it gets
  // the bytes only after the whole file has arrived.
  return frame.done(frame.begun() && checkObjectArg(out, frame.log) &&
                    receive(remotePath, bytes, frame.sp, frame.log) && giveBytes(bytes, *out));
}

bool ClsFtp2::GetFileSb(const XString& remotePath, const XString& charset, ClsStringBuilder* out,
                        ProgressEvent* events) {
  Frame frame(*this, "GetFileSb", events);
  frame.log.LogDataX("charset", charset);
  DataBuffer bytes;
  if (!frame.begun() || !checkObjectArg(out, frame.log) || !receive(remotePath, bytes, frame.sp, frame.log)) {
    return frame.done(false);
  }
  // The conversion goes into a local string first, so that a wrong charset adds nothing to the
  // caller's StringBuilder.
  XString text;
  if (text.appendFromCharsetDb(bytes, charset.getUtf8())) return frame.done(out->Append(text));
  frame.log.LogError("The file downloaded successfully, but..");
  return frame.done(refuse("Failed to convert downloaded file from specified charset.", frame.log));
}

bool ClsFtp2::GetFileToStream(const XString& remotePath, ClsStream* out, ProgressEvent* events) {
  Frame frame(*this, "GetFileToStream", events);
  frame.log.LogDataX("remotePath", remotePath);
  std::string path;
  if (!frame.begun() || !checkObjectArg(out, frame.log)) return frame.done(false);
  // From here on the stream is in use, so even a failed path translation must run on to
  // endEngineOutput(). The null check has to come before it. m_nextStart is read here because the
  // exchange below sets it to zero.
  out->beginEngineOutput(events && events->isAsyncReceiver(), m_ftp.m_nextStart != 0);
  bool ok = frame.fileToServer(remotePath, path);
  if (ok) {
    OutputStream sink(*out);
    // The start position serves one download. It is zeroed before the transfer, so that a failed
    // one doesn't leave its offset to the next.
    const int64_t start = std::exchange(m_ftp.m_nextStart, 0);
    ok = m_ftp.download(
        path, start, [&](const DataSource&, LogBase&) { return &sink; }, frame.sp, frame.log);
  }
  return frame.done(out->endEngineOutput(ok, frame.log));  // a reader waits for it
}

// Downloads the files of the current remote directory that match the pattern. The return value is
// the number of files if nothing went wrong, and -1 otherwise, even when some files did arrive.
// With no match it is 0.
int32_t ClsFtp2::MGetFiles(const XString& pattern, const XString& localDir, ProgressEvent* events) {
  Frame frame(*this, "MGetFiles", events);
  SocketParams& sp = frame.sp;
  LogBase& log = frame.log;
  log.LogDataX("pattern", pattern);
  log.LogDataX("localDir", localDir);
  const int64_t began = monotonicMs();
  FtpListing listing;
  if (!frame.begun() || !FileSys::ensureDirUtf8(localDir.getUtf8(), log) ||
      !m_ftp.fetchEntries(listing, _qxFtp2::For::Reading, sp, log)) {
    return -1;
  }
  int32_t numFiles = 0;
  uint64_t numBytes = 0;
  // refuse() gives false, so a cut listing makes the final result -1, yet the entries that were
  // listed are still fetched.
  bool all = !listing.isCut || refuse("The FTP server lists only a part of the directory.", log);
  for (const FtpEntry& entry : listing.entries) {
    if (entry.kind == FtpEntry::Directory || entry.kind == FtpEntry::Special) continue;
    if (!listing.matches(entry, pattern.view())) continue;
    XString name, localPath;
    name.setFromUtf8(entry.name.c_str());
    // The name comes from the server and becomes part of a local path, so it must stay inside
    // localDir. A name that doesn't is passed over and spoils the result, but the other files
    // still come.
    if (!entry.isSafeLocally() || !FileSys::combineInside(localDir, name, localPath)) {
      log.LogError("Unsafe name in listing.");
      log.LogDataX("name", name);
      all = false;
      continue;
    }
    // An entry that turns out to lead to a directory is passed over without counting as a failure.
    // The question may go to the server, which is why the connection is tested again before the
    // download.
    if (m_ftp.leadsToDirectory(entry, sp, log)) continue;
    // Silences the log of a single transfer, so that a long batch stays readable. The pop must
    // come before the failure is logged below, or that would be lost too.
    log.pushNullLogging(true);
    const bool ok =
        m_ftp.connection() &&
        m_ftp.downloadToFile(entry.inCommand(), localPath, {.isOneOfMany = true, .listedSize = entry.size}, sp, log);
    log.popNullLogging();
    if (ok) {
      ++numFiles;
      numBytes += m_ftp.m_bytesReceived;
    } else {
      all = false;
      log.LogDataX("failedFile", name);
      m_ftp.logFailure(sp, log);
    }
    // Without a connection, or after an abort, the remaining files would fail one by one, so the
    // loop ends. This holds after the last file too: the result is then -1 although that file may
    // have arrived.
    if (!m_ftp.connection() || sp.m_aborted || sp.abortCheck(log)) {
      all = false;
      break;
    }
  }
  log.LogDataLong("fileCount", numFiles);
  log.LogDataInt64("totalByteCount", int64_t(numBytes));
  // Whole seconds, rounded down: 2900 ms is logged as 2.
  log.LogDataInt64("elapsedTimeInSeconds", (monotonicMs() - began) / 1000);
  if (!all) log.LogError(kNotAll);
  frame.done(all);
  return all ? numFiles : -1;
}

// ---- uploads ----

bool ClsFtp2::PutFile(const XString& localPath, const XString& remotePath, ProgressEvent* events) {
  Frame frame(*this, "PutFile", events);
  frame.log.LogDataX("LocalFilename", localPath);
  frame.log.LogDataX("RemoteFilename", remotePath);
  frame.log.LogDataUint32("ReadTimeout", m_ftp.m_readTimeout.inMs() / 1000);
  frame.log.LogDataUint32("IdleTimeoutMs", m_ftp.m_idleTimeout.inMs());
  // Refused before frame.begun(), so a missing name causes no traffic with the server.
  if (localPath.isEmpty()) return frame.done(refuse("Local filename argument is an empty string!", frame.log));
  const uint32_t start = getTickCount();
  std::string path;
  const bool ok = frame.begun() && frame.fileToServer(remotePath, path) &&
                  m_ftp.uploadFile(localPath, path, {}, frame.sp, frame.log);
  frame.log.LogElapsedMs("TotalTime", start);
  return frame.done(ok);
}

bool ClsFtp2::AppendFile(const XString& localPath, const XString& remotePath, ProgressEvent* events) {
  Frame frame(*this, "AppendFile", events);
  frame.log.LogDataX("localPath", localPath);
  frame.log.LogDataX("remotePath", remotePath);
  std::string path;
  if (!frame.begun() || !frame.fileToServer(remotePath, path)) return frame.done(false);
  bool known = false;
  // The size itself is not used. The call shows that the local file can be reached before anything
  // is sent to the remote one.
  FileSys::fileSizeUtf8_64(localPath.getUtf8(), &frame.log, known);
  if (!known) {
    frame.log.LogDataX("localFilePath", localPath);
    return frame.done(refuse("Failed to get local file size.", frame.log));
  }
  return frame.done(m_ftp.uploadFile(localPath, path, {.append = true}, frame.sp, frame.log));
}

// Common end of the uploads from memory. Both copy and source are local here and so outlive
// upload(), which reads through them. With append false the bytes become the whole remote file,
// with append true they go behind what is there.
bool ClsFtp2::putBytes(const DataBuffer& bytes, const XString& remotePath, bool append, SocketParams& sp,
                       LogBase& log) {
  log.LogDataX("remotePath", remotePath);
  std::string path;
  DataBuffer copy;  // the script may change its bytes during a wait
  if (!m_ftp.pathToServer(remotePath.view(), path, sp, log) || !copy.copyFrom(bytes)) return false;
  MemoryDataSource source;
  source.initializeMemSource(copy.getData(), copy.getSize());
  return m_ftp.upload(path, source, {.append = append, .size = int64_t(bytes.getSize())}, sp, log);
}

bool ClsFtp2::PutFileBd(ClsBinData* bytes, const XString& remotePath, ProgressEvent* events) {
  Frame frame(*this, "PutFileBd", events);
  DataBuffer copy;
  // GetBinary() fills a local buffer, and putBytes() runs only if that worked, so an unreadable
  // object doesn't touch the remote file.
  return frame.done(frame.begun() && checkObjectArg(bytes, frame.log) && bytes->GetBinary(copy) &&
                    putBytes(copy, remotePath, false, frame.sp, frame.log));
}

bool ClsFtp2::PutFileSb(ClsStringBuilder* text, const XString& charset, bool includeBom, const XString& remotePath,
                        ProgressEvent* events) {
  Frame frame(*this, "PutFileSb", events);
  if (!frame.begun() || !checkObjectArg(text, frame.log)) return frame.done(false);
  XString copy;
  DataBuffer bytes;
  // Converted in full before the upload starts: text that doesn't fit the charset leaves the file
  // on the server as it was.
  if (!text->GetAsString(copy) || !copy.getConvertedMaybePreamble(charset.getUtf8(), includeBom, bytes)) {
    frame.log.LogDataX("charset", charset);
    return frame.done(refuse("Failed to convert StringBuilder string to the specified charset.", frame.log));
  }
  return frame.done(putBytes(bytes, remotePath, false, frame.sp, frame.log));
}

bool ClsFtp2::PutFileFromBinaryData(const XString& remotePath, const DataBuffer& bytes, ProgressEvent* events) {
  Frame frame(*this, "PutFileFromBinaryData", events);
  return frame.done(frame.begun() && putBytes(bytes, remotePath, false, frame.sp, frame.log));
}

bool ClsFtp2::AppendFileFromBinaryData(const XString& remotePath, const DataBuffer& bytes, ProgressEvent* events) {
  Frame frame(*this, "AppendFileFromBinaryData", events);
  return frame.done(frame.begun() && putBytes(bytes, remotePath, true, frame.sp, frame.log));
}

// Does the work for both text uploads. The method argument is the name under which the Frame runs,
// so the log shows the public method that was called.
bool ClsFtp2::putText(const char* method, const XString& remotePath, const XString& text, const XString& charset,
                      bool append, ProgressEvent* events) {
  Frame frame(*this, method, events);
  frame.log.LogDataX("charset", charset);
  DataBuffer bytes;
  return frame.done(frame.begun() && getStringBytesInCharsetName(charset, text, bytes, false, frame.log) &&
                    putBytes(bytes, remotePath, append, frame.sp, frame.log));
}

bool ClsFtp2::PutFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                                  ProgressEvent* events) {
  return putText("PutFileFromTextData", remotePath, text, charset, false, events);
}

bool ClsFtp2::AppendFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                                     ProgressEvent* events) {
  return putText("AppendFileFromTextData", remotePath, text, charset, true, events);
}

// Names a remote file together with its server, for example "host:21 /in/a.bin". Comparing this
// form keeps an upload to one server from being taken for one to another that has the same path.
std::string ClsFtp2::wholePath(const std::string& path) const {
  return std::string(m_ftp.m_host.view()) + ":" + std::to_string(m_ftp.m_port) + " " + path;
}

// Whether the part on the server is of this file as it is now: it came after the second of the file's last change.
bool ClsFtp2::hasBegunUpload(const std::string& path, const XString& localPath, int64_t there, const FileStatus& local,
                             SocketParams& sp, LogBase& log) {
  // The server's time is brought to the local clock before comparing. With a server clock 3600 s
  // ahead, a remote time of 10000 counts as 6400: later than a local change at 6399, but not than
  // one at 6400, since a change within the same second can't be ruled out.
  const auto cameLater = [&] {
    int64_t time = 0;
    if (!m_ftp.m_features.mlst) m_ftp.habits(sp, log);  // how its clock counts
    return m_ftp.connection() && m_ftp.getModified(path, time, sp, log) && time - m_ftp.clockAhead() > local.modified;
  };
  // True if the last large upload of this object went to the same place and the local file hasn't
  // changed since. The server's clock is then not asked, as || stops here.
  const bool isOurs = m_largeUpload.path == wholePath(path) && m_largeUpload.local.isUnchanged(local);
  // Another file may have had the name, or another client was there.
  return (isOurs || cameLater()) && m_ftp.isPartOf(localPath.getUtf8(), path, there, sp, log).value_or(false);
}

bool ClsFtp2::LargeFileUpload(const XString& localPath, const XString& remotePath, int32_t chunkSize,
                              ProgressEvent* events) {
  Frame frame(*this, "LargeFileUpload", events);
  SocketParams& sp = frame.sp;
  LogBase& log = frame.log;
  log.LogDataX("localPath", localPath);
  log.LogDataX("remotePath", remotePath);
  log.LogDataLong("chunkSize", chunkSize);
  log.LogDataUint32("ReadTimeout", m_ftp.m_readTimeout.inMs() / 1000);
  log.LogDataUint32("IdleTimeoutMs", m_ftp.m_idleTimeout.inMs());
  if (localPath.isEmpty()) return frame.done(refuse("Local path argument is an empty string!", log));
  if (remotePath.isEmpty()) return frame.done(refuse("Remote path argument is an empty string!", log));
  if (chunkSize <= 0) return frame.done(refuse("Chunk size cannot be <= 0.", log));
  std::string path;
  if (!frame.begun() || !frame.fileToServer(remotePath, path)) return frame.done(false);
  bool known = false;
  const int64_t size = FileSys::fileSizeUtf8_64(localPath.getUtf8(), &log, known);
  if (!known) return frame.done(refuse("Failed to get local file size.", log));
  MemoryData file;
  if (!file.setDataFromFileUtf8(localPath.getUtf8(), log)) {
    return frame.done(refuse("Unable to open the local file.", log));
  }

  const uint32_t start = getTickCount();
  // Reply 550 on a living connection is taken as "no such file" and gives size 0, so a new upload
  // starts. Other failures stop the method, since a guess of 0 would overwrite what is there.
  const auto sizeThere = [&](int64_t& there) {
    there = 0;
    return m_ftp.getSize(path, there, sp, log) || (m_ftp.connection() && m_ftp.m_lastReply.code == 550);
  };
  int64_t there = 0, sent = 0;
  if (!sizeThere(there)) return frame.done(refuse("Unable to resume upload.", log));
  FileStatus status;
  FileSys::status(localPath.getUtf8(), status);
  // A remote file longer than the local one can't be a beginning of it, so no comparison is
  // needed. Setting there to 0 makes the first chunk replace the file instead of adding to it.
  if (there != 0 && (there > size || !hasBegunUpload(path, localPath, there, status, sp, log))) {
    log.LogInfo("What the server has is no part of this file, and is replaced.");
    there = 0;
  }
  // An abort may have cut the comparison short, and then the 0 above says nothing about the remote
  // part. Leaving here keeps that part from being replaced.
  if (sp.m_aborted) return frame.done(refuse("Large file upload aborted by application.", log));
  // Set after hasBegunUpload() has looked at the old value and before the first chunk goes out.
  // Set earlier, it would match itself; set later, a broken transfer would not be remembered.
  m_largeUpload = {wholePath(path), status};
  // Progress covers what is still to be sent, not the whole file. The chunks pass keepsProgress
  // and sentBefore, so that they count as one transfer.
  if (sp.m_monitor) sp.m_monitor->progressReset(size - there, log);
  const int64_t begin = there;
  bool ok = true;
  // With size 2500, chunkSize 1000 and nothing on the server, the chunks are 1000, 1000 and 500
  // bytes at offsets 0, 1000 and 2000; the first replaces, the others append. An empty file still
  // gets one round with wanted 0, so that it is created. If the server has it all, no round runs.
  for (bool isFirst = true; ok && (there < size || (isFirst && size == 0)); isFirst = false) {
    const int64_t wanted = std::min<int64_t>(chunkSize, size - there);
    uint8_t last;
    // Reads the last byte of the chunk first, so that a file that has become shorter is noticed
    // before the server is promised wanted bytes.
    if (wanted != 0 && !file.readAt(there + wanted - 1, &last, 1, log)) {
      ok = refuse("Unable to read the local file.", log);
      break;
    }
    MemDataObjSource chunk;
    chunk.initWindow(&file, there, wanted);
    const _qxFtp2::Upload how = {
        .append = there != 0, .binary = true, .size = wanted, .keepsProgress = true, .sentBefore = uint64_t(sent)};
    ok = m_ftp.upload(path, chunk, how, sp, log);
    if (sp.m_aborted || sp.abortCheck(log)) {
      ok = refuse("Large file upload aborted by application.", log);
    }
    // A chunk counts once it has succeeded, so totalNumBytesSent leaves out one that broke off.
    if (ok) there += wanted;
    sent = there - begin;
  }
  // The remote file was put together from several transfers, so the whole is checked at the end.
  // If nothing was sent, the check is left out.
  ok = ok && (sent == 0 || m_ftp.hasWhole(path, size, sp, log));
  log.LogDataInt64("totalNumBytesSent", sent);
  log.LogElapsedMs("totalTime", start);
  return frame.done(ok);
}

int32_t ClsFtp2::MPutFiles(const XString& localPattern, ProgressEvent* events) {
  Frame frame(*this, "MPutFiles", events);
  SocketParams& sp = frame.sp;
  LogBase& log = frame.log;
  log.LogDataX("pattern", localPattern);
  if (!frame.begun()) return -1;
  const std::string whole = nativePath(localPattern.getUtf8());
  const size_t slash = whole.rfind('/');
  const std::string dir = slash == whole.npos ? "." : whole.substr(0, slash + 1);
  const NamePattern pattern(std::string_view(whole).substr(slash == whole.npos ? 0 : slash + 1));
  DirectoryWalk walk(dir.c_str());
  // nextDirectory() is called once and nothing is queued for later, so subdirectories are not
  // entered.
  if (localPattern.isEmpty() || !walk.nextDirectory() || !walk.couldList()) {
    log.LogError("Failed to add files, directory may not exist.");
    return -1;
  }
  int32_t numFiles = 0;
  bool all = true;
  while (const DirectoryWalk::Entry* entry = walk.nextEntry()) {
    if (entry->isDirectory() || !pattern.matches(entry->name)) continue;
    XString localPath;
    localPath.setFromUtf8(walk.fullPath(*entry).c_str());
    std::string name;
    log.pushNullLogging(true);
    // The remote name is the bare file name, so files land in the current remote directory
    // whatever the local one is.
    const bool ok = m_ftp.pathToServer(entry->name, name, sp, log) && m_ftp.uploadFile(localPath, name, {}, sp, log);
    log.popNullLogging();
    if (ok) {
      ++numFiles;
    } else {
      all = false;
      log.LogDataX("failedFile", localPath);
      m_ftp.logFailure(sp, log);
    }
    if (!m_ftp.connection() || sp.m_aborted || sp.abortCheck(log)) {
      all = false;
      break;
    }
  }
  if (!all) log.LogError(kNotAll);
  frame.done(all);
  return all ? numFiles : -1;
}

}  // namespace tolvane
