// For methods that take either a text or the path of a file with it: a text from outside must not be able to name a
// device, which never ends, or a pipe, which hangs. Any thread.
#pragma once
#include "core/log/refuse.h"
#include "io/file_sys.h"

namespace tolvane {

// True also for a missing file: whoever opens it says so.
inline bool mayBeReadAsText(const char* path, LogBase& log) {
  FileStatus status;
  return !FileSys::status(path, status) || status.kind == FileKind::File ||
         refuse("Only a regular file is read in place of a text.", "path", path, log);
}

}  // namespace tolvane
