// Looking up names, with a resolver that the tests play.
#include <netinet/in.h>
#include <sys/socket.h>

#include "core/call/global_settings.h"
#include "net/loopback.h"
#include "net/socket/address_text.h"
#include "net/socket/dns_cache.h"
#include "net/socket/dns_records.h"
#include "net/socket/host_resolver.h"
#include "platform/ip_address.h"
#include "platform/system.h"

using namespace tolvane;

namespace {

std::mutex lock;
std::vector<std::string> asked;
std::string knownName, itsAddress;

bool playedLookUp(const char* host, HostFamily, std::vector<SocketAddress>& addresses) {
  const std::string name = host;
  const bool isSlow = name == "slow.test";
  if (isSlow) sleepMs(400);
  const std::lock_guard guard(lock);
  if (!isSlow) asked.push_back(name);  // who asked may be gone, and the next test may have begun
  if (name == knownName) addresses.push_back({ipAddressBytes(itsAddress.c_str())});
  setLastError(kHostNotFound);
  return name == knownName;
}

struct Names : testing::Test {
  Names() {
    {
      const std::lock_guard guard(lock);
      asked.clear();
    }
    hostLookUp = playedLookUp;
    knows("www.a.test", "192.0.2.9");
  }
  ~Names() override {
    hostLookUp = lookUpHost;
    globalSettings.enableDnsCaching = false;
    globalSettings.dnsTimeToLive = 0;
    clearDnsCache();
  }
  static void knows(const char* name, const char* address) {
    const std::lock_guard guard(lock);
    knownName = name;
    itsAddress = address;
  }
  static size_t timesAsked() {
    const std::lock_guard guard(lock);
    return asked.size();
  }
  static std::string find(const char* name) {
    Call call;
    StringBuffer address;
    return dnsLookup(name, MaxWait::ms(5000), call.sp, call.log, address) ? address.getString() : "";
  }
};

}  // namespace

TEST_F(Names, AreCleanedAndTriedWithWww) {
  EXPECT_EQ(find("https://www.a.test:443/x"), "192.0.2.9");
  EXPECT_EQ(find(" <A.Test> "), "192.0.2.9");
  EXPECT_EQ(asked, (std::vector<std::string>{"www.a.test", "<A.Test>", "a.test", "www.a.test"}));
  EXPECT_EQ(find("a.b.test"), "");
  EXPECT_EQ(timesAsked(), 5u);
  EXPECT_EQ(find("LOCALHOST"), "127.0.0.1");
  EXPECT_EQ(timesAsked(), 5u);
  knows("fe80::1%eth0", "fe80::1");  // only the system knows the interface
  EXPECT_EQ(find("fe80::1%eth0"), "fe80::1");
}

TEST_F(Names, NobodyWaitsForASlowResolver) {
  _clsTcp settings;
  settings.m_connectTimeout = MaxWait::ms(50);
  TolvaneSocket socket;
  Call call;
  EXPECT_LT(msOf([&] { EXPECT_FALSE(socket.connectSocket("slow.test", 80, settings, call.sp, call.log)); }), 300);
  EXPECT_EQ(call.sp.m_failReason, kFailDnsTimeout);

  settings.m_connectTimeout = MaxWait::hours();  // no limit
  WakeUpHandle wakeUp;
  call.sp.m_wakeUp = &wakeUp;
  const auto closer = after(30, [&] { wakeUp.ring(); });
  EXPECT_LT(msOf([&] { EXPECT_FALSE(socket.connectSocket("slow.test", 80, settings, call.sp, call.log)); }), 300);
  EXPECT_EQ(call.sp.m_failReason, kFailAborted);
  sleepMs(450);  // the answers that nobody wants any more
}

