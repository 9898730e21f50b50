// Handles, and the content of files.
#include "core/classes/cls_string_builder.h"
#include "core/classes/give_bytes.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "ssh/sftp/cls_sftp_frame.h"
#include "text/char_boundary.h"

namespace tolvane {

// --- Handles --------------------------------------------------------------------------------------------------------

bool ClsSFtp::OpenFile(const XString& path, const XString& access, const XString& createDisposition, XString& handle,
                       ProgressEvent* events) {
  SftpFrame frame(*this, "OpenFile", events);
  // Cleared before any check, so every failure leaves the caller with an empty handle rather than
  // an old one.
  handle.clear();
  std::string name;
  if (!frame.ready(path, name)) return false;
  // Both rate monitors start anew with each OpenFile(). The reads and writes by handle below don't
  // reset them, while the whole-file transfers do so in TransferFrame.
  m_client.uploadRate.resetPerformanceMon();
  m_client.downloadRate.resetPerformanceMon();
  SftpClient::Opened opened;
  const std::string accessWords(access.view()), words(createDisposition.view());
  const bool ok = m_client.sftpOpenFile(false, name, accessWords, words, XString(), opened, frame.sp, frame.log);
  return frame.done(ok && handle.setFromUtf8(opened.handle.c_str()));
}

bool ClsSFtp::CloseHandle(const XString& handle, ProgressEvent* events) {
  SftpFrame frame(*this, "CloseHandle", events);
  // done() is reached only when ready() held. A call that isn't ready returns false at once and
  // sends nothing.
  return frame.ready() && frame.done(m_client.sftpCloseHandle(false, std::string(handle.view()), frame.sp, frame.log));
}

bool ClsSFtp::Fsync(const XString& handle, ProgressEvent* events) {
  SftpFrame frame(*this, "Fsync", events);
  return frame.ready() && frame.done(m_client.fsync(handle.view(), frame.sp, frame.log));
}

bool ClsSFtp::Eof(const XString& handle) {
  MethodFrame frame(*this, "Eof");
  frame.quiet();
  frame.log.LogDataX("handle", handle);
  const SftpLastRead* const state = m_client.findHandle(handle.view());
  if (!state) frame.log.LogError("Handle is invalid.");
  // An unknown handle counts as being at the end, so a loop that reads until Eof() stops instead
  // of running forever on a bad handle.
  return !state || state->m_eof;
}

bool ClsSFtp::LastReadFailed(const XString& handle) {
  // The lock is held until the return, because the state found belongs to the client and is read
  // after the lookup. An unknown handle counts as a failed read here, and as 0 bytes in
  // LastReadNumBytes().
  const CritSecExitor lock(this);
  const SftpLastRead* const state = m_client.findHandle(handle.view());
  return !state || state->m_lastReadFailed;
}

int32_t ClsSFtp::LastReadNumBytes(const XString& handle) {
  const CritSecExitor lock(this);
  const SftpLastRead* const state = m_client.findHandle(handle.view());
  return state ? int32_t(state->m_lastReadNumBytes) : 0;
}

// --- Reading --------------------------------------------------------------------------------------------------------

bool ClsSFtp::parseOffset(const char* method, const XString& text, int64_t& offset) {
  // strtoll needs text that ends in a null, which a view doesn't promise, hence the string. It
  // stops at the first character that isn't part of a number, so the whole text is a number only
  // if the end is reached: "42" passes, "12x" stops at the x. Empty text also ends at once and
  // needs its own test. "-1" passes and then acts as a negative offset.
  const std::string digits(trimmedView(text.view()));
  char* end = nullptr;
  offset = strtoll(digits.c_str(), &end, 10);
  if (!digits.empty() && *end == '\0') return true;  // "5,000" is not 5
  // The frame is opened only for a refusal. After a success readBytes() or writeBytes() opens its
  // own under the same method name, and two would log the call twice.
  MethodFrame frame(*this, method);
  return refuse("The offset is not a number.", "offset", text, frame.log);
}

// All reads by handle end up here. A negative offset means to go on behind the last read, which is
// why the methods without an offset pass -1. The bytes that came before a failure may be in the
// buffer, and each caller decides whether to keep them.
bool ClsSFtp::readBytes(const char* method, const XString& handle, int64_t offset, int32_t numBytes, DataBuffer& out,
                        ProgressEvent* events) {
  SftpFrame frame(*this, method, events);
  // The count covers this call alone, so it restarts before the transfer, and only once the frame
  // has begun. AccumulateBytes() relies on this and adds the earlier total back.
  if (frame.begun()) m_client.xferByteCount = 0;
  if (!frame.ready()) return false;
  const bool ok = m_client.readFileBytes(std::string(handle.view()), offset, numBytes, out, frame.sp, frame.log);
  frame.endIfAborted(false);
  return frame.done(ok);
}

// The next read brings the rest of it.
void ClsSFtp::keepCutLetter(const XString& handle, int codePage, DataBuffer& bytes) {
  // The frame of readBytes() has ended by now, so the handle's state needs a lock of its own. The
  // handle is looked up afresh because it may have been closed in between.
  const CritSecExitor lock(this);
  SftpLastRead* const state = m_client.findHandle(handle.view());
  // At the end of the file no further bytes can complete a letter, so whatever is left stays in
  // the buffer and goes to the conversion.
  if (!state || state->m_eof) return;
  const size_t whole = sizeOfWholeCharacters(uint32_t(codePage), bytes.getData(), bytes.getSize());
  // The tail must be saved before the buffer is shortened, or it would be lost. If UTF-8 data ends
  // in 61 C3, the whole characters end behind 61: C3 moves to m_cutLetter and the buffer loses one
  // byte.
  state->m_cutLetter.append(bytes.view().substr(whole));
  bytes.setDataSize(uint32_t(whole));
}

bool ClsSFtp::readText(const char* method, const XString& handle, int64_t offset, int32_t numBytes,
                       const XString& charset, XString& out, ProgressEvent* events) {
  DataBuffer bytes;
  out.clear();
  if (!readBytes(method, handle, offset, numBytes, bytes, events)) return false;
  // Only reads that go on from the last one hold back a cut letter. After a read at a given offset
  // the next one may start anywhere, and the kept bytes would be put before text they don't belong
  // to.
  if (offset < 0) keepCutLetter(handle, XString::codePageOfCharsetX(charset), bytes);
  // The log frame closed when readBytes() returned, so messages from the conversion have no place
  // to go and are dropped.
  LogNull quiet;
  return appendBytesInCharsetName(charset, bytes, out, quiet);
}

bool ClsSFtp::ReadFileBytes(const XString& handle, int32_t numBytes, DataBuffer& out, ProgressEvent* events) {
  out.clear();
  return readBytes("ReadFileBytes", handle, -1, numBytes, out, events);
}
bool ClsSFtp::ReadFileBytes32(const XString& handle, int32_t offset, int32_t numBytes, DataBuffer& out,
                              ProgressEvent* events) {
  out.clear();
  // The cast keeps a 32-bit offset from turning negative when widened, which would mean to read
  // on. -1 becomes 4294967295, so offsets up to 4 GB can be given.
  return readBytes("ReadFileBytes32", handle, uint32_t(offset), numBytes, out, events);
}
bool ClsSFtp::ReadFileBytes64(const XString& handle, int64_t offset, int32_t numBytes, DataBuffer& out,
                              ProgressEvent* events) {
  out.clear();
  return readBytes("ReadFileBytes64", handle, offset, numBytes, out, events);
}
bool ClsSFtp::ReadFileBytes64s(const XString& handle, const XString& offset, int32_t numBytes, DataBuffer& out,
                               ProgressEvent* events) {
  int64_t number;
  out.clear();
  // The && keeps the read from starting with an offset that didn't parse. The output was cleared
  // before, so it is empty in that case too.
  return parseOffset("ReadFileBytes64s", offset, number) &&
         readBytes("ReadFileBytes64s", handle, number, numBytes, out, events);
}

bool ClsSFtp::ReadFileText(const XString& handle, int32_t numBytes, const XString& charset, XString& out,
                           ProgressEvent* events) {
  return readText("ReadFileText", handle, -1, numBytes, charset, out, events);
}
bool ClsSFtp::ReadFileText32(const XString& handle, int32_t offset, int32_t numBytes, const XString& charset,
                             XString& out, ProgressEvent* events) {
  // Since the cast makes the offset zero or more, readText() doesn't hold back a cut letter here.
  return readText("ReadFileText32", handle, uint32_t(offset), numBytes, charset, out, events);
}
bool ClsSFtp::ReadFileText64(const XString& handle, int64_t offset, int32_t numBytes, const XString& charset,
                             XString& out, ProgressEvent* events) {
  return readText("ReadFileText64", handle, offset, numBytes, charset, out, events);
}
bool ClsSFtp::ReadFileText64s(const XString& handle, const XString& offset, int32_t numBytes, const XString& charset,
                              XString& out, ProgressEvent* events) {
  int64_t number;
  out.clear();
  return parseOffset("ReadFileText64s", offset, number) &&
         readText("ReadFileText64s", handle, number, numBytes, charset, out, events);
}

bool ClsSFtp::ReadFileBd(const XString& handle, int32_t numBytes, ClsBinData* out, ProgressEvent* events) {
  DataBuffer bytes;
  // Tested before the read, since a read without an offset moves on in the file and its bytes
  // would be lost if the object couldn't take them.
  if (!checkMagic(out)) return false;
  const bool ok = readBytes("ReadFileBd", handle, -1, numBytes, bytes, events);
  return giveBytes(bytes, *out) && ok;  // what came before a failure is kept, since the next read goes on behind it
}

int32_t ClsSFtp::AccumulateBytes(const XString& handle, int32_t maxBytes, ProgressEvent* events) {
  DataBuffer bytes;
  // Taken before readBytes() sets the count to 0, so that the count can span several calls: with
  // 1000 bytes before and 200 in this read, it ends at 1200.
  const uint64_t before = read(m_client.xferByteCount);
  const bool ok = readBytes("AccumulateBytes", handle, -1, maxBytes, bytes, events);
  const CritSecExitor lock(this);
  m_client.xferByteCount += before;
  // The append stands before the test of ok, so bytes that came before a failure are kept although
  // the result is -1. A read that succeeds without bringing any bytes gives 0.
  return m_accumulateBuffer.appendDb(bytes) && ok ? int32_t(bytes.getSize()) : -1;
}

// --- Writing --------------------------------------------------------------------------------------------------------

bool ClsSFtp::writeBytes(const char* method, const XString& handle, int64_t offset, const DataBuffer& data,
                         ProgressEvent* events) {
  // The counterpart of readBytes(), through which all writes by handle go, with -1 again for those
  // without an offset. The copy is made after ready(), so a refused call doesn't pay for it, and
  // if the copy fails nothing is written.
  SftpFrame frame(*this, method, events);
  if (frame.begun()) m_client.xferByteCount = 0;
  if (!frame.ready()) return false;
  DataBuffer copy;  // the script may change its bytes during a wait
  const bool ok =
      copy.copyFrom(data) && m_client.writeFileBytes(std::string(handle.view()), offset, copy, frame.sp, frame.log);
  frame.endIfAborted();
  return frame.done(ok);
}

bool ClsSFtp::writeText(const char* method, const XString& handle, int64_t offset, const XString& charset,
                        const XString& text, ProgressEvent* events) {
  DataBuffer bytes;
  // The text is converted before any frame is opened, so a charset that fails sends nothing. The
  // false leaves out the byte order mark, because this text may land in the middle of a file.
  if (text.getConvertedMaybePreamble(charset.getUtf8(), false, bytes))
    return writeBytes(method, handle, offset, bytes, events);
  MethodFrame frame(*this, method);
  return refuse("The text cannot be written in this charset.", "charset", charset, frame.log);
}

bool ClsSFtp::WriteFileBytes(const XString& handle, const DataBuffer& data, ProgressEvent* events) {
  return writeBytes("WriteFileBytes", handle, -1, data, events);
}
bool ClsSFtp::WriteFileBytes32(const XString& handle, int32_t offset, const DataBuffer& data, ProgressEvent* events) {
  // Offsets from 2 GB to 4 GB arrive as negative numbers: 3000000000 comes in as -1294967296, and
  // the cast turns it back. Without it the data would be written as if no offset had been given.
  return writeBytes("WriteFileBytes32", handle, uint32_t(offset), data, events);
}
bool ClsSFtp::WriteFileBytes64(const XString& handle, int64_t offset, const DataBuffer& data, ProgressEvent* events) {
  return writeBytes("WriteFileBytes64", handle, offset, data, events);
}
bool ClsSFtp::WriteFileBytes64s(const XString& handle, const XString& offset, const DataBuffer& data,
                                ProgressEvent* events) {
  int64_t number;
  return parseOffset("WriteFileBytes64s", offset, number) &&
         writeBytes("WriteFileBytes64s", handle, number, data, events);
}

bool ClsSFtp::WriteFileText(const XString& handle, const XString& charset, const XString& text, ProgressEvent* events) {
  return writeText("WriteFileText", handle, -1, charset, text, events);
}
bool ClsSFtp::WriteFileText32(const XString& handle, int32_t offset, const XString& charset, const XString& text,
                              ProgressEvent* events) {
  return writeText("WriteFileText32", handle, uint32_t(offset), charset, text, events);
}
bool ClsSFtp::WriteFileText64(const XString& handle, int64_t offset, const XString& charset, const XString& text,
                              ProgressEvent* events) {
  return writeText("WriteFileText64", handle, offset, charset, text, events);
}
bool ClsSFtp::WriteFileText64s(const XString& handle, const XString& offset, const XString& charset,
                               const XString& text, ProgressEvent* events) {
  int64_t number;
  // The offset is parsed first, so a bad one is refused before the text is converted and before
  // anything is written.
  return parseOffset("WriteFileText64s", offset, number) &&
         writeText("WriteFileText64s", handle, number, charset, text, events);
}

bool ClsSFtp::WriteFileBd(const XString& handle, ClsBinData* data, ProgressEvent* events) {
  DataBuffer bytes;
  // The order matters: the object is checked before it is used, and the write starts only when its
  // bytes have been fetched.
  return checkMagic(data) && data->GetBinary(bytes) && writeBytes("WriteFileBd", handle, -1, bytes, events);
}

// --- Whole files ----------------------------------------------------------------------------------------------------

namespace {

// The common start of the whole-file transfers. It sets the byte count to 0 and restarts both
// rates, so that they describe this transfer alone. This happens before the method calls ready(),
// so a call that is refused there has reset them as well.
class TransferFrame : public SftpFrame {
 public:
  TransferFrame(ClsSFtp& sftp, SftpClient& client, const char* method, ProgressEvent* events)
      : SftpFrame(sftp, method, events) {
    // A frame that hasn't begun must leave the counters alone.
    if (!begun()) return;
    client.xferByteCount = 0;
    client.uploadRate.resetPerformanceMon();
    client.downloadRate.resetPerformanceMon();
    log.LogDataLong("IdleTimeoutMs", sftp.get_IdleTimeoutMs());
  }
};

}  // namespace

bool ClsSFtp::DownloadFile(const XString& handle, const XString& toFilename, ProgressEvent* events) {
  TransferFrame frame(*this, m_client, "DownloadFile", events);
  frame.log.LogDataX("handle", handle);
  frame.log.LogDataX("toFilename", toFilename);
  XString trimmed;
  // The handle is const, so blanks around it are trimmed from a copy. One made only of blanks
  // becomes empty and is refused below without asking the server.
  trimmed.copyFromX(handle);
  trimmed.trim2();
  if (!frame.ready()) return false;
  if (trimmed.isEmpty()) return frame.done(refuse("Handle argument is a zero-length string.", frame.log));
  return frame.done(m_client.downloadFile(trimmed.view(), toFilename, frame.sp, frame.log));
}

bool ClsSFtp::DownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* events) {
  TransferFrame frame(*this, m_client, "DownloadFileByName", events);
  std::string name;
  // ready() checks the call and fills in the name that the transfer uses, so it has to run first.
  // The resuming method below differs from this one only in the mode it passes.
  return frame.ready(remotePath, name) &&
         frame.done(m_client.downloadFileByName(SftpClient::As::File, name, localPath, frame.sp, frame.log));
}

