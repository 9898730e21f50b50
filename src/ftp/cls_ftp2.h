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

class ClsFtp2 : public _clsTls {
 public:
  ClsFtp2();
  static ClsFtp2* createNew();  // null when memory runs out
  ~ClsFtp2() override;
  void releaseResources() override;  // closes the connection without a word

  // ---- the server and the login ----

  void get_Hostname(XString& out) { read(m_ftp.m_host, out); }
  void put_Hostname(const XString& host);
  int32_t get_Port() { return int32_t(read(m_ftp.m_port)); }
  void put_Port(int32_t port) { write(m_ftp.m_port, uint32_t(port)); }
  void get_Username(XString& out) { read(m_ftp.m_user, out); }
  void put_Username(const XString& name) { putLogin(m_ftp.m_user, name); }
  void get_Password(XString& out);
  void put_Password(const XString& password);
  void get_Account(XString& out) { read(m_ftp.m_account, out); }
  void put_Account(const XString& account) { putLogin(m_ftp.m_account, account); }
  bool get_Ssl() { return read(m_ftp.m_ssl); }  // from the first byte on
  void put_Ssl(bool on) { write(m_ftp.m_ssl, on); }
  bool get_AuthTls() { return read(m_ftp.m_authTls); }
  void put_AuthTls(bool on) { write(m_ftp.m_authTls, on); }
  bool get_AuthSsl() { return read(m_ftp.m_authSsl); }
  void put_AuthSsl(bool on) { write(m_ftp.m_authSsl, on); }
  bool get_AutoFix() { return read(m_ftp.m_autoFix); }  // mends TLS settings that don't fit the port
  void put_AutoFix(bool on) { write(m_ftp.m_autoFix, on); }
  bool get_AutoFeat() { return read(m_ftp.m_autoFeat); }
  void put_AutoFeat(bool on) { write(m_ftp.m_autoFeat, on); }
  bool get_AutoSyst() { return read(m_ftp.m_autoSyst); }
  void put_AutoSyst(bool on) { write(m_ftp.m_autoSyst, on); }
  bool get_AutoOptsUtf8() { return read(m_ftp.m_autoOptsUtf8); }
  void put_AutoOptsUtf8(bool on) { write(m_ftp.m_autoOptsUtf8, on); }
  bool get_AutoSetUseEpsv() { return read(m_ftp.m_autoSetUseEpsv); }
  void put_AutoSetUseEpsv(bool on) { write(m_ftp.m_autoSetUseEpsv, on); }
  void get_ProxyHostname(XString& out) { read(m_ftp.m_proxyHost, out); }
  void put_ProxyHostname(const XString& host);
  int32_t get_ProxyPort() { return int32_t(read(m_ftp.m_proxyPort)); }
  void put_ProxyPort(int32_t port) { write(m_ftp.m_proxyPort, uint32_t(port)); }
  void get_ProxyUsername(XString& out) { read(m_ftp.m_proxyUser, out); }
  void put_ProxyUsername(const XString& name) { write(m_ftp.m_proxyUser, name); }
  void get_ProxyPassword(XString& out);
  void put_ProxyPassword(const XString& password);
  int32_t get_ProxyMethod() { return read(m_ftp.m_proxyMethod); }
  void put_ProxyMethod(int32_t method);

  // ---- transfers and listings ----

