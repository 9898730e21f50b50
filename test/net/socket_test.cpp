/*
 * Exercises TCP sockets over the loopback interface, together with the socket sets, the bandwidth
 * throttle, the rate monitor and the name lookup that belong to them. Most tests start from a
 * Loopback, whose client and server are connected already and whose listener, port and settings
 * serve further connects and listens. A Call supplies the SocketParams and the log that the
 * operations take: reasons and flags are read from the first, message texts from the second. Where
 * timing matters, msOf measures a step, and after runs something on another thread while the
 * test's own thread waits.
 */
#include <vector>

#include "net/connection/bandwidth_throttle.h"
#include "net/connection/performance_mon.h"
#include "net/loopback.h"
#include "net/socket/host_resolver.h"
#include "net/socket/socket_set.h"

using namespace tolvane;

namespace {

struct Events : ProgressEvent {
  void AbortCheck(bool& abort) override {
    // Counted before the comparison: with abortAt = 2 the first check lets the work go on and the
    // second one stops it.
    ++checks;
    abort = checks >= abortAt;
  }
  void ReceiveRate(uint64_t bytes, uint32_t perSecond) override {
    // Each report replaces the one before, so two chunks of 1000 bytes give 2000 here only because
    // the monitor reports running totals.
    received = bytes;
    rate = perSecond;
  }
  int checks = 0, abortAt = 1000;
  uint64_t received = 0;
  uint32_t rate = 0;
};

}  // namespace

TEST(Sockets, BytesArriveAndACloseIsSeen) {
  Loopback ends;
  Call call;
  ends.say("hello");
  char text[16];
  uint32_t received = 0;
  // Four of the five bytes are taken, and the "o" stays queued for the read after the close.
  ASSERT_TRUE(ends.client.receiveBytesExact(text, 4, MaxWait::ms(1000), received, call.sp, call.log)) << call.text();
  EXPECT_EQ(std::string(text, received), "hell");
  // Asking must not consume the waiting "o", or the count of 1 further down would be 0.
  EXPECT_TRUE(ends.client.isConnected(call.log));

  StringBuffer address;
  uint32_t port = 0;
  ASSERT_TRUE(ends.client.getPeerName(address, port));
  EXPECT_STREQ(address.getString(), "127.0.0.1");
  EXPECT_EQ(port, ends.port);

  ends.server.sendFinOnly(call.log);
  // The end comes behind the queued byte, so an exact read of four fails but still reports the one
  // byte it got.
  EXPECT_FALSE(ends.client.receiveBytesExact(text, 4, MaxWait::ms(1000), received, call.sp, call.log));
  EXPECT_EQ(received, 1u);  // "o", and then the end
  EXPECT_TRUE(call.sp.m_connectionClosed);
  EXPECT_TRUE(ends.client.isSocketInvalid());
  EXPECT_FALSE(ends.client.isConnected(call.log));
}

// 50 MB are far more than the socket buffers hold, so a send finishes only while the other end
// receives. If sending and receiving on one socket excluded each other, both directions would
// stall until the waits of 5000 ms ran out.
TEST(Sockets, ManyBytesInBothDirectionsAtOnce) {
  Loopback ends;
  const std::string data(50'000'000, 'x');
  const auto send = [&](TolvaneSocket& from) {
    // Each thread needs a Call of its own, because the operations write to its parameters and log.
    Call call;
    uint32_t sent;
    EXPECT_TRUE(
        from.sendBytes(data.data(), uint32_t(data.size()), 0, false, MaxWait::ms(5000), sent, call.sp, call.log));
    EXPECT_EQ(sent, data.size());
  };
  const auto receive = [&](TolvaneSocket& to) {
    Call call;
    // Filled with blanks, so that a stretch which was never received differs from the x's.
    std::string copy(data.size(), ' ');
    uint32_t received;
    EXPECT_TRUE(
        to.receiveBytesExact(copy.data(), uint32_t(copy.size()), MaxWait::ms(5000), received, call.sp, call.log));
    EXPECT_EQ(copy, data);
  };
  // Declared last and therefore destroyed first: the threads are joined before the lambdas, the
  // data and the sockets they refer to go away.
  std::jthread threads[] = {std::jthread([&] { send(ends.client); }), std::jthread([&] { send(ends.server); }),
                            std::jthread([&] { receive(ends.client); }), std::jthread([&] { receive(ends.server); })};
}

