// The line that separates the parts of a multipart body. Any thread.
#pragma once

namespace tolvane {

class StringBuffer;

// Replaces what out holds by a boundary that no message has yet.
void generateMimeBoundary(StringBuffer& out);

}  // namespace tolvane
