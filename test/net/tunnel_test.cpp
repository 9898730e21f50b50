// Connections through an SSH connection, which is played: its channels are plain sockets to the target.
#include <map>

#include "net/secure.h"
#include "net/socket/socket_set.h"

using namespace tolvane;

namespace {

// Each channel is a TCP socket of its own, kept under its channel number. Logging in and keeping
// alive succeed without doing anything, and connected is a mere flag: clearing it makes the SSH
// connection look dead but closes no channel.
class PlayedRoad : public SshRoad {
 public:
  bool connectRoad(std::string_view, uint32_t, _clsTcp&, SocketParams&, LogBase&) override { return true; }
  bool authenticateWithPassword(std::string_view, std::string_view, SocketParams&, LogBase&) override { return true; }
  bool authenticateWithKey(std::string_view, _qxPublicKey&, SocketParams&, LogBase&) override { return true; }
  bool sendIgnore(SocketParams&, LogBase&) override { return true; }
  bool sendDisconnect(SocketParams&, LogBase&) override { return true; }
  void closeConnection(LogBase&) override { connected = false; }
  bool isConnected(LogBase&) override { return connected; }
  void setIdleTimeout(MaxWait) override {}
  MaxWait getIdleTimeout() const override { return MaxWait::ms(5000); }
  void setKeepAliveMs(uint32_t) override {}
  std::shared_ptr<TolvaneSocket> getUnderlyingSocket() const override { return carrier; }

  bool openDirectChannel(std::string_view host, uint32_t port, uint32_t, SshReadParams& params, OpenFailure& failure,
                         SocketParams& sp, LogBase& log) override {
    _clsTcp settings;
    // The subscript creates the map entry before the connect, so a failure has to erase it again.
    // Numbers count up from 1 and are not reused: if channel 1 fails, the next one is 2.
    TolvaneSocket& socket = channels[params.m_channelNum = ++lastNumber];
    if (socket.connectSocket(host, port, settings, sp, log)) return true;
    // The text reaches the log of the caller, where the last test looks for it.
    failure.reason.setString("Connection refused");
    channels.erase(lastNumber);
    return false;
  }
  bool closeChannel(SshReadParams& params, SocketParams&, LogBase& log) override {
    // Only ends the connection. The entry stays, and isChannelOpen stays true, until
    // releaseChannel erases it.
    return channels[params.m_channelNum].terminateConnection(true, MaxWait::hours(), nullptr, log);
  }
  void releaseChannel(uint32_t channel) override { channels.erase(channel); }
  bool isChannelOpen(uint32_t channel) const override { return channels.contains(channel); }
  bool readChannelData(uint32_t channel, SshReadParams& params, SocketParams& sp, LogBase& log) override {
    uint32_t n = 32768;  // whatever the reader asks for: a packet comes whole
    // The room is reserved behind what m_out already holds, and addToSize then counts only the
    // bytes that really came, which are none after a failed receive.
    uint8_t* const room = params.m_out->getAppendPtr(n);
    const bool ok = channels[channel].receiveBytes(room, n, params.m_idleTimeout, sp, log);
    params.m_out->addToSize(n);
    // The end of a channel is not the end of the SSH connection, so the flag is moved from sp to
    // params. Left in sp, it would report the whole connection as closed. A read that meets the
    // end therefore succeeds, with m_receivedClose set.
    params.m_receivedClose = std::exchange(sp.m_connectionClosed, false);
    return ok || params.m_receivedClose;
  }
  bool sendChannelData(uint32_t channel, const void* data, uint32_t n, SshReadParams& params, SocketParams& sp,
                       LogBase& log) override {
    uint32_t sent;
    return channels[channel].sendBytes(data, n, 0, false, params.m_idleTimeout, sent, sp, log);
  }
  bool pollDataAvailable(uint32_t channel, SocketParams& sp, LogBase& log) override {
    return channels[channel].waitReadableSocket(MaxWait::none(), sp, log);
  }
  bool waitReadable(uint32_t channel, MaxWait maxWait, SocketParams& sp, LogBase& log) override {
    return channels[channel].waitReadableSocket(maxWait, sp, log);
  }
  bool addToSocketSet(uint32_t channel, TolvaneFdSet& set, int id) override {
    return channels[channel].addToSocketSet(set, id);
  }

  bool connected = true;
  uint32_t lastNumber = 0;
  std::map<uint32_t, TolvaneSocket> channels;
  // Handed out on request, but never connected here.
  std::shared_ptr<TolvaneSocket> carrier = std::make_shared<TolvaneSocket>();
};

}  // namespace

