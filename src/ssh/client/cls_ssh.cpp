#include "ssh/client/cls_ssh.h"

#include <algorithm>

#include "core/call/waiting_frame.h"
#include "core/log/refuse.h"
#include "core/object/threads.h"
#include "net/socket/tolvane_socket.h"
#include "ssh/client/cls_ssh_connect.h"

namespace tolvane {

constexpr uint8_t kTtyErase = 3;

ClsSsh::ClsSsh() {
  m_tcpNoDelay = true;
  m_clientIdentifier.setFromUtf8("SSH-2.0-PuTTY_Release_0.70");
  m_reqExecCharset.setFromUtf8("ANSI");
  m_ttyModes[kTtyErase] = 127;
}

ClsSsh* ClsSsh::createNew() { return new (std::nothrow) ClsSsh; }

// Each channel has a line of its own for what goes out, and one for what comes. Signals overtake the data. A connect ends
// the connection before, and all that waits for it.
TaskPlan ClsSsh::planTask(std::string_view method, int32_t channel) {
  if (method.starts_with("Connect")) return {this, WorkPlace::kOpening};
  if (method.starts_with("Authenticate") || method.ends_with("KeyboardAuth")) return {this, WorkPlace::kAlone};
  const bool isForChannel = method.starts_with("Channel") || method.starts_with("SendReq");
  if (!isForChannel || method == "SendReqSignal" || method == "SendReqWindowChange") return {this, WorkPlace::kBeside};
  return {this, 2 * int64_t{uint32_t(channel)} + (method.find("Send") == method.npos ? 3 : 2)};
}
ClsSsh::~ClsSsh() = default;

void ClsSsh::releaseResources() {
  endWaits();
  const CritSecExitor lock(this);
  forgetConnection();
}

// --- Properties -----------------------------------------------------------------------------------------------------

void ClsSsh::get_ChannelOpenFailReason(XString& out) {
  const CritSecExitor lock(this);
  out.setFromSbUtf8(m_openFailure.reason);
}

int32_t ClsSsh::get_DisconnectCode() {
  const CritSecExitor lock(this);
  return int32_t(m_transport ? m_transport->lastDisconnectCode() : m_disconnectCode);
}

void ClsSsh::get_DisconnectReason(XString& out) {
  const CritSecExitor lock(this);
  if (m_transport) m_transport->getStringProp("lastdisconnectreason", m_disconnectReason);
  out.setFromSbUtf8(m_disconnectReason);
}

void ClsSsh::get_SessionLog(XString& out) {
  const CritSecExitor lock(this);
  if (m_transport) m_transport->getSessionLog(m_sessionLog);
  out.setFromSbUtf8(m_sessionLog);
}

void ClsSsh::get_HostKeyAlg(XString& out) { out.setFromUtf8(read(m_preferRsa) ? "RSA" : "DSS"); }

void ClsSsh::put_HostKeyAlg(const XString& name) {
  const CritSecExitor lock(this);
  m_preferRsa = name.containsSubstringNoCaseUtf8("RSA");
  if (m_transport) m_transport->setPreferRsa(m_preferRsa);
}

void ClsSsh::get_HostKeyFingerprint(XString& out) {
  const CritSecExitor lock(this);
  LogNull log;
  StringBuffer text;
  if (const Ref<SshTransport> transport = getSshTransport()) transport->getStringProp("hostkeyfingerprint", text);
  out.setFromSbUtf8(text);
}

void ClsSsh::put_IdleTimeoutMs(int32_t ms) {
  const CritSecExitor lock(this);
  m_idleTimeout = MaxWait::ofScript(ms);
  if (m_transport) m_transport->setIdleTimeout(m_idleTimeout);
}

void ClsSsh::put_ReadTimeoutMs(int32_t ms) {
  const CritSecExitor lock(this);
  m_readTimeout = MaxWait::ofScript(ms);
  if (m_transport) m_transport->setReadTimeout(m_readTimeout);
}

bool ClsSsh::get_IsConnected() { return bool(getSshTransport()); }

void ClsSsh::put_KeepSessionLog(bool on) {
  const CritSecExitor lock(this);
  m_keepSessionLog = on;
  if (m_transport) m_transport->setKeepSessionLog(on);
}

int32_t ClsSsh::get_NumOpenChannels() {
  const CritSecExitor lock(this);
  return int32_t(m_channels.size());
}

void ClsSsh::put_StderrToStdout(bool on) {
  const CritSecExitor lock(this);
  m_stderrToStdout = on;
  for (const auto& [number, own] : m_channels)
    m_transport->withChannel(number, [on](SshChannel& channel) { channel.mergeExtended = on; });
}

void ClsSsh::put_SoRcvBuf(int32_t bytes) {
  const CritSecExitor lock(this);
  _clsTcp::put_SoRcvBuf(bytes);
  const auto socket = m_isLive ? m_transport->getUnderlyingSocket() : nullptr;
  if (socket) socket->setRecvBufferSize(m_soRcvBuf, m_log);
}

void ClsSsh::put_SoSndBuf(int32_t bytes) {
  const CritSecExitor lock(this);
  _clsTcp::put_SoSndBuf(bytes);
  const auto socket = m_isLive ? m_transport->getUnderlyingSocket() : nullptr;
  if (socket) socket->setSendBufferSize(m_soSndBuf, m_log);
}

// --- The connection -------------------------------------------------------------------------------------------------

// For channels, whatever others that share the transport have set there.
ClsSsh::Limits ClsSsh::limits() { return {m_idleTimeout, m_readTimeout}; }

// Looking at the connection may wait, and lends only the locks of the calling object.
Ref<SshTransport> ClsSsh::getSshTransport() {
  Ref<SshTransport> transport;
  {
    const CritSecExitor lock(this);
    if (m_isLive) transport = m_transport;
  }
  LogNull log;
  return transport && transport->isConnected(log) ? transport : Ref<SshTransport>();
}

Ref<SshTransport> ClsSsh::getConnected(LogBase& log) {
  if (!m_isLive) {
    log.LogError("Must first connect to the SSH server.");
    return {};
  }
  const Ref<SshTransport> transport = m_transport;
  if (transport->isConnected(log)) return transport;
  lose(transport.get(), log);
  return {};
}

// What has come for the channels can still be taken.
void ClsSsh::lose(SshTransport* transport, LogBase& log) {
  log.LogError("No longer connected to the SSH server.");
  if (m_transport.get() == transport) m_isLive = false;
}

void ClsSsh::forgetConnection() {
  if (m_transport) {
    m_disconnectCode = m_transport->lastDisconnectCode();
    m_transport->getStringProp("lastdisconnectreason", m_disconnectReason);
    m_transport->getSessionLog(m_sessionLog);
  }
  m_isLive = false;
  m_transport = {};
  m_channels.clear();
  m_quickCommands.clear();
}

bool ClsSsh::connect(const OpenConnection& open, LogBase& log) {
  forgetConnection();
  m_ended.clear();
  m_userAuthBanner.clear();
  const Ref<SshTransport> transport = m_transport = SshTransport::createNew();
  transport->setCompression(m_compression);
  transport->setPreferRsa(m_preferRsa);
  transport->setOldGexRequest(hasUncommonOption("KEX_DH_GEX_REQUEST_OLD"));
  transport->setIdleTimeout(m_idleTimeout);
  transport->setReadTimeout(m_readTimeout);
  transport->setKeepSessionLog(m_keepSessionLog);
  transport->setStringProp("forcecipher", m_forceCipher.view());
  transport->setStringProp("clientversion", m_clientIdentifier.view());
  const bool connected = open(*transport);
  if (m_transport.get() != transport.get()) return refuse("Another connect or disconnect came in between.", log);
  StringBuffer line;
  transport->getStringProp("serverversion", line);
  m_serverIdentifier.setFromSbUtf8(line);
  m_compression = transport->getCompression();
  m_preferRsa = transport->getPreferRsa();
  m_isLive = connected;
  if (!connected) return false;
  logServerVersion(log);
  transport->logAlgorithms(log);
  transport->logSocketOptions(log);
  return true;
}

bool ClsSsh::Connect(const XString& host, int32_t port, ProgressEvent* events) {
  endWaits();
  WaitingFrame frame(*this, "Connect_Ssh", events);
  const auto open = [&](SshTransport& transport) {
    return connectSsh(transport, host, port, *this, frame.sp, frame.log);
  };
  return frame.done(connect(open, frame.log));
}

bool ClsSsh::ConnectThroughSsh(ClsSsh* ssh, const XString& host, int32_t port, ProgressEvent* events) {
  endWaits();
  WaitingFrame frame(*this, "ConnectThroughSsh_Ssh", events);
  if (ssh == this) return frame.done(refuse("An SSH connection cannot run through itself.", frame.log));
  const auto open = [&](SshTransport& transport) {
    return connectSshThrough(transport, ssh, host, port, *this, frame.sp, frame.log);
  };
  return frame.done(connect(open, frame.log));
}

void ClsSsh::Disconnect() {
  endWaits();
  WaitingFrame frame(*this, "Disconnect", nullptr);
  frame.quiet();
  const Ref<SshTransport> transport = m_transport;
  if (transport && m_isLive) transport->sendDisconnect(frame.sp, frame.log);
  if (transport.get() == m_transport.get()) forgetConnection();
  if (transport) transport->closeConnection(frame.log);
}

bool ClsSsh::CheckConnection() {
  MethodFrame frame(*this, "CheckConnection");
  return frame.done(bool(getConnected(frame.log)));
}

bool ClsSsh::SendIgnore(ProgressEvent* events) {
  WaitingFrame frame(*this, "SendIgnore", events);
  const Ref<SshTransport> transport = getConnected(frame.log);
  return frame.done(transport && transport->sendIgnore(frame.sp, frame.log));
}

bool ClsSsh::ReKey(ProgressEvent* events) {
  WaitingFrame frame(*this, "ReKey", events);
  const Ref<SshTransport> transport = getConnected(frame.log);
  return frame.done(transport && transport->reKey(frame.sp, frame.log));
}

void ClsSsh::logServerVersion(LogBase& log) {
  const CritSecExitor lock(this);
  if (m_transport) {
    StringBuffer line;
    m_transport->getStringProp("serverversion", line);
    log.LogDataSb("serverVersion", line);
  } else {
    log.LogError("No SSH connection.");
  }
}

// --- Logins ---------------------------------------------------------------------------------------------------------

bool ClsSsh::logIn(const SshLogin& login, SocketParams& sp, LogBase& log) {
  m_authFailReason = kAuthNotConnected;
  m_passwordChangeRequested = false;
  const Ref<SshTransport> transport = getConnected(log);
  if (!transport) return false;
  int32_t reason;
  const bool ok = login.run(*transport, reason, sp, log);
  m_authFailReason = reason;
  m_passwordChangeRequested = reason == kAuthPasswordChange;
  return endLogin(ok, *transport, log);
}

bool ClsSsh::endLogin(bool ok, SshTransport& transport, LogBase& log) {
  StringBuffer banner;
  transport.getStringProp("banner", banner);
  if (!banner.isEmpty()) m_userAuthBanner.setFromSbUtf8(banner);  // servers send it once, with the first attempt
  if (!ok && !transport.isConnected(log)) lose(&transport, log);
  return ok;
}

bool ClsSsh::AuthenticatePw(const XString& login, const XString& password, ProgressEvent* events) {
  WaitingFrame frame(*this, "AuthenticatePw", events);
  return frame.done(logIn(SshLogin(login, &password), frame.sp, frame.log));
}

bool ClsSsh::AuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events) {
  WaitingFrame frame(*this, "AuthenticatePk", events);
  SshLogin with(login);
  with.setKey(key, frame.log);
  return frame.done(logIn(with, frame.sp, frame.log));
}

