// The public class Ftp2: files and directories on an FTP server, in the clear or under TLS. Any thread may call it.
// Calls that talk to the server go one after the other; while one waits, properties can be read and set, and
// AbortCurrent or Disconnect end it.
//
// A method begins with a CommandFrame and hands the work to the engine (ftp_engine.h), or to an FtpTree (ftp_tree.h)
// where directories with all that they hold are concerned. Remote paths go out as they were typed.
#pragma once
#include <string>

#include "core/lists/pairs.h"
#include "ftp/ftp_engine.h"
#include "text/sys_time.h"

namespace tolvane {

class ClsBinData;
class ClsCert;
class ClsDateTime;
class ClsSecureString;
class ClsStream;
class ClsStringBuilder;
class FtpTree;

/// Files and folders on an FTP server, in the clear or under TLS: connect, then upload, download, list and mirror.
/// - Only `RequireSslCertVerify` makes the server prove its name.
/// - After a time-out, an abort or a reply that makes no sense the connection is closed: call `Connect` again.
/// - Indexes count in one listing, which deletions and uploads leave as it is, so a loop can delete by index.
///   `ClearDirCache`, another `ListPattern` and `ChangeRemoteDir` fetch a new one.
/// - A network that ends the data connection of an upload too early can make the server believe that it has the whole
///   file. `AutoXcrc`, `LargeFileUpload` and uploads after `RestartNext` compare. After a broken connection let
///   `SyncRemoteTree` compare sizes.
/// - Tree calls work below the current remote folder. `SyncDeleteRemote` wants a local folder that exists, and
///   `DeleteMatching` a pattern that isn't empty: a mistake deletes nothing.
class ClsFtp2 : public _clsTls {
 public:
  ClsFtp2();
  static ClsFtp2* createNew();  // null when memory runs out
  ~ClsFtp2() override;
  void releaseResources() override;  // closes the connection without a word

  // ---- the server and the login ----

  /// The server.
  void get_Hostname(XString& out) { read(m_ftp.m_host, out); }
  void put_Hostname(const XString& host);
  /// The port: 21, or 990 with `Ssl`.
  int32_t get_Port() { return int32_t(read(m_ftp.m_port)); }
  void put_Port(int32_t port) { write(m_ftp.m_port, uint32_t(port)); }
  /// The login, `anonymous` at first.
  void get_Username(XString& out) { read(m_ftp.m_user, out); }
  void put_Username(const XString& name) { putLogin(m_ftp.m_user, name); }
  /// The password.
  void get_Password(XString& out);
  void put_Password(const XString& password);
  /// The account, for servers that ask for one after the password.
  void get_Account(XString& out) { read(m_ftp.m_account, out); }
  void put_Account(const XString& account) { putLogin(m_ftp.m_account, account); }
  /// Uses TLS from the start, on port 990.
  bool get_Ssl() { return read(m_ftp.m_security.ssl); }
  void put_Ssl(bool on) { putSecurity(&_qxFtp2::Security::ssl, on); }
  /// Begins TLS after the connect, on port 21. Without TLS the connect fails.
  bool get_AuthTls() { return read(m_ftp.m_security.authTls); }
  void put_AuthTls(bool on) { putSecurity(&_qxFtp2::Security::authTls, on); }
  /// The same as `AuthTls`, for old servers.
  bool get_AuthSsl() { return read(m_ftp.m_security.authSsl); }
  void put_AuthSsl(bool on) { putSecurity(&_qxFtp2::Security::authSsl, on); }
  /// Mends TLS settings that don't fit the port, as at first. The changes stay.
  bool get_AutoFix() { return read(m_ftp.m_autoFix); }
  void put_AutoFix(bool on) { write(m_ftp.m_autoFix, on); }
  /// Asks the server after the login what it can do, as at first.
  bool get_AutoFeat() { return read(m_ftp.m_autoFeat); }
  void put_AutoFeat(bool on) { write(m_ftp.m_autoFeat, on); }
  /// Asks after the login what kind of system the server is, as at first.
  bool get_AutoSyst() { return read(m_ftp.m_autoSyst); }
  void put_AutoSyst(bool on) { write(m_ftp.m_autoSyst, on); }
  /// Turns UTF-8 names on after the login, as at first.
  bool get_AutoOptsUtf8() { return read(m_ftp.m_autoOptsUtf8); }
  void put_AutoOptsUtf8(bool on) { write(m_ftp.m_autoOptsUtf8, on); }
  /// Turns `UseEpsv` on when the server knows the command.
  bool get_AutoSetUseEpsv() { return read(m_ftp.m_autoSetUseEpsv); }
  void put_AutoSetUseEpsv(bool on) { write(m_ftp.m_autoSetUseEpsv, on); }
  /// An FTP proxy; empty: none.
  void get_ProxyHostname(XString& out) { read(m_ftp.m_proxyHost, out); }
  void put_ProxyHostname(const XString& host);
  /// The port of the FTP proxy.
  int32_t get_ProxyPort() { return int32_t(read(m_ftp.m_proxyPort)); }
  void put_ProxyPort(int32_t port) { write(m_ftp.m_proxyPort, uint32_t(port)); }
  /// The login for the FTP proxy.
  void get_ProxyUsername(XString& out) { read(m_ftp.m_proxyUser, out); }
  void put_ProxyUsername(const XString& name) { write(m_ftp.m_proxyUser, name); }
  /// The password for the FTP proxy.
  void get_ProxyPassword(XString& out);
  void put_ProxyPassword(const XString& password);
  /// How to log in through the FTP proxy, 1 to 8; 0: no proxy. `DetermineProxyMethod` finds it.
  int32_t get_ProxyMethod() { return read(m_ftp.m_proxyMethod); }
  void put_ProxyMethod(int32_t method);

