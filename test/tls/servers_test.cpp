// The client against servers that others wrote.
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "connection.h"
#include "net/tls/cipher_suites.h"
#include "server_process.h"

using namespace tolvane;

namespace {

const std::string kCerts = TEST_DATA "/pki/signers/";

// The server holds an RSA and an EC certificate, so suites that authenticate with either can be
// negotiated. The arguments in more come last and add to the common ones.
std::vector<std::string> opensslServer(const std::vector<std::string>& more) {
  std::vector<std::string> command = {"openssl", "s_server",         "-accept", "127.0.0.1:PORT",
                                      "-cert",   kCerts + "rsa.pem", "-key",    kCerts + "rsa.key",
                                      "-dcert",  kCerts + "ec.pem",  "-dkey",   kCerts + "ec.key",
                                      "-cipher", "ALL:@SECLEVEL=0",  "-quiet"};
  command.insert(command.end(), more.begin(), more.end());
  return command;
}

// It takes a while to start, so one serves all tests.
uint16_t javaPort() {
  // The child asks to be killed when the thread that forked it ends. The first call must therefore
  // come from a thread that outlives all the tests, not from a worker.
  static const ServerProcess server({"java", TEST_DATA "/../tls/EchoServer.java", "PORT", kCerts});
  return server.port();
}

// What the server knows, which is all but this.
bool existsFor(const TlsCipherSuite& suite, int minorVersion) {
  // The minor number counts from SSL 3.0 as 0 to TLS 1.2 as 3. SSL 3.0 is left with plain RSA key
  // exchange, the two versions after it with each suite that does not need TLS 1.2.
  if (minorVersion == 0) return !suite.needsTls12() && suite.m_keyExchange == kKxRsa;
  return minorVersion < 3 ? !suite.needsTls12() : suite.m_cipher != 7;
}

TEST(Servers, EverySuiteInEveryVersion) {
  // These 20001 bytes exceed the 16384 that one TLS record may carry, so each direction has to
  // split and rejoin them.
  const std::string text = std::string(20000, 'x') + "\n";
  constexpr const char* versions[] = {"SSL 3.0", "TLS 1.0", "TLS 1.1", "TLS 1.2"};
  // Fetched here, before the threads start, so that the main thread is the one that forks the
  // server.
  const uint16_t port = javaPort();
  const auto tryAll = [&](int minor) {
    for (const TlsCipherSuite& suite : tlsCipherSuites()) {
      SCOPED_TRACE(std::string(versions[minor]) + " " + suite.m_name);
      TlsConnection connection(versions[minor], suite.m_name);
      // Refusals are checked too: a suite that the server lacks must fail to connect. A failed
      // assertion leaves only this lambda, so the other versions go on.
      ASSERT_EQ(existsFor(suite, minor), connection.connect(port)) << connection.logText();
      if (!existsFor(suite, minor)) continue;
      EXPECT_EQ(versions[minor], connection.version());
      EXPECT_EQ(suite.m_name, connection.suite());
      EXPECT_TRUE(connection.send(text));
      EXPECT_EQ(text, connection.receive(text.size()));
    }
  };
  // Declared after all that the lambda refers to, so the joins in its destructor happen while
  // text, port and tryAll still exist.
  std::vector<std::jthread> threads;
  for (int minor = 0; minor < 4; ++minor) threads.emplace_back(tryAll, minor);
}

std::string getPage(TlsConnection& connection) {
  EXPECT_TRUE(connection.send("GET / HTTP/1.0\r\n\r\n"));
  return connection.receive(1 << 20);
}

// For each version the first connection makes a full handshake and stores its session, and the
// second offers that session again. The status page of s_server tells which of the two happened
// and whose certificate it saw.
TEST(Servers, OpensslResumesASessionAndSeesTheClientsCertificate) {
  const ServerProcess server(opensslServer({"-www", "-Verify", "1", "-CAfile", kCerts + "ca.pem"}));
  TlsSessionInfo session;
  for (const char* version : {"TLS 1.2", "TLS 1.1"}) {
    for (const bool isResumed : {false, true}) {
      TlsConnection connection(version);
      XString pem, none;
      pem.loadTextFile((kCerts + "rsa.pem").c_str(), "utf-8", nullptr);
      XString key;
      key.loadTextFile((kCerts + "rsa.key").c_str(), "utf-8", nullptr);
      pem.appendUtf8(key.getUtf8());
      ASSERT_TRUE(connection.settings->SetSslClientCertPem(pem, none));
      // The session comes from the round before. The first round of TLS 1.1 leaves it unset, so
      // the one kept from TLS 1.2 is not offered but overwritten.
      if (isResumed) connection.sp.m_tlsSession = &session;
      ASSERT_TRUE(connection.connect(server.port())) << connection.logText();
      EXPECT_TRUE(connection.channel.getSessionInfo(session));
      const std::string page = getPage(connection);
      EXPECT_NE(page.npos, page.find(isResumed ? "Reused, " : "New, ")) << page.substr(page.find("SSL-Session"));
      EXPECT_NE(page.npos, page.find("Extended master secret: yes")) << page.substr(page.find("SSL-Session"));
      EXPECT_NE(page.npos, page.find("Subject: CN=rsa")) << page.substr(page.find("SSL-Session"));
    }
  }
}

TEST(Servers, BothSidesMayRenegotiate) {
  for (const char* version : {"TLS 1.0", "TLS 1.1", "TLS 1.2"}) {
    TlsConnection connection(version);
    ASSERT_TRUE(connection.connect(javaPort())) << connection.logText();
    // Two rounds show that a connection which has renegotiated from both sides can do so again.
    for (int i = 0; i < 2; ++i) {
      EXPECT_TRUE(
          connection.channel.renegotiate(*connection.settings, MaxWait::ms(10000), connection.sp, connection.log))
          << connection.logText();
      EXPECT_TRUE(connection.send("renegotiate\n"));  // the server does while we wait for its answer
      EXPECT_EQ("renegotiate\n", connection.receive(12)) << connection.logText();
    }
  }
}

// The line sent after the refusal must still come back reversed, and the server's certificate must
// still be there, so a failed attempt may not discard the keys or the state in use.
TEST(Servers, ARefusedRenegotiationLeavesTheConnectionAsItWas) {
  const ServerProcess server(opensslServer({"-rev"}));
  TlsConnection connection;
  ASSERT_TRUE(connection.connect(server.port())) << connection.logText();
  EXPECT_FALSE(connection.channel.renegotiate(*connection.settings, MaxWait::ms(10000), connection.sp, connection.log));
  EXPECT_TRUE(connection.send("Hello\n"));
  EXPECT_EQ("olleH\n", connection.receive(6));
  EXPECT_TRUE(connection.channel.getRemoteServerCert());
}

// One thread sends, one receives, one renegotiates, and the last one closes while there is nothing to receive.
TEST(Servers, ThreadsShareAConnection) {
  TlsConnection connection("TLS 1.2");
  ASSERT_TRUE(connection.connect(javaPort())) << connection.logText();
  SChannelTolvane& channel = connection.channel;
  std::string expected, received;
  std::atomic<size_t> numReceived{0};

  std::jthread receiver([&] {
    SocketParams sp;
    LogNull log;
    DataBuffer bytes;
    bool renegotiated = false, isOver = false;
    // The buffer gathers everything received so far, so its size is the running total that the
    // main thread waits for. The text itself is handed over only after the loop and may be read
    // only after the join.
    while (channel.scReceiveBytes(bytes, MaxWait::ms(20000), true, renegotiated, isOver, sp, log) && !isOver)
      numReceived = bytes.getSize();
    received = bytes.view();
  });
  std::jthread renegotiator([&] {
    SocketParams sp;
    LogNull log;
    for (int i = 0; i < 5; ++i) EXPECT_TRUE(channel.renegotiate(*connection.settings, MaxWait::ms(20000), sp, log));
  });
  for (int i = 0; i < 2000; ++i) {
    const std::string line = std::to_string(i) + "\n";
    expected += line;
    ASSERT_TRUE(connection.send(line)) << connection.logText();
  }
  // Both waits are needed before closing: afterwards no handshake is running and all 8890 bytes of
  // the numbers 0 to 1999 have come back, so the receiver sits in a call with nothing to read.
  renegotiator.join();
  while (numReceived < expected.size()) usleep(1000);
  const time_t before = time(nullptr);
  EXPECT_TRUE(channel.shutdownChannel(true, true, MaxWait::ms(5000), nullptr, connection.log));
  receiver.join();
  // The receiver may wait 20 seconds for data. Ending in under 4 shows that the shutdown woke it
  // and that it did not just time out.
  EXPECT_LT(time(nullptr) - before, 4);
  // A plain comparison keeps both long texts out of the message when it fails.
  EXPECT_TRUE(expected == received);
}

}  // namespace
