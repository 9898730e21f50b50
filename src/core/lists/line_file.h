// Log files that are written line by line. The file is open only while a line is written, so that anybody may read,
// move or delete it meanwhile. A line that cannot be written is lost.
#pragma once
#include <string>
#include <string_view>

namespace tolvane {

// Adds the line and CR LF. Line ends inside the text become CR LF too.
void appendLineToFile(const char* path, std::string_view line);

// Makes the file anew with these bytes.
bool replaceFile(const char* path, std::string_view bytes);

// The local time in a format of strftime; "%L" stands for the milliseconds.
std::string localTimestamp(std::string format);

}  // namespace tolvane
