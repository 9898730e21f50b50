// What a client and a server have said to each other, for a property such as SessionLog. Of a long talk only its end
// stays. One thread at a time.
#pragma once
#include <string_view>

#include "core/string/string_buffer.h"

namespace tolvane {

inline void appendToSessionLog(std::string_view text, StringBuffer& log) {
  constexpr uint32_t kCutAbove = 25000000, kKept = 20000000;
  log.append(text);
  if (log.getSize() > kCutAbove) log.removeRange(0, log.getSize() - kKept);
}

}  // namespace tolvane
