// IP addresses in their text forms. Any thread.
#pragma once
#include <string>

namespace tolvane {

// The 4 or 16 bytes of "192.0.2.1" or "2001:db8::1"; none for any other text.
std::string ipAddressBytes(const char* text);

}  // namespace tolvane
