// Directories of an FTP session with all that they hold: transfers, comparisons with a local tree, deletions. All start
// in the session's current directory and end there, also after a failure. Links on the server are neither entered nor
// transferred. What can't be moved is left out: the rest goes on, the log names it, and the call fails. Belongs to one
// call.
#pragma once
#include <string>
#include <vector>

#include "core/lists/pairs.h"
#include "ftp/ftp_engine.h"
#include "io/dir_walk.h"
#include "io/pending_dirs.h"
#include "net/files/tree_mode.h"

namespace tolvane {

class FtpTree {
 public:
  FtpTree(_qxFtp2& ftp, SocketParams& sp, LogBase& log) : m_ftp(ftp), m_sp(sp), m_log(log) {}

  // ---- settings ----
  FileMatchingSpec m_filter;  // empty: everything
  bool m_recurse = true;
  int64_t m_oldest = FtpEntry::kNoTime;  // files on the server that are older stay there
  bool m_previewOnly = false;

  std::string m_moved;  // the files, below the start, each with CR LF

  bool download(const XString& localRoot, const TreeMode& mode);
  bool upload(const XString& localRoot, const TreeMode& mode);
  bool deleteMissing(const XString& localRoot);  // files that the local tree lacks
  bool deleteAll();
  bool toXml(StringBuffer& out);

  static void toXmlText(const std::string& name, StringBuffer& out);
  static void entryToXml(const FtpEntry& entry, bool close, StringBuffer& out);  // a directory may get children

 private:
  using Dir = RemoteDir;

  template <class Work>
  bool fromStart(Work work);  // and back to it
  bool enter(const Dir& dir);
  template <class Visit>
  bool walk(_qxFtp2::For purpose, Visit visit);  // all directories, each with its listing
  static Dir below(const Dir& dir, const FtpEntry& entry);
  bool enterLater(const Dir& dir, const FtpEntry& entry);
  bool isUsable(const FtpEntry& entry, bool safe);
  bool settleKind(FtpEntry& entry);
  bool aborted();
  bool leaveOut(const std::string& path);
  int64_t timeOf(const FtpEntry& entry, bool isExact, int64_t here);
  bool downloadFile(const Dir& dir, const FtpEntry& entry, bool exactTimes, const XString& localPath,
                    const TreeMode& mode);
  bool uploadDir(const Dir& dir, DirectoryWalk& local, const TreeMode& mode);
  bool removeRest(const FtpEntry& rest);
  bool makeAndEnter(const Dir& dir, bool& isThere, bool& isNew);

  _qxFtp2& m_ftp;
  SocketParams& m_sp;
  LogBase& m_log;
  std::string m_start;
  PendingDirs m_pending;
  size_t m_numDeleted = 0;       // on the server
  bool m_leftSomething = false;  // an entry that can't be used: the call goes on, and fails
};

}  // namespace tolvane