TEST(Tunnel, CarriesPlainAndSecureConnections) {
  for (const bool tls : {false, true}) {
    // The test keeps its own reference beside the one in the settings, so that it can look into
    // the channels and clear connected later.
    const Ref<PlayedRoad> road(new PlayedRoad);
    Secure ends(tls, Ref<SshRoad>(road.get()));
    ASSERT_TRUE(ends.server);
    Call call, its;
    EXPECT_EQ(ends.client->isTls(), tls);
    EXPECT_TRUE(ends.client->isSshTunnel());
    // Channels are numbered from 1, so this also shows that a single one was opened.
    EXPECT_EQ(ends.client->getSshChannelNum(), 1u);
    EXPECT_TRUE(ends.client->isConnected(true, call.log));
    say(ends.client, "hello\n");
    EXPECT_EQ(hear(ends.server), "hello\n");
    say(ends.server, "one\ntwo\n");
    // Both lines may arrive in one packet, since a read takes up to 32768 bytes. What follows the
    // first line has to be kept for the next call.
    EXPECT_EQ(hear(ends.client), "one\n");
    EXPECT_EQ(hear(ends.client), "two\n");

    // The channel closes, and the SSH connection serves the next target.
    ends.client->sockClose(true, true, MaxWait::ms(1000), nullptr, call.log);
    EXPECT_FALSE(ends.client->isConnected(true, call.log));
    // An empty map proves that the channel was released as well as closed.
    EXPECT_TRUE(road->channels.empty());
    ends.connect(tls);
    ASSERT_TRUE(ends.server);
    say(ends.server, "again\n");
    EXPECT_EQ(hear(ends.client), "again\n");

    // Without it nothing is connected, until the settings do without.
    road->connected = false;
    // The target itself could be reached directly, so a success here would mean that the
    // connection had silently gone around the tunnel.
    EXPECT_FALSE(
        ends.client->socket2Connect("localhost", ends.port, tls, *ends.settings, MaxWait::ms(1000), call.sp, call.log));
    EXPECT_TRUE(call.logged("nothing goes past it"));
    // Once the settings have no SSH connection any more, the same connect goes straight to the
    // target.
    ends.settings->m_sshWay.close(call.sp, call.log);
    ends.connect(tls);
    EXPECT_FALSE(ends.client->isSshTunnel());
  }
}

TEST(Tunnel, TurnsSecureAndBack) {
  const Ref<PlayedRoad> road(new PlayedRoad);
  Secure ends(false, Ref<SshRoad>(road.get()));
  ASSERT_TRUE(ends.server);
  turnSecure(ends);
  say(ends.server, "secure\n");
  EXPECT_EQ(hear(ends.client), "secure\n");
  Call call;
  ends.client->logConnectionType(call.log);
  EXPECT_TRUE(call.logged("TLS inside SSH Tunnel"));
  {
    Call its;
    // Both ends have to leave TLS at the same time, so the server does it on a thread. The
    // enclosing block joins that thread before the next plain line is sent.
    std::jthread thread(
        [&] { EXPECT_TRUE(ends.server->ConvertFromTls(MaxWait::ms(5000), its.sp, its.log)) << its.text(); });
    EXPECT_TRUE(ends.client->ConvertFromTls(MaxWait::ms(5000), call.sp, call.log)) << call.text();
  }
  say(ends.server, "plain again\n");
  EXPECT_EQ(hear(ends.client), "plain again\n");
  EXPECT_FALSE(ends.client->isTls());
  EXPECT_TRUE(ends.client->hasSshTransport());
  // Still the first channel: TLS was taken off the existing connection, and no new one was opened.
  EXPECT_EQ(ends.client->getSshChannelNum(), 1u);
}

TEST(Tunnel, TheEndOfAChannel) {
  const Ref<PlayedRoad> road(new PlayedRoad);
  Secure ends(false, Ref<SshRoad>(road.get()));
  ASSERT_TRUE(ends.server);
  Call call;
  say(ends.server, "last words");
  ends.server->sockCloseNoLog(true, true, MaxWait::ms(1), nullptr);
  StringBuffer line;
  // No line end ever comes. The wait stops at the end of the channel and fails, but the text
  // received so far is handed over.
  EXPECT_FALSE(hearUntil("\n", *ends.client, line, MaxWait::ms(1000), call.sp, call.log));
  EXPECT_STREQ(line.getString(), "last words");
  EXPECT_FALSE(ends.client->sendBytesChecked("x", 1, MaxWait::ms(1000), call.sp, call.log));

  ends.listener->sockCloseNoLog(true, true, MaxWait::ms(1), nullptr);
  // With the listener closed, openDirectChannel fails, and its reason has to come through as a
  // rejected connect and as text in the log.
  EXPECT_FALSE(
      ends.client->socket2Connect("localhost", ends.port, false, *ends.settings, MaxWait::ms(1000), call.sp, call.log));
  EXPECT_EQ(call.sp.m_failReason, kFailRejected);
  EXPECT_TRUE(call.logged("Connection refused"));
}
