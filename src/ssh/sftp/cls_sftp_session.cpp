// Connecting, logging in, and the SFTP session.
#include "core/classes/cls_secure_string.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "net/socket/socket_wait.h"
#include "net/socket/tolvane_socket.h"
#include "ssh/client/cls_ssh_key.h"
#include "ssh/sftp/cls_sftp_frame.h"
#include "ssh/sftp/sftp_channel.h"

namespace tolvane {

// --- Connecting -----------------------------------------------------------------------------------------------------

static std::string withoutScheme(const XString& hostname) {
  std::string name(trimmedView(hostname.view()));
  if (beginsNoCase(name, "sftp://")) name.erase(0, 7);
  if (const size_t at = name.find("ftp://"); at != name.npos) name.erase(at, 6);
  return name;
}

void ClsSFtp::configure(SshTransport& transport, std::string_view hostname, int32_t port) {
  transport.setHostname(hostname);
  transport.setPort(uint32_t(port));
  transport.setCompression(m_enableCompression);
  transport.setPreferRsa(m_preferRsa);
  transport.setKeepSessionLog(m_keepSessionLog);
  transport.setIdleTimeoutMs(uint32_t(m_idleTimeoutMs));
  transport.setOldGexRequest(hasUncommonOption("KEX_DH_GEX_REQUEST_OLD"));
  transport.setStringProp("forcecipher", m_forceCipher.view());
  transport.setStringProp("clientversion", m_clientIdentifier.view());
}

bool ClsSFtp::connect(const XString& hostname, int32_t port, SocketParams& sp, LogBase& log) {
  if (port == 21) {
    const LogContextExitor warning(log, "warning");
    log.LogError("SFTP is a subsystem of SSH and requires connecting to an SSH server.");
    log.LogError("Connecting to an FTP server is incorrect.");
    log.LogError("The FTP protocol is unrelated to SSH.");
  }
  dropTransport();
  m_client.isCoZServer = false;
  m_initializeFailCode = m_disconnectCode = 0;
  m_initializeFailReason.clear();
  m_disconnectReason.clear();
  const Ref<SshTransport> transport = SshTransport::createNew();
  configure(*transport, withoutScheme(hostname), port);
  const bool ok = transport->connectWithSettings(*this, sp, log);
  if (ok) {
    m_enableCompression = transport->getCompression();
    m_preferRsa = transport->getPreferRsa();
    transport->logSocketOptions(log);
    // Requests leave as a whole, so that waiting for more to send would only cost time.
    if (const auto socket = transport->getUnderlyingSocket()) socket->setTcpNoDelay(true, log);
  }
  m_sshTransport = transport;
  if (!ok) dropTransport();
  return ok;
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
  m_serverIdentifier.clear();
  bool ok = connect(hostname, port, frame.sp, frame.log);
  for (int i = 0; i < 3 && !ok && !frame.sp.m_aborted && mayWorkNextTime(frame.log); i++) {
    if (!sleepUnlessAborted(500, frame.sp, frame.log)) break;
    ok = connect(hostname, port, frame.sp, frame.log);
  }
  if (ok) {
    StringBuffer line;
    m_sshTransport->getStringProp("serverversion", line);
    m_serverIdentifier.setFromSbUtf8(line);
  }
  return frame.done(ok);
}

void ClsSFtp::Disconnect() {
  endWaits();
  SftpFrame frame(*this, "Disconnect", nullptr);
  frame.quiet();
  if (!frame.begun()) return;
  const Ref<SshTransport> transport = m_sshTransport;
  if (transport) transport->sendDisconnect(frame.sp, frame.log);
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

bool ClsSFtp::authenticate(const XString& login, const XString* password, ClsSshKey* key, SocketParams& sp,
                           LogBase& log) {
  m_passwordChangeRequested = false;
  const auto fail = [&](int32_t reason, const char* why) {
    m_authFailReason = reason;
    return refuse(why, log);
  };
  if (!m_sshTransport) return fail(kAuthNotConnected, "Must first connect to the SSH server.");
  _qxPublicKey publicKey;
  if (key && !key->copyToPublicKey(publicKey, log))
    return fail(kAuthUnusableKey, "The SSH key object did not contain a loaded private key.");
  if (m_isAuthenticated) return fail(kAuthAlready, "Already authenticated.");
  log.LogDataX("login", login);
  if (key && !publicKey.isPrivateKey()) return fail(kAuthUnusableKey, "Requires a private key, not a public key.");

  const Ref<SshTransport> transport = m_sshTransport;
  const std::string name(login.view());
  XBurnAfterUsing secret;  // scripts may use theirs while we wait
  if (password) secret.copyFromX(*password);
  const std::string_view secretView = secret.view();
  int32_t reason = 0;
  bool changeRequested = false;
  m_isAuthenticated =
      key ? transport->sshAuthenticatePk(name, password ? &secretView : nullptr, publicKey, reason, sp, log)
          : transport->sshAuthenticatePw(name, secretView, reason, changeRequested, sp, log);
  m_authFailReason = reason;
  m_passwordChangeRequested = changeRequested;
  return m_isAuthenticated;
}

bool ClsSFtp::AuthenticatePw(const XString& login, const XString& password, ProgressEvent* events) {
  SftpFrame frame(*this, "AuthenticatePw", events);
  return frame.done(frame.begun() && authenticate(login, &password, nullptr, frame.sp, frame.log));
}

bool ClsSFtp::AuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events) {
  SftpFrame frame(*this, "AuthenticatePk", events);
  return frame.done(frame.begun() && checkObjectArg(key, frame.log) &&
                    authenticate(login, nullptr, key, frame.sp, frame.log));
}

bool ClsSFtp::AuthenticatePwPk(const XString& login, const XString& password, ClsSshKey* key, ProgressEvent* events) {
  SftpFrame frame(*this, "AuthenticatePwPk", events);
  return frame.done(frame.begun() && checkObjectArg(key, frame.log) &&
                    authenticate(login, &password, key, frame.sp, frame.log));
}

static bool readSecret(ClsSecureString* from, XString& to, LogBase& log) {
  return ClsBase::checkObjectArg(from, log) && from->getSecureString(to, log);
}

bool ClsSFtp::AuthenticateSecPw(ClsSecureString* login, ClsSecureString* password, ProgressEvent* events) {
  SftpFrame frame(*this, "AuthenticateSecPw", events);
  XBurnAfterUsing name, secret;
  return frame.done(frame.begun() && readSecret(login, name, frame.log) && readSecret(password, secret, frame.log) &&
                    authenticate(name, &secret, nullptr, frame.sp, frame.log));
}

bool ClsSFtp::AuthenticateSecPwPk(ClsSecureString* login, ClsSecureString* password, ClsSshKey* key,
                                  ProgressEvent* events) {
  SftpFrame frame(*this, "AuthenticateSecPwPk", events);
  XBurnAfterUsing name, secret;
  return frame.done(frame.begun() && checkObjectArg(key, frame.log) && readSecret(login, name, frame.log) &&
                    readSecret(password, secret, frame.log) && authenticate(name, &secret, key, frame.sp, frame.log));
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
                                 m_client.stream().idleMs(), sp, log);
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
  frame.log.pushVerbose(true);
  const bool ok = initialize(frame.sp, frame.log);
  frame.log.popVerbose();
  return frame.done(ok);
}

}  // namespace tolvane
