// The transport against servers that others wrote.
#include "core/log/logger.h"
#include "crypto/keys/openssh_key.h"
#include "crypto/keys/ssh_wire.h"
#include "net/connection/cls_tls.h"
#include "net/connection/socket2.h"
#include "net/loopback.h"
#include "net/socket/tolvane_socket.h"
#include "ssh/inetd.h"
#include "ssh/test_server.h"
#include "ssh/transport/algorithms.h"
#include "ssh/transport/transport.h"
#include "text/pem_coder.h"

using namespace tolvane;

namespace {

// The password that the servers have for joe; the log is also searched for it.
constexpr std::string_view kPassword = "Secret1";

// Gives the text as an SSH string, a length of four bytes and then the text: "cat" becomes 00 00
// 00 03 63 61 74. An exec request carries its command in this form.
std::string wire(std::string_view text) {
  DataBuffer out;
  sshPutString(text, out);
  return std::string(out.view());
}

// A private key from the key folder, by its file name. A failed load marks the test as failed but
// still leaves an object.
struct Key : _qxPublicKey {
  explicit Key(const std::string& name) {
    LogNull log;
    DataBuffer file, bytes;
    PemCoder pem;
    EXPECT_TRUE(file.loadFileUtf8((keyFolder() + name).c_str(), nullptr) && pem.loadPemSb(file.view(), log) &&
                pem.getPemBody(bytes) && loadAnyOpenSshKey(bytes, XString(), *this, log));
  }
};

struct Client {
  Ref<SshTransport> transport = SshTransport::createNew();
  _clsTcp settings;
  SocketParams sp;
  _qxLogger log;
  // Stays -1 until a login has been tried; each login then writes its outcome here.
  int32_t reason = -1;
  bool changeRequested = false;

