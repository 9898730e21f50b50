// The one way in which network code waits. It lends the locks of the calling object, asks the application every
// HeartbeatMs whether to stop, and ends when the call's wake-up handle rings.
#pragma once
#include <cstdint>

#include "core/call/io_params.h"
#include "core/call/max_wait.h"
#include "platform/socket_api.h"

namespace tolvane {

enum class WaitResult : uint8_t { Ready, TimedOut, Aborted, Failed };

// The outcome is set in sp too. A failed socket counts as ready, since the next operation on it tells the reason.
WaitResult waitForSocket(SocketHandle socket, SocketSide side, MaxWait maxWait, SocketParams& sp, LogBase& log);
WaitResult waitForSockets(SocketWait* sockets, size_t count, MaxWait maxWait, SocketParams& sp, LogBase& log);

bool sleepUnlessAborted(MaxWait time, SocketParams& sp, LogBase& log);

}  // namespace tolvane
