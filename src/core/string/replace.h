// Replacing in a std::string, in linear time however often the part stands there. Any thread.
#pragma once
#include <string>
#include <string_view>

#include "core/string/finder.h"

namespace tolvane {

inline void replaceAll(std::string& text, std::string_view part, std::string_view replacement) {
  std::string out;
  size_t copied = 0;
  for (size_t at = 0; (at = findText(text, part, at)) != text.npos; copied = at += part.size())
    out.append(text, copied, at - copied).append(replacement);
  if (copied > 0) text = out.append(text, copied);
}

}  // namespace tolvane
