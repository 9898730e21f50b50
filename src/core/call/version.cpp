/*
 * Returns constant texts; the date is that of compiling this source.
 */
#include "core/call/version.h"

namespace tolvane {

const char* moduleVersion() { return "0.1.0.0"; }
const char* moduleBuildDate() { return __DATE__; }

}  // namespace tolvane