  // ---- transfers and listings ----

  /// The first local port for the server to connect to, if `Passive` is off; 0: any.
  int32_t get_ActivePortRangeStart() { return int32_t(read(m_ftp.m_activePortStart)); }
  void put_ActivePortRangeStart(int32_t port) { write(m_ftp.m_activePortStart, uint32_t(port)); }
  /// The last local port for the server to connect to, if `Passive` is off.
  int32_t get_ActivePortRangeEnd() { return int32_t(read(m_ftp.m_activePortEnd)); }
  void put_ActivePortRangeEnd(int32_t port) { write(m_ftp.m_activePortEnd, uint32_t(port)); }
  /// The size of the next upload in bytes, for servers that want to know it before; 0: it is not told.
  int32_t get_AllocateSize() { return int32_t(read(m_ftp.m_allocateSize)); }
  void put_AllocateSize(int32_t bytes) { write(m_ftp.m_allocateSize, bytes < 0 ? 0 : bytes); }
  /// Lists folders with the command MLSD where the server has it, as at first.
  bool get_AllowMlsd() { return read(m_ftp.m_allowMlsd); }
  void put_AllowMlsd(bool on) { write(m_ftp.m_allowMlsd, on); }
  /// Asks for the size before a download, so that `PercentDone` can be called.
  bool get_AutoGetSizeForProgress() { return read(m_ftp.m_autoGetSize); }
  void put_AutoGetSizeForProgress(bool on) { write(m_ftp.m_autoGetSize, on); }
  /// Compares the checksum after uploads, where the server can.
  bool get_AutoXcrc() { return read(m_ftp.m_autoXcrc); }
  void put_AutoXcrc(bool on) { write(m_ftp.m_autoXcrc, on); }
  /// The charset of names in commands, UTF-8 at first.
  void get_CommandCharset(XString& out) { getText(m_ftp.commandCharset(), out); }
  void put_CommandCharset(const XString& name);
  /// The charset of listings, UTF-8 at first.
  void get_DirListingCharset(XString& out) { getText(m_ftp.listingCharset(), out); }
  void put_DirListingCharset(const XString& name);
  /// Line ends of downloads: 0 as they come, 1 CR LF, 2 LF, 3 CR LF in place of a bare LF.
  int32_t get_CrlfMode() { return int32_t(read(m_ftp.m_crlfMode)); }
  void put_CrlfMode(int32_t mode) { write(m_ftp.m_crlfMode, mode < 0 || mode > 3 ? 0 : uint32_t(mode)); }
  /// Whether file contents are encrypted, too: `control`, as the connection is, `private` or `clear`.
  void get_DataProtection(XString& out);
  void put_DataProtection(const XString& level);
  /// The address for the server to connect to, if `Passive` is off; empty: that of the connection.
  void get_ForcePortIpAddress(XString& out) { getText(m_ftp.m_forcedAddress, out); }
  void put_ForcePortIpAddress(const XString& address);
  /// Milliseconds without progress after which a transfer gives up, 60000 at first.
  int32_t get_IdleTimeoutMs() { return read(m_ftp.m_idleTimeout).forScript(); }
  void put_IdleTimeoutMs(int32_t ms) { write(m_ftp.m_idleTimeout, MaxWait::ofScript(ms)); }
  /// Seconds to wait for a reply of the server, 60 at first.
  int32_t get_ReadTimeout() { return read(m_ftp.m_readTimeout).forScript() / 1000; }
  void put_ReadTimeout(int32_t seconds);
  /// It is only stored: what it asks for is always done.
  bool get_LargeFileMeasures() { return read(m_largeFileMeasures); }
  void put_LargeFileMeasures(bool on) { write(m_largeFileMeasures, on); }
  /// What the listing shows, such as `*.txt`. Indexes count in this listing.
  void get_ListPattern(XString& out) { getText(m_ftp.m_listPattern, out); }
  void put_ListPattern(const XString& pattern);
  /// This side opens the connections for files, as at first. Else the server does, which firewalls mostly forbid.
  bool get_Passive() { return read(m_ftp.m_passive); }
  void put_Passive(bool on) { write(m_ftp.m_passive, on); }
  /// Connects for files to the address of the server, whatever address it names, as at first.
  bool get_PassiveUseHostAddr() { return read(m_ftp.m_passiveUseHostAddr); }
  void put_PassiveUseHostAddr(bool on) { write(m_ftp.m_passiveUseHostAddr, on); }
  /// Lists only names.
  bool get_PreferNlst() { return read(m_ftp.m_preferNlst); }
  void put_PreferNlst(bool on) { write(m_ftp.m_preferNlst, on); }
  /// The size of the next download, if you know it, so that `PercentDone` can be called.
  int64_t get_ProgressMonSize64() { return read(m_ftp.m_expectedSize); }
  void put_ProgressMonSize64(int64_t bytes) { write(m_ftp.m_expectedSize, bytes); }
  /// The same as `ProgressMonSize64`, for sizes below 2 GB.
  int32_t get_ProgressMonSize();
  void put_ProgressMonSize(int32_t bytes) { write(m_ftp.m_expectedSize, bytes); }
  /// The next transfer continues a partial file, in both directions. Then it is false again.
  bool get_RestartNext() { return read(m_ftp.m_restartNext); }
  void put_RestartNext(bool on) { write(m_ftp.m_restartNext, on); }
  /// Uses the newer command for opening connections, which some firewalls don't know.
  bool get_UseEpsv() { return read(m_ftp.m_useEpsv); }
  void put_UseEpsv(bool on);
  /// Mirroring makes local folders also where no file comes in.
  bool get_SyncCreateAllLocalDirs() { return read(m_filter.m_createAllLocalDirs); }
  void put_SyncCreateAllLocalDirs(bool on) { write(m_filter.m_createAllLocalDirs, on); }
  /// Only files that fit one of these patterns are mirrored, such as `*.txt;*.md`; empty: all.
  void get_SyncMustMatch(XString& out) { read(m_filter.m_mustMatchFiles, out); }
  void put_SyncMustMatch(const XString& patterns) { write(m_filter.m_mustMatchFiles, patterns); }
  /// Files that fit one of these patterns are not mirrored.
  void get_SyncMustNotMatch(XString& out) { read(m_filter.m_mustNotMatchFiles, out); }
  void put_SyncMustNotMatch(const XString& patterns) { write(m_filter.m_mustNotMatchFiles, patterns); }
  /// Only folders that fit one of these patterns are mirrored; empty: all.
  void get_SyncMustMatchDir(XString& out) { read(m_filter.m_mustMatchDirs, out); }
  void put_SyncMustMatchDir(const XString& patterns) { write(m_filter.m_mustMatchDirs, patterns); }
  /// Folders that fit one of these patterns are not mirrored.
  void get_SyncMustNotMatchDir(XString& out) { read(m_filter.m_mustNotMatchDirs, out); }
  void put_SyncMustNotMatchDir(const XString& patterns) { write(m_filter.m_mustNotMatchDirs, patterns); }

