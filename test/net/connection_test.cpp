#include <stdlib.h>

#include "compress/deflate.h"
#include "core/bytes/data_buffer.h"
#include "io/data_source.h"
#include "io/temp_dir.h"
#include "net/connection/logged_socket2.h"
#include "net/loopback.h"

using namespace tolvane;

namespace {

// A listening connection, a client's and the accepted one.
struct Pair {
  _clsTls settings;
  Ref<Socket2> listener = Socket2::createNew(), client = Socket2::createNew(), server;
  uint32_t port = 0;

  Pair() {
    Call call;
    EXPECT_TRUE(listener->bindAndListen(settings, port, 5, call.sp, call.log)) << call.text();
    EXPECT_TRUE(client->socket2Connect("localhost", port, false, settings, MaxWait::ms(5000), call.sp, call.log))
        << call.text();
    accept();
  }
  void accept() {
    Call call;
    server = listener->acceptNextConnectionHB(false, settings, true, MaxWait::ms(5000), call.sp, call.log);
    ASSERT_TRUE(server) << call.text();
  }
  void say(std::string_view text) {
    Call call;
    EXPECT_TRUE(server->sendBytesChecked(text.data(), uint32_t(text.size()), MaxWait::ms(1000), call.sp, call.log))
        << call.text();
  }
};

}  // namespace

TEST(Connection, AnswersEndAtTheirMatch) {
  Pair ends;
  Call call;
  ends.say("220 ready\r\n250 ");
  StringBuffer line;
  ASSERT_TRUE(hearUntil("\r\n", *ends.client, line, MaxWait::ms(1000), call.sp, call.log)) << call.text();
  EXPECT_STREQ(line.getString(), "220 ready\r\n");
  // Half an answer stays for the next read.
  EXPECT_FALSE(hearUntil("\r\n", *ends.client, line, MaxWait::ms(60), call.sp, call.log));
  EXPECT_TRUE(call.sp.isTimeoutOnly());
  ends.say("ok\r\n.body");
  DataBuffer bytes;
  bool ended = false;
  ASSERT_TRUE(ends.client->readUntilMatchDb("\r\n.", "\n", bytes, 2048, MaxWait::ms(1000), ended, call.sp, call.log));
  EXPECT_EQ(bytes.view(), "250 ok\r\n.");
  bytes.clear();
  ends.client->takeReadAhead(bytes);
  EXPECT_EQ(bytes.view(), "body");
  EXPECT_EQ(ends.client->getReceivedCount(), 24u);

  StringBuffer host;
  ends.client->getConnectedHostname(host);
  EXPECT_STREQ(host.getString(), "localhost");
  EXPECT_EQ(ends.client->getConnectedPort(), ends.port);
  EXPECT_EQ(ends.client->getRemotePort(), ends.port);
}

