// The public class SFtp: files and directories on an SSH server. Any thread may call it; calls that talk to the server
// take turns, and Disconnect or AbortCurrent end them.
//
// Connect, log in, InitializeSftp, then anything else. SftpClient (sftp_client.h) does the work.
#pragma once
#include <string>

#include "core/call/waiting_frame.h"
#include "core/object/ref.h"
#include "net/connection/cls_tcp.h"
#include "ssh/sftp/sftp_client.h"
#include "ssh/transport/transport.h"

namespace tolvane {

class ClsBinData;
class ClsDateTime;
class ClsSFtpDir;
class ClsSecureString;
class ClsSshKey;
class ClsStringBuilder;
class ClsSsh;
class SftpFrame;
class SshLogin;
struct SftpSyncOptions;

/// Files and folders on a server over SSH: connect, log in, call `InitializeSftp`, then upload, download, list and
/// mirror.
class ClsSFtp : public _clsTcp {
 public:
  ClsSFtp();
  static ClsSFtp* createNew();  // null when memory runs out
  ~ClsSFtp() override;
  void releaseResources() override;

  // ---- properties ----

  /// The bytes that `AccumulateBytes` has gathered.
  void get_AccumulateBuffer(DataBuffer& out);
  /// Why the last login failed: 0 it did not, 1 no connection, 2 unusable key, 3 no method that the server accepts, 4
  /// unexpected answer, 5 refused, 6 logged in already, 7 the password must be changed.
  int32_t get_AuthFailReason() { return read(m_authFailReason); }
  /// What the client calls itself, beginning with `SSH-2.0-`.
  void get_ClientIdentifier(XString& out) { read(m_clientIdentifier, out); }
  void put_ClientIdentifier(const XString& line) { write(m_clientIdentifier, line); }
  /// The code of the server's last goodbye.
  int32_t get_DisconnectCode() { return int32_t(read(m_disconnectCode)); }
  /// The reason in the server's last goodbye.
  void get_DisconnectReason(XString& out) { read(m_disconnectReason, out); }
  /// Remembers sizes, times and rights of remote files, so that questions need no answer of the server.
  bool get_EnableCache() { return read(m_client.settings.enableCache); }
  void put_EnableCache(bool on) { write(m_client.settings.enableCache, on); }
  /// Compresses what is sent and received, as at first. It makes fast networks slower.
  bool get_EnableCompression() { return read(m_enableCompression); }
  void put_EnableCompression(bool on) { write(m_enableCompression, on); }
  /// The charset of remote names; empty: UTF-8. Some servers name one, which then holds as long as the connection.
  void get_FilenameCharset(XString& out);
  void put_FilenameCharset(const XString& name);
  /// The only cipher to use, such as `aes256-ctr`; empty: any.
  void get_ForceCipher(XString& out) { read(m_forceCipher, out); }
  void put_ForceCipher(const XString& name) { write(m_forceCipher, name); }
  /// Uses version 3 of the protocol, which all servers know, as at first.
  bool get_ForceV3() { return read(m_client.settings.forceV3); }
  void put_ForceV3(bool on) { write(m_client.settings.forceV3, on); }
  /// The kind of host key to prefer: `RSA` or `DSS`.
  void get_HostKeyAlg(XString& out);
  void put_HostKeyAlg(const XString& name);
  /// The fingerprint of the server's key, in the form of `Ssh.HostKeyFingerprint`. Compare it before you log in: nobody
  /// else does.
  void get_HostKeyFingerprint(XString& out);
  /// Milliseconds without a byte after which a call gives up, 30000 at first. A download waits for 60 seconds.
  int32_t get_IdleTimeoutMs() { return read(m_idleTimeout).forScript(); }
  void put_IdleTimeoutMs(int32_t ms);
  /// Listings have `.` and `..`, too.
  bool get_IncludeDotDirs() { return read(m_client.settings.includeDotDirs); }
  void put_IncludeDotDirs(bool on) { write(m_client.settings.includeDotDirs, on); }
  /// The server's code for refusing `InitializeSftp`.
  int32_t get_InitializeFailCode() { return int32_t(read(m_initializeFailCode)); }
  /// The server's words for refusing `InitializeSftp`.
  void get_InitializeFailReason(XString& out) { read(m_initializeFailReason, out); }
  /// Whether there is a connection, and the file transfer session hasn't ended.
  bool get_IsConnected();
  /// Keeps the steps of the protocol in `SessionLog`.
  bool get_KeepSessionLog() { return read(m_keepSessionLog); }
  void put_KeepSessionLog(bool on);
  /// The largest packet that the server may send. Set it before `InitializeSftp`.
  int32_t get_MaxPacketSize() { return read(m_maxPacketSize); }
  void put_MaxPacketSize(int32_t bytes);
  /// Whether the server wants a new password.
  bool get_PasswordChangeRequested() { return read(m_passwordChangeRequested); }
  /// Transferred files keep the time of their last change.
  bool get_PreserveDate() { return read(m_client.settings.preserveDate); }
  void put_PreserveDate(bool on) { write(m_client.settings.preserveDate, on); }
  /// The version of the protocol that the server uses.
  int32_t get_ProtocolVersion();
  /// Only names that fit one of these patterns are listed, such as `*.txt;*.md`; empty: all.
  void get_ReadDirMustMatch(XString& out) { read(m_client.settings.readDirMustMatch, out); }
  void put_ReadDirMustMatch(const XString& patterns) { write(m_client.settings.readDirMustMatch, patterns); }
  /// Names that fit one of these patterns are not listed.
  void get_ReadDirMustNotMatch(XString& out) { read(m_client.settings.readDirMustNotMatch, out); }
  void put_ReadDirMustNotMatch(const XString& patterns) { write(m_client.settings.readDirMustNotMatch, patterns); }
  /// What the server calls itself.
  void get_ServerIdentifier(XString& out) { read(m_serverIdentifier, out); }
  /// The steps of the protocol, if `KeepSessionLog` is on.
  void get_SessionLog(XString& out);
  /// Mirroring makes local folders also where no file comes in.
  bool get_SyncCreateAllLocalDirs() { return read(m_syncCreateAllLocalDirs); }
  void put_SyncCreateAllLocalDirs(bool on) { write(m_syncCreateAllLocalDirs, on); }
  /// `UploadIgnoreLocalOpenFailures` lets mirroring pass over local files that can't be opened.
  void get_SyncDirectives(XString& out) { read(m_syncDirectives, out); }
  void put_SyncDirectives(const XString& words) { write(m_syncDirectives, words); }
  /// The files that the last mirroring has moved, one a line.
  void get_SyncedFiles(XString& out);
  void put_SyncedFiles(const XString& text) { write(m_syncedFiles, text); }
  /// Only files that fit one of these patterns are mirrored, such as `*.txt;*.md`; empty: all.
  void get_SyncMustMatch(XString& out) { read(m_syncFilter.m_mustMatchFiles, out); }
  void put_SyncMustMatch(const XString& patterns) { write(m_syncFilter.m_mustMatchFiles, patterns); }
  /// Only folders that fit one of these patterns are mirrored; empty: all.
  void get_SyncMustMatchDir(XString& out) { read(m_syncFilter.m_mustMatchDirs, out); }
  void put_SyncMustMatchDir(const XString& patterns) { write(m_syncFilter.m_mustMatchDirs, patterns); }
  /// Files that fit one of these patterns are not mirrored.
  void get_SyncMustNotMatch(XString& out) { read(m_syncFilter.m_mustNotMatchFiles, out); }
  void put_SyncMustNotMatch(const XString& patterns) { write(m_syncFilter.m_mustNotMatchFiles, patterns); }
  /// Folders that fit one of these patterns are not mirrored.
  void get_SyncMustNotMatchDir(XString& out) { read(m_syncFilter.m_mustNotMatchDirs, out); }
  void put_SyncMustNotMatchDir(const XString& patterns) { write(m_syncFilter.m_mustNotMatchDirs, patterns); }
  /// How many bytes each packet of an upload has, 32000 at first.
  int32_t get_UploadChunkSize() { return int32_t(read(m_client.settings.uploadChunkSize)); }
  void put_UploadChunkSize(int32_t bytes);
  /// Times are in UTC, not in local time.
  bool get_UtcMode() { return read(m_utcMode); }
  void put_UtcMode(bool on) { write(m_utcMode, on); }
  /// The bytes that the current or last transfer has moved, as a number of 32 bits.
  int32_t get_XferByteCount();
  /// The bytes that the current or last transfer has moved.
  int64_t get_XferByteCount64() { return int64_t(read(m_client.xferByteCount)); }
  void put_SoRcvBuf(int32_t bytes) override;
  void put_SoSndBuf(int32_t bytes) override;
  void put_BandwidthThrottleUp(int32_t bytesPerSecond) override;
  void put_BandwidthThrottleDown(int32_t bytesPerSecond) override;

