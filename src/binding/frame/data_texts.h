// Which arguments are data, where each character counts. All others name, select or command something, or are a document,
// whose byte-order mark is no content.
#pragma once
#include <string_view>

namespace tolvane::binding {

// The first argument is 1.
bool mayHoldNul(std::string_view className, std::string_view method, int argument);
bool mayBeginWithMark(std::string_view className, std::string_view method, int argument);  // U+FEFF, as a letter

}  // namespace tolvane::binding
