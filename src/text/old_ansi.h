// Texts from the time before UTF-8.
#pragma once
#include <string_view>

namespace tolvane {

// Whether a text is UTF-8, be it that single letters are damaged or that it was cut in the middle of one, as a file is
// that somebody still writes.
bool isUtf8Text(std::string_view text);

// Whether a whole file that is called "ansi", or by a name that is no charset, is in Windows-1252 and not in UTF-8.
bool isOldAnsi(const char* charset, std::string_view content);

}  // namespace tolvane
