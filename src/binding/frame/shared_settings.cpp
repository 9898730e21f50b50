#include "binding/frame/shared_settings.h"

#include "net/connection/cls_tls.h"
#include "pki/cert/cls_cert.h"

namespace tolvane::binding {

using Tcp = Bind<_clsTcp>;
using Tls = Bind<_clsTls>;

// tools/class-table reads the groups here.
std::span<const Row> socksRows() {
  static constexpr Row rows[] = {
      Tcp::prop<&_clsTcp::get_SocksHostname, &_clsTcp::put_SocksHostname>("SocksHostname"),
      Tcp::prop<&_clsTcp::get_SocksPassword, &_clsTcp::put_SocksPassword>("SocksPassword"),
      Tcp::prop<&_clsTcp::get_SocksPort, &_clsTcp::put_SocksPort>("SocksPort"),
      Tcp::prop<&_clsTcp::get_SocksUsername, &_clsTcp::put_SocksUsername>("SocksUsername"),
      Tcp::prop<&_clsTcp::get_SocksVersion, &_clsTcp::put_SocksVersion>("SocksVersion"),
  };
  return rows;
}

std::span<const Row> httpProxyRows() {
  static constexpr Row rows[] = {
      Tcp::prop<&_clsTcp::get_HttpProxyAuthMethod, &_clsTcp::put_HttpProxyAuthMethod>("HttpProxyAuthMethod"),
      Tcp::prop<&_clsTcp::get_HttpProxyDomain, &_clsTcp::put_HttpProxyDomain>("HttpProxyDomain"),
      Tcp::prop<&_clsTcp::get_HttpProxyHostname, &_clsTcp::put_HttpProxyHostname>("HttpProxyHostname"),
      Tcp::prop<&_clsTcp::get_HttpProxyPassword, &_clsTcp::put_HttpProxyPassword>("HttpProxyPassword"),
      Tcp::prop<&_clsTcp::get_HttpProxyPort, &_clsTcp::put_HttpProxyPort>("HttpProxyPort"),
      Tcp::prop<&_clsTcp::get_HttpProxyUsername, &_clsTcp::put_HttpProxyUsername>("HttpProxyUsername"),
  };
  return rows;
}

std::span<const Row> socketBufferRows() {
  static constexpr Row rows[] = {
      Tcp::prop<&_clsTcp::get_SoRcvBuf, &_clsTcp::put_SoRcvBuf>("SoRcvBuf"),
      Tcp::prop<&_clsTcp::get_SoSndBuf, &_clsTcp::put_SoSndBuf>("SoSndBuf"),
  };
  return rows;
}

std::span<const Row> tlsRows() {
  static constexpr Row rows[] = {
      Tls::prop<&_clsTls::get_RequireSslCertVerify, &_clsTls::put_RequireSslCertVerify>("RequireSslCertVerify"),
      Tls::prop<&_clsTls::get_SslAllowedCiphers, &_clsTls::put_SslAllowedCiphers>("SslAllowedCiphers"),
      Tls::prop<&_clsTls::get_SslProtocol, &_clsTls::put_SslProtocol>("SslProtocol"),
      Tls::prop<&_clsTls::get_TlsCipherSuite>("TlsCipherSuite"),
      Tls::prop<&_clsTls::get_TlsPinSet, &_clsTls::put_TlsPinSet>("TlsPinSet"),
      Tls::prop<&_clsTls::get_TlsVersion>("TlsVersion"),
      Tls::method<&_clsTls::SetSslClientCert>("SetSslClientCert"),
      Tls::method<&_clsTls::SetSslClientCertPem>("SetSslClientCertPem"),
      Tls::method<&_clsTls::SetSslClientCertPfx>("SetSslClientCertPfx"),
  };
  return rows;
}

}  // namespace tolvane::binding
