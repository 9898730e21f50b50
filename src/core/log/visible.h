// Texts from outside in a log that people read as lines: control characters, and bytes that are no UTF-8, are shown as
// "\n", "\x1B" or "\u009B", so that nobody outside can write a line of his own or command a terminal. Any thread.
#pragma once
#include <string>
#include <string_view>

namespace tolvane {

std::string_view visible(std::string_view text, std::string& scratch);  // the text itself where nothing has to change
inline std::string visible(std::string_view text) {
  std::string scratch;
  return std::string(visible(text, scratch));
}

}  // namespace tolvane
