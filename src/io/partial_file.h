// What a synchronisation leaves of a file when it breaks off must not pass for the whole file in the next one. For one
// download of a tree:
//
//   const PartialFile local(localPath);
//   if (!download(localPath)) local.giveUp(mode.onlyMissing);
#pragma once
#include "core/string/xstring.h"
#include "platform/file_api.h"

namespace tolvane {

class PartialFile {
 public:
  explicit PartialFile(const XString& path);  // before the download begins

  // A file that the download has touched counts as very old from now on, so that any newer one replaces it, and what is
  // there can still be continued. Where only missing files are fetched it goes, or it would never be fetched again.
  void giveUp(bool onlyMissingAreFetched) const;

 private:
  const XString m_path;
  FileStatus m_before;
  const bool m_existed;
};

}  // namespace tolvane
