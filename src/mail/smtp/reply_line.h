// What the clients for SMTP and POP3 read from a server: lines that end in CR LF, of a limited length. What arrives
// behind a line is kept for the next one by the connection. One thread at a time may read.
#pragma once
#include <cstdint>
#include <string>

#include "core/call/max_wait.h"

namespace tolvane {

class LogBase;
class Socket2;
class SocketParams;

constexpr uint32_t kMaxReplyLine = 65536;

// Replaces `line`, which has its line end. A line that is longer than allowed comes without one. False: sp has the
// reason, and the connection is of no use any more.
bool receiveReplyLine(Socket2& connection, std::string& line, MaxWait maxWait, SocketParams& sp, LogBase& log);

}  // namespace tolvane