TEST(Sockets, ReasonsOfFailedConnects) {
  Loopback ends;
  Call call;
  // With the listener gone the port number is still known but nobody listens on it, so the connect
  // is refused and does not hang.
  ends.listener.closeSocketNow();
  TolvaneSocket socket;
  EXPECT_FALSE(socket.connectSocket("127.0.0.1", ends.port, ends.settings, call.sp, call.log));
  EXPECT_EQ(call.sp.m_failReason, kFailRejected);
  EXPECT_TRUE(call.logged("WSAECONNREFUSED"));
  // Without blanks, scheme and slashes nothing is left of this host, which is reported apart from
  // a name that cannot be resolved.
  EXPECT_FALSE(socket.connectSocket(" https:/// ", 80, ends.settings, call.sp, call.log));
  EXPECT_EQ(call.sp.m_failReason, kFailEmptyHostname);
  EXPECT_FALSE(socket.connectSocket("no such host", 80, ends.settings, call.sp, call.log));
  EXPECT_EQ(call.sp.m_failReason, kFailDnsLookup);

  // Nobody accepts: the queue is full after the first connections, and the next one hangs.
  TolvaneSocket full, waiting[4];
  uint32_t port = 0;
  ASSERT_TRUE(full.listenOnPort(ends.settings, port, 0, call.sp, call.log));
  ends.settings.m_connectTimeout = MaxWait::ms(150);
  bool connected = true;
  // After the first failure the && skips the remaining connects, so call.sp keeps the reason of
  // the one that timed out. The sockets in waiting live to the end of the test and keep the queue
  // full for the connect below.
  for (TolvaneSocket& next : waiting)
    connected = connected && next.connectSocket("127.0.0.1", port, ends.settings, call.sp, call.log);
  EXPECT_FALSE(connected);
  EXPECT_EQ(call.sp.m_failReason, kFailTimeout);

  Events events;
  events.abortAt = 2;
  ProgressMonitor monitor(&events, 50, 100, 0);
  Call aborted(&monitor);
  ends.settings.m_connectTimeout = MaxWait::ms(20000);
  // The queue is still full, so this connect could hang for 20 seconds; the second abort check
  // ends it long before.
  EXPECT_LT(msOf([&] { socket.connectSocket("127.0.0.1", port, ends.settings, aborted.sp, aborted.log); }), 2000);
  EXPECT_EQ(aborted.sp.m_failReason, kFailAborted);
}

TEST(Sockets, WaitsEndInTime) {
  Loopback ends;
  char byte;
  uint32_t count = 1;
  const auto receive = [&](MaxWait maxWait, Call& call) {
    // count is the room on the way in and the number of bytes on the way out. A failed receive
    // leaves 0, so it has to be set again for each call.
    count = 1;
    EXPECT_FALSE(ends.client.receiveBytes(&byte, count, maxWait, call.sp, call.log));
    EXPECT_EQ(count, 0u);
  };
  Call call;
  // A wait of none only looks whether something is there, yet finding nothing counts as a timeout
  // too.
  EXPECT_LT(msOf([&] { receive(MaxWait::none(), call); }), 50);
  EXPECT_TRUE(call.sp.isTimeoutOnly());
  EXPECT_GE(msOf([&] { receive(MaxWait::ms(120), call); }), 120);
  EXPECT_TRUE(call.sp.isTimeoutOnly());

  // The ways in which another thread can end a wait of hours.
  WakeUpHandle wakeUp;
  call.sp.m_wakeUp = &wakeUp;
  auto thread = after(50, [&] { wakeUp.ring(); });
  receive(MaxWait::hours(), call);
  EXPECT_TRUE(call.sp.m_aborted);
  receive(MaxWait::hours(), call);  // it stays rung
  // The handle stays attached to call.sp, so without this the next wait would end because of the
  // old ring and prove nothing about m_abortCurrent.
  wakeUp.clear();
  thread = after(50, [&] { call.log.m_abortCurrent = true; });
  receive(MaxWait::hours(), call);
  EXPECT_TRUE(call.sp.m_aborted);
  // Left set, the flag would abort the next receive before the closed socket could end it.
  call.log.m_abortCurrent = false;
  thread = after(50, [&] { ends.client.closeSocketNow(); });
  receive(MaxWait::hours(), call);
  EXPECT_TRUE(call.sp.m_connectionClosed);
}

