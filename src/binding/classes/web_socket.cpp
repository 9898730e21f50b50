#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "http/rest/cls_rest.h"
#include "http/streams/cls_web_socket.h"

namespace tolvane::binding {

struct JsWebSocket : Bind<ClsWebSocket> {
  static constexpr Row rows[] = {
      prop<&ClsWebSocket::get_CloseAutoRespond, &ClsWebSocket::put_CloseAutoRespond>("CloseAutoRespond"),
      prop<&ClsWebSocket::get_CloseReason>("CloseReason"),
      prop<&ClsWebSocket::get_CloseReceived>("CloseReceived"),
      prop<&ClsWebSocket::get_CloseStatusCode>("CloseStatusCode"),
      prop<&ClsWebSocket::get_FinalFrame>("FinalFrame"),
      prop<&ClsWebSocket::get_FrameDataLen>("FrameDataLen"),
      prop<&ClsWebSocket::get_FrameOpcode>("FrameOpcode"),
      prop<&ClsWebSocket::get_FrameOpcodeInt>("FrameOpcodeInt"),
      prop<&ClsWebSocket::get_IdleTimeoutMs, &ClsWebSocket::put_IdleTimeoutMs>("IdleTimeoutMs"),
      prop<&ClsWebSocket::get_IsConnected>("IsConnected"),
      prop<&ClsWebSocket::get_NeedSendPong>("NeedSendPong"),
      prop<&ClsWebSocket::get_PingAutoRespond, &ClsWebSocket::put_PingAutoRespond>("PingAutoRespond"),
      prop<&ClsWebSocket::get_PongAutoConsume, &ClsWebSocket::put_PongAutoConsume>("PongAutoConsume"),
      prop<&ClsWebSocket::get_PongConsumed>("PongConsumed"),
      prop<&ClsWebSocket::get_ReadFrameFailReason>("ReadFrameFailReason"),
      method<&ClsWebSocket::AddClientHeaders>("AddClientHeaders"),
      method<&ClsWebSocket::CloseConnection>("CloseConnection"),
      method<&ClsWebSocket::GetFrameData>("GetFrameData"),
      answer<&ClsWebSocket::GetFrameDataBd>("GetFrameDataBd"),
      answer<&ClsWebSocket::GetFrameDataSb>("GetFrameDataSb"),
      answer<&ClsWebSocket::PollDataAvailable>("PollDataAvailable"),
      method<&ClsWebSocket::ReadFrame>("ReadFrame"),
      method<&ClsWebSocket::SendClose>("SendClose"),
      method<&ClsWebSocket::SendFrame>("SendFrame"),
      method<&ClsWebSocket::SendFrameBd>("SendFrameBd"),
      method<&ClsWebSocket::SendFrameSb>("SendFrameSb"),
      method<&ClsWebSocket::SendPing>("SendPing"),
      method<&ClsWebSocket::SendPong>("SendPong"),
      method<&ClsWebSocket::UseConnection>("UseConnection"),
      method<&ClsWebSocket::ValidateServerHandshake>("ValidateServerHandshake"),
  };
};
static const Register<JsWebSocket> registration("WebSocket");

}  // namespace tolvane::binding
