// The file at the end of a path, which may come from any system: what stands behind the last "/" or "\\".
#pragma once
#include <string_view>

namespace tolvane {

inline std::string_view withoutDirectory(std::string_view path) {
  return path.substr(path.find_last_of("/\\") + 1);  // all of it when there is none
}

}  // namespace tolvane
