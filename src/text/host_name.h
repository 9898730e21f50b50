// Host names as they are compared and sent. Any thread.
#pragma once
#include <string>
#include <string_view>

namespace tolvane {

// Lower-case ASCII without a final dot; labels in other scripts become Punycode. Empty for what cannot be a host.
std::string comparableHostName(std::string_view name);

// As servers know it: a name with letters of other scripts in Punycode, those of double width as usual ones, and any
// other name as it is. The dot in front of a cookie's domain stays.
std::string sentHostName(std::string_view name);

// An IPv6 address as it is, also if it stands in brackets as in a URL.
std::string_view withoutBrackets(std::string_view host);

}  // namespace tolvane
