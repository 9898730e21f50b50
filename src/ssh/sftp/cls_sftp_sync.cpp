// Trees.
#include "ssh/sftp/cls_sftp_frame.h"
#include "ssh/sftp/sftp_sync.h"

namespace tolvane {

void ClsSFtp::get_SyncedFiles(XString& out) {
  const CritSecExitor lock(this);
  m_syncedFiles.trim2();
  out.copyFromX(m_syncedFiles);
}

void ClsSFtp::getSyncOptions(int32_t mode, bool recurse, SftpSyncOptions& out) {
  out.filter.copyPatternsFrom(m_syncFilter);
  out.filter.rebuildPatternLists();
  // What listings leave out is downloaded neither. Directories need not match: a pattern such as "*.txt" means files.
  const SftpSettings& settings = m_client.settings;
  out.listed.m_mustMatchFiles.copyFromX(settings.readDirMustMatch);
  out.listed.m_mustNotMatchFiles.copyFromX(settings.readDirMustNotMatch);
  out.listed.m_mustNotMatchDirs.copyFromX(settings.readDirMustNotMatch);
  out.listed.rebuildPatternLists();
  out.mode = mode;
  out.recurse = recurse;
  out.createAllLocalDirs = m_syncCreateAllLocalDirs;
  out.ignoreLocalOpenFailures = m_syncDirectives.containsSubstringNoCaseUtf8("UploadIgnoreLocalOpenFailures");
  if (m_syncDirectives.containsSubstringNoCaseUtf8("NoUploadPreSend")) m_client.settings.sendAhead = false;
  m_client.xferByteCount = 0;
  m_syncedFiles.clear();
}

bool ClsSFtp::SyncTreeDownload(const XString& remoteRoot, const XString& localRoot, int32_t mode, bool recurse,
                               ProgressEvent* events) {
  SftpFrame frame(*this, "SyncTreeDownload", events);
  if (!frame.begun()) return frame.done(false);
  SftpSyncOptions options;
  getSyncOptions(mode, recurse, options);
  if (!frame.ready()) return false;
  m_client.downloadRate.resetPerformanceMon();
  SftpSync sync(m_client, options, frame.sp, frame.log);
  const bool ok = sync.download(remoteRoot.view(), localRoot);
  m_syncedFiles.setFromUtf8(sync.syncedFiles.c_str());
  return frame.done(ok);
}

bool ClsSFtp::SyncTreeUpload(const XString& localRoot, const XString& remoteRoot, int32_t mode, bool recurse,
                             ProgressEvent* events) {
  SftpFrame frame(*this, "SyncTreeUpload", events);
  if (!frame.begun()) return frame.done(false);
  SftpSyncOptions options;
  getSyncOptions(mode, recurse, options);
  if (!frame.ready()) return false;
  m_client.uploadRate.resetPerformanceMon();
  m_client.clearCache();  // what is there now decides
  SftpSync sync(m_client, options, frame.sp, frame.log);
  const bool ok = sync.upload(localRoot, remoteRoot.view());
  m_syncedFiles.setFromUtf8(sync.syncedFiles.c_str());
  frame.endIfAborted();
  return frame.done(ok);
}

}  // namespace tolvane