  // ---- outcomes ----

  // Scripts ask for these during a transfer: they take no lock.
  /// The bytes that the current or last download has brought, also while it runs in a task.
  int64_t get_AsyncBytesReceived64() { return int64_t(m_ftp.m_bytesReceived); }
  /// The bytes that the current or last download has brought, as a number of 32 bits.
  int32_t get_AsyncBytesReceived() { return int32_t(uint32_t(m_ftp.m_bytesReceived)); }
  /// The bytes that the current or last upload has sent, also while it runs in a task.
  int64_t get_AsyncBytesSent64() { return int64_t(m_ftp.m_bytesSent); }
  /// The bytes that the current or last upload has sent, as a number of 32 bits.
  int32_t get_AsyncBytesSent() { return int32_t(uint32_t(m_ftp.m_bytesSent)); }
  /// Whether the last connect reached the server.
  bool get_ConnectVerified() { return read(m_ftp.m_connectVerified); }
  /// Whether the last login succeeded.
  bool get_LoginVerified() { return read(m_ftp.m_loginVerified); }
  /// Bytes a second of the last download.
  int32_t get_DownloadTransferRate() { return int32_t(read(m_ftp.m_downloadRate)); }
  /// Bytes a second of the last upload.
  int32_t get_UploadTransferRate() { return int32_t(read(m_ftp.m_uploadRate)); }
  /// What the server said when the connection was made.
  void get_Greeting(XString& out) { getText(m_ftp.m_greeting.text, out); }
  /// The last reply of the server.
  void get_LastReply(XString& out) { getText(m_ftp.m_lastReply.text, out); }
  /// Whether the server can compress transfers: see `SetModeZ`.
  bool get_HasModeZ() { return read(m_ftp.m_features).modeZ; }
  /// Whether there is a connection. It sends nothing.
  bool get_IsConnected();
  /// Keeps commands and replies in `SessionLog`.
  bool get_KeepSessionLog() { return read(m_ftp.m_keepSessionLog); }
  void put_KeepSessionLog(bool on) { write(m_ftp.m_keepSessionLog, on); }
  /// Commands and replies, if `KeepSessionLog` is on.
  void get_SessionLog(XString& out) { getText(m_ftp.m_sessionLog.view(), out); }
  /// Empties `SessionLog`.
  void ClearSessionLog();
  /// Whether the last download broke off in the middle.
  bool get_PartialTransfer() { return read(m_ftp.m_partialTransfer); }
  /// Whether the server has proved its name.
  bool get_SslServerCertVerified();
  /// The files that the last mirroring has moved or deleted, one a line.
  void get_SyncedFiles(XString& out);
  void put_SyncedFiles(const XString& text);
  /// The files that `SyncRemoteTree2` would send, one a line.
  void get_SyncPreview(XString& out) { getText(m_preview, out); }

