// Names from a server that a path on this machine is made of.
#pragma once
#include <string_view>

namespace tolvane {

// Whether it is one step down from a folder, and nothing else. What is not is passed over.
inline bool isRemoteFileName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." &&
         name.find_first_of(std::string_view("/\\\0", 3)) == std::string_view::npos;
}

}  // namespace tolvane
