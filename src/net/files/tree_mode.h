// Which files a synchronisation moves, by the numbers that scripts give, and the times that decide about it. Plain values.
#pragma once
#include <cstdint>

#include "platform/file_api.h"

namespace tolvane {

class LogBase;

struct TreeMode {
  bool all = false, missing = false, newer = false, otherSize = false;

  // Of files on a server that are to come here, or of local ones. The log tells what the number means, or that it means
  // nothing.
  static bool forDownload(int32_t number, TreeMode& mode, LogBase& log);
  static bool forUpload(int32_t number, TreeMode& mode, LogBase& log);

  // Why a file is moved; null: it stays. Whether it is newer may cost a question, which is asked last.
  template <class IsNewer>
  const char* reason(bool exists, bool hasOtherSize, IsNewer isNewer) const {
    if (all) return "all";
    if (!exists) return missing ? "nonExist" : nullptr;
    if (otherSize && hasOtherSize) return "sizeDiff";
    return newer && isNewer() ? "newer" : nullptr;
  }
};

// The time that the copy of a local file gets, which was last changed at `before.modified` when the copy began. One that
// changed meanwhile, within the same second, has to look older there: else it would never be sent again.
int64_t timeOfCopy(const char* localPath, const FileStatus& before);

}  // namespace tolvane
