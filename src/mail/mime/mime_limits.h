// How much of a message is taken apart: five bytes of it can become an object of many hundred. And a text that several
// sources write.
#pragma once
#include <string_view>

namespace tolvane {

constexpr int kMostMimeLevels = 100;
constexpr int kMostMimeParts = 10000;
constexpr int kMostMimeFields = 100000;  // in a header, and in a message
constexpr int kMostParameters = 1000;    // of a field
constexpr int kMostMailboxes = 100000;   // in a list
constexpr std::string_view kMimePreamble = "This is a multi-part message in MIME format.\r\n\r\n";

}  // namespace tolvane
