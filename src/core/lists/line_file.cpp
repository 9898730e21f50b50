#include "core/lists/line_file.h"

#include <cerrno>
#include <ctime>

#include "platform/system.h"

namespace tolvane {

void appendLineToFile(const char* path, std::string_view line) {
  const KeepLastError keep;  // the caller may be about to log it
  FILE* file = fopenUtf8(path, "ab");
  if (!file) return;
  std::string bytes;
  bytes.reserve(line.size() + 2);
  for (const char c : line) {
    if (c == '\n' && (bytes.empty() || bytes.back() != '\r')) bytes += '\r';
    bytes += c;
  }
  bytes += "\r\n";
  fwrite(bytes.data(), 1, bytes.size(), file);  // in one piece: others may append to the same file
  fclose(file);
}

bool replaceFile(const char* path, std::string_view bytes) {
  FILE* file = fopenUtf8(path, "wb");
  if (!file) return false;
  const bool written =
      (bytes.empty() || fwrite(bytes.data(), 1, bytes.size(), file) == bytes.size()) && fflush(file) == 0;
  if (!written) setLastErrorFromErrno(errno);
  return fclose(file) == 0 && written;
}

std::string localTimestamp(std::string format) {
  const int64_t now = currentTimeMs();
  const size_t ms = format.find("%L");
  if (ms != format.npos) format.replace(ms, 2, std::to_string(1000 + now % 1000).substr(1));
  const time_t seconds = now / 1000;
  tm local{};
  localtime_r(&seconds, &local);
  char text[64];
  return {text, strftime(text, sizeof text, format.c_str(), &local)};
}

}  // namespace tolvane
