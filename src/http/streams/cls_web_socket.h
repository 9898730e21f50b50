// The public class WebSocket: the client's side of a WebSocket (RFC 6455). A Rest object connects, and makes the
// request that opens it:
//
//   rest->Connect(host, 443, true, false, events);
//   socket->UseConnection(rest) && socket->AddClientHeaders() &&
//       rest->FullRequestNoBody(XString("GET"), path, answer, events) && socket->ValidateServerHandshake();
//   while (socket->ReadFrame(events) && !socket->get_FinalFrame());
//   socket->GetFrameData(text);
//
// Any thread may call it. One reads while others send; frames never mix. CloseConnection ends the calls that wait.
#pragma once
#include <atomic>
#include <string_view>

#include "core/call/cls_base.h"
#include "core/call/io_params.h"
#include "core/object/ref.h"
#include "core/string/xstring.h"
#include "http/streams/web_socket_frame.h"
#include "net/connection/socket2.h"

namespace tolvane {

class ClsBinData;
class ClsRest;
class ClsStringBuilder;

/// The client's side of a WebSocket. A `Rest` object connects and makes the request that opens it: `UseConnection`,
/// `AddClientHeaders`, the request, then `ValidateServerHandshake`.
/// - A message may come in several frames: call `ReadFrame` until `FinalFrame` is true, and only then `GetFrameData`.
///   What you leave there is joined with the next message.
/// - A Close frame is a frame as well: `ReadFrame` succeeds, and `CloseReceived` tells.
/// - After a time-out read again: nothing is lost. After other failures, and when a send has failed in the middle, the
///   connection is over.
class ClsWebSocket : public ClsBase {
 public:
  // What ReadFrameFailReason tells.
  enum FailReason : int32_t {
    kNoFailure = 0,
    kTimedOut = 1,
    kAborted = 2,
    kClosed = 3,
    kInvalidFrame = 4,
    kOther = 99
  };

  ClsWebSocket();
  ~ClsWebSocket() override;
  static ClsWebSocket* createNew();  // null when memory runs out
  TaskPlan planTask(std::string_view method, int32_t number) override;
  int64_t heapBytes() const override { return m_heapBytes; }

  // ---- opening and closing ----
  /// The `Rest` object that is connected to the server. It is of no use for other requests then.
  bool UseConnection(ClsRest* rest);
  /// Adds the header fields that open a WebSocket to the `Rest` object.
  bool AddClientHeaders();
  /// Whether the server has agreed. Then the WebSocket is open.
  bool ValidateServerHandshake();
  /// Closes the connection without a word to the peer. `SendClose` says goodbye.
  bool CloseConnection();
  /// Whether there is a connection.
  bool get_IsConnected();

  // ---- sending ----
  /// Sends text. `isFinal` false: the message goes on in the next frame.
  bool SendFrame(const XString& text, bool isFinal, ProgressEvent* events);
  /// Sends the text of a `StringBuilder`. `isFinal` false: the message goes on in the next frame.
  bool SendFrameSb(ClsStringBuilder* text, bool isFinal, ProgressEvent* events);
  /// Sends the bytes of a `BinData`. `isFinal` false: the message goes on in the next frame.
  bool SendFrameBd(ClsBinData* bytes, bool isFinal, ProgressEvent* events);
  /// Sends a ping, which the peer answers with the same text.
  bool SendPing(const XString& text, ProgressEvent* events);
  /// Answers the last ping, if `PingAutoRespond` is off.
  bool SendPong(ProgressEvent* events);
  /// Says that the WebSocket ends, with a status such as 1000 and a reason, or without.
  bool SendClose(bool includeStatus, int32_t statusCode, const XString& reason, ProgressEvent* events);

  // ---- receiving ----
  /// Waits for a frame. Call it until `FinalFrame` is true, then `GetFrameData`.
  bool ReadFrame(ProgressEvent* events);
  /// Whether there is something to read. It does not wait.
  bool PollDataAvailable();
  /// The text that the frames have brought since the last such call.
  bool GetFrameData(XString& out);
  /// Appends the text that the frames have brought to a `StringBuilder`.
  bool GetFrameDataSb(ClsStringBuilder* out);
  /// Appends the bytes that the frames have brought to a `BinData`.
  bool GetFrameDataBd(ClsBinData* out);
  /// How many bytes `GetFrameData` would give.
  int32_t get_FrameDataLen();

