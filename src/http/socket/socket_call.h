// The frame of the methods of ClsSocket, for its own sources. It holds the socket that the method is for, the
// connection that this had when the call began, and tells the outcome:
//
//   bool ClsSocket::SendString(const XString& text, ProgressEvent* events) {
//     SendCall call(selected(), "SendString", events);
//     ...
//     return call.done(call.send(bytes, "SendString"));
//   }
#pragma once
#include <string_view>

#include "core/call/waiting_frame.h"
#include "core/log/refuse.h"
#include "http/socket/cls_socket.h"

namespace tolvane {

struct HeldSocket {  // outlives the frame, which needs it to its end
  Ref<ClsSocket> m_held;
};

class SocketCall : private HeldSocket, public WaitingFrame {
 public:
  // The property that tells why the method has failed.
  using Reason = int32_t ClsSocket::*;

  SocketCall(const Ref<ClsSocket>& of, const char* method, ProgressEvent* events, Reason reason = nullptr);
  ~SocketCall();

  // False while another call has that side of the connection. Else this one has it until its end.
  bool takeReading();
  bool takeWriting();
  bool hasConnection();
  bool isOnlyCall() const { return socket.m_numCalls == 1; }

  bool fail(ClsSocket::FailReason reason, const char* why);
  void setFailure(uint32_t reason) { m_failure = int32_t(reason); }
  // The result of the method. A failure also lets go of a connection that is dead.
  bool done(bool ok);
  template <class Public>
  Public* done(Public* result) {
    done(result != nullptr);
    return result;
  }

  ClsSocket& socket;
  Ref<Socket2> connection;  // may be none

 protected:
  void keepInSessionLog(const char* tag, std::string_view bytes);

 private:
  bool wasClosedBefore() const;
  int32_t reasonOfOutcome() const;
  void dropIfDisconnected();

  const Reason m_reason;
  int32_t m_failure = ClsSocket::kNoFailure;  // if it is known before the end
  bool m_reads = false, m_writes = false;
};

class ReceiveCall : public SocketCall {
 public:
  ReceiveCall(const Ref<ClsSocket>& of, const char* method, ProgressEvent* events)
      : SocketCall(of, method, events, &ClsSocket::m_receiveFailReason), m_begun(takeReading()) {}

  // These append. After a failure `out` is as it was, and what came is kept for the next call.
  bool receiveSome(DataBuffer& out);
  bool receive(uint32_t n, DataBuffer& out);
  bool receiveUntil(uint8_t last, DataBuffer& out);
  bool receiveUntil(const XString& match, XString& out);
  bool receiveText(uint32_t maxBytes, XString& out);  // 0: no limit
  bool receiveNumber(uint32_t size, bool bigEndian, bool isUnsigned);
  bool lookForData(bool& available);              // waits for nothing
  bool setText(DataBuffer& bytes, XString& out);  // which are in the socket's charset
  void giveBack(const DataBuffer& bytes) { connection->pushBackReadAhead(bytes.getData(), bytes.getSize()); }

 private:
  struct Tags;
  bool receiveOnce(DataBuffer& out);
  uint32_t getCodePage() const;  // of the socket's texts
  template <class FindEnd>
  bool receiveUpTo(DataBuffer& out, const Tags& tags, FindEnd findEnd);

  const bool m_begun;
};

class SendCall : public SocketCall {
 public:
  SendCall(const Ref<ClsSocket>& of, const char* method, ProgressEvent* events)
      : SocketCall(of, method, events, &ClsSocket::m_sendFailReason), m_begun(takeWriting()) {}
  bool send(std::string_view bytes, const char* tag);

 private:
  const bool m_begun;
};

}  // namespace tolvane
