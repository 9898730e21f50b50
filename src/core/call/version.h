// The module's version and build date, as every log and the Version properties show them.
#pragma once

namespace tolvane {

const char* moduleVersion();
const char* moduleBuildDate();

}  // namespace tolvane