bool ClsSFtp::ResumeDownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* events) {
  TransferFrame frame(*this, m_client, "ResumeDownloadFileByName", events);
  std::string name;
  return frame.ready(remotePath, name) &&
         frame.done(m_client.downloadFileByName(SftpClient::As::Resumed, name, localPath, frame.sp, frame.log));
}

bool ClsSFtp::DownloadBd(const XString& remotePath, ClsBinData* out, ProgressEvent* events) {
  TransferFrame frame(*this, m_client, "DownloadBd", events);
  std::string name;
  if (!frame.ready(remotePath, name)) return false;
  DataBuffer bytes;
  // The object is checked before the download, so no transfer is spent on one that can't take the
  // result. It gets the bytes only after the whole file has arrived, so unlike ReadFileBd() a
  // broken download leaves it as it was.
  return frame.done(checkObjectArg(out, frame.log) && m_client.downloadToDb(name, bytes, frame.sp, frame.log) &&
                    giveBytes(bytes, *out));
}

bool ClsSFtp::DownloadSb(const XString& remotePath, const XString& charset, ClsStringBuilder* out,
                         ProgressEvent* events) {
  TransferFrame frame(*this, m_client, "DownloadSb", events);
  std::string name;
  if (!frame.ready(remotePath, name)) return false;
  DataBuffer bytes;
  if (!checkObjectArg(out, frame.log) || !m_client.downloadToDb(name, bytes, frame.sp, frame.log))
    return frame.done(false);
  XString text;
  // The conversion goes into a text of its own, and only a success reaches the builder. When the
  // charset fails, the file has been transferred but the builder is unchanged, which the messages
  // below tell the caller.
  if (appendBytesInCharsetName(charset, bytes, text, frame.log)) return frame.done(out->Append(text));
  frame.log.LogError("The file was successfully downloaded, but...");
  frame.log.LogDataX("charset", charset);
  return frame.done(refuse("Failed to append from the specified charset.", frame.log));
}

