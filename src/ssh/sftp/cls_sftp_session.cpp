// Connecting, logging in, and the SFTP session.
#include "core/call/set_for_now.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "net/socket/socket_wait.h"
#include "net/socket/tolvane_socket.h"
#include "ssh/client/cls_ssh.h"
#include "ssh/client/cls_ssh_connect.h"
#include "ssh/sftp/cls_sftp_frame.h"
#include "ssh/sftp/sftp_channel.h"

namespace tolvane {

// --- Connecting -----------------------------------------------------------------------------------------------------

static void removeScheme(const XString& hostname, XString& out) {
  std::string name(trimmedView(hostname.view()));
  if (beginsNoCase(name, "sftp://")) name.erase(0, 7);
  if (const size_t at = name.find("ftp://"); at != name.npos) name.erase(at, 6);
  out.setFromUtf8(name.c_str());
}

bool ClsSFtp::connect(ClsSsh* outer, const XString& hostname, int32_t port, SocketParams& sp, LogBase& log) {
  if (port == 21) {
    const LogContextExitor warning(log, "warning");
    log.LogError("SFTP is a subsystem of SSH and requires connecting to an SSH server.");
    log.LogError("Connecting to an FTP server is incorrect.");
    log.LogError("The FTP protocol is unrelated to SSH.");
  }
  dropTransport();
  m_serverIdentifier.clear();
  m_client.isCoZServer = false;
  m_initializeFailCode = m_disconnectCode = 0;
  m_initializeFailReason.clear();
  m_disconnectReason.clear();
  XString host;
  removeScheme(hostname, host);
  const Ref<SshTransport> transport = SshTransport::createNew();
  transport->setCompression(m_enableCompression);
  transport->setPreferRsa(m_preferRsa);
  transport->setKeepSessionLog(m_keepSessionLog);
  transport->setIdleTimeout(m_idleTimeout);
  transport->setOldGexRequest(hasUncommonOption("KEX_DH_GEX_REQUEST_OLD"));
  transport->setStringProp("forcecipher", m_forceCipher.view());
  transport->setStringProp("clientversion", m_clientIdentifier.view());
  const bool ok = outer ? connectSshThrough(*transport, outer, host, port, *this, sp, log)
                        : connectSsh(*transport, host, port, *this, sp, log);
  m_sshTransport = transport;
  if (!ok) {
    dropTransport();
    return false;
  }
  m_enableCompression = transport->getCompression();
  m_preferRsa = transport->getPreferRsa();
  StringBuffer line;
  transport->getStringProp("serverversion", line);
  m_serverIdentifier.setFromSbUtf8(line);
  transport->logSocketOptions(log);
  return true;
}

// Servers that sometimes sign their key exchange wrongly.
static bool mayWorkNextTime(LogBase& log) {
  StringBuffer text;
  log.getText(text);
  return (text.containsSubstring("Mocana SSH") && text.containsSubstring("Invalid PKCS v1.5 PS separator")) ||
         (text.containsSubstring("mod_sftp") && text.containsSubstring("Invalid r/s in DSA signature validation"));
}

bool ClsSFtp::Connect(const XString& hostname, int32_t port, ProgressEvent* events) {
  SftpFrame frame(*this, "Connect_SFtp", events);
  if (!frame.begun()) return frame.done(false);
  bool ok = connect(nullptr, hostname, port, frame.sp, frame.log);
  for (int i = 0; i < 3 && !ok && !frame.sp.m_aborted && mayWorkNextTime(frame.log); i++) {
    if (!sleepUnlessAborted(MaxWait::ms(500), frame.sp, frame.log)) break;
    ok = connect(nullptr, hostname, port, frame.sp, frame.log);
  }
  return frame.done(ok);
}

bool ClsSFtp::ConnectThroughSsh(ClsSsh* ssh, const XString& hostname, int32_t port, ProgressEvent* events) {
  SftpFrame frame(*this, "Connect_SFtp", events);
  if (!frame.begun() || !checkObjectArg(ssh, frame.log)) return frame.done(false);
  // Never directly instead, past the server that the script wants to go through.
  if (!ssh->getSshTransport()) return frame.done(refuse("Must first connect to the SSH server.", frame.log));
  return frame.done(connect(ssh, hostname, port, frame.sp, frame.log));
}

void ClsSFtp::Disconnect() {
  endWaits();
  SftpFrame frame(*this, "Disconnect", nullptr);
  frame.quiet();
  const Ref<SshTransport> transport = m_sshTransport;
  if (!transport) return;
  if (!frame.begun()) return transport->closeConnection(frame.log);  // the call that is in the way ends with it
  transport->sendDisconnect(frame.sp, frame.log);
  closeTransport(frame.log);
}

bool ClsSFtp::SendIgnore(ProgressEvent* events) {
  SftpFrame frame(*this, "SendIgnore", events);
  if (!frame.connected()) {
    m_authFailReason = kAuthNotConnected;
    return false;
  }
  const Ref<SshTransport> transport = m_sshTransport;
  return frame.done(transport->sendIgnore(frame.sp, frame.log));
}

// --- Logins ---------------------------------------------------------------------------------------------------------

bool ClsSFtp::authenticate(const SshLogin& login, SftpFrame& frame) {
  m_passwordChangeRequested = false;
  if (!frame.connected()) {
    m_authFailReason = kAuthNotConnected;
    return false;
  }
  if (m_isAuthenticated) {
    m_authFailReason = kAuthAlready;
    return frame.done(refuse("Already authenticated.", frame.log));
  }
  const Ref<SshTransport> transport = m_sshTransport;
  int32_t reason = 0;
  m_isAuthenticated = login.run(*transport, reason, frame.sp, frame.log);
  m_authFailReason = reason;
  m_passwordChangeRequested = reason == kAuthPasswordChange;
  return frame.done(m_isAuthenticated);
}

bool ClsSFtp::AuthenticatePw(const XString& login, const XString& password, ProgressEvent* events) {
  SftpFrame frame(*this, "AuthenticatePw", events);
  return authenticate(SshLogin(login, &password), frame);
}

bool ClsSFtp::AuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events) {
  SftpFrame frame(*this, "AuthenticatePk", events);
  SshLogin with(login);
  with.setKey(key, frame.log);
  return authenticate(with, frame);
}