  int32_t get_ActivePortRangeStart() { return int32_t(read(m_ftp.m_activePortStart)); }
  void put_ActivePortRangeStart(int32_t port) { write(m_ftp.m_activePortStart, uint32_t(port)); }
  int32_t get_ActivePortRangeEnd() { return int32_t(read(m_ftp.m_activePortEnd)); }
  void put_ActivePortRangeEnd(int32_t port) { write(m_ftp.m_activePortEnd, uint32_t(port)); }
  int32_t get_AllocateSize() { return int32_t(read(m_ftp.m_allocateSize)); }
  void put_AllocateSize(int32_t bytes) { write(m_ftp.m_allocateSize, bytes < 0 ? 0 : bytes); }
  bool get_AllowMlsd() { return read(m_ftp.m_allowMlsd); }
  void put_AllowMlsd(bool on) { write(m_ftp.m_allowMlsd, on); }
  bool get_AutoGetSizeForProgress() { return read(m_ftp.m_autoGetSize); }
  void put_AutoGetSizeForProgress(bool on) { write(m_ftp.m_autoGetSize, on); }
  bool get_AutoXcrc() { return read(m_ftp.m_autoXcrc); }
  void put_AutoXcrc(bool on) { write(m_ftp.m_autoXcrc, on); }
  void get_CommandCharset(XString& out) { getText(m_ftp.m_commandCharset.view(), out); }
  void put_CommandCharset(const XString& name);
  void get_DirListingCharset(XString& out) { getText(m_ftp.m_listingCharset.view(), out); }
  void put_DirListingCharset(const XString& name);
  int32_t get_CrlfMode() { return int32_t(read(m_ftp.m_crlfMode)); }
  void put_CrlfMode(int32_t mode) { write(m_ftp.m_crlfMode, mode < 0 || mode > 3 ? 0 : uint32_t(mode)); }
  void get_DataProtection(XString& out);
  void put_DataProtection(const XString& level);
  void get_ForcePortIpAddress(XString& out) { getText(m_ftp.m_forcedAddress, out); }
  void put_ForcePortIpAddress(const XString& address);
  int32_t get_IdleTimeoutMs() { return int32_t(read(m_ftp.m_idleTimeoutMs)); }
  void put_IdleTimeoutMs(int32_t ms) { write(m_ftp.m_idleTimeoutMs, uint32_t(ms)); }
  int32_t get_ReadTimeout() { return int32_t(read(m_ftp.m_readTimeoutMs) / 1000); }  // in seconds
  void put_ReadTimeout(int32_t seconds);
  bool get_LargeFileMeasures() { return read(m_largeFileMeasures); }  // they are always taken
  void put_LargeFileMeasures(bool on) { write(m_largeFileMeasures, on); }
  void get_ListPattern(XString& out) { getText(m_ftp.m_listPattern, out); }
  void put_ListPattern(const XString& pattern);
  bool get_Passive() { return read(m_ftp.m_passive); }
  void put_Passive(bool on) { write(m_ftp.m_passive, on); }
  bool get_PassiveUseHostAddr() { return read(m_ftp.m_passiveUseHostAddr); }
  void put_PassiveUseHostAddr(bool on) { write(m_ftp.m_passiveUseHostAddr, on); }
  bool get_PreferNlst() { return read(m_ftp.m_preferNlst); }
  void put_PreferNlst(bool on) { write(m_ftp.m_preferNlst, on); }
  int64_t get_ProgressMonSize64() { return read(m_ftp.m_expectedSize); }
  void put_ProgressMonSize64(int64_t bytes) { write(m_ftp.m_expectedSize, bytes); }
  int32_t get_ProgressMonSize();
  void put_ProgressMonSize(int32_t bytes) { write(m_ftp.m_expectedSize, bytes); }
  bool get_RestartNext() { return read(m_ftp.m_restartNext); }
  void put_RestartNext(bool on) { write(m_ftp.m_restartNext, on); }
  bool get_UseEpsv() { return read(m_ftp.m_useEpsv); }
  void put_UseEpsv(bool on);
  bool get_SyncCreateAllLocalDirs() { return read(m_filter.m_createAllLocalDirs); }
  void put_SyncCreateAllLocalDirs(bool on) { write(m_filter.m_createAllLocalDirs, on); }
  void get_SyncMustMatch(XString& out) { read(m_filter.m_mustMatchFiles, out); }
  void put_SyncMustMatch(const XString& patterns) { write(m_filter.m_mustMatchFiles, patterns); }
  void get_SyncMustNotMatch(XString& out) { read(m_filter.m_mustNotMatchFiles, out); }
  void put_SyncMustNotMatch(const XString& patterns) { write(m_filter.m_mustNotMatchFiles, patterns); }
  void get_SyncMustMatchDir(XString& out) { read(m_filter.m_mustMatchDirs, out); }
  void put_SyncMustMatchDir(const XString& patterns) { write(m_filter.m_mustMatchDirs, patterns); }
  void get_SyncMustNotMatchDir(XString& out) { read(m_filter.m_mustNotMatchDirs, out); }
  void put_SyncMustNotMatchDir(const XString& patterns) { write(m_filter.m_mustNotMatchDirs, patterns); }

  // ---- outcomes ----

  // Scripts ask for these during a transfer: they take no lock.
  int64_t get_AsyncBytesReceived64() { return int64_t(m_ftp.m_bytesReceived); }
  int32_t get_AsyncBytesReceived() { return int32_t(uint32_t(m_ftp.m_bytesReceived)); }
  int64_t get_AsyncBytesSent64() { return int64_t(m_ftp.m_bytesSent); }
  int32_t get_AsyncBytesSent() { return int32_t(uint32_t(m_ftp.m_bytesSent)); }
  bool get_ConnectVerified() { return read(m_ftp.m_connectVerified); }
  bool get_LoginVerified() { return read(m_ftp.m_loginVerified); }
  int32_t get_DownloadTransferRate() { return int32_t(read(m_ftp.m_downloadRate)); }
  int32_t get_UploadTransferRate() { return int32_t(read(m_ftp.m_uploadRate)); }
  void get_Greeting(XString& out) { getText(m_ftp.m_greeting.text, out); }
  void get_LastReply(XString& out) { getText(m_ftp.m_lastReply.text, out); }
  bool get_HasModeZ() { return read(m_ftp.m_features).modeZ; }
  bool get_IsConnected();
  bool get_KeepSessionLog() { return read(m_ftp.m_keepSessionLog); }
  void put_KeepSessionLog(bool on) { write(m_ftp.m_keepSessionLog, on); }
  void get_SessionLog(XString& out) { getText(m_ftp.m_sessionLog.view(), out); }
  void ClearSessionLog();
  bool get_PartialTransfer() { return read(m_ftp.m_partialTransfer); }
  bool get_SslServerCertVerified();
  void get_SyncedFiles(XString& out);
  void put_SyncedFiles(const XString& text);
  void get_SyncPreview(XString& out) { getText(m_preview, out); }

