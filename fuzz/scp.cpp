// What the "scp" program of a server says: lines for files and directories, their data, and answers.
#include <algorithm>

#include "core/log/log_base.h"
#include "fuzz.h"
#include "io/output.h"
#include "ssh/scp/scp_protocol.h"

using namespace tolvane;

namespace {

// Gives the input in pieces, and then the end of the connection.
class Script : public ScpChannel {
 public:
  Script(const uint8_t* data, size_t size) : ScpChannel({}), m_data(data), m_left(size) {}
  bool send(std::string_view, SocketParams&, LogBase&) override { return true; }

 private:
  bool receive(DataBuffer& out, SocketParams& sp, LogBase&) override {
    const size_t n = std::min<size_t>(m_left, 1 + m_left % 100);
    if (n == 0) sp.m_connectionClosed = true;
    out.append(m_data, n);
    m_data += n;
    m_left -= n;
    return n > 0;
  }

  const uint8_t* m_data;
  size_t m_left;
};

}  // namespace

FUZZ(scp_lines, const uint8_t* data, size_t size) {
  Script channel(data, size);
  SocketParams sp;
  LogNull log;
  ScpProtocol scp(channel, sp, log);
  for (ScpFileInfo entry; scp.receiveFileInfo(entry);) {
    if (entry.size < 0 || entry.name.find('\n') != entry.name.npos) abort();
    if (entry.isDirectory || entry.isEndOfDirectory) continue;
    DataBuffer content;
    OutputDataBuffer out(content);
    if (!scp.receiveFileData(out, entry)) break;
    if (content.getSize() != uint64_t(entry.size)) abort();
  }
  while (scp.readReadyResponse()) {
  }
}
