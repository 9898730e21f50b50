// Small questions to a text that lies elsewhere. Blanks are space, TAB, CR and LF; case is folded in ASCII only.
#pragma once
#include <algorithm>
#include <string_view>

#include "core/string/cstring.h"

namespace tolvane {

inline const char* skipTextSpace(const char* p, const char* end) {
  while (p < end && isTextSpace(*p)) ++p;
  return p;
}

inline std::string_view trimmedView(std::string_view text) {
  while (!text.empty() && isTextSpace(text.front())) text.remove_prefix(1);
  while (!text.empty() && isTextSpace(text.back())) text.remove_suffix(1);
  return text;
}

inline std::string_view withoutUtf8Mark(std::string_view text) {
  return text.starts_with("\xEF\xBB\xBF") ? text.substr(3) : text;
}

inline bool sameNoCase(std::string_view a, std::string_view b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](char x, char y) { return asciiLower(x) == asciiLower(y); });
}

inline bool beginsNoCase(std::string_view text, std::string_view start) {
  return sameNoCase(text.substr(0, start.size()), start);
}

// As std::string_view::find.
inline size_t findNoCase(std::string_view text, std::string_view part, size_t from = 0) {
  if (from >= text.size()) return text.npos;
  const char* found = findNoCaseIn(text.data() + from, text.size() - from, part.data(), part.size());
  return found ? size_t(found - text.data()) : text.npos;
}

}  // namespace tolvane
