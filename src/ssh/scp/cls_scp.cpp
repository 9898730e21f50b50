#include "ssh/scp/cls_scp.h"

#include <algorithm>
#include <ctime>
#include <new>

#include "core/call/waiting_frame.h"
#include "core/classes/give_bytes.h"
#include "core/log/refuse.h"
#include "io/data_source.h"
#include "io/output.h"
#include "io/unfinished_name.h"
#include "ssh/scp/scp_tree.h"
#include "text/cls_encode.h"

namespace tolvane {

using std::string_view;

ClsScp* ClsScp::createNew() { return new (std::nothrow) ClsScp; }

void ClsScp::get(const XString& member, XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(member);
}

void ClsScp::set(XString& member, const XString& value) {
  const CritSecExitor lock(this);
  member.copyFromX(value);
}

void ClsScp::get_SyncedFiles(XString& out) {
  const CritSecExitor lock(this);
  m_syncedFiles.trim2();
  out.copyFromX(m_syncedFiles);
}

void ClsScp::put_UnixPermOverride(const XString& octal) {
  const CritSecExitor lock(this);
  m_unixPermOverride.copyFromX(octal);
  m_unixPermOverride.trim2();
  m_permissions = 0;
  if (m_unixPermOverride.view().find_first_not_of("01234567 ") != string_view::npos) {
    m_unixPermOverride.clear();
  } else {
    m_permissions = uint32_t(strtoul(m_unixPermOverride.getUtf8(), nullptr, 8)) & 0777;
  }
}

// --- The connection -------------------------------------------------------------------------------------------------

bool ClsScp::UseSsh(ClsSsh* ssh) {
  MethodFrame frame(*this, "UseSsh");
  if (!checkObjectArg(ssh, frame.log)) return frame.done(false);
  if (m_ssh.get() != ssh) {
    m_ssh = Ref<ClsSsh>(ssh);
    ssh->put_StderrToStdout(false);
  }
  return frame.done(true);
}

Ref<SshTransport> ClsScp::getTransport(LogBase& log) {
  if (!m_ssh) {
    log.LogError("No SSH object has been set.  Must call UseSsh first.");
    return {};
  }
  const Ref<SshTransport> transport = m_ssh->getSshTransport();
  if (!transport) log.LogError("Must first connect to the SSH server.");
  return transport;
}

uint32_t ClsScp::codePage() {
  XString charset;
  m_ssh->get_ReqExecCharset(charset);
  return uint32_t(XString::codePageOfCharsetX(charset));
}

// --- Downloads ------------------------------------------------------------------------------------------------------

// Asks for one file, and hands it to the function when the server has it.
template <class Receive>
static bool downloadOne(const Ref<SshTransport>& transport, string_view command, uint32_t codePage, SocketParams& sp,
                        LogBase& log, Receive receive) {
  ScpChannel channel(transport);
  if (!channel.run(command, sp, log)) return false;
  ScpProtocol scp(channel, codePage, sp, log);
  ScpFileInfo entry;
  bool ok = scp.sendReady() && scp.receiveFileInfo(entry) && entry.complaint.empty();
  if (ok && (entry.isDirectory || entry.isEndOfDirectory)) ok = refuse("This is a directory.", log);
  if (ok && sp.m_monitor) sp.m_monitor->progressReset(entry.size, log);
  ok = ok && receive(scp, entry);
  channel.logErrors(log);
  return ok && (channel.finish(sp, log) || refuse("SCP failed to receive until channel close.", log));
}

bool ClsScp::DownloadFile(const XString& remotePath, const XString& localPath, ProgressEvent* events) {
  WaitingFrame frame(*this, "DownloadFile", events);
  frame.log.LogDataX("remotePath", remotePath);
  frame.log.LogDataX("localPath", localPath);
  const Ref<SshTransport> transport = getTransport(frame.log);
  std::string command = "scp -pf ";
  if (!transport || !appendPathWord(remotePath.view(), codePage(), command, frame.log)) return frame.done(false);
  const bool ok = downloadOne(transport, command, codePage(), frame.sp, frame.log,
                              [&](ScpProtocol& scp, ScpFileInfo& entry) { return scp.streamToFile(localPath, entry); });
  if (ok) frame.progress.consumeRemaining(frame.log);
  return frame.done(ok);
}

bool ClsScp::downloadData(const XString& remotePath, DataBuffer& out, WaitingFrame& frame) {
  frame.log.LogDataX("remotePath", remotePath);
  const Ref<SshTransport> transport = getTransport(frame.log);
  std::string command = "scp -pf ";
  if (!transport || !appendPathWord(remotePath.view(), codePage(), command, frame.log)) return false;
  OutputDataBuffer sink(out);
  const bool ok = downloadOne(
      transport, command, codePage(), frame.sp, frame.log,
      [&](ScpProtocol& scp, ScpFileInfo& entry) { return scp.sendReady() && scp.receiveFileData(sink, entry); });
  if (ok) frame.progress.consumeRemaining(frame.log);
  return ok || refuse("receiveFile returned failure.", frame.log);
}

bool ClsScp::DownloadBd(const XString& remotePath, ClsBinData* out, ProgressEvent* events) {
  WaitingFrame frame(*this, "DownloadBd", events);
  DataBuffer bytes;
  return frame.done(checkObjectArg(out, frame.log) && downloadData(remotePath, bytes, frame) && giveBytes(bytes, *out));
}

bool ClsScp::DownloadBinary(const XString& remotePath, DataBuffer& out, ProgressEvent* events) {
  WaitingFrame frame(*this, "DownloadBinary", events);
  out.clear();
  const bool ok = downloadData(remotePath, out, frame);
  if (!ok) out.clear();
  return frame.done(ok);
}

bool ClsScp::DownloadBinaryEncoded(const XString& remotePath, const XString& encoding, XString& out,
                                   ProgressEvent* events) {
  WaitingFrame frame(*this, "DownloadBinaryEncoded", events);
  DataBuffer bytes;
  out.clear();
  return frame.done(downloadData(remotePath, bytes, frame) &&
                    _clsEncode(encoding).encodeBinary(bytes, out, false, frame.log));
}

bool ClsScp::DownloadString(const XString& remotePath, const XString& charset, XString& out, ProgressEvent* events) {
  WaitingFrame frame(*this, "DownloadString", events);
  DataBuffer bytes;
  out.clear();
  return frame.done(downloadData(remotePath, bytes, frame) &&
                    (appendBytesInCharsetName(charset, bytes, out, frame.log) ||
                     refuse("Failed to convert received bytes from the indicated charset.", frame.log)));
}

// --- Uploads --------------------------------------------------------------------------------------------------------

bool ClsScp::upload(const XString& remotePath, bool filenameOnly, DataSource& source, ScpFileInfo& entry,
                    WaitingFrame& frame) {
  const Ref<SshTransport> transport = getTransport(frame.log);
  if (!transport) return false;
  std::string path(remotePath.view());
  std::replace(path.begin(), path.end(), '\\', '/');
  const size_t separator = path.rfind('/');
  const std::string name = path.substr(separator == path.npos ? 0 : separator + 1);
  const std::string directory = separator == path.npos ? "." : path.substr(0, separator + 1);
  if (!name.empty()) entry.name = name;  // else the name of the local file
  frame.log.LogData("remoteDir", directory.c_str());
  frame.log.LogData("remoteFilename", entry.name.c_str());
  if (entry.name.empty()) return refuse("The remote path has no file name.", frame.log);
  std::string command = "scp -t ";
  if (!appendPathWord(filenameOnly ? entry.name : directory, codePage(), command, frame.log)) return false;
  frame.progress.progressReset(entry.size, frame.log);
  ScpChannel channel(transport);
  if (!channel.run(command, frame.sp, frame.log)) return false;
  ScpProtocol scp(channel, codePage(), frame.sp, frame.log);
  const bool ok = scp.readReadyResponse() && scp.sendFile(source, entry);
  channel.logErrors(frame.log);
  if (!ok || !channel.finish(frame.sp, frame.log)) return false;
  frame.progress.consumeRemaining(frame.log);
  return true;
}

bool ClsScp::UploadFile(const XString& localPath, const XString& remotePath, ProgressEvent* events) {
  WaitingFrame frame(*this, "UploadFile", events);
  frame.log.LogDataX("UnixPermOverride", m_unixPermOverride);
  frame.log.LogDataX("localFilePath", localPath);
  frame.log.LogDataX("remoteFilePath", remotePath);
  if (remotePath.view().find('\\') != string_view::npos) {
    frame.log.LogError(
        "Warning: Remote directory paths should typically use forward slash characters and not backslashes.");
  }
  FileDataSource source;
  ScpFileInfo entry;
  const string_view path = localPath.view();
  entry.name = path.substr(path.find_last_of("/\\") + 1);
  return frame.done(source.openDataSourceFile(localPath, frame.log) &&
                    openedFileInfo(source, m_permissions, entry, frame.log) &&
                    upload(remotePath, hasUncommonOption("FilenameOnly"), source, entry, frame));
}

bool ClsScp::uploadData(const XString& remotePath, const DataBuffer& data, WaitingFrame& frame) {
  frame.log.LogDataX("remoteFilePath", remotePath);
  frame.log.LogDataUint32("numBytesToUpload", data.getSize());
  MemoryDataSource source;
  source.initializeMemSource(data.getData(), data.getSize());
  source.m_progressByBytes = true;
  ScpFileInfo entry;
  entry.size = data.getSize();
  if (m_permissions) entry.permissions = m_permissions;
  entry.lastModified = entry.lastAccess = time(nullptr);
  return upload(remotePath, false, source, entry, frame);
}

bool ClsScp::UploadBd(const XString& remotePath, ClsBinData* data, ProgressEvent* events) {
  WaitingFrame frame(*this, "UploadBd", events);
  DataBuffer bytes;
  return frame.done(checkObjectArg(data, frame.log) && data->GetBinary(bytes) && uploadData(remotePath, bytes, frame));
}

bool ClsScp::UploadBinary(const XString& remotePath, const DataBuffer& data, ProgressEvent* events) {
  WaitingFrame frame(*this, "UploadBinary", events);
  DataBuffer copy;  // the script may change its bytes during a wait
  return frame.done(copy.copyFrom(data) && uploadData(remotePath, copy, frame));
}

bool ClsScp::UploadBinaryEncoded(const XString& remotePath, const XString& encoded, const XString& encoding,
                                 ProgressEvent* events) {
  WaitingFrame frame(*this, "UploadBinaryEncoded", events);
  DataBuffer bytes;
  return frame.done(_clsEncode(encoding).decodeBinary(encoded, bytes, false, frame.log) &&
                    uploadData(remotePath, bytes, frame));
}

bool ClsScp::UploadString(const XString& remotePath, const XString& text, const XString& charset,
                          ProgressEvent* events) {
  WaitingFrame frame(*this, "UploadString", events);
  DataBuffer bytes;
  return frame.done(convertStringToCharsetName(charset, text, bytes, frame.log) &&
                    uploadData(remotePath, bytes, frame));
}

// --- Trees ----------------------------------------------------------------------------------------------------------

bool ClsScp::syncTree(bool isUpload, const XString& from, const XString& to, int32_t mode, bool recurse,
                      WaitingFrame& frame) {
  m_syncedFiles.clear();
  frame.log.LogDataX(isUpload ? "localDirRoot" : "remoteDirRoot", from);
  frame.log.LogDataX(isUpload ? "remoteDirRoot" : "localDirRoot", to);
  frame.log.LogDataLong("mode", mode);
  const Ref<SshTransport> transport = getTransport(frame.log);
  if (!transport) return false;
  ScpTreeOptions options;
  options.filter.copyPatternsFrom(m_filter);
  options.filter.rebuildPatternLists();
  options.mode = mode;
  options.recurse = recurse;
  options.permissions = m_permissions;
  options.codePage = codePage();
  options.staging = ".tolvane" + newMark() + std::string(kUnfinished);
  ScpTree tree(transport, options, frame.sp, frame.log);
  const bool ok = isUpload ? tree.upload(from, to.view()) : tree.download(from.view(), to);
  m_syncedFiles.setFromUtf8(tree.syncedFiles.c_str());
  if (ok) frame.progress.consumeRemaining(frame.log);
  return ok;
}

bool ClsScp::SyncTreeDownload(const XString& remoteRoot, const XString& localRoot, int32_t mode, bool recurse,
                              ProgressEvent* events) {
  WaitingFrame frame(*this, "SyncTreeDownload", events);
  return frame.done(syncTree(false, remoteRoot, localRoot, mode, recurse, frame));
}

bool ClsScp::SyncTreeUpload(const XString& localRoot, const XString& remoteRoot, int32_t mode, bool recurse,
                            ProgressEvent* events) {
  WaitingFrame frame(*this, "SyncTreeUpload", events);
  return frame.done(syncTree(true, localRoot, remoteRoot, mode, recurse, frame));
}

}  // namespace tolvane