bool ClsSFtp::UploadFile(const XString& handle, const XString& fromFilename, ProgressEvent* events) {
  TransferFrame frame(*this, m_client, "UploadFile", events);
  frame.log.LogDataX("handle", handle);
  frame.log.LogDataX("fromPath", fromFilename);
  if (!frame.ready()) return false;
  const bool ok = m_client.uploadFile(false, std::string(handle.view()), fromFilename, false, SftpClient::kAskForSize,
                                      frame.sp, frame.log);
  // This runs whether or not the upload succeeded, because an upload that broke off can already
  // have changed the remote file.
  m_client.clearCache();
  frame.endIfAborted();
  return frame.done(ok);
}

bool ClsSFtp::UploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* events) {
  TransferFrame frame(*this, m_client, "UploadFileByName", events);
  std::string name;
  if (!frame.ready(remotePath, name)) return false;
  const bool ok = m_client.uploadFileByName(name, localPath, frame.sp, frame.log);
  // The result is kept in a variable so that endIfAborted() runs between the transfer and done(),
  // after a failure as well as after a success.
  frame.endIfAborted();
  return frame.done(ok);
}

bool ClsSFtp::ResumeUploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* events) {
  TransferFrame frame(*this, m_client, "ResumeUploadFileByName", events);
  // Both paths are logged before ready(), so the log shows them even for a call that is refused.
  frame.log.LogDataX("remoteFilepath", remotePath);
  frame.log.LogDataX("localFilepath", localPath);
  std::string name;
  if (!frame.ready(remotePath, name)) return false;
  const bool ok = m_client.resumeUpload(name, localPath, frame.sp, frame.log);
  frame.endIfAborted();
  return frame.done(ok);
}

