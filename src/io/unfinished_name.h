// The name that a file has while it is on its way, here or on a server. Trees pass over such names in both directions.
#pragma once
#include <cstdio>
#include <string>
#include <string_view>

#include "core/bytes/checksum.h"
#include "platform/random.h"

namespace tolvane {

constexpr std::string_view kUnfinished = ".unfinished";

inline bool isUnfinishedName(std::string_view name) { return name.starts_with('.') && name.ends_with(kUnfinished); }

// In the same directory; the path may be in any charset, and its directories may be left out.
inline std::string unfinishedPath(std::string_view path) {
  constexpr size_t kLongestName = 255, kKept = 200;
  const size_t start = path.rfind('/') + 1;
  std::string name = "." + std::string(path.substr(start));
  if (name.size() + kUnfinished.size() > kLongestName) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(name.data());
    name = name.substr(0, kKept) + std::to_string(ZipCRC::getCRC(bytes, name.size()));
  }
  return std::string(path.substr(0, start)).append(name).append(kUnfinished);
}

// For such names on a server, where several clients may be sending the same file: each has its own.
inline std::string newMark() {
  uint32_t random = 0;
  getEntropy(&random, sizeof random);
  char text[16];
  snprintf(text, sizeof text, ".%08x", random);
  return text;
}

}  // namespace tolvane
