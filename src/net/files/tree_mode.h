// Which files a synchronisation moves, by the numbers that scripts give. Plain values.
#pragma once
#include <cstdint>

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

}  // namespace tolvane
