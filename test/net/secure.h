// Two ends of a connection, both ours, with TLS or ready for it.
#pragma once
#include <fstream>
#include <sstream>

#include "net/connection/socket2.h"
#include "net/loopback.h"

inline std::string signerFile(const char* name) {
  std::stringstream text;
  text << std::ifstream(std::string(TEST_DATA) + "/pki/signers/" + name).rdbuf();
  return text.str();
}

inline tolvane::SharedCertChain serverChain() {
  Call call;
  const tolvane::Ref<tolvane::SystemCerts> known(new tolvane::SystemCerts);
  const tolvane::XString pem((signerFile("rsa.pem") + signerFile("rsa.key")).c_str());
  return tolvane::SharedCertChain::adopt(
      tolvane::buildSslClientCertChainPem(pem, tolvane::XString(), *known, call.log));
}

struct Secure {
  tolvane::Ref<tolvane::_clsTls> settings = tolvane::Ref<tolvane::_clsTls>::adopt(new tolvane::_clsTls);
  tolvane::Ref<tolvane::Socket2> listener = tolvane::Socket2::createNew(), client = tolvane::Socket2::createNew(),
                                 server;
  uint32_t port = 0;

  explicit Secure(bool tls, const tolvane::Ref<tolvane::SshRoad>& through = {}) {
    Call call;
    listener->initTlsServer(serverChain());
    EXPECT_TRUE(listener->bindAndListen(*settings, port, 5, call.sp, call.log)) << call.text();
    if (through) settings->m_sshWay.use(through);
    connect(tls);
  }
  void connect(bool tls) {
    Call call, its;
    std::jthread thread([&] {
      server = listener->acceptNextConnectionHB(tls, *settings, true, tolvane::MaxWait::ms(5000), its.sp, its.log);
      EXPECT_TRUE(server) << its.text();
    });
    EXPECT_TRUE(
        client->socket2Connect("localhost", port, tls, *settings, tolvane::MaxWait::ms(5000), call.sp, call.log))
        << call.text();
  }
};

inline void turnSecure(Secure& ends) {
  Call call, its;
  ends.server->initTlsServer(serverChain());
  std::jthread thread([&] {
    EXPECT_TRUE(ends.server->convertToTls("", *ends.settings, tolvane::MaxWait::ms(5000), its.sp, its.log))
        << its.text();
  });
  EXPECT_TRUE(ends.client->convertToTls("localhost", *ends.settings, tolvane::MaxWait::ms(5000), call.sp, call.log))
      << call.text();
}

inline void say(const tolvane::Ref<tolvane::Socket2>& from, std::string_view text) {
  Call call;
  EXPECT_TRUE(from->sendBytesChecked(text.data(), uint32_t(text.size()), tolvane::MaxWait::ms(1000), call.sp, call.log))
      << call.text();
}

inline std::string hear(const tolvane::Ref<tolvane::Socket2>& to) {
  Call call;
  tolvane::StringBuffer line;
  EXPECT_TRUE(hearUntil("\n", *to, line, tolvane::MaxWait::ms(5000), call.sp, call.log)) << call.text();
  return line.getString();
}
