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

class ClsSFtp : public _clsTcp {
 public:
  ClsSFtp();
  static ClsSFtp* createNew();  // null when memory runs out
  ~ClsSFtp() override;
  void releaseResources() override;

  // ---- properties ----

  void get_AccumulateBuffer(DataBuffer& out);
  int32_t get_AuthFailReason() { return read(m_authFailReason); }
  void get_ClientIdentifier(XString& out) { read(m_clientIdentifier, out); }
  void put_ClientIdentifier(const XString& line) { write(m_clientIdentifier, line); }
  int32_t get_DisconnectCode() { return int32_t(read(m_disconnectCode)); }
  void get_DisconnectReason(XString& out) { read(m_disconnectReason, out); }
  bool get_EnableCache() { return read(m_client.settings.enableCache); }
  void put_EnableCache(bool on) { write(m_client.settings.enableCache, on); }
  bool get_EnableCompression() { return read(m_enableCompression); }
  void put_EnableCompression(bool on) { write(m_enableCompression, on); }
  void get_FilenameCharset(XString& out) { read(m_client.settings.filenameCharset, out); }
  void put_FilenameCharset(const XString& name) { write(m_client.settings.filenameCharset, name); }
  void get_ForceCipher(XString& out) { read(m_forceCipher, out); }
  void put_ForceCipher(const XString& name) { write(m_forceCipher, name); }
  bool get_ForceV3() { return read(m_client.settings.forceV3); }
  void put_ForceV3(bool on) { write(m_client.settings.forceV3, on); }
  void get_HostKeyAlg(XString& out);
  void put_HostKeyAlg(const XString& name);
  void get_HostKeyFingerprint(XString& out);
  int32_t get_IdleTimeoutMs() { return read(m_idleTimeoutMs); }
  void put_IdleTimeoutMs(int32_t ms);
  bool get_IncludeDotDirs() { return read(m_client.settings.includeDotDirs); }
  void put_IncludeDotDirs(bool on) { write(m_client.settings.includeDotDirs, on); }
  int32_t get_InitializeFailCode() { return int32_t(read(m_initializeFailCode)); }
  void get_InitializeFailReason(XString& out) { read(m_initializeFailReason, out); }
  bool get_IsConnected();
  bool get_KeepSessionLog() { return read(m_keepSessionLog); }
  void put_KeepSessionLog(bool on);
  int32_t get_MaxPacketSize() { return read(m_maxPacketSize); }
  void put_MaxPacketSize(int32_t bytes);
  bool get_PasswordChangeRequested() { return read(m_passwordChangeRequested); }
  bool get_PreserveDate() { return read(m_client.settings.preserveDate); }
  void put_PreserveDate(bool on) { write(m_client.settings.preserveDate, on); }
  int32_t get_ProtocolVersion();
  void get_ReadDirMustMatch(XString& out) { read(m_client.settings.readDirMustMatch, out); }
  void put_ReadDirMustMatch(const XString& patterns) { write(m_client.settings.readDirMustMatch, patterns); }
  void get_ReadDirMustNotMatch(XString& out) { read(m_client.settings.readDirMustNotMatch, out); }
  void put_ReadDirMustNotMatch(const XString& patterns) { write(m_client.settings.readDirMustNotMatch, patterns); }
  void get_ServerIdentifier(XString& out) { read(m_serverIdentifier, out); }
  void get_SessionLog(XString& out);
  bool get_SyncCreateAllLocalDirs() { return read(m_syncCreateAllLocalDirs); }
  void put_SyncCreateAllLocalDirs(bool on) { write(m_syncCreateAllLocalDirs, on); }
  void get_SyncDirectives(XString& out) { read(m_syncDirectives, out); }
  void put_SyncDirectives(const XString& words) { write(m_syncDirectives, words); }
  void get_SyncedFiles(XString& out);  // by the last synchronisation, one a line
  void put_SyncedFiles(const XString& text) { write(m_syncedFiles, text); }
  void get_SyncMustMatch(XString& out) { read(m_syncFilter.m_mustMatchFiles, out); }
  void put_SyncMustMatch(const XString& patterns) { write(m_syncFilter.m_mustMatchFiles, patterns); }
  void get_SyncMustMatchDir(XString& out) { read(m_syncFilter.m_mustMatchDirs, out); }
  void put_SyncMustMatchDir(const XString& patterns) { write(m_syncFilter.m_mustMatchDirs, patterns); }
  void get_SyncMustNotMatch(XString& out) { read(m_syncFilter.m_mustNotMatchFiles, out); }
  void put_SyncMustNotMatch(const XString& patterns) { write(m_syncFilter.m_mustNotMatchFiles, patterns); }
  void get_SyncMustNotMatchDir(XString& out) { read(m_syncFilter.m_mustNotMatchDirs, out); }
  void put_SyncMustNotMatchDir(const XString& patterns) { write(m_syncFilter.m_mustNotMatchDirs, patterns); }
  int32_t get_UploadChunkSize() { return int32_t(read(m_client.settings.uploadChunkSize)); }
  void put_UploadChunkSize(int32_t bytes);
  bool get_UtcMode() { return read(m_utcMode); }
  void put_UtcMode(bool on) { write(m_utcMode, on); }
  int32_t get_XferByteCount();
  int64_t get_XferByteCount64() { return int64_t(read(m_client.xferByteCount)); }
  void put_SoRcvBuf(int32_t bytes) override;
  void put_SoSndBuf(int32_t bytes) override;
  void put_BandwidthThrottleUp(int32_t bytesPerSecond) override;
  void put_BandwidthThrottleDown(int32_t bytesPerSecond) override;

