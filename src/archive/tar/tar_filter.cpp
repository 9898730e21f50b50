/*
 * Compares a path with a pattern, both in lower case unless the case counts.
 */
#include "archive/tar/tar_filter.h"

#include "archive/entry_name.h"
#include "core/string/xstring.h"

namespace tolvane {

bool TarFilter::matches(const std::string& path, const std::string& pattern) const {
  const bool isFileName = pattern.find_first_of("*/\\") == pattern.npos;
  // Without a slash `rfind` gives npos, and npos + 1 is 0: the whole path.
  XString text(path.c_str() + (isFileName ? path.rfind('/') + 1 : 0)), wanted(withSlashes(pattern).c_str());
  if (!caseSensitive) {
    text.toLowerCase();
    wanted.toLowerCase();
  }
  return text.matchesUtf8(wanted.getUtf8(), true);
}

}  // namespace tolvane
