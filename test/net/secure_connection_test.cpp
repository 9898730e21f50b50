// Connections with TLS, both ends ours.
#include "net/secure.h"

using namespace tolvane;

TEST(SecureConnection, TalksAndEnds) {
  Secure ends(true);
  ASSERT_TRUE(ends.server);
  Call call;
  EXPECT_TRUE(ends.client->isTls());
  EXPECT_TRUE(ends.client->getRemoteServerCert());
  EXPECT_EQ(ends.client->getRemotePort(), ends.port);
  say(ends.client, "hello\n");
  EXPECT_EQ(hear(ends.server), "hello\n");
  say(ends.server, "one\ntwo\n");
  EXPECT_EQ(hear(ends.client), "one\n");
  EXPECT_EQ(hear(ends.client), "two\n");
  DataBuffer out;
  EXPECT_FALSE(ends.client->receiveBytes(out, 10, MaxWait::ms(60), call.sp, call.log));
  EXPECT_TRUE(call.sp.isTimeoutOnly());

  std::jthread closer([&] { ends.server->sockCloseNoLog(true, true, MaxWait::ms(5000), nullptr); });
  while (ends.client->receiveBytes(out, 10, MaxWait::ms(5000), call.sp, call.log)) continue;
  EXPECT_TRUE(call.sp.m_connectionClosed);
  EXPECT_FALSE(ends.client->isConnected(true, call.log));
}

TEST(SecureConnection, AnIdlePeerSaysGoodbye) {
  Secure ends(true);
  ASSERT_TRUE(ends.server);
  Call call;
  EXPECT_TRUE(ends.client->isConnected(true, call.log));
  say(ends.server, "bye\n");
  ends.server->sockCloseNoLog(true, true, MaxWait::ms(1), nullptr);
  EXPECT_TRUE(ends.client->isConnected(true, call.log));  // there is something to read
  EXPECT_TRUE(ends.client->pollDataAvailable(call.sp, call.log));
  EXPECT_EQ(hear(ends.client), "bye\n");
  EXPECT_FALSE(ends.client->isConnected(true, call.log));
}

TEST(SecureConnection, AnOpenConnectionTurnsSecureAndBack) {
  Secure ends(false);
  ASSERT_TRUE(ends.server);
  Call call, its;
  say(ends.server, "220 go ahead\n250 you are logged in\n");  // the second line is an attacker's
  EXPECT_EQ(hear(ends.client), "220 go ahead\n");
  turnSecure(ends);
  EXPECT_FALSE(ends.client->convertToTls("localhost", *ends.settings, MaxWait::ms(5000), call.sp, call.log));
  say(ends.server, "250 secure\n");
  EXPECT_EQ(hear(ends.client), "250 secure\n");
  say(ends.client, "not read yet\n");
  {
    std::jthread thread(
        [&] { EXPECT_TRUE(ends.server->ConvertFromTls(MaxWait::ms(5000), its.sp, its.log)) << its.text(); });
    EXPECT_TRUE(ends.client->ConvertFromTls(MaxWait::ms(5000), call.sp, call.log)) << call.text();
  }
  say(ends.server, "plain again\n");
  EXPECT_EQ(hear(ends.client), "plain again\n");
  EXPECT_EQ(hear(ends.server), "not read yet\n");
  EXPECT_FALSE(ends.client->ConvertFromTls(MaxWait::ms(5000), call.sp, call.log));
  EXPECT_TRUE(call.logged("Not a TLS connection."));
}

TEST(SecureConnection, NothingLeavesInTheClearAfterAFailure) {
  Secure ends(false);
  ASSERT_TRUE(ends.server);
  Call call;
  say(ends.server, "this is no handshake");
  EXPECT_FALSE(ends.client->convertToTls("localhost", *ends.settings, MaxWait::ms(1000), call.sp, call.log));
  EXPECT_FALSE(ends.client->sendBytesChecked("secret", 6, MaxWait::ms(1000), call.sp, call.log));
  ends.client->sockClose(true, true, MaxWait::ms(100), nullptr, call.log);
  DataBuffer received;
  while (ends.server->receiveBytes(received, 4096, MaxWait::ms(1000), call.sp, call.log)) continue;
  EXPECT_FALSE(received.containsSubstring("secret"));
  // The same object serves the next connection.
  EXPECT_TRUE(
      ends.client->socket2Connect("localhost", ends.port, false, *ends.settings, MaxWait::ms(5000), call.sp, call.log))
      << call.text();
}

TEST(SecureConnection, APeerThatSendsNowAndThenStretchesNoHandshake) {
  Secure ends(false);
  ASSERT_TRUE(ends.server);
  std::jthread peer([&](std::stop_token stop) {
    say(ends.server, "\x16\x03\x03\x3F\xFF");  // the head of a long record
    for (Call call;
         !stop.stop_requested() && ends.server->sendBytesChecked("x", 1, MaxWait::ms(1000), call.sp, call.log);)
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
  });
  Call call;
  EXPECT_LT(msOf([&] {
              EXPECT_FALSE(ends.client->convertToTls("localhost", *ends.settings, MaxWait::ms(200), call.sp, call.log));
            }),
            5000);
}

TEST(SecureConnection, OneReadsWhileAnotherSendsAndAThirdCloses) {
  Secure ends(true);
  ASSERT_TRUE(ends.server);
  const std::string data(5'000'000, 'x');
  std::atomic<uint64_t> received = 0;
  const auto receive = [&](const Ref<Socket2>& to) {
    Call call;
    DataBuffer out;
    while (to->receiveBytes(out, 65536, MaxWait::ms(5000), call.sp, call.log)) received += out.getSize(), out.clear();
    EXPECT_FALSE(call.sp.m_timedOut) << call.text();
  };
  {
    std::jthread threads[] = {std::jthread([&] { receive(ends.client); }), std::jthread([&] { receive(ends.server); })};
    std::jthread sender([&] { say(ends.client, data); });
    say(ends.server, data);
    sender.join();
    while (received < 2 * data.size()) std::this_thread::yield();
    ends.client->sockCloseNoLog(true, true, MaxWait::ms(1000), nullptr);
  }
  EXPECT_EQ(received, 2 * data.size());
}
