// The public class Scp: copies files and trees with the "scp" program of an SSH server, over the connection of an Ssh
// object. Any thread may call it; several calls can run at once, each on a channel of its own.
#pragma once
#include "core/call/cls_base.h"
#include "core/lists/pairs.h"
#include "core/object/ref.h"
#include "ssh/client/cls_ssh.h"

namespace tolvane {

class ClsBinData;
class WaitingFrame;
struct ScpFileInfo;

class ClsScp : public ClsBase {
 public:
  static ClsScp* createNew();  // null when memory runs out

  void get_SyncedFiles(XString& out);  // by the last synchronisation, one a line
  void put_SyncedFiles(const XString& text) { set(m_syncedFiles, text); }
  void get_SyncMustMatch(XString& out) { get(m_filter.m_mustMatchFiles, out); }
  void put_SyncMustMatch(const XString& patterns) { set(m_filter.m_mustMatchFiles, patterns); }
  void get_SyncMustMatchDir(XString& out) { get(m_filter.m_mustMatchDirs, out); }
  void put_SyncMustMatchDir(const XString& patterns) { set(m_filter.m_mustMatchDirs, patterns); }
  void get_SyncMustNotMatch(XString& out) { get(m_filter.m_mustNotMatchFiles, out); }
  void put_SyncMustNotMatch(const XString& patterns) { set(m_filter.m_mustNotMatchFiles, patterns); }
  void get_SyncMustNotMatchDir(XString& out) { get(m_filter.m_mustNotMatchDirs, out); }
  void put_SyncMustNotMatchDir(const XString& patterns) { set(m_filter.m_mustNotMatchDirs, patterns); }
  void get_UnixPermOverride(XString& out) { get(m_unixPermOverride, out); }
  void put_UnixPermOverride(const XString& octal);  // of uploaded files; empty: their own

  bool UseSsh(ClsSsh* ssh);

  bool DownloadFile(const XString& remotePath, const XString& localPath, ProgressEvent* events);
  bool DownloadBd(const XString& remotePath, ClsBinData* out, ProgressEvent* events);  // appends
  bool DownloadBinary(const XString& remotePath, DataBuffer& out, ProgressEvent* events);
  bool DownloadBinaryEncoded(const XString& remotePath, const XString& encoding, XString& out, ProgressEvent* events);
  bool DownloadString(const XString& remotePath, const XString& charset, XString& out, ProgressEvent* events);

  bool UploadFile(const XString& localPath, const XString& remotePath, ProgressEvent* events);
  bool UploadBd(const XString& remotePath, ClsBinData* data, ProgressEvent* events);
  bool UploadBinary(const XString& remotePath, const DataBuffer& data, ProgressEvent* events);
  bool UploadBinaryEncoded(const XString& remotePath, const XString& encoded, const XString& encoding,
                           ProgressEvent* events);
  bool UploadString(const XString& remotePath, const XString& text, const XString& charset, ProgressEvent* events);

  // The mode says which files are moved.
  bool SyncTreeDownload(const XString& remoteRoot, const XString& localRoot, int32_t mode, bool recurse,
                        ProgressEvent* events);
  bool SyncTreeUpload(const XString& localRoot, const XString& remoteRoot, int32_t mode, bool recurse,
                      ProgressEvent* events);

 private:
  void get(const XString& member, XString& out);
  void set(XString& member, const XString& value);
  Ref<SshTransport> getTransport(LogBase& log);
  bool toBytes(const std::string& command, DataBuffer& out, LogBase& log);
  bool downloadData(const XString& remotePath, DataBuffer& out, WaitingFrame& frame);
  bool uploadData(const XString& remotePath, const DataBuffer& data, WaitingFrame& frame);
  bool upload(const XString& remotePath, bool filenameOnly, DataSource& source, ScpFileInfo& entry,
              WaitingFrame& frame);
  bool syncTree(bool isUpload, const XString& from, const XString& to, int32_t mode, bool recurse, WaitingFrame& frame);

  FileMatchingSpec m_filter;
  XString m_syncedFiles, m_unixPermOverride;
  uint32_t m_permissions = 0;  // 0: no override
  Ref<ClsSsh> m_ssh;
};

}  // namespace tolvane
