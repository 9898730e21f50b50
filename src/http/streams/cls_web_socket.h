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

  // ---- opening and closing ----
  bool UseConnection(ClsRest* rest);  // which is connected
  bool AddClientHeaders();
  bool ValidateServerHandshake();
  bool CloseConnection();
  bool get_IsConnected();

  // ---- sending ----
  bool SendFrame(const XString& text, bool isFinal, ProgressEvent* events);
  bool SendFrameSb(ClsStringBuilder* text, bool isFinal, ProgressEvent* events);
  bool SendFrameBd(ClsBinData* bytes, bool isFinal, ProgressEvent* events);
  bool SendPing(const XString& text, ProgressEvent* events);
  bool SendPong(ProgressEvent* events);
  bool SendClose(bool includeStatus, int32_t statusCode, const XString& reason, ProgressEvent* events);

  // ---- receiving ----
  bool ReadFrame(ProgressEvent* events);  // the next one that is not dealt with here
  bool PollDataAvailable();
  // What the data frames have brought since the last of these calls.
  bool GetFrameData(XString& out);
  bool GetFrameDataSb(ClsStringBuilder* out);  // these two append
  bool GetFrameDataBd(ClsBinData* out);
  int32_t get_FrameDataLen();

  // The last frame that ReadFrame has brought.
  bool get_FinalFrame();
  int32_t get_FrameOpcodeInt() const { return m_opcode; }
  void get_FrameOpcode(XString& out);
  int32_t get_ReadFrameFailReason() const { return m_failReason; }
  bool get_PongConsumed() const { return m_pongConsumed; }
  bool get_NeedSendPong() const { return m_needSendPong; }
  bool get_CloseReceived() const { return m_closeReceived; }
  int32_t get_CloseStatusCode() const { return m_closeStatus; }  // 0: the peer gave none
  void get_CloseReason(XString& out);

  // ---- settings ----
  bool get_CloseAutoRespond() const { return m_closeAutoRespond; }
  void put_CloseAutoRespond(bool on) { m_closeAutoRespond = on; }
  bool get_PingAutoRespond() const { return m_pingAutoRespond; }
  void put_PingAutoRespond(bool on) { m_pingAutoRespond = on; }
  bool get_PongAutoConsume() const { return m_pongAutoConsume; }
  void put_PongAutoConsume(bool on) { m_pongAutoConsume = on; }
  int32_t get_IdleTimeoutMs() const { return int32_t(m_idleTimeoutMs); }  // 0: hours
  void put_IdleTimeoutMs(int32_t ms) { m_idleTimeoutMs = uint32_t(ms); }

 private:
  class SendTurn;

  bool sendFrame(bool isFinal, uint8_t opcode, std::string_view payload, SocketParams& sp, LogBase& log);
  bool sendPieces(Socket2& connection, WebSocketFrameWriter& frame, SocketParams& sp, LogBase& log);
  bool sendText(const XString& text, bool isFinal, SocketParams& sp, LogBase& log);
  bool readFrame(SocketParams& sp, LogBase& log);
  bool keepData(DataBuffer& payload);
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
  XString m_closeReason;
  const char* m_opcodeName = "";
  bool m_finalFrame = false;
  std::atomic<int32_t> m_opcode{0}, m_failReason{kNoFailure}, m_closeStatus{0};
  std::atomic<bool> m_closeReceived{false}, m_pongConsumed{false}, m_needSendPong{false};

  std::atomic<bool> m_closeAutoRespond{true}, m_pingAutoRespond{true}, m_pongAutoConsume{true};
  std::atomic<uint32_t> m_idleTimeoutMs{30000};
};

}  // namespace tolvane
