// Names of files that come with a message, from any system.
#pragma once
#include <string>
#include <string_view>

#include "core/lists/text_map.h"

namespace tolvane {

// The file at the end of a path: what stands behind the last "/" or "\\".
inline std::string_view withoutDirectory(std::string_view path) {
  return path.substr(path.find_last_of("/\\") + 1);  // all of it when there is none
}

// A path whose last name is short enough for a file, with room for what makes it unique. It keeps its extension.
std::string shortFileName(std::string path);

// For files that go into one folder or archive: a second "a.gif" becomes "a_1.gif".
class UniqueNames {
 public:
  std::string take(const std::string& wanted);

 private:
  TextSet<> m_taken;
  int m_nextSuffix = 1;
};

}  // namespace tolvane