  // ---- the session: cls_ftp2.cpp ----

  bool Connect(ProgressEvent* events);
  bool ConnectOnly(ProgressEvent* events);  // without the login
  bool LoginAfterConnectOnly(ProgressEvent* events);
  bool ConvertToTls(ProgressEvent* events);
  bool ClearControlChannel(ProgressEvent* events);
  bool Disconnect(ProgressEvent* events);  // always true
  bool CheckConnection(ProgressEvent* events);
  bool Noop(ProgressEvent* events);
  bool SetTypeAscii(ProgressEvent* events);
  bool SetTypeBinary(ProgressEvent* events);
  bool SetModeZ(ProgressEvent* events);
  bool Quote(const XString& command, ProgressEvent* events);
  bool Site(const XString& params, ProgressEvent* events);
  bool SendCommand(const XString& command, XString& out, ProgressEvent* events);
  bool Stat(XString& out, ProgressEvent* events);
  bool Syst(XString& out, ProgressEvent* events);
  bool Feat(XString& out, ProgressEvent* events);
  bool SetOption(const XString& name);
  bool SetSecurePassword(ClsSecureString* password);  // always true
  void SetSslCertRequirement(const XString& name, const XString& value);
  ClsCert* GetSslServerCert();
  int32_t DetermineProxyMethod(ProgressEvent* events);
  bool DetermineSettings(XString& out, ProgressEvent* events);

  // ---- remote files and directories: cls_ftp2_list.cpp ----

  bool ChangeRemoteDir(const XString& dir, ProgressEvent* events);
  bool GetCurrentRemoteDir(XString& out, ProgressEvent* events);
  bool CreateRemoteDir(const XString& dir, ProgressEvent* events);
  bool RemoveRemoteDir(const XString& dir, ProgressEvent* events);
  bool DeleteRemoteFile(const XString& path, ProgressEvent* events);
  bool RenameRemoteFile(const XString& from, const XString& to, ProgressEvent* events);
  bool SetRemoteFileDateTimeStr(const XString& date, const XString& path, ProgressEvent* events);
  bool SetRemoteFileDt(ClsDateTime* time, const XString& path, ProgressEvent* events);
  int32_t DeleteMatching(const XString& pattern, ProgressEvent* events);

  // The listing of the current directory that fits ListPattern. Methods with an index fetch it once.
  void ClearDirCache();
  int32_t GetDirCount(ProgressEvent* events);
  bool GetFilename(int32_t index, XString& out, ProgressEvent* events);
  bool GetOwner(int32_t index, XString& out, ProgressEvent* events);
  bool GetGroup(int32_t index, XString& out, ProgressEvent* events);
  bool GetPermissions(int32_t index, XString& out, ProgressEvent* events);
  bool GetPermType(int32_t index, XString& out, ProgressEvent* events);
  bool GetIsDirectory(int32_t index, ProgressEvent* events);
  bool GetIsSymbolicLink(int32_t index, ProgressEvent* events);
  int32_t GetSize(int32_t index, ProgressEvent* events);
  int64_t GetSize64(int32_t index, ProgressEvent* events);
  bool GetSizeStr(int32_t index, XString& out, ProgressEvent* events);
  int32_t GetSizeByName(const XString& name, ProgressEvent* events);
  int64_t GetSizeByName64(const XString& name, ProgressEvent* events);
  bool GetSizeStrByName(const XString& name, XString& out, ProgressEvent* events);
  ClsDateTime* GetCreateDt(int32_t index, ProgressEvent* events);
  ClsDateTime* GetLastAccessDt(int32_t index, ProgressEvent* events);
  ClsDateTime* GetLastModDt(int32_t index, ProgressEvent* events);
  ClsDateTime* GetCreateDtByName(const XString& name, ProgressEvent* events);
  ClsDateTime* GetLastAccessDtByName(const XString& name, ProgressEvent* events);
  ClsDateTime* GetLastModDtByName(const XString& name, ProgressEvent* events);
  bool GetCreateTimeStr(int32_t index, XString& out, ProgressEvent* events);
  bool GetLastAccessTimeStr(int32_t index, XString& out, ProgressEvent* events);
  bool GetLastModifiedTimeStr(int32_t index, XString& out, ProgressEvent* events);
  bool GetCreateTimeByNameStr(const XString& name, XString& out, ProgressEvent* events);
  bool GetLastAccessTimeByNameStr(const XString& name, XString& out, ProgressEvent* events);
  bool GetLastModifiedTimeByNameStr(const XString& name, XString& out, ProgressEvent* events);
  // These ask the server each time.
  bool GetTextDirListing(const XString& pattern, XString& out, ProgressEvent* events);
  bool GetXmlDirListing(const XString& pattern, XString& out, ProgressEvent* events);
  bool NlstXml(const XString& pattern, XString& out, ProgressEvent* events);