  // ---- the session: cls_ftp2.cpp ----

  /// Connects and logs in. A refused login also gives `ConnectFailReason` 7; `ConnectVerified` is true then.
  bool Connect(ProgressEvent* events);
  /// Connects without a login: `LoginAfterConnectOnly` does the rest.
  bool ConnectOnly(ProgressEvent* events);
  /// Logs in after `ConnectOnly`.
  bool LoginAfterConnectOnly(ProgressEvent* events);
  /// Begins TLS on an open connection.
  bool ConvertToTls(ProgressEvent* events);
  /// Goes on without TLS for commands. Files stay encrypted.
  bool ClearControlChannel(ProgressEvent* events);
  /// Says goodbye and closes the connection.
  bool Disconnect(ProgressEvent* events);
  /// Whether there is a connection. It sends nothing.
  bool CheckConnection(ProgressEvent* events);
  /// Tells the server that the session goes on.
  bool Noop(ProgressEvent* events);
  /// Files are texts from now on: line ends are converted on their way.
  bool SetTypeAscii(ProgressEvent* events);
  /// Files go over as they are, as at first.
  bool SetTypeBinary(ProgressEvent* events);
  /// Compresses transfers from now on.
  bool SetModeZ(ProgressEvent* events);
  /// Sends a command as it is.
  bool Quote(const XString& command, ProgressEvent* events);
  /// Sends a command that only this kind of server knows.
  bool Site(const XString& params, ProgressEvent* events);
  /// Sends a command and gives the reply.
  bool SendCommand(const XString& command, XString& out, ProgressEvent* events);
  /// What the server says about the session.
  bool Stat(XString& out, ProgressEvent* events);
  /// What kind of system the server is.
  bool Syst(XString& out, ProgressEvent* events);
  /// What the server can do, in its own words.
  bool Feat(XString& out, ProgressEvent* events);
  /// Turns on `Microsoft-TLS-1.2-Workaround`, for some old servers, or off with `No-` before it.
  bool SetOption(const XString& name);
  /// The same as `Password`, from a `SecureString`.
  bool SetSecurePassword(ClsSecureString* password);
  /// What the certificate of the server must have: `SubjectDN`, `SubjectCN`, `IssuerDN` or `IssuerCN` with its value.
  void SetSslCertRequirement(const XString& name, const XString& value);
  /// The certificate of the server.
  ClsCert* GetSslServerCert();
  /// Tries the login methods of FTP proxies and gives the one that works; 0: none; -1: no proxy answers.
  int32_t DetermineProxyMethod(ProgressEvent* events);
  /// Tries TLS modes and kinds of connections and gives an XML report of those that work.
  bool DetermineSettings(XString& out, ProgressEvent* events);