  bool Add64(const XString& a, const XString& b, XString& out);  // of two decimal numbers
  void ClearAccumulateBuffer();
  void ClearCache();
  void ClearSessionLog();

  // ---- session ----

  bool Connect(const XString& hostname, int32_t port, ProgressEvent* events);
  bool ConnectThroughSsh(ClsSsh* ssh, const XString& hostname, int32_t port, ProgressEvent* events);
  bool AuthenticatePw(const XString& login, const XString& password, ProgressEvent* events);
  bool AuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events);
  bool AuthenticatePwPk(const XString& login, const XString& password, ClsSshKey* key, ProgressEvent* events);
  bool AuthenticateSecPw(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events);
  bool AuthenticateSecPwPk(ClsSecureString* login, ClsSecureString* password, ClsSshKey* key, ProgressEvent* events);
  bool InitializeSftp(ProgressEvent* events);
  void Disconnect();
  bool SendIgnore(ProgressEvent* events);

  // ---- directories and paths ----

  bool OpenDir(const XString& path, XString& handle, ProgressEvent* events);
  ClsSFtpDir* ReadDir(const XString& handle, ProgressEvent* events);
  bool CreateDir(const XString& path, ProgressEvent* events);
  bool RemoveDir(const XString& path, ProgressEvent* events);
  bool RemoveFile(const XString& path, ProgressEvent* events);
  bool RenameFileOrDir(const XString& oldPath, const XString& newPath, ProgressEvent* events);
  bool ReadLink(const XString& path, XString& out, ProgressEvent* events);
  bool RealPath(const XString& originalPath, const XString& composePath, XString& out, ProgressEvent* events);
  bool SymLink(const XString& oldPath, const XString& newPath, ProgressEvent* events);
  bool HardLink(const XString& oldPath, const XString& newPath, ProgressEvent* events);

  // ---- attributes, by path or by handle ----

  int32_t FileExists(const XString& path, bool followLinks,
                     ProgressEvent* events);  // a SftpFileType; 0: no; -1: unknown
  int64_t GetFileSize64(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events);
  int32_t GetFileSize32(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events);
  bool GetFileSizeStr(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* events);
  ClsDateTime* GetFileCreateDt(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events);
  ClsDateTime* GetFileLastAccessDt(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events);
  ClsDateTime* GetFileLastModifiedDt(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events);
  bool GetFileCreateTimeStr(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* events);
  bool GetFileLastAccessStr(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* events);
  bool GetFileLastModifiedStr(const XString& file, bool followLinks, bool isHandle, XString& out,
                              ProgressEvent* events);
  bool GetFileOwner(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* events);
  bool GetFileGroup(const XString& file, bool followLinks, bool isHandle, XString& out, ProgressEvent* events);
  int32_t GetFilePermissions(const XString& file, bool followLinks, bool isHandle, ProgressEvent* events);
  bool SetCreateDt(const XString& file, bool isHandle, ClsDateTime* date, ProgressEvent* events);
  bool SetCreateTimeStr(const XString& file, bool isHandle, const XString& date, ProgressEvent* events);
  bool SetLastAccessDt(const XString& file, bool isHandle, ClsDateTime* date, ProgressEvent* events);
  bool SetLastAccessTimeStr(const XString& file, bool isHandle, const XString& date, ProgressEvent* events);
  bool SetLastModifiedDt(const XString& file, bool isHandle, ClsDateTime* date, ProgressEvent* events);
  bool SetLastModifiedTimeStr(const XString& file, bool isHandle, const XString& date, ProgressEvent* events);
  bool SetOwnerAndGroup(const XString& file, bool isHandle, const XString& owner, const XString& group,
                        ProgressEvent* events);
  bool SetPermissions(const XString& file, bool isHandle, int32_t permissions, ProgressEvent* events);
  bool CopyFileAttr(const XString& localFile, const XString& file, bool isHandle, ProgressEvent* events);

  // ---- handles ----

  bool OpenFile(const XString& path, const XString& access, const XString& createDisposition, XString& handle,
                ProgressEvent* events);
  bool CloseHandle(const XString& handle, ProgressEvent* events);
  bool Fsync(const XString& handle, ProgressEvent* events);
  bool Eof(const XString& handle);
  bool LastReadFailed(const XString& handle);
  int32_t LastReadNumBytes(const XString& handle);

  // Without an offset, or with a negative one, at the handle's position.
  bool ReadFileBytes(const XString& handle, int32_t numBytes, DataBuffer& out, ProgressEvent* events);
  bool ReadFileBytes32(const XString& handle, int32_t offset, int32_t numBytes, DataBuffer& out, ProgressEvent* events);
  bool ReadFileBytes64(const XString& handle, int64_t offset, int32_t numBytes, DataBuffer& out, ProgressEvent* events);
  bool ReadFileBytes64s(const XString& handle, const XString& offset, int32_t numBytes, DataBuffer& out,
                        ProgressEvent* events);
  bool ReadFileText(const XString& handle, int32_t numBytes, const XString& charset, XString& out,
                    ProgressEvent* events);
  bool ReadFileText32(const XString& handle, int32_t offset, int32_t numBytes, const XString& charset, XString& out,
                      ProgressEvent* events);
  bool ReadFileText64(const XString& handle, int64_t offset, int32_t numBytes, const XString& charset, XString& out,
                      ProgressEvent* events);
  bool ReadFileText64s(const XString& handle, const XString& offset, int32_t numBytes, const XString& charset,
                       XString& out, ProgressEvent* events);
  bool ReadFileBd(const XString& handle, int32_t numBytes, ClsBinData* out, ProgressEvent* events);  // appends
  int32_t AccumulateBytes(const XString& handle, int32_t maxBytes, ProgressEvent* events);           // -1: failure

  bool WriteFileBytes(const XString& handle, const DataBuffer& data, ProgressEvent* events);
  bool WriteFileBytes32(const XString& handle, int32_t offset, const DataBuffer& data, ProgressEvent* events);
  bool WriteFileBytes64(const XString& handle, int64_t offset, const DataBuffer& data, ProgressEvent* events);
  bool WriteFileBytes64s(const XString& handle, const XString& offset, const DataBuffer& data, ProgressEvent* events);
  bool WriteFileText(const XString& handle, const XString& charset, const XString& text, ProgressEvent* events);
  bool WriteFileText32(const XString& handle, int32_t offset, const XString& charset, const XString& text,
                       ProgressEvent* events);
  bool WriteFileText64(const XString& handle, int64_t offset, const XString& charset, const XString& text,
                       ProgressEvent* events);
  bool WriteFileText64s(const XString& handle, const XString& offset, const XString& charset, const XString& text,
                        ProgressEvent* events);
  bool WriteFileBd(const XString& handle, ClsBinData* data, ProgressEvent* events);

  // ---- trees. The mode says which files are moved ----

  bool SyncTreeDownload(const XString& remoteRoot, const XString& localRoot, int32_t mode, bool recurse,
                        ProgressEvent* events);
  bool SyncTreeUpload(const XString& localRoot, const XString& remoteRoot, int32_t mode, bool recurse,
                      ProgressEvent* events);

  // ---- whole files ----

  bool DownloadFile(const XString& handle, const XString& toFilename, ProgressEvent* events);
  bool DownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* events);
  bool ResumeDownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* events);
  bool DownloadBd(const XString& remotePath, ClsBinData* out, ProgressEvent* events);  // these two append
  bool DownloadSb(const XString& remotePath, const XString& charset, ClsStringBuilder* out, ProgressEvent* events);
  bool UploadFile(const XString& handle, const XString& fromFilename, ProgressEvent* events);
  bool UploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* events);
  bool ResumeUploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* events);
  bool UploadBd(ClsBinData* data, const XString& remotePath, ProgressEvent* events);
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
  bool readBytes(const char* method, const XString& handle, int64_t offset, int32_t numBytes, DataBuffer& out,
                 ProgressEvent* events);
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

  XString m_clientIdentifier{"SSH-2.0-PuTTY_Release_0.70"}, m_forceCipher, m_serverIdentifier;
  bool m_preferRsa = true;
  bool m_enableCompression = true, m_keepSessionLog = false, m_utcMode = false;
  int32_t m_idleTimeoutMs = 30000;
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
