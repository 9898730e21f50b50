#include "net/files/tree_mode.h"

#include "core/log/refuse.h"
#include "io/file_sys.h"

namespace tolvane {

struct NumberedMode {
  int32_t number;
  TreeMode mode;
  const char* text;
};

template <size_t n>
static bool findMode(const NumberedMode (&modes)[n], int32_t number, TreeMode& mode, LogBase& log) {
  for (const NumberedMode& one : modes) {
    if (one.number != number) continue;
    mode = one.mode;
    log.LogInfo(one.text);
    return true;
  }
  return refuse("Not a valid mode", "mode", number, log);
}

bool TreeMode::forDownload(int32_t number, TreeMode& mode, LogBase& log) {
  static constexpr NumberedMode kModes[] = {
      {0, {.all = true}, "mode 0: Download all files."},
      {1, {.missing = true}, "mode 1: Download only missing files."},
      {2, {.missing = true, .newer = true}, "mode 2: Download missing and newer files."},
      {3, {.newer = true}, "mode 3: Download only newer (already existing) files."},
      {5, {.missing = true, .otherSize = true}, "mode 5: Download missing or files with size differences."},
      {6,
       {.missing = true, .newer = true, .otherSize = true},
       "mode 6: Download missing, newer, or files with size differences."}};
  return findMode(kModes, number, mode, log);
}

bool TreeMode::forUpload(int32_t number, TreeMode& mode, LogBase& log) {
  static constexpr NumberedMode kModes[] = {
      {0, {.all = true}, "mode 0: Upload all files."},
      {1, {.missing = true}, "mode 1: Upload only missing files."},
      {2, {.missing = true, .newer = true}, "mode 2: Upload missing and newer files."},
      {3, {.newer = true}, "mode 3: Upload only newer (already existing) files."},
      {4, {.missing = true, .otherSize = true}, "mode 4: Upload missing or files with size differences."},
      {5,
       {.missing = true, .newer = true, .otherSize = true},
       "mode 5: Upload missing, newer, or files with size differences."}};
  return findMode(kModes, number, mode, log);
}

int64_t timeOfCopy(const char* localPath, const FileStatus& before) {
  FileStatus now;
  const bool hasChanged = FileSys::status(localPath, now) && !now.isUnchanged(before);
  return before.modified - (hasChanged && now.modified == before.modified ? 1 : 0);
}

}  // namespace tolvane
