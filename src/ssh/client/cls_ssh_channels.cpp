// Ssh: opening channels, their requests, and sending.
#include <algorithm>

#include "core/call/waiting_frame.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "crypto/keys/ssh_wire.h"
#include "net/files/remote_name.h"
#include "ssh/client/cls_ssh.h"
#include "ssh/client/terminal_text.h"

namespace tolvane {

// --- Opening --------------------------------------------------------------------------------------------------------

int32_t ClsSsh::openChannel(std::unique_ptr<SshChannel> channel, SocketParams& sp, LogBase& log) {
  constexpr int32_t kSmallestPacket = 1024, kLargestPacket = 131072;
  const LendableLock lendable(*this);
  const CritSecExitor lock(this);
  m_openFailure.code = 0;
  m_openFailure.reason.clear();
  const Ref<SshTransport> transport = getConnected(log);
  if (!transport) return -1;
  if (m_maxPacketSize) channel->maxPacket = uint32_t(std::clamp(*m_maxPacketSize, kSmallestPacket, kLargestPacket));
  channel->mergeExtended = m_stderrToStdout;
  channel->maxExtended = UINT32_MAX;
  const std::string type(channel->type.view());
  SshReadParams params;
  params.m_idleTimeout = limits().silence;
  SshRoad::OpenFailure failure;
  const bool opened = transport->sshTransportOpenChannel(std::move(channel), params, failure, sp, log);
  m_openFailure.code = failure.code;
  m_openFailure.reason.setStringSb(failure.reason);
  if (!opened) {
    if (failure.code != 0) {
      log.LogDataUint32("reasonCode", failure.code);
      log.LogDataSbMax("reason", failure.reason, 1024);
    }
    if (params.m_disconnected) lose(transport.get(), log);
    return -1;
  }
  if (m_transport.get() != transport.get()) {
    transport->releaseChannel(params.m_channelNum);
    log.LogError("The connection was replaced meanwhile.");
    return -1;
  }
  m_channels[params.m_channelNum].type = type;
  return int32_t(params.m_channelNum);
}

int32_t ClsSsh::openSessionChannel(SocketParams& sp, LogBase& log) {
  const int32_t number = openChannel(std::make_unique<SshChannel>(), sp, log);
  if (number >= 0) log.LogInfo("Session channel successfully opened.");
  return number;
}

int32_t ClsSsh::OpenSessionChannel(ProgressEvent* events) {
  WaitingFrame frame(*this, "OpenSessionChannel", events);
  const int32_t number = openSessionChannel(frame.sp, frame.log);
  frame.done(number >= 0);
  return number;
}

int32_t ClsSsh::OpenDirectTcpIpChannel(const XString& host, int32_t port, ProgressEvent* events) {
  WaitingFrame frame(*this, "OpenDirectTcpIpChannel", events);
  frame.log.LogDataX("hostname", host);
  frame.log.LogDataLong("port", port);
  auto channel = std::make_unique<SshChannel>();
  channel->type.setString("direct-tcpip");
  channel->host.setStringSb(host.getUtf8Sb());
  channel->port = uint32_t(port);
  const int32_t number = openChannel(std::move(channel), frame.sp, frame.log);
  if (frame.done(number >= 0)) frame.log.LogInfo("Direct TCP/IP channel successfully opened.");
  return number;
}

int32_t ClsSsh::OpenCustomChannel(const XString& type, ProgressEvent* events) {
  WaitingFrame frame(*this, "OpenCustomChannel", events);
  frame.log.LogDataX("channelType", type);
  auto channel = std::make_unique<SshChannel>();
  channel->type.setStringSb(type.getUtf8Sb());
  const int32_t number = openChannel(std::move(channel), frame.sp, frame.log);
  if (frame.done(number >= 0)) frame.log.LogInfo("Custom channel successfully opened.");
  return number;
}

// --- Requests -------------------------------------------------------------------------------------------------------

static DataBuffer& putString(const XString& text, DataBuffer& out) {
  sshPutString(text.view(), out);
  return out;
}

bool ClsSsh::sendRequest(int32_t number, const char* name, const DataBuffer& payload, bool wantReply, SocketParams& sp,
                         LogBase& log) {
  log.LogDataLong("channel", number);
  const Ref<SshTransport> transport = getConnected(log);
  if (!transport || !isInList(number, "The channel is not open.", log)) return false;
  SshReadParams params;
  params.m_idleTimeout = limits().silence;
  const bool ok = transport->sendChannelRequest(uint32_t(number), name, payload.view(), wantReply, params, sp, log);
  if (!ok && params.m_disconnected) lose(transport.get(), log);
  return ok;
}

bool ClsSsh::getExecPayload(const XString& command, DataBuffer& payload, LogBase& log) {
  DataBuffer bytes;
  return encodeRemoteName(command.view(), uint32_t(XString::codePageOfCharsetX(m_reqExecCharset)), bytes, log) &&
         sshPutString(bytes.view(), payload);
}

bool ClsSsh::sendReqExec(int32_t channel, const XString& command, SocketParams& sp, LogBase& log) {
  const LendableLock lendable(*this);
  const CritSecExitor lock(this);
  DataBuffer payload;
  return getExecPayload(command, payload, log) && sendRequest(channel, "exec", payload, true, sp, log);
}

bool ClsSsh::SendReqExec(int32_t channel, const XString& command, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendReqExec", events);
  return frame.done(sendReqExec(channel, command, frame.sp, frame.log));
}

bool ClsSsh::SendReqShell(int32_t channel, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendReqShell", events);
  return frame.done(sendRequest(channel, "shell", DataBuffer(), true, frame.sp, frame.log));
}

bool ClsSsh::SendReqSubsystem(int32_t channel, const XString& name, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendReqSubsystem", events);
  frame.log.LogDataX("subsystem", name);
  DataBuffer payload;
  return frame.done(sendRequest(channel, "subsystem", putString(name, payload), true, frame.sp, frame.log));
}

bool ClsSsh::SendReqSetEnv(int32_t channel, const XString& name, const XString& value, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendReqSetEnv", events);
  frame.log.LogDataX("name", name);
  DataBuffer payload;
  putString(value, putString(name, payload));
  return frame.done(sendRequest(channel, "env", payload, true, frame.sp, frame.log));
}

bool ClsSsh::sendPty(int32_t channel, const XString& type, const uint32_t (&sizes)[4], SocketParams& sp, LogBase& log) {
  const bool isDumb = type.isEmpty() || type.equalsIgnoreCaseAscii("dumb");
  if (isDumb && m_transport && m_transport->stringPropContains("serverversion", "FlowSsh: WinSSHD")) {
    log.LogInfo("This server needs no terminal.");
    return true;
  }
  DataBuffer payload, modes;
  putString(type, payload);
  for (const uint32_t size : sizes) payload.appendUint32_be(size);
  for (const auto& [mode, value] : m_ttyModes) {
    modes.appendChar(mode);
    modes.appendUint32_be(value);
  }
  modes.appendChar(0);
  sshPutString(modes.view(), payload);
  return sendRequest(channel, "pty-req", payload, true, sp, log);
}

bool ClsSsh::SendReqPty(int32_t channel, const XString& type, int32_t cols, int32_t rows, int32_t pixelWidth,
                        int32_t pixelHeight, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendReqPty", events);
  frame.log.LogDataX("terminalType", type);
  const uint32_t sizes[] = {uint32_t(cols), uint32_t(rows), uint32_t(pixelWidth), uint32_t(pixelHeight)};
  return frame.done(sendPty(channel, type, sizes, frame.sp, frame.log));
}

bool ClsSsh::SendReqX11Forwarding(int32_t channel, bool single, const XString& protocol, const XString& cookie,
                                  int32_t screen, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendReqX11Forwarding", events);
  DataBuffer payload;
  payload.setSecureFlag(true);
  payload.appendChar(single);
  putString(cookie, putString(protocol, payload)).appendUint32_be(uint32_t(screen));
  return frame.done(sendRequest(channel, "x11-req", payload, true, frame.sp, frame.log) ||
                    refuse("Received FAILURE response to X11 forwarding request.", frame.log));
}

bool ClsSsh::SendReqSignal(int32_t channel, const XString& name, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendReqSignal", events);
  frame.log.LogDataX("signal", name);
  std::string_view signal = name.view();
  if (signal.starts_with("SIG")) signal.remove_prefix(3);
  DataBuffer payload;
  sshPutString(signal, payload);
  return frame.done(sendRequest(channel, "signal", payload, false, frame.sp, frame.log));
}

bool ClsSsh::SendReqWindowChange(int32_t channel, int32_t cols, int32_t rows, int32_t pixelWidth, int32_t pixelHeight,
                                 ProgressEvent* events) {
  WaitingFrame frame(*this, "SendReqWindowChange", events);
  if (m_isLive && !isInList(channel, "Channel not found", frame.log)) return frame.done(false);
  DataBuffer payload;
  for (const int32_t size : {cols, rows, pixelWidth, pixelHeight}) payload.appendUint32_be(uint32_t(size));
  return frame.done(sendRequest(channel, "window-change", payload, false, frame.sp, frame.log));
}

bool ClsSsh::SendReqXonXoff(int32_t, bool, ProgressEvent* events) {
  WaitingFrame frame(*this, "SendReqXonXoff", events);
  return frame.done(refuse("Only an SSH server sends this message.", frame.log));
}

// --- Terminal modes (RFC 4254, section 8; RFC 8160) -----------------------------------------------------------------

static int findTtyMode(std::string_view name) {
  static constexpr struct {
    const char* name;
    uint8_t number;
  } modes[] = {
      {"VINTR", 1},           {"VQUIT", 2},          {"VERASE", 3},  {"VKILL", 4},   {"VEOF", 5},     {"VEOL", 6},
      {"VEOL2", 7},           {"VSTART", 8},         {"VSTOP", 9},   {"VSUSP", 10},  {"VDSUSP", 11},  {"VREPRINT", 12},
      {"VWERASE", 13},        {"VLNEXT", 14},        {"VFLUSH", 15}, {"VSWTCH", 16}, {"VSTATUS", 17}, {"VDISCARD", 18},
      {"IGNPAR", 30},         {"PARMRK", 31},        {"INPCK", 32},  {"ISTRIP", 33}, {"INLCR", 34},   {"IGNCR", 35},
      {"ICRNL", 36},          {"IUCLC", 37},         {"IXON", 38},   {"IXANY", 39},  {"IXOFF", 40},   {"IMAXBEL", 41},
      {"IUTF8", 42},          {"ISIG", 50},          {"ICANON", 51}, {"XCASE", 52},  {"ECHO", 53},    {"ECHOE", 54},
      {"ECHOK", 55},          {"ECHONL", 56},        {"NOFLSH", 57}, {"TOSTOP", 58}, {"IEXTEN", 59},  {"ECHOCTL", 60},
      {"ECHOKE", 61},         {"PENDIN", 62},        {"OPOST", 70},  {"OLCUC", 71},  {"ONLCR", 72},   {"OCRNL", 73},
      {"ONOCR", 74},          {"ONLRET", 75},        {"CS7", 90},    {"CS8", 91},    {"PARENB", 92},  {"PARODD", 93},
      {"TTY_OP_ISPEED", 128}, {"TTY_OP_OSPEED", 129}};
  const std::string wanted(name);
  for (const auto& mode : modes) {
    const bool isCharacter = mode.number < 30;  // these may also be named without their V
    if (equalsNoCase(mode.name, wanted.c_str()) || (isCharacter && equalsNoCase(mode.name + 1, wanted.c_str())))
      return mode.number;
  }
  return 0;
}

bool ClsSsh::SetTtyMode(const XString& name, int32_t value) {
  MethodFrame frame(*this, "SetTtyMode");
  frame.log.LogDataX("name", name);
  const int mode = findTtyMode(name.view());
  if (mode == 0) return frame.done(refuse("Not a valid TTY mode name", frame.log));
  m_ttyModes[uint8_t(mode)] = uint32_t(value);
  return frame.done(true);
}

void ClsSsh::ClearTtyModes() {
  MethodFrame frame(*this, "ClearTtyModes");
  frame.quiet();
  m_ttyModes.clear();
}

// --- Sending --------------------------------------------------------------------------------------------------------

bool ClsSsh::channelSendData(int32_t number, const void* data, uint32_t n, SocketParams& sp, LogBase& log) {
  const LendableLock lendable(*this);
  const CritSecExitor lock(this);
  const Ref<SshTransport> transport = getConnected(log);
  if (!transport) return false;
  bool isClosed = isEnded(number);
  if (!isClosed && !isInList(number, "The channel is not open.", log)) return false;
  transport->withChannel(uint32_t(number), [&](SshChannel& channel) { isClosed = channel.receivedClose; });
  if (isClosed) return refuse("Already received CLOSE on this channel.", log);
  SshReadParams params;
  params.m_idleTimeout = limits().silence;
  const bool ok = transport->sendChannelData(uint32_t(number), data, n, params, sp, log);
  if (!ok && params.m_disconnected) lose(transport.get(), log);
  return ok;
}

bool ClsSsh::ChannelSendData(int32_t channel, const DataBuffer& bytes, ProgressEvent* events) {
  WaitingFrame frame(*this, "ChannelSendData", events);
  frame.log.LogDataLong("channel", channel);
  DataBuffer copy;  // the script may change its bytes during a wait
  return frame.done(copy.copyFrom(bytes) &&
                    channelSendData(channel, copy.getData(), copy.getSize(), frame.sp, frame.log));
}

bool ClsSsh::ChannelSendString(int32_t channel, const XString& text, const XString& charset, ProgressEvent* events) {
  WaitingFrame frame(*this, "ChannelSendString", events);
  frame.log.LogDataLong("channel", channel);
  XBurnAfterUsing copy;  // it may well be a password
  copy.copyFromX(text);
  if (m_caretControl) replaceCarets(copy.getUtf8Sb_rw());
  DataBuffer bytes;
  bytes.setSecureFlag(true);
  return frame.done(convertStringToCharsetName(charset, copy, bytes, frame.log) &&
                    channelSendData(channel, bytes.getData(), bytes.getSize(), frame.sp, frame.log));
}

bool ClsSsh::ChannelSendEof(int32_t channel, ProgressEvent* events) {
  WaitingFrame frame(*this, "ChannelSendEof", events);
  frame.log.LogDataLong("channel", channel);
  const Ref<SshTransport> transport = getConnected(frame.log);
  return frame.done(transport && isInList(channel, "The channel is not open.", frame.log) &&
                    transport->sendChannelEof(uint32_t(channel), frame.sp, frame.log));
}

bool ClsSsh::channelSendClose(int32_t number, SocketParams& sp, LogBase& log) {
  const LendableLock lendable(*this);
  const CritSecExitor lock(this);
  const Ref<SshTransport> transport = getConnected(log);
  if (!transport) return false;
  bool isClosed = isEnded(number);
  if (!isClosed && !isInList(number, "The channel is not open.", log)) return false;
  transport->withChannel(uint32_t(number), [&](SshChannel& channel) { isClosed = channel.sentClose; });
  if (!isClosed) return transport->sendChannelClose(uint32_t(number), sp, log);
  log.LogInfo("This channel is already closed.");
  return true;
}

bool ClsSsh::ChannelSendClose(int32_t channel, ProgressEvent* events) {
  WaitingFrame frame(*this, "ChannelSendClose", events);
  frame.log.LogDataLong("channel", channel);
  return frame.done(channelSendClose(channel, frame.sp, frame.log));
}

}  // namespace tolvane
