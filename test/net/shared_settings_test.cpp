// The settings that all classes with connections share.
#include <gtest/gtest.h>

#include <cstdlib>

#include "core/string/xstring.h"
#include "net/connection/cls_tls.h"
#include "net/connection/system_proxy.h"
#include "pki/cert/cls_cert.h"

namespace tolvane {

static std::string read(_clsTls& settings, void (_clsTls::*get)(XString&)) {
  XString out;
  (settings.*get)(out);
  return out.getUtf8();
}

TEST(SharedSettings, TextsAreStoredInTheirPlainForm) {
  _clsTls settings;
  settings.put_HttpProxyHostname(XString(" HTTP://Proxy.Example:8080/ "));
  EXPECT_EQ(read(settings, &_clsTls::get_HttpProxyHostname), "proxy.example:8080");
  settings.put_ClientIpAddress(XString(" http://10.0.0.1/ "));
  EXPECT_EQ(read(settings, &_clsTls::get_ClientIpAddress), "10.0.0.1");
  settings.put_SocksVersion(3);
  EXPECT_EQ(settings.get_SocksVersion(), 0);
  settings.put_SocksVersion(5);
  EXPECT_EQ(settings.get_SocksVersion(), 5);
  settings.put_ConnectTimeoutMs(1500);
  EXPECT_EQ(settings.get_ConnectTimeout(), 1);
}

TEST(SharedSettings, ProtocolNames) {
  const struct {
    const char *given, *shown;
    int32_t code;
  } cases[] = {{"tls1.2 OrHigher", "TLS 1.2 or higher", 333},
               {"TLS 1.2 or lower", "TLS 1.2", 33},
               {"TLS 1.1 or lower", "TLS 1.1 or lower", 111},
               {"SSL 3.0 or higher", "DEFAULT", 0},
               {"ssl 3.0", "SSL 3.0", 30},
               {"TLS 1.3", "TLS 1.2 or higher", 333},
               {"TLSv1.2", "TLS 1.2 or higher", 333},
               {"TLS 1.3 or lower", "DEFAULT", 0},
               {"default", "DEFAULT", 0},
               {"", "DEFAULT", 0}};
  _clsTls settings;
  for (const auto& c : cases) {
    settings.put_SslProtocol(XString(c.given));
    EXPECT_EQ(settings.m_sslProtocol, c.code) << c.given;
    EXPECT_EQ(read(settings, &_clsTls::get_SslProtocol), c.shown);
  }
}

TEST(SharedSettings, KeywordsAmongTheCiphers) {
  _clsTls settings;
  LogNull log;
  settings.put_SslAllowedCiphers(XString("RSA2048, aes128-cbc, rsa1024,secureRenegotiate"));
  EXPECT_EQ(read(settings, &_clsTls::get_SslAllowedCiphers), "rsa2048, aes128-cbc, rsa1024,securerenegotiate");
  EXPECT_TRUE(settings.checkRsaKeySize(1024, log));
  EXPECT_FALSE(settings.checkRsaKeySize(768, log));
  settings.put_SslAllowedCiphers(XString("rsa2048"));
  settings.put_SslAllowedCiphers(XString("aes256-gcm"));
  EXPECT_FALSE(settings.checkRsaKeySize(1024, log)) << "a list without a size keeps the last one";
}

TEST(SharedSettings, TheProxyOfTheEnvironment) {
  setenv("http_proxy", "http://user:secret@proxy.example:3128/", 1);
  setenv("https_proxy", "[::1]", 1);
  LogNull log;
  const auto proxyOf = [&](_clsTls&& settings, bool https) {
    StringBuffer host;
    int32_t port;
    settings.put_UseIEProxy(true);
    settings.getProxyHostPort(https, host, port, log);
    return std::string(host.getString()) + " " + std::to_string(port);
  };
  EXPECT_EQ(proxyOf(_clsTls(), false), "proxy.example 3128");
  EXPECT_EQ(proxyOf(_clsTls(), true), "::1 80");
  unsetenv("http_proxy");
  unsetenv("https_proxy");
  EXPECT_EQ(proxyOf(_clsTls(), false), " 80");
}

TEST(SharedSettings, ServersOutsideTheProxy) {
  setenv("no_proxy", "localhost, .corp.test,192.0.2.1:8080,10.0.0.0/8,172.16.0.0/12,fd00::/7,10.0.0.0/33", 1);
  for (const char* host : {"localhost", "a.corp.test", "10.200.3.4", "172.31.0.1", "fc00::1"})
    EXPECT_TRUE(isOutsideSystemProxy(host, 80)) << host;
  for (const char* host : {"192.0.2.1", "11.0.0.1", "172.32.0.1", "::1", "10.test"})
    EXPECT_FALSE(isOutsideSystemProxy(host, 80)) << host;
  EXPECT_TRUE(isOutsideSystemProxy("192.0.2.1", 8080));
  unsetenv("no_proxy");
}

TEST(SharedSettings, ClientCertificates) {
  const std::string folder = TEST_DATA "/pki/signers/";
  XString cert, key;
  ASSERT_TRUE(cert.loadTextFile((folder + "rsa.pem").c_str(), "utf-8", nullptr));
  ASSERT_TRUE(key.loadTextFile((folder + "rsa.key").c_str(), "utf-8", nullptr));
  XString both(cert.getUtf8());
  both.appendX(key);
  _clsTls settings;
  ASSERT_TRUE(settings.SetSslClientCertPem(both, XString()));
  const SharedCertChain chain = settings.getClientCertChain();
  LogNull log;
  DataBuffer keyDer;
  EXPECT_TRUE(chain->getPrivateKey(0, keyDer, log));

  // A certificate alone cannot answer for itself, and the old one does not stay.
  const auto bare = Ref<ClsCert>::adopt(ClsCert::createNew());
  ASSERT_TRUE(bare->LoadPem(cert));
  EXPECT_FALSE(settings.SetSslClientCert(bare.get()));
  EXPECT_FALSE(settings.getClientCertChain());

  XString pfx((std::string(testing::TempDir()) + "client.pfx").c_str());
  ASSERT_TRUE(bare->SetPrivateKeyPem(key) && bare->ExportToPfxFile(pfx, XString("x"), false));
  EXPECT_TRUE(settings.SetSslClientCert(bare.get()));
  EXPECT_FALSE(settings.SetSslClientCertPfx(pfx, XString("y")));
  EXPECT_TRUE(settings.SetSslClientCertPfx(pfx, XString("x")));
  remove(pfx.getUtf8());
}

}  // namespace tolvane
