/*
 * Checks by descriptor and by path, refuses hard links, and calls fchown only when owner or group
 * differs.
 */
#include "platform/file_owner.h"

#include <sys/stat.h>
#include <unistd.h>

namespace tolvane {

bool prepareToStandIn(int file, const char* oldPath) {
  struct stat fresh, old;
  if (fstat(file, &fresh) != 0 || stat(oldPath, &old) != 0 || old.st_nlink > 1) return false;
  return (fresh.st_uid == old.st_uid && fresh.st_gid == old.st_gid) || fchown(file, old.st_uid, old.st_gid) == 0;
}

}  // namespace tolvane
