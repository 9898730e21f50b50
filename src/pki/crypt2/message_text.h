// Signed and enveloped messages that come as base64 or PEM where bytes are expected. Any thread.
#pragma once
#include <string_view>

namespace tolvane {

class DataBuffer;
class LogBase;

// What stands between a BEGIN and an END line of any label; a text without them as it is.
std::string_view withoutPemLines(std::string_view text);

// Lends `out` the bytes, or logs the notice and decodes them into it if they are text.
bool messageToBinary(const DataBuffer& bytes, const char* notice, DataBuffer& out, LogBase& log);

}  // namespace tolvane
