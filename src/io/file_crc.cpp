#include "core/bytes/checksum.h"
#include "core/log/log_base.h"
#include "io/data_source.h"

namespace tolvane {

uint32_t ZipCRC::fileCRC(const XString& path, ProgressMonitor* monitor, LogBase& log) {
  LogContextExitor scope(log, "fileCRC");
  FileDataSource source;
  uint32_t crc;
  int64_t size;
  return source.openDataSourceFile(path, log) && source.computeCrcAndSize(crc, size, monitor, log) ? crc : 0;
}

}  // namespace tolvane