bool ClsSFtp::AuthenticatePwPk(const XString& login, const XString& password, ClsSshKey* key, ProgressEvent* events) {
  SftpFrame frame(*this, "AuthenticatePwPk", events);
  SshLogin with(login, &password);
  with.setKey(key, frame.log);
  return authenticate(with, frame);
}

bool ClsSFtp::AuthenticateSecPw(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events) {
  SftpFrame frame(*this, "AuthenticateSecPw", events);
  return authenticate(SshLogin(login, password, frame.log), frame);
}

bool ClsSFtp::AuthenticateSecPwPk(ClsSecureString* login, ClsSecureString* password, ClsSshKey* key,
                                  ProgressEvent* events) {
  SftpFrame frame(*this, "AuthenticateSecPwPk", events);
  SshLogin with(login, password, frame.log);
  with.setKey(key, frame.log);
  return authenticate(with, frame);
}

// --- The SFTP session -----------------------------------------------------------------------------------------------

bool ClsSFtp::initialize(SocketParams& sp, LogBase& log) {
  log.LogDataX("sshServerVersion", m_serverIdentifier);
  if (!m_isAuthenticated) {
    return refuse(
        "Not yet authenticated.  Call AuthenticatePw or AuthenticatePk prior to calling InitialilzeSftp.  Make sure "
        "the authenticate method returns a success status.",
        log);
  }
  m_hasLostSession = false;
  if (m_client.isReady()) return refuse("InitializeSftp was already called once for this connection.", log);
  m_client.end();

  const Ref<SshTransport> transport = m_sshTransport;
  StringBuffer line;
  transport->getStringProp("serverversion", line);
  if (line.containsSubstringNoCase("VShell_3")) {
    log.LogInfo("Using 32K max download chunk size because of old VShell server limitations.");
    m_maxPacketSize = std::min(m_maxPacketSize, 32768);
  } else if (line.containsSubstringNoCase("comForte")) {
    log.LogInfo("Using 24K max download chunk size...");
    m_maxPacketSize = std::min(m_maxPacketSize, 24576);
  }
  auto channel = std::make_unique<SshChannel>();
  channel->maxPacket = uint32_t(m_maxPacketSize);
  SshReadParams params;
  transport->initReadParams(params);
  SshRoad::OpenFailure failure;
  if (!transport->sshTransportOpenChannel(std::move(channel), params, failure, sp, log)) {
    m_initializeFailCode = failure.code;
    m_initializeFailReason.setFromSbUtf8(failure.reason);
    return false;
  }
  log.LogInfo("Session channel successfully opened.");
  m_channelNum = params.m_channelNum;
  log.LogDataUint32("channelNum", m_channelNum);
  uint32_t window = 0;
  transport->withChannel(m_channelNum, [&](SshChannel& opened) {
    window = opened.initialServerWindow;
    log.LogDataUint32("maxChannelSendPacketSize", opened.serverMaxPacket);
  });
  const bool ok = transport->sendReqSubsystem(m_channelNum, "sftp", params, sp, log) &&
                  m_client.begin(std::make_unique<SftpChannel>(transport, m_channelNum), line.view(), window,
                                 m_client.stream().maxSilence(), sp, log);
  transport->withChannel(m_channelNum, [&](SshChannel& opened) {
    if (opened.extended.isEmpty()) return;
    log.LogDataQP("extendedDataReceived", opened.extended.getData(), opened.extended.getSize());
    opened.extended.clear();
  });
  if (ok) return true;
  SocketParams quietly;
  LogNull quiet;
  transport->sendChannelClose(m_channelNum, quietly, quiet);
  transport->releaseChannel(m_channelNum);
  m_client.end();
  m_channelNum = kNoSshChannel;
  return false;
}

bool ClsSFtp::InitializeSftp(ProgressEvent* events) {
  SftpFrame frame(*this, "InitializeSftp", events);
  if (!frame.connected()) return false;
  const auto initialized = [&] {
    const SetForNow verbose(frame.log.m_verboseLogging, true);
    return initialize(frame.sp, frame.log);
  };
  return frame.done(initialized());
}

}  // namespace tolvane
