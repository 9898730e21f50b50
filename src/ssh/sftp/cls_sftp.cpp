// Properties, and what every call begins and ends with.
#include "ssh/sftp/cls_sftp.h"

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "net/socket/tolvane_socket.h"
#include "ssh/sftp/cls_sftp_frame.h"

namespace tolvane {

// Holds the state that the calls of an SFTP object share: the transport, the channel number, the
// login flag and the client that works over them. SftpFrame begins a call, hands the current
// settings to the client and refuses work without a connection or an open channel. When a call has
// failed or was aborted, afterFailure and endAfterAbort take down as much of that state as is
// lost. Properties that touch the transport do so under the object's lock, and some pass a new
// value on to a live connection at once.
ClsSFtp::ClsSFtp() = default;
ClsSFtp* ClsSFtp::createNew() { return new (std::nothrow) ClsSFtp; }
ClsSFtp::~ClsSFtp() { m_client.end(); }

void ClsSFtp::releaseResources() {
  const CritSecExitor lock(this);
  m_client.end();
  m_client.clearCache();
  m_sshTransport = {};
  m_channelNum = kNoSshChannel;
  m_isAuthenticated = false;
}

// --- Frames ---------------------------------------------------------------------------------------------------------

SftpFrame::SftpFrame(ClsSFtp& sftp, const char* method, ProgressEvent* events)
    : CommandFrame(sftp, method, events), m_sftp(sftp) {
  if (!begun()) return;
  sftp.beginCall();
  // The identifier outlives its connection, so without this check the log would name the server of
  // an earlier one.
  if (sftp.m_sshTransport) log.LogDataX("SshVersion", sftp.m_serverIdentifier);
  log.LogDataUint32("SftpVersion", sftp.m_client.version());
}

// Looks only at whether a transport is held, not at whether its socket still lives. It is
// afterFailure that lets go of a dead one.
bool SftpFrame::connected() {
  if (!begun()) return false;
  if (m_sftp.m_sshTransport) return true;
  quiet();
  return refuse("Must first connect to the SSH server.", log);
}

bool SftpFrame::ready() {
  if (!connected()) return false;
  if (m_sftp.m_client.isReady()) return true;
  quiet();
  log.LogError("Must first have an open SFTP channel (by calling InitializeSftp).");
  log.LogError("The InitializeSftp method must first be called successfully.");
  return refuse("If InitializeSftp was called, make sure it returns a success status.", log);
}

// The client converts a path to the bytes that the server expects. A handle is taken without that
// conversion and must be one that the client finds.
bool SftpFrame::ready(const XString& path, std::string& bytes, bool isHandle) {
  if (!ready()) return false;
  if (!isHandle) return m_sftp.m_client.toServer(path.view(), bytes, log) || done(false);
  bytes = path.view();
  return m_sftp.m_client.findHandle(bytes) || done(refuse("Invalid handle.", log));
}

// Runs at the start of each call, so a changed option or timeout reaches the client with the next
// call.
void ClsSFtp::beginCall() {
  m_client.settings.sendAhead = !hasUncommonOption("NoUploadPreSend");
  m_client.stream().setMaxSilence(m_idleTimeout);
}

void ClsSFtp::afterFailure(LogBase& log) {
  if (!m_sshTransport) return;
  if (m_sshTransport->isConnected(log)) {
    // Connection and channel both stand: only the operation itself failed, so the session is kept.
    if (m_client.isReady() && m_sshTransport->isChannelOpen(m_channelNum)) return;
    // Must come before the number is reset below. A number here means that a channel had been
    // given, and get_IsConnected then says false although the connection stands.
    m_hasLostSession = m_channelNum != kNoSshChannel;
    m_client.end();
    m_channelNum = kNoSshChannel;
    return;
  }
  // Code and reason are read from the transport, so this must happen before dropTransport lets go
  // of it.
  m_disconnectCode = m_sshTransport->lastDisconnectCode();
  if (m_disconnectCode != 0) {
    StringBuffer reason;
    m_sshTransport->getStringProp("lastdisconnectreason", reason);
    m_disconnectReason.setFromSbUtf8(reason);
    log.LogError("Received SSH disconnect.");
    log.LogDataUint32("disconnectCode", m_disconnectCode);
    log.LogDataSb("disconnectReason", reason);
  } else {
    log.LogError("Socket connection lost, channel closed.");
  }
  dropTransport();
}

// Ends the whole connection, not just the SFTP channel, so the login is gone, too.
void ClsSFtp::endAfterAbort(bool isUpload, LogBase& log) {
  if (!m_sshTransport) return;
  if (isUpload) log.LogInfo("The upload was aborted by an application callback.");
  log.LogInfo("disconnecting..");
  log.LogInfo("The application must reconnect and re-authenticate after aborting.");
  closeTransport(log);
}

void ClsSFtp::dropTransport() {
  m_client.end();
  m_channelNum = kNoSshChannel;
  m_isAuthenticated = m_hasLostSession = false;
  if (!m_sshTransport) return;
  // The log belongs to the transport. The copy lets get_SessionLog answer after the connection is
  // gone.
  m_savedSessionLog.clear();
  m_sshTransport->getSessionLog(m_savedSessionLog);
  m_sshTransport = {};
}

void ClsSFtp::closeTransport(LogBase& log) {
  // This second reference keeps the transport alive while dropTransport clears the member;
  // otherwise nothing would be left to close. The log is saved before closing, so it lacks
  // whatever closing adds.
  const Ref<SshTransport> transport = m_sshTransport;
  dropTransport();
  if (transport) transport->closeConnection(log);
}

// --- Properties -----------------------------------------------------------------------------------------------------

void ClsSFtp::get_AccumulateBuffer(DataBuffer& out) {
  const CritSecExitor lock(this);
  out.copyFrom(m_accumulateBuffer);
}

void ClsSFtp::get_FilenameCharset(XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(m_client.filenameCharset());
}

void ClsSFtp::put_FilenameCharset(const XString& name) {
  const CritSecExitor lock(this);
  m_client.setFilenameCharset(name);
}

void ClsSFtp::get_HostKeyAlg(XString& out) { out.setFromUtf8(read(m_preferRsa) ? "RSA" : "DSS"); }

void ClsSFtp::put_HostKeyAlg(const XString& name) {
  const CritSecExitor lock(this);
  // Any name that contains "rsa", in any case, chooses RSA; all others, even an empty one, choose
  // DSS.
  m_preferRsa = findNoCase(name.view(), "rsa") != std::string_view::npos;
  if (m_sshTransport) m_sshTransport->setPreferRsa(m_preferRsa);
}

void ClsSFtp::get_HostKeyFingerprint(XString& out) {
  const CritSecExitor lock(this);
  StringBuffer text;
  if (m_sshTransport) m_sshTransport->getStringProp("hostkeyfingerprint", text);
  out.setFromSbUtf8(text);
}

void ClsSFtp::put_IdleTimeoutMs(int32_t ms) {
  const CritSecExitor lock(this);
  m_idleTimeout = MaxWait::ofScript(ms);
  // The transport learns the new limit now, the client's stream only in the next beginCall.
  if (m_sshTransport) m_sshTransport->setIdleTimeout(m_idleTimeout);
}

// A connection on which InitializeSftp has not run yet counts as connected. Once the client is
// ready, its channel must be open as well.
bool ClsSFtp::get_IsConnected() {
  const CritSecExitor lock(this);
  LogNull quiet;
  const Ref<SshTransport> transport = m_sshTransport;
  if (!transport || !transport->isConnected(quiet)) return false;
  // The SFTP session can end alone. Then nothing works until the next InitializeSftp.
  return !m_hasLostSession && (!m_client.isReady() || transport->isChannelOpen(m_channelNum));
}

void ClsSFtp::put_KeepSessionLog(bool on) {
  const CritSecExitor lock(this);
  m_keepSessionLog = on;
  if (m_sshTransport) m_sshTransport->setKeepSessionLog(on);
}

void ClsSFtp::get_SessionLog(XString& out) {
  const CritSecExitor lock(this);
  StringBuffer text;
  if (m_sshTransport) m_sshTransport->getSessionLog(text);
  out.setFromSbUtf8(m_sshTransport ? text : m_savedSessionLog);
}

void ClsSFtp::put_MaxPacketSize(int32_t bytes) {
  const CritSecExitor lock(this);
  // Ignored while a session is open. Smaller values are raised: 100 becomes 256.
  if (!m_client.isReady()) m_maxPacketSize = std::max(bytes, 256);
}

int32_t ClsSFtp::get_ProtocolVersion() {
  const CritSecExitor lock(this);
  return int32_t(m_client.version());
}

void ClsSFtp::put_UploadChunkSize(int32_t bytes) {
  // Values out of range, such as 0 or 1000000, leave the old size in place.
  if (bytes >= 1 && bytes <= 999999) write(m_client.settings.uploadChunkSize, uint32_t(bytes));
}

int32_t ClsSFtp::get_XferByteCount() {
  const uint64_t count = read(m_client.xferByteCount);
  // Counts from 2147483648 on come out negative: 3000000000 gives -1294967296. Above 32 bits it is
  // -1.
  return count > UINT32_MAX ? -1 : int32_t(uint32_t(count));
}

void ClsSFtp::put_SoRcvBuf(int32_t bytes) {
  const CritSecExitor lock(this);
  _clsTcp::put_SoRcvBuf(bytes);
  LogNull quiet;
  const auto socket = m_sshTransport ? m_sshTransport->getUnderlyingSocket() : nullptr;
  // Passes on what the base class has stored, not the argument, so the base call must come first.
  if (socket) socket->setRecvBufferSize(m_soRcvBuf, quiet);
}

void ClsSFtp::put_SoSndBuf(int32_t bytes) {
  const CritSecExitor lock(this);
  _clsTcp::put_SoSndBuf(bytes);
  LogNull quiet;
  const auto socket = m_sshTransport ? m_sshTransport->getUnderlyingSocket() : nullptr;
  if (socket) socket->setSendBufferSize(m_soSndBuf, quiet);
}

void ClsSFtp::put_BandwidthThrottleUp(int32_t bytesPerSecond) {
  const CritSecExitor lock(this);
  _clsTcp::put_BandwidthThrottleUp(bytesPerSecond);
  const auto socket = m_sshTransport ? m_sshTransport->getUnderlyingSocket() : nullptr;
  if (socket) socket->setBandwidthThrottleUp(m_bandwidthThrottleUp);
}

void ClsSFtp::put_BandwidthThrottleDown(int32_t bytesPerSecond) {
  const CritSecExitor lock(this);
  _clsTcp::put_BandwidthThrottleDown(bytesPerSecond);
  const auto socket = m_sshTransport ? m_sshTransport->getUnderlyingSocket() : nullptr;
  if (socket) socket->setBandwidthThrottleDown(m_bandwidthThrottleDown);
}

bool ClsSFtp::Add64(const XString& a, const XString& b, XString& out) {
  const int64_t first = strtoll(a.getUtf8(), nullptr, 10), second = strtoll(b.getUtf8(), nullptr, 10);
  int64_t sum = 0;
  // A sum beyond 64 bits gives false and leaves the output alone, as with 9223372036854775807 and
  // 1.
  return !__builtin_add_overflow(first, second, &sum) && out.appendInt64(sum);
}

void ClsSFtp::ClearAccumulateBuffer() {
  const CritSecExitor lock(this);
  m_accumulateBuffer.clear();
}

void ClsSFtp::ClearCache() {
  MethodFrame frame(*this, "ClearCache");
  frame.quiet();
  m_client.clearCache();
}

void ClsSFtp::ClearSessionLog() {
  const CritSecExitor lock(this);
  // Both logs are emptied, or the saved one would show up again once the transport is gone by way
  // of releaseResources.
  m_savedSessionLog.clear();
  if (m_sshTransport) m_sshTransport->clearSessionLog();
}

}  // namespace tolvane
