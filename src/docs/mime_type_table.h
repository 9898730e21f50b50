// Content types and the file extensions that go with them. Safe from any thread.
#pragma once
#include <string_view>

namespace tolvane {

// The first match, without regard to case; null for none. Extensions have no dot.
const char* extensionOfMimeType(std::string_view type);
const char* mimeTypeOfExtension(std::string_view extension);

}  // namespace tolvane