bool ClsSsh::AuthenticatePwPk(const XString& login, const XString& password, ClsSshKey* key, ProgressEvent* events) {
  WaitingFrame frame(*this, "AuthenticatePwPk", events);
  SshLogin with(login, &password);
  with.setKey(key, frame.log);
  return frame.done(logIn(with, frame.sp, frame.log));
}

bool ClsSsh::AuthenticateSecPw(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events) {
  WaitingFrame frame(*this, "AuthenticateSecPw", events);
  return frame.done(logIn(SshLogin(login, password, frame.log), frame.sp, frame.log));
}

bool ClsSsh::AuthenticateSecPwPk(ClsSecureString* login, ClsSecureString* password, ClsSshKey* key,
                                 ProgressEvent* events) {
  WaitingFrame frame(*this, "AuthenticateSecPwPk", events);
  SshLogin with(login, password, frame.log);
  with.setKey(key, frame.log);
  return frame.done(logIn(with, frame.sp, frame.log));
}

// In steps.

bool ClsSsh::goOnWithKeyboard(bool ok, const SshPrompts& prompts, SshTransport& transport, XString& out, LogBase& log) {
  m_numPrompts = prompts.prompts.size();
  if (!endLogin(ok, transport, log)) return false;
  if (!prompts.prompts.empty()) {
    StringBuffer xml("<userauth>");
    appendXmlElement("name", prompts.name, xml);
    appendXmlElement("instruction", prompts.instruction, xml);
    for (const SshPrompts::Prompt& prompt : prompts.prompts)
      appendXmlElement("prompt", prompt.text, xml, prompt.echo ? " echo=\"true\"" : " echo=\"false\"");
    xml.append("</userauth>");
    return out.setFromSbUtf8(xml);
  }
  return out.setFromUtf8("<userauth result=\"success\"/>");
}

