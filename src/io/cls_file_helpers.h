// The base of the public classes that convert texts and offer scripts to read and write whole files beside that.
#pragma once
#include "core/call/cls_base.h"

namespace tolvane {

class ClsFileHelpers : public ClsBase {
 public:
  bool ReadFile(const XString& path, DataBuffer& out);
  bool ReadFileToString(const XString& path, const XString& charset, XString& out);
  bool WriteFile(const XString& path, const DataBuffer& bytes);
  bool WriteStringToFile(const XString& text, const XString& path, const XString& charset);

 protected:
  // Logs the message and the path when it fails.
  static bool loadFile(const XString& path, DataBuffer& out, const char* failure, LogBase& log);
};

}  // namespace tolvane