  explicit Client(uint32_t port) {
    log.beginMethod("Test");
    transport->setHostname("127.0.0.1");
    transport->setPort(port);
    // A server that falls silent fails the test after 20 seconds instead of blocking it.
    transport->setIdleTimeout(MaxWait::ms(20000));
  }
  bool connect() { return transport->connectWithSettings(settings, sp, log); }
  bool login(std::string_view password = kPassword) {
    return transport->sshAuthenticatePw("joe", password, reason, changeRequested, sp, log);
  }
  // Without a password only the key is offered. With one, the login can also satisfy a server that
  // demands both.
  bool login(const _qxPublicKey& key, const std::string_view* password = nullptr) {
    return transport->sshAuthenticatePk("joe", password, key, reason, sp, log);
  }
  std::string text() {
    StringBuffer out;
    log.getText(out);
    return out.getString();
  }
};

struct Result {
  std::string output;
  // UINT32_MAX says that no exit status came, so a command that never ran differs from one that
  // ended with 0.
  uint32_t status = UINT32_MAX;
  bool operator==(const Result&) const = default;
};

// Runs a command to its end, with all of its input sent before any output is read.
Result execute(SshTransport& transport, std::string_view command, std::string_view input = {}) {
  // Each call has its own socket parameters and log, so threads can run commands over one
  // transport at the same time.
  SocketParams sp;
  LogNull log;
  SshReadParams params;
  SshRoad::OpenFailure failure;
  params.m_idleTimeout = MaxWait::ms(20000);
  Result result;
  if (!transport.sshTransportOpenChannel(std::make_unique<SshChannel>(), params, failure, sp, log)) return result;
  // Kept apart, since params is used again for the reads and the close.
  const uint32_t channel = params.m_channelNum;
  DataBuffer piece;
  params.m_out = &piece;
  EXPECT_TRUE(transport.sendChannelRequest(channel, "exec", wire(command), true, params, sp, log));
  // A command such as cat answers while this is still sending. The transport has to take that in
  // meanwhile, or with a large input both sides would wait for each other.
  EXPECT_TRUE(transport.sendChannelData(channel, input.data(), uint32_t(input.size()), params, sp, log));
  EXPECT_TRUE(transport.sendChannelEof(channel, sp, log));
  // The piece is emptied after each round, so nothing is added twice. The loop also ends on an
  // error, which is why the next check asks whether the server really finished.
  for (; transport.readChannelData(channel, params, sp, log); piece.clear()) result.output += piece.view();
  EXPECT_TRUE(params.m_receivedEof || params.m_receivedClose);
  EXPECT_TRUE(transport.closeChannel(params, sp, log));
  // The exit status may come after the end of the output, so it is read after the close, but
  // before the channel is released.
  transport.withChannel(channel, [&](SshChannel& c) { result.status = c.hasExitStatus ? c.exitStatus : UINT32_MAX; });
  transport.releaseChannel(channel);
  return result;
}

// Makes the same text on every run, so a failure can be repeated. About half of the characters
// have seven random bits and the others only two, which gives compression something to do without
// making it trivial.
std::string sample(size_t size) {
  std::string text(size, 0);
  uint32_t x = 1;
  for (char& c : text) {
    x = x * 1103515245 + 12345;
    // The top four bits choose the mask and lower ones give the character. The first x is
    // 1103527590: its top bits are 4, so the mask is 0x7F, and 16838 & 0x7F is 70, an F.
    c = char(x >> 16 & (x >> 28 < 8 ? 0x7F : 0x03));
  }
  return text;
}

class SshServers : public testing::Test {
 protected:
  void SetUp() override {
    // The tests are skipped, not failed, where the server can't run. The answer is kept once there
    // is one, so asking before each test costs little.
    if (placeOf("sshd").empty()) GTEST_SKIP() << "OpenSSH's server cannot run here";
  }
};

// Each case starts a server that accepts a single algorithm of one kind, so a connection can come
// about only with that one.
TEST_F(SshServers, EveryAlgorithmThatTheyKnow) {
  struct Case {
    std::string option, hostKey = "rsa", cipher;
  };
  std::vector<Case> cases;
  const auto add = [&](const char* option, std::string_view name, const std::string& hostKey = "rsa",
                       std::string_view cipher = {}) {
    cases.push_back({std::string(option) + "=" + std::string(name), hostKey, std::string(cipher)});
  };
  for (const SshKexMethod& row : sshKexMethods()) add("KexAlgorithms", row.name);
  for (const SshSignatureMethod& row : sshSignatureMethods()) {
    const std::string_view type = row.keyType;
    // Several signature methods can share one key type and so one key file. For ECDSA the last
    // three characters choose the file: a type that ends in nistp256 leads to ecdsa256.
    add("HostKeyAlgorithms", row.name,
        type == "ssh-rsa"       ? "rsa"
        : type == "ssh-dss"     ? "dsa"
        : type == "ssh-ed25519" ? "ed25519"
                                : "ecdsa" + std::string(type.substr(type.size() - 3)));
  }
  for (const SshCipher& row : sshCiphers()) {
    if (!row.onlyForced) add("Ciphers", row.name);
  }
  for (const SshMac& row : sshMacs()) {
    // The cipher is forced because ciphers with authentication of their own would leave the MAC
    // unused. OpenSSH no longer knows hmac-ripemd160 and would refuse to start with it.
    if (row.name != "hmac-ripemd160") add("MACs", row.name, "rsa", "aes128-ctr");
  }
  const std::string input = sample(100000);
  const auto check = [&](const Case& c) {
    SCOPED_TRACE(c.option);
    const Inetd server = Inetd::sshd({c.option}, c.hostKey);
    Client client(server.port());
    client.transport->setStringProp("forcecipher", c.cipher);
    // The key file of the host also logs joe in, so each key type is used for both purposes. A
    // failed assertion leaves only this lambda, and the other cases still run.
    ASSERT_TRUE(client.connect() && client.login(Key(c.hostKey))) << client.text();
    EXPECT_EQ(execute(*client.transport, "cat; exit 7", input), (Result{input, 7}));
  };
  // Both keep their result for later calls, and placeOf fills its list without a lock, so this has
  // to be done before the threads start.
  placeOf("sshd"), keyFolder();
  std::atomic<size_t> next{0};
  // Declared after everything that the threads use, so that they are joined before any of it goes
  // away.
  std::vector<std::jthread> threads;  // since a server takes a while to start
  for (int i = 0; i < 4; i++) {
    threads.emplace_back([&] {
      // Each thread takes the next case that nobody has yet; the counter hands out every index
      // once.
      for (size_t at = next++; at < cases.size(); at = next++) check(cases[at]);
    });
  }
}

TEST_F(SshServers, KeysChangeWhileDataFlowsBothWays) {
  const std::string input = sample(5000000);
  for (const bool compression : {false, true}) {
    // The server asks for new keys after each megabyte, so five million bytes in both directions
    // bring several exchanges in the middle of the data.
    const Inetd server = Inetd::sshd({"RekeyLimit=1M"});
    Client client(server.port());
    client.transport->setCompression(compression);
    ASSERT_TRUE(client.connect() && client.login()) << client.text();
    EXPECT_TRUE(client.transport->reKey(client.sp, client.log));
    // Compared outside the macro, so that a failure doesn't print millions of characters.
    EXPECT_TRUE(execute(*client.transport, "cat", input) == (Result{input, 0}));
  }
}

TEST_F(SshServers, ThreadsShareOneConnection) {
  // Leaves room for the eight sessions that are open at once.
  const Inetd server = Inetd::sshd({"MaxSessions=20"});
  Client client(server.port());
  ASSERT_TRUE(client.connect() && client.login()) << client.text();
  const std::string input = sample(3000000);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; i++) {
    threads.emplace_back([&, i] {
      // Every thread sends a different part and ends with its own status, so data or results that
      // reach the wrong channel are noticed.
      const std::string mine = input.substr(size_t(i) * 1000);
      const std::string end = "; exit " + std::to_string(i);
      EXPECT_TRUE(execute(*client.transport, "cat" + end, mine) == (Result{mine, uint32_t(i)}));
    });
  }
}