TEST_F(Names, TheCacheKeepsAnswersUntilTheyAreOld) {
  knows("c.test", "192.0.2.1");
  find("c.test");
  find("c.test");
  EXPECT_EQ(timesAsked(), 2u);
  globalSettings.enableDnsCaching = true;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(find("c.test"), "192.0.2.1");
  EXPECT_EQ(timesAsked(), 3u);
  globalSettings.dnsTimeToLive = 20;
  sleepMs(30);
  find("c.test");
  EXPECT_EQ(timesAsked(), 4u);
  clearDnsCache();
  find("c.test");
  EXPECT_EQ(timesAsked(), 5u);

  // An entry survives one change of generations, not two.
  globalSettings.dnsTimeToLive = 0;
  std::vector<SocketAddress> addresses{{ipAddressBytes("192.0.2.2")}};
  for (int i = 0; i < 800; ++i) dnsCacheInsert(std::to_string(i), HostFamily::Any, addresses);
  find("c.test");
  EXPECT_EQ(timesAsked(), 5u);
  for (int i = 0; i < 800; ++i) dnsCacheInsert(std::to_string(i), HostFamily::Any, addresses);
  find("c.test");
  EXPECT_EQ(timesAsked(), 6u);
}

TEST_F(Names, AServerThatHasMovedIsFound) {
  Loopback ends;
  globalSettings.enableDnsCaching = true;
  dnsCacheInsert("moved.test", HostFamily::Any, {{ipAddressBytes("127.0.0.77")}});
  knows("moved.test", "127.0.0.1");
  Call call;
  EXPECT_TRUE(ends.client.connectSocket("moved.test", ends.port, ends.settings, call.sp, call.log)) << call.text();
  EXPECT_TRUE(ends.client.connectSocket("moved.test", ends.port, ends.settings, call.sp, call.log)) << call.text();
  EXPECT_EQ(timesAsked(), 1u);

  // Its old address need not refuse: here the queue is full after the first connections, and nobody answers the last.
  ends.settings.m_clientIpAddress.setString("127.0.0.77");
  TolvaneSocket full, waiting[4];
  ASSERT_TRUE(full.listenOnPort(ends.settings, ends.port, 0, call.sp, call.log)) << call.text();
  ends.settings.m_clientIpAddress.clear();
  ends.settings.m_connectTimeout = MaxWait::ms(150);
  dnsCacheInsert("moved.test", HostFamily::Any, {{ipAddressBytes("127.0.0.77")}});
  bool connected = true;
  for (TolvaneSocket& next : waiting)
    connected = connected && next.connectSocket("moved.test", ends.port, ends.settings, call.sp, call.log);
  EXPECT_FALSE(connected);
  EXPECT_TRUE(ends.client.connectSocket("moved.test", ends.port, ends.settings, call.sp, call.log)) << call.text();
}

// A name server that gives the same records to everybody: type, then data.
struct NameServer {
  using Records = std::vector<std::pair<uint8_t, std::string>>;
  const SocketHandle socket = openUdpSocket(false);
  std::jthread thread;

  explicit NameServer(const Records& records, uint8_t status = 0) {
    SocketAddress own{ipAddressBytes("127.0.0.1")};
    EXPECT_TRUE(bindSocket(socket, own) && getSocketName(socket, own));
    testDnsPort = own.port;
    std::string answers;
    for (const auto& [type, data] : records)
      answers +=
          std::string("\xC0\x0C\0", 3) + char(type) + std::string("\0\1\0\0\0\0\0", 7) + char(data.size()) + data;
    thread = std::jthread([=, this, n = records.size()](std::stop_token stop) {
      while (!stop.stop_requested()) {
        SocketWait wait{socket, true};
        if (waitForSockets(&wait, 1, 20) != 1) continue;
        std::string answer(512, 0);
        sockaddr_in from;
        socklen_t size = sizeof from;
        answer.resize(size_t(recvfrom(socket, answer.data(), answer.size(), 0, (sockaddr*)&from, &size)));
        answer[2] = char(0x81);
        answer[3] = char(0x80 | status);
        answer[7] = char(n);
        answer += answers;
        sendto(socket, answer.data(), answer.size(), 0, (sockaddr*)&from, size);
      }
    });
  }
  ~NameServer() {
    thread = {};
    closeSocket(socket);
    testDnsPort = 0;
  }
};

