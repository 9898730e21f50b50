// An output file that counts only when it is complete. A file that stands in its place is replaced by commit and not
// before, so it may be the very file that is being read; without commit nothing is left of what was written. Devices
// and pipes are written to directly. One thread at a time.
#pragma once
#include "io/output.h"

namespace tolvane {

class StagedFile : public OutputFile {
 public:
  ~StagedFile() override;

  bool begin(const XString& path, const XString& inputPath, LogBase& log);  // the input is never written over
  bool commit(LogBase& log);

 private:
  bool stageBeside(const char* existing);

  XString m_unfinished;  // the file that we made
  XString m_replaced;    // where it goes, if not where it is
};

// A whole file in one step.
bool saveStaged(const DataBuffer& bytes, const XString& path, const XString& inputPath, LogBase& log);

}  // namespace tolvane
