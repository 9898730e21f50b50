// The two files of a codec that works from one into another. One thread at a time.
#pragma once
#include "io/data_source.h"
#include "io/output.h"

namespace tolvane {

// Creates or replaces the output, unless that would empty the input, which may be null.
bool createOutputFile(OutputFile& output, const char* outPath, const char* inPath, LogBase& log);

struct FilePair {
  // The input first: when it is missing, the output stays as it was.
  bool open(const char* inPath, const char* outPath, LogBase& log) {
    return input.openDataSourceFileUtf8(inPath, log) && createOutputFile(output, outPath, inPath, log);
  }

  FileDataSource input;
  OutputFile output;
};

}  // namespace tolvane
