// The public class Scp: copies files and trees with the "scp" program of an SSH server, over the connection of an Ssh
// object. Any thread may call it; several calls can run at once, each on a channel of its own.
#pragma once
#include "core/call/cls_base.h"
#include "core/lists/pairs.h"
#include "core/object/ref.h"
#include "ssh/client/cls_ssh.h"

namespace tolvane {

class ClsBinData;
class DataSource;
class WaitingFrame;
struct ScpFileInfo;

/// Copies files and folders over SSH, on a connected and logged-in `Ssh` object: see `UseSsh`. Remote paths without a
/// `/` in front begin in the home folder of the login, and so does `~/`.
class ClsScp : public ClsBase {
 public:
  static ClsScp* createNew();  // null when memory runs out
  TaskPlan planTask(std::string_view, int32_t) override { return {this, TaskPlan::kAtOnce}; }

  /// The files that the last mirroring has moved, one a line.
  void get_SyncedFiles(XString& out);
  void put_SyncedFiles(const XString& text) { set(m_syncedFiles, text); }
  /// Only files that fit one of these patterns are mirrored, such as `*.txt;*.md`; empty: all.
  void get_SyncMustMatch(XString& out) { get(m_filter.m_mustMatchFiles, out); }
  void put_SyncMustMatch(const XString& patterns) { set(m_filter.m_mustMatchFiles, patterns); }
  /// Only folders that fit one of these patterns are mirrored; empty: all.
  void get_SyncMustMatchDir(XString& out) { get(m_filter.m_mustMatchDirs, out); }
  void put_SyncMustMatchDir(const XString& patterns) { set(m_filter.m_mustMatchDirs, patterns); }
  /// Files that fit one of these patterns are not mirrored.
  void get_SyncMustNotMatch(XString& out) { get(m_filter.m_mustNotMatchFiles, out); }
  void put_SyncMustNotMatch(const XString& patterns) { set(m_filter.m_mustNotMatchFiles, patterns); }
  /// Folders that fit one of these patterns are not mirrored.
  void get_SyncMustNotMatchDir(XString& out) { get(m_filter.m_mustNotMatchDirs, out); }
  void put_SyncMustNotMatchDir(const XString& patterns) { set(m_filter.m_mustNotMatchDirs, patterns); }
  /// The access rights of uploaded files, such as `0644`; empty: those that they have here, or those of the file that is
  /// replaced.
  void get_UnixPermOverride(XString& out) { get(m_unixPermOverride, out); }
  void put_UnixPermOverride(const XString& octal);  // of uploaded files; empty: their own

  /// The `Ssh` object that is connected and logged in.
  bool UseSsh(ClsSsh* ssh);

  /// Downloads a file to a local one.
  bool DownloadFile(const XString& remotePath, const XString& localPath, ProgressEvent* events);
  /// Downloads a file and appends it to a `BinData`.
  bool DownloadBd(const XString& remotePath, ClsBinData* out, ProgressEvent* events);
  /// Downloads a file.
  bool DownloadBinary(const XString& remotePath, DataBuffer& out, ProgressEvent* events);
  /// Downloads a file as encoded text.
  bool DownloadBinaryEncoded(const XString& remotePath, const XString& encoding, XString& out, ProgressEvent* events);
  /// Downloads a text in the given charset.
  bool DownloadString(const XString& remotePath, const XString& charset, XString& out, ProgressEvent* events);

  /// Uploads a local file.
  bool UploadFile(const XString& localPath, const XString& remotePath, ProgressEvent* events);
  /// Uploads the bytes of a `BinData`.
  bool UploadBd(const XString& remotePath, ClsBinData* data, ProgressEvent* events);
  /// Uploads bytes.
  bool UploadBinary(const XString& remotePath, const DataBuffer& data, ProgressEvent* events);
  /// Decodes a text and uploads its bytes.
  bool UploadBinaryEncoded(const XString& remotePath, const XString& encoded, const XString& encoding,
                           ProgressEvent* events);
  /// Uploads a text in the given charset.
  bool UploadString(const XString& remotePath, const XString& text, const XString& charset, ProgressEvent* events);

  // The mode says which files are moved.
  /// Downloads what a local folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 5 missing or
  /// of other size, 6 missing, newer or of other size.
  bool SyncTreeDownload(const XString& remoteRoot, const XString& localRoot, int32_t mode, bool recurse,
                        ProgressEvent* events);
  /// Uploads what a remote folder lacks. Mode 0 all, 1 missing, 2 missing and newer, 3 newer that exist, 4 missing or
  /// of other size, 5 missing, newer or of other size.
  bool SyncTreeUpload(const XString& localRoot, const XString& remoteRoot, int32_t mode, bool recurse,
                      ProgressEvent* events);

 private:
  void get(const XString& member, XString& out);
  void set(XString& member, const XString& value);
  Ref<SshTransport> getTransport(LogBase& log);
  uint32_t codePage();  // of names on the server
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
