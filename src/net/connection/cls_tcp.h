// The settings of connections that many public classes share: SOCKS and HTTP proxies, socket options, time-outs,
// limits. A public class that talks over TCP has _clsTcp as its base, or _clsTls (cls_tls.h) if it can also use TLS,
// and passes itself to the connection as its settings.
//
// Scripts may set any of these while a call waits for its peer, since the lock is free then. So engines read the
// members with the object's lock held, as every public method has it between its waits, and copy what they need beyond
// a wait.
#pragma once
#include "core/call/cls_base.h"
#include "core/call/max_wait.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "net/connection/ssh_way.h"

namespace tolvane {

class _clsSocksClient {
 public:
  XString m_socksHostname, m_socksUsername;
  XBurnAfterUsing m_socksPassword;
  int32_t m_socksPort = 1080;
  int32_t m_socksVersion = 0;  // 4 or 5; 0: no SOCKS proxy

  void getSocksHostnameAnsi(StringBuffer& out) const { out.setStringSb(m_socksHostname.getAnsiSb()); }
  void getSocksUsernameAnsi(StringBuffer& out) const { out.setStringSb(m_socksUsername.getAnsiSb()); }
  void getSocksPasswordAnsi(StringBuffer& out) const;  // marks out as a secret
  void copySocksSettingsFrom(const _clsSocksClient& other);
};

class _clsHttpProxyClient {
 public:
  static constexpr int32_t kHttpProxyPort = 80;

  XString m_httpProxyHostname;
  int32_t m_httpProxyPort = kHttpProxyPort;
  XString m_httpProxyAuthMethod;  // "basic", "ntlm", "digest", "negotiate", in any case
  XString m_httpProxyUsername, m_httpProxyDomain;
  XBurnAfterUsing m_httpProxyPassword;
  bool m_useIEProxy = false;  // without a host name here, the proxy of the user's environment
  // The proxy gets HTTP requests without TLS itself. Off: they have a tunnel through it, as all else.
  bool m_httpProxyForHttp = true;

  bool hasHttpProxy() const { return !m_httpProxyHostname.isEmpty() && m_httpProxyPort != 0; }
  bool isProxyAuthNtlmDigestNegotiate() const;
  // The proxy to use; an empty host stands for none. One that comes from the environment is kept in the settings.
  void getProxyHostPort(bool forHttps, StringBuffer& host, int32_t& port, LogBase& log);
  void setProxyFromHostPort(const char* hostAndPort);
  void copyProxySettingsFrom(const _clsHttpProxyClient& other);
};

class _clsTcp : public ClsBase, public _clsSocksClient, public _clsHttpProxyClient {
 public:
  _clsTcp();

  /// The SOCKS proxy to connect through. It is used when `SocksVersion` is set.
  void get_SocksHostname(XString& out) { read(m_socksHostname, out); }
  void put_SocksHostname(const XString& host) { write(m_socksHostname, host); }
  /// The port of the SOCKS proxy, 1080 at first.
  int32_t get_SocksPort() { return read(m_socksPort); }
  void put_SocksPort(int32_t port) { write(m_socksPort, port); }
  /// The login for the SOCKS proxy; empty: none.
  void get_SocksUsername(XString& out) { read(m_socksUsername, out); }
  void put_SocksUsername(const XString& name) { write(m_socksUsername, name); }
  /// The password for the SOCKS proxy, which only version 5 takes.
  void get_SocksPassword(XString& out) { read(m_socksPassword, out); }
  void put_SocksPassword(const XString& password) { write(m_socksPassword, password); }
  /// 4 or 5; 0: no SOCKS proxy.
  int32_t get_SocksVersion() { return read(m_socksVersion); }
  void put_SocksVersion(int32_t version) { write(m_socksVersion, version == 4 || version == 5 ? version : 0); }

  /// The HTTP proxy to connect through; empty: none. It may have a port, as in `proxy:3128`.
  void get_HttpProxyHostname(XString& out) { read(m_httpProxyHostname, out); }
  void put_HttpProxyHostname(const XString& host);  // in small letters, without a scheme and slashes
  /// The port of the HTTP proxy, 80 at first.
  int32_t get_HttpProxyPort() { return read(m_httpProxyPort); }
  void put_HttpProxyPort(int32_t port) { write(m_httpProxyPort, port); }
  /// How to log in to the HTTP proxy: `basic`, `digest`, `ntlm` or `negotiate`.
  void get_HttpProxyAuthMethod(XString& out) { read(m_httpProxyAuthMethod, out); }
  void put_HttpProxyAuthMethod(const XString& method) { write(m_httpProxyAuthMethod, method); }
  /// The login for the HTTP proxy.
  void get_HttpProxyUsername(XString& out) { read(m_httpProxyUsername, out); }
  void put_HttpProxyUsername(const XString& name) { write(m_httpProxyUsername, name); }
  /// The password for the HTTP proxy.
  void get_HttpProxyPassword(XString& out) { read(m_httpProxyPassword, out); }
  void put_HttpProxyPassword(const XString& password) { write(m_httpProxyPassword, password); }
  /// The Windows domain of the proxy login, for NTLM.
  void get_HttpProxyDomain(XString& out) { read(m_httpProxyDomain, out); }
  void put_HttpProxyDomain(const XString& domain) { write(m_httpProxyDomain, domain); }
  /// Turn it on to send HTTP requests without TLS to the proxy itself: such connections are then made directly. Off, as
  /// at first, all of them have a tunnel through the proxy.
  bool get_HttpProxyForHttp() { return read(m_httpProxyForHttp); }
  void put_HttpProxyForHttp(bool on) { write(m_httpProxyForHttp, on); }
  /// Without a proxy of its own, uses the one that the environment of the process names.
  bool get_UseIEProxy() { return read(m_useIEProxy); }
  void put_UseIEProxy(bool on) { write(m_useIEProxy, on); }

