// An end of a connection that its peer cannot take for an ordinary one. Any thread, as with closeSocket.
#pragma once
#include "platform/socket_api.h"

namespace tolvane {

bool resetSocket(SocketHandle socket);  // closes it; what was sent and has not arrived is lost

}  // namespace tolvane
