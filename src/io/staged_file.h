// The way to replace a file whose content must not be lost: an output that counts only when it is complete. The file
// that stands in its place is replaced by commit and not before, so it may be the very file that is being read; without
// commit nothing is left of what was written. Owner, permissions and links of both kinds stay as they were. Devices and
// pipes are written to directly. One thread at a time.
//
// A plain OutputFile is for results that are of use even in part; it empties its target first.
#pragma once
#include <string_view>

#include "io/output.h"

namespace tolvane {

class StagedFile : public OutputFile {
 public:
  ~StagedFile() override;

  bool begin(const XString& path, const XString& inputPath, LogBase& log);  // the input is never written over
  bool commit(LogBase& log);

  // For a file that was read, changed in memory, and goes back. It fails when the file is protected against writing.
  static bool saveEdited(const char* path, std::string_view content, LogBase& log);

 private:
  bool stageBeside(const char* existing);
  bool copyOverReplaced(LogBase& log);

  XString m_unfinished;      // the file that we made
  XString m_replaced;        // where it goes, if not where it is
  bool m_canStandIn = true;  // else only its content goes there
  bool m_replacesInput = false;
};

// A whole file in one step.
bool saveStaged(const DataBuffer& bytes, const XString& path, const XString& inputPath, LogBase& log);

}  // namespace tolvane