  // A class that has a live connection overrides the virtual setters and tells it, too.
  /// The size of the system's send buffer in bytes. Better leave it to the system, unless you have measured.
  int32_t get_SoSndBuf() { return int32_t(read(m_soSndBuf)); }
  virtual void put_SoSndBuf(int32_t bytes);
  /// The size of the system's receive buffer in bytes. Better leave it to the system, unless you have measured.
  int32_t get_SoRcvBuf() { return int32_t(read(m_soRcvBuf)); }
  virtual void put_SoRcvBuf(int32_t bytes);
  /// It is only stored: small pieces always leave at once.
  bool get_TcpNoDelay() { return read(m_tcpNoDelay); }
  void put_TcpNoDelay(bool on) { write(m_tcpNoDelay, on); }
  /// The most bytes to send in a second; 0: no limit.
  int32_t get_BandwidthThrottleUp() { return int32_t(read(m_bandwidthThrottleUp)); }
  virtual void put_BandwidthThrottleUp(int32_t bytesPerSecond) { write(m_bandwidthThrottleUp, bytesPerSecond); }
  /// The most bytes to receive in a second; 0: no limit.
  int32_t get_BandwidthThrottleDown() { return int32_t(read(m_bandwidthThrottleDown)); }
  virtual void put_BandwidthThrottleDown(int32_t bytesPerSecond) { write(m_bandwidthThrottleDown, bytesPerSecond); }

  /// The address of this machine to connect from, if it has several; empty: any.
  void get_ClientIpAddress(XString& out);
  void put_ClientIpAddress(const XString& address);
  /// The local port to connect from; 0: any.
  int32_t get_ClientPort() { return int32_t(read(m_clientPort)); }
  void put_ClientPort(int32_t port) { write(m_clientPort, port); }
  /// Seconds to wait for a connection. For what follows, TLS included, the time-out for reading counts.
  int32_t get_ConnectTimeout() { return read(m_connectTimeout).forScript() / 1000; }
  void put_ConnectTimeout(int32_t seconds) { write(m_connectTimeout, MaxWait::ofScript(int64_t{seconds} * 1000)); }
  /// Milliseconds to wait for a connection, 30000 at first. For what follows, `IdleTimeoutMs` counts.
  int32_t get_ConnectTimeoutMs() { return read(m_connectTimeout).forScript(); }
  void put_ConnectTimeoutMs(int32_t ms) { write(m_connectTimeout, MaxWait::ofScript(ms)); }
  /// Takes an IPv6 address where a name has both kinds. Once a host could only be reached by IPv4, the process tries that
  /// first for all hosts.
  bool get_PreferIpv6() { return read(m_preferIpv6); }
  void put_PreferIpv6(bool on) { write(m_preferIpv6, on); }
  /// Why the last connect failed: 0 it did not, 1 no host name, 2 unknown host, 3 no answer from DNS, 4 aborted, 6
  /// time-out, 7 refused, 50 the proxy wants a login, from 100 on TLS (106: invalid certificate).
  int32_t get_ConnectFailReason() { return int32_t(read(m_connectFailReason)); }

  // Proxies and the way through SSH. What the other one leaves open stays: nobody who has one of them goes past it.
  void copyRoadFrom(_clsTcp& other);

  SshWay m_sshWay;  // of those classes that have one

  // Buffer sizes are given to a socket only when the script has set them. Else the system adapts them to the road.
  uint32_t m_soSndBuf = 262144, m_soRcvBuf = 4194304;
  bool m_applySoSndBuf = false, m_applySoRcvBuf = false;
  bool m_tcpNoDelay = false;
  StringBuffer m_clientIpAddress;  // the local address to bind to, if any
  uint32_t m_clientPort = 0;       // and the port; 0: any
  MaxWait m_connectTimeout = MaxWait::ms(30000);
  bool m_preferIpv6;
  uint32_t m_bandwidthThrottleUp = 0, m_bandwidthThrottleDown = 0;  // in bytes a second; 0: no limit
  uint32_t m_connectFailReason = 0;                                 // of the last connect

 protected:
  // A property, under the lock.
  template <class T>
  T read(const T& member) {
    const CritSecExitor lock(this);
    return member;
  }
  void read(const XString& member, XString& out);
  template <class T>
  void write(T& member, std::type_identity_t<T> value) {
    const CritSecExitor lock(this);
    member = value;
  }
  void write(XString& member, const XString& value);
};

}  // namespace tolvane