TEST(Sockets, ASecondReceiverIsRefused) {
  Loopback ends;
  Call call, other;
  char byte;
  uint32_t count = 1;
  const auto thread = after(0, [&] {
    char first;
    // Either thread may get in first, so this one can be refused as well. A failed receive sets
    // one to 0 and the loop tries again with room for 1 byte; only a byte that arrives ends it.
    for (uint32_t one = 0; one == 0;) ends.client.receiveBytes(&first, one = 1, MaxWait::ms(5000), other.sp, other.log);
  });
  // Polls until the other thread is inside its receive and this one is turned away. Nothing has
  // been sent yet, so neither can take a byte early.
  while (!call.logged("Another thread is already receiving"))
    ends.client.receiveBytes(&byte, count = 1, MaxWait::none(), call.sp, call.log);
  EXPECT_TRUE(ends.client.isConnected(call.log));
  ends.say("x");
}

TEST(Sockets, ASendStopsWhenThePeerDoesNotRead) {
  Loopback ends;
  Call call;
  const std::string data(30'000'000, 'x');
  uint32_t sent = 0;
  // With true as the fourth argument the send returns as soon as the buffers are full, in spite of
  // the wait of hours, and sent tells how much went out.
  EXPECT_FALSE(
      ends.client.sendBytes(data.data(), uint32_t(data.size()), 0, true, MaxWait::hours(), sent, call.sp, call.log));
  EXPECT_TRUE(call.sp.m_sendWouldBlock);
  EXPECT_GT(sent, 0u);
  // The buffers are still full. Now the send waits for room, and 100 ms later it has only a
  // timeout to report, which leaves the socket usable.
  EXPECT_FALSE(
      ends.client.sendBytes(data.data(), uint32_t(data.size()), 0, false, MaxWait::ms(100), sent, call.sp, call.log));
  EXPECT_TRUE(call.sp.isTimeoutOnly());
  ends.server.closeSocketNow();  // with unread data: the connection is reset
  EXPECT_FALSE(
      ends.client.sendBytes(data.data(), uint32_t(data.size()), 0, false, MaxWait::ms(5000), sent, call.sp, call.log));
  EXPECT_TRUE(call.sp.m_fatalError);
  EXPECT_TRUE(ends.client.isSocketInvalid());
}

TEST(Sockets, AnOrderlyCloseWaitsForThePeer) {
  Loopback ends;
  Call call;
  // The peer does not close, so the wait for its end lasts the full 100 ms and the result is
  // false.
  EXPECT_GE(msOf([&] { EXPECT_FALSE(ends.client.terminateConnection(false, MaxWait::ms(100), nullptr, call.log)); }),
            100);
  Loopback others;
  others.say("never read");
  const auto thread = after(50, [&] { others.server.closeSocketNow(); });
  // The client has to get past the unread bytes to see the peer's end, which comes after about 50
  // ms and cuts the wait of hours short.
  EXPECT_LT(msOf([&] { EXPECT_TRUE(others.client.terminateConnection(false, MaxWait::hours(), nullptr, call.log)); }),
            5000);
}

TEST(Sockets, PortsInUse) {
  Loopback ends;
  Call call;
  TolvaneSocket second;
  ends.settings.m_connectTimeout = MaxWait::ms(250);
  // A port in use is tried again until the connect timeout is over, hence at least 250 ms before
  // the failure.
  EXPECT_GE(msOf([&] { EXPECT_FALSE(second.listenOnPort(ends.settings, ends.port, 5, call.sp, call.log)); }), 250);
  EXPECT_TRUE(call.logged("WSAEADDRINUSE"));
  uint32_t port = 0;
  EXPECT_FALSE(second.bindAndListenPortRange(ends.settings, ends.port, ends.port, 5, port, call.log));
  EXPECT_TRUE(call.logged("Failed to find usable port in range"));
  // Free again at once, although an accepted connection is still there.
  ends.listener.closeSocketNow();
  EXPECT_TRUE(second.bindAndListenPortRange(ends.settings, ends.port, ends.port, 5, port, call.log)) << call.text();
  EXPECT_EQ(port, ends.port);
}

