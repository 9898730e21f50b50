#include "http/streams/web_socket_frame.h"

#include <algorithm>
#include <cstring>

#include "core/bytes/byte_order.h"
#include "core/log/refuse.h"
#include "crypto/random/random.h"
#include "io/read_until_match.h"

namespace tolvane {
namespace {

constexpr uint32_t kHeaderRead = 4096;  // brings small frames whole
constexpr uint32_t kLargestRead = 1 << 20;
constexpr uint32_t kLargestReserve = 64 << 20;
constexpr size_t kPiece = 256 << 10;  // of a frame that is sent

enum class Received : uint8_t { All, NotAll, NoMemory };

// A peer gets memory for what it sends, not for what it announces.
bool reserve(DataBuffer& out, uint32_t total) {
  const uint64_t size = out.getSize(), wanted = uint64_t(total) + 1;
  if (out.getCapacity() >= std::min(wanted, size + kLargestRead + 1)) return true;
  return out.ensureBuffer(std::min({wanted, std::max<uint64_t>(kLargestReserve, 2 * size), uint64_t(UINT32_MAX)}));
}

// Appends what comes until `out` holds `total` bytes. What comes behind them is read ahead.
Received receiveTotal(ReadUntilMatchSrc& source, uint32_t total, uint32_t smallestRead, DataBuffer& out,
                      MaxWait maxWait, SocketParams& sp, LogBase& log) {
  DataBufferView& early = *source.getReadAheadBuffer();
  {
    const CritSecExitor lock(&early);
    const uint32_t n = std::min(total - out.getSize(), early.getViewSize());
    if (!out.append(early.getViewData(), n)) return Received::NoMemory;
    if (n != 0) early.addToViewIdx(n);
    if (n != 0 && sp.m_monitor) sp.m_monitor->consumeProgressNoAbort(n, log);
  }
  while (out.getSize() < total) {
    const uint32_t before = out.getSize(), missing = total - before;
    if (!reserve(out, total)) return Received::NoMemory;
    bool ended = false;
    sp.clearResults();
    source.readMoreForMatch(out, std::clamp(missing, smallestRead, kLargestRead), maxWait, ended, sp, log);
    if (out.getSize() == before) return Received::NotAll;
  }
  if (out.getSize() > total) {
    if (!early.append(out.getDataAt(total), out.getSize() - total)) return Received::NoMemory;
    out.setDataSize(total);
  }
  return Received::All;
}

}  // namespace

const char* WebSocketFrame::nameOf(uint8_t opcode) {
  switch (opcode) {
    case kContinuation:
      return "Continuation";
    case kText:
      return "Text";
    case kBinary:
      return "Binary";
    case kClose:
      return "Close";
    case kPing:
      return "Ping";
    case kPong:
      return "Pong";
    default:
      return nullptr;
  }
}

void maskWebSocketBytes(const uint8_t* from, uint8_t* to, size_t n, const uint8_t key[4], size_t position) {
  uint8_t turned[8];
  for (size_t i = 0; i < 8; ++i) turned[i] = key[(position + i) % 4];
  uint64_t mask;
  memcpy(&mask, turned, 8);
  size_t i = 0;
  for (; i + 32 <= n; i += 32) {
    uint64_t words[4];
    memcpy(words, from + i, 32);
    for (uint64_t& word : words) word ^= mask;
    memcpy(to + i, words, 32);
  }
  for (; i < n; ++i) to[i] = from[i] ^ turned[i % 8];
}

// ---- reading ----

WebSocketRead readWebSocketFrame(ReadUntilMatchSrc& source, MaxWait maxWait, WebSocketFrame& frame, SocketParams& sp,
                                 LogBase& log) {
  DataBuffer header;
  frame.payload.clear();
  const auto interrupted = [&](Received outcome) {
    if (outcome == Received::NoMemory) return WebSocketRead::NoMemory;
    DataBufferView& early = *source.getReadAheadBuffer();  // empty by now
    return early.appendDb(header) && early.appendDb(frame.payload) ? WebSocketRead::Interrupted
                                                                   : WebSocketRead::NoMemory;
  };
  const auto receiveHeader = [&](uint32_t total) {
    return receiveTotal(source, total, kHeaderRead, header, maxWait, sp, log);
  };

  if (const Received outcome = receiveHeader(2); outcome != Received::All) return interrupted(outcome);
  const uint8_t lengthCode = header.byteAt(1) & 0x7F;
  const bool isMasked = header.byteAt(1) & 0x80;
  const uint32_t lengthSize = lengthCode == 126 ? 2 : lengthCode == 127 ? 8 : 0;
  if (const Received outcome = receiveHeader(2 + lengthSize + (isMasked ? 4 : 0)); outcome != Received::All)
    return interrupted(outcome);

  frame.isFinal = header.byteAt(0) & 0x80;
  frame.opcode = header.byteAt(0) & 0x7F;  // with the reserved bits, which no opcode has
  const uint64_t length = lengthSize == 0   ? lengthCode
                          : lengthSize == 2 ? readUint16(false, header.getDataAt(2))
                                            : readUint64(false, header.getDataAt(2));
  if (log.m_verboseLogging) {
    log.LogDataBool("finalFrame", frame.isFinal);
    log.LogDataLong("opcode", frame.opcode);
    log.LogDataInt64("payloadLen", int64_t(length));
  }
  if (length > UINT32_MAX) {
    log.LogError("Exceeded 4GB limit for frame payload length");
    return WebSocketRead::Invalid;
  }
  if (!WebSocketFrame::nameOf(frame.opcode)) {
    log.LogError("Invalid opcode.");
    log.LogDataLong("opcode", frame.opcode);
    return WebSocketRead::Invalid;
  }

  if (sp.m_monitor) sp.m_monitor->progressReset(int64_t(length), log);
  const Received outcome = receiveTotal(source, uint32_t(length), 1, frame.payload, maxWait, sp, log);
  if (outcome != Received::All) return interrupted(outcome);
  if (isMasked && length != 0) {
    uint8_t* const bytes = frame.payload.getData();
    maskWebSocketBytes(bytes, bytes, length, header.getDataAt(2 + lengthSize), 0);
  }
  return WebSocketRead::Done;
}

// ---- writing ----

WebSocketFrameWriter::WebSocketFrameWriter(bool isFinal, uint8_t opcode, std::string_view payload)
    : m_payload(payload) {
  const size_t length = payload.size();
  const uint32_t lengthSize = length < 126 ? 0 : length < 65536 ? 2 : 8;
  m_header[0] = uint8_t((isFinal ? 0x80 : 0) | opcode);
  m_header[1] = uint8_t(0x80 | (lengthSize == 0 ? length : lengthSize == 2 ? 126 : 127));
  if (lengthSize == 2) writeUint16(false, uint16_t(length), m_header + 2);
  if (lengthSize == 8) writeUint64(false, length, m_header + 2);
  fillGlobalRandomBytes(sizeof m_key, m_key);
  memcpy(m_header + 2 + lengthSize, m_key, sizeof m_key);
  m_headerSize = 2 + lengthSize + sizeof m_key;
}

bool WebSocketFrameWriter::next(DataBuffer& piece) {
  piece.clear();
  const size_t n = std::min(m_payload.size() - m_at, kPiece);
  if (!piece.ensureBuffer(n + m_headerSize + 1) || (!m_begun && !piece.append(m_header, m_headerSize))) return false;
  m_begun = true;
  maskWebSocketBytes(reinterpret_cast<const uint8_t*>(m_payload.data()) + m_at, piece.getAppendPtr(n), n, m_key, m_at);
  m_at += n;
  return piece.addToSize(uint32_t(n));
}

}  // namespace tolvane
