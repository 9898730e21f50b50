// Ssh: whole commands and shells in one call.
#include <algorithm>

#include "core/call/waiting_frame.h"
#include "core/log/refuse.h"
#include "ssh/client/cls_ssh.h"

namespace tolvane {

bool ClsSsh::QuickCommand(const XString& command, const XString& charset, XString& out, ProgressEvent* events) {
  constexpr MaxWait kMaxWaitForClose = MaxWait::ms(2000);
  WaitingFrame frame(*this, "QuickCommand", events);
  const int32_t number = openSessionChannel(frame.sp, frame.log);
  if (number < 0) return frame.done(false);
  bool ok = sendReqExec(number, command, frame.sp, frame.log);
  if (ok) {
    frame.log.LogInfo("Waiting for EOF...");
    const auto isAtEnd = [](SshChannel& channel, Channel&) { return channel.receivedEof || channel.receivedClose; };
    ok = waitFor(number, isAtEnd, limits(), frame.sp, frame.log);
  }
  if (ok) {
    const auto isClosed = [](SshChannel& channel, Channel&) { return channel.receivedClose; };
    LogNull quiet;
    waitFor(number, isClosed, {kMaxWaitForClose, kMaxWaitForClose}, frame.sp, quiet);
    ok = takeText(number, &SshChannel::data, charset, out, frame.log);
  }
  if (m_isLive && find(number)) channelSendClose(number, frame.sp, frame.log);
  dropChannel(number);
  return frame.done(ok);
}

int32_t ClsSsh::QuickCmdSend(const XString& command, ProgressEvent* events) {
  WaitingFrame frame(*this, "QuickCmdSend", events);
  const int32_t number = openSessionChannel(frame.sp, frame.log);
  if (number < 0) return -1;
  // The server's answer is left to QuickCmdCheck.
  const Ref<SshTransport> transport = m_transport;
  DataBuffer payload;
  SshReadParams params;
  params.m_idleTimeout = {};
  LogNull quiet;
  const bool isSent =
      getExecPayload(command, payload, frame.log) &&
      (transport->sendChannelRequest(uint32_t(number), "exec", payload.view(), true, params, frame.sp, quiet) ||
       !(params.m_disconnected || params.m_channelGone || frame.sp.m_aborted));
  if (!isSent) {
    frame.log.LogError("The command could not be sent.");
    dropChannel(number);
    return -1;
  }
  m_quickCommands.insert(uint32_t(number));
  frame.done(true);
  return number;
}

int32_t ClsSsh::QuickCmdCheck(int32_t maxWaitMs, ProgressEvent* events) {
  WaitingFrame frame(*this, "QuickCmdCheck", events);
  const auto findEnded = [this] {
    const auto ended = std::find_if(m_quickCommands.begin(), m_quickCommands.end(),
                                    [this](uint32_t number) { return isEnded(int32_t(number)); });
    return ended == m_quickCommands.end() ? -1 : int32_t(*ended);
  };
  const auto isOver = [this](SshChannel& channel, Channel&) {
    if (!m_quickCommands.contains(channel.number)) return false;
    return channel.receivedClose || (!channel.answers.empty() && !channel.answers[0]);
  };
  if (m_quickCommands.empty()) {
    frame.log.LogError("No command is running.");
    return -2;
  }
  int32_t number = findEnded();
  if (number < 0) number = waitForAny(isOver, maxWaitMs, frame.sp, frame.log);
  if (number == -1) number = findEnded();  // while others read
  if (!frame.done(number >= 0)) return number;
  m_quickCommands.erase(uint32_t(number));
  return number;
}

int32_t ClsSsh::QuickShell(ProgressEvent* events) {
  WaitingFrame frame(*this, "QuickShell", events);
  const int32_t number = openSessionChannel(frame.sp, frame.log);
  if (number < 0) return -1;
  XString dumb("dumb");
  if (frame.done(sendPty(number, dumb, {80, 24, 0, 0}, frame.sp, frame.log) &&
                 sendRequest(number, "shell", DataBuffer(), true, frame.sp, frame.log)))
    return number;
  if (m_isLive) channelSendClose(number, frame.sp, frame.log);
  dropChannel(number);
  return -1;
}

}  // namespace tolvane
