// The frames of a WebSocket connection (RFC 6455): reads and writes one on any connection. Who answers which frame is
// decided above, in cls_web_socket.h. One thread at a time may read, and one may write.
#pragma once
#include <cstdint>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/call/io_params.h"
#include "core/call/max_wait.h"

namespace tolvane {

class ReadUntilMatchSrc;
class Socket2;

struct WebSocketFrame {
  enum Opcode : uint8_t { kContinuation = 0, kText = 1, kBinary = 2, kClose = 8, kPing = 9, kPong = 10 };
  static constexpr uint32_t kMaxControlPayload = 125;  // peers end the connection at a longer one
  static const char* nameOf(uint8_t opcode);           // "Text"; null for one that does not exist

  bool isData() const { return opcode < kClose; }

  bool isFinal = false;
  uint8_t opcode = 0;
  DataBuffer payload;  // unmasked
};

enum class WebSocketRead : uint8_t {
  Done,
  Interrupted,  // sp tells why. Nothing is lost: the next read begins with this frame again
  Invalid,      // what follows can't be understood: close the connection
  NoMemory,     // the same
};
// Replaces the frame.
WebSocketRead readWebSocketFrame(ReadUntilMatchSrc& source, MaxWait maxWait, WebSocketFrame& frame, SocketParams& sp,
                                 LogBase& log);

// Writes a frame as clients do, masked with a new key, piece by piece.
class WebSocketFrameWriter {
 public:
  WebSocketFrameWriter(bool isFinal, uint8_t opcode, std::string_view payload);

  bool isDone() const { return m_begun && m_at == m_payload.size(); }
  bool next(DataBuffer& piece);  // replaces it; the first one begins with the header. False without memory
  uint32_t headerSize() const { return m_headerSize; }

 private:
  const std::string_view m_payload;
  uint8_t m_header[14];
  uint8_t m_key[4];
  uint32_t m_headerSize;
  size_t m_at = 0;
  bool m_begun = false;
};

// Masks the bytes, or unmasks them. `position` is the place of the first one in the payload; both may be one block.
void maskWebSocketBytes(const uint8_t* from, uint8_t* to, size_t n, const uint8_t key[4], size_t position);

}  // namespace tolvane
