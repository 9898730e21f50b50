#include "mail/smtp/reply_line.h"

#include <algorithm>

#include "net/connection/socket2.h"

namespace tolvane {

bool receiveReplyLine(Socket2& connection, std::string& line, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  sp.clearResults();
  line.clear();
  DataBuffer received;
  connection.takeReadAhead(received);
  for (size_t searched = 0;;) {
    const std::string_view text = received.view();
    const size_t end = text.find("\r\n", searched);
    if (end != text.npos || text.size() > kMaxReplyLine) {
      const size_t n = end != text.npos ? end + 2 : text.size();
      line = text.substr(0, n);
      if (n < text.size()) connection.pushBackReadAhead(text.data() + n, uint32_t(text.size() - n));
      return true;
    }
    searched = text.size() - (text.ends_with('\r') ? 1 : 0);
    const uint32_t before = received.getSize();
    if (!connection.receiveBytes(received, 4096, maxWait, sp, log)) return false;
    if (received.getSize() == before && (sp.m_sshChannelEof || sp.m_sshChannelClosed)) {
      sp.m_connectionClosed = true;
      return false;
    }
  }
}

bool hasUnaskedReply(Socket2& connection, SocketParams& sp) {
  if (connection.getReadAheadBuffer()->getViewSize() != 0) return true;
  LogNull noLog;
  DataBuffer early;
  // A TLS server may send messages of its own, which are no reply.
  while (connection.pollDataAvailable(sp, noLog)) {
    const bool received = connection.receiveBytes(early, 4096, MaxWait::none(), sp, noLog);
    if (!early.isEmpty()) connection.pushBackReadAhead(early.getData(), early.getSize());
    if (!early.isEmpty() || sp.m_sshChannelEof || sp.m_sshChannelClosed) return true;
    if (!received) return !sp.isTimeoutOnly();
  }
  return false;
}

}  // namespace tolvane