  /// The sum of two numbers that are given as text, for offsets.
  bool Add64(const XString& a, const XString& b, XString& out);
  /// Empties `AccumulateBuffer`.
  void ClearAccumulateBuffer();
  /// Forgets what `EnableCache` has remembered.
  void ClearCache();
  /// Empties `SessionLog`.
  void ClearSessionLog();

  // ---- session ----

  /// Connects to a server. Log in next.
  bool Connect(const XString& hostname, int32_t port, ProgressEvent* events);
  /// Connects to a server through another one.
  bool ConnectThroughSsh(ClsSsh* ssh, const XString& hostname, int32_t port, ProgressEvent* events);
  /// Logs in with a password.
  bool AuthenticatePw(const XString& login, const XString& password, ProgressEvent* events);
  /// Logs in with a key.
  bool AuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events);
  /// Logs in to servers that want both a password and a key.
  bool AuthenticatePwPk(const XString& login, const XString& password, ClsSshKey* key, ProgressEvent* events);
  /// Logs in with `SecureString` objects.
  bool AuthenticateSecPw(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events);
  /// Logs in with a password and a key, from `SecureString` objects.
  bool AuthenticateSecPwPk(ClsSecureString* login, ClsSecureString* password, ClsSshKey* key, ProgressEvent* events);
  /// Begins the file transfer session, after the login.
  bool InitializeSftp(ProgressEvent* events);
  /// Closes the connection.
  void Disconnect();
  /// Sends a packet without meaning, so that the connection stays open.
  bool SendIgnore(ProgressEvent* events);

