// A text line by line. Any thread.
#pragma once
#include <algorithm>
#include <string_view>

#include "core/string/first_of.h"

namespace tolvane {

// Lines end with LF, which may have any CR before it, or with a CR alone. The last end begins no further line. False when
// `take` refuses one, which ends it.
template <class Take>
bool forEachLine(std::string_view text, Take take) {
  while (!text.empty()) {
    const size_t end = size_t(firstOf<'\r', '\n'>(text.begin(), text.end()) - text.begin());
    size_t behind = std::min(text.find_first_not_of('\r', end), text.size());
    if (!take(text.substr(0, end))) return false;
    if (behind < text.size() && text[behind] == '\n') {
      behind++;
    } else {
      for (size_t i = end + 1; i < behind; i++) {
        if (!take(std::string_view())) return false;
      }
    }
    text.remove_prefix(behind);
  }
  return true;
}

}  // namespace tolvane