TEST_F(SshServers, Logins) {
  const Key rsa("rsa"), ecdsa("ecdsa256");
  // Each case has a server of its own. The options come before those that Inetd::sshd adds and the
  // first one counts, so UsePAM=yes wins over its UsePAM=no. Where two methods are joined by a
  // comma the server wants both in that order, and a key without a password ends with
  // kAuthNoMethod. The password also answers a keyboard-interactive question.
  const struct {
    std::vector<std::string> options;
    const _qxPublicKey* key;
    std::string_view password;
    int32_t reason;
  } cases[] = {
      {{}, nullptr, kPassword, kAuthOk},
      {{}, nullptr, "wrong", kAuthRefused},
      {{}, &ecdsa, "", kAuthOk},
      {{"AuthenticationMethods=publickey"}, nullptr, kPassword, kAuthNoMethod},
      {{"AuthorizedKeysFile=none"}, &rsa, "", kAuthRefused},
      {{"AuthenticationMethods=publickey,password"}, &rsa, kPassword, kAuthOk},
      {{"AuthenticationMethods=password,publickey"}, &rsa, kPassword, kAuthOk},
      {{"AuthenticationMethods=publickey,password"}, &rsa, "", kAuthNoMethod},
      {{"AuthenticationMethods=keyboard-interactive", "UsePAM=yes"}, nullptr, kPassword, kAuthOk},
      {{"AuthenticationMethods=keyboard-interactive", "UsePAM=yes"}, nullptr, "wrong", kAuthRefused},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.options.empty() ? "no options" : c.options[0]);
    const Inetd server = Inetd::sshd(c.options);
    Client client(server.port());
    ASSERT_TRUE(client.connect()) << client.text();
    // An empty password in the table means that the key comes alone.
    const std::string_view* const password = c.password.empty() ? nullptr : &c.password;
    EXPECT_EQ(c.key ? client.login(*c.key, password) : client.login(c.password), c.reason == kAuthOk);
    EXPECT_EQ(client.reason, c.reason) << client.text();
    // Whatever the outcome, the password must not get into the log.
    EXPECT_EQ(client.text().find(kPassword), std::string::npos);
    if (c.reason != kAuthOk) continue;
    EXPECT_EQ(execute(*client.transport, "echo hello"), (Result{"hello\n", 0}));
    // A second login on the same connection is refused with a reason of its own and is not a new
    // attempt.
    EXPECT_FALSE(client.login());
    EXPECT_EQ(client.reason, kAuthAlready);
  }
}

