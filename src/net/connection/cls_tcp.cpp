/*
 * Stores and hands out the settings by which a connection finds its way: proxies, buffer sizes,
 * the local address. Text that needs cleaning is cleaned before the object's lock is taken. The
 * two proxy classes don't lock anything themselves, so whoever calls their methods on a shared
 * object must hold its lock. A proxy's host name may carry a port in its text until
 * getProxyHostPort splits the two.
 */
#include "net/connection/cls_tcp.h"

#include <algorithm>

#include "core/call/global_settings.h"
#include "net/connection/system_proxy.h"

namespace tolvane {

void _clsSocksClient::getSocksPasswordAnsi(StringBuffer& out) const {
  out.setSecureFlag(true);
  out.setStringSb(m_socksPassword.getAnsiSb());
}

void _clsSocksClient::copySocksSettingsFrom(const _clsSocksClient& other) {
  m_socksHostname.copyFromX(other.m_socksHostname);
  m_socksPort = other.m_socksPort;
  m_socksVersion = other.m_socksVersion;
  m_socksUsername.copyFromX(other.m_socksUsername);
  m_socksPassword.copyFromX(other.m_socksPassword);
}

bool _clsHttpProxyClient::isProxyAuthNtlmDigestNegotiate() const {
  for (const char* method : {"ntlm", "digest", "negotiate"}) {
    if (m_httpProxyAuthMethod.equalsIgnoreCaseUtf8(method)) return true;
  }
  return false;
}

// Takes the port off a host's end; 0: it has none. An IPv6 address is in brackets then.
static int32_t takePort(std::string_view& host) {
  std::string_view port;
  // [::1]:3128 gives the host ::1 and port 3128, proxy:3128 the host proxy. A bare ::1 has more
  // than one colon, so none of them is taken for the start of a port.
  if (const size_t bracket = host.starts_with('[') ? host.find(']') : host.npos; bracket != host.npos) {
    port = host.substr(bracket + 1);
    host = host.substr(1, bracket - 1);
  } else if (std::ranges::count(host, ':') == 1) {
    port = host.substr(host.find(':'));
    host.remove_suffix(port.size());
  }
  return port.starts_with(':') ? StringBuffer(port.substr(1)).intValue() : 0;
}

void _clsHttpProxyClient::getProxyHostPort(bool forHttps, StringBuffer& host, int32_t& port, LogBase& log) {
  if (m_httpProxyHostname.isEmpty() && m_useIEProxy) {
    const LogContextExitor context(log, "GetIEProxySetting");
    StringBuffer proxy;
    bool enabled = false;
    readSystemProxy(forHttps ? "https" : "http", proxy, enabled, log);
    if (log.m_verboseLogging && !proxy.isEmpty()) {
      log.LogDataSb("IE_Proxy", proxy);
      log.LogDataBool("IE_ProxyEnabled", enabled);
    }
    // This stores the proxy in the members, so later calls find a host name there and don't read
    // the environment again.
    if (enabled && !proxy.isEmpty()) setProxyFromHostPort(proxy.getString());
  }
  std::string_view name = m_httpProxyHostname.view();
  const int32_t named = takePort(name);
  host.setString(name);
  // With proxy:3128 and the member still at 80 the port is 3128; with the member at 8080 it is
  // 8080.
  port =
      named > 0 && m_httpProxyPort == kHttpProxyPort ? named : m_httpProxyPort;  // one that was set on purpose counts
}

void _clsHttpProxyClient::setProxyFromHostPort(const char* hostAndPort) {
  std::string_view host = hostAndPort;
  const int32_t port = takePort(host);
  m_httpProxyHostname.setFromUtf8N(host.data(), host.size());
  m_httpProxyPort = port > 0 ? port : kHttpProxyPort;
}

void _clsHttpProxyClient::copyProxySettingsFrom(const _clsHttpProxyClient& other) {
  m_httpProxyHostname.copyFromX(other.m_httpProxyHostname);
  m_httpProxyPort = other.m_httpProxyPort;
  m_httpProxyAuthMethod.copyFromX(other.m_httpProxyAuthMethod);
  m_httpProxyUsername.copyFromX(other.m_httpProxyUsername);
  m_httpProxyPassword.copyFromX(other.m_httpProxyPassword);
  m_httpProxyDomain.copyFromX(other.m_httpProxyDomain);
  m_useIEProxy = other.m_useIEProxy;
  m_httpProxyForHttp = other.m_httpProxyForHttp;
}

_clsTcp::_clsTcp() : m_preferIpv6(globalSettings.preferIpv6) {}

// Copies by way of locals, so the two locks are not held together here and two objects that copy
// from each other can't deadlock.
void _clsTcp::copyRoadFrom(_clsTcp& other) {
  _clsSocksClient socks;
  _clsHttpProxyClient proxy;
  SshWay ssh;
  {
    const CritSecExitor lock(&other);
    socks.copySocksSettingsFrom(other);
    proxy.copyProxySettingsFrom(other);
    ssh = other.m_sshWay;
  }
  const CritSecExitor lock(this);
  // Both kinds of proxy go over together, so that no mix of the two objects' proxies arises: a
  // SOCKS proxy here gives way even if other has only an HTTP one.
  if (socks.m_socksVersion != 0 || proxy.hasHttpProxy()) {
    copySocksSettingsFrom(socks);
    copyProxySettingsFrom(proxy);
  }
  if (ssh.isSet()) m_sshWay = ssh;
}

void _clsTcp::read(const XString& member, XString& out) {
  const CritSecExitor lock(this);
  // A secret stays marked as one in the caller's string, too.
  if (member.isSecureX()) out.setSecureX(true);
  out.copyFromX(member);
}

void _clsTcp::write(XString& member, const XString& value) {
  const CritSecExitor lock(this);
  member.copyFromX(value);
}

void _clsTcp::put_HttpProxyHostname(const XString& host) {
  StringBuffer text(host.getUtf8());
  text.trimWhitespace();
  text.toLowerCase();
  text.replaceAllOccurrences("http://", "");
  text.replaceAllOccurrences("https://", "");
  text.removeChar('/');
  const CritSecExitor lock(this);
  m_httpProxyHostname.setFromSbUtf8(text);
}

void _clsTcp::put_SoSndBuf(int32_t bytes) {
  const CritSecExitor lock(this);
  m_soSndBuf = uint32_t(bytes);
  // 0 leaves the size to the system again.
  m_applySoSndBuf = bytes != 0;
}

void _clsTcp::put_SoRcvBuf(int32_t bytes) {
  const CritSecExitor lock(this);
  m_soRcvBuf = uint32_t(bytes);
  m_applySoRcvBuf = bytes != 0;
}

void _clsTcp::get_ClientIpAddress(XString& out) {
  const CritSecExitor lock(this);
  out.setFromSbUtf8(m_clientIpAddress);
}

void _clsTcp::put_ClientIpAddress(const XString& address) {
  StringBuffer text(address.getUtf8());
  text.trimWhitespace();
  text.replaceFirstOccurrence("http://", "");
  text.replaceFirstOccurrence("https://", "");
  text.removeChar('/');
  const CritSecExitor lock(this);
  m_clientIpAddress.setStringSb(text);
}

}  // namespace tolvane
