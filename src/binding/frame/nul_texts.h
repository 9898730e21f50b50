// Which arguments may hold a NUL character. All others name, select or command something.
#pragma once
#include <string_view>

namespace tolvane::binding {

bool mayHoldNul(std::string_view className, std::string_view method, int argument);  // the first argument is 1

}  // namespace tolvane::binding
