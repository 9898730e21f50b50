/*
 * Speaks the client's side of the WebSocket protocol over a connection borrowed from a REST
 * object. UseConnection comes first, then AddClientHeaders, the request on the REST object itself,
 * and ValidateServerHandshake, which takes the connection anew. The Send methods all end in
 * sendFrame, where a turn keeps the frames of several threads apart. ReadFrame has a turn of its
 * own and collects data in m_frameData until a GetFrameData method takes it. Reading can also
 * send, since pings and Close frames may be answered from within it; so m_closeSent is shared by
 * both directions.
 */
#include "http/streams/cls_web_socket.h"

#include <algorithm>

#include "core/bytes/byte_order.h"
#include "core/call/waiting_frame.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/classes/give_bytes.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/random/random.h"
#include "http/rest/cls_rest.h"
#include "text/char_boundary.h"

namespace tolvane {

using std::string_view;

constexpr uint32_t kUtf8 = 65001;

ClsWebSocket::ClsWebSocket() {
  m_heartbeatMs = 100;  // scripts cannot set it, but may have an AbortCheck
}
ClsWebSocket::~ClsWebSocket() = default;
ClsWebSocket* ClsWebSocket::createNew() { return new (std::nothrow) ClsWebSocket; }

// Sending is planned apart from the rest, because a read may wait long for the peer. Whatever does
// not begin with "Send", CloseConnection too, counts as receiving.
TaskPlan ClsWebSocket::planTask(std::string_view method, int32_t) {
  if (method.starts_with("Send")) return {this, TaskPlan::kSending};
  return {this, TaskPlan::kReceiving, true};
}

static void tell(const SocketParams& sp, const char* name, const char* value) {
  if (sp.m_monitor) sp.m_monitor->progressInfo(name, value);
}

// ---- opening and closing ----

bool ClsWebSocket::UseConnection(ClsRest* rest) {
  endWaits();  // on the connection before
  MethodFrame frame(*this, "UseConnection");
  if (!checkObjectArg(rest, frame.log)) return false;
  m_finalFrame = m_isMessageOpen = m_closeSent = false;
  m_opcodeName = "";
  dropFrameData();
  m_pingPayload.clear();
  m_closeReason.clear();
  m_closeReceived = m_needSendPong = false;
  m_closeStatus = 0;
  m_connection = rest->getConnectionForWebSocket();
  // The REST object is kept only if it had a connection. Otherwise m_rest is null, and
  // AddClientHeaders and ValidateServerHandshake refuse.
  m_rest = m_connection ? Ref(rest) : Ref<ClsRest>();
  return frame.done(m_connection || refuse("The REST object has no connection.", frame.log));
}

bool ClsWebSocket::AddClientHeaders() {
  MethodFrame frame(*this, "AddClientHeaders");
  if (!m_rest) {
    frame.log.LogError("No REST object has yet been provided.");
    return frame.done(refuse("Must first call UseConnection to provide a REST object...", frame.log));
  }
  m_key.clear();
  // 16 random bytes give 24 Base64 characters. The key stays in m_key because
  // ValidateServerHandshake computes the expected answer from it; a second call before the answer
  // is checked would replace it, and the check would fail.
  globalRandomEncoded(16, "base64", m_key);
  const auto add = [&](const char* name, const char* value) {
    return m_rest->addHeader(name, value, false, frame.log);
  };
  return frame.done(add("Upgrade", "websocket") && add("Connection", "Upgrade") &&
                    add("Sec-WebSocket-Key", m_key.getString()) && add("Sec-WebSocket-Version", "13"));
}

// Computes what a server must answer to this key: the SHA-1 of the key's text, not of its decoded
// bytes, with the protocol's fixed text behind it. The 20 bytes of the digest become 28 Base64
// characters.
static void acceptValueFor(string_view key, StringBuffer& out) {
  const std::string text = std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  uint8_t digest[20];
  hashBytes(text.data(), text.size(), kHashSha1, digest);
  out.appendBase64(digest, sizeof digest);
}

bool ClsWebSocket::ValidateServerHandshake() {
  MethodFrame frame(*this, "ValidateServerHandshake");
  LogBase& log = frame.log;
  if (!m_rest) return refuse("No REST object has been set.", log);
  // The next request of that object is an ordinary one, whatever this answer says.
  for (const char* name : {"Upgrade", "Connection", "Sec-WebSocket-Key", "Sec-WebSocket-Version"})
    m_rest->addHeader(name, "", false, log);
  constexpr int32_t kSwitchingProtocols = 101;
  if (const int32_t status = m_rest->get_ResponseStatusCode(); status != kSwitchingProtocols) {
    log.LogError("Expected a response status code equal to 101.");
    log.LogDataLong("responseStatusCode", status);
    return false;
  }
  StringBuffer received, expected;
  if (!m_rest->getResponseHeaderField("Sec-WebSocket-Accept", received) || received.isEmpty())
    return refuse("No Sec-WebSocket-Accept header in server's response.", log);
  acceptValueFor(m_key.view(), expected);
  log.LogDataSb("expectedAccept", expected);
  log.LogDataSb("receivedAccept", received);
  // Base64 distinguishes upper and lower case, so this comparison is exact, while the names in
  // Upgrade and Connection are compared without regard to case.
  if (received.view() != expected.view())
    return refuse("The Sec-WebSocket-Accept header did not contain the expected response.", log);
  StringBuffer upgrade;
  m_rest->getResponseHeaderField("Upgrade", upgrade);
  if (!sameNoCase(trimmedView(upgrade.view()), "websocket"))
    return refuse("The server's response has no header field \"Upgrade: websocket\".", log);
  if (findNoCase(m_rest->getResponseHeaderList("Connection"), "upgrade") == string_view::npos)  // a proxy may name more
    return refuse("The server's response has no header field \"Connection: Upgrade\".", log);
  m_connection = m_rest->getConnectionForWebSocket();  // the request may have needed a new one
  // The first data frame on this connection must carry its own opcode. A count left over from an
  // unfinished message would turn it into a continuation.
  m_numFragmentsSent = 0;
  return frame.done(bool(m_connection));
}

bool ClsWebSocket::CloseConnection() {
  endWaits();
  WaitingFrame frame(*this, "CloseConnection", nullptr);
  // The member is emptied before the socket is closed, so later calls find no connection, while
  // the local reference keeps the socket alive until sockClose returns. No Close frame is sent
  // here; that is the work of SendClose.
  if (const Ref<Socket2> connection = std::exchange(m_connection, {}))
    connection->sockClose(true, true, MaxWait::ms(200), nullptr, frame.log);
  return frame.done(true);
}

bool ClsWebSocket::get_IsConnected() {
  const CritSecExitor lock(this);
  LogNull noLog;
  return m_connection && m_connection->isConnected(true, noLog);
}

// ---- sending ----

bool ClsWebSocket::sendFrame(bool isFinal, uint8_t opcode, string_view payload, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sendFrame");
  sp.clearResults();
  // A send from within a send, as from an event handler, runs on the thread that already has the
  // turn. Its bytes would land in the middle of the unfinished frame, so it is refused.
  if (m_sendTurn.myDepth() != 0) return refuse("Another frame is being sent by this thread.", log);
  const TurnScope turn(m_sendTurn, m_idleTimeout, sp, log, &m_numPiecesSent);  // frames stay whole
  if (!turn) return refuse("Failed to send frame header.", log);
  // The reference keeps the socket alive for this frame, even if another thread empties or
  // replaces m_connection meanwhile.
  const Ref<Socket2> connection = m_connection;
  if (!connection) return refuse("No connection exists.", log);
  LogNull noLog;
  if (!connection->isConnected(true, noLog)) return refuse("Socket not connected.", log);
  // Opcodes below kClose carry data; Close, Ping and Pong do not. These may go out between the
  // fragments of a message and leave the fragment count alone.
  const bool isData = opcode < WebSocketFrame::kClose;
  if (isData && m_closeSent) return refuse("Nothing can follow the Close frame, which was sent already.", log);
  // Three calls with isFinal false, false and true find the counts 0, 1 and 2: the first frame
  // goes out as text or binary, the other two as continuations, and the count is 0 again. The type
  // of a message is thus settled by its first fragment.
  if (isData && m_numFragmentsSent != 0) opcode = WebSocketFrame::kContinuation;
  WebSocketFrameWriter frame(isFinal, opcode, payload);
  if (!sendPieces(*connection, frame, sp, log)) return false;
  if (isData) m_numFragmentsSent = isFinal ? 0 : m_numFragmentsSent + 1;
  return true;
}

bool ClsWebSocket::sendPieces(Socket2& connection, WebSocketFrameWriter& frame, SocketParams& sp, LogBase& log) {
  DataBuffer piece;
  // The count goes up only after a piece has gone out whole. sendFrame hands the same counter to
  // the scope that waits for the turn.
  for (uint64_t total = 0; !frame.isDone(); ++m_numPiecesSent) {
    if (!frame.next(piece)) return refuse("Out of memory for the frame.", log);
    uint32_t sent = 0;
    const bool ok = connection.sendDataBuffer(piece, 0, false, m_idleTimeout, sent, sp, log);
    // Bytes of a piece that failed halfway count too. With a total of 0 the peer has seen nothing
    // of the frame, and the connection stays open.
    total += sent;
    if (ok && sent == piece.getSize()) continue;
    log.LogError(total < frame.headerSize() ? "Failed to send frame header."
                 : frame.isDone()           ? "Failed to send final chunk of masked data.."
                                            : "Failed to send masked data..");
    sp.logSocketResults("frameHeader", log);
    // The peer would take the next frame for the rest of this one.
    if (total != 0) connection.sockCloseNoLog(true, false, {}, nullptr);
    return false;
  }
  return true;
}

bool ClsWebSocket::sendText(const XString& text, bool isFinal, SocketParams& sp, LogBase& log) {
  const string_view bytes = text.view();
  if (log.m_verboseLogging) log.LogDataInt64("numUtf8Bytes", int64_t(bytes.size()));
  if (sp.m_monitor) sp.m_monitor->progressReset(int64_t(bytes.size()), log);
  return sendFrame(isFinal, WebSocketFrame::kText, bytes, sp, log);
}

bool ClsWebSocket::SendFrame(const XString& text, bool isFinal, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendFrame", events);
  return frame.done(sendText(text, isFinal, frame.sp, frame.log));
}

bool ClsWebSocket::SendFrameSb(ClsStringBuilder* text, bool isFinal, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendFrameSb", events);
  // The text is copied first, so the builder itself is not read while the frame goes out.
  XString copy;
  return frame.done(checkObjectArg(text, frame.log) && text->GetAsString(copy) &&
                    sendText(copy, isFinal, frame.sp, frame.log));
}

bool ClsWebSocket::SendFrameBd(ClsBinData* bytes, bool isFinal, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendFrameBd", events);
  DataBuffer copy;
  if (!checkObjectArg(bytes, frame.log) || !bytes->GetBinary(copy)) return false;
  frame.progress.progressReset(copy.getSize(), frame.log);
  return frame.done(sendFrame(isFinal, WebSocketFrame::kBinary, copy.view(), frame.sp, frame.log));
}

bool ClsWebSocket::SendPing(const XString& text, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendPing", events);
  // A control frame holds at most 125 bytes, so longer text is cut. The cut may fall inside a
  // character, which does no harm to a ping: its payload is mere bytes.
  const string_view payload = text.view().substr(0, WebSocketFrame::kMaxControlPayload);
  return frame.done(sendFrame(true, WebSocketFrame::kPing, payload, frame.sp, frame.log));
}

bool ClsWebSocket::SendPong(ProgressEvent* events) {
  WaitingFrame frame(*this, "SendPong", events);
  // A copy is sent, since a ReadFrame on another thread may put the payload of a newer ping into
  // m_pingPayload meanwhile.
  const std::string payload(m_pingPayload.view().substr(0, WebSocketFrame::kMaxControlPayload));
  m_needSendPong = false;  // before the next ping can come
  return frame.done(sendFrame(true, WebSocketFrame::kPong, payload, frame.sp, frame.log));
}

bool ClsWebSocket::SendClose(bool includeStatus, int32_t statusCode, const XString& reason, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendClose", events);
  if (m_closeSent) return refuse("Already sent the Close frame.", frame.log);
  std::string payload;
  if (includeStatus) {
    // Two of the 125 bytes belong to the status, which leaves 123 for the reason. Without a status
    // the payload is empty and the reason is not sent.
    const string_view text = reason.view().substr(0, WebSocketFrame::kMaxControlPayload - 2);
    // The high byte goes first: 1000 is 0x03E8 and becomes 03 E8. Just the low 16 bits of the code
    // are sent.
    payload = {char(statusCode >> 8), char(statusCode)};
    // The reason must stay valid UTF-8 after the cut. With 122 letters and a character of two
    // bytes, the cut at 123 would leave half of that character, so 122 bytes are sent.
    payload += text.substr(0, sizeOfWholeCharacters(kUtf8, reinterpret_cast<const uint8_t*>(text.data()), text.size()));
  }
  m_closeSent = true;  // nobody sends another one meanwhile
  const bool sent = sendFrame(true, WebSocketFrame::kClose, payload, frame.sp, frame.log);
  // Without this, a failed attempt would block data frames and a second SendClose.
  if (!sent) m_closeSent = false;
  return frame.done(sent);
}

// ---- receiving ----

bool ClsWebSocket::failRead(const SocketParams& sp) {
  // Several of these flags may be set at once, and the first match wins: an abort goes before a
  // timeout, and a timeout before a closed connection.
  m_failReason = sp.m_aborted                                                                              ? kAborted
                 : sp.m_timedOut                                                                           ? kTimedOut
                 : sp.m_connectionClosed || sp.m_fatalError || sp.m_sshChannelClosed || sp.m_sshChannelEof ? kClosed
                                                                                                           : kOther;
  return false;
}

bool ClsWebSocket::ReadFrame(ProgressEvent* events) {
  CommandFrame frame(*this, "ReadFrame", events);  // one reads at a time
  m_failReason = kNoFailure;
  m_pongConsumed = false;
  const TurnScope turn(m_readTurn, MaxWait::ms(1000));  // PollDataAvailable has it for a moment only
  if (frame.begun() && turn) return frame.done(readFrame(frame.sp, frame.log));
  // No read has taken place, so nothing has set the flags yet. The abort is asked for here, so
  // that failRead can tell it from other causes.
  frame.sp.m_aborted = frame.sp.abortCheck(frame.log);
  return failRead(frame.sp);
}

bool ClsWebSocket::readFrame(SocketParams& sp, LogBase& log) {
  // One call may read several frames: pings that were answered and pongs that are consumed go
  // round again, and the loop ends with a frame for the caller or a failure.
  for (;;) {
    const Ref<Socket2> connection = m_connection;
    if (!connection) {
      m_failReason = kOther;
      return refuse("No websocket connection.", log);
    }
    WebSocketFrame frame;
    WebSocketRead outcome = readWebSocketFrame(*connection, m_idleTimeout, frame, sp, log);
    // After an interruption, such as a timeout, the connection is not closed here, unlike after an
    // invalid frame or a lack of memory.
    if (outcome == WebSocketRead::Interrupted) {
      log.LogError("Failed status...");
      sp.logSocketResults("receiveN", log);
      return failRead(sp);
    }
    if (outcome == WebSocketRead::Done && frame.isData()) {
      // Data frames alone change this flag; a ping between two fragments does not end the message.
      // takeText needs it to know whether more text may follow.
      m_isMessageOpen = !frame.isFinal;
      if (!keepData(frame.payload)) outcome = WebSocketRead::NoMemory;
    }
    if (outcome != WebSocketRead::Done) {
      if (outcome == WebSocketRead::NoMemory) log.LogError("Out of memory for receive buffer..");
      connection->sockCloseNoLog(true, false, MaxWait::ms(100), nullptr);
      // Another thread may have set a new connection during the read, and that one must stay.
      if (m_connection.get() == connection.get()) m_connection = {};
      m_failReason = outcome == WebSocketRead::Invalid ? kInvalidFrame : kOther;
      return false;
    }
    // The setting is read once, as it may change while takePing runs. Otherwise a ping could be
    // left unanswered and yet not be reported to the caller.
    const bool answersPings = m_pingAutoRespond;
    if ((frame.opcode == WebSocketFrame::kClose && !takeClose(frame.payload, *connection, sp, log)) ||
        (frame.opcode == WebSocketFrame::kPing && !takePing(frame.payload, answersPings, sp, log))) {
      return failRead(sp);
    }
    if (frame.opcode == WebSocketFrame::kPing && answersPings) continue;
    if (frame.opcode == WebSocketFrame::kPong) {
      tell(sp, "ws-received-pong", "Received a Pong control frame.");
      if (m_pongAutoConsume) {
        m_pongConsumed = true;
        continue;
      }
    }
    // These are set for a frame that is handed to the caller. After a failed read they still
    // describe the frame before.
    m_opcode = frame.opcode;
    m_opcodeName = WebSocketFrame::nameOf(frame.opcode);
    m_finalFrame = frame.isFinal;
    return true;
  }
}

// Adds a payload to the data not yet fetched, so frames pile up until a GetFrameData method takes
// them. With nothing there, the buffer is taken over instead of appended. m_heapBytes must follow
// the size at each change.
bool ClsWebSocket::keepData(DataBuffer& payload) {
  const bool ok =
      m_frameData.isEmpty() ? payload.isEmpty() || m_frameData.takeData(payload) : m_frameData.appendDb(payload);
  m_heapBytes = m_frameData.getSize();
  return ok;
}

void ClsWebSocket::dropFrameData() {
  m_frameData.clearWithDeallocate();
  m_heapBytes = 0;
}

bool ClsWebSocket::takeClose(const DataBuffer& payload, Socket2& connection, SocketParams& sp, LogBase& log) {
  // A payload of fewer than two bytes holds no status; m_closeStatus is then 0. Otherwise the high
  // byte comes first, as in SendClose: 03 E8 gives 1000.
  const string_view bytes = payload.view(), status = bytes.substr(0, bytes.size() < 2 ? 0 : 2);
  m_closeStatus = status.empty() ? 0 : readUint16(false, status.data());
  m_closeReason.clear();
  tell(sp, "ws-close-frame", "Received Close Frame");
  if (!status.empty()) {
    log.LogDataLong("closeStatusCode", m_closeStatus);
    if (sp.m_monitor) sp.m_monitor->progressInfoInt("ws-close-status-code", m_closeStatus);
  }
  if (bytes.size() > 2) {
    m_closeReason.setFromUtf8N(bytes.data() + 2, bytes.size() - 2);
    log.LogDataX("closeReason", m_closeReason);
    tell(sp, "ws-close-reason", m_closeReason.getUtf8());
  }
  m_closeReceived = true;
  if (m_closeAutoRespond && !m_closeSent) {
    m_closeSent = true;
    // The answer repeats the status but not the reason. As in SendClose, the flag is set before
    // sending and taken back on failure.
    if (!sendFrame(true, WebSocketFrame::kClose, status, sp, log)) {
      m_closeSent = false;
      return refuse("Failed to send automatic Close response.", log);
    }
    tell(sp, "ws-sent-close", "Sent Automatic Close Response.");
  }
  // If no Close frame has gone out from this side, the connection stays open, so that the caller
  // can still answer with SendClose.
  if (!m_closeSent) return true;
  log.LogInfo("Closing connection because Close frame was both received and sent.");
  connection.sockClose(true, true, m_idleTimeout, sp.m_monitor, log);
  tell(sp, "ws-connection-closed", "Closed the connection because the Close frame was both received and sent.");
  return true;
}

bool ClsWebSocket::takePing(DataBuffer& payload, bool answer, SocketParams& sp, LogBase& log) {
  tell(sp, "ws-received-ping", "Received a Ping control frame.");
  // The number given is what goes from the end: 130 bytes lose 130 - 125 = 5, and up to 125 bytes
  // lose none.
  payload.shorten(payload.getSize() - std::min(payload.getSize(), WebSocketFrame::kMaxControlPayload));
  m_pingPayload.clear();
  m_pingPayload.appendDb(payload);
  if (!answer) {
    // The payload waits in m_pingPayload for SendPong, which clears this flag.
    m_needSendPong = true;
    return true;
  }
  if (!sendFrame(true, WebSocketFrame::kPong, payload.view(), sp, log))
    return refuse("Failed to send automatic Pong.", log);
  tell(sp, "ws-sent-pong", "Sent Automatic Pong.");
  return true;
}

bool ClsWebSocket::PollDataAvailable() {
  WaitingFrame frame(*this, "PollDataAvailable", nullptr);
  frame.quiet();
  const Ref<Socket2> connection = m_connection;
  if (!connection) return false;
  // Bytes that were read ahead have left the socket, so asking the socket alone would miss them.
  if (const uint32_t n = connection->getReadAheadBuffer()->getViewSize(); n != 0) {
    if (frame.log.m_verboseLogging) frame.log.LogDataUint32("numBytesAlreadyBuffered", n);
    return true;
  }
  frame.log.LogInfo("Checking to see if data is available on the socket...");
  if (!connection->pollDataAvailable(frame.sp, frame.log)) {
    if (frame.sp.hasNonTimeoutError()) frame.sp.logSocketResults("pollSocketForReading", frame.log);
    return false;
  }
  // What can be read may be the peer's end, or a message of TLS. But a running ReadFrame sees to that itself.
  const bool isReading = m_readTurn.myDepth() != 0;
  // isReading has to be found out before this line, since taking the turn changes the depth. If
  // this thread or another one is reading, the bytes are left to that read.
  const TurnScope turn(m_readTurn, MaxWait::none());
  if (isReading || !turn) return true;
  DataBuffer bytes;
  // Reads what is there without waiting and puts it back for the next ReadFrame. If no payload
  // bytes came out, the answer is false, although the socket had something to read.
  connection->receiveBytes(bytes, 2048, MaxWait::none(), frame.sp, frame.log);
  connection->pushBackReadAhead(bytes.getData(), bytes.getSize());
  return !bytes.isEmpty();
}

// ---- what came ----

// A message may be cut inside a character, whose beginning then waits for the next frame.
bool ClsWebSocket::takeText(XString& out) {
  DataBuffer text, rest;
  text.takeData(m_frameData);
  dropFrameData();
  if (m_isMessageOpen) {
    // If a frame ends with C3, the first byte of a two-byte character, that byte goes back into
    // m_frameData, and the A9 of the next frame completes it. After the final frame nothing is
    // held back.
    const size_t whole = sizeOfWholeCharacters(kUtf8, text.getData(), text.getSize());
    rest.append(text.view().substr(whole));
    text.setDataSize(uint32_t(whole));
  }
  return keepData(rest) && (text.isEmpty() || out.takeUtf8Db(text));
}

bool ClsWebSocket::GetFrameData(XString& out) {
  MethodFrame frame(*this, "GetFrameData");
  out.clear();
  return frame.done(takeText(out));
}

bool ClsWebSocket::GetFrameDataSb(ClsStringBuilder* out) {
  MethodFrame frame(*this, "GetFrameDataSb");
  XString text;
  // A null argument is refused before takeText, so the data is still there for another call.
  return frame.done(checkObjectArg(out, frame.log) && takeText(text) && out->Append(text));
}

bool ClsWebSocket::GetFrameDataBd(ClsBinData* out) {
  MethodFrame frame(*this, "GetFrameDataBd");
  if (!checkObjectArg(out, frame.log)) return false;
  // Bytes are given as they came, without regard to characters, and are then dropped even if
  // giving them failed.
  const bool ok = giveBytes(m_frameData, *out);
  dropFrameData();
  return frame.done(ok);
}

int32_t ClsWebSocket::get_FrameDataLen() {
  const CritSecExitor lock(this);
  // After GetFrameData this may still be above 0, when the beginning of a cut character waits for
  // its rest.
  return int32_t(m_frameData.getSize());
}

bool ClsWebSocket::get_FinalFrame() {
  const CritSecExitor lock(this);
  return m_finalFrame;
}

void ClsWebSocket::get_FrameOpcode(XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8(m_opcodeName);
}

void ClsWebSocket::get_CloseReason(XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(m_closeReason);
}

}  // namespace tolvane