TEST_F(SshServers, AKeyboardLoginInSteps) {
  const Inetd server = Inetd::sshd({"AuthenticationMethods=keyboard-interactive", "UsePAM=yes"});
  Client client(server.port());
  SshPrompts prompts;
  ASSERT_TRUE(client.connect()) << client.text();
  ASSERT_TRUE(client.transport->startKeyboardAuth("joe", prompts, client.reason, client.sp, client.log));
  // The first step ends with the server's question and no login yet; the second needs one answer
  // for each prompt.
  ASSERT_EQ(prompts.prompts.size(), 1u);
  EXPECT_EQ(prompts.prompts[0].text, "Password: ");
  // The answer is not to be shown while it is typed.
  EXPECT_FALSE(prompts.prompts[0].echo);
  ASSERT_TRUE(client.transport->continueKeyboardAuth({kPassword}, prompts, client.reason, client.sp, client.log))
      << client.text();
  EXPECT_TRUE(prompts.prompts.empty() && client.transport->isAuthenticated());
}

TEST_F(SshServers, OneThroughAnother) {
  const Inetd first = Inetd::sshd({}), second = Inetd::sshd({}, "ed25519");
  Client outer(first.port()), inner(0);
  ASSERT_TRUE(outer.connect() && outer.login()) << outer.text();
  // The inner client was made with port 0 and gets its real one here, before it connects.
  inner.transport->setPort(second.port());
  // The outer connection has to be logged in by now, because the inner one runs through a channel
  // of it.
  ASSERT_TRUE(inner.transport->connectWithSettings(inner.settings, inner.sp, inner.log, outer.transport) &&
              inner.login())
      << inner.text();
  const std::string input = sample(3000000);
  EXPECT_TRUE(execute(*inner.transport, "cat", input) == (Result{input, 0}));
  // The outer connection still serves other channels while the inner one is open.
  EXPECT_EQ(execute(*outer.transport, "echo still here").output, "still here\n");
}

TEST_F(SshServers, CarryOtherConnections) {
  const Inetd road = Inetd::sshd({}), target = Inetd::sshd({});
  const Ref<Socket2> connection = Socket2::createNew();
  _clsTls settings;
  SocketParams sp;
  _qxLogger log;
  log.beginMethod("Test");
  StringBuffer text;
  DataBuffer rest;
  // The order matters: the way is opened and logged in first, and then the socket connects through
  // it. The target is an SSH server too, so it speaks first, and the bytes that follow are no
  // version line.
  EXPECT_TRUE(settings.m_sshWay.open("127.0.0.1", road.port(), settings, MaxWait::ms(20000), sp, log) &&
              settings.m_sshWay.logIn("joe", kPassword, sp, log) &&
              connection->socket2Connect("127.0.0.1", target.port(), false, settings, MaxWait::ms(20000), sp, log) &&
              hearUntil("\r\n", *connection, text, MaxWait::ms(20000), sp, log) &&
              connection->sendBytesChecked("nonsense\r\n", 10, MaxWait::ms(20000), sp, log));
  EXPECT_TRUE(text.beginsWith("SSH-2.0-OpenSSH"));
  EXPECT_TRUE(connection->isConnected(true, log));
  while (connection->receiveBytes(rest, 4096, MaxWait::ms(20000), sp, log)) continue;
  // Only the target can have sent this, so the bytes went through in both directions. It then
  // closes, and the socket has to notice.
  EXPECT_TRUE(rest.containsSubstring("Invalid SSH identification string."));
  EXPECT_FALSE(connection->isConnected(true, log));
  log.getText(text);
  // Adds the log to the output if any check before has failed.
  EXPECT_FALSE(testing::Test::HasFailure()) << text.getString();
}