  // ---- remote files and directories: cls_ftp2_list.cpp ----

  /// Changes the current remote folder.
  bool ChangeRemoteDir(const XString& dir, ProgressEvent* events);
  /// The current remote folder.
  bool GetCurrentRemoteDir(XString& out, ProgressEvent* events);
  /// Makes a remote folder.
  bool CreateRemoteDir(const XString& dir, ProgressEvent* events);
  /// Removes an empty remote folder.
  bool RemoveRemoteDir(const XString& dir, ProgressEvent* events);
  /// Deletes a remote file.
  bool DeleteRemoteFile(const XString& path, ProgressEvent* events);
  /// Renames or moves a remote file or folder.
  bool RenameRemoteFile(const XString& from, const XString& to, ProgressEvent* events);
  /// Sets when a remote file was last changed, with a date such as `Tue, 20 Jan 2026 10:00:00 GMT`.
  bool SetRemoteFileDateTimeStr(const XString& date, const XString& path, ProgressEvent* events);
  /// Sets when a remote file was last changed.
  bool SetRemoteFileDt(ClsDateTime* time, const XString& path, ProgressEvent* events);
  /// Deletes the files that fit the pattern, and gives their number; -1 when one could not be deleted.
  int32_t DeleteMatching(const XString& pattern, ProgressEvent* events);

