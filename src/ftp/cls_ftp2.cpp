// Properties of Ftp2, and its session: connecting, logging in, commands.
#include "ftp/cls_ftp2.h"

#include <algorithm>
#include <tuple>

#include "core/classes/cls_secure_string.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "ftp/cls_ftp2_frame.h"
#include "net/socket/tolvane_socket.h"
#include "pki/cert/cls_cert.h"

namespace tolvane {

ClsFtp2::ClsFtp2() {
  m_ftp.m_user.setFromUtf8("anonymous");
  m_filter.m_createAllLocalDirs = false;
  m_httpProxyForHttp = false;  // connections without TLS go through an HTTP proxy as well
}
ClsFtp2* ClsFtp2::createNew() { return new (std::nothrow) ClsFtp2; }
ClsFtp2::~ClsFtp2() = default;

void ClsFtp2::releaseResources() {
  endWaits();
  const CritSecExitor lock(this);
  m_ftp.closeQuietly();
  m_ftp.dropListing();
}

// ---- properties ----

void ClsFtp2::getText(std::string_view text, XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8N(text.data(), text.size());
}

void ClsFtp2::putLogin(XString& member, const XString& value) {
  const CritSecExitor lock(this);
  member.copyFromX(value);
  m_ftp.m_loginVerified = false;
}

void ClsFtp2::putSecurity(bool _qxFtp2::Security::*member, bool on) {
  const CritSecExitor lock(this);
  _qxFtp2::Security wanted = m_ftp.m_security;
  wanted.*member = on;
  m_ftp.setSecurity(wanted);
}

// Without white space and slashes, in small letters.
static std::string bareHost(std::string_view text) {
  std::string host(trimmedView(text));
  std::erase(host, '/');
  std::transform(host.begin(), host.end(), host.begin(), asciiLower);
  return host;
}

static void removeAll(std::string& text, std::string_view part) {
  for (size_t p; (p = text.find(part)) != text.npos;) text.erase(p, part.size());
}

void ClsFtp2::put_Hostname(const XString& value) {
  const CritSecExitor lock(this);
  const std::string_view start = value.view().substr(0, 200);
  std::string host(value.view());
  if (std::all_of(start.begin(), start.end(), [](char c) { return uint8_t(c) < 0x80; })) {
    host = bareHost(host);
    if (host.starts_with("ftp:")) removeAll(host, "ftp:");
  }
  m_ftp.m_host.setFromUtf8(host.c_str());
  m_ftp.m_connectVerified = false;
}

void ClsFtp2::get_Password(XString& out) {
  const CritSecExitor lock(this);
  m_ftp.m_password.get(out);
}

void ClsFtp2::put_Password(const XString& password) {
  MethodFrame frame(*this, "put_Password");
  frame.quiet();
  m_ftp.m_password.set(password);
  m_ftp.m_loginVerified = false;
}

void ClsFtp2::put_ProxyHostname(const XString& value) {
  const CritSecExitor lock(this);
  std::string host(value.view());
  std::transform(host.begin(), host.end(), host.begin(), asciiLower);
  removeAll(host, "http://");
  removeAll(host, "https://");
  std::erase(host, '/');
  m_ftp.m_proxyHost.setFromUtf8(host.c_str());
}

void ClsFtp2::get_ProxyPassword(XString& out) {
  const CritSecExitor lock(this);
  m_ftp.m_proxyPassword.get(out);
}

void ClsFtp2::put_ProxyPassword(const XString& password) {
  const CritSecExitor lock(this);
  m_ftp.m_proxyPassword.set(password);
}

void ClsFtp2::put_ProxyMethod(int32_t method) {
  if (method >= 0) write(m_ftp.m_proxyMethod, method);
}

void ClsFtp2::put_CommandCharset(const XString& name) {
  const CritSecExitor lock(this);
  std::string charset(trimmedView(name.view()));
  std::transform(charset.begin(), charset.end(), charset.begin(), asciiLower);
  m_ftp.m_commandCharset.setString(charset == "utf8" ? "utf-8" : charset);
  m_ftp.m_commandsAreUtf8 = false;
}

void ClsFtp2::put_DirListingCharset(const XString& name) {
  const CritSecExitor lock(this);
  m_ftp.m_listingCharset.setString(name.view());
  m_ftp.m_listingsAreUtf8 = false;
}

static constexpr const char* kProtections[] = {"control", "clear", "private"};

void ClsFtp2::get_DataProtection(XString& out) { out.setFromUtf8(kProtections[read(m_ftp.m_dataProtection)]); }

void ClsFtp2::put_DataProtection(const XString& level) {
  for (uint8_t i = 0; i < std::size(kProtections); ++i) {
    if (sameNoCase(trimmedView(level.view()), kProtections[i])) {
      write(m_ftp.m_dataProtection, _qxFtp2::Protection(i));
    }
  }
}

void ClsFtp2::put_ForcePortIpAddress(const XString& value) {
  const CritSecExitor lock(this);
  std::string_view address = trimmedView(value.view());
  m_ftp.m_bindForcedAddress = address.starts_with("bind-");
  if (m_ftp.m_bindForcedAddress) address.remove_prefix(5);
  m_ftp.m_forcedAddress = address;
}

void ClsFtp2::put_ReadTimeout(int32_t seconds) {
  write(m_ftp.m_readTimeout, MaxWait::ofScript(int64_t{seconds} * 1000));
}

void ClsFtp2::put_ListPattern(const XString& pattern) {
  const CritSecExitor lock(this);
  if (m_ftp.m_listPattern == pattern.view()) return;
  m_ftp.m_listPattern = pattern.view();
  m_ftp.dropListing();
}

int32_t ClsFtp2::get_ProgressMonSize() {
  const int64_t size = get_ProgressMonSize64();
  return size < 0 || size > INT32_MAX ? -1 : int32_t(size);
}

void ClsFtp2::put_UseEpsv(bool on) {
  const CritSecExitor lock(this);
  m_ftp.m_useEpsv = on;
  m_ftp.m_useEpsvIsSet = true;
}

bool ClsFtp2::get_IsConnected() {
  const CritSecExitor lock(this);
  return m_ftp.isConnected();
}

void ClsFtp2::ClearSessionLog() {
  const CritSecExitor lock(this);
  m_ftp.m_sessionLog.clear();
}

bool ClsFtp2::get_SslServerCertVerified() {
  const CritSecExitor lock(this);
  const Ref<Socket2> connection = m_ftp.connection();
  return connection && connection->isServerCertVerified();
}

void ClsFtp2::get_SyncedFiles(XString& out) {
  const CritSecExitor lock(this);
  m_syncedFiles = std::string(trimmedView(m_syncedFiles));
  getText(m_syncedFiles, out);
}

void ClsFtp2::put_SyncedFiles(const XString& text) {
  const CritSecExitor lock(this);
  m_syncedFiles = text.view();
}

// ---- connecting ----

bool ClsFtp2::connectAndLogin(bool login, SocketParams& sp, LogBase& log) {
  const bool connected = m_ftp.connect(sp, log);
  m_connectFailReason = connected ? uint32_t(kConnected) : sp.m_failReason;
  if (!connected || !login || m_ftp.login(sp, log)) return connected;
  m_connectFailReason = sp.m_aborted ? kFailAborted : sp.m_timedOut ? kFailTimeout : kFailRejected;
  m_ftp.closeQuietly();
  return false;
}

bool ClsFtp2::Connect(ProgressEvent* events) {
  Frame frame(*this, "Connect_Ftp2", events);
  return frame.done(frame.begun() && connectAndLogin(true, frame.sp, frame.log));
}

bool ClsFtp2::ConnectOnly(ProgressEvent* events) {
  Frame frame(*this, "ConnectOnly_Ftp2", events);
  return frame.done(frame.begun() && connectAndLogin(false, frame.sp, frame.log));
}

bool ClsFtp2::LoginAfterConnectOnly(ProgressEvent* events) {
  Frame frame(*this, "LoginAfterConnectOnly", events);
  return frame.done(frame.begun() && m_ftp.login(frame.sp, frame.log));
}

bool ClsFtp2::ConvertToTls(ProgressEvent* events) {
  Frame frame(*this, "ConvertToTls", events);
  return frame.done(frame.begun() && m_ftp.convertToTls("AUTH TLS", frame.sp, frame.log));
}

bool ClsFtp2::ClearControlChannel(ProgressEvent* events) {
  Frame frame(*this, "ClearControlChannel", events);
  return frame.done(frame.begun() && m_ftp.clearControl(frame.sp, frame.log));
}

bool ClsFtp2::Disconnect(ProgressEvent* events) {
  endWaits();
  Frame frame(*this, "Disconnect", events);
  if (frame.begun()) {
    m_ftp.disconnect(frame.sp, frame.log);
  } else {
    m_ftp.closeQuietly();  // the call that is in the way ends with it
  }
  return frame.done(true);
}

bool ClsFtp2::CheckConnection(ProgressEvent*) {
  MethodFrame frame(*this, "CheckConnection");
  return frame.done(m_ftp.isConnected());
}

// ---- commands ----

bool ClsFtp2::Noop(ProgressEvent* events) {
  Frame frame(*this, "Noop", events);
  return frame.done(frame.begun() && m_ftp.accepted("NOOP", frame.sp, frame.log));
}

bool ClsFtp2::SetTypeAscii(ProgressEvent* events) {
  Frame frame(*this, "SetTypeAscii", events);
  return frame.done(frame.begun() && m_ftp.setType('A', frame.sp, frame.log));
}

bool ClsFtp2::SetTypeBinary(ProgressEvent* events) {
  Frame frame(*this, "SetTypeBinary", events);
  return frame.done(frame.begun() && m_ftp.setType('I', frame.sp, frame.log));
}

bool ClsFtp2::SetModeZ(ProgressEvent* events) {
  Frame frame(*this, "SetModeZ", events);
  return frame.done(frame.begun() && m_ftp.setModeZ(frame.sp, frame.log));
}

bool ClsFtp2::Quote(const XString& command, ProgressEvent* events) {
  Frame frame(*this, "Quote", events);
  frame.log.LogData("cmd", maskCommand(command.view(), "****").c_str());
  return frame.done(frame.begun() && m_ftp.scriptCommand(command, frame.sp, frame.log) && m_ftp.m_lastReply.ok());
}

bool ClsFtp2::Site(const XString& params, ProgressEvent* events) {
  Frame frame(*this, "Site", events);
  XBurnAfterUsing command;
  command.setFromUtf8("SITE ");
  command.appendX(params);
  return frame.done(frame.begun() && m_ftp.scriptCommand(command, frame.sp, frame.log) && m_ftp.m_lastReply.ok());
}

bool ClsFtp2::SendCommand(const XString& command, XString& out, ProgressEvent* events) {
  Frame frame(*this, "SendCommand", events);
  if (!frame.begun()) return frame.done(false);
  constexpr std::string_view kStart = "NextDownloadStartLoc";
  if (beginsNoCase(command.view(), kStart)) {
    const StringBuffer number(command.view().substr(kStart.size()));
    m_ftp.m_nextStart = std::max<int64_t>(number.int64Value(), 0);
    return frame.done(out.setFromUtf8("OK"));
  }
  if (!m_ftp.scriptCommand(command, frame.sp, frame.log)) return frame.done(false);
  frame.log.LogDataLong("statusCode", m_ftp.m_lastReply.code);
  getText(m_ftp.m_lastReply.text, out);
  return frame.done(m_ftp.m_lastReply.ok());
}

bool ClsFtp2::reply(const char* method, const char* command, bool whole, XString& out, ProgressEvent* events) {
  Frame frame(*this, method, events);
  if (!frame.begun() || !m_ftp.accepted(command, frame.sp, frame.log)) return frame.done(false);
  getText(whole ? std::string_view(m_ftp.m_lastReply.text) : m_ftp.m_lastReply.message(), out);
  return frame.done(true);
}

bool ClsFtp2::Stat(XString& out, ProgressEvent* events) { return reply("Stat", "STAT", true, out, events); }
bool ClsFtp2::Syst(XString& out, ProgressEvent* events) { return reply("Syst", "SYST", false, out, events); }
bool ClsFtp2::Feat(XString& out, ProgressEvent* events) { return reply("Feat", "FEAT", true, out, events); }

bool ClsFtp2::SetOption(const XString& name) {
  MethodFrame frame(*this, "SetOption");
  constexpr const char* kLimit = "Microsoft-TLS-1.2-Workaround";
  const bool on = name.equalsIgnoreCaseUtf8(kLimit);
  if (!on && !name.equalsIgnoreCaseUtf8("No-Microsoft-TLS-1.2-Workaround")) return frame.done(false);
  m_ftp.m_limitOldServers = on;
  return frame.done(true);
}

bool ClsFtp2::SetSecurePassword(ClsSecureString* password) {
  MethodFrame frame(*this, "SetSecurePassword");
  XBurnAfterUsing text;
  if (checkObjectArg(password, frame.log) && password->getSecureString(text, frame.log)) {
    m_ftp.m_password.set(text);
    m_ftp.m_loginVerified = false;
  }
  return frame.done(true);
}

void ClsFtp2::SetSslCertRequirement(const XString& name, const XString& value) {
  MethodFrame frame(*this, "SetSslCertRequirement");
  frame.quiet();
  m_ftp.m_certRequirements.assign(1, {std::string(name.view()), std::string(value.view())});
  if (m_ftp.connection()) m_ftp.connection()->setServerCertRequirement(name.getUtf8(), value.getUtf8());
}

ClsCert* ClsFtp2::GetSslServerCert() {
  MethodFrame frame(*this, "GetSslServerCert");
  const Ref<Socket2> connection = m_ftp.connection();
  const Ref<Certificate> cert = connection && connection->getRemoteServerCerts(nullptr, frame.log)
                                    ? connection->getRemoteServerCert()
                                    : Ref<Certificate>();
  if (!cert) {
    frame.log.LogError("Failed to get remote server cert.");
    return frame.done(static_cast<ClsCert*>(nullptr));
  }
  ClsCert* const made = ClsCert::createFromCert(cert.get(), frame.log);
  if (made) made->setSystemCerts(getSystemCerts());
  if (!made) frame.log.LogError("Failed to create cert.");
  return frame.done(made);
}

// ---- finding out how to connect ----

int32_t ClsFtp2::DetermineProxyMethod(ProgressEvent* events) {
  Frame frame(*this, "DetermineProxyMethod", events);
  if (!frame.begun()) return -1;
  if (m_ftp.m_proxyHost.isEmpty()) {
    frame.log.LogError("The ProxyHostname property is empty.");
    return -1;
  }
  const int32_t before = m_ftp.m_proxyMethod;
  for (const int32_t method : {3, 1, 2, 4, 5, 6, 7, 8}) {
    const LogContextExitor context(frame.log, ("ProxyMethod_" + std::to_string(method)).c_str());
    m_ftp.m_proxyMethod = method;
    const bool reached = m_ftp.connect(frame.sp, frame.log);
    m_connectFailReason = reached ? uint32_t(kConnected) : frame.sp.m_failReason;
    if (reached && m_ftp.login(frame.sp, frame.log)) {
      frame.done(true);
      return method;
    }
    const bool stopped = frame.sp.m_aborted || frame.sp.abortCheck(frame.log);
    m_ftp.closeQuietly();
    if (reached && !stopped) continue;
    m_ftp.m_proxyMethod = before;
    return -1;
  }
  m_ftp.m_proxyMethod = before;
  return 0;
}

bool ClsFtp2::DetermineSettings(XString& out, ProgressEvent* events) {
  Frame frame(*this, "DetermineSettings", events);
  if (!frame.begun()) return frame.done(false);
  static constexpr struct {
    const char* name;
    uint32_t port;
    bool authTls, ssl;
  } kModes[] = {{"AuthTls", 21, true, false}, {"ImplicitTls", 990, false, true}, {"Clear", 21, false, false}};
  const auto settings = [&] { return std::tie(m_ftp.m_port, m_ftp.m_passive, m_ftp.m_autoFix); };
  const std::tuple<uint32_t, bool, bool> before = settings();
  const _qxFtp2::Security security = m_ftp.scriptSecurity();
  std::string xml = "<FtpSettingsReport>\n";
  bool anyConnected = false, safeLogin = false, aborted = false;
  for (const auto& mode : kModes) {
    const bool isClear = !mode.authTls && !mode.ssl;
    for (const bool passive : {true, false}) {
      bool connected = false, loggedIn = false, listed = false;
      // Clear text shows the password to the network: only where nothing else works.
      const bool skipped = aborted || (isClear && safeLogin);
      if (!skipped) {
        const LogContextExitor context(frame.log, mode.name);
        settings() = std::make_tuple(mode.port, passive, false);
        m_ftp.setSecurity({.ssl = mode.ssl, .authTls = mode.authTls});
        connected = m_ftp.connect(frame.sp, frame.log);
        loggedIn = connected && m_ftp.login(frame.sp, frame.log);
        FtpListing listing;
        m_ftp.m_passive = passive;
        listed = loggedIn && m_ftp.fetchEntries(listing, _qxFtp2::For::Reading, frame.sp, frame.log);
        aborted = frame.sp.m_aborted || frame.sp.abortCheck(frame.log);
        m_ftp.disconnect(frame.sp, frame.log);
        anyConnected |= connected;
        safeLogin |= loggedIn && !isClear;
      }
      const auto flag = [&](const char* name, bool on) {
        xml.append(" ").append(name).append(on ? "=\"1\"" : "=\"0\"");
      };
      xml.append("  <result mode=\"")
          .append(mode.name)
          .append("\" port=\"")
          .append(std::to_string(mode.port))
          .append("\"");
      flag("passive", passive);
      flag("connected", connected);
      flag("login", loggedIn);
      flag("listing", listed);
      if (skipped) flag("skipped", true);
      xml.append("/>\n");
    }
  }
  settings() = before;
  m_ftp.setSecurity(security);
  xml.append("</FtpSettingsReport>\n");
  return frame.done(anyConnected && out.setFromUtf8(xml.c_str()));
}

}  // namespace tolvane