TEST(Connection, PipelinesPourIntoItAndReadFromIt) {
  Pair ends;
  std::string text;
  for (int i = 0; text.size() < 3'000'000; ++i) text += "line " + std::to_string(i) + "\n";
  const auto sender = after(0, [&] {
    Call call;
    MemoryDataSource source;
    source.initializeMemSource(text.data(), text.size());
    Socket2::SendFigures figures;
    figures.totalExpected = text.size() * 2;
    DataBuffer tail;
    EXPECT_TRUE(ends.server->sendOnSocketFromSource(source, text.size(), MaxWait::ms(5000), nullptr, false, figures,
                                                    &tail, nullptr, call.sp, call.log));
    EXPECT_EQ(figures.totalSent, text.size());
    EXPECT_EQ(figures.percentDone, 50u);
    EXPECT_EQ(tail.view(), text.substr(text.size() - 16));
    ends.server->sockClose(true, true, MaxWait::ms(1000), nullptr, call.log);
  });
  Call call;
  DataBuffer received;
  OutputDataBuffer sink(received);
  ASSERT_TRUE(ends.client->copyNToOutput(sink, 1'000'000, call.sp, MaxWait::ms(5000), call.log)) << call.text();
  // What the source has read ahead comes first.
  uint32_t n = 0;
  bool ended;
  std::string rest(100'000, ' ');
  ASSERT_TRUE(
      ends.client->readSource(rest.data(), uint32_t(rest.size()), n, ended, call.sp, MaxWait::ms(5000), call.log));
  sink.writeBytes(rest.data(), n, call.sp, call.log);
  bool writeFailed;
  uint32_t rate;
  uint64_t total = 0;
  ends.client->receiveToOutput(sink, 0, 4096, nullptr, writeFailed, rate, total, MaxWait::ms(5000), call.sp, call.log);
  EXPECT_TRUE(call.sp.m_connectionClosed);
  EXPECT_TRUE(received.view() == text);
  EXPECT_EQ(ends.client->getReceivedCount(), text.size());
}

TEST(Connection, CompressedStream) {
  Pair ends;
  Call call;
  const std::string text(100'000, 'z');
  MemoryDataSource source;
  source.initializeMemSource(text.data(), text.size());
  ASSERT_TRUE(ends.server->deflateFromSource(source, call.sp, call.log)) << call.text();
  ends.server->sockClose(true, true, MaxWait::ms(1), nullptr, call.log);
  DataBuffer packed, plain;
  while (ends.client->receiveBytes(packed, 65536, MaxWait::ms(1000), call.sp, call.log)) continue;
  EXPECT_TRUE(TolvaneDeflate::inflateDb(true, packed, plain, false, call.sp, call.log));
  EXPECT_TRUE(plain.view() == text);
}

TEST(Connection, AReceiverBlocksNeitherSendersNorClosers) {
  Pair ends;
  Call waiting, second, call;
  const auto receive = [&](Call& mine) {
    DataBuffer out;
    EXPECT_FALSE(ends.client->receiveBytes(out, 10, MaxWait::hours(), mine.sp, mine.log));
    EXPECT_TRUE(mine.sp.hasNonTimeoutError());
  };
  std::jthread threads[] = {std::jthread([&] { receive(waiting); }), std::jthread([&] { receive(second); })};
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_TRUE(ends.client->sendBytesChecked("hello", 5, MaxWait::ms(1000), call.sp, call.log));
  DataBuffer out;
  EXPECT_LT(msOf([&] { EXPECT_FALSE(ends.client->receiveBytes(out, 1, MaxWait::none(), call.sp, call.log)); }), 40);
  EXPECT_TRUE(ends.client->isConnected(true, call.log));
  ends.client->sockClose(true, false, MaxWait::hours(), nullptr, call.log, true);
  EXPECT_FALSE(ends.client->isConnected(true, call.log));
}

TEST(Connection, SettingsReachTheSocket) {
  Pair ends;
  Call call;
  ends.settings.m_bandwidthThrottleDown = 50'000;
  ends.client->setKeepAlive(true);
  ASSERT_TRUE(
      ends.client->socket2Connect("localhost", ends.port, false, ends.settings, MaxWait::ms(5000), call.sp, call.log));
  ends.accept();
  ends.client->logSocketOptions(call.log);
  EXPECT_TRUE(call.logged("TCP_NODELAY: 1"));
  EXPECT_TRUE(call.logged("SO_KEEPALIVE: 1"));
  ends.say(std::string(12'000, 'x'));
  DataBuffer out;
  EXPECT_GE(msOf([&] { ends.client->readNBytesDb(12'000, out, 4096, MaxWait::ms(5000), call.sp, call.log); }), 100);

  // Whoever asks for a proxy is never connected without one.
  ends.settings.m_socksVersion = 5;
  EXPECT_FALSE(
      ends.client->socket2Connect("localhost", ends.port, false, ends.settings, MaxWait::ms(5000), call.sp, call.log));
}

TEST(Connection, TheSessionLogShowsWhoSaidWhat) {
  Pair ends;
  Call call;
  const TempDir dir;
  LoggedSocket2 logged;
  XString path((dir / "session.log").c_str());
  logged.logToFile(path);
  ASSERT_TRUE(logged.connect("localhost", ends.port, false, ends.settings, MaxWait::ms(1000), call.sp, call.log));
  ends.accept();
  EXPECT_TRUE(logged.sendBytesThrottled("A", 1, 4096, MaxWait::ms(1000), ends.settings, call.sp, call.log));
  EXPECT_TRUE(logged.sendBytesThrottled("B", 1, 4096, MaxWait::ms(1000), ends.settings, call.sp, call.log));
  ends.say("OK\r\n0123");
  StringBuffer line;
  EXPECT_TRUE(hearUntil("\n", logged, line, MaxWait::ms(1000), call.sp, call.log));
  ends.server->sockClose(true, true, MaxWait::ms(1), nullptr, call.log);
  EXPECT_FALSE(hearUntil("\n", logged, line, MaxWait::ms(1000), call.sp, call.log));
  EXPECT_STREQ(line.getString(), "0123");
  EXPECT_FALSE(logged.sendBytesThrottled("C", 1, 4096, MaxWait::ms(1000), ends.settings, call.sp, call.log));
  EXPECT_TRUE(logged.hasNoConnection());
  const std::string_view expected =
      "\r\n---- Sending ----\r\nAB\r\n---- Received ----\r\nOK\r\n0123\r\n---- Not Connected ----\r\n";
  DataBuffer file;
  ASSERT_TRUE(file.loadFileX(path, call.log));
  EXPECT_EQ(file.view(), expected);
}
