// What a WebSocket client gets from its server: frames, however they arrive.
#include <cstdlib>
#include <string>
#include <string_view>

#include "core/log/log_base.h"
#include "fuzz.h"
#include "http/streams/web_socket_frame.h"
#include "io/read_until_match.h"

using namespace tolvane;

static void require(bool ok) {
  if (!ok) abort();
}

// A connection on which bytes come in pieces, with a time-out before each of the first ones if they are small. (After
// one, memory for an announced payload is asked for again, which the sanitizers make slow.)
namespace {
class Arriving : public ReadUntilMatchSrc {
 public:
  Arriving(std::string_view bytes, size_t piece)
      : m_bytes(bytes), m_piece(piece), m_pausesLeft(piece < bytes.size() ? 8 : 0) {}
  DataBufferView* getReadAheadBuffer() override { return &m_early; }
  bool isConnectedForMatch(LogBase&) override { return !m_bytes.empty(); }
  bool readMoreForMatch(DataBuffer& out, uint32_t, MaxWait, bool&, _qxIoParams& io, LogBase&) override {
    if (m_bytes.empty()) io.setConnectionClosed();
    m_isPause = !m_isPause && m_pausesLeft > 0;
    if (m_isPause) {
      --m_pausesLeft;
      io.setTimedOut();
    }
    if (m_bytes.empty() || m_isPause) return false;
    const std::string_view piece = m_bytes.substr(0, m_piece);
    m_bytes.remove_prefix(piece.size());
    return out.append(piece);
  }

 private:
  std::string_view m_bytes;
  const size_t m_piece;
  int m_pausesLeft;
  bool m_isPause = false;
  DataBufferView m_early;
};

std::string readFrames(std::string_view bytes, size_t piece) {
  LogNull log;
  Arriving connection(bytes, piece);
  std::string all;
  for (;;) {
    SocketParams sp;
    WebSocketFrame frame;
    const WebSocketRead outcome = readWebSocketFrame(connection, MaxWait::ms(1000), frame, sp, log);
    if (outcome == WebSocketRead::Interrupted && !sp.m_connectionClosed) continue;
    if (outcome != WebSocketRead::Done) return all.append(outcome == WebSocketRead::Invalid ? "invalid" : "end");
    require(WebSocketFrame::nameOf(frame.opcode) && frame.payload.getSize() <= bytes.size());
    all.append(1, char(frame.opcode | (frame.isFinal ? 0x80 : 0))).append(frame.payload.view()).append("|");
  }
}
}  // namespace

FUZZ(web_socket, const uint8_t* data, size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  require(readFrames(bytes, size) == readFrames(bytes, 1 + size % 17));

  // What we write is read the same.
  std::string written;
  DataBuffer piece;
  for (WebSocketFrameWriter writer(size % 2, WebSocketFrame::kBinary, bytes); !writer.isDone();) {
    require(writer.next(piece));
    written.append(piece.view());
  }
  require(readFrames(written, written.size()) == (size % 2 ? "\x82" : "\x02") + std::string(bytes) + "|end");
}