  // ---- directories and paths ----

  /// Opens a remote folder and gives a handle for `ReadDir`.
  bool OpenDir(const XString& path, XString& handle, ProgressEvent* events);
  /// The entries of an open folder.
  ClsSFtpDir* ReadDir(const XString& handle, ProgressEvent* events);
  /// Makes a remote folder.
  bool CreateDir(const XString& path, ProgressEvent* events);
  /// Removes an empty remote folder.
  bool RemoveDir(const XString& path, ProgressEvent* events);
  /// Deletes a remote file.
  bool RemoveFile(const XString& path, ProgressEvent* events);
  /// Renames or moves a remote file or folder.
  bool RenameFileOrDir(const XString& oldPath, const XString& newPath, ProgressEvent* events);
  /// Where a symbolic link points to.
  bool ReadLink(const XString& path, XString& out, ProgressEvent* events);
  /// The absolute path of a remote file. `composePath` is mostly empty.
  bool RealPath(const XString& originalPath, const XString& composePath, XString& out, ProgressEvent* events);
  /// Makes a symbolic link `newPath` that points to `oldPath`.
  bool SymLink(const XString& oldPath, const XString& newPath, ProgressEvent* events);
  /// Gives a remote file a second name.
  bool HardLink(const XString& oldPath, const XString& newPath, ProgressEvent* events);

  // ---- attributes, by path or by handle ----