  /// Forgets the listing: the next question fetches a new one.
  void ClearDirCache();
  /// The number of files and folders in the listing, or -1.
  int32_t GetDirCount(ProgressEvent* events);
  /// The name of a file or folder by its index in the listing.
  bool GetFilename(int32_t index, XString& out, ProgressEvent* events);
  /// The owner of a file by its index in the listing.
  bool GetOwner(int32_t index, XString& out, ProgressEvent* events);
  /// The group that a file belongs to, by its index in the listing.
  bool GetGroup(int32_t index, XString& out, ProgressEvent* events);
  /// The access rights of a file, such as `-rw-r--r--`, by its index in the listing.
  bool GetPermissions(int32_t index, XString& out, ProgressEvent* events);
  /// How to read `GetPermissions`: `unix`, `netware`, `vms` or `mlst`.
  bool GetPermType(int32_t index, XString& out, ProgressEvent* events);
  /// Whether an entry of the listing is a folder.
  bool GetIsDirectory(int32_t index, ProgressEvent* events);
  /// Whether an entry of the listing is a symbolic link.
  bool GetIsSymbolicLink(int32_t index, ProgressEvent* events);
  /// The size of a file by its index in the listing; -1 from 2 GB on.
  int32_t GetSize(int32_t index, ProgressEvent* events);
  /// The size of a file by its index in the listing.
  int64_t GetSize64(int32_t index, ProgressEvent* events);
  /// The size of a file by its index in the listing, as text.
  bool GetSizeStr(int32_t index, XString& out, ProgressEvent* events);
  /// The size of a file; -1 from 2 GB on, or when there is none.
  int32_t GetSizeByName(const XString& name, ProgressEvent* events);
  /// The size of a file; -1 when there is none.
  int64_t GetSizeByName64(const XString& name, ProgressEvent* events);
  /// The size of a file, as text.
  bool GetSizeStrByName(const XString& name, XString& out, ProgressEvent* events);
  /// When a file was made, by its index in the listing.
  ClsDateTime* GetCreateDt(int32_t index, ProgressEvent* events);
  /// When a file was last read, by its index in the listing.
  ClsDateTime* GetLastAccessDt(int32_t index, ProgressEvent* events);
  /// When a file was last changed, by its index in the listing.
  ClsDateTime* GetLastModDt(int32_t index, ProgressEvent* events);
  /// When a file was made.
  ClsDateTime* GetCreateDtByName(const XString& name, ProgressEvent* events);
  /// When a file was last read.
  ClsDateTime* GetLastAccessDtByName(const XString& name, ProgressEvent* events);
  /// When a file was last changed.
  ClsDateTime* GetLastModDtByName(const XString& name, ProgressEvent* events);
  /// When a file was made, by its index in the listing, as text.
  bool GetCreateTimeStr(int32_t index, XString& out, ProgressEvent* events);
  /// When a file was last read, by its index in the listing, as text.
  bool GetLastAccessTimeStr(int32_t index, XString& out, ProgressEvent* events);
  /// When a file was last changed, by its index in the listing, as text.
  bool GetLastModifiedTimeStr(int32_t index, XString& out, ProgressEvent* events);
  /// When a file was made, as text.
  bool GetCreateTimeByNameStr(const XString& name, XString& out, ProgressEvent* events);
  /// When a file was last read, as text.
  bool GetLastAccessTimeByNameStr(const XString& name, XString& out, ProgressEvent* events);
  /// When a file was last changed, as text.
  bool GetLastModifiedTimeByNameStr(const XString& name, XString& out, ProgressEvent* events);
  /// The listing as the server writes it.
  bool GetTextDirListing(const XString& pattern, XString& out, ProgressEvent* events);
  /// The listing as XML.
  bool GetXmlDirListing(const XString& pattern, XString& out, ProgressEvent* events);
  /// The names that fit the pattern, as XML.
  bool NlstXml(const XString& pattern, XString& out, ProgressEvent* events);

