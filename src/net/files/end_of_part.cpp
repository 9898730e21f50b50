#include "net/files/end_of_part.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "io/file_sys.h"
#include "platform/file_api.h"

namespace tolvane {

std::string endOfPart(const char* path, int64_t offset) {
  constexpr int64_t kEnough = 65536;
  std::string bytes(size_t(std::min(offset, kEnough)), '\0');
  TolvaneHandle file;
  uint32_t error = 0;
  LogNull noLog;
  const bool ok = FileSys::openForReadInto(file, path, error, noLog) &&
                  readFileAt(file.descriptor(), uint64_t(offset) - bytes.size(), bytes.data(), bytes.size()) ==
                      int64_t(bytes.size());
  return ok ? bytes : "";
}

}  // namespace tolvane