TEST(Sockets, SetsKeepWhatIsReady) {
  Loopback idle, busy;
  busy.say("x");
  Call call;
  TolvaneFdSet set;
  int ready = 0;
  // An empty set is an error, whereas a set in which nothing becomes ready is a success with 0
  // ready, as the end of this test shows.
  EXPECT_FALSE(set.fdSetSelect(MaxWait::ms(10), true, call.sp, call.log, ready));
  EXPECT_FALSE(set.addSocket(kNoSocket, 1));
  EXPECT_TRUE(idle.client.addToSocketSet(set, 7));
  EXPECT_TRUE(busy.client.addToSocketSet(set, 9));
  EXPECT_TRUE(busy.client.addToSocketSet(set, 10));  // the same, as channels of one SSH connection are
  EXPECT_TRUE(set.fdSetSelect(MaxWait::ms(1000), true, call.sp, call.log, ready));
  // Both ids of the busy socket count. The select removes the idle entry with id 7, so 9 moves to
  // index 0, and an index past the end gives -1.
  EXPECT_EQ(ready, 2);
  EXPECT_EQ(set.getIdAt(0), 9);
  EXPECT_EQ(set.getIdAt(1), 10);
  EXPECT_EQ(set.getIdAt(2), -1);
  set.clear();
  EXPECT_TRUE(idle.client.addToSocketSet(set, 7));
  EXPECT_TRUE(set.fdSetSelect(MaxWait::ms(60), true, call.sp, call.log, ready));
  EXPECT_EQ(ready, 0);
}

TEST(Sockets, LimitsAndRates) {
  BandwidthThrottle throttle;
  throttle.setLimit(20000);
  Call call;
  // A result of false means go on, and true means aborted. The first 2000 bytes pass at once;
  // their time is made up for by the next call.
  EXPECT_LT(msOf([&] { EXPECT_FALSE(throttle.throttle(2000, call.sp, call.log)); }), 50);
  const int64_t waited = msOf([&] { EXPECT_FALSE(throttle.throttle(2000, call.sp, call.log)); });
  EXPECT_GE(waited, 190);  // 4000 bytes take 200 ms
  EXPECT_LT(waited, 2000);
  call.log.m_abortCurrent = true;
  // 200000 bytes would take 10 seconds at this limit, but the abort flag ends the wait.
  EXPECT_TRUE(throttle.throttle(200000, call.sp, call.log));

  Events events;
  ProgressMonitor monitor(&events, 0, 100, 0);
  PerformanceMon rate(PerformanceMon::kReceive);
  for (int chunk = 0; chunk < 2; ++chunk) {
    rate.beginPerformanceChunk();
    rate.updatePerformance(1000, &monitor);
    // Two chunks of at least 20 ms each make 2000 bytes in 40 ms or more, which is where the upper
    // bound of 50000 bytes per second comes from. The lower bound of 100 tolerates a machine that
    // takes nearly 20 seconds.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    rate.endPerformanceChunk(&monitor);
  }
  EXPECT_EQ(events.received, 2000u);
  EXPECT_GT(events.rate, 100u);
  EXPECT_LE(events.rate, 50000u);
}

TEST(Sockets, NamesAndAddresses) {
  Call call;
  StringBuffer address;
  // Blanks around the name and its case make no difference.
  EXPECT_TRUE(dnsLookup(" LocalHost ", MaxWait::ms(1000), call.sp, call.log, address));
  EXPECT_STREQ(address.getString(), "127.0.0.1");
  EXPECT_TRUE(dnsLookup("192.0.2.7", MaxWait::ms(1000), call.sp, call.log, address));
  EXPECT_STREQ(address.getString(), "192.0.2.7");
  EXPECT_FALSE(dnsLookup("", MaxWait::ms(1000), call.sp, call.log, address));
  EXPECT_TRUE(call.logged("DNS lookup failed; domain name is empty"));

  _clsTls settings;
  settings.m_preferIpv6 = true;
  TolvaneSocket listener, client;
  uint32_t port = 0;
  if (!listener.listenOnPort(settings, port, 5, call.sp, call.log)) GTEST_SKIP() << "no IPv6 here";
  // The brackets belong to the notation of a host with a port; the peer's address comes back
  // without them.
  ASSERT_TRUE(client.connectSocket("[::1]", port, settings, call.sp, call.log)) << call.text();
  ASSERT_TRUE(client.getPeerName(address, port));
  EXPECT_STREQ(address.getString(), "::1");
}