  /// 0: there is no such file; 1 a file, 2 a folder, 3 a symbolic link, 4 and more another thing; -1: nobody knows.
  int32_t FileExists(const XString& path, bool followLinks, ProgressEvent* events);
  /// The size of a file; -1 when there is none.
  int64_t GetFileSize64(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events);
  /// The size of a file, right only below 2 GB; -1 when there is none.
  int32_t GetFileSize32(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events);
  /// The size of a file, as text.
  bool GetFileSizeStr(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* events);
  /// When a file was made. With `isHandle`, `file` is what `OpenFile` has given, else a path.
  ClsDateTime* GetFileCreateDt(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events);
  /// When a file was last read.
  ClsDateTime* GetFileLastAccessDt(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events);
  /// When a file was last changed.
  ClsDateTime* GetFileLastModifiedDt(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events);
  /// When a file was made, as text.
  bool GetFileCreateTimeStr(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* events);
  /// When a file was last read, as text.
  bool GetFileLastAccessStr(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* events);
  /// When a file was last changed, as text.
  bool GetFileLastModifiedStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                              ProgressEvent* events);
  /// The owner of a file.
  bool GetFileOwner(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* events);
  /// The group that a file belongs to.
  bool GetFileGroup(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* events);
  /// The access rights of a file. Mostly the number holds the type, too: `& 0o777` leaves the rights.
  int32_t GetFilePermissions(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events);
  /// Sets when a file was made.
  bool SetCreateDt(const XString& file, bool isHandle, ClsDateTime* date, ProgressEvent* events);
  /// Sets when a file was made, with a date as text.
  bool SetCreateTimeStr(const XString& file, bool isHandle, const XString& date, ProgressEvent* events);
  /// Sets when a file was last read.
  bool SetLastAccessDt(const XString& file, bool isHandle, ClsDateTime* date, ProgressEvent* events);
  /// Sets when a file was last read, with a date as text.
  bool SetLastAccessTimeStr(const XString& file, bool isHandle, const XString& date, ProgressEvent* events);
  /// Sets when a file was last changed.
  bool SetLastModifiedDt(const XString& file, bool isHandle, ClsDateTime* date, ProgressEvent* events);
  /// Sets when a file was last changed, with a date as text.
  bool SetLastModifiedTimeStr(const XString& file, bool isHandle, const XString& date, ProgressEvent* events);
  /// Gives a file another owner and group. Most servers want their numbers.
  bool SetOwnerAndGroup(const XString& file, bool isHandle, const XString& owner, const XString& group,
                        ProgressEvent* events);
  /// Sets the access rights of a file, such as `0o644`.
  bool SetPermissions(const XString& file, bool isHandle, int32_t permissions, ProgressEvent* events);
  /// Gives a remote file the times and rights of a local one.
  bool CopyFileAttr(const XString& localFile, const XString& file, bool isHandle, ProgressEvent* events);

  // ---- handles ----

  /// Opens a remote file and gives a handle. `access`: `readOnly`, `writeOnly` or `readWrite`. `createDisposition`:
  /// `openExisting`, `createNew`, `createTruncate`, `openOrCreate` or `truncateExisting`.
  bool OpenFile(const XString& path, const XString& access, const XString& createDisposition, XString& handle,
                ProgressEvent* events);
  /// Closes a file or folder that `OpenFile` or `OpenDir` has opened.
  bool CloseHandle(const XString& handle, ProgressEvent* events);
  /// The server writes an open file to its disk.
  bool Fsync(const XString& handle, ProgressEvent* events);
  /// Whether the last read has reached the end of the open file.
  bool Eof(const XString& handle);
  /// Whether the last read from the open file failed.
  bool LastReadFailed(const XString& handle);
  /// How many bytes the last read from the open file has brought.
  int32_t LastReadNumBytes(const XString& handle);

  // Without an offset, or with a negative one, at the handle's position.
  /// Reads the next bytes of an open file.
  bool ReadFileBytes(const XString& handle, int32_t numBytes, DataBuffer& out, ProgressEvent* events);
  /// Reads bytes of an open file from an offset on.
  bool ReadFileBytes32(const XString& handle, int32_t offset, int32_t numBytes, DataBuffer& out, ProgressEvent* events);
  /// Reads bytes of an open file from an offset on.
  bool ReadFileBytes64(const XString& handle, int64_t offset, int32_t numBytes, DataBuffer& out, ProgressEvent* events);
  /// Reads bytes of an open file from an offset on, which is given as text.
  bool ReadFileBytes64s(const XString& handle, const XString& offset, int32_t numBytes, DataBuffer& out,
                        ProgressEvent* events);
  /// Reads the next bytes of an open file as text.
  bool ReadFileText(const XString& handle, int32_t numBytes, const XString& charset, XString& out,
                    ProgressEvent* events);
  /// Reads text of an open file from an offset on.
  bool ReadFileText32(const XString& handle, int32_t offset, int32_t numBytes, const XString& charset, XString& out,
                      ProgressEvent* events);
  /// Reads text of an open file from an offset on.
  bool ReadFileText64(const XString& handle, int64_t offset, int32_t numBytes, const XString& charset, XString& out,
                      ProgressEvent* events);
  /// Reads text of an open file from an offset on, which is given as text.
  bool ReadFileText64s(const XString& handle, const XString& offset, int32_t numBytes, const XString& charset,
                       XString& out, ProgressEvent* events);
  /// Reads from an open file and appends the bytes to a `BinData`.
  bool ReadFileBd(const XString& handle, int32_t numBytes, ClsBinData* out, ProgressEvent* events);
  /// Reads from an open file and appends the bytes to `AccumulateBuffer`. Gives their number; -1: failure.
  int32_t AccumulateBytes(const XString& handle, int32_t maxBytes, ProgressEvent* events);

  /// Writes bytes to an open file, behind what was written last. At first that is the end of the file.
  bool WriteFileBytes(const XString& handle, const DataBuffer& data, ProgressEvent* events);
  /// Writes bytes to an open file, from an offset on.
  bool WriteFileBytes32(const XString& handle, int32_t offset, const DataBuffer& data, ProgressEvent* events);
  /// Writes bytes to an open file, from an offset on.
  bool WriteFileBytes64(const XString& handle, int64_t offset, const DataBuffer& data, ProgressEvent* events);
  /// Writes bytes to an open file, from an offset on that is given as text.
  bool WriteFileBytes64s(const XString& handle, const XString& offset, const DataBuffer& data, ProgressEvent* events);
  /// The same as `WriteFileBytes`, with text.
  bool WriteFileText(const XString& handle, const XString& charset, const XString& text, ProgressEvent* events);
  /// Writes text to an open file, from an offset on.
  bool WriteFileText32(const XString& handle, int32_t offset, const XString& charset, const XString& text,
                       ProgressEvent* events);
  /// Writes text to an open file, from an offset on.
  bool WriteFileText64(const XString& handle, int64_t offset, const XString& charset, const XString& text,
                       ProgressEvent* events);
  /// Writes text to an open file, from an offset on that is given as text.
  bool WriteFileText64s(const XString& handle, const XString& offset, const XString& charset, const XString& text,
                        ProgressEvent* events);
  /// The same as `WriteFileBytes`, with the bytes of a `BinData`.
  bool WriteFileBd(const XString& handle, ClsBinData* data, ProgressEvent* events);

  // ---- trees. The mode says which files are moved ----

  /// Downloads what a local folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 5 missing or
  /// of other size, 6 missing, newer or of other size, 99 deletes remote files that are not here.
  bool SyncTreeDownload(const XString& remoteRoot, const XString& localRoot, int32_t mode, bool recurse,
                        ProgressEvent* events);
  /// Uploads what a remote folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 4 missing or
  /// of other size, 5 missing, newer or of other size.
  bool SyncTreeUpload(const XString& localRoot, const XString& remoteRoot, int32_t mode, bool recurse,
                      ProgressEvent* events);

  // ---- whole files ----

  /// Downloads an open file.
  bool DownloadFile(const XString& handle, const XString& toFilename, ProgressEvent* events);
  /// Downloads a file. The local one is replaced when all has come. What came before a failure stays beside it, as
  /// `.NAME.unfinished`, for `ResumeDownloadFileByName`.
  bool DownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* events);
  /// Goes on where a download broke off, or downloads what a local file still lacks. If that is the beginning of another
  /// file, it is replaced.
  bool ResumeDownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* events);
  /// Downloads a file and appends it to a `BinData`.
  bool DownloadBd(const XString& remotePath, ClsBinData* out, ProgressEvent* events);
  /// Downloads a text in the given charset and appends it to a `StringBuilder`.
  bool DownloadSb(const XString& remotePath, const XString& charset, ClsStringBuilder* out, ProgressEvent* events);
  /// Uploads a local file into an open one.
  bool UploadFile(const XString& handle, const XString& fromFilename, ProgressEvent* events);
  /// Uploads a file.
  bool UploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* events);
  /// Uploads what a remote file still lacks. If that is the beginning of another file, it is replaced.
  bool ResumeUploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* events);
  /// Uploads the bytes of a `BinData`.
  bool UploadBd(ClsBinData* data, const XString& remotePath, ProgressEvent* events);
  /// Uploads the text of a `StringBuilder` in the given charset.
  bool UploadSb(ClsStringBuilder* text, const XString& remotePath, const XString& charset, bool includeBom,
                ProgressEvent* events);

 private:
  friend class SftpFrame;
  using Time = SFtpFileAttr::Time SFtpFileAttr::*;

  bool connect(ClsSsh* outer, const XString& hostname, int32_t port, SocketParams& sp, LogBase& log);
  bool authenticate(const SshLogin& login, SftpFrame& frame);
  bool initialize(SocketParams& sp, LogBase& log);
  void dropTransport();
  void closeTransport(LogBase& log);
  void beginCall();                 // takes over what the script may have changed
  void afterFailure(LogBase& log);  // lets go of a connection or a session that has ended
  void endAfterAbort(bool isUpload, LogBase& log);

  void getSyncOptions(int32_t mode, bool recurse, SftpSyncOptions& out);
  bool getTime(const char* method, Time time, const XString& file, bool followLinks, bool isHandle, TolvaneSysTime& out,
               ProgressEvent* events);
  ClsDateTime* getDate(const char* method, Time time, const XString& file, bool followLinks, bool isHandle,
                       ProgressEvent* events);
  bool getDateText(const char* method, Time time, const XString& file, bool followLinks, bool isHandle, XString& out,
                   ProgressEvent* events);
  bool getOwner(const char* method, bool group, const XString& file, bool followLinks, bool isHandle, XString& out,
                ProgressEvent* events);
  bool setTime(const char* method, uint32_t which, const XString& file, bool isHandle, const TolvaneSysTime& date,
               ProgressEvent* events);
  bool setTime(const char* method, uint32_t which, const XString& file, bool isHandle, ClsDateTime* date,
               ProgressEvent* events);
  bool setTime(const char* method, uint32_t which, const XString& file, bool isHandle, const XString& date,
               ProgressEvent* events);
  bool parseOffset(const char* method, const XString& text, int64_t& offset);
  bool readBytes(const char* method, const XString& handle, int64_t offset, int32_t numBytes, DataBuffer& out,
                 ProgressEvent* events);
  void keepCutLetter(const XString& handle, int codePage, DataBuffer& bytes);
  bool readText(const char* method, const XString& handle, int64_t offset, int32_t numBytes, const XString& charset,
                XString& out, ProgressEvent* events);
  bool writeBytes(const char* method, const XString& handle, int64_t offset, const DataBuffer& data,
                  ProgressEvent* events);
  bool writeText(const char* method, const XString& handle, int64_t offset, const XString& charset, const XString& text,
                 ProgressEvent* events);

  SftpClient m_client;
  Ref<SshTransport> m_sshTransport;
  uint32_t m_channelNum = kNoSshChannel;
  bool m_isAuthenticated = false;
  bool m_hasLostSession = false;  // of SFTP, on a connection that stands

  XString m_clientIdentifier{"SSH-2.0-PuTTY_Release_0.70"}, m_forceCipher, m_serverIdentifier;
  bool m_preferRsa = true;
  bool m_enableCompression = true, m_keepSessionLog = false, m_utcMode = false;
  MaxWait m_idleTimeout = MaxWait::ms(30000);
  int32_t m_maxPacketSize = 32768;

  FileMatchingSpec m_syncFilter;
  bool m_syncCreateAllLocalDirs = false;
  XString m_syncDirectives, m_syncedFiles;

  int32_t m_authFailReason = 0;
  bool m_passwordChangeRequested = false;
  uint32_t m_initializeFailCode = 0, m_disconnectCode = 0;
  XString m_initializeFailReason, m_disconnectReason;
  StringBuffer m_savedSessionLog;
  DataBuffer m_accumulateBuffer;
};

}  // namespace tolvane