  // ---- single files: cls_ftp2_transfer.cpp ----

  /// Downloads a file. For `PercentDone`, turn `AutoGetSizeForProgress` on.
  bool GetFile(const XString& remotePath, const XString& localPath, ProgressEvent* events);
  /// The bytes of a remote file.
  bool GetRemoteFileBinaryData(const XString& remotePath, DataBuffer& out, ProgressEvent* events);
  /// The text of a remote file in UTF-8.
  bool GetRemoteFileTextData(const XString& remotePath, XString& out, ProgressEvent* events);
  /// The text of a remote file in the given charset.
  bool GetRemoteFileTextC(const XString& remotePath, const XString& charset, XString& out, ProgressEvent* events);
  /// Downloads a file and appends it to a `BinData`.
  bool GetFileBd(const XString& remotePath, ClsBinData* out, ProgressEvent* events);
  /// Downloads a text in the given charset and appends it to a `StringBuilder`.
  bool GetFileSb(const XString& remotePath, const XString& charset, ClsStringBuilder* out, ProgressEvent* events);
  /// Downloads a file into a stream.
  bool GetFileToStream(const XString& remotePath, ClsStream* out, ProgressEvent* events);
  /// Downloads the files that fit the pattern, and gives their number; -1 when one failed.
  int32_t MGetFiles(const XString& pattern, const XString& localDir, ProgressEvent* events);
  /// Uploads a file.
  bool PutFile(const XString& localPath, const XString& remotePath, ProgressEvent* events);
  /// Uploads the bytes of a `BinData`.
  bool PutFileBd(ClsBinData* bytes, const XString& remotePath, ProgressEvent* events);
  /// Uploads the text of a `StringBuilder` in the given charset.
  bool PutFileSb(ClsStringBuilder* text, const XString& charset, bool includeBom, const XString& remotePath,
                 ProgressEvent* events);
  /// Uploads bytes.
  bool PutFileFromBinaryData(const XString& remotePath, const DataBuffer& bytes, ProgressEvent* events);
  /// Uploads a text in the given charset.
  bool PutFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                           ProgressEvent* events);
  /// Appends a local file to a remote one.
  bool AppendFile(const XString& localPath, const XString& remotePath, ProgressEvent* events);
  /// Appends bytes to a remote file.
  bool AppendFileFromBinaryData(const XString& remotePath, const DataBuffer& bytes, ProgressEvent* events);
  /// Appends text to a remote file, in the given charset.
  bool AppendFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                              ProgressEvent* events);
  /// Uploads a file in pieces, and goes on where an earlier try has ended, unless the file has changed since.
  bool LargeFileUpload(const XString& localPath, const XString& remotePath, int32_t chunkSize, ProgressEvent* events);
  /// Uploads the local files that fit the pattern, and gives their number; -1 when one failed.
  int32_t MPutFiles(const XString& localPattern, ProgressEvent* events);

  // ---- directories with all that they hold: cls_ftp2_tree.cpp ----

  /// Downloads the current remote folder with all that is below it.
  bool DownloadTree(const XString& localRoot, ProgressEvent* events);
  /// Downloads what a local folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 5 missing or
  /// of other size, 6 missing, newer or of other size.
  bool SyncLocalTree(const XString& localRoot, int32_t mode, ProgressEvent* events);
  /// The same as `SyncLocalTree`, without the folders below.
  bool SyncLocalDir(const XString& localRoot, int32_t mode, ProgressEvent* events);
  /// `SyncLocalTree` and `SyncLocalDir` pass over files that are older than this; empty: over none.
  void SetOldestDateStr(const XString& date);
  /// Uploads a local folder with all that is below it into the current remote one.
  bool PutTree(const XString& localDir, ProgressEvent* events);
  /// Uploads what the current remote folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 4
  /// missing or of other size, 5 missing, newer or of other size.
  bool SyncRemoteTree(const XString& localRoot, int32_t mode, ProgressEvent* events);
  /// The same as `SyncRemoteTree`, with or without the folders below. `previewOnly` sends nothing: see `SyncPreview`.
  bool SyncRemoteTree2(const XString& localRoot, int32_t mode, bool recurse, bool previewOnly, ProgressEvent* events);
  /// Deletes remote files that the local folder does not have.
  bool SyncDeleteRemote(const XString& localRoot, ProgressEvent* events);
  /// Deletes all that is in the current remote folder.
  bool DeleteTree(ProgressEvent* events);
  /// The current remote folder with all that is below it, as XML.
  bool DirTreeXml(XString& out, ProgressEvent* events);
  /// A list of what `PutTree` would do, for `PutPlan`.
  bool CreatePlan(const XString& localDir, XString& out, ProgressEvent* events);
  /// Does what a plan of `CreatePlan` lists. What is done is noted in a file, so that a second try goes on there.
  bool PutPlan(const XString& plan, const XString& doneFile, ProgressEvent* events);

 private:
  class Frame;

  void getText(std::string_view text, XString& out);
  void putLogin(XString& member, const XString& value);
  void putSecurity(bool _qxFtp2::Security::*member, bool on);
  bool connectAndLogin(bool login, SocketParams& sp, LogBase& log);
  bool simpleCommand(const char* method, const char* verb, const XString& path, const char* tag, ProgressEvent* events);
  bool reply(const char* method, const char* command, bool whole, XString& out, ProgressEvent* events);

  bool deleteListed(const FtpListing& listing, std::string_view pattern, int32_t& numDeleted, SocketParams& sp,
                    LogBase& log);  // false: not all of them
  template <class Use>
  bool withEntry(const char* method, int32_t index, ProgressEvent* events, Use use);
  int64_t sizeAt(int32_t index, bool& found, SocketParams& sp, LogBase& log);
  int64_t sizeNamed(const XString& name, SocketParams& sp, LogBase& log);
  using Time = int64_t FtpEntry::*;
  bool timeOf(Time which, int32_t index, TolvaneSysTime& out, SocketParams& sp, LogBase& log);
  bool timeOf(Time which, const XString& name, TolvaneSysTime& out, SocketParams& sp, LogBase& log);
  template <class Key>
  ClsDateTime* dateTime(const char* method, Time which, const Key& key, ProgressEvent* events);
  template <class Key>
  bool timeText(const char* method, Time which, const Key& key, XString& out, ProgressEvent* events);
  bool setTime(int64_t time, const XString& path, SocketParams& sp, LogBase& log);

  bool receive(const XString& remotePath, DataBuffer& out, SocketParams& sp, LogBase& log);
  bool putBytes(const DataBuffer& bytes, const XString& remotePath, bool append, SocketParams& sp, LogBase& log);
  bool putText(const char* method, const XString& remotePath, const XString& text, const XString& charset, bool append,
               ProgressEvent* events);

  std::string wholePath(const std::string& path) const;  // with the server
  bool hasBegunUpload(const std::string& path, const XString& localPath, int64_t there, const FileStatus& local,
                      SocketParams& sp, LogBase& log);

  template <class Do>
  bool withTree(const char* method, ProgressEvent* events, Do use);
  bool syncLocal(const char* method, const XString& localRoot, int32_t mode, bool recurse, ProgressEvent* events);
  bool syncRemote(const char* method, const XString& localRoot, int32_t mode, bool recurse, bool previewOnly,
                  ProgressEvent* events);
  bool planStep(std::string_view line, SocketParams& sp, LogBase& log);

  _qxFtp2 m_ftp{*this};
  struct {
    std::string path;
    FileStatus local;
  } m_largeUpload;  // the last one, which another call may continue
  FileMatchingSpec m_filter;
  std::string m_syncedFiles, m_preview;
  int64_t m_oldestDate = FtpEntry::kNoTime;
  bool m_largeFileMeasures = false;
};

}  // namespace tolvane
