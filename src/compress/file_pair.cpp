#include "compress/file_pair.h"

#include "core/log_base.h"
#include "io/file_sys.h"

namespace tolvane {

bool createOutputFile(OutputFile& output, const char* outPath, const char* inPath, LogBase& log) {
  if (inPath && FileSys::isSameFile(inPath, outPath)) {
    log.LogError("The output file is the input file.");
    log.LogData("path", outPath);
    return false;
  }
  uint32_t error = kOpenOk;
  return output.open(outPath, OutputFile::kReplace, error, log);
}

}  // namespace tolvane
