// How much of a message is taken apart, and texts that several sources write.
#pragma once
#include <string_view>

namespace tolvane {

constexpr int kMostMimeLevels = 100;
constexpr int kMostMimeParts = 10000;
constexpr std::string_view kMimePreamble = "This is a multi-part message in MIME format.\r\n\r\n";

}  // namespace tolvane
