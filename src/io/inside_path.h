// Keeps a name from outside inside the directory that it is for. Any thread.
#pragma once
#include <string>
#include <string_view>

namespace tolvane {

// The same place without ".", ".." and empty parts. Only "/" separates. False when it climbs out, or names nothing.
bool foldInside(std::string_view relative, std::string& inside);

}  // namespace tolvane
