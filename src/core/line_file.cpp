#include "core/line_file.h"

#include <string>

#include "platform/system.h"

namespace tolvane {

void appendLineToFile(const char* path, std::string_view line, bool keepLineEnds) {
  const KeepLastError keep;  // the caller may be about to log it
  FILE* file = fopenUtf8(path, "ab");
  if (!file) return;
  std::string bytes;
  bytes.reserve(line.size() + 2);
  for (const char c : line) {
    if (c == '\n' && !keepLineEnds && (bytes.empty() || bytes.back() != '\r')) bytes += '\r';
    bytes += c;
  }
  bytes += "\r\n";
  fwrite(bytes.data(), 1, bytes.size(), file);  // in one piece: others may append to the same file
  fclose(file);
}

}  // namespace tolvane
