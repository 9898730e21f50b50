// The base of the public classes that convert texts and offer scripts to read and write whole files beside that.
#pragma once
#include "core/call/cls_base.h"

namespace tolvane {

class ClsFileHelpers : public ClsBase {
 public:
  /// The bytes of any file.
  bool ReadFile(const XString& path, DataBuffer& out);
  /// The text of any file in the given charset.
  bool ReadFileToString(const XString& path, const XString& charset, XString& out);
  /// Writes bytes to any file.
  bool WriteFile(const XString& path, const DataBuffer& bytes);
  /// Writes a text to any file, in the given charset.
  bool WriteStringToFile(const XString& text, const XString& path, const XString& charset);

 protected:
  // Logs the message and the path when it fails.
  static bool loadFile(const XString& path, DataBuffer& out, const char* failure, LogBase& log);
};

}  // namespace tolvane
