// What goes along with every read and write: the call's progress monitor, and for sockets the outcome of the operation.
// They live as long as one public call and belong to its thread.
#pragma once
#include <cstdint>

#include "core/call/progress.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class TlsSessionInfo;
class WakeUpHandle;

class _qxIoParams {
 public:
  explicit _qxIoParams(ProgressMonitor* monitor = nullptr) : m_monitor(monitor) {}
  _qxIoParams(const _qxIoParams&) = delete;
  _qxIoParams& operator=(const _qxIoParams&) = delete;
  virtual ~_qxIoParams() = default;

  virtual bool isSocketParams() const { return false; }
  virtual bool isChannelEof() const { return false; }
  virtual bool hasAnyError() const { return false; }
  virtual void setConnectionClosed() {}
  virtual void setTimedOut() {}
  // Whether the call was stopped already. Takes over a pending AbortCurrent.
  virtual bool checkAborted(LogBase& log);

  bool abortCheck(LogBase& log);  // asks the application too; a pending AbortCurrent stays
  bool isAsyncCall() const { return m_monitor && m_monitor->getReceiverIsAsync(); }

  ProgressMonitor* m_monitor;  // null: nobody listens
};

class SocketParams : public _qxIoParams {
 public:
  using _qxIoParams::_qxIoParams;

  bool isSocketParams() const override { return true; }
  bool isChannelEof() const override { return m_sshChannelEof; }
  bool hasAnyError() const override { return m_timedOut || hasNonTimeoutError(); }
  void setConnectionClosed() override { m_connectionClosed = true; }
  void setTimedOut() override { m_timedOut = true; }
  bool checkAborted(LogBase& log) override;

  void clearResults();  // before the next socket operation of the call
  bool hasNonTimeoutError() const { return m_aborted || m_fatalError || m_connectionClosed || m_otherFailure; }
  bool isTimeoutOnly() const { return m_timedOut && !hasNonTimeoutError(); }
  void logSocketResults(const char* tag, LogBase& log) const;

  // The outcome of the last operation.
  bool m_timedOut = false;
  bool m_aborted = false;  // by the application
  bool m_fatalError = false;
  bool m_connectionClosed = false;  // by the peer
  bool m_sendWouldBlock = false;
  bool m_sshChannelClosed = false;
  bool m_sshChannelEof = false;
  bool m_otherFailure = false;
  enum ErrorKind : uint8_t { kNoError, kConnectionReset, kConnectionAborted, kWouldBlock, kOtherError };
  ErrorKind m_errorKind = kNoError;
  uint32_t m_failReason = 0;  // why a connection could not be made, as ConnectFailReason tells it

  // What the caller wants, and what the connection learned. clearResults leaves these.
  WakeUpHandle* m_wakeUp = nullptr;  // of the public object (platform/socket_api.h): ringing it ends every wait
  bool m_logTimeout = true;
  bool m_closeNotifyReceived = false;  // the peer has ended the TLS session
  bool m_tcpNoDelay = false;
  uint32_t m_sendBufferSize = 262144;
  TlsSessionInfo* m_tlsSession = nullptr;  // to resume
  StringBuffer m_proxyResponseHeader;      // the last one
};

}  // namespace tolvane
