/*
 * Plays an SSH client engine against a test server in memory, without sockets or threads. Talk
 * carries the output of each side to the other until both are silent, so a test queues messages or
 * alters the server first and then lets the talk run. The outcome is read from what each side
 * received and from the disconnect reason that reached the server. The later tests leave the
 * engine out and check the encoding of numbers, the group request and the packet protection
 * directly.
 */
#include "ssh/transport/engine.h"

#include <gtest/gtest.h>

#include "ssh/test_server.h"

namespace tolvane {
namespace {

struct ErrorLog : LogBase {
  bool LogError(const char* text) override {
    last = text;
    return true;
  }
  std::string last;
};

// Carries the bytes to and fro, in pieces of any size, until nobody has more to say.
struct Talk {
  TestServer server;
  SshEngine engine{SshOffer()};
  ErrorLog log;
  std::vector<std::string> received;
  // The most bytes that the engine gets at once. SIZE_MAX hands over all that is there, 1 splits
  // the stream at every possible place.
  size_t piece = SIZE_MAX;

  void run() {
    while (engine.output().getSize() || !server.m_output.empty()) {
      // A copy, since the buffer is emptied before the server answers.
      const std::string forServer(engine.output().view());
      engine.output().clear();
      if (!forServer.empty()) server.feed(forServer);
      for (std::string bytes = std::exchange(server.m_output, ""); !bytes.empty();) {
        const size_t n = std::min(piece, bytes.size());
        engine.feed(bytes.data(), n);
        bytes.erase(0, n);
        // Messages are taken out after each piece, and each view is copied before the next call.
        for (std::string_view message; engine.nextMessage(message, log);) received.emplace_back(message);
      }
    }
  }
  void start() {
    engine.start();
    server.start();
    run();
  }
  // Has the server send something before a message of the exchange.
  void insert(std::string_view before, std::string message) {
    // The hook holds its own copy of the message but only a view of the name, so the name must
    // outlive it, as a literal does. It stays in place and acts in later exchanges too.
    server.m_interrupt = [=, this](std::string_view at) {
      if (at == before) server.send(message);
    };
  }
  void serverIsOld() {
    server.m_isStrict = false;
    server.m_lists[0] = "curve25519-sha256";
  }
  // The reason that the server was told; 0 while the connection stands.
  uint32_t verdict() const {
    // The reason is the number behind the type byte of the disconnect message. UINT32_MAX means
    // that the engine gave up without telling the server; no case expects that.
    if (!engine.isOver()) return 0;
    for (const std::string& message : server.m_received)
      if (message[0] == kSshDisconnect) return SshFields(std::string_view(message).substr(1)).number();
    return UINT32_MAX;
  }
};

// Its first byte makes it message number 80, which the engine hands to its caller. An ignore
// message is swallowed where it is allowed.
const std::string kSomething = "\x50 a message", kIgnore = sshByte(kSshIgnore) + sshString("");

TEST(SshEngine, ExchangesKeysAndMessagesAlsoWhileTheKeysChange) {
  // Whole output, single bytes, and an odd size that cuts through packets and blocks.
  for (const size_t piece : {SIZE_MAX, size_t{1}, size_t{37}}) {
    Talk talk;
    talk.piece = piece;
    talk.start();
    ASSERT_TRUE(talk.engine.isReady()) << talk.log.last;
    std::vector<std::string> sent, answers;
    // The server begins the second change of keys, the client the first and third. Whatever had to
    // wait must still arrive once and in order.
    for (uint32_t round = 1; round < 4; round++) {
      sent.insert(sent.end(), {"\x50 before", "\x50 between"});
      answers.push_back("\x50 answer " + std::to_string(round));
      talk.engine.send("\x50 before");
      talk.server.send(answers.back());
      round == 2 ? talk.server.sendKexInit() : talk.engine.startRekey();
      talk.engine.send("\x50 between");  // may have to wait for the new keys
      talk.run();
      // The exchange at the start counts too, so round 3 ends with 4.
      EXPECT_EQ(talk.engine.numExchanges(), 1 + round) << talk.log.last;
    }
    EXPECT_EQ(talk.server.m_received, sent);
    EXPECT_EQ(talk.received, answers);
  }
}

TEST(SshEngine, EndsTheConnectionWhenTheServerOrSomebodyBetweenCheats) {
  // The changes act from the first exchange on. A strict server allows no extra message there,
  // while an old one may send an ignore message but no login success before the keys are in use.
  // Strict sides also restart their packet numbers with new keys; a server that counts on computes
  // its MAC over another number. A public value of 32 zero bytes would make the shared secret zero
  // whatever the client's own key is.
  const struct {
    const char* name;
    std::function<void(Talk&)> change;
    uint32_t verdict;
  } cases[] = {
      {"nothing wrong", [](Talk&) {}, 0},
      {"a message before the lists", [](Talk& t) { t.insert("KEXINIT", kIgnore); }, kSshProtocolError},
      {"a message within the exchange", [](Talk& t) { t.insert("NEWKEYS", kIgnore); }, kSshProtocolError},
      {"the same from an old server", [](Talk& t) { t.serverIsOld(), t.insert("NEWKEYS", kIgnore); }, 0},
      {"a login in the clear", [](Talk& t) { t.serverIsOld(), t.insert("NEWKEYS", sshByte(kSshUserauthSuccess)); },
       kSshProtocolError},
      {"packets that are not counted afresh", [](Talk& t) { t.server.m_countsAfresh = false; }, kSshMacError},
      {"new keys before there are any", [](Talk& t) { t.insert("REPLY", sshByte(kSshNewKeys)); }, kSshProtocolError},
      {"lists within an exchange", [](Talk& t) { t.insert("REPLY", sshByte(kSshKexInit)); }, kSshProtocolError},
      {"no common cipher", [](Talk& t) { t.server.m_lists[2] = "none"; }, kSshKeyExchangeFailed},
      {"a value that gives a known secret",
       [](Talk& t) { t.server.m_changeValue = [](std::string& value) { value.assign(32, 0); }; },
       kSshKeyExchangeFailed},
      {"a value that is too short",
       [](Talk& t) { t.server.m_changeValue = [](std::string& value) { value.pop_back(); }; }, kSshKeyExchangeFailed},
      {"a signature over something else",
       [](Talk& t) { t.server.m_changeHash = [](std::string& hash) { hash[0] ^= 1; }; }, kSshHostKeyNotVerifiable},
      {"a signature of another kind", [](Talk& t) { t.server.m_signatureName = "ssh-rsa"; }, kSshHostKeyNotVerifiable},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Talk talk;
    c.change(talk);
    talk.start();
    // Shows whether the connection still carries data: the message arrives in the cases with
    // verdict 0 and in no other.
    talk.server.send(kSomething);
    talk.run();
    EXPECT_EQ(talk.verdict(), c.verdict) << talk.log.last;
    EXPECT_EQ(talk.received.size(), c.verdict ? 0u : 1u);
  }
}

TEST(SshEngine, EndsTheConnectionLaterToo) {
  // These changes come after a good first exchange. The engine holds on to the first host key, so
  // a changed seed shows at the next exchange, and between KEXINIT and NEWKEYS the server may send
  // no data.
  const struct {
    const char* name;
    std::function<void(Talk&)> change;
    uint32_t verdict;
  } cases[] = {
      {"a changed byte", [](Talk& t) { t.server.send(kSomething), t.server.m_output[17] ^= 1; }, kSshMacError},
      {"a packet that was left out", [](Talk& t) { t.server.send(kSomething), t.server.m_output.clear(); },
       kSshProtocolError},
      {"an empty packet", [](Talk& t) { t.server.send(""); }, kSshProtocolError},
      {"another host key than before", [](Talk& t) { t.server.m_seed[0] ^= 1, t.engine.startRekey(); },
       kSshHostKeyNotVerifiable},
      {"data within an exchange", [](Talk& t) { t.insert("REPLY", kSomething), t.engine.startRekey(); },
       kSshProtocolError},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Talk talk;
    talk.start();
    c.change(talk);
    talk.run();
    // A packet that was left out leaves nothing to read in the first run; only this next one shows
    // that the two sides are out of step.
    talk.server.send(kSomething);
    talk.run();
    EXPECT_EQ(talk.verdict(), c.verdict) << talk.log.last;
  }
}

TEST(SshEngine, ReadsAndRefusesFirstLines) {
  std::string manyLines;
  // One line more than the engine puts up with before the version, as 51 are refused.
  for (int i = 0; i < 51; i++) manyLines += "a\n";
  // Version 1.99 stands for a server that also speaks 2.0. A line may have 255 bytes with its line
  // end: 254 letters and a newline pass, while 255 letters without one are already too many. In
  // the passing case the version has no line end yet, so the engine waits and has no version to
  // show.
  const struct {
    std::string lines;
    bool isOver;
    const char* version;
  } cases[] = {
      {"SSH-1.99-x y\n", false, "SSH-1.99-x y"},
      {"\r\nhello\r\nSSH-2.0-a\r\n", false, "SSH-2.0-a"},
      {"SSH-1.5-a\r\n", true, ""},
      {std::string(254, 'a') + "\nSSH-2.0-a", false, ""},
      {std::string(255, 'a'), true, ""},
      {manyLines, true, ""},
  };
  for (const auto& c : cases) {
    SshEngine engine{SshOffer()};
    LogNull log;
    std::string_view message;
    engine.start();
    engine.feed(c.lines.data(), c.lines.size());
    EXPECT_FALSE(engine.nextMessage(message, log));
    EXPECT_EQ(engine.isOver(), c.isOver) << c.lines;
    EXPECT_EQ(engine.serverLine(), c.version);
  }
}

// An exchange in 256 has such a secret, and fails if this is wrong.
TEST(SshKex, SecretsAreNumbersOfTheirShortestLength) {
  // Leading zeros go, and one comes back if the top bit is set, since the number would otherwise
  // read as negative: 00 00 FF becomes 00 FF with length 2. Zero has no bytes at all, just a
  // length of 0, which looks like the number 0.
  const struct {
    std::string bytes, number;
  } cases[] = {
      {std::string(3, '\0'), sshNumber(0)},
      {std::string("\0\x01", 2), sshString("\x01")},
      {"\x80\x01", sshString(std::string_view("\0\x80\x01", 3))},
      {std::string("\0\0\xFF", 3), sshString(std::string_view("\0\xFF", 2))},
  };
  for (const auto& c : cases) {
    mp_int number;
    DataBuffer out;
    ASSERT_TRUE(mp_int::loadUnsignedBytes(number, c.bytes.data(), c.bytes.size()) && sshPutMpInt(number, out));
    EXPECT_EQ(out.view(), c.number);
  }
}

TEST(SshKex, OldServersAreAskedForAGroupInTheirWay) {
  const SshKexMethod& method = *sshFindRow(sshKexMethods(), "diffie-hellman-group-exchange-sha1");
  LogNull log;
  for (const bool old : {false, true}) {
    DataBuffer message;
    ASSERT_TRUE(SshKex::create(method, old)->start(message, log));
    // The old request is message 30 with the wanted size alone; the newer one is message 34 with
    // the smallest, wanted and largest size.
    EXPECT_EQ(message.view(),
              old ? sshByte(30) + sshNumber(3072) : sshByte(34) + sshNumber(2048) + sshNumber(3072) + sshNumber(8192));
  }
}

TEST(SshPackets, EveryCipherAndMacBothWays) {
  for (const SshCipher& cipher : sshCiphers()) {
    for (const SshMac& mac : sshMacs()) {
      SCOPED_TRACE(std::string(cipher.name) + " " + std::string(mac.name));
      SshKeys keys;
      // Both directions get the same 64 bytes for each key, so the reader can undo what the writer
      // did.
      for (SecretBytes* key : {&keys.iv, &keys.cipher, &keys.mac}) key->appendCharN(7, 64);
      SshPacketWriter writer;
      SshPacketReader reader;
      writer.useKeys(SshProtection::create(true, cipher, &mac, keys), false);
      reader.useKeys(SshProtection::create(false, cipher, &mac, keys), false);
      // Sizes around a block of 16 bytes, and one large payload. Writer and reader go through all
      // of them with the same keys, so their packet counts and cipher states must stay in step.
      for (const size_t size : {1, 2, 15, 16, 17, 40000}) {
        const std::string payload(size, 'p');
        DataBuffer bytes;
        ASSERT_TRUE(writer.write(payload, bytes));
        EXPECT_EQ(bytes.view().find("ppppp"), std::string_view::npos);
        std::string_view got;
        size_t used = 0, have = 0;
        // The reader is asked again with each new byte, or every 5000 for the large payload. It
        // must want more until the very last byte is there; a packet given out early fails the
        // check of have.
        while (reader.read(bytes.getData(), have, got, used) == SshPacketReader::kNeedsMore && have < bytes.getSize())
          have += size > 100 ? std::min<size_t>(bytes.getSize() - have, 5000) : 1;
        ASSERT_EQ(have, bytes.getSize());
        EXPECT_EQ(got, payload);
        EXPECT_EQ(used, bytes.getSize());
      }

      // A changed length. In CBC mode without a length in the clear nothing may tell what it decrypts to.
      DataBuffer bytes;
      writer.write("text", bytes);
      // With a length in the clear or under a stream cipher this adds 1 << 24, or 16777216, to it,
      // which is far too long. In a CBC block it turns the whole decrypted block into noise. This
      // comes last, as the reader is of no use afterwards.
      bytes.getData()[0] ^= 1;
      bytes.appendCharN(0, kSshMaxPacket);
      // Here the length is known only after decryption and before the MAC is checked. An early
      // refusal would tell something about the decrypted bytes, so the reader goes on asking until
      // it has the largest packet and then reports a bad MAC.
      const bool isHidden = cipher.mode == kModeCbc && !mac.overCipherText;
      std::string_view got;
      size_t used;
      if (isHidden) {
        EXPECT_EQ(reader.read(bytes.getData(), 200000, got, used), SshPacketReader::kNeedsMore);
      }
      EXPECT_EQ(reader.read(bytes.getData(), bytes.getSize(), got, used),
                isHidden ? SshPacketReader::kBadMac : SshPacketReader::kBadLength);
    }
  }
}

}  // namespace
}  // namespace tolvane
