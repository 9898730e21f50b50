// Names of files on servers, for all clients that move files. On the server a name is bytes; a script has a text. Any
// thread.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace tolvane {

class DataBuffer;
class LogBase;

// Appends the bytes of a script's text in the charset of the server. It fails when the charset lacks a letter, since
// without it the name would be that of another file.
bool encodeRemoteName(std::string_view text, uint32_t codePage, DataBuffer& out, LogBase& log);

// A name from a server as a text. What the charset doesn't know stays as it is, or is replaced visibly.
std::string decodeRemoteName(std::string_view bytes, uint32_t codePage);

// Whether a name from a server is one step down from a folder, and nothing else. What is not is never joined to a path.
inline bool isRemoteFileName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." &&
         name.find_first_of(std::string_view("/\\\0", 3)) == std::string_view::npos;
}

}  // namespace tolvane
