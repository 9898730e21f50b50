// The charset that XML bytes claim to be in. Any thread.
#pragma once
#include <cstdint>
#include <string_view>

namespace tolvane {

class DataBuffer;
class LogBase;

// Of the first thing near the beginning that looks like an XML declaration; 0 when that names no known charset.
uint32_t declaredXmlCodePage(std::string_view xml);

// XML in the charset that it declares. False when other programs could not read all of it: the charset lacks a letter,
// or has it only as an addition of Windows to ISO 8859. Then it takes references. Replaces what out holds.
bool encodeXml(std::string_view utf8, const char* charset, bool withMark, DataBuffer& out, LogBase& log);

}  // namespace tolvane
