/*
 * Cuts an overlong file name in front of its extension, never within a UTF-8 character, and
 * numbers names that repeat.
 */
#include "mail/mime/file_name.h"

#include <algorithm>
#include <cstdint>

namespace tolvane {

std::string shortFileName(std::string path) {
  constexpr size_t kLongest = 240;  // of 255 bytes
  const size_t start = path.size() - withoutDirectory(path).size();
  if (path.size() - start <= kLongest) return path;
  // A dot in a directory doesn't count, as more than 240 bytes follow it.
  const size_t dot = path.rfind('.');
  const std::string extension = dot != path.npos && path.size() - dot < 20 ? path.substr(dot) : "";
  size_t end = start + kLongest - extension.size();
  while (end > start && (uint8_t(path[end]) & 0xC0) == 0x80) --end;  // within a character
  return path.substr(0, end) + extension;
}

std::string UniqueNames::take(const std::string& wanted) {
  std::string name = wanted;
  while (!m_taken.insert(name).second) {
    // Splits at the first dot: "a.tar.gz" becomes "a_1.tar.gz". One counter serves all names.
    const size_t dot = std::min(wanted.find('.'), wanted.size());
    name = wanted.substr(0, dot) + "_" + std::to_string(m_nextSuffix++) + wanted.substr(dot);
  }
  return name;
}

}  // namespace tolvane
