// Shortcut files (.lnk, the format MS-SHLLINK). What they point to is a path of another system: text, never opened.
#pragma once
#include "core/string/xstring.h"

namespace tolvane {

struct Shortcut {
  XString relativePath, workingDir;

  bool parse(const DataBuffer& bytes, LogBase& log);
  bool loadFile(const char* path, LogBase& log);
  void getTarget(XString& out) const;  // the two joined and folded, with "\"
};

}  // namespace tolvane