TEST(NameServers, TellMailServersAndTexts) {
  const std::string alias = "\1x\xC0\x0C";
  {
    const NameServer server({{5, alias},
                             {15, std::string("\0\x0A\2m2\xC0\x0C", 7)},
                             {15, std::string("\0\5\2m1\xC0\x0C", 7)},
                             {16, "\5v=DK;\4 p=A"},
                             {16, "\1B"}});
    Call call;
    std::vector<DnsRecord> servers;
    ASSERT_TRUE(dnsQueryMx("a.test", call.sp, call.log, servers)) << call.text();
    ASSERT_EQ(servers.size(), 2u);
    EXPECT_EQ(servers[0].text, "m2.a.test");
    EXPECT_EQ(servers[0].preference, 10);
    EXPECT_EQ(servers[1].text, "m1.a.test");
    StringBuffer text;
    ASSERT_TRUE(domainKeyDnsLookup("k._domainkey.a.test", call.sp, call.log, text)) << call.text();
    EXPECT_STREQ(text.getString(), "v=DK; p=AB");
  }
  const struct {
    NameServer::Records records;
    uint8_t status;
    const char* error;
  } kFailures[] = {{{}, 0, "0x251d"},                                   // no record
                   {{{5, alias}}, 0, "0x251d"},                         // an alias to a name without one
                   {{{15, std::string("\0\0\0", 3)}}, 0, "0x251d"},     // this domain takes no mail
                   {{}, 3, "0x232b"},                                   // no such name
                   {{{15, std::string("\0\5\x3F", 3)}}, 0, "0x232a"}};  // a damaged answer
  for (const auto& [records, status, error] : kFailures) {
    const NameServer server(records, status);
    Call call;
    std::vector<DnsRecord> servers;
    EXPECT_FALSE(dnsQueryMx("a.test", call.sp, call.log, servers));
    EXPECT_TRUE(call.logged("Failed to lookup MX record") && call.logged(error)) << call.text();
  }
}

TEST(Addresses, Texts) {
  const auto normal = [](const char* text) { return ipAddressText(ipAddressBytes(text)); };
  for (const auto& [text, expected] :
       std::initializer_list<std::pair<const char*, const char*>>{{"192.0.2.1", "192.0.2.1"},
                                                                  {"010.1.1.001", "10.1.1.1"},
                                                                  {"::FFFF:1.2.3.4", "::ffff:1.2.3.4"},
                                                                  {"2001:db8:0:0:1:0:0:1", "2001:db8::1:0:0:1"},
                                                                  {"1:0:2:3:4:5:6:7", "1::2:3:4:5:6:7"},
                                                                  {"0:1:2:3:4:5:6:0", "::1:2:3:4:5:6:0"},
                                                                  {"1:2:3:4:5:6:7:0", "1:2:3:4:5:6:7::"},
                                                                  {"0:0:0:0:0:0:0:0", "::"}})
    EXPECT_EQ(normal(text), expected) << text;
  for (const char* text : {"", "1.2.3", "1.2.3.4.", "1.2.3.4.5", "1..2.3", "256.1.1.1", "1.2.3.4a", ":1::", "1::2::3"})
    EXPECT_EQ(normal(text), "") << text;
}

TEST(Addresses, OfThisMachine) {
  for (const char* text : {"127.0.0.1", "10.1.2.3", "172.16.0.1", "172.31.255.255", "192.168.1.1"})
    EXPECT_TRUE(isUnroutableIpv4(text)) << text;
  for (const char* text : {"172.32.0.1", "127.0.0.2", "8.8.8.8", "a.test", "::1"})
    EXPECT_FALSE(isUnroutableIpv4(text)) << text;
  Call call;
  EXPECT_EQ(ipAddressBytes(getMyIpAddress().c_str()).size(), 4u);
}