bool ClsSFtp::UploadBd(ClsBinData* data, const XString& remotePath, ProgressEvent* events) {
  TransferFrame frame(*this, m_client, "UploadBd", events);
  std::string name;
  if (!frame.ready(remotePath, name)) return false;
  DataBuffer bytes;
  // Each step runs only if the one before it succeeded, so an object that is refused or can't give
  // its bytes never starts an upload.
  const bool ok = checkObjectArg(data, frame.log) && data->GetBinary(bytes) &&
                  m_client.uploadFileFromDb(name, bytes, frame.sp, frame.log);
  frame.endIfAborted();
  return frame.done(ok);
}

bool ClsSFtp::UploadSb(ClsStringBuilder* text, const XString& remotePath, const XString& charset, bool includeBom,
                       ProgressEvent* events) {
  TransferFrame frame(*this, m_client, "UploadSb", events);
  std::string name;
  if (!frame.ready(remotePath, name)) return false;
  DataBuffer bytes;
  XString copy;
  if (!checkObjectArg(text, frame.log) || !text->GetAsString(copy)) return frame.done(false);
  // All of the text is converted before the upload starts, so a charset that fails leaves the
  // remote file untouched. The caller chooses the byte order mark here, unlike in writeText(),
  // because this text is a whole file and includes its start.
  if (!copy.getConvertedMaybePreamble(charset.getUtf8(), includeBom, bytes)) {
    frame.log.LogDataX("invalidCharset", charset);
    return frame.done(refuse("Failed to get StringBuilder contents in specified charset.", frame.log));
  }
  const bool ok = m_client.uploadFileFromDb(name, bytes, frame.sp, frame.log);
  frame.endIfAborted();
  return frame.done(ok);
}

}  // namespace tolvane
