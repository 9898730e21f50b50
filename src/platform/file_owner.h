// Whether a new file can take the place of an old one without anybody being the worse for it. Any thread may call this.
#pragma once

namespace tolvane {

// Gives the open file the owner and the group of the old one. False when the system does not allow that, or when the
// old file has further names (hard links), under which its content would live on.
bool prepareToStandIn(int file, const char* oldPath);

}  // namespace tolvane