  // ---- single files: cls_ftp2_transfer.cpp ----

  bool GetFile(const XString& remotePath, const XString& localPath, ProgressEvent* events);
  bool GetRemoteFileBinaryData(const XString& remotePath, DataBuffer& out, ProgressEvent* events);
  bool GetRemoteFileTextData(const XString& remotePath, XString& out, ProgressEvent* events);
  bool GetRemoteFileTextC(const XString& remotePath, const XString& charset, XString& out, ProgressEvent* events);
  bool GetFileBd(const XString& remotePath, ClsBinData* out, ProgressEvent* events);
  bool GetFileSb(const XString& remotePath, const XString& charset, ClsStringBuilder* out, ProgressEvent* events);
  bool GetFileToStream(const XString& remotePath, ClsStream* out, ProgressEvent* events);
  int32_t MGetFiles(const XString& pattern, const XString& localDir, ProgressEvent* events);
  bool PutFile(const XString& localPath, const XString& remotePath, ProgressEvent* events);
  bool PutFileBd(ClsBinData* bytes, const XString& remotePath, ProgressEvent* events);
  bool PutFileSb(ClsStringBuilder* text, const XString& charset, bool includeBom, const XString& remotePath,
                 ProgressEvent* events);
  bool PutFileFromBinaryData(const XString& remotePath, const DataBuffer& bytes, ProgressEvent* events);
  bool PutFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                           ProgressEvent* events);
  bool AppendFile(const XString& localPath, const XString& remotePath, ProgressEvent* events);
  bool AppendFileFromBinaryData(const XString& remotePath, const DataBuffer& bytes, ProgressEvent* events);
  bool AppendFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                              ProgressEvent* events);
  bool LargeFileUpload(const XString& localPath, const XString& remotePath, int32_t chunkSize, ProgressEvent* events);
  int32_t MPutFiles(const XString& localPattern, ProgressEvent* events);

  // ---- directories with all that they hold: cls_ftp2_tree.cpp ----

  bool DownloadTree(const XString& localRoot, ProgressEvent* events);
  bool SyncLocalTree(const XString& localRoot, int32_t mode, ProgressEvent* events);
  bool SyncLocalDir(const XString& localRoot, int32_t mode, ProgressEvent* events);
  void SetOldestDateStr(const XString& date);  // for these two
  bool PutTree(const XString& localDir, ProgressEvent* events);
  bool SyncRemoteTree(const XString& localRoot, int32_t mode, ProgressEvent* events);
  bool SyncRemoteTree2(const XString& localRoot, int32_t mode, bool recurse, bool previewOnly, ProgressEvent* events);
  bool SyncDeleteRemote(const XString& localRoot, ProgressEvent* events);
  bool DeleteTree(ProgressEvent* events);
  bool DirTreeXml(XString& out, ProgressEvent* events);
  bool CreatePlan(const XString& localDir, XString& out, ProgressEvent* events);
  bool PutPlan(const XString& plan, const XString& doneFile, ProgressEvent* events);

 private:
  class Frame;

  void getText(std::string_view text, XString& out);
  void putLogin(XString& member, const XString& value);
  bool connectAndLogin(bool login, SocketParams& sp, LogBase& log);
  bool simpleCommand(const char* method, const char* verb, const XString& path, const char* tag, ProgressEvent* events);
  bool reply(const char* method, const char* command, bool whole, XString& out, ProgressEvent* events);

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

  template <class Do>
  bool withTree(const char* method, ProgressEvent* events, Do use);
  bool syncLocal(const char* method, const XString& localRoot, int32_t mode, bool recurse, ProgressEvent* events);
  bool syncRemote(const char* method, const XString& localRoot, int32_t mode, bool recurse, bool previewOnly,
                  ProgressEvent* events);
  bool planStep(std::string_view line, SocketParams& sp, LogBase& log);

  _qxFtp2 m_ftp{*this};
  FileMatchingSpec m_filter;
  std::string m_syncedFiles, m_preview;
  int64_t m_oldestDate = FtpEntry::kNoTime;
  bool m_largeFileMeasures = false;
};

}  // namespace tolvane
