// How many sockets of this module are open in the process.
#pragma once
#include <atomic>

namespace tolvane {

inline constinit std::atomic<int> numOpenSockets{0};

}  // namespace tolvane
