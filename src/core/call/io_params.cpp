/*
 * Tells whether a call should stop, and clears and logs the outcome of socket operations. Plain
 * parameters ask the monitor or, without one, the log's abort request; socket parameters keep the
 * outcome in flags until clearResults.
 */
#include "core/call/io_params.h"

#include "core/log/log_base.h"

namespace tolvane {

bool _qxIoParams::checkAborted(LogBase& log) {
  return m_monitor ? m_monitor->get_Aborted(log) : log.m_abortCurrent.exchange(false);
}

bool _qxIoParams::abortCheck(LogBase& log) { return log.m_abortCurrent || (m_monitor && m_monitor->abortCheck(log)); }

// The exchange uses up the request, so m_aborted remembers it: later checks stay true until
// clearResults.
bool SocketParams::checkAborted(LogBase& log) {
  if (log.m_abortCurrent.exchange(false)) m_aborted = true;
  return m_aborted;
}

void SocketParams::clearResults() {
  m_timedOut = m_aborted = m_fatalError = m_connectionClosed = false;
  m_sendWouldBlock = m_sshChannelClosed = m_sshChannelEof = m_otherFailure = false;
  m_errorKind = kNoError;
  m_failReason = 0;
}

// Flags are independent, so one operation can log several lines; a timeout is left out when
// m_logTimeout is off.
void SocketParams::logSocketResults(const char* tag, LogBase& log) const {
  const struct {
    bool happened;
    const char* text;
  } results[] = {{m_timedOut && m_logTimeout, "Socket operation timeout."},
                 {m_aborted, "Socket operation aborted by application."},
                 {m_connectionClosed, "Socket connection closed."},
                 {m_fatalError, "Socket fatal error."},
                 {m_sshChannelEof, "SSH channel EOF."},
                 {m_sshChannelClosed, "SSH channel closed."},
                 {m_sendWouldBlock, "Socket send would block on poll."}};
  for (const auto& result : results)
    if (result.happened) log.LogData(tag, result.text);
}

}  // namespace tolvane