bool ClsSsh::StartKeyboardAuth(const XString& login, XString& out, ProgressEvent* events) {
  WaitingFrame frame(*this, "StartKeyboardAuth", events);
  m_authFailReason = kAuthNotConnected;
  const Ref<SshTransport> transport = getConnected(frame.log);
  if (!transport) return frame.done(false);
  SshPrompts prompts;
  int32_t reason;
  const bool ok = transport->startKeyboardAuth(login.view(), prompts, reason, frame.sp, frame.log);
  m_authFailReason = reason;
  return frame.done(goOnWithKeyboard(ok, prompts, *transport, out, frame.log));
}

bool ClsSsh::ContinueKeyboardAuth(const XString& response, XString& out, ProgressEvent* events) {
  WaitingFrame frame(*this, "ContinueKeyboardAuth", events);
  m_authFailReason = kAuthNotConnected;
  const Ref<SshTransport> transport = getConnected(frame.log);
  if (!transport) return frame.done(false);
  std::vector<std::string_view> answers(std::max<size_t>(m_numPrompts, 1));
  std::string_view rest = response.view();
  for (std::string_view& answer : answers) {  // the last one may have several lines
    const size_t end = &answer == &answers.back() ? rest.size() : std::min(rest.find('\n'), rest.size());
    answer = rest.substr(0, end);
    if (end < rest.size() && answer.ends_with('\r')) answer.remove_suffix(1);
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  SshPrompts prompts;
  int32_t reason;
  const bool ok = transport->continueKeyboardAuth(answers, prompts, reason, frame.sp, frame.log);
  m_authFailReason = reason;
  return frame.done(goOnWithKeyboard(ok, prompts, *transport, out, frame.log));
}

}  // namespace tolvane
