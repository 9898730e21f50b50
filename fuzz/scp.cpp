// What the "scp" program of a server says: lines for files and directories, their data, and answers.
#include "core/log/log_base.h"
#include "fuzz.h"
#include "io/output.h"
#include "peer_bytes.h"
#include "ssh/scp/scp_protocol.h"
#include "text/encoding_convert.h"

using namespace tolvane;

namespace {

// A channel whose other side is the fuzz input: what is sent is dropped with success, and what is
// received comes from the input.
class Script : public ScpChannel {
 public:
  Script(const uint8_t* data, size_t size) : ScpChannel({}), m_peer(data, size) {}
  bool send(std::string_view, SocketParams&, LogBase&) override { return true; }

 private:
  // The pieces vary in size: 250 bytes arrive as 51, 100 and 99. After that it returns false.
  bool receive(DataBuffer& out, SocketParams& sp, LogBase&) override { return m_peer.receive(out, sp); }

  PeerBytes m_peer;
};

}  // namespace

FUZZ(scp_lines, const uint8_t* data, size_t size) {
  Script channel(data, size);
  SocketParams sp;
  LogNull log;
  ScpProtocol scp(channel, CodePage::utf8, sp, log);
  for (ScpFileInfo entry; scp.receiveFileInfo(entry);) {
    if (entry.size < 0 || entry.name.find('\n') != entry.name.npos) abort();
    // Directories, their ends and complaints have no data after their line, so the next line is
    // read at once.
    if (entry.isDirectory || entry.isEndOfDirectory || !entry.complaint.empty()) continue;
    DataBuffer content;
    OutputDataBuffer out(content);
    if (!scp.receiveFileData(out, entry)) break;
    // Success must mean exactly the announced number of bytes, neither fewer nor more.
    if (content.getSize() != uint64_t(entry.size)) abort();
  }
  // What is left of the input is read as answers, until one fails.
  while (scp.readReadyResponse()) {
  }
}
