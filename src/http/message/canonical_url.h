// One form for the URLs of a page, by which a crawler knows that it has been there.
#pragma once
#include <string_view>

namespace tolvane {

class LogBase;
class SocketParams;
class StringBuffer;

// Without login and fragment, the port that goes without saying, and the names of start pages. "www.example.com"
// becomes "example.com" if it is only an alias of that: the name servers are asked, for 5 seconds at most.
void canonicalizeUrl(std::string_view url, SocketParams& sp, LogBase& log, StringBuffer& out);

}  // namespace tolvane