TEST_F(SshServers, WhatEndsAndWhatStands) {
  // The server drops a client that leaves its questions unanswered for about a second, and lets
  // connections through to port 1 only.
  const Inetd server = Inetd::sshd({"ClientAliveInterval=1", "ClientAliveCountMax=1", "PermitOpen=127.0.0.1:1"});
  Client client(server.port());
  SshReadParams params;
  SshRoad::OpenFailure failure;
  ASSERT_TRUE(client.connect()) << client.text();
  // Before the login no channel is opened, and the log says why.
  EXPECT_FALSE(client.transport->openDirectChannel("127.0.0.1", 1, 32768, params, failure, client.sp, client.log));
  EXPECT_NE(client.text().find("Not yet authenticated."), std::string::npos);
  ASSERT_TRUE(client.login());
  EXPECT_FALSE(client.transport->openDirectChannel("127.0.0.1", 1, 32768, params, failure, client.sp, client.log));
  EXPECT_EQ(failure.code, 2u);  // nobody listens there
  // Port 2 is forbidden by PermitOpen, which gives code 1; port 1 was allowed, but the connection
  // failed, which gives code 2.
  EXPECT_FALSE(client.transport->openDirectChannel("127.0.0.1", 2, 32768, params, failure, client.sp, client.log));
  EXPECT_EQ(failure.code, 1u);

  // A server that asks whether we are there hears from us while a call waits.
  client.transport->setKeepAliveMs(300);
  // Three silent seconds are longer than the server waits for an answer. The shell then kills
  // itself, and a death by signal 9 is reported as a shell would do it, 128 + 9 = 137.
  EXPECT_EQ(execute(*client.transport, "sleep 3; kill -KILL $$"), (Result{"", 128 + 9}));

  // A time-out loses nothing, and another thread's close ends a wait.
  params.m_idleTimeout = MaxWait::ms(10000);
  ASSERT_TRUE(client.transport->sshTransportOpenChannel(std::make_unique<SshChannel>(), params, failure, client.sp,
                                                        client.log));
  const uint32_t channel = params.m_channelNum;
  DataBuffer out;
  params.m_out = &out;
  ASSERT_TRUE(client.transport->sendChannelRequest(channel, "exec", wire("sleep 1; echo late; sleep 100"), true, params,
                                                   client.sp, client.log));
  // Much shorter than the second that the command sleeps, so the first read runs out of time. The
  // channel stays usable, and the second read gets the whole line.
  params.m_idleTimeout = MaxWait::ms(50);
  EXPECT_FALSE(client.transport->readChannelData(channel, params, client.sp, client.log));
  EXPECT_TRUE(client.sp.isTimeoutOnly());
  params.m_idleTimeout = MaxWait::ms(10000);
  EXPECT_TRUE(client.transport->readChannelData(channel, params, client.sp, client.log));
  EXPECT_EQ(out.view(), "late\n");
  // Closes while the read below waits on the long sleep. It has a log of its own, as the reader is
  // using the client's.
  const std::jthread closer([&] {
    usleep(100000);
    LogNull log;
    client.transport->closeConnection(log);
  });
  EXPECT_FALSE(client.transport->readChannelData(channel, params, client.sp, client.log));
  // Tells the close from a time-out, after which the read would return false as well.
  EXPECT_TRUE(params.m_disconnected && client.sp.m_connectionClosed);
  EXPECT_FALSE(client.transport->isConnected(client.log));
}

