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

}  // namespace tolvane