  // The last frame that ReadFrame has brought.
  /// Whether the last frame ends a message.
  bool get_FinalFrame();
  /// The kind of the last frame: 0 continuation, 1 text, 2 binary, 8 close, 9 ping, 10 pong.
  int32_t get_FrameOpcodeInt() const { return m_opcode; }
  /// The kind of the last frame in words, such as `Text` or `Close`.
  void get_FrameOpcode(XString& out);
  /// Why the last read failed: 1 time-out (read again, nothing is lost), 2 aborted, 3 closed, 4 invalid frame, 99
  /// another reason; 0: it did not.
  int32_t get_ReadFrameFailReason() const { return m_failReason; }
  /// Whether the last read has passed over a pong.
  bool get_PongConsumed() const { return m_pongConsumed; }
  /// Whether a ping waits for your `SendPong`.
  bool get_NeedSendPong() const { return m_needSendPong; }
  /// Whether the peer has said that the WebSocket ends.
  bool get_CloseReceived() const { return m_closeReceived; }
  /// The status that the peer has given with its goodbye, such as 1000; 0: none.
  int32_t get_CloseStatusCode() const { return m_closeStatus; }
  /// The reason that the peer has given with its goodbye.
  void get_CloseReason(XString& out);

  // ---- settings ----
  /// Answers the peer's goodbye by itself, as at first.
  bool get_CloseAutoRespond() const { return m_closeAutoRespond; }
  void put_CloseAutoRespond(bool on) { m_closeAutoRespond = on; }
  /// Answers pings by itself, as at first. It does so only while you read.
  bool get_PingAutoRespond() const { return m_pingAutoRespond; }
  void put_PingAutoRespond(bool on) { m_pingAutoRespond = on; }
  /// Passes over pongs, as at first.
  bool get_PongAutoConsume() const { return m_pongAutoConsume; }
  void put_PongAutoConsume(bool on) { m_pongAutoConsume = on; }
  /// Milliseconds without a byte after which a call gives up, 30000 at first; 0: it waits for hours.
  int32_t get_IdleTimeoutMs() const { return m_idleTimeout.load().forScript(); }
  void put_IdleTimeoutMs(int32_t ms) { m_idleTimeout = MaxWait::ofScript(ms); }

 private:
  bool sendFrame(bool isFinal, uint8_t opcode, std::string_view payload, SocketParams& sp, LogBase& log);
  bool sendPieces(Socket2& connection, WebSocketFrameWriter& frame, SocketParams& sp, LogBase& log);
  bool sendText(const XString& text, bool isFinal, SocketParams& sp, LogBase& log);
  bool readFrame(SocketParams& sp, LogBase& log);
  bool keepData(DataBuffer& payload);
  bool takeText(XString& out);
  void dropFrameData();
  bool takeClose(const DataBuffer& payload, Socket2& connection, SocketParams& sp, LogBase& log);
  bool takePing(DataBuffer& payload, bool answer, SocketParams& sp, LogBase& log);
  bool failRead(const SocketParams& sp);  // sets the reason

  Ref<ClsRest> m_rest;
  Ref<Socket2> m_connection;
  StringBuffer m_key;  // of the handshake

  TlsTurn m_readTurn, m_sendTurn;  // for whole frames
  std::atomic<uint32_t> m_numPiecesSent{0};
  uint32_t m_numFragmentsSent = 0;  // of the message that is not complete yet
  bool m_closeSent = false;

  // What came.
  DataBuffer m_frameData, m_pingPayload;
  std::atomic<int64_t> m_heapBytes{0};
  XString m_closeReason;
  const char* m_opcodeName = "";
  bool m_finalFrame = false, m_isMessageOpen = false;
  std::atomic<int32_t> m_opcode{0}, m_failReason{kNoFailure}, m_closeStatus{0};
  std::atomic<bool> m_closeReceived{false}, m_pongConsumed{false}, m_needSendPong{false};

  std::atomic<bool> m_closeAutoRespond{true}, m_pingAutoRespond{true}, m_pongAutoConsume{true};
  std::atomic<MaxWait> m_idleTimeout{MaxWait::ms(30000)};
};

}  // namespace tolvane
