// Who the server is: what a client asks of its certificate, in a new session and in a resumed one.
#include <gtest/gtest.h>

#include "connection.h"
#include "pki/certstore/trusted_roots.h"
#include "server_process.h"

using namespace tolvane;

namespace {

// Checks that a client judges the server's certificate alike in a new session and in a resumed
// one. One openssl server runs for the whole test, and a first connection without any demands
// supplies the session. Each row of kCases then sets roots, pins and a required name, connects
// once afresh and once with that session, and expects the same reason both times.
const std::string kCerts = TEST_DATA "/pki/certs/";
constexpr const char* kPin = "sha256, base64, LdZKn1GrY8suMV+gDJHYp6YXJESasgfGYrzEmKJaAic=";
// Differs from kPin in the first four characters alone, so the form is still right and only the
// hash is wrong.
constexpr const char* kOtherPin = "sha256, base64, AAAAn1GrY8suMV+gDJHYp6YXJESasgfGYrzEmKJaAic=";

// The defaults describe a client that would be content; a row states just what differs.
struct Case {
  const char* name;
  uint32_t reason;  // 0: the client is content
  bool mustVerify;
  const char* host = "a.example";
  bool isRootTrusted = true;
  const char* pins = "";
  const char *requirement = nullptr, *value = nullptr;
};

// Rows on pins and most on names use an unknown root, a wrong host and no verification, so that
// nothing else can decide. The requirement's name may have a blank and any case, as " subjectcn"
// shows, but its value must match exactly: "CN.example" is refused. An unknown requirement is
// refused and not passed over.
const Case kCases[] = {
    {"nothing is asked", 0, false, "b.test", false},
    {"verified", 0, true},
    {"verified, by a URL", 0, true, "https://a.example/"},
    {"another host", 106, true, "b.test"},
    {"an unknown root", 106, true, "a.example", false},
    {"the pinned key", 0, false, "b.test", false, kPin},
    {"another pinned key", 104, false, "b.test", false, kOtherPin},
    {"the required name", 0, false, "b.test", false, "", " subjectcn", "cn.example"},
    {"another name", 108, false, "b.test", false, "", "SubjectCN", "CN.example"},
    {"the required issuer", 0, true, "a.example", true, "", "IssuerCN", "Test Sub"},
    {"a requirement that does not exist", 108, false, "b.test", false, "", "Subject", "cn.example"},
    {"another issuer", 108, true, "a.example", true, "", "IssuerDN", "Test Sub"},
};

TEST(ServerIdentity, IsCheckedInNewSessionsAndInResumedOnes) {
  const ServerProcess server({"openssl", "s_server", "-accept", "127.0.0.1:PORT", "-cert", kCerts + "server.pem",
                              "-key", kCerts + "server.key", "-cert_chain", kCerts + "sub.pem", "-www", "-quiet"});
  LogNull log;
  const Ref<Certificate> root = Certificate::createFromFile((kCerts + "root.pem").c_str(), nullptr, log);
  // A session from before anything was asked.
  TlsSessionInfo session;
  TlsConnection careless;
  ASSERT_TRUE(careless.connect(server.port()));
  ASSERT_TRUE(careless.channel.getSessionInfo(session) && session.canResume());
  careless.channel.shutdownChannel(true, true, MaxWait::ms(1000), nullptr, log);

  for (const Case& c : kCases) {
    // Set anew for each row, because the roots hold for the whole process.
    setTrustedRoots(c.isRootTrusted ? std::vector{Ref<TolvaneX509>(&root->x509())} : std::vector<Ref<TolvaneX509>>(),
                    true);
    for (const bool isResumed : {false, true}) {
      SCOPED_TRACE(std::string(c.name) + (isResumed ? ", resumed" : ""));
      TlsConnection connection;
      connection.settings->put_RequireSslCertVerify(c.mustVerify);
      connection.settings->put_TlsPinSet(TlsConnection::xstring(c.pins));
      connection.channel.setServerCertRequirement(c.requirement, c.value);
      if (isResumed) connection.sp.m_tlsSession = &session;
      // The host is only the name to check; the port leads to the local server in any case.
      EXPECT_EQ(c.reason == 0, connection.connect(server.port(), c.host)) << connection.logText();
      EXPECT_EQ(c.reason, connection.sp.m_failReason) << connection.logText();
      // 106 means that the certificate itself failed. In the last row it passes and the issuer is
      // refused afterwards, so it counts as verified although connect() fails.
      EXPECT_EQ(c.mustVerify && c.reason != 106, connection.channel.isServerCertVerified());
      // s_server takes one client at a time, so each connection has to end before the next one
      // starts.
      connection.channel.shutdownChannel(true, true, MaxWait::ms(1000), nullptr, log);
    }
  }
  setTrustedRoots({}, false);
}

}  // namespace
