// Which paths go into a Tar archive, and which come out of it. A plain value.
#pragma once
#include <string>

namespace tolvane {

// In a pattern "*" is any run of characters. One without "*" and separators also fits a path by its last part. An
// empty one is not asked.
struct TarFilter {
  std::string mustMatch, mustNotMatch;
  bool caseSensitive = false;

  bool matches(const std::string& path, const std::string& pattern) const;
  bool isExcluded(const std::string& path) const {
    return (!mustMatch.empty() && !matches(path, mustMatch)) || (!mustNotMatch.empty() && matches(path, mustNotMatch));
  }
};

}  // namespace tolvane
