// Where JPEG and TIFF files keep their XMP packets. The readers give the packets in the order of the file; the writers
// make a copy of the file with other packets, and leave everything else as it is. Any thread may call these.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tolvane {

class LogBase;

// The packets of a file in their order, then new ones. Those without a text are to be removed.
using XmpPackets = std::span<const std::optional<std::string_view>>;

class _qxJpeg {
 public:
  static bool loadJpeg(std::string_view file, std::vector<std::string_view>& packets, LogBase& log);
  static bool writeJpeg(std::string_view file, XmpPackets packets, std::string& out, LogBase& log);
};

class _qxTiff {
 public:
  static bool loadTiff(std::string_view file, std::vector<std::string_view>& packets, LogBase& log);
  static bool writeTiff(std::string_view file, XmpPackets packets, std::string& out, LogBase& log);
};

}  // namespace tolvane
