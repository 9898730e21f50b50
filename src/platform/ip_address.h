// IP addresses in their text forms. Any thread.
#pragma once
#include <string>
#include <string_view>

namespace tolvane {

// The 4 or 16 bytes of "192.0.2.1" or "2001:db8::1"; none for any other text.
std::string ipAddressBytes(const char* text);
std::string ipAddressText(std::string_view bytes);  // the way back; empty for any other number of bytes

}  // namespace tolvane
