// The content types of files, by the extension of their names, which comes without a dot and in any letter case. Any
// thread.
#pragma once
#include <string_view>

namespace tolvane {

class StringBuffer;

// For a part that is named by a file; replaces what out holds, by nothing for an unknown extension.
void contentTypeForExtension(std::string_view extension, StringBuffer& out);
void contentTypeForFilename(std::string_view filename, StringBuffer& out);

// For a file that is loaded: application/octet-stream when there is no better one.
const char* lookupExtensionContentType(std::string_view extension);

}  // namespace tolvane