// Some old servers fail at a key exchange for DSA keys, others at compression: a second attempt does without.
TEST(SshSecondAttempt, DoesWithoutWhatMayHaveFailed) {
  for (const std::string last : {"REPLY", "NEWKEYS"}) {  // what the server begins to say when it gives up
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    // With port 0 the system picks a free one, and getsockname tells which. All three calls return
    // 0 on success.
    ASSERT_EQ(0, bind(listener, reinterpret_cast<sockaddr*>(&address), size) || listen(listener, 5) ||
                     getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size));
    std::atomic<int> numConnections = 0;
    const std::jthread thread([&] {
      for (int connection; (connection = accept(listener, nullptr, nullptr)) >= 0; close(connection)) {
        const bool isFirst = ++numConnections == 1;
        bool givesUp = false;
        TestServer server;
        // Only the first connection fails, at the moment when the server is about to send the
        // named message.
        server.m_interrupt = [&](std::string_view next) { givesUp = givesUp || (isFirst && next == last); };
        server.start();
        char block[4096];
        do {
          // At REPLY the client hears nothing more but the end. At NEWKEYS what was already
          // prepared still goes out.
          if (givesUp && last == "REPLY") server.m_output.clear();
          const int together = givesUp ? MSG_MORE : 0;  // the last bytes and the end arrive as one
          if (send(connection, server.m_output.data(), server.m_output.size(), MSG_NOSIGNAL | together) < 0) break;
          server.m_output.clear();
          // Closes only the sending side. The loop then reads and drops what the client sends
          // until the client closes too.
          if (givesUp) shutdown(connection, SHUT_WR);
          const ssize_t n = recv(connection, block, sizeof block, 0);
          if (n <= 0) break;
          if (!givesUp) server.feed({block, size_t(n)});
        } while (true);
      }
    });
    Client client(ntohs(address.sin_port));
    // Each round leaves one thing to give up. At REPLY the client doesn't prefer RSA yet and
    // changes to it; at NEWKEYS it already does, so compression goes.
    client.transport->setPreferRsa(last != "REPLY");
    client.transport->setCompression(true);
    EXPECT_TRUE(client.connect()) << client.text();
    // One failed attempt and one good one, without a third.
    EXPECT_EQ(numConnections, 2);
    EXPECT_TRUE(client.transport->getPreferRsa());
    EXPECT_EQ(client.transport->getCompression(), last == "REPLY");
    client.transport->closeConnection(client.log);
    // Makes the waiting accept fail, so that the server's thread ends and can be joined at the end
    // of the round.
    shutdown(listener, SHUT_RDWR);
    close(listener);
  }
}

TEST(SshSmallServers, Dropbear) {
  if (placeOf("dropbear").empty()) GTEST_SKIP() << "Dropbear cannot run here";
  const std::string hostKey = keyFolder() + "dropbear";
  // Works on a copy, since ssh-keygen rewrites the file in place, here into the PEM form for
  // dropbearconvert.
  outputOf("cp " + keyFolder() + "rsa " + hostKey + ".pem && ssh-keygen -q -p -m PEM -N '' -f " + hostKey + ".pem");
  // The conversion runs at each connection, where the package's programs are found. Its output is
  // discarded because standard output is the connection itself. With exec, Dropbear takes the
  // place of the shell and keeps the process that Inetd ends later.
  const Inetd server("dropbear", {"sh", "-c",
                                  "dropbearconvert openssh dropbear " + hostKey + ".pem " + hostKey +
                                      " >/dev/null 2>&1; exec dropbear -i -r " + hostKey});
  Client client(server.port());
  ASSERT_TRUE(client.connect() && client.login()) << client.text();
  const std::string input = sample(5000000);
  EXPECT_TRUE(execute(*client.transport, "cat; exit 3", input) == (Result{input, 3}));
  // After the large transfer new keys are agreed on, and the next command shows that the
  // connection works with them.
  EXPECT_TRUE(client.transport->reKey(client.sp, client.log));
  EXPECT_EQ(execute(*client.transport, "echo hello"), (Result{"hello\n", 0}));
}

}  // namespace
